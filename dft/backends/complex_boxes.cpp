// Complex transforms of three and four axes. One-dimensional descriptors do the work; here it is ordered and dealt out
// to threads: the planes of the two fastest axes, then one further axis after another.
#include "boxes.h"
#include "lists.h"

namespace qor::dft {

// The first axis is transformed from input to output, and all others in place in the output. Both
// thus depend on build having filled `along` for each axis, in the order of the descriptor's
// dimensions.
template<class T, int Rank> struct complex_box {
  along_axis<T> along[Rank];

  static bool accepts(const dft_descriptor* desc) {
    if (!holds_complex(desc, dft_interleaved) || desc->internal_dims.count != Rank || !has_unit_strides(desc))
      return false;
    const dft_dim* const dims = desc->internal_dims.items;
    int64_t longest = 0;
    for (int k = 0; k < Rank; ++k) {
      if (dims[k].length <= 8) return false;
      // The second axis is not compared with the first, whose strides are 1; from the third on,
      // strides must grow on both sides.
      if (k > 1 &&
          (dims[k - 1].input_stride >= dims[k].input_stride || dims[k - 1].output_stride >= dims[k].output_stride))
        return false;
      longest = std::max(longest, dims[k].length);
    }
    // One thread takes a box only if some axis is long enough: 16 x 16 x 16 is declined, 16 x 16 x
    // 16 x 16 accepted. With more threads any box that came this far will do.
    return longest > (Rank == 3 ? 16 : 15) || desc->thread_count != 1;
  }

  int32_t build(dft_descriptor* desc) {
    const dft_dim* const dims = desc->internal_dims.items;
    if constexpr (Rank == 3) {
      // Elements in 64 bytes. Threads are limited to the pieces that the axes yield: a single 12 x
      // 12 x 12 box of cdouble gives min(12 * 3, 12 * 1) = 12.
      constexpr int64_t line = std::is_same_v<T, cdouble> ? 4 : 8;
      const int64_t n0 = dims[0].length, n1 = dims[1].length, n2 = dims[2].length;
      const int64_t most = desc->internal_batch.items[0].length * std::min(n2 * std::clamp<int64_t>(n0 / line, 1, n1),
                                                                      n1 * std::max<int64_t>(n0 / (2 * line), 1));
      desc->thread_count = int32_t(std::min<int64_t>(desc->thread_count, most));
    }
    constexpr const char* names[2][4] = {
        {"3D_C2C|1d", "3D_C2C|2d", "3D_C2C|3d"}, {"4D_C2C|1d", "4D_C2C|2d", "4D_C2C|3d", "4D_C2C|4d"}};
    for (int k = 0; k < Rank; ++k) {
      inner settings{.length = dims[k].length, .name = names[Rank - 3][k]};
      // Only the last axis gets the user's factors, so that results are not scaled once per axis.
      if (k == Rank - 1)
        settings.forward_scale = desc->user_forward_scale, settings.backward_scale = desc->user_backward_scale;
      // Output strides, because these axes are transformed where the rows have been written.
      if (const int32_t status = along[k].build(settings, k ? dims[k].output_stride : 0)) return status;
    }
    return dft_ok;
  }

  template<direction Way> int32_t run(dft_descriptor* desc, void* a0, void* a1, void*, void*, void*) const {
    T* const in = static_cast<T*>(a0) + desc->input_offset;
    // In place the output offset is not used: results go where the input begins.
    T* const out = a1 && a1 != a0 ? static_cast<T*>(a1) + desc->output_offset : in;
    const axes a = axes_with_batch(desc);
    // In place, results must not run into what is still to be read.
    if (out == in && !std::all_of(a.at, a.at + a.rank, [](const axis& d) { return d.length == 1 || d.in == d.out; }))
      return dft_invalid;
    const axis batch = a.at[Rank];
    int64_t bytes = batch.length * int64_t(sizeof(T)), rows = 0;
    for (int k = 0; k < Rank; ++k) bytes *= a.at[k].length;
    for (int k = 1; k < Rank; ++k) rows = std::max(rows, rows_bytes<T>(a.at[k].length));

    // Whole transforms as far as they go round; the rest are shared.
    const step_shares all{desc, threads_worth(desc, bytes), rows}, alone{desc, 1, rows};
    // With 10 transforms and 4 threads, 8 are dealt out whole, each computed by one thread with
    // `alone`; the last 2 are then computed by all threads together.
    const int64_t whole = batch.length / all.threads * all.threads;
    int32_t status = in_shares(desc, all.threads, whole, [&](int64_t k, int64_t end) {
      return transform<Way>(in + k * batch.in, out + k * batch.out, a, end - k, alone);
    });
    if (!status && whole < batch.length)
      status = transform<Way>(in + whole * batch.in, out + whole * batch.out, a, batch.length - whole, all);
    return status;
  }

private:
  template<direction Way> int32_t transform(T* in, T* out, axes a, int64_t howmany, const step_shares& shares) const {
    a.at[Rank].length = howmany;
    // Once the rows are written, the input is not read again, so later steps take the output's
    // strides on both sides.
    const axes results = on_one_array(a, &axis::out);
    const auto [n0, n1] = std::pair(a.at[0].length, a.at[1]);
    // The batch is the last axis and counts too: two boxes with 20 planes each make 40.
    int64_t planes = 1;
    for (int k = 2; k < a.rank; ++k) planes *= a.at[k].length;
    const auto rows = [&](int64_t first, int64_t end, void* buffer) {
      // Items are rows numbered through all planes, so a share may begin or end within a plane.
      return for_each_set(first, end, n1.length, [&](int64_t plane, int64_t row, int64_t count) {
        const place_of at(a, 2, plane);
        return along[0].template run<Way>(
            {in + at.in + row * n1.in, n0, 1, n1.in}, {out + at.out + row * n1.out, n0, 1, n1.out}, count, buffer);
      });
    };
    // Column blocks are numbered plane by plane like the rows, which lets run_planes pair the rows
    // of a plane with its columns.
    const vectors_along<T> columns{results, 1};
    int32_t status =
        shares.run_planes(planes, n1.length, rows, columns.blocks, columns.template step<Way>(along[1], out));
    // Each further axis runs across the planes, so it starts only when the step before has ended
    // on all threads; the first failure stops the rest.
    for (int d = 2; d < Rank && !status; ++d) {
      const vectors_along<T> further{results, d};
      status = shares.run(0, further.items(), further.template step<Way>(along[d], out));
    }
    return status;
  }
};

#define COMPLEX_BOXES(p, T)                   \
  template struct backend<complex_box<T, 3>>; \
  template struct backend<complex_box<T, 4>>;
QOR_FOR_COMPLEX(COMPLEX_BOXES)

}  // namespace qor::dft
