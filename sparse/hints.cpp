// What the application announces about a matrix, and its preparation for that. The core's optimizers do the work.
#include "core_calls.h"
#include "exports.h"
#include "handle.h"
#include "qor_sparse.h"

namespace qor {
namespace sparse {
namespace {

// Records what an application announces about coming calls and prepares a matrix for it. set_hint
// checks a request against the rules of its operation and puts a hint at the head of matrix.hints.
// Later, optimize makes the copies that the hints call for, runs the optimizers of hints not yet
// asked, and links those with a result into the list of their operation. The enumerators index
// rules_of, so their order must match its rows.
enum class hinted { mv, dotmv, mm, sv, sm, symgs, lu_smoother };

// What the hints for one operation differ in.
template<class Int> struct hint_rules {
  // The head of the operation's list of served hints. Its address within a handle also identifies
  // the operation: hints keep it as list_head, and both set_hint and ask_again compare it.
  sparse_hint<Int>* sparse_matrix_handle<Int>::* served;
  sparse_optimizer<Int> csr, bsr;  // null: not supported
  bool dense = false;              // the layout and width of the dense operand are told
  bool solves = false;             // needs a square matrix that isn't general
  bool smooths = false;            // needs a real and general one, as it stands
};
// This general form has nothing but nulls; the rows that count are the specializations for the
// index widths below.
template<class Int> constexpr hint_rules<Int> rules_of[7]{};
// clang-format off
#define HINT_RULES(w, Int)                                                                                             \
  template<> constexpr hint_rules<Int> rules_of<Int>[7]{                                                               \
    {&sparse_matrix_handle<Int>::mv_hints, qor_sparse_optimize_csr_mv_##w, qor_sparse_optimize_bsr_mv_##w},            \
    {&sparse_matrix_handle<Int>::dotmv_hints, qor_sparse_optimize_csr_dotmv_##w, nullptr},                             \
    {&sparse_matrix_handle<Int>::mm_hints, qor_sparse_optimize_csr_mm_##w, qor_sparse_optimize_bsr_mm_##w, true},      \
    {&sparse_matrix_handle<Int>::sv_hints, qor_sparse_optimize_csr_trsv_##w, qor_sparse_optimize_bsr_trsv_##w,         \
        false, true},                                                                                                  \
    {&sparse_matrix_handle<Int>::sm_hints, nullptr, qor_sparse_optimize_bsr_trsm_##w, true, true},                     \
    {&sparse_matrix_handle<Int>::symgs_hints, qor_sparse_optimize_csr_symgs_##w, nullptr},                             \
    {&sparse_matrix_handle<Int>::lu_smoother_hints, qor_sparse_optimize_csr_lu_smoother_##w,                           \
        qor_sparse_optimize_bsr_lu_smoother_##w, false, false, true}};
// clang-format on
QOR_FOR_INDEX_WIDTHS(HINT_RULES)

// Whether what was built for one descriptor serves the other.
bool serves(const sparse_matrix_descr& served, const sparse_matrix_descr& wanted) {
  // The type comes first, since it decides which other fields matter: for general matrices neither
  // does, so hints that differ just in fill mode count as the same.
  if (served.type != wanted.type) return false;
  const bool same_mode = served.mode == wanted.mode, same_diag = served.diag == wanted.diag;
  switch (wanted.type) {
    case sparse_general:
    case sparse_block_diagonal: return true;
    case sparse_diagonal: return same_diag;
    case sparse_block_triangular: return same_mode;
    // For the remaining types both count: what was built for a lower triangle with unit diagonal
    // doesn't serve a lower one with stored diagonal.
    default: return same_mode && same_diag;
  }
}

template<class Int> bool is_square(const sparse_matrix_handle<Int>& matrix) {
  if (matrix.format == sparse_coo) return matrix.entries()->rows == matrix.entries()->cols;
  return matrix.lines()->rows == matrix.lines()->cols;
}

template<class Int>
int32_t set_hint(hinted what, sparse_matrix_handle<Int>* matrix, int32_t operation, const sparse_matrix_descr* descr,
    Int expected_calls, int32_t dense_layout = 0, Int dense_width = 0) {
  constexpr auto& all_rules = rules_of<Int>;
  const hint_rules<Int>& rules = all_rules[int(what)];
  if (!matrix) return sparse_not_initialized;
  // The range test relies on the two complex codes being neighbours in this order.
  if (rules.smooths && matrix->value_type >= sparse_double_complex && matrix->value_type <= sparse_single_complex)
    return sparse_not_supported;
  if (!is_operation(operation) || !is_valid(*descr)) return sparse_invalid;
  // Operations without a dense operand leave layout and width at 0 and must skip this test, which
  // a width of 0 would fail.
  if (rules.dense && (!is_layout(dense_layout) || dense_width < 1)) return sparse_invalid;
  if (expected_calls < 1) return sparse_invalid;
  if (rules.solves) {
    if (descr->type == sparse_general) return sparse_not_supported;
    if (!matrix->data) return sparse_internal;
    if (!is_square(*matrix)) return sparse_invalid;
  }
  if (rules.smooths && (operation != sparse_plain || descr->type != sparse_general)) return sparse_not_supported;

  auto*& served = matrix->*rules.served;
  sparse_hint<Int>** earlier = nullptr;            // to one that an optimization has seen, but which isn't served
  // Walks over the links, not the hints, so that a match can be unlinked without looking for its
  // predecessor. Hints that no optimization has seen are passed over, which is why new ones may
  // repeat.
  for (auto** at = &matrix->hints; *at; at = &(*at)->next)
    if ((*at)->list_head == &served && (*at)->done != is_new && (*at)->operation == operation &&
        serves((*at)->descr, *descr)) {
      // Already served: the hint stays as it is, and the new expected_calls isn't stored.
      if ((*at)->result) return sparse_ok;
      earlier = at;
    }
  // Coordinate matrices get null here and so take no hints.
  const auto optimizer = matrix->format == sparse_csr ? rules.csr : matrix->format == sparse_bsr ? rules.bsr : nullptr;
  if (!optimizer) return sparse_not_supported;
  auto* const hint = earlier ? *earlier : take_record<sparse_hint<Int>>();
  if (!hint) return sparse_no_memory;
  // Unlinks the hint before its next is overwritten below. With A, B, C on the list and B found, A
  // now leads to C, and putting B at the head gives B, A, C.
  if (earlier) *earlier = hint->next, hint->done = to_be_asked_again;
  hint->operation = operation, hint->descr = *descr, hint->expected_calls = expected_calls;
  hint->dense_layout = dense_layout, hint->dense_width = dense_width;
  hint->optimizer = optimizer, hint->list_head = &served;
  hint->next = matrix->hints, matrix->hints = hint;
  return sparse_ok;
}

template<class Int> int32_t set_qr_hint(sparse_matrix_handle<Int>* matrix, int32_t hint) {
  if (!matrix) return sparse_not_initialized;
  if (!matrix->qr) matrix->qr = take_record<sparse_qr_data<Int>>();
  if (!matrix->qr) return sparse_no_memory;
  // Other values are accepted without effect, and a flag once set stays.
  if (hint == 0) matrix->qr->hint_flag = 1;
  return sparse_ok;
}

template<class Int> bool has_slots(sparse_csr_data<Int>* record) {
  // A missing record counts as success, because derived[0] may well be null; false means that
  // memory ran out.
  if (record && !record->opt_data) record->opt_data = take_record<sparse_optimized_data<Int>>();
  return !record || record->opt_data;
}

// Copies of the matrix that the core may work with: of its own, and transposed.
template<class Int> void make_copies(sparse_matrix_handle<Int>& matrix) {
  const auto any = [&](const auto& holds) {
    for (const auto* hint = matrix.hints; hint; hint = hint->next)
      if (holds(*hint)) return true;
    return false;
  };
  // The format is tested first because lines() suits these formats only. A matrix in three arrays
  // whose hints all ask for transposed operations isn't copied, just transposed below.
  if (is_one_of(matrix.format, sparse_csr, sparse_bsr) && matrix.hints && !matrix.lines()->owns_arrays &&
      (!matrix.lines()->three_array || any([](const auto& hint) { return hint.operation == sparse_plain; })))
    copy_in_core(&matrix);
  if (matrix.memory_hint != sparse_use_memory) return;               // the copy may have ended that
  // Symmetric and Hermitian matrices are left out: the transpose of the one and the conjugate
  // transpose of the other are the matrix itself.
  for (const auto* hint = matrix.hints; hint; hint = hint->next)
    if (hint->operation != sparse_plain && !is_one_of(hint->descr.type, sparse_symmetric, sparse_hermitian))
      transpose_in_core(&matrix, hint->operation);
}

template<class Int> int32_t optimize(sparse_matrix_handle<Int>* matrix) {
  if (!matrix) return sparse_not_initialized;
  if (!matrix->has_entries()) return sparse_internal;
  auto* context = take_record<sparse_optimize_context<Int>>();
  if (!context) return sparse_no_memory;
  // take_array doesn't clear its memory, and the slots must be null in case no optimizer fills
  // them, as they are released at the end.
  if ((context->scratch = take_array<void*>(3))) std::fill_n(context->scratch, 3, nullptr);
  const bool ready = context->scratch && (!is_one_of(matrix->format, sparse_csr, sparse_bsr) ||
                                             (has_slots(matrix->lines()) && has_slots(matrix->derived[0])));
  if (ready) {
    // Copies come before the optimizers run, so that these find them.
    if (matrix->memory_hint == sparse_use_memory) make_copies(*matrix);
    for (auto* hint = matrix->hints; hint; hint = hint->next) {
      // Success without a result isn't enough: set_hint takes a result as the sign that a hint is
      // served.
      if (hint->done != was_asked && hint->optimizer(matrix, hint, context) == sparse_ok && hint->result) {
        // Puts the hint at the head of its operation's list. As matrix.hints has the newest first,
        // hints set as A, B, C and served in one run end up as A, B, C.
        hint->next_optimized = *hint->list_head;
        *hint->list_head = hint;
      }
      // Also marks hints whose optimizer failed, so they aren't tried again until they are set
      // anew or ask_again reopens them.
      hint->done = was_asked;
    }
  }
  if (context->scratch)
    for (int i = 0; i < 3; ++i) release_array(context->scratch[i]);
  release_array(context->scratch), release_array(context);
  // An optimizer's failure doesn't show in the status; the matrix just goes without that
  // preparation.
  return ready ? sparse_ok : sparse_no_memory;
}

template<class Int> int32_t set_memory_hint(sparse_matrix_handle<Int>* matrix, int32_t hint) {
  if (!matrix) return sparse_not_initialized;
  if (hint != sparse_keep_memory && hint != sparse_use_memory) return sparse_invalid;
  // Just stored: optimize reads it later and makes copies only under sparse_use_memory.
  matrix->memory_hint = hint;
  return sparse_ok;
}

int32_t error_info(const void* matrix, const void* info) { return matrix && info ? sparse_ok : sparse_not_initialized; }

template<class Int> int32_t initialize_eigensolver(Int* settings) {
  if (!settings) return sparse_invalid;
  // The caller's array must have room for 128 elements.
  std::fill_n(settings, 128, 0);
  settings[1] = 6, settings[5] = 512, settings[6] = 1;
  return sparse_ok;
}

}  // namespace
}  // namespace sparse

#define HINT(operation_name) set_hint(hinted::operation_name, matrix, operation, descr, expected_calls)
#define DENSE_HINT(operation_name) \
  set_hint(hinted::operation_name, matrix, operation, descr, expected_calls, dense_layout, dense_width)
#define CALL_set_mv_hint HINT(mv)
#define CALL_set_dotmv_hint HINT(dotmv)
#define CALL_set_sv_hint HINT(sv)
#define CALL_set_symgs_hint HINT(symgs)
#define CALL_set_lu_smoother_hint HINT(lu_smoother)
#define CALL_set_mm_hint DENSE_HINT(mm)
#define CALL_set_sm_hint DENSE_HINT(sm)
#define CALL_set_qr_hint set_qr_hint(matrix, hint)
#define CALL_optimize optimize(matrix)
#define CALL_set_memory_hint set_memory_hint(matrix, hint)
#define CALL_get_error_info error_info(matrix, info)
#define CALL_set_verbose_mode int32_t(sparse_not_supported)
#define CALL_ee_init initialize_eigensolver(settings)
// These names carry no value type, as the handle knows it, and Int is deduced from the handle's
// pointer.
QOR_SPARSE_HINTS(DEFINE_ROUTINE, i4, int32_t)
QOR_SPARSE_HINTS(DEFINE_ROUTINE, i8, int64_t)

}  // namespace qor
