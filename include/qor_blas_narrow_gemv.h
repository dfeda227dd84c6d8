// Products of a matrix and a vector of short numbers.
//
//   const int64_t m = 1, n = 2, inc = 1;
//   const float one = 1, zero = 0;
//   const uint16_t a[] = {0x3f80, 0x4000}, x[] = {0x4000, 0x4000};  // (1 2) and (2 2)
//   float y[1];
//   qor::qor_blas_ry4_xgemv_bf16bf16f32("N", &m, &n, &one, a, &m, x, &inc, &zero, y, &inc);  // y = {6}
#pragma once
#include "qor_types.h"

namespace qor {

// y := alpha op(A) x + beta y in single precision; A and x hold the upper
// halves of such numbers. Everything by address.
QOR_EXPORT void qor_blas_ry4_xgemv_bf16bf16f32(const char* trans, const int64_t* m, const int64_t* n,
    const float* alpha, const uint16_t* a, const int64_t* lda, const uint16_t* x, const int64_t* incx,
    const float* beta, float* y, const int64_t* incy);

// y_i := alpha (row i of A) x + beta y_i for m rows of n neighbouring bytes. One operand is signed, the other is not:
// matrix_unsigned tells which. Products are added in pairs that saturate at 16 bits. y_i is y[i * incy], whatever the
// sign of incy. Null: not read.
QOR_EXPORT void qor_blas_ry4_xgemv_s8u8s32(const void*, const void*, const int64_t* m, const int64_t* n,
    const float* alpha, const void* a, const int64_t* lda, const void*, const void* x, const void*, const void*,
    const float* beta, int32_t* y, const int64_t* incy, const void*, int64_t matrix_unsigned);

}  // namespace qor
