// The DFT's exports for making, committing and describing descriptors, and the core's services for the DFT.
// The compute exports stand in qor_dft_compute.h.
//
//   qor::dft_descriptor* transform;
//   const int64_t lengths[] = {8, 5};  // the fastest axis first: the other way round than qor_dfti.h
//   qor::qor_dft_ry4_dfti_create_dcmd(&transform, 2, lengths, nullptr);  // complex, in double precision, not committed
//   transform->release(transform);
#pragma once
#include "dft_descriptor.h"
#include "qor_core.h"

namespace qor {

// X(letters of the kind, precision, domain)
#define QOR_FOR_DFT_KINDS(X) \
  X(dc, dft_double, dft_complex) X(dr, dft_double, dft_real) X(sc, dft_single, dft_complex) X(sr, dft_single, dft_real)

QOR_EXPORT int32_t qor_dft_ry4_dfti_create_node(dft_descriptor** out, int32_t precision, int32_t domain, int32_t rank,
    const int64_t* lengths, dft_create_config* config);
// clang-format off
#define QOR_DFT_KIND(kind, precision, domain)                                                 \
  QOR_EXPORT int32_t qor_dft_ry4_dfti_create_##kind##1d(                                      \
      dft_descriptor** out, int64_t length, dft_create_config* config);                       \
  QOR_EXPORT int32_t qor_dft_ry4_dfti_create_##kind##md(                                      \
      dft_descriptor** out, int32_t rank, const int64_t* lengths, dft_create_config* config); \
  QOR_EXPORT dft_backend_list qor_dft_ry4_dfti_set_bkdlist_##kind##1d(dft_descriptor** desc); \
  QOR_EXPORT dft_backend_list qor_dft_ry4_dfti_set_bkdlist_##kind##md(dft_descriptor** desc);
// clang-format on
QOR_FOR_DFT_KINDS(QOR_DFT_KIND)
#undef QOR_DFT_KIND

// Called by the core once it has built the chain of nodes: 1-D kernels for each node, compute entries for the root.
#define QOR_FOR_DFT_ENGINES(X) \
  X(d, c2c, 1d) X(d, c2c, md) X(d, r2c, 1d) X(d, r2c, md) X(s, c2c, 1d) X(s, c2c, md) X(s, r2c, 1d) X(s, r2c, md)
#define QOR_DFT_COMMIT_CORE(p, kind, rank) \
  QOR_EXPORT int32_t qor_dft_ry4_commit_descriptor_core_##p##_##kind##_##rank(dft_descriptor* root);
QOR_FOR_DFT_ENGINES(QOR_DFT_COMMIT_CORE)
#undef QOR_DFT_COMMIT_CORE

// Element k of a vector stands at k * increment, also for negative increments.
#define QOR_DFT_COPY(name)                \
  QOR_EXPORT void qor_dft_ry4_dft_##name( \
      const int64_t* n, const void* x, const int64_t* incx, void* y, const int64_t* incy);
// clang-format off
QOR_DFT_COPY(scopy) QOR_DFT_COPY(dcopy) QOR_DFT_COPY(ccopy) QOR_DFT_COPY(zcopy)
// clang-format on
#undef QOR_DFT_COPY
QOR_EXPORT void qor_dft_ry4_dft_csscal(const int64_t* n, const float* factor, cfloat* x, const int64_t* inc);
QOR_EXPORT void qor_dft_ry4_dft_zdscal(const int64_t* n, const double* factor, cdouble* x, const int64_t* inc);

QOR_EXPORT void qor_dft_ry4_dfti_verbose(dft_descriptor* desc);
QOR_EXPORT int32_t qor_dft_ry4_dfti_get_version_string(char* text, int32_t length);

// What the core does for the DFT: default engines, threaded drivers (the whole transform on as many threads as
// were committed; `cell` holds the descriptor), trigonometry, texts.
#define QOR_DFT_ENGINE(SERVICE, p, kind)                                         \
  SERVICE(int32_t, qor_dft_commit_node_##p##_##kind##_1d_omp, (dft_descriptor*)) \
  SERVICE(int32_t, qor_dft_commit_node_##p##_##kind##_md_omp, (dft_descriptor*))
// clang-format off
#define QOR_DFT_DRIVER(SERVICE, way, letters)                                                                \
  SERVICE(int32_t, qor_dft_compute_##way##_##letters##_par, (dft_descriptor** cell, void* data, void* work)) \
  SERVICE(                                                                                                   \
      int32_t, qor_dft_compute_##way##_##letters##_out_par, (dft_descriptor** cell, void* in, void* out, void* work))
#define QOR_DFT_TWO_ARRAY_DRIVER(SERVICE, way, letters) /* in place they get both addresses too */                    \
  SERVICE(int32_t, qor_dft_compute_##way##_##letters##_par, (dft_descriptor** cell, void* in, void* out, void* work)) \
  SERVICE(                                                                                                            \
      int32_t, qor_dft_compute_##way##_##letters##_out_par, (dft_descriptor** cell, void* in, void* out, void* work))
#define QOR_DFT_CORE_SERVICES(SERVICE)                                                                           \
  QOR_DFT_ENGINE(SERVICE, d, c2c) QOR_DFT_ENGINE(SERVICE, d, r2c)                                                \
  QOR_DFT_ENGINE(SERVICE, s, c2c) QOR_DFT_ENGINE(SERVICE, s, r2c)                                                \
  QOR_DFT_DRIVER(SERVICE, forward, z) QOR_DFT_DRIVER(SERVICE, backward, z)                                       \
  QOR_DFT_DRIVER(SERVICE, forward, c) QOR_DFT_DRIVER(SERVICE, backward, c)                                       \
  QOR_DFT_DRIVER(SERVICE, forward, d) QOR_DFT_DRIVER(SERVICE, backward, d)                                       \
  QOR_DFT_DRIVER(SERVICE, forward, s) QOR_DFT_DRIVER(SERVICE, backward, s)                                       \
  QOR_DFT_TWO_ARRAY_DRIVER(SERVICE, forward, dz) QOR_DFT_TWO_ARRAY_DRIVER(SERVICE, backward, zd)                 \
  QOR_DFT_TWO_ARRAY_DRIVER(SERVICE, forward, sc) QOR_DFT_TWO_ARRAY_DRIVER(SERVICE, backward, cs)                 \
  SERVICE(double, qor_serv_libm_sin, (double))                                                                   \
  SERVICE(double, qor_serv_libm_cos, (double))                                                                   \
  SERVICE(float, qor_serv_libm_sinf, (float))                                                                    \
  SERVICE(float, qor_serv_libm_cosf, (float))                                                                    \
  SERVICE(void, qor_serv_libm_sincospi, (double x, double* sine, double* cosine)) /* of pi x */                  \
  SERVICE(void*, qor_dft_pumMalloc, (int32_t bytes))                              /* 64-byte aligned, or null */ \
  SERVICE(void, qor_dft_pumFree, (void* block))                                                                  \
  SERVICE(void, qor_serv_get_version_string_c, (char* text, int32_t length))

QOR_DFT_CORE_SERVICES(QOR_CORE_SERVICE)

}  // namespace qor
