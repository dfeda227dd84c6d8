/*
 * Times a sequence of plane rotations applied from the left to a 256 x 256 matrix beside a loop
 * that does it column by column. Both sides work in place on the same matrix, one call after the
 * other.
 */
#include "bench.h"
#include "qor_lapack_rotations.h"

namespace qor {
namespace {

using namespace bench;

// What a plain loop does, a column after the other.
template<class T, class R> void by_columns(int64_t m, int64_t n, const R* c, const R* s, T* a, int64_t lda) {
  for (int64_t j = 0; j < n; ++j)
    for (int64_t k = 0; k < m - 1; ++k) {
      // Rotation k mixes rows k and k + 1, and the lower result is the upper input of rotation k +
      // 1, so the order of k can't change.
      T* const x = a + k + j * lda;
      const T below = x[1], above = x[0];
      x[1] = c[k] * below - s[k] * above, x[0] = s[k] * below + c[k] * above;
    }
}
template<class T, class Routine> void sequence(const char* name, const Routine& routine) {
  using R = real_of<T>;
  const int64_t n = 256;
  // 0.64 + 0.36 = 1, so columns keep their length however often the matrix is rotated.
  const std::vector<R> c(n, R(0.8)), s(n, R(0.6));
  std::vector<T> a(n * n, T{1});
  const auto times = side_by_side([&] { routine(&n, &n, c.data(), s.data(), a.data(), &n); },
      [&] { by_columns(n, n, c.data(), s.data(), a.data(), n); });
  // Four multiplications and two additions a rotation, doubled for complex elements because c and
  // s are real: 391,680 flops for real types.
  row(name, "256 x 256", times, (is_complex<T> ? 12. : 6.) * n * (n - 1), unit::flops, peak<T>());
}
BENCH(lapack_rotations) {
  sequence<float>("lasr_lvf s", qor_lapack_ps_ry4_slasr_lvf);
  sequence<double>("lasr_lvf d", qor_lapack_ps_ry4_dlasr_lvf);
  sequence<cfloat>("lasr_lvf c", qor_lapack_ps_ry4_clasr_lvf);
  sequence<cdouble>("lasr_lvf z", qor_lapack_ps_ry4_zlasr_lvf);
  sequence<double>("lasr_lbb d", qor_lapack_ps_ry4_dlasr_lbb);
}

}  // namespace
}  // namespace qor
