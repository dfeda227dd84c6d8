// Operations that treat each pair of elements alone: AXPY, AXPBY, SCAL, COPY, SWAP and the rotations.
// Each is one formula on registers; complex formulas add their products in the order that is promised.
#include <cstring>

#include "export.h"
#include "level1.h"
#include "numeric/registers.h"
#include "numeric/vectors.h"
#include "qor_blas_level1.h"

namespace qor::blas {
namespace {

// The compiler would rather load a register twice than copy it, which is slower.
template<class V> V loaded_once(V v) {
  keep_in_register(v);
  return v;
}

// How many elements come before y stands on 16 bytes; 0 where it never will.
template<class T> int64_t elements_to_alignment(const T* y) {
  // The negation is unsigned, so -address % 16 is the number of bytes up to the next boundary: a
  // float whose address ends in 4 has 12 bytes or 3 elements to go. An address that isn't a
  // multiple of the element's size never gets there by whole elements.
  const auto address = reinterpret_cast<uintptr_t>(y);
  return address % sizeof(T) ? 0 : -address % 16 / sizeof(T);
}

// op(x, y) on every pair of elements, in registers that hold several of them or one. It may change both; what
// is const is not stored. With an increment of 0 each step sees what the one before it stored.
template<class X, class Y, class Op>
inline QOR_INLINE void for_each_pair(int64_t n, X* x, int64_t incx, Y* y, int64_t incy, const Op& op) {
  constexpr int L = lanes_per_register<Y>;
  // Both operands are loaded before either is stored, so x and y may be the same memory, as they
  // are in scal.
  const auto step = [&op]<int N>(std::integral_constant<int, N>, X* x, Y* y) {       // N neighbours
    register_of<Y> u = load_first<N, Y>(x), v = load_first<N>(y);
    op(u, v);
    if constexpr (!std::is_const_v<X>) store_first<N>(x, u);
    store_first<N>(y, v);
  };
  const std::integral_constant<int, 1> one;
  const std::integral_constant<int, L> whole;

  // copy and swap pass on an n that nobody has checked, so zero and negative counts have to end
  // here.
  if (n <= 0) return;
  // Two increments of -1 pair x[i] with y[i] just as two of 1 do, only in the opposite order, so
  // they share the path for neighbours.
  if ((incx != 1 || incy != 1) && (incx != -1 || incy != -1)) {
    x = &standard_walk(x, n, incx)[0], y = &standard_walk(y, n, incy)[0];
#pragma GCC unroll 4
    for (int64_t k = 0; k < n; ++k, x += incx, y += incy) step(one, x, y);
    return;
  }
  if (n >= 128)                                        // aligned stores pay from here on
    for (int64_t lead = elements_to_alignment(y); lead > 0; --lead, --n) step(one, x++, y++);
  // Rounds of two short steps crowd the instruction cache of some processors;
  // rounds of four long ones look less far ahead.
  constexpr int round = std::is_same_v<Y, cfloat> ? 2 * L : 4 * L;
  // For floats, with L = 4 and n = 31, in_rounds is 16 and in_twos 24. One round takes elements 0
  // to 15, two registers 16 to 23, one register 24 to 27, the half register 28 and 29, and the
  // last step 30.
  const int64_t in_rounds = n & -round, in_twos = n & -2 * L;          // registers
  for (int64_t k = 0; k < in_rounds; k += round)
    for (int i = 0; i < round; i += L) step(whole, x + k + i, y + k + i);
  // A round is at most four registers, so no more than one such pair is left over. For cfloat a
  // round is itself two registers and this never runs.
  if (in_rounds < in_twos) step(whole, x + in_rounds, y + in_rounds), step(whole, x + in_rounds + L, y + in_rounds + L);
  if (n & L) [[likely]]
    step(whole, x + in_twos, y + in_twos);
  if constexpr (L == 4)
    if (n & 2) [[likely]]
      step(std::integral_constant<int, 2>{}, x + (n & -4), y + (n & -4));
  // With one lane to a register, n & L above has already taken the odd element.
  if constexpr (L > 1)
    if (n & 1) [[likely]]
      step(one, x + n - 1, y + n - 1);
}

}  // namespace

template<class T> void axpy(int64_t n, T alpha, const T* x, int64_t incx, T* y, int64_t incy) {
  // y isn't touched then, so a NaN in x doesn't reach it.
  if (is_zero(alpha)) return;
  const factor<T> a(alpha);
  if constexpr (!is_complex<T>) for_each_pair(n, x, incx, y, incy, [a](auto x, auto& y) { y = y + a * x; });
  else {
    // An odd last cfloat among neighbours is kept out of the loop, because there a * x is complete
    // before y joins, while add_by_parts brings the parts of the product to y. The order decides
    // how the result is rounded.
    const int64_t last = std::is_same_v<T, cfloat> && incx == 1 && incy == 1 ? n & 1 : 0;  // forms its product first
    for_each_pair(n - last, x, incx, y, incy, [a](auto x, auto& y) { y = a.add_by_parts(y, x); });
    if (last) store_one(y + n - 1, load_one(y + n - 1) + a * load_one(x + n - 1));
  }
}

template<class T> void axpby(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  if (is_zero(alpha) && is_one(beta)) return;
  const factor<T> a(alpha), b(beta);
  // Here y is overwritten, so a NaN it held is gone. alpha may be 0 too; x is still multiplied,
  // and its NaN does reach y.
  if (is_zero(beta)) return for_each_pair(n, x, incx, y, incy, [a](auto x, auto& y) { y = a * x; });
  const auto sum_of_products = [a, b](auto x, auto& y) { y = a * loaded_once(x) + b * loaded_once(y); };
  if constexpr (!is_complex<T>) for_each_pair(n, x, incx, y, incy, sum_of_products);
  else if (incx != 1 || incy != 1)
    for_each_pair(n, x, incx, y, incy, [a, b](auto x, auto& y) {
      // Products with real parts come first, then those with a.im, then b.im. For a = 1 + 2i and x
      // = 3 + 4i, a.re * x is (3, 4) and a.im * swap_parts(x) is (8, 6); subtracting in the real
      // part and adding in the imaginary one gives (-5, 10).
      y = subtract_add(subtract_add(b.re * y + a.re * x, a.im * swap_parts(x)), b.im * swap_parts(y));
    });
  else if constexpr (std::is_same_v<T, cfloat>)
    for_each_pair(n, x, 1, y, 1, [a, b](auto x, auto& y) { y = b.add_by_parts(a * x, y); });
  else for_each_pair(n, x, 1, y, 1, sum_of_products);
}

template<class T> void scal(int64_t n, T alpha, T* x, int64_t incx) {
  // Only double takes this way out. An alpha of 0 has none: elements are multiplied, so a NaN
  // stays a NaN.
  if (std::is_same_v<T, double> && is_one(alpha)) return;
  const factor<T> a(alpha);
  // The same memory serves as both operands; const T for the first keeps it from being stored
  // twice.
  for_each_pair<const T>(n, x, incx, x, incx, [a](auto, auto& x) { x = a * x; });
}

template<class R> void scal(int64_t n, R alpha, complex_value<R>* x, int64_t incx) {
  // Neighbouring complex numbers are 2 * n reals, and a real factor treats both parts alike. For
  // doubles this also brings the early return for an alpha of 1.
  if (incx == 1) return scal(2 * n, alpha, &x->re, 1);
  const factor<R> a(alpha);
  for_each_pair<const complex_value<R>>(n, x, incx, x, incx, [a](auto, auto& x) { x = a * x; });
}

template<class T> void copy(int64_t n, const T* x, int64_t incx, T* y, int64_t incy) {
  // memmove allows the ranges to overlap. n has to be positive here, since a negative one would
  // turn into a huge size; for_each_pair simply returns for it.
  if (n > 0 && incx == incy && (incx == 1 || incx == -1)) std::memmove(y, x, n * sizeof *x);
  else for_each_pair(n, x, incx, y, incy, [](auto x, auto& y) { y = x; });
}

template<class T> void swap(int64_t n, T* x, int64_t incx, T* y, int64_t incy) {
  for_each_pair(n, x, incx, y, incy, [](auto& x, auto& y) { std::swap(x, y); });
}

namespace {

// Each form computes x = c * x + s * y and y = c * y - conj(s) * x with the x from before, hence
// the copy in old. The forms differ in the order of the additions and so in rounding. A real sine
// acts on both parts of complex elements alike.
template<class T, class S> void rotate(int64_t n, T* x, int64_t incx, T* y, int64_t incy, real_of<T> cosine, S sine) {
  const auto c = broadcast(cosine);
  if constexpr (!is_complex<S>) {
    const auto s = broadcast(sine);
    for_each_pair(n, x, incx, y, incy, [c, s](auto& x, auto& y) {
      const auto old = x;
      x = c * x + s * y;
      y = c * y - s * old;
    });
  } else if constexpr (std::is_same_v<T, cdouble>) {
    const factor<T> s(sine);
    for_each_pair(n, x, incx, y, incy, [c, s](auto& x, auto& y) {
      const auto old = x;
      x = s.add_by_parts(c * x, y);
      // Subtracting conj(s) * old takes s.im * old.im from the real part and adds s.im * old.re to
      // the imaginary one, which is what subtract_add does with the swapped parts.
      y = subtract_add(c * y - s.re * old, s.im * swap_parts(old));
    });
  } else {  // here the products with si come first in imaginary parts
    const f32x4 s = {sine.re, sine.im, sine.re, sine.im}, s_swapped = swap_parts(s);
    for_each_pair(n, x, incx, y, incy, [c, s, s_swapped](auto& x, auto& y) {
      const auto old = x;
      // s times the real part of y gives (s.re * y.re, s.im * y.re), and s_swapped times its
      // imaginary part gives (s.im * y.im, s.re * y.im); subtract_add joins them into the complex
      // product.
      x = subtract_add(c * x + s * real_twice(y), s_swapped * imag_twice(y));
      y = subtract_add(c * y, s * real_twice(old)) - s_swapped * imag_twice(old);
    });
  }
}

// param holds the flag, then h11, h21, h12, h22, column by column. -2 leaves the vectors alone,
// and other negative flags use all four entries. With 0 the diagonal counts as ones and isn't
// read. Otherwise h12 counts as 1 and h21 as -1, unread as well; a NaN flag ends up there too.
template<class R> void rotate_modified(int64_t n, R* x, int64_t incx, R* y, int64_t incy, const R* param) {
  const R flag = param[0];
  if (flag == -2) return;
  if (flag < 0) {
    const auto h11 = broadcast(param[1]), h21 = broadcast(param[2]), h12 = broadcast(param[3]),
               h22 = broadcast(param[4]);
    for_each_pair(n, x, incx, y, incy, [=](auto& x, auto& y) {
      const auto old = x;
      x = h11 * x + h12 * y;
      y = h21 * old + h22 * y;
    });
  } else if (flag == 0) {
    const auto h21 = broadcast(param[2]), h12 = broadcast(param[3]);
    for_each_pair(n, x, incx, y, incy, [=](auto& x, auto& y) {
      const auto old = x;
      x = x + h12 * y;
      y = h21 * old + y;
    });
  } else {
    const auto h11 = broadcast(param[1]), h22 = broadcast(param[4]);
    // With h11 = 2, h22 = 3, x = 1 and y = 5, x becomes 2 + 5 = 7 and y becomes 15 - 1 = 14.
    for_each_pair(n, x, incx, y, incy, [=](auto& x, auto& y) {
      const auto old = x;
      x = h11 * x + y;
      y = h22 * y - old;
    });
  }
}

}  // namespace

// The entries of axpy, axpby and scal check n before they read the scalars. axpy needs that: for
// neighbouring cfloat, n = -1 would make last 1 and write in front of y. Scalars go on by value,
// so they may lie in a vector that is being changed. copy and swap deal with such an n themselves.
#define VECTOR_UPDATES(p, T)                                                                                         \
  template void axpy(int64_t, T, const T*, int64_t, T*, int64_t);                                                    \
  template void axpby(int64_t, T, const T*, int64_t, T, T*, int64_t);                                                \
  template void scal(int64_t, T, T*, int64_t);                                                                       \
  template void copy(int64_t, const T*, int64_t, T*, int64_t);                                                       \
  template void swap(int64_t, T*, int64_t, T*, int64_t);                                                             \
  QOR_KERNEL void qor_blas_ry4_x##p##axpy(                                                                           \
      const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y, const int64_t* incy) {                \
    if (*n > 0) axpy(*n, *alpha, x, *incx, y, *incy);                                                                \
  }                                                                                                                  \
  QOR_KERNEL void qor_blas_ry4_x##p##axpby(                                                                          \
      const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) { \
    if (*n > 0) axpby(*n, *alpha, x, *incx, *beta, y, *incy);                                                        \
  }                                                                                                                  \
  QOR_KERNEL void qor_blas_ry4_x##p##scal(const int64_t* n, const T* alpha, T* x, const int64_t* incx) {             \
    if (*n > 0) scal(*n, *alpha, x, *incx);                                                                          \
  }                                                                                                                  \
  QOR_KERNEL void qor_blas_ry4_x##p##copy(                                                                           \
      const int64_t* n, const T* x, const int64_t* incx, T* y, const int64_t* incy) {                                \
    copy(*n, x, *incx, y, *incy);                                                                                    \
  }                                                                                                                  \
  QOR_KERNEL void qor_blas_ry4_x##p##swap(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy) {  \
    swap(*n, x, *incx, y, *incy);                                                                                    \
  }
