// Products and solves of groups of small matrices: threads share the packs. The last pack counts as whole, since
// packing has filled it.
#include <algorithm>

#include "kernels.h"
#include "qor_blas_compact.h"
#include "threads.h"

namespace qor {
namespace {

using namespace core;

// A group as its packs lie one after the other.
template<class R> struct compact_packs {
  int64_t width, parts;                                      // matrices in a pack; real numbers in an element

  compact_packs(int32_t format, int64_t parts)
      : width(format >= 181 && format <= 183 ? int64_t(16 / sizeof(R)) << (format - 181) : 1), parts(parts) {}
  int64_t size(int64_t ld, int64_t lines) const { return ld * lines * width * parts; }

  // each(first pack, its matrices' number) for every thread's share. Waking one pays from some 100000 operations on.
  template<class Each> void share(int64_t nm, double operations, const Each& each) const {
    const int64_t packs = (nm + width - 1) / width;
    run_parts(int32_t(std::min<double>(thread_count(), 1 + operations * nm / 1e5)), [&](int32_t part, int32_t parts) {
      const auto begin = int64_t(share_begin(packs, 1, part, parts));
      each(begin, (int64_t(share_begin(packs, 1, part + 1, parts)) - begin) * width);
    });
  }
};

template<class T, class R, class Kernel> void multiply(const Kernel& kernel, QOR_GEMM_COMPACT(T, R)) {
  if (nm <= 0) return;
  const compact_packs<R> packs(format, sizeof(T) / sizeof(R));
  const bool by_rows = layout == 101, turn_a = (transa & ~1) == 112, turn_b = (transb & ~1) == 112;
  const int64_t size_a = packs.size(lda, by_rows == turn_a ? k : m),
                size_b = packs.size(ldb, by_rows == turn_b ? n : k), size_c = packs.size(ldc, by_rows ? m : n);
  packs.share(nm, double(m) * n * (k + 1), [&](int64_t first, int64_t count) {
    kernel(layout, transa, transb, m, n, k, alpha, a + first * size_a, lda, b + first * size_b, ldb, beta,
        c + first * size_c, ldc, format, count);
  });
}

template<class T, class R, class Kernel> void solve(const Kernel& kernel, QOR_TRSM_COMPACT(T, R)) {
  if (nm <= 0) return;
  const compact_packs<R> packs(format, sizeof(T) / sizeof(R));
  const int64_t order = side == 141 ? m : n, size_a = packs.size(lda, order),
                size_b = packs.size(ldb, layout == 101 ? m : n);
  packs.share(nm, double(m) * n * order, [&](int64_t first, int64_t count) {
    kernel(
        layout, side, uplo, transa, diag, m, n, alpha, a + first * size_a, lda, b + first * size_b, ldb, format, count);
  });
}

}  // namespace

#define DEFINE(p, T, R)                                                                                             \
  void qor_blas_##p##gemm_compact(QOR_GEMM_COMPACT(T, R)) {                                                         \
    multiply<T, R>(KERNEL(qor_blas_ry4_x##p##gemm_compact), layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, \
        beta, c, ldc, format, nm);                                                                                  \
  }                                                                                                                 \
  void qor_blas_##p##trsm_compact(QOR_TRSM_COMPACT(T, R)) {                                                         \
    solve<T, R>(KERNEL(qor_blas_ry4_x##p##trsm_compact), layout, side, uplo, transa, diag, m, n, alpha, a, lda, b,  \
        ldb, format, nm);                                                                                           \
  }
FOR_ALL_COMPACT(DEFINE)

}  // namespace qor
