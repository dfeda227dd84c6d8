// A run of a task through the core's public functions, on operands with any strides.
#pragma once
#include <array>
#include <numeric>

#include "qor_conv.h"
#include "support/values.h"

namespace qor::test {

using extents = std::vector<int32_t>;                // an entry for each axis

// The start value and the multiplication are 64-bit, so large 32-bit extents don't wrap on the
// way. An empty shape gives 1.
inline int64_t count(const extents& shape) {
  return std::accumulate(shape.begin(), shape.end(), int64_t(1), std::multiplies<int64_t>());
}

// The next index, axis 0 fastest; false after the last one.
inline bool advance(extents& index, const extents& shape) {
  // Works like an odometer. With shape {2, 3}, index {1, 0} becomes {0, 1}: axis 0 reaches 2,
  // falls back to 0 and carries into axis 1. After the last index every entry is 0 again, so the
  // same index can start another walk.
  for (std::size_t d = 0; d < shape.size(); ++d) {
    if (++index[d] < shape[d]) return true;
    index[d] = 0;
  }
  return false;
}

// An array in storage of its own. What lies between its elements is NaN.
template<class E> struct strided_array {
  extents shape, stride;
  std::vector<E> storage;

  // Strides count elements, not bytes. Shape {3, 4} with step 2 gives {2, 6}, which leaves a gap
  // after each element along axis 0.
  static extents dense(const extents& shape, int32_t step = 1) {
    extents stride;
    for (const int32_t n : shape) stride.push_back(step), step *= n;
    return stride;
  }
  strided_array(extents shape, extents stride) : shape(shape), stride(stride) {
    // Offset of the farthest element. Shape {3, 4} with strides {1, -3} gives 2 + 9 = 11, hence 12
    // elements of storage. The sign doesn't matter here, since a negative stride spans the same
    // range.
    int64_t last = 0;
    for (std::size_t d = 0; d < shape.size(); ++d) last += int64_t(std::abs(stride[d])) * (shape[d] - 1);
    storage.assign(last + 1, not_a_number<E>());
  }
  // Along an axis with a negative stride, index 0 lies at the high end: extent 4 and stride -3 put
  // index 0 at 9 and index 3 at 0. Offsets therefore stay non-negative, and storage.data() is the
  // lowest address, which is what run() hands to the core.
  E& operator[](const extents& index) {
    int64_t at = 0;
    for (std::size_t d = 0; d < shape.size(); ++d)
      at += stride[d] < 0 ? int64_t(shape[d] - 1 - index[d]) * -stride[d] : int64_t(index[d]) * stride[d];
    return storage[at];
  }
  // Values are handed out in index order, whatever the strides. The gaps keep their NaN, so a run
  // that reads one spoils its result.
  void fill(inputs& in) {
    extents index(shape.size());
    do (*this)[index] = in.next<E>();
    while (advance(index, shape));
  }
};

struct kind_code {
  int32_t data_kind, precision, internal_precision;
};

struct task_case {
  int32_t job = conv_correlation, method = conv_direct;
  extents xshape, yshape, zshape, xstride, ystride, zstride, start, decimation;

  int rank() const { return int(xshape.size()); }
  // Gives the status of the creation if that fails, else that of the run; edits and deletion are
  // checked here and don't change it. The strides come from the case and not from the arrays, so
  // both must agree. start and decimation need an entry for each axis.
  template<class E> int32_t run(kind_code k, strided_array<E>& x, strided_array<E>& y, strided_array<E>& z) const {
    conv_task* task = nullptr;
    int32_t status = qor_conv_newtask(
        &task, job, 0, method, k.data_kind, k.precision, rank(), xshape.data(), yshape.data(), zshape.data());
    if (status) return status;
    EXPECT_EQ(qor_conv_edittask(task, conv_edit_internal_precision, &k.internal_precision), 0);
    EXPECT_EQ(qor_conv_edittask(task, conv_edit_start, start.data()), 0);
    EXPECT_EQ(qor_conv_edittask(task, conv_edit_decimation, decimation.data()), 0);
    status = qor_conv_exec(
        task, x.storage.data(), xstride.data(), y.storage.data(), ystride.data(), z.storage.data(), zstride.data());
    EXPECT_EQ(qor_conv_deletetask(&task), 0);
    EXPECT_EQ(task, nullptr);
    return status;
  }
  std::string name() const {
    std::string text = job == conv_convolution ? "convolution" : "correlation";
    // The empty labels let the strides of y and z follow those of x under " steps".
    for (const auto& [what, values] : {std::pair{" x", &xshape}, {" y", &yshape}, {" z", &zshape}, {" steps", &xstride},
             {"", &ystride}, {"", &zstride}, {" start", &start}, {" by", &decimation}}) {
      text += what;
      for (const int32_t v : *values) text += " " + std::to_string(v);
    }
    return text;
  }
};

// The six kinds: of data and arithmetic.
template<class Element, class Value> struct task_kind {
  using element = Element;
  using value = Value;
  static constexpr kind_code code{is_complex<Element> ? conv_complex : 1,
      sizeof(real_of<Element>) == 4 ? conv_single : conv_double,
      sizeof(real_of<Value>) == 4 ? conv_single : conv_double};
};
using task_kinds = ::testing::Types<task_kind<double, double>, task_kind<float, double>, task_kind<float, float>,
    task_kind<cdouble, cdouble>, task_kind<cfloat, cdouble>, task_kind<cfloat, cfloat>>;

template<class V, class E> V as(E x) {
  if constexpr (is_complex<V>) return {real_of<V>(x.re), real_of<V>(x.im)};
  else return V(x);
}

}  // namespace qor::test
