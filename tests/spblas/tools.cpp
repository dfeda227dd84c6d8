// Vector and scalar tools, and the sums of what the pieces of a product leave behind.
#include "tools.h"

#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

template<class Tools> struct SparseTools : ::testing::Test {};
TYPED_TEST_SUITE(SparseTools, all_tools);

template<class T> T complex_or_real(real_of<T> re, real_of<T> im) {
  if constexpr (is_complex<T>) return {re, im};
  else return re;
}

TYPED_TEST(SparseTools, SetNegateTestAndClear) {
  TOOLS_UNDER_TEST;
  using R = real_of<T>;
  constexpr R nan = std::numeric_limits<R>::quiet_NaN();
  T x = complex_or_real<T>(nan, nan);
  Tools::ones(&x);
  EXPECT_TRUE(same(x, T{1}));
  x = T{};
  Tools::neones(&x);
  EXPECT_TRUE(same(x, complex_or_real<T>(R(-0.), R(-0.))));
  const struct {
    R re, im;
    int real_flag, complex_flag;
  } cases[] = {{0, 0, 0, 0}, {R(-0.), 0, 0, 0}, {nan, 0, 1, 1}, {0, nan, 0, 1},
      {0, std::numeric_limits<R>::denorm_min(), 0, 1}, {1, 0, 1, 1}};
  for (const auto& c : cases) {
    Int flag = -7;
    x = complex_or_real<T>(c.re, c.im);
    Tools::zerocheck(&x, &flag);
    EXPECT_EQ(flag, is_complex<T> ? c.complex_flag : c.real_flag) << written(x);
  }
  for (const Int n : {-2, 0, 3}) {
    std::vector<T> v(5, T{1}), want = v;
    std::fill_n(want.begin() + 1, std::max<Int>(n, 0), T{});
    Tools::zeros(v.data() + 1, &n);
    EXPECT_TRUE(same(v, want));
  }
}

TYPED_TEST(SparseTools, DenseBlocksAreScaledAndAdded) {
  TOOLS_UNDER_TEST;
  using R = real_of<T>;
  const Int m = 5, n = 3, ldc = 7, ldb = 6;
  for (const T beta : {T{}, complex_or_real<T>(0, R(-0.)), complex_or_real<T>(R(.5), 1),
           complex_or_real<T>(std::numeric_limits<R>::quiet_NaN(), 0)}) {
    const auto b = in.vector<T>(ldb * n);
    auto c = is_zero(beta) ? std::vector<T>(ldc * n, not_a_number<T>()) : in.vector<T>(ldc * n), want = c;
    for (int j = 0; j < n; ++j)
      for (int i = 0; i < m; ++i)
        want[j * ldc + i] = is_zero(beta) ? b[j * ldb + i] : beta * c[j * ldc + i] + b[j * ldb + i];
    for (const Int none : {0, -1}) Tools::matcopy(&none, &n, c.data(), &ldc, b.data(), &ldb, &beta);
    Tools::matcopy(&m, &n, c.data(), &ldc, b.data(), &ldb, &beta);
    EXPECT_TRUE(same(c, want));
  }
}

TYPED_TEST(SparseTools, PartialVectorsAreAddedInOrder) {
  TOOLS_UNDER_TEST;
  const Int ld = 6000, first = 2, last = 5003;
  for (const Int parts : {0, 1, 2, 4, 5}) {
    const auto partials = in.vector<T>(ld * 4);
    auto y = in.vector<T>(ld), want = y;
    for (Int r = first - 1; r < last; ++r)
      for (Int p = 0; p < parts - 1; ++p) want[r] = want[r] + partials[p * ld + r];
    const Int before = first - 1;
    Tools::split_par(&first, &before, &parts, &ld, partials.data(), y.data());
    Tools::split_par(&first, &last, &parts, &ld, partials.data(), y.data());
    EXPECT_TRUE(same(y, want));
  }
}

TYPED_TEST(SparseTools, BlocksAddTheirBuffersInTheirOrder) {
  TOOLS_UNDER_TEST;
  constexpr bool single = std::is_same_v<T, float>;
  const sum_order lower = is_complex<T> ? sum_order{1, 2, 8} : single ? sum_order{4, 4, 16} : sum_order{2, 4, 8};
  const sum_order upper = is_complex<T> ? sum_order{1, 2, 8} : sum_order{4, 1, 4, join::in_order, join::in_order};
  for (const Int n : {0, 1, 7, 99, 100, 103})
    for (const Int count : {-1, 0, 1, 3, 4, 8, 17, 35}) {
      const Int part = 3, end = part + count, stride = n + 2;
      std::vector<std::vector<T>> buffers;
      std::vector<const T*> lower_buffers{nullptr, nullptr}, upper_buffers{nullptr};      // what may not be read
      for (Int k = 0; k < count; ++k) {
        buffers.push_back(in.vector<T>(std::max((part + 1) * n, (count + 1) * stride)));
        lower_buffers.push_back(buffers.back().data()), upper_buffers.push_back(buffers.back().data());
      }
      const auto old = in.vector<T>(n + 1);
      const auto expect = [&](const sum_order& order, const auto& place, const std::vector<T>& y) {
        for (Int i = 0; i < n; ++i) {
          const auto term = [&](int64_t k) { return buffers[k][place(k) + i]; };
          EXPECT_TRUE(same(
              y[i], naive_sum(n >= 100 && i < n / 4 * 4 ? sum_order{} : order, std::max<Int>(count, 0), term, old[i])))
              << n << " rows, " << count << " buffers, row " << i;
        }
        EXPECT_TRUE(same(y[n], old[n]));
      };
      auto y = old;
      Tools::split_syml_par(&end, &n, &part, nullptr, n ? lower_buffers.data() : nullptr, y.data());
      expect(lower, [&](Int) { return (part - 1) * n; }, y);
      y = old;
      Tools::split_symu_par(&n, &stride, &count, nullptr, n ? upper_buffers.data() : nullptr, y.data());
      expect(upper, [&](Int k) { return (count - 1 - k) * stride; }, y);
    }
}

TEST(SparseMemory, AlignedBlocksAndNothingForNothing) {
  const uint64_t none = 0, some = 1000;
  EXPECT_EQ(qor_spblas_ry4_spmalloc(&none), nullptr);
  void* block = qor_spblas_lp64_ry4_spmalloc(&some);
  ASSERT_NE(block, nullptr);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 128, 0u);
  std::memset(block, 1, some);
  qor_spblas_ry4_spfree(&block);
}

}  // namespace
}  // namespace qor
