// Exported kernels on vectors, dense and sparse. Everything is passed by address; increments count whole
// elements, and a negative one walks backwards from the far end. With n <= 0 nothing is read or written.
//
//   const int64_t n = 3, inc = 1;
//   const double alpha = 2, x[] = {1, 2, 3};
//   double y[] = {1, 1, 1};
//   qor::qor_blas_ry4_xdaxpy(&n, &alpha, x, &inc, y, &inc);  // y := alpha x + y = {3, 5, 7}
#pragma once
#include "qor_types.h"

namespace qor {

// y := alpha x + y · y := alpha x + beta y · x := alpha x · y := x · x and y change places
#define QOR_DECLARE(p, T)                                                                                           \
  QOR_EXPORT void qor_blas_ry4_x##p##axpy(                                                                          \
      const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* y, const int64_t* incy);                \
  QOR_EXPORT void qor_blas_ry4_x##p##axpby(                                                                         \
      const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy); \
  QOR_EXPORT void qor_blas_ry4_x##p##scal(const int64_t* n, const T* alpha, T* x, const int64_t* incx);             \
  QOR_EXPORT void qor_blas_ry4_x##p##copy(                                                                          \
      const int64_t* n, const T* x, const int64_t* incx, T* y, const int64_t* incy);                                \
  QOR_EXPORT void qor_blas_ry4_x##p##swap(const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy);
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE
QOR_EXPORT void qor_blas_ry4_xcsscal(const int64_t* n, const float* alpha, cfloat* x, const int64_t* incx);
QOR_EXPORT void qor_blas_ry4_xzdscal(const int64_t* n, const double* alpha, cdouble* x, const int64_t* incx);

// Dot products. sdsdot and dsdot add in double; sdsdot begins at sb. dotc conjugates x.
QOR_EXPORT float qor_blas_ry4_xsdot(
    const int64_t* n, const float* x, const int64_t* incx, const float* y, const int64_t* incy);
QOR_EXPORT double qor_blas_ry4_xddot(
    const int64_t* n, const double* x, const int64_t* incx, const double* y, const int64_t* incy);
QOR_EXPORT float qor_blas_ry4_xsdsdot(
    const int64_t* n, const float* sb, const float* x, const int64_t* incx, const float* y, const int64_t* incy);
QOR_EXPORT double qor_blas_ry4_xdsdot(
    const int64_t* n, const float* x, const int64_t* incx, const float* y, const int64_t* incy);
#define QOR_DECLARE(p, T)                                                                             \
  QOR_EXPORT void qor_blas_ry4_x##p##dotc(                                                            \
      T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy); \
  QOR_EXPORT void qor_blas_ry4_x##p##dotu(                                                            \
      T* result, const int64_t* n, const T* x, const int64_t* incx, const T* y, const int64_t* incy);
QOR_FOR_COMPLEX(QOR_DECLARE)
#undef QOR_DECLARE

// Sum of |re| + |im|, Euclidean norm; 1-based position of the first NaN, else of the first largest or
// smallest |re| + |im|, 0 when n or incx is not positive.
#define QOR_DECLARE(p, T, name, R)                                                                \
  QOR_EXPORT R qor_blas_ry4_x##name##asum(const int64_t* n, const T* x, const int64_t* incx);     \
  QOR_EXPORT R qor_blas_ry4_x##name##nrm2(const int64_t* n, const T* x, const int64_t* incx);     \
  QOR_EXPORT int64_t qor_blas_ry4_xi##p##amax(const int64_t* n, const T* x, const int64_t* incx); \
  QOR_EXPORT int64_t qor_blas_ry4_xi##p##amin(const int64_t* n, const T* x, const int64_t* incx);
QOR_DECLARE(s, float, s, float)
QOR_DECLARE(d, double, d, double)
QOR_DECLARE(c, cfloat, sc, float)
QOR_DECLARE(z, cdouble, dz, double)
#undef QOR_DECLARE

// Plane rotations: x := c x + s y, y := c y - conj(s) x.
#define QOR_DECLARE(name, T, R, S)           \
  QOR_EXPORT void qor_blas_ry4_x##name##rot( \
      const int64_t* n, T* x, const int64_t* incx, T* y, const int64_t* incy, const R* c, const S* s);
QOR_DECLARE(s, float, float, float)
QOR_DECLARE(d, double, double, double)
QOR_DECLARE(cs, cfloat, float, float)
QOR_DECLARE(zd, cdouble, double, double)
QOR_DECLARE(c, cfloat, float, cfloat)
QOR_DECLARE(z, cdouble, double, cdouble)
#undef QOR_DECLARE

// Modified rotations; param holds flag, h11, h21, h12, h22. The generators replace what they read.
#define QOR_DECLARE(p, R)                                                                      \
  QOR_EXPORT void qor_blas_ry4_x##p##rotm(                                                     \
      const int64_t* n, R* x, const int64_t* incx, R* y, const int64_t* incy, const R* param); \
  QOR_EXPORT void qor_blas_ry4_##p##rotg(R* a, R* b, R* c, R* s);                              \
  QOR_EXPORT void qor_blas_ry4_##p##rotmg(R* d1, R* d2, R* x1, const R* y1, R* param);
QOR_FOR_REAL(QOR_DECLARE)
#undef QOR_DECLARE
QOR_EXPORT void qor_blas_ry4_crotg(cfloat* a, const cfloat* b, float* c, cfloat* s);
QOR_EXPORT void qor_blas_ry4_zrotg(cdouble* a, const cdouble* b, double* c, cdouble* s);
QOR_EXPORT float qor_blas_ry4_scabs1(const cfloat* z);
QOR_EXPORT double qor_blas_ry4_dcabs1(const cdouble* z);

// Sparse vectors: nz values x at the 1-based positions indx of y.
#define QOR_DECLARE(p, T)                                                                                            \
  QOR_EXPORT void qor_blas_ry4_##p##axpyi(const int64_t* nz, const T* alpha, const T* x, const int64_t* indx, T* y); \
  QOR_EXPORT void qor_blas_ry4_##p##gthr(const int64_t* nz, const T* y, T* x, const int64_t* indx);                  \
  QOR_EXPORT void qor_blas_ry4_##p##gthrz(const int64_t* nz, T* y, T* x, const int64_t* indx);                       \
  QOR_EXPORT void qor_blas_ry4_##p##sctr(const int64_t* nz, const T* x, const int64_t* indx, T* y);
QOR_FOR_ALL(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(p, T)                                                                              \
  QOR_EXPORT T qor_blas_ry4_##p##doti(const int64_t* nz, const T* x, const int64_t* indx, const T* y); \
  QOR_EXPORT void qor_blas_ry4_##p##roti(const int64_t* nz, T* x, const int64_t* indx, T* y, const T* c, const T* s);
QOR_FOR_REAL(QOR_DECLARE)
#undef QOR_DECLARE
#define QOR_DECLARE(p, T)                                                                                             \
  QOR_EXPORT void qor_blas_ry4_##p##dotci(T* result, const int64_t* nz, const T* x, const int64_t* indx, const T* y); \
  QOR_EXPORT void qor_blas_ry4_##p##dotui(T* result, const int64_t* nz, const T* x, const int64_t* indx, const T* y);
QOR_FOR_COMPLEX(QOR_DECLARE)
#undef QOR_DECLARE

}  // namespace qor
