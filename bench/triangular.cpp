/*
 * Times triangular products and solves beside gemm, with the triangle on either side, plain or
 * transposed, at six orders. measure builds the operands, runs both in turn and prints a row; EACH
 * passes the order as the free dimension too, so all the matrices are square.
 */
#include "bench.h"

#include "blas/gemm/gemm.h"
#include "qor_blas_triangular.h"

using namespace qor;
using namespace qor::blas;

namespace {

// Beside a general product of as many operations, in turn.
template<class T, class Routine>
void measure(const char* name, const Routine& routine, char side, char trans, int64_t order, int64_t free) {
  const int64_t m = side == 'L' ? order : free, n = side == 'L' ? free : order;
  // Small elements beside a diagonal of ones keep the solves well conditioned: at order 100 each
  // is .005, and the 99 others in a row sum to .495.
  std::vector<T> a(order * order, T{1} * real_of<T>(.5 / order)), b(m * n, T{1}), c(m * n);
  for (int64_t i = 0; i < order; ++i) a[i * (order + 1)] = T{1};
  const T one{1}, zero{};
  const auto [mine, general] =
      bench::side_by_side([&] { routine(&side, "U", &trans, "N", &m, &n, &one, a.data(), &order, b.data(), &m); },
          [&] {
            // m and order fit as leading dimensions for both sides: on the left, m equals order,
            // and on the right, b comes first with its m rows.
            gemm("N", "N", m, n, order, one, side == 'L' ? a.data() : b.data(), m, side == 'L' ? b.data() : a.data(),
                order, zero, c.data(), m);
          });
  char remark[64];
  // A triangle needs half the operations of gemm, so half its time shows as 1.00.
  std::snprintf(remark, sizeof remark, "%.2f of a general product", general / 2 / mine);
  bench::row(std::string(name) + ' ' + side + trans, std::to_string(order) + ", " + std::to_string(free), mine,
      (is_complex<T> ? 4. : 1.) * order * order * free, bench::unit::flops, bench::peak<T>(), remark);
}

}  // namespace

#define EACH(p, T)                                                                 \
  for (const char side : {'L', 'R'})                                               \
    for (const char trans : {'N', 'T'})                                            \
      for (const int64_t order : {8, 16, 32, 100, 200, 1000}) {                    \
        measure<T>(#p "trmm", qor_blas_ry4_x##p##trmm, side, trans, order, order); \
        measure<T>(#p "trsm", qor_blas_ry4_x##p##trsm, side, trans, order, order); \
      }
BENCH(triangular_matrix) { QOR_FOR_ALL(EACH) }
