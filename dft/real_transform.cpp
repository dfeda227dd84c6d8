// Real transforms of any rank. Rows along the first axis turn reals into the non-redundant half of a spectrum and
// back; the other axes are complex transforms of that half. Its first column and, for an even length, the Nyquist
// column hold the spectrum of real data again.
#include <algorithm>

#include "axes.h"
#include "fft/packed_spectrum.h"
#include "qor_dft_compute.h"

namespace qor::dft {
namespace {

template<class R> using complex_of = complex_value<R>;

// Complex columns of an array whose rows lie `row` apart: the parts of a value are neighbours along the first axis.
template<class R> lines<parted<R>> columns_of(R* at, int64_t length, int64_t stride, int64_t row) {
  // The two parts of a value stand `stride` apart, the next value of the column one `row` on, and
  // the next column two strides over, since a column takes two reals of each row.
  return {at, stride, length, row, 2 * stride};
}
template<class R> lines<complex_of<R>> columns_of(complex_of<R>* at, int64_t length, int64_t stride, int64_t row) {
  return {at, length, row, stride};
}

// Binds the node's real kernel to its node and work buffer, so that it can be called with just two
// addresses. The kernel is looked up here, which means the node must have been given its kernels
// before.
template<class R> auto real_call(dft_descriptor* node, direction way, void* work) {
  return kernel_call(slots<R>::real_kernel(node, way), node, work);
}
template<class R> auto complex_call(dft_descriptor* node, direction way, void* work) {
  return kernel_call(slots<R>::complex_kernel(node, way), node, work);
}

// Brings a vector in CCS order to the PERM order that the kernel reads.
template<class R, class Kernel> auto from_ccs(const Kernel& kernel, int64_t n, R* perm) {
  // The reordered vector goes to `perm`, and this step leaves `from` as it was. `perm` needs room
  // for n reals, must outlive the returned callable and holds one vector at a time, so calls that
  // share it can't overlap.
  return [=](void* from, void* to) {
    copy_spectrum(packed_spectrum(static_cast<const R*>(from), n, dft_ccs), packed_spectrum(perm, n, dft_perm));
    return kernel(perm, to);
  };
}

struct plane_strides {
  int64_t in_a, in_b, out_a, out_b;
};

// Rows for both passes over a plane: the first axis, the real columns of the second one, and its complex ones.
template<class R> int64_t plane_bytes(int64_t n0, int64_t n1, const plane_strides& s) {
  // The passes run one after another and share one buffer, so the largest need decides. Unit
  // strides on both sides need no rows for the first axis. 2 * bins_of(n) reals are enough for a
  // row in complex form: 10 for n = 8, where the input has only 8.
  return std::max({s.in_a == 1 && s.out_a == 1 ? 0 : rows_bytes<R>(2 * bins_of(n0), n1),
      rows_bytes<R>(2 * bins_of(n1), 1), rows_bytes<complex_of<R>>(n1, bins_of(n0))});
}

template<class R>
int32_t forward_packed(R* in, R* out, const plane_strides& s, dft_descriptor* root, void* rows, void* work) {
  dft_descriptor* const next = root->next_node;
  const int64_t n0 = root->length, n1 = next->length;
  const packed_places row = places_of(root->packed_format, n0), column = places_of(root->packed_format, n1);
  int32_t status = run_lines<R, R>(
      {in, n0, s.in_a, s.in_b}, {out, row.length, s.out_a, s.out_b}, n1, rows, real_call<R>(root, forward, work));
  if (status || n1 == 1) return status;
  // Bin 0 of a real row has no imaginary part, nor has bin n0 / 2 of an even length, so each of
  // these columns is a real vector. For n0 = 8 both are done, for n0 = 7 the loop ends before the
  // second.
  for (const bool nyquist : {false, true}) {
    if (nyquist && n0 % 2) break;
    R* at = out + (nyquist ? row.middle : 0) * s.out_a;
    if ((status = run_lines<R, R>(
             {at, n1, s.out_b, 0}, {at, column.length, s.out_b, 0}, 1, rows, real_call<R>(next, forward, work))))
      return status;
  }
  // What is left are (n0 - 1) / 2 columns of pairs: bins 1 to 3 for n0 = 8 and for n0 = 7 alike.
  const auto middle = columns_of(out + row.pairs * s.out_a, n1, s.out_a, s.out_b);
  return run_lines(middle, middle, (n0 - 1) / 2, rows, complex_call<R>(next, forward, work));
}

template<class R>
int32_t forward_complex(
    R* in, complex_of<R>* out, const plane_strides& s, dft_descriptor* root, void* rows, void* work) {
  using T = complex_of<R>;
  dft_descriptor* const next = root->next_node;
  const int64_t half = bins_of(root->length), n1 = next->length;
  const int32_t status = run_lines<R, T>(
      {in, root->length, s.in_a, s.in_b}, {out, half, s.out_a, s.out_b}, n1, rows, real_call<R>(root, forward, work));
  if (status || n1 == 1) return status;
  // Complex storage keeps both parts of every bin, so the two real columns need no case of their
  // own: all bins_of(n0) columns, 5 for n0 = 8, take the complex kernel in place.
  const lines<T> all{out, n1, s.out_b, s.out_a};
  return run_lines(all, all, half, rows, complex_call<R>(next, forward, work));
}

// In: R for a packed half, the complex type for one of complex values.
template<class R, class In>
int32_t backward_plane(In* in, R* out, const plane_strides& s, dft_descriptor* root, void* rows, void* work) {
  constexpr bool packed = std::is_same_v<In, R>;
  dft_descriptor* const next = root->next_node;
  const int64_t n0 = root->length, n1 = next->length;
  const int32_t format = packed ? root->packed_format : int32_t(dft_ccs);
  const packed_places row = places_of(format, n0), column = places_of(format, n1);
  const int64_t row_values = packed ? row.length : bins_of(n0), column_values = packed ? column.length : bins_of(n1);
  // The input comes in `format`, but the kernel may read another order. Then each vector goes
  // through `scratch`, which has to fit either axis: it takes a row when there is just one, and
  // columns otherwise.
  const bool as_perm = format_read_by(root) != format;
  const work_area scratch(as_perm ? std::max(n0, n1) * int64_t(sizeof(R)) : 0);
  if (scratch.missing) return dft_no_memory;
  const auto run_one = [&](const lines<In>& from, const lines<R>& to, dft_descriptor* node) {
    const auto kernel = real_call<R>(node, backward, work);
    return as_perm ? run_lines(from, to, 1, rows, from_ccs(kernel, node->length, scratch.get<R>()))
                   : run_lines(from, to, 1, rows, kernel);
  };
  if (n1 == 1) return run_one({in, row_values, s.in_a, s.in_b}, {out, n0, s.out_a, s.out_b}, root);

  // The half spectrum waits in the output, or where its rows are too long for that in the input: a dense copy then.
  const packed_places between = as_perm ? places_of(dft_perm, n0) : row;
  const bool stays = !packed && !as_perm && static_cast<void*>(in) != static_cast<void*>(out);
  R* const half = stays ? reinterpret_cast<R*>(in) : out;
  // Strides of the half count reals: a row pitch of 5 complex values in the input is one of 10
  // here.
  const int64_t half_a = stays ? 1 : s.out_a, half_b = stays ? 2 * s.in_b : s.out_b;
  for (const bool nyquist : {false, true}) {
    if (nyquist && n0 % 2) break;
    In* from = in + (!nyquist ? 0 : packed ? row.middle : n0 / 2) * s.in_a;
    R* to = half + (nyquist ? between.middle : 0) * half_a;
    if (const int32_t status = run_one({from, column_values, s.in_b, 0}, {to, n1, half_b, 0}, next)) return status;
  }
  // Complex pairs begin at bin 1, since bin 0 has been dealt with above. All columns must be back
  // before the rows are, for a row takes a value from every column.
  const int32_t status = run_lines(columns_of(in + (packed ? row.pairs : 1) * s.in_a, n1, s.in_a, s.in_b),
      columns_of(half + between.pairs * half_a, n1, half_a, half_b), (n0 - 1) / 2, rows,
      complex_call<R>(next, backward, work));
  return status ? status
                : run_lines<R, R>({half, between.length, half_a, half_b}, {out, n0, s.out_a, s.out_b}, n1, rows,
                      real_call<R>(root, backward, work));
}

// ---- whole transforms with a complex half, of any rank

axes with_half(axes a, const dft_descriptor* root) {
  // Only the length changes, to 5 for a root of 8. Strides stay as they are, each counted in the
  // elements of the array it belongs to.
  a.at[0].length = bins_of(root->length);
  return a;
}
// Strides of an array without gaps.
axes packed_densely(axes a, int64_t axis::* strides) {
  int64_t stride = 1;
  // Lengths 5, 4, 3 get strides 1, 5, 20. The first axis runs fastest, and the strides of the
  // other side are kept.
  for (int k = 0; k < a.rank; ++k) a.at[k].*strides = stride, stride *= a.at[k].length;
  return a;
}
int64_t values_in(const axes& a) {
  int64_t n = 1;
  for (int k = 0; k < a.rank; ++k) n *= a.at[k].length;
  return n;
}
plane_strides strides_of(const axes& a) { return {a.at[0].in, a.at[1].in, a.at[0].out, a.at[1].out}; }

// The planes of the two fastest axes, for every index of the others.
template<class R>
int32_t forward_planes(R* in, complex_of<R>* out, const axes& a, dft_descriptor* root, void* rows, void* work) {
  // Axes from the third on are walked with one offset for each side: i counts reals of `in`, o
  // complex values of `out`. The row buffer serves the planes in turn.
  return for_each_index(a, 2, a.rank, -1,
      [&](int64_t i, int64_t o) { return forward_complex(in + i, out + o, strides_of(a), root, rows, work); });
}
template<class R>
int32_t backward_planes(complex_of<R>* in, R* out, const axes& a, dft_descriptor* root, void* rows, void* work) {
  return for_each_index(a, 2, a.rank, -1,
      [&](int64_t i, int64_t o) { return backward_plane(in + i, out + o, strides_of(a), root, rows, work); });
}

// One transform by planes, or `together` ones whose elements are interleaved: these have rows, and then columns.
template<class R>
int32_t forward_any(R* in, complex_of<R>* out, const axes& a, bool planes, int64_t together, dft_descriptor* root,
    void* rows, void* work) {
  // After the rows, input and output are both `out`, so both sides get its strides.
  const axes half = on_one_array(with_half(a, root), &axis::out);
  dft_descriptor* const next = root->next_node;
  if (planes) {
    const int32_t status = forward_planes(in, out, a, root, rows, work);
    // The planes have done two axes, so the third node continues. Interleaved transforms come with
    // an axis of their own in front, which makes the second node's axis the third one in the call
    // below. Either way the work goes on at the third axis of what is passed.
    return status ? status : transform_further(out, half, next->next_node, forward, rows, work);
  }
  const int32_t status = for_each_index(a, 1, a.rank, -1, [&](int64_t i, int64_t o) {
    return run_lines<R, complex_of<R>>({in + i, root->length, a.at[0].in, 1},
        {out + o, half.at[0].length, a.at[0].out, 1}, together, rows, real_call<R>(root, forward, work));
  });
  return status ? status : transform_further(out, interleaved(half, together), next, forward, rows, work);
}

// `spare`: the input may be overwritten. Otherwise the axes beyond the second go through an array of their own.
template<class R>
int32_t backward_any(complex_of<R>* in, R* out, const axes& a, bool planes, int64_t together, bool spare,
    dft_descriptor* root, void* rows, void* work) {
  using T = complex_of<R>;
  // Works from the slowest axis down, the reverse of forward_any. `half` has the strides of the
  // caller's input, `between` those of the array that the passes work in. The output strides of
  // `between` remain those of `out`, as only its input side is packed.
  const axes half = planes ? with_half(a, root) : interleaved(with_half(a, root), together),
             between = spare || half.rank < 3 ? half : packed_densely(half, &axis::in);
  const work_area own(spare || half.rank < 3 ? 0 : values_in(half) * int64_t(sizeof(T)));
  if (own.missing) return dft_no_memory;
  // A work area of zero bytes gives null, and then the passes work in `in` itself. Below three
  // axes the loop doesn't run and nothing would bring the data over, so no array is taken.
  T* const middle = own.get<T>() ? own.get<T>() : in;

  dft_descriptor* nodes[most_axes + 1] = {root, root};  // of the axes of `half`
  // For interleaved transforms axis 0 counts the transforms and axis 1 belongs to the root, hence
  // one entry more than there are axes, and a start at 2. By planes, nodes[1] is already the
  // root's successor.
  for (int k = planes ? 1 : 2; k < half.rank; ++k) nodes[k] = nodes[k - 1]->next_node;
  T* from = in;
  for (int d = half.rank - 1; d >= 2; --d) {
    axes step = on_one_array(between, &axis::in);
    // Only the first pass reads the caller's layout. It moves the data into `middle`, where later
    // passes find them. Without a separate array `from` equals `middle` from the start, and no
    // stride is replaced.
    if (from != middle)
      for (int k = 0; k < half.rank; ++k) step.at[k].in = half.at[k].in;
    if (const int32_t status =
            transform_along(from, middle, step, d, slots<R>::complex_kernel(nodes[d], backward), nodes[d], rows, work))
      return status;
    from = middle;
  }
  if (planes) return backward_planes(middle, out, between, root, rows, work);
  // Room for one vector in PERM order, or nothing: the null of an empty area selects the kernel
  // without conversion below.
  const work_area perm(format_read_by(root) == dft_perm ? root->length * int64_t(sizeof(R)) : 0);
  if (perm.missing) return dft_no_memory;
  return for_each_index(between, 2, between.rank, -1, [&](int64_t i, int64_t o) {
    const lines<T> halves{middle + i, half.at[1].length, between.at[1].in, 1};
    const lines<R> reals{out + o, root->length, between.at[1].out, 1};
    const auto kernel = real_call<R>(root, backward, work);
    return perm.get() ? run_lines(halves, reals, together, rows, from_ccs(kernel, root->length, perm.get<R>()))
                      : run_lines(halves, reals, together, rows, kernel);
  });
}

// So many at a time: those that are adjacent on both sides by whole cache lines.
template<class R> int64_t taken_together(int64_t howmany, int64_t in_distance, int64_t out_distance) {
  const bool adjacent = howmany > 1 && in_distance == 1 && out_distance == 1;
  // As many as fill bytes_together: single precision takes twice as many as double, its complex
  // values having 8 bytes in place of 16. A result of 1 makes the callers work by planes.
  return adjacent ? bytes_together / int64_t(sizeof(complex_of<R>)) : 1;
}
template<class R> int64_t any_bytes(const axes& a, const dft_descriptor* root, int64_t together = 1) {
  // The stages share one buffer, so the largest need decides: planes and further axes for one
  // transform at a time, real rows and interleaved columns for several.
  const axes half = with_half(a, root);
  return together == 1
             ? std::max(plane_bytes<R>(root->length, a.at[1].length, strides_of(a)), rows_bytes<complex_of<R>>(half))
             : std::max(rows_bytes<R>(2 * half.at[0].length), rows_bytes<complex_of<R>>(interleaved(half, together)));
}

template<class R>
int32_t forward_batch(
    dft_descriptor* root, R* in, complex_of<R>* out, const axes& a, int64_t in_distance, int64_t howmany, void* work) {
  // The input's distance is an argument, since a dense copy has one of its own, while the output
  // is laid out as the root says.
  const int64_t out_distance = root->output_distance, together = taken_together<R>(howmany, in_distance, out_distance);
  if (a.rank == 1)
    return run_lines<R, complex_of<R>>({in, root->length, a.at[0].in, in_distance},
        {out, bins_of(root->length), a.at[0].out, out_distance}, howmany, real_call<R>(root, forward, work));
  const work_area buffer(std::max(any_bytes<R>(a, root), any_bytes<R>(a, root, together)));
  if (buffer.missing) return dft_no_memory;
  // With 10 transforms, 4 at a time, the blocks have 4, 4 and 2. A short last block stays
  // interleaved, because `together` decides the way of working and not the size of the block.
  for (int64_t t = 0; t < howmany; t += together)
    if (const int32_t status = forward_any(in + t * in_distance, out + t * out_distance, a, together == 1,
            std::min(together, howmany - t), root, buffer.get(), work))
      return status;
  return dft_ok;
}

template<class R>
int32_t backward_batch(dft_descriptor* root, complex_of<R>* in, R* out, const axes& a, int64_t in_distance, bool spare,
    int64_t howmany, void* work) {
  const int64_t out_distance = root->output_distance, together = taken_together<R>(howmany, in_distance, out_distance);
  if (a.rank == 1)
    return run_lines<complex_of<R>, R>({in, bins_of(root->length), a.at[0].in, in_distance},
        {out, root->length, a.at[0].out, out_distance}, howmany, real_call<R>(root, backward, work));
  const work_area buffer(std::max(any_bytes<R>(a, root), any_bytes<R>(a, root, together)));
  if (buffer.missing) return dft_no_memory;
  for (int64_t t = 0; t < howmany; t += together)
    if (const int32_t status = backward_any(in + t * in_distance, out + t * out_distance, a, together == 1,
            std::min(together, howmany - t), spare, root, buffer.get(), work))
      return status;
  return dft_ok;
}

// Whether every row begins at the same place on both sides of a transform in place: then nothing is overwritten before
// it is read. Sizes are those of an element.
bool rows_coincide(const axes& a, int64_t in_size, int64_t out_size) {
  bool yes = a.at[0].in == 1 && a.at[0].out == 1;
  // Rows of 8 reals that lie 10 apart match spectra of 5 complex values that lie 5 apart: in
  // double precision 10 * 8 bytes are 5 * 16.
  for (int k = 1; k < a.rank; ++k) yes &= a.at[k].in * in_size == a.at[k].out * out_size;
  return yes;
}
template<class In, class Out>
bool rows_coincide(const In* in, const Out* out, const axes& a, const dft_descriptor* root, int64_t howmany) {
  constexpr int64_t in_size = sizeof(In), out_size = sizeof(Out);
  return static_cast<const void*>(in) == out && rows_coincide(a, in_size, out_size) &&
         (howmany == 1 || root->input_distance * in_size == root->output_distance * out_size);
}

// Any other layout in place works from a copy of the whole input without gaps. Transforms that are taken together stay
// adjacent there, unless they are so few that each alone is quicker.
template<class E> struct dense_copy {
  axes a;  // with its strides as those of the input
  int64_t distance;
  const work_area area;

  // The axes keep their output strides, while their input strides become those of the copy.
  // `apart` is the distance of the transforms in the input and counts only when they aren't kept
  // adjacent.
  dense_copy(const E* in, const axes& from, int64_t apart, int64_t howmany, bool adjacent = false)
      : a(from), area(howmany * values_in(from) * int64_t(sizeof(E))) {
    adjacent &= howmany >= 8;
    // The index of the transform is the first axis here, and the other case moves it behind the
    // rest. For 10 transforms of 5 by 4 values the strides become 10 and 50 with a distance of 1,
    // or 1 and 5 with a distance of 20.
    axes all = interleaved(from, howmany);
    if (!adjacent) std::copy_n(from.at, a.rank, all.at), all.at[a.rank] = {howmany, apart, 0};
    all = packed_densely(all, &axis::out);
    for (int k = 0; k < a.rank; ++k) a.at[k].in = all.at[k + adjacent].out;
    distance = all.at[adjacent ? 0 : a.rank].out;
    // Whoever makes a copy must test area.missing before using start(): the strides are set by
    // now, but nothing has been copied.
    if (area.missing) return;
    const axis& row = all.at[0];
    for_each_index(all, 1, all.rank, -1, [&](int64_t i, int64_t o) {
      // The fastest axis is gathered as one vector without gaps. That is a row of one transform,
      // or the same element of all of them when they are adjacent.
      dft_gather<E>(row.length, 1, start() + o, 0, in + i, row.in, 0);
      return dft_ok;
    });
  }
  E* start() const { return area.template get<E>(); }
};

template<class R>
int32_t forward_in_place(dft_descriptor* root, R* in, complex_of<R>* out, int64_t howmany, void* work) {
  const axes a = axes_of(root);
  // Results may go straight over the input only if no row runs into the next before that is read.
  // Rows of 8 doubles without padding take 64 bytes, their 5 bins 80: the first result would cover
  // two reals of the second row.
  if (rows_coincide(in, out, a, root, howmany))
    return forward_batch(root, in, out, a, root->input_distance, howmany, work);
  const bool adjacent = taken_together<R>(howmany, root->input_distance, root->output_distance) > 1;
  const dense_copy<R> copy(in, a, root->input_distance, howmany, adjacent);
  return copy.area.missing ? int32_t(dft_no_memory)
                           : forward_batch(root, copy.start(), out, copy.a, copy.distance, howmany, work);
}

template<class R>
int32_t backward_in_place(dft_descriptor* root, complex_of<R>* in, R* out, int64_t howmany, void* work) {
  const axes a = axes_of(root);
  // `spare` is true on both paths: either the input is to be overwritten anyway, or it is a copy.
  if (rows_coincide(in, out, a, root, howmany))
    return backward_batch(root, in, out, a, root->input_distance, true, howmany, work);
  const bool adjacent = taken_together<R>(howmany, root->input_distance, root->output_distance) > 1;
  // The copy holds complex values and so needs the shorter first axis. with_half takes the length
  // from the root and not from the axes, so that applying it again in backward_any changes
  // nothing.
  const dense_copy<complex_of<R>> copy(in, with_half(a, root), root->input_distance, howmany, adjacent);
  return copy.area.missing ? int32_t(dft_no_memory)
                           : backward_batch(root, copy.start(), out, copy.a, copy.distance, true, howmany, work);
}

// One plane. Backwards from a half spectrum that the rows of a descriptor in place are too long for: from a copy, which
// the passes may overwrite.
template<class R>
int32_t backward_complex(
    complex_of<R>* in, R* out, const plane_strides& s, dft_descriptor* root, void* rows, void* work) {
  const axes half{2, {{bins_of(root->length), s.in_a, s.out_a}, {root->next_node->length, s.in_b, s.out_b}}};
  // In PERM order the half takes n0 reals a row, as many as the results. Where the rows coincide,
  // they are already far enough apart for the longer form.
  if (format_read_by(root) == dft_perm || (static_cast<void*>(in) == out && rows_coincide(half, 2, 1)))
    return backward_plane(in, out, s, root, rows, work);
  const dense_copy<complex_of<R>> copy(in, half, 0, 1);
  return copy.area.missing ? int32_t(dft_no_memory)
                           : backward_plane(copy.start(), out, strides_of(copy.a), root, rows, work);
}

// ---- packed halves: one or two axes

template<class R>
int32_t transform_packed(
    dft_descriptor* root, R* in, R* out, bool in_place, int64_t howmany, direction way, void* work) {
  axes a = axes_of(root);
  // Packed halves are served for planes at most. A count of zero asks for nothing, so the rank
  // isn't held against it.
  if (a.rank > 2 && howmany > 0) return dft_not_served;
  const int64_t in_distance = root->input_distance, out_distance = in_place ? in_distance : root->output_distance;
  // In place the input's strides and distance hold for both sides, and those of the output are not
  // looked at.
  if (in_place) a = on_one_array(a, &axis::in);
  const int64_t n = root->length, half = places_of(root->packed_format, n).length;
  if (a.rank == 1)
    return run_lines<R, R>({in, way == forward ? n : half, a.at[0].in, in_distance},
        {out, way == forward ? half : n, a.at[0].out, out_distance}, howmany, real_call<R>(root, way, work));
  const work_area buffer(plane_bytes<R>(n, a.at[1].length, strides_of(a)));
  if (buffer.missing) return dft_no_memory;
  for (int64_t t = 0; t < howmany; ++t) {
    R *const from = in + t * in_distance, *const to = out + t * out_distance;
    const int32_t status = way == forward ? forward_packed(from, to, strides_of(a), root, buffer.get(), work)
                                          : backward_plane<R, R>(from, to, strides_of(a), root, buffer.get(), work);
    if (status) return status;
  }
  return dft_ok;
}

// ---- one thread's share, and planes by themselves

template<class R>
int32_t share_of_rows(R* data, int64_t stride, int64_t distance, int64_t count, dft_node_kernel kernel,
    dft_descriptor* node, direction way, int32_t format, void* work) {
  // Backwards, the columns have been done before the rows. If the kernel reads another order than
  // `format`, they have left the rows in that order with n reals each, otherwise with the places
  // of `format`.
  const int64_t n = node->length, half = places_of(format, n).length,
                spectrum = way == backward && format_read_by(node) != format ? n : half;
  const lines<R> reals{data, n, stride, distance}, halves{data, spectrum, stride, distance};
  const auto call = kernel_call(kernel, node, work);
  return way == forward ? run_lines(reals, halves, count, call) : run_lines(halves, reals, count, call);
}

// The second axis, from the address of the first column on.
template<class In, class R>
int32_t share_of_columns(In* in, int64_t in_a, int64_t in_b, R* out, int64_t out_a, int64_t out_b, int64_t count,
    dft_node_kernel kernel, dft_descriptor* root, void* work) {
  dft_descriptor* const next = root->next_node;
  // columns_of picks the layout by the type of the address, so a complex input and a real output
  // are each described in strides of their own elements.
  return run_lines(columns_of(in, next->length, in_a, in_b), columns_of(out, next->length, out_a, out_b), count,
      kernel_call(kernel, next, work));
}

template<class In, class Out, class Transform>
int32_t with_rows(
    const Transform& transform, In* in, Out* out, const plane_strides& s, dft_descriptor* root, void* work) {
  // Each call takes rows of its own, so calls for different planes share nothing through this
  // buffer.
  const work_area rows(plane_bytes<real_of<In>>(root->length, root->next_node->length, s));
  return rows.missing ? int32_t(dft_no_memory) : transform(in, out, s, root, rows.get(), work);
}

// Between its single axes and its planes a backward transform keeps the complex half in an array of its own, or in
// the output when the rows of both coincide.
axes between_of(const dft_descriptor* root) {
  const axes a = with_half(axes_of(root), root);
  // Each share of a transform works this layout out anew from the root. The shares agree because
  // to_between takes its output strides from the input strides that are returned here.
  return root->placement == dft_in_place && rows_coincide(a, 2, 1) ? a : packed_densely(a, &axis::in);
}
axes to_between(const dft_descriptor* root) {
  axes a = with_half(axes_of(root), root);
  const axes to = between_of(root);
  for (int k = 0; k < a.rank; ++k) a.at[k].out = to.at[k].in;
  return a;
}

template<class R, class In, class Out>
int32_t share_of_planes(int32_t transform(In*, Out*, const axes&, dft_descriptor*, void*, void*), void* in, void* out,
    const axes& a, dft_descriptor* root, void* work) {
  const work_area rows(any_bytes<R>(a, root));
  return rows.missing ? int32_t(dft_no_memory)
                      : transform(static_cast<In*>(in), static_cast<Out*>(out), a, root, rows.get(), work);
}

template<class T>
int32_t share_of_axis(
    void* in, void* out, const axes& a, int64_t d, dft_node_kernel kernel, dft_descriptor* node, void* work) {
  // `node` must be the one that belongs to axis d, because its length and its kernel are used for
  // that axis.
  return transform_along(static_cast<T*>(in), static_cast<T*>(out), a, int(d), kernel, node, work);
}

}  // namespace

}  // namespace qor::dft

