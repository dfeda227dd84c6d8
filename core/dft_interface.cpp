// The public face of the DFT: descriptors are made, set, committed and computed through the kernel library.
#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <thread>

#include "kernels.h"
#include "numeric/work_array.h"
#include "qor_dft.h"
#include "qor_dfti.h"
#include "threads.h"

namespace qor {
namespace {

// ---- transforms on the core's threads: the first status that isn't 0 counts

int32_t parts_for(int64_t count) { return int32_t(std::clamp<int64_t>(count, 1, INT32_MAX)); }
// A status of 0 swaps 0 for 0 and changes nothing. A failure gets in while the result is still
// dft_ok, and later ones find the place taken. The exchange writes what it saw into none, so that
// has to be a local of the call.
void keep_first(std::atomic<int32_t>& result, int32_t status) {
  int32_t none = dft_ok;
  result.compare_exchange_strong(none, status);
}

// parts_for turns a count of 0 or less into 1 and cuts one above INT32_MAX down to it, so at least
// one part is asked for. A failed part doesn't stop the others from here: its status is kept and
// returned at the end.
int32_t run(int64_t count, int32_t (*worker)(int64_t, int64_t, void*), void* context) {
  std::atomic<int32_t> result{dft_ok};
  core::run_parts(parts_for(count), [&](int32_t index, int32_t n) { keep_first(result, worker(index, n, context)); });
  return result;
}
int32_t run_together(int64_t count, int32_t (*worker)(dft_spin_barrier*, int64_t, int64_t, void*), void* context) {
  std::atomic<int32_t> result{dft_ok};
  // The barrier and the result live in this frame and the workers reach them by reference, so
  // core::run_together must not return before the last worker has finished.
  dft_spin_barrier barrier{};
  core::run_together(
      parts_for(count), [&](int32_t index, int32_t n) { keep_first(result, worker(&barrier, index, n, context)); });
  return result;
}

// The kernel library asks these whenever it commits, and lets its transforms run on the core's threads.
constexpr dft_thread_services services = {.parallel_allowed = []() -> int32_t { return 1; },
    .max_threads = core::thread_count,
    .region_threads = []() -> int32_t { return 1; },
    .cache_size = [](int32_t) { return qor_serv_get_cache_size(1); },  // the last one is everybody's
    .run = run,
    .run_together = run_together,
    .sequential = []() -> int32_t { return 0; }};

// The first descriptor shows where the kernel library keeps them.
int32_t finished(int32_t status, dft_descriptor** handle) {
  if (status) return status;
  // A static is initialised once, even with several threads here, so the table is copied through
  // the first descriptor made without error. A failed create has returned above, before handle is
  // read.
  [[maybe_unused]] static const bool known = (*(*handle)->thread_services = services, true);
  return dft_ok;
}

// What a commit has been made for.
int32_t set(dft_descriptor* desc, int32_t dft_descriptor::* setting, int32_t value) {
  // The commit is dropped before the field changes, and just when the value differs: setting the
  // same value again leaves the descriptor committed.
  if (desc->*setting != value) desc->decommit(desc);
  desc->*setting = value;
  return dft_ok;
}

// Compute is deduced from the member pointer, so one body serves the forward and the backward
// entry.
template<class Compute>
int32_t compute(dft_descriptor* desc, Compute dft_descriptor::* entry, void* data, va_list more) {
  if (!desc || !data || !(desc->*entry)) return dft_invalid;
  void* arrays[4] = {data};
  // data counts as the first array: a data_arg_count of 2 reads one pointer from more and leaves
  // arrays[2] and arrays[3] null. The count must not exceed 4, and the caller must have passed
  // that many pointers.
  for (int32_t i = 1; i < desc->data_arg_count; ++i) arrays[i] = va_arg(more, void*);
  return (desc->*entry)(desc, arrays[0], arrays[1], arrays[2], arrays[3], nullptr);
}

}  // namespace

// Any domain but dft_real makes a complex descriptor. The md form turns the lengths round, {4, 8,
// 16} into {16, 8, 4}, in a scratch copy that lasts until the create call has returned.
#define CREATE(p, kind)                                                                                              \
  int32_t qor_dft_dfticreatedescriptor_##p##_1d(dft_descriptor** handle, int32_t domain, int64_t length) {           \
    return finished(domain == dft_real ? KERNEL(qor_dft_ry4_dfti_create_##kind##r1d)(handle, length, nullptr)        \
                                       : KERNEL(qor_dft_ry4_dfti_create_##kind##c1d)(handle, length, nullptr),       \
        handle);                                                                                                     \
  }                                                                                                                  \
  int32_t qor_dft_dfticreatedescriptor_##p##_md(                                                                     \
      dft_descriptor** handle, int32_t domain, int32_t rank, const int64_t* lengths) {                               \
    if (rank < 1) return dft_invalid;                                                                                \
    const auto innermost_first = take_scratch<int64_t>(rank);                                                        \
    if (!innermost_first) return dft_no_memory;                                                                      \
    std::reverse_copy(lengths, lengths + rank, innermost_first.get());                                               \
    return finished(domain == dft_real                                                                               \
                        ? KERNEL(qor_dft_ry4_dfti_create_##kind##rmd)(handle, rank, innermost_first.get(), nullptr)  \
                        : KERNEL(qor_dft_ry4_dfti_create_##kind##cmd)(handle, rank, innermost_first.get(), nullptr), \
        handle);                                                                                                     \
  }
// clang-format off
CREATE(d, d) CREATE(s, s)
// clang-format on

int32_t qor_dft_dftisetvalue(dft_descriptor* handle, int32_t code, ...) {
  va_list value;
  va_start(value, code);
  int32_t status = dft_ok;
  switch (code) {
    case dfti_forward_scale:
    // A float passed through an ellipsis arrives as a double, so both precisions are read alike.
    // An integer argument would not be converted here.
    case dfti_backward_scale: status = handle->param_ops->set_scale(handle, va_arg(value, double), code); break;
    case dfti_conjugate_even_storage:
      status = set(handle, &dft_descriptor::conjugate_even_storage, va_arg(value, int32_t));
      break;
    case dfti_placement: status = set(handle, &dft_descriptor::placement, va_arg(value, int32_t)); break;
    case dfti_packed_format: status = set(handle, &dft_descriptor::packed_format, va_arg(value, int32_t)); break;
    case dfti_user_threads: status = set(handle, &dft_descriptor::user_threads, va_arg(value, int32_t)); break;
    // The type behind an unknown code can't be known, so its value stays unread.
    default: status = dft_invalid;
  }
  va_end(value);
  return status;
}

int32_t qor_dft_dfticommitdescriptor(dft_descriptor* handle) { return handle->param_ops->commit(handle); }

int32_t qor_dft_dfticomputeforward(dft_descriptor* handle, void* data, ...) {
  va_list more;
  va_start(more, data);
  // The status is held in a local so that va_end runs before the return, whatever compute answers.
  const int32_t status = compute(handle, &dft_descriptor::compute_forward, data, more);
  va_end(more);
  return status;
}
int32_t qor_dft_dfticomputebackward(dft_descriptor* handle, void* data, ...) {
  va_list more;
  va_start(more, data);
  const int32_t status = compute(handle, &dft_descriptor::compute_backward, data, more);
  va_end(more);
  return status;
}

// Clearing the caller's pointer lets a second call with the same variable skip the release and
// still return dft_ok. handle itself must not be null.
int32_t qor_dft_dftifreedescriptor(dft_descriptor** handle) {
  if (*handle) (*handle)->release(*handle);
  *handle = nullptr;
  return dft_ok;
}

// Classes are compared as plain equal numbers, giving 1 or 0.
int32_t qor_dft_dftierrorclass(int32_t status, int32_t of_class) { return status == of_class; }

}  // namespace qor
