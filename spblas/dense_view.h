// Dense operands as the kernels see them, and what entries do to their rows. Rows keep the numbers of the caller's
// index base: operands are shifted instead.
#pragma once
#include "numeric/block_lines.h"
#include "numeric/caches.h"
#include "numeric/neighbours.h"

namespace qor::spblas {

template<class T, int W> using dense_columns = neighbours<T, W>;

// A vector, or one or more columns of a dense matrix. (row) gives the row's element or its columns, the latter in
// registers. The elements of a complex vector may stand there too, one in each: products take fewer instructions. Of
// fewer columns than W the upper half begins as many early as are missing: what both halves hold is the same in both.
// Only a strip_view counts them: in most views none is, which loops needn't look up then.
template<class T, int W, bool RowMajor, bool InRegisters = (W > 1), class Missing = std::integral_constant<int64_t, 0>>
struct dense_view {
  using U = std::remove_const_t<T>;
  using V = register_of<U>;
  static constexpr int L = lanes_per_register<U>, half = std::max(W, L) / 2;
  using element = std::conditional_t<InRegisters, dense_columns<U, std::max(W, L)>, T>;
  using value = std::remove_const_t<element>;
  static constexpr bool row_major = RowMajor;
  static constexpr int width = W;
  T* at;
  int64_t ld;
  [[no_unique_address]] Missing missing{};

