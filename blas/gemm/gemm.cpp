/*
 * Decides which routine computes C := alpha op(A) op(B) + beta C, and defines the exported
 * functions that lead there. The choice in gemm depends on the sizes, on beta and on the letter of
 * A, and beta is dealt with first: either C is multiplied in advance and the chosen routine adds
 * to it, or that routine overwrites C. The blocked routine can also be entered directly, with a
 * mode and a descriptor of the caller's. The pack functions lay down alpha op(X) as a plain
 * matrix, not as panels.
 */
#include "gemm.h"

#include "blocked.h"
#include "one_block.h"
#include "rank_one.h"
#include "unpacked.h"
#include "trans/transpose.h"

namespace qor::blas {

using namespace trans;

// C := beta C, column by column. A zero beta takes a branch that never multiplies the old numbers,
// so a NaN or an infinity in C doesn't live on as NaN.
template<class T> void scale(int64_t m, int64_t n, const T& beta, T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>;
  const T value = beta;                                        // which may lie in C
  const factor<T> by(value);
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    if (is_zero(value)) {
      clear(m, c);
      continue;
    }
    // Whole registers first, then single numbers: with L = 4 and m = 10, rows 0 to 7 go by
    // registers, rows 8 and 9 one by one. Nothing beyond row m is touched, as it may belong to the
    // caller.
    int64_t i = 0;
    for (; i + L <= m; i += L) store(c + i, by * load<register_of<T>>(c + i));
    for (; i < m; ++i) c[i] = c[i] * value;
  }
}

// Takes loose arguments and hands on the addresses of alpha and beta, so both must stay valid and
// unchanged until the call returns.
template<class T>
__attribute__((noinline))                                      // its frame would slow down the smallest products
int gemm_blocked(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k, const T& alpha, const T* a,
    int64_t lda, const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc, int loop_mode) {
  // Descriptor and room live in this frame and are lent to the call by address.
  gemm_kernel_desc d = own_descriptor<T>();
  stack_panels room;
  return gemm_blocked<T>({transa, transb, m, n, k, &alpha, a, lda, b, ldb, &beta, c, ldc}, loop_mode, d, &room);
}

// A scalar that lies in memory, part by part: where the caller has just written it so, one load of both would wait.
template<class T> static inline T read(const T& at) {
  if constexpr (is_complex<T>) {
    auto re = at.re, im = at.im;
    // Holding each part in a register of its own keeps the compiler from merging the two loads
    // into one.
    keep_in_register(re), keep_in_register(im);
    return {re, im};
  } else return at;
}

// Products add up in one of three ways, which are part of the result: what is added to a small C, what is too thin for
// panels, and all others. These go by blocks: in registers, from the first cache, or through all of them.
template<class T>
void gemm(const char* transa, const char* transb, int64_t m, int64_t n, int64_t k, const T& alpha_at, const T* a,
    int64_t lda, const T* b, int64_t ldb, const T& beta_at, T* c, int64_t ldc) {
  constexpr auto& p = precision<T>;
  // No exit for k = 0 here: C must still be multiplied by beta.
  if (m <= 0 || n <= 0) return;
  const T alpha = read(alpha_at), beta = read(beta_at);        // either may lie in C
  if (m <= small_limit && n <= small_limit && k >= 1 && k <= small_limit && is_one(beta) && m >= p.small_from &&
      n >= p.small_from)
    return gemm_small(*transa, *transb, m, n, k, alpha, a, lda, b, ldb, c, ldc);

  // A zero alpha rules out overwriting, because the function then returns before any block could
  // write to C: with alpha = beta = 0 it is scale that has to clear C.
  const bool by_blocks = m >= p.m_min && n >= p.nr && k >= depth_step,
             overwrites = by_blocks && is_zero(beta) && !is_zero(alpha);  // the first blocks of a sum do it themselves
  // This call comes before scale and isn't given beta, so it must replace the old C itself. With k
  // = 0 there is nothing to replace it with, and scale clears C instead.
  if (is_zero(beta) && !by_blocks && !is_zero(alpha) && same_letter(*transa, 'N') && std::max(m, n) <= small_limit &&
      k >= 1 && k < 8)  // from eight steps on some sums go by halves
    return gemm_small<T, true>(*transa, *transb, m, n, k, alpha, a, lda, b, ldb, c, ldc);
  // From here on beta is settled unless the blocks overwrite. A number 4 in C with beta = 0.5
  // becomes 2 now, and the products are added to that 2.
  if (!is_one(beta) && !overwrites) scale(m, n, beta, c, ldc);
  if (is_zero(alpha)) return;
  const T one{1};
  const transposition ta = transposition_of(*transa), tb = transposition_of(*transb);
  // Without blocks nothing is left to overwrite, so C already holds beta C and its factor is one.
  if (!by_blocks) return gemm_unpacked(ta, tb, m, n, k, alpha, a, lda, b, ldb, one, c, ldc);

  // The tests run from the smallest products to the largest, and their order matters: what fits
  // registers is never offered to the later routines.
  if (fits_registers<T>(m, n, k)) gemm_in_registers(ta, tb, m, n, k, alpha, a, lda, b, ldb, !overwrites, c, ldc);
  else if (fits_one_block<T>(m, n, k)) gemm_one_block(ta, tb, m, n, k, alpha, a, lda, b, ldb, !overwrites, c, ldc);
  else gemm_blocked(transa, transb, m, n, k, alpha, a, lda, b, ldb, overwrites ? beta : one, c, ldc, 0);
}

