// Vector copies and scalings for the core's drivers.
#include "numeric/complex.h"
#include "qor_dft.h"

namespace qor::dft {
namespace {

// A negative increment walks backwards from the given pointers themselves: with incx = -2 the
// third element is read from x[-4]. A zero increment on either side makes the call do nothing.
template<class Unit> void copy(int64_t n, const void* x, int64_t incx, void* y, int64_t incy) {
  if (!incx || !incy) return;
  const auto from = static_cast<const Unit*>(x);
  const auto to = static_cast<Unit*>(y);
  if (incx == 1 && incy == 1)
    for (int64_t k = 0; k < n; ++k) to[k] = from[k];
  else
    for (int64_t k = 0; k < n; ++k) to[k * incy] = from[k * incx];
}

// The factor is real, so a complex element has both its parts multiplied by the same number and
// needs no complex product.
template<class T> void scale(int64_t n, real_of<T> factor, T* x, int64_t inc) {
  if (inc == 1)
    for (int64_t k = 0; k < n; ++k) x[k] = x[k] * factor;
  else
    for (int64_t k = 0; k < n; ++k) x[k * inc] = x[k * inc] * factor;
}

}  // namespace

}  // namespace qor::dft

namespace qor {
using namespace dft;

// ccopy moves each cfloat as one double, since both take 8 bytes, and so shares its instance of
// the template with dcopy.
#define COPY(name, unit)                                                                                            \
  void qor_dft_ry4_dft_##name(const int64_t* n, const void* x, const int64_t* incx, void* y, const int64_t* incy) { \
    copy<unit>(*n, x, *incx, y, *incy);                                                                             \
  }
// clang-format off
COPY(scopy, float) COPY(dcopy, double) COPY(ccopy, double) COPY(zcopy, cdouble)
// clang-format on

void qor_dft_ry4_dft_csscal(const int64_t* n, const float* factor, cfloat* x, const int64_t* inc) {
  if (*n > 0) scale(*n, *factor, x, *inc);
}
void qor_dft_ry4_dft_zdscal(const int64_t* n, const double* factor, cdouble* x, const int64_t* inc) {
  if (*n > 0) scale(*n, *factor, x, *inc);
}

}  // namespace qor
