// LU factorizations of small general matrices, and the solves that go with them. However a matrix is walked, an element
// loses its terms one at a time, in the order of the pivots.
#include <cassert>
#include <string>

#include "columns.h"
#include "numeric/options.h"
#include "qor_core.h"
#include "qor_lapack_lu.h"
#include "scalars.h"

namespace qor::lapack {
namespace {

// Where the pivot stands, from 0. A NaN that is there already stays.
template<class T> inline int64_t pivot_row(int64_t n, const T* x) {
  const auto size = abs1(*x);
  return size == size ? first_largest(n, x) : 0;
}

// What stands below a pivot becomes multipliers. Returns whether the pivot is zero, and nothing is done.
template<pivoting P, class T> inline QOR_INLINE bool divide(int64_t n, T* x, T pivot, bool always = false) {
  if (is_zero(pivot)) return true;
  if (P == pivoting::none)
    for (int64_t i = 0; i < n; ++i) x[i] = smith_quotient(x[i], pivot);
  else if (abs1(pivot) > safe_minimum<real_of<T>> && !always) {
    const T reciprocal = over(T{1}, pivot);
    for (int64_t i = 0; i < n; ++i) x[i] = x[i] * reciprocal;
  } else
    for (int64_t i = 0; i < n; ++i) x[i] = over(x[i], pivot);
  return false;
}

// A square matrix of a few rows, in arrays that the compiler knows. Returns the first step with a zero pivot, or 0.
template<pivoting P, int N, class T> int64_t factorize(T* a, int64_t lda, int64_t* ipiv) {
  T x[N][N];  // columns
  for (int c = 0; c < N; ++c)
    for (int i = 0; i < N; ++i) x[c][i] = a[c * lda + i];
  int64_t first_zero = 0;
#pragma GCC unroll 8
  for (int j = 0; j < N; ++j) {
    if constexpr (P == pivoting::rows) {
      const auto diagonal = abs1(x[j][j]);
      auto most = diagonal;
      int p = j;
#pragma GCC unroll 8
      for (int i = j + 1; i < N; ++i) {
        const auto size = abs1(x[j][i]);
        p = size > most ? i : p, most = size > most ? size : most;
      }
      ipiv[j] = p + 1;
#pragma GCC unroll 8
      for (int c = 0; c < N; ++c) {  // also with itself: a jump that nobody can foresee costs more
        const T up = x[c][p];
        x[c][p] = x[c][j], x[c][j] = up;
      }
    }
    const bool last_quotient = !is_complex<T> && N <= 4 && j == N - 2;
    if (divide<P>(N - 1 - j, &x[j][j] + 1, x[j][j], last_quotient) && !first_zero) first_zero = j + 1;
#pragma GCC unroll 8
    for (int c = j + 1; c < N; ++c)
#pragma GCC unroll 8
      for (int i = j + 1; i < N; ++i) x[c][i] = x[c][i] - x[j][i] * x[c][j];
  }
  for (int c = 0; c < N; ++c)
    for (int i = 0; i < N; ++i) a[c * lda + i] = x[c][i];
  return first_zero;
}

// The terms of W finished columns, from the diagonal element a on, leave column y in one pass.
template<int W, class T> inline void eliminate(int64_t rows, const T* a, int64_t lda, T* y) {
  if constexpr (W > 0) {
    const T* columns[W];
    T factors[W];
#pragma GCC unroll 8
    for (int j = 0; j < W; ++j) {
      T u = y[j];
#pragma GCC unroll 8
      for (int k = 0; k < j; ++k) u = u - a[k * lda + j] * factors[k];
      y[j] = factors[j] = u, columns[j] = a + j * lda + W;
    }
    update<minus>(rows - W, columns, factors, contiguous<T>{y + W});
  }
}

// Any shape: four columns are finished among themselves, then every later one takes all of them. A quarter of the
// stores, and twice as fast as single columns from order 100 on.
template<pivoting P, class T> int64_t factorize(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv) {
  int64_t first_zero = 0, first = 0;
  const int64_t steps = std::min(m, n);
  const auto finish = [&](auto w) {
    T* const panel = a + first * (lda + 1);
    const int64_t rows = m - first;
    repeat<w>([&](auto j) {
      T* const x = panel + j * lda;
      eliminate<j>(rows, panel, lda, x);
      // The column is divided before rows change places: registers would wait for the single elements just stored.
      constexpr bool interchanges = P == pivoting::rows;
      const int64_t p = interchanges ? j + pivot_row(rows - j, x + j) : j, top = interchanges ? j : j + 1;
      const T pivot = x[p];
      if (divide<P>(rows - top, x + top, pivot) && !first_zero) first_zero = first + j + 1;
      if constexpr (interchanges) {
        x[p] = pivot, ipiv[first + j] = first + p + 1;
        if (p != j)
          for (int64_t c = -first; c < n - first; ++c) std::swap(panel[c * lda + j], panel[c * lda + p]);
      }
    });
    for (int64_t c = w; c < n - first; ++c) eliminate<w>(rows, panel, lda, panel + c * lda);
    first += w;
  };
  while (steps - first >= 4) finish(std::integral_constant<int, 4>{});
  while (first < steps) finish(std::integral_constant<int, 1>{});
  return first_zero;
}

template<class T> void getrf(int64_t m, int64_t n, T* a, int64_t lda, int64_t* ipiv, int64_t& info) {
  const auto small = [&](auto order) { info = factorize<pivoting::rows, order>(a, lda, ipiv); };
  if (m != n || !with_constant<8>(n, small)) info = factorize<pivoting::rows>(m, n, a, lda, ipiv);
}

template<class T> void getrfnp(int64_t m, int64_t n, T* a, int64_t lda, int64_t& info) {
  int64_t first_zero = 0;
  const bool small = m == n && n <= 5;
  if (small && n == 1) info = is_zero(*a);
  else if (small && n == 2 && is_zero(*a)) first_zero = 1;  // and nothing is changed
  else if (is_complex<T> && small && n == 2) {
    const T l = a[1] = smith_quotient(a[1], a[0]), u = a[lda];
    T& last = a[lda + 1];
    if constexpr (is_complex<T>) last = {last.re - l.re * u.re + l.im * u.im, last.im - l.re * u.im - l.im * u.re};
    if (is_zero(last)) first_zero = 2;
  } else if (!small ||
             !with_constant<5>(n, [&](auto order) { first_zero = factorize<pivoting::none, order>(a, lda, nullptr); }))
    first_zero = factorize<pivoting::none>(m, n, a, lda, nullptr);
  if (first_zero && (info == 0 || (small && first_zero == 1))) info = first_zero;
}

// A few rows: the factors are read once, for all right-hand sides.
template<transposition Op, int N, class T>
void solve(int64_t nrhs, const T* a, int64_t lda, const int64_t* ipiv, T* b, int64_t ldb) {
  constexpr bool conjugate = Op == transposition::conjugated;
  T f[N][N];
  for (int c = 0; c < N; ++c)
    for (int i = 0; i < N; ++i) f[c][i] = conj_if<conjugate>(a[c * lda + i]);
  for (; nrhs > 0; --nrhs, b += ldb) {
    if constexpr (Op == transposition::none)
      for (int i = 0; i < N; ++i) std::swap(b[i], b[ipiv[i] - 1]);
    T x[N];
    for (int i = 0; i < N; ++i) x[i] = b[i];
    if constexpr (Op == transposition::none) {
#pragma GCC unroll 8
      for (int k = 0; k < N; ++k)
#pragma GCC unroll 8
        for (int i = k + 1; i < N; ++i) x[i] = x[i] - f[k][i] * x[k];
#pragma GCC unroll 8
      for (int k = N - 1; k >= 0; --k) {
        x[k] = over(x[k], f[k][k]);
#pragma GCC unroll 8
        for (int i = 0; i < k; ++i) x[i] = x[i] - f[k][i] * x[k];
      }
    } else {
      // x(to) without its terms `first` and up. Four and more of single complex ones leave by turns from two sums.
      const auto reduce = [&](int to, int first, int terms) QOR_INLINE {
        const bool by_turns = std::is_same_v<T, cfloat> && terms >= 4, from_zero = by_turns && terms % 2 == 0;
        T sum = from_zero ? T{} : x[to], other{};
#pragma GCC unroll 8
        for (int k = 0; k < terms; ++k) {
          if (by_turns && terms % 2 != 0 && k == terms - 1) sum = sum + other;
          T& part = by_turns && k % 2 != 0 ? other : sum;
          part = part - f[to][first + k] * x[first + k];
        }
        x[to] = from_zero ? x[to] + (sum + other) : sum;
      };
#pragma GCC unroll 8
      for (int j = 0; j < N; ++j) reduce(j, 0, j), x[j] = over(x[j], f[j][j]);
#pragma GCC unroll 8
      for (int i = N - 2; i >= 0; --i) reduce(i, i + 1, N - 1 - i);
    }
    for (int i = 0; i < N; ++i) b[i] = x[i];
    if constexpr (Op != transposition::none)
      for (int i = N - 1; i >= 0; --i) std::swap(b[i], b[ipiv[i] - 1]);
  }
}

// Any order. Some right-hand sides take each step in turn: alone, one would wait for its own last unknowns. Up to four
// finished elements leave all others of their column in one pass.
template<transposition Op, class T>
void solve(int64_t n, int64_t nrhs, const T* a, int64_t lda, const int64_t* ipiv, T* b, int64_t ldb) {
  constexpr int64_t width = 4, together = 8;
  const auto at = [=](int64_t i, int64_t j) { return a[i + j * lda]; };
  for (int64_t now; nrhs > 0; nrhs -= now, b += now * ldb) {
    now = nrhs < 2 * together ? nrhs : together;
    const auto each = [=](const auto& step) {
      for (int64_t k = 0; k < now; ++k) step(b + k * ldb);
    };
    if constexpr (Op == transposition::none) {
      each([&](T* x) {
        for (int64_t i = 0; i < n; ++i) std::swap(x[i], x[ipiv[i] - 1]);
      });
      for (int64_t first = 0; first < n; first += width)
        with_constant<width>(std::min(width, n - first), [&](auto w) {
          const T* columns[w];
          for (int j = 0; j < w; ++j) columns[j] = a + (first + j) * lda + first + w;
          each([&](T* x) {
            T done[w];
            for (int j = 0; j < w; ++j) {
              done[j] = x[first + j];
              for (int k = 0; k < j; ++k) done[j] = done[j] - at(first + j, first + k) * done[k];
              x[first + j] = done[j];
            }
            update<minus>(n - first - w, columns, done, contiguous<T>{x + first + w});
          });
        });
      for (int64_t end = n; end > 0; end -= width)
        with_constant<width>(std::min(width, end), [&](auto w) {
          const T* columns[w];  // from the last one up
          for (int j = 0; j < w; ++j) columns[j] = a + (end - 1 - j) * lda;
          each([&](T* x) {
            T done[w];
            for (int j = 0; j < w; ++j) {
              const int64_t i = end - 1 - j;
              done[j] = x[i];
              for (int k = 0; k < j; ++k) done[j] = done[j] - columns[k][i] * done[k];
              x[i] = done[j] = over(done[j], columns[j][i]);
            }
            update<minus>(end - w, columns, done, contiguous<T>{x});
          });
        });
    } else {
      constexpr bool conjugate = Op == transposition::conjugated;
      const auto reduce = [&](T* x, int64_t to, int64_t first, int64_t terms) {
        const T* const column[] = {a + to * lda + first};
        T sum[] = {x[to]};
        sums<manner{.minus = true, .conjugate = conjugate}, alone<T, conjugate>>(terms, column, x + first, sum);
        return sum[0];
      };
      for (int64_t j = 0; j < n; ++j)
        each([&](T* x) { x[j] = over(reduce(x, j, 0, j), conj_if<conjugate>(at(j, j))); });
      for (int64_t i = n - 2; i >= 0; --i) each([&](T* x) { x[i] = reduce(x, i, i + 1, n - 1 - i); });
      each([&](T* x) {
        for (int64_t i = n - 1; i >= 0; --i) std::swap(x[i], x[ipiv[i] - 1]);
      });
    }
  }
}

template<class T>
void getrs(const char* name, char trans, int64_t n, int64_t nrhs, const T* a, int64_t lda, const int64_t* ipiv, T* b,
    int64_t ldb, int64_t& info) {
  const bool known = same_letter(trans, 'N') || same_letter(trans, 'T') || same_letter(trans, 'C');
  const int64_t least = std::max<int64_t>(n, 1);
  const int64_t bad = !known ? 1 : n < 0 ? 2 : nrhs < 0 ? 3 : lda < least ? 5 : ldb < least ? 8 : 0;
  info = -bad;
  if (bad) return qor_serv_xerbla(name, &bad, 6);
  if (n == 0 || nrhs == 0) return;
  assert(std::all_of(ipiv, ipiv + n, [=](int64_t p) { return p >= 1 && p <= n; }));
  const auto with = [&]<transposition Op>() {
    if (!with_constant<7>(n, [&](auto order) { solve<Op, order>(nrhs, a, lda, ipiv, b, ldb); }))
      solve<Op>(n, nrhs, a, lda, ipiv, b, ldb);
  };
  switch (transposition_of(trans)) {
    case transposition::none: return with.template operator()<transposition::none>();
    case transposition::transposed: return with.template operator()<transposition::transposed>();
    case transposition::conjugated:
      return with.template operator()<is_complex<T> ? transposition::conjugated : transposition::transposed>();
  }
}

// The largest |re| + |im| of at least a register of elements, 0 if all are NaN.
template<class T> real_of<T> largest(int64_t n, const T* x) {
  constexpr int64_t L = lanes_per_register<T>;
  register_of<T> most{};
  for (int64_t k = 0; k < n; k += L) {
    auto size = absolute(load<register_of<T>>(x + std::min(k, n - L)));
    if constexpr (is_complex<T>) size = size + swap_parts(size);
    most = size > most ? size : most;
  }
  real_of<T> result = 0;
  for (unsigned i = 0; i < 16 / sizeof result; ++i) result = std::max(result, most[i]);
  return result;
}

// Both rows and columns change places. A pivot is never too small: it is replaced.
template<class T> void getc2(int64_t n, T* a, int64_t lda, int64_t* ipiv, int64_t* jpiv, int64_t& info) {
  using R = real_of<T>;
  constexpr R precision = 2 * relative_precision<R>, small = safe_minimum<R> / precision;
  info = 0;
  R least = small;
  const auto at = [=](int64_t i, int64_t j) -> T& { return a[i + j * lda]; };
  const auto raise = [&](int64_t i, R size) {
    if (!(least > size)) return;
    at(i, i) = T{least}, info = i + 1;
  };
  for (int64_t i = 0; i < n - 1; ++i) {
    R most = 0;
    int64_t row = i, column = i;  // unless all are NaN, the last of the largest
    for (int64_t j = i; j < n; ++j) {
      if (n - i >= border(12, 4) && largest(n - i, &at(i, j)) < most) continue;  // as in most columns
      for (int64_t k = i; k < n; ++k)
        if (const R size = abs1(at(k, j)); size >= most) most = size, row = k, column = j;
    }
    if (i == 0) least = std::max(precision * most, small);
    if (row != i) swap(n, &at(row, 0), lda, &at(i, 0), lda);
    if (column != i) swap(n, &at(0, column), 1, &at(0, i), 1);
    ipiv[i] = row + 1, jpiv[i] = column + 1;
    raise(i, abs1(at(i, i)));
    const T pivot = at(i, i), *const multipliers[] = {&at(i, i) + 1};
    for (int64_t k = i + 1; k < n; ++k) at(k, i) = quotient(at(k, i), pivot);
    for (int64_t j = i + 1; j < n; ++j) {
      const T factor[] = {at(i, j)};
      update<minus>(n - 1 - i, multipliers, factor, contiguous<T>{&at(i + 1, j)});
    }
  }
  if (n <= 0) return;
  raise(n - 1, n == 1 ? modulus(*a) : abs1(at(n - 1, n - 1)));
  ipiv[n - 1] = jpiv[n - 1] = n;
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

#define LU(p, T, NAME)                                                                                          \
  void qor_lapack_ps_ry4_##p##getrf_small(                                                                      \
      const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* info) {             \
    lapack::getrf(*m, *n, a, *lda, ipiv, *info);                                                                \
  }                                                                                                             \
  void qor_lapack_ps_ry4_##p##getrfnp_small(                                                                    \
      const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* info) {                            \
    lapack::getrfnp(*m, *n, a, *lda, *info);                                                                    \
  }                                                                                                             \
  void qor_lapack_ps_ry4_##p##getrs_small(const char* trans, const int64_t* n, const int64_t* nrhs, const T* a, \
      const int64_t* lda, const int64_t* ipiv, T* b, const int64_t* ldb, int64_t* info) {                       \
    lapack::getrs(NAME, *trans, *n, *nrhs, a, *lda, ipiv, b, *ldb, *info);                                      \
  }                                                                                                             \
  void qor_lapack_ps_ry4_##p##getc2(                                                                            \
      const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* jpiv, int64_t* info) {                \
    lapack::getc2(*n, a, *lda, ipiv, jpiv, *info);                                                              \
  }
LU(s, float, "SGETRS")
LU(d, double, "DGETRS")
LU(c, cfloat, "CGETRS")
LU(z, cdouble, "ZGETRS")

}  // namespace qor
