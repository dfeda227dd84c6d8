// How the core forms a product of sparse matrices, in one call or in stages: its threads count the entries of the rows,
// then fill them. What a row is made of, the kernels know.
#pragma once
#include <array>

#include "kernels.h"
#include "sparse/handle.h"
#include "sparse_rows.h"
#include "threads.h"

namespace qor::core {

constexpr bool forms_values(int32_t stage) { return stage == sparse_all || stage == sparse_rest; }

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
  if (!sparse::is_one_of(stage, sparse_all, sparse_rest_of_structure)) return sparse_invalid;
  const bool begun = sparse::completes(stage), with_values = forms_values(stage);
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

  auto starts = take_filled<Int>(rows + 1, 0);
  if (!starts) return sparse_no_memory;
  pass([&](auto& own, int64_t first, int64_t last) { kernels.count(own, first, last, starts.get()); });
  int64_t next = shape.base;
  for (int64_t r = 0; r <= rows; ++r) {
    next += starts[r];
    if (next > std::numeric_limits<Int>::max()) return sparse_invalid;
    starts[r] = Int(next);
  }
  // What was begun with other operands has arrays of another size.
  if (begun && !std::equal(c.starts, c.starts + rows + 1, starts.get())) return sparse_invalid;
  if (stage != sparse_row_starts) {
    const int64_t total = int64_t(starts[rows]) - shape.base;
    scratch_array<Int> new_columns;
    scratch_array<T> new_values;
    if (!c.columns && !(new_columns = take_scratch<Int>(total))) return sparse_no_memory;
    if (with_values && !c.values && !(new_values = take_scratch<T>(total * shape.elements))) return sparse_no_memory;
    Int* const columns = c.columns ? c.columns : new_columns.get();
    T* const values = new_values ? new_values.get() : c.values;
    pass([&](auto& own, int64_t first, int64_t last) {
      kernels.fill(own, first, last, with_values, starts.get(), columns, values);
    });
    if (new_columns) c.columns = new_columns.release();
    if (new_values) c.values = new_values.release();
  }
  if (!begun) c.starts = starts.release();
  return sparse_ok;
}

// Rows with rising columns, none of them twice: equal ones are summed.
template<class T, class Int> bool is_tidy(const stored_rows<T, Int>& a, int64_t rows) {
  bool tidy = true;
  for (int64_t r = 0; r < rows && tidy; ++r)
    for (int64_t p = a.begin(r) + 1; p < a.end(r); ++p) tidy &= a.columns[p - 1] < a.columns[p];
  return tidy;
}
template<class T, class Int>
int32_t make_tidy(const stored_rows<T, Int>& a, int64_t rows, int64_t cols, own_rows<T, Int>& result) {
  const int64_t elements = a.elements;
  const auto turn = [elements](const stored_rows<T, Int>& from, int64_t lines) {
    return [=](const auto& use) {
      from.each(
          lines, [&](int64_t r, int64_t c, const T* v) { use(c, r, [=](T* to) { std::copy_n(v, elements, to); }); });
    };
  };
  own_rows<T, Int> turned;
  int32_t status = turned.form(cols, a.base, elements, a.values, turn(a, rows));
  if (status == sparse_ok) status = result.form(rows, a.base, elements, a.values, turn(turned.read(), cols));
  if (status != sparse_ok) return status;
  int64_t end = 0;
  for (int64_t r = 0, p = 0; r < rows; ++r) {
    const int64_t first = end, last = result.starts[r + 1] - a.base;
    for (; p < last; ++p) {
      const bool again = end > first && result.columns[end - 1] == result.columns[p];
      if (!again) result.columns[end++] = result.columns[p];
      if (!a.values) continue;
      T *const to = result.values.get() + (end - 1) * elements, *const from = result.values.get() + p * elements;
      for (int64_t k = 0; k < elements; ++k) to[k] = again ? to[k] + from[k] : from[k];
    }
    result.starts[r + 1] = Int(end + a.base);
  }
  return sparse_ok;
}

// All of a symmetric matrix that is stored by one triangle, of blocks or of single values.
template<class T, class Int>
int32_t complete(const sparse_csr_data<Int>& b, const sparse_matrix_descr& descr, own_rows<T, Int>& result) {
  const bool lower = descr.mode == sparse_lower, hermitian = descr.type == sparse_hermitian;
  const int64_t n = b.block_size;
  return result.form(b.rows, b.index_base, n * n, b.values, [&](const auto& use) {
    rows_of<T>(b).each(b.rows, [&](int64_t r, int64_t c, const T* v) {
      if (lower ? c > r : c < r) return;
      // Elements that aren't there mirror those that are.
      const auto write = [&](int64_t r, int64_t c, const auto& is_there) {
        use(r, c, [=](T* to) {
          for (int64_t i = 0; i < n; ++i)
            for (int64_t k = 0; k < n; ++k) {
              const T& mirrored = v[k * n + i];
              to[i * n + k] = is_there(i, k) ? v[i * n + k] : hermitian ? conj(mirrored) : mirrored;
            }
        });
      };
      const bool stored_lower = lower != (b.block_layout != 0);  // as rows of memory show it
      if (r == c) write(r, c, [=](int64_t i, int64_t k) { return i == k || (k < i) == stored_lower; });
      else write(r, c, [](int64_t, int64_t) { return true; }), write(c, r, [](int64_t, int64_t) { return false; });
    });
  });
}

// op(A) and its transpose out of A and A'. The latter is sorted, A needn't be.
template<class T, class Int> struct symmetric_factors {
  int64_t order, inner;
  stored_rows<T, Int> left, right;
  own_rows<T, Int> tidy_left, tidy_right;

  symmetric_factors(
      int32_t operation, int64_t rows, int64_t cols, const stored_rows<T, Int>& a, const stored_rows<T, Int>& t)
      : order(operation == sparse_plain ? rows : cols),
        inner(operation == sparse_plain ? cols : rows),
        left(operation == sparse_plain ? a : t),
        right(operation == sparse_plain ? t : a) {}
  product_shape shape(int64_t c_base) const { return {order, c_base, std::max(order, inner), inner, left.elements}; }
  int32_t tidy(bool both) {
    int32_t status = sparse_ok;
    if (!is_tidy(right, inner) && (status = make_tidy(right, inner, order, tidy_right)) == sparse_ok)
      right = tidy_right.read();
    if (status == sparse_ok && both && !is_tidy(left, order) &&
        (status = make_tidy(left, order, inner, tidy_left)) == sparse_ok)
      left = tidy_left.read();
    return status;
  }
};

}  // namespace qor::core
