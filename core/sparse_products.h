// How the core forms a product of sparse matrices, in one call or in stages: its threads count the entries of the rows,
// then fill them. What a row is made of, the kernels know.
#pragma once
#include <array>

#include "sparse_rows.h"
#include "threads.h"

namespace qor::core {

// Stages: 90 all, 91 row starts, 92 the rest of a begun result, 93 structure, 94 structure of a begun result.
constexpr bool forms_values(int32_t stage) { return stage == 90 || stage == 92; }
constexpr bool is_begun(int32_t stage) { return stage == 92 || stage == 94; }

struct product_shape {
  int64_t rows, base;  // of the result
  int64_t marker_size, inner = 0;  // the latter for kernels that need more than a marker
  int64_t elements = 1;  // of an entry
};
// What a thread has for itself.
template<class T, class Int> struct product_scratch {
  scratch_array<Int> marker, cursor, between;
  scratch_array<T> values;
};
// The caller's pointers: arrays that an earlier stage has made, or null.
template<class T, class Int> struct product_arrays {
  T*& values;
  Int *&columns, *&starts;
};

template<class Int> scratch_array<Int> take_filled(int64_t n, Int value) {
  auto array = take_scratch<Int>(n);
  if (array) std::fill_n(array.get(), n, value);
  return array;
}

// The kernels offer skip(scratch, first, last), count(scratch, first, last, counts) and
// fill(scratch, first, last, with_values, starts, columns, values). Every pass begins with markers of -1, cursors of 0
// and rows that rise.
template<class T, class Int, class Kernels>
int32_t product_in_stages(
    const product_shape& shape, int32_t stage, const product_arrays<T, Int>& c, const Kernels& kernels) {
  if (stage < 90 || stage > 94) return sparse_invalid;
  const int64_t rows = shape.rows;
  const auto parts = int32_t(std::min<int64_t>(thread_count(), 1 + rows / 16));
  std::array<product_scratch<T, Int>, 64> scratch;
  for (int32_t p = 0; p < parts; ++p) {
    auto& own = scratch[p];
    if (!(own.marker = take_scratch<Int>(shape.marker_size))) return sparse_no_memory;
    if (shape.inner == 0) continue;
    own.cursor = take_scratch<Int>(shape.inner), own.between = take_scratch<Int>(shape.inner);
    own.values = take_scratch<T>(shape.inner * shape.elements);
    if (!own.cursor || !own.between || !own.values) return sparse_no_memory;
  }
  // Each thread takes every so many-th piece: rows of a triangle grow shorter.
  const auto pass = [&](const auto& use) {
    const int32_t pieces = parts == 1 ? 1 : int32_t(std::min<int64_t>(rows, int64_t(parts) * 16));
    run_parts(parts, [&](int32_t part, int32_t) {
      auto& own = scratch[part];
      std::fill_n(own.marker.get(), shape.marker_size, Int(-1));
      if (shape.inner) std::fill_n(own.cursor.get(), shape.inner, Int(0));
      int64_t done = 0;
      for (int32_t piece = part; piece < pieces; piece += parts) {
        const auto first = int64_t(share_begin(rows, 1, piece, pieces)),
                   last = int64_t(share_begin(rows, 1, piece + 1, pieces));
        kernels.skip(own, done, first);
        use(own, first, last);
        done = last;
      }
    });
  };

  scratch_array<Int> new_starts;
  if (!is_begun(stage)) {
    if (!(new_starts = take_filled<Int>(rows + 1, 0))) return sparse_no_memory;
    pass([&](auto& own, int64_t first, int64_t last) { kernels.count(own, first, last, new_starts.get()); });
    int64_t next = shape.base;
    for (int64_t r = 0; r <= rows; ++r) {
      next += new_starts[r];
      if (next > std::numeric_limits<Int>::max()) return sparse_invalid;
      new_starts[r] = Int(next);
    }
  }
  Int* const starts = new_starts ? new_starts.get() : c.starts;
  if (starts[0] != shape.base) return sparse_invalid;  // begun with other operands
  if (stage != 91) {
    const int64_t total = int64_t(starts[rows]) - shape.base;
    scratch_array<Int> new_columns;
    scratch_array<T> new_values;
    if (!c.columns && !(new_columns = take_scratch<Int>(total))) return sparse_no_memory;
    if (forms_values(stage) && !c.values && !(new_values = take_scratch<T>(total * shape.elements)))
      return sparse_no_memory;
    Int* const columns = c.columns ? c.columns : new_columns.get();
    T* const values = new_values ? new_values.get() : c.values;
    pass([&](auto& own, int64_t first, int64_t last) {
      kernels.fill(own, first, last, forms_values(stage), starts, columns, values);
    });
    if (new_columns) c.columns = new_columns.release();
    if (new_values) c.values = new_values.release();
  }
  if (new_starts) c.starts = new_starts.release();
  return sparse_ok;
}

// Rows with rising columns, none of them twice: equal ones are summed.
template<class T, class Int> bool is_tidy(const line_reader<T, Int>& a, int64_t rows) {
  bool tidy = true;
  for (int64_t r = 0; r < rows && tidy; ++r)
    for (int64_t p = a.begin[r] - a.base + 1; p < a.end[r] - a.base; ++p) tidy &= a.columns[p - 1] < a.columns[p];
  return tidy;
}
template<class T, class Int>
int32_t make_tidy(const line_reader<T, Int>& a, int64_t rows, int64_t cols, own_rows<T, Int>& result) {
  const auto turn = [](const line_reader<T, Int>& from, int64_t lines) {
    return [=](const auto& use) {
      from.each(lines, [&](int64_t r, int64_t c, const T* v) { use(c, r, [v](T* to) { *to = *v; }); });
    };
  };
  own_rows<T, Int> turned;
  int32_t status = turned.form(cols, a.base, 1, a.values, turn(a, rows));
  if (status == sparse_ok) status = result.form(rows, a.base, 1, a.values, turn(turned.read(), cols));
  if (status != sparse_ok) return status;
  int64_t end = 0;
  for (int64_t r = 0, p = 0; r < rows; ++r) {
    const int64_t first = end, last = result.starts[r + 1] - a.base;
    for (; p < last; ++p) {
      const bool again = end > first && result.columns[end - 1] == result.columns[p];
      if (!again) result.columns[end++] = result.columns[p];
      if (a.values) result.values[end - 1] = again ? result.values[end - 1] + result.values[p] : result.values[p];
    }
    result.starts[r + 1] = Int(end + a.base);
  }
  return sparse_ok;
}

}  // namespace qor::core
