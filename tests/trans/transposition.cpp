// Every export against the plain definition, element for element; what lies between lines must stay.
#include "matrices.h"
#include "trans/transpose.h"

namespace qor::test {
using namespace trans;

namespace {

// Runs the exported transposition routines on seeded matrices and compares whole arrays, bit for
// bit, with what the plain definitions give. The fixture has one check for copies and one for work
// in place; each lays out the matrices, predicts whether elements are moved or multiplied, and
// starts the expected and the real array from the same contents. The tests drive these checks
// through shapes, sizes and thread counts, and build their own expectations for batches, sums,
// parts of a square and calls to be ignored.
template<class T> class Transposition : public ::testing::Test {
protected:
  // Tests raise the number of threads; setting it back here also covers those that return early.
  ~Transposition() override { core::qor_test_set_threads(1); }

  void expect_copy(char ordering, char trans, int64_t rows, int64_t cols, T alpha, int64_t gap, int64_t stepa = 1,
      int64_t stepb = 1, int64_t shift = 0) {
    const bool by_rows = (ordering | 0x20) == 'r', turned = transposes(trans);
    const int64_t length = by_rows ? cols : rows, lines = by_rows ? rows : cols;
    // The maximum keeps the leading dimension at 1 or more when the matrix is empty and there is
    // no gap.
    const place in_a{by_rows, std::max<int64_t>(1, length * stepa + gap), stepa};
    // Transposing swaps the roles of lines and lengths: 3 x 5 by rows becomes 5 lines of 3, so the
    // leading dimension starts from 3 * stepb.
    const place in_b{by_rows, std::max<int64_t>(1, (turned ? lines : length) * stepb + gap), stepb};
    const auto a = elements<T>(in, in_a.extent(rows, cols));
    // Space for `shift` elements before the result and 2 after it. They are compared too, so a
    // write outside the matrix shows.
    const auto before = elements<T>(in, (turned ? in_b.extent(cols, rows) : in_b.extent(rows, cols)) + shift + 2);
    auto want = before, got = before, alone = before;
    const bool neighbours = stepa == 1 && stepb == 1, one = is_one(alpha);
    // Without steps and gaps the matrix is one unbroken run. Conjugation rules this out for
    // complex types only, since a real element is its own conjugate.
    const bool one_block = neighbours && gap == 0 && !(is_complex<T> && conjugates(trans));
    // A move is expected when alpha is one and the matrix is either transposed or one unbroken
    // run. In all other cases a product is expected, even with alpha one.
    define_copy(trans, rows, cols, alpha, one && (turned || one_block), a, in_a, want.data() + shift, in_b);
    const auto copy_steps = [&](const auto& routine, std::vector<T>& b) {
      routine(
          ordering, trans, rows, cols, as_scalar(alpha), a.data(), in_a.ld, stepa, b.data() + shift, in_b.ld, stepb);
    };
    // With both steps 1 the routine without steps is tested; the one with steps gets the remaining
    // cases. The `alone` variant below runs in both.
    if (neighbours)
      routines<T>::copy(ordering, trans, rows, cols, as_scalar(alpha), a.data(), in_a.ld, got.data() + shift, in_b.ld);
    else copy_steps(routines<T>::copy_steps, got);
    copy_steps(routines<T>::copy_alone, alone);
    // The text is put together only after a failure, because gtest doesn't evaluate what is
    // streamed into an assertion that holds.
    const auto what = [&] {
      std::ostringstream text;
      text << ordering << trans << " " << rows << " x " << cols << ", gap " << gap << ", steps " << stepa << " and "
           << stepb << ", shift " << shift;
      return text.str();
    };
    ASSERT_TRUE(same(got, want)) << what();
    ASSERT_TRUE(same(alone, want)) << what() << ", alone";
  }

  void expect_in_place(char ordering, char trans, int64_t rows, int64_t cols, T alpha, int64_t gap_a, int64_t gap_b) {
    const bool by_rows = (ordering | 0x20) == 'r', turned = transposes(trans);
    // `block` is the number of elements in 64 bytes.
    const int64_t length = by_rows ? cols : rows, lines = by_rows ? rows : cols, block = 64 / sizeof(T);
    const place before{by_rows, std::max<int64_t>(1, length + gap_a)},
        after{by_rows, std::max<int64_t>(1, (turned ? lines : length) + gap_b)};
    // One array holds the matrix before and after, so it is sized for the larger extent, with 2
    // more elements to catch writes past the end.
    auto got = elements<T>(
             in, std::max(before.extent(rows, cols), turned ? after.extent(cols, rows) : after.extent(rows, cols)) + 2),
         want = got;
    const bool square = rows == cols && before.ld == after.ld && turned && !(is_complex<T> && conjugates(trans));
    // Small squares are moved only if the side or the leading dimension is a multiple of `block`.
    // With 8-byte elements, where `block` is 8, side 16 moves, side 12 with ld 12 multiplies, and
    // side 12 with ld 16 moves again. Above 64 rows each such square moves.
    const bool moves = is_one(alpha) && square && (rows > 64 || rows % block == 0 || before.ld % block == 0);
    // The definition takes its source by value, so `want` can be both source and destination.
    define_copy(trans, rows, cols, alpha, moves, want, before, want.data(), after);
    routines<T>::in_place(ordering, trans, rows, cols, as_scalar(alpha), got.data(), before.ld, after.ld);
    ASSERT_TRUE(same(got, want)) << ordering << trans << " " << rows << " x " << cols << ", gaps " << gap_a << " and "
                                 << gap_b;
  }

  inputs in;
  // The -0.0 makes a product visible where a move was due: by the usual formula, (1, -0.0) times
  // (-infinity, -0.0) has the imaginary part 1 * -0.0 + -0.0 * -infinity, which is NaN, while a
  // move keeps -0.0.
  const T one = number<T>(1, -0.0), other = number<T>(2.5, -0.75);
};
using precisions = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Transposition, precisions);

TYPED_TEST(Transposition, CopiesEveryShapeOutOfPlace) {
  // Since 71 is prime, rows * 7 % 71 is a different width for each height: 10 rows get 70 columns,
  // 11 rows get 6.
  for (int64_t rows = 0; rows <= 70; ++rows)
    for (const int64_t cols : {rows, rows * 7 % 71, int64_t(1), int64_t(4), int64_t(33)})
      for (const char ordering : {'R', 'c'})
        for (const char trans : {'N', 't', 'r', 'C'}) {
          this->expect_copy(ordering, trans, rows, cols, this->one, rows % 4);
          // The steps go through 1 and 2 for a, and 1 to 3 for b. When rows is a multiple of 6
          // both are 1.
          this->expect_copy(ordering, trans, rows, cols, this->other, cols % 3, 1 + rows % 2, 1 + rows % 3);
          // An ASSERT inside the helper returns from the helper alone, so the loops have to stop
          // themselves.
          if (this->HasFatalFailure()) return;
        }
}

TYPED_TEST(Transposition, CopiesEveryShapeInPlace) {
  for (int64_t rows = 0; rows <= 70; ++rows)
    for (const int64_t cols : {rows, rows * 7 % 71, int64_t(1), int64_t(33)})
      for (const char ordering : {'r', 'C'})
        for (const char trans : {'n', 'T', 'R', 'c'}) {
          this->expect_in_place(ordering, trans, rows, cols, this->one, 0, 0);
          // Different gaps before and after make the lines change their distance while the matrix
          // stays in the same array.
          this->expect_in_place(ordering, trans, rows, cols, rows % 2 ? this->one : this->other, rows % 3, cols % 4);
          this->expect_in_place(ordering, trans, rows, cols, this->other, 5, 5);
          core::qor_test_fail_allocation(1);         // element by element, when the core has no memory
          this->expect_in_place(ordering, trans, rows, cols, this->other, rows % 5, cols % 2);
          // Lifted before the possible return below, so that no later case or test inherits the
          // failing allocation.
          core::qor_test_fail_allocation(0);
          if (this->HasFatalFailure()) return;
        }
}

// Larger than the caches: streaming stores, collisions of lines in a cache set, several threads.
TYPED_TEST(Transposition, CopiesLargeMatrices) {
  // The size in bytes is nearly the same for all types: for double n is 585, and 1024 x 585 x 8 is
  // 4,792,320 bytes.
  const int64_t n = 4800000 / sizeof(TypeParam) / 1024, block = 64 / sizeof(TypeParam);
  for (const int threads : {1, 3}) {
    core::qor_test_set_threads(threads);
    // The shifts 1 and block - 1 put the result one element after and one element before a
    // multiple of 64 bytes from where it starts without a shift.
    for (const char trans : {'N', 'T', 'R', 'C'})
      for (const int64_t shift : {int64_t(0), int64_t(1), block - 1}) {
        this->expect_copy('R', trans, 1024 + shift, n, this->other, 0, 1, 1, shift);
        // Without a shift there is no gap either, so an untransposed matrix is one run; with a
        // shift each line is followed by a gap of 64 bytes.
        this->expect_copy('R', trans, n, 1024, this->one, shift ? block : 0, 1, 1, shift);
        if (this->HasFatalFailure()) return;
      }
    this->expect_in_place('R', 'T', 1024, 1024, this->one, 0, 0);
    // An odd side with a gap, next to the power of two above, then a shape that isn't square and
    // whose leading dimension goes from 302 to 500.
    this->expect_in_place('R', 'T', 1101, 1101, this->one, 2, 2);
    this->expect_in_place('R', 'T', 500, 300, this->one, 2, 0);
  }
}

TYPED_TEST(Transposition, PartsOfASquareMakeAWhole) {
  using T = TypeParam;
  constexpr int64_t side = square_in_place<T>::side;
  // Sizes around the routine's own `side`: nothing, less than one, an exact multiple, and
  // multiples with a remainder.
  for (const int64_t n : {int64_t(0), side - 1, 2 * side, 9 * side + 3, 70 * side + 1})
    for (const int parts : {1, 2, 5, 20}) {
      const int64_t ld = n + 2;
      // The matrix starts at element 1, so element 0 has to survive as well.
      auto got = elements<T>(this->in, ld * n + 1), want = got;
      define_copy('T', n, n, this->one, true, {got.begin() + 1, got.end()}, {true, ld}, want.data() + 1, {true, ld});
      // The parts run one by one from last to first: together they must give the whole transpose
      // in an order other than the natural one, also when there are more parts than the small
      // sizes can fill.
      for (int part = parts; part-- > 0;) square_in_place(n, got.data() + 1, ld).transpose(unchanged<T>{}, part, parts);
      ASSERT_TRUE(same(got, want)) << n << " in " << parts;
    }
}

TYPED_TEST(Transposition, RunsBatches) {
  using T = TypeParam;
  // The 3 extra elements lie between one matrix and the next and must keep their contents.
  const int64_t rows = 200, cols = 330, stride = rows * cols + 3;
  for (const int threads : {1, 2, 8})
    for (const int64_t batch : {0, 1, 5}) {
      core::qor_test_set_threads(threads);
      // There is always space for 5 matrices, so with a batch of 0 or 1 the comparison also shows
      // whether later ones were touched.
      const auto a = elements<T>(this->in, stride * 5);
      std::vector<T> b(stride * 5), want = b, in_place = a, want_in_place = a;
      for (int64_t k = 0; k < batch; ++k) {
        // Only this matrix is cut out, so the definition can use indexes that start at 0.
        const std::vector<T> one(a.begin() + k * stride, a.begin() + (k + 1) * stride);
        define_copy('C', rows, cols, this->other, false, one, {true, cols}, want.data() + k * stride, {true, rows});
        define_copy(
            'C', rows, cols, this->other, false, one, {true, cols}, want_in_place.data() + k * stride, {true, rows});
      }
      routines<T>::copy_batch(
          'R', 'C', rows, cols, as_scalar(this->other), a.data(), cols, stride, b.data(), rows, stride, batch);
      // The leading dimension goes from cols to rows, but rows * cols elements are needed either
      // way, so one stride serves both.
      routines<T>::in_place_batch(
          'R', 'C', rows, cols, as_scalar(this->other), in_place.data(), cols, rows, stride, batch);
      EXPECT_TRUE(same(b, want)) << batch;
      EXPECT_TRUE(same(in_place, want_in_place)) << batch;
    }
}

TYPED_TEST(Transposition, AddsEveryPairOfOperations) {
  using T = TypeParam;
  const auto check = [&](char ordering, char transa, char transb, int64_t rows, int64_t cols, T alpha, T beta,
                         int64_t gap) {
    const bool by_rows = ordering != 'c';            // any other letter means rows
    // Gives the line length of an operand as it is stored, before its operation. For a 2 x 7
    // result by rows, a transposed operand has 7 lines of 2, so its leading dimension is 2 + gap.
    const auto placed = [&](char trans) { return place{by_rows, (by_rows != transposes(trans) ? cols : rows) + gap}; };
    const place in_a = placed(transa), in_b = placed(transb), in_c = placed('N');
    // With the gap added to both sides, this size is enough for either orientation of an operand.
    const auto a = elements<T>(this->in, (rows + gap) * (cols + gap)), b = this->in.template vector<T>(a.size());
    auto c = elements<T>(this->in, a.size()), want = c, over_a = a, want_over_a = a;
    // Both expected arrays get the same sums but start from different contents, c and a, which
    // must remain in the gaps. The sums read the unchanged a and b.
    for (int64_t i = 0; i < rows; ++i)
      for (int64_t j = 0; j < cols; ++j)
        want[in_c(i, j)] = want_over_a[in_c(i, j)] =
            product(alpha, transa, a[transposes(transa) ? in_a(j, i) : in_a(i, j)]) +
            product(beta, transb, b[transposes(transb) ? in_b(j, i) : in_b(i, j)]);
    const auto add = [&](const T* a, T* c) {
      routines<T>::add(ordering, transa, transb, rows, cols, as_scalar(alpha), a, in_a.ld, as_scalar(beta), b.data(),
          in_b.ld, c, in_c.ld);
    };
    add(a.data(), c.data());
    EXPECT_TRUE(same(c, want)) << ordering << transa << transb << " " << rows << " x " << cols;
    // A transposed a has its elements in other places than the result, so only an untransposed one
    // is also tested as its own destination.
    if (transposes(transa)) return;
    add(over_a.data(), over_a.data());
    EXPECT_TRUE(same(over_a, want_over_a))
        << "over a: " << ordering << transa << transb << " " << rows << " x " << cols;
  };
  for (const char transa : {'N', 't', 'R', 'c'})
    for (const char transb : {'n', 'T', 'r', 'C'})
      for (int64_t rows = 1; rows <= 70; rows += rows < 9 ? 1 : 12)
        for (const int64_t cols : {1, 2, 7, 40, 64}) {
          check('?', transa, transb, rows, cols, this->other, this->one, rows % 3);
          // Alpha zero is no shortcut: the expected values are still multiplied, so an infinity in
          // a must give NaN and not vanish from the sum.
          check('c', transa, transb, rows, cols, number<T>(0, 0), this->other, cols % 4);
        }
  for (const int64_t gap : {0, 1}) {                 // larger than the caches
    check('R', 'N', 'T', 1040 + gap, 1088, this->other, this->one, 0);
    check('R', 'C', 'R', 1040, 1040, this->other, this->one, gap);
  }
}

TYPED_TEST(Transposition, IgnoresCallsThatItCannotRead) {
  using T = TypeParam;
  const auto a = elements<T>(this->in, 100 * 100);
  auto b = this->in.template vector<T>(a.size());
  const auto before = b;
  // Each pair is an ordering and an operation. Two have the right letter with bit 0x80 set, which
  // must not pass for the letter itself.
  const char bad[][2] = {{'X', 'N'}, {'R', 'X'}, {'R', char('T' | 0x80)}, {char('C' | 0x80), 'T'}, {'0', 'C'}};
  for (const int64_t n : {5, 100})                   // the larger ones reach the core's drivers
    for (const auto& [ordering, trans] : bad) {
      routines<T>::copy(ordering, trans, n, n, as_scalar(this->one), a.data(), n, b.data(), n);
      routines<T>::copy_batch(ordering, trans, n, n / 2, as_scalar(this->one), a.data(), n, n, b.data(), n, n, 2);
      routines<T>::in_place(ordering, trans, n, n - 1, as_scalar(this->one), b.data(), n, n);
      // The ordering is valid here and the second operation is 'X', so this call must be ignored
      // for each pair, including the one whose `trans` is valid.
      routines<T>::add(
          'R', trans, 'X', n, n, as_scalar(this->one), a.data(), n, as_scalar(this->one), a.data(), n, b.data(), n);
    }
  const scalar<T> unread{};                    // a null address for double complex
  // With no rows, no columns or no matrices in the batch, the calls must return without reading
  // alpha.
  routines<T>::copy('R', 'T', 0, 5, unread, a.data(), 5, b.data(), 5);
  routines<T>::in_place('R', 'T', 5, 0, unread, b.data(), 5, 5);
  routines<T>::in_place_batch('R', 'T', 5, 5, unread, b.data(), 5, 5, 25, 0);
  routines<T>::add('R', 'T', 'T', 0, 5, unread, a.data(), 5, unread, a.data(), 5, b.data(), 5);
  EXPECT_TRUE(same(b, before));

  auto want = before;                                // a square is the same in both orderings
  define_copy<T>('T', 20, 20, this->one, true, before, {true, 24}, want.data(), {true, 24});
  // Unlike the n by n - 1 calls above, this one has to be carried out in spite of its unknown
  // ordering.
  routines<T>::in_place('?', 'T', 20, 20, as_scalar(this->one), b.data(), 24, 24);
  EXPECT_TRUE(same(b, want));
}

TEST(TranspositionOfBits, KeepsPayloadsOfNaN) {
  // All exponent bits are set and the top bit of the fraction is clear. Adding up to 9999 changes
  // low bits only, so each element remains a signalling NaN with a number of its own. Arithmetic
  // would make it quiet, so only a move of the bits can pass.
  const auto payload = [](int k) { return std::bit_cast<double>(0x7ff0000000000001ull + k); };   // signalling
  std::vector<double> a(100 * 100), b(a.size());
  for (int i = 0; i < 100 * 100; ++i) a[i] = payload(i);
  qor_trans_ry4_qor_domatcopy('R', 'T', 100, 100, 1, a.data(), 100, b.data(), 100);
  qor_trans_ry4_qor_dimatcopy('R', 'T', 100, 100, 1, a.data(), 100, 100);
  for (int i = 0; i < 100 * 100; ++i) {
    // Compared as integers, since NaN never equals NaN. Element i = 203 is row 2, column 3, and
    // must arrive at 3 * 100 + 2 = 302 with its payload.
    ASSERT_EQ(std::bit_cast<uint64_t>(b[i % 100 * 100 + i / 100]), 0x7ff0000000000001ull + i);
    ASSERT_EQ(std::bit_cast<uint64_t>(a[i % 100 * 100 + i / 100]), 0x7ff0000000000001ull + i);
  }
}

}  // namespace
}  // namespace qor::test
