// Integer products that the core shares among its threads, with the published arguments.
//
//   const int64_t m = 1, n = 1, k = 2;
//   const float one = 1, zero = 0;
//   const int16_t a[] = {1, 2}, b[] = {3, 4}, no_offset = 0;
//   const int32_t co = 5;
//   int32_t c[1];
//   qor::qor_blas_gemm_s16s16s32(
//       "N", "N", "F", &m, &n, &k, &one, a, &m, &no_offset, b, &k, &no_offset, &zero, c, &m, &co);
//   // C := alpha (op(A) + ao) (op(B) + bo) + beta C + co
#pragma once
#include "qor_blas_integer.h"

namespace qor {

#define QOR_DECLARE(name, A, B) QOR_EXPORT void qor_blas_gemm_##name(QOR_INTEGER_GEMM_ARGUMENTS(A, B));
QOR_FOR_INTEGERS(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
