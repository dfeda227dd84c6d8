// One rule for every storage of a matrix: column(j)[i] is element (i, j), both counted from 0, whether the
// columns stand apart, packed or as a band. Only rows first(j) .. end(j)-1 of a column are stored.
#pragma once
#include <algorithm>

#include "numeric/caches.h"
#include "numeric/options.h"

namespace qor::blas {

// What the letters of a triangular routine say.
struct triangular_options {
  triangle stored;
  transposition op;
  bool unit;
  triangular_options(char uplo, char trans, char diag)
      : stored(triangle_of(uplo)), op(transposition_of(trans)), unit(!same_letter(diag, 'N')) {}
};

template<class T> struct full_columns {
  T* a;
  int64_t lda, n;
  triangle stored;
  T* operator()(int64_t j) const { return a + j * lda; }
  int64_t to_next(int64_t) const { return lda; }  // from an element to the one of the next column in the same row
  int64_t first(int64_t j) const { return stored == triangle::upper ? 0 : j; }
  int64_t end(int64_t j) const { return stored == triangle::upper ? j + 1 : n; }
};

template<class T> struct packed_columns {
  T* a;
  int64_t n;
  triangle stored;
  T* operator()(int64_t j) const {
    return a + (stored == triangle::upper ? j * (j + 1) >> 1 : j * (2 * n - j - 1) >> 1);
  }
  int64_t to_next(int64_t j) const { return stored == triangle::upper ? j + 1 : n - 1 - j; }
  int64_t first(int64_t j) const { return stored == triangle::upper ? 0 : j; }
  int64_t end(int64_t j) const { return stored == triangle::upper ? j + 1 : n; }
};

// `below` and `above` diagonals beside the main one; a triangular band has none on one side.
template<class T> struct band_columns {
  T* a;
  int64_t lda, rows, below, above;
  T* operator()(int64_t j) const { return a + j * lda + above - j; }
  int64_t first(int64_t j) const { return std::max<int64_t>(0, j - above); }
  int64_t end(int64_t j) const { return std::min(rows, j + below + 1); }
};

// The columns of a band that no cache holds are too short for the processor to predict the next ones, least of all when
// a sweep goes back. Whoever reads one of these asks for the same rows of a column `ahead`: up to five times as fast.
template<class T> struct prefetching_column {
  const T* at;
  int64_t ahead;
  const T& operator[](int64_t k) const { return at[k]; }
  // A loop that goes by whole lines needs no test.
  void prefetch(int64_t k) const {
    if (k % per_cache_line<T> == 0) __builtin_prefetch(at + k + ahead);
  }
};

// Makes such columns of pointers, for a sweep that takes one or two at a time, upwards (way 1) or downwards (-1). What
// comes from a cache stays as it is.
template<bool FromMemory, class Columns> inline auto prefetching(const Columns& a, int way) {
  if constexpr (FromMemory) {
    using T = std::decay_t<decltype(*a.a)>;
    constexpr int64_t least = 8192 / sizeof(T);
    return [ahead = way * a.lda * std::max<int64_t>(2, (least - 1) / a.lda + 1)](
               const T* rows) { return prefetching_column<T>{rows, ahead}; };
  } else return [](auto* rows) { return rows; };
}

template<class T> inline band_columns<T> triangular_band(T* a, int64_t lda, int64_t n, int64_t k, triangle stored) {
  return {a, lda, n, stored == triangle::upper ? 0 : k, stored == triangle::upper ? k : 0};
}

}  // namespace qor::blas
