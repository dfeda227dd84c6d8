// Tools of the sparse kernels: vectors and scalars, row sorts, sums and products of sparse matrices, conversions.
// Each list writes TOOL(exported name, name, (parameters)) for one precision and one index width.
//
//   const int64_t first = 1, last = 2, row_begin[] = {1, 3, 4};
//   int64_t columns[] = {2, 1, 2};
//   double values[] = {20, 10, 30};
//   qor::qor_spblas_ry4_dsortrow(&first, &last, row_begin, columns, values);
//   // each row by its columns: {1, 2, 2}, {10, 20, 30}
#pragma once
#include "qor_types.h"

#define QOR_SPBLAS_VECTOR_TOOLS(TOOL, prefix, t, T, Int)                                              \
  /* c := beta c + b, by columns */                                                                   \
  TOOL(prefix##t##matcopy, matcopy,                                                                   \
      (const Int* m, const Int* n, T* c, const Int* ldc, const T* b, const Int* ldb, const T* beta))  \
  TOOL(prefix##t##ones, ones, (T * x))                                                                \
  TOOL(prefix##t##neones, neones, (T * x))                                                            \
  TOOL(prefix##t##zerocheck, zerocheck, (const T* x, Int* nonzero))                                   \
  TOOL(prefix##t##zeros, zeros, (T * x, const Int* n))                                                \
  /* y := y + the partial results that the pieces of a product have left */                           \
  TOOL(prefix##t##split_par, split_par,                                                               \
      (const Int* first, const Int* last, const Int* nparts, const Int* ld, const T* partials, T* y)) \
  TOOL(prefix##t##split_syml_par, split_syml_par,                                                     \
      (const Int* upper, const Int* n, const Int* part, const void*, const T* const* buffers, T* y))  \
  TOOL(prefix##t##split_symu_par, split_symu_par,                                                     \
      (const Int* n, const Int* stride, const Int* count, const void*, const T* const* buffers, T* y))

// A matrix in compressed rows; those that may be sorted and those that are formed are not constant.
#define QOR_CSR(T, Int, x) const T *x, const Int *j##x, const Int *i##x
#define QOR_CSR_SORTED(T, Int, x) T *x, Int *j##x, const Int *i##x
#define QOR_CSR_FORMED(T, Int, x) T *x, Int *j##x, Int *i##x

// A sparse result is formed by request: 0 in one pass, within nzmax entries; or 1, which leaves the size of row r in
// ic[r], and then, once positions are made of the sizes, 2, which fills the rows. Positions and columns count from 1.
// sort: 1 sorts the rows of A first, 2 those of B, 3 both. conj, unless 0, conjugates op's complex values. info is 0,
// the row that found no more room, or negative without memory.
#define QOR_SPBLAS_SUMS_AND_PRODUCTS(TOOL, prefix, t, T, Int)                                                          \
  TOOL(prefix##t##sortrow, sortrow, (const Int* first, const Int* last, const Int* ia, Int* ja, T* val))               \
  /* C := A + beta B, A + beta op(B)' */                                                                               \
  TOOL(prefix##t##mcsradd_notr, mcsradd_notr,                                                                          \
      (const Int* first, const Int* last, const Int* request, const Int* sort, QOR_CSR_SORTED(T, Int, a),              \
          const T* beta, QOR_CSR_SORTED(T, Int, b), QOR_CSR_FORMED(T, Int, c), const Int* nzmax, Int* info))           \
  TOOL(prefix##t##mcsradd_tr, mcsradd_tr,                                                                              \
      (const Int* conj, const Int* m, const Int* n, const Int* request, const Int* sort, QOR_CSR_SORTED(T, Int, a),    \
          const T* beta, QOR_CSR_SORTED(T, Int, b), QOR_CSR_FORMED(T, Int, c), const Int* nzmax, const Int* block,     \
          Int* info))                                                                                                  \
  /* C := A B, op(A)' B without zeros, op(A)' B */                                                                     \
  TOOL(prefix##t##mcsr_notr, mcsr_notr,                                                                                \
      (const Int* first, const Int* last, const Int* n, const Int* request, const void*, QOR_CSR(T, Int, a),           \
          QOR_CSR(T, Int, b), QOR_CSR_FORMED(T, Int, c), const Int* nzmax, const Int* base, const void*, Int* info))   \
  TOOL(prefix##t##multcsr_tr, multcsr_tr,                                                                              \
      (const Int* conj, const Int* m, const Int* n, const Int* k, const Int* request, const Int*, QOR_CSR(T, Int, a),  \
          QOR_CSR(T, Int, b), QOR_CSR_FORMED(T, Int, c), const Int* nzmax, Int* info))                                 \
  TOOL(prefix##t##multcsr_trom, multcsr_trom,                                                                          \
      (const Int* conj, const Int* m, const Int* n, const Int* k, const Int* request, const Int* sort,                 \
          const Int* block, QOR_CSR(T, Int, a), QOR_CSR(T, Int, b), QOR_CSR_FORMED(T, Int, c), const Int* nzmax,       \
          Int* hint, Int* info))                                                                                       \
  /* dense, by columns: rows of op(A) B, all of op(A)' B */                                                            \
  TOOL(prefix##t##csrmultd_ker, csrmultd_ker,                                                                          \
      (const Int* conj, const Int* first, const Int* last, const Int* k, QOR_CSR(T, Int, a), QOR_CSR(T, Int, b), T* c, \
          const Int* ldc))                                                                                             \
  TOOL(prefix##t##csrmultd_ker_t, csrmultd_ker_t,                                                                      \
      (const Int* conj, const Int* m, const Int* n, const Int* k, QOR_CSR(T, Int, a), QOR_CSR(T, Int, b), T* c,        \
          const Int* ldc))

// Compressed rows to another storage, if job[0] = 0, or back; for dense matrices it is the other way round. job[1] and
// job[2] are the index bases of the rows and of the other storage; info is 0, or tells why there is no result.
//
//  csrcsc  Columns, at most n, as there are rows. job[5] = 0 leaves the values out.
//  csrcoo  Coordinates. To them, job[4] is the room and job[5] 1 for row indices, 2 for columns too, 3 for values too.
//          Back, job[5] is 1 for positions alone, 2 for all but them, and job[0] = 2 sorts the rows.
//  dnscsr  Dense storage by rows (job[1] = 0) or columns; job[3] takes the lower part, the upper or all. Zeros stay
//          out. job[4] is the room, if not negative; job[5] = 0 asks for positions alone.
//  csrbsr  Square blocks, stored by rows if their index base is 0 and by columns if not. To them, m counts rows, of
//          which there are no fewer than columns, and job[5] is -1 to count the blocks, above 0 to fill them, and else
//          for their places alone. Back, m counts rows of blocks, job[3] = 1 leaves zeros out, and job[5] = 0 values.
//  csrdia  Diagonals, by their distance from the main one. To them, the tens of job[5] let the fullest diagonals come
//          first instead of those given, and its units collect what lies on none of them in further compressed rows,
//          which may take the place of the old. Back, job[5] = 0 leaves zeros out.
//  csrsky  The lower triangle (job[3] = 0) as one profile a row, or the upper as one a column: everything from the
//          first entry to the diagonal. job[4] is the room; job[5] asks for the positions alone.
#define QOR_SPBLAS_CONVERSIONS(TOOL, prefix, t, T, Int)                                                             \
  TOOL(prefix##qor_##t##csrcsc, csrcsc,                                                                             \
      (const Int* job, const Int* n, QOR_CSR_FORMED(T, Int, a), T* csc_val, Int* csc_row, Int* csc_ptr, Int* info)) \
  TOOL(prefix##qor_##t##csrcoo, csrcoo,                                                                             \
      (const Int* job, const Int* n, QOR_CSR_FORMED(T, Int, a), Int* nnz, T* coo_val, Int* coo_row, Int* coo_col,   \
          Int* info))                                                                                               \
  TOOL(prefix##qor_##t##dnscsr, dnscsr,                                                                             \
      (const Int* job, const Int* m, const Int* n, T* dense, const Int* ld, QOR_CSR_FORMED(T, Int, a), Int* info))  \
  TOOL(prefix##qor_##t##csrbsr, csrbsr,                                                                             \
      (const Int* job, const Int* m, const Int* block_size, const Int* block_stride, QOR_CSR_FORMED(T, Int, a),     \
          T* bsr_val, Int* bsr_col, Int* bsr_ptr, Int* info))                                                       \
  TOOL(prefix##qor_##t##csrdia, csrdia,                                                                             \
      (const Int* job, const Int* n, QOR_CSR_FORMED(T, Int, a), T* dia_val, const Int* dia_ld, Int* dia_dist,       \
          Int* dia_count, T* rem_val, Int* rem_col, Int* rem_ptr, Int* info))                                       \
  TOOL(prefix##qor_##t##csrsky, csrsky,                                                                             \
      (const Int* job, const Int* m, QOR_CSR_FORMED(T, Int, a), T* sky_val, Int* sky_ptr, Int* info))

#define QOR_SPBLAS_TOOLS(TOOL, prefix, t, T, Int)  \
  QOR_SPBLAS_VECTOR_TOOLS(TOOL, prefix, t, T, Int) \
  QOR_SPBLAS_SUMS_AND_PRODUCTS(TOOL, prefix, t, T, Int) QOR_SPBLAS_CONVERSIONS(TOOL, prefix, t, T, Int)

// Every tool in every precision and both index widths.
#define QOR_SPBLAS_ALL_TOOLS(TOOL)                                 \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_ry4_, s, float, int64_t)       \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_lp64_ry4_, s, float, int32_t)  \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_ry4_, d, double, int64_t)      \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_lp64_ry4_, d, double, int32_t) \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_ry4_, c, cfloat, int64_t)      \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_lp64_ry4_, c, cfloat, int32_t) \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_ry4_, z, cdouble, int64_t)     \
  QOR_SPBLAS_TOOLS(TOOL, qor_spblas_lp64_ry4_, z, cdouble, int32_t)

namespace qor {

#define QOR_DECLARE_TOOL(name, tool, parameters) QOR_EXPORT void name parameters;
QOR_SPBLAS_ALL_TOOLS(QOR_DECLARE_TOOL)
#undef QOR_DECLARE_TOOL

// Aligned memory, released through the address of the pointer to it; null for no bytes or none left.
QOR_EXPORT void* qor_spblas_ry4_spmalloc(const uint64_t* bytes);
QOR_EXPORT void* qor_spblas_lp64_ry4_spmalloc(const uint64_t* bytes);
QOR_EXPORT void qor_spblas_ry4_spfree(void* const* block);
QOR_EXPORT void qor_spblas_lp64_ry4_spfree(void* const* block);

}  // namespace qor
