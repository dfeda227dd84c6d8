// Substitution with a triangle of a block matrix, in place, and division by its diagonal. Block rows hold their
// columns left of the diagonal, then the diagonal block, then the others; block columns hold their rows so.
#pragma once
#include "bsr_block.h"

namespace qor::spblas {

// Solves with one triangle of a block whose element (r, c) stands at r rows + c columns.
template<class T, class X>
void solve_block(
    const T* a, int64_t size, int64_t rows, int64_t columns, bool lower, bool unit, bool falling, const X& x) {
  for (int64_t i = 0; i < size; ++i) {
    const int64_t r = lower ? i : size - 1 - i, from = lower ? 0 : r + 1, count = lower ? r : size - 1 - r;
    auto value = x(r);
    for (int64_t k = 0; k < count; ++k) {
      const int64_t c = falling ? from + count - 1 - k : from + k;
      value = value - a[r * rows + c * columns] * x(c);
    }
    x.put(r, unit ? value : divided_abreast(value, a[r * (rows + columns)]));
  }
}

// out -= block times in
template<class T, class X>
void subtract_block(const T* a, int64_t size, int64_t rows, int64_t columns, bool falling, const X& in, const X& out) {
  for (int64_t r = 0; r < size; ++r) {
    auto value = out(r);
    for (int64_t k = 0; k < size; ++k) {
      const int64_t c = falling ? size - 1 - k : k;
      value = value - a[r * rows + c * columns] * in(c);
    }
    out.put(r, value);
  }
}

// The same for one vector: some rows go together, since each waits for itself. Blocks are stored by columns, or by
// lines.
template<class T, class Size> void subtract_columns(const T* a, Size size, bool falling, const T* in, T* out) {
  by_strips<T, 4>(size, [&](auto width, int64_t r) {
    const dense_view<const T, width, true> columns{a + r, size};
    const dense_view<T, width, true> rows{out + r, size};
    auto value = rows(0);
    const int64_t step = falling ? -1 : 1;
    for (int64_t k = 0, c = falling ? size - 1 : 0; k < size; ++k, c += step) value = value - in[c] * columns(c);
    rows.put(0, value);
  });
}

template<class T, class Size> void subtract_lines(const T* a, Size size, const T* in, T* out) {
  by_lines(size, [&](auto count, int64_t r) {
    T values[count];
    std::copy_n(out + r, int(count), values);
    for (int64_t c = 0; c < size; ++c)
      for (int q = 0; q < count; ++q) values[q] = values[q] - a[(r + q) * size + c] * in[c];
    std::copy_n(values, int(count), out + r);
  });
}

template<class T> using one_vector = dense_view<T, 1, false>;

// sums[q] += line q of a block times what was solved, even and odd terms apart. That left the processor element by
// element a moment ago: a load of two would wait until both are in the cache.
template<class T, int Lines> inline void add_lines(const T* a, int64_t size, const T* solved, abreast<T, Lines>& sums) {
  using V = lanes<T, 2>;
  V pairs[Lines];
  for (int q = 0; q < Lines; ++q) pairs[q] = V{sums.each[q], 0};
  int64_t k = 0;
  for (; k + 2 <= size; k += 2) {
    T first = solved[k];
    keep_in_register(first);
    const V x{first, solved[k + 1]};
    for (int q = 0; q < Lines; ++q) pairs[q] = pairs[q] + load<V>(a + q * size + k) * x;
  }
  for (int q = 0; q < Lines; ++q) sums.each[q] = pairs[q][0] + pairs[q][1];
  if (k < size)
    for (int q = 0; q < Lines; ++q) sums.each[q] = sums.each[q] + a[q * size + k] * solved[k];
}

template<class T, class Int, class X> struct block_sweep {
  block_rows<T, Int> a;
  X x;
  bool lower, unit;

  auto at(int64_t block_row) const { return segment<X>{x, block_row * a.size}; }

  // A row's blocks on the side that is solved leave a vector as one sum, several columns one by one.
  template<int Base> void by_rows(int64_t m) const {
    const int64_t size = a.size, rows = Base == 0 ? size : 1, columns = Base == 0 ? 1 : size;
    for (int64_t n = 0; n < m; ++n) {
      const int64_t i = lower ? n : m - 1 - n;
      const auto [from, to] = a.row(i);
      int64_t d = from;
      while (d < to && a.column(d) < i) ++d;
      const int64_t first = lower ? from : d + 1, last = lower ? d : to;
      if constexpr (std::is_same_v<X, one_vector<T>>) subtract_sums<Base>(first, last, i);
      else
        for (int64_t p = first; p < last; ++p)
          subtract_block(a.block(p), size, rows, columns, false, at(a.column(p)), at(i));
      if (d < to) solve_block(a.block(d), size, rows, columns, lower, unit, false, at(i));
    }
  }

  template<int Base> void subtract_sums(int64_t first, int64_t last, int64_t i) const {
    const int64_t size = a.size;
    T* out = x.place(i * size);
    if constexpr (Base == 0) {
      // One size has a loop of its own: real blocks of 5 add up one by one, single complex ones of 2 need no register.
      constexpr sum_order O = std::is_same_v<T, cdouble> ? detail::in_turn : in_pairs<T>,
                          other = is_complex<T> ? sum_order{1, 2, 2} : sum_order{};
      constexpr int64_t odd_one = !is_complex<T> ? 5 : std::is_same_v<T, cfloat> ? 2 : 0;
      by_lines(size, [&](auto count, int64_t r) {
        abreast<T, count> sums{};
        for (int64_t p = first; p < last; ++p) {
          const T *const lines = a.block(p) + r * size, *const solved = x.place(a.column(p) * size);
          if constexpr (!is_complex<T>)
            if (size != odd_one) {
              add_lines(lines, size, solved, sums);
              continue;
            }
          terms_abreast<products<T>, count> terms;
          for (int q = 0; q < count; ++q) terms.each[q] = {lines + q * size, solved};
          sums = size == odd_one ? ordered_sum<other, abreast<T, count>>(odd_one, terms, sums)
                                 : ordered_sum<O, abreast<T, count>>(size, terms, sums);
        }
        for (int q = 0; q < count; ++q) out[r + q] = out[r + q] - sums.each[q];
      });
    } else {
      by_strips<T, 4>(size, [&](auto width, int64_t r) {
        using View = dense_view<const T, width, true>;
        const dense_view<T, width, true> rows{out + r, size};
        typename View::value sum{};
        for (int64_t p = first; p < last; ++p) {
          const View block{a.block(p) + r, size};
          const T* const in = x.place(a.column(p) * size);
          for (int64_t c = 0; c < size; ++c) sum = sum + in[c] * block(c);
        }
        rows.put(0, rows(0) - sum);
      });
    }
  }

  // Block columns: what is solved takes its part out of those to come. All sizes in one function would be too much for
  // the compiler to inline their loops.
  template<int Base, class Size> __attribute__((noinline)) void by_columns(int64_t m, Size size) const {
    const int64_t rows = Base == 0 ? 1 : size, columns = Base == 0 ? size : 1;
    const bool falling = Base == 0 && !lower;
    const int64_t next = lower ? 1 : -1;
    for (int64_t n = 0; n < m; ++n) {
      const int64_t j = lower ? n : m - 1 - n;
      const auto [from, to] = a.row(j);
      if (from >= to) continue;
      int64_t d = lower ? from : to - 1;
      if (lower)
        while (d < to && a.column(d) < j) ++d;
      else
        while (d >= from && a.column(d) > j) --d;
      if (d >= from && d < to) solve_block(a.block(d), int64_t(size), rows, columns, lower, unit, falling, at(j));
      for (int64_t p = d + next; p >= from && p < to; p += next) {
        const T* const block = a.block(p);
        const int64_t i = a.column(p);
        if constexpr (!std::is_same_v<X, one_vector<T>>)
          subtract_block(block, size, rows, columns, falling, at(j), at(i));
        else if constexpr (Base == 0) subtract_columns(block, size, falling, x.place(j * size), x.place(i * size));
        else subtract_lines(block, size, x.place(j * size), x.place(i * size));
      }
    }
  }
};

// run(columns) for as many dense columns at a time as the layout allows.
template<int Base, class T, class Run> void sweep_columns(int64_t n, T* x, int64_t ldx, const Run& run) {
  if (n == 1) return run(one_vector<T>{x, 1});
  if constexpr (Base == 1)
    for (int64_t v = 0; v < n; ++v) run(one_vector<T>{x + v * ldx, 1});
  else by_strips<T, 4>(n, [&](auto width, int64_t v) { run(dense_view<T, width, true>{x + v, ldx}); });
}
template<int Base, class T, class Int>
void sweep_block_rows(bool lower, bool unit, int64_t m, int64_t n, const block_rows<T, Int>& a, T* x, int64_t ldx) {
  sweep_columns<Base>(n, x, ldx,
      [&]<class X>(const X& columns) { block_sweep<T, Int, X>{a, columns, lower, unit}.template by_rows<Base>(m); });
}
template<int Base, class T, class Int>
void sweep_block_columns(bool lower, bool unit, int64_t m, int64_t n, const block_rows<T, Int>& a, T* x, int64_t ldx) {
  sweep_columns<Base>(n, x, ldx, [&]<class X>(const X& columns) {
    const auto sweep = [&](auto size) {
      block_sweep<T, Int, X>{a, columns, lower, unit}.template by_columns<Base>(m, size);
    };
    if constexpr (std::is_same_v<X, one_vector<T>>) for_size(a.size, sweep);
    else sweep(a.size);
  });
}

// x[k] /= d[k step]; of single values, only those behind the last whole four are divided.
template<class T> void divide_line(T* x, int64_t n, const T* d, int64_t step) {
  int64_t k = 0;
  if constexpr (std::is_same_v<T, float>)
    for (; k < (n & -4); ++k) x[k] = divided_by_estimate(x[k], d[k * step]);
  for (; k < n; ++k) x[k] = divided(x[k], d[k * step]);
}

// b / diagonal; a block row without a diagonal block stays as it is.
template<int Base, class T, class Int>
void divide_by_diagonal(int64_t m, int64_t n, const block_rows<T, Int>& a, T* b, int64_t ldb) {
  const int64_t columns = Base == 1 ? 1 : n, size = a.size;
  for (int64_t i = 0; i < m && columns > 0; ++i) {
    auto [p, last] = a.row(i);
    while (p < last && a.column(p) != i) ++p;
    if (p >= last) continue;
    const T* const diagonal = a.block(p);
    if (columns == 1) divide_line(b + i * size, size, diagonal, size + 1);
    else
      for (int64_t r = 0; r < size; ++r) divide_line(b + (i * size + r) * ldb, columns, diagonal + r * (size + 1), 0);
  }
}

}  // namespace qor::spblas
