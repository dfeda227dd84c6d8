// A row of blocks times a matrix of blocks, added to dense rows.
#pragma once
#include "blocks_times_dense.h"
#include "into_dense.h"

namespace qor::sparse {

// n elements of each of `size` rows, from `offset` on: cleared, or multiplied by beta. Returns c.
template<class T> T* scaled_block_row(int64_t size, int64_t n, const T& beta, T* c, int64_t ldc, int64_t offset) {
  for (int64_t r = 0; r < size; ++r) scaled_row(n, beta, c + r * ldc, offset);
  return c;
}

// c += alpha (values) (lines), line by line of c: value k for line i along i's own line of `values` or across, lines as
// they are stored or across.
template<int Size, bool AlongValues, bool Across, class T>
void add_scaled_product(const T* values, const T* lines, int64_t size, const T& alpha, T* c, int64_t ldc) {
  const int64_t n = Size > 0 ? Size : size;
  in_groups<Size, 1, 4>(n, [&]<int Lines>(int64_t i) {
    in_groups<Size, lanes_per_register<T>, 2>(n, [&]<int W>(int64_t first) {
      using strip = short_line<T, W>;
      typename strip::type sums[Lines] = {};
      for (int64_t k = 0; k < n; ++k) {
        const auto line = strip::template load_from<Across>(lines + (Across ? first * n + k : k * n + first), n);
#pragma GCC unroll 4
        for (int q = 0; q < Lines; ++q)
          sums[q] = sums[q] + values[AlongValues ? (i + q) * n + k : k * n + i + q] * line;
      }
      for (int q = 0; q < Lines; ++q) {
        T* const to = c + (i + q) * ldc + first;
        strip::store_to(to, strip::template load_from<false>(to, 1) + alpha * sums[q]);
      }
    });
  });
}

// One block after the other: a row of B may name a column twice. Where C lies by columns, its lines are those of A.
template<bool CByColumns, class T, class Int>
int64_t add_block_row_product(int64_t count, const Int* a_columns, const T* a_values, const block_rows<T, Int>& b,
    const T& alpha, bool a_by_columns, T* c, int64_t ldc) {
  const int64_t n = b.size;
  const auto add = [&]<bool AByColumns, bool BByColumns>() {
    by_size<1, 2, 3, 4>(n, [&](auto size) {
      for (int64_t p = 0; p < count; ++p) {
        const T* const block = a_values + p * n * n;
        b.each(a_columns[p], [&](const T* other, int64_t column) {
          if constexpr (CByColumns)
            add_scaled_product<size, BByColumns, !AByColumns>(other, block, n, alpha, c + column * n * ldc, ldc);
          else add_scaled_product<size, !AByColumns, BByColumns>(block, other, n, alpha, c + column * n, ldc);
        });
      }
    });
  };
  if (a_by_columns) b.by_columns ? add.template operator()<true, true>() : add.template operator()<true, false>();
  else b.by_columns ? add.template operator()<false, true>() : add.template operator()<false, false>();
  return 0;
}

}  // namespace qor::sparse
