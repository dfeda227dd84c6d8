// What other domains use of the products of general sparse matrices. Rows and columns count from 0: where stored
// numbers begin with 1, operands that they name are given one element earlier. Positions count from a.begin[0].
#pragma once
#include "csr_spread.h"
#include "csr_times_dense.h"

namespace qor::spblas {

template<class T, class Int>
inline constexpr kernel general_kernel{
    .type = letter_of<T>, .wide = sizeof(Int) == 8, .kind = kind::general, .row_major = true};

// y[r] := beta y[r] + alpha (row r of A) x for the rows first .. last-1, each summed in the order O. Unless it looks at
// beta, y is read for beta = 0 too.
template<sum_order O, bool LooksAtBeta = true, class T, class Int>
void rows_times_vector(int64_t first, int64_t last, T alpha, const csr_matrix<T, Int>& a, const T* x, T beta, T* y) {
  using X = dense_view<const T, 1, false>;
  using Y = dense_view<T, 1, false>;
  csr_rows<general_kernel<T, Int>, Int, X, Y>{a, X{x, 1}, Y{y, 1}, alpha, beta}.template sum_general_rows<LooksAtBeta>(
      first, last, std::integral_constant<sum_order, O>());
}

// y := y + A' alpha x, for the rows first .. last-1 of A.
template<class T, class Int>
void add_transposed_rows(int64_t first, int64_t last, T alpha, const csr_matrix<T, Int>& a, const T* x, T* y) {
  using X = dense_view<const T, 1, false, is_complex<T>>;
  using Y = dense_view<T, 1, false, is_complex<T>>;
  csr_spread<general_kernel<T, Int>, Int, X, Y>{a, X{x, 1}, Y{y, 1}, alpha}.spread_rows(first, last);
}

// Rows first .. last-1 of C := beta C + alpha A B, n columns, everything row-major and one by one. Real types multiply
// a row's sum by alpha, complex ones each entry.
template<class T, class Int>
void rows_times_dense_rows(int64_t first, int64_t last, int64_t n, T alpha, const csr_matrix<T, Int>& a, const T* b,
    int64_t ldb, T beta, T* c, int64_t ldc) {
  csr_rows_times_dense<general_kernel<T, Int>, !is_complex<T>>(first + 1, last, n, alpha, a, b, ldb, c, ldc, beta);
}

// The same for column-major B and C and the first m rows; each row is summed in the order O.
template<sum_order O, class T, class Int>
void rows_times_dense_columns(
    int64_t m, int64_t n, T alpha, const csr_matrix<T, Int>& a, const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  csr_times_columns<general_kernel<T, Int>, O>(1, n, m, alpha, a, b, ldb, c, ldc, beta);
}

}  // namespace qor::spblas
