// Real transforms of two and three axes with a half spectrum of complex values. One-dimensional descriptors do the
// work; here it is ordered and dealt out to threads. Forwards the rows come first and the slowest axis last, backwards
// the other way round. There a half spectrum waits in the rows of the output, which have no room for the Nyquist
// column: it waits in a buffer, and its real parts join the rows in PERM order.
#include "boxes.h"
#include "fft/packed_spectrum.h"
#include "lists.h"

namespace qor::dft {

// Orders the work of a real plane or cube. build makes a row descriptor for each direction and a
// complex one for each further axis; run checks the arrays and picks a transform overload by the
// types of in and out. Forwards, the rows go from input to output and the other axes stay there.
// Backwards, the other axes bring the data to the output and the rows finish in place. A plane
// runs as a cube whose third axis has length 1, so both ranks share the overloads. The work is cut
// into numbered items, which step_shares deals to threads.
template<class R, int Rank> struct real_box {
  using T = complex_value<R>;
  static constexpr bool plane = Rank == 2;
  dft_descriptor *row_forward = nullptr, *row_backward = nullptr;
  along_axis<T> along[Rank];  // but the first

  ~real_box() { release_inner(row_forward), release_inner(row_backward); }

  static bool accepts(const dft_descriptor* desc) {
    const dft_dim* const dims = desc->internal_dims.items;
    const bool as_complex = desc->conjugate_even_storage == dft_as_complex;
    // The length of a row must be even: backwards its n0 reals hold n0/2 complex values, and only
    // an even length has a Nyquist bin.
    if (desc->forward_domain != dft_real || desc->internal_dims.count != Rank || !has_unit_strides(desc) ||
        desc->internal_batch.items[0].length != 1 || dims[0].length % 2 != 0)
      return false;
    if constexpr (plane) {
      if (!as_complex || desc->user_forward_scale != 1 || desc->user_backward_scale != 1) return false;
    } else if (desc->complex_storage != dft_interleaved || (!as_complex && desc->packed_format != dft_ccs) ||
               dims[1].input_stride >= dims[2].input_stride || dims[1].output_stride >= dims[2].output_stride)
      return false;
    int64_t shortest = dims[0].length, longest = shortest;
    for (int k = 1; k < Rank; ++k)
      shortest = std::min(shortest, dims[k].length), longest = std::max(longest, dims[k].length);
    // A cube of 12 by 12 by 12 passes with several threads but not with one, since no axis reaches
    // 16.
    if (shortest < (plane ? 16 : 9) || (!plane && longest < 16 && desc->thread_count == 1)) return false;

    // One direction is enough, unless the default engine serves both where only an odd stride is in the way.
    const bool forwards = has_room(desc, forward), backwards = has_room(desc, backward);
    if (backwards && !has_even_reals(desc)) return forwards && !as_complex;
    return forwards || backwards;
  }

  int32_t build(dft_descriptor* desc) {
    const dft_dim* const dims = desc->internal_dims.items;
    desc->thread_count = std::min(desc->thread_count, int32_t(std::min<int64_t>(most_threads(desc), INT32_MAX)));
    const int64_t n0 = dims[0].length;
    if (const int32_t status = make_inner<R>(&row_forward,
            {.length = n0, .real = true, .placement = desc->placement, .name = plane ? "2D_R|f1d" : "3D_R|f1d"}))
      return status;
    // In place whatever the placement of desc, because by then the row of the output already holds
    // its own spectrum, packed into n0 reals.
    if (const int32_t status = make_inner<R>(&row_backward, {.length = n0,
                                                                .real = true,
                                                                .placement = dft_in_place,
                                                                .half = dft_as_reals,
                                                                .packed = dft_perm,
                                                                .name = plane ? "2D_R|b1d" : "3D_R|b1d"}))
      return status;
    for (int k = 1; k < Rank; ++k) {
      inner settings{.length = dims[k].length, .name = plane ? "2D_R|f2d" : k == 1 ? "3D_R|f2d" : "3D_R|f3d"};
      // The scales go to the last axis alone, so that they are applied once in either direction.
      if (k == Rank - 1)
        settings.forward_scale = desc->user_forward_scale, settings.backward_scale = desc->user_backward_scale;
      if (const int32_t status = along[k].build(settings, dims[k].output_stride)) return status;
    }
    return dft_ok;
  }

  template<direction Way> int32_t run(dft_descriptor* desc, void* a0, void* a1, void*, void*, void*) const {
    using In = std::conditional_t<Way == forward, R, T>;
    using Out = std::conditional_t<Way == forward, T, R>;
    const bool here = in_place(desc);
    // accepts lets through some descriptors that fit one direction only, so a run tests its own
    // direction again.
    if (!has_place(desc, Way, a0, a1) || !has_room(desc, Way) || (Way == backward && !has_even_reals(desc)))
      return dft_invalid;
    In* const in = static_cast<In*>(a0) + desc->input_offset;
    Out* const out = here ? reinterpret_cast<Out*>(in) : static_cast<Out*>(a1) + desc->output_offset;
    axes a = axes_with_batch(desc);
    // With one plane and strides of 0 the third axis adds nothing to a place.
    if (plane) a.at[2] = {1, 0, 0};
    a.rank = 3;
    return transform(desc, in, out, a);
  }

private:
  static int64_t half_row(const dft_descriptor* desc) { return bins_of(desc->internal_dims.items[0].length); }

  // Whether neither rows nor planes overlap, and in place those of both sides begin together.
  static bool has_room(const dft_descriptor* desc, direction way) {
    const dft_dim* const dims = desc->internal_dims.items;
    // Input and output change roles with the direction, so these name the stride of the reals and
    // that of the half spectrum.
    const auto [reals, half] = way == forward ? std::pair(&dft_dim::input_stride, &dft_dim::output_stride)
                                              : std::pair(&dft_dim::output_stride, &dft_dim::input_stride);
    const auto [first_real, first_half] = way == forward ? std::pair(desc->input_offset, desc->output_offset)
                                                         : std::pair(desc->output_offset, desc->input_offset);
    bool yes = !in_place(desc) || first_real == 2 * first_half;
    int64_t rows = 1;
    // In place a stride in reals is twice the one in complex values. 16 reals have 9 bins, so such
    // rows begin at least 9 complex values, or 18 reals, apart.
    for (int k = 1; k < Rank; rows *= dims[k++].length)
      yes &= dims[k].*reals >= rows * dims[0].length && dims[k].*half >= rows * half_row(desc) &&
             (!in_place(desc) || dims[k].*reals == 2 * (dims[k].*half));
    return yes;
  }
  // Backwards complex values wait in the rows of reals.
  static bool has_even_reals(const dft_descriptor* desc) {
    bool yes = true;
    // The backward transform halves these strides to count complex values: 18 becomes 9, but 17
    // would become 8 and miss the row.
    for (int k = 1; k < Rank; ++k) yes &= desc->internal_dims.items[k].output_stride % 2 == 0;
    return yes;
  }

  static int64_t most_threads(const dft_descriptor* desc) {
    const dft_dim* const dims = desc->internal_dims.items;
    const int64_t n0 = dims[0].length, n1 = dims[1].length;
    if (!plane) return std::max(n1, dims[Rank - 1].length);
    const int64_t bytes = n0 * n1 * int64_t(sizeof(R)) * (in_place(desc) ? 1 : 2),
                  cache = desc->thread_services->cache_size(1), region = desc->thread_services->region_threads();
    if (bytes <= cache / 2) return 1;
    // About one thread for 64 bytes of a row, and no more than there are rows. A plane of 256 by
    // 256 doubles in two arrays takes 1 MiB, and most is 33. With a cache of 1 MiB and 8 region
    // threads the next bound is 4 MiB, so the plane gets 8 threads.
    const int64_t most = std::min(n0 / (std::is_same_v<R, double> ? 8 : 16) + 1, n1);
    return bytes <= region * cache / 2 ? std::min(most, region) : most;
  }

  static step_shares shares_of(const dft_descriptor* desc, const axes& a) {
    const int64_t n1 = a.at[1].length, n2 = a.at[2].length;
    // The same shares serve both further axes, so the buffer is measured for the longer one.
    return {desc, threads_worth(desc, a.at[0].length * n1 * n2 * int64_t(sizeof(R))), rows_bytes<T>(std::max(n1, n2))};
  }
  // row(number, place in the input, in the output) for items that are rows.
  template<class Row> static auto each_row(const axes& a, const Row& row) {
    // The axes are copied, but the row function refers to locals of transform, so the result must
    // not outlive that call. The first failure ends a share.
    return [=](int64_t first, int64_t end, void*) {
      int32_t status = dft_ok;
      for (; first < end && !status; ++first) {
        const place_of at(a, 1, first);
        status = row(first, at.in, at.out);
      }
      return status;
    };
  }

  int32_t transform(const dft_descriptor* desc, R* in, T* out, const axes& a) const {
    // Once the rows are done, the columns lie in the output, so its strides serve for reading too.
    axes half = on_one_array(a, &axis::out);
    half.at[0].length = half_row(desc);
    const vectors_along<T> columns{half, 1}, further{half, 2};
    const auto rows = each_row(
        a, [&](int64_t, int64_t i, int64_t o) { return inner_kernel<forward>(in + i, out + o, row_forward, nullptr); });
    const step_shares shares = shares_of(desc, a);
    // Columns need the finished rows of their plane. Vectors of the third axis cross all planes,
    // so that step waits until this call has returned.
    const int32_t status = shares.run_planes(
        a.at[2].length, a.at[1].length, rows, columns.blocks, columns.template step<forward>(along[1], out));
    return plane || status ? status
                           : shares.run(0, further.items(), further.template step<forward>(along[Rank - 1], out));
  }

  int32_t transform(const dft_descriptor* desc, T* in, R* out, const axes& a) const {
    const int64_t n1 = a.at[1].length, n2 = a.at[2].length, columns = half_row(desc) - 1;
    const work_area waiting(n1 * n2 * int64_t(sizeof(T)));
    // Asked for before anything is written, so that a lack of memory leaves the data as they were.
    if (waiting.missing) return dft_no_memory;
    T *const half = reinterpret_cast<T*>(out), *const nyquist = waiting.get<T>();
    // The buffer is dense: the value for i on axis 1 and j on axis 2 goes to i + j * n1, which is
    // also the number of its row. That lets reals look it up by row.
    axes to_half = a, to_nyquist{3, {{1, 0, 0}, {n1, a.at[1].in, 1}, {n2, a.at[2].in, n1}}};
    to_half.at[0].length = columns, to_half.at[1].out /= 2, to_half.at[2].out /= 2;

    // The last item of each set is a vector in the Nyquist column.
    const auto vectors = [&](int d, const axes& box, T* from, const axes& column, T* column_from) {
      return [=, this, all = vectors_along<T>{box, d}](int64_t first, int64_t end, void* rows) {
        // Items count the Nyquist vector, blocks don't. With 4 blocks a set has 5 items: item 7 is
        // number 2 of set 1 and so block 4 + 2 = 6, while item 9 is the Nyquist vector of that
        // set.
        return for_each_set(first, end, all.blocks + 1, [&](int64_t set, int64_t begin, int64_t count) {
          const int64_t before = set * all.blocks;
          const int32_t status = all.run(before + begin, before + std::min(begin + count, all.blocks),
              [&](int64_t i, int64_t o, int64_t adjacent) {
                return along[d].template run<backward>({from + i, box.at[d].length, box.at[d].in, 1},
                    {half + o, box.at[d].length, box.at[d].out, 1}, adjacent, rows);
              });
          // A share that stops before the last item of the set leaves the Nyquist vector to
          // whichever share has that item.
          if (status || begin + count <= all.blocks) return status;
          const place_of at(column, 1, set, d);
          return along[d].template run<backward>({column_from + at.in, box.at[d].length, column.at[d].in, 0},
              {nyquist + at.out, box.at[d].length, column.at[d].out, 0}, 1, rows);
        });
      };
    };
    const int64_t items = vectors_along<T>{to_half, 1}.blocks + 1;
    const auto reals = each_row(a, [&](int64_t row, int64_t, int64_t o) {
      // PERM order has the Nyquist value second, in the place of the imaginary part of bin 0,
      // which is zero for a real row. With 16 reals the row holds bins 0 to 7, and bin 8 goes to
      // out[o + 1].
      out[o + 1] = nyquist[row].re;
      return inner_kernel<backward>(out + o, out + o, row_backward, nullptr);
    });
    const step_shares shares = shares_of(desc, a);
    if constexpr (plane)
      return shares.run_planes(1, items, vectors(1, to_half, in, to_nyquist, in + columns), n1, reals);
    else {
      // Only this step reads the input. Afterwards the data lie in the output and the buffer, so
      // the vectors of axis 1 get axes with the output strides on both sides.
      const int32_t status = shares.run(0, n1 * items, vectors(2, to_half, in, to_nyquist, in + columns));
      return status ? status
                    : shares.run_planes(n2, items,
                          vectors(1, on_one_array(to_half, &axis::out), half, on_one_array(to_nyquist, &axis::out),
                              nyquist),
                          n1, reals);
    }
  }
};

#define REAL_BOXES(p, R)                   \
  template struct backend<real_box<R, 2>>; \
  template struct backend<real_box<R, 3>>;
QOR_FOR_REAL(REAL_BOXES)

}  // namespace qor::dft
