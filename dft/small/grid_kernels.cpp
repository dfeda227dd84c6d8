/*
 * Transforms A x B complex values as a grid: find_grid_kernel maps a length to both_ways, which
 * picks the direction once and runs transform. That does the columns, multiplies them by a
 * compile-time table of factors, then does the rows. All input is read into `columns` before the
 * first store, so in may equal out.
 */
#include "grid_kernels.h"

#include "dft/fft/small_dft.h"

namespace qor {
namespace {

// exp(-2 pi i ab/N), as factors for both parts of the columns b in a register.
template<class T, int A, int B> struct grid_turns {
  using R = real_of<T>;
  static constexpr int W = lanes_per_register<T>;
  R cosine[B / W][A][2 * W], sine[B / W][A][2 * W];
  constexpr grid_turns() : cosine{}, sine{} {
    for (int b = 0; b < B; ++b)
      for (int a = 0; a < A; ++a) {
        const root_of_unity r = root(a * b, A * B);
        // With W = 2, column 5 goes to register 2 at offset 2. The two sines differ in sign
        // because they multiply values whose parts are swapped.
        R *const c = cosine[b / W][a] + b % W * 2, *const s = sine[b / W][a] + b % W * 2;
        c[0] = c[1] = R(r.cosine), s[0] = R(r.sine), s[1] = -R(r.sine);
      }
  }
};

template<class T, int A, int B, direction D> FLATTEN void transform(const T* in, T* out) {
  using V = register_of<T>;
  constexpr int W = lanes_per_register<T>;
  alignas(16) static constexpr grid_turns<T, A, B> turns;
  V columns[A][B / W];
  for (int j = 0; j < B / W; ++j) {
    packed<T, D> x[A], y[A];
    each<A>([&](auto a) { x[a] = load_packed<D>(in + B * a + W * j); });
    dft<A>(x, y);
    columns[0][j] = y[0].v;
    each<A - 1>([&](auto i) {
      constexpr int a = i + 1;
      const V c = load<V>(turns.cosine[j][a]) * y[a].v, s = load<V>(turns.sine[j][a]) * swap_parts(y[a].v);
      // The difference multiplies by the conjugate factor, so one table serves both directions.
      columns[a][j] = D == forward ? c + s : c - s;
    });
  }
  for (int i = 0; i < A; i += W) {
    packed<T, D> x[B], y[B];
    each<B / W>([&](auto j) {
      // With W = 2 a register holds rows i and i + 1 of one column, which needs A and B even.
      if constexpr (W == 1) x[j].v = columns[i][j];
      else x[2 * j].v = _mm_movelh_ps(columns[i][j], columns[i + 1][j]), x[2 * j + 1].v = _mm_movehl_ps(columns[i + 1][j], columns[i][j]);
    });
    dft<B>(x, y);
    // In a 4 x 6 grid, row 1 and k = 2 give bin 9.
    each<B>([&](auto k) { store_packed(out + i + A * k, y[k]); });
  }
}

template<class T, int A, int B> void both_ways(const T* in, T* out, direction way) { way == forward ? transform<T, A, B, forward>(in, out) : transform<T, A, B, backward>(in, out); }

}  // namespace

template<class T> grid_kernel<T> find_grid_kernel(int64_t n) {
  switch (n) {
#define GRID(a, b) case a * b: return both_ways<T, a, b>;
    // A length can be listed once only, since equal case labels do not compile.
    GRID(2, 10) GRID(4, 6) GRID(2, 14) GRID(6, 6) GRID(4, 10) GRID(6, 8) GRID(4, 14) GRID(6, 10) GRID(8, 8) GRID(6, 12) GRID(8, 10) GRID(6, 14) GRID(8, 12)
    GRID(10, 10) GRID(8, 14) GRID(10, 12) GRID(8, 16) GRID(10, 14) GRID(12, 12) GRID(10, 16) GRID(12, 14) GRID(12, 16) GRID(14, 14) GRID(10, 20) GRID(14, 16)
    GRID(12, 20) GRID(16, 16)
#undef GRID
    default: return nullptr;
  }
}

template grid_kernel<cdouble> find_grid_kernel<cdouble>(int64_t);
template grid_kernel<cfloat> find_grid_kernel<cfloat>(int64_t);

}  // namespace qor
