// Solves with triangles of block matrices, and smoother sweeps, as drivers of sparse handles call them. KERNEL(result,
// exported name, algorithm, (parameters), (what the algorithm is given)).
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
  if constexpr (requires { record.gemm; }) return record.arrays + 4;
  else return record.arrays + 1;
}

}  // namespace qor

// clang-format off
// One block row of y := A^-1 (alpha x). ntl: blocks left of diag_pos are solved already; ntu: those right of it.
// Layout 0: blocks by rows. Types 25 and 26 end by the diagonal block's factors, all others by its triangle.
#define QOR_SPARSE_SOLVE_BLOCK_ROW(KERNEL, side, lower, p, T, w, Int)                                                  \
  KERNEL(int64_t, qor_sparse_##p##_bsr_nt##side##_sv_ker_##w##_ry4, solve_block_row<lower>,                            \
      (Int unit, Int position, Int size, Int layout, T alpha, const T* values, const Int* columns, const Int* bounds,  \
       const Int* row_order, const Int* diag_pos, const T* x, T* y, Int base,                                          \
       const sparse_diagonal_record<T, Int>* diagonal, int32_t type, Int transposed),                                  \
      (unit != 0, row_order[position], size, layout != 0, alpha, values, columns, bounds, diag_pos, x, y, base,        \
       diagonal, type, transposed != 0))
#define QOR_SPARSE_BLOCK_SOLVES(KERNEL, p, T, w, Int)                                                                  \
  QOR_SPARSE_SOLVE_BLOCK_ROW(KERNEL, l, true, p, T, w, Int)                                                            \
  QOR_SPARSE_SOLVE_BLOCK_ROW(KERNEL, u, false, p, T, w, Int)                                                           \
  /* the diagonal block alone; trans goes to getrs */                                                                  \
  KERNEL(int64_t, qor_sparse_##p##_bsr_ntd_sv_ker_##w##_ry4, solve_diagonal_block,                                     \
      (char trans, Int row, Int size, T alpha, int64_t, const T* x, T* y,                                              \
       const sparse_diagonal_record<T, Int>* diagonal),                                                                \
      (trans, row, size, alpha, x, y, diagonal))                                                                       \
  /* the same for dense operands; columns are ld_blocks blocks long, rows (layout 101) as long as there are columns */ \
  KERNEL(int64_t, qor_sparse_##p##_bsr_ntd_sm_ker_##w##_ry4, solve_diagonal_block_with_columns,                        \
      (Int row, Int ld_blocks, Int size, int32_t layout, Int columns, T alpha, const T* x, T* y,                       \
       const sparse_diagonal_record<T, Int>* diagonal),                                                                \
      (row, ld_blocks, size, layout, columns, alpha, x, y, diagonal))                                                  \
  /* the whole triangle without anything derived; 2: no memory */                                                      \
  KERNEL(int32_t, qor_sparse_##p##_bsr_nt_sv_noopt_##w##_ry4, solve_triangle_of_blocks,                                \
      (Int rows, Int size, Int layout, T alpha, const T* values, const Int* columns, const Int* begin, const Int* end, \
       const T* x, T* y, int32_t diag, Int base, char uplo),                                                           \
      (rows, alpha, block_rows<T, Int>{values, columns, begin, end, size, base, layout != 0}, x, y, diag, uplo))

// Sweeps over blocks by rows, from whose diagonal blocks `inverse` comes. Lower ones take from y what solved blocks of
// x stand for, then x := inverse y. Upper ones correct x, from the last row up, and add it to the sum; 2: no memory.
// The smoother's read the matrix itself, from whose first row pointer they have the base.
#define QOR_SPARSE_BLOCK_SMOOTHER(KERNEL, p, T, w, Int)                                                                \
  KERNEL(int64_t, qor_sparse_##p##_bsr_ng_lu_smoother_lower_solve_def_##w##_ry4, smooth_lower_blocks,                  \
      (Int start, Int end, const T* inverse, Int size, int64_t, const T* values, const Int* rows_ptr,                  \
       const Int* columns, T* y, T* x),                                                                                \
      (start, end, inverse,                                                                                            \
       block_rows<T, Int>{values, columns, rows_ptr, rows_ptr + 1, size, *rows_ptr, false}, y, x))                     \
  KERNEL(int32_t, qor_sparse_##p##_bsr_ng_lu_smoother_upper_solve_def_##w##_ry4, smooth_upper_blocks,                  \
      (Int start, Int end, Int limit, const T* inverse, Int size, int64_t, const T* values, const Int* rows_ptr,       \
       const Int* columns, T* x, T* sum),                                                                              \
      (start, end, limit, inverse,                                                                                     \
       block_rows<T, Int>{values, columns, rows_ptr, rows_ptr + 1, size, *rows_ptr, false}, x, sum))

