// What every domain's tests share: seeded inputs, a wider precision for references, bit comparison that
// says where it differs, and arrays whose surroundings are watched.
#pragma once
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <iomanip>
#include <limits>
#include <random>
#include <vector>

#include "numeric/complex.h"

namespace qor::test {

// Gives the tests reproducible random inputs, and comparisons that return a gtest result with the
// differing values in its message. Results that must agree exactly go through the bitwise
// comparison, whose scalar and vector forms end in the pointer form; results with rounding errors
// are widened and held against a bound. The templates branch on whether the type is complex and
// then work on its two parts. The input generator has state, so the order of draws decides which
// values a test sees.
template<class T> struct wider_type;
template<> struct wider_type<float> {
  using type = double;
};
template<> struct wider_type<double> {
  using type = long double;
};
template<class R> struct wider_type<complex_value<R>> {
  using type = complex_value<typename wider_type<R>::type>;
};
template<class T> using wider = typename wider_type<T>::type;

template<class T> wider<T> widen(T x) {
  if constexpr (is_complex<T>) return {x.re, x.im};
  else return x;
}

// |x| as max norm; enough for error bounds.
template<class T> auto magnitude(T x) { return std::max(std::abs(real(x)), std::abs(imag(x))); }

// For a complex type this is the epsilon of one of its parts.
template<class T> inline constexpr double epsilon = std::numeric_limits<real_of<T>>::epsilon();

template<class T> T not_a_number() {
  const auto nan = std::numeric_limits<real_of<T>>::quiet_NaN();
  if constexpr (is_complex<T>) return {nan, nan};
  else return nan;
}

class inputs {                                       // values in [-1, 1), the same in every run
public:
  explicit inputs(unsigned seed = 1) : engine(seed) {}
  template<class T> T next() {
    std::uniform_real_distribution<double> range(-1, 1);
    if constexpr (is_complex<T>) {
      // The real part is drawn first, in a statement of its own, which fixes the order of the two
      // draws.
      const auto re = real_of<T>(range(engine));
      return {re, real_of<T>(range(engine))};
    } else return T(range(engine));
  }
  template<class T> std::vector<T> vector(int64_t n) {
    std::vector<T> v(n);
    for (T& x : v) x = next<T>();
    return v;
  }
  // Both ends are included.
  int64_t integer(int64_t from, int64_t to) { return std::uniform_int_distribution<int64_t>(from, to)(engine); }

private:
  std::mt19937_64 engine;
};

// Same bits; any NaN equals any other.
template<class T> bool same_bits(T a, T b) {
  // Comparing bytes tells -0.0 from 0.0, which == would not. NaN is the one value unequal to
  // itself, so payloads and signs of NaN don't count.
  if constexpr (is_complex<T>) return same_bits(a.re, b.re) && same_bits(a.im, b.im);
  else return std::memcmp(&a, &b, sizeof a) == 0 || (a != a && b != b);
}

template<class T> std::string written(T x) {
  std::ostringstream out;
  // Hexadecimal digits show a float exactly, so values that differ in the last place also print
  // differently.
  out << std::hexfloat;
  if constexpr (is_complex<T>) out << '(' << x.re << ", " << x.im << ')';
  else out << x;
  return out.str();
}

template<class T>::testing::AssertionResult same(const T* got, const T* want, int64_t n) {
  for (int64_t i = 0; i < n; ++i)
    if (!same_bits(got[i], want[i]))
      return ::testing::AssertionFailure()
             << "element " << i << " of " << n << ": got " << written(got[i]) << ", want " << written(want[i]);
  return ::testing::AssertionSuccess();
}
template<class T>::testing::AssertionResult same(const std::vector<T>& got, const std::vector<T>& want) {
  // The pointer form takes one length for both arrays, so unequal sizes have to be caught here.
  if (got.size() != want.size())
    return ::testing::AssertionFailure() << "sizes " << got.size() << " and " << want.size();
  return same(got.data(), want.data(), int64_t(got.size()));
}
template<class T>::testing::AssertionResult same(T got, T want) { return same(&got, &want, 1); }

// |got - want| <= bound, want in the wider precision.
template<class T>::testing::AssertionResult near(T got, wider<T> want, double bound) {
  // The subtraction is done in the wider type, so the result under test isn't rounded again before
  // it is measured.
  const auto error = magnitude(widen(got) - want);
  if (error <= bound) return ::testing::AssertionSuccess();
  return ::testing::AssertionFailure() << "got " << written(got) << ", want " << written(want) << ", error "
                                       << double(error) << " over " << bound;
}

}  // namespace qor::test
