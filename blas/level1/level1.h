// Operations on vectors with increments, for every routine that is built on them: the same results as
// the exported kernels, with counts, factors and increments by value. T is any of the four precisions.
#pragma once
#include "numeric/complex.h"

namespace qor::blas {

template<class T> void axpy(int64_t n, T alpha, const T* x, int64_t incx, T* y, int64_t incy);  // y := alpha x + y
template<class T>
void axpby(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy);  // y := alpha x + beta y
template<class T> void scal(int64_t n, T alpha, T* x, int64_t incx);  // x := alpha x
template<class R> void scal(int64_t n, R alpha, complex_value<R>* x, int64_t incx);  // by a real number
template<class T> void copy(int64_t n, const T* x, int64_t incx, T* y, int64_t incy);
template<class T> void swap(int64_t n, T* x, int64_t incx, T* y, int64_t incy);

// The sum of x_k y_k, or of conj(x_k) y_k: dot(...) and dot<true>(...).
template<bool Conjugate = false, class T> T dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy);

template<class T> real_of<T> asum(int64_t n, const T* x, int64_t incx);  // of |re| + |im|
template<class T> real_of<T> nrm2(int64_t n, const T* x, int64_t incx);
template<class T> int64_t iamax(int64_t n, const T* x, int64_t incx);  // from 1: the first NaN, else the first largest

}  // namespace qor::blas
