// Block rows: rows whose columns are much the same share one list of them, the union, and their values stand in a panel
// that has a place for each row and column. The panel lies column by column, with zeros where a row has no entry.
#include "common_columns.h"
#include "numeric/work_array.h"

namespace qor::graph {

inline uint64_t distance(i64 a, i64 b) { return a < b ? uint64_t(b) - uint64_t(a) : uint64_t(a) - uint64_t(b); }

// A row joins the rows before it if it begins and ends near the first of them, and has about as many entries. Empty
// rows that follow others make a block row of their own; those before all others belong to none.
template<class R, class I>
void find_block_rows(i64 rows, const R* positions, const I* columns, R* block_start, i64* block_count, i64 tolerance) {
  struct shape {
    i64 size, first, last;
  };
  i64 count = 0;
  shape leading{};
  for (i64 r = 0; r < rows; ++r) {
    shape row{std::max<i64>(length(positions, r), 0), 0, 0};
    if (row.size > 0) row.first = columns[positions[r]], row.last = columns[positions[r] + row.size - 1];
    const auto near = [&](i64 a, i64 b) { return tolerance > 0 && distance(a, b) < uint64_t(tolerance); };
    const bool joins = row.size == 0 ? leading.size == 0
                                     : leading.size > 0 && near(row.first, leading.first) &&
                                           near(row.last, leading.last) && near(row.size, leading.size);
    if (!joins) block_start[count++] = R(r), leading = row;
  }
  block_start[count] = R(rows);
  *block_count = count;
}

// The columns of two ascending lists, each once. Returns how many there are.
template<class I> i64 unite(const I* a, i64 na, const I* b, i64 nb, I* out) {
  i64 p = 0, q = 0, n = 0;
  while (p < na && q < nb) {
    const I x = a[p], y = b[q];
    out[n++] = std::min(x, y);
    if (x == y) ++p, ++q;  // most often many in a row
    else p += x < y, q += y < x;
  }
  return std::copy(b + q, b + nb, std::copy(a + p, a + na, out + n)) - out;
}

// The union of some rows, formed in two lists that take turns.
template<class I> struct column_union {
  const I* columns;
  i64 size;
};
template<class R, class I>
column_union<I> unite_rows(i64 height, const R* positions, const I* columns, column_union<I> first, I* next, I* after) {
  for (i64 r = 1; r < height; ++r)
    if (const i64 size = length(positions, r); size > 0) {
      first = {next, unite(first.columns, first.size, columns + positions[r], size, next)};
      std::swap(next, after);
    }
  return first;
}

// 1: no memory, or a position that R can't hold.
template<class R, class I>
i64 measure_block_rows(const R* positions, const I* columns, const R* block_start, i64 block_count, R* column_positions,
    R* value_positions, i64* max_size, i64* max_width, i64* max_height) {
  i64 longest = 0;  // union that can occur
  for (i64 b = 0; b < block_count; ++b) {
    const i64 first = block_start[b], end = block_start[b + 1];
    if (end - first < 2 || length(positions, first) <= 0) continue;
    i64 entries = 0, least = columns[positions[first]], most = least;
    for (i64 r = first; r < end; ++r)
      if (const i64 size = length(positions, r); size > 0) {
        entries += size;
        least = std::min<i64>(least, columns[positions[r]]);
        most = std::max<i64>(most, columns[positions[r] + size - 1]);
      }
    longest = std::max(longest, i64(std::min<uint64_t>(entries - 1, distance(least, most))) + 1);
  }
  const auto list = take_scratch<I>(longest, 4096), other = take_scratch<I>(longest, 4096);
  if (!list || !other) return 1;

  i64 widths = 0, sizes = 0, size_of_most = 0, width_of_most = 0, height_of_most = 0;
  column_positions[0] = value_positions[0] = 0;
  for (i64 b = 0; b < block_count; ++b) {
    const i64 first = block_start[b], height = block_start[b + 1] - first;
    i64 width = std::max<i64>(length(positions, first), 0);
    if (width > 0 && height > 1)
      width =
          unite_rows(height, positions + first, columns, {columns + positions[first], width}, list.get(), other.get())
              .size;
    widths += width, sizes += height * width;
    if (widths != R(widths) || sizes != R(sizes)) return 1;
    column_positions[b + 1] = R(widths), value_positions[b + 1] = R(sizes);
    size_of_most = std::max(size_of_most, height * width);
    width_of_most = std::max(width_of_most, width);
    height_of_most = std::max(height_of_most, height);
  }
  *max_size = size_of_most, *max_width = width_of_most, *max_height = height_of_most;
  return 0;
}

template<class R, class I, class V>
void fill_block_row(i64 height, i64 width, const R* positions, const I* columns, const V* values, I* work_a, I* work_b,
    I* block_columns, V* block_values) {
  if (height == 1) {
    std::copy_n(columns + positions[0], width, block_columns);
    std::copy_n(values + positions[0], width, block_values);
    return;
  }
  const i64 size = std::max<i64>(length(positions, 0), 0);
  std::copy_n(columns + positions[0], size, work_b);
  const auto all = unite_rows(height, positions, columns, {work_b, size}, work_a, work_b);
  std::copy_n(all.columns, width, block_columns);
  std::fill_n(block_values, height * width, V{});
  for (i64 r = 0; r < height; ++r) {
    const i64 end = positions[r] + length(positions, r);
    V* at = block_values + r;
    const I* column = all.columns;
    for (i64 k = positions[r]; k < end; ++k) {
      for (; *column != columns[k]; ++column) at += height;
      *at = values[k];
    }
  }
}

// sums += value times a column of a panel, each sum cut at once if the values are floating.
template<class V> void add_column(i64 height, V value, const V* column, i32* sums) {
  i64 r = 0;
  if constexpr (std::is_same_v<V, fp32>)
    for (; r + 4 <= height; r += 4) {
      const f32x4 sum = _mm_cvtepi32_ps(load<__m128i>(sums + r));
      store(sums + r, _mm_cvttps_epi32(sum + broadcast(value) * load<f32x4>(column + r)));
    }
  if constexpr (std::is_same_v<V, fp64>)
    for (; r + 2 <= height; r += 2) {
      const f64x2 sum = _mm_cvtepi32_pd(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(sums + r)));
      _mm_storel_epi64(
          reinterpret_cast<__m128i*>(sums + r), _mm_cvttpd_epi32(sum + broadcast(value) * load<f64x2>(column + r)));
    }
  for (; r < height; ++r) sums[r] = step(sums[r], times(value, column[r]));
}

