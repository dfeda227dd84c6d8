// The public vector entries that kernels call back: the kernels of the same name, for both widths of integers.
#include "kernels.h"
#include "qor_blas_level1.h"
#include "qor_core_blas.h"

namespace qor {
namespace {

// Made as a temporary in the argument list of a kernel call, it lives until that call returns. A
// kernel must not keep the address.
struct wide {                                          // an integer of either width, as kernels take it
  int64_t value;
  // Widening keeps the sign, so a 32-bit increment of -1 arrives as -1.
  template<class Int> explicit wide(const Int* given) : value(*given) {}
  operator const int64_t*() const { return &value; }
};

}  // namespace

#define AXPY(name, Int, p, T)                                                                              \
  QOR_EXPORT void name(const Int* n, const T* alpha, const T* x, const Int* incx, T* y, const Int* incy) { \
    KERNEL(qor_blas_ry4_x##p##axpy)(wide(n), alpha, x, wide(incx), y, wide(incy));                         \
  }
#define DOT(name, Int, p, T)                                                                  \
  QOR_EXPORT T name(const Int* n, const T* x, const Int* incx, const T* y, const Int* incy) { \
    return KERNEL(qor_blas_ry4_x##p##dot)(wide(n), x, wide(incx), y, wide(incy));             \
  }
// The result goes through a pointer that comes first, where DOT returns its value.
#define DOTU(name, Int, p, T)                                                                               \
  QOR_EXPORT void name(T* result, const Int* n, const T* x, const Int* incx, const T* y, const Int* incy) { \
    KERNEL(qor_blas_ry4_x##p##dotu)(result, wide(n), x, wide(incx), y, wide(incy));                         \
  }
// The plain name takes 64-bit integers, the one with lp64_ 32-bit ones: z and dotu give
// qor_blas_zdotu and qor_blas_lp64_zdotu. Both end in the same kernel.
#define BOTH_WIDTHS(ENTRY, p, T, operation) \
  ENTRY(qor_blas_##p##operation, int64_t, p, T) ENTRY(qor_blas_lp64_##p##operation, int32_t, p, T)
#define AXPYS(p, T) BOTH_WIDTHS(AXPY, p, T, axpy)
#define DOTS(p, T) BOTH_WIDTHS(DOT, p, T, dot)
#define DOTUS(p, T) BOTH_WIDTHS(DOTU, p, T, dotu)
QOR_FOR_ALL(AXPYS)
QOR_FOR_REAL(DOTS)
QOR_FOR_COMPLEX(DOTUS)

}  // namespace qor
