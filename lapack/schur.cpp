// The real Schur form of a small Hessenberg matrix: sweeps with two shifts chase a bulge down the block that is still
// coupled, until one or two eigenvalues come off its end.
#include <algorithm>

#include "eigen.h"
#include "qor_lapack_rotations.h"
#include "reflector.h"
#include "rotate.h"

namespace qor::lapack {
namespace {

// The distance from 1 to the next number, 2^-52, twice what relative_precision gives.
constexpr double epsilon = std::numeric_limits<double>::epsilon();

// Zero counts as positive, so a product of signs is never 0.
double sign_of(double x) { return x >= 0 ? 1 : -1; }

// A square of order 2 and the rotation that brought it into its standard form: an upper triangle if its eigenvalues are
// real, else with equal diagonal elements and others of opposite signs.
struct standard_square {
  // The rows are (a, b) and (c, d). The rotation starts as the identity, which stays right where
  // transform returns at once.
  double a, b, c, d, cosine = 1, sine = 0;

  void transform() {
    if (c == 0) return;
    // A lower triangle needs only a quarter turn, which exchanges the diagonal elements and moves
    // c to the other corner with its sign changed.
    if (b == 0) {
      std::swap(a, d), b = -c, c = 0;
      cosine = 0, sine = 1;
      return;
    }
    if (a - d == 0 && sign_of(b) != sign_of(c)) return;
    const double difference = a - d, p = difference / 2, most = std::max(std::abs(b), std::abs(c)),
                 least = std::min(std::abs(b), std::abs(c)) * sign_of(b) * sign_of(c),
                 scale = std::max(std::abs(p), most);
    // This is (p^2 + bc) / scale, whose sign tells real eigenvalues from complex ones. Dividing
    // before multiplying keeps the squares from overflowing.
    double z = p / scale * p + most / scale * least;
    if (z >= 4 * epsilon) {
      // The root gets the sign of p, so nothing cancels. For (4, 2; 1, 3), p is 0.5 and z becomes
      // 2, which gives the eigenvalues 3 + 2 = 5 and 3 - 2 / 2 = 2.
      z = p + sign_of(p) * std::sqrt(scale) * std::sqrt(z);
      a = d + z, d = d - most / z * least;
      const double length = hypotenuse(c, z);
      cosine = z / length, sine = c / length;
      // A rotation leaves b - c unchanged, so with c gone the difference is all in b.
      b = b - c, c = 0;
    } else make_diagonal_equal(difference);
  }

private:
  // Complex eigenvalues, or real ones that nearly meet.
  void make_diagonal_equal(double difference) {
    double sum = b + c;
    // Only ratios of these two are used below, so a common factor does no harm. They can't both be
    // 0: transform has already returned for equal diagonals with b = -c.
    if (std::max(std::abs(sum), std::abs(difference)) < 0x1p-900)
      sum *= 0x1p100, difference *= 0x1p100;  // keeps digits
    const double length = hypotenuse(sum, difference);
    // The cosine is at least sqrt(0.5), so the next line can divide by it. For (6, 10; -2, 0) the
    // rotation gives (3, 11; -1, 3), with eigenvalues 3 +- i sqrt(11).
    cosine = std::sqrt(0.5 * (1 + std::abs(sum) / length));
    sine = -(difference / 2 / (length * cosine)) * sign_of(sum);
    const double aa = a * cosine + b * sine, bb = -a * sine + b * cosine, cc = c * cosine + d * sine,
                 dd = -c * sine + d * cosine;
    a = aa * cosine + cc * sine, b = bb * cosine + dd * sine;
    c = -aa * sine + cc * cosine, d = -bb * sine + dd * cosine;
    const double middle = a = d = 0.5 * (a + d);
    if (c == 0) return;
    if (b == 0) {
      b = -c, c = 0;
      const double old = cosine;
      cosine = -sine, sine = old;
    } else if (sign_of(b) == sign_of(c)) {  // real after all
      // The eigenvalues are middle +- sqrt(bc), from separate roots so that bc is never formed. A
      // second rotation removes c, and its angle is added to that of the first.
      const double root_b = std::sqrt(std::abs(b)), root_c = std::sqrt(std::abs(c)),
                   half = root_b * root_c * sign_of(c), t = 1 / std::sqrt(std::abs(b + c));
      a = middle + half, d = middle - half;
      b = b - c, c = 0;
      const double second_cosine = root_b * t, second_sine = root_c * t, old = cosine;
      cosine = old * second_cosine - sine * second_sine, sine = old * second_sine + sine * second_cosine;
    }
  }
};

struct schur_iteration {
  bool full;
  int64_t n;
  active_block block;
  real_matrix h, z;
  int64_t rows = 0, columns = n;  // rotations reach from row `rows` to column `columns`

  // Couplings up to this size count as zero whatever stands beside them.
  const double order = double(block.end - block.first), negligible = safe_minimum<double> * (order / epsilon);

