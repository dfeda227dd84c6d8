// The DFT descriptor and its companions: records that this library and the core share by layout. The core
// makes descriptors through the exports of qor_dft.h, sets some fields itself, and computes through the
// entries that a commit has stored here.
#pragma once
#include "qor_types.h"

namespace qor {

struct dft_descriptor;

// Statuses of the whole domain.
enum dft_status : int32_t {
  dft_ok = 0,
  dft_no_memory = 1,
  dft_invalid = 3,           // settings that can't be committed, or that no backend accepts
  dft_not_served = 6,        // a layout of real data that the engine doesn't know
  dft_internal = 7,
  dft_too_long = 9,
  dft_not_applicable = 100,  // a backend declines; never leaves this library
  dft_no_split = 102         // no two factors for the four-step method; never leaves this library
};

// Values of the settings. The numbers are those of the core's public interface.
// clang-format off
enum dft_setting : int32_t {
  dft_committed = 30, dft_uncommitted = 31,
  dft_complex = 32, dft_real = 33,
  dft_single = 35, dft_double = 36,
  dft_interleaved = 39, dft_as_complex = 39, dft_as_reals = 40, dft_split = 42,
  dft_in_place = 43, dft_out_of_place = 44,
  dft_allow = 51, dft_avoid = 52,
  dft_ccs = 54, dft_pack = 55, dft_perm = 56
};
// clang-format on

// One axis: length and strides. One set of transforms: their number and distances. In elements.
struct dft_dim {
  int64_t length, input_stride, output_stride, extra1, extra2;
};
struct dft_dim_list {
  int32_t count;
  dft_dim* items;
};

// Memory that a caller provides. An arena that is not live only counts what would be taken.
struct dft_arena {
  char* cursor;
  int64_t live;
};
struct dft_create_config {
  dft_arena* arenas[3];      // descriptors and lists; set-up buffers; work buffers
  int32_t mode;              // 1: count sizes, keep the memory that records already have
};

struct dft_backend {
  int32_t (*try_create)(dft_backend*, dft_descriptor*);
  int32_t (*release)(dft_backend*, dft_descriptor*);
};
using dft_backend_list = dft_backend* const*;     // ends with null

// Every compute entry has this type; unused arrays are null. Node kernels transform one vector.
using dft_compute_entry = int32_t (*)(dft_descriptor*, void*, void*, void*, void*, void* work);
using dft_node_kernel = int32_t (*)(void* in, void* out, dft_descriptor* node, void* work);
using dft_name = char[10];
using dft_release_routine = void (*)(dft_descriptor*);
using dft_any_function = void (*)();              // called through its own type again

// Where threads of one run wait for each other; both counters are equal when it begins.
struct dft_spin_barrier {
  alignas(64) int64_t arrivals;
  alignas(64) int64_t releases;
};

// Functions that the core fills in, by position. Both `run` call worker(index, n, context) for each index below n, the
// same n for all, 1 <= n <= max(count, 1). They return when all have ended: 0, or a status that wasn't. Workers that
// run together may wait for each other.
struct dft_thread_services {
  int32_t (*parallel_allowed)();
  dft_any_function unused1;
  int32_t (*max_threads)();
  int32_t (*region_threads)();                      // 1 outside a parallel region
  dft_any_function unused4;
  int64_t (*cache_size)(int32_t selector);          // bytes that one thread has to itself
  int32_t (*run)(int64_t count, int32_t (*worker)(int64_t index, int64_t n, void* context), void* context);
  dft_any_function unused7[2];
  int32_t (*run_together)(int64_t count,
      int32_t (*worker)(dft_spin_barrier* barrier, int64_t index, int64_t n, void* context), void* context);
  dft_any_function unused10[2];
  int32_t (*sequential)();
};

struct dft_param_ops {
  int32_t (*commit)(dft_descriptor*);
  int32_t (*commit_prepared)(dft_descriptor*);                      // the parent has set the internal lists
  int32_t (*get_input_strides)(dft_descriptor*, int64_t*);          // offset first, then a stride for each axis
  int32_t (*get_output_strides)(dft_descriptor*, int64_t*);
  int32_t (*set_input_strides)(dft_descriptor*, const int64_t*);
  int32_t (*set_output_strides)(dft_descriptor*, const int64_t*);
  int32_t (*get_lengths)(dft_descriptor*, int64_t*);
  int32_t (*get_name)(dft_descriptor*, char*, int64_t);
  int32_t (*set_name)(dft_descriptor*, const char*, int64_t, int32_t fill);
  int32_t (*get_scale)(dft_descriptor*, double*, int32_t which);    // which: 4 forward, 5 backward
  int32_t (*set_scale)(dft_descriptor*, double, int32_t which);
  int32_t (*copy)(dft_descriptor*, dft_descriptor**);
  int32_t (*get_input_distance)(dft_descriptor*, int64_t*);
  int32_t (*get_output_distance)(dft_descriptor*, int64_t*);
  int32_t (*get_number_of_transforms)(dft_descriptor*, int64_t*);
  int32_t (*set_input_distance)(dft_descriptor*, int64_t);
  int32_t (*set_output_distance)(dft_descriptor*, int64_t);
  int32_t (*set_number_of_transforms)(dft_descriptor*, int64_t);
  int32_t (*get_thread_limit)(dft_descriptor*, int64_t*);
  int32_t (*set_thread_limit)(dft_descriptor*, int64_t);
  int32_t (*get_dimension)(dft_descriptor*, int64_t*);
  int32_t (*set_batch_extra1)(dft_descriptor*, int64_t);
  int32_t (*set_batch_extra2)(dft_descriptor*, int64_t);
  void (*free)(dft_descriptor*);
};

// FIELD(offset, type, name) and GAP(offset, bytes): the whole record. A multi-dimensional transform has a
// chain of such records, one a dimension; the first is the descriptor that the caller holds.
// clang-format off
#define QOR_DFT_DESCRIPTOR(FIELD, GAP)                                                                  \
  FIELD(0, dft_compute_entry, compute_forward)                                                          \
  FIELD(8, dft_compute_entry, compute_backward)                                                         \
  FIELD(16, dft_backend*, backend)              /* that has committed it */                             \
  FIELD(24, void*, backend_data)                                                                        \
  FIELD(32, dft_create_config*, create_config)                                                          \
  FIELD(40, dft_backend_list, backend_list)     /* in the order in which a commit tries them */         \
  FIELD(48, int32_t, data_arg_count)                                                                    \
  FIELD(52, uint8_t, layout_flags)              /* see layout_flag */                                   \
  FIELD(56, int32_t, magic)                                                                             \
  FIELD(60, int32_t, commit_state)                                                                      \
  FIELD(64, dft_dim_list, user_dims)                                                                    \
  FIELD(80, dft_dim_list, user_batch)                                                                   \
  FIELD(96, int32_t, rank)                                                                              \
  FIELD(100, int32_t, internal_rank)                                                                    \
  FIELD(104, dft_dim_list, internal_dims)       /* rebuilt by each commit */                            \
  FIELD(120, dft_dim_list, internal_batch)                                                              \
  FIELD(136, dft_release_routine, decommit)                                                             \
  FIELD(144, dft_release_routine, release)                                                              \
  FIELD(152, const dft_param_ops*, param_ops)                                                           \
  FIELD(160, dft_thread_services*, thread_services)                                                     \
  FIELD(168, dft_name, name)                    /* without an end mark */                               \
  FIELD(180, int32_t, aux_setting_1)                                                                    \
  FIELD(184, int32_t, forward_domain)                                                                   \
  FIELD(188, int32_t, precision)                                                                        \
  FIELD(192, int64_t, number_of_transforms)                                                             \
  FIELD(200, int32_t, complex_storage)                                                                  \
  FIELD(204, int32_t, real_storage)                                                                     \
  FIELD(208, int32_t, conjugate_even_storage)                                                           \
  FIELD(212, int32_t, placement)                                                                        \
  FIELD(216, int32_t, packed_format)                                                                    \
  FIELD(224, int64_t, input_stride)             /* of the first internal axis */                        \
  FIELD(232, int64_t, output_stride)                                                                    \
  FIELD(240, int32_t, aux_setting_2)                                                                    \
  FIELD(244, int32_t, workspace)                                                                        \
  FIELD(248, int32_t, ordering)                                                                         \
  FIELD(252, int32_t, transpose)                                                                        \
  FIELD(256, int64_t, dimension_index)                                                                  \
  FIELD(264, int64_t, length)                                                                           \
  FIELD(272, int64_t, ce_length)                /* length of a conjugate-even half */                   \
  FIELD(280, void*, owned_buffer_a)                                                                     \
  FIELD(288, void*, owned_buffer_b)                                                                     \
  GAP(296, 24)                                                                                          \
  FIELD(320, double, forward_scale)                                                                     \
  FIELD(328, double, backward_scale)                                                                    \
  FIELD(336, float, forward_scale_f)                                                                    \
  FIELD(340, float, backward_scale_f)                                                                   \
  FIELD(344, double, user_forward_scale)                                                                \
  FIELD(352, double, user_backward_scale)                                                               \
  FIELD(360, int64_t, log2_length)              /* rounded down */                                      \
  FIELD(368, int64_t, input_offset)                                                                     \
  FIELD(376, int64_t, output_offset)                                                                    \
  FIELD(384, int64_t, input_distance)                                                                   \
  FIELD(392, int64_t, output_distance)                                                                  \
  FIELD(400, int32_t, uses_pum_spec)                                                                    \
  FIELD(408, int64_t, total_count)              /* elements of one transform */                         \
  FIELD(416, int64_t, ce_total_count)                                                                   \
  FIELD(424, dft_descriptor*, prev_node)                                                                \
  FIELD(432, dft_descriptor*, next_node)                                                                \
  FIELD(440, dft_node_kernel, kernel_c_bwd)                                                             \
  FIELD(448, dft_node_kernel, kernel_c_fwd)                                                             \
  FIELD(456, dft_node_kernel, kernel_z_bwd)                                                             \
  FIELD(464, dft_node_kernel, kernel_z_fwd)                                                             \
  FIELD(472, dft_node_kernel, par_entry_c_bwd)  /* one transform on several threads */                  \
  FIELD(480, dft_node_kernel, par_entry_c_fwd)                                                          \
  FIELD(488, dft_node_kernel, par_entry_z_bwd)                                                          \
  FIELD(496, dft_node_kernel, par_entry_z_fwd)                                                          \
  FIELD(504, dft_node_kernel, kernel_s_bwd)                                                             \
  FIELD(512, dft_node_kernel, kernel_s_fwd)                                                             \
  FIELD(520, dft_node_kernel, kernel_d_bwd)                                                             \
  FIELD(528, dft_node_kernel, kernel_d_fwd)                                                             \
  GAP(536, 32)                                                                                          \
  FIELD(568, dft_any_function, kernel_2d_c)                                                             \
  FIELD(576, dft_any_function, kernel_2d_z)                                                             \
  FIELD(584, dft_any_function, entry_2d_s_fwd)                                                          \
  FIELD(592, dft_any_function, entry_2d_d_fwd)                                                          \
  FIELD(600, dft_any_function, entry_2d_s_bwd)                                                          \
  FIELD(608, dft_any_function, entry_2d_d_bwd)                                                          \
  FIELD(616, dft_any_function, pum_entry_s_inv)                                                         \
  FIELD(624, dft_any_function, pum_entry_s_fwd)                                                         \
  FIELD(632, dft_any_function, pum_entry_d_inv)                                                         \
  FIELD(640, dft_any_function, pum_entry_d_fwd)                                                         \
  FIELD(648, int64_t, work_length)                                                                      \
  GAP(656, 4)                                                                                           \
  FIELD(660, int32_t, pum_hint)                                                                         \
  FIELD(664, void*, spec_c)                     /* one-dimensional transforms of the primitive layer */ \
  FIELD(672, void*, spec_z)                                                                             \
  FIELD(680, void*, spec_c_split)                                                                       \
  FIELD(688, void*, spec_z_split)                                                                       \
  FIELD(696, void*, spec_s)                                                                             \
  FIELD(704, void*, spec_d)                                                                             \
  GAP(712, 16)                                                                                          \
  FIELD(728, int64_t, workspace_bytes)                                                                  \
  FIELD(736, int64_t, max_workspace_bytes)      /* over all nodes */                                    \
  GAP(744, 16)                                                                                          \
  FIELD(760, int32_t, user_threads)                                                                     \
  FIELD(764, int32_t, thread_count)                                                                     \
  FIELD(768, int32_t, thread_limit)             /* 0: as many as there are */                           \
  FIELD(772, int32_t, option_flags)             /* bit 4: the input may be overwritten */               \
  GAP(776, 4)                                                                                           \
  FIELD(780, int32_t, bwd_input_perm)           /* 1: the backward codelet reads PERM order */          \
  GAP(784, 8)                                                                                           \
  FIELD(792, void*, four_step_plan)                                                                     \
  FIELD(800, dft_release_routine, four_step_release)                                                    \
  FIELD(808, int32_t, parallel_allowed)                                                                 \
  GAP(812, 20)                                                                                          \
  FIELD(832, int64_t, batch_extra1)                                                                     \
  FIELD(840, int64_t, aux_value_1)                                                                      \
  FIELD(848, int64_t, batch_extra2)                                                                     \
  FIELD(856, int64_t, aux_value_2)                                                                      \
  GAP(864, 16)
// clang-format on

struct dft_descriptor {
#define QOR_DFT_FIELD(offset, type, name) type name;
#define QOR_DFT_GAP(offset, bytes) char gap##offset[bytes];
  QOR_DFT_DESCRIPTOR(QOR_DFT_FIELD, QOR_DFT_GAP)
#undef QOR_DFT_FIELD
#undef QOR_DFT_GAP
};
#define QOR_DFT_FIELD(offset, type, name) static_assert(offsetof(dft_descriptor, name) == offset);
#define QOR_DFT_GAP(offset, bytes)
QOR_DFT_DESCRIPTOR(QOR_DFT_FIELD, QOR_DFT_GAP)
#undef QOR_DFT_FIELD
#undef QOR_DFT_GAP
static_assert(sizeof(dft_descriptor) == 880);

inline constexpr int32_t dft_magic = 0x544644;   // "DFT" in memory

enum layout_flag : uint8_t {
  one_contiguous_vector = 1,   // unit strides, one transform, one thread
  one_plane = 2,               // two internal axes, one transform, one thread
  one_four_step = 4,           // one transform by the four-step method
  inside_four_step = 8         // a node of another descriptor's four-step plan
};

}  // namespace qor