QOR_FOR_ALL(VECTOR_UPDATES)

#define SCALE_BY_REAL(name, R)                                                      \
  template void scal(int64_t, R, complex_value<R>*, int64_t);                       \
  QOR_KERNEL void qor_blas_ry4_x##name##scal(                                       \
      const int64_t* n, const R* alpha, complex_value<R>* x, const int64_t* incx) { \
    if (*n > 0) scal(*n, *alpha, x, *incx);                                         \
  }
SCALE_BY_REAL(cs, float)
SCALE_BY_REAL(zd, double)

#define ROTATE(name, T, R, S)                                                                           \
  QOR_KERNEL void qor_blas_ry4_x##name##rot(                                                            \
      const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const R* c, const S* s) { \
    if (*n > 0) rotate(*n, x, *incx, y, *incy, *c, *s);                                                 \
  }
ROTATE(s, float, float, float)
ROTATE(d, double, double, double)
ROTATE(cs, cfloat, float, float)
ROTATE(zd, cdouble, double, double)
ROTATE(c, cfloat, float, cfloat)
ROTATE(z, cdouble, double, cdouble)

#define ROTATE_MODIFIED(p, R)                                                                   \
  QOR_KERNEL void qor_blas_ry4_x##p##rotm(                                                      \
      const int64_t* n, R* x, const int64_t* incx, R* y, const int64_t* incy, const R* param) { \
    if (*n > 0) rotate_modified(*n, x, *incx, y, *incy, param);                                 \
  }
QOR_FOR_REAL(ROTATE_MODIFIED)

}  // namespace qor::blas