  // Where the last part of the matrix begins that isn't coupled to the rows above: `top` or a row after it.
  int64_t start_of_part(int64_t top, int64_t last) const {
    int64_t k = last;
    for (; k > top; --k) {
      const double below = std::abs(h(k, k - 1)), here = std::abs(h(k, k));
      if (below <= negligible) break;
      double sum = std::abs(h(k - 1, k - 1)) + here;
      // Two zeros on the diagonal give no measure of size, so the neighbouring couplings serve, as
      // far as they lie in the block.
      if (sum == 0) {
        if (k - 2 >= block.first) sum += std::abs(h(k - 1, k - 2));
        if (k + 1 < block.end) sum += std::abs(h(k + 1, k));
      }
      // Being small beside the diagonal isn't enough. With 1 and 1 on the diagonal and 1 above, a
      // coupling of 1e-17 would still move the eigenvalues by about 3e-9; the second test weighs
      // the product of both off-diagonal elements and keeps it.
      if (below <= epsilon * sum) {
        const double above = std::abs(h(k - 1, k)), difference = std::abs(h(k - 1, k - 1) - h(k, k));
        const double ab = std::max(below, above), ba = std::min(below, above), aa = std::max(here, difference),
                     bb = std::min(here, difference), s = aa + ab;
        if (ba * (ab / s) <= std::max(negligible, epsilon * (bb * (aa / s)))) break;
      }
    }
    return k;
  }

  struct shifts {
    double first, second, imaginary;
  };
  shifts choose_shifts(int64_t top, int64_t last, int64_t count) const {
    double a = h(last - 1, last - 1), b = h(last - 1, last), c = h(last, last - 1), d = h(last, last);
    // The count of sweeps picks the top of the part at 10 and its end at 20. Both read two
    // couplings, which exist because a sweep has at least three rows.
    if (count == 10 || count == 20) {  // others, in case these go round in circles
      const int64_t at = count == 10 ? top : last, row = count == 10 ? top + 1 : last;
      c = std::abs(h(row, row - 1)) + std::abs(count == 10 ? h(row + 1, row) : h(row - 1, row - 2));
      a = d = 0.75 * c + h(at, at), b = -0.4375 * c;
    }
    const double s = std::abs(a) + std::abs(b) + std::abs(c) + std::abs(d);
    if (s == 0) return {};
    a /= s, b /= s, c /= s, d /= s;
    const double middle = (a + d) / 2, determinant = (a - middle) * (d - middle) - b * c,
                 root = std::sqrt(std::abs(determinant));
    // A complex pair is used as it is. Of two real eigenvalues the one nearer to d serves twice:
    // (4, 2; 1, 3) has 5 and 2, and 2 is nearer to 3.
    if (determinant >= 0) return {middle * s, middle * s, root * s};
    const double high = middle + root, low = middle - root,
                 nearer = (std::abs(high - d) <= std::abs(low - d) ? high : low) * s;
    return {nearer, nearer, 0};
  }

  // The row from which a sweep may start, and the first column of what the shifts make of the matrix there.
  int64_t start_of_sweep(int64_t top, int64_t last, const shifts& by, double (&v)[3]) const {
    // The search goes upwards and ends at top at the latest; it needs last - 2 >= top, which run
    // ensures. s isn't 0, since the couplings inside a part exceed `negligible`.
    for (int64_t m = last - 2;; --m) {
      const double s = std::abs(h(m, m) - by.second) + std::abs(by.imaginary) + std::abs(h(m + 1, m)),
                   below = h(m + 1, m) / s;
      v[0] =
          below * h(m, m + 1) + (h(m, m) - by.first) * ((h(m, m) - by.second) / s) + by.imaginary * (by.imaginary / s);
      v[1] = below * (h(m, m) + h(m + 1, m + 1) - by.first - by.second);
      v[2] = below * h(m + 2, m + 1);
      const double size = std::abs(v[0]) + std::abs(v[1]) + std::abs(v[2]);
      for (double& each : v) each /= size;
      if (m == top) return m;
      const double diagonal = std::abs(h(m - 1, m - 1)) + std::abs(h(m, m)) + std::abs(h(m + 1, m + 1));
      // Starting below top ignores what the reflector would make of h(m, m - 1) further down. That
      // is allowed where two small couplings in a row reduce it to rounding.
      if (std::abs(h(m, m - 1)) * (std::abs(v[1]) + std::abs(v[2])) <= epsilon * std::abs(v[0]) * diagonal) return m;
    }
  }

