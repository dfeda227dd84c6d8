// Products and solves on slices under all their names.
#include "exports.h"
#include "qor_sparse_slices.h"
#include "scheduled_solve.h"
#include "sliced_product.h"

namespace qor {

// Ties the exported names of products on slices, scheduled solves and Gauss-Seidel products to
// their templates, again through CALL macros that DEFINE expands inside the exported functions.
// Variants of an operation share one template and differ in the arguments they pass: a null
// pointer stands for a part that a variant goes without, such as the dot product or the inverse
// diagonal.
#define ESB(height, dot) \
  (height, first_slice, end_slice, last_rows, values, col_index, slice_start, slice_end, x, y, dot, alpha, beta)
// The cast gives the null a pointee type: a template can't deduce T from a bare nullptr. T is the
// alias that DEFINE_WITH sets up in the exported function.
#define NO_DOT static_cast<T*>(nullptr)
// Template argument 0 goes with a height known only at run time, slice_height; the variants for 8
// and 4 pass the same number in both places.
#define CALL_xESB_SpMV multiply_esb<0> ESB(slice_height, NO_DOT)
#define CALL_xESB_SpMV_8 multiply_esb<8> ESB(8, NO_DOT)
#define CALL_xESB_SpMV_4 multiply_esb<4> ESB(4, NO_DOT)
// Here dot is the exported function's own parameter, where the plain products pass the typed null.
#define CALL_ESB_SpDOTMV multiply_esb<0> ESB(slice_height, dot)
#define CALL_ESB_SpDOTMV_8 multiply_esb<8> ESB(8, dot)
#define CALL_ESB_SpDOTMV_4 multiply_esb<4> ESB(4, dot)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_ESB, DEFINE)

#define SLICES(n) \
  slice_set<T, Int> { slice_ptr##n, slice_col##n, slice_val##n }
#define RUN {slice_rows, slice_count, tail_rows}
#define CALL_mv_fwd_ker multiply_slices(RUN, {SLICES()}, x, y)
#define CALL_mv_bwd_ker multiply_slices(RUN, {SLICES()}, x, y, x_rows, diag, true)
#define CALL_mv_all_ker multiply_slices(RUN, {SLICES(), SLICES(2)}, x, y, x_rows, diag)
#define CALL_dotmv_all_ker multiply_slices_and_dot(RUN, {SLICES(), SLICES(2)}, x, y, x_rows, diag, *dot)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_SLICED_PRODUCTS, DEFINE)

#define INNER \
  row_lists<T, Int> { inner_ptr, inner_col, inner_val }
#define FORWARD RUN, SLICES(), slice_width, INNER, rhs, x, x_out
#define BACKWARD RUN, SLICES(), INNER, rhs, x, x_out
#define CALL_sv_fwd_ker_n solve_forward(FORWARD, nullptr, nullptr, inv_diag)
#define CALL_sv_fwd_ker_u solve_forward(FORWARD, nullptr, nullptr, nullptr)
#define CALL_sv_fwd_ker0 solve_forward(FORWARD, reduced, nullptr, inv_diag)
#define CALL_sv_fwd_ker1 solve_forward(FORWARD, reduced, pending, inv_diag)
#define CALL_sv_bwd_ker0 solve_backward(BACKWARD, nullptr, inv_diag)
#define CALL_sv_bwd_ker0_u solve_backward(BACKWARD, nullptr, nullptr)
#define CALL_sv_bwd_ker1 solve_backward(BACKWARD, sums, inv_diag)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_SCHEDULED_SOLVES, DEFINE)

#define CALL_mv_symgs_ker multiply_gauss_seidel(index_data, *slices, *descr, x, y, thread, NO_DOT)
#define CALL_dotmv_symgs_ker multiply_gauss_seidel(index_data, *slices, *descr, x, y, thread, dot)
#define CALL_mv_symgs_ker_1thr multiply_dense_triangle(*dense, *descr, x, y)
#define CALL_dotmv_symgs_ker_1thr multiply_dense_triangle(*dense, *descr, x, y)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_GAUSS_SEIDEL_PRODUCTS, DEFINE)

}  // namespace qor
