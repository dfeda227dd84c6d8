// The descriptor's own routines: kernel tables, block sizes, buffers, panel copies.
#include <algorithm>
#include <cstring>

#include "blas/complex_parts.h"
#include "block_product.h"
#include "qor_blas_gemm.h"
#include "qor_core.h"

namespace qor::blas {

// Backs a kernel descriptor that callers fill, size and give buffers before they call the kernel
// it names. get_kernel sets register sizes and function pointers, get_blks_size picks the block
// sizes still zero, get_bufs_size turns both into byte counts and strides, and get_bufs places the
// parts in one allocation. Each step reads what the one before left in the descriptor, so the
// order matters. The copies then write panels with those strides, and the kernel hands panels or a
// plain B to block_product.
#define BLOCK_PRODUCT(p, T) template void block_product<T>::run() const;
QOR_FOR_ALL(BLOCK_PRODUCT)

namespace {

// Alpha goes into the panel of A here and copy_b ignores it, so a product made with both copies is
// scaled once.
template<class T, transposition Op>
void copy_a(const int64_t* m, const int64_t* k, const void* a, const int64_t* lda, void* panel, const int64_t* stride,
    const void* alpha) {
  // Groups are whole strips of mr rows, so i / mr is the number of the strip where a group starts.
  // Stepping a by i rows fits only an untransposed A; a transposed one is done in a single pass
  // with i = 0. With doubles, a stride of 1024 is 8192 bytes, a multiple of 2048, and splits the
  // rows into groups of eight strips.
  constexpr int64_t mr = precision<T>.mr;
  // Strips a multiple of 2 KB apart compete for the same places of the first cache, which has room for eight.
  const int64_t most = Op == transposition::none && *stride * sizeof(T) % 2048 == 0 ? 8 * mr : *m;
  for (int64_t i = 0; i < *m; i += most)
    pack_a<T, Op>(std::min(most, *m - i), *k, static_cast<const T*>(a) + i, *lda,
        static_cast<T*>(panel) + i / mr * *stride, *stride, factor<T>(*static_cast<const T*>(alpha)));
}
// Takes an alpha it doesn't use, to have the same signature as copy_a and fit the same table of
// copy functions.
template<class T, transposition Op>
void copy_b(const int64_t* k, const int64_t* n, const void* b, const int64_t* ldb, void* panel, const int64_t* stride,
    const void*) {
  pack_b<T, Op>(*k, *n, static_cast<const T*>(b), *ldb, static_cast<T*>(panel), *stride);
}

// op(B) letter by letter, as the plain form reads it: for real values every letter but N transposes.
template<class T>
void kernel(const char*, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k, const void*,
    const void* a, const int64_t* a_stride, const void* b, const int64_t* b_stride, const void* beta, void* c,
    const int64_t* ldc, void* scratch, int32_t mode) {
  // In panel mode transb has no say, since the copy already applied op(B).
  const b_operand form = mode == panel_mode ? b_operand::panel : plain_form<T>(transposition_of(*transb));
  // Of beta only whether it is zero goes on: 1 and 2 start the same block product.
  block_product<T>{*m, *n, *k, static_cast<const T*>(a), *a_stride, static_cast<const T*>(b), *b_stride, form,
      mode == padded_in_place_mode, !is_zero(*static_cast<const T*>(beta)), static_cast<T*>(c), *ldc,
      static_cast<real_of<T>*>(scratch)}
      .run();
}

// The operands of a product of real A and complex B: A unscaled, and alpha op(B) as two panels, one of its
// real and one of its imaginary parts.
template<class R>
int32_t pack_real(int32_t format, const char* trans, const void*, const void*, const void*, const int64_t* m,
    const int64_t* k, const void* from, const int64_t* ld, void** panel, const int64_t* stride, const void*) {
  // Any other format is refused with 1 before a panel is touched.
  if (format != panels_for_real_by_complex) return 1;
  const R* a = static_cast<const R*>(from);
  // The argument is an array of panels, as for pack_parts, but a real A fills just the first.
  R* to = static_cast<R*>(*panel);
  if (same_letter(*trans, 'N')) pack_a<R, transposition::none>(*m, *k, a, *ld, to, *stride, unscaled());
  else pack_a<R, transposition::transposed>(*m, *k, a, *ld, to, *stride, unscaled());
  return 0;
}
template<class R>
int32_t pack_parts(int32_t format, const char* trans, const void*, const void*, const void*, const int64_t* k,
    const int64_t* n, const void* from, const int64_t* ld, void** panels, const int64_t* stride, const void* alpha) {
  using C = complex_value<R>;
  if (format != panels_for_real_by_complex) return 1;
  // Without depth there is nothing to pack, which counts as success; neither alpha nor B is read.
  if (*k <= 0) return 0;
  const C* b = static_cast<const C*>(from);
  // An ld of 20 reals is 10 complex elements from column to column. The depth of a strip is
  // rounded up, and the steps past k are filled with zeros below.
  const int64_t ldb = *ld / 2, depth = round_up(*k, depth_step);               // ld counts reals
  const transposition t = transposition_of(*trans);
  const bool plain = t == transposition::none;
  R *re = static_cast<R*>(panels[0]), *im = static_cast<R*>(panels[1]);
  // Both panels have the same layout: a strip lies at the same offset in the real and in the
  // imaginary one.
  for_each_strip<R>(*n, *stride, depth, [&](const column_strip& s) {
    const two_parts<R> to{re + s.offset, im + s.offset, s.width};
    // The two distances trade places with the transposition. In a plain B columns are ldb apart
    // and the depth runs by 1; otherwise columns of op(B) are neighbours and the depth runs by
    // ldb.
    split_lines(t == transposition::conjugated, s.columns, *k, b + s.first * (plain ? ldb : 1), plain ? ldb : 1,
        plain ? 1 : ldb, *static_cast<const C*>(alpha), false, to);
    // Where the rounded part of the depth begins. With a width of 4, k = 5 and a depth of 8, that
    // is element 20, and 20 to 31 become zero.
    const int64_t values = *k * s.width;
    for (R* part : {to.re, to.im}) {
      // A last strip may have fewer columns than its width: each step gets zeros in the places
      // left over, so the whole width holds defined numbers.
      for (int64_t l = 0; l < *k; ++l) std::fill(part + l * s.width + s.columns, part + (l + 1) * s.width, R{});
      std::fill(part + values, part + depth * s.width, R{});
    }
  });
  return 0;
}

// For op N, T and C: the copies of A, then those of B. Exported ones go by their exported addresses.
template<class T>
constexpr transposition adjoint = is_complex<T> ? transposition::conjugated : transposition::transposed;
// fill reads these by position, so the order has to stay: none, transposed, adjoint for A, then
// the same for B.
template<class T>
constexpr copy_fn* copies[] = {copy_a<T, transposition::none>, copy_a<T, transposition::transposed>,
    copy_a<T, adjoint<T>>, copy_b<T, transposition::none>, copy_b<T, transposition::transposed>, copy_b<T, adjoint<T>>};
// For real values the adjoint is the transpose, so the transposing copies stand twice. A
// specialization has to be declared before anything instantiates the general table for its type.
template<>
constexpr copy_fn* copies<double>[] = {qor_blas_ry4_dgemm_copyan, qor_blas_ry4_dgemm_copyat, qor_blas_ry4_dgemm_copyat,
    qor_blas_ry4_dgemm_copybn, qor_blas_ry4_dgemm_copybt, qor_blas_ry4_dgemm_copybt};
template<>
constexpr copy_fn* copies<cdouble>[] = {qor_blas_ry4_zgemm_copyan, qor_blas_ry4_zgemm_copyat, qor_blas_ry4_zgemm_copyac,
    qor_blas_ry4_zgemm_copybn, qor_blas_ry4_zgemm_copybt, qor_blas_ry4_zgemm_copybc};

// The index is only recorded: each one gets the same kernel, sizes and copies. Block sizes and
// buffers aren't touched, so those left from earlier use remain.
template<class T> void fill(int32_t index, gemm_kernel_desc* d) {
  constexpr auto& p = precision<T>;
  d->kernel_index = index, d->flags = p.flags;
  d->mr = p.mr, d->nr = p.nr, d->kr = depth_step;
  d->m_min = p.m_min, d->n_min = 4, d->k_min = 4;
  d->copyan = copies<T>[0], d->copyat = copies<T>[1], d->copyac = copies<T>[2];
  d->copybn = copies<T>[3], d->copybt = copies<T>[4], d->copybc = copies<T>[5];
  // The packers for real A and complex B belong to the descriptor of the real type; pack_parts
  // reads complex elements itself.
  if constexpr (is_complex<T>) d->pack_a = d->pack_b = nullptr;
  else d->pack_a = pack_real<T>, d->pack_b = pack_parts<T>;
  d->scratch_mult = p.scratch_mult, d->kernel = kernel<T>;
}

// Sizes that are set already stay.
template<class T> void block_sizes(int64_t n, int64_t k, gemm_kernel_desc* d) {
  // fill has to come first, since kr and nr are read here.
  constexpr auto& p = precision<T>;
  if (d->k_blk == 0) {
    // A short depth is one block of at least 128: k = 100 gives 128.
    if (k < 256) d->k_blk = std::max<int64_t>(round_up(k, d->kr), 128);
    else if (is_complex<T>) d->k_blk = k <= 1024 ? 128 : 256;
    else d->k_blk = k > 256 && k < 512 ? round_up(k / 2, d->kr) : 256;
  }
  if (d->m_blk == 0) {
    // Starts as zeros, so if the query leaves the first entry alone, the regular m_blk is taken
    // whatever the fourth says.
    int64_t cache[5] = {};
    qor_serv_cache_info(cache);
    d->m_blk = cache[0] != 0 && cache[3] <= 4 << 20 ? p.m_blk_small_cache : p.m_blk;
  }
  // An n of zero still gives one strip. Rounding comes after the limit; with nr = 4, n = 10 gives
  // 12.
  if (d->n_blk == 0) d->n_blk = round_up(std::min(std::max(n, d->nr), p.n_blk_limit), d->nr);
}

// Which parts a request covers: 'a' and 'b' are the panels, 's' the scratch. Unknown requests
// cover none.
constexpr bool has(int32_t request, char part) {
  switch (request) {
    case a_scratch_b: return true;
    case a_panel: return part == 'a';
    case b_panel: return part == 'b';
    case sizes_of_both: return part != 's';
    case scratch_b: return part != 'a';
    case a_scratch: return part != 'b';
    case scratch_only: return part == 's';
    default: return false;
  }
}

template<class T>
int32_t buffer_sizes(
    int32_t request, int32_t extents, const int64_t* m, const int64_t* n, const int64_t* k, gemm_kernel_desc* d) {
  // The range test relies on a_scratch_b being the lowest request and scratch_only the highest.
  if (request < a_scratch_b || request > scratch_only || (extents != cut_to_problem && extents != whole_blocks))
    return 1;
  // The problem's own extents are read only when blocks are cut to it. Rounding follows the cut,
  // because a partial strip takes the room of a full one.
  const auto extent = [&](int64_t block, const int64_t* limit, int64_t step) {
    return round_up(extents == whole_blocks ? block : std::min(block, *limit), step);
  };
  // Block sizes have to be chosen by now: one that is still zero makes the extent zero.
  const int64_t rows = extent(d->m_blk, m, d->mr), columns = extent(d->n_blk, n, d->nr),
                depth = extent(d->k_blk, k, d->kr);
  const int64_t element = sizeof(T), slack = 512;
  // Sizes are in bytes, strides in elements from one strip to the next, and align is a power of
  // two: 12 means 4096 bytes.
  if (has(request, 'a')) d->a.size = rows * depth * element + slack, d->a.stride = d->mr * depth, d->a.align = 12;
  if (has(request, 'b')) d->b.size = columns * depth * element + slack, d->b.stride = d->nr * depth, d->b.align = 12;
  // Room for scratch_mult strips of B, nr wide and one block deep.
  if (has(request, 's')) d->scratch.size = depth * d->nr * element * d->scratch_mult + slack, d->scratch.align = 7;
  return 0;
}

// One block for all parts, each aligned inside it. A null block is the caller's to notice.
template<class T> int32_t buffers(int32_t request, void** raw, gemm_kernel_desc* d) {
  *raw = nullptr;
  // sizes_of_both only asks for sizes and can't be allocated. The caller's pointer is null by
  // then.
  if (request < a_scratch_b || request > scratch_only || request == sizes_of_both) return 1;
  int64_t bytes = 0;
  // Twice the alignment is added for each part, 8192 bytes for an align of 12, while placing it
  // skips at most 4095.
  const auto add = [&](int64_t size, int64_t align) { bytes += size + (int64_t(2) << int32_t(align)); };
  if (has(request, 'a')) add(d->a.size, d->a.align);
  if (has(request, 's')) add(d->scratch.size, d->scratch.align);
  if (has(request, 'b')) add(d->b.size, d->b.align);
  *raw = qor_serv_allocate(bytes, 128);
  // The buffer pointers in the descriptor keep their old values then.
  if (!*raw) return 0;
  char* next = static_cast<char*>(*raw);
  const auto place = [&](void*& part, int64_t size, int64_t align) {
    const uintptr_t step = uintptr_t(1) << int32_t(align);
    // The negated address, masked, is the distance to the next multiple of step: from 4112 with a
    // step of 4096 it is 4080, which leads to 8192.
    part = next += -reinterpret_cast<uintptr_t>(next) & (step - 1);
    next += size;
  };
  if (has(request, 'a')) place(d->a.buf, d->a.size, d->a.align);
  if (has(request, 's')) place(d->scratch.buf, d->scratch.size, d->scratch.align);
  // The panel of B moves on by a further 256 bytes when the scratch has align 7. The spare room
  // covers it: at most 127 + 256 + 4095 bytes are skipped, and 256 + 8192 were added.
  if (request == scratch_b && !is_complex<T>) next += int64_t(2) << int32_t(d->scratch.align);
  if (has(request, 'b')) place(d->b.buf, d->b.size, d->b.align);
  return 0;
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

// The exported functions of one precision. zero_desc belongs before get_kernel, as it also clears
// the register sizes and function pointers; it makes the block sizes zero, which get_blks_size
// takes as free to choose. Sizes given to set_blks_size stay, and a zero among them is chosen
// later. get_optimal_kernel uses its condition as the index, 0 or 1. free_bufs takes the raw
// pointer from get_bufs, not the aligned ones in the descriptor.
#define DESCRIPTOR(p, T)                                                                                               \
  void qor_blas_ry4_##p##gemm_num_kernels(int32_t* number) { *number = precision<T>.kernels; }                         \
  int32_t qor_blas_ry4_##p##gemm_api_support() { return 1; }                                                           \
  int32_t qor_blas_ry4_##p##gemm_get_kernel(int32_t index, gemm_kernel_desc* d) {                                      \
    if (index < 0 || index >= precision<T>.kernels) return 1;                                                          \
    fill<T>(index, d);                                                                                                 \
    d->get_blks_size = qor_blas_ry4_##p##gemm_get_blks_size;                                                           \
    d->get_bufs_size = qor_blas_ry4_##p##gemm_get_bufs_size;                                                           \
    d->get_bufs = qor_blas_ry4_##p##gemm_get_bufs;                                                                     \
    return 0;                                                                                                          \
  }                                                                                                                    \
  void qor_blas_ry4_##p##gemm_get_optimal_kernel(gemm_kernel_desc* d) {                                                \
    qor_blas_ry4_##p##gemm_get_kernel(precision<T>.kernels > 1 && qor_serv_get_microarchitecture() == 66, d);          \
  }                                                                                                                    \
  int32_t qor_blas_ry4_##p##gemm_zero_desc(gemm_kernel_desc* d) {                                                      \
    const gemm_kernel_desc old = *d;                    /* what every fill sets stays */                                                  \
    std::memset(d, 0, sizeof *d);                                                                                      \
    d->m_min = old.m_min, d->n_min = old.n_min, d->k_min = old.k_min, d->scratch_mult = old.scratch_mult;              \
    return 0;                                                                                                          \
  }                                                                                                                    \
  void qor_blas_ry4_##p##gemm_set_blks_size(int64_t m_blk, int64_t n_blk, int64_t k_blk, gemm_kernel_desc* d) {        \
    d->m_blk = m_blk, d->n_blk = n_blk, d->k_blk = k_blk;                                                              \
  }                                                                                                                    \
  void qor_blas_ry4_##p##gemm_get_blks_size(const int64_t*, const int64_t* n, const int64_t* k, gemm_kernel_desc* d) { \
    block_sizes<T>(*n, *k, d);                                                                                         \
  }                                                                                                                    \
  int32_t qor_blas_ry4_##p##gemm_get_bufs_size(                                                                        \
      int32_t request, int32_t extents, const int64_t* m, const int64_t* n, const int64_t* k, gemm_kernel_desc* d) {   \
    return buffer_sizes<T>(request, extents, m, n, k, d);                                                              \
  }                                                                                                                    \
  int32_t qor_blas_ry4_##p##gemm_get_bufs(int32_t request, void** raw, gemm_kernel_desc* d) {                          \
    return buffers<T>(request, raw, d);                                                                                \
  }                                                                                                                    \
  void qor_blas_ry4_##p##gemm_free_bufs(void* raw) { qor_serv_deallocate(raw); }
