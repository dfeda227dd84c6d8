// Optimizers of block matrices. Products need nothing; solves get the diagonal blocks factorised, smoothers inverted
// and the others in lists. All hangs in the records of the matrix, or of its transpose for transposed solves.
#include "kernels.h"
#include "qor_core_sparse.h"
#include "qor_gemm_objects.h"
#include "qor_sparse_bsr_solves.h"
#include "sparse_block_solves.h"
#include "sparse_slots.h"

namespace qor {
namespace core {
namespace {

// What the slots of a record need; false without memory.
template<class T, class Int> bool has_records(sparse_csr_data<Int>& a) {
  // Records that exist are kept, with what other hints have put there. If a later one can't be
  // had, those taken so far stay with the matrix, and the next call finds them.
  if (!a.opt_data) a.opt_data = sparse::take_record<sparse_optimized_data<Int>>();
  if (!a.index_data && (a.index_data = sparse::take_record<sparse_index_data<Int>>())) a.index_data->owns_arrays = 1;
  if (!a.opt_data || !a.index_data) return false;
  if (!a.opt_data->slot3) a.opt_data->slot3 = sparse::take_record<sparse_jit_solve_data<Int>>();
  return a.opt_data->slot3;
}

// Arrays: the order of rows, which upper solves take backwards, and the positions of the diagonal blocks. They serve
// every triangle, so all hints share them.
template<class T, class Int> int32_t factor_diagonal(sparse_matrix_handle<Int>& matrix, sparse_hint<Int>& hint) {
  const int32_t type = hint.descr.type;
  // Having nothing to build is no error: the status is sparse_ok and hint.result stays as it was,
  // here and at the next two checks.
  if (type != sparse_triangular && type != sparse_block_triangular && type != sparse_block_diagonal) return sparse_ok;
  // For real values a conjugated solve is a transposed one and goes on; for complex values the
  // factors of the transpose would lack the conjugation.
  if (is_complex<T> && hint.operation == sparse_conjugated) return sparse_ok;
  auto* const a = hint.operation == sparse_plain ? matrix.lines() : matrix.derived[0];
  if (!a || a->rows != a->cols || !a->values) return sparse_ok;
  if (!has_records<T>(*a)) return sparse_no_memory;
  auto*& slot = a->opt_data->slot8;
  // If the slot is still in use, its arrays are taken as they are and only hint.result is set.
  if (make_room(matrix, slot)) {
    own_block_diagonal<T, Int> diagonal;
    if (const int32_t status = diagonal.form(block_reader<T, Int>(*a)); status != sparse_ok || !diagonal.positions)
      return status;
    auto order = take_scratch<Int>(a->rows);
    // order is tested first, so running out of memory there leaves the slot empty. The record is
    // filled only once all its arrays exist.
    if (!order || !(slot = sparse::take_record<sparse_opt_slot8_data<Int>>())) return sparse_no_memory;
    for (Int r = 0; r < a->rows; ++r) order[r] = r;
    *slot = {{order.release(), diagonal.positions.release()}, {a->rows, a->block_size}};
    // The factors of double matrices live in index_data, those of the other types in slot3; the
    // steps below are the same for both.
    auto* const arrays = [&] {
      if constexpr (std::is_same_v<T, double>) return diagonal_arrays(*a->index_data);
      else return diagonal_arrays(*a->opt_data->slot3);
    }();
    // The old arrays are released first, as the pointers to them are overwritten next. All steps
    // that can fail are over by now, so a failed call leaves the former factors in place.
    for (int i : {0, 1, 2}) sparse::release_array(arrays[i]);
    arrays[0] = diagonal.reciprocals.release(), arrays[1] = diagonal.factors.release();
    arrays[2] = diagonal.pivots.release();
    // Only now do the factors belong to the present values, so the mark is cleared last.
    a->opt_data->slot3->stale = 0;
  }
  hint.result = slot;
  return sparse_ok;
}

// An object that multiplies a block by rows and a vector; null without memory.
#define CREATE_OBJECT(p, R)                                                                                      \
  gemm_jit_object<R>* create_object(R alpha, int64_t n) {                                                        \
    gemm_jit_object<R>* object = nullptr;                                                                        \
    const int64_t one = 1;                                                                                       \
    const R beta = 0;                                                                                            \
    KERNEL(qor_blas_ry4_jit_create_x##p##gemm)(&object, "C", "T", "N", &n, &one, &n, &alpha, &n, &n, &beta, &n); \
    return object;                                                                                               \
  }
QOR_FOR_REAL(CREATE_OBJECT)

// Arrays: inverse blocks, the values of the lower and of the upper list, the lists themselves.
template<class T, class Int> int32_t invert_diagonal(sparse_matrix_handle<Int>& matrix, sparse_hint<Int>& hint) {
  auto& a = *matrix.lines();
  if (a.rows != a.cols) return sparse_ok;
  if (!has_records<T>(a)) return sparse_no_memory;
  auto*& slot = a.opt_data->slot9;
  // Unlike the solves, a smoother doesn't share: with the slot in use, hint.result is left as it
  // was.
  if (!make_room(matrix, slot)) return sparse_ok;
  own_block_smoother<T, Int> smoother;
  if (const int32_t status = smoother.form(block_reader<T, Int>(a)); status != sparse_ok || !smoother.inverse)
    return status;
  // Only real types get this object, made for the block size and a factor of 1. It stays in slot3,
  // where later calls find it. It is made before the slot is taken, so a failure here leaves no
  // empty record behind.
  if constexpr (!is_complex<T>)
    if (void*& gemm = a.opt_data->slot3->gemm; !gemm && !(gemm = create_object(T{1}, a.block_size)))
      return sparse_no_memory;
  if (!(slot = sparse::take_record<sparse_opt_slot8_data<Int>>())) return sparse_no_memory;
  *slot = {{smoother.inverse.release(), smoother.values[0].release(), smoother.values[1].release(),
               smoother.lists[0].release(), smoother.lists[1].release()},
      {a.rows, a.block_size}};
  hint.result = slot;
  return sparse_ok;
}

// hint must not be null. A null matrix gives sparse_internal, like one without values or in
// another format. with_value_type turns the type number into a value of that type, and the
// builders use nothing of it but the type.
template<class Int, class Build>
int32_t optimize(sparse_matrix_handle<Int>* matrix, sparse_hint<Int>* hint, const Build& build) {
  if (!matrix || !matrix->data || matrix->format != sparse_bsr || !matrix->lines()->values) return sparse_internal;
  return sparse::with_value_type(matrix->value_type, [&](auto value) { return build(value, *matrix, *hint); });
}

}  // namespace
}  // namespace core

#define OPTIMIZER(operation, w, Int, build)                                                                    \
  int32_t qor_sparse_optimize_bsr_##operation##_##w(                                                           \
      sparse_matrix_handle<Int>* matrix, sparse_hint<Int>* hint, sparse_optimize_context<Int>*) {              \
    return core::optimize(                                                                                     \
        matrix, hint, [](auto value, auto&... given) { return core::build<decltype(value), Int>(given...); }); \
  }
// The hint is left untouched: the product with a vector would take a result in it for slices of
// rows.
#define NOTHING_TO_BUILD(operation, w, Int)                                           \
  int32_t qor_sparse_optimize_bsr_##operation##_##w(                                  \
      sparse_matrix_handle<Int>*, sparse_hint<Int>*, sparse_optimize_context<Int>*) { \
    return sparse_ok;                                                                 \
  }
// Both kinds of solve go to factor_diagonal and so to slot8, where a trsm hint can take over what
// a trsv hint has built.
#define OPTIMIZERS(w, Int)                 \
  NOTHING_TO_BUILD(mv, w, Int)             \
  NOTHING_TO_BUILD(mm, w, Int)             \
  OPTIMIZER(trsv, w, Int, factor_diagonal) \
  OPTIMIZER(trsm, w, Int, factor_diagonal) \
  OPTIMIZER(lu_smoother, w, Int, invert_diagonal)
QOR_FOR_INDEX_WIDTHS(OPTIMIZERS)

}  // namespace qor
