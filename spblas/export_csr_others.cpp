// Two products that stand outside the family of names.
#include <algorithm>

#include "kernel_name.h"
#include "numeric/ordered_sum.h"
#include "numeric/sparse_rows.h"
#include "qor_spblas_csr.h"

namespace qor {

// y := A x for rows first to last, counted from 1 and both included. y is overwritten, and an
// empty row gives 0.
template<class Int>
static void plain_product(int64_t first, int64_t last, const double* values, const Int* columns, const Int* positions,
    const double* x, double* y) {
  const csr_matrix<double, Int> a{values, columns, positions, positions + 1};
  for (int64_t r = first - 1; r < last; ++r) {
    const auto row = a[r];
    const auto term = [&](int64_t k) { return row.values[k] * x[row.columns[k] - 1]; };
    double sum = 0;
    // Six terms are summed as (t0 + t1 + t2 + t3) + (t4 + t5). Another grouping may round
    // differently.
    for (int64_t k = 0; k < row.size;) {  // groups of four terms, the last one shorter
      const int64_t end = std::min(k + 4, row.size);
      double group = term(k);
      while (++k < end) group += term(k);
      sum += group;
    }
    y[r] = sum;
  }
}

// y := y + A x with one triangle stored, so y must hold its starting values.
template<class Int>
static void symmetric_product(bool lower, int64_t m, const double* values, const Int* columns, const Int* positions,
    const double* x, double* y, int64_t base) {
  for (int64_t r = 0; r < m; ++r) {
    int64_t from = positions[r], to = positions[r + 1];
    if (from >= to) continue;
    // The diagonal is looked for only at the row's end in a lower triangle and at its start in an
    // upper one. It leaves the range here, or the two steps below would count it twice.
    if (const int64_t p = lower ? to - 1 : from; columns[p] - base == r) {
      y[r] += values[p] * x[r];
      lower ? --to : ++from;
    }
    // The mirrored entries go to the rows that their columns name.
    for (int64_t p = from; p < to; ++p) y[columns[p] - base] += values[p] * x[r];
    y[r] += ordered_sum<sum_order{2, 1, 8}>(
        to - from, [=](int64_t k) { return x[columns[from + k] - base] * values[from + k]; }, 0.0);
  }
}

// These names don't follow the parsed pattern, so the bodies do without K.
SPARSE_DEFINE(QOR_CSR_PLAIN_PIECE, double, dcsr1ng__f__gemvout_par,
    plain_product(*first, *last, values, columns, row_begin, x, y))
SPARSE_DEFINE(
    QOR_CSR_SYMMETRIC, double, dcsrsymmvs, symmetric_product(*lower != 0, *m, values, columns, row_begin, x, y, *base))

}  // namespace qor
