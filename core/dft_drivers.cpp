// The DFT's default engine and its threaded drivers. A commit gets its chain of nodes here; a transform on several
// threads is cut into transforms, planes or vectors, which the kernel library's pieces compute.
#include <algorithm>
#include <atomic>
#include <bit>

#include "kernels.h"
#include "qor_dft.h"
#include "qor_dft_compute.h"
#include "threads.h"

namespace qor {
namespace {

void share_long_vector(dft_descriptor* root);

int32_t commit(dft_descriptor* root, int32_t (*commit_core)(dft_descriptor*)) {
  root->decommit(root);
  const bool real = root->forward_domain == dft_real;
  root->total_count = root->ce_total_count = 1;
  dft_descriptor* node = root;
  for (int32_t k = 0; k < root->internal_rank; ++k) {
    const dft_dim& dim = root->internal_dims.items[k];
    if (k > 0) {
      dft_descriptor* next = nullptr;
      if (KERNEL(qor_dft_ry4_dfti_create_node)(&next, root->precision, root->forward_domain, 1, &dim.length, root->create_config)) {
        root->decommit(root);
        return dft_no_memory;
      }
      node->next_node = next, next->prev_node = node, node = next;
      node->internal_rank = root->internal_rank;
      node->forward_scale = node->backward_scale = node->forward_scale_f = node->backward_scale_f = 1;   // the root scales
    }
    node->length = dim.length, node->input_stride = dim.input_stride, node->output_stride = dim.output_stride;
    node->log2_length = std::bit_width(uint64_t(dim.length)) - 1;
    node->ce_length = real && k == 0 ? dim.length / 2 + 1 : dim.length;
    root->total_count *= node->length, root->ce_total_count *= node->ce_length;
    root->work_length = std::max(k ? root->work_length : 0, dim.length + 2);
  }
  share_long_vector(root);
  const int32_t status = commit_core(root);
  if (status) root->decommit(root);
  return status;
}

// Runs body(begin, count, work) for shares of n items; the first status that is not 0 counts. Threads come back for more,
// since some may be held up. Neighbours that a piece moves together are better not cut.
constexpr int64_t alone = 1, neighbours = 32;
template<class Body> int32_t in_shares(const dft_descriptor* root, int64_t n, int64_t together, const Body& body) {
  const int64_t threads = std::clamp<int64_t>(n, 1, root->thread_count), most = (n + threads - 1) / threads;
  const int64_t share = std::min(most, std::max((most + 3) / 4, together));
  std::atomic<int64_t> next{0};
  std::atomic<int32_t> result{dft_ok};
  core::run_parts(int32_t(threads), [&](int32_t, int32_t) {
    void* work = root->max_workspace_bytes ? qor_serv_allocate(root->max_workspace_bytes, 4096) : nullptr;
    int32_t status = root->max_workspace_bytes && !work ? int32_t(dft_no_memory) : result.load();
    for (int64_t begin; !status && (begin = next.fetch_add(share)) < n;) status = body(begin, std::min(share, n - begin), work);
    qor_serv_deallocate(work);
    int32_t none = dft_ok;
    result.compare_exchange_strong(none, status);
  });
  return result;
}

// The kernel library's routines for one complex precision.
struct complex_pieces {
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
  int64_t size;
  dft_node_kernel dft_descriptor::*kernel[2];      // forward, backward
};
#define PIECES(p, T)                                                                                                                        \
  complex_pieces{{KERNEL(qor_dft_ry4_x##p##forward), KERNEL(qor_dft_ry4_x##p##backward)},                                                   \
                 {KERNEL(qor_dft_ry4_x##p##forward_out), KERNEL(qor_dft_ry4_x##p##backward_out)}, KERNEL(qor_dft_ry4_##p##2_c_dft),         \
                 KERNEL(qor_dft_ry4_##p##2_c_out_dft), KERNEL(qor_dft_ry4_##p##2_r_dft), KERNEL(qor_dft_ry4_##p##2_nd_par),                 \
                 KERNEL(qor_dft_ry4_##p##2_nd_out_par), KERNEL(qor_dft_ry4_##p##1_nd_par), KERNEL(qor_dft_ry4_##p##1_nd_out_par),           \
                 KERNEL(qor_dft_ry4_x##p##_4step_1_2), sizeof(T), {&dft_descriptor::kernel_##p##_fwd, &dft_descriptor::kernel_##p##_bwd}}

// One complex transform of any kind; out is null in place.
int32_t compute_complex(const complex_pieces& run, dft_descriptor* root, void* in_array, void* out_array, void* work, int back) {
  char *const in = static_cast<char*>(in_array), *const out = static_cast<char*>(out_array), *const result = out ? out : in;
  const auto out_stride = [&](const dft_descriptor* node) { return out ? node->output_stride : node->input_stride; };
  const int64_t size = run.size, howmany = root->number_of_transforms;
  if (howmany > 1)
    return in_shares(root, howmany, alone, [&](int64_t begin, int64_t count, void* own) {
      char* from = in + begin * root->input_distance * size;
      return out ? run.all_out[back](root, from, out + begin * root->output_distance * size, count, own) : run.all[back](root, from, count, own);
    });
  if (root->internal_rank == 1) return out ? run.all_out[back](root, in, out, 1, work) : run.all[back](root, in, 1, work);

  dft_descriptor* next = root->next_node;
  const dft_node_kernel a = root->*run.kernel[back], b = next->*run.kernel[back];
  const int64_t stride_a = out_stride(root), stride_b = out_stride(next);
  if (root->internal_rank == 2) {
    const int32_t status = in_shares(root, next->length, alone, [&](int64_t begin, int64_t count, void* own) {
      int32_t done;
      char* from = in + begin * next->input_stride * size;
      if (out) run.first_out(from, out + begin * stride_b * size, &root->input_stride, &next->input_stride, &stride_a, &stride_b, &count, a, root, &done, own);
      else run.first(from, &stride_a, &stride_b, &count, a, root, &done, own);
      return done;
    });
    return status ? status : in_shares(root, root->length, neighbours, [&](int64_t begin, int64_t count, void* own) {
      int32_t done;
      run.second(result + begin * stride_a * size, &stride_a, &stride_b, &count, b, root, &done, own);
      return done;
    });
  }
  dft_descriptor* last = next;
  while (last->next_node) last = last->next_node;
  int32_t status = in_shares(root, last->length, alone, [&](int64_t begin, int64_t count, void* own) {
    char* from = in + begin * last->input_stride * size;
    return out ? run.planes_out(from, out + begin * last->output_stride * size, &count, a, b, root, own) : run.planes(from, &count, a, b, root, own);
  });
  dft_descriptor* node = next->next_node;
  for (int64_t d = 2; d < root->internal_rank && !status; ++d, node = node->next_node) {
    const dft_descriptor* split = node == last ? last->prev_node : last;
    status = in_shares(root, split->length, alone, [&](int64_t begin, int64_t count, void* own) {
      return (out ? run.axis_out : run.axis)(result + begin * out_stride(split) * size, &count, &d, root, node->*run.kernel[back], node, own);
    });
  }
  return status;
}

// One long vector as a matrix of len1 rows: its columns are transformed into rows of their own, and then what stands at
// the same place in each of them. In place the columns go to a buffer: the plan's, or a new one while that is in use.
int32_t compute_long(const complex_pieces& run, void* in_array, void* out_array, dft_descriptor* root, int back) {
  dft_four_step_plan* const shared = static_cast<dft_four_step_plan*>(root->four_step_plan);
  char *const in = static_cast<char*>(in_array), *const out = static_cast<char*>(out_array);
  const std::atomic_ref in_use(shared->buffer_in_use);
  const bool in_place = in == out, own = in_place && !(shared->buffer && in_use.exchange(1) == 0);
  char* const between = !in_place ? out : static_cast<char*>(own ? qor_serv_allocate(root->length * run.size, 4096) : shared->buffer);
  if (!between) return dft_no_memory;

  dft_four_step_plan plan = *shared;
  dft_descriptor elsewhere = *root, rows = *plan.inner2;
  plan.workspace_mode = 1, elsewhere.placement = dft_out_of_place;
  rows.forward_scale = root->forward_scale, rows.backward_scale = root->backward_scale;
  rows.forward_scale_f = root->forward_scale_f, rows.backward_scale_f = root->backward_scale_f;
  const int64_t n1 = plan.len1, n2 = plan.len2, one = 1;
  int32_t status = in_shares(root, n2, neighbours, [&](int64_t begin, int64_t count, void* work) {
    return run.matrix_columns(&elsewhere, n1, n2, in + begin * run.size, between + begin * n1 * run.size, plan.inner1->*run.kernel[back], count, work, &plan, begin, !back);
  });
  if (!status) status = in_shares(root, n1, neighbours, [&](int64_t begin, int64_t count, void* work) {
    int32_t done;
    run.first_out(between + begin * run.size, out + begin * run.size, &n1, &one, &n1, &one, &count, rows.*run.kernel[back], &rows, &done, work);
    return done;
  });
  if (own) qor_serv_deallocate(between);
  else if (in_place) in_use = 0;
  return status;
}

template<bool Back> int32_t compute_long_z(void* in, void* out, dft_descriptor* root, void*) { return compute_long(PIECES(z, cdouble), in, out, root, Back); }
template<bool Back> int32_t compute_long_c(void* in, void* out, dft_descriptor* root, void*) { return compute_long(PIECES(c, cfloat), in, out, root, Back); }

// The kernel library computes one vector on one thread. Long ones get an entry of the core's instead, in place only where
// a buffer is welcome.
void share_long_vector(dft_descriptor* root) {
  root->par_entry_z_fwd = root->par_entry_z_bwd = root->par_entry_c_fwd = root->par_entry_c_bwd = nullptr;
  const bool wide = root->precision == dft_double, one_vector = root->internal_rank == 1 && root->number_of_transforms == 1;
  const int64_t bytes = root->length * int64_t(wide ? sizeof(cdouble) : sizeof(cfloat));
  constexpr int64_t least = 1 << 20;                 // anything shorter is done before the threads are at work
  if (root->create_config || root->forward_domain != dft_complex || root->complex_storage != dft_interleaved || !one_vector || root->input_stride != 1 || root->output_stride != 1 ||
      bytes < least || root->thread_count < 2 || root->user_threads > 1 || (root->placement == dft_in_place && root->workspace == dft_avoid)) return;
  if ((wide ? KERNEL(qor_dft_ry4_xz_init_data_1d_via_2d) : KERNEL(qor_dft_ry4_xc_init_data_1d_via_2d))(root, root)) return;
  const auto plan = static_cast<const dft_four_step_plan*>(root->four_step_plan);
  root->max_workspace_bytes = std::max(plan->inner1->max_workspace_bytes, plan->inner2->max_workspace_bytes);
  if (wide) root->par_entry_z_fwd = compute_long_z<false>, root->par_entry_z_bwd = compute_long_z<true>;
  else root->par_entry_c_fwd = compute_long_c<false>, root->par_entry_c_bwd = compute_long_c<true>;
}

// The same for one real precision. Halves of complex values; packed ones are only split into transforms.
struct real_pieces {
  decltype(&qor_dft_ry4_xdforward) packed[2];
  decltype(&qor_dft_ry4_xdforward_out) packed_out[2], all[2], all_out[2];
  decltype(&qor_dft_ry4_zd2_r_out_dft) packed_columns;
  decltype(&qor_dft_ry4_zd2_c_dft) packed_rows;      // backward
  decltype(&qor_dft_ry4_ddz2_c_out_dft) forward_rows;
  decltype(&qor_dft_ry4_z2_r_dft) forward_columns;
  decltype(&qor_dft_ry4_zzd2_r_out_dft) backward_columns;
  decltype(&qor_dft_ry4_zzd2_c_dft) backward_rows;
  decltype(&qor_dft_ry4_ddz2_nd_out_par) forward_planes;
  decltype(&qor_dft_ry4_ddz1_nd_out_par) forward_axis;
  decltype(&qor_dft_ry4_zzd2_nd_out_par) backward_planes;
  decltype(&qor_dft_ry4_zzd1_nd_out_par) backward_axis;
  int64_t size;
  dft_node_kernel dft_descriptor::*real[2];
  dft_node_kernel dft_descriptor::*complex[2];
};
#define REAL_PIECES(r, c, R)                                                                                                                \
  real_pieces{{KERNEL(qor_dft_ry4_x##r##forward), KERNEL(qor_dft_ry4_x##r##backward)},                                                      \
              {KERNEL(qor_dft_ry4_x##r##forward_out), KERNEL(qor_dft_ry4_x##r##backward_out)},                                              \
              {KERNEL(qor_dft_ry4_x##r##c##forward), KERNEL(qor_dft_ry4_x##c##r##backward)},                                                \
              {KERNEL(qor_dft_ry4_x##r##c##forward_out), KERNEL(qor_dft_ry4_x##c##r##backward_out)},                                        \
              KERNEL(qor_dft_ry4_##c##r##2_r_out_dft), KERNEL(qor_dft_ry4_##c##r##2_c_dft),                                                 \
              KERNEL(qor_dft_ry4_##r##r##c##2_c_out_dft), KERNEL(qor_dft_ry4_##c##2_r_dft), KERNEL(qor_dft_ry4_##c##c##r##2_r_out_dft),     \
              KERNEL(qor_dft_ry4_##c##c##r##2_c_dft), KERNEL(qor_dft_ry4_##r##r##c##2_nd_out_par), KERNEL(qor_dft_ry4_##r##r##c##1_nd_out_par),      \
              KERNEL(qor_dft_ry4_##c##c##r##2_nd_out_par), KERNEL(qor_dft_ry4_##c##c##r##1_nd_out_par), sizeof(R),                          \
              {&dft_descriptor::kernel_##r##_fwd, &dft_descriptor::kernel_##r##_bwd}, {&dft_descriptor::kernel_##c##_fwd, &dft_descriptor::kernel_##c##_bwd}}

// One packed plane: rows, then columns, two of which are real; backwards the columns first. These leave the halves of
// rows that have room for their reals only in PERM order.
int32_t packed_plane(const real_pieces& run, const dft_descriptor* root, char* in, char* out, void* work, int back) {
  const int64_t size = run.size, n0 = root->length;
  dft_descriptor plane = *root, column = *root->next_node;
  plane.next_node = &column;
  if (in == out) plane.output_stride = plane.input_stride, column.output_stride = column.input_stride;
  const int64_t row_in = column.input_stride, row_out = column.output_stride;

  const auto rows = [&](int64_t begin, int64_t count, void* own) {
    char* const to = out + begin * row_out * size;
    int32_t done;
    if (back) return run.packed_rows(to, &plane.output_stride, &row_out, &count, plane.*run.real[1], &plane, &done, own), done;
    dft_descriptor row = plane;
    row.internal_rank = 1, row.input_distance = row_in, row.output_distance = row_out;
    return in == out ? run.packed[0](&row, to, count, own) : run.packed_out[0](&row, in + begin * row_in * size, to, count, own);
  };
  if (!back) {
    if (const int32_t status = in_shares(root, column.length, alone, rows)) return status;
    in = out, plane.input_stride = plane.output_stride, column.input_stride = row_out;
  }

  struct places { int64_t first, nyquist; };
  const auto places_of = [n0](int32_t format) { return format == dft_ccs ? places{2, n0} : format == dft_pack ? places{1, n0 - 1} : places{n0 % 2 ? 1 : 2, 1}; };
  const places from = places_of(root->packed_format), to = places_of(in == out || root->packed_format != dft_ccs ? root->packed_format : int32_t(dft_perm));
  dft_descriptor vector = column;                    // that node as a transform of its own
  vector.internal_rank = 1;
  for (const bool nyquist : {false, true}) {
    if (nyquist && n0 % 2) break;
    char *const a = in + nyquist * from.nyquist * plane.input_stride * size, *const b = out + nyquist * to.nyquist * plane.output_stride * size;
    if (const int32_t status = in == out ? run.packed[back](&vector, a, 1, work) : run.packed_out[back](&vector, a, b, 1, work)) return status;
  }
  const int32_t status = in_shares(root, (n0 - 1) / 2, neighbours, [&](int64_t begin, int64_t count, void* own) {
    int32_t done;
    run.packed_columns(in + (from.first + 2 * begin) * plane.input_stride * size, out + (to.first + 2 * begin) * plane.output_stride * size, &count,
                       column.*run.complex[back], &plane, &done, own);
    return done;
  });
  return status || !back ? status : in_shares(root, column.length, alone, rows);
}

int32_t compute_packed(const real_pieces& run, dft_descriptor* root, void* in_array, void* out_array, void* work, int back) {
  char *const in = static_cast<char*>(in_array), *const out = static_cast<char*>(out_array);
  const auto some = [&](int64_t begin, int64_t count, void* own) {
    char* from = in + begin * root->input_distance * run.size;
    return out ? run.packed_out[back](root, from, out + begin * root->output_distance * run.size, count, own) : run.packed[back](root, from, count, own);
  };
  if (root->number_of_transforms > 1) return in_shares(root, root->number_of_transforms, alone, some);
  return root->internal_rank == 2 && root->next_node->length > 1 ? packed_plane(run, root, in, out ? out : in, work, back) : some(0, 1, work);
}

int32_t forward_real(const real_pieces& run, dft_descriptor* root, char* in, char* out) {
  dft_descriptor* const next = root->next_node;
  const int64_t size = run.size, half = root->ce_length;
  dft_descriptor* last = next;
  while (last->next_node) last = last->next_node;
  if (last == next) {
    const int32_t status = in_shares(root, next->length, alone, [&](int64_t begin, int64_t count, void* own) {
      int32_t done;
      run.forward_rows(in + begin * next->input_stride * size, out + begin * next->output_stride * 2 * size, &root->input_stride, &next->input_stride,
                       &root->output_stride, &next->output_stride, &count, root->*run.real[0], root, &done, own);
      return done;
    });
    return status ? status : in_shares(root, half, neighbours, [&](int64_t begin, int64_t count, void* own) {
      int32_t done;
      run.forward_columns(out + begin * root->output_stride * 2 * size, &root->output_stride, &next->output_stride, &count, next->*run.complex[0], root, &done, own);
      return done;
    });
  }
  int32_t status = in_shares(root, last->length, alone, [&](int64_t begin, int64_t count, void* own) {
    return run.forward_planes(in + begin * last->input_stride * size, out + begin * last->output_stride * 2 * size, &count, nullptr, nullptr, root, own);
  });
  dft_descriptor* node = next->next_node;
  for (int64_t d = 2; d < root->internal_rank && !status; ++d, node = node->next_node) {
    const dft_descriptor* split = node == last ? last->prev_node : last;
    status = in_shares(root, split->length, alone, [&](int64_t begin, int64_t count, void* own) {
      return run.forward_axis(out + begin * split->output_stride * 2 * size, &count, &d, root, node->*run.complex[0], node, own);
    });
  }
  return status;
}

// A plane backwards: its first and Nyquist columns are real transforms, the others complex ones, then come the rows.
int32_t backward_plane(const real_pieces& run, dft_descriptor* root, char* in, char* out, void* work) {
  dft_descriptor* const next = root->next_node;
  const int64_t size = run.size, n0 = root->length;
  const bool in_place = root->placement == dft_in_place;
  dft_descriptor column = *next;                     // that node as a transform of its own
  column.internal_rank = 1;
  for (const bool nyquist : {false, true}) {
    if (nyquist && n0 % 2) break;
    const int64_t from = nyquist ? n0 / 2 : 0, to = !nyquist ? 0 : in_place ? n0 : 1;
    if (const int32_t status = run.all_out[1](&column, in + from * root->input_stride * 2 * size, out + to * root->output_stride * size, 1, work)) return status;
  }
  const int64_t first = in_place || n0 % 2 == 0 ? 2 : 1;
  const int32_t status = in_shares(root, (n0 - 1) / 2, neighbours, [&](int64_t begin, int64_t count, void* own) {
    int32_t done;
    run.backward_columns(in + (1 + begin) * root->input_stride * 2 * size, out + (first + 2 * begin) * root->output_stride * size, &count, next->*run.complex[1], root, &done, own);
    return done;
  });
  return status ? status : in_shares(root, next->length, alone, [&](int64_t begin, int64_t count, void* own) {
    int32_t done;
    run.backward_rows(out + begin * next->output_stride * size, &root->output_stride, &next->output_stride, &count, root->*run.real[1], root, &done, own);
    return done;
  });
}

// More axes backwards: those above the second, then the planes. In between, the complex half has a dense array of its own,
// or stays where it is in place.
int32_t backward_real(const real_pieces& run, dft_descriptor* root, char* in, char* out) {
  constexpr int32_t most_axes = 7;
  const int32_t rank = root->internal_rank;
  const int64_t value = 2 * run.size;
  const bool in_place = root->placement == dft_in_place;
  char* const between = in_place ? in : static_cast<char*>(qor_serv_allocate(root->ce_total_count * value, 4096));
  if (!between) return dft_no_memory;
  dft_descriptor chain[most_axes];                   // reads its input where the last step has left it
  int64_t stride[most_axes], dense = 1;
  for (int32_t k = 0; k < rank; ++k, dense *= root->ce_length, root = root->next_node)
    chain[k] = *root, chain[k].next_node = k + 1 < rank ? chain + k + 1 : nullptr, stride[k] = in_place ? root->input_stride : dense;
  int32_t status = dft_ok;
  for (int64_t d = rank - 1; d >= 2 && !status; --d) {
    const int32_t split = d == rank - 1 ? rank - 2 : rank - 1;
    status = in_shares(chain, chain[split].length, alone, [&](int64_t begin, int64_t count, void* own) {
      return run.backward_axis(in + begin * chain[split].input_stride * value, between + begin * stride[split] * value, &count, &d, chain[d].*run.complex[1], chain, chain + d, own);
    });
    in = between;
    for (int32_t k = 0; k < rank; ++k) chain[k].input_stride = stride[k];
  }
  if (!status) status = in_shares(chain, chain[rank - 1].length, alone, [&](int64_t begin, int64_t count, void* own) {
    return run.backward_planes(between + begin * stride[rank - 1] * value, out + begin * chain[rank - 1].output_stride * run.size, &count, chain, nullptr, own);
  });
  if (!in_place) qor_serv_deallocate(between);
  return status;
}

// Complex halves. Where the rows of both sides don't coincide in place, one thread works from a copy.
int32_t compute_real(const real_pieces& run, dft_descriptor* root, void* in_array, void* out_array, void* work, int back) {
  char *const in = static_cast<char*>(in_array), *const out = static_cast<char*>(out_array);
  const bool in_place = root->placement == dft_in_place;
  const int64_t in_size = run.size * (back ? 2 : 1), out_size = run.size * (back ? 1 : 2), howmany = root->number_of_transforms;
  bool coincide = in == out && root->input_stride == 1 && root->output_stride == 1 && (howmany == 1 || root->input_distance * in_size == root->output_distance * out_size);
  for (const dft_descriptor* node = root->next_node; node; node = node->next_node) coincide &= node->input_stride * in_size == node->output_stride * out_size;
  const auto some = [&](int64_t begin, int64_t count, void* own) {
    return (in_place ? run.all : run.all_out)[back](root, in + begin * root->input_distance * in_size, out + begin * root->output_distance * out_size, count, own);
  };
  if (in_place && !coincide) return some(0, howmany, work);
  if (howmany > 1) return in_shares(root, howmany, alone, some);
  if (root->internal_rank == 1 || root->next_node->length == 1) return some(0, 1, work);
  if (!back) return forward_real(run, root, in, out);
  return root->internal_rank == 2 ? backward_plane(run, root, in, out, work) : backward_real(run, root, in, out);
}

}  // namespace

#define ENGINE(p, kind, rank) \
  int32_t qor_dft_commit_node_##p##_##kind##_##rank##_omp(dft_descriptor* root) { return commit(root, KERNEL(qor_dft_ry4_commit_descriptor_core_##p##_##kind##_##rank)); }
FOR_DFT_ENGINES(ENGINE)

#define COMPLEX_DRIVERS(p, T)                                                                                                                    \
  int32_t qor_dft_compute_forward_##p##_par(dft_descriptor** cell, void* data, void* work) { return compute_complex(PIECES(p, T), *cell, data, nullptr, work, 0); }      \
  int32_t qor_dft_compute_backward_##p##_par(dft_descriptor** cell, void* data, void* work) { return compute_complex(PIECES(p, T), *cell, data, nullptr, work, 1); }     \
  int32_t qor_dft_compute_forward_##p##_out_par(dft_descriptor** cell, void* in, void* out, void* work) { return compute_complex(PIECES(p, T), *cell, in, out, work, 0); } \
  int32_t qor_dft_compute_backward_##p##_out_par(dft_descriptor** cell, void* in, void* out, void* work) { return compute_complex(PIECES(p, T), *cell, in, out, work, 1); }
COMPLEX_DRIVERS(z, cdouble) COMPLEX_DRIVERS(c, cfloat)

#define PACKED_DRIVERS(p, q, R)                                                                                                                  \
  int32_t qor_dft_compute_forward_##p##_par(dft_descriptor** cell, void* data, void* work) { return compute_packed(REAL_PIECES(p, q, R), *cell, data, nullptr, work, 0); }      \
  int32_t qor_dft_compute_backward_##p##_par(dft_descriptor** cell, void* data, void* work) { return compute_packed(REAL_PIECES(p, q, R), *cell, data, nullptr, work, 1); }     \
  int32_t qor_dft_compute_forward_##p##_out_par(dft_descriptor** cell, void* in, void* out, void* work) { return compute_packed(REAL_PIECES(p, q, R), *cell, in, out, work, 0); } \
  int32_t qor_dft_compute_backward_##p##_out_par(dft_descriptor** cell, void* in, void* out, void* work) { return compute_packed(REAL_PIECES(p, q, R), *cell, in, out, work, 1); }
#define REAL_DRIVERS(p, q, R)                                                                                                                    \
  int32_t qor_dft_compute_forward_##p##q##_par(dft_descriptor** cell, void* in, void* out, void* work) { return compute_real(REAL_PIECES(p, q, R), *cell, in, out, work, 0); }      \
  int32_t qor_dft_compute_backward_##q##p##_par(dft_descriptor** cell, void* in, void* out, void* work) { return compute_real(REAL_PIECES(p, q, R), *cell, in, out, work, 1); }     \
  int32_t qor_dft_compute_forward_##p##q##_out_par(dft_descriptor** cell, void* in, void* out, void* work) { return compute_real(REAL_PIECES(p, q, R), *cell, in, out, work, 0); }  \
  int32_t qor_dft_compute_backward_##q##p##_out_par(dft_descriptor** cell, void* in, void* out, void* work) { return compute_real(REAL_PIECES(p, q, R), *cell, in, out, work, 1); }
PACKED_DRIVERS(d, z, double) PACKED_DRIVERS(s, c, float) REAL_DRIVERS(d, z, double) REAL_DRIVERS(s, c, float)

}  // namespace qor
