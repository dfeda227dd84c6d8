// Transposition, copy and addition of matrices: b := alpha op(a), c := alpha op(a) + beta op(b).
//
//   const double a[] = {1, 2, 3, 4, 5, 6};  // by rows: (1 2 3) above (4 5 6)
//   double b[6];
//   qor::qor_trans_ry4_qor_domatcopy('R', 'T', 2, 3, 10, a, 3, b, 2);  // b := alpha a' = {10, 40, 20, 50, 30, 60}
//
// Letters, in either case: ordering R (by rows) or C (by columns); trans N, T, R (conjugated) or C (both). A call with
// another letter does nothing, but for two orderings: omatadd takes any but C for R, and imatcopy reads none for a
// square (lda = ldb) that it transposes unconjugated, or that has no gaps. Sizes and distances count elements.
#pragma once
#include "qor_core.h"

namespace qor {

// One part of the transposition of a square in place: all parts together transpose its whole 64-byte blocks.
template<class T> using trans_square_part = void (*)(uint64_t n, T* ab, uint64_t lda, int32_t part, int32_t parts);

#define QOR_TRANS_IN_PLACE(T) \
  char ordering, char trans, uint64_t rows, uint64_t cols, scalar<T> alpha, T *ab, uint64_t lda, uint64_t ldb
#define QOR_TRANS_SOURCE(T) \
  char ordering, char trans, uint64_t rows, uint64_t cols, scalar<T> alpha, const T *a, uint64_t lda
// A step is the distance between neighbours in a line, a stride that between the matrices of a batch.
#define QOR_TRANS_STEPS(T) QOR_TRANS_SOURCE(T), uint64_t stepa, T *b, uint64_t ldb, uint64_t stepb
#define QOR_TRANS_BATCH(T) \
  QOR_TRANS_SOURCE(T), uint64_t stridea, T *b, uint64_t ldb, uint64_t strideb, uint64_t batch_size
#define QOR_TRANS_IN_PLACE_BATCH(T) QOR_TRANS_IN_PLACE(T), uint64_t stride, uint64_t batch_size
#define QOR_TRANS_SUM(T)                                                                                            \
  char ordering, char transa, char transb, uint64_t rows, uint64_t cols, scalar<T> alpha, const T *a, uint64_t lda, \
      scalar<T> beta, const T *b, uint64_t ldb, T *c, uint64_t ldc

#define QOR_DECLARE(p, T)                                                                     \
  QOR_EXPORT void qor_trans_ry4_qor_##p##imatcopy(QOR_TRANS_IN_PLACE(T));                     \
  QOR_EXPORT void qor_trans_ry4_qor_##p##imatcopy_batch_strided(QOR_TRANS_IN_PLACE_BATCH(T)); \
  QOR_EXPORT void qor_trans_ry4_qor_##p##omatcopy(QOR_TRANS_SOURCE(T), T* b, uint64_t ldb);   \
  QOR_EXPORT void qor_trans_ry4_qor_##p##omatcopy2(QOR_TRANS_STEPS(T));                       \
  QOR_EXPORT void qor_trans_ry4_qor_##p##omatcopy2_seq(QOR_TRANS_STEPS(T));                   \
  QOR_EXPORT void qor_trans_ry4_qor_##p##omatcopy_batch_strided(QOR_TRANS_BATCH(T));          \
  QOR_EXPORT void qor_trans_ry4_qor_##p##omatadd(QOR_TRANS_SUM(T));
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE

// The core's drivers, which share an operation among threads. Letters come as the caller gave them. The
// last one transposes a square with the given parts, and by itself the edge that they leave; 0: it did nothing.
// clang-format off
#define QOR_TRANS_DRIVERS(SERVICE, p, T)                                                      \
  SERVICE(void, qor_trans_qor_##p##omatcopy2_par, (QOR_TRANS_STEPS(T)))                       \
  SERVICE(void, qor_trans_qor_##p##omatcopy_batch_strided_par, (QOR_TRANS_BATCH(T)))          \
  SERVICE(void, qor_trans_qor_##p##imatcopy_batch_strided_par, (QOR_TRANS_IN_PLACE_BATCH(T))) \
  SERVICE(int32_t, qor_trans_qor_##p##imatcopy_square_t_par, (uint64_t n, T* ab, uint64_t lda, trans_square_part<T> body))
// clang-format on
#define QOR_TRANS_CORE_SERVICES(SERVICE) \
  QOR_TRANS_DRIVERS(SERVICE, s, float)   \
  QOR_TRANS_DRIVERS(SERVICE, d, double) QOR_TRANS_DRIVERS(SERVICE, c, cfloat) QOR_TRANS_DRIVERS(SERVICE, z, cdouble)
QOR_TRANS_CORE_SERVICES(QOR_CORE_SERVICE)

}  // namespace qor
