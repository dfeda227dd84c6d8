// A = L U without exchanges, and the inverse from these factors.
#include "lanes.h"
#include "qor_lapack_compact.h"

namespace qor::lapack::compact {
namespace {

// Step k turns the column below the pivot into multipliers of L, then takes their products with
// row k from each later column. The ones on L's diagonal are not stored. With rows (4, 3) and (6,
// 3) the multiplier is 6 / 4 = 1.5, and the last element becomes 3 - 1.5 * 3 = -1.5.
template<class E> void lu(int64_t m, int64_t n, const lanes_matrix<E>& a, quotients by) {
  for (int64_t k = 0; k < std::min(m, n); ++k) {
    const E pivot = reciprocal(a(k, k), by);
    for (int64_t i = k + 1; i < m; ++i) a.set(i, k, a(i, k) * pivot);
    for (int64_t j = k + 1; j < n; ++j) {
      const E u = a(k, j);
      for (int64_t i = k + 1; i < m; ++i) a.set(i, j, a(i, j) - a(i, k) * u);
    }
  }
}

template<class E> void invert(int64_t n, const lanes_matrix<E>& a, const lanes_matrix<E>& work, quotients by) {
  for (int64_t j = 0; j < n; ++j) {                          // the inverse of U
    a.set(j, j, reciprocal(a(j, j), by));
    const E scale = -a(j, j);
    // Multiplies column j by the finished inverse to its left. k must ascend: step k changes only
    // rows up to k, so a(k, j) is still U's element when its turn comes. For U = (4, 3; 0, -1.5),
    // 3 * 0.25 = 0.75, and scaling by 2/3 gives 0.5.
    for (int64_t k = 0; k < j; ++k) {
      const E t = a(k, j);
      for (int64_t i = 0; i < k; ++i) a.set(i, j, a(i, j) + a(i, k) * t);
      a.set(k, j, t * a(k, k));
    }
    for (int64_t i = 0; i < j; ++i) a.set(i, j, a(i, j) * scale);
  }
  // Solves X L = inverse of U. L's last column is that of the identity, so column n - 1 is already
  // final; each other column needs those behind it finished.
  for (int64_t j = n - 2; j >= 0; --j) {                     // times that of L, from the last column
    // L's multipliers lie where the result goes, so they move to work, and zeros stand in for the
    // empty part of U's inverse.
    for (int64_t i = j + 1; i < n; ++i) work.set(i, 0, a(i, j)), a.set(i, j, E{});
    for (int64_t k = j + 1; k < n; ++k) {
      const E t = -work(k, 0);
      for (int64_t i = 0; i < n; ++i) a.set(i, j, a(i, j) + a(i, k) * t);
    }
  }
}

}  // namespace
}  // namespace qor::lapack::compact

namespace qor {

using namespace lapack::compact;

// An lwork of -1 only asks for the size: it is left in work, and the matrices stay untouched.
#define DEFINE(p, T, R)                                                                                                \
  void qor_lapack_ps_ry4_##p##getrfnp_compact_ps(const int32_t* layout, const int64_t* m, const int64_t* n, R* a,      \
      const int64_t* lda, int64_t* info, const int32_t* format, const int64_t* nm) {                                   \
    *info = 0;                                                                                                         \
    for_each_lanes<T>(                                                                                                 \
        *format, *nm, [&](const auto& at, quotients by) { lu(*m, *n, matrix_at(at, *layout, a, *lda, *m, *n), by); }); \
  }                                                                                                                    \
  void qor_lapack_ps_ry4_##p##getrinp_compact_ps(const int32_t* layout, const int64_t* n, R* a, const int64_t* lda,    \
      R* work, const int64_t* lwork, int64_t* info, const int32_t* format, const int64_t* nm) {                        \
    *info = 0, *work = compact_work_size<T>(*format, *n);                                                              \
    if (*lwork == -1) return;                                                                                          \
    for_each_lanes<T>(*format, *nm, [&](const auto& at, quotients by) {                                                \
      invert(*n, matrix_at(at, *layout, a, *lda, *n, *n), work_at(at, work), by);                                      \
    });                                                                                                                \
  }
QOR_FOR_ALL_COMPACT(DEFINE)

}  // namespace qor
