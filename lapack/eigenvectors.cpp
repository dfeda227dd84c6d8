// Eigenvectors of a real Schur form T, by substitution from the row of the eigenvalue upwards (right ones) or downwards
// (left ones), multiplied by the Schur vectors at once. A complex pair is one substitution with two columns: real and
// imaginary parts.
#include <algorithm>

#include "columns.h"
#include "eigen.h"
#include "scalars.h"

namespace qor::lapack {
namespace {

constexpr double epsilon = std::numeric_limits<double>::epsilon();

// (A - w) x = scale b for a block A of order 1 or 2 on the diagonal of T, or its transpose. It always succeeds: a pivot
// below `least` counts as that, and scale keeps x from overflowing.
template<class T> struct block_solution {
  T x[2] = {};
  double scale = 1, size = 0;  // of x

  static constexpr double small = 2 * safe_minimum<double>, large = 1 / small;

  // How much b must shrink before it may be divided by a pivot.
  static double shrinking(double b, double pivot) { return pivot < 1 && b > 1 && b > large * pivot ? 1 / b : 1; }

  block_solution(double a, T b, T w, double least) {
    least = std::max(small, least);
    T pivot = T{a} - w;
    if (abs1(pivot) < least) pivot = T{least};
    scale = shrinking(abs1(b), abs1(pivot));
    x[0] = quotient(b * scale, pivot), size = abs1(x[0]);
  }

  // a: by columns. Complete pivoting: element p, the one beside it in the column, in the row, and the opposite one.
  block_solution(const double (&a)[4], const T (&b)[2], T w, double least) {
    least = std::max(small, least);
    const T c[4] = {T{a[0]} - w, T{a[1]}, T{a[2]}, T{a[3]} - w};
    int p = 0;
    double most = 0;
    for (int i = 0; i < 4; ++i)
      if (abs1(c[i]) > most) p = i, most = abs1(c[i]);
    if (most < least) {
      const double length = std::max(abs1(b[0]), abs1(b[1]));
      scale = shrinking(length, least);
      const double by = scale / least;
      x[0] = b[0] * by, x[1] = b[1] * by, size = by * length;
      return;
    }
    const T inverse = quotient(T{1}, c[p]), factor = c[p ^ 1] * inverse;
    T second = c[p ^ 3] - c[p ^ 2] * factor;
    if (abs1(second) < least) second = T{least};
    T top = b[p & 1], bottom = b[~p & 1] - factor * top;
    scale = shrinking(std::max(abs1(top) * (abs1(second) * abs1(inverse)), abs1(bottom)), abs1(second));
    top = top * scale, bottom = bottom * scale;
    const T lower = quotient(bottom, second), upper = (top - c[p ^ 2] * lower) * inverse;
    x[p >= 2] = upper, x[p < 2] = lower;
    size = std::max(abs1(upper), abs1(lower));
    if (size > 1 && most > 1 && size > large / most) shrink(most / large);
  }
  void shrink(double by) { x[0] = x[0] * by, x[1] = x[1] * by, size *= by, scale *= by; }
};

struct schur_vectors {
  eigenvector_side side;
  int64_t n;
  stored_matrix<const double> t;
  real_matrix q;
  double *norms, *x[2];  // of T's columns above the diagonal; the solution by parts

  const double small = double(n) / epsilon * safe_minimum<double>, large = (1 - epsilon) / small;

  bool is_pair(int64_t k) const { return k >= 0 && k + 1 < n && t(k + 1, k) != 0; }  // rows k and k + 1

