// What the core's LAPACK does for kernels, in the manner of the services in
// qor_core.h. Everything is passed by address.
//
//   const int64_t n = 2;
//   int64_t pivots[2], info;
//   double a[] = {1, 2, 1, 4};
//   qor::qor_lapack_dgetrf(&n, &n, a, &n, pivots, &info);  // P A = L U, in place: {2, 0.5, 4, -1}
#pragma once
#include "qor_core.h"

namespace qor {

// lasd5: root i of 1/rho + z(1)^2/(d(1)^2 - sigma^2) + z(2)^2/(d(2)^2 - sigma^2) = 0, with delta(j) = d(j) - sigma and
// work(j) = d(j) + sigma to full accuracy.
// laed6: the root eta, nearest to 0, of c + sum over three j of zz(j)/(dd(j) - x), which is w at x = 0. It lies between
// dd(2) and dd(3) when orgati is 1, between dd(1) and dd(2) when it is 0. info is not 0 when none is found.
#define QOR_SECULAR(SERVICE, p, R)                                                                            \
  SERVICE(void, qor_lapack_##p##lasd5,                                                                        \
      (const int64_t* i, const R* d, const R* z, R* delta, const R* rho, R* sigma, R* work))                  \
  SERVICE(void, qor_lapack_##p##laed6,                                                                        \
      (const int64_t* count, const int64_t* orgati, const R* c, const R* dd, const R* zz, const R* w, R* eta, \
          int64_t* info))

// P A = L U, pivots from 1, and solves with the factors; trans N, T or C.
#define QOR_FACTORS(SERVICE, p, T)                                                                                    \
  SERVICE(void, qor_lapack_##p##getrf,                                                                                \
      (const int64_t* m, const int64_t* n, T* a, const int64_t* lda, int64_t* ipiv, int64_t* info))                   \
  SERVICE(void, qor_lapack_##p##getrs,                                                                                \
      (const char* trans, const int64_t* n, const int64_t* nrhs, const T* a, const int64_t* lda, const int64_t* ipiv, \
          T* b, const int64_t* ldb, int64_t* info))

#define QOR_CORE_LAPACK_SERVICES(SERVICE) \
  QOR_SECULAR(SERVICE, s, float)          \
  QOR_SECULAR(SERVICE, d, double)         \
  QOR_FACTORS(SERVICE, s, float)          \
  QOR_FACTORS(SERVICE, d, double) QOR_FACTORS(SERVICE, c, cfloat) QOR_FACTORS(SERVICE, z, cdouble)

QOR_CORE_LAPACK_SERVICES(QOR_CORE_SERVICE)

}  // namespace qor
