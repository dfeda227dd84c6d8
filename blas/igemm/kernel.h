// The inner loop of integer products: sixteen rows of A meet two columns of B, and eight registers hold their sums.
#pragma once
#include "kinds.h"
#include "panels.h"

namespace qor::blas::igemm {
namespace detail {

// Count 32-bit words, zeros behind them, from groups that have Bytes of each.
template<int Bytes, int Count> inline __m128i words(const void* from) {
  __m128i v{};
  std::memcpy(&v, from, Bytes * Count);
  return Bytes == 4 ? v : Bytes == 2 ? _mm_cvtepu16_epi32(v) : _mm_cvtepu8_epi32(v);
}

// Two columns of B with each word spread over a register: they meet all panels of A.
template<class Kind> struct spread_columns {
  static constexpr int64_t depth = 128 * Kind::group;   // 4 KB
  __m128i word[129][2];                                 // two short groups may end a depth

  template<class Element> explicit spread_columns(int64_t steps, int columns, const Element* b) {
    __m128i(*to)[2] = word;
    const auto groups = [&]<int Group>() {
      constexpr int bytes = Group * sizeof(Element);
      for (; steps >= Group; steps -= Group, b += Group * columns, ++to)
        for (int j = 0; j < 2; ++j)                     // a missing column is the first one again
          (*to)[j] = _mm_shuffle_epi32((words<bytes, 1>(b + (j < columns ? j : 0) * Group)), 0);
    };
    if constexpr (Kind::group == 4) groups.template operator()<4>();
    groups.template operator()<2>(), groups.template operator()<1>();
  }
};

// What joins the products of a tile.
struct tile_terms {
  bool add;                                             // to C as it is
  const int32_t *rows, *columns;                        // or null: an earlier piece of the depth has brought them
};

// Unrolled to the end, or compilers would keep the sums in memory.
template<class Kind, int Rows>
void multiply_panel(int64_t steps, const typename Kind::a* a, const __m128i (*b)[2], int columns,
    const tile_terms& terms, int32_t* c, int64_t ldc) {
  constexpr int registers = (Rows + 3) / 4, in_register = std::min(Rows, 4);
  __m128i sum[2][registers] = {};
  const auto groups = [&]<int Group>() QOR_INLINE {
#pragma GCC unroll 4
    for (; steps >= Group; steps -= Group, a += Group * Rows, ++b) {
      const __m128i first = (*b)[0], second = (*b)[1];
#pragma GCC unroll 4
      for (int r = 0; r < registers; ++r) {
        const __m128i x = words<Group * sizeof *a, in_register>(a + r * 4 * Group);
        sum[0][r] = _mm_add_epi32(sum[0][r], Kind::products(x, first));
        sum[1][r] = _mm_add_epi32(sum[1][r], Kind::products(x, second));
      }
    }
  };
  if constexpr (Kind::group == 4) groups.template operator()<4>();
  groups.template operator()<2>(), groups.template operator()<1>();

  constexpr int bytes = in_register * sizeof *c;
#pragma GCC unroll 2
  for (int j = 0; j < 2 && j < columns; ++j, c += ldc)
#pragma GCC unroll 4
    for (int r = 0; r < registers; ++r) {
      __m128i all = sum[j][r];
      if (terms.rows)
        all = _mm_add_epi32(
            all, _mm_add_epi32(words<4, in_register>(terms.rows + 4 * r), _mm_set1_epi32(terms.columns[j])));
      if (terms.add) all = _mm_add_epi32(all, words<4, in_register>(c + 4 * r));
      std::memcpy(c + 4 * r, &all, bytes);
    }
}

}  // namespace detail

// C := [C +] A B + row terms + column terms, from packed operands, modulo 2^32.
template<class Kind>
void multiply(int64_t m, int64_t n, int64_t depth, const typename Kind::a* a, const typename Kind::b* b, bool add,
    int32_t* c, int64_t ldc, const int32_t* row_terms, const int32_t* column_terms) {
  using columns_of_b = detail::spread_columns<Kind>;
  int64_t l = 0;
  do {
    const int64_t steps = std::min(depth - l, columns_of_b::depth);
    for (int64_t j = 0; j < n; j += 2) {
      const int columns = int(std::min<int64_t>(n - j, 2));
      const columns_of_b spread(steps, columns, b + j * depth + l * columns);
      for (int64_t i = 0, width; i < m; i += width) {
        width = panel_width(m - i, 16);
        const auto panel = [&]<int Rows>() {
          const detail::tile_terms terms{add || l > 0, l > 0 ? nullptr : row_terms + i, column_terms + j};
          detail::multiply_panel<Kind, Rows>(
              steps, a + i * depth + l * Rows, spread.word, columns, terms, c + i + j * ldc, ldc);
        };
        switch (width) {
          case 16: panel.template operator()<16>(); break;
          case 8: panel.template operator()<8>(); break;
          case 4: panel.template operator()<4>(); break;
          case 2: panel.template operator()<2>(); break;
          default: panel.template operator()<1>();
        }
      }
    }
    l += steps;
  } while (l < depth);
}

}  // namespace qor::blas::igemm
