// Runs a task: fills in what neither it nor the caller gives, and picks the routine.
#include <tuple>

#include "problem.h"

namespace qor::conv {

int32_t refusal(const problem& p) {
  // Needs lengths of at least 1. Correlating 3 elements of x with 5 of y gives lags -2 to 4: start
  // -1, decimation 2 and 3 outputs end at lag 3 and pass, while 4 outputs would end at 5 and give
  // conv_bad_decimation.
  const auto bad_window = [&](int d) -> int32_t {
    const int64_t last = p.last_lag(d);
    if (p.start[d] < p.first_lag(d) || p.start[d] > last) return conv_bad_start;
    if (p.decimation[d] < 1 || p.start[d] + (p.z_axis[d].n - 1) * p.decimation[d] > last) return conv_bad_decimation;
    return conv_ok;
  };
  if (p.rank == 1) {
    if (!p.x) return conv_no_x;
    if (p.x_axis[0].n < 1) return conv_bad_x_shape;
    if (!p.y) return conv_no_y;
    if (p.y_axis[0].n < 1) return conv_bad_y_shape;
  }
  // Stands before the loop over the axes, whose arrays end at conv_most_axes; run() clamps the
  // rank only while it fills them, and p.rank is still the one given.
  if (p.rank < 1 || p.rank > conv_most_axes) return conv_bad_rank;
  if (!p.x) return conv_no_x;
  if (!p.y) return conv_no_y;
  if (!p.z) return conv_no_z;
  for (int d = 0; d < p.rank; ++d) {
    if (p.x_axis[d].n < 1) return conv_bad_x_shape;
    if (p.y_axis[d].n < 1) return conv_bad_y_shape;
    if (p.z_axis[d].n < 1) return conv_bad_z_shape;
    // All outputs along the axis would land on one element. Zero is accepted for x and y, where it
    // only reads an element again.
    if (p.z_axis[d].stride == 0) return conv_bad_z_stride;
    if (const int32_t status = bad_window(d)) return status;
  }
  // Numbers of elements that no memory holds.
  for (const operand_axis* axes : {p.x_axis, p.y_axis, p.z_axis})
    if (elements(axes, p.rank) < 0) return conv_no_memory;
  return conv_ok;
}

namespace {

kind kind_of(const conv_task& t) {
  const kind first = t.data_kind == conv_complex ? kind_z : kind_d;
  const bool single = t.precision == conv_single;
  // Relies on the order of the enum: complex data in single precision gives 3 + 2, kind_c, with
  // single internal precision, and 3 + 1, kind_cz, with another.
  return kind(first + (!single ? 0 : t.internal_precision == conv_single ? 2 : 1));
}

// Dense where the caller gives no strides.
void set_axes(operand_axis* axes, int rank, const int32_t* shape, const int32_t* stride) {
  // The stride of an axis is the product of the lengths before it: shape 3, 4, 5 gives strides 1,
  // 3, 12.
  int64_t dense = 1;
  for (int d = 0; d < rank; ++d) {
    axes[d] = {shape[d], stride ? stride[d] : dense};
    std::ignore = __builtin_mul_overflow(dense, int64_t(shape[d]), &dense);  // refusal() finds it
  }
}

int32_t run(const conv_task& t, const void* x, const int32_t* xstride, const void* y, const int32_t* ystride, void* z,
    const int32_t* zstride) {
  problem p{t.job == conv_convolution ? job::convolution : job::correlation, t.rank, x, y, z};
  const int rank = std::clamp<int>(t.rank, 0, conv_most_axes);
  set_axes(p.x_axis, rank, t.xshape, xstride);
  set_axes(p.y_axis, rank, t.yshape, ystride);
  set_axes(p.z_axis, rank, t.zshape, zstride);
  for (int d = 0; d < rank; ++d) {
    // Both defaults are the first lag of the full result: 4 elements of x start a correlation at
    // -3. Widened before the subtraction, because the shape is still unchecked here and the
    // difference could overflow 32 bits.
    p.start[d] = t.start ? t.start[d] : t.job == conv_correlation ? 1 - int64_t(t.xshape[d]) : 0;
    p.decimation[d] = t.decimation ? t.decimation[d] : 1;
  }
  const kind k = kind_of(t);
  const bool direct = t.method == conv_direct;
  if (t.rank != 1) return (direct ? direct_nd : fft_nd)[k](p);
  if (t.precision != conv_single && t.internal_precision == conv_single) return conv_no_such_precision;
  return (direct ? direct_1d : fft_1d)[k](p);
}

}  // namespace
}  // namespace qor::conv

namespace qor {

int32_t qor_conv_ry4_exec(conv_task* task, const void* x, const int32_t* xstride, const void* y, const int32_t* ystride,
    void* z, const int32_t* zstride) {
  if (!task) return conv_null_argument;
  // A status other than zero sticks: later calls return it again and compute nothing.
  if (!task->status) {
    task->committed = 1;
    task->status = conv::run(*task, x, xstride, y, ystride, z, zstride);
  }
  return task->status;
}
int32_t qor_conv_ry4_execx(conv_task* task, const void* y, const int32_t* ystride, void* z, const int32_t* zstride) {
  if (!task) return conv_null_argument;
  return qor_conv_ry4_exec(task, task->x, task->xstride, y, ystride, z, zstride);
}

}  // namespace qor
