// What the core may do with a descriptor, a panel or a packed operand.
#include "core/test_control.h"
#include "orders.h"
#include "qor_blas_gemm.h"
#include "qor_core_blas.h"

namespace qor {
namespace {

using namespace test;

// Gathers the entry points of one element type under common names, so that the typed tests can
// reach them through T alone.
#define FOR_EACH_INTERFACE(p, T)                                               \
  template<> struct interface<T> {                                             \
    static constexpr auto gemm = qor_blas_ry4_x##p##gemm;                      \
    static constexpr auto par = qor_blas_ry4_x##p##gemm_par;                   \
    static constexpr auto ger = qor_blas_ry4_x##p##gemmger;                    \
    static constexpr auto optimal = qor_blas_ry4_##p##gemm_get_optimal_kernel; \
    static constexpr auto kernel = qor_blas_ry4_##p##gemm_get_kernel;          \
    static constexpr auto zero = qor_blas_ry4_##p##gemm_zero_desc;             \
    static constexpr auto release = qor_blas_ry4_##p##gemm_free_bufs;          \
  };
// Declared without a body: a type that the macro does not cover fails to compile.
template<class T> struct interface;
QOR_FOR_ALL(FOR_EACH_INTERFACE)

template<class T> gemm_kernel_desc filled() {
  // The bytes start as 0xAA, so a field that neither call sets shows up as garbage and not as a
  // lucky zero. Clearing has to come first, since the second call fills in what the first would
  // wipe.
  gemm_kernel_desc d;
  std::memset(&d, 0xAA, sizeof d);
  interface<T>::zero(&d);
  interface<T>::optimal(&d);
  return d;
}
// Takes a, b and their leading dimensions apart from p, because some modes read packed panels
// there, with the panel's stride in place of a leading dimension. The result goes to c, so that p
// can serve again.
template<class T>
int par(const product<T>& p, const T* a, int64_t lda, const T* b, int64_t ldb, int mode, gemm_kernel_desc& d,
    std::vector<T>& c) {
  return interface<T>::par(
      &p.ta, &p.tb, &p.m, &p.n, &p.k, &p.alpha, a, &lda, b, &ldb, &p.beta, c.data(), &p.ldc, mode, &d);
}

template<class T> class GemmInterface : public ::testing::Test {};
using all_types = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(GemmInterface, all_types);

// Works out two reference results element by element, one for a padded B panel and one for B read
// in place, then runs the modes against whichever of them applies.
TYPED_TEST(GemmInterface, EveryLoopModeMakesTheSameProduct) {
  using T = TypeParam;
  inputs in(1);
  // Compared again at the end, so a block that any of the calls leaves behind makes the test fail.
  const int64_t blocks = core::qor_test_blocks_in_use();
  for (const char tb : {'N', 'T'})
    for (const T beta : {T{}, T{1}, in.next<T>()}) {
      const product<T> p(in, 'T', tb, 45, 37, 22, in.next<T>(), beta);
      std::vector<T> padded = p.c, in_place = p.c;
      for (int64_t j = 0; j < p.n; ++j)
        for (int64_t i = 0; i < p.m; ++i) {
          T& x = padded[i + j * p.ldc];
          // A zero beta writes a plain zero, because a multiplication could leave -0 or NaN. The
          // scaling must precede both calls of blocked_element, which take an element that is
          // scaled already.
          if (!is_one(beta)) x = is_zero(beta) ? T{} : x * beta;
          // Has to come before the next line, which overwrites the x that both results start from.
          in_place[i + j * p.ldc] = blocked_element(p, i, j, x, block_shape<T>{128, false});
          x = blocked_element(p, i, j, x, block_shape<T>{128, true});
        }
      gemm_kernel_desc d = filled<T>();
      // Sizes below the extents cut the work into pieces: 45 rows would go as 12, 12, 12 and 9,
      // and 37 columns as 16, 16 and 5. The depth of 128 holds all 22 steps, as the reference
      // results assume.
      d.m_blk = 12, d.n_blk = 16;
      d.k_blk = 128;
      void* raw = nullptr;
      gemm_kernel_desc panels = filled<T>();
      // The order matters: block sizes first, then the sizes of the buffers that follow from them,
      // then the memory itself, and last the copies that fill it.
      panels.get_blks_size(&p.m, &p.n, &p.k, &panels);
      ASSERT_EQ(panels.get_bufs_size(a_scratch_b, cut_to_problem, &p.m, &p.n, &p.k, &panels), 0);
      ASSERT_EQ(panels.get_bufs(a_scratch_b, &raw, &panels), 0);
      // Alpha goes into the panel of A and null is passed for B, so it enters the product once, at
      // the same place as in blocked_element.
      panels.copyat(&p.m, &p.k, p.a.data(), &p.lda, panels.a.buf, &panels.a.stride, &p.alpha);
      (tb == 'N' ? panels.copybn : panels.copybt)(
          &p.k, &p.n, p.b.data(), &p.ldb, panels.b.buf, &panels.b.stride, nullptr);
      const T *a = static_cast<T*>(panels.a.buf), *b = static_cast<T*>(panels.b.buf);
      const auto makes = [&](int mode, const std::vector<T>& want) -> ::testing::AssertionResult {
        // Modes 8 and 16 read A as a panel, 32 reads B as one and 64 reads both. The remaining
        // modes get the plain matrices.
        const bool a_panel = mode == 8 || mode == 16 || mode == 64, b_panel = mode == 32 || mode == 64;
        std::vector<T> c = p.c;
        const int result = par(p, a_panel ? a : p.a.data(), a_panel ? panels.a.stride : p.lda, b_panel ? b : p.b.data(),
            b_panel ? panels.b.stride : p.ldb, mode, d, c);
        if (result != 0) return ::testing::AssertionFailure() << "status " << result;
        return same(c, want);
      };
      // Padding carries the 22 steps on to 24, so no leftover steps remain. In place the sum stops
      // at 22, which can round differently, hence the separate reference for modes 4 and 16.
      for (const int mode : {2, 8, 32, 128, 256}) EXPECT_TRUE(makes(mode, padded)) << mode;
      for (const int mode : {4, 16}) EXPECT_TRUE(makes(mode, in_place)) << mode;
      // Mode 0 leaves the choice to the library. In single precision B stays in place here, since
      // 22 * 37 * 4 = 3256 bytes is far below the limit that expected() uses.
      EXPECT_TRUE(makes(0, letter_of<T> == 's' ? in_place : padded));
      if (is_zero(beta) || is_one(beta)) {
        EXPECT_TRUE(makes(64, padded));
        // The panels were filled to a depth of 22, so cutting them at 4 would misread them. The
        // product must come out the same, and the caller's own value must still be 4 afterwards.
        d.k_blk = 4;                                       // less than the panels hold
        EXPECT_TRUE(makes(64, padded));
        EXPECT_EQ(d.k_blk, 4);
      }
      std::vector<T> c = p.c;
      // A mode outside the known ones is refused with status 1.
      EXPECT_EQ(par(p, a, 1, b, 1, 3, d, c), 1);
      for (const int mode : {8, 16, 32, 64}) {              // operands that no other road could read
        // Without memory these modes must report status 1, as no fallback can read a packed
        // operand like an ordinary matrix. The failure is switched off straight after the call,
        // before anything else allocates.
        core::qor_test_fail_allocation(1);
        EXPECT_EQ(par(p, a, panels.a.stride, b, panels.b.stride, mode, d, c), 1);
        core::qor_test_fail_allocation(0);
      }
      interface<T>::release(raw);
    }
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
}

// Its own routines may count on them.
TYPED_TEST(GemmInterface, ACallersRecordKeepsItsSizes) {
  using T = TypeParam;
  inputs in(2);
  const product<T> p(in, 'N', 'N', 24, 16, 256, in.next<T>(), T{1});
  gemm_kernel_desc d = filled<T>();
  std::vector<T> c = p.c;
  EXPECT_EQ(par(p, p.a.data(), p.lda, p.b.data(), p.ldb, 2, d, c), 0);
  // The test sets no block sizes itself, so k_blk is read after the call has put it into the
  // record. Strides count elements and sizes count bytes: for double with a depth of 256, a.size
  // is 24 * 256 * 8 + 512 = 49664.
  const int64_t depth = std::min(d.k_blk, p.k), size = sizeof(T);
  EXPECT_EQ(d.a.stride, d.mr * depth);
  EXPECT_EQ(d.a.size, p.m * depth * size + 512);
  EXPECT_EQ(d.b.stride, d.nr * depth);
}

TEST(GemmInterface, RealProductsNeedNoConjugatingCopy) {
  inputs in(6);
  product<double> p(in, 'C', 'C', 20, 16, 12, in.next<double>(), 1);
  // Computed before the call, because p.c is both the input and the place of the result.
  const std::vector<double> want = expected(p);
  gemm_kernel_desc d = filled<double>();
  // With both pointers null, a call through either would crash, so the real product has to get by
  // with the ordinary transposing copies even for the letter C.
  d.copyac = d.copybc = nullptr;
  EXPECT_EQ(par(p, p.a.data(), p.lda, p.b.data(), p.ldb, 2, d, p.c), 0);
  EXPECT_TRUE(same(p.c, want));
}

// The core may tell a copy by its address.
TEST(GemmInterface, DescriptorsNameExportedCopies) {
  const gemm_kernel_desc d = filled<double>(), z = filled<cdouble>();
  EXPECT_EQ(d.copyan, qor_blas_ry4_dgemm_copyan);
  // For real types the conjugating entry is the transposing function itself, at the same address.
  // The complex descriptor below has separate functions for the two.
  EXPECT_EQ(d.copyac, qor_blas_ry4_dgemm_copyat);
  EXPECT_EQ(d.copybn, qor_blas_ry4_dgemm_copybn);
  EXPECT_EQ(d.copybc, qor_blas_ry4_dgemm_copybt);
  EXPECT_EQ(z.copyat, qor_blas_ry4_zgemm_copyat);
  EXPECT_EQ(z.copyac, qor_blas_ry4_zgemm_copyac);
  EXPECT_EQ(z.copybc, qor_blas_ry4_zgemm_copybc);
}

TYPED_TEST(GemmInterface, BlocksFollowDepthColumnsAndCache) {
  using T = TypeParam;
  constexpr bool complex = is_complex<T>;
  struct {
    // Up to 255 the depth is rounded up to a multiple of four, but is at least 128: 130 becomes
    // 132. Between 256 and 512 real types halve it first, so 259 gives 129 and then 132, and 511
    // gives 255 and then 256. Complex types take 128 from 256 up to 1024.
    int64_t k, real, complex;
  } const depths[] = {{0, 128, 128}, {1, 128, 128}, {130, 132, 132}, {255, 256, 256}, {256, 256, 128}, {257, 128, 128},
      {259, 132, 128}, {511, 256, 128}, {1024, 256, 128}, {1025, 256, 256}};
  const int64_t one = 1;
  for (const auto& row : depths) {
    gemm_kernel_desc d = filled<T>();
    d.get_blks_size(&one, &one, &row.k, &d);
    EXPECT_EQ(d.k_blk, complex ? row.complex : row.real) << row.k;
    // One column is rounded up to a whole strip, of 8 columns for real types and 4 for complex
    // ones.
    EXPECT_EQ(d.n_blk, complex ? 4 : 8);
  }
  const int64_t wide = 100000;
  int64_t rows[2];
  // Exactly 4 MB and one byte more, to pin down on which side of the step the limit itself lies.
  for (const int64_t cache : {int64_t(4) << 20, (int64_t(4) << 20) + 1}) {
    const core::cache_record record{{1, 0, 0, cache, 0}};
    core::qor_test_set_cache(&record);
    gemm_kernel_desc d = filled<T>();
    d.get_blks_size(&one, &wide, &one, &d);
    EXPECT_EQ(d.n_blk, letter_of<T> == 'z' ? 2000 : 5000);
    // The comparison serves as the index: 0 for the cache at the limit, 1 for the larger one.
    rows[cache > 4 << 20] = d.m_blk;
  }
  core::qor_test_set_cache(nullptr);
  // Rows follow the letters s, d, c, z, and columns the two caches. For cfloat, find returns 2, so
  // 320 and 512 rows are expected.
  const int64_t want[4][2] = {{768, 1280}, {384, 640}, {320, 512}, {160, 256}};
  const int t = std::string("sdcz").find(char(letter_of<T>));
  EXPECT_EQ(rows[0], want[t][0]);
  EXPECT_EQ(rows[1], want[t][1]);

  gemm_kernel_desc d = filled<T>(), before = d;
  // Starts as something other than null, so that the last check proves the refused call has
  // cleared it.
  void* raw = &d;
  EXPECT_EQ(interface<T>::kernel(-1, &d), 1);
  EXPECT_EQ(interface<T>::kernel(2, &d), 1);
  EXPECT_EQ(d.get_bufs_size(107, cut_to_problem, &one, &one, &one, &d), 1);
  EXPECT_EQ(d.get_bufs_size(a_panel, 109, &one, &one, &one, &d), 1);
  // The four refused calls above must not have changed a single byte of the record.
  EXPECT_EQ(std::memcmp(&d, &before, sizeof d), 0);
  EXPECT_EQ(d.get_bufs(sizes_of_both, &raw, &d), 1);
  EXPECT_EQ(raw, nullptr);
}

TYPED_TEST(GemmInterface, RankOneTakesItsVectorsAsTheyLie) {
  using T = TypeParam;
  inputs in(2);
  for (const int64_t inc : {1, 3})
    for (const T alpha : {T{}, in.next<T>()})
      for (const T beta : {T{}, T{1}, in.next<T>()})
        for (const char letter : {'T', 'C'}) {
          // The transposed first operand is a matrix of one row, so its leading dimension is the
          // step inc between the elements of x. In the same way incy is the leading dimension of
          // y.
          const int64_t m = 19, n = 3, ldc = 20, incy = 2;
          const auto x = in.vector<T>(m * inc), y = in.vector<T>(n * incy);
          auto c = in.vector<T>(ldc * n), want = c;
          const bool conjugates = is_complex<T> && letter == 'C';
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) {
              T& e = want[i + j * ldc];
              // Alpha is multiplied into y before x comes in. The other order could round
              // differently, and the comparison is exact.
              const T u = x[i * inc], p = (conjugates ? conj(u) : u) * (alpha * y[j * incy]);
              // With alpha zero just the scaling by beta remains. A beta of zero never reads the
              // old element, and a beta of one adds without a multiplication.
              if (is_zero(alpha)) e = is_zero(beta) ? T{} : is_one(beta) ? e : e * beta;
              else e = is_zero(beta) ? p : is_one(beta) ? e + p : e * beta + p;
            }
          interface<T>::ger(&letter, "N", &m, &n, &alpha, x.data(), &inc, y.data(), &incy, &beta, c.data(), &ldc);
          EXPECT_TRUE(same(c, want));
        }
}

// The parameter has the type of this library's own gemm, so the core's function must have the same
// signature to compile here.
template<class T> void check_core(decltype(interface<T>::gemm) core_gemm) {
  inputs in(5);
  product<T> p(in, 'N', 'T', 12, 9, 11, in.next<T>(), in.next<T>());
  const std::vector<T> want = expected(p);
  core_gemm(
      &p.ta, &p.tb, &p.m, &p.n, &p.k, &p.alpha, p.a.data(), &p.lda, p.b.data(), &p.ldb, &p.beta, p.c.data(), &p.ldc);
  EXPECT_TRUE(same(p.c, want));
}
TEST(GemmInterface, TheCoreOffersTheSameProducts) {
  check_core<float>(qor_blas_sgemm), check_core<double>(qor_blas_dgemm), check_core<cfloat>(qor_blas_cgemm),
      check_core<cdouble>(qor_blas_zgemm);
}

TEST(GemmPanels, PadTheirStrips) {
  std::vector<double> a(15), panel(64, -1);
  for (int i = 0; i < 15; ++i) a[i] = i;                    // 3 x 5
  const int64_t m = 3, k = 5, lda = 3, stride = 20;
  const double two = 2;
  qor_blas_ry4_dgemm_copyan(&m, &k, a.data(), &lda, panel.data(), &stride, &two);
  // Strips are two rows wide, so index 9 is row 1 of step 4, which is a[1 + 4 * 3] = 13, doubled
  // to 26. The 5 steps are padded to 8, which fills indexes up to 15 with zeros.
  EXPECT_EQ(panel[9], 2 * a[13]);
  EXPECT_EQ(panel[15], 0);
  EXPECT_EQ(panel[16], -1);                                 // between strips nothing is written
  // The second strip begins at the stride of 20 and holds the single row left over. Its missing
  // partner at index 29 is written as zero.
  EXPECT_EQ(panel[20 + 8], 2 * a[14]);
  EXPECT_EQ(panel[20 + 9], 0);

  const int64_t depth = 2, columns = 3, ldb = 2, b_stride = 32;
  std::vector<double> strip(20, -1);
  qor_blas_ry4_dgemm_copybn(&depth, &columns, a.data(), &ldb, strip.data(), &b_stride, nullptr);
  // Three columns are padded to four and two steps to four, so 16 elements are written. Step 0
  // gives 0, 2, 4, 0 and step 1 gives 1, 3, 5, 0, then two steps of zeros follow, and the rest
  // stays -1.
  const std::vector<double> want = {0, 2, 4, 0, 1, 3, 5, 0, 0, 0, 0, 0, 0, 0, 0, 0, -1, -1, -1, -1};
  EXPECT_TRUE(same(strip, want));
}

// The panels of a product of real A and complex B, multiplied by the kernel they are made for.
template<class R> void check_parts() {
  using C = complex_value<R>;
  inputs in(3);
  const int64_t m = 13, n = 15, k = 9;
  const auto a = in.vector<R>(m * k);
  const auto b = in.vector<C>(k * n);
  for (const C alpha : {C{1, 0}, C{R(.5), 2}}) {
    gemm_kernel_desc d = filled<R>();
    d.get_blks_size(&m, &n, &k, &d);
    d.get_bufs_size(a_scratch_b, cut_to_problem, &m, &n, &k, &d);
    void *raw, *second;
    d.get_bufs(a_scratch_b, &raw, &d);
    // The copy shares the buffers of d until get_bufs gives it a B panel of its own. One panel
    // takes the real parts of B and the other the imaginary parts.
    gemm_kernel_desc e = d;
    e.get_bufs(b_panel, &second, &e);
    void* panels[2] = {d.b.buf, e.b.buf};
    // Counted in real numbers, of which each complex element has two.
    const int64_t ldb = 2 * n;
    EXPECT_EQ(d.pack_a(256, "N", nullptr, nullptr, nullptr, &m, &k, a.data(), &m, &d.a.buf, &d.a.stride, nullptr), 1);
    EXPECT_EQ(d.pack_a(4096, "N", nullptr, nullptr, nullptr, &m, &k, a.data(), &m, &d.a.buf, &d.a.stride, nullptr), 0);
    // Alpha and the conjugation are worked into the two panels here, so the real kernel below runs
    // with alpha one.
    EXPECT_EQ(d.pack_b(4096, "C", nullptr, nullptr, nullptr, &k, &n, b.data(), &ldb, panels, &d.b.stride, &alpha), 0);
    std::vector<R> c[2] = {std::vector<R>(m * n), std::vector<R>(m * n)};
    const R one = 1, zero = 0;
    // As A is real, the parts never mix: panel 0 gives the real part of the product and panel 1
    // the imaginary part.
    for (int part = 0; part < 2; ++part)
      EXPECT_EQ(interface<R>::par("N", "N", &m, &n, &k, &one, static_cast<R*>(d.a.buf), &d.a.stride,
                    static_cast<R*>(panels[part]), &d.b.stride, &zero, c[part].data(), &m, 64, &e),
          0);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        wider<C> sum{};
        for (int64_t l = 0; l < k; ++l) sum += widen(alpha) * widen(conj(b[j + l * n])) * wider<R>(a[i + l * m]);
        EXPECT_TRUE(near(C{c[0][i + j * m], c[1][i + j * m]}, sum, 40 * epsilon<R>));
      }
    // Both blocks have to be released, since e acquired a second one beside that of d.
    interface<R>::release(raw), interface<R>::release(second);
  }
}
TEST(GemmPanels, SplitComplexOperands) { check_parts<float>(), check_parts<double>(); }

