// Solves with matrices in coordinates beside a plain loop that goes from row to row by lists of positions, and like
// them passes over entries outside the matrix.
#include "bench.h"
#include "numeric/complex.h"
#include "qor_spblas_coo_solves.h"
#include "sparse_matrices.h"

using namespace qor;
using namespace qor::bench;

namespace {

// A lower triangle with ones on its diagonal, as three parallel arrays of values, rows and columns
// counted from 0.
template<class T> struct triangle {
  const char* name;
  int32_t order, size;
  std::vector<T> values;
  std::vector<int32_t> rows, columns;

  triangle(const csr_sample<T, int32_t>& a, bool shuffled) : name(a.name), order(a.rows) {
    for (int32_t r = 0; r < order; ++r) {
      // Keeps what lies strictly below the diagonal, scaled down by a thousand. The sample's own
      // diagonal is dropped, and a 1 is appended after the other entries of each row, so no row
      // lacks a divisor.
      for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k)
        if (a.columns[k] < r)
          values.push_back(real_of<T>(1e-3) * a.values[k]), rows.push_back(r), columns.push_back(a.columns[k]);
      values.push_back(T{1}), rows.push_back(r), columns.push_back(r);
    }
    size = int32_t(values.size());
    std::mt19937_64 random(1);
    // A shuffle from the back: j falls in 0 to i, and the three arrays swap the same places, so an
    // entry keeps its row and column. The fixed seed gives the same order in every run.
    for (int32_t i = size - 1; shuffled && i > 0; --i) {
      const auto j = random() % (i + 1);
      std::swap(values[i], values[j]), std::swap(rows[i], rows[j]), std::swap(columns[i], columns[j]);
    }
  }
};

// Row-major, n columns.
template<class T> __attribute__((noinline)) void plain_solve(const triangle<T>& a, int64_t n, T* c) {
  // The lists are built anew in each call, so their cost is part of the time and is shared by the
  // n columns. The two extra places in begin let the counts turn into bounds without a second
  // array.
  std::vector<int32_t> begin(a.order + 2), diagonal(a.order), list(a.size);
  // Two tests are enough, because the callers also require that the row is not less than the
  // column: that bounds the row from below and the column from above.
  const auto inside = [&](int32_t p) { return a.columns[p] >= 0 && a.rows[p] < a.order; };
  for (int32_t p = 0; p < a.size; ++p)
    if (a.rows[p] > a.columns[p] && inside(p)) ++begin[a.rows[p] + 2];
    else if (a.rows[p] == a.columns[p] && inside(p)) diagonal[a.rows[p]] = p;
  for (int32_t r = 2; r <= a.order; ++r) begin[r] += begin[r - 1];
  // Filling moves begin[r + 1] from the start of row r to its end. In the example begin becomes 0
  // 0 2 3 1, so row 1 has places 0 to 1 and row 2 has place 2.
  for (int32_t p = 0; p < a.size; ++p)
    if (a.rows[p] > a.columns[p] && inside(p)) list[begin[a.rows[p] + 1]++] = p;
  // Rows must ascend, as row r uses the results of the rows before it; the columns of c do not
  // depend on each other.
  for (int64_t j = 0; j < n; ++j)
    for (int32_t r = 0; r < a.order; ++r) {
      T sum{};
      for (int32_t k = begin[r]; k < begin[r + 1]; ++k) sum += a.values[list[k]] * c[a.columns[list[k]] * n + j];
      c[r * n + j] = quotient(c[r * n + j] - sum, a.values[diagonal[r]]);
    }
}

// Function types whose parameters come from the macros, so a kernel with other parameters fails to
// compile when it is passed to solve_rows.
template<class T> using vector_kernel = void(QOR_COO_VECTOR_SOLVE(T, int32_t));
template<class T> using dense_kernel = void(QOR_COO_DENSE_SOLVE(T, int32_t));

template<class T> void solve_rows(const char* name, vector_kernel<T>* vector, dense_kernel<T>* dense, int64_t entries) {
  for (const auto& sample : all_samples<T, int32_t>(entries))
    for (const bool shuffled : {false, true})
      for (const int32_t n : {1, 8, 32}) {
        // The triangle is built outside the timing, while the plain loop's sorting by rows is
        // inside it.
        const triangle<T> a(sample, shuffled);
        std::vector<T> c(int64_t(a.order) * n, T{1});
        const int32_t first = 1;
        const auto t = side_by_side(
            [&] {
              if (n == 1)
                vector(&a.order, nullptr, nullptr, a.values.data(), a.rows.data(), a.columns.data(), &a.size, nullptr,
                    c.data());
              else
                dense(&first, &n, &a.order, nullptr, nullptr, a.values.data(), a.rows.data(), a.columns.data(), &a.size,
                    c.data(), &n);
            },
            [&] { plain_solve(a, n, c.data()); });
        row(name, std::string(a.name) + (shuffled ? ", shuffled" : "") + ", n = " + std::to_string(n), t,
            (is_complex<T> ? 8. : 2.) * a.size * n, unit::flops, peak<T>());
      }
}

}  // namespace

BENCH(sparse_coordinate_solves) {
  for (const int64_t entries : {20'000, 1'000'000}) {
    solve_rows<double>(
        "coo solve d", qor_spblas_lp64_ry4_dcoo0ntlnc__svout_seq, qor_spblas_lp64_ry4_dcoo0ntlnc__smout_par, entries);
    solve_rows<float>(
        "coo solve s", qor_spblas_lp64_ry4_scoo0ntlnc__svout_seq, qor_spblas_lp64_ry4_scoo0ntlnc__smout_par, entries);
    solve_rows<cdouble>(
        "coo solve z", qor_spblas_lp64_ry4_zcoo0ntlnc__svout_seq, qor_spblas_lp64_ry4_zcoo0ntlnc__smout_par, entries);
  }
}
