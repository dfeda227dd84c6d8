// Triangular matrices in groups of four columns beside each other: the rows outside the group meet all four in one
// pass, and the triangle on the group's own rows is worked off element by element. Storage is any of columns.h.
#pragma once
#include "columns.h"
#include "passes.h"

namespace qor {

struct triangular_options {
  triangle stored;
  transposition op;
  bool unit;
  triangular_options(char uplo, char trans, char diag) : stored(triangle_of(uplo)), op(transposition_of(trans)), unit(!same_letter(diag, 'N')) {}
};

// The case as template arguments: work.template operator()<op, stored>(). A real matrix has no conjugate of its own.
template<class T, class Work> inline void with_case(const triangular_options& o, const Work& work) {
  const auto of = [&]<transposition Op>() {
    if (o.stored == triangle::upper) work.template operator()<Op, triangle::upper>();
    else work.template operator()<Op, triangle::lower>();
  };
  if (o.op == transposition::none) of.template operator()<transposition::none>();
  else if (is_complex<T> && o.op == transposition::conjugated) of.template operator()<is_complex<T> ? transposition::conjugated : transposition::transposed>();
  else of.template operator()<transposition::transposed>();
}

// The order in which a result adds up its three or four terms from the group's own rows. Terms are numbered by their
// distance from the diagonal.
struct chain {
  int four[4], three[3];
};
inline constexpr chain outwards{{0, 1, 2, 3}, {0, 1, 2}}, diagonal_last{{1, 2, 3, 0}, {0, 1, 2}};

template<transposition Op, triangle Stored, class Columns, class X> struct triangular_walk {
  using T = std::decay_t<decltype(std::declval<X>()[0])>;
  static constexpr bool plain = Op == transposition::none, upper = Stored == triangle::upper;
  static constexpr bool towards_end = plain == upper;              // result i needs the elements from i on, not up to i
  Columns a;
  int64_t n;
  bool unit;
  X x;

  // The rows of columns j .. j+k-1 that lie outside their own square.
  int64_t first(int64_t j, int64_t k) const { return upper ? 0 : j + k; }
  int64_t rows(int64_t j, int64_t k) const { return upper ? j : n - j - k; }

  // Runs group(j) for columns j .. j+3 and single(j) for the n mod 4 others, which come first or last.
  template<class Group, class Single>
  void in_fours(bool ascending, bool singles_first, const Group& group, const Single& single) const {
    int64_t s = 0;
    for (const int64_t end = singles_first ? n % 4 : 0; s < end; ++s) single(ascending ? s : n - 1 - s);
    for (; s + 4 <= n; s += 4) group(ascending ? s : n - 4 - s);
    for (; s < n; ++s) single(ascending ? s : n - 1 - s);
  }

  // Element (i, k) of op(A), both counted from j on.
  T entry(int64_t j, int i, int k) const {
    const T e = plain ? a(j + k)[j + i] : a(j + i)[j + k];
    return conj_if<Op == transposition::conjugated>(e);
  }

  // Result i of the group from its own elements t.
  T own(int64_t j, int i, const T (&t)[4], const chain& order) const {
    const int count = towards_end ? 4 - i : i + 1, step = towards_end ? 1 : -1;
    T term[4];
    term[0] = unit ? t[i] : entry(j, i, i) * t[i];
    for (int d = 1; d < count; ++d) term[d] = entry(j, i, i + d * step) * t[i + d * step];
    if (count == 1) return term[0];
    if (count == 2) return term[0] + term[1];
    if (count == 3) return term[order.three[0]] + term[order.three[1]] + term[order.three[2]];
    return term[order.four[0]] + term[order.four[1]] + term[order.four[2]] + term[order.four[3]];
  }
};

}  // namespace qor
