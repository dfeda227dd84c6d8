// Many one-dimensional transforms over one array: where a kernel can't work on the vectors as they lie, a few at a
// time are brought to contiguous rows and back.
#pragma once
#include <algorithm>

#include "memory.h"
#include "move.h"
#include "numeric/caches.h"
#include "numeric/complex.h"

namespace qor::dft {

// Vectors in an array: element k of vector j stands at start + j * distance + k * stride.
template<class E> struct lines {
  using element = E;
  E* start;
  int64_t length, stride, distance;

  bool lie() const { return stride == 1; }  // as kernels need them
  E* operator[](int64_t j) const { return start + j * distance; }
  template<class Change> void gather(int64_t first, int64_t count, E* rows, int64_t pitch, const Change& change) const {
    dft_gather(length, count, rows, pitch, (*this)[first], stride, distance, change);
  }
  void scatter(int64_t first, int64_t count, const E* rows, int64_t pitch) const {
    dft_scatter(length, count, rows, pitch, (*this)[first], stride, distance);
  }
};

// The same of complex values in an array of reals, where the imaginary part stands `part` after the real one.
template<class R> struct parted;
template<class R> struct lines<parted<R>> {
  using element = complex_value<R>;
  R* start;
  int64_t part, length, stride, distance;

  static constexpr bool lie() { return false; }
  element* operator[](int64_t) const { return nullptr; }
  template<class Change> void gather(int64_t first, int64_t count, element* rows, int64_t pitch, const Change&) const {
    for (int64_t k = 0; k < length; ++k) {
      const R* from = start + first * distance + k * stride;
      for (int64_t i = 0; i < count; ++i, from += distance) rows[i * pitch + k] = {from[0], from[part]};
    }
  }
  void scatter(int64_t first, int64_t count, const element* rows, int64_t pitch) const {
    for (int64_t k = 0; k < length; ++k) {
      R* to = start + first * distance + k * stride;
      for (int64_t i = 0; i < count; ++i, to += distance)
        to[0] = rows[i * pitch + k].re, to[part] = rows[i * pitch + k].im;
    }
  }
};

// Adjacent vectors that move together: four cache lines of the array.
constexpr int64_t bytes_together = 256;

// Rows lie an odd number of cache lines apart, so that they don't meet in one set of the cache.
constexpr int64_t row_pitch(int64_t bytes) { return ((bytes + 63) / 64 | 1) * 64; }

// What run_lines may need for so many vectors, and batch plans, some of which take twice as much.
template<class E> constexpr int64_t rows_bytes(int64_t length, int64_t count = INT64_MAX) {
  const int64_t rows =
      row_pitch(length * int64_t(sizeof(E))) * std::clamp<int64_t>(count, 0, bytes_together / sizeof(E));
  return length > 64 && length <= 256 ? 2 * rows : rows;
}

// The same to the byte, for vectors that no plan takes: nothing where they lie as kernels need them.
template<class In, class Out>
int64_t rows_bytes(const lines<In>& in, const lines<Out>& out, int64_t count, int64_t bytes_at_once = bytes_together) {
  constexpr int64_t in_size = sizeof(typename lines<In>::element), out_size = sizeof(typename lines<Out>::element);
  if (in.lie() && out.lie()) return 0;
  return row_pitch(std::max(in.length * in_size, out.length * out_size)) *
         std::clamp<int64_t>(count, 0, bytes_at_once / std::max(in_size, out_size));
}

// Transforms `count` vectors; kernel(from, to) gives a status, and the first that is not 0 ends the work: vectors
// before it are complete, those after it untouched. Real and complex sides may differ in type and length. `rows` is
// only used where a side has another stride than 1; for more bytes at once it must be larger in proportion. What is
// gathered may change on its way, as dft_gather says.
template<class In, class Out, class Kernel, class Change = as_it_is>
int32_t run_lines(const lines<In>& in, const lines<Out>& out, int64_t count, void* rows, const Kernel& kernel,
    int64_t bytes_at_once = bytes_together, const Change& change = {}) {
  using From = typename lines<In>::element;
  using To = typename lines<Out>::element;
  constexpr int64_t from_size = sizeof(From), to_size = sizeof(To);
  const bool lies = in.lie(), lands = out.lie();
  const int64_t together = lies && lands ? 1 : bytes_at_once / std::max(from_size, to_size);
  const int64_t pitch = row_pitch(std::max(in.length * from_size, out.length * to_size));
  const auto row = [&](int64_t i) { return static_cast<char*>(rows) + i * pitch; };
  // Blocks of adjacent vectors end with a cache line of the array, unless they are so few that another, narrow one
  // costs more.
  const auto begun = [](const auto& side) {
    return side.lie() || side.distance != 1
               ? 0
               : int64_t(reinterpret_cast<uintptr_t>(side.start) % 64 / sizeof *side.start);
  };
  int64_t now = together - (count < 4 * together ? 0 : lands ? begun(in) : begun(out));
  for (int64_t j = 0; j < count; j += now, now = together) {
    now = std::min(now, count - j);
    if (!lies)
      in.gather(j, now, static_cast<From*>(rows), pitch / from_size,
          [=](const auto& v, int64_t i, int64_t vector) { return change(v, i, j + vector); });
    int32_t status = dft_ok;
    int64_t done = 0;
    for (; done < now; ++done)
      if ((status = kernel(lies ? in[j + done] : static_cast<void*>(row(done)),
               lands ? out[j + done] : static_cast<void*>(row(done)))))
        break;
    if (!lands) out.scatter(j, done, static_cast<const To*>(rows), pitch / to_size);
    if (status) return status;
  }
  return dft_ok;
}

// The same with rows of its own.
template<class In, class Out, class Kernel>
int32_t run_lines(const lines<In>& in, const lines<Out>& out, int64_t count, const Kernel& kernel) {
  const work_area rows(rows_bytes(in, out, count));
  return rows.missing ? int32_t(dft_no_memory) : run_lines(in, out, count, rows.get(), kernel);
}

// The same for real and imaginary parts that stand in arrays of their own: a kernel gets pairs of addresses.
template<class R> struct split_lines {
  R* part[2];
  int64_t length, stride, distance;

  split_lines from(int64_t vector) const {
    return {{part[0] + vector * distance, part[1] + vector * distance}, length, stride, distance};
  }
};

// Vectors that move together: whole cache lines of neighbours, more than one while their rows stay near.
template<class R> constexpr int64_t split_together(int64_t length, int64_t count) {
  constexpr int64_t least = per_cache_line<R>, most = bytes_together / sizeof(R);
  const int64_t fit = border(65536, 2048) / (2 * row_pitch(length * int64_t(sizeof(R))));
  return std::min(count, std::clamp(fit / least * least, least, most));
}
template<class R> constexpr int64_t split_rows_bytes(int64_t length, int64_t count) {
  return 2 * row_pitch(length * int64_t(sizeof(R))) * split_together<R>(length, count);
}

template<class R, class Kernel>
int32_t run_split_lines(
    const split_lines<R>& in, const split_lines<R>& out, int64_t count, void* rows, const Kernel& kernel) {
  const bool lies = in.stride == 1, lands = out.stride == 1;
  const int64_t together = lies && lands ? 1 : split_together<R>(in.length, count);
  const int64_t pitch = row_pitch(in.length * int64_t(sizeof(R))) / int64_t(sizeof(R));
  R* const first = static_cast<R*>(rows);
  for (int64_t j = 0; j < count; j += together) {
    const int64_t now = std::min(together, count - j);
    const split_lines<R> from = in.from(j), to = out.from(j), row{{first, first + pitch}, in.length, 1, 2 * pitch};
    if (!lies)
      for (int k = 0; k < 2; ++k)
        dft_gather<R>(in.length, now, row.part[k], row.distance, from.part[k], in.stride, in.distance);
    int32_t status = dft_ok;
    int64_t done = 0;
    for (; done < now; ++done)
      if ((status = kernel((lies ? from : row).from(done).part, (lands ? to : row).from(done).part))) break;
    if (!lands)
      for (int k = 0; k < 2; ++k)
        dft_scatter<R>(out.length, done, row.part[k], row.distance, to.part[k], out.stride, out.distance);
    if (status) return status;
  }
  return dft_ok;
}

}  // namespace qor::dft
