// The core's services for sparse handles, by the types that they serve.
#pragma once
#include "qor_core_sparse.h"

namespace qor::sparse {

// Maps a value type and an index type to the core's separately named C functions, so that
// templates can write core<T, Int>::csrbsr and have the function chosen at compile time. The
// general template is declared without a body, so a pair of types that QOR_FOR_SPARSE doesn't list
// fails to compile. The two functions further down take the handle alone and are overloaded on its
// index width, since they don't depend on the value type.
template<class T, class Int> struct core;
// p and w are pasted into each function name: with w as i4, csrbsr refers to a name ending in
// _csrbsr_i4. A service added here must exist in the core for every listed combination.
#define CORE(p, T, w, Int)                                                                    \
  template<> struct core<T, Int> {                                                            \
    static constexpr auto export_csr_data = qor_sparse_##p##_export_csr_data_##w;             \
    static constexpr auto csrbsr = qor_sparse_##p##_csrbsr_##w;                               \
    static constexpr auto bsrbsr = qor_sparse_##p##_bsrbsr_##w;                               \
    static constexpr auto convert_bsr_transpose = qor_sparse_##p##_convert_bsr_transpose_##w; \
    static constexpr auto close_gaps = qor_sparse_##p##_convert_4arrays_format_##w;           \
    static constexpr auto spmm = qor_sparse_##p##_csr__g_n_spmm_##w;                          \
    static constexpr auto spmmd = qor_sparse_##p##_csr_ng_n_spmmd_##w;                        \
    static constexpr auto sypr = qor_sparse_##p##_csr__g_n_sypr_##w;                          \
    static constexpr auto syrk = qor_sparse_##p##_csr__g_n_syrk_##w;                          \
    static constexpr auto block_spmm = qor_sparse_##p##_bsr__g_n_spmm_##w;                    \
    static constexpr auto block_spmmd = qor_sparse_##p##_bsr_ng_n_spmmd_##w;                  \
    static constexpr auto block_sypr = qor_sparse_##p##_bsr__g_n_sypr_##w;                    \
    static constexpr auto block_syrk = qor_sparse_##p##_bsr__g_n_syrk_##w;                    \
  };
QOR_FOR_SPARSE(CORE)
#undef CORE

#define CORE(w, Int)                                                                       \
  inline int32_t transpose_in_core(sparse_matrix_handle<Int>* matrix, int32_t operation) { \
    return qor_sparse_transposeMatrix_##w(matrix, operation);                              \
  }                                                                                        \
  inline void copy_in_core(sparse_matrix_handle<Int>* matrix) { qor_sparse_copy_sparse_matrix_##w(matrix); }
QOR_FOR_INDEX_WIDTHS(CORE)
#undef CORE

}  // namespace qor::sparse
