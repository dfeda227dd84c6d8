// Integer products with the published arguments. Threads share C by columns.
#include "kernels.h"
#include "numeric/caches.h"
#include "numeric/options.h"
#include "qor_core_integer.h"
#include "threads.h"

namespace qor {

// Each thread computes its own run of columns of C from all of A and the matching part of B. Those
// are columns of B without transposition, else rows: for first = 4 and ldb = 10, b moves by 40 or
// by 4. co moves along only for 'R', with one offset per column; otherwise all shares read it from
// its start. Sizes are multiplied as doubles, since their product could overflow int64_t.
#define DEFINE(name, A, B)                                                                                   \
  void qor_blas_gemm_##name(QOR_INTEGER_GEMM_ARGUMENTS(A, B)) {                                              \
    if (*n < 1) return;                                                                                      \
    const int64_t next_of_b = same_letter(*transb, 'N') ? *ldb : 1, next_of_co = same_letter(*offsetc, 'R'); \
    const bool shared = double(*m) * double(*n) * double(*k) >= border(100'000, 1000);                       \
    core::run_parts(shared ? core::thread_count() : 1, [&](int32_t part, int32_t parts) {                    \
      const int64_t first = core::share_begin(*n, 2, part, parts),                                           \
                    columns = core::share_begin(*n, 2, part + 1, parts) - first;                             \
      KERNEL(qor_blas_ry4_xgemm_##name)(transa, transb, offsetc, m, &columns, k, alpha, a, lda, ao,          \
          b + first * next_of_b, ldb, bo, beta, c + first * *ldc, ldc, co + first * next_of_co);             \
    });                                                                                                      \
  }
QOR_FOR_INTEGERS(DEFINE)

}  // namespace qor
