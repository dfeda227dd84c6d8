// Groups of small matrices in the compact layout, as algorithms see them: matrices whose element is a register of
// neighbours, each from a matrix of its own. What is written for one matrix then computes several.
#pragma once
#include "numeric/registers.h"
#include "qor_blas_compact.h"

namespace qor::blas::compact {

// What the registers of an element, or the element itself, are made of.
template<class V> struct scalar_in {
  using type = V;
};
template<class V> requires requires(V v) { v[0]; } struct scalar_in<V> {
  using type = std::remove_cvref_t<decltype(std::declval<V>()[0])>;
};
template<class E> using parts_of = typename scalar_in<real_of<E>>::type;

template<class T> struct element_type {
  using type = register_of<T>;
};
template<class R> struct element_type<complex_value<R>> {
  using type = complex_value<register_of<R>>;
};
template<class T> using element_of = typename element_type<T>::type;

template<class E, class T> inline E in_all_lanes(const T& x) {
  if constexpr (std::is_same_v<E, T>) return x;
  else if constexpr (is_complex<T>) return {broadcast(x.re), broadcast(x.im)};
  else return broadcast(x);
}

template<class E> inline E one() {
  if constexpr (is_complex<E>) return {one<real_of<E>>(), real_of<E>{}};
  else return E{} + 1;
}

// One register width of matrices, or one matrix, of one pack. Steps count scalars.
template<class E> struct lanes_matrix {
  using R = parts_of<E>;
  using V = real_of<E>;
  R* first;
  int64_t down, right, imaginary;                            // exchange down and right: transposed, or row-major

  E operator()(int64_t i, int64_t j) const {
    const R* at = first + i * down + j * right;
    if constexpr (is_complex<E>) return {load<V>(at), load<V>(at + imaginary)};
    else return load<V>(at);
  }
  void set(int64_t i, int64_t j, const E& x) const {
    R* at = first + i * down + j * right;
    store(at, real(x));
    if constexpr (is_complex<E>) store(at + imaginary, x.im);
  }
  lanes_matrix transposed() const { return {first, right, down, imaginary}; }
  lanes_matrix transposed_if(bool turned) const { return turned ? transposed() : *this; }
};

// The place of such matrices in every group of a call.
template<class E> struct strip {
  int64_t pack, lane, width;

  // Of a group by columns that stores `columns` of them, or by rows turned to columns.
  lanes_matrix<E> of(const parts_of<E>* group, int64_t ld, int64_t columns) const {
    const int64_t element = width * compact_parts<E>;
    return {const_cast<parts_of<E>*>(group) + pack * ld * columns * element + lane, element, ld * element, width};
  }
};

enum class packs {
  whole,                                                     // GEMM and TRSM leave a partial last pack alone,
  all                                                        // LAPACK computes it
};

// work(strip<E>) for all strips of a group. In an unknown format each matrix is a pack for GEMM and TRSM, and E is T;
// LAPACK finds no pack.
template<class T, class Work> inline void for_each_strip(packs which, int32_t format, int64_t nm, const Work& work) {
  const int64_t width = compact_width<T>(format);
  if (width) {
    const int64_t count = (which == packs::all ? nm + width - 1 : nm) / width;
    for (int64_t pack = 0; pack < count; ++pack)
      for (int64_t lane = 0; lane < width; lane += lanes_per_register<real_of<T>>)
        work(strip<element_of<T>>{pack, lane, width});
  } else if (which == packs::whole)
    for (int64_t pack = 0; pack < nm; ++pack) work(strip<T>{pack, 0, 1});
}

// One Newton step on the rounded quotient. It adds no digits, but zeros and infinities become NaN in it.
inline f32x4 refined_reciprocal(f32x4 x) {
  const f32x4 e = 1 / x;
  return (e + e) - ((x * e) * e);
}
// Quotients by x. Registers of single precision are multiplied by its refined reciprocal.
template<class V> class division {
  static constexpr bool refined = std::is_same_v<V, f32x4>;
  V by;

public:
  division() = default;
  explicit division(V x) : by(x) {
    if constexpr (refined) by = refined_reciprocal(x);
  }
  V operator()(V a) const { return refined ? a * by : a / by; }
  complex_value<V> operator()(complex_value<V> a) const { return {(*this)(a.re), (*this)(a.im)}; }
};
// The same for the root; numbers below the normal ones count as zeros, and infinity becomes NaN.
inline f32x4 refined_root(f32x4 x) {
  const auto normal = absolute(x) >= 0x1p-126f;
  const f32x4 e = normal ? 1 / f32x4(_mm_sqrt_ps(normal ? x : one<f32x4>())) : f32x4{};
  const f32x4 t = x * e;
  return (t * (e * t - 3)) * -0.5f;
}

}  // namespace qor::blas::compact
