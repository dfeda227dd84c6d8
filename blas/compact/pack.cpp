// Matrices of the caller to and from the compact layout. Since an element holds all real parts before the imaginary
// ones, a line of complex values moves like one of twice as many real numbers: number k of a line goes to k * width.
#include <algorithm>

#include "group.h"

namespace qor::blas::compact {
namespace {

// A template argument of move, so that one loop serves both ways and the choice is made at compile
// time.
enum class direction { pack, unpack };

// Both a and ap are writable here because either can be the target. Packing writes only through
// ap, unpacking only through a, which is what lets the entry points below cast const away.
template<direction To, class T, class R>
void move(
    int32_t layout, int64_t m, int64_t n, T* const* a, int64_t lda, R* ap, int64_t ldap, int32_t format, int64_t nm) {
  constexpr int64_t side = lanes_per_register<R>;
  const bool by_columns = layout == 102;
  // A line is a column or a row, whichever is contiguous. A 3 x 2 complex matrix by columns has 2
  // lines of 6 numbers.
  const int64_t lines = by_columns ? n : m, length = (by_columns ? m : n) * compact_parts<T>;

  // A partial last pack is visited too. In an unknown format no strip is found and nothing is
  // moved.
  for_each_strip<T>(packs::all, format, nm, [&]<class E>(const strip<E>& at) {
    // given is how many lanes of this register have a matrix. With nm = 5, width 4 and side 2, the
    // second pack has first = 4 and given = 1, then first = 6 and given = 0.
    const int64_t first = at.pack * at.width + at.lane, given = std::clamp<int64_t>(nm - first, 0, side);
    const auto group = at.of(ap, ldap, lines);
    for (int64_t line = 0; line < lines; ++line) {
      R* const compact = group.first + line * group.right;
      // Call this only for lanes below given, as a is read at first + lane. lda counts elements of
      // type T, so the step is taken before the cast to R.
      const auto matrix = [&](int64_t lane) { return (R*)(a[first + lane] + line * lda); };
      int64_t k = 0;
      if (given == side)                                     // squares of numbers, turned in registers
        for (; k + side <= length; k += side) {
          register_of<R> v[side];
          for (int i = 0; i < side; ++i)
            v[i] = load<register_of<R>>(To == direction::pack ? matrix(i) + k : compact + (k + i) * at.width);
          // Packing loads a run of numbers from one matrix into each register; turned, register i
          // holds number k + i of all of them. Transposing undoes itself, so unpacking takes the
          // same step.
          transpose_square<side>(v);
          for (int i = 0; i < side; ++i)
            store(To == direction::pack ? compact + (k + i) * at.width : matrix(i) + k, v[i]);
        }
      // Finishes the ends of lines, and whole lines where some lanes have no matrix.
      for (; k < length; ++k) {
        R* const element = compact + k * at.width;
        for (int64_t lane = 0; lane < given; ++lane)
          (To == direction::pack ? element[lane] : matrix(lane)[k]) =
              To == direction::pack ? matrix(lane)[k] : element[lane];
        if (To == direction::pack)
          for (int64_t lane = given; lane < side; ++lane) element[lane] = k == line * compact_parts<T>;
      }
    }
  });
}

}  // namespace
}  // namespace qor::blas::compact

namespace qor {

#define DEFINE(p, T, R)                                                                                                \
  void qor_blas_ry4_x##p##gepack_compact(int32_t layout, int64_t m, int64_t n, const T* const* a, int64_t lda, R* ap,  \
      int64_t ldap, int32_t format, int64_t nm) {                                                                      \
    blas::compact::move<blas::compact::direction::pack>(                                                               \
        layout, m, n, const_cast<T* const*>(a), lda, ap, ldap, format, nm);                                            \
  }                                                                                                                    \
  void qor_blas_ry4_x##p##geunpack_compact(int32_t layout, int64_t m, int64_t n, T* const* a, int64_t lda,             \
      const R* ap, int64_t ldap, int32_t format, int64_t nm) {                                                         \
    blas::compact::move<blas::compact::direction::unpack>(layout, m, n, a, lda, const_cast<R*>(ap), ldap, format, nm); \
  }
QOR_FOR_ALL_COMPACT(DEFINE)

}  // namespace qor
