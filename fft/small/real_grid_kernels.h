// Bodies of the short real transforms. Grids take minutes to compile: files of their own share them by length.
#pragma once
#include "fft/small_dft.h"
#include "groups.h"
#include "real_grid.h"

namespace qor::fft {
namespace {

// The shortest powers of two: one straight sequence.
template<class T, int N> struct line {
  using R = real_of<T>;

  static FLATTEN T forwards(const R* in, T* bins) {
    R x[N];
    half_spectrum<N, R> X;
    each<N>([&](auto k) { x[k] = in[k]; });
    real_dft<N>(x, X);
    each<N / 2 - 1>([&](auto k) { bins[k + 1] = {X.c[k + 1], -X.s[k + 1]}; });
    return {X.c[0], X.c[N / 2]};
  }
  static FLATTEN void backwards(T ends, const T* bins, R* out) {
    R x[N], re[N / 2 + 1], im[N / 2 + 1]{};
    re[0] = ends.re, re[N / 2] = ends.im;
    each<N / 2 - 1>([&](auto k) { re[k + 1] = bins[k + 1].re, im[k + 1] = bins[k + 1].im; });
    real_inverse_dft<N>(re, im, x);
    each<N>([&](auto k) { out[k] = x[k]; });
  }
};

// Input B a + b is row a, column b. Of the A bins of each column half are enough: the rest are mirrored. Row i of them,
// turned and transformed, has the bins i + A k, and so, mirrored, A k - i.
template<class T, int A, int B> struct grid {
  using R = real_of<T>;
  using V = register_of<R>;
  static constexpr int lanes = 16 / sizeof(R), W = lanes_per_register<T>;
  static constexpr int together = std::min(B, lanes);  // columns in a register: two may leave half of it empty
  static_assert((B % 2 == 0 || A % 2) && A >= 2 * W);

  // Row 0 is real, and transformed as such, unless it fills a register that another row would leave half empty.
  static constexpr bool real_row = W == 1 || A / 2 % 2 == 0;
  static constexpr int rows = A / 2 + !real_row, row_groups = groups(rows, W), column_groups = groups(B, together);
  static constexpr int first_row(int group) { return real_row + group_start(group, rows, W); }

  static constexpr int upper = (B + 1) / 2;  // results of a row from here on are mirrored bins

  static constexpr bool apart = A > 50;  // of the transforms inside a convolution

  struct turns {  // exp(-2 pi i ib/n)
    R cosine[column_groups][A / 2 + 1][lanes], sine[column_groups][A / 2 + 1][lanes];
    constexpr turns() : cosine{}, sine{} {
      for (int j = 0; j < column_groups; ++j)
        for (int i = 0; i <= A / 2; ++i)
          for (int lane = 0; lane < lanes; ++lane) {
            const root_of_unity r = root(i * (group_start(j, B, together) + lane), A * B);
            cosine[j][i][lane] = R(r.cosine), sine[j][i][lane] = -R(r.sine);
          }
    }
  };
  alignas(16) static constexpr turns turn{};

  // One value for each of the columns in a register.
  static inline QOR_INLINE V load_columns(const R* from) { return load_up_to<R>(from, together); }
  static inline QOR_INLINE void store_columns(R* to, V v) {
    if constexpr (together == 3) store_first<2, R>(to, v), store(to + 2, v[2]);
    else store_first<together, R>(to, v);
  }

  static inline QOR_INLINE V mirrored(V v) {
    if constexpr (W == 2) v = _mm_shuffle_ps(v, v, 0x4E);
    return conj_parts(v);
  }

  static FLATTEN T forwards(const R* in, T* bins) {
    V row[row_groups][B];
    R first[B];
    T ends;
    for (int j = 0; j < column_groups; ++j) {
      const int b = group_start(j, B, together);
      V x[A];
      half_spectrum<A, V> X;
      each<A>([&](auto a) { x[a] = load_columns(in + B * a + b); });
      real_dft<A, eighths::sums_first, apart>(x, X);
      if constexpr (real_row) store_columns(first + b, X.c[0]);
      each<row_groups>([&](auto group) {
        V parts[lanes];
        each<W>([&](auto w) {
          constexpr int i = first_row(group) + w;
          const V cosine = load<V>(turn.cosine[j][i]), sine = load<V>(turn.sine[j][i]), c = X.c[i], s = X.s[i];
          if constexpr (2 * i % A == 0) parts[2 * w] = cosine * c, parts[2 * w + 1] = sine * c;
          else parts[2 * w] = cosine * c + sine * s, parts[2 * w + 1] = sine * c - cosine * s;
        });
        transpose_square<lanes>(parts);  // between columns and registers of complex values
        each<together>([&](auto k) { row[group][b + k] = parts[k]; });
      });
    }
    for (int group = 0; group < row_groups; ++group) {
      packed<T> x[B], y[B];
      each<B>([&](auto b) { x[b].v = row[group][b]; });
      quick_dft<B>(x, y);
      const int i = first_row(group);
      T *const low = bins + i, *const high = bins + B / 2 * A - i - (W - 1);
      each<upper - 1>([&](auto k) {
        store(low + A * (k + 1), y[k + 1].v);
        if constexpr (k + 1 < B / 2) store(high - A * (k + 1), mirrored(y[upper + k + 1].v));
      });
      const V a = y[0].v, b = mirrored(y[upper].v);
      if (real_row || i > 0) store(low, a), store(high, b);
      else if constexpr (!real_row) ends = {a[0], b[2]}, store_one(low + 1, upper_half(a)), store_one(high, b);
    }
    if constexpr (real_row) {
      half_spectrum<B, R> X;
      real_dft<B>(first, X);
      each<upper - 1>([&](auto k) { bins[A * (k + 1)] = {X.c[k + 1], -X.s[k + 1]}; });
      ends = {X.c[0], X.c[B / 2]};
    }
    return ends;
  }

  static FLATTEN void backwards(T ends, const T* bins, R* out) {
    V row[row_groups][B];
    R first[B];
    for (int group = 0; group < row_groups; ++group) {
      packed<T, backward> x[B], y[B];
      const int i = first_row(group);
      const T *const low = bins + i, *const high = bins + B / 2 * A - i - (W - 1);
      each<upper - 1>([&](auto k) {
        x[k + 1].v = load<V>(low + A * (k + 1));
        if constexpr (k + 1 < B / 2) x[upper + k + 1].v = mirrored(load<V>(high - A * (k + 1)));
      });
      if (real_row || i > 0) x[0].v = load<V>(low), x[upper].v = mirrored(load<V>(high));
      else if constexpr (!real_row) {
        x[0].v = V{ends.re, 0, low[1].re, low[1].im};
        x[upper].v = B % 2 ? mirrored(load<V>(high)) : V{ends.im, 0, high->re, -high->im};
      }
      quick_dft<B>(x, y);
      each<B>([&](auto b) { row[group][b] = y[b].v; });
    }
    if constexpr (real_row) {
      R re[B / 2 + 1], im[B / 2 + 1]{};
      re[0] = ends.re, re[B / 2] = ends.im;
      each<upper - 1>([&](auto k) { re[k + 1] = bins[A * (k + 1)].re, im[k + 1] = bins[A * (k + 1)].im; });
      real_inverse_dft<B>(re, im, first);
    }
    for (int j = 0; j < column_groups; ++j) {
      const int b = group_start(j, B, together);
      V re[A / 2 + 1], im[A / 2 + 1]{}, x[A];
      if constexpr (real_row) re[0] = load_columns(first + b);
      each<row_groups>([&](auto group) {
        V parts[lanes]{};
        each<together>([&](auto k) { parts[k] = row[group][b + k]; });
        transpose_square<lanes>(parts);  // between columns and registers of complex values
        each<W>([&](auto w) {
          constexpr int i = first_row(group) + w;
          const V cosine = load<V>(turn.cosine[j][i]), sine = load<V>(turn.sine[j][i]);
          re[i] = cosine * parts[2 * w] + sine * parts[2 * w + 1];
          if constexpr (2 * i % A) im[i] = cosine * parts[2 * w + 1] - sine * parts[2 * w];
        });
      });
      real_inverse_dft<A, apart>(re, im, x);
      each<A>([&](auto a) { store_columns(out + B * a + b, x[a]); });
    }
  }
};

}  // namespace

// Lengths up to 16 round as codelets do. Beyond, long columns win, as long as there are enough of them to fill a
// register. Two more numbers are another grid for the way back, or zeros where that is quicker by a complex transform
// of half the length. Odd lengths come last, up to where complex transforms of their rows are nearly as quick.
// clang-format off
#define FOR_REAL_GRIDS_OF_BOTH(X) \
  X(2, 1) X(4, 1) X(8, 1) X(16, 1) X(9, 2) X(5, 4) X(11, 2) X(6, 4) X(13, 2) X(7, 4) X(5, 6) X(8, 4) X(17, 2) X(9, 4) X(19, 2) X(10, 4) X(7, 6) X(11, 4) \
  X(23, 2) X(12, 4) X(5, 10) X(13, 4) X(9, 6) X(14, 4) X(15, 4) X(16, 4) X(7, 10) X(18, 4) X(20, 4) X(21, 4) X(15, 6) \
  X(24, 4) X(7, 14) X(25, 4) X(13, 8) X(27, 4) X(28, 4) X(30, 4) X(21, 6) X(16, 8) X(11, 12) X(35, 4) X(12, 12) \
  X(15, 10) X(11, 14) X(13, 12) X(20, 8) X(21, 8) X(44, 4) X(15, 12) X(13, 14) X(24, 8) X(25, 8) X(15, 14) X(11, 20) \
  X(28, 8) X(20, 12) X(11, 22) X(25, 10) X(21, 12) X(32, 8) X(13, 20) X(33, 8) X(13, 22) X(24, 12) X(25, 12) \
  X(11, 28) X(40, 8) X(27, 12) X(15, 22) X(30, 12) X(48, 8) X(20, 20) X(36, 12) X(45, 10) X(40, 12) X(27, 18) \
  X(25, 20) X(42, 12) X(32, 16) X(45, 12) X(40, 14) X(35, 20) \
  X(7, 3) X(5, 5) X(9, 3) X(11, 3) X(5, 7) X(13, 3) X(15, 3) X(7, 7) X(5, 11) X(9, 7) X(5, 13) X(5, 15) X(7, 11) \
  X(9, 9) X(7, 13) X(9, 11) X(15, 7)
// Small multiples of primes: the convolution is done once for two columns.
#define FOR_REAL_GRIDS_IN_DOUBLE(X) \
  X(23, 4) X(53, 2) X(29, 4) X(61, 2) X(31, 4) X(17, 8) X(37, 4) X(19, 8) X(43, 4) X(23, 8) X(14, 14) X(17, 12) \
  X(53, 4) X(37, 6) X(19, 12) X(29, 8) X(17, 14) X(61, 4) X(41, 6, 0, 0) X(31, 8) X(43, 6) X(19, 14) X(37, 8) \
  X(41, 8, 0, 0) X(43, 8) X(61, 6)
// More of them than in double precision: where a length has none, a complex transform of its half serves, and that is
// less quick here if the half is odd or has larger factors than 5.
#define FOR_REAL_GRIDS_IN_SINGLE(X) \
  X(11, 6) X(17, 4) X(37, 2, 0, 0) X(19, 4) X(13, 6) X(41, 2, 0, 0) X(22, 4) X(23, 4) X(17, 6) X(11, 10) X(19, 6) \
  X(29, 4) X(31, 4) X(13, 10) X(17, 8) X(23, 6) X(37, 4) X(19, 8) X(27, 6) X(41, 4) X(17, 10) X(43, 4) X(29, 6) \
  X(23, 8) X(31, 6) X(19, 10) X(7, 28, 14, 14) X(33, 6) X(17, 12) X(26, 8) X(19, 12) X(23, 10) X(29, 8) X(39, 6) \
  X(17, 14) X(61, 4) X(31, 8) X(19, 14) X(15, 18) X(29, 10) X(21, 14) X(17, 18) X(31, 10) X(26, 12) X(23, 14) \
  X(19, 18) X(35, 10) X(14, 26) X(17, 22) X(21, 18) X(33, 12) X(29, 14) X(23, 18) X(26, 16) X(19, 22) X(31, 14) \
  X(17, 26) X(33, 14) X(26, 18) X(22, 22) X(35, 14) X(19, 26) X(25, 22) X(22, 26) X(27, 22) X(33, 20) X(28, 24) \
  X(25, 30) X(35, 22) X(39, 20) X(21, 38) X(36, 24) X(35, 30) X(42, 26) X(25, 50) X(45, 28) X(45, 30) X(35, 50) \
  X(9, 13) X(11, 11) X(25, 5) X(9, 15) X(11, 13) X(21, 7) X(15, 11) X(13, 13) X(25, 7) X(21, 9) X(15, 13) X(15, 15) \
  X(43, 3) X(21, 11) X(27, 9) X(21, 13) X(27, 11) X(21, 15)
// clang-format on

template<class T, int A, int B, int C = A, int D = B>
constexpr real_grid<T> both_ways = [] {
  real_grid<T> ways{grid<T, A, B>::forwards, nullptr};
  if constexpr (C > 0) ways.inverse = grid<T, C, D>::backwards;
  return ways;
}();
template<class T, int N> constexpr real_grid<T> both_ways<T, N, 1> = {line<T, N>::forwards, line<T, N>::backwards};

template<class T, int Shortest, int Longest> real_grid<T> find_real_grid_between(int64_t n) {
#define GRID(a, b, ...)                                \
  if constexpr (a * b >= Shortest && a * b <= Longest) \
    if (n == a * b) return both_ways<T, a, b __VA_OPT__(, ) __VA_ARGS__>;
  FOR_REAL_GRIDS_OF_BOTH(GRID)
  if constexpr (std::is_same_v<T, cdouble>) {
    FOR_REAL_GRIDS_IN_DOUBLE(GRID)
  } else {
    FOR_REAL_GRIDS_IN_SINGLE(GRID)
  }
#undef GRID
  return {};
}

}  // namespace qor::fft
