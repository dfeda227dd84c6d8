// The public functions of convolution, and the threads that its kernels ask for.
#include "kernels.h"
#include "qor_conv.h"
#include "threads.h"

namespace qor {

// Arguments pass in the same order and the status comes back as it is. Null pointers and ranks are
// not checked here but in the kernels, and so it is with the functions below.
int32_t qor_conv_newtask(QOR_CONV_NEW_TASK) {
  return KERNEL(qor_conv_ry4_newtask)(
      task, job, creation_word, method, data_kind, precision, rank, xshape, yshape, zshape);
}
int32_t qor_conv_newtaskx(QOR_CONV_NEW_TASK, const void* x, const int32_t* xstride) {
  return KERNEL(qor_conv_ry4_newtaskx)(
      task, job, creation_word, method, data_kind, precision, rank, xshape, yshape, zshape, x, xstride);
}
int32_t qor_conv_edittask(conv_task* task, int32_t parameter, const int32_t* value) {
  return KERNEL(qor_conv_ry4_edittask)(task, parameter, value);
}
int32_t qor_conv_copytask(conv_task** copy, const conv_task* task) { return KERNEL(qor_conv_ry4_copytask)(copy, task); }
int32_t qor_conv_deletetask(conv_task** task) { return KERNEL(qor_conv_ry4_deletetask)(task); }
// x comes with each call here. execx below has no argument for it; newtaskx is where such a task
// is given its x.
int32_t qor_conv_exec(conv_task* task, const void* x, const int32_t* xstride, const void* y, const int32_t* ystride,
    void* z, const int32_t* zstride) {
  return KERNEL(qor_conv_ry4_exec)(task, x, xstride, y, ystride, z, zstride);
}
int32_t qor_conv_execx(conv_task* task, const void* y, const int32_t* ystride, void* z, const int32_t* zstride) {
  return KERNEL(qor_conv_ry4_execx)(task, y, ystride, z, zstride);
}

// All parts get the same record, so body must find its share from part and parts, and guard what
// it writes in common. The lambda refers to this function's arguments, so it may not be kept
// beyond the call.
void qor_conv_do_parallel(void (*body)(int32_t part, int32_t parts, void* record), void* record) {
  core::run_parts(core::thread_count(), [&](int32_t part, int32_t parts) { body(part, parts, record); });
}

}  // namespace qor
