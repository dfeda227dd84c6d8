// Eigenvalues and eigenvectors of a small real matrix that isn't symmetric: one that fits into the first cache, up to
// order 60 or so. Larger ones are computed, too.
//
//   const int64_t n = 2, lwork = 6;
//   int64_t info;
//   double a[] = {0, -1, 1, 0}, re[2], im[2], work[6];  // A: (0 1) above (-1 0)
//   qor::qor_lapack_ps_ry4_dgeev_small("N", "N", &n, a, &n, re, im, nullptr, &n, nullptr, &n, work, &lwork, &info);
//   // re = {0, 0}, im = {1, -1}
#pragma once
#include "qor_types.h"

namespace qor {

// jobvl, jobvr: V (in either case) asks for left or right eigenvectors, of length 1. Those of a complex pair stand in
// two columns, real and imaginary parts, the value with the positive imaginary part first; its largest element is real.
// a is overwritten. work takes 3n numbers, 4n with eigenvectors; lwork = -1 asks for that number alone, in work(1).
// info: -13 for less, which is reported; i > 0 if only eigenvalues i + 1 to n are found; n for a NaN in the way,
// reported, too.
QOR_EXPORT void qor_lapack_ps_ry4_dgeev_small(const char* jobvl, const char* jobvr, const int64_t* n, double* a,
    const int64_t* lda, double* wr, double* wi, double* vl, const int64_t* ldvl, double* vr, const int64_t* ldvr,
    double* work, const int64_t* lwork, int64_t* info);

}  // namespace qor
