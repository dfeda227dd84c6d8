// Transposition of matrices that fill memory or a cache, out of place and in place. This is the header for
// other domains: transpose(m, n, unchanged<T>{}, a, lda, b, ldb, next_reader::at_once).
#pragma once
#include "copy.h"
#include "numeric/caches.h"
#include "qor_core.h"

namespace qor::trans {

namespace detail {

// Runs of b, two cache lines each, are gathered first and then stored at once: single lines reach memory at half
// the speed, and lines of a that share a cache set are read only once. Streamed runs begin where a cache line of b
// begins. When that differs from line to line, a cache line more is gathered, and each run starts within it.
enum class runs { stored, streamed, streamed_from_boundaries };

template<runs Kind, class T, class Change>
inline QOR_INLINE void transpose_run(const Change& change, const T* a, uint64_t lda, T* b, uint64_t ldb) {
  constexpr uint64_t cache_line = per_cache_line<T>, run = 2 * cache_line, width = lanes_per_register<T>;
  constexpr uint64_t height = Kind == runs::streamed_from_boundaries ? run + cache_line : run;
  alignas(64) T gathered[cache_line][height];
  for (uint64_t i = 0; i < height; i += width) {
    for (uint64_t k = i; k < i + width; ++k) _mm_prefetch(a + k * lda + 2 * cache_line, _MM_HINT_T0);
    transpose_tile(width, cache_line, change, a + i * lda, lda, gathered[0] + i, height);
  }
  for (uint64_t j = 0; j < cache_line; ++j, b += ldb) {
    const uint64_t first = Kind == runs::streamed_from_boundaries ? elements_to_boundary(b, 64) : 0;
#pragma GCC unroll 8
    for (uint64_t i = first; i < first + run; i += width) {
      const auto v = load<register_of<T>>(gathered[j] + i);
      if constexpr (Kind == runs::stored) store(b + i, v);
      else stream(b + i, v);
    }
  }
}

template<runs Kind, class T, class Change>
void transpose_runs(uint64_t m, uint64_t n, const Change& change, const T* a, uint64_t lda, T* b, uint64_t ldb) {
  constexpr uint64_t cache_line = per_cache_line<T>, run = 2 * cache_line, together = 2048 / sizeof(T);
  constexpr uint64_t lead = Kind == runs::streamed_from_boundaries ? cache_line : 0;
  const uint64_t whole_m = m < lead ? 0 : (m - lead) / run * run, whole_n = n - n % cache_line;
  transpose_tile(std::min(m, lead), whole_n, change, a, lda, b, ldb);
  for (uint64_t j0 = 0; j0 < whole_n; j0 += together)
    for (uint64_t i = 0; i < whole_m; i += run)
      for (uint64_t j = j0; j < std::min(j0 + together, whole_n); j += cache_line)
        transpose_run<Kind>(change, a + i * lda + j, lda, b + j * ldb + i, ldb);
  transpose_tile(m - whole_m, whole_n, change, a + whole_m * lda, lda, b + whole_m, ldb);
  transpose_tile(m, n - whole_n, change, a + whole_n, lda, b + whole_n * ldb, ldb);
}

}  // namespace detail

// b := the transpose of m lines of n elements: n lines of m elements.
template<class T, class Change>
void transpose(
    uint64_t m, uint64_t n, const Change& change, const T* a, uint64_t lda, T* b, uint64_t ldb, next_reader reader) {
  using detail::runs, detail::transpose_runs;
  if (m * n * sizeof(T) <= border(4096, 256)) return transpose_tile(m, n, change, a, lda, b, ldb);
  if (!goes_past_the_caches(m * n, b, reader)) return transpose_runs<runs::stored>(m, n, change, a, lda, b, ldb);
  if (ldb * sizeof(T) % 64) transpose_runs<runs::streamed_from_boundaries>(m, n, change, a, lda, b, ldb);
  else {
    const uint64_t lead = std::min(m, elements_to_boundary(b, 64));
    transpose_tile(lead, n, change, a, lda, b, ldb);
    transpose_runs<runs::streamed>(m - lead, n, change, a + lead * lda, lda, b + lead, ldb);
  }
  _mm_sfence();
}

// A square in place, by blocks of 64 bytes a line. Small ones are walked block by block. In large ones blocks begin
// where cache lines do, and 16 x 16 of them are a group, in which neighbours share cache lines and pages.
template<class T> class square_in_place {
public:
  static constexpr uint64_t side = per_cache_line<T>;

  square_in_place(uint64_t n, T* ab, uint64_t ld)
      : ld(ld),
        large(n / side >= border(64, 4)),
        lead(large ? elements_to_boundary(ab, 64) : 0),
        blocks((n - lead) / side),
        rest(n - lead - blocks * side),
        ab(ab),
        inner(ab + lead * ld + lead),
        crowded(ld * sizeof(T) % 4096 == 0) {}

  // One part of the work, or all of it. Rows part, part + parts, ... of groups change places with columns: each with
  // the half of all groups that follows it, round the end, so that every part has as much to do.
  template<class Change> void transpose(const Change& change, uint64_t part = 0, uint64_t parts = 1) const {
    if (part == 0) transpose_edges(change);
    const uint64_t together = large ? 16 : 1, groups = (blocks + together - 1) / together;
    for (uint64_t group = part; group < groups; group += parts) {
      const uint64_t partners = (groups - 1) / 2 + (groups % 2 == 0 && group < groups / 2);
      const uint64_t first = group * together, last = std::min(first + together, blocks);
      for (uint64_t k = first; k < last; ++k) {
        transpose_diagonal_tile(side, change, block(k, k), ld);
        swap_blocks(change, k, k + 1, last);
      }
      for (uint64_t other = group + 1; other <= group + partners; ++other) {
        const uint64_t first_other = other % groups * together, last_other = std::min(first_other + together, blocks);
        for (uint64_t k = first; k < last; ++k) swap_blocks(change, k, first_other, last_other);
      }
    }
  }

private:
  T* block(uint64_t k, uint64_t j) const { return inner + k * side * ld + j * side; }

  // The lines before the first block and after the last one.
  template<class Change> void transpose_edges(const Change& change) const {
    const uint64_t whole = blocks * side;
    transpose_diagonal_tile(lead, change, ab, ld);
    swap_tiles(lead, whole + rest, change, ab + lead, ab + lead * ld, ld);
    swap_tiles(whole, rest, change, inner + whole, inner + whole * ld, ld);
    transpose_diagonal_tile(rest, change, inner + whole * ld + whole, ld);
  }

  // Blocks first .. last-1 of row k change places with those of column k.
  template<class Change> void swap_blocks(const Change& change, uint64_t k, uint64_t first, uint64_t last) const {
    for (uint64_t j = first; j < last; ++j)
      if (crowded) swap_at_once(change, block(k, j), block(j, k));
      else {
        for (uint64_t i = 0; i < side; ++i) _mm_prefetch(block(j + 1, k) + i * ld, _MM_HINT_T0);
        swap_tiles(side, side, change, block(k, j), block(j, k), ld);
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

  uint64_t ld;
  bool large;
  uint64_t lead, blocks, rest;                       // n = lead + whole blocks + rest
  T *ab, *inner;
  bool crowded;
};

// Work space of one call: on the stack for a small matrix, else from the core, which may have none.
template<class T> class scratch_matrix {
public:
  explicit scratch_matrix(uint64_t elements)
      : data(elements <= few ? near : static_cast<T*>(qor_serv_malloc(elements * sizeof(T), 64))) {}
  scratch_matrix(const scratch_matrix&) = delete;
  ~scratch_matrix() {
    if (data != near) qor_serv_free(data);
  }

private:
  static constexpr uint64_t few = 4096 / sizeof(T);
  alignas(64) T near[few];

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
  transpose(m, n, change, ab, lda, scratch.data, m, next_reader::later);
  copy_lines(n, m, unchanged<T>{}, scratch.data, m, ab, ldb, next_reader::later);
}

}  // namespace qor::trans
