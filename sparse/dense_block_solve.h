// Triangles of dense blocks of a fixed order, column by column: a solved element leaves those still to come at once, so
// that registers work on many rows and no row's order changes.
#pragma once
#include "numeric/registers.h"

namespace qor::sparse {

template<int N, bool Lower, class T>
inline void solve_dense_block(const T* block, const T* rhs, T* x, const T* inv_diag) {
  T solution[N];
  std::copy_n(rhs, N, solution);
#pragma GCC unroll 8
  for (int step = 0; step < N; ++step) {
    const int c = Lower ? step : N - 1 - step;
    const T solved = solution[c] = solution[c] * inv_diag[c];
#pragma GCC unroll 8
    for (int r = Lower ? c + 1 : 0; r < (Lower ? N : c); ++r) solution[r] = solution[r] - block[c * N + r] * solved;
  }
  std::copy_n(solution, N, x);
}
template<int N, class T> void solve_lower_block(const T* block, const T* rhs, T* x, const T* inv_diag) {
  solve_dense_block<N, true>(block, rhs, x, inv_diag);
}
template<int N, class T> void solve_upper_block(const T* block, const T* rhs, T* x, const T* inv_diag) {
  solve_dense_block<N, false>(block, rhs, x, inv_diag);
}

}  // namespace qor::sparse