  void sweep(int64_t top, int64_t start, int64_t last, double (&v)[3]) const {
    for (int64_t k = start; k < last; ++k) {
      const int size = k + 1 < last ? 3 : 2;
      // After the first step the reflector comes from column k - 1, where the bulge stands; the
      // last step has only two rows left.
      if (k > start) std::copy_n(&h(k, k - 1), size, v);
      const double tau = make_reflector<true>(size, v[0], v + 1);
      // make_reflector has left beta in v[0]. At a start below top, column k - 1 has just one
      // element that counts, and it is multiplied by the corner 1 - tau of the reflector, which
      // also holds for tau = 0.
      if (k > start) {
        h(k, k - 1) = v[0];
        std::fill_n(&h(k + 1, k - 1), size - 1, 0.);
      } else if (k > top) h(k, k - 1) *= 1 - tau;

      for (int64_t j = k; j < columns; ++j) {
        double* const x = &h(k, j);
        const double s = tau * (size == 3 ? x[0] + v[1] * x[1] + v[2] * x[2] : x[0] + v[1] * x[1]);
        x[0] -= s, x[1] -= s * v[1];
        if (size == 3) x[2] -= s * v[2];
      }
      // The bulge reaches down to row k + 3, so lower rows hold zeros in these columns.
      reflect_columns(rows, std::min(k + 4, last + 1), h, k, size, tau, v);
      if (z.at) reflect_columns(block.first, block.end, z, k, size, tau, v);
    }
  }
  static void reflect_columns(
      int64_t first, int64_t end, real_matrix a, int64_t k, int size, double tau, const double (&v)[3]) {
    const int64_t count = end - first, step = 1;
    double *const x = &a(first, k), *const y = &a(first, k + 1);
    if (size == 3) qor_lapack_ps_ry4_drot3(&count, x, &step, y, &step, &a(first, k + 2), &step, &tau, v + 1, v + 2);
    else qor_lapack_ps_ry4_drot2(&count, x, &step, y, &step, &tau, v + 1);
  }

  // Two eigenvalues have come off in rows k and k + 1.
  void take_pair(int64_t k, double* wr, double* wi) const {
    standard_square s{h(k, k), h(k, k + 1), h(k + 1, k), h(k + 1, k + 1)};
    s.transform();
    // The square is written back here, so the rotations below leave it out and turn only what lies
    // to its right and above it.
    h(k, k) = s.a, h(k, k + 1) = s.b, h(k + 1, k) = s.c, h(k + 1, k + 1) = s.d;
    wr[k] = s.a, wr[k + 1] = s.d;
    wi[k] = s.c != 0 ? std::sqrt(std::abs(s.b)) * std::sqrt(std::abs(s.c)) : 0;
    wi[k + 1] = s.c != 0 ? -wi[k] : 0;
    if (full) {
      if (k + 2 < columns) rotate(columns - k - 2, &h(k, k + 2), &h(k + 1, k + 2), h.ld, s.cosine, s.sine);
      rotate(k - rows, &h(rows, k), &h(rows, k + 1), 1, s.cosine, s.sine);
    }
    if (z.at) rotate(block.end - block.first, &z(block.first, k), &z(block.first, k + 1), 1, s.cosine, s.sine);
  }

  int64_t run(double* wr, double* wi) {
    const int64_t most = 30 * std::max<int64_t>(10, block.end - block.first);
    for (int64_t last = block.end - 1; last >= block.first;) {
      int64_t top = block.first;
      for (int64_t count = 0;; ++count) {
        // The count starts anew whenever eigenvalues come off. On failure the result is last + 1,
        // and the eigenvalues of the block after row `last` are already in wr and wi.
        if (count > most) return last + 1;
        top = start_of_part(top, last);
        if (top > block.first) h(top, top - 1) = 0;
        if (top >= last - 1) break;
        // For eigenvalues alone the rest of the matrix no longer matters, so rotations stay within
        // the part.
        if (!full) rows = top, columns = last + 1;
        double v[3];
        const int64_t start = start_of_sweep(top, last, choose_shifts(top, last, count), v);
        sweep(top, start, last, v);
      }
      if (top == last) wr[last] = h(last, last), wi[last] = 0;
      else take_pair(top, wr, wi);
      last = top - 1;
    }
    return 0;
  }
};

}  // namespace

int64_t schur_form(bool full, int64_t n, active_block block, real_matrix h, double* wr, double* wi, real_matrix z) {
  for (int64_t j = 0; j < n; ++j)
    if (j < block.first || j >= block.end || block.end - block.first == 1) wr[j] = h(j, j), wi[j] = 0;
  if (block.end - block.first <= 1) return 0;
  const auto clear_below = [&](int64_t first, int64_t end) {  // reflectors stand there
    for (int64_t j = first; j < end; ++j)
      for (int64_t i = j + 2; i < end; ++i) h(i, j) = 0;
  };
  // Sweeps read two rows below the subdiagonal and expect zeros there, so this has to come first.
  clear_below(block.first, block.end);
  const int64_t left = schur_iteration{full, n, block, h, z}.run(wr, wi);
  if (full || left) clear_below(0, n);
  return left;
}

}  // namespace qor::lapack