TEST(GemmPack, LaysOperandsDownScaled) {
  const double from[6] = {1, 2, 3, 4, 5, 6}, alpha = 2;
  const int64_t m = 3, n = 9, k = 2, ldt = 2, ldto = 4;
  double to[8] = {};
  qor_blas_ry4_xdgemm_pack("a", "T", &m, &n, &k, &alpha, from, &ldt, to, &ldto);
  // The transposed source has 1, 3, 5 as its first column, so to[1] is 2 * 3, and to[4], the top
  // of the second column, is 2 * 2. Row 3 lies between m and the leading dimension and stays
  // untouched.
  EXPECT_EQ(to[1], 6);
  EXPECT_EQ(to[4], 4);
  EXPECT_EQ(to[3], 0);
  const int64_t large = 1000, none = 0;
  // This is made up like the size below: 8 * 1088 * 1088 + 4096 + 0x400080.
  EXPECT_EQ(qor_blas_ry4_dgemm_pack_get_size("A", &large, &none, &large), 13668480);
  EXPECT_EQ(qor_blas_ry4_sgemm_pack_get_size("B", &none, &large, &large), 4 * 1152 * 1152 + 4096 + 0x400080);
}

template<class T> void check_three(decltype(interface<T>::gemm) three, const char* name) {
  inputs in(4);
  const T beta = in.next<T>();
  for (const char ta : {'N', 't', 'C'})
    for (const char tb : {'n', 'T', 'c'}) {
      product<T> p(in, ta, tb, 21, 1003, 130, in.next<T>(), tb == 'T' ? T{} : beta);
      const product<T> old = p;
      const auto call = [&](const char* letter) {
        three(letter, &p.tb, &p.m, &p.n, &p.k, &p.alpha, p.a.data(), &p.lda, p.b.data(), &p.ldb, &p.beta, p.c.data(),
            &p.ldc);
      };
      call(&ta);
      // A sample of 17 of the 1003 columns, with all their rows, keeps the wide reference sums
      // affordable.
      for (int64_t j = 0; j < p.n; j += 59)
        for (int64_t i = 0; i < p.m; ++i) {
          wider<T> sum{};
          for (int64_t l = 0; l < p.k; ++l) sum += widen(p.op_a(i, l)) * widen(p.op_b(l, j));
          // Compared within a tolerance and not to the last bit, unlike the fallback below, which
          // must match the plain product exactly.
          ASSERT_TRUE(near(p.c[i + j * p.ldc], widen(p.alpha) * sum + widen(p.beta) * widen(old.c[i + j * p.ldc]),
              300 * epsilon<T>));
        }
      p.c = old.c;
      // An unknown letter must leave C as it was.
      call("x");
      EXPECT_TRUE(same(p.c, old.c));
      p.c = old.c;                                           // short of memory it is the plain product
      core::qor_test_last_warning();
      core::qor_test_fail_allocation(1);
      call(&ta);
      core::qor_test_fail_allocation(0);
      EXPECT_TRUE(same(p.c, expected(old)));
      // Falling back is not silent: the warning has to name the routine that ran short of memory.
      EXPECT_NE(std::string(core::qor_test_last_warning()).find(name), std::string::npos);
    }
}
TEST(GemmByThree, MatchesThePlainProduct) {
  const int64_t blocks = core::qor_test_blocks_in_use();
  check_three<cfloat>(qor_blas_ry4_xcgemm3m, "CGEMM3M");
  check_three<cdouble>(qor_blas_ry4_xzgemm3m, "ZGEMM3M");
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
}

}  // namespace
}  // namespace qor
