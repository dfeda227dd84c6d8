// Products by blocks with so few columns that A, straight from where it lies, comes once and in its own order. The sums
// are those of the tile kernel.
#pragma once
#include "column_products.h"
#include "deep_products.h"
#include "gemm.h"

namespace qor::blas {

template<class T> struct gemm_problem {
  const char *transa, *transb;
  int64_t m, n, k;
  const T* alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  const T* beta;
  T* c;
  int64_t ldc;
};

namespace detail {

// One of the real numbers of op(B) in step l: its columns one by one, each with all its parts.
template<class T> real_of<T> number_of_b(const gemm_problem<T>& p, transposition tb, int64_t l, int v) {
  const int64_t j = v / parts<T>;
  const T x = tb == transposition::none ? p.b[l + j * p.ldb] : p.b[j + l * p.ldb];
  real_of<T> number = v % parts<T> == 0 ? real(x) : tb == transposition::conjugated ? -imag(x) : imag(x);
  keep_in_register(number);  // or the compiler reads the next column early, the last one's too
  return number;
}

// A plain one from memory: whole columns, while the sums of some rows wait in the cache.
template<class T>
__attribute__((noinline)) void multiply_plain(
    const gemm_problem<T>& p, transposition tb, int64_t rows, int64_t k_blk, bool add) {
  constexpr int parts = detail::parts<T>;
  waiting_sums<T> sums;
  column_products<real_of<T>> products;
  T column[sums.length / parts];
  const int count = p.n * parts;
  for (int64_t i = 0; i < rows; i += sums.length / parts)
    for (int64_t l0 = 0; l0 < p.k; l0 += k_blk) {
      const int64_t width = std::min(sums.length / parts, rows - i), end = std::min(p.k, l0 + k_blk);
      const auto sum_up = [&](bool scaled) {
        sums.clear(count, width * parts);
        for (int64_t l = l0, steps; l < end; l += steps) {
          steps = scaled ? 1 : std::min<int64_t>(products.at_once(p.lda * parts), end - l);
          for (int s = 0; s < steps; ++s)
            for (int v = 0; v < count; ++v) products.set(s, v, number_of_b(p, tb, l + s, v));
          const T* a = p.a + i + l * p.lda;
          if (scaled) std::copy_n(a, width, column), scale(width, 1, *p.alpha, column, width), a = column;
          products.add(width * parts, steps, count, reinterpret_cast<const real_of<T>*>(a), p.lda * parts, sums.from(0),
              sums.step);
        }
      };
      const auto each = [&](const auto& use) {
        for (int j = 0; j < p.n; ++j)
          for (int64_t q = 0; q < width; ++q) use(p.c[i + q + j * p.ldc], sums.element(q, j));
      };
      add_scaled(*p.alpha, p.k, sum_up, [&](const auto& use) { each([&](const T&, const T& sum) { use(T{}, sum); }); });
      each([&](T& to, const T& sum) { to = add || l0 > 0 ? sum + to : sum; });
    }
}

// A transposed one, whose columns come fastest as long pieces: some of them at a time.
template<class T>
__attribute__((noinline)) void multiply_transposed(
    const gemm_problem<T>& p, transposition ta, transposition tb, int64_t rows, int64_t k_blk, bool add) {
  constexpr int64_t group = 256;
  deep_products<T> products(*p.alpha, ta == transposition::conjugated);
  for (int64_t i = 0; i < rows; i += group)
    for (int64_t l0 = 0; l0 < p.k; l0 += k_blk) {
      products.set(std::min(k_blk, p.k - l0), [&](int64_t l, int v) { return number_of_b(p, tb, l0 + l, v); });
      products.multiply(std::min(group, rows - i), p.a + l0 + i * p.lda, p.lda, add || l0 > 0, p.c + i, p.ldc);
    }
}

// Returns the number of rows that are done: none, where panels are as fast, or all that fill strips.
template<class T>
int64_t multiply_few_columns(const gemm_problem<T>& p, transposition ta, transposition tb, int64_t k_blk, bool add) {
  const int64_t numbers = p.n * parts<T>, rows = p.m / precision<T>.mr * precision<T>.mr;
  if (p.m < 64 || p.k < 32) return 0;
  if (ta != transposition::none && numbers == deep_products<T>::width)
    return multiply_transposed(p, ta, tb, rows, k_blk, add), rows;
  if (ta == transposition::none && numbers <= waiting_sums<T>::most && is_one(*p.alpha) &&
      p.m * p.k * int64_t(sizeof(T)) > beyond_own_caches)
    return multiply_plain(p, tb, rows, k_blk, add), rows;
  return 0;
}

}  // namespace detail
}  // namespace qor::blas
