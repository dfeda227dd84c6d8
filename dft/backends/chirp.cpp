// Vectors of lengths that nobody else takes: with c_k = exp(-pi i k^2 / n) their transform is c times the convolution
// of conj(c) with c times the vector. Two transforms of a power of two make the convolution.
#include <bit>

#include "fft/roots.h"
#include "dft/inner.h"
#include "fft/packed_spectrum.h"
#include "lists.h"
#include "numeric/complex.h"
#include "threads.h"

namespace qor::dft {

// E only tells the list that a record stands in: each takes complex and real data.
template<class E> struct chirp {
  using R = real_of<E>;
  using T = complex_value<R>;
  dft_descriptor* transform = nullptr;  // in place, of `length`
  int64_t length = 0;
  T* c = nullptr;                       // n values, then the spectrum of conj(c), divided by `length`

  ~chirp() {
    release_inner(transform);
    if (c) dft_memory.free(c);
  }

  static bool accepts(const dft_descriptor* desc) {
    const int64_t n = desc->internal_dims.items[0].length;
    const bool storage = desc->forward_domain == dft_complex ? desc->complex_storage == dft_interleaved
                                                             : desc->conjugate_even_storage == dft_as_complex;
    return storage && desc->internal_dims.count == 1 && has_unit_strides(desc) && is_free(desc) && n > 2 &&
           n <= int64_t(1) << 29 && !std::has_single_bit(uint64_t(n));
  }

  int32_t build(dft_descriptor* desc) {
    const int64_t n = desc->internal_dims.items[0].length;
    length = int64_t(std::bit_ceil(uint64_t(2 * n - 1)));
    if (const int32_t status =
            make_inner<R>(&transform, {.length = length, .threads = desc->thread_count, .placement = dft_in_place}))
      return status;
    c = static_cast<T*>(dft_memory.malloc((n + length) * sizeof(T), 4096, nullptr));
    if (!c) return dft_no_memory;
    T* const filter = c + n;
    int32_t status = for_each(desc, n, [&](int64_t k) { c[k] = unit_root<T>(k * k % (2 * n), 2 * n); });
    if (!status)
      status = for_each(desc, length, [&](int64_t k) {
        const int64_t distance = std::min(k, length - k);
        filter[k] = distance < n ? conj(c[distance]) : T{};
      });
    if (!status) status = inner_kernel<forward>(filter, filter, transform, nullptr);
    const R part = 1 / R(length);
    return status ? status : for_each(desc, length, [&](int64_t k) { filter[k] = part * filter[k]; });
  }

  template<direction Way> int32_t run(dft_descriptor* desc, void* a0, void* a1, void*, void*, void*) const {
    if (desc->forward_domain == dft_complex) return convolve<Way>(desc, static_cast<T*>(a0), static_cast<T*>(a1));
    if constexpr (Way == forward) return convolve<Way>(desc, static_cast<R*>(a0), static_cast<T*>(a1));
    else return convolve<Way>(desc, static_cast<T*>(a0), static_cast<R*>(a1));
  }

private:
  template<direction Way, class In, class Out> int32_t convolve(const dft_descriptor* desc, In* in, Out* out) const {
    const dft_dim batch = desc->internal_batch.items[0];
    const bool here = !out || static_cast<void*>(out) == static_cast<void*>(in);
    // In place, results must not run into what is still to be read.
    if (here && batch.length > 1 &&
        batch.input_stride * int64_t(sizeof(In)) != batch.output_stride * int64_t(sizeof(Out)))
      return dft_invalid;
    in += desc->input_offset;
    out = here ? reinterpret_cast<Out*>(in) : out + desc->output_offset;
    const work_area area(length * int64_t(sizeof(T)));
    if (area.missing) return dft_no_memory;

    T* const work = area.get<T>();
    const int64_t n = desc->internal_dims.items[0].length, half = bins_of(n);
    const T* const filter = c + n;
    constexpr bool back = Way == backward;
    const auto chirp_at = [&](int64_t k) { return conj_if<back>(c[k]); };
    const R scale = R(Way == forward ? desc->user_forward_scale : desc->user_backward_scale);
    for (int64_t t = 0; t < batch.length; ++t, in += batch.input_stride, out += batch.output_stride) {
      // Of a half spectrum the other half is its mirror.
      const auto value = [&](int64_t k) {
        if constexpr (is_complex<Out>) return in[k];
        else return k < half ? in[k] : conj(in[n - k]);
      };
      int32_t status = for_each(desc, length, [&](int64_t k) { work[k] = k < n ? value(k) * chirp_at(k) : T{}; });
      if (!status) status = inner_kernel<forward>(work, work, transform, nullptr);
      if (!status) status = for_each(desc, length, [&](int64_t k) { work[k] = work[k] * conj_if<back>(filter[k]); });
      if (!status) status = inner_kernel<backward>(work, work, transform, nullptr);
      if (!status)
        status = for_each(desc, is_complex<In> ? n : half, [&](int64_t k) {
          const T result = (scale * work[k]) * chirp_at(k);
          if constexpr (is_complex<Out>) out[k] = result;
          else out[k] = result.re;
        });
      if (status) return status;
    }
    return dft_ok;
  }

  // one(k) for each k below n.
  template<class One> static int32_t for_each(const dft_descriptor* desc, int64_t n, const One& one) {
    return in_shares(desc, threads_worth(desc, n * int64_t(sizeof(T))), n, [&](int64_t k, int64_t end) {
      for (; k < end; ++k) one(k);
      return int32_t(dft_ok);
    });
  }
};

#define CHIRP(p, E) template struct backend<chirp<E>>;
QOR_FOR_ALL(CHIRP)

}  // namespace qor::dft