  dense_view from(int64_t row) const { return {place(row), ld, missing}; }
  dense_view shifted(int64_t rows) const { return from(-rows); }  // row number `rows` is the first
  template<int Columns> dense_view<T, Columns, RowMajor> strip(int64_t first) const { return {place(0, first), ld}; }
  T* place(int64_t row, int column = 0) const {
    const int64_t c = column - (W > 1 && column >= half ? missing : 0);
    return at + (RowMajor ? row * ld : row) + (RowMajor ? c : c * ld);  // a row's registers share its address
  }
  V part(int64_t row, int i) const {  // register i
    if constexpr (W == 1) return load_one(place(row));
    else if constexpr (!RowMajor) {
      V v;
#pragma GCC unroll 4
      for (int q = 0; q < L; ++q) set_lane<U, L>(v, q, *place(row, i * L + q));
      return v;
    } else if constexpr (W < L) return V(f64x2{load<double>(place(row)), load<double>(place(row, half))});
    else return load<V>(place(row, i * L));
  }
  value operator()(int64_t row) const {
    if constexpr (!InRegisters) return *place(row);
    else return value::each([&](int i) { return part(row, i); });
  }
  void put(int64_t row, const value& v) const {
    if constexpr (!InRegisters) *place(row) = v;
    else if constexpr (W == 1) store_one(place(row), v.part[0]);
    else
#pragma GCC unroll 8
      for (int i = 0; i < value::registers; ++i) {
        if constexpr (!RowMajor)
#pragma GCC unroll 4
          for (int q = 0; q < L; ++q) *place(row, i * L + q) = lane<T, L>(v.part[i], q);
        else if constexpr (W < L) store(place(row), f64x2(v.part[0])[0]), store(place(row, half), f64x2(v.part[0])[1]);
        else store(place(row, i * L), v.part[i]);
      }
  }
};

template<class T, int W, bool RowMajor, bool InRegisters = (W > 1)>
using strip_view = dense_view<T, W, RowMajor, InRegisters, int64_t>;

// body(missing), where none is a constant: most strips lack no column, and short rows can't afford to ask.
template<class Body> inline QOR_INLINE void known_if_none(int64_t missing, const Body& body) {
  missing == 0 ? body(std::integral_constant<int64_t, 0>()) : body(missing);
}

// body(0) .. body(n-1), for entries that meet values of type E. On some processors a loop runs at half speed if it has
// more than 12 instructions in one cache line, which is the linker's choice: two short entries a round don't fit into a
// line.
template<class E, class Body> inline QOR_INLINE void each_entry(int64_t n, const Body& body) {
  if constexpr (sizeof(E) <= 64) {
#pragma GCC unroll 2
    for (int64_t k = 0; k < n; ++k) body(k);
  } else
    for (int64_t k = 0; k < n; ++k) body(k);
}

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
template<class T, entry_use Use, class View> struct entry_times_row {
  using V = register_of<T>;
  static constexpr bool subtracted = Use.subtracted;
  V v, other{};  // complex: what the two products of each part take
  View row;

  entry_times_row(const factor<T>& alpha, const T* value, const View& x, int64_t row) : row(x.from(row)) {
    if constexpr (!is_complex<T>) v = alpha * broadcast(*value);
    else {
      if constexpr (sizeof(T) == 16) v = load<V>(value);
      else v = V(broadcast(load<double>(value)));
      v = alpha * (Use.conjugated ? conj_parts(v) : v);
      other = sizeof(T) == 16 ? swap_parts(v) : imag_twice(v);
      if constexpr (sizeof(T) == 8) v = real_twice(v);
    }
  }
  V part(int i) const {
    if constexpr (!is_complex<T>) return v * row.part(0, i);
    else if constexpr (sizeof(T) == 16) {
      const T* const x = row.place(0, i);
      return subtract_add(v * broadcast(x->re), other * broadcast(x->im));  // loads spread parts for nothing
    } else return subtract_add(v * row.part(0, i), other * swap_parts(row.part(0, i)));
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

// x / d for columns that stand side by side: whole registers of single values go by an estimate, and so does a column
// that only stands apart for want of memory.
template<class E, class T> inline E divided_abreast(const E& x, const T& d, bool apart = false) {
  if constexpr (!std::is_same_v<T, float>) return divided(x, d);
  else if constexpr (std::is_same_v<E, T>) return apart ? divided_by_estimate(x, d) : x / d;
  else return divided_by_estimate(x, d);
}

// Runs a kernel's body over the dense columns j .. n-1: strips of as many registers, then of a Divisor'th of them and
// so on; then single columns.
template<class T, int Registers = 8, int Divisor = 2, class Body>
inline QOR_INLINE void by_strips(int64_t n, const Body& body, int64_t j = 0) {
  constexpr int width = Registers * lanes_per_register<T>;
  if constexpr (width > 1)
    for (; j + width <= n; j += width) body(std::integral_constant<int, width>(), j);
  if constexpr (Registers / Divisor > 0) by_strips<T, Registers / Divisor, Divisor>(n, body, j);
  else
    for (; j < n; ++j) body(std::integral_constant<int, 1>(), j);
}

// The same where no result depends on how many columns stand together: columns left over share a strip that they fill
// by more than half, or by more than three quarters if it has over `Halved` registers. body(width, j, how many columns
// are missing); a width of two in single precision is a register whose halves are two columns each. Where an element
// fills a register, columns too many would take as long as another walk.
template<class T, int Width, int Halved = 4, class Body>
inline QOR_INLINE void by_overlapping_strips(int64_t n, const Body& body, int64_t j = 0) {
  constexpr int L = lanes_per_register<T>, columns = Width == 1 ? 1 : std::max(Width, L);
  constexpr int enough = L == 1 || Width <= L ? Width : Width > Halved * L ? Width * 3 / 4 + 1 : Width / 2 + 1;
  for (; j + enough <= n; j += columns)
    body(std::integral_constant<int, Width>(), j, enough == columns ? 0 : std::max<int64_t>(j + columns - n, 0));
  if constexpr (Width > 1) by_overlapping_strips<T, Width / 2, Halved>(n, body, j);
}

// How many row-major columns a strip takes. Where there are more, and the rows of C come from memory, all strips take
// some entries or rows before the next ones: then memory sees whole rows.
template<class T> inline constexpr int widest_strip = std::is_same_v<T, cdouble> ? 8 : 4 * lanes_per_register<T>;
template<class T> inline bool strips_take_turns(const dense_operands<T>& d, int64_t rows) {
  return d.columns > widest_strip<T> && rows * d.columns * int64_t(sizeof(T)) > beyond_own_caches;
}
// But entries far from the diagonal then fetch rows that have left the caches since the last strip. Where there are
// many, and more than a few strips, each takes all entries alone if it stays in the caches. many_beyond(n): whether too
// many entries stand more than n rows from the diagonal.
template<class T, class Beyond>
bool strips_go_alone(const dense_operands<T>& d, int64_t rows, const Beyond& many_beyond) {
  return d.columns > 4 * widest_strip<T> && rows * widest_strip<T> * int64_t(sizeof(T)) <= beyond_own_caches &&
         many_beyond(in_second_cache / (d.columns * int64_t(sizeof(T))));
}

// body(width, j, how many columns are missing, from, to): what the entries or rows from .. to-1, of `count`, do to a
// strip.
template<int Halved = 4, class T, class Body>
inline QOR_INLINE void over_strips(const dense_operands<T>& d, int64_t rows, int64_t count, const Body& body) {
  const int64_t some = strips_take_turns(d, rows) ? 64 : count;
  for (int64_t from = 0; from < count; from += some)
    by_overlapping_strips<T, widest_strip<T>, Halved>(d.columns,
        [&](auto width, int64_t j, int64_t missing) { body(width, j, missing, from, std::min(from + some, count)); });
}
template<class T> __attribute__((noinline)) void scale_rows(const dense_operands<T>& d, int64_t count, const T beta) {
  over_strips(d, count, count, [&](auto width, int64_t j, int64_t missing, int64_t from, int64_t to) {
    scale_rows(strip_view<T, width, true>{d.c + j, d.ldc, missing}, from, to - from, beta);
  });
}
template<class T> __attribute__((noinline)) void add_rows(const dense_operands<T>& d, int64_t count, const T alpha) {
  over_strips(d, count, count, [&](auto width, int64_t j, int64_t missing, int64_t from, int64_t to) {
    add_rows(strip_view<T, width, true>{d.c + j, d.ldc, missing},
        strip_view<const T, width, true>{d.b + j, d.ldb, missing}, from, to - from, alpha);
  });
}

}  // namespace qor::spblas
