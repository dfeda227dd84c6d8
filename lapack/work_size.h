// Sizes of work arrays, which LAPACK returns as real numbers.
#pragma once
#include <cmath>
#include <cstdint>

namespace qor::lapack {

// The least value of R not below n, at most the largest one below 2^63: whoever reads it back allocates enough.
template<class R> R work_size(int64_t n) {
  const R largest = std::nextafter(R(0x1p63), R(0)), nearest = R(n);
  if (nearest > largest) return largest;
  return int64_t(nearest) < n ? std::nextafter(nearest, largest) : nearest;
}

}  // namespace qor::lapack
