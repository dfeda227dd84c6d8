// Matrices of square blocks in compressed rows, and what one block does to a vector. A block's lines are its rows
// when columns count from 0 and its columns when they count from 1; what gathers along the lines of the one
// spreads over the lines of the other.
#pragma once
#include "dense_view.h"
#include "numeric/sparse_rows.h"
#include "summation_order.h"

namespace qor::spblas {

// What stored columns count from, where callers say what to add to them: zero-based kernels take it off.
constexpr int64_t shifted_base(const kernel& k, int64_t shift) { return k.base == 0 ? shift : 1 - shift; }

// Dense columns of a block row, from `at` on.
template<class View> struct segment {
  View all;
  int64_t at;
  auto operator()(int64_t r) const { return all(at + r); }
  void put(int64_t r, const typename View::value& v) const { all.put(at + r, v); }
};

template<class T>
inline constexpr sum_order long_line =       // sums that start from an element of y
    std::is_same_v<T, cdouble> ? sum_order{}
    : is_complex<T>            ? detail::order('c', 2, 8, leftover::second_round)
                               : detail::order(letter_of<T>, 8, 8);
template<class T>
inline constexpr sum_order diagonal_line =   // sums within a diagonal block, from 0
    std::is_same_v<T, cdouble> ? sum_order{}
    : is_complex<T>            ? detail::order('c', 2, 4)
    : sizeof(T) == 4           ? detail::order('s', 8, 8)
                               : detail::order('d', 4, 8);
template<class T>
inline constexpr sum_order in_pairs =        // even and odd terms
    std::is_same_v<T, cdouble> ? sum_order{} : sum_order{2, 1, 2};

// (alpha a_k) x_k
template<class T, entry_use Use = entry_use{}> struct scaled_products {
  T alpha;
  const T *a, *x;
  T one(int64_t k) const { return joining<Use>(alpha * conj_if<Use.conjugated>(a[k]) * x[k]); }
  template<int L> requires(L == lanes_per_register<T>) lanes<T, L> vector(int64_t k) const {
    auto v = load<register_of<T>>(a + k);
    if constexpr (Use.conjugated && is_complex<T>) v = conj_parts(v);
    return joining<Use>(multiply<T>(factor<T>(alpha) * v, load<register_of<T>>(x + k)));
  }
};

// body(size): a constant for blocks of a few rows, so that their loops are written out.
template<class Body> inline void for_size(int64_t size, const Body& body) {
  by_size<1, 2, 3, 4, 5, 6>(size, [&](auto known) {
    if constexpr (known > 0) body(known);
    else body(size);
  });
}

template<class Size> inline constexpr int constant_size = 0;  // 0: known only at run time
template<int N> inline constexpr int constant_size<std::integral_constant<int, N>> = N;

// body(count, l) for the lines of a block, four of them abreast while there are so many, then two.
template<class Body> inline void by_lines(int64_t n, const Body& body) {
  int64_t l = 0;
  for (; l + 4 <= n; l += 4) body(std::integral_constant<int, 4>(), l);
  if (l + 2 <= n) body(std::integral_constant<int, 2>(), l), l += 2;
  if (l < n) body(std::integral_constant<int, 1>(), l);
}

// y[l] += sum along line l of (alpha a) x. Flat, since what a call returns would go through memory.
template<sum_order O, entry_use Use, class T, class Size>
__attribute__((flatten)) void gather_lines(const T* a, Size n, const T& alpha, const T* x, T* y) {
  by_lines(n, [&](auto count, int64_t l) {
    terms_abreast<scaled_products<T, Use>, count> terms;
    abreast<T, count> sums;
    for (int q = 0; q < count; ++q) terms.each[q] = {alpha, a + (l + q) * n, x}, sums.each[q] = y[l + q];
    sums = ordered_sum<O, abreast<T, count>>(n, terms, sums);
    for (int q = 0; q < count; ++q) y[l + q] = sums.each[q];
  });
}

// y[e] += sum over the lines of a (alpha x[l]); or of (alpha a) x[l]
template<sum_order O, entry_use Use, bool ScaleEntries = false, class T, class Size>
void spread_lines(const T* a, Size n, const T& alpha, const T* x, T* y) {
  by_strips<T, column_registers(O)>(n, [&](auto width, int64_t e) {
    using View = dense_view<const T, width, true>;
    const View entries{a + e, n};
    const dense_view<T, width, true> out{y + e, n};
    const auto term = [&](int64_t l) {
      const auto entry = conj_if<Use.conjugated>(entries(l));
      if constexpr (ScaleEntries) return joining<Use>(x[l] * (alpha * entry));
      else return joining<Use>((alpha * x[l]) * entry);
    };
    out.put(0, ordered_sum<O, typename View::value>(n, term, out(0)));
  });
}

// pairs: (0+1)+(2+3), then one by one; none: no sum, each term is scaled and joins by itself
enum class term_order { rising, falling, pairs, none };

// A short sum of entries times x, `step` apart.
template<term_order O, bool Conjugate = false, class T>
inline T short_sum(const T* a, int64_t step, const T* x, int64_t n) {
  const auto term = [&](int64_t k) { return conj_if<Conjugate>(a[k * step]) * x[k]; };
  if constexpr (O == term_order::falling) {
    T sum = term(n - 1);
    for (int64_t k = n - 2; k >= 0; --k) sum = sum + term(k);
    return sum;
  }
  const bool pairs = O == term_order::pairs && n >= 4;
  T sum = pairs ? (term(0) + term(1)) + (term(2) + term(3)) : term(0);
  for (int64_t k = pairs ? 4 : 1; k < n; ++k) sum = sum + term(k);
  return sum;
}
template<class T>
inline constexpr term_order single_pairs = std::is_same_v<T, float> ? term_order::pairs : term_order::rising;

}  // namespace qor::spblas
