// A real times a complex matrix: the bits of two real products whose sums join every 128 steps.
#include "blas/gemm/unpacked.h"
#include "core/test_control.h"
#include "gemm/orders.h"
#include "qor_blas_mixed.h"

namespace qor {
using namespace blas;

namespace {

using namespace test;

template<class R> struct interface;
#define INTERFACE(p, R)                                                    \
  template<> struct interface<R> {                                         \
    static constexpr auto gemm = qor_blas_ry4_x##p##gemm;                  \
    static constexpr auto scale = qor_blas_ry4_##p##gemm_mscale;           \
    static constexpr auto parts_of_c = qor_blas_ry4_##p##gemm_copyc_fwd;   \
    static constexpr auto c_from_parts = qor_blas_ry4_##p##gemm_copyc_bwd; \
    static constexpr auto buffers = qor_blas_ry4_##p##gemm_getbufs;        \
    static constexpr auto release = qor_blas_ry4_##p##gemm_freebufs;       \
  };
QOR_FOR_MIXED(INTERFACE)

template<class R> class MixedGemm : public ::testing::Test {
public:
  // Taken before the test body and compared after its locals are gone, so a block that a call
  // failed to give back fails the test, also where allocation was made to fail.
  const int64_t blocks = core::qor_test_blocks_in_use();
  ~MixedGemm() { EXPECT_EQ(core::qor_test_blocks_in_use(), blocks); }
};
using real_types = ::testing::Types<float, double>;
TYPED_TEST_SUITE(MixedGemm, real_types);

// The complex operands come with the real product of op(A) and either part of alpha op(B), columns in pairs.
template<class R> struct mixed {
  using T = complex_value<R>;
  product<T> of;
  product<R> parts;

  // The real product gets alpha 1, beta 0 and an untransposed B, because split has already put
  // alpha and op into its columns and joined applies beta later.
  mixed(inputs& in, char ta, char tb, int64_t m, int64_t n, int64_t k, T alpha, T beta)
      : of(in, ta, tb, m, n, k, alpha, beta), parts(in, ta, 'N', m, 2 * n, k, 1, 0) {
    split();
  }
  void split(bool multiplies_by_one = false) {
    for (int64_t j = 0; j < of.n; ++j)
      for (int64_t l = 0; l < of.k; ++l) {
        // An alpha of one copies B unless the caller asks for the multiplication. The two differ
        // for infinity: (1 + inf i) times (1 + 0i) has a real part of 1 - inf * 0, which is NaN.
        const T x = is_one(of.alpha) && !multiplies_by_one ? of.op_b(l, j) : of.alpha * of.op_b(l, j);
        // Column j of the complex operand becomes columns 2j and 2j + 1, so column 3 fills 6 and
        // 7.
        parts.b[l + 2 * j * parts.ldb] = x.re, parts.b[l + (2 * j + 1) * parts.ldb] = x.im;
      }
  }
  std::vector<T> computed() const {
    // Works on a copy, so that of.c stays the old C from which the expected values are built.
    std::vector<T> c = of.c;
    interface<R>::gemm(&of.ta, &of.tb, &of.m, &of.n, &of.k, &of.alpha, parts.a.data(), &parts.lda, of.b.data(), &of.ldb,
        &of.beta, c.data(), &of.ldc);
    return c;
  }
  // The three cases are part of the expected bits: for a zero beta the old value isn't used, even
  // if it is NaN, and for a beta of one it is added without a complex multiplication.
  T joined(T old, R re, R im) const {
    const T sum{re, im};
    return is_zero(of.beta) ? sum : is_one(of.beta) ? old + sum : of.beta * old + sum;
  }
  // The same operands through the routine that doesn't pack, as a reference for calls that should
  // end up there.
  std::vector<T> unpacked() const {
    std::vector<T> c = of.c;
    gemm_unpacked(transposition_of(of.ta), transposition_of(of.tb), of.m, of.n, of.k, of.alpha, parts.a.data(),
        parts.lda, of.b.data(), of.ldb, of.beta, c.data(), of.ldc);
    return c;
  }
};

TYPED_TEST(MixedGemm, HasTheBitsOfTwoRealProducts) {
  using R = TypeParam;
  using T = complex_value<R>;
  inputs in(1);
  const auto check = [&](char ta, char tb, int64_t m, int64_t n, int64_t k, T alpha, T beta) {
    const mixed<R> p(in, ta, tb, m, n, k, alpha, beta);
    product<R> plane[2] = {p.parts, p.parts};             // of one part, so that its last columns are last
    std::vector<T> want = p.of.c;
    for (int part = 0; part < 2; ++part) {
      plane[part].n = n;
      // Gathers every other column: for part 1, column j comes from column 2j + 1 of the pairs.
      for (int64_t j = 0; j < n; ++j)
        std::copy_n(&p.parts.b[(2 * j + part) * p.parts.ldb], k, &plane[part].b[j * p.parts.ldb]);
    }
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        const auto sum = [&](int part) { return blocked_element(plane[part], i, j, R{}, block_shape<R>{128, true}); };
        want[i + j * p.of.ldc] = p.joined(want[i + j * p.of.ldc], sum(0), sum(1));
      }
    ASSERT_TRUE(same(p.computed(), want)) << ta << tb << ' ' << m << " x " << n << " x " << k;
  };
  for (const char ta : {'N', 'T', 'c'})
    for (const char tb : {'n', 'T', 'C', 'x'})
      for (const T alpha : {T{1}, in.next<T>()}) check(ta, tb, 23, 14, 9, alpha, in.next<T>());
  // An extent of 4 is just above the 3 that the next test expects to go unpacked. The alpha here
  // is i, which swaps the parts of B and turns one sign.
  for (const T beta : {T{}, T{1}, in.next<T>()}) check('N', 'N', 4, 4, 4, {0, 1}, beta);
  for (const int64_t n : {5, 8}) check('T', 'C', n, n - 1, n, in.next<T>(), in.next<T>());  // no panels
  // A depth of 128 fills one step exactly, 129 leaves a single term for a second sum, and 260
  // makes sums of 128, 128 and 4.
  for (const int64_t k : {128, 129, 260}) check('T', 'C', 9, 11, k, in.next<T>(), in.next<T>());
  check('N', 'N', 490, 6, 5, {2}, {1}), check('T', 'T', 6, 262, 5, {2}, {}), check('N', 'T', 967, 7, 4, {2}, {});
}

TYPED_TEST(MixedGemm, GoesUnpackedWhereItIsThinOrWithoutMemory) {
  using R = TypeParam;
  using T = complex_value<R>;
  inputs in(2);
  for (const char ta : {'N', 'T'})
    for (const char tb : {'N', 'T', 'C'}) {
      // Each shape is thin in another extent, so rows, columns and depth are tested separately.
      for (const auto& [m, n, k] : {std::array<int64_t, 3>{3, 9, 9}, {9, 3, 9}, {9, 9, 3}}) {
        const mixed<R> p(in, ta, tb, m, n, k, in.next<T>(), in.next<T>());
        EXPECT_TRUE(same(p.computed(), p.unpacked()));
      }
      const mixed<R> p(in, ta, tb, 20, 10, 30, in.next<T>(), in.next<T>());
      // No extent is thin here, so it is the failed allocation that must lead to the unpacked
      // bits. The switch is set back afterwards, or it would reach later calls.
      core::qor_test_fail_allocation(1);
      EXPECT_TRUE(same(p.computed(), p.unpacked()));
      core::qor_test_fail_allocation(0);
    }
}

TYPED_TEST(MixedGemm, OnlyScalesCWithoutProducts) {
  using R = TypeParam;
  using T = complex_value<R>;
  inputs in(3);
  for (const bool no_depth : {false, true})
    for (const T beta : {T{}, T{1}, in.next<T>()}) {
      // Products vanish either through a depth of 0 or through a zero alpha, whose real part is -0
      // to show that the sign doesn't matter.
      mixed<R> p(in, 'N', 'N', 5, 6, no_depth ? 0 : 7, no_depth ? T{1} : T{R(-0.), 0}, beta);
      if (is_zero(beta)) p.of.c[3] = not_a_number<T>();
      // With B full of NaN, a product that is formed all the same shows in C.
      std::fill(p.of.b.begin(), p.of.b.end(), not_a_number<T>());
      std::vector<T> want = p.of.c;
      for (int64_t j = 0; j < 6; ++j)
        for (int64_t i = 0; i < 5; ++i) {
          T& x = want[i + j * p.of.ldc];
          x = is_zero(beta) ? T{} : is_one(beta) ? x : beta * x;
        }
      EXPECT_TRUE(same(p.computed(), want));
      // References are needed to change the extents inside p; a list of plain numbers would hold
      // copies. Without rows or columns C must stay as it is, even for a zero beta and with the
      // NaN in it.
      for (int64_t& extent : {std::ref(p.of.m), std::ref(p.of.n)}) {
        const int64_t old = std::exchange(extent, 0);
        EXPECT_TRUE(same(p.computed(), p.of.c));
        extent = old;
      }
    }
}

// More than a million rows meet B where it was laid down: products by 1 are formed, odd rows add as they come, and
// fewer than four rows behind the last thousand go unpacked.
TEST(MixedGemmTall, TakesColumnsInPairs) {
  using T = cfloat;
  inputs in(4);
  mixed<float> p(in, 'N', 'T', 1000003, 4, 5, T{1}, in.next<T>());
  p.of.b[2] = {1, INFINITY};                            // op(B)(0, 2)
  // B was changed after the constructor had split it, so the parts are formed again, this time
  // with the multiplication by one.
  p.split(true);
  const std::vector<T> c = p.computed();
  // Visits rows 0 to 130, then jumps by m - 140 to row 999993 and goes on to the end. The last ten
  // rows hold seven of the packed part and the three behind it.
  for (int64_t i = 0; i < p.of.m; i += i == 130 ? p.of.m - 140 : 1)
    for (int64_t j = 0; j < p.of.n; ++j) {
      const auto sum = [&](int64_t column) {
        return i < 1000000 ? blocked_element(p.parts, i, column, 0.f, block_shape<float>{128, false})
                           : unpacked_element(p.parts, i, column, 0.f);
      };
      const int64_t at = i + j * p.of.ldc;
      ASSERT_TRUE(same(c[at], p.joined(p.of.c[at], sum(2 * j), sum(2 * j + 1)))) << i << ' ' << j;
    }
}

TYPED_TEST(MixedGemm, CopiesPartsForTheCore) {
  using R = TypeParam;
  using T = complex_value<R>;
  using f = interface<R>;
  inputs in(5);
  // The strides differ from each other and from m, so a mixed-up one moves elements. Row 7 of re
  // lies in the gap and must keep its zero.
  const int64_t m = 7, n = 5, ldc = 9, ld = 8;
  const std::vector<T> c = in.vector<T>(ldc * n);
  std::vector<R> re(ld * n), im(ld * n);
  f::parts_of_c(&m, &n, c.data(), &ldc, re.data(), im.data(), &ld);
  EXPECT_TRUE(same(re[3 + 2 * ld], c[3 + 2 * ldc].re));
  EXPECT_TRUE(same(im[6 + 4 * ld], c[6 + 4 * ldc].im));
  EXPECT_EQ(re[7], 0);
  std::vector<T> back(ldc * n), want = c;
  for (int64_t i = 0; i < ldc * n; ++i)
    if (i % ldc >= m) want[i] = T{};
  f::c_from_parts(&m, &n, back.data(), &ldc, re.data(), im.data(), &ld);
  EXPECT_TRUE(same(back, want));

  T scaled[2] = {{1, std::numeric_limits<R>::infinity()}, {2, 3}};
  const int64_t one = 1;
  const T by_one{1};
  f::scale(&one, &one, &by_one, scaled, &one);          // is a product even so
  EXPECT_TRUE(std::isnan(scaled[0].re));
  // Only one element was to be scaled, so its neighbour stays.
  EXPECT_EQ(scaled[1].im, 3);

  void* raw;
  R* part[4];
  f::buffers(nullptr, nullptr, nullptr, &raw, &part[0], &part[1], &part[2], &part[3]);
  const int64_t bytes[] = {20000000, 20000000, 128 * 5000 * sizeof(R), 128 * 5000 * sizeof(R)};
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(uintptr_t(part[i]) % 4096, 0u);
    // Each buffer is filled with its own number up to the size it must offer, and the last bytes
    // are read only after all are filled: a later buffer that overlaps the end of an earlier one
    // would have changed it.
    std::memset(part[i], i + 1, bytes[i]);
  }
  for (int i = 0; i < 4; ++i) EXPECT_EQ(reinterpret_cast<char*>(part[i])[bytes[i] - 1], i + 1);
  f::release(raw), f::release(nullptr);
  core::qor_test_fail_allocation(1);
  // The pointers still hold the released addresses, so the nulls expected below must have been
  // written by this call.
  f::buffers(nullptr, nullptr, nullptr, &raw, &part[0], &part[1], &part[2], &part[3]);
  core::qor_test_fail_allocation(0);
  EXPECT_EQ(raw, nullptr);
  EXPECT_EQ(part[3], nullptr);
}

