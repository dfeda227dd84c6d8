// LAPACK_KERNEL(name) declares name<T>, the exported kernel of that name for the precision T; LAPACK_REAL_KERNEL for a
// name that only real precisions have.
#pragma once
#include "numeric/complex.h"

// Picks an exported function by element type through a constant that a lambda computes for each
// type: getrf_small<double> is qor_lapack_ps_ry4_dgetrf_small. `if constexpr` is needed because
// the branches return pointers of different types.
#define LAPACK_KERNEL(name)                                                              \
  template<class T>                                                                      \
  const auto name = [] {                                                                 \
    if constexpr (std::is_same_v<T, float>) return qor_lapack_ps_ry4_s##name;            \
    else if constexpr (std::is_same_v<T, double>) return qor_lapack_ps_ry4_d##name;      \
    else if constexpr (std::is_same_v<T, qor::cfloat>) return qor_lapack_ps_ry4_c##name; \
    else return qor_lapack_ps_ry4_z##name;                                               \
  }();
// Branches not taken still have their names looked up, so a kernel without c and z functions needs
// this shorter list.
#define LAPACK_REAL_KERNEL(name)                                              \
  template<class R>                                                           \
  const auto name = [] {                                                      \
    if constexpr (std::is_same_v<R, float>) return qor_lapack_ps_ry4_s##name; \
    else return qor_lapack_ps_ry4_d##name;                                    \
  }();
