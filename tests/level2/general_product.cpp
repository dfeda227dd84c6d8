// GEMV, GBMV and GEM2V against plain loops that add in the same order, bit for bit, and against wider precision.
#include "oracle.h"
#include "qor_blas_level2.h"

namespace qor {
namespace {
using namespace test;

template<class T> using gemv_function = decltype(+[](const char*, const int64_t*, const int64_t*, const T*, const T*, const int64_t*, const T*,
                                                     const int64_t*, const T*, T*, const int64_t*) {});
#define FUNCTION(p, T) constexpr gemv_function<T> gemv_of(T) { return qor_blas_ry4_x##p##gemv; }
FOR_ALL(FUNCTION)
#undef FUNCTION

template<class T> T term(transposition op, T a, T x) { return (op == transposition::conjugated ? conj(a) : a) * x; }

// alpha times the sum of column j and rows first .. end-1 of x; GEMV forms it before it adds it to y.
template<class T> T scaled_dot(transposition op, const matrix<T>& a, int64_t j, int64_t first, int64_t end, T alpha, stored_vector<T>& x) {
  if constexpr (std::is_same_v<T, double>) {
    double even = 0, odd = 0;
    for (int64_t i = first; i < end; ++i) ((i - first) % 2 ? odd : even) += a(i, j) * x[i];
    return alpha * even + alpha * odd;
  } else {
    // Four real sums; single precision keeps even and odd rows apart.
    using R = real_of<T>;
    const int lanes = std::is_same_v<R, float> ? 2 : 1;
    R rr[2] = {}, ir[2] = {}, ri[2] = {}, ii[2] = {};
    for (int64_t i = first; i < end; ++i) {
      const int l = int((i - first) % lanes);
      const T p = a(i, j), q = x[i];
      rr[l] += p.re * q.re, ir[l] += p.im * q.re, ri[l] += p.re * q.im, ii[l] += p.im * q.im;
    }
    T part[2];
    for (int l = 0; l < 2; ++l) part[l] = op == transposition::transposed ? T{rr[l] - ii[l], ir[l] + ri[l]} : T{rr[l] + ii[l], ri[l] - ir[l]};
    return alpha * (lanes == 2 ? part[0] + part[1] : part[0]);
  }
}

template<class T> void expect_gemv(transposition op, const matrix<T>& a, T alpha, stored_vector<T> x, T beta, stored_vector<T> y,
                                   const stored_vector<T>& got) {
  const bool unit = x.inc == 1 && y.inc == 1;
  for (int64_t k = 0; k < y.n; ++k) {
    if (is_zero(beta)) y[k] = T{};
    else if (!is_one(beta)) y[k] = y[k] * beta;
  }
  if (op == transposition::none) {
    for (int64_t i = 0; i < a.m; ++i) {
      if constexpr (std::is_same_v<T, cdouble>) {
        // Products with the real and the imaginary parts of x are summed apart in groups of 4, 2 and 1 columns.
        for (int64_t j = 0, size; j < a.n; j += size) {
          size = a.n - j >= 4 ? 4 : a.n - j >= 2 ? 2 : 1;
          T p, q;
          for (int64_t c = j; c < j + size; ++c) {
            const T t = x[c] * alpha, e = a(i, c), by_re{e.re * t.re, e.im * t.re}, by_im{-e.im * t.im, e.re * t.im};
            p = c == j ? by_re : p + by_re, q = c == j ? by_im : q + by_im;
          }
          y[i] = size == 4 ? p + (q + y[i]) : (p + y[i]) + q;
        }
      } else
        for (int64_t j = 0; j < a.n; ++j) y[i] = y[i] + a(i, j) * (x[j] * alpha);
    }
  } else
    for (int64_t j = 0; j < a.n; ++j) {
      if constexpr (std::is_same_v<T, float>) {
        const int64_t beside = j - a.n / 4 * 4;
        const auto& order = beside < 0 ? among_four : y.inc == 1 && beside == 1 ? second_of_pair : by_itself;
        const float dot = naive_sum<float>(order.s, a.m - 1, [&](int64_t k) { return a(k + 1, j) * x[k + 1]; }, a(0, j) * x[0]);
        y[j] = dot * alpha + y[j];
      } else if (unit) y[j] = scaled_dot(op, a, j, 0, a.m, alpha, x) + y[j];
      else
        for (int64_t row = 0; row < a.m; row += 1000) y[j] = scaled_dot(op, a, j, row, std::min(a.m, row + 1000), alpha, x) + y[j];
    }
  EXPECT_TRUE(same(got.storage, y.storage)) << "op " << int(op) << ", " << a.m << " x " << a.n << ", increments " << x.inc << ", " << y.inc;
}

template<class T> void check_gemv(inputs& in, int64_t m, int64_t n, int64_t incx, int64_t incy, T alpha, T beta) {
  const matrix<T> a(in, m, n);
  const storage where = storage::general(m, n, m + 1 + (n & 1));
  const std::vector<T> array = where.array(a);
  for (const char letter : {'N', 'n', 'T', 't', 'C', 'x'}) {
    const transposition op = same_letter(letter, 'N') ? transposition::none
                             : same_letter(letter, 'T') || !is_complex<T> ? transposition::transposed : transposition::conjugated;
    const bool none = op == transposition::none;
    stored_vector<T> x(in, none ? n : m, incx), y(in, none ? m : n, incy);
    if (is_zero(beta))
      for (int64_t k = 0; k < y.n; ++k) y[k] = not_a_number<T>();
    stored_vector<T> got = y;
    gemv_of(T{})(&letter, &m, &n, &alpha, array.data(), &where.lda, x.x, &incx, &beta, got.x, &incy);
    expect_gemv(op, a, alpha, x, beta, y, got);
    if (is_one(beta))
      for (int64_t k = 0; k < y.n; ++k) {
        wide_sum<T> want;
        for (int64_t l = 0; l < x.n; ++l) want.add(none ? a(k, l) : op == transposition::conjugated ? conj(a(l, k)) : a(l, k), x[l]);
        EXPECT_TRUE(near(got[k], want.value * widen(alpha) + widen(y[k]), want.bound(alpha, x.n)));
      }
  }
}

template<class T> class GeneralProduct : public ::testing::Test {};
using precisions = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(GeneralProduct, precisions);

TYPED_TEST(GeneralProduct, FullAddsInItsOrder) {
  using T = TypeParam;
  inputs in;
  for (int64_t m = 1; m <= 40; ++m)
    for (const int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 11, 13, 16, 27, 40})
      for (const int64_t incx : increments)
        for (const int64_t incy : increments)
          if ((m + n + incx + incy) % 3 == 0 || (incx == 1 && incy == 1)) check_gemv<T>(in, m, n, incx, incy, in.next<T>(), m % 3 ? T{1} : m % 2 ? T{} : in.next<T>());
  for (const int64_t m : {999, 1000, 1001, 2500})
    for (const int64_t inc : increments) check_gemv<T>(in, m, 5, inc, inc, in.next<T>(), T{1}), check_gemv<T>(in, 5, m, inc, 1, in.next<T>(), T{});
}

}  // namespace
}  // namespace qor
