// Entries that this edition of the library leaves empty: the core library binds and calls them, and
// nothing is to be done.
#include "qor_types.h"

// Macros turn lists of names into exported functions that take no parameters, return nothing and
// have no body. The dense BLAS names are written out whole, while the sparse ones are pasted
// together from a precision letter, a stem and an integer width. One letter goes through seven
// stems and two widths, so EMPTY_SPARSE(s) defines 14 functions, the first being
// qor_sparse_s_sv_bwd_ker0_high_opt_i4_ry4. No state is touched, so the order of the entries is
// free.
#define EMPTY(name) \
  QOR_EXPORT void name() {}

// Each name may stand here once only, since a second EMPTY of it would define the same function
// again and stop the build. The braces end the definition, so no semicolon follows. An entry
// writes nothing: memory that a caller expects to be filled stays as it was.
EMPTY(qor_blas_ry4_cgemm_blk_info_bdz)
EMPTY(qor_blas_ry4_cgemm_initialize_buffers)
EMPTY(qor_blas_ry4_cgemm_initialize_kernel_info)
EMPTY(qor_blas_ry4_cgemm_map_thread_to_kernel)
EMPTY(qor_blas_ry4_dgemm_blk_info_0_brc)
EMPTY(qor_blas_ry4_dgemm_blk_info_1_brc)
EMPTY(qor_blas_ry4_dgemm_blk_info_bdz)
EMPTY(qor_blas_ry4_dgemm_blk_info_hi_thr_bdz)
EMPTY(qor_blas_ry4_dgemm_initialize_buffers)
EMPTY(qor_blas_ry4_dgemm_initialize_kernel_info)
EMPTY(qor_blas_ry4_dgemm_map_thread_to_kernel)
EMPTY(qor_blas_ry4_gemm_bf16bf16f32_initialize_buffers)
EMPTY(qor_blas_ry4_gemm_bf16bf16f32_initialize_kernel_info)
EMPTY(qor_blas_ry4_gemm_bf16bf16f32_map_thread_to_kernel)
EMPTY(qor_blas_ry4_sgemm_blk_info_bdz)
EMPTY(qor_blas_ry4_sgemm_initialize_buffers)
EMPTY(qor_blas_ry4_sgemm_initialize_kernel_info)
EMPTY(qor_blas_ry4_sgemm_map_thread_to_kernel)
EMPTY(qor_blas_ry4_xcgemm_bdz)
EMPTY(qor_blas_ry4_xcgemm_internal)
EMPTY(qor_blas_ry4_xcgemm_internal_team)
EMPTY(qor_blas_ry4_xdgemm0_brc)
EMPTY(qor_blas_ry4_xdgemm1_1_brc)
EMPTY(qor_blas_ry4_xdgemm_bdz)
EMPTY(qor_blas_ry4_xdgemm_hi_thr_bdz)
EMPTY(qor_blas_ry4_xdgemm_internal)
EMPTY(qor_blas_ry4_xdgemm_internal_team)
EMPTY(qor_blas_ry4_xsgemm0_brc)
EMPTY(qor_blas_ry4_xsgemm_bdz)
EMPTY(qor_blas_ry4_xsgemm_internal)
EMPTY(qor_blas_ry4_xsgemm_internal_team)
EMPTY(qor_blas_ry4_xzgemm_bdz)
EMPTY(qor_blas_ry4_xzgemm_internal)
EMPTY(qor_blas_ry4_xzgemm_internal_team)
EMPTY(qor_blas_ry4_zgemm_blk_info_bdz)
EMPTY(qor_blas_ry4_zgemm_initialize_buffers)
EMPTY(qor_blas_ry4_zgemm_initialize_kernel_info)
EMPTY(qor_blas_ry4_zgemm_map_thread_to_kernel)

#define EMPTY_BOTH_WIDTHS(stem) EMPTY(stem##_i4_ry4) EMPTY(stem##_i8_ry4)
// clang-format off
#define EMPTY_SPARSE(p)                                    \
  EMPTY_BOTH_WIDTHS(qor_sparse_##p##_sv_bwd_ker0_high_opt) \
  EMPTY_BOTH_WIDTHS(qor_sparse_##p##_sv_bwd_ker1_high_opt) \
  EMPTY_BOTH_WIDTHS(qor_sparse_##p##_sv_esb_bwd_ker0_1thr) \
  EMPTY_BOTH_WIDTHS(qor_sparse_##p##_sv_esb_fwd_ker_n_1thr) \
  EMPTY_BOTH_WIDTHS(qor_sparse_##p##_sv_fwd_ker0_high_opt) \
  EMPTY_BOTH_WIDTHS(qor_sparse_##p##_sv_fwd_ker1_high_opt) \
  EMPTY_BOTH_WIDTHS(qor_sparse_##p##_sv_fwd_ker_n_high_opt)
// clang-format on
EMPTY_SPARSE(s)
EMPTY_SPARSE(d)
EMPTY_SPARSE(c)
EMPTY_SPARSE(z)
EMPTY_BOTH_WIDTHS(qor_sparse_s_void_foo)
EMPTY_BOTH_WIDTHS(qor_sparse_d_void_foo)
