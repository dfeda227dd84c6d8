// Triangular and diagonal solves with a matrix stored by its diagonals, in place. Rows closer together than the
// nearest diagonal in use don't depend on each other: they are solved as one block, which then takes its part out of
// the rows still to come, diagonal by diagonal.
#pragma once
#include "dia_product.h"

namespace qor::spblas {

// Positions of stored diagonals, from 1: those off the main diagonal, and the main one.
struct dia_triangle {
  int64_t first, last, main;
};

template<class T, class Int> struct dia_solve {
  kernel k;
  int64_t m;
  dia_matrix<T, Int> a;
  int64_t ld;                                 // of the right-hand sides

  template<int W> void divide(int64_t from, int64_t to, const T* diagonal, T* x) const {
    for (int j = 0; j < W; ++j)
      for (int64_t i = from; i < to; ++i)
        x[i + j * ld] = divided(x[i + j * ld], k.conjugated ? conj(diagonal[i]) : diagonal[i]);
  }

  // The rows from .. to-1 are solved.
  template<int W> void take_out(int64_t from, int64_t to, int64_t position, T* x) const {
    const int64_t distance = a.distances[position - 1], offset = k.transposed ? distance : -distance;
    const int64_t begin = std::max(from, -offset), end = std::min(to, m - offset);
    const T* v = a.diagonal(position - 1) + begin + (k.transposed ? 0 : offset);
    if (begin < end)
      add_runs<W, 1>({.conjugated = k.conjugated, .subtracted = true}, end - begin, {v}, unscaled(), {x + begin}, ld,
          x + begin + offset, ld);
  }

  int64_t block_height(const dia_triangle& t) const {
    const bool lower = k.triangle == half::lower;
    const int64_t nearest = lower ? t.last : t.first;
    if (t.last < t.first || nearest == 0) return m;
    const int64_t distance = a.distances[nearest - 1], height = lower ? -distance : distance;
    return height == 0 ? m : std::min(height, m);
  }

  bool ascending(const dia_triangle& t) const {
    for (int64_t p = t.first; p < t.last; ++p)
      if (a.distances[p - 1] >= a.distances[p]) return false;
    return true;
  }

  // Blocks of one row: each gathers what solved rows take out of it, the farthest first, instead of being reached.
  template<int W, bool Conjugated> void row_by_row(const dia_triangle& t, T* x) const {
    const bool lower = k.triangle == half::lower, forward = lower != k.transposed;
    const int64_t farthest = lower ? t.first : t.last, inwards = lower ? 1 : -1, count = t.last - t.first + 1;
    for (int64_t done = 0; done < m; ++done) {
      const int64_t r = forward ? done : m - 1 - done;
      T left[W];
      for (int j = 0; j < W; ++j) left[j] = x[r + j * ld];
      for (int64_t q = 0; q < count; ++q) {
        const int64_t d = farthest - 1 + q * inwards, source = k.transposed ? r - a.distances[d] : r + a.distances[d];
        if (source < 0 || source >= m) continue;
        const T v = conj_if<Conjugated>(a.diagonal(d)[k.transposed ? source : r]);
        for (int j = 0; j < W; ++j) left[j] = left[j] - v * x[source + j * ld];
      }
      for (int j = 0; j < W; ++j) x[r + j * ld] = left[j];
      if (!k.unit) divide<W>(r, r + 1, a.diagonal(t.main - 1), x);
    }
  }

  template<int W> void triangular(const dia_triangle& t, T* x) const {
    const bool lower = k.triangle == half::lower, forward = lower != k.transposed;
    const int64_t height = block_height(t);
    if (height <= 0) return;
    if (height == 1 && m > 1 && ascending(t))
      return k.conjugated ? row_by_row<W, true>(t, x) : row_by_row<W, false>(t, x);
    for (int64_t done = 0; done < m; done += height) {
      const int64_t from = forward ? done : std::max<int64_t>(m - done - height, 0),
                    to = forward ? std::min(done + height, m) : m - done;
      if (!k.unit) divide<W>(from, to, a.diagonal(t.main - 1), x);
      if (done + height >= m) return;
      if (lower && k.transposed)
        for (int64_t p = t.last; p >= t.first; --p) take_out<W>(from, to, p, x);
      else
        for (int64_t p = t.first; p <= t.last; ++p) take_out<W>(from, to, p, x);
    }
  }

  template<int W> void diagonal(T* x) const {
    for (int64_t d = 0; d < a.count; ++d)
      if (a.distances[d] == 0) divide<W>(0, m, a.diagonal(d), x);
  }
};

template<class T, class Int>
void dia_solve_triangular(const kernel& k, int64_t first, int64_t last, int64_t m, const dia_matrix<T, Int>& a, T* b,
    int64_t ldb, const dia_triangle& t) {
  const dia_solve<T, Int> solve{k, m, a, ldb};
  by_fours(first, last, [&](auto width, int64_t j) { solve.template triangular<width>(t, b + j * ldb); });
}

template<class T, class Int>
void dia_solve_diagonal(const kernel& k, int64_t m, int64_t n, const dia_matrix<T, Int>& a, T* b, int64_t ldb) {
  for (int64_t j = 0; j < n; ++j) dia_solve<T, Int>{k, m, a, ldb}.template diagonal<1>(b + j * ldb);
}

// Distances ascend; `at` is the position of the main diagonal, or where it would be.
template<class Int>
void find_diagonals(bool lower, bool unit, const Int* distances, Int count, Int* first_off, Int* last_off,
    Int* first_all, Int* last_all, Int* missing) {
  Int at = 1;
  while (at <= count && distances[at - 1] < 0) ++at;
  const bool stored = at <= count && distances[at - 1] == 0;
  *first_off = lower ? 1 : unit ? at + stored : std::min<Int>(at + 1, count);
  *last_off = lower ? at - 1 : count;
  *first_all = lower ? 1 : at;
  *last_all = lower ? at : count;
  *missing = unit || stored ? 0 : -1;
}

}  // namespace qor::spblas
