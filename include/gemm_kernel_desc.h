// How a blocked level-3 routine multiplies: which copies, which kernel, how large the blocks, where the
// panels. The core and the routines of this library share the record, so its layout is fixed.
//
//   const int64_t m = 2, n = 1, k = 2;
//   const double one = 1, zero = 0, a[] = {1, 3, 2, 4}, b[] = {1, 10};
//   double c[2];
//   qor::gemm_kernel_desc how{};
//   qor::qor_blas_ry4_dgemm_get_optimal_kernel(&how);  // the calls stand in qor_blas_gemm.h
//   qor::qor_blas_ry4_xdgemm_par("N", "N", &m, &n, &k, &one, a, &m, b, &k, &zero, c, &m, 0, &how);  // c = {21, 43}
#pragma once
#include "qor_types.h"

namespace qor {

struct gemm_kernel_desc;

using get_blks_size_fn = void(const int64_t* m, const int64_t* n, const int64_t* k, gemm_kernel_desc*);
using get_bufs_size_fn = int32_t(
    int32_t request, int32_t extents, const int64_t* m, const int64_t* n, const int64_t* k, gemm_kernel_desc*);
using get_bufs_fn = int32_t(int32_t request, void** raw, gemm_kernel_desc*);
// A: (rows, depth, ...), times alpha; B: (depth, columns, ...), alpha unread.
using copy_fn = void(const int64_t*, const int64_t*, const void* from, const int64_t* ld, void* panel,
    const int64_t* stride, const void* alpha);
using pack_fn = int32_t(int32_t format, const char* trans, const void*, const void*, const void*, const int64_t*,
    const int64_t*, const void* from, const int64_t* ld, void** panels, const int64_t* stride, const void* alpha);
using kernel_fn = void(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
    const void* alpha, const void* a, const int64_t* a_stride, const void* b, const int64_t* b_stride, const void* beta,
    void* c, const int64_t* ldc, void* scratch, int32_t mode);

struct gemm_panel {
  void* buf;
  int64_t stride, size, align;               // elements between strips; bytes; log2
};

struct gemm_kernel_desc {
  int32_t unused, kernel_index, flags;
  int32_t loop_mode;                          // for triangular solves
  int64_t m_blk, n_blk, k_blk;
  int64_t mr, nr, kr;                         // rows and columns of a strip; depths are padded to kr
  int64_t m_min, n_min, k_min;                // anything smaller is not worth packing
  gemm_panel a, b;
  get_blks_size_fn* get_blks_size;
  get_bufs_size_fn* get_bufs_size;
  get_bufs_fn* get_bufs;
  copy_fn *copyan, *copyat, *copyac, *copybn, *copybt, *copybc;
  pack_fn *pack_a, *pack_b;
  int32_t scratch_mult;
  kernel_fn* kernel;
  struct {
    void* buf;
    int64_t size, align;
  } scratch;
};
static_assert(offsetof(gemm_kernel_desc, m_blk) == 16 && offsetof(gemm_kernel_desc, a) == 88 &&
              offsetof(gemm_kernel_desc, b) == 120 && offsetof(gemm_kernel_desc, get_blks_size) == 152 &&
              offsetof(gemm_kernel_desc, copyan) == 176 && offsetof(gemm_kernel_desc, pack_a) == 224 &&
              offsetof(gemm_kernel_desc, scratch_mult) == 240 && offsetof(gemm_kernel_desc, kernel) == 248 &&
              offsetof(gemm_kernel_desc, scratch) == 256 && sizeof(gemm_kernel_desc) == 280);

// What a request for buffers covers, and which extents its sizes come from.
enum gemm_request : int32_t {
  a_scratch_b = 100,
  a_panel = 101,
  b_panel = 102,
  sizes_of_both = 103,
  scratch_b = 104,
  a_scratch = 105,
  scratch_only = 106
};
enum gemm_extents : int32_t { cut_to_problem = 107, whole_blocks = 108 };

}  // namespace qor
