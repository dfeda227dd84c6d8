// Defines the names that a header lists. What a name does stands beside the list, as CALL_name: in words of its
// parameters, T and Int are its types.
#pragma once
#include "sparse_matrix.h"

namespace qor::sparse {

using type_s = float;
using type_d = double;
using type_c = cfloat;
using type_z = cdouble;
using index_i4 = int32_t;
using index_i8 = int64_t;

}  // namespace qor::sparse

#define DEFINE_WITH(result, p, name, w, parameters, ...)  \
  result qor_sparse_##p##_##name##_##w##_ry4 parameters { \
    using namespace sparse;                               \
    using T [[maybe_unused]] = type_##p;                  \
    using Int [[maybe_unused]] = index_##w;               \
    __VA_ARGS__;                                          \
  }
#define DEFINE(result, p, name, w, parameters) DEFINE_WITH(result, p, name, w, parameters, return CALL_##name)
// For algorithms without a status: 0.
#define DEFINE_DONE(result, p, name, w, parameters) \
  DEFINE_WITH(result, p, name, w, parameters, CALL_##name; return result())
// The same for all types.
#define DEFINE_ROUTINE(result, name, w, parameters) \
  result qor_sparse_##name##_##w##_ry4 parameters { \
    using namespace sparse;                         \
    return CALL_##name;                             \
  }
