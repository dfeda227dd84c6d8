// What the symmetric routines share: a triangle's rows, its scaling, full tiles of symmetric blocks, a work buffer, and
// plain loops for when there is none.
#pragma once
#include <algorithm>
#include <array>

#include "blas/gemm/gemm.h"
#include "numeric/options.h"
#include "numeric/work_array.h"
#include "qor_core.h"

namespace qor::blas {

// f(j, first row, end of rows) for each column of a triangle.
template<class F> void for_each_column(triangle t, int64_t n, const F& f) {
  for (int64_t j = 0; j < n; ++j) t == triangle::upper ? f(j, int64_t(0), j + 1) : f(j, j, n);
}

// A real number that stands for a scalar of T: alpha and beta of Hermitian routines.
template<class T> T widened(real_of<T> x) {
  if constexpr (is_complex<T>) return {x, 0};
  else return x;
}

// C := beta C; zero stores zeros unread. A Hermitian diagonal loses its imaginary parts.
template<bool Hermitian, class T, class S>
void scale_triangle(triangle t, int64_t n, const S& beta, T* c, int64_t ldc) {
  for_each_column(t, n, [&](int64_t j, int64_t from, int64_t to) {
    T* const column = c + j * ldc;
    if (is_zero(beta)) clear(to - from, column + from);
    else
      for (int64_t i = from; i < to; ++i) column[i] = beta * column[i];
    if constexpr (Hermitian) column[j].im = 0;
  });
}

// alpha S as a full square, S being the symmetric or Hermitian matrix that a triangle of A stores.
template<bool Hermitian, class T>
void expand(triangle t, int64_t n, const T& alpha, const T* a, int64_t lda, T* tile, int64_t ld) {
  for_each_column(t, n, [=](int64_t j, int64_t from, int64_t to) QOR_INLINE {
    for (int64_t i = from; i < to; ++i) {
      asm("");  // or the compiler prepares for vectors, which takes longer than most columns
      T x = a[i + j * lda];
      if constexpr (Hermitian) {
        if (i == j) x.im = 0;
        tile[j + i * ld] = conj(x), tile[i + j * ld] = x;  // on the diagonal x stays
      } else tile[i + j * ld] = tile[j + i * ld] = alpha * x;
    }
  });
}

// A buffer of one call; up to Near bytes need no memory but the stack's. Without memory the core has warned, if a
// routine's name was given.
template<class T, int64_t Near = 16 * 1024> class work_tile {
public:
  explicit work_tile(int64_t elements, const char* warn_as = nullptr) {
    if (elements <= int64_t(sizeof near / sizeof(T))) return;
    far = take_work<T>(elements), at = far.get();
    if (warn_as) qor_serv_check_ptr_and_warn(at, warn_as);
  }
  work_tile(const work_tile&) = delete;  // it points into itself
  operator T*() const { return at; }

private:
  alignas(64) char near[Near];
  work_array<T> far;
  T* at = reinterpret_cast<T*>(near);
};

// Routine::run<N> for the order N = n, 4 to Routine::most.
template<class Routine, class Signature> inline Signature* of_order(int64_t n) {
  static constexpr auto by_order = []<int... N>(std::integer_sequence<int, N...>) {
    return std::array<Signature*, sizeof...(N)>{Routine::template run<N + 4>...};
  }(std::make_integer_sequence<int, Routine::most - 3>());
  return by_order[n - 4];
}

// C += alpha P Q on the given rows of each column, p(i, l) and q(l, j) being the elements.
template<class T, class P, class Q>
void add_plain_product(
    int64_t from, int64_t to, int64_t j, int64_t k, const T& alpha, const P& p, const Q& q, T* c, int64_t ldc) {
  for (int64_t l = 0; l < k; ++l) {
    const T t = alpha * q(l, j);
    for (int64_t i = from; i < to; ++i) c[i + j * ldc] += t * p(i, l);
  }
}

// Elements of op(A).
template<class T> auto elements(const T* a, int64_t lda, transposition t) {
  return [=](int64_t i, int64_t j) {
    return t == transposition::none         ? a[i + j * lda]
           : t == transposition::transposed ? a[j + i * lda]
                                            : conj(a[j + i * lda]);
  };
}

}  // namespace qor::blas
