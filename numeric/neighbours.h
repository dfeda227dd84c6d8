// Some neighbouring values as one: what is written for a single value works for them.
#pragma once
#include "divisor.h"

namespace qor {

// Treats W adjacent values of T as a row of 16-byte registers and does arithmetic on them register
// by register. Loads and stores move whole registers at unaligned addresses, and the operators
// build their result through `each`, so operands stay unchanged. A `multiple` or `pair_sum` holds
// only factors and pointers; its products are formed when a sum or a conversion asks for
// `part(i)`.
template<class T, int W> struct neighbours {
  using V = register_of<T>;
  // W must be a multiple of `lanes_each`, as the division drops a remainder: 8 floats take 2
  // registers, but 6 would get one and lose two values.
  static constexpr int width = W, lanes_each = lanes_per_register<T>, registers = W / lanes_each;
  V part[registers];

  template<class Make> static neighbours each(const Make& make) {       // make(i): register i
    neighbours x;
#pragma GCC unroll 8
    for (int i = 0; i < registers; ++i) x.part[i] = make(i);
    return x;
  }
  static neighbours load_from(const T* at) {
    return each([&](int i) { return load<V>(at + i * lanes_each); });
  }
  void store_to(T* at) const {
#pragma GCC unroll 8
    for (int i = 0; i < registers; ++i) store(at + i * lanes_each, part[i]);
  }

  friend neighbours operator+(const neighbours& a, const neighbours& b) {
    return each([&](int i) { return a.part[i] + b.part[i]; });
  }
  friend neighbours operator-(const neighbours& a, const neighbours& b) {
    return each([&](int i) { return a.part[i] - b.part[i]; });
  }
  friend neighbours operator-(const neighbours& a) {
    return each([&](int i) { return -a.part[i]; });
  }
  friend neighbours conj(const neighbours& a) {
    if constexpr (is_complex<T>) return each([&](int i) { return conj_parts(a.part[i]); });
    else return a;
  }
  friend neighbours operator*(const factor<T>& f, const neighbours& x) {
    return each([&](int i) { return f * x.part[i]; });
  }
  friend neighbours operator*(const T& s, const neighbours& x) { return factor<T>(s) * x; }
};

// Neighbours that are only formed where they join a sum, register by register: so a long sum doesn't have to make room
// for as many products.
template<class Part>
concept formed_in_parts = requires(const Part& x) { x.part(0); };
// `neighbours` itself doesn't match, its `part` being an array and not callable. A Part also needs
// `subtracted`, which the concept doesn't ask for.
template<class T, int W, formed_in_parts Part>
inline neighbours<T, W> operator+(const neighbours<T, W>& sum, const Part& x) {
  return neighbours<T, W>::each(
      [&](int i) { return x.subtracted ? sum.part[i] - x.part(i) : sum.part[i] + x.part(i); });
}
// Memory is read at each call of `part`, so `of` must stay valid, and unchanged, until the sum is
// formed.
template<class T, bool Subtracted = false> struct multiple {              // f times the values that stand somewhere
  static constexpr bool subtracted = Subtracted;
  factor<T> by;
  const T* of;
  // The sign isn't applied here: whoever calls this must look at `subtracted`.
  register_of<T> part(int i) const { return by * load<register_of<T>>(of + i * lanes_per_register<T>); }
  template<int W> operator neighbours<T, W>() const {
    return neighbours<T, W>::each([&](int i) { return Subtracted ? -part(i) : part(i); });
  }
};
template<class A, class B> struct pair_sum {
  static constexpr bool subtracted = false;
  A a;
  B b;
  // The two products are added to each other before they join a sum: s + (a + b), which may round
  // differently from (s + a) + b.
  auto part(int i) const { return a.part(i) + b.part(i); }
};
template<class T> inline pair_sum<multiple<T>, multiple<T>> operator+(const multiple<T>& a, const multiple<T>& b) {
  return {a, b};
}

// x / d, value by value.
template<class T, int W> inline neighbours<T, W> operator/(const neighbours<T, W>& x, const divisor<T>& by) {
  return neighbours<T, W>::each([&](int i) { return by(x.part[i]); });
}
template<class T, int W> inline neighbours<T, W> quotient(const neighbours<T, W>& x, const T& d) {
  const divisor<T> by(d);
  return neighbours<T, W>::each([&](int i) {
    if constexpr (std::is_same_v<T, cfloat>) return by.once(x.part[i]);
    else return by(x.part[i]);
  });
}
template<class T, int W> inline neighbours<T, W> divided(const neighbours<T, W>& x, const T& d) {
  if constexpr (!std::is_same_v<T, cdouble>) return quotient(x, d);
  else
    return neighbours<T, W>::each([&](int i) {
      // A cdouble fills a register, so lane 0 is the whole value; it is divided as a single
      // number.
      const T q = divided(lane<T, 1>(x.part[i], 0), d);
      return f64x2{q.re, q.im};
    });
}

}  // namespace qor
