// The depth is written out, one body for each: a register of op(A)'s rows for every step stays where it is
// while all columns of C pass.
#include "small.h"

#include <array>

#include "numeric/options.h"
#include "numeric/registers.h"

namespace qor::blas {
namespace {

// The arguments travel in one bundle so that the bodies for all depths share one signature and fit
// a table of function pointers. The depth isn't among them: it is the template parameter K.
template<class T> struct small_product {
  transposition ta;
  int64_t m, n;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T* c;
  int64_t ldc;
};

// The first Count lanes of a register, their sources `step` apart.
template<class T, int Count> inline register_of<T> gather(const T* from, int64_t step) {
  using V = register_of<T>;
  // This serves a transposed A, where neighbouring rows of op(A) lie lda apart. Elements of eight
  // bytes, complex or not, move as whole doubles, and the cast leaves their bits alone.
  if constexpr (Count == 1) return load_one(from);
  else if constexpr (sizeof(T) == 8) return (V)f64x2{load<double>(from), load<double>(from + step)};
  else if constexpr (Count == 2) return V{from[0], from[step]};
  else return V{from[0], from[step], from[2 * step], from[3 * step]};
}

// Count rows of C from row i on.
template<class T, int K, transposition FormB, bool Overwrites, int Count>
void multiply_rows(const small_product<T>& p, int64_t i) {
  using V = register_of<T>;
  constexpr bool plain_b = FormB == transposition::none;
  const bool plain_a = p.ta == transposition::none, unit = is_one(p.alpha);
  const factor<T> alpha(p.alpha);
  V x[K];
  if (plain_a)
    for (int l = 0; l < K; ++l) x[l] = load_first<Count>(p.a + i + l * p.lda);
  else
    for (int l = 0; l < K; ++l) x[l] = gather<T, Count>(p.a + l + i * p.lda, p.lda);
  // Conjugating the registers here costs K operations for a group of rows, instead of K for every
  // column of C.
  if constexpr (is_complex<T>)
    if (p.ta == transposition::conjugated)
      for (int l = 0; l < K; ++l) x[l] = conj_parts(x[l]);
  const T* b = p.b;
  T* c = p.c + i;
  // Column j of op(B) is row j of B when B is transposed, so b then moves on by one element and
  // value(l) strides by ldb.
  for (int64_t j = 0; j < p.n; ++j, b += plain_b ? p.ldb : 1, c += p.ldc) {
    const auto value = [&](int l) { return conj_if<(FormB == transposition::conjugated)>(b[plain_b ? l : l * p.ldb]); };
    const auto term = [&](int l) { return factor<T>(value(l)) * x[l]; };
    V sum{};
    // When overwriting, C isn't read and the sum starts from zero, so a NaN left in C can't reach
    // the result.
    if constexpr (!Overwrites) sum = load_first<Count>(c);
    if constexpr (Overwrites) {                      // complex factors come multiplied by alpha
#pragma GCC unroll 10
      for (int l = 0; l < K; ++l) sum = sum + factor<T>(is_complex<T> ? value(l) : p.alpha * value(l)) * x[l];
    } else if (unit) {
#pragma GCC unroll 10
      for (int l = 0; l < K; ++l) sum = sum + term(l);
    } else if constexpr (K == 1) sum = sum + factor<T>(p.alpha * value(0)) * x[0];
    else {
      // The products are summed before alpha scales them once, so they round differently from the
      // branch for alpha one, where terms join C's value one by one.
      V products = term(0) + term(1);
      int l = 2;
      if constexpr (std::is_same_v<T, float> && K >= 4 && Count < 4) {
        // Rows below the last whole register add their first four products in pairs, with two exceptions.
        const bool exempt = (plain_a && !plain_b) || (K == 4 && Count == 2 && !plain_a && j == p.n - 1 && p.n % 2 == 1);
        products = exempt ? (products + term(2)) + term(3) : products + (term(2) + term(3));
        l = 4;
      }
#pragma GCC unroll 10
      for (; l < K; ++l) products = products + term(l);
      sum = sum + alpha * products;
    }
    store_first<Count>(c, sum);
  }
}

template<class T, int K, transposition FormB, bool Overwrites> void multiply_small(const small_product<T>& p) {
  constexpr int L = lanes_per_register<T>;
  int64_t i = 0;
  // With four lanes, m = 7 goes as rows 0 to 3, then 4 and 5, then 6. Fewer than L rows remain
  // after this loop, so the narrower steps need no loops.
  for (; i + L <= p.m; i += L) multiply_rows<T, K, FormB, Overwrites, L>(p, i);
  if constexpr (L == 4)
    if (i + 2 <= p.m) multiply_rows<T, K, FormB, Overwrites, 2>(p, i), i += 2;
  if constexpr (L > 1)
    if (i < p.m) multiply_rows<T, K, FormB, Overwrites, 1>(p, i);
}

// Entry k - 1 holds the body for depth k, so callers must keep k within 1 and small_limit: nothing
// checks the index.
template<class T, transposition FormB, bool Overwrites>
constexpr auto by_depth = []<int... K>(std::integer_sequence<int, K...>) {
  return std::array{multiply_small<T, K + 1, FormB, Overwrites>...};
}(std::make_integer_sequence<int, small_limit>());

}  // namespace

template<class T, bool Overwrites>
void gemm_small(char transa, char transb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda,
    const T* b, int64_t ldb, T* c, int64_t ldc) {
  using enum transposition;
  if (is_zero(alpha)) return;
  const auto form = [](char letter) {
    // An unusual letter such as X transposes complex values when adding, but also conjugates them
    // when overwriting.
    const bool conjugates = Overwrites ? !same_letter(letter, 'T') : same_letter(letter, 'C');
    return same_letter(letter, 'N') ? none : is_complex<T> && conjugates ? conjugated : transposed;
  };
  const transposition ta = form(transa), tb = form(transb);
  if constexpr (Overwrites && is_complex<T>) {  // alpha op(B) is formed once, not for every row
    // This holds k * n values, so the branch needs k * n <= 100.
    T scaled[small_limit * small_limit];
    const factor<T> by(alpha);
    // For a transposed B with ldb = 5, the element at depth 2 of column 3 is b[2 * 5 + 3].
    const int64_t down = tb == none ? 1 : ldb, across = tb == none ? ldb : 1;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t l = 0; l < k; ++l) {
        const auto x = load_one(b + l * down + j * across);
        store_one(scaled + l + j * k, by * (tb == conjugated ? conj_parts(x) : x));
      }
    // The copy is packed with k as its leading dimension and already transposed, conjugated and
    // scaled, hence the plain form and an alpha of one.
    by_depth<T, none, true>[k - 1]({ta, m, n, T{1}, a, lda, scaled, k, c, ldc});
  } else {
    // For real values form() never yields conjugated, so the third choice repeats the transposed
    // table rather than instantiating another.
    constexpr transposition last = is_complex<T> ? conjugated : transposed;
    (tb == none            ? by_depth<T, none, Overwrites>
        : tb == transposed ? by_depth<T, transposed, Overwrites>
                           : by_depth<T, last, Overwrites>)[k - 1]({ta, m, n, alpha, a, lda, b, ldb, c, ldc});
  }
}

#define INSTANTIATE(p, T)                                                                                  \
  template void gemm_small<T>(                                                                             \
      char, char, int64_t, int64_t, int64_t, const T&, const T*, int64_t, const T*, int64_t, T*, int64_t); \
  template void gemm_small<T, true>(                                                                       \
      char, char, int64_t, int64_t, int64_t, const T&, const T*, int64_t, const T*, int64_t, T*, int64_t);
QOR_FOR_ALL(INSTANTIATE)

}  // namespace qor::blas
