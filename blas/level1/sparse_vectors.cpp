// Sparse vectors against dense ones: values x at the 1-based positions of y that `index` names. A position
// may come twice; each step then sees what the one before it stored.
#include "numeric/ordered_sum.h"
#include "export.h"
#include "qor_blas_level1.h"

namespace qor::blas {
namespace {

using enum join;
using enum leftover;

// op(x_k, y_(k)) for each value in turn.
template<class X, class Y, class Op>
inline void for_each_value(int64_t nz, X* x, const int64_t* index, Y* y, const Op& op) {
#pragma GCC unroll 4
  // Positions count from 1, hence the - 1; none is checked, so each must lie within y, and an nz
  // of 0 or less touches nothing. Unrolling keeps the steps in order, which repeated positions
  // depend on: in gthrz with index {3, 3}, the first step moves y[2] to x[0] and clears it, so
  // x[1] becomes 0.
  for (int64_t k = 0; k < nz; ++k) op(x[k], y[index[k] - 1]);
}

// x_k y_(k), for complex values a register at a time.
template<class T, bool Conjugate> struct gathered_products {
  // Borrowed pointers: terms are computed from them when asked for, so all three arrays must
  // outlive the sum.
  const T* x;
  const int64_t* index;
  const T* y;
  T one(int64_t k) const {
    // A cdouble fills a whole register, so its single term is taken from the register product; the
    // other types multiply as scalars.
    if constexpr (sizeof(T) == 16) return lane<T, 1>(vector<1>(k), 0);
    else return conj_if<Conjugate>(x[k]) * y[index[k] - 1];
  }
  // Exists only for complex values and exactly one full register; real terms can be had from one()
  // alone.
  template<int L> requires(is_complex<T> && L == lanes_per_register<T>) register_of<T> vector(int64_t k) const {
    // Values of x lie side by side and load together, so k + L must not pass nz. Those of y may be
    // anywhere and are fetched one by one.
    register_of<T> u = load<register_of<T>>(x + k), v = load_one(y + index[k] - 1);
    // Puts the second y in the upper half, opposite x[k + 1]: with index {5, 2} and k = 0, v holds
    // y[4] and y[1].
    if constexpr (L == 2) v = _mm_movelh_ps(v, load_one(y + index[k + 1] - 1));
    // Only x is conjugated, as in one(): 1 + 2i and 3 + 4i give 11 - 2i here, and -5 + 10i without
    // this step.
    if constexpr (Conjugate) u = conj_parts(u);
    return multiply<T>(u, v);
  }
};
// Real and dotui sums leave Conjugate at false; dotci sets it.
template<sum_order Order, bool Conjugate = false, class T>
T sparse_dot(int64_t nz, const T* x, const int64_t* index, const T* y) {
  return ordered_sum<Order, T>(nz, gathered_products<T, Conjugate>{x, index, y});
}

// The macros below paste these names together from the precision letter, so renaming one breaks
// them. Rounding makes the order part of the result: ddoti adds as strided double dot products do,
// while sdoti does not follow the running order of strided float ones.
constexpr sum_order sdoti{4, 2, 8, pairs, halves}, ddoti{2, 4, 8, pairs, pairs};
// Two lanes match the two cfloat values of a register, so vector<2> can supply the terms.
constexpr sum_order cdotci{2, 1, 8, pairs, pairs, second_round}, cdotui = cdotci;
// Unlike the cfloat pair, these two differ, so they cannot share one constant without changing
// last digits. Neither lane count is the single cdouble of a register, so vector<2> and vector<4>
// do not exist for them.
constexpr sum_order zdotci{2, 1, 4}, zdotui{4, 1, 4, pairs, in_order};

}  // namespace

// clang-format off
#define VALUES(p, T)                                                                                                  \
  QOR_KERNEL void qor_blas_ry4_##p##axpyi(const int64_t* nz, const T* alpha, const T* x, const int64_t* indx, T* y) { \
    if (*nz > 0 && !is_zero(*alpha)) for_each_value(*nz, x, indx, y, [a = *alpha](T x, T& y) { y = y + a * x; });     \
  }                                                                                                                   \
  QOR_KERNEL void qor_blas_ry4_##p##gthr(const int64_t* nz, const T* y, T* x, const int64_t* indx) {                  \
    for_each_value(*nz, x, indx, y, [](T& x, const T& y) { x = y; });                                                 \
  }                                                                                                                   \
  QOR_KERNEL void qor_blas_ry4_##p##gthrz(const int64_t* nz, T* y, T* x, const int64_t* indx) {                       \
    for_each_value(*nz, x, indx, y, [](T& x, T& y) { x = y, y = T{}; });                                              \
  }                                                                                                                   \
  QOR_KERNEL void qor_blas_ry4_##p##sctr(const int64_t* nz, const T* x, const int64_t* indx, T* y) {                  \
    for_each_value(*nz, x, indx, y, [](const T& x, T& y) { y = x; });                                                 \
  }
// clang-format on
QOR_FOR_ALL(VALUES)

#define REAL_VALUES(p, T)                                                                                              \
  QOR_KERNEL T qor_blas_ry4_##p##doti(const int64_t* nz, const T* x, const int64_t* indx, const T* y) {                \
    return sparse_dot<p##doti>(*nz, x, indx, y);                                                                       \
  }                                                                                                                    \
  QOR_KERNEL void qor_blas_ry4_##p##roti(const int64_t* nz, T* x, const int64_t* indx, T* y, const T* c, const T* s) { \
    if (*nz <= 0 || (*c == 1 && *s == 0)) return;                                                                      \
    for_each_value(*nz, x, indx, y, [c = *c, s = *s](T& x, T& y) {                                                     \
      const T u = x, w = y;                                                                                            \
      x = u * c + s * w;                                                                                               \
      y = w * c - u * s;                                                                                               \
    });                                                                                                                \
  }
QOR_FOR_REAL(REAL_VALUES)

#define COMPLEX_VALUES(p, T)                                                                                           \
  QOR_KERNEL void qor_blas_ry4_##p##dotci(T* result, const int64_t* nz, const T* x, const int64_t* indx, const T* y) { \
    *result = sparse_dot<p##dotci, true>(*nz, x, indx, y);                                                             \
  }                                                                                                                    \
  QOR_KERNEL void qor_blas_ry4_##p##dotui(T* result, const int64_t* nz, const T* x, const int64_t* indx, const T* y) { \
    *result = sparse_dot<p##dotui>(*nz, x, indx, y);                                                                   \
  }
QOR_FOR_COMPLEX(COMPLEX_VALUES)

}  // namespace qor::blas
