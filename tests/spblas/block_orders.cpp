// The orders in which the parts of a block matrix add up.
#include "qor_spblas_bsr.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

// Two block rows of a lower triangle: one block beside the diagonal, one on it; wide enough for every partial sum.
template<class T, class Kernel> void check_symmetric(Kernel& run, int base, const sum_order& mirrored, const sum_order& within) {
  inputs in(base);
  const int64_t size = 13, m = 2, one = 1, code = 0, shift = 0;
  const int64_t columns[] = {base, base + 1}, begin[] = {0, 0}, end[] = {0, 2};
  const auto values = in.vector<T>(2 * size * size), x = in.vector<T>(2 * size), old = in.vector<T>(2 * size);
  const T alpha = in.next<T>();
  auto y = old, want = old;
  run(&code, &one, &one, &m, &one, &size, &alpha, values.data(), columns, begin, end, x.data(), nullptr, y.data(), nullptr, &shift);

  const auto at = [&](int block, int64_t r, int64_t c) { return values[(block * size + (base == 0 ? r : c)) * size + (base == 0 ? c : r)]; };
  const auto entry_first = [&](T a, T x) { return (alpha * a) * x; };
  const auto operand_first = [&](T a, T x) { return a * (alpha * x); };
  const T *x0 = x.data(), *x1 = x0 + size;
  T *y0 = want.data(), *y1 = y0 + size;
  for (int64_t r = 0; r < size; ++r)
    for (int64_t c = 0; c < size; ++c) y1[r] = y1[r] + (base == 0 ? entry_first(at(0, r, c), x0[c]) : operand_first(at(0, r, c), x0[c]));
  for (int64_t c = 0; c < size; ++c)
    y0[c] = naive_sum<T>(mirrored, size, [&](int64_t r) { return base == 0 ? operand_first(at(0, r, c), x1[r]) : entry_first(at(0, r, c), x1[r]); }, y0[c]);
  // Rows of the diagonal block for zero-based columns, columns for one-based ones.
  for (int64_t l = 0; l < size; ++l) {
    const int64_t first = base == 0 ? 0 : l + 1, count = base == 0 ? l : size - l - 1;
    const auto line = [&](int64_t e) { return base == 0 ? at(1, l, e) : at(1, e, l); };
    for (int64_t e = first; e < first + count; ++e) y1[e] = y1[e] + operand_first(line(e), x1[l]);
    if (count > 0) y1[l] = naive_sum<T>(within, count, [&](int64_t e) { return entry_first(line(first + e), x1[first + e]); }) + y1[l];
    y1[l] = y1[l] + entry_first(line(l), x1[l]);
  }
  EXPECT_TRUE(same(y, want)) << "columns from " << base;
}

TEST(SparseBlockOrders, SymmetricBlocksTimesAColumn) {
  const sum_order s{4, 2, 8}, d{2, 4, 8}, d_within{2, 2, 8}, c{2, 1, 8, join::pairs, join::halves, leftover::second_round}, c_within{2, 1, 4}, z{};
  check_symmetric<float>(qor_spblas_ry4_cspblas_sbsrmmsym, 0, s, s), check_symmetric<float>(qor_spblas_ry4_sbsrmmsym, 1, s, s);
  check_symmetric<double>(qor_spblas_ry4_cspblas_dbsrmmsym, 0, d, d_within), check_symmetric<double>(qor_spblas_ry4_dbsrmmsym, 1, d, d_within);
  check_symmetric<cfloat>(qor_spblas_ry4_cspblas_cbsrmmsym, 0, c, c_within), check_symmetric<cfloat>(qor_spblas_ry4_cbsrmmsym, 1, c, c_within);
  check_symmetric<cdouble>(qor_spblas_ry4_cspblas_zbsrmmsym, 0, z, z), check_symmetric<cdouble>(qor_spblas_ry4_zbsrmmsym, 1, z, z);
}

// Small blocks of a row take turns among some sums; those left over join one by one.
template<class T, class Kernel> void check_row(Kernel& run, int sums) {
  inputs in(3);
  const int64_t size = 3, count = 9, one = 1, begin = 0, end = count, columns[] = {0, 1, 2, 3, 4, 5, 6, 7, 8};
  const auto values = in.vector<T>(count * size * size), x = in.vector<T>(count * size);
  const T alpha = in.next<T>(), beta = in.next<T>();
  const auto old = in.vector<T>(size);
  auto y = old;
  run(&one, &one, &one, &size, &alpha, values.data(), columns, &begin, &end, x.data(), &beta, y.data());
  for (int64_t r = 0; r < size; ++r) {
    const auto block = [&](int64_t p) {
      const T *a = &values[(p * size + r) * size], *v = &x[p * size];
      return (a[0] * v[0] + a[1] * v[1]) + a[2] * v[2];
    };
    const T total = naive_sum<T>(sum_order{sums, 1, sums}, count, block);
    EXPECT_TRUE(same(y[r], beta * old[r] + alpha * total)) << r;
  }
}
TEST(SparseBlockOrders, SmallBlocksInARow) {
  check_row<float>(qor_spblas_ry4_sbsr0ng__c__gemvout_par, 4);
  check_row<double>(qor_spblas_ry4_dbsr0ng__c__gemvout_par, 2);
  check_row<cfloat>(qor_spblas_ry4_cbsr0ng__c__gemvout_par, 2);
  check_row<cdouble>(qor_spblas_ry4_zbsr0ng__c__gemvout_par, 1);
}

}  // namespace
}  // namespace qor
