// Products by blocks that are but one block, and so small that a descriptor and buffers would take as long as they do.
#pragma once
#include "small_operands.h"

namespace qor::blas {

// Sums in registers, as many as there are: up to eleven rows and columns. Single precision is faster by tiles.
template<class T> constexpr bool fits_registers(int64_t m, int64_t n, int64_t k) {
  return !std::is_same_v<T, float> && std::max(m, n) <= 11 && small_operand<T>::fits(m, k);
}
template<class T>
__attribute__((noinline)) void gemm_in_registers(transposition ta, transposition tb, int64_t m, int64_t n, int64_t k,
    const T& alpha, const T* a, int64_t lda, const T* b, int64_t ldb, bool add, T* c, int64_t ldc) {
  using enum transposition;
  using V = register_of<T>;
  small_operand<T> x, y;
  if (ta == conjugated)
    x.lay_out(false, m, k, a, lda, [by = factor<T>(alpha)](const V& v) { return by * conj_register<T, true>(v); });
  else x.lay_out(ta == none, m, k, a, lda, scaled<T>(alpha));
  if (tb == conjugated) y.lay_out(true, n, k, b, ldb, [](const V& v) { return conj_register<T, true>(v); });
  else y.lay_out(tb != none, n, k, b, ldb, unchanged<T>{});
  if (m % 2 == 1) y.fill_depth(n, k);
  small_part_of<false>(false, elements_of::rectangle, m, n, k, +x, +y, c, ldc,
      [add](const V& old, const V& sum) { return add ? V(sum + old) : sum; });
}

// op(A) as a panel on the stack, strips of B one by one. pads: odd rows add up as if B were a panel, too.
inline constexpr int64_t small_panel = 8 * 1024, small_depth = 128;
template<class T> constexpr bool fits_one_block(int64_t m, int64_t n, int64_t k) {
  constexpr int64_t parts = detail::parts<T>;
  return k <= small_depth &&
         round_up(m, precision<T>.mr) * round_up(k, depth_step) * int64_t(sizeof(T)) <= small_panel &&
         m * n * k * parts * parts <= 32 * 32 * 32;
}
template<class T>
__attribute__((noinline)) void gemm_one_block(transposition ta, transposition tb, int64_t m, int64_t n, int64_t k,
    const T& alpha, const T* a, int64_t lda, const T* b, int64_t ldb, bool add, T* c, int64_t ldc,
    bool pads = !std::is_same_v<T, float>) {
  using enum transposition;
  constexpr int64_t mr = precision<T>.mr;
  alignas(64) T panel[small_panel / sizeof(T)];
  alignas(64) char scratch[small_depth * 64];
  const int64_t stride = mr * round_up(k, depth_step);
  const factor<T> by(alpha);
  if (ta == none) pack_a<T, none>(m, k, a, lda, panel, stride, by);
  else if (!is_complex<T> || ta == transposed) pack_a<T, transposed>(m, k, a, lda, panel, stride, by);
  else pack_a<T, conjugated>(m, k, a, lda, panel, stride, by);
  block_product<T>{
      m, n, k, panel, stride, b, ldb, plain_form<T>(tb), pads, add, c, ldc, reinterpret_cast<real_of<T>*>(scratch)}
      .run();
}

}  // namespace qor::blas
