// Kernels for matrices in skyline storage. Segment i holds row i of a lower triangle, or column i of an upper one,
// from its first entry to the diagonal; `begin` has m + 1 positions, of which only the differences count. Flags are
// true unless 0, and complex values are never conjugated.
//
//   const int64_t yes = 1, m = 2, begin[] = {1, 2, 4};  // L: (2 0) above (1 1)
//   const double values[] = {2, 1, 1};
//   double x[] = {2, 3};
//   qor::qor_spblas_ry4_dskysvk(&yes, nullptr, &yes, &yes, &m, values, begin, x);  // L y = x, y in place of x: {1, 2}
#pragma once
#include "qor_types.h"

namespace qor {

// C := C + alpha op(A) B, with A the triangle itself (gk), the triangle minus its transpose (kk), or symmetric (sk).
// The diagonal of gk and sk counts if nonunit says so; nothing is added for a unit one. Last, the solution of
// op(A) y = x replaces x.
#define SKYLINE(p, T, head, Int)                                                                                       \
  QOR_EXPORT void head##p##skymmgk(const Int* notrans, const void* unused, const Int* m, const Int* n,                 \
      const Int* lower, const Int* nonunit, const T* alpha, const T* values, const Int* begin, const T* b,             \
      const Int* ldb, T* c, const Int* ldc);                                                                           \
  QOR_EXPORT void head##p##skymmkk(const Int* notrans, const void* unused, const Int* m, const Int* n,                 \
      const Int* lower, const T* alpha, const T* values, const Int* begin, const T* b, const Int* ldb, T* c,           \
      const Int* ldc);                                                                                                 \
  QOR_EXPORT void head##p##skymmsk(const void* unused, const Int* m, const Int* n, const Int* nonunit, const T* alpha, \
      const T* values, const Int* begin, const T* b, const Int* ldb, T* c, const Int* ldc);                            \
  QOR_EXPORT void head##p##skysvk(const Int* notrans, const void* unused, const Int* lower, const Int* nonunit,        \
      const Int* m, const T* values, const Int* begin, T* x);
#define DECLARE(p, T) SKYLINE(p, T, qor_spblas_ry4_, int64_t) SKYLINE(p, T, qor_spblas_lp64_ry4_, int32_t)
FOR_ALL(DECLARE)
#undef DECLARE
#undef SKYLINE

}  // namespace qor
