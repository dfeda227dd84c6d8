// Descriptors: made with their defaults, set and read through the table of handlers, copied, released.
#include <algorithm>
#include <iterator>
#include <utility>

#include "dim_list.h"
#include "memory.h"
#include "primitives/pum_dft.h"
#include "qor_dft.h"

namespace qor::dft {

using namespace primitives;
namespace {

dft_thread_services thread_services{.cache_size = qor_serv_get_cache_size};  // the core fills in the others

// Takes a descriptor back to its settings. Pointers are cleared as their objects go, so a second
// call finds nothing to release. Setters call this before they change a value on which a commit
// was built.
void dft_descriptor_decommit(dft_descriptor* desc) {
  // The link is cut before the next node is released. That node's own release decommits it in
  // turn, so the whole chain goes with the first descriptor.
  if (dft_descriptor* rest = std::exchange(desc->next_node, nullptr)) rest->release(rest);
  if (desc->backend) {
    // The backend gets the descriptor while the specs and buffers are still there, since those are
    // dropped further down.
    if (desc->backend->release) desc->backend->release(desc->backend, desc);
    desc->backend = nullptr;
  }
  if (desc->four_step_plan && desc->four_step_release) {
    desc->four_step_release(desc);
    desc->four_step_plan = nullptr, desc->four_step_release = nullptr;
  }
  desc->max_workspace_bytes = desc->workspace_bytes = 0;
  desc->bwd_input_perm = 0;
  // Takes the field by reference and empties it before the release. Each spec needs the release
  // function of its own precision and kind.
  const auto drop = [](void*& spec, int32_t (*release)(pum_dft_spec*)) {
    if (spec) release(static_cast<pum_dft_spec*>(std::exchange(spec, nullptr)));
  };
  const auto drop_buffer = [](void*& buffer) {
    if (buffer) dft_memory.free(std::exchange(buffer, nullptr));
  };
  drop(desc->spec_z, pum_dft_z_free), drop(desc->spec_c, pum_dft_c_free);
  drop(desc->spec_z_split, pum_dft_z_split_free), drop(desc->spec_c_split, pum_dft_c_split_free);
  drop_buffer(desc->owned_buffer_b), drop_buffer(desc->owned_buffer_a);
  drop(desc->spec_d, pum_dft_d_free), drop(desc->spec_s, pum_dft_s_free);
  desc->commit_state = dft_uncommitted;
  desc->compute_forward = desc->compute_backward = nullptr;
  desc->layout_flags &= ~one_contiguous_vector;
}

// Works on a half-built descriptor as well: a null decommit is skipped and lists without items are
// passed over. The lists go before the record, because they are members of it.
void dft_descriptor_free(dft_descriptor* desc) {
  if (!desc) return;
  if (desc->decommit) desc->decommit(desc);
  for (dft_dim_list* list : {&desc->user_dims, &desc->user_batch, &desc->internal_dims, &desc->internal_batch})
    dft_dim_list_free(list);
  dft_memory.free(desc);
}

// The settings, without anything that a commit has made of them.
int32_t dft_descriptor_copy(dft_descriptor* desc, dft_descriptor** out) {
  // Zeroed memory matters here: backend, specs and buffers stay null because they are not copied,
  // and the four lists start with a count of 0, which makes dft_dim_list_copy allocate items for
  // them. Sharing those pointers would release them twice.
  auto copy = static_cast<dft_descriptor*>(dft_memory.calloc(1, sizeof(dft_descriptor), 64, nullptr));
  if (!copy) return dft_no_memory;
#define COPY(field) copy->field = desc->field;
  // clang-format off
  COPY(create_config) COPY(precision) COPY(forward_domain) COPY(backend_list) COPY(decommit) COPY(release) COPY(param_ops)
  COPY(thread_services) COPY(rank) COPY(internal_rank)
  for (const auto list : {&dft_descriptor::user_dims, &dft_descriptor::user_batch, &dft_descriptor::internal_dims, &dft_descriptor::internal_batch})
    if (dft_dim_list_copy(&(copy->*list), &(desc->*list), 0, nullptr)) {
      // Usable at this point only because decommit and release were copied before the lists. The
      // caller's pointer is left alone on failure.
      copy->release(copy);
      return dft_no_memory;
    }
  COPY(ordering) COPY(transpose) COPY(workspace) COPY(option_flags) COPY(input_offset) COPY(output_offset)
  COPY(number_of_transforms) COPY(input_distance) COPY(output_distance) COPY(batch_extra1) COPY(aux_value_1)
  COPY(batch_extra2) COPY(aux_value_2) COPY(data_arg_count) COPY(magic) COPY(thread_limit) COPY(user_threads)
  COPY(complex_storage) COPY(real_storage) COPY(conjugate_even_storage) COPY(packed_format) COPY(placement)
  COPY(user_forward_scale) COPY(user_backward_scale)
  // clang-format on
#undef COPY
  *out = copy;
  return dft_ok;
}

// ---- handlers

using stride_of = int64_t dft_dim::*;
using offset_of = int64_t dft_descriptor::*;

// Writes rank + 1 values, the offset first and then one stride for each axis. The template
// arguments choose the input or the output side.
template<offset_of Offset, stride_of Stride> int32_t get_strides(dft_descriptor* desc, int64_t* out) {
  out[0] = desc->*Offset;
  for (int32_t k = 0; k < desc->rank; ++k) out[1 + k] = desc->user_dims.items[k].*Stride;
  return dft_ok;
}
template<offset_of Offset, stride_of Stride> int32_t set_strides(dft_descriptor* desc, const int64_t* values) {
  // What a commit has made rests on the old strides, so it is dropped before they change.
  desc->decommit(desc);
  desc->*Offset = values[0];
  for (int32_t k = 0; k < desc->rank; ++k) desc->user_dims.items[k].*Stride = values[1 + k];
  return dft_ok;
}
template<int64_t dft_dim::* Value> int32_t get_batch(dft_descriptor* desc, int64_t* out) {
  *out = desc->user_batch.items[0].*Value;
  return dft_ok;
}
template<int64_t dft_dim::* Value> int32_t set_batch(dft_descriptor* desc, int64_t value) {
  desc->user_batch.items[0].*Value = value;
  return dft_ok;
}
int32_t set_number_of_transforms(dft_descriptor* desc, int64_t value) {
  // Zero is refused and the old number stays. The number of transforms is kept as the length of
  // the one item in user_batch.
  return value ? set_batch<&dft_dim::length>(desc, value) : dft_invalid;
}

int32_t get_lengths(dft_descriptor* desc, int64_t* out) {
  for (int32_t k = 0; k < desc->rank; ++k) out[k] = desc->user_dims.items[k].length;
  return dft_ok;
}
int32_t get_dimension(dft_descriptor* desc, int64_t* out) {
  *out = desc->rank;
  return dft_ok;
}

int32_t get_name(dft_descriptor* desc, char* out, int64_t n) {
  // The count is cut to the size of the field, and no terminator is added.
  std::copy_n(desc->name, std::clamp<int64_t>(n, 0, sizeof desc->name), out);
  return dft_ok;
}
int32_t set_name(dft_descriptor* desc, const char* text, int64_t n, int32_t fill) {
  n = std::clamp<int64_t>(n, 0, sizeof desc->name);
  // Pads the rest of the field with fill, so no part of a longer earlier name remains. For
  // example, abc with fill 32 becomes abc followed by blanks up to the end.
  std::fill(std::copy_n(text, n, desc->name), std::end(desc->name), char(fill));
  return dft_ok;
}

// Maps 4 to the forward and 5 to the backward scale. For other values it gives null, which both
// callers turn into dft_invalid.
double* user_scale(dft_descriptor* desc, int32_t which) {
  return which == 4 ? &desc->user_forward_scale : which == 5 ? &desc->user_backward_scale : nullptr;
}
int32_t get_scale(dft_descriptor* desc, double* out, int32_t which) {
  const double* scale = user_scale(desc, which);
  if (!scale) return dft_invalid;
  *out = *scale;
  return dft_ok;
}
int32_t set_scale(dft_descriptor* desc, double value, int32_t which) {
  double* scale = user_scale(desc, which);
  if (!scale) return dft_invalid;
  // Setting the same scale again keeps the commit. A NaN compares unequal to everything, so it
  // drops the commit each time.
  if (!(value == *scale)) desc->decommit(desc);
  *scale = value;
  return dft_ok;
}

// The service is null until the core has filled it in; until then the answer is no.
bool sequential() { return thread_services.sequential && thread_services.sequential(); }

// After a commit the answer is the number of threads the plan was made for, cut to what is
// available now: 8 planned and 4 available give 4. Before it, the answer is the limit that was
// set, or 1 in sequential mode.
int32_t get_thread_limit(dft_descriptor* desc, int64_t* out) {
  *out = desc->commit_state == dft_committed ? std::min(desc->thread_count, thread_services.max_threads())
         : sequential()                      ? 1
                                             : desc->thread_limit;
  return dft_ok;
}
int32_t set_thread_limit(dft_descriptor* desc, int64_t value) {
  if (value < 0) return dft_invalid;
  // Clipped before it is narrowed, since 4294967296 would otherwise become 0 in 32 bits. In
  // sequential mode the value given is replaced by 1.
  desc->thread_limit = sequential() ? 1 : int32_t(std::min<int64_t>(value, INT32_MAX));
  return dft_ok;
}

// Filled by position, so the order has to follow the members of dft_param_ops. Several neighbours
// have the same type, such as the getters for the input and output stride of the batch, and
// exchanging them would still compile.
constexpr dft_param_ops param_ops = {dft_descriptor_commit, dft_descriptor_commit_prepared,
    get_strides<&dft_descriptor::input_offset, &dft_dim::input_stride>,
    get_strides<&dft_descriptor::output_offset, &dft_dim::output_stride>,
    set_strides<&dft_descriptor::input_offset, &dft_dim::input_stride>,
    set_strides<&dft_descriptor::output_offset, &dft_dim::output_stride>, get_lengths, get_name, set_name, get_scale,
    set_scale, dft_descriptor_copy, get_batch<&dft_dim::input_stride>, get_batch<&dft_dim::output_stride>,
    get_batch<&dft_dim::length>, set_batch<&dft_dim::input_stride>, set_batch<&dft_dim::output_stride>,
    set_number_of_transforms, get_thread_limit, set_thread_limit, get_dimension, set_batch<&dft_dim::extra1>,
    set_batch<&dft_dim::extra2>, dft_descriptor_free};

// The backends are stored only after success, because on failure *out need not point to a
// descriptor.
int32_t make(dft_descriptor** out, dft_backend_list backends, int32_t precision, int32_t domain, int32_t rank,
    const int64_t* lengths, dft_create_config* config) {
  const int32_t status = qor_dft_ry4_dfti_create_node(out, precision, domain, rank, lengths, config);
  if (status == dft_ok) (*out)->backend_list = backends;
  return status;
}

}  // namespace

}  // namespace qor::dft

