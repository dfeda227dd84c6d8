// Norms of general, symmetric and Hermitian matrices: |a| goes into column sums of a fixed order, and on its way into
// the largest magnitude or the sums of the rows.
#include "numeric/options.h"
#include "numeric/ordered_sum.h"
#include "qor_lapack_norms.h"
#include "scalars.h"

namespace qor::lapack {
namespace {

inline f32x4 larger(f32x4 a, f32x4 b) { return _mm_max_ps(a, b); }             // b where either is NaN
inline f64x2 larger(f64x2 a, f64x2 b) { return _mm_max_pd(a, b); }
// Agrees with the register forms: a comparison with NaN is false, so b comes back, as it does for
// equal values. The order of the arguments therefore decides whether a NaN is dropped or kept.
template<class R> inline R larger(R a, R b) { return a > b ? a : b; }

// Counts magnitudes, not elements of T: 4 for cfloat, although a register holds only two of those.
template<class T> inline constexpr int width = lanes_per_register<real_of<T>>;

// A register of magnitudes.
template<class R> inline register_of<R> magnitudes_at(const R* a) { return absolute(load<register_of<R>>(a)); }
// Squares are formed in double, where those of floats neither overflow nor vanish: a part of 3e30
// gives 9e60, far beyond float. Each horizontal add joins the squares of re and im of two numbers,
// and only the root is rounded to float.
inline f32x4 magnitudes_at(const cfloat* a) {
  const auto two = [](f32x4 v) {
    const f64x2 first = _mm_cvtps_pd(v), second = _mm_cvtps_pd(upper_half(v));
    return _mm_cvtpd_ps(_mm_sqrt_pd(_mm_hadd_pd(first * first, second * second)));
  };
  return _mm_movelh_ps(two(load<f32x4>(a)), two(load<f32x4>(a + 2)));
}
inline f64x2 magnitudes_at(const cdouble* a) {
  double first = modulus(a[0]), second = modulus(a[1]);
  keep_in_register(first), keep_in_register(second);  // one load of both would wait for their two stores
  return f64x2{first, second};
}

// The magnitudes of a column as the terms of a sum. `also` is given every one of them, by registers or singly.
template<class T, class Also> struct magnitudes {
  const T* a;
  const Also& also;
  auto one(int64_t k) const {
    const auto size = modulus(a[k]);
    also(k, size);
    return size;
  }
  template<int L> auto vector(int64_t k) const {
    static_assert(L == width<T>);
    const auto sizes = magnitudes_at(a + k);
    also(k, sizes);
    return sizes;
  }
};
// Hides one() of the base without being virtual, so the sum must be given this very type. The sum
// receives the double, while `also` gets the float that a register would have held.
template<class Also> struct exact_magnitudes : magnitudes<cfloat, Also> {      // single ones aren't rounded
  double one(int64_t k) const {
    const double re = this->a[k].re, im = this->a[k].im, size = std::sqrt(re * re + im * im);
    this->also(k, float(size));
    return size;
  }
};
inline constexpr auto nothing_else = [](int64_t, auto) {};

template<class T, class Also = decltype(nothing_else)>
inline real_of<T> column_sum(int64_t n, const T* a, const Also& also = nothing_else) {
  using R = real_of<T>;
  constexpr int L = width<T>;
  if constexpr (std::is_same_v<T, cdouble>) {
    const magnitudes<T, Also> terms{a, also};
    // Whole blocks of 8 * L terms go to the ordered sum and the rest is added in long double,
    // rounded once at the end. With L = 2 and n = 37, k is 32 and five terms follow singly.
    int64_t k = n / (8 * L) * (8 * L);
    long double sum = ordered_sum<sum_order{L, 8, 8 * L}, R>(k, terms);
    for (; k < n; ++k) sum += terms.one(k);
    return R(sum);
  } else {
    using terms = std::conditional_t<is_complex<T>, exact_magnitudes<Also>, magnitudes<T, Also>>;
    constexpr sum_order order{L, 8, 8 * L, join::pairs, join::halves, leftover::joined_register};
    return ordered_sum<order, R>(n, terms{a, also});
  }
}
template<class T, class Also>
inline real_of<T> part_of_column_sum(int64_t n, const T* a, const Also& also, real_of<T> start) {
  // Continues from start, so that a diagonal element or a partly finished row can lead the sum.
  // Single cfloat terms come from the plain magnitudes here, so the last bits can differ from
  // those of column_sum.
  return ordered_sum<sum_order{width<T>, 2, 8}, real_of<T>>(n, magnitudes<T, Also>{a, also}, start);
}

// What sees every magnitude: the largest one so far ...
template<class R> struct largest {
  // Zero is a valid start because magnitudes aren't negative. Both take() pass the new value
  // first, which drops a NaN, so callers have to detect one by other means, such as a sum.
  register_of<R> by_lanes = {};
  R single = 0;
  void take(register_of<R> v) { by_lanes = larger(v, by_lanes); }
  void take(R x) { single = larger(x, single); }
  R value() const {
    R most = single;
    for (int i = 0; i < lanes_per_register<R>; ++i) most = larger(by_lanes[i], most);
    return most;
  }
};
// ... and the sums of the rows.
template<class R> auto add_to_rows(R* sums) {
  // The type of sizes, a register or a single number, decides how many rows are read and written
  // back. Rows count from the pointer given, which must match the first row of the summed column.
  return [sums](int64_t k, auto sizes) { store(sums + k, load<decltype(sizes)>(sums + k) + sizes); };
}

// Squares of lengths, which double complex matrices sum and root in a wider format.
template<class T>
using squared_lengths = scaled_squares<std::conditional_t<std::is_same_v<T, cdouble>, long double, real_of<T>>>;

// A column's length, or that of a diagonal, joins the others, and what is kept is rounded.
template<class T> void add_length(squared_lengths<T>& sum, int64_t n, const T* x, int64_t inc) {
  using R = real_of<T>;
  // The length enters as if it were one element, since its square is the sum of the column's
  // squares: columns of length 5 and 12 give 13.
  sum.add(nrm2(n, x, inc));
  sum = {R(sum.scale), R(sum.squares)};
}

template<class T> real_of<T> general_norm(char norm, int64_t m, int64_t n, const T* a, int64_t lda, real_of<T>* work) {
  using R = real_of<T>;
  if (m <= 0 || n <= 0) return 0;
  if (same_letter(norm, 'M')) {
    largest<R> most;
    R total = 0;                                             // tells whether there is a NaN
    // Terms that aren't negative can overflow only to infinity, and infinities of one sign add up
    // without a NaN. So total is NaN only if a magnitude was.
    for (int64_t j = 0; j < n; ++j) total += column_sum(m, a + j * lda, [&](int64_t, auto v) { most.take(v); });
    return total != total ? total : most.value();
  }
  R most = 0;
  const auto take = [&](R sum) {
    // For sums 3, NaN, 7 the result stays NaN, because 7 > NaN is false.
    if (sum > most || sum != sum) most = sum;                // then only another NaN replaces it
  };
  if (same_letter(norm, 'O') || norm == '1') {
    for (int64_t j = 0; j < n; ++j) take(column_sum(m, a + j * lda));
  } else if (same_letter(norm, 'I')) {
    // Only this norm uses work, which needs m elements and may hold anything before. The column
    // sums themselves are discarded below; the pass over each column serves to add to the rows.
    std::fill_n(work, m, R{});
    for (int64_t j = 0; j < n; ++j) column_sum(m, a + j * lda, add_to_rows(work));
    for (int64_t i = 0; i < m; ++i) take(work[i]);
  } else if (same_letter(norm, 'F') || same_letter(norm, 'E')) {
    squared_lengths<T> sum;
    for (int64_t j = 0; j < n; ++j) add_length(sum, m, a + j * lda, 1);
    return R(sum.root());
  }
  // Still zero if the letter was none of the above.
  return most;
}

enum class symmetry { symmetric, hermitian };                // the latter has a real diagonal

template<symmetry S, triangle Stored, class T>
real_of<T> triangle_norm(char norm, int64_t n, const T* a, int64_t lda, real_of<T>* work) {
  using R = real_of<T>;
  constexpr bool upper = Stored == triangle::upper;
  const auto on_diagonal = [&](int64_t j) {
    // The imaginary part of a Hermitian diagonal is never read, so it may hold anything.
    return S == symmetry::hermitian ? std::abs(real(a[j + j * lda])) : modulus(a[j + j * lda]);
  };
  // The rest of a column: its rows from first(j) on.
  const auto first = [](int64_t j) { return upper ? 0 : j + 1; };
  // With n = 5 and j = 2, upper takes two rows from row 0 and lower two rows from row 3.
  const auto rows = [n](int64_t j) { return upper ? j : n - 1 - j; };
  const auto rest = [&](int64_t j) { return a + first(j) + j * lda; };

  if (same_letter(norm, 'M')) {
    largest<R> most;
    for (int64_t j = 0; j < n; ++j) {
      // Starting the sum with the diagonal lets a NaN there show up too. The callback sees only
      // the rest of the column, so own is taken separately below.
      const R own = on_diagonal(j),
              sum = part_of_column_sum(rows(j), rest(j), [&](int64_t, auto v) { most.take(v); }, own);
      if (sum != sum) return sum;
      most.take(own);
    }
    return most.value();
  }
  // By symmetry the row and column sums are equal, so one branch serves both norms. Each stored
  // element off the diagonal counts twice: in its own row through work, and in row j through the
  // column's sum.
  if (same_letter(norm, 'I') || same_letter(norm, 'O') || norm == '1') {
    R most = 0;
    // Upper needs no zeros, as column j assigns work[j] before later columns add to it. Lower
    // reads work[j], to which only earlier columns have added.
    if (!upper) std::fill_n(work, n, R{});
    for (int64_t j = 0; j < n; ++j) {
      const R own = on_diagonal(j);
      // For 1, 2, 5 standing for the rows (1 2) and (2 5), lower gets 1 + 2 = 3 and leaves 2 in
      // work[1], then 5 + 2 = 7. A lower row is final at its own turn; an upper one only after the
      // last column.
      const R sum = part_of_column_sum(rows(j), rest(j), add_to_rows(work + first(j)), upper ? R{} : own + work[j]);
      if (upper) work[j] = own + sum;
      else if (sum != sum) return sum;
      else most = larger(sum, most);
    }
    if (upper)
      for (int64_t i = 0; i < n; ++i) {
        // Has to come before larger, which would drop the NaN.
        if (work[i] != work[i]) return work[i];
        most = larger(work[i], most);
      }
    return most;
  }
  if (!same_letter(norm, 'F') && !same_letter(norm, 'E')) return 0;
  squared_lengths<T> sum;
  for (int64_t j = 0; j < n; ++j) add_length(sum, rows(j), rest(j), 1);
  // Counts the mirrored elements, and must precede the diagonal, which counts once: 1, 2, 5 as
  // above give 2 * 4 + 1 + 25 = 34 under the root.
  sum.squares *= 2;
  // A stride of lda + 1 walks down the diagonal.
  if (S == symmetry::symmetric) add_length(sum, n, a, lda + 1);
  else
    for (int64_t j = 0; j < n; ++j) sum.add(real(a[j + j * lda]));
  return R(sum.root());
}

template<symmetry S, class T>
real_of<T> symmetric_norm(char norm, char uplo, int64_t n, const T* a, int64_t lda, real_of<T>* work) {
  if (n <= 0) return 0;
  // Turns uplo into a template argument, so that the choices by triangle are constants inside.
  return triangle_of(uplo) == triangle::upper ? triangle_norm<S, triangle::upper>(norm, n, a, lda, work)
                                              : triangle_norm<S, triangle::lower>(norm, n, a, lda, work);
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

#define GENERAL(p, T)                                                                                           \
  real_of<T> qor_lapack_ps_ry4_x##p##lange(                                                                     \
      const char* norm, const int64_t* m, const int64_t* n, const T* a, const int64_t* lda, real_of<T>* work) { \
    return lapack::general_norm(*norm, *m, *n, a, *lda, work);                                                  \
  }
#define OF_TRIANGLE(p, T, shape, name)                                                                          \
  real_of<T> qor_lapack_ps_ry4_x##p##name(                                                                      \
      const char* norm, const char* uplo, const int64_t* n, const T* a, const int64_t* lda, real_of<T>* work) { \
    return lapack::symmetric_norm<lapack::symmetry::shape>(*norm, *uplo, *n, a, *lda, work);                    \
  }
#define SYMMETRIC(p, T) OF_TRIANGLE(p, T, symmetric, lansy)
// Differs from the symmetric form for complex types only in how the diagonal is read.
#define HERMITIAN(p, T) OF_TRIANGLE(p, T, hermitian, lanhe)
// clang-format off
QOR_FOR_ALL(GENERAL) QOR_FOR_ALL(SYMMETRIC) QOR_FOR_COMPLEX(HERMITIAN)
// clang-format on

}  // namespace qor
