// Short real transforms: 2, 4, 8 and 16 are straight sequences that round as the codelets do, longer ones grids of
// compile-time size. Their columns are real: neighbours share a register, and only half of their bins, the rows of the
// second step, are transformed further. Twice as fast as complex grids.
#pragma once
#include "numeric/complex.h"

namespace qor::fft {

// Bins 0 < k < n/2 stand at bins[k]; `ends` are the real ones, X_0 and, of an even length, X_(n/2). All is read before
// anything is written.
template<class T> struct real_grid {
  using R = real_of<T>;
  T (*forward)(const R* in, T* bins);  // returns the ends; null for lengths that have no grid
  void (*inverse)(T ends, const T* bins, R* out);  // unnormalised; may be null on its own
};
template<class T> real_grid<T> find_real_grid(int64_t n);

// Grids of these lengths alone, from a file of their own.
template<class T, int Shortest, int Longest> real_grid<T> find_real_grid_between(int64_t n);

}  // namespace qor::fft
