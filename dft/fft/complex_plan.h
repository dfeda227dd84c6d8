// Complex transforms whose length has small prime factors: one pass over the data for each radix, every pass from one
// array to another, in natural order. Loops run over neighbouring elements, so that plain passes keep up with the
// caches even for a million elements.
#pragma once
#include <cstdint>

#include "numeric/complex.h"

namespace qor {

template<class T> struct complex_plan {
  static constexpr int most_passes = 32;
  int32_t length, passes;
  int16_t radix[most_passes];
  const T* twiddles;              // for each pass but the last: (radix - 1) for each of its groups
  const double* factors;          // cosines and sines for the radices that have no kernel of their own

  // Chooses the radices. False when the length has a prime factor above `largest_prime`.
  bool factor(int64_t n, int largest_prime);
  int64_t table_bytes() const;    // to be filled before the first transform
  void fill_tables(void* at, T* buffer);       // the buffer is only used meanwhile

  // Backwards is forwards over the reversed input. In may equal out; the buffer is as long.
  void run(const T* in, T* out, T* buffer, bool inverse) const;
};

}  // namespace qor
