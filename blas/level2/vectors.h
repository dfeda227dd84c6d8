// Vectors of level 2: registers of rows read and written through any walk, whole vectors gathered and
// scattered, and the scaling of y with which every product begins.
#pragma once
#include <algorithm>

#include "numeric/registers.h"
#include "numeric/vectors.h"

namespace qor::blas {

// Elements k .. k+L-1 of a walk in the first lanes of a register, zeros in the others. L is 1 or fills the register, or
// half of it if the elements stand side by side. Both ways are written out: by load_first alone, compilers inline some
// callers otherwise and packed triangles take up to a fifth longer.
template<int L, class T> inline register_of<T> load_rows(const T* x, int64_t k) {
  if constexpr (L == lanes_per_register<T>) return load<register_of<T>>(x + k);
  else if constexpr (L == 1) return load_one(x + k);
  else return load_first<L>(x + k);
}
template<int L, class T> inline auto load_rows(contiguous<T> x, int64_t k) {
  return load_rows<L>(static_cast<const T*>(x.at), k);
}
template<int L, class T> inline auto load_rows(strided<T> x, int64_t k) {
  using Value = std::remove_const_t<T>;
  if constexpr (L == 1) return load_one<Value>(&x[k]);
  else {
    register_of<Value> v;
#pragma GCC unroll 4
    for (int i = 0; i < L; ++i) set_lane<Value, L>(v, i, x[k + i]);
    return v;
  }
}

template<int L, class T> inline void store_rows(contiguous<T> y, int64_t k, const register_of<T>& v) {
  if constexpr (L == lanes_per_register<T>) store(y.at + k, v);
  else if constexpr (L == 1) store_one(y.at + k, v);
  else store_first<L>(y.at + k, v);
}
template<int L, class T> inline void store_rows(strided<T> y, int64_t k, const register_of<T>& v) {
  if constexpr (L == 1) store_one(&y[k], v);
  else {
#pragma GCC unroll 4
    for (int i = 0; i < L; ++i) y[k + i] = lane<T, L>(v, i);
  }
}

template<class T> inline int64_t step(contiguous<T>) { return 1; }
template<class T> inline int64_t step(strided<T> x) { return x.step; }
// The same walk from element k on.
template<class T> inline contiguous<T> from(contiguous<T> x, int64_t k) { return {x.at + k}; }
template<class T> inline strided<T> from(strided<T> x, int64_t k) { return {x.first + k * x.step, x.step}; }

// By registers: what is stored in pieces and soon loaded whole would hold the processor up.
template<class X, class T> inline void gather(int64_t n, X x, T* to) {
  constexpr int L = lanes_per_register<T>;
  int64_t k = 0;
  for (; k + L <= n; k += L) store(to + k, load_rows<L>(x, k));
  for (; k < n; ++k) to[k] = x[k];
}
template<class T, class Y> inline void scatter(int64_t n, const T* from, Y y) {
  for (int64_t k = 0; k < n; ++k) y[k] = from[k];
}

// y := beta * y. With beta = 0 the old y is not read: NaN and infinity in it disappear.
template<class T, class Y> inline void scale(int64_t n, T beta, Y y) {
  if (is_one(beta)) return;
  if (is_zero(beta)) {
    constexpr int L = lanes_per_register<T>;
    register_of<T> zeros = {};
    keep_in_register(zeros);  // or the compiler calls memset, which takes longer than a small product
    int64_t k = 0;
    for (; k + L <= n; k += L) store_rows<L>(y, k, zeros);
    for (; k < n; ++k) store_rows<1>(y, k, zeros);
  } else
    for (int64_t k = 0; k < n; ++k) y[k] = y[k] * beta;
}
template<class T> inline void scale(int64_t n, T beta, T* y, int64_t incy) {
  if (incy == 1) scale(n, beta, contiguous<T>{y});
  else scale(n, beta, standard_walk(y, n, incy));
}

// Calls work(x, y) with contiguous walks when both increments are 1, else with strided ones: one source, two paths.
template<class X, class Y, class Work>
inline QOR_INLINE void with_walks(
    int64_t x_length, X* x, int64_t incx, int64_t y_length, Y* y, int64_t incy, const Work& work) {
  if (incx == 1 && incy == 1) work(contiguous<X>{x}, contiguous<Y>{y});
  else work(standard_walk(x, x_length, incx), standard_walk(y, y_length, incy));
}
template<class X, class Work> inline QOR_INLINE void with_walk(int64_t n, X* x, int64_t incx, const Work& work) {
  if (incx == 1) work(contiguous<X>{x});
  else work(standard_walk(x, n, incx));
}

}  // namespace qor::blas
