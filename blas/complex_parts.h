// Complex matrices as two real ones: one holds the real parts, the other the imaginary parts.
#pragma once
#include "numeric/options.h"
#include "numeric/registers.h"

namespace qor::blas {

// `next`: from one line to the next, in both. Two planes; or one matrix whose columns
// go in pairs: im = re + ld and next = 2 ld.
template<class R> struct two_parts {
  R *re, *im;
  int64_t next;
};

namespace detail {

inline f32x4 even_lanes(f32x4 a, f32x4 b) { return _mm_shuffle_ps(a, b, 0x88); }
inline f32x4 odd_lanes(f32x4 a, f32x4 b) { return _mm_shuffle_ps(a, b, 0xdd); }
inline f64x2 even_lanes(f64x2 a, f64x2 b) { return _mm_unpacklo_pd(a, b); }
inline f64x2 odd_lanes(f64x2 a, f64x2 b) { return _mm_unpackhi_pd(a, b); }
inline f32x4 low_pairs(f32x4 a, f32x4 b) { return _mm_unpacklo_ps(a, b); }
inline f32x4 high_pairs(f32x4 a, f32x4 b) { return _mm_unpackhi_ps(a, b); }
inline f64x2 low_pairs(f64x2 a, f64x2 b) { return _mm_unpacklo_pd(a, b); }
inline f64x2 high_pairs(f64x2 a, f64x2 b) { return _mm_unpackhi_pd(a, b); }

// alpha times `lines` lines of `length` numbers, each conjugated first if told so. Element i of line j lies at
// x[i * along + j * across]; one of the steps is 1.
template<bool Conjugate, bool Multiply, class R>
void split(int64_t length, int64_t lines, const complex_value<R>* x, int64_t along, int64_t across,
    const complex_value<R>& alpha, const two_parts<R>& to) {
  using V = register_of<R>;
  constexpr int L = lanes_per_register<R>;
  const auto put = [&](int64_t i, int64_t j, auto re, auto im) {
    if constexpr (Conjugate) im = -im;
    const auto product_re = alpha.re * re - alpha.im * im, product_im = alpha.re * im + alpha.im * re;
    store(to.re + i + j * to.next, Multiply ? product_re : re);
    store(to.im + i + j * to.next, Multiply ? product_im : im);
  };
  const auto numbers = [](const complex_value<R>* from) { return load<V>(from); };
  const int64_t whole = length / L * L;
  int64_t j = 0;
  if (along == 1)
    for (; j < lines; ++j)
      for (int64_t i = 0; i < whole; i += L) {
        const V first = numbers(x + i + j * across), second = numbers(x + i + L / 2 + j * across);
        put(i, j, even_lanes(first, second), odd_lanes(first, second));
      }
  else  // a square of reals: parts of some lines, one below the other
    for (; j + L / 2 <= lines; j += L / 2)
      for (int64_t i = 0; i < whole; i += L) {
        V part[L];
        for (int q = 0; q < L; ++q) part[q] = numbers(x + (i + q) * along + j);
        transpose_square<L>(part);
        for (int q = 0; q < L / 2; ++q) put(i, j + q, part[2 * q], part[2 * q + 1]);
      }
  const auto single = [&](int64_t i, int64_t j) {
    const complex_value<R> v = x[i * along + j * across];
    put(i, j, v.re, v.im);
  };
  for (int64_t left = j; left < lines; ++left)
    for (int64_t i = 0; i < whole; ++i) single(i, left);
  for (int64_t i = whole; i < length; ++i)
    for (j = 0; j < lines; ++j) single(i, j);
}

}  // namespace detail

// The same with everything chosen at run time. A product by 1 is only formed where it is asked for: infinities show.
template<class R>
void split_lines(bool conjugate, int64_t length, int64_t lines, const complex_value<R>* x, int64_t along,
    int64_t across, const complex_value<R>& alpha, bool multiplies_by_one, const two_parts<R>& to) {
  const bool multiplies = multiplies_by_one || !is_one(alpha);
  const auto run = conjugate    ? multiplies ? detail::split<true, true, R> : detail::split<true, false, R>
                      : multiplies ? detail::split<false, true, R>
                                : detail::split<false, false, R>;
  run(length, lines, x, along, across, alpha, to);
}

// to := the parts of alpha op(X), column by column.
template<class R>
void split_parts(transposition op, int64_t rows, int64_t columns, const complex_value<R>* x, int64_t ldx,
    const complex_value<R>& alpha, bool multiplies_by_one, const two_parts<R>& to) {
  const bool plain = op == transposition::none;
  split_lines(op == transposition::conjugated, rows, columns, x, plain ? 1 : ldx, plain ? ldx : 1, alpha,
      multiplies_by_one, to);
}

// C := the numbers with these parts + beta C. With beta = 0 C is not read.
template<class R>
void merge_parts(int64_t rows, int64_t columns, const two_parts<const R>& from, const complex_value<R>& beta,
    complex_value<R>* c, int64_t ldc) {
  using T = complex_value<R>;
  using V = register_of<R>;
  constexpr int L = lanes_per_register<R>;
  const auto put = [&](const auto& old) {  // old(c): what joins the sum, or nothing
    constexpr bool adds = !std::is_null_pointer_v<std::decay_t<decltype(old)>>;
    for (int64_t j = 0; j < columns; ++j) {
      const R *re = from.re + j * from.next, *im = from.im + j * from.next;
      T* to = c + j * ldc;
      int64_t i = 0;
      for (; i + L <= rows; i += L) {
        const V a = load<V>(re + i), b = load<V>(im + i);
        V first = detail::low_pairs(a, b), second = detail::high_pairs(a, b);
        if constexpr (adds) first = old(load<V>(to + i)) + first, second = old(load<V>(to + i + L / 2)) + second;
        store(to + i, first), store(to + i + L / 2, second);
      }
      for (; i < rows; ++i) {
        const T sum{re[i], im[i]};
        if constexpr (adds) to[i] = old(to[i]) + sum;
        else to[i] = sum;
      }
    }
  };
  if (is_zero(beta)) put(nullptr);
  else if (is_one(beta)) put([](auto c) { return c; });
  else
    put([beta, by = factor<T>(beta)](auto c) {
      if constexpr (std::is_same_v<decltype(c), T>) return beta * c;
      else return by * c;
    });
}

}  // namespace qor::blas
