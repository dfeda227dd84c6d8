// GEMM objects keep the arguments of a product and hand them to the core's public GEMM; no code is generated for them.
#include "qor_gemm_objects.h"

#include "blas/gemm/gemm.h"
#include "numeric/options.h"
#include "numeric/work_array.h"
#include "qor_core_blas.h"

namespace qor::blas {
namespace {

// Stored in each object as its kernel, so a caller passes only the object and three arrays. The
// template argument fixes which GEMM is called, and the scalars go by address into the local copy.
template<auto Gemm, class T> void run(const gemm_jit_object<T>* object, const T* a, const T* b, T* c) {
  const gemm_jit_object<T> o = *object;                // C may lie anywhere, but a copy
  // Only the array pointers trade places; the letters, sizes and leading dimensions go on as they
  // were stored.
  if (same_letter(o.layout, 'R')) std::swap(a, b);
  Gemm(&o.transa, &o.transb, &o.m, &o.n, &o.k, &o.alpha, a, &o.lda, b, &o.ldb, &o.beta, c, &o.ldc);
}

// Returns 2 when memory runs out, with *object left null, and 1 when the object is ready. Success
// is thus not zero here, unlike in destroy.
template<class T> int32_t create(const char* routine, gemm_jit_object<T>** object, const gemm_jit_object<T>& value) {
  auto memory = take_scratch<gemm_jit_object<T>>(1, 64);
  *object = nullptr;
  // The early return leaves ownership with the local holder; only release() below hands the memory
  // to the caller, who gives it back through destroy.
  if (qor_serv_check_ptr_and_warn(memory.get(), routine)) return 2;
  *memory.get() = value;
  *object = memory.release();
  return 1;
}

// Layout and form of A, which one code letter can carry together.
struct order_of_a {
  char layout, transa;
};
// O, U and V stand for row layout with N, T and C. Another letter is itself the form of A in
// column layout: 'T' gives {'C', 'T'}, while 'U' gives {'R', 'T'}.
constexpr order_of_a order_of(char code) {
  switch (code) {
    case 'O': return {'R', 'N'};
    case 'U': return {'R', 'T'};
    case 'V': return {'R', 'C'};
    default: return {'C', code};
  }
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

// Both create functions end in the static overload, which reads the scalars through their pointers
// at once, so the caller's variables may change afterwards. Its braced list must follow the field
// order of gemm_jit_object, with the kernel last. The _jit function needs no object and calls gemm
// directly.
#define EXPORTS(p, P, T)                                                                                         \
  static int32_t create(gemm_jit_object<T>** object, order_of_a a, QOR_GEMM_OBJECT_ARGUMENTS(T)) {               \
    return create(P "QOR_JIT_CREATE_?GEMM", object,                                                              \
        {a.layout, a.transa, *transb, *m, *n, *k, *lda, *ldb, *ldc, *alpha, *beta, run<qor_blas_##p##gemm, T>}); \
  }                                                                                                              \
  int32_t qor_blas_ry4_qor_jit_create_##p##gemm(                                                                 \
      gemm_jit_object<T>** object, const char* code, QOR_GEMM_OBJECT_ARGUMENTS(T)) {                             \
    return create(object, order_of(*code), transb, m, n, k, alpha, lda, ldb, beta, ldc);                         \
  }                                                                                                              \
  int32_t qor_blas_ry4_jit_create_x##p##gemm(                                                                    \
      gemm_jit_object<T>** object, const char* layout, const char* transa, QOR_GEMM_OBJECT_ARGUMENTS(T)) {       \
    return create(object, {*layout, *transa}, transb, m, n, k, alpha, lda, ldb, beta, ldc);                      \
  }                                                                                                              \
  gemm_jit_kernel<T>* qor_blas_ry4_qor_jit_get_##p##gemm_ptr(const gemm_jit_object<T>* object) {                 \
    return object ? object->kernel : nullptr;                                                                    \
  }                                                                                                              \
  void qor_blas_ry4_qor_##p##gemm_jit(QOR_GEMM_ARGUMENTS(T)) {                                                   \
    gemm(transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                                  \
  }
EXPORTS(s, "S", float)
EXPORTS(d, "D", double)
EXPORTS(c, "C", cfloat)
EXPORTS(z, "Z", cdouble)

int32_t qor_blas_ry4_qor_jit_destroy(void* object) {
  // A null object is accepted and also yields 0.
  if (object) qor_serv_free(object);
  return 0;
}

}  // namespace qor
