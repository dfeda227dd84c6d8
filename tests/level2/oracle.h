// What the tests of level 2 share: matrices by their elements and how each storage holds them (NaN wherever
// a routine must not read), the orders of the long sums written out once more, and products in wider precision.
#pragma once
#include <functional>

#include "core/test_control.h"
#include "numeric/options.h"
#include "support/naive_sum.h"
#include "support/stored_vector.h"

namespace qor::test {

inline constexpr int64_t increments[] = {1, -1, 2, -3};

// While it lives, the core asks for the same bits wherever operands stand.
struct same_bits_everywhere {
  same_bits_everywhere() { core::qor_test_set_reproducibility(2); }
  ~same_bits_everywhere() { core::qor_test_set_reproducibility(1); }
};

template<class T> struct matrix {
  int64_t m, n;
  std::vector<T> element;
  matrix(inputs& in, int64_t m, int64_t n) : m(m), n(n), element(in.vector<T>(m * n)) {}
  T& operator()(int64_t i, int64_t j) { return element[i + j * m]; }
  T operator()(int64_t i, int64_t j) const { return element[i + j * m]; }
};

// A storage says which elements it holds and where. The rest of its array stands for what nobody may touch.
struct storage {
  int64_t size, lda;
  std::function<bool(int64_t i, int64_t j)> holds;
  std::function<int64_t(int64_t i, int64_t j)> offset;

  static storage general(int64_t m, int64_t n, int64_t lda) {
    return {lda * n, lda, [=](int64_t i, int64_t) { return i < m; }, [=](int64_t i, int64_t j) { return i + j * lda; }};
  }
  static storage full(triangle t, int64_t n, int64_t lda) {
    return {lda * n, lda, [=](int64_t i, int64_t j) { return t == triangle::upper ? i <= j : i >= j; },
        [=](int64_t i, int64_t j) { return i + j * lda; }};
  }
  static storage packed(triangle t, int64_t n) {
    storage s = full(t, n, n);
    s.size = n * (n + 1) / 2;
    s.offset = [=](int64_t i, int64_t j) {
      return t == triangle::upper ? i + j * (j + 1) / 2 : i + j * (2 * n - j - 1) / 2;
    };
    return s;
  }
  static storage band(int64_t n, int64_t kl, int64_t ku, int64_t lda) {
    return {lda * n, lda, [=](int64_t i, int64_t j) { return i >= j - ku && i <= j + kl; },
        [=](int64_t i, int64_t j) { return ku + i - j + j * lda; }};
  }

  // The array that a routine is given; a unit diagonal is not in it.
  template<class T> std::vector<T> array(const matrix<T>& a, bool unit_diagonal = false) const {
    std::vector<T> all(size + 1, not_a_number<T>());
    for (int64_t j = 0; j < a.n; ++j)
      for (int64_t i = 0; i < a.m; ++i)
        if (holds(i, j) && !(unit_diagonal && i == j)) all[offset(i, j)] = a(i, j);
    return all;
  }
};

// The order in which a column's products are added, for s, d, c and z.
struct orders_by_type {
  sum_order s, d, c, z;
  template<class T> const sum_order& of() const {
    if constexpr (std::is_same_v<T, float>) return s;
    else if constexpr (std::is_same_v<T, double>) return d;
    else if constexpr (std::is_same_v<T, cfloat>) return c;
    else return z;
  }
};
inline constexpr sum_order one_by_one{};
inline constexpr orders_by_type among_four{{4, 1, 4}, {2, 1, 2}, {2, 1, 2}, one_by_one},
    first_of_pair{{4, 2, 8}, {2, 2, 8}, {2, 1, 4}, one_by_one},
    second_of_pair{{4, 1, 8}, {2, 1, 8}, {2, 1, 4}, one_by_one},
    by_itself{{4, 2, 8}, {2, 4, 8}, {2, 1, 8, join::pairs, join::halves, leftover::second_round},
        {4, 1, 4, join::pairs, join::in_order}};

// One element of alpha op(A) x + beta y in wider precision, with the bound that any order of additions keeps.
template<class T> struct wide_sum {
  wider<T> value = {};
  double size = 0;
  void add(T a, T b) {
    value = value + widen(a) * widen(b);
    size += 2 * double(magnitude(widen(a)) * magnitude(widen(b)));
  }
  double bound(T alpha, int64_t terms) const {
    return (terms + 8) * epsilon<T> * (1 + size * (1 + double(magnitude(alpha)))) * 2;
  }
};

}  // namespace qor::test
