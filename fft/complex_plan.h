// Complex transforms whose length has small prime factors: one pass over the data for each radix, every pass from one
// array to another, in natural order. Loops run over neighbouring elements, so that plain passes keep up with the
// caches even for a million elements.
#pragma once
#include <cstdint>

#include "fft/direction.h"
#include "numeric/complex.h"

namespace qor::fft {

template<class T> struct complex_plan {
  static constexpr int most_passes = 32;
  int32_t length, passes;
  int16_t radix[most_passes];
  bool adjacent;                  // the tables serve run_adjacent, else run
  const T* twiddles;              // for each pass but the last: (radix - 1) for each of its groups
  const double* factors;          // cosines and sines for the radices that have no kernel of their own

  // Chooses the radices for elements so far apart. False when the length has a prime factor above `largest_prime`.
  bool factor(int64_t n, int largest_prime, int64_t stride = 1);
  int64_t table_bytes() const;    // to be filled before the first transform
  void fill_tables(void* at, T* buffer, bool for_adjacent = false);  // the buffer is only used meanwhile

  // Backwards is forwards over the reversed input. In may equal out; the buffer is as long.
  void run(const T* in, T* out, T* buffer, direction way) const;

  // `count` vectors side by side: element k of vector j stands at [k * stride + j]. In may equal out, with equal
  // strides.
  void run_adjacent(
      const T* in, int64_t in_stride, T* out, int64_t out_stride, int64_t count, T* buffer, direction way) const;
  int64_t buffer_length(int64_t count) const;

private:
  template<class Last>
  void run_passes(
      const T* in, int64_t in_stride, int64_t count, T* even, T* odd, direction way, const Last& last) const;
};

}  // namespace qor::fft
