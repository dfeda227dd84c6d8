// Small tiles of matrices, moved and transposed in registers. An element may be conjugated and scaled on
// its way. A matrix is m lines of n neighbouring elements, a line ld elements after the one before.
#pragma once
#include <algorithm>

#include "numeric/registers.h"

namespace qor::trans {

// What happens to an element: alpha * x, or alpha * conj(x). Unit: alpha is one and no product is formed, so
// that bits move as they are (a complex product with one turns an infinity into a NaN).
template<class T, bool Conj, bool Unit> struct element_change {
  factor<T> by;
  explicit element_change(T alpha) : by(alpha) {}
  inline QOR_INLINE register_of<T> operator()(register_of<T> v) const {
    if constexpr (Conj && is_complex<T>) v = conj_parts(v);
    return by * v;
  }
};
template<class T, bool Conj> struct element_change<T, Conj, true> {
  inline QOR_INLINE register_of<T> operator()(register_of<T> v) const {
    if constexpr (Conj && is_complex<T>) v = conj_parts(v);
    return v;
  }
};
template<class T> using scaled = element_change<T, false, false>;
template<class T> using unchanged = element_change<T, false, true>;

template<class T, class Change> inline QOR_INLINE void move_one(const Change& change, const T* from, T* to) {
  store_one(to, change(load_one(from)));
}

// A square as wide as a register, one register a line.
template<class T> struct register_tile {
  static constexpr int side = lanes_per_register<T>;
  register_of<T> line[side];

  inline QOR_INLINE static register_tile load(const T* from, uint64_t ld) {
    register_tile t;
#pragma GCC unroll 4
    for (int i = 0; i < side; ++i) t.line[i] = qor::load<register_of<T>>(from + i * ld);
    return t;
  }
  inline QOR_INLINE void store(T* to, uint64_t ld) const {
#pragma GCC unroll 4
    for (int i = 0; i < side; ++i) qor::store(to + i * ld, line[i]);
  }
  inline QOR_INLINE register_tile transposed() const {
    register_tile t = *this;
    transpose_square<side>(t.line);
    return t;
  }
  template<class Change> inline QOR_INLINE register_tile changed(const Change& change) const {
    register_tile t;
#pragma GCC unroll 4
    for (int i = 0; i < side; ++i) t.line[i] = change(line[i]);
    return t;
  }
};

// b := the transpose of m lines of n elements. The last tiles begin early enough to be whole: what they share with
// the ones before is written twice. `change` is a copy, which no store can alter: its factor stays in a register.
template<class T, class Change>
inline QOR_INLINE void transpose_tile(
    uint64_t m, uint64_t n, Change change, const T* a, uint64_t lda, T* b, uint64_t ldb) {
  constexpr uint64_t side = register_tile<T>::side, last = side > 1 ? side : 0;  // tiles of one element always fit
  if (n == 1) {  // without a loop inside the loop
    for (uint64_t i = 0; i < m; ++i) move_one(change, a + i * lda, b + i);
    return;
  }
  if (m < side || n < side) {
    for (uint64_t i = 0; i < m; ++i)
      for (uint64_t j = 0; j < n; ++j) move_one(change, a + i * lda + j, b + j * ldb + i);
    return;
  }
  for (uint64_t next = 0; next < m; next += side) {
    const uint64_t i = std::min(next, m - last);
    const auto move = [&](uint64_t j) QOR_INLINE {
      register_tile<T>::load(a + i * lda + j, lda).changed(change).transposed().store(b + j * ldb + i, ldb);
    };
#pragma GCC unroll 4
    for (uint64_t j = 0; j < n - last; j += side) move(j);
    if (last) move(n - last);
  }
}

// x, m lines of n elements, changes places with the transpose of y.
template<class T, class Change>
inline QOR_INLINE void swap_tiles(uint64_t m, uint64_t n, const Change& change, T* x, T* y, uint64_t ld) {
  constexpr uint64_t side = register_tile<T>::side;
  const uint64_t whole_m = m - m % side, whole_n = n - n % side;
  const auto swap_elements = [&](uint64_t i, uint64_t end_i, uint64_t first_j) {
    for (; i < end_i; ++i)
      for (uint64_t j = first_j; j < n; ++j) {
        T *const at_x = x + i * ld + j, *const at_y = y + j * ld + i;
        const auto from_x = load_one(at_x);
        move_one(change, at_y, at_x);
        store_one(at_y, change(from_x));
      }
  };
  for (uint64_t i = 0; i < whole_m; i += side)
#pragma GCC unroll 4
    for (uint64_t j = 0; j < whole_n; j += side) {
      T *const at_x = x + i * ld + j, *const at_y = y + j * ld + i;
      const auto from_x = register_tile<T>::load(at_x, ld), from_y = register_tile<T>::load(at_y, ld);
      from_y.changed(change).transposed().store(at_x, ld);
      from_x.changed(change).transposed().store(at_y, ld);
    }
  swap_elements(0, whole_m, whole_n);
  swap_elements(whole_m, m, 0);
}

// A square on the diagonal, transposed where it stands.
template<class T, class Change> void transpose_diagonal_tile(uint64_t n, const Change& change, T* x, uint64_t ld) {
  constexpr uint64_t side = register_tile<T>::side;
  uint64_t i = 0;
  for (; i + side <= n; i += side) {
    T* const corner = x + i * ld + i;
    register_tile<T>::load(corner, ld).changed(change).transposed().store(corner, ld);
    swap_tiles(side, n - i - side, change, corner + side, corner + side * ld, ld);
  }
  for (; i < n; ++i) {
    T* const corner = x + i * ld + i;
    move_one(change, corner, corner);
    swap_tiles(1, n - i - 1, change, corner + 1, corner + ld, ld);
  }
}

}  // namespace qor::trans