namespace qor {
using namespace dft;

// Builds a descriptor with default settings but no backend list, which make adds. *out is written
// only on success.
int32_t qor_dft_ry4_dfti_create_node(dft_descriptor** out, int32_t precision, int32_t domain, int32_t rank,
    const int64_t* lengths, dft_create_config* config) {
  // Comes first because the allocations below go through dft_memory.
  dft_memory_hooks_init(config);
  auto desc = static_cast<dft_descriptor*>(dft_memory.calloc(1, sizeof(dft_descriptor), 64, arena_of(config)));
  // While sizes are only counted, the allocation may give no record. Then the caller's record in
  // *out is filled instead, and *out is read in this case alone. Setting the internal counts to 0
  // makes the list copies below count their items as they would for a new record.
  const bool reused = !desc && counts_sizes(config) && *out;
  if (reused) desc = *out, desc->internal_dims.count = desc->internal_batch.count = 0;  // a new record's have no items
  if (!desc) return dft_no_memory;

  int32_t status = dft_dim_list_alloc(&desc->user_dims, rank, config);
  if (!status) status = dft_dim_list_alloc(&desc->user_batch, 1, config);
  if (status) {
    // A reused record belongs to the caller and is not freed here. A new one is taken apart by
    // hand, since its release is not set yet; user_batch needs no release, because its allocation
    // was the last that could fail.
    if (reused) return status;
    dft_dim_list_free(&desc->user_dims);
    dft_memory.free(desc);
    return status;
  }
  int64_t stride = 1;
  // Axes are packed closely with the first one fastest, alike on both sides: lengths 8, 5, 3 get
  // strides 1, 8, 40.
  for (int32_t k = 0; k < rank; stride *= lengths[k++]) desc->user_dims.items[k] = {lengths[k], stride, stride, 0, 0};
  desc->user_batch.items[0] = {1, 0, 0, 0, 0};

  desc->magic = dft_magic;
  desc->commit_state = dft_uncommitted;
  desc->create_config = config;
  desc->precision = precision;
  desc->forward_domain = domain;
  desc->rank = rank;
  // Both have to be set before the internal lists are copied, because the failure path there calls
  // release, which calls decommit.
  desc->decommit = dft_descriptor_decommit;
  desc->release = dft_descriptor_free;
  desc->param_ops = &param_ops;
  desc->thread_services = &thread_services;
  desc->ordering = 48;
  desc->transpose = 53;
  desc->workspace = dft_allow;
  desc->complex_storage = dft_interleaved;
  desc->real_storage = dft_split;
  desc->conjugate_even_storage = dft_as_reals;
  desc->packed_format = dft_ccs;
  desc->placement = dft_in_place;
  desc->option_flags = 0;
  desc->user_threads = 1;
  desc->user_forward_scale = desc->user_backward_scale = 1;

  // The internal lists start out equal to the user's but have items of their own, so changing one
  // pair leaves the other as it was.
  status = dft_dim_list_copy(&desc->internal_dims, &desc->user_dims, 0, config);
  if (!status) status = dft_dim_list_copy(&desc->internal_batch, &desc->user_batch, 0, config);
  if (status) {
    if (!reused) desc->release(desc);
    return status;
  }
  *out = desc;
  return dft_ok;
}

// clang-format off
#define KIND(kind, precision, domain)                                                                            \
  int32_t qor_dft_ry4_dfti_create_##kind##1d(dft_descriptor** out, int64_t length, dft_create_config* config) { \
    return make(out, backends_##kind##1d, precision, domain, 1, &length, config);                                \
  }                                                                                                              \
  int32_t qor_dft_ry4_dfti_create_##kind##md(                                                                    \
      dft_descriptor** out, int32_t rank, const int64_t* lengths, dft_create_config* config) {                   \
    return make(out, backends_##kind##md, precision, domain, rank, lengths, config);                             \
  }                                                                                                              \
  dft_backend_list qor_dft_ry4_dfti_set_bkdlist_##kind##1d(dft_descriptor** desc) {                             \
    return (*desc)->backend_list = backends_##kind##1d;                                                          \
  }                                                                                                              \
  dft_backend_list qor_dft_ry4_dfti_set_bkdlist_##kind##md(dft_descriptor** desc) {                              \
    return (*desc)->backend_list = backends_##kind##md;                                                          \
  }
// clang-format on
QOR_FOR_DFT_KINDS(KIND)

}  // namespace qor
