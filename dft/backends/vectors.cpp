// Short vectors that lie by themselves go straight through the primitive layer, which scales them too.
#include "dft/pum.h"
#include "lists.h"
#include "numeric/complex.h"
#include "threads.h"

namespace qor::dft {

// E: what the transformed side holds, complex values or reals.
template<class E> struct vectors {
  using R = real_of<E>;
  static constexpr bool complex = is_complex<E>;
  static constexpr uint64_t longest = 4096;
  owned_spec plan;

  static bool accepts(const dft_descriptor* desc) {
    const bool storage = complex ? holds_complex(desc, dft_interleaved)
                                 : desc->forward_domain == dft_real && desc->packed_format != dft_pack &&
                                       desc->packed_format != dft_perm;
    return storage && desc->internal_dims.count == 1 && uint64_t(desc->internal_dims.items[0].length) <= longest &&
           has_unit_strides(desc) && !desc->input_offset && !desc->output_offset && is_free(desc) && scaling(desc) &&
           (complex || uint64_t(desc->internal_batch.items[0].length) <= 1 || desc->thread_count <= 1);
  }

  static int32_t scaling(const dft_descriptor* desc) {
    return scaling_for(desc->internal_dims.items[0].length, desc->user_forward_scale, desc->user_backward_scale);
  }

  int32_t build(dft_descriptor* desc) {
    const int64_t n = desc->internal_dims.items[0].length, howmany = desc->internal_batch.items[0].length;
    if (const int32_t status = plan.make(complex ? pum<R>::complex : pum<R>::real, n, scaling(desc))) return status;
    desc->thread_count =
        complex && howmany > 1 ? int32_t(std::min<int64_t>(desc->thread_count, threads(desc, howmany * n))) : 1;
    return dft_ok;
  }
  // A page for each, and all from the caches while the data fit into these.
  static int64_t threads(const dft_descriptor* desc, int64_t elements) {
    const dft_thread_services& services = *desc->thread_services;
    const int64_t bytes = elements * int64_t(sizeof(E)), all = in_place(desc) ? bytes : 2 * bytes,
                  pages = (bytes + 4095) / 4096, region = services.region_threads();
    return all <= 4096 ? 1 : all < region * services.cache_size(2) / 2 ? std::min(pages, region) : pages;
  }

  // Bytes from one transform to the next. A half spectrum is told in reals where it is stored as reals.
  struct distances {
    int64_t in, out;
  };
  static distances distances_of(const dft_descriptor* desc, direction way, bool here) {
    const bool as_reals = !complex && desc->conjugate_even_storage != dft_as_complex;
    const int64_t whole = sizeof(E), half = complex || (as_reals && desc->packed_format == dft_ccs) ? whole : 2 * whole;
    const dft_dim& batch = desc->internal_batch.items[0];
    const int64_t in = batch.input_stride * (way == forward ? whole : half),
                  out = batch.output_stride * (way == forward ? half : whole);
    return {in, here && as_reals ? in : out};
  }

  template<direction Way>
  static constexpr auto routine = [] {
    if constexpr (complex) return Way == forward ? pum<R>::fwd : pum<R>::inv;
    else return Way == forward ? pum<R>::fwd_ccs : pum<R>::inv_ccs;
  }();

  template<direction Way> int32_t run(dft_descriptor* desc, void* a0, void* a1, void*, void*, void* context) const {
    const bool here = !a1 || a1 == a0;
    void *const result = here ? a0 : a1,
                *const workspace = desc->create_config ? context : nullptr;  // of callers that bring their own memory
    if (desc->internal_batch.items[0].length != 1) return run_many<Way>(desc, a0, result, here, workspace);
    return plan.work_bytes
               ? run_one<Way>(a0, result, workspace)
               : dft_status_from_pum(routine<Way>(static_cast<E*>(a0), static_cast<E*>(result), plan.spec, nullptr));
  }

private:
  // Work areas stand on the stack: whoever needs none shouldn't pay for one.
  template<direction Way> [[gnu::noinline]] int32_t run_one(void* in, void* out, void* workspace) const {
    return run_share<Way>(static_cast<char*>(in), static_cast<char*>(out), {0, 0}, 1, workspace);
  }
  template<direction Way>
  [[gnu::noinline]] int32_t run_many(dft_descriptor* desc, void* in, void* out, bool here, void* workspace) const {
    const int64_t howmany = desc->internal_batch.items[0].length;
    const distances apart = distances_of(desc, Way, here && in_place(desc));
    if (here && apart.in != apart.out) return dft_invalid;  // results would run into what is still to be read
    const int64_t threads = threads_worth(desc, howmany * desc->length * int64_t(sizeof(E)));
    return in_shares(desc, threads, howmany, [&](int64_t begin, int64_t end) {
      return run_share<Way>(static_cast<char*>(in) + begin * apart.in, static_cast<char*>(out) + begin * apart.out,
          apart, end - begin, threads == 1 ? workspace : nullptr);
    });
  }
  template<direction Way>
  int32_t run_share(char* in, char* out, distances apart, int64_t count, void* workspace) const {
    const int64_t bytes = with_room(plan.work_bytes);  // a caller's workspace has none to spare
    const work_area area(bytes, workspace);
    if (area.missing) return dft_no_memory;
    int32_t status = pum_ok;
    for (int64_t t = 0; t < count && status == pum_ok; ++t, in += apart.in, out += apart.out)
      status = routine<Way>(reinterpret_cast<const E*>(in), reinterpret_cast<E*>(out), plan.spec,
          workspace ? workspace : apart_from(out, bytes, area.get()));
    return dft_status_from_pum(status);
  }
};

#define VECTORS(p, E) template struct backend<vectors<E>>;
QOR_FOR_ALL(VECTORS)

}  // namespace qor::dft
