// Planes and cubes of the lengths 1 to 16 and 32 by codelets alone: no plan and no memory but the stack. Real ones work
// in an area of their own, so that every layout in place is safe.
#include <cstring>

#include "dft/arithmetic.h"
#include "fft/packed_spectrum.h"
#include "fft/small/real_grid.h"
#include "fft/small/strided.h"
#include "lists.h"
#include "numeric/axes.h"
#include "primitives/codelets.h"
#include "threads.h"

namespace qor::dft {

using namespace primitives;
namespace {

// Elements a power of two apart push each other out of the cache before their neighbours are used: where columns are
// that long, they move through a buffer, four cache lines of each row at a time.
template<class T>
void long_columns(T* data, int64_t n, int64_t stride, int64_t count, const columns_codelet<T> transform) {
  constexpr int64_t most = 256 / sizeof(T), pitch = 320 / sizeof(T);
  alignas(64) T buffer[32 * pitch];
  for (int64_t j = 0; j < count; j += most) {
    const int64_t now = std::min(most, count - j);
    const auto copy = [&](T* to, int64_t to_stride, const T* from, int64_t from_stride) {
      for (int64_t k = 0; k < n; ++k, to += to_stride, from += from_stride)
        if (now == most) std::memcpy(to, from, 256);
        else std::memcpy(to, from, now * sizeof(T));
    };
    copy(buffer, pitch, data + j, stride);
    transform(buffer, pitch, buffer, pitch, now);
    copy(data + j, stride, buffer, pitch);
  }
}

// Planes are boxes whose second axis has length 1. Rows go from input to output, everything else happens there.
template<int Rank, class T> void transform_grid(const T* in, T* out, const axis* a, direction way) {
  using R = real_of<T>;
  const int64_t n = a[0].length, rows = a[1].length;
  const auto transform_row =
      codelet_of<R>(n, codelet_complex + (way == forward ? codelet_forward : codelet_inverse)).plain;
  const columns_codelet<T> transform = strided_codelets<T>::table[int(way)][n];
  for (int64_t k = 0; k < n; ++k) {
    const T* const from = in + k * a[2].in;
    T* const to = out + k * a[2].out;
    for (int64_t i = 0; i < rows; ++i)
      transform_row(reinterpret_cast<const R*>(from + i * a[1].in), reinterpret_cast<R*>(to + i * a[1].out));
    if (rows > 1) transform(to, a[1].out, to, a[1].out, n);
  }
  const bool dense = a[1].out == n;
  for (int64_t i = 0; i < (dense ? 1 : rows); ++i) {
    T* const at = out + i * a[1].out;
    const int64_t count = dense ? n * rows : n;
    if (n < 16 || rows == 1) transform(at, a[2].out, at, a[2].out, count);
    else long_columns(at, n, a[2].out, count, transform);
  }
}

// Half spectra of all rows.
template<class T, int Rank> struct half_spectra {
  alignas(64) T at[(Rank == 3 ? 32 : 1) * 32 * 17];
};

// Rows in PERM order. For 32 reals a grid is twice as quick as the codelet.
template<class R, direction Way> void long_row(const R* in, R* out) {
  using T = complex_value<R>;
  static const real_grid<T> grid = find_real_grid<T>(32);
  if constexpr (Way == forward) {
    T* const bins = reinterpret_cast<T*>(out);
    bins[0] = grid.forward(in, bins);
  } else {
    const T* const bins = reinterpret_cast<const T*>(in);
    grid.inverse(bins[0], bins, out);
  }
}
template<class R> auto real_row(int64_t n, direction way) {
  return n == 32 ? (way == forward ? long_row<R, forward> : long_row<R, backward>)
                 : codelet_of<R>(n, codelet_real + (way == forward ? codelet_forward : codelet_inverse)).plain;
}

template<int Rank, class R> void transform_grid(const R* in, complex_value<R>* out, const axis* a, direction way) {
  using T = complex_value<R>;
  const int64_t n = a[0].length, rows = a[1].length, half = bins_of(n), last_real = n % 2 ? 0 : n;
  const auto transform_row = real_row<R>(n, way);
  const columns_codelet<T> transform = strided_codelets<T>::table[int(way)][n];
  half_spectra<T, Rank> area;
  for (int64_t k = 0; k < n; ++k) {
    T* const plane = area.at + k * rows * half;
    for (int64_t i = 0; i < rows; ++i) {
      R* const row = &plane[i * half].re;
      transform_row(in + k * a[2].in + i * a[1].in, row + n % 2);
      row[last_real] = row[1], row[last_real + 1] = 0, row[1] = 0;
    }
    if (rows > 1) transform(plane, half, plane, half, half);
  }
  for (int64_t i = 0; i < rows; ++i) transform(area.at + i * half, rows * half, out + i * a[1].out, a[2].out, half);
}

template<int Rank, class R> void transform_grid(const complex_value<R>* in, R* out, const axis* a, direction way) {
  using T = complex_value<R>;
  const int64_t n = a[0].length, rows = a[1].length, half = bins_of(n), last_real = n % 2 ? 0 : n;
  const auto transform_row = real_row<R>(n, way);
  const columns_codelet<T> transform = strided_codelets<T>::table[int(way)][n];
  half_spectra<T, Rank> area;
  for (int64_t i = 0; i < rows; ++i) transform(in + i * a[1].in, a[2].in, area.at + i * half, rows * half, half);
  for (int64_t k = 0; k < n; ++k) {
    T* const plane = area.at + k * rows * half;
    if (rows > 1) transform(plane, half, plane, half, half);
    for (int64_t i = 0; i < rows; ++i) {
      R* const row = &plane[i * half].re;
      row[1] = row[last_real];
      transform_row(row + n % 2, out + k * a[2].out + i * a[1].out);
    }
  }
}

// `length`: of its rows, which half spectra have shorter.
template<class E> void scale_grid(E* out, int64_t length, const axis* a, real_of<E> scale) {
  using R = real_of<E>;
  for (int64_t k = 0; k < a[2].length; ++k)
    for (int64_t i = 0; i < a[1].length; ++i)
      dft_scale<R>(length * sizeof(E) / sizeof(R), scale, reinterpret_cast<R*>(out + k * a[2].out + i * a[1].out), 1);
}

}  // namespace

// E: what the transformed side holds, complex values or reals.
template<class E, int Rank> struct small_grid {
  static constexpr bool complex = is_complex<E>;
  using T = std::conditional_t<complex, E, complex_value<real_of<E>>>;

  static bool accepts(const dft_descriptor* desc) {
    const dft_dim* const dims = desc->internal_dims.items;
    const int64_t n = dims[0].length;
    const bool storage = complex ? holds_complex(desc, dft_interleaved)
                                 : desc->forward_domain == dft_real && desc->conjugate_even_storage == dft_as_complex;
    if (!storage || desc->internal_dims.count != Rank || !has_unit_strides(desc) || n < 1 || !has_codelet(n) ||
        dims[1].length != n || dims[Rank - 1].length != n)
      return false;
    // Several threads make more of a single large cube.
    return Rank == 2 || n < 32 || desc->internal_batch.items[0].length != 1 || desc->thread_count <= 1;
  }
  int32_t build(dft_descriptor* desc) const {
    const uint64_t howmany = desc->internal_batch.items[0].length;
    if (howmany < uint64_t(desc->thread_count)) desc->thread_count = int32_t(howmany);
    return dft_ok;
  }

  template<direction Way> int32_t run(dft_descriptor* desc, void* a0, void* a1, void*, void*, void*) const {
    using In = std::conditional_t<complex || Way == backward, T, E>;
    using Out = std::conditional_t<complex || Way == forward, T, E>;
    const dft_dim *const dims = desc->internal_dims.items, batch = desc->internal_batch.items[0];
    const bool here = in_place(desc);
    // A single real grid is read whole before results are written.
    if (complex || batch.length != 1 ? !has_place(desc, Way, a0, a1) : !here && !a1) return dft_invalid;
    In* const in = static_cast<In*>(a0) + desc->input_offset;
    Out* const out = here ? reinterpret_cast<Out*>(in) : static_cast<Out*>(a1) + desc->output_offset;
    const bool one_side = here && complex;
    const int64_t in_distance = batch.input_stride, out_distance = one_side ? in_distance : batch.output_stride;
    axis a[3] = {{}, {1, 0, 0}};
    for (int k = 0; k < Rank; ++k)
      a[k && Rank == 2 ? 2 : k] = {
          dims[k].length, dims[k].input_stride, one_side ? dims[k].input_stride : dims[k].output_stride};
    const auto scale = real_of<E>(Way == forward ? desc->user_forward_scale : desc->user_backward_scale);
    const auto transform = [&](const In* from, Out* to) {
      transform_grid<Rank>(from, to, a, Way);
      if (scale != 1) scale_grid(to, complex || Way == backward ? a[0].length : bins_of(a[0].length), a, scale);
    };
    if (batch.length == 1) return transform(in, out), dft_ok;

    // In place, results must not run into what is still to be read: both sides of a transform begin together.
    if (here && in_distance * int64_t(sizeof(In)) != out_distance * int64_t(sizeof(Out))) return dft_invalid;
    const int64_t bytes = batch.length * a[0].length * a[0].length * (Rank == 3 ? a[0].length : 1) * sizeof(E);
    return in_shares(desc, threads_worth(desc, bytes), batch.length, [&](int64_t t, int64_t end) {
      for (; t < end; ++t) transform(in + t * in_distance, out + t * out_distance);
      return int32_t(dft_ok);
    });
  }
};

#define SMALL_GRIDS(p, E)                    \
  template struct backend<small_grid<E, 2>>; \
  template struct backend<small_grid<E, 3>>;
QOR_FOR_ALL(SMALL_GRIDS)

}  // namespace qor::dft
