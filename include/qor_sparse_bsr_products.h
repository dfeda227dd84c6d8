// Products of sparse matrices whose entries are square blocks, as drivers of sparse handles call them for a thread's
// block rows. The structure kernels of qor_sparse_products.h count the blocks; these write columns and blocks, and
// those with `values` the blocks alone, in the same order. KERNEL(result, exported name, algorithm, (parameters), (what
// the algorithm is given)).
//
//   const int64_t begin[] = {0, 1}, columns[] = {0};  // one block each, by rows
//   const double a[] = {1, 2, 3, 4}, b[] = {1, 0, 0, 2};
//   int64_t marker[] = {-1}, c_columns[1];
//   double c[4];
//   qor::qor_sparse_d_bsr__g_n_spmm_notr_row_rrr_i8_ry4(0, 0, 0, 1, marker, begin, begin + 1, a, columns, begin,
//       begin + 1, columns, b, 0, 0, begin, c, c_columns, 2);  // C := A B = {1, 4, 3, 8}
#pragma once
#include "qor_sparse_products.h"

// Letters of names tell how blocks are stored, r by rows and c by columns; here that is false or true.
// clang-format off
// C := A B; letters for A, B, C. Stored numbers are used as they are, but for columns of C: those of B in C's base.
#define QOR_SPARSE_BLOCK_SPMM(KERNEL, letters, ac, bc, cc, p, T, w, Int)                                               \
  QOR_SPARSE_BLOCK_SPMM_OF(KERNEL, letters##_, filling::all, ac, bc, cc, p, T, w, Int)                                 \
  QOR_SPARSE_BLOCK_SPMM_OF(KERNEL, letters##_values_, filling::values, ac, bc, cc, p, T, w, Int)
#define QOR_SPARSE_BLOCK_SPMM_OF(KERNEL, kind, what, ac, bc, cc, p, T, w, Int)                                         \
  KERNEL(void, qor_sparse_##p##_bsr__g_n_spmm_notr_row_##kind##w##_ry4, (multiply_block_rows<what, ac, bc, cc>),       \
      (Int, Int, Int start, Int end, Int* marker, const Int* a_begin, const Int* a_end, const T* a_values,             \
       const Int* a_columns, const Int* b_begin, const Int* b_end, const Int* b_columns, const T* b_values,            \
       Int b_base, Int c_base, const Int* c_begin, T* c_values, Int* c_columns, Int size),                             \
      (start, end, marker, stored_rows<T, Int>{0, a_values, a_columns, a_begin, a_end},                                \
       stored_rows<T, Int>{0, b_values, b_columns, b_begin, b_end}, int64_t(c_base) - b_base, c_begin, c_values,       \
       c_columns, size))

// The upper triangle of A B T, where T is A' with sorted rows, each with a cursor; letters for A and T, for B and C.
#define QOR_SPARSE_BLOCK_SYPR(KERNEL, letters, ac, bc, p, T, w, Int)                                                   \
  QOR_SPARSE_BLOCK_SYPR_OF(KERNEL, letters##_, filling::all, ac, bc, p, T, w, Int)                                     \
  QOR_SPARSE_BLOCK_SYPR_OF(KERNEL, letters##_values_, filling::values, ac, bc, p, T, w, Int)
#define QOR_SPARSE_BLOCK_SYPR_OF(KERNEL, kind, what, ac, bc, p, T, w, Int)                                             \
  KERNEL(void, qor_sparse_##p##_bsr__g_n_sypr_notr_##kind##w##_ry4, (triple_product_of_blocks<what, ac, bc>),          \
      (Int* marker, Int* between_columns, T* between_values, Int* cursor, Int start, Int end,                          \
       QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, b), QOR_SPARSE_ROWS(T, Int, Int, t),              \
       Int c_base, T* c_values, Int* c_columns, const Int* c_begin, Int size),                                         \
      (start, end, marker, between_columns, between_values, cursor, QOR_SPARSE_STORED(T, Int, a),                      \
       QOR_SPARSE_STORED(T, Int, b), QOR_SPARSE_STORED(T, Int, t), c_base, c_values, c_columns, c_begin, size))

// The upper triangle of A T; all blocks are stored alike.
#define QOR_SPARSE_BLOCK_SYRK(KERNEL, letters, by_columns, p, T, w, Int)                                               \
  KERNEL(void, qor_sparse_##p##_bsr__g_n_syrk_notr_##letters##_##w##_ry4, rank_k_of_blocks<by_columns>,                \
      (Int* marker, Int* cursor, Int start, Int end, QOR_SPARSE_ROWS(T, Int, Int, a), QOR_SPARSE_ROWS(T, Int, Int, t), \
       Int c_base, T* c_values, Int* c_columns, const Int* c_begin, Int size),                                         \
      (start, end, marker, cursor, QOR_SPARSE_STORED(T, Int, a), QOR_SPARSE_STORED(T, Int, t), c_base, c_values,       \
       c_columns, c_begin, size))

#define QOR_SPARSE_PRODUCTS_OF_BLOCKS(KERNEL, p, T, w, Int)                                                            \
  QOR_SPARSE_BLOCK_SPMM(KERNEL, ccc, true, true, true, p, T, w, Int)                                                   \
  QOR_SPARSE_BLOCK_SPMM(KERNEL, crr, true, false, false, p, T, w, Int)                                                 \
  QOR_SPARSE_BLOCK_SPMM(KERNEL, rcr, false, true, false, p, T, w, Int)                                                 \
  QOR_SPARSE_BLOCK_SPMM(KERNEL, rrr, false, false, false, p, T, w, Int)                                                \
  QOR_SPARSE_BLOCK_SYPR(KERNEL, rr, false, false, p, T, w, Int)                                                        \
  QOR_SPARSE_BLOCK_SYPR(KERNEL, rc, false, true, p, T, w, Int)                                                         \
  QOR_SPARSE_BLOCK_SYPR(KERNEL, cc, true, true, p, T, w, Int)                                                          \
  QOR_SPARSE_BLOCK_SYPR(KERNEL, cr, true, false, p, T, w, Int)                                                         \
  QOR_SPARSE_BLOCK_SYRK(KERNEL, rr, false, p, T, w, Int)                                                               \
  QOR_SPARSE_BLOCK_SYRK(KERNEL, cc, true, p, T, w, Int)
// clang-format on

namespace qor {

#define DECLARE(result, name, algorithm, parameters, given) QOR_EXPORT result name parameters;
FOR_SPARSE_LIST(QOR_SPARSE_PRODUCTS_OF_BLOCKS, DECLARE)
#undef DECLARE

}  // namespace qor