namespace qor {
using namespace dft;

// clang-format off
#define WHOLE(name, In, Out, ...)                                                                                       \
  int32_t qor_dft_ry4_##name(dft_descriptor* root, void* in_array, void* out_array, int64_t n, void* work) {            \
    In* const in = static_cast<In*>(in_array); Out* const out = static_cast<Out*>(out_array);                           \
    return __VA_ARGS__;                                                                                                 \
  }
#define IN_PLACE(name, R, way)                                                                                          \
  int32_t qor_dft_ry4_##name(dft_descriptor* root, void* data, int64_t n, void* work) {                                 \
    return transform_packed(root, static_cast<R*>(data), static_cast<R*>(data), true, n, way, work);                    \
  }
// Strides arrive by address, in the order of plane_strides, and count elements of In and of Out.
#define PLANE(name, In, Out, ...)                                                                                       \
  int32_t qor_dft_ry4_##name(void* in, void* out, const int64_t* in_a, const int64_t* in_b, const int64_t* out_a,       \
      const int64_t* out_b, dft_descriptor* root, void* work) {                                                         \
    return with_rows(__VA_ARGS__, static_cast<In*>(in), static_cast<Out*>(out), {*in_a, *in_b, *out_a, *out_b}, root, work); \
  }
#define ROWS(name, R, way, format)                                                                                      \
  void qor_dft_ry4_##name(void* data, const int64_t* stride, const int64_t* distance, const int64_t* count,             \
      dft_node_kernel kernel, dft_descriptor* node, int32_t* status, void* work) {                                      \
    *status = share_of_rows(static_cast<R*>(data), *stride, *distance, *count, kernel, node, way, format, work);        \
  }
