// The merge step of a divide-and-conquer SVD: singular values as roots of a secular equation, singular vectors from the
// distances between roots and poles.
#include "qor_core_blas.h"
#include "qor_core_lapack.h"
#include "qor_lapack_rotations.h"
#include "scalars.h"
#include "stored_matrix.h"

namespace qor::lapack {
namespace {

// The overloads choose the core's routine by precision, so that the templates below can call one
// name. The core takes its arguments by address, hence the scalars come by value and their local
// copies are pointed to.
inline void three_pole_step(
    int64_t count, int64_t left, double c, const double* dd, const double* zz, double w, double* eta, int64_t* info) {
  qor_lapack_dlaed6(&count, &left, &c, dd, zz, &w, eta, info);
}
inline void three_pole_step(
    int64_t count, int64_t left, float c, const float* dd, const float* zz, float w, float* eta, int64_t* info) {
  qor_lapack_slaed6(&count, &left, &c, dd, zz, &w, eta, info);
}

// Roots of c x^2 - a x + b = 0: the larger one of a > 0, and the smaller one.
template<class R> R root_of(R a, R b, R c) { return std::sqrt(std::abs(a * a - 4 * b * c)); }
// The sign of a chooses the form in which a and the square root don't cancel. For x^2 - 3x + 2, a
// = 3 and the root is 1: far_root gives (3 + 1) / 2 = 2, near_root 4 / (3 + 1) = 1. The absolute
// value in root_of keeps a discriminant that rounding made negative from becoming NaN.
template<class R> R far_root(R a, R b, R c) {
  return a >= 0 ? (a + root_of(a, b, c)) / (2 * c) : 2 * b / (a - root_of(a, b, c));
}
template<class R> R near_root(R a, R b, R c) {
  return a > 0 ? 2 * b / (a + root_of(a, b, c)) : (a - root_of(a, b, c)) / (2 * c);
}
template<class R> R squared(R x) { return x * x; }

// f(sigma) = 1/rho + sum of z(j)^2 / ((d(j) - sigma) (d(j) + sigma)). sigma = d(origin) + tau: both differences are
// carried along with every step, so that small ones keep their digits.
template<class R> struct secular_equation {
  // The d must ascend and rho must be positive: the intervals searched and the direction of the
  // steps rest on it.
  int64_t n;
  const R *d, *z;
  // Both arrays belong to the caller and hold n elements: delta[j] = d[j] - sigma, work[j] = d[j]
  // + sigma. They stay filled after the search, and merge builds the vectors from them.
  R *delta, *work, rho;
  R inverse = 1 / rho;
  // tau is the offset of sigma from d[origin]. The bounds in find_inner are offsets of the same
  // kind.
  int64_t origin = 0;
  R sigma = 0, tau = 0;

  // The value at sigma, with the bound of its error. psi belongs to the poles left
  // of the origin, phi to those right of it.
  struct part {
    // The slope is the derivative by sigma^2, not by sigma. The error adds up the partial sums, so
    // a term added early counts again in each later one: terms 1 and 2 give sums 1 and 3 and an
    // error of 4.
    R sum = 0, slope = 0, error = 0;
    void add(R z, R distance) {
      const R t = z / distance;
      sum += z * t, slope += t * t, error += sum;
    }
  } psi, phi;
  R w, slope, error;

  // This is d(j)^2 - sigma^2 as a product of the carried differences. Subtracting the squares
  // instead would lose the digits of a root close to its pole.
  R distance(int64_t j) const { return work[j] * delta[j]; }
  R term(int64_t j) const { return squared(z[j]) / distance(j); }
  bool converged() const { return std::abs(w) <= relative_precision<R> * error; }
  R gap_of_squares(int64_t i, int64_t j) const { return (d[j] - d[i]) * (d[j] + d[i]); }

  // Subtracting d[at] before t matters: for j = at the first difference is exactly 0, so delta[at]
  // is exactly -t however small t is.
  void place(int64_t at, R t) {
    origin = at, tau = t, sigma = t + d[at];
    for (int64_t j = 0; j < n; ++j) work[j] = d[j] + d[at] + t, delta[j] = d[j] - d[at] - t;
  }
  void move(R eta) {
    tau += eta, sigma += eta;
    for (int64_t j = 0; j < n; ++j) work[j] += eta, delta[j] -= eta;
  }
  // A step of sigma^2 as one of sigma
  R of_root(R eta) const {
    // Equals sqrt(sigma^2 + eta) - sigma without the cancellation. With sigma = 3 and eta = 7 the
    // square is 16 and the step 7 / (3 + 4) = 1, which leads to 4. If the square isn't positive,
    // the linear estimate eta / sigma has to do.
    const R square = sigma * sigma + eta;
    return eta / (square > 0 ? sigma + std::sqrt(square) : sigma);
  }

  // The last root has no pole above it, so it is sought between d[k]^2 and d[k]^2 + rho, with d[k]
  // as origin. It reads d[k - 1], and secular_root sends only n > 2 here.
  bool find_last() {
    const int64_t k = n - 1;
    const R zk = squared(z[k]), zl = squared(z[k - 1]);
    // First a trial point at sigma^2 = d[k]^2 + rho / 2. The terms of the farther poles, summed
    // there into c, are then taken as constant for the starting guess.
    place(k, rho * R(0.5) / (std::sqrt(d[k] * d[k] + rho * R(0.5)) + d[k]));
    R c = 0;
    for (int64_t j = 0; j < k - 1; ++j) c += term(j);
    c += inverse;
    R start = rho;
    // Whether the model of c and the last two poles is still not positive at sigma^2 = d[k]^2 +
    // rho. If so, it has no root below that end to start from.
    const auto is_far = [&] {
      const R t = std::sqrt(d[k] * d[k] + rho);
      return c <= zl / ((d[k - 1] + t) * (d[k] - d[k - 1] + rho / (t + d[k]))) + zk / rho;
    };
    if (term(k - 1) + c + term(k) > 0 || !is_far()) {
      // The model's root as x = sigma^2 - d[k]^2. With c = 1, gap = 1, zl = 1, zk = 0.5 it is x^2
      // - 0.5x - 0.5 = 0, hence x = 1, and indeed 1 - 1/2 - 0.5/1 = 0. The next line turns x into
      // an offset of sigma.
      const R gap = gap_of_squares(k - 1, k), square = far_root(-(c * gap) + zl + zk, -(zk * gap), c);
      start = square / (std::sqrt(d[k] * d[k] + square) + d[k]);
    }
    place(k, start);

    for (int count = 2;; ++count) {
      psi = phi = {};
      for (int64_t j = 0; j < k; ++j) psi.add(z[j], distance(j));
      phi.add(z[k], distance(k));
      w = phi.sum + inverse + psi.sum;
      // Sigma lies above all the poles, so both sums are negative; the signs here make each part
      // of the bound positive.
      error = -(psi.sum + phi.sum) * 8 + std::abs(psi.error) - phi.sum + inverse;
      if (count > 400) return false;
      if (converged()) return true;

      // The quadratic in eta, a step of sigma^2, comes from c + s/(p - eta) + t/(q - eta) = 0,
      // where s and t are chosen so that value and slope at eta = 0 agree with w and the two
      // slopes.
      const R p = distance(k - 1), q = distance(k), a = (p + q) * w - p * q * (psi.slope + phi.slope), b = p * q * w;
      R eta, c = w - psi.slope * p - phi.slope * q;
      if (count == 2) c = std::abs(c);
      if (count == 2 && c == 0) eta = rho - sigma * sigma;
      else eta = far_root(a, b, c);
      // The function rises with sigma^2, so a step must have the sign opposite to w. If rounding
      // gives another, Newton's step replaces it.
      if (w * eta > 0) eta = -w / (psi.slope + phi.slope);
      // eta - q is the new sigma^2 - d[k]^2. The first step is cut off where this would exceed
      // rho, and a later one that would reach the pole or pass below it is halved.
      if (count == 2 && eta - q > rho) eta = rho + q;
      if (count > 2 && eta - q <= 0) eta *= R(0.5);
      move(of_root(eta));
    }
  }

  // The root between d[i] and d[i + 1], i counting from 0. The function climbs there from minus to
  // plus infinity, so its sign at any point tells on which side the root lies.
  bool find_inner(int64_t i) {
    const R gap = gap_of_squares(i, i + 1), half = gap * R(0.5),
            middle = std::sqrt((d[i] * d[i] + d[i + 1] * d[i + 1]) * R(0.5)), zi = squared(z[i]),
            zn = squared(z[i + 1]), small = std::sqrt(relative_precision<R>);
    // middle^2 is the mean of the two squares, and half / (d[i] + middle) is middle - d[i] without
    // a subtraction.
    place(i, half / (d[i] + middle));
    R before = 0, after = 0;
    for (int64_t j = 0; j < i; ++j) before += term(j);
    for (int64_t j = i + 2; j < n; ++j) after += term(j);
    const R c = before + inverse + after;
    const bool left = term(i) + c + term(i + 1) > 0;  // nearer to d(i)

    // The nearer pole becomes the origin, so tau is positive beside the left pole and negative
    // beside the right one. The bounds are the pole itself, at 0, and the middle.
    const int64_t k = left ? i : i + 1;
    R lower = left ? 0 : -(half / (middle + d[k])), upper = left ? half / (middle + d[k]) : 0;
    // Roots of the two-pole model as an offset of sigma^2 from d[k]^2. On the left, c = 0 does no
    // harm: with gap = 4 and zi = zn = 1, a = 2 and b = 4, and near_root gives 8 / (2 + 2) = 2,
    // the middle.
    const R square = left ? near_root(c * gap + zi + zn, zi * gap, c) : -far_root(c * gap - zi - zn, -(zn * gap), c);
    R start = square / (std::sqrt(std::abs(d[k] * d[k] + square)) + d[k]);
    // Here d[i] is tiny beside d[i + 1] and has little weight, so the root may be smaller than the
    // interval by many orders of magnitude. The search starts near d[i] and later bisects by
    // ratio.
    const bool geometric = left && d[i] <= d[i + 1] * small && std::abs(z[i]) <= small && d[i] > 0;
    if (geometric) start = std::min(10 * d[i], upper);
    place(k, start);

    bool three_poles = false, other_form = false;
    R previous = 0;
    for (int count = 2;; ++count) {
      psi = phi = {};
      // Both loops go from the outermost pole inwards, and phi continues the error of psi. The
      // origin's own term stays apart because it can outweigh the others near the pole.
      for (int64_t j = 0; j < k; ++j) psi.add(z[j], distance(j));
      psi.error = std::abs(psi.error), phi.error = psi.error;
      for (int64_t j = n - 1; j > k; --j) phi.add(z[j], distance(j));
      const R others = inverse + phi.sum + psi.sum, t = z[k] / distance(k), own = z[k] * t;
      slope = psi.slope + phi.slope + t * t, w = others + own;
      error = 8 * (phi.sum - psi.sum) + phi.error + 2 * inverse + 3 * std::abs(own);

      const R towards = left ? -w : w;
      // The three-pole model needs a neighbour on both sides of the origin. It is chosen once, in
      // the first round, and given up for good when a step fails. The form of the weights is
      // switched when w keeps its sign and shrinks to no less than a tenth: from -1 to -0.5
      // switches, to -0.05 doesn't.
      if (count == 2) three_poles = (left ? others < 0 : others > 0) && k > 0 && k < n - 1;
      else if (count == 3) other_form = towards > std::abs(previous) / 10;
      else if (w * previous > 0 && std::abs(w) > std::abs(previous) / 10) other_form = !other_form;
      if (count > 400) return false;
      if (converged()) return true;
      // Each value narrows the bracket: where w isn't positive the root lies at tau or above,
      // otherwise at tau or below.
      if (w <= 0) lower = std::max(lower, tau);
      else upper = std::min(upper, tau);

      R eta = 0;
      if (three_poles) three_poles = by_three_poles(count, left, other_form, eta);
      if (!three_poles) eta = by_two_poles(i, left, other_form);
      if (w * eta >= 0) eta = -w / slope;
      eta = of_root(eta);
      // A step that leaves the bracket is replaced by one halfway to the bound on the root's side.
      if (tau + eta > upper || tau + eta < lower) {
        const R end = w < 0 ? upper : lower;
        eta = (end - tau) * R(0.5);
        // The geometric mean crosses orders of magnitude faster: from tau = 1e-8 with the bound at
        // 1e-2 it goes to 1e-5, where halving would go to about 5e-3. The condition keeps both
        // factors positive.
        if (geometric && (w < 0 ? tau > 0 : lower > 0)) eta = std::sqrt(end * tau) - tau;
      }
      previous = w;
      move(eta);
    }
  }

  // Here i is the left end of the interval, whichever pole is the origin. The usual form keeps the
  // true weight of the pole at the origin and lets the other pole take up the remaining slope; the
  // other form fits each pole to the slope on its side.
  R by_two_poles(int64_t i, bool left, bool other_form) const {
    const R p = distance(i), q = distance(i + 1);
    R before = psi.slope, after = phi.slope, c;
    if (other_form) {
      (left ? before : after) += squared(z[origin] / distance(origin));
      c = w - before * p - after * q;
    } else
      c = left ? w - slope * q + squared(z[i] / p) * gap_of_squares(i, i + 1)
               : w - slope * p - squared(z[i + 1] / q) * gap_of_squares(i, i + 1);
    R a = (p + q) * w - p * q * slope;
    const R b = p * q * w;
    // Without c the equation is linear, with b / a as its root. Should a have cancelled to 0, it
    // is computed anew as a sum of terms that aren't negative.
    if (c != 0) return near_root(a, b, c);
    if (a == 0)
      a = other_form ? p * p * before + q * q * after
          : left     ? squared(z[i]) + q * q * (before + after)
                     : squared(z[i + 1]) + p * p * (before + after);
    return b / a;
  }

  // False if no step was found.
  bool by_three_poles(int count, bool left, bool other_form, R& eta) const {
    // The poles are the origin and its two neighbours. The origin keeps its true weight z[k]^2;
    // the outer weights and c are fitted to the other terms' sum and slopes.
    const int64_t k = origin;
    const R p = distance(k - 1), q = distance(k + 1), others = psi.sum + inverse + phi.sum,
            slopes = psi.slope + phi.slope;
    R c, first, third;
    if (other_form) {
      c = others - psi.slope * p - phi.slope * q;
      first = p * p * psi.slope, third = q * q * phi.slope;
    } else if (left) {
      const R t = squared(z[k - 1] / p);
      c = others - slopes * q - (d[k - 1] - d[k + 1]) * (d[k - 1] + d[k + 1]) * t;
      // The neighbour's share t is part of psi.slope, so the difference can be negative only by
      // rounding; it is then dropped, which keeps the weight from being negative.
      first = squared(z[k - 1]), third = q * q * (psi.slope < t ? phi.slope : psi.slope - t + phi.slope);
    } else {
      const R t = squared(z[k + 1] / q);
      c = others - slopes * p - (d[k + 1] - d[k - 1]) * (d[k - 1] + d[k + 1]) * t;
      first = p * p * (phi.slope < t ? psi.slope : phi.slope - t + psi.slope), third = squared(z[k + 1]);
    }
    const R poles[] = {p, distance(k), q}, weights[] = {first, squared(z[k]), third};
    int64_t info = 0;
    three_pole_step(count, left, c, poles, weights, w, &eta, &info);
    return info == 0;
  }
};

inline void two_pole_root(
    int64_t i, const double* d, const double* z, double* delta, double rho, double* sigma, double* work) {
  qor_lapack_dlasd5(&i, d, z, delta, &rho, sigma, work);
}
inline void two_pole_root(
    int64_t i, const float* d, const float* z, float* delta, float rho, float* sigma, float* work) {
  qor_lapack_slasd5(&i, d, z, delta, &rho, sigma, work);
}

// Root i, from 1. False if it isn't found.
template<class R> bool secular_root(int64_t n, int64_t i, const R* d, const R* z, R* delta, R rho, R* sigma, R* work) {
  if (n == 1) {
    *sigma = std::sqrt(d[0] * d[0] + rho * z[0] * z[0]);
    *delta = *work = 1;
    return true;
  }
  // The core has a closed solution for two poles, so this case can't fail. It counts i from 1 as
  // well.
  if (n == 2) return two_pole_root(i, d, z, delta, rho, sigma, work), true;
  // The search works directly in the caller's delta and work. Since sigma is stored whether or not
  // the search succeeded, the result must be checked before it is used.
  secular_equation<R> f{n, d, z, delta, work, rho};
  const bool found = i == n ? f.find_last() : f.find_inner(i - 1);
  *sigma = f.sigma;
  return found;
}

// C := AB + beta C, by the core, which may share it among threads.
inline void multiply(int64_t m, int64_t n, int64_t k, stored_matrix<const double> a, stored_matrix<const double> b,
    double beta, stored_matrix<double> c) {
  const double one = 1;
  qor_blas_dgemm("N", "N", &m, &n, &k, &one, a.at, &a.ld, b.at, &b.ld, &beta, c.at, &c.ld);
}
inline void multiply(int64_t m, int64_t n, int64_t k, stored_matrix<const float> a, stored_matrix<const float> b,
    float beta, stored_matrix<float> c) {
  const float one = 1;
  qor_blas_sgemm("N", "N", &m, &n, &k, &one, a.at, &a.ld, b.at, &b.ld, &beta, c.at, &c.ld);
}

// The position of a bad argument, or 0.
inline int64_t bad_argument(int64_t nl, int64_t nr, int64_t sqre, int64_t k, int64_t ldq, int64_t ldu, int64_t ldu2,
    int64_t ldvt, int64_t ldvt2) {
  // The size and the leading dimensions are tested before the arguments that n and m are made
  // from. With nl = 0, nr = 3, sqre = 0 and k = 5, n is 4 and the answer is 4, not 1.
  const int64_t n = nl + nr + 1, m = n + sqre;
  if (k < 1 || k > n) return 4;
  if (ldq < k) return 7;
  if (ldu < n) return 10;
  if (ldu2 < n) return 12;
  if (ldvt < m) return 14;
  if (ldvt2 < m) return 16;
  return nl < 1 ? 1 : nr < 1 ? 2 : sqre != 0 && sqre != 1 ? 3 : 0;
}

// The halves have n rows and m columns together. Rows and columns count from 0, groups from 1 as their members do in q.
template<class R>
int64_t merge(int64_t nl, int64_t nr, int64_t sqre, int64_t k, R* d, stored_matrix<R> q, const R* pole,
    stored_matrix<R> u, stored_matrix<const R> u2, stored_matrix<R> vt, stored_matrix<R> vt2, const int64_t* idxc,
    const int64_t* ctot, R* z) {
  const int64_t n = nl + nr + 1, m = n + sqre;
  if (k == 1) {
    *d = std::abs(*z);
    copy(m, vt2.at, vt2.ld, vt.at, vt.ld);
    for (int64_t i = 0; i < n; ++i) u(i, 0) = *z > 0 ? u2(i, 0) : -u2(i, 0);
    return 0;
  }
  // The first column of q keeps z as it came: z is scaled and then rebuilt from a square root,
  // which needs the old signs.
  std::copy_n(z, k, q.at);
  // The scaling leaves rho^2 z z' as it was: (3, 4) becomes (0.6, 0.8) with rho = 5, and 25 * 0.36
  // is again 9.
  const R rho = nrm2(k, z, 1);
  rescale(rho, R(1), k, 1, z, k);
  // Root j leaves pole - sigma in column j of u and pole + sigma in column j of vt. The steps
  // below depend on both.
  for (int64_t j = 0; j < k; ++j)
    if (!secular_root(k, j + 1, pole, z, &u(0, j), rho * rho, d + j, &vt(0, j))) return 1;

  // The vector to which these roots belong exactly: only with it the singular vectors are orthogonal.
  for (int64_t i = 0; i < k; ++i) {
    // z(i)^2 is the product of pole(i)^2 - sigma(j)^2 over all roots, divided by that of pole(i)^2
    // - pole(j)^2 over the other poles. Dividing factor by factor keeps the product from growing
    // or shrinking too far; the last root has no partner. Two equal poles would divide by zero.
    R product = u(i, k - 1) * vt(i, k - 1);
    for (int64_t j = 0; j < k - 1; ++j) {
      const R other = pole[j < i ? j : j + 1];
      product *= u(i, j) * vt(i, j) / (pole[i] - other) / (other + pole[i]);
    }
    z[i] = sign(std::sqrt(std::abs(product)), q(i, 0));
  }

  const auto row = [&](int64_t j) { return j == 0 ? 0 : idxc[j] - 1; };
  // With above = 2, below = 1 and both = 1, the groups in q start at 1, 3 and 4; place 0 belongs
  // to the row that joins the halves.
  const int64_t above = ctot[0], below = ctot[1], both = ctot[2], second = 1 + above, third = second + below;
  for (int64_t i = 0; i < k; ++i) {
    for (int64_t j = 0; j < k; ++j) {
      // vt must come first, as it uses the differences in u that the next line overwrites.
      vt(j, i) = z[j] / u(j, i) / vt(j, i);
      u(j, i) = j == 0 ? -1 : pole[j] * vt(j, i);
    }
    const R length = nrm2(k, &u(0, i), 1);
    for (int64_t j = 0; j < k; ++j) q(j, i) = u(row(j), i) / length;
  }
  if (k == 2) multiply(n, k, k, u2, q, 0, u);
  else {
    if (above > 0) multiply(nl, k, above, u2.from(0, 1), q.from(1, 0), 0, u);
    // Adds to the product before it, or overwrites u when there was none.
    if (both > 0) multiply(nl, k, both, u2.from(0, third), q.from(third, 0), above > 0, u);
    if (above <= 0 && both <= 0)
      for (int64_t j = 0; j < k; ++j) std::copy_n(&u2(0, j), nl, &u(0, j));
    copy(k, q.at, q.ld, &u(nl, 0), u.ld);
    multiply(nr, k, below + both, u2.from(nl + 1, second), q.from(second, 0), 0, u.from(nl + 1, 0));
  }

  // The right vectors go into the rows of q, so that q can stand to the left of vt2.
  for (int64_t i = 0; i < k; ++i) {
    const R length = nrm2(k, &vt(0, i), 1);
    for (int64_t j = 0; j < k; ++j) q(i, j) = vt(row(j), i) / length;
  }
  if (k == 2) return multiply(k, m, k, q, vt2, 0, vt), 0;
  multiply(k, nl + 1, second, q, vt2, 0, vt);
  if (third < vt2.ld) multiply(k, nl + 1, both, q.from(0, third), vt2.from(third, 0), 1, vt);
  if (above > 0) {  // the first row stands beside the groups of the lower half
    // This overwrites the last column of the upper group, and the next line its row in vt2. Both
    // were needed by the products for the left columns, which therefore have to come first.
    std::copy_n(q.at, k, &q(0, above));
    copy(m - nl - 1, &vt2(0, nl + 1), vt2.ld, &vt2(above, nl + 1), vt2.ld);
  }
  multiply(k, nr + sqre, 1 + below + both, q.from(0, above), vt2.from(above, nl + 1), 0, vt.from(0, nl + 1));
  return 0;
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

// lasd4 reports 1 when the root isn't found. lasd3 reports the negative position of a bad
// argument, and otherwise what merge returns: 0, or 1 if some root failed.
#define MERGE(p, R, name)                                                                                              \
  void qor_lapack_ps_ry4_##p##lasd4(const int64_t* n, const int64_t* i, const R* d, const R* z, R* delta,              \
      const R* rho, R* sigma, R* work, int64_t* info) {                                                                \
    *info = !lapack::secular_root(*n, *i, d, z, delta, *rho, sigma, work);                                             \
  }                                                                                                                    \
  void qor_lapack_ps_ry4_##p##lasd3(const int64_t* nl, const int64_t* nr, const int64_t* sqre, const int64_t* k, R* d, \
      R* q, const int64_t* ldq, R* dsigma, R* u, const int64_t* ldu, const R* u2, const int64_t* ldu2, R* vt,          \
      const int64_t* ldvt, R* vt2, const int64_t* ldvt2, const int64_t* idxc, const int64_t* ctot, R* z,               \
      int64_t* info) {                                                                                                 \
    const int64_t bad = lapack::bad_argument(*nl, *nr, *sqre, *k, *ldq, *ldu, *ldu2, *ldvt, *ldvt2);                   \
    if (bad) *info = -bad, qor_serv_xerbla(name, &bad, 6);                                                             \
    else                                                                                                               \
      *info = lapack::merge<R>(*nl, *nr, *sqre, *k, d, {q, *ldq}, dsigma, {u, *ldu}, {u2, *ldu2}, {vt, *ldvt},         \
          {vt2, *ldvt2}, idxc, ctot, z);                                                                               \
  }
MERGE(s, float, "SLASD3") MERGE(d, double, "DLASD3")

}  // namespace qor
