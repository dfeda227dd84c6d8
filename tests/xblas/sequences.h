// The steps in which each internal precision computes, one rounded operation a line, on single numbers.
#pragma once
#include "support/values.h"

namespace qor::test {

// A number as the unevaluated sum of two doubles, the tail holding what the head had to round off.
struct pair {
  double head, tail;
};
// The rounded sum and its exact error, whichever operand is larger. For 1e16 and 1, s is 1e16,
// from_b is 1 and from_a is 0, which gives {1e16, 1}. The compiler must not reorder these
// operations, or the error vanishes.
inline pair two_sum(double a, double b) {
  const double s = a + b, part = s - a, from_b = b - part, rest = s - part, from_a = a - rest;
  return {s, from_b + from_a};
}
// Cuts a into two parts short enough for the products in two_product to be exact.
inline pair split(double a) {
  const double c = 134217729.0 * a, d = c - a, high = c - d;
  return {high, a - high};
}
inline pair two_product(double u, double v) {
  const double p = u * v;
  const pair a = split(u), b = split(v);
  // The error of p, gathered from the largest partial product to the smallest. The order keeps
  // these steps free of rounding.
  double e = a.head * b.head - p;
  e = e + a.head * b.tail;
  e = e + a.tail * b.head;
  e = e + a.tail * b.tail;
  return {p, e};
}
// Heads and tails are added with their errors, which then move up in two rounds. For {1e16, 1} +
// {-1e16, 0} the heads cancel, the 1 from the tails becomes the head, and the result is {1, 0}.
inline pair operator+(pair a, pair b) {
  auto [s1, s2] = two_sum(a.head, b.head);
  auto [t1, t2] = two_sum(a.tail, b.tail);
  s2 = s2 + t1;
  t1 = s1 + s2;
  s2 = s2 - (t1 - s1);
  t2 = t2 + s2;
  const double head = t1 + t2;
  return {head, t2 - (head - t1)};
}
inline pair operator-(pair a) { return {-a.head, -a.tail}; }
inline pair operator*(pair a, double b) {
  const pair c = two_product(a.head, b);
  const double c2 = a.tail * b, t1 = c.head + c2, t2 = (c2 - (t1 - c.head)) + c.tail, head = t1 + t2;
  return {head, t2 - (head - t1)};
}

// Sums of products of T, held in W.
template<class T, class W> struct plain_sums {
  using wide = std::conditional_t<is_complex<T>, complex_value<W>, W>;
  using sum = wide;
  // Widening comes before the multiplication, so products round in W and not in T.
  static wide of(T x) {
    if constexpr (is_complex<T>) return {W(x.re), W(x.im)};
    else return W(x);
  }
  static sum product(T a, T x) { return of(a) * of(x); }
  static sum real_product(T a, T x) {
    // Leaves a.im out altogether, since it may be NaN on a hermitian diagonal.
    if constexpr (is_complex<T>) return {W(a.re) * W(x.re), W(a.re) * W(x.im)};
    else return product(a, x);
  }
  static sum scaled(sum s, T alpha) { return of(alpha) * s; }
  static sum add(sum a, sum b) { return a + b; }
  static T rounded(sum s) {
    if constexpr (is_complex<T>) return {real_of<T>(s.re), real_of<T>(s.im)};
    else return T(s);
  }
};

// The same in pairs of doubles. Products of single-precision data are exact in one double, and those of complex ones
// are joined before they meet the sum.
template<class T> struct paired_sums {
  static constexpr bool single = sizeof(real_of<T>) == 4;
  struct complex_pair {
    pair re, im;
  };
  using sum = std::conditional_t<is_complex<T>, complex_pair, pair>;

  static pair part(double a, double x) { return single ? pair{a * x, 0} : two_product(a, x); }
  static pair joined(double a, double b) {
    const auto [s, e] = two_sum(a, b);
    const double head = s + e;
    return {head, e - (head - s)};
  }
  static sum product(T a, T x) {
    if constexpr (!is_complex<T>) return part(a, x);
    else if constexpr (single) {
      // Converted to double first: the four products are then exact, and joined adds them two by
      // two.
      const double ar = a.re, ai = a.im, xr = x.re, xi = x.im;
      return {joined(ar * xr, -(ai * xi)), joined(ar * xi, ai * xr)};
    } else return {part(a.re, x.re) + -part(a.im, x.im), part(a.re, x.im) + part(a.im, x.re)};
  }
  static sum real_product(T a, T x) {
    if constexpr (is_complex<T>) return {part(a.re, x.re), part(a.re, x.im)};
    else return product(a, x);
  }
  static sum scaled(sum s, T w) {
    if constexpr (is_complex<T>) return {s.re * w.re + -(s.im * w.im), s.im * w.re + s.re * w.im};
    else return s * w;
  }
  static sum add(sum a, sum b) {
    if constexpr (is_complex<T>) return {a.re + b.re, a.im + b.im};
    else return a + b;
  }
  // The tail can go, because the last step of each operation has already rounded the whole into
  // the head. Single precision rounds once more here.
  static T rounded(sum s) {
    if constexpr (is_complex<T>) return {real_of<T>(s.re.head), real_of<T>(s.im.head)};
    else return T(s.head);
  }
};

}  // namespace qor::test