TEST(MixedGemmCopy, SplitsTheScaledOperand) {
  inputs in(6);
  const int64_t rows = 7, columns = 5, ld = 8;
  for (const char trans : {'N', 't', 'C'})
    for (const cdouble alpha : {cdouble{1}, in.next<cdouble>()}) {
      const int64_t ldb = 9;
      std::vector<cdouble> b = in.vector<cdouble>(ldb * 9);
      if (is_one(alpha)) b[0].im = INFINITY;            // copied, not multiplied
      std::vector<double> re(ld * columns), im = re;
      // The counts are those of op(B): for 't' and 'C' the stored matrix has 5 rows and 7 columns.
      // Storage of 9 by 9 is enough for both.
      qor_blas_ry4_dzgemm_copyb(&trans, &rows, &columns, b.data(), &ldb, re.data(), im.data(), &ld, &alpha);
      for (int64_t j = 0; j < columns; ++j)
        for (int64_t i = 0; i < rows; ++i) {
          cdouble x = trans == 'N' ? b[i + j * ldb] : b[j + i * ldb];
          if (trans == 'C') x = conj(x);
          if (!is_one(alpha)) x = alpha * x;
          ASSERT_TRUE(same(cdouble{re[i + j * ld], im[i + j * ld]}, x)) << trans << i << ' ' << j;
        }
    }
}

}  // namespace
}  // namespace qor
