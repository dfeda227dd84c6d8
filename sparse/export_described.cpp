// Products with described matrices under all their names.
#include "described_product.h"
#include "exports.h"
#include "qor_sparse_vector.h"

namespace qor {

// Multiplies by a matrix whose lines are rows. The codes of the descriptor and the operation are
// turned into one case here, and the loops see nothing else of them.
#define CALL_csr_mv_def_ker                                                                              \
  multiply_described_lines(start, end, base, rows_start, rows_end, col_indx, values, value_of<T>(alpha), \
      value_of<T>(beta), x, y, case_of(descr->type, operation, descr->mode, descr->diag, false))
// The lines are columns now: only the last argument of case_of tells the two apart.
#define CALL_csc_mv_def_ker                                                                              \
  multiply_described_lines(start, end, base, cols_start, cols_end, row_indx, values, value_of<T>(alpha), \
      value_of<T>(beta), x, y, case_of(descr->type, operation, descr->mode, descr->diag, true))
QOR_FOR_SPARSE_LIST(QOR_SPARSE_DESCRIBED, DEFINE_DONE)

}  // namespace qor
