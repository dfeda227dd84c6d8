// Solves with triangles of blocks: a block row loses what its solved neighbours stand for, then its diagonal block ends
// it, by its factors or by a triangle of its own.
#pragma once
#include "block_sums.h"
#include "numeric/lu_factors.h"
#include "numeric/sparse_rows.h"
#include "numeric/work_array.h"
#include "qor_core_lapack.h"
#include "qor_sparse_bsr_solves.h"

namespace qor::sparse {

template<class T> struct core_lapack;
#define CORE(p, T)                                       \
  template<> struct core_lapack<T> {                     \
    static constexpr auto getrf = qor_lapack_##p##getrf; \
    static constexpr auto getrs = qor_lapack_##p##getrs; \
  };
QOR_FOR_ALL(CORE)
#undef CORE

// What a block takes from a row. Only solves with derived data sum short rows of blocks by themselves.
template<class T> constexpr block_rule solve_rule(int size, bool by_columns, bool derived) {
  constexpr sum_order one_by_one{}, in_pairs{2, 1, 2}, in_turn{1, 4, 4, join::in_order};
  const bool apart = derived && (size == 2 || size == 3), any = std::is_same_v<T, cfloat>;
  if (apart || by_columns || size == 5 || any) return {one_by_one, alpha_at::x, apart};
  return {is_complex<T> ? in_turn : in_pairs, alpha_at::x, false};
}

// body<Size, ByColumns>(); size 0 for all that aren't compiled on their own. Single values know no layout.
template<int... Sizes, class T, class Int, class Body>
void by_size_and_layout(const block_rows<T, Int>& a, const Body& body) {
  by_size<Sizes...>(a.size, [&](auto size) {
    if (size == 1 || a.by_columns) body.template operator()<size, true>();
    else if constexpr (size != 1) body.template operator()<size, false>();
  });
}

template<class T> inline void scale(int64_t n, const T& alpha, const T* x, T* y) {
  for (int64_t k = 0; k < n; ++k) y[k] = alpha * x[k];
}

// own := alpha x - the blocks first .. last-1 that are kept, each times its part of y. Some rows go through all blocks
// with their sums in registers.
template<int Size, bool ByColumns, bool Derived, class T, class Int, class Kept>
void take_solved_blocks(const block_rows<T, Int>& a, int64_t first, int64_t last, const T& alpha, const T* x,
    const T* y, T* own, const Kept& kept) {
  constexpr block_rule rule = solve_rule<T>(Size, ByColumns, Derived);
  const int64_t n = Size > 0 ? Size : a.size;
  each_rows<Size, ByColumns, T>(n, [&]<int W>(int64_t r) {
    using joined = joined_rows<rule, W, ByColumns, T, false, true>;
    auto all = joined::multiple_of(alpha, x + r);
    for (int64_t p = first; p < last; ++p)
      if (const int64_t column = a.column(p); kept(column))
        all = joined::add(all, a.values + p * n * n + (ByColumns ? r : r * n), n, y + column * n);
    joined::store_to(own + r, all);
  });
}

// What the optimizer has derived from the diagonal block of one row.
template<class T> struct derived_block {
  const T *reciprocals, *factors;
  const int64_t* pivots;
  template<class Record> derived_block(const Record* record, int64_t row, int64_t size) {
    void* const* const arrays = diagonal_arrays(*record);
    reciprocals = static_cast<const T*>(arrays[0]) + row * size;
    factors = static_cast<const T*>(arrays[1]) + row * size * size;
    pivots = static_cast<const int64_t*>(arrays[2]) + row * size;
  }
  void solve(char trans, int64_t size, int64_t columns, T* y, int64_t ld) const {
    int64_t info = 0;
    core_lapack<T>::getrs(&trans, &size, &columns, factors, &size, pivots, y, &ld, &info);
  }
};

// A triangle of one block; without reciprocals its diagonal is unit.
template<bool Lower, bool ByColumns, class T>
inline void solve_triangle_in_block(int64_t n, const T* block, const T* reciprocals, T* y) {
  const int64_t down = ByColumns ? 1 : n, across = ByColumns ? n : 1;
  for (int64_t i = 0; i < n; ++i) {
    const int64_t r = Lower ? i : n - 1 - i;
    T rest = y[r];
    for (int64_t k = Lower ? 0 : r + 1, end = Lower ? r : n; k < end; ++k) {
      rest = rest - block[r * down + k * across] * y[k];
      asm("");  // in registers, loads would have to wait for the single values stored last
    }
    y[r] = reciprocals ? rest * reciprocals[r] : rest;
  }
}

template<bool Lower, class T, class Int>
int64_t solve_block_row(bool unit, int64_t row, int64_t size, bool by_columns, const T& alpha, const T* values,
    const Int* columns, const Int* bounds, const Int* diag_pos, const T* x, T* y, int64_t base,
    const sparse_diagonal_record<T, Int>* record, int32_t type, bool transposed) {
  const block_rows<T, Int> a{values, columns, nullptr, nullptr, size, base, by_columns};
  const int64_t diagonal = diag_pos[row], bound = int64_t(bounds[row]) - base;
  const bool stored = !Lower && diagonal < bound && a.column(diagonal) == row,
             whole = type == sparse_block_triangular || type == sparse_block_diagonal;
  by_size_and_layout<1, 2, 3, 4, 5>(a, [&]<int Size, bool ByColumns>() {
    const int64_t n = Size > 0 ? Size : size;
    T few[std::max(Size, 1)];  // stored at once: the next row waits for them
    T* const own = Size > 0 ? few : y + row * n;
    take_solved_blocks<Size, ByColumns, true>(a, Lower ? bound : diagonal + stored, Lower ? diagonal : bound, alpha,
        x + row * n, y, own, [](int64_t) { return true; });
    if (!whole) {
      const T* const reciprocals = unit ? nullptr : derived_block<T>(record, row, n).reciprocals;
      solve_triangle_in_block<Lower, ByColumns>(n, a.block(Lower ? diagonal : diagonal + stored - 1), reciprocals, own);
    }
    if constexpr (Size > 0) std::copy_n(few, Size, y + row * n);
  });
  if (whole && !unit)
    derived_block<T>(record, row, size).solve(by_columns == transposed ? 'T' : 'N', size, 1, y + row * size, size);
  return 0;
}

template<class T, class Record>
int64_t solve_diagonal_block(
    char trans, int64_t row, int64_t size, const T& alpha, const T* x, T* y, const Record* record) {
  scale(size, alpha, x + row * size, y + row * size);
  derived_block<T>(record, row, size).solve(trans, size, 1, y + row * size, size);
  return 0;
}

template<class T, class Record>
int64_t solve_diagonal_block_with_columns(int64_t row, int64_t ld_blocks, int64_t size, int32_t layout, int64_t columns,
    const T& alpha, const T* x, T* y, const Record* record) {
  const derived_block<T> diagonal(record, row, size);
  if (layout == sparse_by_rows) {
    const int64_t first = row * size * columns;
    scale(size * columns, alpha, x + first, y + first);
    solve_with_factors<T>('N', size, diagonal.factors, size, diagonal.pivots, {y + first, columns, 1, columns});
  } else {
    const int64_t ld = ld_blocks * size, first = row * size;
    for (int64_t j = 0; j < columns; ++j) scale(size, alpha, x + first + j * ld, y + first + j * ld);
    diagonal.solve('N', size, columns, y + first, ld);
  }
  return 0;
}

// Diagonal blocks are factorised as they come, whole; a missing one is the identity.
template<class T, class Int>
int32_t solve_triangle_of_blocks(
    int64_t rows, const T& alpha, const block_rows<T, Int>& a, const T* x, T* y, int32_t diag, char uplo) {
  const int64_t n = a.size;
  const auto factors = take_scratch<T>(n * n, 4096);
  const auto pivots = take_scratch<int64_t>(n, 4096);
  if (!factors || !pivots) return sparse_no_memory;
  for (int64_t s = 0; s < rows; ++s) {
    const int64_t row = uplo == 'U' ? rows - 1 - s : s;
    const auto [first, last] = a.row(row);
    T* const own = y + row * n;
    by_size_and_layout<5>(a, [&, first = first, last = last]<int Size, bool ByColumns>() {
      take_solved_blocks<Size, ByColumns, false>(a, first, last, alpha, x + row * n, y, own,
          [&](int64_t column) { return (uplo == 'L' && column < row) || (uplo == 'U' && column > row); });
    });
    const T* diagonal = nullptr;
    a.each(row, [&](const T* block, int64_t column) {
      if (column == row) diagonal = block;
    });
    if (!diagonal || diag == sparse_unit) continue;
    for (int64_t i = 0; i < n; ++i)
      for (int64_t k = 0; k < n; ++k) factors[i * n + k] = diagonal[a.by_columns ? i + k * n : i * n + k];
    const char trans = 'T';
    const int64_t one = 1;
    int64_t info = 0;
    core_lapack<T>::getrf(&n, &n, factors.get(), &n, pivots.get(), &info);
    core_lapack<T>::getrs(&trans, &n, &one, factors.get(), &n, pivots.get(), own, &n, &info);
  }
  return sparse_ok;
}

}  // namespace qor::sparse
