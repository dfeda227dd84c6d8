// Integer products with the published arguments. Threads share C by columns: each sets up the kernel's records for its
// part and runs the kernel's own driver.
#include "kernels.h"
#include "numeric/options.h"
#include "qor_core_integer.h"
#include "threads.h"

namespace qor {
namespace {

using namespace core;

constexpr int32_t code_of(const char* letter, const char (&known)[4]) {
  if (!letter) return 3;
  for (int32_t code = 0; code < 3; ++code)
    if (same_letter(*letter, known[code])) return code;
  return -1;
}
igemm_matrix view(const void* x, int64_t rows, int64_t columns, int64_t ld, int64_t element, int32_t flags, bool plain,
    const void* offset, decltype(igemm_matrix::offset_of) offset_of) {
  return {const_cast<void*>(x), rows, columns, ld, 0, 0, rows, element, flags,
      plain ? blas_igemm_address_colmajor : blas_igemm_address_rowmajor, const_cast<void*>(offset), nullptr, offset_of};
}
igemm_matrix operand(
    const void* x, int64_t rows, int64_t columns, int64_t ld, int64_t element, int32_t code, const void* offset) {
  return view(x, rows, columns, ld, element, code == 0 ? igemm_plain : igemm_transposed, code == 0, offset,
      blas_igemm_offset_fixed);
}

template<class A, class B, class Initialize, class Map>
void multiply(INTEGER_GEMM_ARGUMENTS(A, B), const Initialize& initialize, const Map& map) {
  const int32_t ta = code_of(transa, "NTC"), tb = code_of(transb, "NTC"), offset = code_of(offsetc, "FRC");
  constexpr decltype(igemm_matrix::offset_of) offsets[] = {
      blas_igemm_offset_fixed, blas_igemm_offset_per_col, blas_igemm_offset_per_row};
  const bool has_offset = offset >= 0 && offset < 3;
  const igemm_call call{{}, transa, transb, offsetc, *alpha, *beta, 2, 2, 2, ta, tb, offset, 11, 0, ao, bo, co};
  const igemm_matrix all_a = operand(a, *m, *k, *lda, sizeof *a, ta, ao),
                     all_b = operand(b, *k, *n, *ldb, sizeof *b, tb, bo),
                     all_c = view(c, *m, *n, *ldc, sizeof *c, 0, true, has_offset ? co : nullptr,
                         has_offset ? offsets[offset] : nullptr);
  const double operations = double(*m) * double(*n) * double(*k);
  run_parts(operations < 1e5 ? 1 : thread_count(), [&](int32_t part, int32_t parts) {
    const int64_t first = share_begin(*n, 2, part, parts), columns = share_begin(*n, 2, part + 1, parts) - first;
    if (columns == 0) return;
    igemm_matrix part_a = all_a, part_b, part_c;
    blas_igemm_matrix_sub(0, *k, first, columns, &all_b, &part_b);
    blas_igemm_matrix_sub(0, *m, first, columns, &all_c, &part_c);
    igemm_kernel_info info;
    igemm_kernel_params params;
    map(&call, &params);
    initialize(&call, &part_a, &part_b, &part_c, &params, &info);
    info.driver(&call, &part_a, &part_b, &part_c, nullptr, &info);
  });
}

}  // namespace

#define DEFINE(name, A, B)                                                                            \
  void qor_blas_gemm_##name(INTEGER_GEMM_ARGUMENTS(A, B)) {                                           \
    if (*m < 1 || *n < 1) return;                                                                     \
    multiply<A, B>(transa, transb, offsetc, m, n, k, alpha, a, lda, ao, b, ldb, bo, beta, c, ldc, co, \
        KERNEL(qor_blas_ry4_gemm_##name##_initialize_kernel_info),                                    \
        KERNEL(qor_blas_ry4_gemm_##name##_map_thread_to_kernel));                                     \
  }
FOR_INTEGERS(DEFINE)

}  // namespace qor
