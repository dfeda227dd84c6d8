// Pieces of the reduction to tridiagonal form: what a panel, a few columns at the edge of a triangle, adds to a product
// with a vector, and its updates of rank 2 and 2k. Which order an element receives its terms in is part of the result;
// it may depend on how the arrays lie in memory.
#include "qor_lapack_panels.h"

#include "blas/level2/passes.h"
#include "qor_core.h"

namespace qor::lapack {

using namespace blas;
namespace {

// The last columns of an upper triangle, from the right, or the first ones of a lower one, from the left.
template<triangle Stored> struct panel {
  static constexpr bool upper = Stored == triangle::upper;
  int64_t n, width;
  panel(int64_t n, int64_t width) : n(n), width(std::min(n, width)) {}
  int64_t column(int64_t turn) const { return upper ? n - 1 - turn : turn; }
  int64_t first(int64_t j) const { return upper ? 0 : j; }  // row of column j
  int64_t end(int64_t j) const { return upper ? j + 1 : n; }
};

// How many terms come before one that stands on 16 bytes, for arrays that agree on it from row 0 on; else `apart`.
inline constexpr int64_t apart = -1;
template<class T> int64_t common_lead(std::initializer_list<const T*> arrays, std::initializer_list<int64_t> strides) {
  const int64_t lead = lead_of(*arrays.begin());
  bool agree = lead != INT64_MAX;
  for (const T* each : arrays) agree &= lead_of(each) == lead;
  for (const int64_t each : strides) agree &= each % lanes_per_register<T> == 0;
  return agree ? lead : apart;
}

// y += alpha A x, A being a panel and its mirror image.
template<triangle Stored, class T> struct panel_product : panel<Stored> {
  using panel<Stored>::upper, panel<Stored>::n, panel<Stored>::width, panel<Stored>::column;
  T alpha;
  const T* a;
  int64_t lda;
  const T* x;
  T* y;
  int64_t lead;  // of all arrays, see common_lead

  T on_diagonal(int64_t j, T t) const { return real(a[j + j * lda]) * t; }

  // Rows first .. end-1 of K columns, which update y and are summed with x.
  template<sum_order O, int K>
  void outer_rows(int64_t first, int64_t end, const int64_t (&j)[K], const T (&t)[K], T (&s)[K]) const {
    const auto rows = [&]<sum_order Order>(int64_t from, int64_t to) {
      const T* columns[K];
      for (int c = 0; c < K; ++c) columns[c] = a + from + j[c] * lda;
      update_and_sum<manner{.conjugate = true, .from_memory = upper ? -1 : 1}, Order>(
          to - from, columns, t, contiguous<T>{y + from}, x + from, s);
    };
    if (first >= end) return;
    if (lead != apart)
      if (const int64_t single = (lead - first) & (lanes_per_register<T> - 1)) {
        const int64_t aligned = std::min(end, first + single);
        rows.template operator()<running>(first, aligned);
        first = aligned;
      }
    rows.template operator()<O>(first, end);
  }

  template<sum_order O> void one(int64_t j) const {
    const int64_t only[1] = {j};
    const T t[1] = {alpha * x[j]}, own = on_diagonal(j, t[0]);
    T s[1] = {};
    if (!upper) y[j] = y[j] + own;
    upper ? outer_rows<O>(0, j, only, t, s) : outer_rows<O>(j + 1, n, only, t, s);
    y[j] = y[j] + alpha * s[0];
    if (upper) y[j] = y[j] + own;
  }

  // The terms of the square on the diagonal join y one at a time if they are real, else as one sum.
  void four(int64_t first) const {
    int64_t j[4];
    T t[4], s[4] = {};
    for (int c = 0; c < 4; ++c) j[c] = first + c, t[c] = alpha * x[j[c]];
    const auto add_square = [&] {
      for (int r = 0; r < 4; ++r) {
        T sum = is_complex<T> ? on_diagonal(j[r], t[r]) : y[j[r]] + on_diagonal(j[r], t[r]);
        for (int c = 0; c < 4; ++c)
          if (c != r) sum = sum + (upper == (r < c) ? a[j[r] + j[c] * lda] : conj(a[j[c] + j[r] * lda])) * t[c];
        y[j[r]] = is_complex<T> ? y[j[r]] + sum : sum;
      }
    };
    if (!upper) add_square();
    upper ? outer_rows<of_four<T>>(0, first, j, t, s) : outer_rows<of_four<T>>(first + 4, n, j, t, s);
    for (int c = 0; c < 4; ++c) y[j[c]] = y[j[c]] + alpha * s[c];
    if (upper) add_square();
  }

  void in_fixed_order() const {
    for (int64_t turn = 0; turn < width; ++turn) one<leading<T>>(column(turn));
  }
  void fast() const {
    // A column by itself takes what no whole round does by pairs, if the arrays are aligned.
    constexpr sum_order by_pairs = [] {
      sum_order order = leading<T>;
      if (std::is_same_v<T, double>) order.rest = leftover::second_round;
      return order;
    }();
    int64_t turn = 0;
    for (; turn + 4 <= width; turn += 4) four(std::min(column(turn), column(turn + 3)));
    for (; turn < width; ++turn) lead == apart ? one<leading<T>>(column(turn)) : one<by_pairs>(column(turn));
  }
};

template<class T>
void multiply(char uplo, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* x, T beta, T* y) {
  if (n <= 0 || k <= 0) return;
  scale(n, beta, contiguous<T>{y});
  const bool fast = qor_serv_cbwr_get(1) == 1;
  const auto add = [&]<triangle Stored> {
    const panel_product<Stored, T> product{
        {n, k}, alpha, a, lda, x, y, fast ? common_lead<T>({a, x, y}, {lda}) : apart};
    fast ? product.fast() : product.in_fixed_order();
  };
  triangle_of(uplo) == triangle::upper ? add.template operator()<triangle::upper>()
                                       : add.template operator()<triangle::lower>();
}

// A += alpha x y' + alpha' y x' in a panel.
template<triangle Stored, class T>
void add_products(const panel<Stored>& p, T alpha, const T* x, const T* y, T* a, int64_t lda) {
  for (int64_t turn = 0; turn < p.width; ++turn) {
    const int64_t j = p.column(turn), first = p.first(j);
    T* const column = a + j * lda;
    update(p.end(j) - first, {x + first, y + first}, {alpha * conj(y[j]), conj(alpha * x[j])},
        contiguous<T>{column + first});
    if constexpr (is_complex<T>) column[j].im = 0;
  }
}

// C -= A B' + B A' in a panel. An index l gives an element two terms: one with column l of A, one with that of B.
enum class turns {
  together,  // a, b, a, b, ... in ascending order of l
  a_then_b,  // of four indices first those with A, then those with B, both descending
  b_then_a  // those with B, then those with A, both ascending; so do those of a single index
};

template<class T> struct rank_2k_update {
  int64_t k;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T* c;
  int64_t ldc;

  template<turns Turns> void rows(int64_t first, int64_t end, int64_t j) const {
    if (first >= end) return;
    const auto indices = [&]<int K>(int64_t l, std::integral_constant<int, K>) {
      const T* columns[2 * K];
      T by[2 * K];
      for (int i = 0; i < K; ++i) {
        const int64_t index = l + (Turns == turns::a_then_b ? K - 1 - i : i);
        const T *const a_l = a + index * lda, *const b_l = b + index * ldb;
        const int with_a = Turns == turns::together   ? 2 * i
                           : Turns == turns::a_then_b ? i
                                                      : K + i,
                  with_b = Turns == turns::together   ? 2 * i + 1
                           : Turns == turns::a_then_b ? K + i
                                                      : i;
        columns[with_a] = a_l + first, by[with_a] = conj(b_l[j]);
        columns[with_b] = b_l + first, by[with_b] = conj(a_l[j]);
      }
      update<manner{.minus = true}>(end - first, columns, by, contiguous<T>{c + first + j * ldc});
    };
    int64_t l = 0;
    for (; l + 4 <= k; l += 4) indices(l, std::integral_constant<int, 4>{});
    for (; l < k; ++l) indices(l, std::integral_constant<int, 1>{});
  }
  // Rows that four real columns from j on have in common: what they update stays in registers, and A and B are read
  // once for all of them. Every element still receives its terms one by one.
  void common_rows(int64_t first, int64_t end, int64_t j) const {
    using V = register_of<T>;
    constexpr int L = lanes_per_register<T>, most = 32;
    struct {
      V a[4], b[4];  // of the rows of each column's own
    } by[most];
    const auto tile = [&]<int R>(int64_t i, int64_t l, int indices, std::integral_constant<int, R>) {
      V sum[4][R];
      for (int q = 0; q < 4; ++q)
        for (int r = 0; r < R; ++r) sum[q][r] = load<V>(c + i + r * L + (j + q) * ldc);
      const T *a_l = a + i + l * lda, *b_l = b + i + l * ldb;
      for (int at = 0; at < indices; ++at, a_l += lda, b_l += ldb) {
        V x[R], y[R];
        for (int r = 0; r < R; ++r) x[r] = load<V>(a_l + r * L), y[r] = load<V>(b_l + r * L);
        for (int q = 0; q < 4; ++q)
          for (int r = 0; r < R; ++r) sum[q][r] = sum[q][r] - x[r] * by[at].b[q];
        for (int q = 0; q < 4; ++q)
          for (int r = 0; r < R; ++r) sum[q][r] = sum[q][r] - y[r] * by[at].a[q];
      }
      for (int q = 0; q < 4; ++q)
        for (int r = 0; r < R; ++r) store(c + i + r * L + (j + q) * ldc, sum[q][r]);
    };
    const int64_t whole = first + (end - first) / L * L;
    for (int64_t l = 0; l < k; l += most) {
      const int indices = int(std::min<int64_t>(most, k - l));
      for (int at = 0; at < indices; ++at)
        for (int q = 0; q < 4; ++q) {
          by[at].a[q] = broadcast(a[j + q + (l + at) * lda]), by[at].b[q] = broadcast(b[j + q + (l + at) * ldb]);
        }
      int64_t i = first;
      for (; i + 2 * L <= whole; i += 2 * L) tile(i, l, indices, std::integral_constant<int, 2>{});
      for (; i < whole; i += L) tile(i, l, indices, std::integral_constant<int, 1>{});
    }
    for (int q = 0; q < 4; ++q) rows<turns::together>(whole, end, j + q);
  }

  // A real element on the diagonal that counts each term once, doubled.
  void doubled(int64_t j) const {
    T& d = c[j + j * ldc];
    const auto add = [&](int64_t l) { d = d + (T(-2) * b[j + l * ldb]) * a[j + l * lda]; };
    int64_t l = 0;
    for (; l + 4 <= k; l += 4)
      for (int i = 3; i >= 0; --i) add(l + i);
    for (; l < k; ++l) add(l);
  }

  // Where the arrays are aligned with each other, columns go by pairs, and the one element of a pair's diagonal that
  // stands in a row of its own has rules of its own. The last pair may reach past the matrix.
  template<triangle Stored> void apply(const panel<Stored>& p, int64_t in_pairs) const {
    constexpr bool upper = panel<Stored>::upper;
    constexpr turns of_pair = std::is_same_v<T, cdouble> ? turns::a_then_b : turns::together;
    if (std::is_same_v<T, cfloat>) in_pairs = 0;  // it makes no difference
    for (int64_t turn = 0; turn < p.width; ++turn) {
      const int64_t j = p.column(turn);
      int64_t first = p.first(j), end = p.end(j);
      if constexpr (!is_complex<T>)
        if (const int64_t group = turn & -4; group + 4 <= p.width) {
          const int64_t left = std::min(p.column(group), p.column(group + 3));
          if (turn == group) upper ? common_rows(0, left, left) : common_rows(left + 4, end, left);
          (upper ? first : end) = upper ? left : left + 4;
        }
      const bool paired = turn < in_pairs, lone = paired && turn % 2 == 0;
      if (!paired) rows<turns::together>(first, end, j);
      else rows<of_pair>(first + (lone && !upper), end - (lone && upper), j);
      if (!lone) continue;
      if constexpr (!is_complex<T>) doubled(j);
      else rows<std::is_same_v<T, cdouble> && !upper ? turns::b_then_a : turns::together>(j, j + 1, j);
    }
  }
};

}  // namespace
}  // namespace qor::lapack

