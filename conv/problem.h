// One run of a convolution or correlation, as the routines that compute it see it: everything in 64 bits, so that no
// offset wraps.
#pragma once
#include <algorithm>

#include "numeric/complex.h"
#include "qor_conv.h"

namespace qor::conv {

enum class job { correlation, convolution };

struct operand_axis {
  int64_t n, stride;
};

struct problem {
  job what;
  int rank;
  const void *x, *y;
  void* z;
  operand_axis x_axis[conv_most_axes], y_axis[conv_most_axes], z_axis[conv_most_axes];
  int64_t start[conv_most_axes], decimation[conv_most_axes];

  // The full result covers first_lag .. last_lag on an axis.
  int64_t first_lag(int d) const { return what == job::correlation ? 1 - x_axis[d].n : 0; }
  int64_t last_lag(int d) const { return first_lag(d) + x_axis[d].n + y_axis[d].n - 2; }
};

// The first fault of a problem: one axis is checked in the order of its arguments, several after the pointers.
int32_t refusal(const problem&);

using routine = int32_t (*)(const problem&);
// By kind: real double, real single in double precision, real single; then complex ones likewise.
enum kind { kind_d, kind_sd, kind_s, kind_z, kind_cz, kind_c, kinds };
extern const routine direct_1d[kinds], direct_nd[kinds], fft_1d[kinds], fft_nd[kinds];

// Types of a kind: of the elements, and of the arithmetic on them.
template<class Element, class Value> struct arithmetic {
  using element = Element;
  using value = Value;
};
template<kind K> struct types_of;
template<> struct types_of<kind_d> : arithmetic<double, double> {};
template<> struct types_of<kind_sd> : arithmetic<float, double> {};
template<> struct types_of<kind_s> : arithmetic<float, float> {};
template<> struct types_of<kind_z> : arithmetic<cdouble, cdouble> {};
template<> struct types_of<kind_cz> : arithmetic<cfloat, cdouble> {};
template<> struct types_of<kind_c> : arithmetic<cfloat, cfloat> {};

// From one precision to another, each part for itself.
template<class To, class From> constexpr To converted(From x) {
  if constexpr (requires { x.re; }) return {decltype(To::re)(x.re), decltype(To::re)(x.im)};
  else return To(x);
}

// The number of elements, or -1 when it has more than 63 bits.
inline int64_t elements(const operand_axis* axis, int rank) {
  int64_t all = 1;
  for (int d = 0; d < rank; ++d)
    if (__builtin_mul_overflow(all, axis[d].n, &all)) return -1;
  return all;
}

// Elements from the lowest address to the first one of a standard walk.
inline int64_t origin(const operand_axis* axis, int rank) {
  int64_t offset = 0;
  for (int d = 0; d < rank; ++d)
    if (axis[d].stride < 0) offset -= (axis[d].n - 1) * axis[d].stride;
  return offset;
}

}  // namespace qor::conv
