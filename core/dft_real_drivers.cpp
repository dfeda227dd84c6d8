// The DFT's threaded drivers of real transforms, whose spectra are packed or halves of complex values.
#include "dft_shares.h"
#include "kernels.h"

namespace qor {
namespace {

// The kernel library's routines for one real precision. Halves of complex values;
// packed ones are only split into transforms.
struct real_pieces {
  // In the arrays of two, index 0 is forward and 1 backward, which lets the drivers index them
  // with back. REAL_PIECES fills the struct by position, so the order of the fields has to match
  // it. The types come from the double routines, and the float ones must have the same signatures.
  decltype(&qor_dft_ry4_xdforward) packed[2];
  // The entries of all take an input and an output pointer although they serve in place
  // transforms, hence the type they share with the out variants.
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
  // Bytes of one real value. A complex value takes twice that, which is where the factors of 2 *
  // size below come from.
  int64_t size;
  // Members rather than kernels: the kernel itself is read from a descriptor node when a driver
  // calls, so one table serves all nodes.
  dft_node_kernel dft_descriptor::* real[2];
  dft_node_kernel dft_descriptor::* complex[2];
};
// clang-format off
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
// clang-format on

// One packed plane: rows, then columns, two of which are real; backwards the columns first. These leave the halves of
// rows that have room for their reals only in PERM order.
int32_t packed_plane(const real_pieces& run, const dft_descriptor* root, char* in, char* out, void* work, int back) {
  const int64_t size = run.size, n0 = root->length;
  // Strides are changed below, so the work is done on copies and root stays as committed. The copy
  // of the plane must point to the copy of the column, or a routine following the chain would see
  // the old strides.
  dft_descriptor plane = *root, column = *root->next_node;
  plane.next_node = &column;
  if (in == out) plane.output_stride = plane.input_stride, column.output_stride = column.input_stride;
  // These are the distances between rows, in reals. They are taken now because column.input_stride
  // is overwritten once the forward rows are done.
  const int64_t row_in = column.input_stride, row_out = column.output_stride;

  const auto rows = [&](int64_t begin, int64_t count, void* own) {
    char* const to = out + begin * row_out * size;
    // The kernel reports its status through done, so the comma returns it after the call.
    // Backwards the rows work within out, where the columns have already left their results.
    int32_t done;
    if (back)
      return run.packed_rows(to, &plane.output_stride, &row_out, &count, plane.*run.real[1], &plane, &done, own), done;
    // A share of rows is put as count transforms of one axis, spaced by the row distances. The
    // copy belongs to the share, so shares don't write to a common descriptor.
    dft_descriptor row = plane;
    row.internal_rank = 1, row.input_distance = row_in, row.output_distance = row_out;
    return in == out ? run.packed[0](&row, to, count, own)
                     : run.packed_out[0](&row, in + begin * row_in * size, to, count, own);
  };
  if (!back) {
    // All rows must be finished before a column is read, since a column crosses every row. From
    // then on the forward pass works within out, so the input pointer and strides are made those
    // of the output.
    if (const int32_t status = in_shares(root, column.length, alone, rows)) return status;
    in = out, plane.input_stride = plane.output_stride, column.input_stride = row_out;
  }

  // Positions in a row, counted in reals: the real part of the first complex pair, and the real
  // Nyquist value.
  struct places {
    int64_t first, nyquist;
  };
  // For n0 = 8, CCS gives {2, 8}, PACK {1, 7} and the last case {2, 1}. For n0 = 7 the last case
  // gives a first pair at 1, as an odd length has no Nyquist value to sit there.
  const auto places_of = [n0](int32_t format) {
    return format == dft_ccs ? places{2, n0} : format == dft_pack ? places{1, n0 - 1} : places{n0 % 2 ? 1 : 2, 1};
  };
  // Going forward, in is already out here, so both sides keep the descriptor's format. Backwards
  // into another array, CCS can't be kept: with n0 = 8 its Nyquist value would be at index 8, past
  // a row of 8 reals, so it goes to index 1.
  const places from = places_of(root->packed_format),
               to = places_of(in == out || root->packed_format != dft_ccs ? root->packed_format : int32_t(dft_perm));
  dft_descriptor vector = column;                    // that node as a transform of its own
  vector.internal_rank = 1, vector.bwd_input_perm = 0;
  // Column 0 and, for an even n0, the Nyquist column hold one real per row and are transformed one
  // by one with the caller's work. Multiplying by nyquist makes the offset 0 in the first round.
  for (const bool nyquist : {false, true}) {
    if (nyquist && n0 % 2) break;
    char *const a = in + nyquist * from.nyquist * plane.input_stride * size, *const b = out + nyquist * to.nyquist *
                                                                                                  plane.output_stride *
                                                                                                  size;
    if (const int32_t status =
            in == out ? run.packed[back](&vector, a, 1, work) : run.packed_out[back](&vector, a, b, 1, work))
      return status;
  }
  // The rest are (n0 - 1) / 2 complex columns: 3 for n0 = 8 or 7, and none for n0 = 2. A pair
  // takes two neighbouring places, so pair begin starts at first + 2 * begin.
  const int32_t status = in_shares(root, (n0 - 1) / 2, neighbours, [&](int64_t begin, int64_t count, void* own) {
    int32_t done;
    run.packed_columns(in + (from.first + 2 * begin) * plane.input_stride * size,
        out + (to.first + 2 * begin) * plane.output_stride * size, &count, column.*run.complex[back], &plane, &done,
        own);
    return done;
  });
  // Backwards the rows come last and need every column, so they start after the shares above have
  // returned without error.
  return status || !back ? status : in_shares(root, column.length, alone, rows);
}

int32_t compute_packed(
    const real_pieces& run, dft_descriptor* root, void* in_array, void* out_array, void* work, int back) {
  char *const in = static_cast<char*>(in_array), *const out = static_cast<char*>(out_array);
  // The distances between transforms count reals on both sides, because a packed spectrum is
  // stored as reals. A null out selects the in place routines.
  const auto some = [&](int64_t begin, int64_t count, void* own) {
    char* from = in + begin * root->input_distance * run.size;
    return out ? run.packed_out[back](root, from, out + begin * root->output_distance * run.size, count, own)
               : run.packed[back](root, from, count, own);
  };
  if (root->number_of_transforms > 1) return in_shares(root, root->number_of_transforms, side_by_side(root), some);
  // A null out isn't over_input, so the in place entry points can still split a plane, while an
  // out that equals in is left to one call.
  const bool plane = root->internal_rank == 2 && root->next_node->length > 1,
             over_input = in == out;   // that one thread keeps in order
  // packed_plane tells in place work by equal pointers, so a null out is replaced by in.
  return plane && !over_input ? packed_plane(run, root, in, out ? out : in, work, back) : some(0, 1, work);
}

// Needs at least two axes, which compute_real sees to. The input is stepped in reals and the
// output in complex values. After the first step everything happens within out.
int32_t forward_real(const real_pieces& run, dft_descriptor* root, char* in, char* out) {
  dft_descriptor* const next = root->next_node;
  const int64_t size = run.size, half = root->ce_length;
  dft_descriptor* last = next;
  while (last->next_node) last = last->next_node;
  // With two axes, the rows turn real values into complex halves, then the half columns are
  // transformed in place as plain complex ones. The second step needs all rows, so it waits for
  // the first.
  if (last == next) {
    const int32_t status = in_shares(root, next->length, alone, [&](int64_t begin, int64_t count, void* own) {
      int32_t done;
      run.forward_rows(in + begin * next->input_stride * size, out + begin * next->output_stride * 2 * size,
          &root->input_stride, &next->input_stride, &root->output_stride, &next->output_stride, &count,
          root->*run.real[0], root, &done, own);
      return done;
    });
    return status ? status : in_shares(root, half, neighbours, [&](int64_t begin, int64_t count, void* own) {
      int32_t done;
      run.forward_columns(out + begin * root->output_stride * 2 * size, &root->output_stride, &next->output_stride,
          &count, next->*run.complex[0], root, &done, own);
      return done;
    });
  }
  // With more axes, the last one is divided into shares and forward_planes deals with the first
  // two axes of each. The loop below then takes the axes from index 2 on.
  int32_t status = in_shares(root, last->length, alone, [&](int64_t begin, int64_t count, void* own) {
    return run.forward_planes(in + begin * last->input_stride * size, out + begin * last->output_stride * 2 * size,
        &count, nullptr, nullptr, root, own);
  });
  dft_descriptor* node = next->next_node;
  for (int64_t d = 2; d < root->internal_rank && !status; ++d, node = node->next_node) {
    // The axis being transformed can't be the one divided, as a share would hold just a piece of
    // each vector. With four axes, d = 2 is split along axis 3 and d = 3 along axis 2.
    const dft_descriptor* split = node == last ? last->prev_node : last;
    status = in_shares(root, split->length, alone, [&](int64_t begin, int64_t count, void* own) {
      return run.forward_axis(
          out + begin * split->output_stride * 2 * size, &count, &d, root, node->*run.complex[0], node, own);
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
  column.internal_rank = 1, column.bwd_input_perm = 0;
  for (const bool nyquist : {false, true}) {
    if (nyquist && n0 % 2) break;
    // For n0 = 8 the Nyquist column is complex column 4. In place it stays there, at real index 8;
    // otherwise it goes to index 1, beside column 0, so that a row fits in 8 reals.
    const int64_t from = nyquist ? n0 / 2 : 0, to = !nyquist ? 0 : in_place ? n0 : 1;
    if (const int32_t status = run.all_out[1](
            &column, in + from * root->input_stride * 2 * size, out + to * root->output_stride * size, 1, work))
      return status;
  }
  // The first pair goes to index 2 in place, where it already is, or behind the two real columns
  // of an even n0. With an odd n0 and another array, column 0 alone is in front, so it goes to 1.
  const int64_t first = in_place || n0 % 2 == 0 ? 2 : 1;
  const int32_t status = in_shares(root, (n0 - 1) / 2, neighbours, [&](int64_t begin, int64_t count, void* own) {
    int32_t done;
    // Column 0 is done, hence the 1 + begin. For n0 = 8 into another array, begin = 2 reads
    // complex column 3 and writes reals 6 and 7, the end of the row.
    run.backward_columns(in + (1 + begin) * root->input_stride * 2 * size,
        out + (first + 2 * begin) * root->output_stride * size, &count, next->*run.complex[1], root, &done, own);
    return done;
  });
  // The rows are turned into reals within out, once all columns are there.
  return status ? status : in_shares(root, next->length, alone, [&](int64_t begin, int64_t count, void* own) {
    int32_t done;
    run.backward_rows(out + begin * next->output_stride * size, &root->output_stride, &next->output_stride, &count,
        root->*run.real[1], root, &done, own);
    return done;
  });
}

// More axes backwards: those above the second, then the planes. In between, the complex half has a dense array of its
// own, or stays where it is in place.
int32_t backward_real(const real_pieces& run, dft_descriptor* root, char* in, char* out) {
  // Bounds the two arrays below, so the rank must not exceed 7.
  constexpr int32_t most_axes = 7;
  const int32_t rank = root->internal_rank;
  const int64_t value = 2 * run.size;
  const bool in_place = root->placement == dft_in_place;
  char* const between = in_place ? in : static_cast<char*>(qor_serv_allocate(root->ce_total_count * value, 4096));
  if (!between) return dft_no_memory;
  dft_descriptor chain[most_axes];                   // reads its input where the last step has left it
  int64_t stride[most_axes], dense = 1;
  // The dense strides are running products: ce_length values of 5, 4 and 3 give 1, 5 and 20. The
  // loop moves root along the chain and past its end, so the code after it uses chain instead.
  for (int32_t k = 0; k < rank; ++k, dense *= root->ce_length, root = root->next_node)
    chain[k] = *root, chain[k].next_node = k + 1 < rank ? chain + k + 1 : nullptr,
    stride[k] = in_place ? root->input_stride : dense;
  int32_t status = dft_ok;
  for (int64_t d = rank - 1; d >= 2 && !status; --d) {
    // As in the forward direction, the split axis differs from the transformed one: with three
    // axes d = 2 is split along axis 1, with four d = 3 along axis 2 and d = 2 along axis 3.
    const int32_t split = d == rank - 1 ? rank - 2 : rank - 1;
    status = in_shares(chain, chain[split].length, alone, [&](int64_t begin, int64_t count, void* own) {
      // The first round reads the caller's input with its own strides and writes between with the
      // dense ones; later rounds read and write between. Out of place, these steps therefore don't
      // write to the input.
      return run.backward_axis(in + begin * chain[split].input_stride * value, between + begin * stride[split] * value,
          &count, &d, chain[d].*run.complex[1], chain, chain + d, own);
    });
    in = between;
    // Done after the shares have returned, since they read these strides. From here on the chain
    // describes between, for the next axis and for the planes.
    for (int32_t k = 0; k < rank; ++k) chain[k].input_stride = stride[k];
  }
  // The planes come last because they turn the complex half into reals, so out is stepped in reals
  // while between is stepped in complex values.
  if (!status)
    status = in_shares(chain, chain[rank - 1].length, alone, [&](int64_t begin, int64_t count, void* own) {
      return run.backward_planes(between + begin * stride[rank - 1] * value,
          out + begin * chain[rank - 1].output_stride * run.size, &count, chain, nullptr, own);
    });
  // There is no return between the allocation and this line, so a failed step frees the array too.
  // In place it is the caller's and is left alone.
  if (!in_place) qor_serv_deallocate(between);
  return status;
}

// Complex halves. Where the rows of both sides don't coincide in place, one thread works from a copy.
int32_t compute_real(
    const real_pieces& run, dft_descriptor* root, void* in_array, void* out_array, void* work, int back) {
  char *const in = static_cast<char*>(in_array), *const out = static_cast<char*>(out_array);
  const bool in_place = root->placement == dft_in_place;
  // The complex side changes with the direction: for double, forward reads 8 bytes a value and
  // writes 16, and backward the reverse.
  const int64_t in_size = run.size * (back ? 2 : 1), out_size = run.size * (back ? 1 : 2),
                howmany = root->number_of_transforms;
  // Compared in bytes, as the two sides count different values. For double forward, rows 10 reals
  // apart and rows 5 complex values apart are both 80 bytes and coincide.
  bool coincide = in == out && root->input_stride == 1 && root->output_stride == 1 &&
                  (howmany == 1 || root->input_distance * in_size == root->output_distance * out_size);
  for (const dft_descriptor* node = root->next_node; node; node = node->next_node)
    coincide &= node->input_stride * in_size == node->output_stride * out_size;
  const auto some = [&](int64_t begin, int64_t count, void* own) {
    return (in_place ? run.all : run.all_out)[back](
        root, in + begin * root->input_distance * in_size, out + begin * root->output_distance * out_size, count, own);
  };
  // This must precede any split: where rows don't coincide, one share could overwrite input that
  // another has yet to read. The in place paths below rely on equal row positions.
  if (in_place && !coincide) return some(0, howmany, work);
  // Several transforms are shared out whole, and a single one is split along its axes further
  // down.
  if (howmany > 1) return in_shares(root, howmany, side_by_side(root), some);
  // The rank is tested first because next_node is read just for more than one axis. A second axis
  // of length 1 leaves no rows to divide.
  if (root->internal_rank == 1 || root->next_node->length == 1) return some(0, 1, work);
  if (!back) return forward_real(run, root, in, out);
  // backward_plane takes the caller's work for its one or two real columns; the shares bring their
  // own.
  return root->internal_rank == 2 ? backward_plane(run, root, in, out, work) : backward_real(run, root, in, out);
}

}  // namespace

// The in place entry points pass a null out, which is how compute_packed tells them apart. The
// descriptor arrives through a pointer to its pointer.
#define PACKED_DRIVERS(p, q, R)                                                                            \
  int32_t qor_dft_compute_forward_##p##_par(dft_descriptor** cell, void* data, void* work) {               \
    return compute_packed(REAL_PIECES(p, q, R), *cell, data, nullptr, work, 0);                            \
  }                                                                                                        \
  int32_t qor_dft_compute_backward_##p##_par(dft_descriptor** cell, void* data, void* work) {              \
    return compute_packed(REAL_PIECES(p, q, R), *cell, data, nullptr, work, 1);                            \
  }                                                                                                        \
  int32_t qor_dft_compute_forward_##p##_out_par(dft_descriptor** cell, void* in, void* out, void* work) {  \
    return compute_packed(REAL_PIECES(p, q, R), *cell, in, out, work, 0);                                  \
  }                                                                                                        \
  int32_t qor_dft_compute_backward_##p##_out_par(dft_descriptor** cell, void* in, void* out, void* work) { \
    return compute_packed(REAL_PIECES(p, q, R), *cell, in, out, work, 1);                                  \
  }