namespace qor {

// Calls work(the panel) for the triangle that uplo names.
template<class Work> static void with_panel(char uplo, int64_t n, int64_t width, const Work& work) {
  if (triangle_of(uplo) == triangle::upper) work(lapack::panel<triangle::upper>(n, width));
  else work(lapack::panel<triangle::lower>(n, width));
}

#define PANELS(p, T, sy)                                                                                              \
  void qor_lapack_ps_ry4_##p##sy##mv_nb(const char* uplo, const int64_t* n, const int64_t* k, const T* alpha,         \
      const T* a, const int64_t* lda, const T* x, const int64_t*, const T* beta, T* y) {                              \
    lapack::multiply(*uplo, *n, *k, *alpha, a, *lda, x, *beta, y);                                                    \
  }                                                                                                                   \
  void qor_lapack_ps_ry4_##p##sy##r2_nb(const char* uplo, const int64_t* n, const int64_t* k, const T* alpha,         \
      const T* x, const int64_t*, const T* y, const int64_t*, T* a, const int64_t* lda) {                             \
    with_panel(*uplo, *n, *k, [&](const auto& panel) { lapack::add_products(panel, *alpha, x, y, a, *lda); });        \
  }                                                                                                                   \
  void qor_lapack_ps_ry4_##p##sy##r2k_nb(const char* uplo, const char*, const int64_t* n, const int64_t* k,           \
      const int64_t* nb, const T*, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const void*, T* c, \
      const int64_t* ldc) {                                                                                           \
    const lapack::rank_2k_update<T> update{*k, a, *lda, b, *ldb, c, *ldc};                                            \
    const bool by_pairs = lapack::common_lead<T>({a, b, c}, {*lda, *ldb, *ldc}) != lapack::apart;                     \
    with_panel(*uplo, *n, *nb, [&](const auto& panel) { update.apply(panel, by_pairs ? *nb & -2 : 0); });             \
  }
// clang-format off
PANELS(s, float, sy) PANELS(d, double, sy) PANELS(c, cfloat, he) PANELS(z, cdouble, he)
// clang-format on

}  // namespace qor
