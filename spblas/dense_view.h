// Dense operands as the kernels see them, and what entries do to their rows. Rows keep the numbers of the caller's
// index base: operands are shifted instead.
#pragma once
#include "numeric/neighbours.h"

namespace qor::spblas {

template<class T, int W> using dense_columns = neighbours<T, W>;

// A vector, or one or more columns of a dense matrix. (row) gives the row's element or its columns, the latter in
// registers. The elements of a complex vector may stand there too, one in each: products take fewer instructions.
template<class T, int W, bool RowMajor, bool InRegisters = (W > 1)> struct dense_view {
  using element = std::conditional_t<InRegisters,
      dense_columns<std::remove_const_t<T>, std::max(W, lanes_per_register<std::remove_const_t<T>>)>, T>;
  using value = std::remove_const_t<element>;
  static constexpr bool row_major = RowMajor;
  static constexpr int width = W;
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
template<class T, entry_use Use> struct entry_times_row {
  using V = register_of<T>;
  static constexpr bool subtracted = Use.subtracted;
  V v, other{};  // complex: what the two products of each part take
  const T* row;

  entry_times_row(const factor<T>& alpha, const T* value, const T* row) : row(row) {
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

}  // namespace qor::spblas
