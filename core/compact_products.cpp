// Products and solves of groups of small matrices: threads share the packs. The last pack counts as whole, since
// packing has filled it.
#include <algorithm>

#include "kernels.h"
#include "numeric/caches.h"
#include "qor_blas_compact.h"
#include "threads.h"

namespace qor {
namespace {

using namespace core;

// each(first pack, its matrices' number) for every thread's share. Waking one pays from some 100000 operations on.
template<class T, class Each> void share(int32_t format, int64_t nm, double operations, const Each& each) {
  // The width is held at 1 or more, since it divides. The packs are rounded up: 10 matrices at a
  // width of 4 make 3.
  const int64_t width = std::max<int64_t>(compact_width<T>(format), 1), packs = (nm + width - 1) / width;
  // The product is taken in double, where large sizes can't overflow, and is limited to the number
  // of threads before it becomes an integer. The 1 keeps at least one part for the smallest jobs.
  run_parts(int32_t(std::min<double>(thread_count(), 1 + operations * nm / border(100'000, 100))),
      [&](int32_t part, int32_t parts) {
        const auto begin = int64_t(share_begin(packs, 1, part, parts));
        // The kernel is given a number of matrices, not of packs: in the example of 10 the shares
        // add up to 12.
        each(begin, (int64_t(share_begin(packs, 1, part + 1, parts)) - begin) * width);
      });
}

template<class T, class R, class Kernel> void multiply(const Kernel& kernel, QOR_GEMM_COMPACT(T, R)) {
  // Without matrices the kernel isn't called at all, so it can't report anything about the other
  // arguments.
  if (nm <= 0) return;
  // The size for one matrix serves as the distance from a pack to the next, so a share starts at
  // first times that.
  const auto pack_size = [=](int64_t ld, int64_t lines) { return compact_size<T>(format, ld, lines, 1); };
  // Dropping the lowest bit lets 112 and 113 both count as turned.
  const bool by_rows = layout == 101, turn_a = (transa & ~1) == 112, turn_b = (transb & ~1) == 112;
  // The second size is the number of lines that lie ld apart. A is m by k, or k by m when turned;
  // by columns it has k or m lines, by rows m or k. So by_rows == turn_a picks k.
  const int64_t size_a = pack_size(lda, by_rows == turn_a ? k : m), size_b = pack_size(ldb, by_rows == turn_b ? n : k),
                size_c = pack_size(ldc, by_rows ? m : n);
  // k + 1 instead of k keeps a product with k = 0, where C and beta are still passed on, from
  // counting as no work.
  share<T>(format, nm, double(m) * n * (k + 1), [&](int64_t first, int64_t count) {
    kernel(layout, transa, transb, m, n, k, alpha, a + first * size_a, lda, b + first * size_b, ldb, beta,
        c + first * size_c, ldc, format, count);
  });
}

template<class T, class R, class Kernel> void solve(const Kernel& kernel, QOR_TRSM_COMPACT(T, R)) {
  if (nm <= 0) return;
  // The triangle is m by m for side 141 and n by n otherwise, while B is m by n on either side.
  const int64_t order = side == 141 ? m : n, size_a = compact_size<T>(format, lda, order, 1),
                size_b = compact_size<T>(format, ldb, layout == 101 ? m : n, 1);
  share<T>(format, nm, double(m) * n * order, [&](int64_t first, int64_t count) {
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
QOR_FOR_ALL_COMPACT(DEFINE)

}  // namespace qor
