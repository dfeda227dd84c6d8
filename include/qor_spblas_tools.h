// Tools of the sparse kernels: vectors and scalars, row sorts, sums and products of sparse matrices, conversions.
// Each list writes TOOL(exported name, name, (parameters), (what the algorithm is given)) for one precision and
// one index width.
#pragma once
#include "qor_types.h"

#define QOR_SPBLAS_VECTOR_TOOLS(TOOL, prefix, t, T, Int)                                                                           \
  /* c := beta c + b, by columns */                                                                                                \
  TOOL(prefix##t##matcopy, matcopy, (const Int* m, const Int* n, T* c, const Int* ldc, const T* b, const Int* ldb, const T* beta), \
       (*m, *n, c, *ldc, b, *ldb, *beta))                                                                                          \
  TOOL(prefix##t##ones, ones, (T * x), (*x))                                                                                       \
  TOOL(prefix##t##neones, neones, (T * x), (*x))                                                                                   \
  TOOL(prefix##t##zerocheck, zerocheck, (const T* x, Int* nonzero), (*x, *nonzero))                                                \
  TOOL(prefix##t##zeros, zeros, (T * x, const Int* n), (x, *n))                                                                    \
  /* y := y + the partial results that the pieces of a product have left */                                                        \
  TOOL(prefix##t##split_par, split_par, (const Int* first, const Int* last, const Int* nparts, const Int* ld, const T* partials, T* y), \
       (*first, *last, *nparts, *ld, partials, y))                                                                                 \
  TOOL(prefix##t##split_syml_par, split_syml_par, (const Int* upper, const Int* n, const Int* part, const void*, const T* const* buffers, T* y), \
       (*upper, *n, *part, buffers, y))                                                                                            \
  TOOL(prefix##t##split_symu_par, split_symu_par, (const Int* n, const Int* stride, const Int* count, const void*, const T* const* buffers, T* y), \
       (*n, *stride, *count, buffers, y))

#define QOR_SPBLAS_TOOLS(TOOL, prefix, t, T, Int) \
  QOR_SPBLAS_VECTOR_TOOLS(TOOL, prefix, t, T, Int)

// Every tool in every precision and both index widths.
#define QOR_SPBLAS_ALL_TOOLS(TOOL)                                                                                                 \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_ry4_, s, float, int64_t) QOR_SPBLAS_TOOLS(TOOL, qor_spblas_lp64_ry4_, s, float, int32_t)       \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_ry4_, d, double, int64_t) QOR_SPBLAS_TOOLS(TOOL, qor_spblas_lp64_ry4_, d, double, int32_t)     \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_ry4_, c, cfloat, int64_t) QOR_SPBLAS_TOOLS(TOOL, qor_spblas_lp64_ry4_, c, cfloat, int32_t)     \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_ry4_, z, cdouble, int64_t) QOR_SPBLAS_TOOLS(TOOL, qor_spblas_lp64_ry4_, z, cdouble, int32_t)

namespace qor {

#define QOR_DECLARE_TOOL(name, tool, parameters, given) QOR_EXPORT void name parameters;
QOR_SPBLAS_ALL_TOOLS(QOR_DECLARE_TOOL)
#undef QOR_DECLARE_TOOL

// Aligned memory, released through the address of the pointer to it; null for no bytes or none left.
QOR_EXPORT void* qor_spblas_ry4_spmalloc(const uint64_t* bytes);
QOR_EXPORT void* qor_spblas_lp64_ry4_spmalloc(const uint64_t* bytes);
QOR_EXPORT void qor_spblas_ry4_spfree(void* const* block);
QOR_EXPORT void qor_spblas_lp64_ry4_spfree(void* const* block);

}  // namespace qor
