// C := alpha op(A) op(B) + beta C for each matrix of a group.
#include "group.h"
#include "numeric/ordered_sum.h"
#include "qor_blas_compact.h"

namespace qor::compact {
namespace {

// The order in which a sum takes its terms, by what an element is: a single complex matrix sums from zero and adds C.
template<class E> inline constexpr sum_order order_of{};
template<> inline constexpr sum_order order_of<f32x4>{4, 2, 8};
template<> inline constexpr sum_order order_of<f64x2>{2, 4, 8};
template<> inline constexpr sum_order order_of<cfloat>{4, 1, 4};
template<> inline constexpr sum_order order_of<cdouble>{2, 1, 2};

// Real terms are (alpha x) y, complex ones alpha (x y); all are formed, for alpha = 0 too.
template<bool ConjugateX, bool ConjugateY, class E, class T>
void multiply_matrices(int64_t m, int64_t n, int64_t k, T alpha, const lanes_matrix<E>& x, const lanes_matrix<E>& y,
    T beta, const lanes_matrix<E>& c) {
  const E by = in_all_lanes<E>(alpha), keep = in_all_lanes<E>(beta);
  const bool clears = is_zero(beta), keeps = is_one(beta);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i) {
      const E old = clears ? E{} : keeps ? c(i, j) : keep * c(i, j);
      const auto term = [&](int64_t p) {
        const E xp = conj_if<ConjugateX>(x(i, p)), yp = conj_if<ConjugateY>(y(p, j));
        if constexpr (is_complex<T>) return by * (xp * yp);
        else return (by * xp) * yp;
      };
      if (std::is_same_v<E, T> && is_complex<T> && k > 0) c.set(i, j, ordered_sum<order_of<E>, E>(k, term, E{}) + old);
      else c.set(i, j, ordered_sum<order_of<E>, E>(k, term, old));
    }
}

template<class T, class R> void multiply(QOR_GEMM_COMPACT(T, R)) {
  if (layout == 101) {                                       // by rows: the product of the transposed, by columns
    std::swap(transa, transb), std::swap(m, n);
    std::swap(a, b), std::swap(lda, ldb);
  }
  const bool turn_a = (transa & ~1) == 112, turn_b = (transb & ~1) == 112;
  for_each_strip<T>(packs::whole, format, nm, [&]<class E>(const strip<E>& at) {
    const auto with = [&]<bool ConjugateX, bool ConjugateY>() {
      multiply_matrices<ConjugateX, ConjugateY>(m, n, k, value_of<T>(alpha),
          at.of(a, lda, turn_a ? m : k).transposed_if(turn_a), at.of(b, ldb, turn_b ? k : n).transposed_if(turn_b),
          value_of<T>(beta), at.of(c, ldc, n));
    };
    if constexpr (is_complex<T>) {
      if (transa == 113)
        transb == 113 ? with.template operator()<true, true>() : with.template operator()<true, false>();
      else transb == 113 ? with.template operator()<false, true>() : with.template operator()<false, false>();
    } else with.template operator()<false, false>();
  });
}

}  // namespace
}  // namespace qor::compact

namespace qor {

#define DEFINE(p, T, R)                                                                                        \
  void qor_blas_ry4_x##p##gemm_compact(QOR_GEMM_COMPACT(T, R)) {                                               \
    compact::multiply<T, R>(layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, format, nm); \
  }
FOR_ALL_COMPACT(DEFINE)

}  // namespace qor
