// Tasks: made, edited, copied and deleted. What they mean to a run stands in execute.cpp.
#include <algorithm>

#include "qor_conv.h"

namespace qor {
namespace {

// Nothing here clears the record, so newtaskx and copytask have to assign its fields one by one; a
// field added to the task needs a line in both. A null passes through to them, and they test for
// it.
conv_task* new_record() { return static_cast<conv_task*>(qor_serv_malloc(sizeof(conv_task), 4096)); }

// Copies an array into its place in the task, null for null.
const int32_t* kept(int32_t* place, const int32_t* given, int32_t rank) {
  // The pointer also tells whether an array was given, so an absent one has to stay null instead
  // of pointing at an unfilled place.
  if (!given) return nullptr;
  // A rank below 0 copies nothing. newtaskx turns away ranks above conv_most_axes before any array
  // is copied.
  std::copy_n(given, std::max(rank, 0), place);
  return place;
}

}  // namespace

int32_t qor_conv_ry4_newtaskx(QOR_CONV_NEW_TASK, const void* x, const int32_t* xstride) {
  if (!task || !xshape || !yshape || !zshape) return conv_null_argument;
  if (rank > conv_most_axes) return conv_bad_rank;
  conv_task* const t = new_record();
  if (!t) return conv_no_task_memory;
  t->status = conv_ok;
  t->job = job, t->creation_word = creation_word, t->method = method, t->auxiliary_word = 0;
  t->data_kind = data_kind, t->precision = t->internal_precision = precision, t->rank = rank;
  t->start = t->decimation = nullptr;
  t->xshape = kept(t->xshape_array, xshape, rank);
  t->yshape = kept(t->yshape_array, yshape, rank);
  t->zshape = kept(t->zshape_array, zshape, rank);
  t->xstride = kept(t->xstride_array, xstride, rank);
  // Only the address of x is kept, while shapes and strides are copied into the record.
  t->x = x;
  t->committed = 0;
  t->extension_data = nullptr, t->release_hook = nullptr, t->copy_hook = nullptr;
  *task = t;
  return conv_ok;
}
int32_t qor_conv_ry4_newtask(QOR_CONV_NEW_TASK) {
  return qor_conv_ry4_newtaskx(
      task, job, creation_word, method, data_kind, precision, rank, xshape, yshape, zshape, nullptr, nullptr);
}

int32_t qor_conv_ry4_edittask(conv_task* task, int32_t parameter, const int32_t* value) {
  if (!task) return conv_null_argument;
  if (task->status) return task->status;
  // Cleared before the value is looked at, so even an edit that is refused leaves the task
  // uncommitted.
  task->committed = 0;
  if (!value) return conv_null_argument;
  switch (parameter) {
    case conv_edit_method: task->method = *value; return conv_ok;
    case conv_edit_auxiliary_word: task->auxiliary_word = *value; return conv_ok;
    case conv_edit_start: task->start = kept(task->start_array, value, task->rank); return conv_ok;
    case conv_edit_decimation: task->decimation = kept(task->decimation_array, value, task->rank); return conv_ok;
    case conv_edit_internal_precision: task->internal_precision = *value; return conv_ok;
    // What no case has taken: 1 to 19 are parameters that can't be edited, anything outside, such
    // as 0 or 20, is unknown.
    default: return parameter < 1 || parameter > 19 ? conv_unknown_edit : conv_fixed_parameter;
  }
}

int32_t qor_conv_ry4_copytask(conv_task** copy, const conv_task* task) {
  if (!copy || !task) return conv_null_argument;
  if (task->status) return task->status;
  conv_task* const t = new_record();
  if (!t) return conv_no_task_memory;
  t->status = conv_ok;
  t->job = task->job, t->creation_word = task->creation_word;
  t->method = task->method, t->auxiliary_word = task->auxiliary_word;
  t->data_kind = task->data_kind, t->precision = task->precision, t->internal_precision = task->internal_precision;
  t->rank = task->rank, t->x = task->x, t->committed = task->committed;
  t->extension_data = task->extension_data, t->release_hook = task->release_hook, t->copy_hook = task->copy_hook;
  // These pointers lead into the record itself. Copied as they are, they would point into the
  // other task and dangle once that is deleted; kept() aims them at the arrays of the new one.
  t->start = kept(t->start_array, task->start, task->rank);
  t->decimation = kept(t->decimation_array, task->decimation, task->rank);
  t->xshape = kept(t->xshape_array, task->xshape, task->rank);
  t->yshape = kept(t->yshape_array, task->yshape, task->rank);
  t->zshape = kept(t->zshape_array, task->zshape, task->rank);
  t->xstride = kept(t->xstride_array, task->xstride, task->rank);
  // The hook finds the other task's pointer in the field and may replace it; a result other than 0
  // is a failure. Data without a hook fail too, and without data no hook is called.
  if (t->extension_data && (!t->copy_hook || t->copy_hook(t, &t->extension_data))) {
    qor_serv_free(t);                                // the data still belong to the other task
    return conv_copy_hook_failed;
  }
  *copy = t;
  return conv_ok;
}

int32_t qor_conv_ry4_deletetask(conv_task** task) {
  if (!task) return conv_null_argument;
  conv_task* const t = *task;
  // Since the caller's pointer is cleared below, deleting twice through it ends here.
  if (!t) return conv_ok;
  int32_t status = conv_ok;
  if (t->extension_data) {
    // A missing or failing hook only sets the status: data and record are freed all the same. The
    // hook runs first, while both still exist.
    if (!t->release_hook || t->release_hook(t, t->extension_data)) status = conv_release_hook_failed;
    qor_serv_free(t->extension_data);
  }
  qor_serv_free(t);
  *task = nullptr;
  return status;
}

// The capitalised names lead to the core's own functions, with whatever arguments they are called.
#define FORWARD(name, Name, arguments) \
  __attribute__((naked)) int32_t qor_conv_ry4_##Name arguments { asm("jmp qor_conv_" #name); }
#pragma GCC diagnostic ignored "-Wunused-parameter"
// A naked function has no prologue, so the jump leaves registers and stack as the caller set them:
// the core's function sees the arguments unchanged and returns straight to the caller.
QOR_CONV_ENTRIES(FORWARD)

}  // namespace qor
