/*
 * Computes single-precision complex transforms of A * B points as a grid: transforms of length A
 * down the columns, a turn of each result, then transforms of length B along the rows. The
 * intermediate grid is a local array, so the whole input is read before the first output is
 * written. find_grid_kernel maps a length to its instantiation, and the direction is chosen at
 * each call. No scale factor is applied here.
 */
#include "complex_grid.h"

#include "dft/fft/small_dft.h"
#include "groups.h"

namespace qor {
namespace {

constexpr int W = lanes_per_register<cfloat>;

// exp(-2 pi i ab/N), as factors for both parts of the columns b in a register.
template<int A, int B> struct grid_turns {
  float cosine[groups(B, W)][A][2 * W], sine[groups(B, W)][A][2 * W];
  constexpr grid_turns() : cosine{}, sine{} {
    for (int j = 0; j < groups(B, W); ++j)
      for (int a = 0; a < A; ++a)
        for (int lane = 0; lane < W; ++lane) {
          // For odd B the last register overlaps the one before: B = 5 has starts 0, 2 and 3, so
          // column 3 appears twice.
          const root_of_unity r = root(a * (group_start(j, B, W) + lane), A * B);
          float *const c = cosine[j][a] + 2 * lane, *const s = sine[j][a] + 2 * lane;
          // The sine's opposite signs pair with swapped parts: re gets c re + s im, im gets c im -
          // s re.
          c[0] = c[1] = float(r.cosine), s[0] = float(r.sine), s[1] = -float(r.sine);
        }
  }
};

template<int A, int B, direction D> FLATTEN void transform(const cfloat* in, cfloat* out) {
  alignas(16) static constexpr grid_turns<A, B> turns;
  f32x4 columns[A][groups(B, W)];
  for (int j = 0; j < groups(B, W); ++j) {
    const cfloat* const from = in + group_start(j, B, W);
    packed<cfloat, D> x[A], y[A];
    each<A>([&](auto a) { x[a] = load_packed<D>(from + B * a); });
    quick_dft<A>(x, y);
    // Row 0 has turns of 1 and needs no multiplication.
    columns[0][j] = y[0].v;
    each<A - 1>([&](auto i) {
      constexpr int a = i + 1;
      const f32x4 c = load<f32x4>(turns.cosine[j][a]) * y[a].v, s = load<f32x4>(turns.sine[j][a]) * swap_parts(y[a].v);
      // Subtracting conjugates the turn, so one table serves both directions.
      columns[a][j] = D == forward ? c + s : c - s;
    });
  }
  for (int group = 0; group < groups(A, W); ++group) {
    const int i = group_start(group, A, W);
    packed<cfloat, D> x[B], y[B];
    each<B>([&](auto b) {
      // Transposes two rows at a time. An odd B takes its last column from the high lane of the
      // overlapping register, hence the b + 1 < B test.
      if constexpr (b % 2 == 0 && b + 1 < B) x[b].v = _mm_movelh_ps(columns[i][b / 2], columns[i + 1][b / 2]);
      else x[b].v = _mm_movehl_ps(columns[i + 1][b / 2], columns[i][b / 2]);
    });
    quick_dft<B>(x, y);
    // Input b + B * a feeds output a + A * k. For odd A the last group repeats one row and stores
    // the same values again.
    each<B>([&](auto k) { store_packed(out + i + A * k, y[k]); });
  }
}

template<int A, int B> void both_ways(const cfloat* in, cfloat* out, direction way) {
  way == forward ? transform<A, B, forward>(in, out) : transform<A, B, backward>(in, out);
}

}  // namespace

// Where passes are as quick there is none.
// clang-format off
#define FOR_GRIDS(X)                                                                                                                  \
  X(3, 6) X(2, 10) X(3, 7) X(4, 6) X(5, 5) X(3, 9) X(2, 14) X(5, 6) X(5, 7) X(6, 6) X(4, 10) X(6, 7) X(5, 9) X(6, 8) X(7, 7)          \
  X(5, 10) X(6, 9) X(4, 14) X(6, 10) X(7, 9) X(8, 8) X(17, 4) X(7, 10) X(6, 12) X(5, 15) X(19, 4) X(8, 10) X(9, 9) X(6, 14) X(23, 4)  \
  X(8, 12) X(7, 14) X(10, 10) X(7, 15) X(9, 12) X(8, 14) X(29, 4) X(10, 12) X(31, 4) X(25, 5) X(9, 14) X(8, 16) X(9, 15) X(17, 8)     \
  X(10, 14) X(12, 12) X(7, 21) X(37, 4) X(10, 15) X(19, 8) X(10, 16) X(12, 14) X(43, 4) X(7, 25) X(12, 15) X(23, 8) X(9, 21)          \
  X(12, 16) X(14, 14) X(10, 20) X(14, 15) X(14, 16) X(15, 15) X(29, 8) X(15, 16) X(9, 27) X(7, 35) X(31, 8) X(25, 10) X(16, 16)       \
  X(24, 12) X(20, 15) X(15, 21) X(20, 16) X(18, 18) X(43, 8) X(20, 18) X(24, 16) X(20, 20) X(30, 15) X(20, 24) X(27, 18) X(32, 16)    \
  X(30, 18) X(25, 25) X(27, 27)
// clang-format on

grid_kernel find_grid_kernel(int64_t n) {
#define GRID(a, b) \
  if (n == a * b) return both_ways<a, b>;
  // Lengths outside the list yield nullptr, which the caller has to handle.
  FOR_GRIDS(GRID)
#undef GRID
  return nullptr;
}

}  // namespace qor
