// Solves and sweeps on matrices of blocks, beside the loops that anybody would write.
#include "bench.h"
#include "core/sparse_block_solves.h"
#include "qor_sparse_bsr_solves.h"

using namespace qor;
using namespace qor::bench;

namespace {

// A band of blocks that outweigh each other towards the diagonal.
template<class T> struct band_of_blocks {
  int32_t size, rows;
  std::vector<T> values;
  std::vector<int32_t> begin{0}, columns, order, backwards;
  // Owns the arrays that record points into, so the record is good only as long as this member
  // keeps them.
  core::own_block_diagonal<T, int32_t> diagonal;
  core::own_block_smoother<T, int32_t> smoother;
  sparse_diagonal_record<T, int32_t> record{};

  // The number of rows falls with the area of a block, from 8000 for size 1 to 27 for size 17, so
  // the work stays roughly level.
  explicit band_of_blocks(int32_t size) : size(size), rows(std::max(20, 8000 / size / size)) {
    for (int32_t r = 0; r < rows; ++r) {
      for (int32_t c = std::max(0, r - 3); c < std::min(rows, r + 4); ++c) {
        columns.push_back(c);
        // In a block of 3 the test picks k = 0, 4 and 8, the diagonal in either layout. The other
        // values are all equal, so the blocks are symmetric and the same array can be read by rows
        // or by columns. Even at size 17 a row has at most 118 values of .001 beside its 1.
        for (int32_t k = 0; k < size * size; ++k) values.push_back(c == r && k % (size + 1) == 0 ? T{1} : T(.001f));
      }
      begin.push_back(int32_t(columns.size()));
      order.push_back(r), backwards.push_back(rows - 1 - r);
    }
    const core::block_reader<T, int32_t> a(
        {0, values.data(), columns.data(), begin.data(), begin.data() + 1}, rows, size, false);
    // Both are formed before the record is filled, because the pointers taken below are those of
    // the finished arrays.
    diagonal.form(a), smoother.form(a);
    void** const arrays = diagonal_arrays(record);
    arrays[0] = diagonal.reciprocals.get(), arrays[1] = diagonal.factors.get(), arrays[2] = diagonal.pivots.get();
  }
};

// Hands over each sum as soon as it is ready, so use must not write to the part of x that is being
// read.
template<class T, class Use>
inline void plain_rows_times(int64_t n, bool by_columns, const T* block, const T* x, const Use& use) {
  for (int64_t r = 0; r < n; ++r) {
    T sum{};
    for (int64_t k = 0; k < n; ++k) sum = sum + block[by_columns ? r + k * n : r * n + k] * x[k];
    use(r, sum);
  }
}
// One row a call, like the kernels.
template<class T>
__attribute__((noipa)) void plain_solve(
    int64_t i, int64_t n, bool by_columns, const band_of_blocks<T>& a, const T* x, T* y) {
  // Solves for row i alone and reads the rows of y before it, so the calls must go through the
  // rows in ascending order.
  const int64_t area = n * n;
  T* const own = y + i * n;
  for (int64_t r = 0; r < n; ++r) own[r] = x[i * n + r];
  int64_t p = a.begin[i];
  // Stops at the diagonal block without testing for the end of the row, which relies on ascending
  // columns and on a diagonal block in the row.
  for (; a.columns[p] < i; ++p)
    plain_rows_times(n, by_columns, a.values.data() + p * area, y + a.columns[p] * n,
        [&](int64_t r, T sum) { own[r] = own[r] - sum; });
  const T* const block = a.values.data() + p * area;
  // Forward substitution inside the diagonal block: entry r needs the finished entries before it,
  // and a stored reciprocal takes the place of a division.
  for (int64_t r = 0; r < n; ++r) {
    for (int64_t k = 0; k < r; ++k) own[r] = own[r] - block[by_columns ? r + k * n : r * n + k] * own[k];
    own[r] = own[r] * a.diagonal.reciprocals[i * n + r];
  }
}
// Uses up y: the products with earlier rows of x are subtracted from it in place, and then the
// inverse of the diagonal block turns what is left into a row of x.
template<class T> __attribute__((noipa)) void plain_lower(const band_of_blocks<T>& a, T* y, T* x) {
  const int64_t n = a.size, area = n * n;
  for (int64_t i = 0; i < a.rows; ++i) {
    for (int64_t p = a.begin[i]; p < a.begin[i + 1]; ++p)
      if (a.columns[p] < i)
        plain_rows_times(n, false, a.values.data() + p * area, x + a.columns[p] * n,
            [&](int64_t r, T sum) { y[i * n + r] = y[i * n + r] - sum; });
    plain_rows_times(
        n, false, a.smoother.inverse.get() + i * area, y + i * n, [&](int64_t r, T sum) { x[i * n + r] = sum; });
  }
}

template<class T, class Solve, class Lower> void solves(const std::string& p, const Solve& solve, const Lower& lower) {
  for (const int32_t size : {1, 2, 3, 4, 5, 6, 8, 16, 17}) {
    const band_of_blocks<T> a(size);
    const std::vector<T> x(a.rows * size, T{1});
    auto y = x, z = x;
    // A solve uses about half of the stored values, with a multiplication and a subtraction for
    // each, so it comes to one operation per stored value, or four for complex ones.
    const double flops = double(a.columns.size()) * size * size * (is_complex<T> ? 4 : 1);
    const auto show = [&](const std::string& what, const std::array<double, 2>& times) {
      row(what + " " + p, "size " + std::to_string(size), times, flops, unit::flops, peak<T>());
    };
    for (const int32_t layout : {0, 1})
      show(layout ? "solve, blocks by columns" : "solve, blocks by rows",
          side_by_side(
              [&] {
                // The kernel is called once a row, in ascending order, since a row builds on those
                // before it.
                for (int32_t i = 0; i < a.rows; ++i)
                  solve(0, i, size, layout, T{1}, a.values.data(), a.columns.data(), a.begin.data(), a.order.data(),
                      a.diagonal.positions.get(), x.data(), y.data(), 0, &a.record, 23, 0);
              },
              [&] {
                for (int32_t i = 0; i < a.rows; ++i) plain_solve(i, size, layout != 0, a, x.data(), y.data());
              }));
    // The right-hand side is overwritten, so z is filled afresh for every run. Both contenders do
    // this inside the timing and bear the same cost.
    show("lower smoother", side_by_side(
                               [&] {
                                 lower(0, a.rows, a.smoother.inverse.get(), size, 0, a.values.data(), a.begin.data(),
                                     a.columns.data(), (z = x).data(), y.data());
                               },
                               [&] { plain_lower(a, (z = x).data(), y.data()); }));
  }
}
BENCH(sparse_block_solves) {
#define SOLVES(p, T) \
  solves<T>(#p, qor_sparse_##p##_bsr_ntl_sv_ker_i4_ry4, qor_sparse_##p##_bsr_ng_lu_smoother_lower_solve_def_i4_ry4);
  QOR_FOR_ALL(SOLVES)
}

}  // namespace
