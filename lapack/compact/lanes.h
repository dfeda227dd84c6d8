// What the factorizations of compact groups share: their packs, and quotients and roots as each road forms them.
#pragma once
#include "blas/compact/group.h"
#include "lapack/work_size.h"
#include "qor_core.h"

namespace qor::lapack::compact {

using namespace blas::compact;

// Single precision divides and takes roots exactly in packs that are one register wide, on processors whose registers
// are no wider; else it refines estimates.
enum class quotients { exact, refined };

template<class V> inline V reciprocal(V x, quotients by) {
  if constexpr (std::is_same_v<V, f32x4>)
    if (by == quotients::refined) return refined_reciprocal(x);
  return 1 / x;
}
inline f64x2 root(f64x2 x, quotients) { return _mm_sqrt_pd(x); }
inline f32x4 root(f32x4 x, quotients by) { return by == quotients::refined ? refined_root(x) : f32x4(_mm_sqrt_ps(x)); }

// Complex ones are never estimated; the larger part divides the smaller, so that large numbers have reciprocals too.
template<class V> inline complex_value<V> reciprocal(complex_value<V> x, quotients) {
  const auto by_real = absolute(x.re) >= absolute(x.im);
  const V large = by_real ? x.re : x.im, small = by_real ? x.im : x.re;
  const V t = small / large, d = large + small * t;
  return {(by_real ? one<V>() : t) / d, -(by_real ? t : one<V>()) / d};
}

// work(strip, quotients) for all matrices of a group, the last pack included.
template<class T, class Work> inline void for_each_lanes(int32_t format, int64_t nm, const Work& work) {
  const int32_t processor = qor_serv_cpu_detect();
  const bool narrow = format == 181 && (processor < 4 || processor > 7);
  for_each_strip<T>(packs::all, format, nm, [&]<class E>(const strip<E>& at) {
    if constexpr (!std::is_same_v<E, T>) work(at, narrow ? quotients::exact : quotients::refined);
  });
}

template<class E>
inline lanes_matrix<E> matrix_at(
    const strip<E>& at, int32_t layout, parts_of<E>* a, int64_t lda, int64_t m, int64_t n) {
  return layout == 102 ? at.of(a, lda, n) : at.of(a, lda, m).transposed();
}
// A column that all packs share.
template<class E> inline lanes_matrix<E> work_at(const strip<E>& at, parts_of<E>* work) {
  return strip<E>{0, at.lane, at.width}.of(work, 0, 1);
}

// What work needs for n elements of a pack.
template<class T> inline real_of<T> compact_work_size(int32_t format, int64_t n) {
  const int64_t width = compact_width<T>(format);
  return lapack::work_size<real_of<T>>((width ? width : -1) * compact_parts<T> * n);
}

}  // namespace qor::lapack::compact