// to := alpha op(X) as a plain matrix.
template<class T>
static void lay_down(
    bool plain, int64_t rows, int64_t columns, const T& alpha, const T* x, int64_t ld, T* to, int64_t ldto) {
  if (rows <= 0 || columns <= 0) return;
  // Rows and columns are those of op(X), so a transposed x has them the other way round. The copy
  // takes the number of lines first, then their length, hence its swapped arguments. Any letter
  // but N transposes without conjugating, which suffices since the callers exist for real types
  // only.
  const scaled<T> change(alpha);
  if (plain) copy_lines(columns, rows, change, x, ld, to, ldto, next_reader::at_once);
  else transpose(rows, columns, change, x, ld, to, ldto, next_reader::at_once);
}

// The templates are defined in this source file, so other files can link only to the types
// instantiated here.
#define INSTANTIATE(p, T)                                                                                        \
  template void scale(int64_t, int64_t, const T&, T*, int64_t);                                                  \
  template void gemm(const char*, const char*, int64_t, int64_t, int64_t, const T&, const T*, int64_t, const T*, \
      int64_t, const T&, T*, int64_t);                                                                           \
  template int gemm_blocked(const char*, const char*, int64_t, int64_t, int64_t, const T&, const T*, int64_t,    \
      const T*, int64_t, const T&, T*, int64_t, int);
QOR_FOR_ALL(INSTANTIATE)

}  // namespace qor::blas

namespace qor {
using namespace blas;

// Sizes and scalars arrive by pointer. The plain form reads them and lets gemm choose, while the
// one with a mode goes straight to the blocks whatever the size, passes alpha and beta on as
// pointers and returns the result of that call.
#define EXPORTS(p, T)                                                                                               \
  void qor_blas_ry4_x##p##gemm(QOR_GEMM_ARGUMENTS(T)) {                                                             \
    gemm(transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                                     \
  }                                                                                                                 \
  int32_t qor_blas_ry4_x##p##gemm_par(QOR_GEMM_ARGUMENTS(T), int32_t mode, gemm_kernel_desc* desc) {                \
    return gemm_blocked<T>({transa, transb, *m, *n, *k, alpha, a, *lda, b, *ldb, beta, c, *ldc}, mode, *desc);      \
  }                                                                                                                 \
  void qor_blas_ry4_x##p##gemmger(const char* transx, const char* transy, const int64_t* m, const int64_t* n,       \
      const T* alpha, const T* x, const int64_t* incx, const T* y, const int64_t* incy, const T* beta, T* c,        \
      const int64_t* ldc) {                                                                                         \
    rank_one(transx, transy, *m, *n, *alpha, x, *incx, y, *incy, *beta, c, *ldc);                                   \
  }                                                                                                                 \
  void qor_blas_ry4_##p##gemm_mscale(const int64_t* m, const int64_t* n, const T* beta, T* c, const int64_t* ldc) { \
    scale(*m, *n, *beta, c, *ldc);                                                                                  \
  }
QOR_FOR_ALL(EXPORTS)

#define PACK_EXPORTS(p, T)                                                                                             \
  int64_t qor_blas_ry4_##p##gemm_pack_get_size(                                                                        \
      const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k) {                                  \
    constexpr auto& size = precision<T>;                                                                               \
    const auto padded = [](int64_t extent) { return round_up(extent, size.pack_step) + size.pack_gap; };               \
    return padded(same_letter(*identifier, 'A') ? *m : *n) * padded(*k) * int64_t(sizeof(T)) + 4096 + (4 << 20) + 128; \
  }                                                                                                                    \
  void qor_blas_ry4_x##p##gemm_pack(const char* identifier, const char* trans, const int64_t* m, const int64_t* n,     \
      const int64_t* k, const T* alpha, const T* from, const int64_t* ld, T* to, const int64_t* ldto) {                \
    const bool is_a = same_letter(*identifier, 'A');                                                                   \
    lay_down(same_letter(*trans, 'N'), is_a ? *m : *k, is_a ? *k : *n, *alpha, from, *ld, to, *ldto);                  \
  }
QOR_FOR_REAL(PACK_EXPORTS)

}  // namespace qor