  // The eigenvalue, or pair, in rows k .. k+own-1. T is double or cdouble.
  template<class T> void find(int64_t k) const {
    constexpr int parts = is_complex<T> ? 2 : 1, own = parts;
    const bool right = side == eigenvector_side::right;
    const int64_t first = right ? 0 : k, end = right ? k + own : n;  // rows of the solution
    T w{t(k, k)};
    if constexpr (is_complex<T>) {
      const double above = t(k, k + 1), below = t(k + 1, k),
                   im = std::sqrt(std::abs(above)) * std::sqrt(std::abs(below));
      w.im = right ? im : -im;  // the left side solves with T'
      const bool wide = std::abs(above) >= std::abs(below);
      x[0][k] = wide == right ? 1 : wide ? im / above : -im / below;
      x[1][k + 1] = wide != right ? 1 : wide ? im / above : -im / below;
      x[0][k + 1] = x[1][k] = 0;
    } else x[0][k] = 1;
    const double least = std::max(epsilon * abs1(w), small);
    for (int64_t i = first; i < end; ++i)
      if (i < k || i >= k + own)
        for (int part = 0; part < parts; ++part)
          x[part][i] = -x[part][k + part] * (right ? t(i, k + part) : t(k + part, i));

    const auto scale = [&](double by) {
      for (int part = 0; part < parts; ++part)
        for (int64_t i = first; i < end; ++i) x[part][i] *= by;
    };
    const auto solve = [&](int64_t j, int size) {
      const auto value = [&](int64_t i) {
        if constexpr (is_complex<T>) return T{x[0][i], x[1][i]};
        else return x[0][i];
      };
      if (size == 1) return block_solution<T>(t(j, j), value(j), w, least);
      const double below = t(j + 1, j), above = t(j, j + 1);
      return block_solution<T>(
          {t(j, j), right ? below : above, right ? above : below, t(j + 1, j + 1)}, {value(j), value(j + 1)}, w, least);
    };
    const auto keep = [&](const block_solution<T>& s, int64_t j, int size) {
      if (s.scale != 1) scale(s.scale);
      for (int i = 0; i < size; ++i) {
        x[0][j + i] = real(s.x[i]);
        if constexpr (is_complex<T>) x[1][j + i] = s.x[i].im;
      }
    };
    const auto norm = [&](int64_t j, int size) { return size == 1 ? norms[j] : std::max(norms[j], norms[j + 1]); };

    if (right)
      for (int64_t j = k - 1; j >= 0; --j) {
        const int size = is_pair(j - 1) ? 2 : 1;
        j -= size - 1;
        auto solution = solve(j, size);
        if (solution.size > 1 && norm(j, size) > large * (1 / solution.size)) solution.shrink(1 / solution.size);
        keep(solution, j, size);
        for (int part = 0; part < parts; ++part)
          add_columns(j, size, &t(0, j), t.ld, [found = x[part] + j](int64_t i) { return -found[i]; }, x[part]);
      }
    else {
      double most = 1;  // bound of the solution so far
      for (int64_t j = k + own, size; j < n; j += size) {
        size = is_pair(j) ? 2 : 1;
        if (norm(j, size) > large / most) scale(1 / most), most = 1;
        const int64_t before = k + own;
        for (int i = 0; i < size; ++i)
          for (int part = 0; part < parts; ++part)
            x[part][j + i] -= dot(j - before, &t(before, j + i), 1, x[part] + before, 1);
        const auto solution = solve(j, size);
        keep(solution, j, size);
        for (int i = 0; i < size; ++i)
          for (int part = 0; part < parts; ++part) most = std::max(most, std::abs(x[part][j + i]));
      }
    }

    // Column k + part holds that part, the other columns that take part are still Schur vectors.
    double largest = 0;
    for (int part = 0; part < parts; ++part) {
      double* const column = &q(0, k + part);
      for (int64_t i = 0; i < n; ++i) column[i] *= x[part][k + part];
      const int64_t from = right ? 0 : k + own, count = right ? k : n - from;
      add_columns(n, count, &q(0, from), q.ld, [by = x[part] + from](int64_t i) { return by[i]; }, column);
    }
    const auto size = [&](int64_t i) { return std::abs(q(i, k)) + (parts == 2 ? std::abs(q(i, k + own - 1)) : 0); };
    for (int64_t i = 0; i < n; ++i) largest = std::max(largest, size(i));
    for (int part = 0; part < parts; ++part)
      for (int64_t i = 0; i < n; ++i) q(i, k + part) *= 1 / largest;
  }
};

}  // namespace

void eigenvectors(eigenvector_side side, int64_t n, stored_matrix<const double> t, real_matrix q, double* work) {
  for (int64_t j = 0; j < n; ++j) {
    work[j] = 0;
    for (int64_t i = 0; i < j; ++i) work[j] += std::abs(t(i, j));
  }
  const schur_vectors all{side, n, t, q, work, {work + n, work + 2 * n}};
  const auto find = [&](int64_t k) { all.is_pair(k) ? all.find<cdouble>(k) : all.find<double>(k); };
  if (side == eigenvector_side::right)  // each needs the Schur vectors before it, or behind it
    for (int64_t k = n - 1; k >= 0; --k) {
      if (all.is_pair(k - 1)) --k;
      find(k);
    }
  else
    for (int64_t k = 0; k < n; k += all.is_pair(k) ? 2 : 1) find(k);
}

}  // namespace qor::lapack
