// Products of sparse matrices whose entries are square blocks, as drivers of sparse handles call them for a thread's
// block rows. The structure kernels of qor_sparse_products.h count the blocks; these write columns and blocks, and
// those with `values` the blocks alone, in the same order.
//
//   const int64_t begin[] = {0, 1}, columns[] = {0};  // one block each, by rows
//   const double a[] = {1, 2, 3, 4}, b[] = {1, 0, 0, 2};
//   int64_t marker[] = {-1}, c_columns[1];
//   double c[4];
//   qor::qor_sparse_d_bsr__g_n_spmm_notr_row_rrr_i8_ry4(0, 0, 0, 1, marker, begin, begin + 1, a, columns, begin,
//       begin + 1, columns, b, 0, 0, begin, c, c_columns, 2);  // C := A B = {1, 4, 3, 8}
#pragma once
#include "sparse_matrix.h"

// Letters of names tell how blocks are stored, r by rows and c by columns.
// clang-format off
// C := A B; letters for A, B, C. Stored numbers are used as they are, but for columns of C: those of B in C's base.
#define QOR_SPARSE_BLOCK_SPMM(T, Int)                                                                   \
  (Int, Int, Int start, Int end, Int* marker, const Int* a_begin, const Int* a_end, const T* a_values,  \
   const Int* a_columns, const Int* b_begin, const Int* b_end, const Int* b_columns, const T* b_values, \
   Int b_base, Int c_base, const Int* c_begin, T* c_values, Int* c_columns, Int size)
// The upper triangle of A B T, where T is A' with sorted rows, each with a cursor; letters for A and T, for B and C.
#define QOR_SPARSE_BLOCK_SYPR(T, Int)                                                                 \
  (Int* marker, Int* between_columns, T* between_values, Int* cursor, Int start, Int end,             \
   QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, b), QOR_SPARSE_ROWS(T, Int, Int, t), \
   Int c_base, T* c_values, Int* c_columns, const Int* c_begin, Int size)
// The upper triangle of A T; all blocks are stored alike.
#define QOR_SPARSE_BLOCK_SYRK(T, Int)                                                                              \
  (Int* marker, Int* cursor, Int start, Int end, QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, t), \
   Int c_base, T* c_values, Int* c_columns, const Int* c_begin, Int size)

#define QOR_SPARSE_PRODUCTS_OF_BLOCKS(KERNEL, p, T, w, Int)                            \
  KERNEL(void, p, bsr__g_n_spmm_notr_row_ccc, w, QOR_SPARSE_BLOCK_SPMM(T, Int))        \
  KERNEL(void, p, bsr__g_n_spmm_notr_row_crr, w, QOR_SPARSE_BLOCK_SPMM(T, Int))        \
  KERNEL(void, p, bsr__g_n_spmm_notr_row_rcr, w, QOR_SPARSE_BLOCK_SPMM(T, Int))        \
  KERNEL(void, p, bsr__g_n_spmm_notr_row_rrr, w, QOR_SPARSE_BLOCK_SPMM(T, Int))        \
  KERNEL(void, p, bsr__g_n_spmm_notr_row_ccc_values, w, QOR_SPARSE_BLOCK_SPMM(T, Int)) \
  KERNEL(void, p, bsr__g_n_spmm_notr_row_crr_values, w, QOR_SPARSE_BLOCK_SPMM(T, Int)) \
  KERNEL(void, p, bsr__g_n_spmm_notr_row_rcr_values, w, QOR_SPARSE_BLOCK_SPMM(T, Int)) \
  KERNEL(void, p, bsr__g_n_spmm_notr_row_rrr_values, w, QOR_SPARSE_BLOCK_SPMM(T, Int)) \
  KERNEL(void, p, bsr__g_n_sypr_notr_rr, w, QOR_SPARSE_BLOCK_SYPR(T, Int))             \
  KERNEL(void, p, bsr__g_n_sypr_notr_rc, w, QOR_SPARSE_BLOCK_SYPR(T, Int))             \
  KERNEL(void, p, bsr__g_n_sypr_notr_cc, w, QOR_SPARSE_BLOCK_SYPR(T, Int))             \
  KERNEL(void, p, bsr__g_n_sypr_notr_cr, w, QOR_SPARSE_BLOCK_SYPR(T, Int))             \
  KERNEL(void, p, bsr__g_n_sypr_notr_rr_values, w, QOR_SPARSE_BLOCK_SYPR(T, Int))      \
  KERNEL(void, p, bsr__g_n_sypr_notr_rc_values, w, QOR_SPARSE_BLOCK_SYPR(T, Int))      \
  KERNEL(void, p, bsr__g_n_sypr_notr_cc_values, w, QOR_SPARSE_BLOCK_SYPR(T, Int))      \
  KERNEL(void, p, bsr__g_n_sypr_notr_cr_values, w, QOR_SPARSE_BLOCK_SYPR(T, Int))      \
  KERNEL(void, p, bsr__g_n_syrk_notr_rr, w, QOR_SPARSE_BLOCK_SYRK(T, Int))             \
  KERNEL(void, p, bsr__g_n_syrk_notr_cc, w, QOR_SPARSE_BLOCK_SYRK(T, Int))
// clang-format on

namespace qor {

QOR_FOR_SPARSE_LIST(QOR_SPARSE_PRODUCTS_OF_BLOCKS, QOR_SPARSE_DECLARE)

}  // namespace qor
