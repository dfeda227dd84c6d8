// Products of sparse matrices of blocks, under all their names.
#include "block_entries.h"
#include "exports.h"
#include "qor_sparse_bsr_products.h"

namespace qor {

// Whether the blocks of the operands are stored by columns.
#define SPMM(what, ...)                                                                                         \
  multiply_block_rows<filling::what, __VA_ARGS__>(start, end, marker,                                           \
      stored_rows<T, Int>{0, a_values, a_columns, a_begin, a_end},                                              \
      stored_rows<T, Int>{0, b_values, b_columns, b_begin, b_end}, int64_t(c_base) - b_base, c_begin, c_values, \
      c_columns, size)
// The three flags follow the last three letters of the name, c for true and r for false: rcr gives
// false, true, false. Both operands are handed over with base 0; the difference c_base - b_base
// goes along on its own, widened to 64 bits before the subtraction.
#define CALL_bsr__g_n_spmm_notr_row_ccc SPMM(all, true, true, true)
#define CALL_bsr__g_n_spmm_notr_row_crr SPMM(all, true, false, false)
#define CALL_bsr__g_n_spmm_notr_row_rcr SPMM(all, false, true, false)
#define CALL_bsr__g_n_spmm_notr_row_rrr SPMM(all, false, false, false)
// The same flags as the four above, but with filling::values in place of filling::all.
#define CALL_bsr__g_n_spmm_notr_row_ccc_values SPMM(values, true, true, true)
#define CALL_bsr__g_n_spmm_notr_row_crr_values SPMM(values, true, false, false)
#define CALL_bsr__g_n_spmm_notr_row_rcr_values SPMM(values, false, true, false)
#define CALL_bsr__g_n_spmm_notr_row_rrr_values SPMM(values, false, false, false)

// Pastes the prefix onto five names, so ROWS(t) needs parameters t_base, t_values, t_columns,
// t_begin and t_end.
#define ROWS(x) \
  stored_rows<T, Int> { x##_base, x##_values, x##_columns, x##_begin, x##_end }
// Unlike SPMM, each operand carries its own base here, and c_base is passed undiminished.
#define SYPR(what, ...)                                                                                             \
  triple_product_of_blocks<filling::what, __VA_ARGS__>(start, end, marker, between_columns, between_values, cursor, \
      ROWS(a), ROWS(b), ROWS(t), c_base, c_values, c_columns, c_begin, size)
// Two flags for two letters: rc gives false, true.
#define CALL_bsr__g_n_sypr_notr_rr SYPR(all, false, false)
#define CALL_bsr__g_n_sypr_notr_rc SYPR(all, false, true)
#define CALL_bsr__g_n_sypr_notr_cc SYPR(all, true, true)
#define CALL_bsr__g_n_sypr_notr_cr SYPR(all, true, false)
#define CALL_bsr__g_n_sypr_notr_rr_values SYPR(values, false, false)
#define CALL_bsr__g_n_sypr_notr_rc_values SYPR(values, false, true)
#define CALL_bsr__g_n_sypr_notr_cc_values SYPR(values, true, true)
#define CALL_bsr__g_n_sypr_notr_cr_values SYPR(values, true, false)

// Takes a single flag, as its names only come with equal letters, rr or cc, and it has no variant
// for values alone.
#define SYRK(by_columns) \
  rank_k_of_blocks<by_columns>(start, end, marker, cursor, ROWS(a), ROWS(t), c_base, c_values, c_columns, c_begin, size)
#define CALL_bsr__g_n_syrk_notr_rr SYRK(false)
#define CALL_bsr__g_n_syrk_notr_cc SYRK(true)
// Has to follow all the CALL_ macros above, which supply the bodies.
QOR_FOR_SPARSE_LIST(QOR_SPARSE_PRODUCTS_OF_BLOCKS, DEFINE)

}  // namespace qor
