// x := op(A) x and the solution of op(A) x = b for a triangular band. A column either reaches the rows beside its
// diagonal with its element of x, or (transposed) gathers them into it. The sweep goes so that each column
// meets the values it needs: old ones in a product, solved ones in a solution.
#include "blas/level1/level1.h"
#include "columns.h"
#include "passes.h"
#include "qor_blas_level2.h"

namespace qor {
namespace {

template<bool Solves, class T, class X> struct band_walk {
  band_columns<const T> column;
  int64_t n, k;
  triangular_options o;
  X x;
  static constexpr bool unit_stride = std::is_same_v<X, contiguous<T>>;
  using cx = std::conditional_t<unit_stride, contiguous<const T>, strided<const T>>;

  cx reading() const {
    if constexpr (unit_stride) return {x.at};
    else return {x.first, x.step};
  }
  T diagonal(int64_t j) const { return o.op == transposition::conjugated ? conj(column(j)[j]) : column(j)[j]; }
  T finished(int64_t j, const T& v) const { return o.unit ? v : Solves ? quotient(v, diagonal(j)) : diagonal(j) * v; }
  bool upper() const { return o.stored == triangle::upper; }
  int64_t first(int64_t j) const { return upper() ? column.first(j) : j + 1; }      // the rows beside the diagonal
  int64_t end(int64_t j) const { return upper() ? j : column.end(j); }

  void reach(int64_t j, const T& t) const {
    const T* const a[1] = {column(j) + first(j)};
    const T factors[1] = {t};
    update<manner{.minus = Solves}>(end(j) - first(j), a, factors, from(x, first(j)));
  }

  void by_columns() const {
    const bool ascending = Solves != upper();
    int64_t s = 0;
    if constexpr (!Solves && unit_stride)
      if (!upper()) {                                  // whole columns in pairs, the lower-numbered one first
        for (; s < std::min(n, k); ++s) one(n - 1 - s);
        for (; n - s >= 2; s += 2) {
          const int64_t j = n - 1 - s, i = j - 1;
          const T t[2] = {x[i], x[j]};
          x[i] = finished(i, t[0]), x[j] = finished(j, t[1]);
          if (k == 0) continue;
          const T* const a[2] = {column(i) + j + 1, column(j) + j + 1};
          update(k - 1, a, t, from(x, j + 1));
          x[j + k] = x[j + k] + column(j)[j + k] * t[1];
          x[j] = x[j] + column(i)[j] * t[0];
        }
      }
    for (; s < n; ++s) one(ascending ? s : n - 1 - s);
  }
  void one(int64_t j) const {
    const T t = Solves ? finished(j, x[j]) : x[j];
    if (Solves) x[j] = t;
    reach(j, t);
    if (!Solves) x[j] = finished(j, t);
  }

  // sum + or - the rows first .. end-1 of column j, in the order O.
  template<sum_order O> T gathered(int64_t j, int64_t first, int64_t end, T sum) const {
    if (end <= first) return sum;
    const T* const a[1] = {column(j) + first};
    T s[1] = {sum};
    if (o.op == transposition::conjugated) sums<manner{.minus = Solves, .conjugate = is_complex<T>}, O>(end - first, a, from(reading(), first), s);
    else sums<manner{.minus = Solves}, O>(end - first, a, from(reading(), first), s);
    return s[0];
  }
  T lone(int64_t j, T sum) const {
    if (is_wide<T> && o.op == transposition::conjugated) return gathered<running>(j, first(j), end(j), sum);
    return gathered<alone<T>>(j, first(j), end(j), sum);
  }

  // Vectors with increments: rows are taken away from the diagonal in a product, towards it in a solution.
  T far_and_near(int64_t j, T sum) const {
    const int64_t rows = end(j) - first(j);
    const bool back = Solves != upper();
    const auto term = [&](int64_t q) {
      const int64_t i = back ? end(j) - 1 - q : first(j) + q;
      const T a = column(j)[i];
      return (o.op == transposition::conjugated ? conj(a) : a) * x[i];
    };
    const auto signed_term = [&](int64_t q) { return Solves ? -term(q) : term(q); };
    if constexpr (!is_complex<T>) return ordered_sum<alone<T>, T>(rows, signed_term, sum);
    else if constexpr (Solves) return ordered_sum<is_wide<T> ? running : alone<T>, T>(rows, signed_term, sum);
    else {                                             // by twos
      const T all = ordered_sum<is_wide<T> ? running : sum_order{1, 2, 4}, T>(rows / 2, [&](int64_t q) { return term(2 * q) + term(2 * q + 1); }, sum);
      return rows % 2 ? all + term(rows - 1) : all;
    }
  }

  void by_rows() const {
    const bool ascending = Solves == upper();
    const auto at = [&](int64_t s) { return ascending ? s : n - 1 - s; };
    const auto start = [&](int64_t j) { return Solves ? x[j] : finished(j, x[j]); };
    const auto end_with = [&](int64_t j, const T& sum) { x[j] = Solves ? finished(j, sum) : sum; };
    if constexpr (!unit_stride) {
      for (int64_t s = 0; s < n; ++s) end_with(at(s), far_and_near(at(s), start(at(s))));
    } else {
      const int64_t whole = std::max<int64_t>(n - k, 0), shorter = n - whole;        // columns with k rows beside the diagonal
      int64_t s = 0;
      if constexpr (!Solves) {                         // they come first
        for (; s + 2 <= whole; s += 2) {
          const int64_t j = at(s), i = at(s + 1);
          x[j] = gathered<leading<T>>(j, first(j), end(j), start(j));
          x[i] = gathered<trailing<T>>(i, first(i), end(i), start(i));
        }
      } else {                                         // they come last, and the second of a pair needs the first
        for (; s < shorter; ++s) end_with(at(s), lone(at(s), x[at(s)]));
        for (; s + 2 <= n && k > 0; s += 2) {
          const int64_t j = at(s), i = at(s + 1), far = upper() ? j - k : j + k;
          const int64_t from = upper() ? j - k + 1 : j + 1, to = from + k - 1;
          T w = x[j];
          if (!upper()) w = gathered<running>(j, far, far + 1, w);
          w = gathered<leading<T>>(j, from, to, w);
          if (upper()) w = gathered<running>(j, far, far + 1, w);
          T v = gathered<trailing<T>>(i, from, to, x[i]);
          end_with(j, w);
          end_with(i, gathered<running>(i, j, j + 1, v));
        }
      }
      for (; s < n; ++s) end_with(at(s), lone(at(s), start(at(s))));
    }
  }
};

// Long complex bands go column by column through steps that add the products of the two parts one after the other.
template<class R> void part_by_part(int64_t n, complex_value<R> t, const complex_value<R>* a, const strided<complex_value<R>>& y) {
  if (y.step != 1) {
    for (int64_t i = 0; i < n; ++i) y[i] = {(y[i].re + t.re * a[i].re) - t.im * a[i].im, (y[i].im + t.im * a[i].re) + t.re * a[i].im};
    return;
  }
  using T = complex_value<R>;
  constexpr int L = lanes_per_register<T>;
  const factor<T> f(t);
  int64_t i = 0;
  for (; i + L <= n; i += L) {
    const auto v = load<register_of<T>>(a + i);
    store(&y[i], subtract_add(load<register_of<T>>(&y[i]) + f.re * v, f.im * swap_parts(v)));
  }
  for (; i < n; ++i) y[i] = y[i] + t * a[i];
}

template<bool Solves, class T> void in_steps(const band_columns<const T>& column, int64_t n, const triangular_options& o, T* x_at, int64_t incx) {
  const bool upper = o.stored == triangle::upper, plain = o.op == transposition::none, conjugates = o.op == transposition::conjugated;
  const strided<T> x = standard_walk(x_at, n, incx);
  const bool ascending = plain ? Solves != upper : Solves == upper;
  for (int64_t s = 0; s < n; ++s) {
    const int64_t j = ascending ? s : n - 1 - s, first = upper ? column.first(j) : j + 1, rows = (upper ? j : column.end(j)) - first;
    const T d = conjugates ? conj(column(j)[j]) : column(j)[j];
    if (plain) {
      if (Solves && !o.unit) x[j] = quotient(x[j], d);
      part_by_part(rows, Solves ? -x[j] : x[j], column(j) + first, from(x, first));
      if (!Solves && !o.unit) x[j] = d * x[j];
    } else {
      const T* const a = column(j) + first;
      T* const segment = incx < 0 && rows > 0 ? &x[first + rows - 1] : x.first + first * x.step;
      const T sum = conjugates ? dot<true>(rows, a, 1, segment, incx) : dot(rows, a, 1, segment, incx);
      if (Solves) x[j] = o.unit ? x[j] - sum : quotient(x[j] - sum, d);
      else x[j] = sum + (o.unit ? x[j] : d * x[j]);
    }
  }
}

template<bool Solves, class T> bool goes_in_steps(const triangular_options& o, int64_t n, int64_t k) {
  const bool upper = o.stored == triangle::upper, plain = o.op == transposition::none, vast = n > 1000 && k > 500;
  if constexpr (!is_complex<T>) return false;
  else if constexpr (Solves) return !(n < 64 || vast || (!is_wide<T> && plain && n < 256));
  else if constexpr (is_wide<T>) return n >= 128 && !(upper && plain);
  else return !upper && !vast && (!plain || n >= 64);
}

template<bool Solves, class T> void triangular_band_routine(char uplo, char trans, char diag, int64_t n, int64_t k, const T* a, int64_t lda, T* x, int64_t incx) {
  if (n <= 0) return;
  const triangular_options o(uplo, trans, diag);
  const band_columns<const T> columns = triangular_band(a, lda, n, k, o.stored);
  if (goes_in_steps<Solves, T>(o, n, k)) {
    if constexpr (is_complex<T>) in_steps<Solves>(columns, n, o, x, incx);
    return;
  }
  with_walk(n, x, incx, [&](auto walk) {
    const band_walk<Solves, T, decltype(walk)> band{columns, n, k, o, walk};
    if (o.op == transposition::none) band.by_columns();
    else band.by_rows();
  });
}

}  // namespace

#define BANDED(p, T)                                                                                                          \
  void qor_blas_ry4_##p##tbmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* k, const T* a, const int64_t* lda, \
                              T* x, const int64_t* incx) { triangular_band_routine<false>(*uplo, *trans, *diag, *n, *k, a, *lda, x, *incx); } \
  void qor_blas_ry4_##p##tbsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const int64_t* k, const T* a, const int64_t* lda, \
                              T* x, const int64_t* incx) { triangular_band_routine<true>(*uplo, *trans, *diag, *n, *k, a, *lda, x, *incx); }
FOR_ALL(BANDED)

}  // namespace qor
