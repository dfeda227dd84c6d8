// One axis by the primitive layer's convolution of contiguous vectors, which sums short ones and transforms long ones.
// Correlation is convolution with x reversed; complex vectors take four real convolutions.
#include "numeric/work_array.h"
#include "primitives/linear_convolution.h"
#include "problem.h"

namespace qor::conv {

using namespace primitives;
namespace {

// Narrowing loses nothing for lengths that come from the 32-bit shapes of a task. `to` takes na +
// nb - 1 elements, and callers take a nonzero result for failure.
int32_t convolve(const double* a, int64_t na, const double* b, int64_t nb, double* to) {
  return pum_conv_d_1d(a, int32_t(na), b, int32_t(nb), to);
}
int32_t convolve(const float* a, int64_t na, const float* b, int64_t nb, float* to) {
  return pum_conv_s_1d(a, int32_t(na), b, int32_t(nb), to);
}

// Index 0 is the first element of the walk, not the lowest address: with n = 4 and stride -2,
// origin() gives 6, so v[0] lies at offset 6 and v[3] at offset 0.
template<class E> struct vector_view {
  E* first;
  int64_t n, stride;
  template<class Void>
  vector_view(Void* at, const operand_axis& axis)
      : first(static_cast<E*>(at) + origin(&axis, 1)), n(axis.n), stride(axis.stride) {}
  E& operator[](int64_t k) const { return first[k * stride]; }
};

template<class E> vector_view<const E> ordered(vector_view<const E> v, bool reversed) {
  // The start moves while the stride still has its old sign: 4 elements at stride 2 start at
  // offset 6 and then go by -2.
  if (reversed) v.first += (v.n - 1) * v.stride, v.stride = -v.stride;
  return v;
}

// Contiguous copies, in the precision of the arithmetic: part(element) of each. False when there is no memory.
template<class R, class E, class Part>
bool gather(scratch_array<R>& to, const vector_view<const E>& from, const Part& part) {
  to = take_scratch<R>(from.n);
  if (!to) return false;
  for (int64_t k = 0; k < from.n; ++k) to[k] = R(part(from[k]));
  return true;
}

template<kind K> int32_t run_real(const problem& p) {
  using E = typename types_of<K>::element;
  using R = typename types_of<K>::value;
  // Comes before the views, which compute addresses from the lengths.
  if (const int32_t status = refusal(p)) return status;
  const bool reversed = p.what == job::correlation;
  const vector_view<const E> x = ordered<E>({p.x, p.x_axis[0]}, reversed), y(p.y, p.y_axis[0]);
  const vector_view<E> z(p.z, p.z_axis[0]);
  const int64_t n = x.n + y.n - 1;
  scratch_array<R> x_copy, y_copy, full_copy;
  const R *a = nullptr, *b = nullptr;
  R* full = nullptr;
  // The caller's arrays can serve directly only if their elements have the type of the arithmetic;
  // kind_sd copies all three.
  if constexpr (std::is_same_v<E, R>) {
    if (x.stride == 1 && !reversed) a = x.first;
    if (y.stride == 1) b = y.first;
    // Comparing lengths is enough: refusal() keeps the window within the n lags of the full
    // result, so n outputs can only start at the first lag and go by 1.
    if (z.stride == 1 && z.n == n) full = z.first;   // the window is the whole result
  }
  const auto itself = [](E value) { return value; };
  if (!a) {
    if (!gather(x_copy, x, itself)) return conv_no_memory;
    a = x_copy.get();
  }
  if (!b) {
    if (!gather(y_copy, y, itself)) return conv_no_memory;
    b = y_copy.get();
  }
  if (!full) {
    full_copy = take_scratch<R>(n);
    if (!full_copy) return conv_no_memory;
    full = full_copy.get();
  }
  if (convolve(a, x.n, b, y.n, full)) return conv_transform_failed;
  // Without a copy the result already stands in z. Element 0 of `full` belongs to the first lag:
  // with 3 elements of x, a correlation from lag 0 with decimation 2 reads full[2], full[4] and so
  // on.
  if (full_copy)
    for (int64_t k = 0; k < z.n; ++k) z[k] = E(full[p.start[0] - p.first_lag(0) + k * p.decimation[0]]);
  return conv_ok;
}

template<kind K> int32_t run_complex(const problem& p) {
  using E = typename types_of<K>::element;
  using R = real_of<typename types_of<K>::value>;
  if (const int32_t status = refusal(p)) return status;
  const vector_view<const E> x = ordered<E>({p.x, p.x_axis[0]}, p.what == job::correlation), y(p.y, p.y_axis[0]);
  const vector_view<E> z(p.z, p.z_axis[0]);
  const int64_t n = x.n + y.n - 1;
  const auto re = [](E value) { return value.re; };
  const auto im = [](E value) { return value.im; };
  scratch_array<R> xr, xi, yr, yi, result_re, result_im, product;
  // Always copies, because real and imaginary parts alternate in memory and the real convolutions
  // want each contiguous.
  if (!gather(xr, x, re) || !gather(xi, x, im) || !gather(yr, y, re) || !gather(yi, y, im)) return conv_no_memory;
  for (scratch_array<R>* each : {&result_re, &result_im, &product})
    if (*each = take_scratch<R>(n); !*each) return conv_no_memory;
  const auto fails = [&](const auto& a, const auto& b, const auto& to) {
    return convolve(a.get(), x.n, b.get(), y.n, to.get()) != 0;
  };
  // (a + bi)(c + di) has the real part ac - bd and the imaginary part ad + bc. `product` serves
  // both, so it must be subtracted before the next pair overwrites it.
  if (fails(xr, yr, result_re) || fails(xi, yi, product)) return conv_transform_failed;
  for (int64_t k = 0; k < n; ++k) result_re[k] -= product[k];
  if (fails(xr, yi, result_im) || fails(xi, yr, product)) return conv_transform_failed;
  for (int64_t k = 0; k < n; ++k) result_im[k] += product[k];
  // z is written only after all four convolutions have succeeded; a failure leaves it as it was.
  for (int64_t k = 0; k < z.n; ++k) {
    const int64_t at = p.start[0] - p.first_lag(0) + k * p.decimation[0];
    z[k] = {real_of<E>(result_re[at]), real_of<E>(result_im[at])};
  }
  return conv_ok;
}

}  // namespace

// In the order of the enum `kind`, which is the index.
const routine fft_1d[kinds] = {run_real<kind_d>, run_real<kind_sd>, run_real<kind_s>, run_complex<kind_z>,
    run_complex<kind_cz>, run_complex<kind_c>};

}  // namespace qor::conv
