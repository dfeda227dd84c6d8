// Kernels that treat each pair of elements alone, against their formulas applied one element at a time:
// every increment, zero included, and every length around the vector loops.
#include "qor_blas_level1.h"
#include "support/stored_vector.h"

namespace qor {
namespace {

using test::stored_vector;

struct place {                                       // which of the promised formulas holds here
  // last_of_odd depends on n and k alone, whatever the increments, so a formula that means the
  // leftover of a contiguous loop must test contiguous too, as the one for axpy does.
  bool contiguous, last_of_odd;
};

// kernel(n, x, incx, y, incy) must do what formula(x_k, y_k, place) does for k = 0 to n-1 in turn.
template<class T, class Kernel, class Formula>
void check(const std::string& name, const Kernel& kernel, const Formula& formula) {
  test::inputs in;
  // With an increment of 0 every k names the same element, so the order of the steps shows: a copy
  // with incy = 0 must leave the last x in y.
  const struct {
    int64_t x, y;
  } increments[] = {{1, 1}, {-1, -1}, {2, 2}, {1, -1}, {2, 3}, {-2, 1}, {1, 0}, {0, 1}, {0, 0}};
  for (const auto [incx, incy] : increments)
    for (int64_t n = -1; n <= 40; ++n) {
      // The copies are taken before the kernel runs, so both sides start from the same numbers.
      // For n = -1 and 0 the formula makes no step, and the kernel must then change nothing.
      stored_vector<T> x(in, n, incx), y(in, n, incy, 2), x_want(x), y_want(y);
      kernel(&n, x.x, &incx, y.x, &incy);
      const bool contiguous = incx == 1 && incy == 1;
      for (int64_t k = 0; k < n; ++k) formula(x_want[k], y_want[k], place{contiguous, n % 2 == 1 && k == n - 1});
      // Whole storages are compared, so a stray write between strided elements shows, and so does
      // a change to an x that the kernel may only read.
      ASSERT_TRUE(test::same(x.storage, x_want.storage))
          << name << " x, n = " << n << ", increments " << incx << ' ' << incy;
      ASSERT_TRUE(test::same(y.storage, y_want.storage))
          << name << " y, n = " << n << ", increments " << incx << ' ' << incy;
    }
}

// The order in which complex kernels add: ((c + re re') - im im', (c + re im') + im re').
template<class T> T plus_each_product(T sum, T a, T x) {
  // The brackets matter because every addition rounds. With a float sum of 1 and both products
  // 2^-24, adding one and then subtracting the other gives 1 - 2^-24; taking their difference
  // first would give 1.
  if constexpr (is_complex<T>) return {(sum.re + a.re * x.re) - a.im * x.im, (sum.im + a.re * x.im) + a.im * x.re};
  else return sum + a * x;
}

template<class T> T axpby_formula(T a, T x, T b, T y, bool contiguous) {
  if constexpr (is_complex<T>) {
    // A zero b leaves y out altogether, so a NaN in y cannot reach the result. This holds for
    // every stride and is therefore tested first.
    if (is_zero(b)) return a * x;
    // Strided elements start from the first product of b and take its second one last, with both
    // products of a in between.
    if (!contiguous)
      return {((b.re * y.re + a.re * x.re) - a.im * x.im) - b.im * y.im,
          ((b.re * y.im + a.re * x.im) + a.im * x.re) + b.im * y.re};
    // Contiguous singles form a * x in full, then add the products of b one at a time. Contiguous
    // doubles fall through to the last line, which forms both full products before adding them.
    if constexpr (std::is_same_v<T, cfloat>)
      return {((a.re * x.re - a.im * x.im) + b.re * y.re) - b.im * y.im,
          ((a.re * x.im + a.im * x.re) + b.re * y.im) + b.im * y.re};
  }
  return is_zero(b) ? a * x : a * x + b * y;
}

template<class T> constexpr T unit() {
  if constexpr (is_complex<T>) return {1, 0};
  else return 1;
}

// p is pasted into the kernel names and quoted for the messages. In axpy, contiguous cfloat
// vectors of odd length end with a whole product: for n = 5, elements 0 to 3 add part by part and
// element 4 is y + a * x. The factors zero and one are tried beside random ones because a kernel
// may treat them apart, yet must still give what the formula gives. scal works on y only, so check
// also proves that x stays as it was.
#define CHECK_UPDATES(p, T)                                                                                       \
  {                                                                                                               \
    const T a = in.next<T>(), b = in.next<T>(), zero{}, one = unit<T>();                                          \
    check<T>(                                                                                                     \
        #p "axpy",                                                                                                \
        [&](auto n, auto x, auto incx, auto y, auto incy) { qor_blas_ry4_x##p##axpy(n, &a, x, incx, y, incy); },  \
        [&](T& x, T& y, place at) {                                                                               \
          const bool product_first = std::is_same_v<T, cfloat> && at.contiguous && at.last_of_odd;                \
          y = product_first ? y + a * x : plus_each_product(y, a, x);                                             \
        });                                                                                                       \
    for (const T beta : {b, zero, one})                                                                           \
      check<T>(                                                                                                   \
          #p "axpby",                                                                                             \
          [&](auto n, auto x, auto incx, auto y, auto incy) {                                                     \
            qor_blas_ry4_x##p##axpby(n, &a, x, incx, &beta, y, incy);                                             \
          },                                                                                                      \
          [&](T& x, T& y, place at) { y = axpby_formula(a, x, beta, y, at.contiguous); });                        \
    for (const T alpha : {a, zero, one})                                                                          \
      check<T>(                                                                                                   \
          #p "scal", [&](auto n, auto, auto, auto y, auto incy) { qor_blas_ry4_x##p##scal(n, &alpha, y, incy); }, \
          [&](T&, T& y, place) { y = alpha * y; });                                                               \
    check<T>(#p "copy", qor_blas_ry4_x##p##copy, [](T& x, T& y, place) { y = x; });                               \
    check<T>(#p "swap", qor_blas_ry4_x##p##swap, [](T& x, T& y, place) { std::swap(x, y); });                     \
  }

TEST(Elementwise, FollowsTheFormulas) {
  test::inputs in(7);
  // The macro body draws its factors from a local called in, which must therefore be declared
  // above under that name.
  QOR_FOR_ALL(CHECK_UPDATES)
  const float half = 0.5f;
  check<cfloat>(
      "csscal", [&](auto n, auto, auto, auto y, auto incy) { qor_blas_ry4_xcsscal(n, &half, y, incy); },
      [&](cfloat&, cfloat& y, place) { y = half * y; });
  // Unlike the half above, a third has no exact binary value, so these products really round.
  const double third = 1 / 3.;
  check<cdouble>(
      "zdscal", [&](auto n, auto, auto, auto y, auto incy) { qor_blas_ry4_xzdscal(n, &third, y, incy); },
      [&](cdouble&, cdouble& y, place) { y = third * y; });
}

// Where the imaginary parts add their second and third products is not the same in both precisions.
template<class R> void rotate(complex_value<R>& x, complex_value<R>& y, R c, complex_value<R> s) {
  // Both results need the old x and y, and x is overwritten first.
  const complex_value<R> u = x, v = y;
  const bool single = std::is_same_v<R, float>;
  x = {(c * u.re + s.re * v.re) - s.im * v.im,
      single ? (c * u.im + s.im * v.re) + s.re * v.im : (c * u.im + s.re * v.im) + s.im * v.re};
  y = {(c * v.re - s.re * u.re) - s.im * u.im,
      single ? (c * v.im + s.im * u.re) - s.re * u.im : (c * v.im - s.re * u.im) + s.im * u.re};
}

// Chosen when the sine is real, for real and complex vectors alike; a complex sine selects the
// overload above.
template<class T> void rotate(T& x, T& y, real_of<T> c, real_of<T> s) {
  const T old = x;
  x = c * x + s * y;
  y = c * y - s * old;
}

template<class T, class S, class Kernel> void check_rotation(const char* name, const Kernel& kernel) {
  test::inputs in(8);
  // c and s are drawn independently, so c * c + s * s need not be 1: the kernels apply whatever
  // factors they get.
  const auto c = in.next<real_of<T>>();
  const auto s = in.next<S>();
  check<T>(
      name, [&](auto n, auto x, auto incx, auto y, auto incy) { kernel(n, x, incx, y, incy, &c, &s); },
      [&](T& x, T& y, place) { rotate(x, y, c, s); });
}

TEST(Elementwise, Rotates) {
  check_rotation<float, float>("srot", qor_blas_ry4_xsrot);
  check_rotation<double, double>("drot", qor_blas_ry4_xdrot);
  check_rotation<cfloat, float>("csrot", qor_blas_ry4_xcsrot);
  check_rotation<cdouble, double>("zdrot", qor_blas_ry4_xzdrot);
  check_rotation<cfloat, cfloat>("crot", qor_blas_ry4_xcrot);
  check_rotation<cdouble, cdouble>("zrot", qor_blas_ry4_xzrot);
}

// What the flag does not call for is NaN: it must not be read.
template<class R, class Kernel> void check_modified(const Kernel& kernel) {
  const R nan = test::not_a_number<R>(), a = R(0.3), b = R(-0.7), c = R(1.1), d = R(0.9);
  // param holds the flag, then h11, h21, h12, h22. Flag 0 implies a diagonal of 1, and flag 1
  // implies h12 = 1 and h21 = -1, so that y becomes d * y - x. Any negative flag but -2 takes all
  // four entries, and a NaN flag counts as 1.
  const struct {
    R param[5], h11, h21, h12, h22;
  } cases[] = {{{-2, nan, nan, nan, nan}, 1, 0, 0, 1}, {{-1, a, b, c, d}, a, b, c, d},
      {{R(-0.5), a, b, c, d}, a, b, c, d}, {{0, nan, b, c, nan}, 1, b, c, 1}, {{1, a, nan, nan, d}, a, -1, 1, d},
      {{nan, a, nan, nan, d}, a, -1, 1, d}};
  for (const auto& h : cases)
    check<R>(
        "rotm", [&](auto n, auto x, auto incx, auto y, auto incy) { kernel(n, x, incx, y, incy, h.param); },
        [&](R& x, R& y, place) {
          const R old = x;
          x = h.h11 * x + h.h12 * y;
          y = h.h21 * old + h.h22 * y;
        });
}
TEST(Elementwise, AppliesModifiedRotations) {
  check_modified<float>(qor_blas_ry4_xsrotm);
  check_modified<double>(qor_blas_ry4_xdrotm);
}

// Values that end a call early, or spare a look at a vector, where it shows: NaN and infinity.
TEST(Elementwise, SpecialFactorsSpareTheVectors) {
  const double nan = NAN, zero = -0., one = 1, half = 0.5;
  const int64_t n = 3, inc = 1;
  double x[3] = {nan, INFINITY, 1}, y[3] = {1, 2, nan};
  // A zero factor, even a negative one, must spare x: multiplying would put NaN into y[0] and
  // y[1], as 0 times infinity is NaN too. y[2] is NaN from the start and tells nothing.
  qor_blas_ry4_xdaxpy(&n, &zero, x, &inc, y, &inc);
  qor_blas_ry4_xdaxpby(&n, &zero, x, &inc, &one, y, &inc);
  EXPECT_TRUE(y[0] == 1 && y[1] == 2);
  // With beta zero the old y must not count, so the NaN in y[2] gives way to 0.5 * 1.
  qor_blas_ry4_xdaxpby(&n, &half, x, &inc, &zero, y, &inc);
  EXPECT_TRUE(std::isnan(y[0]) && y[1] == INFINITY && y[2] == 0.5);
  // scal has no such shortcut: infinity times -0 must become NaN and 1 times -0 must become -0, so
  // filling the vector with zeros would fail.
  qor_blas_ry4_xdscal(&n, &zero, x, &inc);
  EXPECT_TRUE(std::isnan(x[1]) && x[2] == 0 && std::signbit(x[2]));
  const int64_t none = 0;
  // For n = 0 the factors are null as well as the vectors, so n must be looked at before any
  // factor is read.
  qor_blas_ry4_xdaxpy(&none, nullptr, nullptr, &inc, nullptr, &inc);
  qor_blas_ry4_xzrot(&none, nullptr, &inc, nullptr, &inc, nullptr, nullptr);
}

TEST(Elementwise, VectorsMayStandAnywhere) {
  const int64_t n = 50, inc = 1;
  test::inputs in;
  const float alpha = in.next<float>();
  const auto x = in.vector<float>(n), y = in.vector<float>(n);
  auto want = y;
  qor_blas_ry4_xsaxpy(&n, &alpha, x.data(), &inc, want.data(), &inc);
  // 402 bytes hold two vectors of 200 bytes from offsets 1 and 201, so both start at odd
  // addresses.
  std::vector<char> storage(2 * n * sizeof(float) + 2);
  char *odd_x = storage.data() + 1, *odd_y = odd_x + n * sizeof(float);
  std::memcpy(odd_x, x.data(), n * sizeof(float)), std::memcpy(odd_y, y.data(), n * sizeof(float));
  qor_blas_ry4_xsaxpy(&n, &alpha, reinterpret_cast<float*>(odd_x), &inc, reinterpret_cast<float*>(odd_y), &inc);
  EXPECT_EQ(std::memcmp(odd_y, want.data(), n * sizeof(float)), 0);

  double squares = 0;                                // such a vector is added up in one running sum
  // Steps of 4 bytes from an odd address never reach a multiple of 16, so no aligned round can
  // begin. Each square is exact in double, as 24 bits squared need at most 48.
  for (const float v : x) squares += double(v) * v;
  EXPECT_EQ(qor_blas_ry4_xsnrm2(&n, reinterpret_cast<float*>(odd_x), &inc), float(std::sqrt(squares)));
}

TEST(Elementwise, CopiesEveryBitAtAnySize) {
  for (const int64_t n : {5, 5 << 20}) {
    // The source starts at index 1 and the target at index 2, so the two differ in alignment. The
    // sevens at copied[1] and copied[n + 2] frame the target and must survive.
    std::vector<uint32_t> bits(n + 1);
    for (int64_t k = 0; k <= n; ++k) bits[k] = 0x7F800001u + uint32_t(k) * 977u;        // signalling NaNs among them
    std::vector<uint32_t> copied(n + 3, 7);
    const int64_t inc = 1;
    qor_blas_ry4_xscopy(
        &n, reinterpret_cast<float*>(bits.data() + 1), &inc, reinterpret_cast<float*>(copied.data() + 2), &inc);
    // Compared as integers, since a NaN never equals itself as a float.
    EXPECT_TRUE(std::equal(bits.begin() + 1, bits.end(), copied.begin() + 2));
    EXPECT_TRUE(copied[1] == 7 && copied[n + 2] == 7);
  }
}

}  // namespace
}  // namespace qor
