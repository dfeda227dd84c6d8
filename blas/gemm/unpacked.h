// Products too thin to repay packing, straight from the caller's arrays. The order in which an element
// collects its terms is part of the result and differs by operation, precision and place in C.
#pragma once
#include <algorithm>

#include "gemm.h"
#include "numeric/ordered_sum.h"
#include "panels.h"
#include "qor_core.h"

namespace qor {

namespace detail {

// Terms join C one by one. Double complex with a plain A takes eight at a time: the second four are added
// up by themselves first.
template<class T> inline constexpr bool adds_in_halves = std::is_same_v<T, cdouble>;

template<class T, int Steps> void add_steps(int64_t rows, const T* a, int64_t lda, const factor<T>* t, T* c) {
  constexpr int L = lanes_per_register<T>;
  const auto updated = [&](const auto& value, register_of<T> sum) {
    constexpr int half = adds_in_halves<T> && Steps == 8 ? 4 : Steps;
#pragma GCC unroll 8
    for (int l = 0; l < half; ++l) sum = sum + t[l] * value(l);
    if constexpr (half < Steps) {
      register_of<T> second = t[half] * value(half);
#pragma GCC unroll 8
      for (int l = half + 1; l < Steps; ++l) second = second + t[l] * value(l);
      sum = sum + second;
    }
    return sum;
  };
  int64_t i = 0;
  for (; i + L <= rows; i += L) store(c + i, updated([&](int l) { return load<register_of<T>>(a + i + l * lda); }, load<register_of<T>>(c + i)));
  for (; i < rows; ++i) store_one(c + i, updated([&](int l) { return load_one(a + i + l * lda); }, load_one(c + i)));
}

// A as it is stored, m of some length: a piece of rows stays in the first cache while all columns pass.
template<class T, class B> void update_by_columns(int64_t m, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, const B& b, T* c, int64_t ldc) {
  constexpr int64_t piece = 2048 / sizeof(T);
  for (int64_t i = 0; i < m; i += piece) {
    const int64_t rows = std::min(piece, m - i);
    const auto steps = [&](auto count, int64_t l) {
      constexpr int S = decltype(count)::value;
      for (int64_t j = 0; j < n; ++j) {
        [&]<int... q>(std::integer_sequence<int, q...>) {
          const factor<T> t[S] = {factor<T>(alpha * b(l + q, j))...};
          add_steps<T, S>(rows, a + i + l * lda, lda, t, c + i + j * ldc);
        }(std::make_integer_sequence<int, S>());
      }
    };
    int64_t l = 0;
    for (; l + 8 <= k; l += 8) steps(std::integral_constant<int, 8>(), l);
    if (l + 4 <= k) steps(std::integral_constant<int, 4>(), l), l += 4;
    switch (k - l) {
      case 3: steps(std::integral_constant<int, 3>(), l); break;
      case 2: steps(std::integral_constant<int, 2>(), l); break;
      case 1: steps(std::integral_constant<int, 1>(), l); break;
    }
  }
}

// Few rows, or a transposed A: lanes run along the columns of C, and alpha op(B) is laid out for them a
// piece of the depth at a time.
template<class T, bool Halves, class A, class B>
void update_by_rows(int64_t m, int64_t n, int64_t k, const T& alpha, const A& a, const B& b, T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>, width = is_complex<T> ? 4 : 8, registers = width / L;
  constexpr int64_t piece = 64;
  using V = register_of<T>;
  alignas(16) T t[piece][width];
  for (int64_t j = 0; j < n; j += width) {
    const int columns = std::min<int64_t>(width, n - j);
    for (int64_t l0 = 0; l0 < k; l0 += piece) {
      const int steps = std::min(piece, k - l0);
      for (int q = 0; q < columns; ++q)
        for (int l = 0; l < steps; ++l) t[l][q] = alpha * b(l0 + l, j + q);
      for (int q = columns; q < width; ++q)
        for (int l = 0; l < steps; ++l) t[l][q] = T{};
      for (int64_t i = 0; i < m; ++i) {
        alignas(16) T row[width] = {};
        for (int q = 0; q < columns; ++q) row[q] = c[i + (j + q) * ldc];
        V sum[registers];
        for (int r = 0; r < registers; ++r) sum[r] = load<V>(row + r * L);
        int l = 0;
        if constexpr (Halves)
          for (; l + 8 <= steps; l += 8)
            for (int r = 0; r < registers; ++r) {
              const auto p = [&](int q) { return factor<T>(a(i, l0 + l + q)) * load<V>(&t[l + q][r * L]); };
              sum[r] = ((((sum[r] + p(0)) + p(1)) + p(2)) + p(3)) + (((p(4) + p(5)) + p(6)) + p(7));
            }
        for (; l < steps; ++l) {
          const factor<T> value(a(i, l0 + l));
#pragma GCC unroll 4
          for (int r = 0; r < registers; ++r) sum[r] = sum[r] + value * load<V>(&t[l][r * L]);
        }
        for (int r = 0; r < registers; ++r) store(row + r * L, sum[r]);
        for (int q = 0; q < columns; ++q) c[i + (j + q) * ldc] = row[q];
      }
    }
  }
}

// The sums of a transposed A, by the place of their element. B's columns are contiguous here.
template<class T, transposition A, transposition B> struct dot_orders {
  int64_t m, n, k;
  static constexpr bool conjugate_a = A == transposition::conjugated, both_transposed = B != transposition::none;

  template<class Terms> T operator()(int64_t i, int64_t j, const Terms& terms) const {
    const bool last_column = j == n - 1 && n % 2 == 1, last_row = i == m - 1 && m % 2 == 1;
    if constexpr (std::is_same_v<T, cfloat>)
      return last_row ? ordered_sum<sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round}, T>(k, terms)
                      : ordered_sum<sum_order{2, 1, 4}, T>(k, terms);
    else if constexpr (std::is_same_v<T, cdouble>)
      return last_row && !conjugate_a ? ordered_sum<sum_order{4, 1, 4, join::pairs, join::in_order}, T>(k, terms) : ordered_sum<sum_order{}, T>(k, terms);
    else if constexpr (both_transposed) return in_fours(terms, last_column);
    else if constexpr (std::is_same_v<T, double>)
      return !last_column ? j % 2 == 0 ? ordered_sum<sum_order{2, 2, 8}, T>(k, terms) : ordered_sum<sum_order{2, 1, 8}, T>(k, terms)
             : i < m / 4 * 4 ? ordered_sum<sum_order{2, 1, 2}, T>(k, terms) : ordered_sum<sum_order{2, 4, 8}, T>(k, terms);
    else
      return !last_column ? j % 2 == 0 ? ordered_sum<sum_order{4, 2, 8}, T>(k, terms) : ordered_sum<sum_order{4, 1, 8}, T>(k, terms)
             : i < m / 4 * 4 ? ordered_sum<sum_order{4, 1, 4}, T>(k, terms) : ordered_sum<sum_order{4, 2, 8}, T>(k, terms);
  }

