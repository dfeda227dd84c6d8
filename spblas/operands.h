// Sparse rows and dense operands as the kernels see them. Rows and columns keep the numbers of the caller's
// index base: operands are shifted instead.
#pragma once
#include <algorithm>
#include <limits>

#include "numeric/neighbours.h"
#include "numeric/ordered_sum.h"
#include "numeric/sparse_rows.h"
#include "numeric/work_array.h"

namespace qor::sparse {

// body(0) .. body(n-1), for entries that meet values of type E. On some processors a loop runs at half speed if it has
// more than 12 instructions in one cache line, which is the linker's choice: two short entries a round don't fit into a
// line.
template<class E, class Body> inline __attribute__((always_inline)) void each_entry(int64_t n, const Body& body) {
  if constexpr (sizeof(E) <= 32) {
#pragma GCC unroll 2
    for (int64_t k = 0; k < n; ++k) body(k);
  } else
    for (int64_t k = 0; k < n; ++k) body(k);
}

// Where a search of n column numbers stops: from the left at the first that isn't below `column` (else at n), from the
// right at the last that isn't above it (else at -1), wherever the others lie. Processors predict where a plain loop
// stops, and needn't wait for it: registers only help from the right, in long rows with narrow numbers.
template<bool FromRight = false, class Int> inline int64_t search(const Int* columns, int64_t n, int64_t column) {
  if constexpr (!FromRight) {
    int64_t p = 0;
    if (n > 0 && columns[n - 1] >= column) {  // it stops there at the latest
#pragma GCC unroll 4
      while (columns[p] < column) ++p;
    } else
      while (p < n && columns[p] < column) ++p;
    return p;
  } else {
    typedef Int V __attribute__((vector_size(16)));
    constexpr int64_t lanes = 16 / sizeof(Int), short_row = 32;
    int64_t p = n - 1;
    if (sizeof(Int) == 8 || n < short_row) {
      while (p >= 0 && columns[p] > column) --p;
      return p;
    }
    for (const V limit = V{} + Int(column); p >= 0; p -= lanes) {
      p = std::max(p, lanes - 1);
      const unsigned stops = _mm_movemask_epi8((__m128i)(load<V>(columns + p + 1 - lanes) <= limit));
      if (stops) return p + 1 - lanes + (std::bit_width(stops) - 1) / int(sizeof(Int));
    }
    return -1;
  }
}

// Which of four column numbers lie below `column`.
typedef int32_t four_marks __attribute__((vector_size(16)));
template<class Int> inline four_marks four_below(const Int* columns, int64_t column) {
  typedef Int V __attribute__((vector_size(16)));
  const auto below = [limit = V{} + Int(column)](const Int* at) { return __m128(load<V>(at) < limit); };
  if constexpr (sizeof(Int) == 4) return four_marks(below(columns));
  else return four_marks(_mm_shuffle_ps(below(columns), below(columns + 2), 0x88));
}
// How many of sixteen lie there before the first that doesn't.
template<class Int> inline int first_of_sixteen(const Int* columns, int64_t column) {
  const auto eight = [=](const Int* at) {
    return _mm_packs_epi32(__m128i(four_below(at, column)), __m128i(four_below(at + 4, column)));
  };
  return std::countr_one(unsigned(_mm_movemask_epi8(_mm_packs_epi16(eight(columns), eight(columns + 8)))));
}

// From the smallest to the largest of some row or column numbers.
struct number_span {
  int64_t first = 0, end = 0;
};
template<class Int> struct span_of {
  Int least = std::numeric_limits<Int>::max(), most = std::numeric_limits<Int>::min();

  void add(const Int* at, int64_t n) {  // a cache line of them abreast: a single register would wait for itself
    typedef Int V __attribute__((vector_size(16)));
    constexpr int lanes = 16 / sizeof(Int), line = 4 * lanes;
    int64_t k = 0;
    if (n >= line) {
      V low[4], high[4];
      for (int i = 0; i < 4; ++i) low[i] = high[i] = load<V>(at + i * lanes);
      for (k = line; k + line <= n; k += line)
        for (int i = 0; i < 4; ++i) {
          const V v = load<V>(at + k + i * lanes);
          low[i] = v < low[i] ? v : low[i], high[i] = v > high[i] ? v : high[i];
        }
      for (int i = 0; i < line; ++i)
        least = std::min(least, low[i / lanes][i % lanes]), most = std::max(most, high[i / lanes][i % lanes]);
    }
    for (; k < n; ++k) least = std::min(least, at[k]), most = std::max(most, at[k]);
  }
  number_span counted_from(int base) const {
    return least > most ? number_span{} : number_span{int64_t(least) - base, int64_t(most) + 1 - base};
  }
};

// The columns, from 0, that the entries of the first m > 0 rows reach into. Rows that follow one another are searched
// as one.
template<class T, class Int> number_span columns_used(const csr_matrix<T, Int>& a, int64_t m, int base) {
  Int gaps = a.end[0] < a.begin[0];
  for (int64_t r = 1; r < m; ++r) gaps |= Int(a.begin[r] != a.end[r - 1]) | Int(a.end[r] < a.begin[r]);
  const int64_t together = gaps ? 1 : m;
  span_of<Int> found;
  for (int64_t r = 0; r < m; r += together)
    found.add(a.columns + (a.begin[r] - a.begin[0]), a.end[r + together - 1] - a.begin[r]);
  return found.counted_from(base);
}

template<class T, int W> using dense_columns = neighbours<T, W>;

// A vector, or one or more columns of a dense matrix. (row) gives the row's element or its columns, the latter in
// registers. The elements of a complex vector may stand there too, one in each: products take fewer instructions.
template<class T, int W, bool RowMajor, bool InRegisters = (W > 1)> struct dense_view {
  using element = std::conditional_t<InRegisters,
      dense_columns<std::remove_const_t<T>, std::max(W, lanes_per_register<std::remove_const_t<T>>)>, T>;
  using value = std::remove_const_t<element>;
  static constexpr bool row_major = RowMajor;
  T* at;
  int64_t ld;

  dense_view shifted(int64_t rows) const {
    return {at - (RowMajor ? rows * ld : rows), ld};
  }  // row number `rows` is the first
  template<int Columns> dense_view<T, Columns, RowMajor> strip(int64_t first) const {
    return {at + (RowMajor ? first : first * ld), ld};
  }
  T* place(int64_t row) const { return at + (RowMajor ? row * ld : row); }
  value operator()(int64_t row) const {
    const T* x = place(row);
    if constexpr (!InRegisters) return *x;
    else if constexpr (W == 1) return {load_one(x)};
    else if constexpr (RowMajor)
      return value::each([&](int i) { return load<register_of<std::remove_const_t<T>>>(x + i * L); });
    else
      return value::each([&](int i) {
        register_of<std::remove_const_t<T>> v;
#pragma GCC unroll 4
        for (int q = 0; q < L; ++q) set_lane<std::remove_const_t<T>, L>(v, q, x[(i * L + q) * ld]);
        return v;
      });
  }
  void put(int64_t row, const value& v) const {
    T* x = place(row);
    if constexpr (!InRegisters) *x = v;
    else if constexpr (W == 1) store_one(x, v.part[0]);
    else
#pragma GCC unroll 8
      for (int i = 0; i < value::registers; ++i) {
        if constexpr (RowMajor) store(x + i * L, v.part[i]);
        else
#pragma GCC unroll 4
          for (int q = 0; q < L; ++q) x[(i * L + q) * ld] = lane<T, L>(v.part[i], q);
      }
  }

private:
  static constexpr int L = lanes_per_register<std::remove_const_t<T>>;
};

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

// An entry, ready to multiply registers.
template<bool Conjugate, class T> inline factor<T> entry_factor(const T* value) {
  if constexpr (!std::is_same_v<T, cfloat>) return factor<T>(conj_if<Conjugate>(*value));
  else {  // one load instead of two
    const auto both = conj_register<T, Conjugate>(f32x4(broadcast(load<double>(value))));
    factor<T> f;
    f.re = real_twice(both), f.im = imag_twice(both);
    return f;
  }
}

// How an entry is read, and whether its product joins or leaves a sum.
struct entry_use {
  bool conjugated = false, subtracted = false;
};
template<entry_use Use, class V> inline V joining(V product) {
  if constexpr (Use.subtracted) return -product;
  else return product;
}

// alpha v times the values of a row, formed register by register where they join a sum.
template<class T, bool Conjugate> struct entry_times_row {
  using V = register_of<T>;
  static constexpr bool subtracted = false;
  V v, other{};  // complex: what the two products of each part take
  const T* row;

  entry_times_row(const factor<T>& alpha, const T* value, const T* row) : row(row) {
    if constexpr (!is_complex<T>) v = alpha * broadcast(*value);
    else {
      if constexpr (sizeof(T) == 16) v = load<V>(value);
      else v = V(broadcast(load<double>(value)));
      v = alpha * (Conjugate ? conj_parts(v) : v);
      other = sizeof(T) == 16 ? swap_parts(v) : imag_twice(v);
      if constexpr (sizeof(T) == 8) v = real_twice(v);
    }
  }
  V part(int i) const {
    const T* const x = row + i * lanes_per_register<T>;
    if constexpr (!is_complex<T>) return v * load<V>(x);
    else if constexpr (sizeof(T) == 16)
      return subtract_add(v * broadcast(x->re), other * broadcast(x->im));  // loads spread parts for nothing
    else return subtract_add(v * load<V>(x), other * swap_parts(load<V>(x)));
  }
};

// What stands before anything is added: beta times the old value, which beta = 0 never reads.
template<class T, class View> inline typename View::value scaled(const View& y, int64_t row, const T& beta) {
  return is_zero(beta) ? typename View::value{} : beta * y(row);
}
// What many kernels do once to all rows is compiled once for them: y := beta y, and y += alpha x for a diagonal of
// ones.
template<class T, class View>
__attribute__((noinline)) void scale_rows(const View y, int64_t first, int64_t count, const T beta) {
  for (int64_t r = first; r < first + count; ++r) y.put(r, scaled(y, r, beta));
}
template<class T, class X, class Y>
__attribute__((noinline)) void add_rows(const Y y, const X x, int64_t first, int64_t count, const T alpha) {
  for (int64_t r = first; r < first + count; ++r) y.put(r, y(r) + alpha * x(r));
}

// W columns, copied side by side. Where parts stand apart, a complex column is a real one of twice the length.
template<int W, class T>
__attribute__((noinline)) void columns_to_rows(
    const T* columns, int64_t ld, int64_t rows, const columns_side_by_side<T, W>& copy) {
  using E = typename columns_side_by_side<T, W>::element;
  constexpr int L = lanes_per_register<E>, parts = sizeof(T) / sizeof(E);
  const E* const from = reinterpret_cast<const E*>(columns);
  E* const to = copy.at;
  ld *= parts, rows *= parts;
  int64_t i = 0;
  for (; i + L <= rows; i += L)
#pragma GCC unroll 8
    for (int q = 0; q < W; q += L) {
      register_of<E> v[L];
      for (int p = 0; p < L; ++p) {
        v[p] = load<register_of<E>>(from + i + (q + p) * ld);
        keep_in_register(v[p]);  // the compiler would load each half by itself, which takes longer than turning them
      }
      transpose_square<L>(v);
      for (int p = 0; p < L; ++p) store(to + (i + p) * W + q, v[p]);
    }
  for (; i < rows; ++i)
    for (int q = 0; q < W; ++q) to[i * W + q] = from[i + q * ld];
}

// The rows of B that some rows of A meet, copied side by side: they move on through B with the rows of A. So the copies
// stay in the cache where A is a band, however long B is.
template<int W, class T> struct moving_copy {
  using rows_of = columns_side_by_side<T, W>;
  static constexpr int64_t bytes = 1 << 20, room = bytes / (W * int64_t(sizeof(T)));
  rows_of copy;  // of the rows first .. end-1
  int64_t first = 0, end = 0;

  bool move_to(const number_span& used, const T* b, int64_t ldb) {  // false: they take too much room
    const auto [from, to] = used;
    if (to - from > room / 2) return false;
    if (from < first || to > first + room) {
      const int64_t keep = from < first ? 0 : std::max<int64_t>(end - from, 0);
      std::memmove(copy.at, copy.at + (from - first) * (keep > 0 ? rows_of::row_size : 0), keep * W * sizeof(T));
      first = from, end = from + keep;
    }
    if (to > end)
      columns_to_rows(b + end, ldb, to - end, rows_of{copy.at + (end - first) * rows_of::row_size}), end = to;
    return true;
  }
};

// The way back. combine(was, v) makes the new elements of a column: v comes from the rows, was() is what stands there.
template<int W, class T, class Combine>
inline __attribute__((always_inline)) void rows_to_columns(
    const columns_side_by_side<T, W>& copy, int64_t rows, T* to, int64_t ld, const Combine& combine) {
  using E = typename columns_side_by_side<T, W>::element;
  using V = register_of<T>;
  constexpr int L = lanes_per_register<E>, parts = sizeof(T) / sizeof(E);
  const E* const from = copy.at;
  int64_t i = 0;
  for (; i + L <= rows * parts; i += L) {
    T* at = to + i / parts;
#pragma GCC unroll 8
    for (int q = 0; q < W; q += L) {
      V v[L];
      for (int p = 0; p < L; ++p) v[p] = load<V>(from + (i + p) * W + q);
      transpose_square<L>(v);
      for (int p = 0; p < L; ++p, at += ld) store(at, combine([&] { return load<V>(at); }, v[p]));
    }
  }
  for (; i < rows * parts; i += parts)
    for (int q = 0; q < W; ++q) {
      T one, *const at = to + i / parts + q * ld;
      for (int p = 0; p < parts; ++p) reinterpret_cast<E*>(&one)[p] = from[(i + p) * W + q];
      store_one(at, combine([&] { return load_one(at); }, load_one(&one)));
    }
}
template<int W, class T>
__attribute__((noinline)) void copy_rows_to_columns(
    const columns_side_by_side<T, W>& copy, int64_t rows, T* to, int64_t ld) {
  rows_to_columns(copy, rows, to, ld, [](auto, register_of<T> v) { return v; });
}

// Runs a kernel's body over the dense columns j .. n-1: strips of as many registers, then of a Divisor'th of them and
// so on; then single columns.
template<class T, int Registers = 8, int Divisor = 2, class Body>
__attribute__((always_inline)) inline void by_strips(int64_t n, const Body& body, int64_t j = 0) {
  constexpr int width = Registers * lanes_per_register<T>;
  if constexpr (width > 1)
    for (; j + width <= n; j += width) body(std::integral_constant<int, width>(), j);
  if constexpr (Registers / Divisor > 0) by_strips<T, Registers / Divisor, Divisor>(n, body, j);
  else
    for (; j < n; ++j) body(std::integral_constant<int, 1>(), j);
}

struct operand_rows {  // of B and C that a kernel may touch, and how many entries meet them
  int64_t b, c, entries;
};

// The same for both operands of body(b, c, beside strips) when they are column-major. A strip of B and C, as many rows
// as count() tells, is copied side by side while the body works on it, so that an entry finds its rows together. That
// gains nothing where elements fill a register or where there are more rows than entries, and too little where many
// rows of doubles from memory have few entries.
template<int Registers, int Divisor, class T, class Count, class Body>
void by_copied_strips(
    int64_t first, int64_t last, const T* b, int64_t ldb, T* c, int64_t ldc, const Count& count, const Body& body) {
  constexpr int lanes = lanes_per_register<T>, most = Registers * lanes, least = 4;
  constexpr int64_t cache = 32 << 20;
  constexpr bool always = !std::is_same_v<T, double>;
  const operand_rows rows = lanes > 1 && most >= least && last - first + 1 >= least ? count() : operand_rows{};
  const int64_t size = (rows.b + rows.c) * std::min<int64_t>(most, last - first + 1);
  const bool pays = rows.entries > std::max(rows.b, rows.c) &&
                    (always || size * int64_t(sizeof(T)) <= cache || rows.entries >= 8 * rows.c);
  const work_array<T> copy = pays ? take_work<T>(size) : nullptr;
  by_strips<T, Registers, Divisor>(
      last,
      [&](auto columns, int64_t j) {
        constexpr int width = columns;
        const T* const from = b + j * ldb;
        T* const to = c + j * ldc;
        if constexpr (lanes > 1 && width >= least) {
          if (copy) {
            using X = columns_side_by_side<T, width>;
            const X x{reinterpret_cast<typename X::element*>(copy.get())}, y{x.at + rows.b * X::row_size};
            columns_to_rows(from, ldb, rows.b, x), columns_to_rows(to, ldc, rows.c, y);
            body(x, y, false);
            return copy_rows_to_columns(y, rows.c, to, ldc);
          }
          if constexpr (always) {  // no memory for it
            for (int q = 0; q < width; ++q)
              body(dense_view<const T, 1, false>{from + q * ldb, ldb}, dense_view<T, 1, false>{to + q * ldc, ldc},
                  false);
            return;
          }
        }
        body(dense_view<const T, width, false>{from, ldb}, dense_view<T, width, false>{to, ldc}, width == 1);
      },
      first - 1);
}

}  // namespace qor::sparse