#define ROWS_OUT(name, R, T)                                                                                            \
  void qor_dft_ry4_##name(void* in, void* out, const int64_t* in_stride, const int64_t* in_distance,                    \
      const int64_t* out_stride, const int64_t* out_distance, const int64_t* count, dft_node_kernel kernel,             \
      dft_descriptor* root, int32_t* status, void* work) {                                                              \
    *status = run_lines<R, T>({static_cast<R*>(in), root->length, *in_stride, *in_distance},                            \
        {static_cast<T*>(out), bins_of(root->length), *out_stride, *out_distance}, *count, kernel_call(kernel, root, work)); \
  }
// Only complex columns are done here, so `data` must already point at the first of them. The same
// strides serve both sides: `a` along a row, `b` down a column.
#define COLUMNS(name, R)                                                                                                \
  void qor_dft_ry4_##name(void* data, const int64_t* a, const int64_t* b, const int64_t* count, dft_node_kernel kernel, \
      dft_descriptor* root, int32_t* status, void* work) {                                                              \
    R* const at = static_cast<R*>(data);                                                                                \
    *status = share_of_columns(at, *a, *b, at, *a, *b, *count, kernel, root, work);                                     \
  }
// The strides come from the nodes: the root's lead along a row, those of its successor down a
// column.
#define COLUMNS_OUT(name, In, R)                                                                                        \
  void qor_dft_ry4_##name(void* in, void* out, const int64_t* count, dft_node_kernel kernel, dft_descriptor* root,      \
      int32_t* status, void* work) {                                                                                    \
    *status = share_of_columns(static_cast<In*>(in), root->input_stride, root->next_node->input_stride,                 \
        static_cast<R*>(out), root->output_stride, root->next_node->output_stride, *count, kernel, root, work);         \
  }