QOR_FOR_ALL(DESCRIPTOR)

int32_t qor_blas_ry4_get_ikernel_api_version() { return 2; }
int32_t qor_blas_ry4_get_kernel_api_version() { return 1; }
int32_t qor_blas_ry4_get_bkernel_api_version() { return 1; }

// For copies of A the two extents are m and k, for copies of B k and n. Double has no conjugating
// copies, so its table names the transposing ones instead.
#define COPY(name, copy, T, op)                                                                              \
  void qor_blas_ry4_##name(const int64_t* rows, const int64_t* columns, const void* from, const int64_t* ld, \
      void* panel, const int64_t* stride, const void* alpha) {                                               \
    copy<T, transposition::op>(rows, columns, from, ld, panel, stride, alpha);                               \
  }
// clang-format off
COPY(dgemm_copyan, copy_a, double, none) COPY(dgemm_copyat, copy_a, double, transposed)
COPY(dgemm_copybn, copy_b, double, none) COPY(dgemm_copybt, copy_b, double, transposed)
COPY(zgemm_copyan, copy_a, cdouble, none) COPY(zgemm_copyat, copy_a, cdouble, transposed) COPY(zgemm_copyac, copy_a, cdouble, conjugated)
COPY(zgemm_copybn, copy_b, cdouble, none) COPY(zgemm_copybt, copy_b, cdouble, transposed) COPY(zgemm_copybc, copy_b, cdouble, conjugated)

}  // namespace qor
