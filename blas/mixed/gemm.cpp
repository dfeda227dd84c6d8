// A real matrix times a complex one: two real products, of op(A) with either part of alpha op(B), join C at the end.
#include <algorithm>

#include "blas/complex_parts.h"
#include "blas/gemm/blocked.h"
#include "blas/gemm/one_block.h"
#include "numeric/caches.h"
#include "numeric/work_array.h"
#include "qor_blas_mixed.h"

namespace qor::blas {
namespace {

constexpr int64_t depth_block = 128;                    // sums of so many steps join each other: part of the result

// Holds the arguments of one call, and run picks the way through. The export fills the fields by
// position, and many share a type, so reordering them would still compile but mix up the
// arguments.
template<class R> struct mixed_product {
  using T = complex_value<R>;
  const char *transa, *transb;
  int64_t m, n, k;
  T alpha;
  const R* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  // Address of element (i, l) of op(A), where every letter but N means transposed. With lda 10,
  // element (2, 3) lies at a + 32 for N and at a + 23 otherwise.
  const R* a_block(int64_t i, int64_t l) const { return a + (same_letter(*transa, 'N') ? i + l * lda : l + i * lda); }
  // Gives only the place: conjugation is left to the packing, which gets the letter itself.
  const T* b_block(int64_t l, int64_t j) const { return b + (same_letter(*transb, 'N') ? l + j * ldb : j + l * ldb); }

  // So few that a descriptor, memory and panels would take longer than the products.
  static constexpr int64_t few = 8;
  bool is_small() const { return std::max({m, n, k}) <= few; }
  void in_one_block() const {
    // Enough because is_small has bounded m, n and k by 8: the parts of op(B) take k * n elements
    // each, the sums m * n.
    R parts[2][few * few], sums[2][few * few];
    // Transposition and alpha are dealt with here, so both products below see a plain real matrix
    // and a factor of one.
    split_parts<R>(transposition_of(*transb), k, n, b, ldb, alpha, false, {parts[0], parts[1], k});
    const transposition ta = transposition_of(*transa), tb = transposition::none;
    for (int part = 0; part < 2; ++part)
      if constexpr (std::is_same_v<R, double>)
        gemm_in_registers<R>(ta, tb, m, n, k, 1, a, lda, parts[part], k, false, sums[part], m);
      else gemm_one_block<R>(ta, tb, m, n, k, 1, a, lda, parts[part], k, false, sums[part], m, true);
    // Beta and C come in only now, once both sums are complete.
    merge_parts<R>(m, n, {sums[0], sums[1], m}, beta, c, ldc);
  }

  // false: there is no memory, and C is as it was.
  bool by_panels() const {
    gemm_kernel_desc d = own_descriptor<R>();
    // Whole panels of the kernel, but no more than 480 rows and 256 columns. Were mr 8, 100 rows
    // would give a block of 104, and 1000 rows one of 480.
    const int64_t m_blk = std::min<int64_t>(round_up(m, d.mr), 480), n_blk = std::min<int64_t>(round_up(n, d.nr), 256);
    qor_blas_ry4_dgemm_set_blks_size(m_blk, n_blk, depth_block, &d);
    d.get_bufs_size(a_scratch_b, cut_to_problem, &m, &n, &k, &d);
    // Strips of A a power of two apart would compete for the same lines of the caches.
    d.a.stride += per_cache_line<R>;
    // Has to follow the change of the stride above, or the panels of A would outgrow their share.
    // Each size is rounded up to 64 bytes so that the area behind it keeps the alignment of the
    // start.
    const int64_t a_size = round_up(d.a.stride * (m_blk / d.mr) * int64_t(sizeof(R)), 64),
                  b_size = round_up(d.b.size, 64), scratch_size = round_up(d.scratch.size, 64), plane = m_blk * n_blk;
    // One piece of memory holds, in this order, the panel of A, the kernel's scratch, two panels
    // of B and two planes of sums. The pointers below must follow the same order.
    const auto memory = take_work<char>(a_size + scratch_size + 2 * b_size + 2 * plane * int64_t(sizeof(R)));
    // Nothing has been written to C yet, so run can still turn to the way without packing.
    if (!memory) return false;
    void* a_panel = memory.get();
    char* const scratch = memory.get() + a_size;
    void* b_panels[] = {scratch + scratch_size, scratch + scratch_size + b_size};
    R* const sums[] = {reinterpret_cast<R*>(scratch + scratch_size + 2 * b_size),
        reinterpret_cast<R*>(scratch + scratch_size + 2 * b_size) + plane};
    const R one = 1, zero = 0;
    // The packing of B counts in real numbers, two to each complex element: ldb 10 becomes 20.
    const int64_t ldb_in_reals = 2 * ldb;
    // Each block of C collects its sums over the full depth before it is merged. Merging inside
    // the loop over l would apply beta once for every 128 steps.
    for (int64_t j = 0; j < n; j += n_blk)
      for (int64_t i = 0; i < m; i += m_blk) {
        const int64_t rows = std::min(m_blk, m - i), columns = std::min(n_blk, n - j);
        for (int64_t l = 0; l < k; l += depth_block) {
          // The packing gets the true number of steps, the kernel the one rounded up to kr. With k
          // = 130 the second round has 2 steps, and were kr 4, a depth of 4.
          const int64_t steps = std::min(depth_block, k - l), depth = round_up(steps, d.kr);
          // Packed once for both parts: the real and the imaginary product read the same panel of
          // A.
          d.pack_a(panels_for_real_by_complex, transa, nullptr, nullptr, nullptr, &rows, &steps, a_block(i, l), &lda,
              &a_panel, &d.a.stride, nullptr);
          // Fills both panels of B in one go and takes alpha, which is why the kernel's own factor
          // stays one.
          d.pack_b(panels_for_real_by_complex, transb, nullptr, nullptr, nullptr, &steps, &columns, b_block(l, j),
              &ldb_in_reals, b_panels, &d.b.stride, &alpha);
          // The first round overwrites the sums, which still hold the previous block or nothing
          // meaningful; later rounds add to them.
          for (int part = 0; part < 2; ++part)
            d.kernel("N", "N", &rows, &columns, &depth, &one, a_panel, &d.a.stride, b_panels[part], &d.b.stride,
                l == 0 ? &zero : &one, sums[part], &rows, scratch, panel_mode);
        }
        merge_parts<R>(rows, columns, {sums[0], sums[1], rows}, beta, c + i + j * ldc, ldc);
      }
    return true;
  }

  // The parts of alpha op(B) as one real matrix, columns in pairs. It is small: a very tall A passes by it once. Where
  // its blocks end is part of the result: fewer than four rows at the end are added in another order.
  bool by_pairs() const {
    // 500 rows of double or 1000 of float.
    const int64_t m_blk = std::min<int64_t>(m, 4000 / sizeof(R));
    const auto memory = take_work<R>(2 * n * (k + m_blk));
    if (!memory) return false;
    // Both lie in one array of reals: first 2n columns of length k, then 2n columns of sums.
    R *const pairs = memory.get(), *const sums = pairs + 2 * n * k;
    // Column j of op(B) becomes columns 2j and 2j + 1, real part first. With k = 5, column 1 has
    // its real part from pairs + 10 and its imaginary part from pairs + 15.
    split_parts<R>(transposition_of(*transb), k, n, b, ldb, alpha, true, {pairs, pairs + k, 2 * k});
    for (int64_t i = 0; i < m; i += m_blk) {
      // The sums are laid out by the actual number of rows, so in a shorter last block the
      // imaginary parts begin earlier, at sums + rows.
      const int64_t rows = std::min(m_blk, m - i);
      for (int64_t l = 0; l < k; l += depth_block)
        gemm_blocked<R>(transa, "N", rows, 2 * n, std::min(depth_block, k - l), 1, a_block(i, l), lda, pairs + l, k,
            l > 0, sums, rows, b_in_place);
      merge_parts<R>(rows, n, {sums, sums + rows, 2 * rows}, beta, c + i, ldc);
    }
    return true;
  }

  void run() const {
    if (m <= 0 || n <= 0) return;
    // The product vanishes, so A and B aren't read and C only takes beta.
    if (k == 0 || is_zero(alpha)) {
      if (!is_one(beta)) scale(m, n, beta, c, ldc);
      return;
    }
    // Thin problems, with fewer than 4 in some direction, go straight to the unpacked product.
    if (m >= 4 && n >= 4 && k >= 4) {
      if (is_small()) return in_one_block();
      // Either way returns false only before it touches C, so the call below can start afresh and
      // apply beta itself.
      if (m > 1000000 && k * n < 16384 ? by_pairs() : by_panels()) return;
    }
    gemm_unpacked(transposition_of(*transa), transposition_of(*transb), m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  }
};

// Four regions, each from a border of 4 KB on: both parts of a block of C, then of B.
template<class R> void get_regions(void** raw, R* (&region)[4]) {
  // Bytes for each region: 20000000 for a part of C, and for a part of B 5120000 in double or
  // 2560000 in float.
  constexpr int64_t c_bytes = 20000000, b_bytes = depth_block * 5000 * sizeof(R), border = 4096;
  // Cleared first, so that after a failed allocation the caller gets four null pointers.
  std::fill_n(region, 4, nullptr);
  *raw = qor_serv_allocate(2 * (c_bytes + b_bytes) + 4 * border, 128);
  if (!*raw) return;
  uintptr_t next = reinterpret_cast<uintptr_t>(*raw);
  for (int i = 0; i < 4; ++i) {
    // Rounds up to a multiple of 4096: 5000 becomes 8192, and 8192 stays. Each rounding skips less
    // than one border, so the four added to the allocation cover all regions.
    next = (next + border - 1) / border * border;
    region[i] = reinterpret_cast<R*>(next);
    next += i < 2 ? c_bytes : b_bytes;
  }
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

// Buffers are given back through raw, the address that was allocated; the regions lie inside it
// and can't be freed themselves. copyc_bwd merges with an empty beta, so C is replaced by the
// parts, not added to.
#define EXPORTS(p, R)                                                                                                \
  void qor_blas_ry4_x##p##gemm(QOR_MIXED_GEMM_ARGUMENTS(R)) {                                                        \
    mixed_product<R>{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc}.run();                    \
  }                                                                                                                  \
  void qor_blas_ry4_##p##gemm_mscale(                                                                                \
      const int64_t* m, const int64_t* n, const complex_value<R>* beta, complex_value<R>* c, const int64_t* ldc) {   \
    scale(*m, *n, *beta, c, *ldc);                                                                                   \
  }                                                                                                                  \
  void qor_blas_ry4_##p##gemm_copyc_fwd(const int64_t* m, const int64_t* n, const complex_value<R>* c,               \
      const int64_t* ldc, R* re, R* im, const int64_t* ld) {                                                         \
    split_parts<R>(transposition::none, *m, *n, c, *ldc, {1, 0}, false, {re, im, *ld});                              \
  }                                                                                                                  \
  void qor_blas_ry4_##p##gemm_copyc_bwd(const int64_t* m, const int64_t* n, complex_value<R>* c, const int64_t* ldc, \
      const R* re, const R* im, const int64_t* ld) {                                                                 \
    merge_parts<R>(*m, *n, {re, im, *ld}, {}, c, *ldc);                                                              \
  }                                                                                                                  \
  void qor_blas_ry4_##p##gemm_getbufs(                                                                               \
      const void*, const void*, const void*, void** raw, R** c_re, R** c_im, R** b_re, R** b_im) {                   \
    R* region[4];                                                                                                    \
    get_regions(raw, region);                                                                                        \
    *c_re = region[0], *c_im = region[1], *b_re = region[2], *b_im = region[3];                                      \
  }                                                                                                                  \
  void qor_blas_ry4_##p##gemm_freebufs(void* raw) {                                                                  \
    if (raw) qor_serv_deallocate(raw);                                                                               \
  }
QOR_FOR_MIXED(EXPORTS)

void qor_blas_ry4_dzgemm_copyb(const char* trans, const int64_t* rows, const int64_t* columns, const cdouble* b,
    const int64_t* ldb, double* re, double* im, const int64_t* ld, const cdouble* alpha) {
  // Rows and columns are those of op(B), after any transposition, and ld belongs to the two real
  // results.
  split_parts<double>(transposition_of(*trans), *rows, *columns, b, *ldb, *alpha, false, {re, im, *ld});
}

}  // namespace qor
