/*
 * Settles how many threads a descriptor uses, starting from the thread_count already in it.
 * choose_threads first drops to one thread where the transform cannot be split or user_threads
 * exceeds one, then lets the estimators lower the count further. The layout flags come last
 * because they depend on the final count.
 */
#include "threads.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace qor::dft {
namespace {

// An estimator says how many threads it would take at most; 0: no opinion.
using estimator = int32_t (*)(const dft_descriptor*);

bool one_2d_transform(const dft_descriptor* desc) {
  return desc->internal_rank == 2 && desc->number_of_transforms == 1;
}

// The comparison doubles as the estimate: true caps at one thread, false is no opinion. So 24 x 24
// stays on one thread, while 25 x 25 is left to estimate_threads.
int32_t dft_threads_one_if_small_2d(const dft_descriptor* desc) {
  return one_2d_transform(desc) && desc->total_count < 625;
}

int32_t dft_threads_one_if_small_2d_pow2(const dft_descriptor* desc) {
  const uint64_t count = desc->total_count;
  // Powers of two stay on one thread for longer: 32 x 32 does, 20 x 20 does not.
  return one_2d_transform(desc) && count < (std::popcount(count) <= 1 ? 2048 : 343);
}

int32_t estimate_threads(const dft_descriptor* root) {
  uint64_t bytes = root->number_of_transforms * (root->precision == dft_double ? 8 : 4);
  for (const dft_descriptor* node = root; node; node = node->next_node) bytes *= node->length;
  if (root->placement == dft_out_of_place) bytes *= 2;
  if (root->forward_domain == dft_complex) bytes *= 2;
  const int32_t region = root->thread_services->region_threads();
  if (bytes <= 16384 * uint64_t(region)) return region;
  if (root->number_of_transforms > 1) return 0;
  const int32_t passes = root->internal_rank > 1 ? root->internal_rank : root->four_step_plan ? 2 : 1;
  const double x = double(bytes);
  // One in-place complex double transform of length 65536 has 2^20 bytes, which gives 7 threads,
  // or 14 with a four-step plan. Rounding comes before the multiplication by passes.
  return passes * int32_t(std::sqrt(x * std::log(x) / 313600) + 0.5);
}

}  // namespace

template<int32_t Precision, int32_t Domain, bool Multi>
int32_t choose_threads(dft_descriptor* desc, int32_t parallel_allowed) {
  if (desc->number_of_transforms == 1) {
    bool alone;
    if constexpr (Domain == dft_complex) {
      const dft_node_kernel parallel = Precision == dft_double ? desc->par_entry_z_fwd : desc->par_entry_c_fwd;
      alone = (!Multi || desc->internal_rank == 1) && !parallel;
    } else {
      const dft_dim* dims = desc->internal_dims.items;
      // Two dimensions of length 1 count as a single one.
      alone = !Multi || desc->internal_rank == 1 ||
              (desc->internal_rank == 2 && dims[0].length == 1 && dims[1].length == 1);
    }
    if (alone) desc->thread_count = 1;
  }
  if (desc->user_threads > 1) desc->thread_count = 1;
  if (parallel_allowed) {
    constexpr bool loose = Precision == dft_double && Domain == dft_complex;
    for (const estimator estimate :
        {loose ? dft_threads_one_if_small_2d : dft_threads_one_if_small_2d_pow2, estimate_threads}) {
      // An estimate can only lower the count: 8 threads and an estimate of 7 give 7, and 0 changes
      // nothing.
      if (const int32_t most = estimate(desc); most >= 1) desc->thread_count = std::min(desc->thread_count, most);
      if (desc->thread_count == 1) break;
    }
  }
  const bool alone = desc->number_of_transforms == 1 && desc->thread_count == 1;
  const bool vector =
      alone && desc->input_stride == 1 && desc->output_stride == 1 && (!Multi || desc->internal_rank == 1);
  const bool plane = alone && desc->internal_rank == 2;
  // Both flags are cleared first, so that none survives from an earlier call; other bits are kept.
  desc->layout_flags = uint8_t((desc->layout_flags & ~(one_contiguous_vector | one_plane)) |
                               (vector ? one_contiguous_vector : 0) | (plane ? one_plane : 0));
  return dft_ok;
}

#define INSTANTIATE(kind, precision, domain)                                           \
  template int32_t choose_threads<precision, domain, false>(dft_descriptor*, int32_t); \
  template int32_t choose_threads<precision, domain, true>(dft_descriptor*, int32_t);
// clang-format off
INSTANTIATE(dc, dft_double, dft_complex) INSTANTIATE(dr, dft_double, dft_real) INSTANTIATE(sc, dft_single, dft_complex) INSTANTIATE(sr, dft_single, dft_real)

}  // namespace qor::dft
