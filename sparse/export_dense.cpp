// Sparse times dense and sparse times sparse into dense, under all their names.
#include "exports.h"
#include "into_dense.h"
#include "qor_sparse_dense.h"
#include "times_dense.h"

namespace qor {

// Multiplies sparse rows by a dense matrix. This form passes rows_start alone, so the end of a row
// has to come from the start of the next one.
#define CALL_csr_ng_n_mm_c_ker \
  multiply_dense_rows(         \
      start, end, n, value_of<T>(alpha), values, col_indx, rows_start, b, ldb, c, ldc, value_of<T>(beta), base)
// Here rows_end is passed as well, so the bounds of a row are independent of its neighbours. Alpha
// and beta go through value_of<T> in both forms, to arrive as T.
#define CALL_csr_ng_n_mm_f_ker                                                                                      \
  multiply_dense_columns(start, end, n, value_of<T>(alpha), values, col_indx, rows_start, rows_end, b, ldb, c, ldc, \
      value_of<T>(beta), base)
// Needs both CALL_ macros above to be defined first.
QOR_FOR_SPARSE_LIST(QOR_SPARSE_TIMES_DENSE, DEFINE)

#define ALL_OF_B b_values, b_rows_start, b_rows_end, b_col_indx
#define CALL_csr_ng_n_spmmd_f_ker add_row_product<false>(count, a_col_indx, a_values, T{}, ALL_OF_B, c, ldc)
#define CALL_csr_ng_n_spmmd_alf_f_ker \
  add_row_product<true>(count, a_col_indx, a_values, value_of<T>(alpha), ALL_OF_B, c, ldc)
#define CALL_csr_ng_n_spmmd_c_ker \
  add_row_product<false>(count, a_col_indx, a_values, T{}, ALL_OF_B, scaled_row(n, value_of<T>(beta), c, offset), 1)
#define CALL_csr_ng_n_spmmd_alf_c_ker \
  add_row_product<true>(              \
      count, a_col_indx, a_values, value_of<T>(alpha), ALL_OF_B, scaled_row(n, value_of<T>(beta), c, offset), 1)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_INTO_DENSE, DEFINE)

}  // namespace qor
