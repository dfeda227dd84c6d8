// What thin products are made of: how values are read from the caller's arrays, and how their products join a sum.
#pragma once
#include <algorithm>

#include "numeric/caches.h"
#include "panels.h"

namespace qor::blas::unpacked {

// A register of A's values as they meet values of T. A real one meets both parts of a complex value.
template<class T, class A> inline register_of<T> load_as(const A* from) {
  if constexpr (std::is_same_v<A, T>) return load<register_of<T>>(from);
  else if constexpr (sizeof(A) == 8) return broadcast(*from);
  else {
    const f32x4 two = (f32x4)f64x2{load<double>(from)};
    return _mm_unpacklo_ps(two, two);
  }
}
template<class T, class A> inline register_of<T> load_one_as(const A* from) {
  if constexpr (std::is_same_v<A, T>) return load_one(from);
  else return broadcast(*from);
}
template<class T> struct repeated {                            // a complex factor of such real values
  register_of<T> value;
  repeated() = default;
  explicit repeated(T x) {
    for (int i = 0; i < lanes_per_register<T>; ++i) set_lane<T, lanes_per_register<T>>(value, i, x);
  }
  register_of<T> operator*(register_of<T> v) const { return value * v; }
};
template<class A, class T> using factor_of = std::conditional_t<std::is_same_v<A, T>, factor<T>, repeated<T>>;

template<transposition Form, class T> inline register_of<T> in_form(register_of<T> v) {
  return conj_register<T, (Form == transposition::conjugated)>(v);
}

// to(r, s) = from(s, r) in its form.
template<transposition Form, class T>
void copy_transposed(int64_t rows, int64_t columns, const T* from, int64_t ld, T* to, int64_t ldto) {
  constexpr int L = lanes_per_register<T>;
  const auto one_by_one = [&](int64_t r, int64_t last_r, int64_t s, int64_t last_s) {
    for (; r < last_r; ++r)
      for (int64_t q = s; q < last_s; ++q) store_one(to + r + q * ldto, in_form<Form, T>(load_one(from + q + r * ld)));
  };
  int64_t r = 0;
  for (; r + L <= rows; r += L) {
    int64_t s = 0;
    for (; s + L <= columns; s += L) {
      register_of<T> v[L];
      for (int i = 0; i < L; ++i) v[i] = in_form<Form, T>(load_whole<register_of<T>>(from + s + (r + i) * ld));
      transpose_square<L>(v);
      for (int i = 0; i < L; ++i) store(to + r + (s + i) * ldto, v[i]);
    }
    one_by_one(r, r + L, s, columns);
  }
  one_by_one(r, rows, 0, columns);
}

// Room for a piece of op(A), transposed so that lanes can run along its rows.
template<class T, class A> struct transposed_piece {
  static constexpr int64_t room = on_stack / sizeof(T), most_steps = 64;
  alignas(16) A at[room];
  int64_t steps, rows;
  explicit transposed_piece(int64_t k)
      : steps(std::min(k, most_steps)), rows(odd_lines<A>(room / std::max<int64_t>(steps, 1))) {}
};

// How C takes a complete sum.
template<class T> inline void join_c(T& c, const T& sum, const T& alpha, const T& beta) {
  const T product = alpha * sum;
  c = is_zero(beta) ? product : c * beta + product;
}

enum class joining {
  straight,         // one by one
  halves,           // of eight, the second four are added up by themselves first
  fours_in_pairs,   // four are added up before they join, (0+1)+(2+3)
  fours_backwards,  // or ((3+2)+1)+0
};

template<joining J, int Steps, class V, class Term> inline V join_terms(V sum, const Term& term) {
  if constexpr (J == joining::halves && Steps == 8)
    return join_terms<joining::straight, 4>(sum, term) + (((term(4) + term(5)) + term(6)) + term(7));
  else if constexpr (J >= joining::fours_in_pairs && Steps >= 4) {
#pragma GCC unroll 2
    for (int l = 0; l < Steps; l += 4)
      sum = sum + (J == joining::fours_in_pairs ? (term(l) + term(l + 1)) + (term(l + 2) + term(l + 3))
                                                : ((term(l + 3) + term(l + 2)) + term(l + 1)) + term(l));
  } else {
#pragma GCC unroll 8
    for (int l = 0; l < Steps; ++l) sum = sum + term(l);
  }
  return sum;
}

// The sum of terms that come in order, in two halves if J wants them. Compilers would rather form many products before
// they add any, and run out of registers.
template<class V, joining J> struct running_sum {
  static constexpr bool halves = J == joining::halves;
  V part[halves ? 2 : 1];
  running_sum() = default;
  explicit running_sum(V start) {
    part[halves] = -V{};                                         // as if it weren't there
    part[0] = start;
  }
  void add(int step, V term) {
    V& sum = part[halves && step % 8 >= 4];
    if constexpr (std::is_same_v<V, f32x4>) asm("addps %1, %0" : "+x"(sum) : "x"(term));
    else asm("addpd %1, %0" : "+x"(sum) : "x"(term));
  }
  V total() const { return halves ? part[0] + part[halves] : part[0]; }
};

// A factor that will meet several registers: or it would be read again for each.
template<class Factor> inline Factor in_registers(Factor t) {
  if constexpr (requires { t.im; }) keep_in_register(t.re), keep_in_register(t.im);
  else keep_in_register(t.value);
  return t;
}

// A register of values that will meet several factors.
template<class T> struct shared_values {
  using V = register_of<T>;
  V straight, crossed;
  explicit shared_values(V v) : straight(v) {
    keep_in_register(straight);                                            // or it would be loaded for each of them
    if constexpr (is_complex<T>) crossed = swapped_copy(straight);
  }
  template<class Factor> friend V operator*(const Factor& t, const shared_values& v) {
    if constexpr (requires { t.im; }) return subtract_add(t.re * v.straight, t.im * v.crossed);
    else return t * v.straight;
  }
};

}  // namespace qor::blas::unpacked