// Fused sweeps read lists of blocks, in the order of the sweep, and how many each row has. Real ones multiply by the
// record's GEMM object; then `work` has a second block. The complex lower one leaves x alone.
#define QOR_SPARSE_BLOCK_LIST(T, Int) const T* values, const Int* counts, const Int* columns
#define QOR_SPARSE_FUSED_REAL(KERNEL, p, T, w, Int)                                                                    \
  KERNEL(int64_t, qor_sparse_##p##_bsr_ng_fused_lower_solve_##w##_ry4, sweep_lower_blocks,                             \
      (Int start, Int end, const T* inverse, Int size, int64_t, Int base, QOR_SPARSE_BLOCK_LIST(T, Int), T* y, T* x,   \
       const sparse_jit_solve_data<Int>* record),                                                                      \
      (start, end, size, listed_blocks<T, Int>{values, counts, columns, size, base}, y, x,                             \
       inverse_by_object<T>(inverse, record->gemm)))                                                                   \
  KERNEL(int64_t, qor_sparse_##p##_bsr_ng_fused_upper_solve_##w##_ry4, sweep_upper_blocks,                             \
      (Int start, Int end, const T* inverse, Int size, int64_t, Int base, QOR_SPARSE_BLOCK_LIST(T, Int), T* x, T* sum, \
       T* work, const sparse_jit_solve_data<Int>* record),                                                             \
      (start, end, size, listed_blocks<T, Int>{values, counts, columns, size, base}, x, sum, work,                     \
       inverse_by_object<T>(inverse, record->gemm)))
#define QOR_SPARSE_FUSED_COMPLEX(KERNEL, p, T, w, Int)                                                                 \
  KERNEL(int64_t, qor_sparse_##p##_bsr_ng_fused_lower_solve_##w##_ry4, sweep_lower_blocks,                             \
      (Int start, Int end, const T*, Int size, int64_t, Int base, QOR_SPARSE_BLOCK_LIST(T, Int), T* y, T* x),          \
      (start, end, size, listed_blocks<T, Int>{values, counts, columns, size, base}, y, x, no_inverse()))              \
  KERNEL(int64_t, qor_sparse_##p##_bsr_ng_fused_upper_solve_##w##_ry4, sweep_upper_blocks,                             \
      (Int start, Int end, const T* inverse, Int size, int64_t, Int base, QOR_SPARSE_BLOCK_LIST(T, Int), T* x, T* sum, \
       T* work),                                                                                                       \
      (start, end, size, listed_blocks<T, Int>{values, counts, columns, size, base}, x, sum, work,                     \
       inverse_by_rows<T, true>{inverse}))
#define QOR_SPARSE_BLOCK_SWEEPS(KERNEL, p, T, w, Int) \
  QOR_SPARSE_BLOCK_SMOOTHER(KERNEL, p, T, w, Int) QOR_SPARSE_FUSED_##p(KERNEL, p, T, w, Int)
#define QOR_SPARSE_FUSED_s QOR_SPARSE_FUSED_REAL
#define QOR_SPARSE_FUSED_d QOR_SPARSE_FUSED_REAL
#define QOR_SPARSE_FUSED_c QOR_SPARSE_FUSED_COMPLEX
#define QOR_SPARSE_FUSED_z QOR_SPARSE_FUSED_COMPLEX
// clang-format on

namespace qor {

#define DECLARE(result, name, algorithm, parameters, given) QOR_EXPORT result name parameters;
FOR_SPARSE_LIST(QOR_SPARSE_BLOCK_SOLVES, DECLARE)
FOR_SPARSE_LIST(QOR_SPARSE_BLOCK_SWEEPS, DECLARE)
#undef DECLARE

}  // namespace qor
