// Operations on groups of small matrices of one size, stored compactly: packs of neighbours, in which the same element
// of all matrices lies side by side, so that one instruction serves several matrices.
//
//   // (1 2) times (1 1)' and (10 20) times (1 1)', side by side
//   const double a[] = {1, 10, 2, 20}, b[] = {1, 1, 1, 1};
//   double c[qor::compact_size<double>(181, 1, 1, 2)];
//   qor::qor_blas_dgemm_compact(102, 111, 111, 1, 1, 2, 1, a, 1, b, 2, 0, c, 1, 181, 2);  // c = {3, 30}
//
// A pack holds W matrices; W scalars fill 16, 32 or 64 bytes for the formats 181, 182 and 183. An element is W scalars,
// one a matrix; a complex one W real parts and then W imaginary parts. Elements lie by columns (layout 102) or by rows
// (101) with a leading dimension of their own, that of the group; pack follows pack without a gap. compact_size tells
// what to reserve.
//
// Codes: transposition 111 none, 112 transposed, 113 conjugated too; side 141 left, 142 right; uplo 121 upper, 122
// lower; diag 131 stored, 132 ones. Nobody checks them: that is the core's part.
#pragma once
#include "qor_types.h"

namespace qor {

// X(letter, type, type of its parts) for each precision.
// clang-format off
#define QOR_FOR_ALL_COMPACT(X) X(s, float, float) X(d, double, double) X(c, cfloat, float) X(z, cdouble, double)
// clang-format on

template<class T> inline constexpr int64_t compact_parts = 1;  // scalars in an element of one matrix
template<class R> inline constexpr int64_t compact_parts<complex_value<R>> = 2;

// How many matrices of type T a pack holds; 0 for an unknown format.
template<class T> constexpr int64_t compact_width(int32_t format) {
  return format < 181 || format > 183 ? 0 : (16 << (format - 181)) * compact_parts<T> / int64_t(sizeof(T));
}
// Scalars that a group of nm matrices takes, whose columns (or rows, in layout 101) lie ld elements apart.
template<class T> constexpr int64_t compact_size(int32_t format, int64_t ld, int64_t columns, int64_t nm) {
  const int64_t known = compact_width<T>(format), width = known ? known : 1;
  return (nm + width - 1) / width * width * ld * columns * compact_parts<T>;
}

// op(A), op(B) and C have m x k, k x n and m x n elements.
#define QOR_GEMM_COMPACT(T, R)                                                                                  \
  int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, scalar<T> alpha, const R *a, \
      int64_t lda, const R *b, int64_t ldb, scalar<T> beta, R *c, int64_t ldc, int32_t format, int64_t nm
// B has m x n elements, A as many rows and columns as its side asks for.
#define QOR_TRSM_COMPACT(T, R)                                                                                     \
  int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m, int64_t n, scalar<T> alpha, \
      const R *a, int64_t lda, R *b, int64_t ldb, int32_t format, int64_t nm

// Between nm matrices of the caller, each m x n, and a group. The places that are left in a last pack take identity
// matrices. An unknown format moves nothing.
//
// Products, C := alpha op(A) op(B) + beta C, and solves, op(A) X = alpha B or X op(A) = alpha B with X in place of B,
// compute whole packs only: who wants the last matrices of a group rounds nm up. In an unknown format every matrix is a
// pack. Nothing is scaled on the way: complex divisors whose squares leave the range of the format give zeros,
// infinities or NaN.
#define QOR_DECLARE(p, T, R)                                                                                          \
  QOR_EXPORT void qor_blas_ry4_x##p##gepack_compact(int32_t layout, int64_t m, int64_t n, const T* const* a,          \
      int64_t lda, R* ap, int64_t ldap, int32_t format, int64_t nm);                                                  \
  QOR_EXPORT void qor_blas_ry4_x##p##geunpack_compact(int32_t layout, int64_t m, int64_t n, T* const* a, int64_t lda, \
      const R* ap, int64_t ldap, int32_t format, int64_t nm);                                                         \
  QOR_EXPORT void qor_blas_ry4_x##p##gemm_compact(QOR_GEMM_COMPACT(T, R));                                            \
  QOR_EXPORT void qor_blas_ry4_x##p##trsm_compact(QOR_TRSM_COMPACT(T, R));
QOR_FOR_ALL_COMPACT(QOR_DECLARE)
#undef QOR_DECLARE

// The core's own entries share the packs among its threads, the last one included.
#define QOR_DECLARE(p, T, R)                                          \
  QOR_EXPORT void qor_blas_##p##gemm_compact(QOR_GEMM_COMPACT(T, R)); \
  QOR_EXPORT void qor_blas_##p##trsm_compact(QOR_TRSM_COMPACT(T, R));
QOR_FOR_ALL_COMPACT(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
