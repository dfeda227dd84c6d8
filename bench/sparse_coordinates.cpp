/*
 * Times products of a matrix in coordinates with one vector and with eight columns against a plain
 * loop over the entries. The function measure makes up the entries once, row by row, and both
 * contenders read the same arrays and write to the same y. One flag decides whether the dense
 * matrices lie by rows with indices from 0 or by columns with indices from 1, and it must fit the
 * routines that are passed in. The results are rates in flops, with 2 for an entry and column, or
 * 8 for complex numbers.
 */
#include "bench.h"

#include "numeric/complex.h"
#include "qor_spblas_coo.h"

using namespace qor;

namespace {

// Entries row by row, beside a plain loop over them.
template<class T, class Vector, class Dense>
void measure(const char* type, const Vector& vector, const Dense& dense, const char* kind, bool by_rows) {
  const int64_t rows = 20000, each = 12, size = rows * each, one = 1, n = 8, base = by_rows ? 0 : 1;
  std::vector<T> values(size, T{1}), x(rows * n, T{1}), y(rows * n);
  std::vector<int64_t> row(size), column(size);
  // Scatters the twelve entries of a row over a window of 1000 columns that starts at seven times
  // the row and wraps at the end. For p = 25 the row is 2 and the column 2 * 7 + 1 * 25 % 1000 =
  // 39, before the base is added. The columns within a row need not ascend.
  for (int64_t p = 0; p < size; ++p)
    row[p] = p / each + base, column[p] = (p / each * 7 + p % each * p % 1000) % rows + base;
  const T alpha{1};
  const auto plain = [&](int64_t n) {
    // By rows, neighbours in a column are n apart and those in a row 1; by columns it is 1 and the
    // number of rows. The parameter n hides the outer one, so the same loop serves one vector and
    // eight columns.
    const int64_t r = by_rows ? n : 1, c = by_rows ? 1 : rows;
    for (int64_t p = 0; p < size; ++p)
      for (int64_t j = 0; j < n; ++j)
        y[(row[p] - base) * r + j * c] += alpha * values[p] * x[(column[p] - base) * r + j * c];
  };
  const auto show = [&](const std::string& what, int64_t n, const auto& times) {
    bench::row(type + what, kind, times, (is_complex<T> ? 8. : 2.) * size * n, bench::unit::flops, bench::peak<T>());
  };
  const int64_t ld = by_rows ? n : rows;
  show(" times vector", 1,
      bench::side_by_side(
          [&] {
            vector(
                &one, &size, &rows, &rows, &alpha, values.data(), row.data(), column.data(), &size, x.data(), y.data());
          },
          [&] { plain(1); }));
  show(" times 8 columns", n,
      bench::side_by_side(
          [&] {
            dense(&one, &n, &rows, &rows, &alpha, values.data(), row.data(), column.data(), &size, x.data(), &ld,
                y.data(), &ld, &alpha);
          },
          [&] { plain(n); }));
}

}  // namespace

// The base in a routine's name, 0 or 1, has to agree with the flag at the end, because measure
// derives the indices and the dense layout from it.
#define EACH(p, T)                                                                                   \
  measure<T>(#p, qor_spblas_ry4_##p##coo0ng__c__mvout_par, qor_spblas_ry4_##p##coo0ng__c__mmout_par, \
      "general, by rows", true);                                                                     \
  measure<T>(#p, qor_spblas_ry4_##p##coo1ng__f__mvout_par, qor_spblas_ry4_##p##coo1ng__f__mmout_par, \
      "general, by columns", false);                                                                 \
  measure<T>(#p, qor_spblas_ry4_##p##coo0ntlnc__mvout_par, qor_spblas_ry4_##p##coo0ntlnc__mmout_par, \
      "triangular, by rows", true);
BENCH(sparse_coordinates) { QOR_FOR_ALL(EACH) }
