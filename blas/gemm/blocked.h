// The product by blocks: one nest of loops over columns, depth and rows for every loop mode. An operand that
// comes as a panel, or that the kernel reads in place, just leaves out its copy.
#pragma once
#include <algorithm>
#include <cassert>
#include <iterator>

#include "block_product.h"
#include "few_columns.h"
#include "gemm.h"
#include "numeric/caches.h"
#include "qor_blas_gemm.h"
#include "qor_core.h"
#include "unpacked.h"

namespace qor::blas {

// A descriptor as the core would fill it.
template<class T> gemm_kernel_desc own_descriptor();
#define FILLED(p, T)                                       \
  template<> inline gemm_kernel_desc own_descriptor<T>() { \
    gemm_kernel_desc d{};                                  \
    qor_blas_ry4_##p##gemm_get_optimal_kernel(&d);         \
    return d;                                              \
  }
QOR_FOR_ALL(FILLED)
#undef FILLED

enum class operand { packed, panel, in_place };
struct loop_mode {
  int number;
  operand a, b;
  bool overwrites;              // beta = 0 is left to the first kernel call on each block of C
  bool may_go_unpacked;         // small or short of memory: the operands are still plain matrices
  gemm_request request;
};
inline constexpr loop_mode loop_modes[] = {
    {both_packed, operand::packed, operand::packed, true, true, a_scratch_b},
    {b_in_place, operand::packed, operand::in_place, false, true, a_scratch},
    {8, operand::panel, operand::packed, true, false, scratch_b},
    {16, operand::panel, operand::in_place, false, false, scratch_only},
    {32, operand::packed, operand::panel, false, false, a_scratch},
    {64, operand::panel, operand::panel, false, false, scratch_only},
    {128, operand::packed, operand::packed, true, true, a_scratch_b},     // the core's names for other walks over
    {256, operand::packed, operand::packed, false, true, a_scratch_b},    // the blocks: same sums, same nest
};

// Room for the panels of a small product, on the stack of the driver.
struct stack_panels {
  alignas(64) char bytes[16 * 1024 + 3 * 1024];
};

namespace detail {
// Single precision leaves B where it is as long as its blocks are no larger than this. It isn't a cache's size but part
// of the result: odd rows add up in another order where B is packed.
inline constexpr int64_t most_bytes_in_place = 512 * 1024;
template<class T> int usual_mode(int64_t n, int64_t k, const gemm_kernel_desc& d) {
  return std::is_same_v<T, float> &&
                 std::min(d.k_blk, k) * std::min(d.n_blk, n) * int64_t(sizeof(T)) <= most_bytes_in_place
             ? b_in_place
             : both_packed;
}

inline bool place(gemm_request request, gemm_kernel_desc& d, stack_panels& room) {
  int64_t used = 0;
  const auto part = [&](void*& buf, int64_t size) {
    buf = room.bytes + std::min<int64_t>(used, sizeof room.bytes);
    used += round_up(size - 512, 64);  // the slack is for the core's own kernels
  };
  part(d.a.buf, d.a.size), part(d.scratch.buf, d.scratch.size);
  if (request == a_scratch_b) part(d.b.buf, d.b.size);
  return used <= int64_t(sizeof room.bytes);
}
}  // namespace detail

// room: only with a descriptor that the library has filled itself.
template<class T> int gemm_blocked(gemm_problem<T> p, int mode, gemm_kernel_desc& d, stack_panels* room = nullptr) {
  assert(!room || d.kernel == own_descriptor<T>().kernel);
  if (p.m <= 0 || p.n <= 0) return 0;
  if (d.m_blk == 0 || d.n_blk == 0 || d.k_blk == 0) d.get_blks_size(&p.m, &p.n, &p.k, &d);
  const bool shallow = room && p.k <= 16;
  if (shallow) d.m_blk *= 8;  // in whole columns C comes faster, and the panel of A stays small
  if (mode == 0) mode = detail::usual_mode<T>(p.n, p.k, d);
  const loop_mode* const found =
      std::find_if(std::begin(loop_modes), std::end(loop_modes), [=](auto& row) { return row.number == mode; });
  if (found == std::end(loop_modes)) return 1;
  const loop_mode& walk = *found;
  const bool both_panels = walk.a == operand::panel && walk.b == operand::panel;  // the kernel does it all

  const T one{1};
  T beta = *p.beta;
  if (!both_panels) {
    if (!is_one(beta) && !((walk.overwrites || room) && is_zero(beta))) scale(p.m, p.n, beta, p.c, p.ldc), beta = one;
    if (is_zero(*p.alpha)) {
      if (is_zero(beta)) scale(p.m, p.n, beta, p.c, p.ldc);
      return 0;
    }
  }
  const transposition ta = transposition_of(*p.transa), tb = transposition_of(*p.transb);
  const auto unpacked = [&] {
    gemm_unpacked(ta, tb, p.m, p.n, p.k, *p.alpha, p.a, p.lda, p.b, p.ldb, beta, p.c, p.ldc);
  };
  if (walk.may_go_unpacked && (p.m < d.m_min || p.n < d.n_min || p.k < d.k_min)) return unpacked(), 0;

  if (room && walk.may_go_unpacked) {
    const int64_t rows = detail::multiply_few_columns(p, ta, tb, d.k_blk, !is_zero(beta));
    p.m -= rows, p.a += ta == transposition::none ? rows : rows * p.lda, p.c += rows;
    if (p.m == 0) return 0;
  }

  // Few rows or steps repay no panel of B, which is read where it lies: sums stay those of one. With few rows a panel
  // holds all of A, so that B can be read by whole columns, as memory gives it fastest.
  const bool holds_a = room && walk.b == operand::packed && p.m <= few_rows<T>(tb == transposition::none);
  const bool reads_b = walk.b == operand::packed && (holds_a || shallow);
  const gemm_request request = reads_b ? a_scratch : walk.request;  // a panel of B that stays empty costs time, too
  void* raw = nullptr;
  const int64_t block_depth = d.k_blk;
  if (both_panels || holds_a)
    d.k_blk = std::max(d.k_blk, p.k);  // the kernel takes the whole depth, and needs room for it
  d.get_bufs_size(request, cut_to_problem, &p.m, &p.n, &p.k, &d);
  d.k_blk = block_depth;
  // Strips a power of two apart would compete for the same lines of the caches. A caller's record keeps its sizes: its
  // own routine may have room for no more.
  if (room && walk.a == operand::packed && d.a.stride * sizeof(T) % 1024 == 0) {
    d.a.stride += per_cache_line<T>;
    d.a.size += std::min(d.m_blk, p.m) / d.mr * 64 + 64;
  }
  if (!room || !detail::place(request, d, *room)) {
    d.get_bufs(request, &raw, &d);
    if (qor_serv_check_ptr_and_warn(raw, precision<T>.name)) {
      if (!walk.may_go_unpacked) return 1;  // a panel can't be read as a matrix
      return unpacked(), 0;
    }
  }

  // Real values are never conjugated: a caller's own descriptor may leave those slots empty.
  const auto copy_of = [](transposition t, copy_fn* plain, copy_fn* transposed, copy_fn* conjugated) {
    return t == transposition::none                           ? plain
           : t == transposition::transposed || !is_complex<T> ? transposed
                                                              : conjugated;
  };
  copy_fn* const copy_a = copy_of(ta, d.copyan, d.copyat, d.copyac);
  copy_fn* const copy_b = copy_of(tb, d.copybn, d.copybt, d.copybc);
  const int64_t m_blk = walk.a == operand::panel ? p.m : d.m_blk,
                n_blk = walk.b == operand::panel                                ? p.n
                        : holds_a && tb == transposition::none && p.k > d.k_blk ? 128
                                                                                : d.n_blk;
  const bool one_depth = walk.a == operand::panel || walk.b == operand::panel;
  const int64_t k_blk = both_panels ? p.k : d.k_blk, k = one_depth ? std::min(p.k, k_blk) : p.k;
  const operand b_comes = reads_b ? operand::in_place : walk.b;
  const int32_t kernel_mode = reads_b                        ? padded_in_place_mode
                              : b_comes == operand::in_place ? in_place_mode
                                                             : panel_mode;
  // With one block of rows each piece of B is used once: it need not leave the second cache.
  const bool one_block = p.m <= m_blk;
  const int64_t piece = b_comes == operand::packed && one_block ? std::min<int64_t>(n_blk, 64) : n_blk;
  for (int64_t j0 = 0; j0 < p.n; j0 += n_blk)
    for (int64_t l = 0; l < k; l += k_blk)
      for (int64_t j = j0, end = std::min(p.n, j0 + n_blk); j < end; j += piece) {
        const int64_t columns = std::min(end - j, piece);
        const int64_t steps = std::min(k - l, k_blk),
                      depth = b_comes == operand::in_place ? steps : round_up(steps, d.kr);
        const T* b =
            b_comes == operand::panel ? p.b : p.b + (tb == transposition::none ? l + j * p.ldb : j + l * p.ldb);
        const int64_t* b_stride = &p.ldb;
        if (b_comes == operand::packed) {
          copy_b(&steps, &columns, b, &p.ldb, d.b.buf, &d.b.stride, nullptr);
          b = static_cast<T*>(d.b.buf), b_stride = &d.b.stride;
        }
        for (int64_t i = 0; i < p.m; i += m_blk) {
          const int64_t rows = std::min(p.m - i, m_blk);
          const T* a = p.a;
          const int64_t* a_stride = &p.lda;
          if (walk.a == operand::packed) {
            T* const panel = static_cast<T*>(d.a.buf) + (holds_a ? l * d.mr : 0);
            if (holds_a ? j == 0 : !one_block || j == j0)
              copy_a(&rows, &steps, p.a + (ta == transposition::none ? i + l * p.lda : l + i * p.lda), &p.lda, panel,
                  &d.a.stride, p.alpha);
            a = panel, a_stride = &d.a.stride;
          }
          d.kernel(p.transa, p.transb, &rows, &columns, &depth, &one, a, a_stride, b, b_stride, l == 0 ? &beta : &one,
              p.c + i + j * p.ldc, &p.ldc, d.scratch.buf, kernel_mode);
        }
      }
  if (raw) qor_serv_deallocate(raw);
  return 0;
}

}  // namespace qor::blas
