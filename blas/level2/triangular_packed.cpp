// x := op(A) x and the solution of op(A) x = b for a packed triangle: four columns at a time from end to end. The rows
// outside such a group add up its four terms before they join them.
#include "qor_blas_level2.h"
#include "triangular_fours.h"

namespace qor::blas {
namespace {

// Packed storage puts the columns of the triangle one after the other without gaps, so there is no
// leading dimension: in an upper triangle column 3 begins at element 1 + 2 + 3 = 6. The triangle
// is only read, while x is both operand and result.
template<transposition Op, triangle Stored, class T, class X>
using packed_walk = triangular_walk<Op, Stored, packed_columns<const T>, X>;

// How the results of a group add up their own terms.
template<class T, bool UnitStride> constexpr product_order order_of(transposition op, triangle stored, bool unit) {
  // The orders differ in rounding only, since floating-point addition isn't associative: another
  // order gives the same sum on paper but can change its last bits.
  constexpr product_order inwards{{3, 2, 1, 0}, {2, 1, 0}};
  const bool upper = stored == triangle::upper;
  if (op == transposition::none) {
    if (upper) return UnitStride ? diagonal_last : outwards;
    if (is_wide<T> && UnitStride)
      return unit ? product_order{{2, 1, 3, 0}, {2, 1, 0}} : product_order{{2, 1, 0, 3}, {2, 1, 0}};
    return inwards;
  }
  // From here on op transposes. A lower triangle then has one order for all cases; for an upper
  // one stride and diagonal matter.
  if (!upper) return outwards;
  if (UnitStride) return unit ? product_order{{0, 2, 1, 3}, {0, 1, 2}} : product_order{{2, 1, 0, 3}, {0, 1, 2}};
  return unit ? product_order{{0, 3, 2, 1}, {0, 2, 1}} : inwards;
}

// Single complex columns of an upper triangle, strided: in pairs as far as there are groups of four.
template<class X> void multiply_in_pairs(const packed_walk<transposition::none, triangle::upper, cfloat, X>& walk) {
  const X x = walk.x;
  int64_t j = 0;
  // The bound counts whole fours although the step is two: with n = 7 the pairs begin at 0 and 2,
  // and columns 4, 5 and 6 go singly below, even though 4 and 5 would make a pair.
  for (; j < walk.n / 4 * 4; j += 2) {
    const auto g = walk.template columns_from<2>(j);
    // Both old values are kept because x[j] is overwritten below and the columns still have to be
    // multiplied by what stood there.
    const cfloat t[2] = {x[j], x[j + 1]};
    const auto diagonal_term = [&](int i) { return walk.unit ? t[i] : g(i, i) * t[i]; };
    walk.template spread<manner{.terms_first = true}>(g, t, true);
    // Within the pair, row j takes terms from both columns but row j + 1 only from its own
    // diagonal, as the element below the diagonal is zero. Later columns add their terms to both.
    x[j] = diagonal_term(0) + g(0, 1) * t[1];
    x[j + 1] = diagonal_term(1);
  }
  for (; j < walk.n; ++j) walk.multiply_by_column(walk.template columns_from<1>(j));
}

// Single complex rows of an upper triangle, contiguous: the sum over the rows outside a group joins its own terms
// before the last of them.
template<transposition Op, class X> void multiply_around(const packed_walk<Op, triangle::upper, cfloat, X>& walk) {
  const X x = walk.x;
  // Row i of the result needs the old x[0] to x[i], so a group may be overwritten only when no row
  // of higher index still needs it. Whole groups go to the first function, single rows to the
  // second.
  walk.in_fours(
      false, false,
      [&](const auto& g) {
        const int64_t j = g.j;
        // Copies, since x[j] is written first and the three rows after it still need its old
        // value.
        const cfloat t[4] = {x[j], x[j + 1], x[j + 2], x[j + 3]};
        cfloat outside[4] = {};
        walk.template collect<false, false, of_four<cfloat>>(g, outside);
        const auto term = [&](int i, int k) { return walk.unit && i == k ? t[i] : g(i, k) * t[k]; };
        const cfloat p = term(3, 0), q = term(3, 1), r = term(3, 2), s = term(3, 3);
        x[j] = outside[0] + term(0, 0);
        x[j + 1] = term(1, 1) + outside[1] + term(1, 0);
        x[j + 2] = term(2, 1) + term(2, 2) + outside[2] + term(2, 0);
        // All three branches add the same four terms and differ only in rounding. With a unit
        // diagonal s is t[3] itself, and the stored diagonal element isn't used.
        x[j + 3] = (walk.unit                            ? s + q + r + p
                       : Op == transposition::transposed ? (r + p) + (s + q)
                                                         : q + r + s + p) +
                   outside[3];
      },
      [&](const auto& g) { walk.template multiply_by_row<of_four<cfloat>>(g); });
}

template<transposition Op, triangle Stored, class T, class X>
void multiply_packed(const packed_walk<Op, Stored, T, X>& walk) {
  constexpr bool unit_stride = std::is_same_v<X, contiguous<T>>, upper = Stored == triangle::upper,
                 single_complex = std::is_same_v<T, cfloat>;
  // Whether the diagonal is unit is known only at run time, but the orders are template arguments,
  // so both are worked out here and handed on together.
  constexpr product_order of_stored = order_of<T, unit_stride>(Op, Stored, false),
                          of_unit = order_of<T, unit_stride>(Op, Stored, true);
  // Single complex upper triangles leave the common path twice: untransposed with a stride, and
  // transposed when contiguous.
  if constexpr (Op == transposition::none) {
    if constexpr (single_complex && upper && !unit_stride) multiply_in_pairs(walk);
    else walk.template multiply_by_columns<of_stored, of_unit>();
  } else if constexpr (!single_complex) walk.template multiply_by_rows<running, of_stored, of_unit>();
  else if constexpr (upper && unit_stride) multiply_around(walk);
  else walk.template multiply_by_rows<of_four<T>, of_stored, of_unit, upper>();
}

template<transposition Op, triangle Stored, class T, class X>
void solve_packed(const packed_walk<Op, Stored, T, X>& walk) {
  constexpr bool unit_stride = std::is_same_v<X, contiguous<T>>, upper = Stored == triangle::upper;
  if constexpr (Op != transposition::none)
    walk.template solve_by_rows<std::is_same_v<T, cfloat> ? of_four<T> : running, !upper>();
  else {
    // The conditions are tested in turn: wide types with a stride take as_solved for either half,
    // and only the others are told apart by half and stride. One order serves stored and unit
    // diagonals alike.
    constexpr solution_order order = is_wide<T> && !unit_stride ? as_solved
                                     : !upper                   ? latest_first
                                     : unit_stride              ? first_one_first
                                                                : first_one_last;
    walk.template solve_by_columns<order, order>();
  }
}

// As for full triangles, each case has a function with few arguments.
template<bool Solves, transposition Op, triangle Stored, class T, class X>
__attribute__((noinline)) void packed(int64_t n, const T* ap, X x, bool unit) {
  const packed_walk<Op, Stored, T, X> walk{{ap, n, Stored}, n, unit, x};
  if constexpr (Solves) solve_packed(walk);
  else multiply_packed(walk);
}
template<bool Solves, class T>
inline QOR_INLINE void triangular(const triangular_options& o, int64_t n, const T* ap, T* x, int64_t incx) {
  // The letters become template arguments here, and with_walk then picks the type of x: contiguous
  // for an increment of 1, otherwise strided. The unit diagonal stays a run-time value.
  with_case<T>(o, [&]<transposition Op, triangle Stored>() QOR_INLINE {
    with_walk(n, x, incx, [&](auto x) QOR_INLINE { packed<Solves, Op, Stored>(n, ap, x, o.unit); });
  });
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

// Every argument comes as a pointer, and only the first character of each option is read. The two
// functions differ in the flag Solves alone.
#define PACKED(p, T)                                                                                                \
  void qor_blas_ry4_##p##tpmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* ap, \
      T* x, const int64_t* incx) {                                                                                  \
    triangular<false>({*uplo, *trans, *diag}, *n, ap, x, *incx);                                                    \
  }                                                                                                                 \
  void qor_blas_ry4_##p##tpsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, const T* ap, \
      T* x, const int64_t* incx) {                                                                                  \
    triangular<true>({*uplo, *trans, *diag}, *n, ap, x, *incx);                                                     \
  }
QOR_FOR_ALL(PACKED)

}  // namespace qor
