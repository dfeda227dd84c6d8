// Sparse vectors: every kernel against its definition, one value after another, with positions that repeat.
#include "qor_blas_level1.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using enum join;
using enum leftover;

// One random set of arguments for a sparse kernel. y is three longer than x and the positions are
// drawn from 1 to nz + 3, so they may repeat, and at least three elements of y go unnamed, where a
// stray write would show. Positions count from 1, as the kernels take them; at() takes the 1 off
// again, so that index 4 means y[3].
template<class T> struct operands {
  T alpha;
  std::vector<T> x, y;
  std::vector<int64_t> index;
  operands(test::inputs& in, int64_t nz)
      : alpha(in.next<T>()), x(in.vector<T>(nz)), y(in.vector<T>(nz + 3)), index(nz) {
    for (int64_t& i : index) i = in.integer(1, nz + 3);
  }
  T& at(int64_t k) { return y[index[k] - 1]; }
};

// kernel(nz, operands) must leave x and y as step(x_k, y_(k)) does for each value in turn.
template<class T, class Kernel, class Step> void check(const char* name, const Kernel& kernel, const Step& step) {
  test::inputs in;
  // At nz = 0 no step runs, so the kernel must leave both vectors as they were drawn.
  for (int64_t nz = 0; nz < 20; ++nz) {
    operands<T> got(in, nz), want = got;
    kernel(&nz, got);
    // The rising order of k matters as soon as a position repeats. With index {2, 2}, gthrz must
    // give x = {old y_2, 0}, because the first step has cleared the element; sctr must leave the
    // second value there, and axpyi must add both products.
    for (int64_t k = 0; k < nz; ++k) step(want.alpha, want.x[k], want.at(k));
    ASSERT_TRUE(test::same(got.x, want.x)) << name << " x, nz = " << nz;
    ASSERT_TRUE(test::same(got.y, want.y)) << name << " y, nz = " << nz;
  }
}

// The gathering kernels take y before x, the others x before y, while the steps get alpha, x and y
// in one fixed order. Swapping the pointers in a call would compile, since both have the same
// type.
#define CHECK_UPDATES(p, T)                                                                                      \
  check<T>(                                                                                                      \
      #p "axpyi",                                                                                                \
      [](auto nz, auto& v) { qor_blas_ry4_##p##axpyi(nz, &v.alpha, v.x.data(), v.index.data(), v.y.data()); },   \
      [](T a, T& x, T& y) { y = y + a * x; });                                                                   \
  check<T>(                                                                                                      \
      #p "gthr", [](auto nz, auto& v) { qor_blas_ry4_##p##gthr(nz, v.y.data(), v.x.data(), v.index.data()); },   \
      [](T, T& x, T& y) { x = y; });                                                                             \
  check<T>(                                                                                                      \
      #p "gthrz", [](auto nz, auto& v) { qor_blas_ry4_##p##gthrz(nz, v.y.data(), v.x.data(), v.index.data()); }, \
      [](T, T& x, T& y) { x = y, y = T{}; });                                                                    \
  check<T>(                                                                                                      \
      #p "sctr", [](auto nz, auto& v) { qor_blas_ry4_##p##sctr(nz, v.x.data(), v.index.data(), v.y.data()); },   \
      [](T, T& x, T& y) { y = x; });

// The operands hold one scalar, so it serves as both cosine and sine; the kernel must apply the
// formula without expecting c * c + s * s = 1. The old x is kept in u because y still needs it
// after x has changed.
#define CHECK_ROTATION(p, T)                                                                    \
  check<T>(                                                                                     \
      #p "roti",                                                                                \
      [](auto nz, auto& v) {                                                                    \
        qor_blas_ry4_##p##roti(nz, v.x.data(), v.index.data(), v.y.data(), &v.alpha, &v.alpha); \
      },                                                                                        \
      [](T c, T& x, T& y) {                                                                     \
        const T u = x;                                                                          \
        x = u * c + c * y, y = y * c - u * c;                                                   \
      });

TEST(SparseVectors, UpdateInTurn) {
  QOR_FOR_ALL(CHECK_UPDATES)
  QOR_FOR_REAL(CHECK_ROTATION)
}

TEST(SparseVectors, NothingToDoLeavesNaNsAlone) {
  // Zero times infinity is NaN, so a kernel that went through with the multiplication would spoil
  // y. The zeros are negative, in whole or in part, to show that either sign counts as nothing to
  // do.
  const int64_t nz = 2, index[2] = {1, 2};
  const double zero = -0., one = 1;
  const cdouble none{0, -0.};
  double x[2] = {INFINITY, NAN}, y[2] = {1, 2};
  cdouble u[2] = {{INFINITY, 0}, {0, NAN}}, v[2] = {{1, 0}, {2, 0}};
  qor_blas_ry4_daxpyi(&nz, &zero, x, index, y);
  qor_blas_ry4_droti(&nz, x, index, y, &one, &zero);
  qor_blas_ry4_zaxpyi(&nz, &none, u, index, v);
  // A comparison with NaN is false, so one poisoned element fails the test. For the same reason
  // x[1], which is NaN from the start, can't be compared here.
  EXPECT_TRUE(y[0] == 1 && y[1] == 2 && x[0] == INFINITY && v[0].re == 1 && v[1].re == 2);
}

template<class T, class Kernel>
void check_dot(const char* name, sum_order order, bool conjugate, const Kernel& kernel) {
  test::inputs in;
  for (int64_t nz = 0; nz < 40; ++nz) {
    operands<T> v(in, nz);
    // Rounding depends on how a sum is grouped, so the expected value is added in the order named
    // by the caller and compared without tolerance. Conjugation applies to x, not to y.
    const T want =
        test::naive_sum<T>(order, nz, [&](int64_t k) { return (conjugate ? conj(v.x[k]) : v.x[k]) * v.at(k); });
    ASSERT_TRUE(test::same(kernel(&nz, v.x.data(), v.index.data(), v.y.data()), want)) << name << ", nz = " << nz;
  }
}
// Complex kernels return their result through a leading pointer; this wraps them to be called like
// the real ones. The result starts as NaN, so a kernel that wrote nothing, at nz = 0 for instance,
// would fail.
#define COMPLEX_KERNEL(name, T)         \
  [](auto... a) {                       \
    T result = test::not_a_number<T>(); \
    qor_blas_ry4_##name(&result, a...); \
    return result;                      \
  }

TEST(SparseVectors, DotProductsAddInTheirOrder) {
  check_dot<float>("sdoti", {4, 2, 8, pairs, halves}, false, qor_blas_ry4_sdoti);
  check_dot<double>("ddoti", {2, 4, 8}, false, qor_blas_ry4_ddoti);
  // Both single complex products share one order. The double ones below don't, so changing one of
  // those says nothing about the other.
  check_dot<cfloat>("cdotci", {2, 1, 8, pairs, pairs, second_round}, true, COMPLEX_KERNEL(cdotci, cfloat));
  check_dot<cfloat>("cdotui", {2, 1, 8, pairs, pairs, second_round}, false, COMPLEX_KERNEL(cdotui, cfloat));
  check_dot<cdouble>("zdotci", {2, 1, 4}, true, COMPLEX_KERNEL(zdotci, cdouble));
  check_dot<cdouble>("zdotui", {4, 1, 4, pairs, in_order}, false, COMPLEX_KERNEL(zdotui, cdouble));
}

}  // namespace
}  // namespace qor
