// Tridiagonal systems whose diagonal dominates: no interchanges, so both ends are eliminated at the same time and meet
// in the middle, and neither waits for the other.
#include "blas/level2/passes.h"
#include "numeric/options.h"
#include "qor_core.h"
#include "qor_lapack_tridiagonal.h"
#include "scalars.h"
#include "sweep.h"

namespace qor::lapack {
namespace {

// Puts the reciprocal in the pivot's place. A zero or NaN stays and ends the elimination.
template<class T> bool invert(T& pivot) {
  // A NaN compares unequal to itself. For complex pivots, NaN in either part is enough, while zero
  // needs both parts to be 0.
  if (is_zero(pivot) || real(pivot) != real(pivot) || imag(pivot) != imag(pivot)) return false;
  pivot = over(T{1}, pivot);
  return true;
}

// Factors the matrix while dl and d can be written, and solves for some columns of B. Returns the failing row, or 0.
template<int Columns, class Factor, class T>
int64_t from_both_ends(int64_t n, Factor* dl, Factor* d, const T* du, T* b, int64_t ldb) {
  // A const Factor turns off the factoring: the same body then only solves with finished factors,
  // whose d already holds reciprocals, and returns 0.
  constexpr bool factors = !std::is_const_v<Factor>;
  // For n = 5 there are 2 pairs and the middle is row 2; for n = 6 there are 2 pairs and the
  // middle is row 3, so row 2 is left over above it.
  const int64_t pairs = (n - 1) / 2, middle = n / 2;
  sweep<Columns, T> upper{b, ldb}, lower{b, ldb};
  // Eliminates dl[i] from row i + 1, which must exist. dl[i] becomes the multiplier; du stays as
  // it was, for finish to use.
  const auto step_down = [&](int64_t i) QOR_INLINE {
    if constexpr (factors) {
      if (!invert(d[i])) return false;
      dl[i] = dl[i] * d[i], d[i + 1] = d[i + 1] - dl[i] * du[i];
    }
    upper(i + 1, [=](T x, T above) { return x - dl[i] * above; });
    return true;
  };
  // The mirror image, for i >= 1: row i is scaled by its pivot and removes du[i - 1] from the row
  // above. Here dl[i - 1] ends as the scaled element of row i, not as a multiplier.
  const auto step_up = [&](int64_t i) QOR_INLINE {
    if constexpr (factors) {
      if (!invert(d[i])) return false;
      dl[i - 1] = dl[i - 1] * d[i], d[i - 1] = d[i - 1] - dl[i - 1] * du[i - 1];
    }
    // This must come first: row i - 1 subtracts the scaled value of row i.
    lower(i, [=](T, T x) { return d[i] * x; });
    lower(i - 1, [=](T x, T below) { return x - du[i - 1] * below; });
    return true;
  };
  // Row i + 1 must have its final value by now.
  const auto finish = [&](int64_t i) QOR_INLINE { upper(i, [=](T x, T below) { return d[i] * (x - du[i] * below); }); };

  upper.begin(0), lower.begin(n - 1);
  for (int64_t s = 0; s < pairs; ++s) {
    // Rows are counted from 1 in the result: with n = 6 and s = 1, the upper end reports 2 and the
    // lower end 5. Earlier steps have already changed the factors and B by then.
    if (!step_down(s)) return s + 1;
    if (!step_up(n - 1 - s)) return n - s;
  }
  // With even n the upper half has one more row, which has no partner.
  if (pairs < middle && !step_down(pairs)) return pairs + 1;
  if constexpr (factors)
    if (!invert(d[middle])) return middle + 1;

  upper(middle, [=](T x, T) { return d[middle] * x; });
  // Both ways back start from the solved middle row, so the lower one has to continue from there
  // too.
  lower = upper;
  if (pairs < middle) finish(pairs);
  for (int64_t s = 0; s < pairs; ++s) {
    const int64_t down = middle + s;
    lower(down + 1, [=](T x, T above) { return x - dl[down] * above; });
    finish(pairs - 1 - s);
  }
  return 0;
}

// Many columns hide the latency by themselves: three sweeps over all rows, one after the other. Transposed, they run
// from the last row to the first, and the off-diagonals come in each other's place.
template<transposition Op, int Columns, class T>
void by_sweeps(int64_t n, const T* dl, const T* d, const T* du, T* b, int64_t ldb) {
  constexpr bool transposed = Op != transposition::none, conjugated = Op == transposition::conjugated;
  if (transposed) std::swap(dl, du);
  const auto f = [](T x) { return conj_if<conjugated>(x); };
  // Step i of the walk as a row of the matrix; the loops below count steps.
  const auto row = [=](int64_t i) { return transposed ? n - 1 - i : i; };
  const auto next = [=](int64_t i) { return transposed ? n - 2 - i : i; };  // between rows i and i + 1
  sweep<Columns, T> each{b, ldb};
  const auto sweep_down = [&](int64_t first, int64_t end) QOR_INLINE {
    each.begin(row(first));
    for (int64_t i = first; i < end; ++i) each(row(i + 1), [=](T x, T above) { return x - f(dl[next(i)]) * above; });
  };
  // The middle as a step, not a row: transposed with n = 6, row 3 is reached at step 2.
  const int64_t middle = row(n / 2);
  sweep_down(0, middle);
  each(row(n - 1), [=](T x, T) { return f(d[row(n - 1)]) * x; });
  // Untransposed, this one pass upwards both eliminates the lower half and substitutes back in the
  // upper half, since both take the same form once d holds reciprocals. The last sweep then
  // completes the rows below the middle.
  for (int64_t i = n - 2; i >= 0; --i)
    each(row(i), [=](T x, T below) { return f(d[row(i)]) * (x - f(du[next(i)]) * below); });
  sweep_down(middle, n - 1);
}

// With 19 columns, two groups of 8 go first and 3 remain; untransposed, those 3 are solved from
// both ends.
template<transposition Op, class T>
void dttrsb(int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, T* b, int64_t ldb) {
  for (; nrhs >= 8; nrhs -= 8, b += 8 * ldb) by_sweeps<Op, 8>(n, dl, d, du, b, ldb);
  with_constant<7>(nrhs, [&](auto columns) {
    if constexpr (Op == transposition::none && columns <= 3) from_both_ends<columns>(n, dl, d, du, b, ldb);
    else by_sweeps<Op, columns>(n, dl, d, du, b, ldb);
  });
}

// Another letter than N, T or C leaves B as it is. Real types take the transposed road for C, as
// conjugation changes nothing there.
template<class T>
void dttrsb(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, T* b, int64_t ldb) {
  if (n < 1) return;
  if (same_letter(trans, 'N')) dttrsb<transposition::none>(n, nrhs, dl, d, du, b, ldb);
  if (same_letter(trans, 'T')) dttrsb<transposition::transposed>(n, nrhs, dl, d, du, b, ldb);
  if (same_letter(trans, 'C'))
    dttrsb<is_complex<T> ? transposition::conjugated : transposition::transposed>(n, nrhs, dl, d, du, b, ldb);
}

// No columns, so B is never needed and the null pointer serves only to give the type.
template<class T> int64_t dttrfb(int64_t n, T* dl, T* d, const T* du) {
  return n < 1 ? 0 : from_both_ends<0>(n, dl, d, du, static_cast<T*>(nullptr), 0);
}

// A single column is solved while the matrix is factored, so a failing pivot leaves it partly
// changed. Several columns wait for the complete factors and stay untouched if info is not 0.
template<class T>
void dtsvb(const char* name, int64_t n, int64_t nrhs, T* dl, T* d, const T* du, T* b, int64_t ldb, int64_t& info) {
  info = 0;
  const bool verbose = *qor_serv_verbose_mode() == 1;
  const double start = verbose ? qor_serv_dsecnd() : 0;
  if (n > 0 && nrhs == 1) info = from_both_ends<1>(n, dl, d, du, b, ldb);
  else if (n > 0 && nrhs != 0) {
    info = dttrfb(n, dl, d, du);
    if (!info) dttrsb<transposition::none>(n, nrhs, dl, d, du, b, ldb);
  }
  if (!verbose) return;
  // Written after the work, so that the line shows the final info and the time includes the solve.
  char line[300] = {};
  qor_serv_snprintf_s(line, sizeof line, sizeof line - 1, "%s(%lld,%lld,%p,%p,%p,%p,%lld,%lld)", name, n, nrhs, dl, d,
      du, b, ldb, info);
  line[sizeof line - 1] = 0;
  qor_serv_print_verbose_info(0, line, qor_serv_dsecnd() - start);
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

// The entry points take their scalars by pointer. The solver with finished factors has no pivot to
// test, so its info is 0 whatever the factors hold.
#define DOMINANT(p, T, NAME)                                                                                      \
  void qor_lapack_ps_ry4_##p##dttrfb(const int64_t* n, T* dl, T* d, const T* du, int64_t* info) {                 \
    *info = lapack::dttrfb(*n, dl, d, du);                                                                        \
  }                                                                                                               \
  void qor_lapack_ps_ry4_##p##dtsvb(                                                                              \
      const int64_t* n, const int64_t* nrhs, T* dl, T* d, const T* du, T* b, const int64_t* ldb, int64_t* info) { \
    lapack::dtsvb(NAME, *n, *nrhs, dl, d, du, b, *ldb, *info);                                                    \
  }                                                                                                               \
  void qor_lapack_ps_ry4_x##p##dttrsb(const char* trans, const int64_t* n, const int64_t* nrhs, const T* dl,      \
      const T* d, const T* du, T* b, const int64_t* ldb, int64_t* info) {                                         \
    *info = 0;                                                                                                    \
    lapack::dttrsb(*trans, *n, *nrhs, dl, d, du, b, *ldb);                                                        \
  }
DOMINANT(s, float, "SDTSVB")
DOMINANT(d, double, "DDTSVB")
DOMINANT(c, cfloat, "CDTSVB")
DOMINANT(z, cdouble, "ZDTSVB")

}  // namespace qor
