// One rule for every storage of a matrix: column(j)[i] is element (i, j), both counted from 0, whether the
// columns stand apart, packed or as a band. Only rows first(j) .. end(j)-1 of a column are stored.
#pragma once
#include <algorithm>

#include "numeric/options.h"

namespace qor {

// What the letters of a triangular routine say.
struct triangular_options {
  triangle stored;
  transposition op;
  bool unit;
  triangular_options(char uplo, char trans, char diag) : stored(triangle_of(uplo)), op(transposition_of(trans)), unit(!same_letter(diag, 'N')) {}
};

template<class T> struct full_columns {
  T* a;
  int64_t lda, n;
  triangle stored;
  T* operator()(int64_t j) const { return a + j * lda; }
  int64_t first(int64_t j) const { return stored == triangle::upper ? 0 : j; }
  int64_t end(int64_t j) const { return stored == triangle::upper ? j + 1 : n; }
};

template<class T> struct packed_columns {
  T* a;
  int64_t n;
  triangle stored;
  T* operator()(int64_t j) const { return a + (stored == triangle::upper ? j * (j + 1) >> 1 : j * (2 * n - j - 1) >> 1); }
  int64_t first(int64_t j) const { return stored == triangle::upper ? 0 : j; }
  int64_t end(int64_t j) const { return stored == triangle::upper ? j + 1 : n; }
};

// From one column's element in some row to the next column's.
template<class T> inline int64_t apart(const full_columns<T>& a, int64_t) { return a.lda; }
template<class T> inline int64_t apart(const packed_columns<T>& a, int64_t j) { return a.stored == triangle::upper ? j + 1 : a.n - 1 - j; }

// `below` and `above` diagonals beside the main one; a triangular band has none on one side.
template<class T> struct band_columns {
  T* a;
  int64_t lda, rows, below, above;
  T* operator()(int64_t j) const { return a + j * lda + above - j; }
  int64_t first(int64_t j) const { return std::max<int64_t>(0, j - above); }
  int64_t end(int64_t j) const { return std::min(rows, j + below + 1); }
};
// The columns of a band that no cache holds are too short for the processor to foresee the next ones, least of all when a sweep
// goes back (way -1). Before it works on `count` columns from j on, it asks for as many that follow: up to five times as fast.
template<class T> inline __attribute__((always_inline)) void ask_for_next(const band_columns<T>& a, int64_t j, int64_t count, int way) {
  constexpr int64_t line = 64 / sizeof(T), least = 8192 / sizeof(T);
  const int64_t elements = count * a.lda;
  const T* const next = a.a + j * a.lda + way * std::max(elements, least);
  for (int64_t i = 0; i < elements; i += line) __builtin_prefetch(next + i);
}
// Passes over long ones had better ask on the way, see manner::far; single ones need it only on the way back.
template<class T> inline bool has_long_columns(const band_columns<T>& a) { return a.lda >= int64_t(2048 / sizeof(T)); }

template<class T> inline band_columns<T> triangular_band(T* a, int64_t lda, int64_t n, int64_t k, triangle stored) {
  return {a, lda, n, stored == triangle::upper ? 0 : k, stored == triangle::upper ? k : 0};
}

}  // namespace qor
