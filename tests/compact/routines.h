// The four precisions of each routine under one name, and what all their tests go through.
#pragma once
#include "qor_blas_compact.h"
#include "support/compact_group.h"

namespace qor::test {

// Maps an element type to its six entry points, so that a test written once for T reaches the
// right routine at compile time. multiply and solve are the single-threaded reference against
// which multiply_all and solve_all are compared.
template<class T> struct compact_routines;
#define ROUTINES(p, T, R)                                               \
  template<> struct compact_routines<T> {                               \
    static constexpr auto pack = qor_blas_ry4_x##p##gepack_compact;     \
    static constexpr auto unpack = qor_blas_ry4_x##p##geunpack_compact; \
    static constexpr auto multiply = qor_blas_ry4_x##p##gemm_compact;   \
    static constexpr auto solve = qor_blas_ry4_x##p##trsm_compact;      \
    static constexpr auto multiply_all = qor_blas_##p##gemm_compact;    \
    static constexpr auto solve_all = qor_blas_##p##trsm_compact;       \
  };
QOR_FOR_ALL_COMPACT(ROUTINES)
#undef ROUTINES

template<class T> class Compact : public testing::Test {};
using precisions = testing::Types<float, double, cfloat, cdouble>;
// Each TYPED_TEST of this suite runs once per type, so its body must compile for real and complex
// numbers alike.
TYPED_TEST_SUITE(Compact, precisions);

}  // namespace qor::test
