// The core's kernels by the pair of conditions at both ends of their direction.
#pragma once
#include "solver.h"

namespace qor::pde {

using kernel_choice = kernel[7];                     // side_pair::number(); null for pairs that don't exist

// Declared only: a type other than double and float doesn't compile.
template<class R> struct kernels;
// The place in the list is the number of the pair: 0 to 3 for Dirichlet and Neumann combinations,
// 6 for periodic. Places 4 and 5 stay null, which run_kernels tests before it calls. A change in
// side_pair::number() has to be followed here.
#define CHOICE(name) name##_dd, name##_dn, name##_nd, name##_nn, nullptr, nullptr, name##_pp
#define KERNELS_OF(p, R)                                                           \
  static constexpr kernel_choice ft_2d{CHOICE(qor_pdepl_##p##_ft_2d)};             \
  static constexpr kernel_choice inv_ft_2d{CHOICE(qor_pdepl_##p##_inv_ft_2d)};     \
  static constexpr kernel_choice lu_2d{CHOICE(qor_pdepl_##p##_lu_2d)};             \
  static constexpr kernel_choice ft_3d_x{CHOICE(qor_pdepl_##p##_ft_3d_x)};         \
  static constexpr kernel_choice inv_ft_3d_x{CHOICE(qor_pdepl_##p##_inv_ft_3d_x)}; \
  static constexpr kernel_choice ft_3d_y{CHOICE(qor_pdepl_##p##_ft_3d_y)};         \
  static constexpr kernel_choice inv_ft_3d_y{CHOICE(qor_pdepl_##p##_inv_ft_3d_y)}; \
  static constexpr kernel_choice lu_3d{CHOICE(qor_pdepl_##p##_lu_3d)};             \
  static constexpr kernel lu_sphere = qor_pdepl_##p##_lu_sph_2d_pp, lu_between_latitudes = qor_pdepl_##p##_lu_sph_2d_dd;
template<> struct kernels<double> {
  KERNELS_OF(d, double)
};
// Only float has the transforms in z and the systems with uneven steps, so steps_of can be
// instantiated for uneven boxes in single precision alone.
template<> struct kernels<float> {
  KERNELS_OF(s, float)
  static constexpr kernel_choice ft_3d_z{CHOICE(qor_pdepl_s_ft_3d_z)};
  static constexpr kernel_choice inv_ft_3d_z{CHOICE(qor_pdepl_s_inv_ft_3d_z)};
  static constexpr kernel_choice lu_nonuniform_3d{CHOICE(qor_pdepl_s_lu_nonuniform_3d)};
};
#undef KERNELS_OF
#undef CHOICE

}  // namespace qor::pde