 private:
  // Four terms join before they meet the sum.
  template<class Terms> T in_fours(const Terms& terms, bool last_column) const {
    const int64_t groups = k / 4;
    T sum;
    if constexpr (std::is_same_v<T, float>) {
      sum = ordered_sum<sum_order{}, T>(groups, [&](int64_t g) { return join_lanes<join::pairs, T, 4>(vector_of_terms<4, T>(terms, 4 * g)); });
    } else if (last_column)
      sum = ordered_sum<sum_order{2, 2, 8, join::pairs, join::halves, leftover::second_round}, T>(
          groups, [&](int64_t g) { return ((single_term(terms, 4 * g) + single_term(terms, 4 * g + 1)) + single_term(terms, 4 * g + 2)) + single_term(terms, 4 * g + 3); });
    else
      sum = ordered_sum<sum_order{}, T>(
          groups, [&](int64_t g) { return ((single_term(terms, 4 * g + 3) + single_term(terms, 4 * g + 2)) + single_term(terms, 4 * g + 1)) + single_term(terms, 4 * g); });
    for (int64_t l = 4 * groups; l < k; ++l) sum = sum + single_term(terms, l);
    return sum;
  }
};

template<class T, transposition A, transposition B>
void dot_products(int64_t m, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc) {
  const dot_orders<T, A, B> sum{m, n, k};
  constexpr bool conjugate_a = A == transposition::conjugated, conjugate_b = B == transposition::conjugated;
  const auto fill_column = [&](int64_t j, const auto& terms) {
    T* to = c + j * ldc;
    for (int64_t i = 0; i < m; ++i) {
      const T product = alpha * sum(i, j, terms(a + i * lda));
      to[i] = is_zero(beta) ? product : to[i] * beta + product;
    }
  };
  const auto contiguous = [](const T* y) { return [y](const T* x) { return products<T, conjugate_a>{x, y}; }; };
  if constexpr (B == transposition::none)
    for (int64_t j = 0; j < n; ++j) fill_column(j, contiguous(b + j * ldb));
  else {                                      // a row of B is used m times: lay it side by side, if there is room
    T here[512];
    T* const row = k <= 512 ? here : static_cast<T*>(qor_serv_allocate(k * sizeof(T), 128));
    for (int64_t j = 0; j < n; ++j) {
      const auto element = [=](int64_t l) { return conj_if<conjugate_b>(b[j + l * ldb]); };
      if (row) {
        for (int64_t l = 0; l < k; ++l) row[l] = element(l);
        fill_column(j, contiguous(row));
      } else fill_column(j, [=](const T* x) { return [=](int64_t l) { return conj_if<conjugate_a>(x[l]) * element(l); }; });
    }
    if (row != here) qor_serv_deallocate(row);
  }
}

template<class T, transposition A, transposition B>
void unpacked(int64_t m, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc) {
  constexpr bool complex_update = is_complex<T> && A == transposition::transposed && B == transposition::conjugated;
  if constexpr (A == transposition::none || complex_update) {
    if (!is_one(beta)) scale(m, n, beta, c, ldc);
    const auto element = [=](int64_t l, int64_t j) { return conj_if<B == transposition::conjugated>(B == transposition::none ? b[l + j * ldb] : b[j + l * ldb]); };
    if constexpr (complex_update) update_by_rows<T, false>(m, n, k, alpha, [=](int64_t i, int64_t l) { return a[l + i * lda]; }, element, c, ldc);
    else if (m < 4) update_by_rows<T, adds_in_halves<T>>(m, n, k, alpha, [=](int64_t i, int64_t l) { return a[i + l * lda]; }, element, c, ldc);
    else update_by_columns(m, n, k, alpha, a, lda, element, c, ldc);
  } else dot_products<T, A, B>(m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

}  // namespace detail

// C := alpha op(A) op(B) + beta C. For real values every letter but N transposes.
template<class T>
void gemm_unpacked(transposition ta, transposition tb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, const T* b, int64_t ldb,
                   const T& beta, T* c, int64_t ldc) {
  using enum transposition;
  const auto with_b = [&](auto A) {
    constexpr transposition form = decltype(A)::value;
    if (tb == none) detail::unpacked<T, form, none>(m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    else if (!is_complex<T> || tb == transposed) detail::unpacked<T, form, transposed>(m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    else if constexpr (is_complex<T>) detail::unpacked<T, form, conjugated>(m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  };
  if (ta == none) with_b(std::integral_constant<transposition, none>());
  else if (!is_complex<T> || ta == transposed) with_b(std::integral_constant<transposition, transposed>());
  else if constexpr (is_complex<T>) with_b(std::integral_constant<transposition, conjugated>());
}

}  // namespace qor
