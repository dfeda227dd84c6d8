// The tools under all their names.
#include "convert.h"
#include "matrix_products.h"
#include "matrix_sums.h"
#include "qor_core.h"
#include "qor_spblas_tools.h"
#include "vector_utilities.h"

namespace qor {

// What each algorithm takes of its parameters.
#define TAKES_matcopy (*m, *n, c, *ldc, b, *ldb, *beta)
#define TAKES_ones (*x)
#define TAKES_neones (*x)
#define TAKES_zerocheck (*x, *nonzero)
#define TAKES_zeros (x, *n)
#define TAKES_split_par (*first, *last, *nparts, *ld, partials, y)
#define TAKES_split_syml_par (*upper, *n, *part, buffers, y)
#define TAKES_split_symu_par (*n, *stride, *count, buffers, y)
#define TAKES_sortrow (*first, *last, ia, ja, val)
// nzmax stays a pointer here and below, because the products take a null one as a case of its own.
#define TAKES_mcsradd_notr (*first, *last, *request, *sort, a, ja, ia, beta, b, jb, ib, c, jc, ic, nzmax, *info)
#define TAKES_mcsradd_tr (conj, *m, *n, *request, *sort, a, ja, ia, beta, b, jb, ib, c, jc, ic, nzmax, block, *info)
// base stays a pointer too: it is read only when all is done in one pass.
#define TAKES_mcsr_notr (*first, *last, *n, *request, a, ja, ia, b, jb, ib, c, jc, ic, nzmax, base, *info)
// If room runs out in row 7, info becomes 7 with 64-bit integers and 8 with 32-bit ones.
#define TAKES_multcsr_tr (conj, *m, *n, *k, *request, a, ja, ia, b, jb, ib, c, jc, ic, nzmax, *info)
// hint is written back: n = 1000 and block = 300 make 3 blocks, so a hint of 8 returns as 3.
#define TAKES_multcsr_trom \
  (conj, *m, *n, *k, *request, *sort, *block, a, ja, ia, b, jb, ib, c, jc, ic, nzmax, *hint, *info)
// Only rows first to last of C are cleared and filled, so ranges that don't overlap can be
// computed apart.
#define TAKES_csrmultd_ker (conj, *first, *last, *k, a, ja, ia, b, jb, ib, c, *ldc)
// A row of A may add to any row of C, so this one clears C whole and takes no range.
#define TAKES_csrmultd_ker_t (conj, *m, *n, *k, a, ja, ia, b, jb, ib, c, *ldc)
#define TAKES_csrcsc (job, *n, a, ja, ia, csc_val, csc_row, csc_ptr, *info)
#define TAKES_csrcoo (job, *n, a, ja, ia, *nnz, coo_val, coo_row, coo_col, *info)
#define TAKES_dnscsr (job, *m, *n, dense, *ld, a, ja, ia, *info)
#define TAKES_csrbsr (job, *m, *block_size, *block_stride, a, ja, ia, bsr_val, bsr_col, bsr_ptr, *info)
#define TAKES_csrdia (job, *n, a, ja, ia, dia_val, *dia_ld, dia_dist, *dia_count, rem_val, rem_col, rem_ptr, *info)
#define TAKES_csrsky (job, *m, a, ja, ia, sky_val, sky_ptr, *info)

// The pasted TAKES_ macro expands to the argument list of the call. It uses the parameter names of
// the declaration, so a renamed parameter must change in both places. Value type and integer width
// follow from the pointers passed.
#define DEFINE(name, tool, parameters) \
  void name parameters { spblas::tool TAKES_##tool; }
QOR_SPBLAS_ALL_TOOLS(DEFINE)

#define DEFINE_MEMORY(prefix)                                                                                        \
  void* prefix##spmalloc(const uint64_t* bytes) { return *bytes ? qor_serv_malloc(int64_t(*bytes), 128) : nullptr; } \
  void prefix##spfree(void* const* block) { qor_serv_free(*block); }
DEFINE_MEMORY(qor_spblas_ry4_)
DEFINE_MEMORY(qor_spblas_lp64_ry4_)

}  // namespace qor
