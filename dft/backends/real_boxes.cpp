// Real transforms of two and three axes with a half spectrum of complex values. One-dimensional descriptors do the
// work; here it is ordered and dealt out to threads. Forwards the rows come first and the slowest axis last, backwards
// the other way round. There a half spectrum waits in the rows of the output, which have no room for the Nyquist
// column: it waits in a buffer, and its real parts join the rows in PERM order.
#include "boxes.h"
#include "lists.h"

namespace qor {

template<class R, int Rank> struct real_box {
  using T = complex_value<R>;
  static constexpr bool plane = Rank == 2;
  dft_descriptor *row_forward = nullptr, *row_backward = nullptr;
  along_axis<T> along[Rank];  // but the first

  ~real_box() { release_inner(row_forward), release_inner(row_backward); }

  static bool accepts(const dft_descriptor* desc) {
    const dft_dim* const dims = desc->internal_dims.items;
    const bool as_complex = desc->conjugate_even_storage == dft_as_complex;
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
    if (const int32_t status = make_inner<R>(&row_backward, {.length = n0,
                                                                .real = true,
                                                                .placement = dft_in_place,
                                                                .half = dft_as_reals,
                                                                .packed = dft_perm,
                                                                .name = plane ? "2D_R|b1d" : "3D_R|b1d"}))
      return status;
    for (int k = 1; k < Rank; ++k) {
      inner settings{.length = dims[k].length, .name = plane ? "2D_R|f2d" : k == 1 ? "3D_R|f2d" : "3D_R|f3d"};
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
    if ((!here && !a1) || !has_room(desc, Way) || (Way == backward && !has_even_reals(desc))) return dft_invalid;
    In* const in = static_cast<In*>(a0) + desc->input_offset;
    Out* const out = here ? reinterpret_cast<Out*>(in) : static_cast<Out*>(a1) + desc->output_offset;
    axes a = axes_with_batch(desc);
    if (plane) a.at[2] = {1, 0, 0};
    a.rank = 3;
    return transform(desc, in, out, a);
  }

private:
  static int64_t half_row(const dft_descriptor* desc) { return desc->internal_dims.items[0].length / 2 + 1; }

  // Whether neither rows nor planes overlap, and in place those of both sides begin together.
  static bool has_room(const dft_descriptor* desc, direction way) {
    const dft_dim* const dims = desc->internal_dims.items;
    const auto [reals, half] = way ? std::pair(&dft_dim::input_stride, &dft_dim::output_stride)
                                   : std::pair(&dft_dim::output_stride, &dft_dim::input_stride);
    const auto [first_real, first_half] =
        way ? std::pair(desc->input_offset, desc->output_offset) : std::pair(desc->output_offset, desc->input_offset);
    bool yes = !in_place(desc) || first_real == 2 * first_half;
    int64_t rows = 1;
    for (int k = 1; k < Rank; rows *= dims[k++].length)
      yes &= dims[k].*reals >= rows * dims[0].length && dims[k].*half >= rows * half_row(desc) &&
             (!in_place(desc) || dims[k].*reals == 2 * (dims[k].*half));
    return yes;
  }
  // Backwards complex values wait in the rows of reals.
  static bool has_even_reals(const dft_descriptor* desc) {
    bool yes = true;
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
    const int64_t most = std::min(n0 / (std::is_same_v<R, double> ? 8 : 16) + 1, n1);
    return bytes <= region * cache / 2 ? std::min(most, region) : most;
  }

  // A thread's share of the vectors along axis d, from one array to the other.
  template<direction Way> int32_t vectors(const team& t, const axes& a, int d, T* in, T* out, void* rows) const {
    return share_along<T>(t, a, d, [&](int64_t i, int64_t o, int64_t count) {
      return along[d].template run<Way>(
          {in + i, a.at[d].length, a.at[d].in, 1}, {out + o, a.at[d].length, a.at[d].out, 1}, count, rows);
    });
  }
  static int64_t bytes_of(const axes& a) {
    return a.at[0].length * a.at[1].length * a.at[2].length * int64_t(sizeof(R));
  }
  static int64_t buffer_bytes(const axes& a) { return rows_bytes<T>(std::max(a.at[1].length, a.at[2].length)); }
  template<class Row> static int32_t share_rows(const team& t, int64_t count, const Row& row) {
    int32_t status = dft_ok;
    for (int64_t i = share_begin(count, t.index, t.count); i < share_begin(count, t.index + 1, t.count) && !status; ++i)
      status = row(i);
    return status;
  }

  int32_t transform(const dft_descriptor* desc, R* in, T* out, const axes& a) const {
    const axis n1 = a.at[1], n2 = a.at[2];
    axes half = on_one_array(a, &axis::out);
    half.at[0].length = half_row(desc);
    const axes half_plane{2, {half.at[0], half.at[1]}};
    return together(desc, bytes_of(a), [&](const team& t) -> int32_t {
      const work_area rows(buffer_bytes(a));
      int32_t status = share_planes(
          t, n2.length, rows.missing ? dft_no_memory : dft_ok,
          [&](int64_t p, const team& by) {
            return share_rows(by, n1.length, [&](int64_t i) {
              return inner_kernel<forward>(
                  in + p * n2.in + i * n1.in, out + p * n2.out + i * n1.out, row_forward, nullptr);
            });
          },
          [&](int64_t p, const team& by) {
            T* const at = out + p * n2.out;
            return vectors<forward>(by, half_plane, 1, at, at, rows.get());
          });
      if (plane) return status;
      t.wait();
      return status ? status : vectors<forward>(t, half, 2, out, out, rows.get());
    });
  }

  int32_t transform(const dft_descriptor* desc, T* in, R* out, const axes& a) const {
    const axis n1 = a.at[1], n2 = a.at[2];
    const int64_t columns = half_row(desc) - 1;
    T* const half = reinterpret_cast<T*>(out);
    axes to_half = a;
    to_half.at[0].length = columns, to_half.at[1].out /= 2, to_half.at[2].out /= 2;
    axes half_plane = plane ? to_half : on_one_array(to_half, &axis::out);
    half_plane.rank = 2;
    const work_area last_column(n1.length * n2.length * int64_t(sizeof(T)));
    if (last_column.missing) return dft_no_memory;
    T* const nyquist = last_column.get<T>();

    return together(desc, bytes_of(a), [&](const team& t) -> int32_t {
      const work_area rows(buffer_bytes(a));
      int32_t status = rows.missing ? dft_no_memory : dft_ok;
      if constexpr (!plane) {
        if (!status) status = vectors<backward>(t, to_half, 2, in, half, rows.get());
        const int64_t first = share_begin(n1.length, t.index, t.count);
        if (!status)
          status = along[2].template run<backward>({in + columns + first * n1.in, n2.length, n2.in, n1.in},
              {nyquist + first, n2.length, n1.length, 1}, share_begin(n1.length, t.index + 1, t.count) - first,
              rows.get());
        t.wait();
      }
      return share_planes(
          t, n2.length, status,
          [&](int64_t p, const team& by) {
            T *const at = half + p * to_half.at[2].out, *const last = nyquist + p * n1.length;
            const int32_t failed = vectors<backward>(by, half_plane, 1, plane ? in : at, at, rows.get());
            if (failed || by.index != by.count - 1) return failed;
            return along[1].template run<backward>(
                {plane ? in + columns : last, n1.length, plane ? n1.in : 1, 0}, {last, n1.length, 1, 0}, 1, rows.get());
          },
          [&](int64_t p, const team& by) {
            return share_rows(by, n1.length, [&](int64_t i) {
              R* const row = out + p * n2.out + i * n1.out;
              row[1] = nyquist[p * n1.length + i].re;
              return inner_kernel<backward>(row, row, row_backward, nullptr);
            });
          });
    });
  }
};

#define REAL_BOXES(p, R)                   \
  template struct backend<real_box<R, 2>>; \
  template struct backend<real_box<R, 3>>;
FOR_REAL(REAL_BOXES)

}  // namespace qor
