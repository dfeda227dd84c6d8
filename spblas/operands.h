// Sparse rows and dense operands as the kernels see them. Rows and columns keep the numbers of the caller's
// index base: operands are shifted instead.
#pragma once
#include <algorithm>

#include "numeric/neighbours.h"
#include "numeric/ordered_sum.h"
#include "numeric/work_array.h"

namespace qor::sparse {

template<class T, class Int> struct csr_matrix {
  struct row {
    const T* values;
    const Int* columns;
    int64_t size;
  };
  const T* values;
  const Int *columns, *begin, *end;           // positions count from begin[0]

  row operator[](int64_t r) const {           // r from 0
    const int64_t from = int64_t(begin[r]) - begin[0], size = int64_t(end[r]) - begin[r];
    return {values + from, columns + from, std::max<int64_t>(size, 0)};
  }
};

// How many leading entries lie left of `column`: the first that doesn't ends the search, wherever the others lie.
template<class Int> inline int64_t entries_before(const Int* columns, int64_t n, int64_t column) {
  typedef Int V __attribute__((vector_size(16)));
  constexpr int64_t lanes = 16 / sizeof(Int);
  int64_t p = 0;
  if (n < lanes) {
    while (p < n && columns[p] < column) ++p;
    return p;
  }
  for (const V limit = V{} + Int(column);; p = std::min(p + lanes, n - lanes)) {
    const unsigned found = _mm_movemask_epi8((__m128i)(load<V>(columns + p) >= limit));
    if (found) return p + std::countr_zero(found) / int(sizeof(Int));
    if (p == n - lanes) return n;
  }
}

// How many columns the entries of the first m rows reach into.
template<class T, class Int> int64_t columns_used(const csr_matrix<T, Int>& a, int64_t m, int base) {
  Int last = Int(base - 1);
  for (int64_t r = 0; r < m; ++r) {
    const auto row = a[r];
    for (int64_t k = 0; k < row.size; ++k) last = std::max(last, row.columns[k]);
  }
  return int64_t(last) + 1 - base;
}

template<class T, int W> using dense_columns = neighbours<T, W>;

// A vector, or one or more columns of a dense matrix. (row) gives the row's element or its columns.
template<class T, int W, bool RowMajor> struct dense_view {
  using element = std::conditional_t<W == 1, T, dense_columns<std::remove_const_t<T>, W>>;
  using value = std::remove_const_t<element>;
  static constexpr bool row_major = RowMajor;
  T* at;
  int64_t ld;

  dense_view shifted(int64_t rows) const { return {at - (RowMajor ? rows * ld : rows), ld}; }   // row number `rows` is the first
  T* place(int64_t row) const { return at + (RowMajor ? row * ld : row); }
  value operator()(int64_t row) const {
    const T* x = place(row);
    if constexpr (W == 1) return *x;
    else if constexpr (RowMajor) return value::each([&](int i) { return load<register_of<std::remove_const_t<T>>>(x + i * L); });
    else return value::each([&](int i) {
      register_of<std::remove_const_t<T>> v;
#pragma GCC unroll 4
      for (int q = 0; q < L; ++q) set_lane<std::remove_const_t<T>, L>(v, q, x[(i * L + q) * ld]);
      return v;
    });
  }
  void put(int64_t row, const value& v) const {
    T* x = place(row);
    if constexpr (W == 1) *x = v;
    else
#pragma GCC unroll 8
      for (int i = 0; i < value::registers; ++i) {
        if constexpr (RowMajor) store(x + i * L, v.part[i]);
        else
#pragma GCC unroll 4
          for (int q = 0; q < L; ++q) x[(i * L + q) * ld] = lane<T, L>(v.part[i], q);
      }
  }

 private:
  static constexpr int L = lanes_per_register<std::remove_const_t<T>>;
};

// What stands before anything is added: beta times the old value, which beta = 0 never reads.
template<class T, class View> inline typename View::value scaled(const View& y, int64_t row, const T& beta) {
  return is_zero(beta) ? typename View::value{} : beta * y(row);
}
template<class T, class View> void scale_rows(const View& y, int64_t first, int64_t count, const T& beta) {
  for (int64_t r = first; r < first + count; ++r) y.put(r, scaled(y, r, beta));
}

// Runs a kernel's body over the dense columns first .. last-1, as many at a time as Registers registers hold; the
// others one at a time.
template<int Registers, class T, class Body> inline void by_columns(int64_t first, int64_t last, const Body& body) {
  constexpr int width = Registers * lanes_per_register<T>;
  int64_t j = first;
  if constexpr (width > 1)
    for (; j + width <= last; j += width) body(std::integral_constant<int, width>(), j);
  for (; j < last; ++j) body(std::integral_constant<int, 1>(), j);
}

// The same for the columns j .. n-1 in strips of 8, 4, 2 and 1 registers; then single columns.
template<class T, int Registers = 8, class Body> __attribute__((always_inline)) inline void by_strips(int64_t n, const Body& body, int64_t j = 0) {
  constexpr int width = Registers * lanes_per_register<T>;
  for (; j + width <= n; j += width) body(std::integral_constant<int, width>(), j);
  if constexpr (Registers > 1) by_strips<T, Registers / 2>(n, body, j);
  else if constexpr (width > 1)
    for (; j < n; ++j) body(std::integral_constant<int, 1>(), j);
}

}  // namespace qor::sparse
