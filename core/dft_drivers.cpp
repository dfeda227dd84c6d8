// The DFT's default engine and its threaded drivers of complex transforms. A commit gets its chain of nodes here; a
// transform on several threads is cut into transforms, planes or vectors, which the kernel library's pieces compute.
#include <bit>

#include "dft_shares.h"
#include "kernels.h"

namespace qor {
namespace {

void share_long_vector(dft_descriptor* root);

// Nobody here computes more axes than one whose parts are stored apart: what their own back end had no memory for stays
// undone. It has left its name on the descriptor.
bool lacked_memory(const dft_descriptor* root) {
  // A null backend or any other commit state means that nobody has tried and failed.
  return root->forward_domain == dft_complex && root->complex_storage == dft_split && root->internal_rank > 1 &&
         root->backend && root->commit_state == dft_uncommitted;
}

int32_t add_node(const dft_descriptor* root, dft_descriptor* last, const dft_dim& dim) {
  dft_create_config* const config = root->create_config;
  const auto create = [&](dft_create_config* from) {
    return KERNEL(qor_dft_ry4_dfti_create_node)(
        &last->next_node, root->precision, root->forward_domain, 1, &dim.length, from);
  };
  int32_t status = dft_ok;
  // Mode 1 takes two calls, both aimed at last->next_node: the first with null makes the record,
  // the second counts. Otherwise a single call passes config, null or not.
  if (config && config->mode == 1) status = create(nullptr);  // sizes are counted over a record that is there
  if (!status) status = create(config);
  // Linked back only on success. After a failure commit() gives up the whole chain through
  // root->decommit.
  if (!status) last->next_node->prev_node = last;
  return status;
}

int32_t commit(dft_descriptor* root, int32_t (*commit_core)(dft_descriptor*)) {
  if (root->internal_batch.count > 1) return dft_not_applicable;  // transforms stand in one row here
  // Asked before root->decommit, since the answer depends on the backend and commit state that the
  // failed attempt left.
  if (lacked_memory(root)) return dft_no_memory;
  root->decommit(root);
  if (root->number_of_transforms < 1) root->thread_count = 1;  // drivers begin with one transform at least
  const bool real = root->forward_domain == dft_real;
  root->total_count = root->ce_total_count = 1;
  dft_descriptor* node = root;
  // The root is itself the node of the first axis, so a rank of 3 adds two nodes behind it.
  for (int32_t k = 0; k < root->internal_rank; ++k) {
    const dft_dim& dim = root->internal_dims.items[k];
    if (k > 0) {
      // Whatever status the creation returns, the caller sees dft_no_memory.
      if (add_node(root, node, dim)) {
        root->decommit(root);
        return dft_no_memory;
      }
      node = node->next_node;
      node->internal_rank = root->internal_rank;
      // Otherwise a transform would be scaled once for every axis.
      node->forward_scale = node->backward_scale = node->forward_scale_f = node->backward_scale_f =
          1;  // the root scales
    }
    node->length = dim.length, node->input_stride = dim.input_stride, node->output_stride = dim.output_stride;
    // Rounded down: 1024 gives 10, and so does 1025, while 1000 gives 9.
    node->log2_length = std::bit_width(uint64_t(dim.length)) - 1;
    // A real transform of length n has n / 2 + 1 independent values, the others being their
    // conjugates; only the first axis is halved. Real 8 by 6 gives a total_count of 48 and a
    // ce_total_count of 5 * 6 = 30.
    node->ce_length = real && k == 0 ? dim.length / 2 + 1 : dim.length;
    root->total_count *= node->length, root->ce_total_count *= node->ce_length;
    // The longest axis decides. The first one starts from 0, so that a length from an earlier
    // commit doesn't survive.
    root->work_length = std::max(k ? root->work_length : 0, dim.length + 2);
  }
  // Comes after the loop because it reads the root's length and strides, which the loop has just
  // set.
  share_long_vector(root);
  const int32_t status = commit_core(root);
  if (status) root->decommit(root);
  return status;
}

// The kernel library's routines for one complex precision.
struct complex_pieces {
  // The pairs are indexed by `back`: 0 is forward, 1 backward.
  decltype(&qor_dft_ry4_xzforward) all[2];
  decltype(&qor_dft_ry4_xzforward_out) all_out[2];
  decltype(&qor_dft_ry4_z2_c_dft) first;
  decltype(&qor_dft_ry4_z2_c_out_dft) first_out;
  decltype(&qor_dft_ry4_z2_r_dft) second;
  decltype(&qor_dft_ry4_z2_nd_par) planes;
  decltype(&qor_dft_ry4_z2_nd_out_par) planes_out;
  decltype(&qor_dft_ry4_z1_nd_par) axis;
  decltype(&qor_dft_ry4_z1_nd_out_par) axis_out;
  decltype(&qor_dft_ry4_xz_4step_1_2) matrix_columns;
  // Bytes of one complex element. The drivers hold data as char*, so every stride and distance is
  // multiplied by this.
  int64_t size;
  // Members rather than functions, since each node of a chain has kernels of its own:
  // node->*kernel[back].
  dft_node_kernel dft_descriptor::* kernel[2];  // forward, backward
};
// clang-format off
#define PIECES(p, T)                                                                                                                        \
  complex_pieces{{KERNEL(qor_dft_ry4_x##p##forward), KERNEL(qor_dft_ry4_x##p##backward)},                                                   \
                 {KERNEL(qor_dft_ry4_x##p##forward_out), KERNEL(qor_dft_ry4_x##p##backward_out)}, KERNEL(qor_dft_ry4_##p##2_c_dft),         \
                 KERNEL(qor_dft_ry4_##p##2_c_out_dft), KERNEL(qor_dft_ry4_##p##2_r_dft), KERNEL(qor_dft_ry4_##p##2_nd_par),                 \
                 KERNEL(qor_dft_ry4_##p##2_nd_out_par), KERNEL(qor_dft_ry4_##p##1_nd_par), KERNEL(qor_dft_ry4_##p##1_nd_out_par),           \
                 KERNEL(qor_dft_ry4_x##p##_4step_1_2), sizeof(T), {&dft_descriptor::kernel_##p##_fwd, &dft_descriptor::kernel_##p##_bwd}}
// clang-format on

// One complex transform of any kind; out is null in place.
int32_t compute_complex(
    const complex_pieces& run, dft_descriptor* root, void* in_array, void* out_array, void* work, int back) {
  // After the first pass the data stand in result, and the passes over later axes read and write
  // there.
  char *const in = static_cast<char*>(in_array), *const out = static_cast<char*>(out_array),
              *const result = out ? out : in;
  // In place the input strides hold for both sides, and the output strides of the descriptor are
  // ignored.
  const auto out_stride = [&](const dft_descriptor* node) { return out ? node->output_stride : node->input_stride; };
  const int64_t size = run.size, howmany = root->number_of_transforms;
  // Several transforms are shared out whole, whatever their rank, and each thread computes its own
  // with the work space that in_shares hands it. The caller's `work` serves only a single vector,
  // below.
  if (howmany > 1)
    return in_shares(root, howmany, side_by_side(root), [&](int64_t begin, int64_t count, void* own) {
      char* from = in + begin * root->input_distance * size;
      return out ? run.all_out[back](root, from, out + begin * root->output_distance * size, count, own)
                 : run.all[back](root, from, count, own);
    });
  if (root->internal_rank == 1)
    return out ? run.all_out[back](root, in, out, 1, work) : run.all[back](root, in, 1, work);

  dft_descriptor* next = root->next_node;
  const dft_node_kernel a = root->*run.kernel[back], b = next->*run.kernel[back];
  const int64_t stride_a = out_stride(root), stride_b = out_stride(next);
  if (root->internal_rank == 2) {
    // First axis: an 8 by 6 transform has 6 vectors of length 8 here, cut along the second axis.
    // This pass also carries the data from in to out when they differ.
    const int32_t status = in_shares(root, next->length, alone, [&](int64_t begin, int64_t count, void* own) {
      // The pieces of this pass and the next report their status through this pointer, and
      // in_shares gets it as the result.
      int32_t done;
      char* from = in + begin * next->input_stride * size;
      if (out)
        run.first_out(from, out + begin * stride_b * size, &root->input_stride, &next->input_stride, &stride_a,
            &stride_b, &count, a, root, &done, own);
      else run.first(from, &stride_a, &stride_b, &count, a, root, &done, own);
      return done;
    });
    // Second axis: in the same example, 8 vectors of length 6. Each crosses elements that several
    // threads wrote in the first pass, so it may start only after in_shares has returned, and not
    // at all after a failure.
    return status ? status : in_shares(root, root->length, neighbours, [&](int64_t begin, int64_t count, void* own) {
      int32_t done;
      run.second(result + begin * stride_a * size, &stride_a, &stride_b, &count, b, root, &done, own);
      return done;
    });
  }
  dft_descriptor* last = next;
  while (last->next_node) last = last->next_node;
  // From three axes on, the first pass is cut along the last axis, and its pieces do the first two
  // axes with the kernels a and b.
  int32_t status = in_shares(root, last->length, alone, [&](int64_t begin, int64_t count, void* own) {
    char* from = in + begin * last->input_stride * size;
    return out ? run.planes_out(from, out + begin * last->output_stride * size, &count, a, b, root, own)
               : run.planes(from, &count, a, b, root, own);
  });
  // The remaining axes follow one at a time, each pass after the one before is complete; the first
  // failure ends the loop.
  dft_descriptor* node = next->next_node;
  for (int64_t d = 2; d < root->internal_rank && !status; ++d, node = node->next_node) {
    // The cut has to run along another axis than the transformed one, or a vector would be torn
    // between threads. With four axes, counted from 0, axis 2 is cut along 3, and axis 3 along 2.
    const dft_descriptor* split = node == last ? last->prev_node : last;
    status = in_shares(root, split->length, alone, [&](int64_t begin, int64_t count, void* own) {
      return (out ? run.axis_out : run.axis)(
          result + begin * out_stride(split) * size, &count, &d, root, node->*run.kernel[back], node, own);
    });
  }
  return status;
}

// One long vector as a matrix of len1 rows: its columns are transformed into rows of their own, and then what stands at
// the same place in each of them. In place the columns go to a buffer: the plan's, or a new one while that is in use.
int32_t compute_long(const complex_pieces& run, void* in_array, void* out_array, dft_descriptor* root, int back) {
  dft_four_step_plan* const shared = static_cast<dft_four_step_plan*>(root->four_step_plan);
  char *const in = static_cast<char*>(in_array), *const out = static_cast<char*>(out_array);
  // Computations with the same committed descriptor may run at once and meet in this flag, so it
  // is read and written atomically.
  const std::atomic_ref in_use(shared->buffer_in_use);
  // The exchange happens only in place and with a buffer there. Getting 0 means that this call now
  // holds the buffer; getting 1 means that another does, and this call allocates its own.
  const bool in_place = in == out, own = in_place && !(shared->buffer && in_use.exchange(1) == 0);
  // Out of place, out itself takes the columns, and the second pass then works within it, so in
  // stays unchanged.
  char* const between =
      !in_place ? out : static_cast<char*>(own ? qor_serv_allocate(root->length * run.size, 4096) : shared->buffer);
  // Null means that a new buffer was wanted and not given, so the plan's buffer isn't held and
  // there is no flag to reset.
  if (!between) return dft_no_memory;

  constexpr int32_t without_buffer = 1;  // whose flag others may be setting
  dft_four_step_plan plan{shared->len1, shared->len2, shared->ld1, shared->ld2, shared->inner1, shared->inner2,
      shared->twiddles, without_buffer};
  // Local copies, since the lines below change them while other computations may be reading the
  // root and the plan.
  dft_descriptor elsewhere = *root, rows = *plan.inner2;
  // The columns are written to `between`, so the pieces must not take them for a transform in
  // place, whatever the root says.
  elsewhere.placement = dft_out_of_place;
  // The second pass runs on a descriptor of the plan's, so it gets the root's scales here.
  rows.forward_scale = root->forward_scale, rows.backward_scale = root->backward_scale;
  rows.forward_scale_f = root->forward_scale_f, rows.backward_scale_f = root->backward_scale_f;
  const int64_t n1 = plan.len1, n2 = plan.len2, one = 1;
  // Column c becomes row c of `between`, n1 elements long. With n1 = 4 and n2 = 8, column 3 begins
  // at in + 3 and fills the places 12 to 15. Threads with different columns thus write to separate
  // stretches.
  int32_t status = in_shares(root, n2, neighbours, [&](int64_t begin, int64_t count, void* work) {
    return run.matrix_columns(&elsewhere, n1, n2, in + begin * run.size, between + begin * n1 * run.size,
        plan.inner1->*run.kernel[back], count, work, &plan, begin, !back);
  });
  if (!status)
    status = in_shares(root, n1, neighbours, [&](int64_t begin, int64_t count, void* work) {
      int32_t done;
      // Vector b begins at place b and steps by n1: in the example, vector 1 takes places 1, 5, 9
      // and so on to 29. It has an element from every column, so the first pass must be complete.
      // Results keep the same places in out.
      run.first_out(between + begin * run.size, out + begin * run.size, &n1, &one, &n1, &one, &count,
          rows.*run.kernel[back], &rows, &done, work);
      return done;
    });
  // Only after both passes: a buffer of this call's own is freed, one of the plan's is given back
  // by clearing the flag. Failures of either pass come through here too, so the buffer can't stay
  // locked.
  if (own) qor_serv_deallocate(between);
  else if (in_place) in_use = 0;
  return status;
}

// The direction is a template argument so that a plain function pointer can stand in the
// descriptor. The last argument is unused, as in_shares provides the work space.
template<bool Back> int32_t compute_long_z(void* in, void* out, dft_descriptor* root, void*) {
  return compute_long(PIECES(z, cdouble), in, out, root, Back);
}
template<bool Back> int32_t compute_long_c(void* in, void* out, dft_descriptor* root, void*) {
  return compute_long(PIECES(c, cfloat), in, out, root, Back);
}

// The kernel library computes one vector on one thread. Long ones get an entry of the core's instead, in place only
// where a buffer is welcome.
void share_long_vector(dft_descriptor* root) {
  // Cleared first, so that a commit which declines below doesn't keep entries from an earlier one.
  root->par_entry_z_fwd = root->par_entry_z_bwd = root->par_entry_c_fwd = root->par_entry_c_bwd = nullptr;
  const bool wide = root->precision == dft_double,
             one_vector = root->internal_rank == 1 && root->number_of_transforms == 1;
  // Anything shorter than 1 MB is done before the threads are at work.
  const int64_t least = (1 << 20) / int64_t(wide ? sizeof(cdouble) : sizeof(cfloat));
  // With elements of 16 and 8 bytes the least lengths are 65536 and 131072. Strides must be 1
  // because compute_long steps from element to element without looking at them.
  if (root->create_config || root->forward_domain != dft_complex || root->complex_storage != dft_interleaved ||
      !one_vector || root->input_stride != 1 || root->output_stride != 1 || root->length < least ||
      root->thread_count < 2 || root->user_threads > 1 ||
      (root->placement == dft_in_place && root->workspace == dft_avoid))
    return;
  // Failure to set up the plan is no error of the commit: the entries stay null and the vector is
  // left to the ordinary path.
  if ((wide ? KERNEL(qor_dft_ry4_xz_init_data_1d_via_2d) : KERNEL(qor_dft_ry4_xc_init_data_1d_via_2d))(root, root))
    return;
  const auto plan = static_cast<const dft_four_step_plan*>(root->four_step_plan);
  // A thread works on one pass at a time, so the larger of the two needs is enough for both.
  root->max_workspace_bytes = std::max(plan->inner1->max_workspace_bytes, plan->inner2->max_workspace_bytes);
  if (wide) root->par_entry_z_fwd = compute_long_z<false>, root->par_entry_z_bwd = compute_long_z<true>;
  else root->par_entry_c_fwd = compute_long_c<false>, root->par_entry_c_bwd = compute_long_c<true>;
}

}  // namespace

#define ENGINE(p, kind, rank)                                                              \
  int32_t qor_dft_commit_node_##p##_##kind##_##rank##_omp(dft_descriptor* root) {          \
    return commit(root, KERNEL(qor_dft_ry4_commit_descriptor_core_##p##_##kind##_##rank)); \
  }
// The engines differ only in the kernel library's function that commit() calls at its end.
QOR_FOR_DFT_ENGINES(ENGINE)

#define COMPLEX_DRIVERS(p, T)                                                                              \
  int32_t qor_dft_compute_forward_##p##_par(dft_descriptor** cell, void* data, void* work) {               \
    return compute_complex(PIECES(p, T), *cell, data, nullptr, work, 0);                                   \
  }                                                                                                        \
  int32_t qor_dft_compute_backward_##p##_par(dft_descriptor** cell, void* data, void* work) {              \
    return compute_complex(PIECES(p, T), *cell, data, nullptr, work, 1);                                   \
  }                                                                                                        \
  int32_t qor_dft_compute_forward_##p##_out_par(dft_descriptor** cell, void* in, void* out, void* work) {  \
    return compute_complex(PIECES(p, T), *cell, in, out, work, 0);                                         \
  }                                                                                                        \
  int32_t qor_dft_compute_backward_##p##_out_par(dft_descriptor** cell, void* in, void* out, void* work) { \
    return compute_complex(PIECES(p, T), *cell, in, out, work, 1);                                         \
  }
// clang-format off
COMPLEX_DRIVERS(z, cdouble) COMPLEX_DRIVERS(c, cfloat)

}  // namespace qor
