// Plane rotations and reflectors applied to matrices and vectors, and the merge of two halves of a singular value
// problem. Everything is passed by address; matrices stand by columns.
//
//   const int64_t n = 1, inc = 1;
//   const double c[] = {0.6}, s[] = {0.8};
//   double x[] = {5}, y[] = {0};
//   qor::qor_lapack_ps_ry4_dlartv(&n, x, &inc, y, &inc, c, s, &inc);  // (x, y) := (c x + s y, c y - s x) = (3, -4)
#pragma once
#include "qor_types.h"

namespace qor {

// lasr_l..: m - 1 rotations of the rows of A from the left. Rotation k turns rows k and k + 1 (v), 1 and k + 1 (t) or k
// and m (b); they go forwards (f) or backwards (b). Identities are applied, too.
// lartv: rotation i turns elements i of x and y. A vector is walked from its first element, backwards for a negative
// increment.
// rot2, rot3: each row of [x y] or [x y z] loses tau times its product with (1, v2, v3), times that vector's conjugate.
// The vectors are contiguous: increments are never read.
#define QOR_SEQUENCES(p, T, R, pivot)                                                        \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##lasr_l##pivot##f(                                   \
      const int64_t* m, const int64_t* n, const R* c, const R* s, T* a, const int64_t* lda); \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##lasr_l##pivot##b(                                   \
      const int64_t* m, const int64_t* n, const R* c, const R* s, T* a, const int64_t* lda);
#define QOR_DECLARE(p, T, R)                                                                                           \
  QOR_SEQUENCES(p, T, R, v)                                                                                            \
  QOR_SEQUENCES(p, T, R, t)                                                                                            \
  QOR_SEQUENCES(p, T, R, b)                                                                                            \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##lartv(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, \
      const R* c, const T* s, const int64_t* incc);                                                                    \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##rot2(                                                                         \
      const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const T* tau, const T* v2);              \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##rot3(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy,  \
      T* z, const int64_t* incz, const T* tau, const T* v2, const T* v3);
QOR_DECLARE(s, float, float)
QOR_DECLARE(d, double, double)
QOR_DECLARE(c, cfloat, float)
QOR_DECLARE(z, cdouble, double)
#undef QOR_DECLARE
#undef QOR_SEQUENCES

// larfx: C := HC (side L, in either case) or CH (anything else), H = I - tau v v'. work takes n elements, or m for the
// right side; small orders leave it alone.
// apply_2hv: the m rows of A, n + 1 columns wide, times the conjugate transposes of two such H of order n. Each column
// of V holds tau of one, and its vector without the first element, 1. The first one begins at column 2 of A and comes
// first.
#define QOR_LARFX(p, T)                                                                                          \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##larfx(const char* side, const int64_t* m, const int64_t* n, const T* v, \
      const T* tau, T* c, const int64_t* ldc, T* work);
#define QOR_APPLY_2HV(p, T)                         \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##apply_2hv( \
      T* a, const T* v, const int64_t* n, const int64_t* m, const int64_t* lda, const int64_t* ldv);
QOR_LARFX(d, double)
QOR_LARFX(c, cfloat)
QOR_APPLY_2HV(d, double)
QOR_APPLY_2HV(z, cdouble)
#undef QOR_LARFX
#undef QOR_APPLY_2HV

// The merge step of a divide-and-conquer SVD. lasd4: root i of 1/rho + sum of z(j)^2 / (d(j)^2 - sigma^2), which
// lies above pole d(i). delta(j) = d(j) - sigma and work(j) = d(j) + sigma keep their digits. info is 1 if 400
// steps don't find it. lasd3: singular values d and vectors u, vt of k columns: those of the two halves, u2 and
// vt2, times those of a matrix with z in its first row and the poles dsigma on its diagonal. Beside the first
// one, ctot(1) columns belong to the upper half alone, ctot(2) to the lower one, ctot(3) to both; idxc brings
// rows in that order. info is 1 if a root isn't found, or minus the position of a bad argument, which is
// reported; errors from k on hide those in nl, nr and sqre.
#define QOR_MERGE(p, R)                                                                                              \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##lasd4(const int64_t* n, const int64_t* i, const R* d, const R* z, R* delta, \
      const R* rho, R* sigma, R* work, int64_t* info);                                                               \
  QOR_EXPORT void qor_lapack_ps_ry4_##p##lasd3(const int64_t* nl, const int64_t* nr, const int64_t* sqre,            \
      const int64_t* k, R* d, R* q, const int64_t* ldq, R* dsigma, R* u, const int64_t* ldu, const R* u2,            \
      const int64_t* ldu2, R* vt, const int64_t* ldvt, R* vt2, const int64_t* ldvt2, const int64_t* idxc,            \
      const int64_t* ctot, R* z, int64_t* info);
QOR_FOR_REAL(QOR_MERGE)
#undef QOR_MERGE

}  // namespace qor
