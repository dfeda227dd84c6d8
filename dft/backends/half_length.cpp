// A long real vector of even length as a complex one of half the length, which has threads of its own. One step before
// or after takes the two interleaved spectra apart, or joins them.
#include "dft/inner.h"
#include "lists.h"
#include "primitives/real_step.h"
#include "threads.h"

namespace qor::dft {

using namespace primitives;

// Transforms n reals by reading neighbouring pairs as n/2 complex values, so that an inner complex
// descriptor does most of the work. build makes that descriptor and the table of turns, and both
// belong to the struct until its destructor. run finds the two arrays, then goes forwards through
// the inner transform followed by step, and backwards through step followed by the inner
// transform. Bins 0 and h share one complex value on the inner side, so run works them out itself.
template<class R> struct half_length {
  using T = complex_value<R>;
  static constexpr uint64_t longest_elsewhere = std::is_same_v<R, double> ? 4096 : 8192;
  dft_descriptor* half = nullptr;  // both ways; backwards always in place
  register_of<T>* turns = nullptr;

  ~half_length() {
    release_inner(half);
    if (turns) dft_memory.free(turns);
  }

  static bool accepts(const dft_descriptor* desc) {
    const int64_t n = desc->internal_dims.items[0].length;
    // The two refused formats hold n reals, while a forward run also writes out[h] and so fills n
    // + 2.
    return desc->forward_domain == dft_real && desc->packed_format != dft_pack && desc->packed_format != dft_perm &&
           desc->internal_dims.count == 1 && has_unit_strides(desc) && desc->internal_batch.items[0].length == 1 &&
           n % 2 == 0 && uint64_t(n) > longest_elsewhere;
  }

  int32_t build(dft_descriptor* desc) {
    const int64_t n = desc->internal_dims.items[0].length;
    if (const int32_t status = make_inner<R>(&half, {.length = n / 2,
                                                        .forward_scale = desc->user_forward_scale,
                                                        .backward_scale = desc->user_backward_scale,
                                                        .threads = desc->thread_count,
                                                        .placement = desc->placement,
                                                        .name = "R2C_1D_E|f"}))
      return status;
    turns = static_cast<register_of<T>*>(dft_memory.malloc(turns_length<T>(n) * sizeof *turns, 64, nullptr));
    if (!turns) return dft_no_memory;
    fill_turns<T>(turns, n);
    desc->thread_count = half->thread_count;
    return dft_ok;
  }

  template<direction Way> int32_t run(dft_descriptor* desc, void* a0, void* a1, void*, void*, void*) const {
    const bool here = in_place(desc);
    if (!has_place(desc, Way, a0, a1)) return dft_invalid;
    // Offsets on the side of the spectrum count complex values or reals, depending on the storage.
    const int64_t half_value = desc->conjugate_even_storage == dft_as_complex ? 2 : 1;  // in reals
    R* const from = static_cast<R*>(a0) + desc->input_offset * (Way == forward ? 1 : half_value);
    R* const to = here ? from : static_cast<R*>(a1) + desc->output_offset * (Way == forward ? half_value : 1);
    T *const in = reinterpret_cast<T*>(from), *const out = reinterpret_cast<T*>(to);
    const int64_t h = desc->internal_dims.items[0].length / 2;
    if constexpr (Way == forward) {
      if (const int32_t status = inner_kernel<forward>(in, out, half, nullptr)) return status;
      // Kept from before step for both ends. Reals 1, 2, 3, 4 are read as 1+2i and 3+4i, whose bin
      // 0 is 4+6i, so out[0] becomes 10 and out[2] becomes -2.
      const T first = out[0];
      const int32_t status = step<Way>(desc, out, out, h);
      out[0] = {first.re + first.im, 0}, out[h] = {first.re - first.im, 0};
      return status;
    } else {
      // Read before step, which in place writes to the same array. From 10 and -2 comes 8+12i,
      // twice the 4+6i of the forward run, as an unscaled inverse of length 4 needs.
      const R first = in[0].re, last = in[h].re;
      if (const int32_t status = step<Way>(desc, in, out, h)) return status;
      out[0] = {first + last, first - last};
      return inner_kernel<backward>(out, out, half, nullptr);
    }
  }

private:
  template<direction Way> int32_t step(const dft_descriptor* desc, const T* in, T* out, int64_t h) const {
    const int64_t all = turns_between_halves<T>(h);
    return in_shares(desc, threads_worth(desc, h * int64_t(sizeof(T))), all, [&](int64_t first, int64_t end) {
      step_between_halves<Way, T, true>(in, out, h, turns, 1, first, end);
      return int32_t(dft_ok);
    });
  }
};

template struct backend<half_length<double>>;
template struct backend<half_length<float>>;

}  // namespace qor::dft
