// Transposition of matrices that fill memory or a cache, out of place and in place. This is the header for
// other domains: transpose(m, n, unchanged<T>{}, a, lda, b, ldb, next_reader::at_once).
#pragma once
#include <algorithm>

#include "copy.h"
#include "qor_core.h"

namespace qor {

namespace detail {

// Two cache lines wide runs of b are gathered first and then stored at once: single lines reach memory at half
// the speed, and lines of a that share a cache set are read only once.
template<bool Streaming, class T, class Change>
QOR_INLINE void transpose_run(const Change& change, const T* a, uint64_t lda, T* b, uint64_t ldb) {
  constexpr uint64_t run = 128 / sizeof(T), lines = 64 / sizeof(T), width = lanes_per_register<T>;
  alignas(64) T gathered[lines * run];
  for (uint64_t i = 0; i < run; i += width) {
    for (uint64_t k = i; k < i + width; ++k) _mm_prefetch(a + k * lda + run, _MM_HINT_T0);
    transpose_tile(width, lines, change, a + i * lda, lda, gathered + i, run);
  }
  for (uint64_t j = 0; j < lines; ++j)
#pragma GCC unroll 8
    for (uint64_t i = 0; i < run; i += width) {
      const auto v = load<register_of<T>>(gathered + j * run + i);
      if constexpr (Streaming) stream(b + j * ldb + i, v);
      else store(b + j * ldb + i, v);
    }
}

template<bool Streaming, class T, class Change>
void transpose_runs(uint64_t m, uint64_t n, const Change& change, const T* a, uint64_t lda, T* b, uint64_t ldb) {
  constexpr uint64_t run = 128 / sizeof(T), lines = 64 / sizeof(T), block = 2048 / sizeof(T);
  const uint64_t whole_m = m - m % run, whole_n = n - n % lines;
  for (uint64_t j0 = 0; j0 < whole_n; j0 += block)
    for (uint64_t i = 0; i < whole_m; i += run)
      for (uint64_t j = j0; j < std::min(j0 + block, whole_n); j += lines) transpose_run<Streaming>(change, a + i * lda + j, lda, b + j * ldb + i, ldb);
  transpose_tile(whole_m, n - whole_n, change, a + whole_n, lda, b + whole_n * ldb, ldb);
  transpose_tile(m - whole_m, n, change, a + whole_m * lda, lda, b + whole_m, ldb);
}

}  // namespace detail

// b := the transpose of m lines of n elements: n lines of m elements.
template<class T, class Change>
void transpose(uint64_t m, uint64_t n, const Change& change, const T* a, uint64_t lda, T* b, uint64_t ldb, next_reader reader) {
  const uint64_t bytes = m * n * sizeof(T);
  if (bytes <= 4096) return transpose_tile(m, n, change, a, lda, b, ldb);
  if (reader == next_reader::at_once || bytes <= past_the_caches || ldb * sizeof(T) % 64 || !on_element_boundary(b))
    return detail::transpose_runs<false>(m, n, change, a, lda, b, ldb);
  const uint64_t lead = std::min(m, elements_to_boundary(b, 128));
  transpose_tile(lead, n, change, a, lda, b, ldb);
  detail::transpose_runs<true>(m - lead, n, change, a + lead * lda, lda, b + lead, ldb);
  _mm_sfence();
}

// A square in place, as whole blocks of 64 bytes a line and the edge that they leave.
template<class T> class square_in_place {
 public:
  static constexpr uint64_t side = 64 / sizeof(T);

  square_in_place(uint64_t n, T* ab, uint64_t ld) : n(n), ld(ld), blocks(n / side), ab(ab), crowded(ld * sizeof(T) % 4096 == 0) {}

  template<class Change> void transpose(const Change& change) const {
    transpose_blocks(change);
    const uint64_t whole = blocks * side;
    swap_tiles(whole, n - whole, change, ab + whole, ab + whole * ld, ld);
    transpose_diagonal_tile(n - whole, change, ab + whole * ld + whole, ld);
  }

  template<class Change> void transpose_blocks(const Change& change) const {
    const uint64_t together = crowded ? 2048 / 64 : blocks;
    for (uint64_t k0 = 0; k0 < blocks; k0 += together)
      for (uint64_t j0 = k0; j0 < blocks; j0 += together)
        for (uint64_t k = k0; k < std::min(k0 + together, blocks); ++k) {
          if (j0 == k0) transpose_diagonal(change, k);
          swap_blocks(change, k, std::max(j0, k + 1), std::min(j0 + together, blocks));
        }
  }

  // Block rows part, part + parts, ... Each swaps with the half of all blocks that follows it, round the end, so
  // that every part has as much to do.
  template<class Change> void transpose_part(const Change& change, uint64_t part, uint64_t parts) const {
    for (uint64_t k = part; k < blocks; k += parts) {
      const uint64_t partners = (blocks - 1) / 2 + (blocks % 2 == 0 && k < blocks / 2), end = k + 1 + partners;
      transpose_diagonal(change, k);
      swap_blocks(change, k, k + 1, std::min(end, blocks));
      if (end > blocks) swap_blocks(change, k, 0, end - blocks);
    }
  }

 private:
  T* block(uint64_t k, uint64_t j) const { return ab + k * side * ld + j * side; }

  template<class Change> void transpose_diagonal(const Change& change, uint64_t k) const { transpose_diagonal_tile(side, change, block(k, k), ld); }

  // Blocks first .. last-1 of row k change places with those of column k.
  template<class Change> void swap_blocks(const Change& change, uint64_t k, uint64_t first, uint64_t last) const {
    for (uint64_t j = first; j < last; ++j) {
      for (uint64_t i = 0; i < side; ++i) _mm_prefetch(block(j + 1, k) + i * ld, _MM_HINT_T0);
      if (crowded) swap_at_once(change, block(k, j), block(j, k));
      else swap_tiles(side, side, change, block(k, j), block(j, k), ld);
    }
  }

  // Where all lines of a block fall into one cache set, each is read once and written once.
  template<class Change> void swap_at_once(const Change& change, T* x, T* y) const {
    alignas(64) T from_x[side * side], from_y[side * side];
    transpose_tile(side, side, change, y, ld, from_y, side);
    transpose_tile(side, side, change, x, ld, from_x, side);
    copy_block(from_y, x), copy_block(from_x, y);
  }
  void copy_block(const T* from, T* to) const {
    for (uint64_t i = 0; i < side; ++i) std::memcpy(to + i * ld, from + i * side, 64);
  }

  uint64_t n, ld, blocks;
  T* ab;
  bool crowded;
};

// Work space of one call: near for a small matrix, else from the core. May be null.
template<class T> class scratch_matrix {
 public:
  explicit scratch_matrix(uint64_t elements)
    : far(elements <= std::size(near) ? nullptr : static_cast<T*>(qor_serv_malloc(elements * sizeof(T), 64))),
      data(elements <= std::size(near) ? near : far) {}
  scratch_matrix(const scratch_matrix&) = delete;
  ~scratch_matrix() { if (far) qor_serv_free(far); }

 private:
  alignas(64) T near[4096 / sizeof(T)];
  T* const far;

 public:
  T* const data;
};

// Without scratch memory: elements move along the cycles of the permutation offset -> offset / lda + ldb * (offset
// % lda). A cycle is led by its first element of the source, which is found by walking it.
template<class T, class Change>
void transpose_by_cycles(uint64_t m, uint64_t n, const Change& change, T* ab, uint64_t lda, uint64_t ldb) {
  const auto next = [=](uint64_t at) { return at / lda + ldb * (at % lda); };
  const auto in_source = [=](uint64_t at) { return at % lda < n && at / lda < m; };
  for (uint64_t i = 0; i < m; ++i)
    for (uint64_t first = i * lda; first < i * lda + n; ++first) {
      uint64_t at = next(first);
      while (at > first || at % lda >= n) at = next(at);
      if (at != first) continue;
      bool holding = true;
      auto held = load_one(ab + first);
      do {
        at = next(at);
        const bool found = in_source(at);
        const auto there = found ? load_one(ab + at) : held;
        if (holding) store_one(ab + at, change(held));
        held = there, holding = found;
      } while (at != first);
    }
}

// m lines of n elements, lda apart, become n lines of m elements, ldb apart. What lies between lines stays.
template<class T, class Change>
void transpose_in_place(uint64_t m, uint64_t n, const Change& change, T* ab, uint64_t lda, uint64_t ldb) {
  if (m == n && lda == ldb) return square_in_place(n, ab, lda).transpose(change);
  const scratch_matrix<T> scratch(m * n);
  if (!scratch.data) return transpose_by_cycles(m, n, change, ab, lda, ldb);
  transpose(m, n, change, ab, lda, scratch.data, m, next_reader::at_once);
  copy_lines(n, m, unchanged<T>{}, scratch.data, m, ab, ldb, next_reader::later);
}

}  // namespace qor
