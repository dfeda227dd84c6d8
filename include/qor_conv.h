// Convolution and correlation: a task is made once, and run on any number of operands.
//
//   const int32_t of_x[] = {2, 1}, of_y[] = {3, 2}, of_z[] = {4, 2};  // elements of a row, then rows
//   const double x[1][2] = {{1, 2}}, y[2][3] = {{1, 3, 5}, {2, 4, 6}};
//   double z[2][4];
//   qor::conv_task* task;
//   qor::qor_conv_newtask(&task, qor::conv_convolution, 0, qor::conv_direct, 1, qor::conv_double, 2, of_x, of_y, of_z);
//   qor::qor_conv_exec(task, x, nullptr, y, nullptr, z, nullptr);  // z = {{1, 5, 11, 10}, {2, 8, 14, 12}}
//   qor::qor_conv_deletetask(&task);
//
//  correlation   c[k] = sum of x[j] y[j+k],  k = 1-nx .. ny-1         (complex values are never conjugated)
//  convolution   c[k] = sum of x[j] y[k-j],  k = 0 .. nx+ny-2
//  z[m] = c[start + m decimation]                                     for each axis; unless set, start is the first k
//
// The direct method promises its order of additions, and is the faster one while the smaller operand has up to
// some 25 elements on one axis (never for reals in single precision), 7 x 7 in planes, 3 x 3 x 3 in boxes. Beyond that
// take any other value: transforms, whose time hardly grows with that operand.
//
// Shapes, strides, start and decimation are arrays with an entry for each axis. Strides count elements; null stands for
// a dense array in which axis 0 runs fastest, like the last index in C. A negative stride runs backwards from the far
// end of the storage. A run that fails makes its task unusable for good, a passing shortage of memory included: only
// deletetask works on it then.
#pragma once
#include "qor_core.h"

namespace qor {

enum conv_status : int32_t {
  conv_ok = 0,
  conv_no_task_memory = -4,
  conv_null_argument = -5,
  conv_no_such_precision = -2000,  // one axis of double data in single precision
  conv_no_memory = -2001,
  conv_unknown_edit = -2211,
  conv_fixed_parameter = -2212,
  conv_copy_hook_failed = -2230,
  conv_release_hook_failed = -2240,
  conv_bad_rank = -2301,
  conv_bad_start = -2302,
  conv_bad_decimation = -2303,  // or a window that ends behind the result
  conv_bad_x_shape = -2311,
  conv_bad_y_shape = -2312,
  conv_bad_z_shape = -2313,
  conv_bad_z_stride = -2323,
  conv_no_x = -2331,
  conv_no_y = -2332,
  conv_no_z = -2333,
  conv_transform_failed = -2800
};

// Values of a task's fields. Any other job is a correlation, any other method the one by transforms.
enum conv_job : int32_t { conv_convolution = 1, conv_correlation = 2 };
enum conv_method : int32_t { conv_direct = 1 };
enum conv_data_kind : int32_t { conv_complex = 2 };
enum conv_precision : int32_t { conv_single = 1, conv_double = 2 };

// What edittask changes; start and decimation take an entry for each axis.
enum conv_parameter : int32_t {
  conv_edit_method = 3,
  conv_edit_auxiliary_word = 4,
  conv_edit_start = 5,
  conv_edit_decimation = 6,
  conv_edit_internal_precision = 9
};

inline constexpr int conv_most_axes = 7;

// Made and released here, kept by the core, which writes some fields itself: the layout is fixed.
struct conv_task {
  char gap0[8];
  int32_t status;  // not 0: the task has failed, and stays so
  char gap12[12];
  int32_t job, creation_word, method, auxiliary_word;
  const int32_t *start, *decimation;  // null, or the arrays below
  int32_t data_kind, precision, internal_precision, rank;
  const int32_t *xshape, *yshape, *zshape, *xstride;
  char gap104[16];
  const void* x;  // of tasks that keep their first operand
  char gap128[16];
  int32_t start_array[conv_most_axes], decimation_array[conv_most_axes];
  int32_t xshape_array[conv_most_axes], yshape_array[conv_most_axes], zshape_array[conv_most_axes];
  int32_t xstride_array[conv_most_axes];
  char gap312[56];
  int32_t committed;
  void* extension_data;  // from qor_serv_malloc; the core attaches it, with its hooks
  int32_t (*release_hook)(conv_task*, void* extension_data);
  int32_t (*copy_hook)(conv_task* copy, void** extension_data_of_copy);
};
static_assert(
    offsetof(conv_task, status) == 8 && offsetof(conv_task, job) == 24 && offsetof(conv_task, start) == 40 &&
    offsetof(conv_task, decimation) == 48 && offsetof(conv_task, data_kind) == 56 && offsetof(conv_task, rank) == 68 &&
    offsetof(conv_task, xshape) == 72 && offsetof(conv_task, xstride) == 96 && offsetof(conv_task, x) == 120 &&
    offsetof(conv_task, start_array) == 144 && offsetof(conv_task, decimation_array) == 172 &&
    offsetof(conv_task, xshape_array) == 200 && offsetof(conv_task, yshape_array) == 228 &&
    offsetof(conv_task, zshape_array) == 256 && offsetof(conv_task, xstride_array) == 284 &&
    offsetof(conv_task, committed) == 368 && offsetof(conv_task, extension_data) == 376 &&
    offsetof(conv_task, release_hook) == 384 && offsetof(conv_task, copy_hook) == 392 && sizeof(conv_task) == 400);

#define QOR_CONV_NEW_TASK                                                                                     \
  conv_task **task, int32_t job, int32_t creation_word, int32_t method, int32_t data_kind, int32_t precision, \
      int32_t rank, const int32_t *xshape, const int32_t *yshape, const int32_t *zshape

// X(name, Name, arguments): qor_conv_ry4_name works here; qor_conv_ry4_Name leads to the core's own qor_conv_name.
// clang-format off
#define QOR_CONV_ENTRIES(X)                                                                                        \
  X(newtask, NewTask, (QOR_CONV_NEW_TASK))                                                                         \
  X(newtaskx, NewTaskX, (QOR_CONV_NEW_TASK, const void* x, const int32_t* xstride))                                \
  X(edittask, EditTask, (conv_task* task, int32_t parameter, const int32_t* value))                                \
  X(copytask, CopyTask, (conv_task** copy, const conv_task* task))                                                 \
  X(deletetask, DeleteTask, (conv_task** task))                                                                    \
  X(exec, Exec, (conv_task* task, const void* x, const int32_t* xstride, const void* y, const int32_t* ystride,    \
                 void* z, const int32_t* zstride))                                                                 \
  X(execx, ExecX, (conv_task* task, const void* y, const int32_t* ystride, void* z, const int32_t* zstride))
// clang-format on
#define QOR_CONV_DECLARE(name, Name, arguments)     \
  QOR_EXPORT int32_t qor_conv_ry4_##name arguments; \
  QOR_EXPORT int32_t qor_conv_ry4_##Name arguments; \
  QOR_CORE_SERVICE(int32_t, qor_conv_##name, arguments)
QOR_CONV_ENTRIES(QOR_CONV_DECLARE)
#undef QOR_CONV_DECLARE

// body(part, parts, record) for each part, all of them before it returns.
#define QOR_CONV_CORE_SERVICES(SERVICE) \
  SERVICE(void, qor_conv_do_parallel, (void (*body)(int32_t part, int32_t parts, void* record), void* record))
QOR_CONV_CORE_SERVICES(QOR_CORE_SERVICE)

}  // namespace qor
