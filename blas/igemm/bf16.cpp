// bf16 products run in single precision, on wider copies of their operands.
#include "bf16.h"

#include "blas/gemm/gemm.h"
#include "blas/gemm/precision_table.h"
#include "numeric/options.h"
#include "qor_blas_integer.h"
#include "qor_core.h"

namespace qor::blas {
namespace igemm {
namespace {

// Multiplies bf16 matrices by widening both operands to float and passing them to the
// single-precision product. `gemm` makes one copy of each operand in its stored shape, so the
// transposition letters stay valid, and each copy gives its memory back when its scope ends. Where
// either allocation fails, C is scaled first and the products are then added column by column
// straight from the bf16 data.
struct wide_copy {
  float* data;
  int64_t rows, columns, ld;
  wide_copy(int64_t rows, int64_t columns) : rows(rows), columns(columns), ld(round_up(rows, 4)) {
    data = static_cast<float*>(qor_serv_allocate(columns * ld * int64_t(sizeof(float)), 4096));
  }
  wide_copy(const wide_copy&) = delete;
  ~wide_copy() { qor_serv_deallocate(data); }
  bool is_missing() const { return qor_serv_check_ptr_and_warn(data, "GEMM_BF16BF16F32"); }
  void take(const uint16_t* from, int64_t ld_from) {
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < rows; ++i) data[i + j * ld] = widened(from[i + j * ld_from]);
  }
};

void gemm(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k, float alpha, const uint16_t* a,
    int64_t lda, const uint16_t* b, int64_t ldb, float beta, float* c, int64_t ldc) {
  if (m <= 0 || n <= 0) return;
  // Nothing is added to C here, but beta still applies, so the float product gets the call with
  // null operands.
  if (k <= 0) return blas::gemm<float>(transa, transb, m, n, k, alpha, nullptr, lda, nullptr, ldb, beta, c, ldc);
  const bool plain_a = same_letter(*transa, 'N'), plain_b = same_letter(*transb, 'N');
  {
    wide_copy wide_a(plain_a ? m : k, plain_a ? k : m);
    if (!wide_a.is_missing()) {
      wide_copy wide_b(plain_b ? k : n, plain_b ? n : k);
      if (!wide_b.is_missing()) {
        wide_a.take(a, lda), wide_b.take(b, ldb);
        return blas::gemm(transa, transb, m, n, k, alpha, wide_a.data, wide_a.ld, wide_b.data, wide_b.ld, beta, c, ldc);
      }
    }
  }
  if (beta != 1) scale(m, n, beta, c, ldc);
  // Column j of op(B) starts at b + j * ldb with stride 1, or at b + j with stride ldb when B is
  // transposed.
  for (int64_t j = 0; j < n; ++j)
    add_bf16_products(plain_a, m, k, alpha, a, lda, {b + j * (plain_b ? ldb : 1), plain_b ? 1 : ldb}, {c + j * ldc, 1});
}

}  // namespace
}  // namespace igemm

}  // namespace qor::blas

namespace qor {
using namespace blas;

void qor_blas_ry4_xgemm_bf16bf16f32(const char* transa, const char* transb, const void*, const int64_t* m,
    const int64_t* n, const int64_t* k, const float* alpha, const uint16_t* a, const int64_t* lda, const void*,
    const uint16_t* b, const int64_t* ldb, const void*, const float* beta, float* c, const int64_t* ldc) {
  igemm::gemm(transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);
}

int64_t qor_blas_ry4_gemm_bf16bf16f32_pack_get_size(
    const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k) {
  const int64_t lines = same_letter(*identifier, 'A') ? *m : *n;
  // Two bytes for each padded element, then fixed room: 100 lines and k = 10 give 2560 * 1280 +
  // 4096 + 4194432 = 7475328.
  return (2 * round_up(lines, 1024) + 512) * (round_up(*k, 1024) + 256) + 4096 + 4194432;
}

}  // namespace qor
