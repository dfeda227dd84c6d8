// What tests of triangular products and solutions share: the routines by type.
#pragma once
#include "qor_blas_triangular.h"
#include "support/values.h"

namespace qor::test {

template<class T> struct routines;
#define ROUTINES(p, T)                                                                    \
  template<> struct routines<T> {                                                         \
    static constexpr auto trmm = qor_blas_ry4_x##p##trmm, trsm = qor_blas_ry4_x##p##trsm; \
  };
QOR_FOR_ALL(ROUTINES)
#undef ROUTINES
using all_types = ::testing::Types<float, double, cfloat, cdouble>;

}  // namespace qor::test
