/*
 * Times three routines for matrices of blocks against plain loops: a product with a vector, a
 * product with eight columns and a triangular sweep. For each block size, measure builds one band
 * and lets the library and the plain loops work on the same arrays, then prints a rate for each
 * pair. A single flag ties the conventions together: blocks and dense matrices by rows go with
 * indices from 0, and by columns with indices from 1. The products leave x alone, while the sweep
 * works in place and needs a fresh copy before each run.
 */
#include "bench.h"

#include "numeric/complex.h"
#include "qor_spblas_bsr.h"

using namespace qor;

namespace {

// A band of seven blocks a row, beside a plain loop over the blocks.
template<class T, class Vector, class Dense, class Sweep>
void measure(const char* type, const Vector& vector, const Dense& dense, const Sweep& sweep, bool by_rows) {
  for (const int64_t size : {2, 3, 4, 5, 8, 16}) {
    // Keeps close to 40000 stored values: 1428 rows for blocks of 2, but 22 for blocks of 16.
    const int64_t m = 40000 / (size * size * 7), band = 3, n = 8, one = 1, shift = 0;
    std::vector<T> values;
    std::vector<int64_t> columns, begin, end;
    const int64_t base = by_rows ? 0 : 1;
    for (int64_t i = 0; i < m; ++i) {
      begin.push_back(columns.size() + base);
      for (int64_t j = std::max<int64_t>(0, i - band); j <= std::min(m - 1, i + band); ++j) {
        columns.push_back(j + base);
        for (int64_t k = 0; k < size * size; ++k)
          values.push_back(T{real_of<T>(i == j && k % (size + 1) == 0 ? 4 : .01)});
      }
      end.push_back(columns.size() + base);
    }
    // Sized for eight columns; the product with one vector and the sweep use just the first m *
    // size entries.
    std::vector<T> x(m * size * n, T{1}), y(m * size * n), solved = x;
    const T alpha{1}, beta{};
    const auto plain = [&](int64_t n) {
      // Steps from one row and one column of the dense matrices to the next. By rows with n = 8,
      // entry (2, 3) is at 2 * 8 + 3 = 19; by columns it is at 2 + 3 * m * size.
      const int64_t row = by_rows ? n : 1, column = by_rows ? 1 : m * size;
      for (int64_t i = 0; i < m; ++i)
        for (int64_t p = begin[i] - base; p < end[i] - base; ++p)
          for (int64_t r = 0; r < size; ++r)
            for (int64_t c = 0; c < size; ++c)
              for (int64_t j = 0; j < n; ++j)
                y[(i * size + r) * row + j * column] +=
                    alpha * values[p * size * size + (by_rows ? r * size + c : c * size + r)] *
                    x[((columns[p] - base) * size + c) * row + j * column];
    };
    // Solves with the lower triangle in place, from the first row to the last. The loop over p
    // ends at the first block beyond the diagonal, which needs ascending columns.
    const auto plain_sweep = [&] {
      for (int64_t i = 0; i < m; ++i) {
        // From here on x means the current row of solved, not the vector of ones outside.
        T* const x = &solved[i * size];
        for (int64_t p = begin[i] - base; p < end[i] - base && columns[p] - base <= i; ++p) {
          const int64_t from = columns[p] - base;
          const auto element = [&](int64_t r, int64_t c) {
            return values[p * size * size + (by_rows ? r * size + c : c * size + r)];
          };
          for (int64_t r = 0; r < size; ++r) {
            // A block left of the diagonal is used whole. In the diagonal block just the c < r
            // entries take part, as those unknowns are ready; the division comes once they are
            // subtracted.
            for (int64_t c = 0; c < (from < i ? size : r); ++c) x[r] -= element(r, c) * solved[from * size + c];
            if (from == i) x[r] = quotient(x[r], element(r, r));
          }
        }
      }
    };
    const auto show = [&](const char* what, int64_t n, const auto& times) {
      bench::row(std::string(type) + what + (by_rows ? " 0" : " 1"), "blocks of " + std::to_string(size), times,
          (is_complex<T> ? 8. : 2.) * values.size() * n, bench::unit::flops, bench::peak<T>());
    };
    show(" times vector", 1,
        bench::side_by_side(
            [&] {
              vector(&one, &m, &m, &size, &alpha, values.data(), columns.data(), begin.data(), end.data(), x.data(),
                  &beta, y.data());
            },
            [&] { plain(1); }));
    const int64_t ld = by_rows ? n : m * size;
    show(" times 8 columns", n,
        bench::side_by_side(
            [&] {
              dense(&one, &m, &n, &size, &alpha, values.data(), columns.data(), begin.data(), end.data(), x.data(), &ld,
                  y.data(), &ld, &shift);
            },
            [&] { plain(n); }));
    show(" sweep", 1,
        bench::side_by_side(
            [&] {
              // Without the copy a run would start from the last solution. The plain sweep makes
              // the same copy, so the comparison stays even.
              std::copy_n(x.data(), m * size, solved.data());
              sweep(&one, &one, &m, &one, &size, values.data(), columns.data(), begin.data(), end.data(), solved.data(),
                  &ld, &shift);
            },
            [&] {
              std::copy_n(x.data(), m * size, solved.data());
              plain_sweep();
            }));
  }
}

}  // namespace

// The first line pairs the routines for indices from 0 with by_rows, the second those for indices
// from 1 with columns. Exchanging the flags would hand a routine arrays of the other convention.
#define EACH(p, T)                                                                                 \
  measure<T>(#p, qor_spblas_ry4_##p##bsr0ng__c__gemvout_par, qor_spblas_ry4_cspblas_##p##bsrmmgen, \
      qor_spblas_ry4_##p##bsr_cspblas_gauss, true);                                                \
  measure<T>(#p, qor_spblas_ry4_##p##bsr1ng__f__gemvout_par, qor_spblas_ry4_##p##bsrmmgen,         \
      qor_spblas_ry4_##p##bsr_gauss, false);
BENCH(sparse_blocks) { EACH(s, float) EACH(d, double) EACH(c, cfloat) EACH(z, cdouble) }
