// Columns of column-major operands, copied to stand side by side while a kernel works on them.
#pragma once
#include <bit>

#include "column_search.h"
#include "dense_view.h"
#include "numeric/caches.h"
#include "numeric/work_array.h"

namespace qor::spblas {

// Complex columns with their real parts together and their imaginary parts together: products need no part moved.
template<class R, int W> struct parts_apart {
  neighbours<R, W> re, im;
  friend parts_apart operator+(const parts_apart& a, const parts_apart& b) { return {a.re + b.re, a.im + b.im}; }
  friend parts_apart operator-(const parts_apart& a, const parts_apart& b) { return {a.re - b.re, a.im - b.im}; }
  friend parts_apart operator*(const complex_value<R>& s, const parts_apart& x) {
    return factor<complex_value<R>>(s) * x;
  }
  friend parts_apart operator*(const factor<complex_value<R>>& f, const parts_apart& x) {
    factor<R> re, im;
    re.value = f.re, im.value = f.im;
    return {re * x.re - im * x.im, re * x.im + im * x.re};
  }
};

// Rows of W columns that stand side by side, from an address that registers are aligned to; or W columns out of such
// rows.
template<class T, int W, int All = W> struct columns_side_by_side {
  using R = real_of<T>;
  static constexpr bool apart = is_complex<T> && W % lanes_per_register<R> == 0;
  using element = std::conditional_t<apart, R, T>;
  using value = std::conditional_t<apart, parts_apart<R, W>, dense_columns<T, W>>;
  static constexpr int row_size = apart ? 2 * All : All;
  static constexpr int width = W;
  static constexpr bool row_major = false;  // where the columns come from
  element* at;

  columns_side_by_side shifted(int64_t rows) const { return {at - rows * row_size}; }
  template<int Columns> auto strip(int64_t first) const {
    if constexpr (apart) return columns_side_by_side<T, Columns, All>{at + first};
    else return dense_view<T, Columns, true>{at + first, row_size};
  }
  value operator()(int64_t row) const {
    int64_t offset = row * int64_t(row_size * sizeof(element));
    asm("" : "+r"(offset));  // one for the whole row: the compiler would form one for each register
    const auto x = reinterpret_cast<const char*>(at) + offset;
    const auto from = [&](int first) {
      return dense_columns<element, W>::each(
          [&](int i) { return reinterpret_cast<const register_of<T>*>(x)[first + i]; });
    };
    if constexpr (apart) return {from(0), from(All / lanes_per_register<R>)};
    else return from(0);
  }
  void put(int64_t row, const value& v) const {
    if constexpr (apart) v.re.store_to(at + row * row_size), v.im.store_to(at + row * row_size + All);
    else v.store_to(at + row * row_size);
  }
};

// W columns, copied side by side. Where parts stand apart, a complex column is a real one of twice the length.
template<int W, class T>
__attribute__((noinline)) void columns_to_rows(
    const strip_view<const T, W, false>& columns, int64_t rows, const columns_side_by_side<T, W>& copy) {
  using E = typename columns_side_by_side<T, W>::element;
  constexpr int L = lanes_per_register<E>, parts = sizeof(T) / sizeof(E);
  const strip_view<const E, W, false> from{reinterpret_cast<const E*>(columns.at), columns.ld * parts, columns.missing};
  E* const to = copy.at;
  rows *= parts;
  int64_t i = 0;
  for (; i + L <= rows; i += L)
#pragma GCC unroll 8
    for (int q = 0; q < W; q += L) {
      register_of<E> v[L];
      for (int p = 0; p < L; ++p) {
        v[p] = load<register_of<E>>(from.place(i, q + p));
        keep_in_register(v[p]);  // the compiler would load each half by itself, which takes longer than turning them
      }
      transpose_square<L>(v);
      for (int p = 0; p < L; ++p) store(to + (i + p) * W + q, v[p]);
    }
  for (; i < rows; ++i)
    for (int q = 0; q < W; ++q) to[i * W + q] = *from.place(i, q);
}

// The rows of B that some rows of A meet, copied side by side: they move on through B with the rows of A. So the copies
// stay in the cache where A is a band, however long B is.
template<int W, class T> struct moving_copy {
  using rows_of = columns_side_by_side<T, W>;
  static constexpr int64_t bytes = border(1 << 20, 4 << 10), room = bytes / (W * int64_t(sizeof(T)));
  rows_of copy;  // of the rows first .. end-1
  int64_t first = 0, end = 0;

  bool move_to(const number_span& used, const strip_view<const T, W, false>& b) {  // false: they take too much room
    const auto [from, to] = used;
    if (to - from > room / 2) return false;
    if (end == first || from < first || to > first + room) {
      const int64_t keep = from < first ? 0 : std::max<int64_t>(end - from, 0);
      std::memmove(copy.at, copy.at + (from - first) * (keep > 0 ? rows_of::row_size : 0), keep * W * sizeof(T));
      first = from, end = from + keep;
    }
    if (to > end)
      columns_to_rows(b.from(end), to - end, rows_of{copy.at + (end - first) * rows_of::row_size}), end = to;
    return true;
  }
};

// The way back, once for each column. combine(was, v) makes its new elements: v comes from the rows, was() is what
// stands there.
template<int W, class T, class Combine>
inline QOR_INLINE void rows_to_columns(
    const columns_side_by_side<T, W>& copy, int64_t rows, const strip_view<T, W, false>& to, const Combine& combine) {
  using E = typename columns_side_by_side<T, W>::element;
  using V = register_of<T>;
  constexpr int L = lanes_per_register<E>, parts = sizeof(T) / sizeof(E);
  const E* const from = copy.at;
  const auto repeated = [&](int column) { return column >= W / 2 && column - to.missing < W / 2; };
  int64_t i = 0;
  for (; i + L <= rows * parts; i += L)
#pragma GCC unroll 8
    for (int q = 0; q < W; q += L) {
      V v[L];
      for (int p = 0; p < L; ++p) v[p] = load<V>(from + (i + p) * W + q);
      transpose_square<L>(v);
      for (int p = 0; p < L; ++p) {
        if (repeated(q + p)) continue;
        T* const at = to.place(i / parts, q + p);
        store(at, combine([&] { return load<V>(at); }, v[p]));
      }
    }
  for (; i < rows * parts; i += parts)
    for (int q = 0; q < W; ++q) {
      if (repeated(q)) continue;
      T one, *const at = to.place(i / parts, q);
      for (int p = 0; p < parts; ++p) reinterpret_cast<E*>(&one)[p] = from[(i + p) * W + q];
      store_one(at, combine([&] { return load_one(at); }, load_one(&one)));
    }
}
template<int W, class T>
__attribute__((noinline)) void copy_rows_to_columns(
    const columns_side_by_side<T, W>& copy, int64_t rows, const strip_view<T, W, false>& to) {
  rows_to_columns(copy, rows, to, [](auto, register_of<T> v) { return v; });
}

struct operand_rows {  // of B and C that a kernel may touch, and how many entries meet them
  int64_t b, c, entries;
};

// The same for both operands of body(b, c, beside strips) when they are column-major. A strip of B and C, as many rows
// as count() tells, is copied side by side while the body works on it, so that an entry finds its rows together. That
// gains nothing where elements fill a register or where there are more rows than entries, and too little where many
// rows of doubles from memory have few entries. A body that works on a strip in pieces can't have halves that overlap.
template<int Registers, bool Overlap, class T, class Count, class Body>
void by_copied_strips(
    int64_t first, int64_t last, const T* b, int64_t ldb, T* c, int64_t ldc, const Count& count, const Body& body) {
  constexpr int lanes = lanes_per_register<T>, most = Registers * lanes, least = 4,
                fewest = Overlap ? least / lanes + 1 : least;  // that such a strip takes
  constexpr bool always = !std::is_same_v<T, double>;
  const int64_t n = last - first + 1;
  const operand_rows rows = lanes > 1 && most >= least && n >= fewest ? count() : operand_rows{};
  const int64_t size = (rows.b + rows.c) * std::min<int64_t>(most, 2 * n);
  const bool pays = rows.entries > std::max(rows.b, rows.c) &&
                    (always || size * int64_t(sizeof(T)) <= 2 * beyond_all_caches || rows.entries >= 8 * rows.c);
  const work_array<T> copy = pays ? take_work<T>(size) : nullptr;
  const auto strip = [&](auto columns, int64_t j, int64_t missing = 0) {
    constexpr int width = columns == 1 ? 1 : std::max<int>(columns, lanes);
    const strip_view<const T, width, false> from{b + j * ldb, ldb, missing};
    const strip_view<T, width, false> to{c + j * ldc, ldc, missing};
    if constexpr (lanes > 1 && width >= least) {
      if (copy) {
        using X = columns_side_by_side<T, width>;
        const X x{reinterpret_cast<typename X::element*>(copy.get())}, y{x.at + rows.b * X::row_size};
        columns_to_rows(from, rows.b, x), columns_to_rows({to.at, ldc, missing}, rows.c, y);
        body(x, y, false);
        return copy_rows_to_columns(y, rows.c, to);
      }
      if constexpr (always) {  // no memory for it
        for (int q = 0; q < width - missing; ++q)
          body(dense_view<const T, 1, false>{from.at + q * ldb, ldb}, dense_view<T, 1, false>{to.at + q * ldc, ldc},
              false);
        return;
      }
    }
    body(from, to, width == 1);
  };
  if constexpr (!Overlap) by_strips<T, Registers, 4>(last, strip, first - 1);
  else if constexpr (always) by_overlapping_strips<T, std::max(most, 1)>(last, strip, first - 1);
  else
    for (int64_t j = first - 1, together; j < last; j += together) {
      together = last - j;
      // Powers of two fill their strips: more than one column too many would take longer.
      if (!copy && !std::has_single_bit(uint64_t(together) + 1)) together &= -together;
      by_overlapping_strips<T, std::max(most, 1)>(j + together, strip, j);
    }
}

}  // namespace qor::spblas
