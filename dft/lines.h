// Many one-dimensional transforms over one array: where a kernel can't work on the vectors as they lie, a few at a
// time are brought to contiguous rows and back.
#pragma once
#include <algorithm>

#include "memory.h"
#include "move.h"

namespace qor {

// Vectors in an array: element k of vector j stands at start + j * distance + k * stride.
template<class E> struct lines {
  E* start;
  int64_t length, stride, distance;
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
  constexpr int64_t in_size = sizeof(In), out_size = sizeof(Out);
  if (in.stride == 1 && out.stride == 1) return 0;
  return row_pitch(std::max(in.length * in_size, out.length * out_size)) *
         std::clamp<int64_t>(count, 0, bytes_at_once / std::max(in_size, out_size));
}

// Transforms `count` vectors; kernel(from, to) gives a status, and the first that is not 0 ends the work. Real and
// complex sides may differ in type and length. `rows` is only used where a side has another stride than 1; for more
// bytes at once it must be larger in proportion. What is gathered may change on its way, as dft_gather says.
template<class In, class Out, class Kernel, class Change = as_it_is>
int32_t run_lines(const lines<In>& in, const lines<Out>& out, int64_t count, void* rows, const Kernel& kernel,
    int64_t bytes_at_once = bytes_together, const Change& change = {}) {
  const bool lies = in.stride == 1, lands = out.stride == 1;
  const int64_t together = lies && lands ? 1 : bytes_at_once / int64_t(std::max(sizeof(In), sizeof(Out)));
  const int64_t pitch = row_pitch(std::max(in.length * int64_t(sizeof(In)), out.length * int64_t(sizeof(Out))));
  const auto row = [&](int64_t i) { return static_cast<char*>(rows) + i * pitch; };
  // Blocks of adjacent vectors end with a cache line of the array, unless they are so few that another, narrow one
  // costs more.
  const auto begun = [](const auto& side) {
    return side.stride == 1 || side.distance != 1
               ? 0
               : int64_t(reinterpret_cast<uintptr_t>(side.start) % 64 / sizeof *side.start);
  };
  int64_t now = together - (count < 4 * together ? 0 : lands ? begun(in) : begun(out));
  for (int64_t j = 0; j < count; j += now, now = together) {
    now = std::min(now, count - j);
    In* from = in.start + j * in.distance;
    Out* to = out.start + j * out.distance;
    if (!lies)
      dft_gather(in.length, now, static_cast<In*>(rows), pitch / int64_t(sizeof(In)), from, in.stride, in.distance,
          [=](const auto& v, int64_t i, int64_t vector) { return change(v, i, j + vector); });
    for (int64_t i = 0; i < now; ++i)
      if (const int32_t status = kernel(lies ? from + i * in.distance : static_cast<void*>(row(i)),
              lands ? to + i * out.distance : static_cast<void*>(row(i))))
        return status;
    if (!lands)
      dft_scatter(
          out.length, now, static_cast<const Out*>(rows), pitch / int64_t(sizeof(Out)), to, out.stride, out.distance);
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
  constexpr int64_t least = 64 / sizeof(R), most = bytes_together / sizeof(R);
  const int64_t fit = 65536 / (2 * row_pitch(length * int64_t(sizeof(R))));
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
    for (int64_t i = 0; i < now; ++i)
      if (const int32_t status = kernel((lies ? from : row).from(i).part, (lands ? to : row).from(i).part))
        return status;
    if (!lands)
      for (int k = 0; k < 2; ++k)
        dft_scatter<R>(out.length, now, row.part[k], row.distance, to.part[k], out.stride, out.distance);
  }
  return dft_ok;
}

}  // namespace qor
