// Integer products as the core calls them, and operands that it lays down ahead of them.
#include <algorithm>

#include "framework.h"

namespace qor::blas {
namespace igemm {
namespace {

// A view of the caller's operand. Every letter but N transposes.
igemm_matrix operand(
    const void* x, int64_t rows, int64_t columns, int64_t ld, int64_t element, const char* letter, const void* offset) {
  // A null letter gives code 3, which reads the operand as stored but without the igemm_plain
  // flag. An unknown letter gives -1 and ends up transposed. Rows and columns are those of op(X),
  // so a transposed view needs only the row-major address routine.
  const int32_t code = transposition_code(letter);
  const bool plain = code == 0 || code == 3;
  return {const_cast<void*>(x), rows, columns, ld, 0, 0, rows, element,
      code == 0   ? igemm_plain
      : code == 2 ? igemm_conjugated
      : plain     ? 0
                  : igemm_transposed,
      plain ? blas_igemm_address_colmajor : blas_igemm_address_rowmajor, const_cast<void*>(offset), nullptr,
      blas_igemm_offset_fixed};
}

template<class Kind>
void gemm(const char* transa, const char* transb, const char* offsetc, int64_t m, int64_t n, int64_t k, float alpha,
    const void* a, int64_t lda, const void* ao, const void* b, int64_t ldb, const void* bo, float beta, int32_t* c,
    int64_t ldc, const int32_t* co, decltype(qor_blas_ry4_gemm_s16s16s32_initialize_kernel_info)& initialize) {
  // k is not tested here: with k = 0 the driver still has to scale C and add its offset.
  if (m < 1 || n < 1) return;
  constexpr int64_t element = sizeof(typename Kind::a);
  const int32_t code = offset_code(offsetc);
  const igemm_call call{{}, transa, transb, offsetc, alpha, beta, 2, 2, 2, transposition_code(transa),
      transposition_code(transb), code, 11, 0, ao, bo, co};
  igemm_matrix left = operand(a, m, k, lda, element, transa, ao), right = operand(b, k, n, ldb, element, transb, bo);
  // Relies on the three offset codes lying between one_offset and offset_per_row. For other codes
  // the offset pointer is null, which keeps blas_igemm_matrix_sub from calling the null offset_of
  // below.
  const bool has_offset = code >= one_offset && code <= offset_per_row;
  igemm_matrix result{c, m, n, ldc, 0, 0, m, sizeof *c, 0, blas_igemm_address_colmajor,
      has_offset ? const_cast<int32_t*>(co) : nullptr, nullptr,
      code == one_offset          ? blas_igemm_offset_fixed
      : code == offset_per_row    ? blas_igemm_offset_per_row
      : code == offset_per_column ? blas_igemm_offset_per_col
                                  : nullptr};
  igemm_kernel_info info;
  reset(info.params);
  initialize(&call, &left, &right, &result, &info.params, &info);
  // `initialize` has to run first, as it supplies the driver. The null buffers make the driver set
  // up panels of its own and release them.
  info.driver(&call, &left, &right, &result, nullptr, &info);
}

// Room for the placed operand and its header.
template<class Kind> int64_t packed_size(char identifier, int64_t m, int64_t n, int64_t k) {
  // Null data and an element size of 0 will do, since only the shapes are used for sizing.
  const igemm_matrix a = operand(nullptr, m, k, m, 0, nullptr, nullptr),
                     b = operand(nullptr, k, n, k, 0, nullptr, nullptr);
  igemm_kernel_params params;
  reset(params), normalise(&params, nullptr, nullptr, nullptr);
  // Must be set before initialize_buffers, which installs `size` only for this scheme.
  params.buffer_scheme = 2;
  igemm_buffers buffers;
  initialize_buffers<Kind>(a, b, params, buffers);
  // Any other letter gives kind 0, for which the size is 0.
  buffers.kind = same_letter(identifier, 'A') ? 1 : same_letter(identifier, 'B') ? 2 : 0;
  const auto padded = [](int64_t extent, int64_t step) {
    return round_up(round_up(extent, step), Kind::ld_step) + Kind::ld_gap;
  };
  const int64_t widest = std::max(params.mr_padded, params.nr_padded);
  // initialize_buffers chose block sizes, but here the whole operand is packed at once, so its
  // full extents replace them. m and n are both padded to the wider of the two panel widths.
  buffers.mb = padded(m, widest), buffers.nb = padded(n, widest), buffers.kb = padded(k, params.kr);
  return buffers.size(&buffers);
}

// An operand laid down as a plain matrix.
template<class T>
void lay_down(bool plain, int64_t rows, int64_t columns, const T* from, int64_t ld, T* to, int64_t ldto) {
  constexpr int64_t tile = 16;                          // of a transposed source, so that its lines are used up
  // Stored as is, each column is copied in one run. Transposed, element (2, 5) comes from from[5 +
  // 2 * ld], and 40 columns are taken as tiles of 16, 16 and 8.
  if (plain) {
    for (int64_t j = 0; j < columns; ++j) std::copy_n(from + j * ld, std::max<int64_t>(rows, 0), to + j * ldto);
  } else
    for (int64_t j0 = 0; j0 < columns; j0 += tile)
      for (int64_t i0 = 0; i0 < rows; i0 += tile)
        for (int64_t j = j0; j < std::min(columns, j0 + tile); ++j)
          for (int64_t i = i0; i < std::min(rows, i0 + tile); ++i) to[i + j * ldto] = from[j + i * ld];
}

}  // namespace
}  // namespace igemm

}  // namespace qor::blas

namespace qor {
using namespace blas;

// The operand is written as op(X), m x k for A and k x n for any other identifier. Its
// transposition is thus used up here, and a product that reads the result has to take it as plain.
#define PACK_EXPORT(name, T)                                                                                           \
  void qor_blas_ry4_xgemm_##name##_pack(const char* identifier, const char* trans, const int64_t* m, const int64_t* n, \
      const int64_t* k, const void*, const void* from, const int64_t* ld, void* to, const int64_t* ldto) {             \
    const bool is_a = same_letter(*identifier, 'A');                                                                   \
    igemm::lay_down(same_letter(*trans, 'N'), is_a ? *m : *k, is_a ? *k : *n, static_cast<const T*>(from), *ld,        \
        static_cast<T*>(to), *ldto);                                                                                   \
  }
// The packing routine uses A's element type for both operands. For s8u8 the unsigned B passes
// through int8_t, which has the same size and keeps the bits.
#define EXPORTS(name, kind, A, B)                                                                                   \
  void qor_blas_ry4_xgemm_##name(QOR_INTEGER_GEMM_ARGUMENTS(A, B)) {                                                \
    igemm::gemm<igemm::kind>(transa, transb, offsetc, *m, *n, *k, *alpha, a, *lda, ao, b, *ldb, bo, *beta, c, *ldc, \
        co, qor_blas_ry4_gemm_##name##_initialize_kernel_info);                                                     \
  }                                                                                                                 \
  int64_t qor_blas_ry4_gemm_##name##_pack_get_size(                                                                 \
      const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k) {                               \
    return igemm::packed_size<igemm::kind>(*identifier, *m, *n, *k);                                                \
  }                                                                                                                 \
  PACK_EXPORT(name, A)
EXPORTS(s16s16s32, s16s16, int16_t, int16_t)
EXPORTS(s8u8s32, s8u8, int8_t, uint8_t)
PACK_EXPORT(bf16bf16f32, uint16_t)

}  // namespace qor
