// x := op(A) x and the solution of op(A) x = b for a triangular band. A column either reaches the rows beside its
// diagonal with its element of x, or (transposed) gathers them into it. The sweep goes so that each column
// meets the values it needs: old ones in a product, solved ones in a solution.
#include <array>

#include "blas/level1/level1.h"
#include "numeric/caches.h"
#include "qor_blas_level2.h"
#include "triangular_fours.h"

namespace qor::blas {
namespace {

// y += a t for the rows of two complex columns, in turn. The products with the two
// parts of t join a row one after the other.
template<class A, class T>
inline QOR_INLINE void update_by_parts(int64_t rows, const A (&a)[2], const factor<T> t_0, const factor<T> t_1, T* y) {
  constexpr int L = lanes_per_register<T>, line = per_cache_line<T>;
  const auto rows_at = [&](int64_t i, auto count) QOR_INLINE {
    const register_of<T> row = t_0.add_by_parts(load_rows<count>(y, i), load_rows<count>(a[0], i));
    store_rows<count>(contiguous<T>{y}, i, t_1.add_by_parts(row, load_rows<count>(a[1], i)));
  };
  int64_t i = 0;
  for (; i + line <= rows; i += line) repeat<line / L>([&](auto v) QOR_INLINE { rows_at(i + v * L, constant<L>); });
  for (; i + L <= rows; i += L) rows_at(i, constant<L>);
  if (L > 1 && i < rows) rows_at(i, constant<1>);
}
template<class R>
void update_by_parts(int64_t rows, const complex_value<R>* a, complex_value<R> t, strided<complex_value<R>> y) {
  for (int64_t i = 0; i < rows; ++i)
    y[i] = {(y[i].re + t.re * a[i].re) - t.im * a[i].im, (y[i].im + t.im * a[i].re) + t.re * a[i].im};
}

// A dot product as level 1 forms it, in the first lane.
template<bool Conjugate, class A, class T>
inline QOR_INLINE register_of<T> dot_here(int64_t n, const A& a, contiguous<T> x) {
  constexpr int L = lanes_per_register<T>, line = per_cache_line<T>, block = is_wide<T> ? 2 : 32;
  dot_in_parts<T> dot;
  int64_t k = 0;
  const auto add = [&](dot_in_parts<T>& to, int64_t k) QOR_INLINE { to.add(load_rows<L>(a, k), load_rows<L>(x, k)); };
  const auto add_rest = [&] QOR_INLINE {
    for (; k + L <= n; k += L) add(dot, k);
    if (k < n) dot.add(load_one(&a[k]), load_one(&x[k]));
  };
  if (const int64_t blocks = n & -block) {  // they go to two sums in turn
    dot_in_parts<T> odd;
    for (; k + line <= blocks; k += line)
      repeat<line / L / 2>([&](auto v) QOR_INLINE { add(dot, k + 2 * v * L), add(odd, k + 2 * v * L + L); });
    if (is_wide<T> && k < blocks) add(dot, k), add(odd, k + L), k += 2 * L;
    add_rest();
    return (dot + odd).template joined<Conjugate>();
  }
  add_rest();
  return dot.template joined<Conjugate>();
}
template<bool Conjugate, class T> inline register_of<T> dot_here(int64_t n, const T* a, strided<T> x) {
  register_of<T> sum = {};  // one sum, product by product
  for (int64_t k = 0; k < n; ++k) {
    const auto a_k = load_one(a + k), x_k = load_one(&x[k]), crossed = imag_twice(a_k) * swap_parts(x_k);
    sum = subtract_add(sum + real_twice(a_k) * x_k, Conjugate ? -crossed : crossed);
  }
  return sum;
}

template<bool Solves, transposition Op, triangle Stored, bool FromMemory, class X> struct band_walk {
  using T = std::decay_t<decltype(std::declval<X>()[0])>;
  static constexpr bool unit_stride = std::is_same_v<X, contiguous<T>>, upper = Stored == triangle::upper,
                        conjugated = Op == transposition::conjugated;
  static constexpr bool ascending = (Op == transposition::none) == (upper != Solves);  // the sweep
  band_columns<const T> column;
  int64_t n, k;
  bool unit;
  X x;
  const decltype(prefetching<FromMemory>(column, 1)) prefetched = prefetching<FromMemory>(column, ascending ? 1 : -1);

  int64_t at(int64_t s) const { return ascending ? s : n - 1 - s; }
  T finished(int64_t j, const T& v) const {
    if (unit) return v;
    const T d = conj_if<conjugated>(column(j)[j]);
    if constexpr (Solves) return over_diagonal(v, d);
    else return d * v;
  }
  int64_t first(int64_t j) const { return upper ? column.first(j) : j + 1; }  // the rows beside the diagonal
  int64_t end(int64_t j) const { return upper ? j : column.end(j); }

  // A column by itself gives t to rows first .. end-1.
  void reach(int64_t j, int64_t first, int64_t end, const T& t) const {
    if (first < end) update<manner{.minus = Solves}>(end - first, {prefetched(column(j) + first)}, {t}, from(x, first));
  }
  void one(int64_t j) const {
    const T t = Solves ? finished(j, x[j]) : x[j];
    if (Solves) x[j] = t;
    reach(j, first(j), end(j), t);
    if (!Solves) x[j] = finished(j, t);
  }
  // Neighbours i and j: rows that both reach take column i first. One reaches
  // the other's diagonal, and a far row alone.
  template<int Step> void two(int64_t i) const {
    const int64_t j = i + Step, low = Step > 0 ? i : j, high = low + 1, near = upper ? low : high,
                  other = upper ? high : low;
    constexpr bool near_second = upper == (Step < 0);
    T t[2] = {x[i]};
    if constexpr (Solves) {
      x[i] = t[0] = finished(i, t[0]);
      t[1] = x[j];  // with an increment of 0 the same element
      if (k > 0) t[1] = t[1] - column(i)[j] * t[0];
      x[j] = t[1] = finished(j, t[1]);
    } else {
      t[1] = x[j];
      x[i] = finished(i, t[0]), x[j] = finished(j, t[1]);
      if (k > 0) x[near] = x[near] + column(other)[near] * t[!near_second];
    }
    if (k == 0) return;
    const int64_t from_row = upper ? column.first(high) : high + 1, to_row = upper ? low : column.end(low);
    if (from_row < to_row)
      update<manner{.minus = Solves}>(to_row - from_row,
          {prefetched(column(i) + from_row), prefetched(column(j) + from_row)}, t, from(x, from_row));
    const int64_t far = upper ? low - k : high + k;
    if (upper ? far >= 0 : far < n) reach(near, far, far + 1, t[near_second]);
  }
  void by_columns() const {
    constexpr int step = ascending ? 1 : -1;
    int64_t s = 0;
    if constexpr (!Solves && !upper && unit_stride) {  // whole columns go in pairs, the lower-numbered one first
      const int64_t shorter = std::min(n, k);
      for (; s + 2 <= shorter; s += 2) two<step>(at(s));
      if (s < shorter) one(at(s++));
      for (; s + 2 <= n; s += 2) two<-step>(at(s + 1));
    } else
      for (; s + 2 <= n; s += 2) two<step>(at(s));
    if (s < n) one(at(s));
  }

  // sum + or - the rows first .. end-1 of column j, in the order O.
  template<sum_order O> T gathered(int64_t j, int64_t first, int64_t end, const T& sum) const {
    T s[1] = {sum};
    if (first < end)
      sums_here<manner{.minus = Solves, .conjugate = conjugated}, O>(
          end - first, {prefetched(column(j) + first)}, from(x, first), s);
    return s[0];
  }
  T lone(int64_t j, const T& sum) const { return gathered<alone<T, conjugated>>(j, first(j), end(j), sum); }

  // Vectors with increments: rows are taken away from the diagonal in a product, towards it in a solution.
  T far_and_near(int64_t j, T sum) const {
    const int64_t rows = end(j) - first(j);
    if (rows <= 0) return sum;
    constexpr int64_t way = Solves != upper ? -1 : 1;
    const int64_t start = way < 0 ? end(j) - 1 : first(j);
    const strided<const T> a{column(j) + start, way};
    const strided<T> from_x{&x[start], way * step(x)};
    if constexpr (!is_complex<T> || Solves) {
      T s[1] = {sum};
      sums_here<manner{.minus = Solves, .conjugate = conjugated}, is_wide<T> ? running : alone<T>>(
          rows, {a}, from_x, s);
      return s[0];
    } else {  // by twos
      const auto term = [&](int64_t q) { return conj_if<conjugated>(a[q]) * from_x[q]; };
      const T all = ordered_sum<is_wide<T> ? running : sum_order{1, 2, 4}, T>(
          rows / 2, [&](int64_t q) { return term(2 * q) + term(2 * q + 1); }, sum);
      return rows % 2 ? all + term(rows - 1) : all;
    }
  }

  void by_rows() const {
    const auto start = [&](int64_t j) { return Solves ? x[j] : finished(j, x[j]); };
    const auto end_with = [&](int64_t j, const T& sum) { x[j] = Solves ? finished(j, sum) : sum; };
    int64_t s = 0;
    if constexpr (!unit_stride)
      for (; s < n; ++s) end_with(at(s), far_and_near(at(s), start(at(s))));
    else if constexpr (!Solves)  // columns with k rows beside the diagonal come first
      for (; s + 2 <= n - k; s += 2) {
        const int64_t j = at(s), i = at(s + 1), from_j = upper ? j - k : j + 1, from_i = from_j + i - j;
        T t[2] = {start(j), start(i)};
        if (k > 0)
          sums_here<manner{.conjugate = conjugated}, leading<T>, trailing<T>>(k,
              {prefetched(column(j) + from_j), prefetched(column(i) + from_i)},
              std::array{from(x, from_j), from(x, from_i)}, t);
        x[j] = t[0], x[i] = t[1];
      }
    else {  // they come last, and the second of a pair needs the first
      for (const int64_t shorter = std::min(n, k); s < shorter; ++s) end_with(at(s), lone(at(s), x[at(s)]));
      for (; s + 2 <= n && k > 0; s += 2) {
        const int64_t j = at(s), i = at(s + 1), farthest = upper ? j - k : j + k, shared = upper ? farthest + 1 : j + 1;
        const T beyond = conj_if<conjugated>(column(j)[farthest]) * x[farthest];
        T t[2] = {x[j], x[i]};
        if (!upper) t[0] = t[0] - beyond;
        if (k > 1)
          sums_here<manner{.minus = true, .conjugate = conjugated}, leading<T>, trailing<T>>(
              k - 1, {prefetched(column(j) + shared), prefetched(column(i) + shared)}, from(x, shared), t);
        if (upper) t[0] = t[0] - beyond;
        end_with(j, t[0]);
        end_with(i, t[1] - conj_if<conjugated>(column(i)[j]) * x[j]);
      }
    }
    for (; s < n; ++s) end_with(at(s), lone(at(s), start(at(s))));
  }

  // Long complex bands: every column by itself is an AXPY or a dot product.
  void by_long_columns() const {
    // Starts column j: what it gives to the rows beside its diagonal.
    const auto value = [&](int64_t j) {
      const T t = x[j];
      if (!unit) x[j] = finished(j, t);
      return Solves ? -x[j] : t;
    };
    int64_t s = 0;
    if constexpr (unit_stride) {
      constexpr int L = lanes_per_register<T>;
      // A last odd row gets its product whole.
      const auto last = [&](int64_t j) { return end(j) - (end(j) - first(j)) % L; };
      const auto singly = [&](int64_t j, const factor<T>& t, int64_t from_row, int64_t to_row) QOR_INLINE {
        for (int64_t i = from_row; i < to_row; ++i) {
          const auto own = load_one(&x[i]), a = load_one(column(j) + i);
          store_one(&x[i], i < last(j) ? t.add_by_parts(own, a) : own + t * a);
        }
      };
      for (; s + 2 <= n; s += 2) {  // two share the rows that both reach
        const int64_t i = at(s), j = at(s + 1), from_row = std::max(first(i), first(j)),
                      to_row = std::max(from_row, std::min(last(i), last(j)));
        const auto others = [&](int64_t j, const factor<T>& t) QOR_INLINE {
          singly(j, t, first(j), std::min(from_row, end(j))), singly(j, t, to_row, end(j));
        };
        const factor<T> by_i(value(i));
        others(i, by_i);
        const factor<T> by_j(value(j));
        update_by_parts(to_row - from_row, {prefetched(column(i) + from_row), prefetched(column(j) + from_row)}, by_i,
            by_j, &x[from_row]);
        others(j, by_j);
      }
      if (s < n) singly(at(s), factor<T>(value(at(s))), first(at(s)), end(at(s)));
    } else
      for (; s < n; ++s) {
        const int64_t j = at(s), i = first(j);
        update_by_parts(end(j) - i, column(j) + i, value(j), from(x, i));
      }
  }
  void by_long_rows() const {
    for (int64_t s = 0; s < n; ++s) {
      const int64_t j = at(s), i = first(j);
      const auto sum = dot_here<conjugated>(end(j) - i, prefetched(column(j) + i), from(x, i)), own = load_one(&x[j]);
      const T d = unit ? T{} : conj_if<conjugated>(column(j)[j]);
      if constexpr (Solves)
        unit ? store_one(&x[j], own - sum)
             : void(x[j] = over_diagonal(lane<T, lanes_per_register<T>>(own - sum, 0), d));
      else store_one(&x[j], sum + (unit ? own : factor<T>(d) * own));
    }
  }
};

// The distance from the diagonal of term p of count when columns bring them that lie below it: `singles` columns that
// are cut short come first, then whole ones in pairs, whose second one is first.
constexpr int place_below(int p, int singles, int count) {
  return p < singles ? p + 1 : (p - singles) % 2 ? p : std::min(p + 2, count);
}
template<int K>
constexpr auto places_below = [] {
  std::array<std::array<std::array<int8_t, K>, K>, K> at{};
  for (int singles = 0; singles < K; ++singles)
    for (int count = 0; count < K; ++count)
      for (int p = 0; p < count; ++p) at[singles][count][p] = place_below(p, singles, count);
  return at;
}();

// x := op(A) x with K diagonals beside the main one and contiguous x, result by result: none is stored and loaded
// again. Each takes its terms as the columns would bring them, or the steps of a long double complex band: InSteps.
template<int K, transposition Op, triangle Stored, bool InSteps, class T>
__attribute__((noinline)) void multiply_narrow(int64_t n, const T* a, int64_t lda, T* x, bool unit) {
  constexpr bool plain = Op == transposition::none, conjugated = Op == transposition::conjugated,
                 upper = Stored == triangle::upper, in_pairs = plain && !upper && !InSteps, from_far = !plain && upper;
  constexpr int64_t way =
      plain == upper ? 1 : -1;  // from each result to the elements that it needs, and to the next result
  const int64_t next = way * (plain ? lda - 1 : 1);
  a += (upper ? K : 0) + (way < 0 ? (n - 1) * lda : 0), x += way < 0 ? n - 1 : 0;
  // In a transposed column by itself some double complex terms have registers of
  // their own, where they are added to zero.
  const auto has_own_register = [](int p, int count) QOR_INLINE {
    return is_wide<T> && Op == transposition::transposed && count >= 4 && p > 0 && p < 4;
  };
  const auto at = [&](int64_t q) QOR_INLINE {
    if constexpr (is_complex<T>) return load_one(x + way * q);
    else return x[way * q];
  };
  const auto times = [&](auto v, int64_t q) QOR_INLINE {
    if constexpr (is_complex<T>) return row_factor<T, conjugated>(v) * load_column<1>(a, q * next);
    else return v * a[q * next];
  };
  const auto result = [&](const auto& terms) QOR_INLINE {
    auto sum = at(0);
    if (!unit) sum = times(sum, 0);
    terms([&](int64_t q, bool from_zero) QOR_INLINE {
      if constexpr (InSteps) sum = factor<T>(x[way * q]).add_by_parts(sum, load_one(a + q * next));
      else {
        const auto term = times(at(q), q);
        sum = sum + (from_zero ? decltype(sum){} + term : term);
      }
    });
    if constexpr (is_complex<T>) store_one(x, sum);
    else *x = sum;
    x += way, a += way * lda, --n;
  };
  const auto whole = [&](auto singles, auto alone) QOR_INLINE {
    result([&](const auto& add) QOR_INLINE {
      repeat<K>([&](auto p) QOR_INLINE {
        add(from_far ? K - p : in_pairs ? place_below(p, singles, K) : p + 1, alone && has_own_register(p, K));
      });
    });
  };
  int singles = K - 1;
  if constexpr (in_pairs)
    repeat<K - 1>([&](auto done) QOR_INLINE {
      if (n > K) whole(constant<K - 1 - done>, std::false_type{}), --singles;
    });
  while (n > K + 1) whole(constant<0>, std::false_type{}), whole(constant<1>, std::false_type{});
  if (n > K) whole(constant<0>, std::true_type{}), singles = 1;
  while (n > 0) {
    const int count = n - 1;
    result([&](const auto& add) QOR_INLINE {
      const bool swapped = K <= 3 && count == 2 && singles == 0;  // all that the table would say of so few
      if (in_pairs && K > 3 && (!is_complex<T> || count > singles + 1)) {  // else all terms keep their places
        const auto& places = places_below<K>[singles][count];
        up_to<K - 1>(count, [&](int p) QOR_INLINE { add(places[p], false); });
      } else
        up_to<K - 1>(count, [&](int p) QOR_INLINE {
          add(from_far ? count - p : in_pairs && swapped ? 2 - p : p + 1, has_own_register(p, count));
        });
    });
    singles = singles > 0 ? singles - 1 : 1;
  }
}

// The same for single complex values and transposed columns, whose rows are taken by registers
// of two. Below the diagonal they make a dot product as level 1 forms it. Above it they are
// summed up by fours, but in a column by itself by twos.
template<int K, bool Conjugate, triangle Stored>
__attribute__((noinline)) void multiply_narrow_by_twos(int64_t n, const cfloat* a, int64_t lda, cfloat* x, bool unit) {
  constexpr bool upper = Stored == triangle::upper;
  constexpr int64_t way = upper ? -1 : 1;  // from each result to the next
  if (upper) a += K + (n - 1) * lda, x += n - 1;
  const auto result = [&](auto count, bool alone) QOR_INLINE {
    using by = row_factor<cfloat, Conjugate>;
    const cfloat *const rows = a + (upper ? -count : 1), *const from_x = x + (upper ? -count : 1);
    const auto one = [&](int r) QOR_INLINE { return by(load_one(from_x + r)) * load_one(rows + r); };
    f32x4 sum = load_one(x);
    if (!unit) sum = by(sum) * load_one(a);
    if constexpr (upper) {
      const auto in_twos = [&](auto whole) QOR_INLINE {
        repeat<whole / 2>(
            [&](auto r) QOR_INLINE { sum = sum + by(load<f32x4>(from_x + 2 * r)) * load<f32x4>(rows + 2 * r); });
        if (whole > 0) sum = sum + upper_half(sum);
        repeat<count - whole>([&](auto r) QOR_INLINE { sum = sum + one(whole + r); });
      };
      if (alone) in_twos(constant<count / 2 * 2>);
      else in_twos(constant<count / 4 * 4>);
    } else if constexpr (count < 2) sum = (count ? f32x4{} + one(0) : f32x4{}) + sum;
    else {
      dot_in_parts<cfloat> dot;
      repeat<count / 2>([&](auto r) QOR_INLINE { dot.add(load<f32x4>(rows + 2 * r), load<f32x4>(from_x + 2 * r)); });
      if constexpr (count % 2) dot.add(load_one(rows + count - 1), load_one(from_x + count - 1));
      sum = dot.joined<Conjugate>() + sum;
    }
    store_one(x, sum);
    x += way, a += way * lda, --n;
  };
  while (n > K + 1) result(constant<K>, false), result(constant<K>, false);
  if (n > K) result(constant<K>, true);
  repeat<K>([&](auto cut_short) QOR_INLINE {
    if (n == K - cut_short) result(constant<K - 1 - cut_short>, true);
  });
}

// The solution of op(A) x = b with K diagonals beside the main one and contiguous x: the last K results stay in
// registers, where the next one meets them in half the time that memory takes.
template<int K, transposition Op, triangle Stored, bool InSteps, class T>
__attribute__((noinline)) void solve_narrow(int64_t n, const T* a, int64_t lda, T* x, bool unit) {
  constexpr bool plain = Op == transposition::none, upper = Stored == triangle::upper,
                 conjugates = Op == transposition::conjugated;
  constexpr int64_t way = plain == upper ? -1 : 1;  // from each result to the next
  const int64_t next = -way * (plain ? lda - 1 : 1);  // from an element to that of the result before
  a += (upper ? K : 0) + (way < 0 ? (n - 1) * lda : 0), x += way < 0 ? n - 1 : 0;
  T solved[K] = {};  // the nearest first
  // Transposed columns take their rows upwards. In a pair the first one's farthest row, which the other doesn't reach,
  // keeps its own place, and the second one meets the first at last.
  enum { singly, leading, trailing };
  const auto result = [&](auto count, auto order) QOR_INLINE {
    T sum = *x;
    repeat<count>([&](auto p) QOR_INLINE {
      constexpr int inwards = count - p, outwards = p + 1;
      constexpr int q = plain              ? inwards
                        : upper            ? order != leading ? inwards
                                             : p + 1 < count  ? inwards - 1
                                                              : count
                        : order == singly  ? outwards
                        : order == leading ? p == 0 ? count : p
                        : p + 1 < count    ? outwards + 1
                                           : 1;
      const T term = conj_if<conjugates>(a[q * next]) * solved[q - 1];
      if constexpr (InSteps) {  // the last result is waited for: a factor would take it longer
        const auto t = -load_one(&solved[q - 1]), v = load_one(a + q * next);
        sum = lane<T, 1>(subtract_add(load_one(&sum) + real_twice(t) * v, imag_twice(t) * swap_parts(v)), 0);
      } else if constexpr (std::is_same_v<T, cfloat> && !plain && order == singly && p == 1)
        sum = sum + (T{} - term);  // from a lane of its own
      else sum = sum - term;
    });
    if (!unit) sum = over_diagonal(sum, conj_if<conjugates>(*a));
    *x = sum;
    for (int q = K - 1; q > 0; --q) {
      T moved = solved[q - 1];
      if constexpr (!is_complex<T>) keep_in_register(moved);  // or the compiler moves several as one, through memory
      solved[q] = moved;
    }
    solved[0] = sum;
    x += way, a += way * lda, --n;
  };
  repeat<K>([&](auto count) QOR_INLINE {
    if (n > 0) result(count, constant<singly>);
  });
  if constexpr (plain || K == 1)
    while (n > 0) result(constant<K>, constant<singly>);
  else {
    while (n > 1) result(constant<K>, constant<leading>), result(constant<K>, constant<trailing>);
    if (n > 0) result(constant<K>, constant<singly>);
  }
}

// From which order on each column of a complex band is a step by itself: in single and double precision, with an upper
// or lower triangle, plain and transposed. Vast ones don't go so, but for double complex products.
constexpr int64_t never = INT64_MAX;
constexpr int64_t least_order_of_products[2][4] = {{never, 64, never, 0}, {never, 128, 128, 128}},
                  least_order_of_solves[2][4] = {{256, 256, 64, 64}, {64, 64, 64, 64}};
template<bool Solves, transposition Op, triangle Stored, class T>
constexpr int64_t least_order =
    is_complex<T>
        ? (Solves ? least_order_of_solves
                  : least_order_of_products)[is_wide<T>][2 * (Op != transposition::none) + (Stored == triangle::lower)]
        : never;

// One function for each case, with few arguments.
template<bool Solves, transposition Op, triangle Stored, bool InSteps, class T>
__attribute__((noinline)) void band(int64_t n, int64_t k, const T* a, int64_t lda, T* x, int64_t incx, bool unit) {
  with_walk(n, x, incx, [=]<class X>(X x) {
    const auto go = [=]<bool FromMemory>() {
      const band_walk<Solves, Op, Stored, FromMemory, X> walk{triangular_band(a, lda, n, k, Stored), n, k, unit, x};
      constexpr bool plain = Op == transposition::none;
      if constexpr (InSteps && plain) walk.by_long_columns();
      else if constexpr (InSteps) walk.by_long_rows();
      else if constexpr (plain) walk.by_columns();
      else walk.by_rows();
    };
    if constexpr (std::is_same_v<X, contiguous<T>>)
      if (beyond_caches<T>(n * k)) return go.template operator()<true>();
    go.template operator()<false>();
  });
}
template<bool Solves, class T>
inline QOR_INLINE void triangular(
    const triangular_options& o, int64_t n, int64_t k, const T* a, int64_t lda, T* x, int64_t incx) {
  const bool vast = n > 1000 && k > 500 && (Solves || !is_wide<T>);
  with_case<T>(o, [&]<transposition Op, triangle Stored>() QOR_INLINE {
    constexpr int64_t least = least_order<Solves, Op, Stored, T>;
    const bool steps = !vast && n >= least;
    constexpr bool by_twos = !Solves && Op != transposition::none && std::is_same_v<T, cfloat>;
    // As many diagonals as gain by it: the last results of a complex solution soon fill the registers, and single
    // complex columns add up by pairs of rows.
    constexpr int most = is_complex<T> && Solves                 ? Op == transposition::none ? 5 : 3
                         : std::is_same_v<T, cfloat> && !by_twos ? 3
                                                                 : 7;
    if (incx == 1 && (by_twos || !steps) && with_constant<most>(k, [&](auto diagonals) QOR_INLINE {
          if constexpr (by_twos)
            multiply_narrow_by_twos<diagonals, Op == transposition::conjugated, Stored>(n, a, lda, x, o.unit);
          else
            (Solves ? solve_narrow<diagonals, Op, Stored, false, T>
                    : multiply_narrow<diagonals, Op, Stored, false, T>)(n, a, lda, x, o.unit);
        }))
      return;
    if constexpr (is_wide<T> && Op == transposition::none && (Solves || Stored == triangle::lower))
      if (incx == 1 && with_constant<3>(k, [&](auto diagonals) QOR_INLINE {
            (Solves ? solve_narrow<diagonals, Op, Stored, true, T> : multiply_narrow<diagonals, Op, Stored, true, T>)(n,
                a, lda, x, o.unit);
          }))
        return;
    if constexpr (least != never)
      if (steps) return band<Solves, Op, Stored, true>(n, k, a, lda, x, incx, o.unit);
    band<Solves, Op, Stored, false>(n, k, a, lda, x, incx, o.unit);
  });
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define BANDED(p, T)                                                                                   \
  void qor_blas_ry4_##p##tbmv(const char* uplo, const char* trans, const char* diag, const int64_t* n, \
      const int64_t* k, const T* a, const int64_t* lda, T* x, const int64_t* incx) {                   \
    triangular<false>({*uplo, *trans, *diag}, *n, *k, a, *lda, x, *incx);                              \
  }                                                                                                    \
  void qor_blas_ry4_##p##tbsv(const char* uplo, const char* trans, const char* diag, const int64_t* n, \
      const int64_t* k, const T* a, const int64_t* lda, T* x, const int64_t* incx) {                   \
    triangular<true>({*uplo, *trans, *diag}, *n, *k, a, *lda, x, *incx);                               \
  }
QOR_FOR_ALL(BANDED)

}  // namespace qor
