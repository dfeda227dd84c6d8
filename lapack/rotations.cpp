// Plane rotations: sequences of them on the rows of a matrix, and one for each pair of elements of two vectors.
#include "numeric/registers.h"
#include "qor_lapack_rotations.h"

namespace qor::lapack {
namespace {

enum class pivot_row { variable, top, bottom };  // rotation k turns rows k and k + 1, 1 and k + 1, or k and m

// m - 1 rotations of W * Groups columns. One row takes part in a rotation and in the next one: it stays in registers.
// The others come and go by squares of W rows, which hold a row in a register once they are transposed.
template<pivot_row P, bool Forward, int W, int Groups, class T>
void rotate_columns(int64_t m, const real_of<T>* c, const real_of<T>* s, T* a, int64_t lda) {
  using V = std::conditional_t<W == 1 && !is_complex<T>, T, lanes<T, W>>;  // a vector of one would go through memory
  constexpr bool is_variable = P == pivot_row::variable,
                 from_below = is_variable ? Forward : P == pivot_row::top;  // the row that comes is the lower one
  constexpr int shift = !is_variable ? 0 : Forward ? -1 : 1;  // from the row that comes to the one that goes
  const auto column = [&](int g, int i) { return a + (g * W + i) * lda; };

  V kept[Groups];
  const auto turn = [&](int64_t row, int g, V& other) QOR_INLINE {
    const auto cosine = c[row - from_below], sine = s[row - from_below];
    const V below = from_below ? other : kept[g], above = from_below ? kept[g] : other;
    const V new_below = below * cosine - above * sine, new_above = below * sine + above * cosine;
    const bool above_goes = from_below == is_variable;
    other = above_goes ? new_above : new_below, kept[g] = above_goes ? new_below : new_above;
  };
  const auto gather = [&](int g, int64_t row) {
    V v;
    if constexpr (W == 1) v = load<V>(column(g, 0) + row);
    else
      for (int i = 0; i < W; ++i) set_lane<T, W>(v, i, column(g, i)[row]);
    return v;
  };
  const auto scatter = [&](int g, int64_t row, const V& v) {
    if constexpr (W == 1) store(column(g, 0) + row, v);
    else
      for (int i = 0; i < W; ++i) column(g, i)[row] = lane<T, W>(v, i);
  };

  const int64_t first = from_below, end = first + m - 1;  // rows that come
  for (int g = 0; g < Groups; ++g) kept[g] = gather(g, from_below ? 0 : m - 1);
  int64_t left = m - 1;
  for (; left >= W; left -= W) {
    const int64_t at = Forward ? end - left : first + left - W;
    V square[Groups][W];
    for (int g = 0; g < Groups; ++g) {
      for (int i = 0; i < W; ++i) square[g][i] = load<V>(column(g, i) + at);
      transpose_square<W>(square[g]);
    }
    for (int k = 0; k < W; ++k) {
      const int i = Forward ? k : W - 1 - k;
      for (int g = 0; g < Groups; ++g) turn(at + i, g, square[g][i]);
    }
    for (int g = 0; g < Groups; ++g) {
      transpose_square<W>(square[g]);
      for (int i = 0; i < W; ++i) store(column(g, i) + at + shift, square[g][i]);
    }
  }
  for (; left > 0; --left) {
    const int64_t at = Forward ? end - left : first + left - 1;
    for (int g = 0; g < Groups; ++g) {
      V row = gather(g, at);
      turn(at, g, row);
      scatter(g, at + shift, row);
    }
  }
  const int64_t last = is_variable ? (Forward ? m - 1 : 0) : from_below ? 0 : m - 1;
  for (int g = 0; g < Groups; ++g) scatter(g, last, kept[g]);
}

template<pivot_row P, bool Forward, class T>
void rotate_rows(int64_t m, int64_t n, const real_of<T>* c, const real_of<T>* s, T* a, int64_t lda) {
  if (m < 2) return;
  constexpr int W = lanes_per_register<T>;
  const auto columns = [&]<int Width, int Groups>() {  // each chain of rotations waits for itself
    for (; n >= Width * Groups; n -= Width * Groups, a += Width * Groups * lda)
      rotate_columns<P, Forward, Width, Groups>(m, c, s, a, lda);
  };
  columns.template operator()<W, 4>();
  columns.template operator()<W, 1>();
  if constexpr (W > 1) columns.template operator()<1, 1>();
}

// A real factor for each element of a register.
template<class T> inline register_of<T> factors_at(const real_of<T>* x) {
  if constexpr (!is_complex<T>) return load<register_of<T>>(x);
  else if constexpr (sizeof(T) == 8) return f32x4{x[0], x[0], x[1], x[1]};
  else return broadcast(*x);
}

// (x, y) := (c x + s y, c y - s' x) for each pair, the vectors being walked from their first elements.
template<class T>
void rotate_pairs(int64_t n, T* x, int64_t incx, T* y, int64_t incy, const real_of<T>* c, const T* s, int64_t incc) {
  constexpr int L = lanes_per_register<T>;
  using V = register_of<T>;
  int64_t i = 0;
  if (incx == 1 && incy == 1 && incc == 1)
    for (; i + L <= n; i += L) {
      const V old = load<V>(x + i), other = load<V>(y + i), cosine = factors_at<T>(c + i), sine = load<V>(s + i);
      store(x + i, cosine * old + multiply<T>(sine, other));
      store(y + i, cosine * other - multiply<T>(conj_register<T, true>(sine), old));
    }
  for (; i < n; ++i) {
    T &xi = x[i * incx], &yi = y[i * incy];
    const T old = xi, other = yi, sine = s[i * incc];
    const auto cosine = c[i * incc];
    xi = cosine * old + sine * other;
    yi = cosine * other - conj(sine) * old;
  }
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

#define SEQUENCE(p, T, letters, pivot, forward)                                                                 \
  void qor_lapack_ps_ry4_##p##lasr_l##letters(                                                                  \
      const int64_t* m, const int64_t* n, const real_of<T>* c, const real_of<T>* s, T* a, const int64_t* lda) { \
    lapack::rotate_rows<lapack::pivot_row::pivot, forward>(*m, *n, c, s, a, *lda);                              \
  }
#define DEFINE(p, T)                                                                                        \
  SEQUENCE(p, T, vf, variable, true)                                                                        \
  SEQUENCE(p, T, vb, variable, false)                                                                       \
  SEQUENCE(p, T, tf, top, true)                                                                             \
  SEQUENCE(p, T, tb, top, false)                                                                            \
  SEQUENCE(p, T, bf, bottom, true)                                                                          \
  SEQUENCE(p, T, bb, bottom, false)                                                                         \
  void qor_lapack_ps_ry4_##p##lartv(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, \
      const real_of<T>* c, const T* s, const int64_t* incc) {                                               \
    lapack::rotate_pairs(*n, x, *incx, y, *incy, c, s, *incc);                                              \
  }
QOR_FOR_ALL(DEFINE)

}  // namespace qor
