// y := alpha A x + beta y for symmetric and Hermitian matrices by one triangle, full, packed or banded. One pass over
// a stored column serves twice: it updates y, and it sums the row that mirrors it.
#include <string_view>

#include "columns.h"
#include "passes.h"
#include "qor_blas_level2.h"

namespace qor {
namespace {

// A diagonal counts with its real part alone where A is Hermitian.
template<class T> inline T on_diagonal(T a, T t) {
  if constexpr (is_complex<T>) return a.re * t;
  else return a * t;
}
template<class T> constexpr manner mirrored{.conjugate = is_complex<T>};
constexpr sum_order by_twos{1, 2, 2};                   // every other row; a last odd one is added at the end

template<triangle Stored, bool Far, class T, class Columns, class X, class Y> struct symmetric {     // Far: A comes from memory
  static constexpr bool upper = Stored == triangle::upper;
  Columns column;
  T alpha;
  X x;
  Y y;
  static constexpr bool unit_stride = std::is_same_v<X, contiguous<const T>>;
  static constexpr sum_order in_block = unit_stride || is_complex<T> ? of_four<T> : running;
  static constexpr sum_order lone = unit_stride ? leading<T> : is_complex<T> ? running : by_twos;

  static T mirror(T a, T v) { return conj(a) * v; }

  // Rows first .. end-1 of K columns, their mirrored sums running on from s.
  template<sum_order O, manner M = mirrored<T>, int K, class Sum>
  void pass(int64_t first, int64_t end, const int64_t (&j)[K], const T (&t)[K], Sum (&s)[K]) const {
    if (end <= first) return;
    const T* a[K];
    for (int c = 0; c < K; ++c) a[c] = column(j[c]) + first;
    constexpr manner how = [] { manner m = M; m.far = Far; return m; }();
    // Inline for four columns: between short passes a call would cost a tenth of the time.
    if constexpr (K == 4) detail::pass<how, O>(std::make_integer_sequence<int, K>{}, end - first, a, t, from(y, first), from(x, first), s);
    else update_and_sum<how, O>(end - first, a, t, from(y, first), from(x, first), s);
  }

  // Four values, one for each column of a block, stand in as many registers as they fill.
  static constexpr int L = lanes_per_register<T>, registers = 4 / L;
  using V = register_of<T>;

  // Lanes First, First + 1, .. of four as they are in v where From <= lane < End, else as in `other`.
  template<int First, int From, int End> static V chosen(const V& v, const V& other) {
    constexpr int numbers = 16 / sizeof(real_of<T>), each = numbers / L;
    [[maybe_unused]] std::conditional_t<numbers == 4, int, int64_t> __attribute__((vector_size(16))) from;
    for (int i = 0; i < numbers; ++i) from[i] = First + i / each >= From && First + i / each < End ? i : i + numbers;
    return __builtin_shuffle(v, other, from);
  }

  // The next columns read these rows by whole registers, and would wait for single values to reach memory.
  void put_four(int64_t j, const T (&rows)[4]) const {
    detail::repeat<registers>([&](auto i) __attribute__((always_inline)) {
      V v;
      detail::repeat<L>([&](auto q) __attribute__((always_inline)) { set_lane<T, L>(v, q, rows[i * L + q]); });
      store_rows<L>(y, j + i * L, v);
    });
  }

  // Lane N of each of the registers v(0), v(1), ..
  template<int N, class Registers> static __attribute__((always_inline)) V across(const Registers& v) {
    if constexpr (L == 1) return v(0);
    else if constexpr (L == 2) return N == 0 ? (V)_mm_unpacklo_pd((f64x2)v(0), (f64x2)v(1)) : (V)_mm_unpackhi_pd((f64x2)v(0), (f64x2)v(1));
    else {
      const V a = N < 2 ? _mm_unpacklo_ps(v(0), v(1)) : _mm_unpackhi_ps(v(0), v(1)), b = N < 2 ? _mm_unpacklo_ps(v(2), v(3)) : _mm_unpackhi_ps(v(2), v(3));
      return N % 2 == 0 ? _mm_movelh_ps(a, b) : _mm_movehl_ps(b, a);
    }
  }

  // Four columns: the rows beside their square on the diagonal, and the square by registers. What these hold of the other
  // triangle is replaced by -0 once it is multiplied, which changes no sum.
  __attribute__((always_inline)) void four(int64_t j) const {
    const int64_t all[4] = {j, j + 1, j + 2, j + 3};
    const V minus_zeros = (V)broadcast(real_of<T>(-0.)), zeros = {};
    V a[4][registers], own_x[registers], own_t[registers], total[registers], sum[registers];
    T t[4], s[4];
    detail::repeat<registers>([&](auto i) __attribute__((always_inline)) {
      own_x[i] = load_rows<L>(x, j + i * L), own_t[i] = factor<T>(alpha) * own_x[i];
      detail::repeat<4>([&](auto c) __attribute__((always_inline)) { a[c][i] = load<V>(column(j + c) + j + i * L); });
      detail::repeat<L>([&](auto q) __attribute__((always_inline)) { t[i * L + q] = lane<T, L>(own_t[i], q); });
    });
    detail::repeat<registers>([&](auto i) __attribute__((always_inline)) {
      V diagonal = a[i * L][i];
      detail::repeat<L>([&](auto q) __attribute__((always_inline)) { diagonal = chosen<0, q, q + 1>(a[i * L + q][i], diagonal); });
      if constexpr (is_complex<T>) diagonal = real_twice(diagonal);
      total[i] = load_rows<L>(y, j + i * L) + diagonal * own_t[i];
      sum[i] = chosen<i * L, upper ? 0 : 3, upper ? 1 : 4>(zeros, minus_zeros);
      detail::repeat<4>([&](auto c) __attribute__((always_inline)) {     // column c reaches rows beside the diagonal, row c joins sums
        constexpr int from = upper ? 0 : c + 1, end = upper ? int(c) : 4, first = i * L;
        if constexpr (from < end && first < end && first + L > from)
          total[i] = total[i] + chosen<first, from, end>(factor<T>(t[c]) * a[c][i], minus_zeros);
        constexpr int from_column = upper ? c + 1 : 0, end_column = upper ? 4 : int(c);
        if constexpr (from_column < end_column && first < end_column && first + L > from_column) {
          V row = across<c % L>([&](int q) __attribute__((always_inline)) { return a[first + q][c / L]; });
          if constexpr (is_complex<T>) row = conj_parts(row);
          sum[i] = sum[i] + chosen<first, from_column, end_column>(factor<T>(lane<T, L>(own_x[c / L], c % L)) * row, minus_zeros);
        }
      });
    });
    const int64_t first = upper ? 0 : j + 4, end = upper ? j : column.end(j);
    if (first < end) {
      detail::repeat<4>([&](auto c) __attribute__((always_inline)) { s[c] = lane<T, L>(sum[c / L], c % L); });
      pass<in_block>(first, end, all, t, s);
      detail::repeat<4>([&](auto c) __attribute__((always_inline)) { set_lane<T, L>(sum[c / L], c % L, s[c]); });
    }
    detail::repeat<registers>([&](auto i) __attribute__((always_inline)) { store_rows<L>(y, j + i * L, total[i] + factor<T>(alpha) * sum[i]); });
  }

  template<sum_order O = lone> void one(int64_t j) const {
    const int64_t only[1] = {j};
    const T t[1] = {alpha * x[j]}, own = on_diagonal(column(j)[j], t[0]);
    T s[1] = {};
    if (upper) {
      pass<O>(column.first(j), j, only, t, s);
      y[j] = (own + y[j]) + alpha * s[0];
    } else {
      y[j] = own + y[j];
      pass<O>(j + 1, column.end(j), only, t, s);
      y[j] = y[j] + alpha * s[0];
    }
  }

  __attribute__((always_inline)) void in_fours(int64_t first, int64_t last) const {
    for (; first + 4 <= last; first += 4) four(first);
    for (; first < last; ++first) one(first);
  }

  // Four columns of a packed triangle: as two pairs, but they share the pass over the rows beside both. On the rows of the
  // other pair one of them goes alone: (c, d) above the diagonal, (a, b) below it.
  void four_packed_real(int64_t a, int64_t n) const {
    const int64_t b = a + 1, c = a + 2, d = a + 3;
    const T *const A = column(a), *const B = column(b), *const C = column(c), *const D = column(d);
    const T ta = alpha * x[a], tb = alpha * x[b], tc = alpha * x[c], td = alpha * x[d];
    const auto start = [](T value) { return open_sum<T>{detail::first_lane(value)}; };
    const auto joined = [](const open_sum<T>& s) { return join_lanes<join::halves, T, L>(s.lanes); };
    const auto both_rows = [&](int64_t r, V& rows, const T* p, T tp, open_sum<T>& sp, const T* q, T tq, open_sum<T>& sq) __attribute__((always_inline)) {
      const V P = load<V>(p + r), Q = load<V>(q + r), own_x = load_rows<L>(x, r);
      rows = rows + factor<T>(tp) * P + factor<T>(tq) * Q;
      sp.lanes = sp.lanes + P * own_x, sq.lanes = sq.lanes + Q * own_x;
    };
    if constexpr (upper) {
      const T sb = x[a] * B[a], sd = x[c] * D[c];
      open_sum<T> s[4] = {{}, start(sb), {}, start(sd)};
      if (a > 0) pass<of_four<T>>(0, a, {a, b, c, d}, {ta, tb, tc, td}, s);
      T ya = ((A[a] * ta + y[a]) + B[a] * tb) + alpha * joined(s[0]), yb = (B[b] * tb + y[b]) + alpha * (a > 0 ? joined(s[1]) : sb), sum_c, sum_d;
      if constexpr (L == 2) {
        V rows{ya, yb};
        both_rows(a, rows, C, tc, s[2], D, td, s[3]);
        ya = rows[0], yb = rows[1], sum_c = joined(s[2]), sum_d = joined(s[3]);
      } else {                                         // rows that fill no register add up their two terms first
        ya = (tc * C[a] + td * D[a]) + ya, yb = (tc * C[b] + td * D[b]) + yb;
        sum_c = joined(s[2]) + x[a] * C[a] + x[b] * C[b], sum_d = (a > 0 ? joined(s[3]) : sd) + x[a] * D[a] + x[b] * D[b];
      }
      put_four(a, {ya, yb, ((C[c] * tc + y[c]) + D[c] * td) + alpha * sum_c, (D[d] * td + y[d]) + alpha * sum_d});
    } else {
      const int64_t first = a + 4, whole = first + (n - first) / L * L;
      open_sum<T> s[4] = {{}, start(x[b] * A[b]), {}, start(x[d] * C[d])};
      V rows = load_rows<L>(y, c);
      both_rows(c, rows, B, tb, s[0], A, ta, s[1]);
      T sums[4] = {T{}, T{}, T{}, x[d] * C[d]};
      if (first < whole) pass<of_four<T>>(first, whole, {b, a, d, c}, {tb, ta, td, tc}, s), sums[2] = joined(s[2]), sums[3] = joined(s[3]);
      sums[0] = joined(s[0]), sums[1] = joined(s[1]);
      for (int64_t r = whole; r < n; ++r) {
        y[r] = (td * D[r] + tc * C[r]) + ((tb * B[r] + ta * A[r]) + y[r]);
        sums[0] = sums[0] + x[r] * B[r], sums[1] = sums[1] + x[r] * A[r], sums[2] = sums[2] + x[r] * D[r], sums[3] = sums[3] + x[r] * C[r];
      }
      put_four(a, {(A[a] * ta + y[a]) + alpha * sums[1], ((B[b] * tb + A[b] * ta) + y[b]) + alpha * sums[0], (C[c] * tc + rows[0]) + alpha * sums[3],
                   ((D[d] * td + C[d] * tc) + rows[1]) + alpha * sums[2]});
    }
  }

  // Two columns of a packed triangle. Rows that fill no register add up their two terms first.
  void two_packed(int64_t a, int64_t n) const {
    constexpr int W = lanes_per_register<T>;
    constexpr manner terms_first{.terms_first = true};
    const int64_t b = a + 1;
    const T ta = alpha * x[a], tb = alpha * x[b];
    if (upper) {
      const T c = column(b)[a];
      const int64_t both[2] = {a, b}, whole = a / W * W;
      const T t[2] = {ta, tb};
      T s[2] = {T{}, x[a] * c};
      pass<of_four<T>>(0, whole, both, t, s);
      pass<running, terms_first>(whole, a, both, t, s);
      y[b] = (column(b)[b] * tb + y[b]) + alpha * s[1];
      y[a] = ((column(a)[a] * ta + y[a]) + c * tb) + alpha * s[0];
    } else {
      const T c = column(a)[b];
      const int64_t both[2] = {b, a}, whole = b + 1 + (n - b - 1) / W * W;
      const T t[2] = {tb, ta};
      T s[2] = {T{}, x[b] * c};
      y[b] = (column(b)[b] * tb + c * ta) + y[b];
      y[a] = column(a)[a] * ta + y[a];
      pass<of_four<T>>(b + 1, whole, both, t, s);
      pass<running, terms_first>(whole, n, both, t, s);
      y[b] = y[b] + alpha * s[0];
      y[a] = y[a] + alpha * s[1];
    }
  }

  // Packed Hermitian matrices. A row of a block adds up in an order of its own: y is its old value, d its diagonal term,
  // s its mirrored sum, and a digit the product with that column of the block.
  struct block_rows { std::string_view row[4]; };
  static constexpr block_rows order_of_rows(bool upper) {
    if (upper) return {{is_wide<T> ? unit_stride ? "y123sd" : "ysd123" : unit_stride ? "y123ds" : "yds123", "yd23s", "yd3s", "yds"}};
    if (is_wide<T>) return {{"yds", "yd0s", "y10ds", "y102ds"}};
    return unit_stride ? block_rows{{"yds", "0dys", "01dys", "012dys"}} : block_rows{{"yds", "y0ds", "y01ds", "y012ds"}};
  }
  __attribute__((always_inline)) void four_packed(int64_t j, int64_t n) const {
    constexpr bool narrow_unit = unit_stride && !is_wide<T>;
    constexpr manner terms_first{.conjugate = true, .terms_first = true};
    const auto at = [&](int64_t r, int64_t c) { return column(j + c)[j + r]; };
    const auto sum = [&](int64_t r, int64_t c) { return mirror(at(r, c), x[j + r]); };
    const int64_t all[4] = {j, j + 1, j + 2, j + 3};
    const T t[4] = {alpha * x[j], alpha * x[j + 1], alpha * x[j + 2], alpha * x[j + 3]};
    T s[4] = {};
    if (upper) {
      pass<narrow_unit ? of_four<T> : running, narrow_unit ? mirrored<T> : terms_first>(0, j, all, t, s);
      s[1] = s[1] + sum(0, 1);
      s[2] = unit_stride ? (sum(1, 2) + sum(0, 2)) + s[2] : (sum(1, 2) + s[2]) + sum(0, 2);
      s[3] = unit_stride ? ((sum(1, 3) + sum(2, 3)) + sum(0, 3)) + s[3] : ((sum(1, 3) + sum(2, 3)) + s[3]) + sum(0, 3);
    } else {
      s[0] = (sum(1, 0) + sum(2, 0)) + sum(3, 0), s[1] = sum(2, 1) + sum(3, 1), s[2] = sum(3, 2);
      if constexpr (narrow_unit) {
        const int64_t pairs = n - (n - j) % 2;
        pass<of_four<T>>(j + 4, pairs, all, t, s);
        pass<running, terms_first>(pairs, n, all, t, s);
      } else if constexpr (is_wide<T>) {
        const int64_t second_first[4] = {j + 1, j, j + 2, j + 3};
        const T u[4] = {t[1], t[0], t[2], t[3]};
        T sums[4] = {s[1], s[0], s[2], s[3]};
        pass<running>(j + 4, n, second_first, u, sums);
        s[0] = sums[1], s[1] = sums[0], s[2] = sums[2], s[3] = sums[3];
      } else pass<running>(j + 4, n, all, t, s);
    }
    T rows[4];
    detail::repeat<4>([&](auto r) __attribute__((always_inline)) {
      constexpr std::string_view order = order_of_rows(upper).row[r];
      detail::repeat<order.size()>([&](auto i) __attribute__((always_inline)) {
        constexpr char what = order[i];
        T part;
        if constexpr (what == 'y') part = y[j + r];
        else if constexpr (what == 'd') part = on_diagonal(at(r, r), t[r]);
        else if constexpr (what == 's') part = alpha * s[r];
        else part = t[what - '0'] * at(r, what - '0');
        rows[r] = i == 0 ? part : rows[r] + part;
      });
    });
    put_four(j, rows);
  }
  __attribute__((always_inline)) void one_packed(int64_t j, int64_t n) const {
    const int64_t only[1] = {j};
    const T t[1] = {alpha * x[j]}, own = on_diagonal(column(j)[j], t[0]);
    T s[1] = {};
    upper ? pass<unit_stride ? leading<T> : running>(0, j, only, t, s) : pass<running>(j + 1, n, only, t, s);
    y[j] = upper && is_wide<T> ? (y[j] + alpha * s[0]) + own : (y[j] + own) + alpha * s[0];
  }
  __attribute__((always_inline)) void two_below(int64_t a, int64_t n) const {
    const int64_t b = a + 1, both[2] = {a, b};
    const T t[2] = {alpha * x[a], alpha * x[b]}, c = column(a)[b];
    T s[2] = {mirror(c, x[b]), T{}};
    pass<running, manner{.conjugate = true, .terms_first = true}>(b + 1, n, both, t, s);
    y[a] = (y[a] + on_diagonal(column(a)[a], t[0])) + alpha * s[0];
    y[b] = ((on_diagonal(column(b)[b], t[1]) + t[0] * c) + y[b]) + alpha * s[1];
  }
  __attribute__((always_inline)) void packed_hermitian(int64_t n) const {
    int64_t j = 0;
    if (is_wide<T> && !unit_stride && !upper) {
      for (; j + 2 <= n; j += 2) two_below(j, n);
      if (j < n) y[j] = y[j] + on_diagonal(column(j)[j], alpha * x[j]);
      return;
    }
    for (; j + 4 <= n; j += 4) four_packed(j, n);
    for (; j < n; ++j) one_packed(j, n);
  }

  // Two columns of a band. Each may reach one row that the other doesn't: it starts that column's sum.
  __attribute__((always_inline)) void two_banded(int64_t j, int64_t k) const {
    const int64_t both[2] = {j, j + 1};
    const T t[2] = {alpha * x[j], alpha * x[j + 1]};
    const auto start = [&](int64_t c, int64_t row) {
      const T a = column(c)[row];
      y[row] = t[c - j] * a + y[row];
      return a * x[row];
    };
    const auto close = [&](int64_t c, T s) { y[c] = (column(c)[c] * t[c - j] + y[c]) + alpha * s; };
    T s[2] = {};
    if (upper) {
      const T c = k > 0 ? column(j + 1)[j] : T{};
      if (j < k) {                                      // both begin in row 0
        s[0] = x[j + 1] * c;
        pass<of_four<T>>(0, j, both, t, s);
        close(j, s[0]);
        y[j + 1] = ((c * t[0] + y[j + 1]) + column(j + 1)[j + 1] * t[1]) + alpha * s[1];
      } else {
        if (k > 0) s[0] = start(j, j - k) + x[j + 1] * c, s[1] = x[j] * c;
        pass<of_four<T>>(j - k + 1, j, both, t, s);
        close(j, s[0]), close(j + 1, s[1]);
      }
    } else {
      y[j + 1] = column(j + 1)[j + 1] * t[1] + y[j + 1];
      y[j] = column(j)[j] * t[0] + y[j];
      if (k > 0) {
        const T c = column(j)[j + 1];
        s[0] = c * x[j + 1], s[1] = start(j + 1, j + 1 + k) + x[j] * c;
      }
      pass<of_four<T>>(j + 2, j + k + 1, both, t, s);
      y[j] = y[j] + alpha * s[0];
      y[j + 1] = y[j + 1] + alpha * s[1];
    }
  }
  void banded(int64_t n, int64_t k) const {
    int64_t j = 0;
    if (upper) {
      const int64_t top = std::min(n, k);
      for (; j + 2 <= top; j += 2) two_banded(j, k);
      if (j < top) one(j++);
      for (; j + 2 <= n; j += 2) two_banded(j, k);
    } else
      for (; j + 2 <= n - k; j += 2) two_banded(j, k);
    for (; j < n; ++j) one(j);
  }

  // Double complex: eight sums in turn, the leftover rows from the far end.
  void one_of_eight(int64_t j) const {
    const int64_t first = upper ? column.first(j) : j + 1, end = upper ? j : column.end(j), whole = first + (end - first) / 8 * 8;
    const int64_t only[1] = {j};
    const T t[1] = {alpha * x[j]};
    T s[1] = {};
    pass<sum_order{1, 8, 8, join::in_order}>(first, whole, only, t, s);
    if (whole < end) {
      const strided<const T> back[1] = {{column(j) + end - 1, -1}};
      update_and_sum<mirrored<T>, running>(end - whole, back, t, strided<T>{&y[end - 1], -1}, strided<const T>{&x[end - 1], -1}, s);
    }
    y[j] = (y[j] + on_diagonal(column(j)[j], t[0])) + alpha * s[0];
  }
};

enum class storage_kind { full, packed, banded };

// y += alpha A x
template<triangle Stored, storage_kind S, bool Far, class T, class Columns, class X, class Y>
inline __attribute__((always_inline)) void add_product(int64_t n, int64_t k, T alpha, Columns columns, X x, Y y) {
  const symmetric<Stored, Far, T, Columns, X, Y> a{columns, alpha, x, y};
  constexpr bool unit_stride = a.unit_stride;
  if constexpr (S == storage_kind::full) a.in_fours(0, n);
  else if constexpr (S == storage_kind::packed && is_complex<T>) a.packed_hermitian(n);
  else if constexpr (is_complex<T>) {
    for (int64_t j = 0; j < n; ++j)
      if constexpr (is_wide<T> && unit_stride) a.one_of_eight(j);
      else a.one(j);
  } else if constexpr (!unit_stride)
    for (int64_t j = 0; j < n; ++j) a.one(j);
  else if constexpr (S == storage_kind::banded) a.banded(n, k);
  else {
    int64_t j = 0;
    if constexpr (sizeof(T) == 8 || Stored == triangle::upper)      // single ones below the diagonal share no registers of rows
      for (; j + 4 <= n; j += 4) a.four_packed_real(j, n);
    for (; j + 2 <= n; j += 2) a.two_packed(j, n);
    if (j < n) a.one(j);
  }
}

template<triangle Stored, storage_kind S, bool Far, class T, class Columns, class X, class Y>
__attribute__((noinline)) void add_product_apart(int64_t n, int64_t k, T alpha, Columns columns, X x, Y y) {
  add_product<Stored, S, Far>(n, k, alpha, columns, x, y);
}

template<triangle Stored, storage_kind S, class T, class Columns>
inline __attribute__((always_inline)) void multiply(int64_t n, int64_t k, const T& alpha_at, const Columns& columns, const T* x, int64_t incx, const T& beta_at, T* y, int64_t incy) {
  if (n <= 0) return;
  const T alpha = alpha_at, beta = beta_at;
  if (is_zero(alpha) && is_one(beta)) return;
  with_walks(n, x, incx, n, y, incy, [=](auto from, auto to) __attribute__((always_inline)) {
    scale(n, beta, to);
    if (is_zero(alpha)) return;
    constexpr bool unit_stride = std::is_same_v<decltype(to), contiguous<T>>;
    if constexpr (unit_stride)
      if (is_far<T>(n * (S == storage_kind::banded ? k : n / 2))) return add_product_apart<Stored, S, true>(n, k, alpha, columns, from, to);
    add_product<Stored, S, false>(n, k, alpha, columns, from, to);
  });
}

// A function for each triangle. It takes the arguments as they come, so that an export only has to jump.
template<triangle Stored, class T>
__attribute__((noinline)) void full(const char*, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y,
                                    const int64_t* incy) {
  multiply<Stored, storage_kind::full>(*n, 0, *alpha, full_columns<const T>{a, *lda, *n, Stored}, x, *incx, *beta, y, *incy);
}
template<triangle Stored, class T>
__attribute__((noinline)) void packed(const char*, const int64_t* n, const T* alpha, const T* ap, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {
  multiply<Stored, storage_kind::packed>(*n, 0, *alpha, packed_columns<const T>{ap, *n, Stored}, x, *incx, *beta, y, *incy);
}
template<triangle Stored, class T>
__attribute__((noinline)) void banded(const char*, const int64_t* n, const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx,
                                      const T* beta, T* y, const int64_t* incy) {
  multiply<Stored, storage_kind::banded>(*n, *k, *alpha, triangular_band(a, *lda, *n, *k, Stored), x, *incx, *beta, y, *incy);
}

// Columns first .. last, from 1, of a product whose y no other thread writes.
template<triangle Stored, class T>
void piece(const char*, const int64_t* n, const int64_t* first, const int64_t* last, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* clear, T* y) {
  if (*clear == 1) {
    if (Stored == triangle::upper) std::fill_n(y, std::max<int64_t>(*last, 0), T{});
    else std::fill(y + std::min(*first - 1, *n), y + *n, T{});
  }
  const full_columns<const T> columns{a, *lda, *n, Stored};
  const auto add = [&]<bool Far>() { symmetric<Stored, Far, T, full_columns<const T>, contiguous<const T>, contiguous<T>>{columns, *alpha, {x}, {y}}.in_fours(*first - 1, *last); };
  if (is_far<T>(*n * *n / 2)) add.template operator()<true>();
  else add.template operator()<false>();
}

}  // namespace

#define OF_TRIANGLE(routine, T) (triangle_of(*uplo) == triangle::upper ? routine<triangle::upper, T> : routine<triangle::lower, T>)

#define PRODUCTS(full_name, packed_name, banded_name, T)                                                                      \
  void qor_blas_ry4_##full_name(const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx, \
                                const T* beta, T* y, const int64_t* incy) {                                                   \
    OF_TRIANGLE(full, T)(uplo, n, alpha, a, lda, x, incx, beta, y, incy);                                                     \
  }                                                                                                                           \
  void qor_blas_ry4_##packed_name(const char* uplo, const int64_t* n, const T* alpha, const T* ap, const T* x, const int64_t* incx, const T* beta, T* y, \
                                  const int64_t* incy) { OF_TRIANGLE(packed, T)(uplo, n, alpha, ap, x, incx, beta, y, incy); } \
  void qor_blas_ry4_##banded_name(const char* uplo, const int64_t* n, const int64_t* k, const T* alpha, const T* a, const int64_t* lda, const T* x, \
                                  const int64_t* incx, const T* beta, T* y, const int64_t* incy) {                            \
    OF_TRIANGLE(banded, T)(uplo, n, k, alpha, a, lda, x, incx, beta, y, incy);                                                \
  }
PRODUCTS(xssymv, sspmv, ssbmv, float) PRODUCTS(xdsymv, dspmv, dsbmv, double)
PRODUCTS(chemv, chpmv, chbmv, cfloat) PRODUCTS(zhemv, zhpmv, zhbmv, cdouble)

#define PIECE(p, T)                                                                                                           \
  void qor_blas_ry4_x##p##symv_kernel(const char* uplo, const int64_t* n, const int64_t* first, const int64_t* last, const T* alpha, const T* a, \
                                      const int64_t* lda, const T* x, const int64_t* clear, T* y) {                           \
    OF_TRIANGLE(piece, T)(uplo, n, first, last, alpha, a, lda, x, clear, y);                                                  \
  }
FOR_REAL(PIECE)

}  // namespace qor
