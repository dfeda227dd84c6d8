// The core's services for sparse handles, in the manner of those in qor_core.h. All return a status (sparse_matrix.h).
//
//   int64_t row_begin[] = {0, 2, 3}, columns[] = {0, 1, 1};  // (1 2) above (0 3)
//   double values[] = {1, 2, 3}, x[] = {1, 10}, y[2];
//   qor::sparse_matrix_handle<int64_t>* matrix;
//   qor::qor_sparse_d_create_csr_i8_ry4(&matrix, 0, 2, 2, row_begin, row_begin + 1, columns, values);
//   const qor::sparse_matrix_descr general{qor::sparse_general};
//   qor::qor_sparse_d_mv_i8(matrix, qor::sparse_plain, &general, 1, x, 0, y);
//   // y := alpha op(A) x + beta y = {21, 30}
//   qor::qor_sparse_destroy_i8_ry4(matrix);
#pragma once
#include "qor_core.h"
#include "qor_sparse.h"

namespace qor {

// A result: arrays that came with an earlier stage, then those that the driver made for the caller.
#define QOR_SPARSE_RESULT(T, Int) T **c_values, Int **c_columns, Int **c_starts

// clang-format off
#define QOR_SPARSE_FORMAT_SERVICES(SERVICE, p, T, w, Int)                                                           \
  /* op(A) in compressed rows without gaps; borrowed 0: the three arrays are the caller's to release */             \
  SERVICE(int32_t, qor_sparse_##p##_export_csr_data_##w,                                                            \
      (const sparse_matrix_handle<Int>* matrix, int32_t operation,                                                  \
       Int* rows, Int* cols, Int** starts, Int** columns, T** values, Int* borrowed))                               \
  /* job: 0, index base, 0 blocks by rows or 1 by columns, 0, 0, -1 to count (*block_starts) or 1 to fill blocks */ \
  SERVICE(int32_t, qor_sparse_##p##_csrbsr_##w,                                                                     \
      (const Int* job, const Int* m, const Int* block_size, const Int* block_elements, const T* values,             \
       const Int* columns, const Int* starts, T* block_values, Int* block_columns, Int* block_starts))              \
  /* op(A) with blocks of another size; -1: declined */                                                             \
  SERVICE(int32_t, qor_sparse_##p##_bsrbsr_##w,                                                                     \
      (sparse_matrix_handle<Int>* matrix, Int block_size, int32_t layout, int32_t operation,                        \
       sparse_matrix_handle<Int>** result))                                                                         \
  SERVICE(int32_t, qor_sparse_##p##_convert_bsr_transpose_##w,                                                      \
      (sparse_matrix_handle<Int>* matrix, Int block_size, int32_t layout, int32_t operation,                        \
       sparse_matrix_handle<Int>** result))                                                                         \
  /* a core that can't read rows with gaps closes them here */                                                      \
  SERVICE(int32_t, qor_sparse_##p##_convert_4arrays_format_##w, (sparse_matrix_handle<Int>* matrix, scalar<T> zero))

#define QOR_SPARSE_PRODUCT_OPERANDS(T, Int) \
  Int rows, Int cols, QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, b)
#define QOR_SPARSE_SYMMETRIC_OPERANDS(T, Int) int32_t stage, int32_t operation, Int rows, Int cols, \
      QOR_SPARSE_ROWS(T, Int, int32_t, a), QOR_SPARSE_ROWS(T, Int, int32_t, t)
#define QOR_SPARSE_SPMM(T, Int) \
  QOR_SPARSE_PRODUCT_OPERANDS(T, Int), Int c_base, QOR_SPARSE_RESULT(T, Int), int32_t stage
#define QOR_SPARSE_SPMMD(T, Int) \
  QOR_SPARSE_PRODUCT_OPERANDS(T, Int), T* c, int32_t layout, Int ldc, scalar<T> alpha, scalar<T> beta
#define QOR_SPARSE_SYPR(T, Int)                                                                            \
  QOR_SPARSE_SYMMETRIC_OPERANDS(T, Int), const sparse_matrix_descr* b_descr, sparse_matrix_handle<Int>* b, \
      int32_t c_base, QOR_SPARSE_RESULT(T, Int)
#define QOR_SPARSE_SYRK(T, Int) QOR_SPARSE_SYMMETRIC_OPERANDS(T, Int), int32_t c_base, QOR_SPARSE_RESULT(T, Int)

// C := A B; dense C := alpha A B + beta C; upper triangles of op(A) B op(A)' and op(A) op(A)', where t is A'. Then the
// same with blocks.
#define QOR_SPARSE_PRODUCT_SERVICES(SERVICE, p, T, w, Int)                          \
  SERVICE(int32_t, qor_sparse_##p##_csr__g_n_spmm_##w, (QOR_SPARSE_SPMM(T, Int)))   \
  SERVICE(int32_t, qor_sparse_##p##_csr_ng_n_spmmd_##w, (QOR_SPARSE_SPMMD(T, Int))) \
  SERVICE(int32_t, qor_sparse_##p##_csr__g_n_sypr_##w, (QOR_SPARSE_SYPR(T, Int)))   \
  SERVICE(int32_t, qor_sparse_##p##_csr__g_n_syrk_##w, (QOR_SPARSE_SYRK(T, Int)))   \
  SERVICE(int32_t, qor_sparse_##p##_bsr__g_n_spmm_##w,                              \
      (QOR_SPARSE_SPMM(T, Int), Int a_layout, Int b_layout, Int block_size))        \
  SERVICE(int32_t, qor_sparse_##p##_bsr_ng_n_spmmd_##w,                             \
      (QOR_SPARSE_SPMMD(T, Int), Int a_layout, Int b_layout, Int block_size))       \
  SERVICE(int32_t, qor_sparse_##p##_bsr__g_n_sypr_##w,                              \
      (QOR_SPARSE_SYPR(T, Int), Int a_layout, Int b_layout, Int block_size))        \
  SERVICE(int32_t, qor_sparse_##p##_bsr__g_n_syrk_##w, (QOR_SPARSE_SYRK(T, Int), Int a_layout, Int block_size))

// Optimizers, one an operation and format. What they build hangs in the matrix's records; the hint's `result` points
// there.
#define QOR_SPARSE_OPTIMIZER(SERVICE, operation, w, Int)  \
  SERVICE(int32_t, qor_sparse_optimize_##operation##_##w, \
      (sparse_matrix_handle<Int>* matrix, sparse_hint<Int>* hint, sparse_optimize_context<Int>* context))
#define QOR_SPARSE_HANDLE_SERVICES(SERVICE, w, Int)                                                        \
  /* may give the handle a matrix of its own; the status of both is rarely looked at */                    \
  SERVICE(int32_t, qor_sparse_copy_sparse_matrix_##w, (sparse_matrix_handle<Int>* matrix))                 \
  /* derived[0] := op(A), operation 11 or 12 */                                                            \
  SERVICE(int32_t, qor_sparse_transposeMatrix_##w, (sparse_matrix_handle<Int>* matrix, int32_t operation)) \
  QOR_SPARSE_OPTIMIZER(SERVICE, csr_mv, w, Int) QOR_SPARSE_OPTIMIZER(SERVICE, csr_dotmv, w, Int)           \
  QOR_SPARSE_OPTIMIZER(SERVICE, csr_mm, w, Int) QOR_SPARSE_OPTIMIZER(SERVICE, csr_trsv, w, Int)            \
  QOR_SPARSE_OPTIMIZER(SERVICE, csr_symgs, w, Int) QOR_SPARSE_OPTIMIZER(SERVICE, csr_lu_smoother, w, Int)  \
  QOR_SPARSE_OPTIMIZER(SERVICE, bsr_mv, w, Int) QOR_SPARSE_OPTIMIZER(SERVICE, bsr_mm, w, Int)              \
  QOR_SPARSE_OPTIMIZER(SERVICE, bsr_trsv, w, Int) QOR_SPARSE_OPTIMIZER(SERVICE, bsr_trsm, w, Int)          \
  QOR_SPARSE_OPTIMIZER(SERVICE, bsr_lu_smoother, w, Int)

#define QOR_SPARSE_CORE_SERVICES(SERVICE)                   \
  QOR_FOR_SPARSE_LIST(QOR_SPARSE_FORMAT_SERVICES, SERVICE)  \
  QOR_FOR_SPARSE_LIST(QOR_SPARSE_PRODUCT_SERVICES, SERVICE) \
  QOR_SPARSE_HANDLE_SERVICES(SERVICE, i4, int32_t)          \
  QOR_SPARSE_HANDLE_SERVICES(SERVICE, i8, int64_t)
// clang-format on
QOR_SPARSE_CORE_SERVICES(QOR_CORE_SERVICE)

// y := alpha op(A) x + beta y, shared among the core's threads: with what optimizers have built for it, if they have.
#define QOR_DECLARE(p, T, w, Int)                                                                  \
  QOR_EXPORT int32_t qor_sparse_##p##_mv_##w(sparse_matrix_handle<Int>* matrix, int32_t operation, \
      const sparse_matrix_descr* descr, scalar<T> alpha, const T* x, scalar<T> beta, T* y);
QOR_FOR_SPARSE(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
