#include "skyline.h"
#include "qor_spblas_skyline.h"

namespace qor {

using namespace sparse;

// A lower triangle as it is and an upper one transposed are the stored rows.
#define ROWS ((*notrans != 0) == (*lower != 0))

#define SKYLINE(p, T, head, Int)                                                                                       \
  void head##p##skymmgk(const Int* notrans, const void*, const Int* m, const Int* n, const Int* lower,                 \
      const Int* nonunit, const T* alpha, const T* values, const Int* begin, const T* b, const Int* ldb, T* c,         \
      const Int* ldc) {                                                                                                \
    const bool diagonal = *nonunit != 0;                                                                               \
    skyline_product<T, Int>(                                                                                           \
        {*alpha, ROWS, diagonal}, {*alpha, !ROWS, diagonal}, *m, *n, {values, begin}, b, *ldb, c, *ldc);               \
  }                                                                                                                    \
  void head##p##skymmkk(const Int* notrans, const void*, const Int* m, const Int* n, const Int* lower, const T* alpha, \
      const T* values, const Int* begin, const T* b, const Int* ldb, T* c, const Int* ldc) {                           \
    const T scale = ROWS ? *alpha : -*alpha;                                                                           \
    skyline_product<T, Int>({scale, true, false}, {-scale, true, false}, *m, *n, {values, begin}, b, *ldb, c, *ldc);   \
  }                                                                                                                    \
  void head##p##skymmsk(const void*, const Int* m, const Int* n, const Int* nonunit, const T* alpha, const T* values,  \
      const Int* begin, const T* b, const Int* ldb, T* c, const Int* ldc) {                                            \
    skyline_product<T, Int>(                                                                                           \
        {*alpha, true, *nonunit != 0}, {*alpha, true, false}, *m, *n, {values, begin}, b, *ldb, c, *ldc);              \
  }                                                                                                                    \
  void head##p##skysvk(const Int* notrans, const void*, const Int* lower, const Int* nonunit, const Int* m,            \
      const T* values, const Int* begin, T* x) {                                                                       \
    skyline_solve<T, Int>(!ROWS, *nonunit == 0, *m, {values, begin}, x);                                               \
  }
#define DEFINE(p, T) SKYLINE(p, T, qor_spblas_ry4_, int64_t) SKYLINE(p, T, qor_spblas_lp64_ry4_, int32_t)
FOR_ALL(DEFINE)

}  // namespace qor
