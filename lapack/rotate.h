// Rotations of two rows or columns.
#pragma once
#include "numeric/complex.h"

namespace qor::lapack {

// work(step), a constant for neighbours.
template<class Work> inline QOR_INLINE void with_step(int64_t step, const Work& work) {
  step == 1 ? work(std::integral_constant<int64_t, 1>{}) : work(step);
}

// (x, y) := (c' x + s' y, c y - s x). Real factors scale complex elements.
template<class T, class Factor> void rotate(int64_t n, T* x, T* y, int64_t step, Factor c, Factor s) {
  with_step(step, [=](auto step) {
    for (int64_t k = 0; k < n; ++k) {
      const T old = x[k * step], other = y[k * step];
      x[k * step] = conj(c) * old + conj(s) * other;
      y[k * step] = c * other - s * old;
    }
  });
}

}  // namespace qor::lapack
