// Kernels that treat each pair of elements alone, against their formulas applied one element at a time:
// every increment, zero included, and every length around the vector loops.
#include "qor_blas_level1.h"
#include "stored_vector.h"

namespace qor {
namespace {

using test::stored_vector;

struct place {                                       // which of the promised formulas holds here
  bool close, last_of_odd;
};

// kernel(n, x, incx, y, incy) must do what formula(x_k, y_k, place) does for k = 0 to n-1 in turn.
template<class T, class Kernel, class Formula> void check(const std::string& name, const Kernel& kernel, const Formula& formula) {
  test::inputs in;
  const struct { int64_t x, y; } increments[] = {{1, 1}, {-1, -1}, {2, 2}, {1, -1}, {2, 3}, {-2, 1}, {1, 0}, {0, 1}, {0, 0}};
  for (const auto [incx, incy] : increments)
    for (int64_t n = -1; n <= 40; ++n) {
      stored_vector<T> x(in, n, incx), y(in, n, incy, 2), x_want(x), y_want(y);
      kernel(&n, x.x, &incx, y.x, &incy);
      const bool close = incx == 1 && incy == 1;
      for (int64_t k = 0; k < n; ++k) formula(x_want[k], y_want[k], place{close, n % 2 == 1 && k == n - 1});
      ASSERT_TRUE(test::same(x.storage, x_want.storage)) << name << " x, n = " << n << ", increments " << incx << ' ' << incy;
      ASSERT_TRUE(test::same(y.storage, y_want.storage)) << name << " y, n = " << n << ", increments " << incx << ' ' << incy;
    }
}

// The order in which complex kernels add: ((c + re re') - im im', (c + re im') + im re').
template<class T> T plus_each_product(T sum, T a, T x) {
  if constexpr (is_complex<T>) return {(sum.re + a.re * x.re) - a.im * x.im, (sum.im + a.re * x.im) + a.im * x.re};
  else return sum + a * x;
}

template<class T> T axpby_formula(T a, T x, T b, T y, bool close) {
  if constexpr (is_complex<T>) {
    if (is_zero(b)) return a * x;
    if (!close) return {((b.re * y.re + a.re * x.re) - a.im * x.im) - b.im * y.im, ((b.re * y.im + a.re * x.im) + a.im * x.re) + b.im * y.re};
    if constexpr (std::is_same_v<T, cfloat>)
      return {((a.re * x.re - a.im * x.im) + b.re * y.re) - b.im * y.im, ((a.re * x.im + a.im * x.re) + b.re * y.im) + b.im * y.re};
  }
  return is_zero(b) ? a * x : a * x + b * y;
}

template<class T> constexpr T unit() {
  if constexpr (is_complex<T>) return {1, 0};
  else return 1;
}

#define CHECK_UPDATES(p, T)                                                                                                \
  {                                                                                                                        \
    const T a = in.next<T>(), b = in.next<T>(), zero{}, one = unit<T>();                                                   \
    check<T>(#p "axpy", [&](auto n, auto x, auto incx, auto y, auto incy) { qor_blas_ry4_x##p##axpy(n, &a, x, incx, y, incy); }, \
             [&](T& x, T& y, place at) {                                                                                   \
               const bool product_first = std::is_same_v<T, cfloat> && at.close && at.last_of_odd;                         \
               y = product_first ? y + a * x : plus_each_product(y, a, x);                                                 \
             });                                                                                                           \
    for (const T beta : {b, zero, one})                                                                                    \
      check<T>(#p "axpby", [&](auto n, auto x, auto incx, auto y, auto incy) { qor_blas_ry4_x##p##axpby(n, &a, x, incx, &beta, y, incy); }, \
               [&](T& x, T& y, place at) { y = axpby_formula(a, x, beta, y, at.close); });                                 \
    for (const T alpha : {a, zero, one})                                                                                   \
      check<T>(#p "scal", [&](auto n, auto, auto, auto y, auto incy) { qor_blas_ry4_x##p##scal(n, &alpha, y, incy); },     \
               [&](T&, T& y, place) { y = alpha * y; });                                                                   \
    check<T>(#p "copy", qor_blas_ry4_x##p##copy, [](T& x, T& y, place) { y = x; });                                        \
    check<T>(#p "swap", qor_blas_ry4_x##p##swap, [](T& x, T& y, place) { std::swap(x, y); });                              \
  }

TEST(Elementwise, FollowsTheFormulas) {
  test::inputs in(7);
  FOR_ALL(CHECK_UPDATES)
  const float half = 0.5f;
  check<cfloat>("csscal", [&](auto n, auto, auto, auto y, auto incy) { qor_blas_ry4_xcsscal(n, &half, y, incy); },
                [&](cfloat&, cfloat& y, place) { y = half * y; });
  const double third = 1 / 3.;
  check<cdouble>("zdscal", [&](auto n, auto, auto, auto y, auto incy) { qor_blas_ry4_xzdscal(n, &third, y, incy); },
                 [&](cdouble&, cdouble& y, place) { y = third * y; });
}

}  // namespace
}  // namespace qor
