// Commit: the internal lists are rebuilt from the user's, and the descriptor is offered to one backend after
// another until one takes it.
#include <bit>

#include "dim_list.h"
#include "qor_dft.h"

namespace qor::dft {
namespace {

// Real data in place that is stored as complex values on one side: every offset, stride and distance of one
// side is twice that of the other.
bool sides_fit(const dft_descriptor* desc) {
  const dft_dim_list& dims = desc->internal_dims;
  if (desc->placement != dft_in_place || desc->forward_domain != dft_real ||
      desc->conjugate_even_storage != dft_as_complex || dims.items[0].input_stride != 1 ||
      dims.items[0].output_stride != 1)
    return true;
  const auto twice = [&](int64_t in, int64_t out) {   // in and out: weights of the two sides
    bool fits = in * desc->input_offset == out * desc->output_offset;
    for (int32_t k = 1; k < dims.count; ++k)
      fits &= in * dims.items[k].input_stride == out * dims.items[k].output_stride;
    if (uint64_t(desc->number_of_transforms) > 1) fits &= in * desc->input_distance == out * desc->output_distance;
    return fits;
  };
  return twice(2, 1) || twice(1, 2);
}

int32_t refusal(const dft_descriptor* desc) {
  const dft_dim& first = desc->user_dims.items[0];
  if (desc->internal_rank != 1 || first.input_stride == 1 || first.output_stride == 1 || desc->precision != dft_double)
    return dft_invalid;
  const bool power_of_two = std::has_single_bit(uint64_t(desc->length));
  return desc->length > int64_t(1) << (power_of_two ? 26 : 24) ? dft_too_long : dft_invalid;
}

constexpr int32_t most_dimensions = 7;   // what the compute routines' tables hold

int32_t dft_descriptor_select_backend(dft_descriptor* desc) {
  if (!sides_fit(desc) || desc->internal_rank > most_dimensions) return dft_invalid;
  desc->thread_count = desc->thread_limit ? desc->thread_limit : desc->thread_services->max_threads();
  desc->parallel_allowed = desc->thread_services->parallel_allowed();
  if (!desc->backend_list) return dft_ok;
  int32_t status = dft_ok;
  const int32_t threads = desc->thread_count;
  for (dft_backend_list next = desc->backend_list; *next; ++next) {
    if (status = (*next)->try_create(*next, desc); status == dft_ok) return dft_ok;
    desc->thread_count = threads;                                // whoever fails may have lowered it for itself
  }
  return status == dft_not_applicable ? refusal(desc) : status;   // an earlier backend's error is forgotten
}

}  // namespace

int32_t dft_descriptor_commit_prepared(dft_descriptor* desc) {
  const dft_dim &first = desc->internal_dims.items[0], &batch = desc->internal_batch.items[0];
  desc->internal_rank = desc->internal_dims.count;
  desc->length = first.length, desc->input_stride = first.input_stride, desc->output_stride = first.output_stride;
  desc->number_of_transforms = batch.length, desc->input_distance = batch.input_stride,
  desc->output_distance = batch.output_stride;
  desc->batch_extra1 = batch.extra1, desc->batch_extra2 = batch.extra2;
  desc->forward_scale = desc->user_forward_scale, desc->backward_scale = desc->user_backward_scale;
  desc->forward_scale_f = float(desc->user_forward_scale), desc->backward_scale_f = float(desc->user_backward_scale);
  return dft_descriptor_select_backend(desc);
}

int32_t dft_descriptor_commit(dft_descriptor* desc) {
  const bool complex = desc->forward_domain == dft_complex;
  const int32_t in_place = complex && desc->placement == dft_in_place;
  if (const int32_t status = dft_dim_list_copy(&desc->internal_dims, &desc->user_dims, in_place, desc->create_config))
    return status;
  if (const int32_t status = dft_dim_list_copy(&desc->internal_batch, &desc->user_batch, in_place, desc->create_config))
    return status;
  if (complex) {
    dft_dim_list_sort_by_stride(&desc->internal_dims), dft_dim_list_drop_unit(&desc->internal_dims);
    dft_dim_list_sort_by_stride(&desc->internal_batch), dft_dim_list_drop_unit(&desc->internal_batch),
        dft_dim_list_merge(&desc->internal_batch);
  }
  return dft_descriptor_commit_prepared(desc);
}

}  // namespace qor::dft
