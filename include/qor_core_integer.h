// Integer products that the core shares among its threads, with the published arguments.
#pragma once
#include "qor_blas_integer.h"

namespace qor {

#define DECLARE(name, A, B) QOR_EXPORT void qor_blas_gemm_##name(INTEGER_GEMM_ARGUMENTS(A, B));
FOR_INTEGERS(DECLARE)
#undef DECLARE

}  // namespace qor