// The _par and _out_par bodies are the same: compute_real goes by the descriptor's placement, not
// by the entry point called. Backward names have the letters swapped, as the complex side is then
// the input.
#define REAL_DRIVERS(p, q, R)                                                                                 \
  int32_t qor_dft_compute_forward_##p##q##_par(dft_descriptor** cell, void* in, void* out, void* work) {      \
    return compute_real(REAL_PIECES(p, q, R), *cell, in, out, work, 0);                                       \
  }                                                                                                           \
  int32_t qor_dft_compute_backward_##q##p##_par(dft_descriptor** cell, void* in, void* out, void* work) {     \
    return compute_real(REAL_PIECES(p, q, R), *cell, in, out, work, 1);                                       \
  }                                                                                                           \
  int32_t qor_dft_compute_forward_##p##q##_out_par(dft_descriptor** cell, void* in, void* out, void* work) {  \
    return compute_real(REAL_PIECES(p, q, R), *cell, in, out, work, 0);                                       \
  }                                                                                                           \
  int32_t qor_dft_compute_backward_##q##p##_out_par(dft_descriptor** cell, void* in, void* out, void* work) { \
    return compute_real(REAL_PIECES(p, q, R), *cell, in, out, work, 1);                                       \
  }
// clang-format off
PACKED_DRIVERS(d, z, double) PACKED_DRIVERS(s, c, float) REAL_DRIVERS(d, z, double) REAL_DRIVERS(s, c, float)

}  // namespace qor
