// The kernels of products and sums under all their names.
#include "addition.h"
#include "exports.h"
#include "qor_sparse_products.h"
#include "symmetric_products.h"

namespace qor {

// Ties the exported names of sparse row products, triple products, rank-k products and sums to the
// templates that compute them. A list from an included header is expanded with DEFINE, which
// pastes CALL_name behind a return, so a CALL macro is expanded inside the exported function and
// can use its parameters as well as T and Int. Products with sparse results take separate calls:
// one counts, others fill in columns, values or both. The counting call below gets char as its
// value type and null values, because structure is enough for it.
#define CALL_csr__g_n_spmm_notr_row_struct                                                      \
  count_rows(start, end, marker, stored_rows<char, Int>{0, nullptr, a_columns, a_begin, a_end}, \
      stored_rows<char, Int>{0, nullptr, b_columns, b_begin, b_end}, counts)
// Both factors are described with base 0, whatever b_base is, and the bases enter as one
// difference: with b counted from 1 and c from 0 it is -1, which takes a stored column 5 of b to 4
// in c. The cast comes first, so the subtraction is done in 64 bits.
#define SPMM(what)                                                                                              \
  multiply_value_rows<filling::what>(from_zero != 0, start, end, marker,                                        \
      stored_rows<T, Int>{0, a_values, a_columns, a_begin, a_end},                                              \
      stored_rows<T, Int>{0, b_values, b_columns, b_begin, b_end}, int64_t(c_base) - b_base, c_begin, c_values, \
      c_columns)
// What gets filled is a template argument and thus fixed at compile time; the run-time arguments
// are the same for the three names.
#define CALL_csr__g_n_spmm_notr_row SPMM(all)
#define CALL_csr__g_n_spmm_notr_row_pattern SPMM(columns)
#define CALL_csr__g_n_spmm_notr_row_values SPMM(values)
// The CALL macros have to be defined before this line, where the list is expanded. A listed name
// without one would leave an undeclared identifier behind the return and fail to compile.
QOR_FOR_SPARSE_LIST(QOR_SPARSE_ROW_PRODUCTS, DEFINE)

#define ROWS(x) \
  stored_rows<T, Int> { x##_base, x##_values, x##_columns, x##_begin, x##_end }
#define CALL_csr__g_n_sypr_notr_row_struct \
  count_triple_product(start, end, marker, between, cursor, ROWS(a), ROWS(b), ROWS(t), counts, products)
#define SYPR(what)                                                                                                  \
  triple_product_rows<filling::what>(start, end, marker, between_columns, between_values, cursor, ROWS(a), ROWS(b), \
      ROWS(t), c_base, c_values, c_columns, c_begin)
#define CALL_csr__g_n_sypr_notr_row SYPR(all)
#define CALL_csr__g_n_sypr_notr_row_pattern SYPR(columns)
#define CALL_csr__g_n_sypr_notr_row_values SYPR(values)
#define SYPRD(by_rows)                                                                                        \
  dense_triple_product(start, end, n, m, ROWS(a), dense_matrix<const T, by_rows>{b, ldb}, value_of<T>(alpha), \
      value_of<T>(beta), dense_matrix<T, by_rows>{c, ldc}, work)
#define CALL_csr__g_n_syprd_c_ker SYPRD(true)
#define CALL_csr__g_n_syprd_f_ker SYPRD(false)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_TRIPLE_PRODUCTS, DEFINE)

#define CALL_csr__g_n_syrk_notr_struct count_rank_k(start, end, marker, cursor, ROWS(a), ROWS(t), counts, products)
#define CALL_csr__g_n_syrk_notr_row \
  rank_k_rows(start, end, marker, cursor, ROWS(a), ROWS(t), c_base, c_values, c_columns, c_begin)
#define SYRKD(scaled, by_rows, alpha) \
  dense_rank_k<scaled>(               \
      start, end, n, ROWS(a), ROWS(t), cursor, alpha, value_of<T>(beta), dense_matrix<T, by_rows>{c, ldc})
#define CALL_csr__g_n_syrkd_c_ker SYRKD(false, true, T{})
#define CALL_csr__g_n_syrkd_f_ker SYRKD(false, false, T{})
#define CALL_csr__g_n_syrkd_alf_c_ker SYRKD(true, true, value_of<T>(alpha))
#define CALL_csr__g_n_syrkd_alf_f_ker SYRKD(true, false, value_of<T>(alpha))
#define SYRKD_TRANSPOSED(scaled, by_rows, alpha) \
  dense_rank_k_transposed<scaled>(start, end, n, ROWS(a), alpha, value_of<T>(beta), dense_matrix<T, by_rows>{c, ldc})
#define CALL_csr__g_t_syrkd_c_ker SYRKD_TRANSPOSED(false, true, T{})
#define CALL_csr__g_t_syrkd_f_ker SYRKD_TRANSPOSED(false, false, T{})
#define CALL_csr__g_t_syrkd_alf_c_ker SYRKD_TRANSPOSED(true, true, value_of<T>(alpha))
#define CALL_csr__g_t_syrkd_alf_f_ker SYRKD_TRANSPOSED(true, false, value_of<T>(alpha))
QOR_FOR_SPARSE_LIST(QOR_SPARSE_RANK_K_PRODUCTS, DEFINE)

#define ADDEND(x) \
  row_of_blocks<T, Int> { x##_base, x##_layout, x##_begin, x##_end, x##_columns, x##_values }
#define SUM block_size, ADDEND(a), ADDEND(b), c_base, c_layout, c_columns, c_values, value_of<T>(alpha)
#define CALL_add_sorted_ker add_sorted(SUM)
#define CALL_add_unsorted_ker add_unsorted(SUM, marker)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_SUMS, DEFINE)

}  // namespace qor
