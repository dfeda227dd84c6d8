// One transform as an application would ask for it, checked against sums in long double: lengths, layout, batch,
// storage, scales and threads stand in a table row.
#pragma once
#include <complex>

#include "core/test_control.h"
#include "qor_dfti.h"
#include "support/values.h"

namespace qor::test {

// Turns a table row into a committed descriptor and supplies the reference values and index
// arithmetic to judge its results. `filled` completes a layout that was left empty, `extent` tells
// how many elements an array needs for it, and `make` passes everything to the core and commits.
// `direct_transform` works on dense arrays, and `place` leads from a dense index to the element in
// a layout. Lengths and strides stand fastest axis first throughout; `make` alone reverses the
// lengths, for the core. Layouts must have gone through `filled` before `place`, `extent` or
// `make` use their strides.
struct layout {
  std::vector<int64_t> strides;
  int64_t distance, offset = 0;
};

struct transform_case {
  std::vector<int64_t> lengths;      // fastest axis first
  int64_t howmany = 1;
  layout in = {}, out = {};          // empty: natural strides
  bool in_place = true;
  int32_t complex_storage = dft_interleaved, conjugate_even = dft_as_reals, packed = dft_ccs;
  double forward_scale = 1, backward_scale = 1;
  int32_t threads = 1;
  dft_backend_list backends = nullptr;  // null: those that applications get
};

using value = std::complex<long double>;

// n elements that lie `stride` apart: by their parts of every p-th element, p being the smallest prime factor. `roots`
// are those of unity whose order is a multiple of n.
inline std::vector<value> transform_line(const value* x, int64_t n, int64_t stride, const std::vector<value>& roots) {
  if (n == 1) return {*x};
  // For a prime n this ends at p = n, so the parts are single elements and the sum is the plain
  // definition.
  int64_t p = 2;
  while (n % p) ++p;
  const int64_t rest = n / p, step = int64_t(roots.size()) / n;
  std::vector<value> y(n);
  for (int64_t r = 0; r < p; ++r) {
    const std::vector<value> part = transform_line(x + r * stride, rest, p * stride, roots);
    // Each part repeats after `rest` bins. With n = 6 and p = 2, bin 4 takes part[1] of the odd
    // elements times root 4. One level down n is 3 and `step` 2, so the same table of six roots
    // serves.
    for (int64_t k = 0; k < n; ++k) y[k] += part[k % rest] * roots[r * k % n * step];
  }
  return y;
}

// A dense array transformed along every axis.
inline std::vector<value> direct_transform(std::vector<value> x, const std::vector<int64_t>& lengths, int sign) {
  int64_t stride = 1;
  for (const int64_t n : lengths) {
    std::vector<value> roots(n);
    for (int64_t k = 0; k < n; ++k)
      roots[k] = std::polar(1.0L, sign * 2 * 3.14159265358979323846264338327950288L * k / n);
    for (int64_t start = 0; start < int64_t(x.size()); ++start) {
      // Only the first element of each line starts a transform. For lengths {2, 3} the second axis
      // has stride 2: 0 and 1 pass, while 2 to 5 lie further along those lines.
      if (start / stride % n) continue;
      const std::vector<value> line = transform_line(&x[start], n, stride, roots);
      for (int64_t k = 0; k < n; ++k) x[start + k * stride] = line[k];
    }
    stride *= n;
  }
  return x;
}

inline int64_t product(const std::vector<int64_t>& lengths) {
  int64_t p = 1;
  for (const int64_t n : lengths) p *= n;
  return p;
}

// Where element `index` of a dense array of these lengths stands in a layout.
inline int64_t place(const layout& l, const std::vector<int64_t>& lengths, int64_t index) {
  int64_t at = 0;
  // Splits the index into one position per axis: 5 in lengths {2, 3} is 1 and 2, so it stands at
  // strides[0] + 2 * strides[1]. Offset and distance are left for the caller to add.
  for (std::size_t k = 0; k < lengths.size(); ++k) at += index % lengths[k] * l.strides[k], index /= lengths[k];
  return at;
}

inline layout filled(layout l, const std::vector<int64_t>& lengths) {
  // Strides that are given return the layout as it is, even with a distance of 0. Otherwise {4, 4}
  // gets strides {1, 4}, and distance 16 unless one was set.
  if (!l.strides.empty()) return l;
  int64_t stride = 1;
  for (const int64_t n : lengths) l.strides.push_back(stride), stride *= n;
  if (!l.distance) l.distance = stride;
  return l;
}

inline int64_t extent(const layout& l, const std::vector<int64_t>& lengths, int64_t howmany) {
  // Finds the last element of the last vector, which holds for steps that are not negative. Two
  // dense 4 by 4 planes give 16 + 3 + 12 + 1 = 32.
  int64_t last = l.offset + (howmany - 1) * l.distance;
  for (std::size_t k = 0; k < lengths.size(); ++k) last += (lengths[k] - 1) * l.strides[k];
  return last + 1;
}

// Owns the handle and frees it at the end of the scope, so it must not be copied.
struct descriptor {
  dft_descriptor* handle = nullptr;
  ~descriptor() { qor_dft_dftifreedescriptor(&handle); }
  dft_descriptor* operator->() const { return handle; }
};

template<class T>
int32_t make(descriptor& d, const transform_case& c, int32_t domain, const layout& in, const layout& out) {
  // The core's create call takes lengths outermost first, so {10, 9} is passed as {9, 10}. Strides
  // are handed over below without being reversed.
  const std::vector<int64_t> outermost_first(c.lengths.rbegin(), c.lengths.rend());
  const int32_t rank = int32_t(c.lengths.size());
  constexpr bool wide = std::is_same_v<real_of<T>, double>;
  int32_t status = rank == 1 ? (wide ? qor_dft_dfticreatedescriptor_d_1d : qor_dft_dfticreatedescriptor_s_1d)(
                                   &d.handle, domain, c.lengths[0])
                             : (wide ? qor_dft_dfticreatedescriptor_d_md : qor_dft_dfticreatedescriptor_s_md)(
                                   &d.handle, domain, rank, outermost_first.data());
  if (status) return status;
  const auto with_offset = [](const layout& l) {
    // The setters take the offset in front of the strides, rank + 1 values in all.
    std::vector<int64_t> values{l.offset};
    values.insert(values.end(), l.strides.begin(), l.strides.end());
    return values;
  };
  const dft_param_ops& set = *d->param_ops;
  set.set_input_strides(d.handle, with_offset(in).data()), set.set_output_strides(d.handle, with_offset(out).data());
  set.set_number_of_transforms(d.handle, c.howmany);
  set.set_input_distance(d.handle, in.distance), set.set_output_distance(d.handle, out.distance);
  if (c.backends) d->backend_list = c.backends;
  d->complex_storage = c.complex_storage;
  qor_dft_dftisetvalue(d.handle, dfti_placement, c.in_place ? dft_in_place : dft_out_of_place);
  qor_dft_dftisetvalue(d.handle, dfti_conjugate_even_storage, c.conjugate_even);
  qor_dft_dftisetvalue(d.handle, dfti_packed_format, c.packed);
  qor_dft_dftisetvalue(d.handle, dfti_forward_scale, c.forward_scale);
  qor_dft_dftisetvalue(d.handle, dfti_backward_scale, c.backward_scale);
  // The thread count holds during the commit only, and is back at 1 before the status is returned,
  // whether the commit succeeded or not.
  core::qor_test_set_threads(c.threads);
  status = qor_dft_dfticommitdescriptor(d.handle);
  core::qor_test_set_threads(1);
  return status;
}

}  // namespace qor::test
