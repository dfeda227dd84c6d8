// The two small secular equations that the merge step of a divide-and-conquer SVD asks for.
#include "qor_core_lapack.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace qor {
namespace {

// In x = sigma^2 - d(k)^2 the equation is a quadratic. With the pole k that is nearer to the root both differences keep
// their digits.
template<class R> void two_pole_root(int64_t i, const R* d, const R* z, R* delta, R rho, R* sigma, R* work) {
  const R gap = (d[1] - d[0]) * (d[1] + d[0]), p = rho * z[0] * z[0], q = rho * z[1] * z[1];
  const bool left = i == 1 && gap + 2 * (q - p) > 0;
  R x;
  if (left) x = 2 * p * gap / (gap + p + q + std::hypot(gap - p + q, 2 * rho * z[0] * z[1]));
  else {
    const R a = p + q - gap, root = std::hypot(a, 2 * std::sqrt(q * gap));  // x^2 = a x + q gap
    const bool above = i == 2;
    if (above == (a > 0)) x = (a + (above ? root : -root)) / 2;
    else x = 2 * q * gap / ((above ? root : -root) - a);
  }
  const int k = left ? 0 : 1;
  const R tau = x / (d[k] + std::sqrt(d[k] * d[k] + x));
  *sigma = d[k] + tau;
  for (int j = 0; j < 2; ++j) delta[j] = d[j] - d[k] - tau, work[j] = d[j] + d[k] + tau;
}

// Newton's steps on w + x * sum of zz(j)/(dd(j) (dd(j) - x)), kept inside a bracket: the same function as the plain
// sum, but exact about x = 0, where the caller stands.
template<class R> bool three_pole_root(bool right, const R* dd, const R* zz, R w, R* eta) {
  constexpr R eps = std::numeric_limits<R>::epsilon();
  R lower = w < 0 ? 0 : dd[right ? 1 : 0], upper = w < 0 ? dd[right ? 2 : 1] : 0, x = 0;
  for (int step = 0; step < 400; ++step) {
    R f = w, slope = 0, size = std::abs(w);
    for (int j = 0; j < 3; ++j) {
      const R distance = dd[j] - x, term = zz[j] / distance * (x / dd[j]);
      f += term, size += std::abs(term), slope += zz[j] / distance / distance;
    }
    *eta = x;
    if (std::abs(f) <= eps * size) return true;
    (f < 0 ? lower : upper) = x;
    R next = x - f / slope;
    if (!(next > lower && next < upper)) next = lower + (upper - lower) / 2;
    if (!(next > lower && next < upper)) return f == f;  // neighbours: no number lies between them
    x = next;
  }
  return false;
}

}  // namespace

#define SECULAR(p, R)                                                                                                 \
  void qor_lapack_##p##lasd5(const int64_t* i, const R* d, const R* z, R* delta, const R* rho, R* sigma, R* work) {   \
    two_pole_root(*i, d, z, delta, *rho, sigma, work);                                                                \
  }                                                                                                                   \
  void qor_lapack_##p##laed6(                                                                                         \
      const int64_t*, const int64_t* orgati, const R*, const R* dd, const R* zz, const R* w, R* eta, int64_t* info) { \
    *info = !three_pole_root(*orgati != 0, dd, zz, *w, eta);                                                          \
  }
QOR_FOR_REAL(SECULAR)

}  // namespace qor