// Out of place, both sides may still lie in one array.
#define EXPORTS(r, c, R, T)                                                                                             \
  IN_PLACE(x##r##forward, R, forward)                                                                                   \
  IN_PLACE(x##r##backward, R, backward)                                                                                 \
  WHOLE(x##r##forward_out, R, R, transform_packed(root, in, out, false, n, forward, work))                              \
  WHOLE(x##r##backward_out, R, R, transform_packed(root, in, out, false, n, backward, work))                            \
  WHOLE(x##r##c##forward, R, T, forward_in_place(root, in, out, n, work))                                               \
  WHOLE(x##c##r##backward, T, R, backward_in_place(root, in, out, n, work))                                             \
  WHOLE(x##r##c##forward_out, R, T, forward_batch(root, in, out, axes_of(root), root->input_distance, n, work))         \
  WHOLE(x##c##r##backward_out, T, R,                                                                                    \
      in_array == out_array ? backward_in_place(root, in, out, n, work)                                                 \
                            : backward_batch(root, in, out, axes_of(root), root->input_distance, false, n, work))       \
  PLANE(x##r##c##dft2d, R, R, forward_packed<R>)                                                                        \
  PLANE(x##c##r##dft2d, R, R, backward_plane<R, R>)                                                                     \
  PLANE(x##r##c##c##dft2d, R, T, forward_complex<R>)                                                                    \
  PLANE(x##c##c##r##dft2d, T, R, backward_complex<R>)                                                                   \
  ROWS(r##c##2_c_dft, R, forward, node->packed_format)                                                                  \
  ROWS(c##r##2_c_dft, R, backward, node->packed_format)                                                                 \
  ROWS(c##c##r##2_c_dft, R, backward, dft_ccs)                                                                          \
  ROWS_OUT(r##r##c##2_c_out_dft, R, T)                                                                                  \
  COLUMNS(c##r##2_r_dft, R)                                                                                             \
  COLUMNS(r##c##2_r_dft, R)                                                                                             \
  COLUMNS_OUT(c##r##2_r_out_dft, R, R)                                                                                  \
  COLUMNS_OUT(c##c##r##2_r_out_dft, T, R)                                                                               \
  int32_t qor_dft_ry4_##r##r##c##2_nd_out_par(void* in, void* out, const int64_t* count, dft_node_kernel,               \
      dft_node_kernel, dft_descriptor* root, void* work) {                                                              \
    return share_of_planes<R>(forward_planes<R>, in, out, share_of(axes_of(root), -1, *count), root, work);             \
  }                                                                                                                     \
  int32_t qor_dft_ry4_##c##c##r##2_nd_out_par(void* in, void* out, const int64_t* count, dft_descriptor* root,          \
      dft_descriptor*, void* work) {                                                                                    \
    return share_of_planes<R>(backward_planes<R>, in, out, share_of(between_of(root), -1, *count), root, work);         \
  }                                                                                                                     \
  int32_t qor_dft_ry4_##r##r##c##1_nd_out_par(void* data, const int64_t* count, const int64_t* d, dft_descriptor* root, \
      dft_node_kernel kernel, dft_descriptor* node, void* work) {                                                       \
    const axes a = on_one_array(with_half(axes_of(root), root), &axis::out);                                            \
    return share_of_axis<T>(data, data, share_of(a, *d, *count), *d, kernel, node, work);                               \
  }                                                                                                                     \
  int32_t qor_dft_ry4_##c##c##r##1_nd_out_par(void* in, void* out, const int64_t* count, const int64_t* d,              \
      dft_node_kernel kernel, dft_descriptor* root, dft_descriptor* node, void* work) {                                 \
    return share_of_axis<T>(in, out, share_of(to_between(root), *d, *count), *d, kernel, node, work);                   \
  }
// Two sets of entry points, one for each precision, with the letters pasted into the names:
// qor_dft_ry4_xdforward works on double and qor_dft_ry4_xsforward on float.
EXPORTS(d, z, double, cdouble) EXPORTS(s, c, float, cfloat)

}  // namespace qor
