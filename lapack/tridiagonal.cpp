// Tridiagonal systems with row interchanges, and positive definite ones: solves with given factors, and Gaussian
// elimination for real matrices. From four right-hand sides on, solves multiply by reciprocals instead of dividing.
#include "blas/level2/passes.h"
#include "numeric/work_array.h"
#include "qor_lapack_tridiagonal.h"
#include "scalars.h"
#include "sweep.h"

namespace qor::lapack {
namespace {

// How a solve divides row i by its pivot. The row next to the last one may differ.
template<bool Conjugate, class T> struct dividing {
  // The pivots are stored as given and conjugated at each use. The reciprocals of `multiplying`
  // were conjugated when they were made.
  const T* pivots;
  T operator()(T x, int64_t i) const { return quotient(x, conj_if<Conjugate>(pivots[i])); }
  T next_to_last(T x, int64_t i) const { return (*this)(x, i); }
};
template<class T> struct multiplying {
  const T* reciprocals;
  T operator()(T x, int64_t i) const { return x * reciprocals[i]; }
  T next_to_last(T x, int64_t i) const { return (*this)(x, i); }
};
// Complex columns beside the groups of four keep one quotient.
template<class T> struct nearly_multiplying : multiplying<T> {
  // Hides the rule of the base for row n - 2 alone: that row is divided by its pivot. gtts2 uses
  // it only without transposition, so the pivot needs no conjugation.
  const T* pivots;
  T next_to_last(T x, int64_t i) const { return quotient(x, pivots[i]); }
};

// The same step for each of a few columns: a load of the factors serves them all.
template<int Columns, class T, class Step> inline QOR_INLINE void in_columns(T* b, int64_t ldb, const Step& step) {
#pragma GCC unroll 4
  for (int c = 0; c < Columns; ++c) step(b + c * ldb);
}

// U x = b, U having two superdiagonals.
template<int Columns, class T, class Pivots>
void solve_upper(int64_t n, const T* du, const T* du2, const Pivots& over_pivot, T* b, int64_t ldb) {
  // The last two rows have fewer elements to their right, so they are solved apart; the loop below
  // can then read x[i + 2] freely. n must be at least 1.
  in_columns<Columns>(b, ldb, [&](T* x) {
    x[n - 1] = over_pivot(x[n - 1], n - 1);
    if (n > 1) x[n - 2] = over_pivot.next_to_last(x[n - 2] - du[n - 2] * x[n - 1], n - 2);
  });
  for (int64_t i = n - 3; i >= 0; --i)
    in_columns<Columns>(b, ldb, [&](T* x) { x[i] = over_pivot(x[i] - du[i] * x[i + 1] - du2[i] * x[i + 2], i); });
}

template<class T> struct general_factors {
  const T *dl, *du, *du2;
  // Counted from 1: ipiv[i] == i + 1 means that step i kept its rows, anything else that rows i
  // and i + 1 changed places.
  const int64_t* ipiv;

  template<transposition Op, int Columns, class Pivots>
  void solve(int64_t n, const Pivots& over_pivot, T* b, int64_t ldb) const {
    constexpr bool conjugate = Op == transposition::conjugated;
    const auto f = [](T x) { return conj_if<conjugate>(x); };
    if constexpr (Op == transposition::none) {
      for (int64_t i = 0; i < n - 1; ++i) {
        const bool stays = ipiv[i] == i + 1;
        // Interchange and elimination in one pass. For x = (2, 5), dl = 0.5 and an interchange,
        // above is 5 and below 2 - 2.5 = -0.5. Both values are read before either is written.
        in_columns<Columns>(b, ldb, [&](T* x) {
          const T above = stays ? x[i] : x[i + 1], below = stays ? x[i + 1] : x[i];
          x[i] = above, x[i + 1] = below - dl[i] * above;
        });
      }
      solve_upper<Columns>(n, du, du2, over_pivot, b, ldb);
    } else {
      // Transposed, the factors come in reverse order: first U' from the top down, then L' from
      // the bottom up.
      in_columns<Columns>(b, ldb, [&](T* x) {
        x[0] = over_pivot(x[0], 0);
        if (n > 1) x[1] = over_pivot(x[1] - f(du[0]) * x[0], 1);
      });
      for (int64_t i = 2; i < n; ++i)
        in_columns<Columns>(
            b, ldb, [&](T* x) { x[i] = over_pivot(x[i] - f(du[i - 1]) * x[i - 1] - f(du2[i - 2]) * x[i - 2], i); });
      for (int64_t i = n - 2; i >= 0; --i) {
        const bool stays = ipiv[i] == i + 1;
        // Here the elimination precedes the interchange, the reverse of the order without
        // transposition.
        in_columns<Columns>(b, ldb, [&](T* x) {
          const T below = x[i + 1], reduced = x[i] - f(dl[i]) * below;
          x[i] = stays ? reduced : below, x[i + 1] = stays ? below : reduced;
        });
      }
    }
  }
};

// The reciprocals of all pivots for four right-hand sides or more. None without memory, or if one overflows: who gets
// none divides.
template<class T, class Pivot> work_array<T> reciprocals(int64_t n, int64_t nrhs, const Pivot& pivot) {
  // Without memory the loop doesn't run, and the null pointer is passed on as the result.
  auto work = nrhs >= 4 ? take_work<T>(n) : nullptr;
  bool all = true;
  for (int64_t i = 0; work && i < n; ++i) {
    const T d = pivot(i);
    work[i] = quotient(T{1}, d);
    // A small pivot can have a reciprocal that overflows though the quotient would be finite: in
    // double precision 1 / 1e-310 does. One such pivot rules out reciprocals for all rows, while a
    // zero pivot doesn't.
    all &= is_zero(d) || !(std::isinf(real(work[i])) || std::isinf(imag(work[i])));
  }
  return all ? std::move(work) : nullptr;
}

// solve(columns, first of them): groups of four, and what is left as one.
template<class T, class Solve, class Rest>
void by_fours(int64_t nrhs, T* b, int64_t ldb, const Solve& solve, const Rest& rest) {
  // Eleven right-hand sides are solved as 4 + 4 + 3. The width is a compile-time constant, so each
  // group gets its own unrolled code.
  for (; nrhs >= 4; nrhs -= 4, b += 4 * ldb) solve(std::integral_constant<int, 4>{}, b);
  with_constant<3>(nrhs, [&](auto columns) { rest(columns, b); });
}

template<transposition Op, class T>
void gtts2(int64_t n, int64_t nrhs, const general_factors<T>& of, const T* d, T* b, int64_t ldb) {
  constexpr bool conjugate = Op == transposition::conjugated;
  // Turns a pivot rule into a solver for a group of columns. The rule is copied into the result,
  // which therefore doesn't depend on the argument's lifetime.
  const auto with = [&](const auto& over_pivot) {
    return [&, over_pivot](auto columns, T* x) { of.template solve<Op, columns>(n, over_pivot, x, ldb); };
  };
  // The array lives as long as this if statement, and so through all the solves that point into
  // it.
  if (const auto work = reciprocals<T>(n, nrhs, [=](int64_t i) { return conj_if<conjugate>(d[i]); })) {
    const multiplying<T> by_reciprocals{work.get()};
    if constexpr (is_complex<T> && Op == transposition::none)
      by_fours(nrhs, b, ldb, with(by_reciprocals), with(nearly_multiplying<T>{by_reciprocals, d}));
    else by_fours(nrhs, b, ldb, with(by_reciprocals), with(by_reciprocals));
  } else by_fours(nrhs, b, ldb, with(dividing<conjugate, T>{d}), with(dividing<conjugate, T>{d}));
}

template<class T>
void gtts2(int64_t itrans, int64_t n, int64_t nrhs, const general_factors<T>& of, const T* d, T* b, int64_t ldb) {
  if (n < 1 || nrhs < 1) return;
  // For real matrices any value except 0 means the transpose; for complex ones 1 is the plain
  // transpose and other nonzero values the conjugate one.
  if (itrans == 0) gtts2<transposition::none>(n, nrhs, of, d, b, ldb);
  else if (itrans == 1 || !is_complex<T>) gtts2<transposition::transposed>(n, nrhs, of, d, b, ldb);
  else if constexpr (is_complex<T>) gtts2<transposition::conjugated>(n, nrhs, of, d, b, ldb);
}

// U' D U or L D L', D being real.
template<bool Upper, int Columns, class T, class Divided>
void solve_definite(int64_t n, const T* e, const Divided& divided, T* b, int64_t ldb) {
  // For d = (2, 3), e = (0.5) and b = (4, 8), the way down makes the second element 8 - 0.5 * 4 =
  // 6. Dividing gives 6 / 3 = 2, and the way up 4 / 2 - 2 * 0.5 = 1, so x = (1, 2).
  sweep<Columns, T> each{b, ldb};
  // The first row isn't changed on the way down; it is only loaded as the predecessor of row 1.
  each.begin(0);
  for (int64_t i = 1; i < n; ++i) each(i, [&](T x, T above) { return x - above * conj_if<Upper>(e[i - 1]); });
  // Row n - 1 only needs its pivot, so the element kept from the step before is ignored. From here
  // on the kept element is the solution of the row below.
  each(n - 1, [&](T x, T) { return divided(x, n - 1); });
  for (int64_t i = n - 2; i >= 0; --i)
    each(i, [&](T x, T below) { return divided(x, i) - below * conj_if<!Upper>(e[i]); });
}

template<bool Upper, class T> void ptts2(int64_t n, int64_t nrhs, const real_of<T>* d, const T* e, T* b, int64_t ldb) {
  using R = real_of<T>;
  if (n < 1) return;
  // A single row has no off-diagonal element, so e isn't read.
  if (n == 1) {
    const by_reciprocal over_pivot(d[0]);
    for (int64_t j = 0; j < nrhs; ++j) b[j * ldb] = over_pivot(b[j * ldb]);
    return;
  }
  const auto solve = [&](const auto& divided) {
    const auto group = [&](auto columns, T* x) { solve_definite<Upper, columns>(n, e, divided, x, ldb); };
    by_fours(nrhs, b, ldb, group, group);
  };
  // As D is real, one real reciprocal serves both parts of a complex element, and the division
  // below can treat them separately.
  if (const auto work = reciprocals<R>(n, nrhs, [=](int64_t i) { return d[i]; }))
    solve([by = work.get()](T x, int64_t i) { return x * by[i]; });
  else
    solve([=](T x, int64_t i) {
      if constexpr (is_complex<T>) return T{x.re / d[i], x.im / d[i]};
      else return x / d[i];
    });
}

// Overwrites the matrix with U: d becomes its diagonal, du its first superdiagonal and dl its
// second. Returns 0, or the number, from 1, of the first pivot that is zero; b has then been
// partly eliminated but not solved.
template<class R> int64_t gtsv(int64_t n, int64_t nrhs, R* dl, R* d, R* du, R* b, int64_t ldb) {
  if (n < 1) return 0;
  for (int64_t i = 0; i < n - 1; ++i) {
    const bool last = i == n - 2;
    if (std::abs(d[i]) >= std::abs(dl[i])) {
      // As d[i] is at least as large as dl[i], a zero here means that both are zero, and an
      // interchange couldn't help either.
      if (d[i] == 0) return i + 1;
      const R factor = dl[i] / d[i];
      d[i + 1] = d[i + 1] - factor * du[i];
      for (int64_t j = 0; j < nrhs; ++j) b[i + 1 + j * ldb] = b[i + 1 + j * ldb] - factor * b[i + j * ldb];
      // Without an interchange nothing fills the second superdiagonal. The last step has no such
      // element.
      if (!last) dl[i] = 0;
    } else {  // the rows change places
      // For rows (1, 3, 0) and (2, 4, 5) the factor is 0.5. Row i becomes (2, 4, 5), with the 5
      // stored in dl[i], and row i + 1 becomes (0, 1, -2.5). du[i] is replaced last because the
      // new d[i + 1] needs its old value.
      const R factor = d[i] / dl[i], above = d[i + 1];
      d[i] = dl[i], d[i + 1] = du[i] - factor * above;
      if (!last) dl[i] = du[i + 1], du[i + 1] = -(factor * dl[i]);
      du[i] = above;
      for (int64_t j = 0; j < nrhs; ++j) {
        R* const x = b + i + j * ldb;
        const R up = x[1];
        x[1] = x[0] - factor * up, x[0] = up;
      }
    }
  }
  // The loop tests a pivot only before eliminating with it, so the last one is left to be checked
  // before the solve divides by it.
  if (d[n - 1] == 0) return n;
  const auto group = [&](auto columns, R* x) {
    solve_upper<columns>(n, du, static_cast<const R*>(dl), dividing<false, R>{d}, x, ldb);
  };
  by_fours(nrhs, b, ldb, group, group);
  return 0;
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

#define GENERAL(p, T)                                                                                          \
  void qor_lapack_ps_ry4_##p##gtts2(const int64_t* itrans, const int64_t* n, const int64_t* nrhs, const T* dl, \
      const T* d, const T* du, const T* du2, const int64_t* ipiv, T* b, const int64_t* ldb) {                  \
    lapack::gtts2(*itrans, *n, *nrhs, lapack::general_factors<T>{dl, du, du2, ipiv}, d, b, *ldb);              \
  }
QOR_FOR_ALL(GENERAL)

#define REAL(p, R)                                                                                          \
  void qor_lapack_ps_ry4_##p##ptts2(                                                                        \
      const int64_t* n, const int64_t* nrhs, const R* d, const R* e, R* b, const int64_t* ldb) {            \
    lapack::ptts2<false>(*n, *nrhs, d, e, b, *ldb);                                                         \
  }                                                                                                         \
  void qor_lapack_ps_ry4_##p##gtsv_small(                                                                   \
      const int64_t* n, const int64_t* nrhs, R* dl, R* d, R* du, R* b, const int64_t* ldb, int64_t* info) { \
    *info = lapack::gtsv(*n, *nrhs, dl, d, du, b, *ldb);                                                    \
  }
QOR_FOR_REAL(REAL)

#define HERMITIAN(p, T, R)                                                                                             \
  void qor_lapack_ps_ry4_##p##ptts2(                                                                                   \
      const int64_t* iuplo, const int64_t* n, const int64_t* nrhs, const R* d, const T* e, T* b, const int64_t* ldb) { \
    *iuplo == 1 ? lapack::ptts2<true>(*n, *nrhs, d, e, b, *ldb) : lapack::ptts2<false>(*n, *nrhs, d, e, b, *ldb);      \
  }
HERMITIAN(c, cfloat, float)
HERMITIAN(z, cdouble, double)

}  // namespace qor
