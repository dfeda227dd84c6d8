// Solves with triangles of block matrices, and smoother sweeps, as drivers of sparse handles call them.
//
//   const int64_t row_begin[] = {0, 1}, columns[] = {0};
//   const double values[] = {2, 0, 1, 1}, x[] = {2, 3};  // one block by rows: (2 0) above (1 1)
//   double y[2];
//   qor::qor_sparse_d_bsr_nt_sv_noopt_i8_ry4(
//       1, 2, 0, 1, values, columns, row_begin, row_begin + 1, x, y, qor::sparse_non_unit, 0, 'L');
//   // A y = alpha x: {1, 2}
#pragma once
#include <type_traits>

#include "sparse_matrix.h"

namespace qor {

// Which of a matrix's records holds what its optimizer derived from the diagonal, one block row after another: the
// reciprocals of the diagonal elements, the factors of the diagonal blocks as getrf leaves them, and their pivots,
// which have 64 bits in both widths.
template<class T, class Int>
using sparse_diagonal_record =
    std::conditional_t<std::is_same_v<T, double>, sparse_index_data<Int>, sparse_jit_solve_data<Int>>;
template<class Record> auto diagonal_arrays(Record& record) {  // three, in this order
  return record.arrays + record.first_of_diagonal;
}

}  // namespace qor

// clang-format off
// One block row of y := A^-1 (alpha x). ntl: blocks left of diag_pos are solved already; ntu: those right of it.
// Layout 0: blocks by rows. Types 25 and 26 end by the diagonal block's factors, all others by its triangle.
#define QOR_SPARSE_SOLVE_BLOCK_ROW(T, Int)                                                                        \
  (Int unit, Int position, Int size, Int layout, T alpha, const T* values, const Int* columns, const Int* bounds, \
   const Int* row_order, const Int* diag_pos, const T* x, T* y, Int base,                                         \
   const sparse_diagonal_record<T, Int>* diagonal, int32_t type, Int transposed)
#define QOR_SPARSE_BLOCK_SOLVES(KERNEL, p, T, w, Int)                                                                  \
  KERNEL(int64_t, p, bsr_ntl_sv_ker, w, QOR_SPARSE_SOLVE_BLOCK_ROW(T, Int))                                            \
  KERNEL(int64_t, p, bsr_ntu_sv_ker, w, QOR_SPARSE_SOLVE_BLOCK_ROW(T, Int))                                            \
  /* the diagonal block alone; trans goes to getrs */                                                                  \
  KERNEL(int64_t, p, bsr_ntd_sv_ker, w,                                                                                \
      (char trans, Int row, Int size, T alpha, int64_t, const T* x, T* y,                                              \
       const sparse_diagonal_record<T, Int>* diagonal))                                                                \
  /* the same for dense operands; columns are ld_blocks blocks long, rows (layout 101) as long as there are columns */ \
  KERNEL(int64_t, p, bsr_ntd_sm_ker, w,                                                                                \
      (Int row, Int ld_blocks, Int size, int32_t layout, Int columns, T alpha, const T* x, T* y,                       \
       const sparse_diagonal_record<T, Int>* diagonal))                                                                \
  /* the whole triangle without anything derived; 2: no memory */                                                      \
  KERNEL(int32_t, p, bsr_nt_sv_noopt, w,                                                                               \
      (Int rows, Int size, Int layout, T alpha, const T* values, const Int* columns, const Int* begin, const Int* end, \
       const T* x, T* y, int32_t diag, Int base, char uplo))

// Sweeps over blocks by rows, from whose diagonal blocks `inverse` comes. Lower ones take from y what solved blocks of
// x stand for, then x := inverse y. Upper ones correct x, from the last row up, and add it to the sum; 2: no memory.
// The smoother's read the matrix itself, from whose first row pointer they have the base.
#define QOR_SPARSE_BLOCK_SMOOTHER(KERNEL, p, T, w, Int)                                                          \
  KERNEL(int64_t, p, bsr_ng_lu_smoother_lower_solve_def, w,                                                      \
      (Int start, Int end, const T* inverse, Int size, int64_t, const T* values, const Int* rows_ptr,            \
       const Int* columns, T* y, T* x))                                                                          \
  KERNEL(int32_t, p, bsr_ng_lu_smoother_upper_solve_def, w,                                                      \
      (Int start, Int end, Int limit, const T* inverse, Int size, int64_t, const T* values, const Int* rows_ptr, \
       const Int* columns, T* x, T* sum))

// Fused sweeps read lists of blocks, in the order of the sweep, and how many each row has. Real ones multiply by the
// record's GEMM object; then `work` has a second block. The complex lower one leaves x alone.
#define QOR_SPARSE_BLOCK_LIST(T, Int) const T* values, const Int* counts, const Int* columns
#define QOR_SPARSE_FUSED_REAL(KERNEL, p, T, w, Int)                                                                    \
  KERNEL(int64_t, p, bsr_ng_fused_lower_solve, w,                                                                      \
      (Int start, Int end, const T* inverse, Int size, int64_t, Int base, QOR_SPARSE_BLOCK_LIST(T, Int), T* y, T* x,   \
       const sparse_jit_solve_data<Int>* record))                                                                      \
  KERNEL(int64_t, p, bsr_ng_fused_upper_solve, w,                                                                      \
      (Int start, Int end, const T* inverse, Int size, int64_t, Int base, QOR_SPARSE_BLOCK_LIST(T, Int), T* x, T* sum, \
       T* work, const sparse_jit_solve_data<Int>* record))
#define QOR_SPARSE_FUSED_COMPLEX(KERNEL, p, T, w, Int)                                                                 \
  KERNEL(int64_t, p, bsr_ng_fused_lower_solve, w,                                                                      \
      (Int start, Int end, const T*, Int size, int64_t, Int base, QOR_SPARSE_BLOCK_LIST(T, Int), T* y, T* x))          \
  KERNEL(int64_t, p, bsr_ng_fused_upper_solve, w,                                                                      \
      (Int start, Int end, const T* inverse, Int size, int64_t, Int base, QOR_SPARSE_BLOCK_LIST(T, Int), T* x, T* sum, \
       T* work))
#define QOR_SPARSE_FUSED_SWEEPS(KERNEL, COMPLEX_KERNEL, w, Int)                                               \
  QOR_SPARSE_FUSED_REAL(KERNEL, s, float, w, Int) QOR_SPARSE_FUSED_COMPLEX(COMPLEX_KERNEL, c, cfloat, w, Int) \
  QOR_SPARSE_FUSED_REAL(KERNEL, d, double, w, Int) QOR_SPARSE_FUSED_COMPLEX(COMPLEX_KERNEL, z, cdouble, w, Int)
// clang-format on

namespace qor {

QOR_FOR_SPARSE_LIST(QOR_SPARSE_BLOCK_SOLVES, QOR_SPARSE_DECLARE)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_BLOCK_SMOOTHER, QOR_SPARSE_DECLARE)
QOR_SPARSE_FUSED_SWEEPS(QOR_SPARSE_DECLARE, QOR_SPARSE_DECLARE, i4, int32_t)
QOR_SPARSE_FUSED_SWEEPS(QOR_SPARSE_DECLARE, QOR_SPARSE_DECLARE, i8, int64_t)

}  // namespace qor
