// How a thin product adds up is decided by its form. With a plain A, terms join C one by one: along its columns
// (column_updates.h) or along less than four rows (row_updates.h). With a transposed one, sums are complete before they
// meet C: of few steps (few_steps.h), by fours (products_in_fours.h) or along the depth (dot_products.h).
// One source a type, so that they compile side by side.
#pragma once
#include "unpacked.h"

#include "dot_products.h"
#include "few_steps.h"
#include "gemm.h"
#include "products_in_fours.h"

namespace qor::blas {
namespace unpacked {

// Terms join C one by one. Lanes run along its columns, or along less than four rows.
template<class T, class A, transposition FormA, transposition FormB>
inline QOR_INLINE void join_terms_to_c(int64_t m, int64_t n, int64_t k, const T& alpha, const A* a, int64_t lda,
    const T* b, int64_t ldb, T* c, int64_t ldc) {
  using enum transposition;
  constexpr bool plain = FormA == none;
  constexpr joining J = plain && std::is_same_v<A, cdouble> ? joining::halves : joining::straight;
  const auto factors = [&](int64_t l, int64_t j) {
    return factor_of<A, T>(alpha * conj_if<(FormB == conjugated)>(FormB == none ? b[l + j * ldb] : b[j + l * ldb]));
  };
  if (plain && (m >= 4 || n * k < 64)) update<T, J>(m, n, k, a, lda, unchanged<T>{}, factors, c, ldc);
  else if (!plain && m >= 4) update_transposed<T, J>(m, n, k, a, lda, factors, c, ldc);
  else if constexpr (FormB == none) {  // whose columns run along the depth
    const auto rows = [&]<int Rows>() {
      const auto add = [&](int64_t j, int64_t columns, T* to, int64_t ldto, auto scaled) {
        add_by_squares<T, J, Rows, scaled>(columns, k, alpha, a, lda, b + j * ldb, ldb, to, ldto);
      };
      if (!is_complex<T> && is_one(alpha)) add(0, n, c, ldc, std::false_type());
      else if (!is_complex<T> || k < 32) add(0, n, c, ldc, std::true_type());
      else if constexpr (is_complex<T>)
        update_few_rows<1, Rows>(m, n, k, alpha, c, ldc,
            [&](int64_t j, int64_t columns, T* to, auto scaled) { add(j, columns, to, Rows, scaled); });
    };
    m == 1 ? rows.template operator()<1>() : m == 2 ? rows.template operator()<2>() : rows.template operator()<3>();
  } else {  // B's columns lie as those of C
    constexpr int64_t width = long_rows<T>::width;
    const factor<T> by(alpha);
    update_few_rows<width, 1>(m, n, k, alpha, c, ldc, [&](int64_t j, int64_t columns, T* rows, auto scaled) {
      const scaled_form<FormB, T, decltype(scaled)::value> change{by};
      update<T, J>(
          columns, m, k, b + j, ldb, change,
          [&](int64_t l, int64_t i) { return factor<A>(plain ? a[i + l * lda] : a[l + i * lda]); }, rows, width);
    });
  }
}

template<class T, class A, transposition FormA, transposition FormB>
static void multiply_forms(int64_t m, int64_t n, int64_t k, const T& alpha, const A* a, int64_t lda, const T* b,
    int64_t ldb, const T& beta, T* c, int64_t ldc) {
  using enum transposition;
  if constexpr (FormA == none || (is_complex<T> && FormA == transposed && FormB == conjugated)) {
    if (!is_one(beta)) scale(m, n, beta, c, ldc);
    join_terms_to_c<T, A, FormA, FormB>(m, n, k, alpha, a, lda, b, ldb, c, ldc);
  } else {  // sums are complete before they meet C
    if (m >= 4 || n < 16) {
      const int64_t done = add_few_steps<FormA, FormB>(m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
      if (done == n) return;
      n -= done, b += done * ldb, c += done * ldc;  // the last column of a plain B can be left
    }
    if constexpr (!is_complex<T> && FormB != none)
      products_in_fours<T>{m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}.run();
    else dot_products<T, A, FormA, FormB>{m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}.run();
  }
}

// Up to two rows, columns and steps of complex numbers: to choose a loop for them would take as long as the products.
template<class T>
static void multiply_two_by_two(transposition ta, transposition tb, int64_t m, int64_t n, int64_t k, const T& alpha,
    const T* a, int64_t lda, const T* b, int64_t ldb, T* c, int64_t ldc) {
  using enum transposition;
  using V = register_of<T>;
  const int64_t down_a = ta == none ? 1 : lda, along_a = ta == none ? lda : 1, down_b = tb == none ? 1 : ldb,
                along_b = tb == none ? ldb : 1;
  const bool joins_c = ta == none || (ta == transposed && tb == conjugated);
  const factor<T> by(alpha), one(T{1});
  const auto multiply_by = [&]<int K, bool Joins>() {
    for (int64_t j = 0; j < n; ++j) {
      V t[K];
      for (int l = 0; l < K; ++l) {
        t[l] = load_one(b + l * down_b + j * along_b);
        if (tb == conjugated) t[l] = conj_parts(t[l]);
        if (Joins) t[l] = by * t[l];
      }
      for (int64_t i = 0; i < m; ++i) {
        T* const to = c + i + j * ldc;
        V sum = Joins ? load_one(to) : V{};
        for (int l = 0; l < K; ++l) {
          const V x = load_one(a + i * down_a + l * along_a);
          sum = sum + multiply<T>(t[l], ta == conjugated ? conj_parts(x) : x);
        }
        store_one(to, Joins ? sum : one * load_one(to) + by * sum);
      }
    }
  };
  if (joins_c) k == 1 ? multiply_by.template operator()<1, true>() : multiply_by.template operator()<2, true>();
  else k == 1 ? multiply_by.template operator()<1, false>() : multiply_by.template operator()<2, false>();
}

}  // namespace unpacked

template<class A, class T>
void gemm_unpacked(transposition ta, transposition tb, int64_t m, int64_t n, int64_t k, const T& alpha, const A* a,
    int64_t lda, const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc) {
  using enum transposition;
  if (m <= 0 || n <= 0) return;
  if constexpr (is_complex<A>)
    if (m <= 2 && n <= 2 && (k == 1 || k == 2) && is_one(beta))
      return unpacked::multiply_two_by_two(ta, tb, m, n, k, alpha, a, lda, b, ldb, c, ldc);
  const T by = alpha, old = beta;  // either may lie in C
  const auto with = [&]<transposition FormA, transposition FormB>() {
    unpacked::multiply_forms<T, A, FormA, FormB>(m, n, k, by, a, lda, b, ldb, old, c, ldc);
  };
  const auto with_b = [&]<transposition FormA>() {
    if (tb == none) with.template operator()<FormA, none>();
    else if (!is_complex<T> || tb == transposed) with.template operator()<FormA, transposed>();
    else if constexpr (is_complex<T>) with.template operator()<FormA, conjugated>();
  };
  if (ta == none) with_b.template operator()<none>();
  else if (!is_complex<A> || ta == transposed) with_b.template operator()<transposed>();
  else if constexpr (is_complex<A>) with_b.template operator()<conjugated>();
}

#define INSTANTIATE(A, T)                                                                                           \
  template void gemm_unpacked(transposition, transposition, int64_t, int64_t, int64_t, const T&, const A*, int64_t, \
      const T*, int64_t, const T&, T*, int64_t);

}  // namespace qor::blas