// For each column r of the block row: its product with row r of A, into the rows of C that have column r. `cursors`
// tell how far each is filled: the next column is looked for from there on.
template<class R, class I, class V>
void block_row_dots(i64 width, i64 height, const I* block_columns, const V* block_values, const R* positions,
    const I* columns, const V* values, I* cursors, i32* sums, const R* c_positions, const I* c_columns, i32* c_values) {
  if (height <= 0) return;
  std::fill_n(cursors, height, I{});
  for (i64 m = 0; m < width; ++m) {
    const I column = block_columns[m];
    const i64 from = positions[column], size = length(positions, column);
    if (size <= 0) continue;
    std::fill_n(sums, height, 0);
    common_columns(columns + from, size, block_columns, width,
        [&](i64 p, i64 q) { add_column(height, values[from + p], block_values + q * height, sums); });
    for (i64 r = 0; r < height; ++r) {
      const i64 begin = c_positions[r], end = c_positions[r + 1];
      i64 at = begin + cursors[r];
      while (at < end && c_columns[at] != column) ++at;
      if (at < end) c_values[at] = sums[r], cursors[r] = I(at - begin + 1);
    }
  }
}

}  // namespace qor::graph

namespace qor {
using namespace graph;

#define DEFINE(routine, parameters, Out, R, I, V)                                             \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                            \
    return find_block_rows(rows, positions, columns, block_start, block_count, tolerance), 0; \
  }
QOR_GRAPH_BLOCKINGS(DEFINE)
#undef DEFINE

#define DEFINE(routine, parameters, Out, R, I, V)                                                                     \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                                                    \
    return measure_block_rows(                                                                                        \
        positions, columns, block_start, block_count, block_col_ptr, block_val_ptr, max_size, max_width, max_height); \
  }
QOR_GRAPH_BLOCK_ARRAYS(DEFINE)
#undef DEFINE

#define DEFINE(routine, parameters, Out, R, I, V)                                                                  \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                                                 \
    return fill_block_row(height, width, a_positions, a_columns, as_bits(a_values), work_a, work_b, block_columns, \
               as_bits(block_values)),                                                                             \
           0;                                                                                                      \
  }
QOR_GRAPH_BLOCK_FILLS(DEFINE)
#undef DEFINE

#define DEFINE(routine, parameters, Out, R, I, V)                                                                      \
  i64 QOR_GRAPH_NAME(routine, R, I, V)(parameters(Out, R, I, V)) {                                                     \
    return block_row_dots(width, height, block_columns, block_values, a_positions, a_columns, a_values, cursors, sums, \
               c_positions, c_columns, c_values),                                                                      \
           0;                                                                                                          \
  }
QOR_GRAPH_BLOCK_DOTS(DEFINE)
#undef DEFINE

}  // namespace qor
