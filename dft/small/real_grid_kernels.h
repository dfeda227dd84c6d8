// Bodies of the real grids; each precision instantiates them in a file of its own.
#pragma once
#include "dft/fft/small_dft.h"
#include "groups.h"
#include "real_grid.h"

namespace qor {
namespace {

// Input B a + b is row a, column b. Of the A bins of each column half are enough: the rest are mirrored. Row i of them,
// turned and transformed, has the bins i + A k, and so, mirrored, A k - i. Row 0 is real.
template<class T, int A, int B> struct grid {
  using R = real_of<T>;
  using V = register_of<R>;
  static constexpr int lanes = 16 / sizeof(R), W = lanes_per_register<T>, rows = A / 2;
  static_assert(B % 2 == 0 && B >= lanes && rows >= W);

  static constexpr int row_groups = groups(rows, W), column_groups = groups(B, lanes);

  struct turns {                                             // exp(-2 pi i ib/n), i = 1 .. rows
    R cosine[column_groups][rows + 1][lanes], sine[column_groups][rows + 1][lanes];
    constexpr turns() : cosine{}, sine{} {
      for (int j = 0; j < column_groups; ++j)
        for (int i = 1; i <= rows; ++i)
          for (int lane = 0; lane < lanes; ++lane) {
            const root_of_unity r = root(i * (group_start(j, B, lanes) + lane), A * B);
            cosine[j][i][lane] = R(r.cosine), sine[j][i][lane] = -R(r.sine);
          }
    }
  };
  alignas(16) static constexpr turns turn{};

  // Between `lanes` columns, of which W rows have real and imaginary parts, and registers of W complex values.
  static ALWAYS_INLINE void transpose(V* x) {
    if constexpr (W == 1) {
      const V low = _mm_unpacklo_pd(x[0], x[1]);
      x[1] = _mm_unpackhi_pd(x[0], x[1]), x[0] = low;
    } else _MM_TRANSPOSE4_PS(x[0], x[1], x[2], x[3]);
  }
  static ALWAYS_INLINE V mirrored(V v) {
    if constexpr (W == 2) v = _mm_shuffle_ps(v, v, 0x4E);
    return conj_parts(v);
  }

  static FLATTEN T forwards(const R* in, T* bins) {
    V row[row_groups][B];
    R first[B];
    for (int j = 0; j < column_groups; ++j) {
      const int b = group_start(j, B, lanes);
      V x[A];
      half_spectrum<A, V> X;
      each<A>([&](auto a) { x[a] = load<V>(in + B * a + b); });
      real_dft<A>(x, X);
      store(first + b, X.c[0]);
      each<row_groups>([&](auto group) {
        V parts[lanes];
        each<W>([&](auto w) {
          constexpr int i = group_start(group, rows, W) + w + 1;
          const V cosine = load<V>(turn.cosine[j][i]), sine = load<V>(turn.sine[j][i]), c = X.c[i], s = X.s[i];
          if constexpr (2 * i == A) parts[2 * w] = cosine * c, parts[2 * w + 1] = sine * c;
          else parts[2 * w] = cosine * c + sine * s, parts[2 * w + 1] = sine * c - cosine * s;
        });
        transpose(parts);
        each<lanes>([&](auto k) { row[group][b + k] = parts[k]; });
      });
    }
    for (int group = 0; group < row_groups; ++group) {
      packed<T> x[B], y[B];
      each<B>([&](auto b) { x[b].v = row[group][b]; });
      dft<B>(x, y);
      const int i = group_start(group, rows, W) + 1;
      T *const low = bins + i, *const high = bins - i - (W - 1);
      each<B / 2>([&](auto k) { store(low + A * k, y[k].v), store(high + A * (k + 1), mirrored(y[B - 1 - k].v)); });
    }
    half_spectrum<B, R> X;
    real_dft<B>(first, X);
    each<B / 2 - 1>([&](auto k) { bins[A * (k + 1)] = {X.c[k + 1], -X.s[k + 1]}; });
    return {X.c[0], X.c[B / 2]};
  }

  static FLATTEN void backwards(T ends, const T* bins, R* out) {
    V row[row_groups][B];
    R first[B], re[B / 2 + 1], im[B / 2 + 1]{};
    for (int group = 0; group < row_groups; ++group) {
      packed<T, backward> x[B], y[B];
      const int i = group_start(group, rows, W) + 1;
      const T *const low = bins + i, *const high = bins - i - (W - 1);
      each<B / 2>([&](auto k) { x[k].v = load<V>(low + A * k), x[B - 1 - k].v = mirrored(load<V>(high + A * (k + 1))); });
      dft<B>(x, y);
      each<B>([&](auto b) { row[group][b] = y[b].v; });
    }
    re[0] = ends.re, re[B / 2] = ends.im;
    each<B / 2 - 1>([&](auto k) { re[k + 1] = bins[A * (k + 1)].re, im[k + 1] = bins[A * (k + 1)].im; });
    real_inverse_dft<B>(re, im, first);
    for (int j = 0; j < column_groups; ++j) {
      const int b = group_start(j, B, lanes);
      V re[A / 2 + 1], im[A / 2 + 1]{}, x[A];
      re[0] = load<V>(first + b);
      each<row_groups>([&](auto group) {
        V parts[lanes];
        each<lanes>([&](auto k) { parts[k] = row[group][b + k]; });
        transpose(parts);
        each<W>([&](auto w) {
          constexpr int i = group_start(group, rows, W) + w + 1;
          const V cosine = load<V>(turn.cosine[j][i]), sine = load<V>(turn.sine[j][i]);
          re[i] = cosine * parts[2 * w] + sine * parts[2 * w + 1];
          if constexpr (2 * i < A) im[i] = cosine * parts[2 * w + 1] - sine * parts[2 * w];
        });
      });
      real_inverse_dft<A>(re, im, x);
      each<A>([&](auto a) { store(out + B * a + b, x[a]); });
    }
  }
};

}  // namespace

// Long columns win, as long as there are enough of them to fill a register.
#define FOR_REAL_GRIDS(X)                                                                                                              \
  X(16, 4) X(7, 10) X(18, 4) X(20, 4) X(21, 4) X(15, 6) X(24, 4) X(25, 4) X(27, 4) X(28, 4) X(30, 4) X(21, 6) X(16, 8) X(35, 4) X(15, 10) \
  X(20, 8) X(21, 8) X(15, 12) X(24, 8) X(25, 8) X(21, 10) X(28, 8) X(20, 12) X(25, 10) X(32, 8) X(25, 12) X(40, 8) X(27, 12) X(30, 12) \
  X(48, 8) X(40, 10) X(36, 12) X(45, 10) X(40, 12) X(27, 18) X(25, 20) X(32, 16) X(45, 12)

template<class T> real_grid<T> find_real_grid(int64_t n) {
#define GRID(a, b) if (n == a * b) return {grid<T, a, b>::forwards, grid<T, a, b>::backwards};
  FOR_REAL_GRIDS(GRID) FOR_MORE_REAL_GRIDS(GRID)
#undef GRID
  return {};
}

}  // namespace qor
