// The exact transform, summed in long double, and a measure of how far from it a computed one is.
#pragma once
#include "support/values.h"

namespace qor::test {

using wide = complex_value<long double>;

inline wide unit(int64_t k, int64_t n) {
  const long double angle =
      2 * 3.14159265358979323846264338327950288L * static_cast<long double>(k) / static_cast<long double>(n);
  return {std::cos(angle), std::sin(angle)};
}

// Bins of the exact transform: all of a short one, some of a long one.
template<class T> std::vector<std::pair<int64_t, wide>> exact_bins(const std::vector<T>& x, int sign) {
  const int64_t n = int64_t(x.size());
  std::vector<wide> roots(n);
  for (int64_t k = 0; k < n; ++k) roots[k] = unit(k, n);
  std::vector<std::pair<int64_t, wide>> bins;
  for (int64_t k = 0; k < n; k += n <= 300 ? 1 : n / 7 + 1) {
    wide sum{};
    for (int64_t j = 0, at = 0; j < n; ++j, at = (at + k) % n)
      sum += wide{x[j].re, x[j].im} * wide{roots[at].re, sign * roots[at].im};
    bins.push_back({k, sum});
  }
  return bins;
}

// Root mean square of the errors, relative to the largest result, in units of the last place and of log2 n.
class error_meter {
public:
  template<class T> void add(T got, wide want) {
    squares += std::pow(got.re - want.re, 2) + std::pow(got.im - want.im, 2), ++count;
    largest = std::max(largest, std::hypot(want.re, want.im));
  }
  double reading(double epsilon, int64_t n) const {
    return double(std::sqrt(squares / count) / largest) / epsilon / std::log2(double(n) + 1);
  }

private:
  long double squares = 0, largest = 1e-30L;
  int64_t count = 0;
};

}  // namespace qor::test
