// Bodies of the complex grids; each precision instantiates them in a file of its own.
#pragma once
#include "complex_grid.h"
#include "fft/small_dft.h"
#include "groups.h"

namespace qor::fft {
namespace {

// exp(-2 pi i ab/N), as factors for both parts of the columns b in a register.
template<class T, int A, int B> struct grid_turns {
  using R = real_of<T>;
  static constexpr int W = lanes_per_register<T>;
  // One entry for each real in a register, so that both parts of a value find their factor.
  R cosine[groups(B, W)][A][16 / sizeof(R)], sine[groups(B, W)][A][16 / sizeof(R)];
  constexpr grid_turns() : cosine{}, sine{} {
    for (int j = 0; j < groups(B, W); ++j)
      for (int a = 0; a < A; ++a)
        for (int lane = 0; lane < W; ++lane) {
          // The last group may overlap the one before: for B = 5 and W = 2 groups start at 0, 2
          // and 3, and column 3 has its factors in both.
          const root_of_unity r = root(a * (group_start(j, B, W) + lane), A * B);
          R *const c = cosine[j][a] + 2 * lane, *const s = sine[j][a] + 2 * lane;
          c[0] = c[1] = R(r.cosine), s[0] = R(r.sine), s[1] = -R(r.sine);
        }
  }
};

// Input B a + b meets bin i + A k in three turns, ai/A, ib/(AB) and bk/B: a column, a factor, a
// row. For 8 by 8, input 11 is a = 1, b = 3, and bin 10 is i = 2, k = 1. All input has gone into
// `columns` before the first store, so in may equal out.
template<class T, int A, int B, direction D> FLATTEN void transform(const T* in, T* out) {
  using V = register_of<T>;
  constexpr int W = lanes_per_register<T>;
  alignas(16) static constexpr grid_turns<T, A, B> turns;
  V columns[A][groups(B, W)];
  for (int j = 0; j < groups(B, W); ++j) {
    const T* const from = in + group_start(j, B, W);
    packed<T, D> x[A], y[A];
    each<A>([&](auto a) { x[a] = load_packed<D>(from + B * a); });
    quick_dft<A>(x, y);
    columns[0][j] = y[0].v;
    each<A - 1>([&](auto i) {
      constexpr int a = i + 1;
      // For a value (re, im), c is (re cos, im cos) and s is (im sin, -re sin): the sum turns
      // forwards, the difference backwards, with one table.
      const V c = load<V>(turns.cosine[j][a]) * y[a].v, s = load<V>(turns.sine[j][a]) * swap_parts(y[a].v);
      columns[a][j] = D == forward ? c + s : c - s;
    });
  }
  // In single precision an odd A makes the last two groups share a row, which is computed and
  // stored twice.
  for (int group = 0; group < groups(A, W); ++group) {
    const int i = group_start(group, A, W);
    packed<T, D> x[B], y[B];
    each<B>([&](auto b) {
      if constexpr (W == 1) x[b].v = columns[i][b];
      else if constexpr (b % 2 == 0 && b + 1 < B) x[b].v = _mm_movelh_ps(columns[i][b / 2], columns[i + 1][b / 2]);
      else x[b].v = _mm_movehl_ps(columns[i + 1][b / 2], columns[i][b / 2]);
    });
    quick_dft<B>(x, y);
    each<B>([&](auto k) { store_packed(out + i + A * k, y[k]); });
  }
}

template<class T, int A, int B> void both_ways(const T* in, T* out, direction way) {
  way == forward ? transform<T, A, B, forward>(in, out) : transform<T, A, B, backward>(in, out);
}

}  // namespace

// Where passes are as quick there is none. In double precision few save a tenth of the time or more.
// clang-format off
#define FOR_GRIDS_OF_BOTH(X) \
  X(8, 8) X(6, 12) X(5, 15) X(8, 10) X(29, 4) X(31, 4) X(43, 4) X(10, 20) X(29, 8) X(31, 8) X(20, 20) X(8, 16) X(16, 16)
#define FOR_GRIDS_IN_SINGLE(X) \
  X(3, 6) X(2, 10) X(3, 7) X(4, 6) X(5, 5) X(3, 9) X(2, 14) X(5, 6) X(5, 7) X(6, 6) X(4, 10) X(6, 7) X(5, 9) \
  X(6, 8) X(7, 7) X(5, 10) X(6, 9) X(4, 14) X(6, 10) X(7, 9) X(17, 4) X(7, 10) X(19, 4) X(9, 9) X(6, 14) X(23, 4) \
  X(8, 12) X(7, 14) X(10, 10) X(7, 15) X(9, 12) X(8, 14) X(10, 12) X(25, 5) X(9, 14) X(9, 15) X(17, 8) \
  X(10, 14) X(12, 12) X(7, 21) X(37, 4) X(10, 15) X(19, 8) X(10, 16) X(12, 14) X(7, 25) X(12, 15) X(23, 8) \
  X(9, 21) X(12, 16) X(14, 14) X(14, 15) X(14, 16) X(15, 15) X(15, 16) X(9, 27) X(7, 35) X(25, 10) \
  X(24, 12) X(20, 15) X(15, 21) X(20, 16) X(18, 18) X(43, 8) X(20, 18) X(24, 16) X(30, 15) X(20, 24) X(27, 18) \
  X(32, 16) X(30, 18) X(25, 25) X(27, 27)
// clang-format on

template<class T> grid_kernel<T> find_grid_kernel(int64_t n) {
// Compares n with each product in turn; a match yields the kernel that picks its direction when
// called.
#define GRID(a, b) \
  if (n == a * b) return both_ways<T, a, b>;
  FOR_GRIDS_OF_BOTH(GRID)
  if constexpr (std::is_same_v<T, cfloat>) { FOR_GRIDS_IN_SINGLE(GRID) }
#undef GRID
  return nullptr;
}

}  // namespace qor::fft
