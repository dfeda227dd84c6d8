// Products of a general matrix and a vector: full (GEMV), banded (GBMV), and two products that read the matrix
// once (GEM2V). Without transposition every element of y takes its terms in the order of the columns, whatever
// the grouping; transposed, each column is one long sum in an order of its own.
#include <array>

#include "blas/level1/level1.h"
#include "columns.h"
#include "level2.h"
#include "numeric/caches.h"
#include "passes.h"
#include "qor_blas_level2.h"
#include "qor_core.h"

namespace qor::blas {
namespace {

// Calls work(j, K) for groups of K columns from j on: as many of the first size as there are, then of the next.
template<int K, int... Smaller, class Work, int Before = 0>
inline QOR_INLINE void in_groups(int64_t j, int64_t n, const Work& work, std::integral_constant<int, Before> = {}) {
  if constexpr (Before == 2 * K) {  // there is one at most: it takes no loop
    if (j + K <= n) work(j, constant<K>), j += K;
  } else
    for (; j + K <= n; j += K) work(j, constant<K>);
  if constexpr (sizeof...(Smaller) > 0) in_groups<Smaller...>(j, n, work, constant<K>);
}

// The first four rows of eight columns in single precision. Those `apart` add up the last four terms before these join.
inline void first_rows_of_eight(const float* const (&a)[8], const float (&t)[8], float* y, f32x4 apart) {
  const auto term = [&](int c) { return broadcast(t[c]) * load<f32x4>(a[c]); };
  const f32x4 half = load<f32x4>(y) + term(0) + term(1) + term(2) + term(3);
  store(y, _mm_blendv_ps(
               half + term(4) + term(5) + term(6) + term(7), half + (term(4) + term(5) + term(6) + term(7)), apart));
}

// y += alpha A x; x and y are contiguous here and in the next functions. `Leads`: y has a lead, and if the core allows
// that results depend on it, these rows are apart.
template<manner How, class T, bool Leads = false>
void add_columns(int64_t m, int64_t n, register_of<T> alpha, const T* a, int64_t lda, const T* x, T* y) {
  const int64_t lead = Leads && qor_serv_cbwr_get(1) == 1 ? lead_of(y) : 0;
  const factor<T> by_alpha(lane<T, lanes_per_register<T>>(alpha, 0));
  const auto group = [=](int64_t j, auto k) QOR_INLINE {
    const T* columns[k];
    T t[k];
    for (int c = 0; c < k; ++c)
      columns[c] = a + (j + c) * lda, t[c] = lane<T, lanes_per_register<T>>(by_alpha * load_one(x + j + c), 0);
    int64_t i = 0;
    if constexpr (Leads && k == 8)
      if (lead > 0) {
        first_rows_of_eight(columns, t, y, f32x4{-1, lead > 1 ? -1.f : 0, lead > 2 ? -1.f : 0, 0});
        for (i = 4; const T*& column : columns) column += i;
      }
    update<How>(m - i, columns, t, contiguous<T>{y + i});
  };
  if constexpr (is_complex<T>) in_groups<4, 2, 1>(0, n, group);
  else in_groups<8, 4, 2, 1>(0, n, group);
}

// y += alpha A^T x, or A^H: open sums, multiplied by alpha before their lanes are joined or, if complex, after.
template<bool Conjugate, manner How, class T>
void add_sums(int64_t m, int64_t n, register_of<T> alpha, const T* a, int64_t lda, const T* x, T* y) {
  const factor<T> by_alpha(lane<T, lanes_per_register<T>>(alpha, 0));
  const auto group = [=](int64_t j, auto k) QOR_INLINE {
    const T* columns[k];
    open_sum<T> sum[k];
    for (int c = 0; c < k; ++c) {
      columns[c] = a + (j + c) * lda;
      if constexpr (is_wide<T>) sum[c].by_re = sum[c].by_im = -f64x2{};  // leaves the first product as it is, -0 too
    }
    sums<How>(m, columns, contiguous<const T>{x}, sum);
    if constexpr (is_complex<T>)
      for (int c = 0; c < k; ++c) {
        const auto crossed = swap_parts(sum[c].by_im),
                   both = Conjugate ? conj_parts(sum[c].by_re) + crossed : subtract_add(sum[c].by_re, crossed);
        store_one(y + j + c, by_alpha * (is_wide<T> ? both : both + upper_half(both)) + load_one(y + j + c));
      }
    else if constexpr (k == 1) y[j] = join_lanes<join::halves, T, 2>(by_alpha * sum[0].lanes) + y[j];
    else
      for (int c = 0; c < k; c += 2) {
        const f64x2 pair[] = {by_alpha * sum[c].lanes, by_alpha * sum[c + 1].lanes};
        store(y + j + c, joined_each<T>(pair) + load<f64x2>(y + j + c));
      }
  };
  if constexpr (is_complex<T>) in_groups<4, 2, 1>(0, n, group);
  else in_groups<8, 4, 2, 1>(0, n, group);
}

// The same for K columns in single precision, whose sums have another order: they take row 0 and `lead` more one by one
// before the registers. So these stand on 16 bytes, if the core allows that sums depend on it; else lead is 0.
template<manner How, int K, class X, class Y>
inline QOR_INLINE void add_dots_of(int64_t m, float alpha, const float* const (&a)[K], X x, Y y, int64_t lead) {
  const auto products = [&](int g, int64_t i) QOR_INLINE {
    return broadcast(x[i]) * f32x4{a[g][i], a[g + 1][i], a[g + 2][i], a[g + 3][i]};
  };
  f32x4 dots[K / 4];
  int64_t i = 1;
  const auto add_rows = [&](int64_t end) QOR_INLINE {
    for (; i < end; ++i)
      for (int g = 0; g < K; g += 4) dots[g / 4] = dots[g / 4] + products(g, i);
  };
  const bool rounds = m - 1 - lead >= 4;
  if (rounds && lead == 3) {  // the usual matrix, which is aligned itself: four rows come by registers
    const f32x4 x_rows = load_rows<4>(x, 0);
    for (int g = 0; g < K; g += 4) {
      f32x4 row[4];
      for (int c = 0; c < 4; ++c) row[c] = x_rows * load<f32x4>(a[g + c]);
      transpose_square<4>(row);
      dots[g / 4] = row[0] + row[1] + row[2] + row[3];
    }
    i = 4;
  } else
    for (int g = 0; g < K; g += 4) dots[g / 4] = products(g, 0);
  add_rows(rounds ? 1 + lead : m);
  if (rounds) {
    const float* below[K];
    open_sum<float> sum[K];
    for (int c = 0; c < K; ++c) sum[c].lanes = detail::first_lane(dots[c / 4][c % 4]), below[c] = a[c] + i;
    const int64_t rows = (m - i) / 4 * 4;
    sums<How>(rows, below, from(x, i), sum);
    i += rows;
    f32x4 lanes[K];
    for (int c = 0; c < K; ++c) lanes[c] = sum[c].lanes;
    for (int g = 0; g < K; g += 4) dots[g / 4] = joined_each<float>(lanes + g);
    add_rows(m);
  }
  for (int g = 0; g < K; g += 4) store_rows<4>(y, g, dots[g / 4] * broadcast(alpha) + load_rows<4>(y, g));
}
// The columns beside the groups of four go in pairs when y is contiguous.
template<manner How, class X, class Y>
void add_dots(int64_t m, int64_t n, float alpha, const float* a, int64_t lda, X x, Y y) {
  const bool leads = m > 4 && qor_serv_cbwr_get(1) == 1;
  const auto lead_at = [=](const float* row_1) { return leads ? lead_of(row_1) : 0; };
  const int64_t lead_of_four = lead_at(a + 3 * lda + 1);
  const auto group = [=](int64_t j, auto k) QOR_INLINE {
    const float* columns[k];
    for (int c = 0; c < k; ++c) columns[c] = a + (j + c) * lda;
    add_dots_of<How>(m, alpha, columns, x, from(y, j), lead_of_four);
  };
  const auto beside = [=]<sum_order... O>(int64_t j, auto k) QOR_INLINE {
    const float* columns[k];
    float dots[k];
    for (int c = 0; c < k; ++c) columns[c] = a + (j + c) * lda + 1, dots[c] = columns[c][-1] * x[0];
    const int64_t lead = std::min(m - 1, lead_at(step(x) == 1 ? &x[1] : columns[k - 1]));
    for (int64_t i = 0; i < lead; ++i)
      for (int c = 0; c < k; ++c) dots[c] = dots[c] + *columns[c]++ * x[1 + i];
    sums<O...>(m - 1 - lead, columns, from(x, 1 + lead), dots);
    for (int c = 0; c < k; ++c) y[j + c] = dots[c] * alpha + y[j + c];
  };
  in_groups<8, 4>(0, n, group);
  int64_t j = n / 4 * 4;
  if (step(y) == 1 && j + 2 <= n) beside.template operator()<leading<float>, trailing<float>>(j, constant<2>), j += 2;
  for (; j < n; ++j) beside.template operator()<leading<float>>(j, constant<1>);
}

template<bool Conjugate, manner How, class T>
void add_transposed(int64_t m, int64_t n, register_of<T> alpha, const T* a, int64_t lda, const T* x, T* y) {
  if constexpr (std::is_same_v<T, float>)
    add_dots<How>(m, n, alpha[0], a, lda, contiguous<const T>{x}, contiguous<T>{y});
  else add_sums<Conjugate, How>(m, n, alpha, a, lda, x, y);
}

template<class T>
inline QOR_INLINE void add_product(transposition op, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda,
    const T* x, T* y, bool from_memory) {
  from_memory = from_memory || beyond_caches<T>(m * n);
  const auto run = [&](auto streamed, auto cached)
                       QOR_INLINE { (from_memory ? streamed : cached)(m, n, load_one(&alpha), a, lda, x, y); };
  if (op == transposition::none) {
    const auto by_columns = [&]<bool Aligned>() QOR_INLINE {
      constexpr manner how{.apart = is_wide<T>, .aligned = Aligned},
          ahead{.apart = is_wide<T>, .from_memory = 1, .aligned = Aligned};
      run(add_columns<ahead, T>, add_columns<how, T>);
    };
    if constexpr (std::is_same_v<T, float>)
      if (n >= 8 && lead_of(y) > 0 && lead_of(y) <= m - 4)
        return run(add_columns<manner{.from_memory = 1}, T, true>, add_columns<manner{}, T, true>);
    if (is_aligned(a, lda)) by_columns.template operator()<std::is_same_v<T, cfloat>>();
    else by_columns.template operator()<false>();
  } else {
    constexpr manner how{}, ahead{.from_memory = 1};
    constexpr bool complex = is_complex<T>;
    if (complex && op == transposition::conjugated)
      run(add_transposed<complex, ahead, T>, add_transposed<complex, how, T>);
    else run(add_transposed<false, ahead, T>, add_transposed<false, how, T>);
  }
}

// A vector with another increment than 1 is copied, some rows or columns at a time. The number of rows is part of the
// result: a transposed product of more adds a sum for each part of them. In single precision it has one sum, and reads
// x where it stands.
template<class T>
__attribute__((noinline)) void add_strided(transposition op, int64_t m, int64_t n, const T& alpha, const T* a,
    int64_t lda, const T* x, int64_t incx, T* y, int64_t incy, bool from_memory) {
  const bool transposed = op != transposition::none;
  const strided<const T> from_x = standard_walk(x, transposed ? m : n, incx);
  const strided<T> to_y = standard_walk(y, transposed ? n : m, incy);
  from_memory = from_memory || beyond_caches<T>(m * n);  // what a part of it alone wouldn't show
  if constexpr (std::is_same_v<T, float>)
    if (transposed) {
      constexpr manner ahead{.from_memory = 1};
      return (from_memory ? add_dots<ahead, strided<const T>, strided<T>>
                          : add_dots<manner{}, strided<const T>, strided<T>>)(m, n, alpha, a, lda, from_x, to_y);
    }
  constexpr int64_t rows_in_a_sum = 1000, most_columns = 128;
  const int64_t most_rows = transposed || incy != 1 ? rows_in_a_sum : m;
  T x_part[rows_in_a_sum];
  alignas(16) T y_part[rows_in_a_sum];
  for (int64_t j = 0; j < n; j += most_columns)
    for (int64_t i = 0; i < m; i += most_rows) {
      const int64_t rows = std::min(most_rows, m - i), columns = std::min(most_columns, n - j),
                    results = transposed ? columns : rows;
      const strided<const T> factors = from(from_x, transposed ? i : j);
      const strided<T> sums = from(to_y, transposed ? j : i);
      if (incx != 1) gather(rows + columns - results, factors, x_part);
      if (incy != 1) gather(results, sums, y_part);
      add_product(op, rows, columns, alpha, a + i + j * lda, lda, incx == 1 ? &factors[0] : x_part,
          incy == 1 ? &sums[0] : y_part, from_memory);
      if (incy != 1) scatter(results, y_part, sums);
    }
}

// y += alpha A x for a band: columns share a pass over the rows that all of them hold. With two at a time few rows are
// left to passes of their own; only a wide band in the caches gains by four.
template<bool FromMemory, class T, class X, class Y>
void add_band(int64_t n, T alpha, const band_columns<const T>& a, X x, Y y) {
  const auto prefetched = prefetching<FromMemory>(a, 1);
  const auto group = [=](int64_t j, auto k) QOR_INLINE {
    const int64_t first = a.first(j + k - 1), end = a.end(j);
    decltype(prefetched(a(j))) columns[k];
    T t[k];
    const auto rows_of_one = [&](int c, int64_t first, int64_t end) QOR_INLINE {
      if (first < end) update(end - first, {prefetched(a(j + c) + first)}, {t[c]}, from(y, first));
    };
    for (int c = 0; c < k; ++c) columns[c] = prefetched(a(j + c) + first), t[c] = scaled(x[j + c], alpha);
    if (end - first < lanes_per_register<T>)
      for (int c = 0; c < k; ++c) rows_of_one(c, a.first(j + c), a.end(j + c));
    else {
      for (int c = 0; c < k - 1; ++c) rows_of_one(c, a.first(j + c), first);
      update(end - first, columns, t, from(y, first));
      for (int c = 1; c < k; ++c) rows_of_one(c, end, a.end(j + c));
    }
  };
  if constexpr (!is_complex<T> && !FromMemory)
    if (a.below + a.above >= 50) return in_groups<4, 1>(0, n, group);
  in_groups<2, 1>(0, n, group);
}

// y += alpha A^T x, or A^H, for a band. Three ranges of columns are summed apart: those that begin at row 0, those
// that hold the whole band, and the rest.
template<bool Conjugate, bool FromMemory, class T, class X, class Y>
inline QOR_INLINE void add_band_dots(int64_t n, T alpha, const band_columns<const T>& a, X x, Y y) {
  constexpr manner how{.conjugate = Conjugate};
  const auto prefetched = prefetching<FromMemory>(a, 1);
  const auto product = [=](int64_t i, int64_t j) { return conj_if<Conjugate>(a(j)[i]) * x[i]; };
  const auto single = [=](int64_t j) {
    const int64_t first = a.first(j);
    T dot[1] = {};
    sums_here<how, alone<T, Conjugate>>(a.end(j) - first, {prefetched(a(j) + first)}, from(x, first), dot);
    y[j] = dot[0] * alpha + y[j];
  };
  // Contiguous vectors: two columns share a pass. The row above it belongs to the first, the row below to the second.
  const auto pair = [=](int64_t j) {
    const int64_t first = a.first(j + 1), end = a.end(j), rows = end - first;
    const T *const one = a(j) + first, *const two = one + a.lda - 1, *const from_x = &x[first];
    T dots[2] = {};
    if (j >= a.above && rows >= 0) dots[0] = conj_if<Conjugate>(one[-1]) * from_x[-1];
    sums_here<how, leading<T>, trailing<T>>(rows, {prefetched(one), prefetched(two)}, from(x, first), dots);
    if (end < a.rows) dots[1] += conj_if<Conjugate>(two[rows]) * from_x[rows];
    for (int c = 0; c < 2; ++c) y[j + c] = dots[c] * alpha + y[j + c];
  };
  // Strided ones: a column that holds the whole band adds its products in twos first.
  const auto in_twos = [=](int64_t j) {
    const int64_t first = a.first(j), rows = a.end(j) - first;
    T dot = ordered_sum<leading<T>, T>(
        rows / 2, [=](int64_t k) { return product(first + 2 * k, j) + product(first + 2 * k + 1, j); });
    if (rows % 2) dot += product(first + rows - 1, j);
    y[j] = dot * alpha + y[j];
  };
  const int64_t whole = std::min(n, a.above), rest = std::max(std::min(a.rows, n) - a.below, whole);
  int64_t j = 0;
  for (const int64_t end : {whole, rest, n}) {
    if constexpr (std::is_same_v<X, contiguous<const T>>) {
      for (; j + 2 <= end; j += 2) pair(j);
      for (; j < end; ++j) single(j);
    } else
      for (; j < end; ++j)
        if (whole <= j && j < rest) in_twos(j);
        else single(j);
  }
}

// y := beta y. With an increment of 0 one element stands for all n and is multiplied n times, in the lanes that they
// would have: a product in the order of a sum.
template<class T> struct multiplier {
  T value{1};
  friend multiplier operator+(const multiplier& a, const multiplier& b) { return {a.value * b.value}; }
};
template<class T> void scale_in_lanes(int64_t n, const T& beta, T* y, int64_t incy) {
  if (incy != 0 || is_zero(beta) || is_one(beta)) return scale(n, beta, y, incy);
  constexpr sum_order in_lanes{lanes_per_register<T>, 1, 8, join::pairs, join::pairs,
      is_complex<T> ? leftover::second_round : leftover::one_by_one};
  const multiplier<T> product =
      ordered_sum<is_wide<T> ? running : in_lanes>(n, [=](int64_t) { return multiplier<T>{beta}; }, multiplier<T>{*y});
  *y = product.value;
}

// What an export is given
template<class T> struct band_call {
  int64_t rows, columns, below, above;
  T alpha;
  const T* a;
  int64_t lda;
  const T* x;
  int64_t incx;
  T beta;
  T* y;
  int64_t incy;
};

// Both for a band of few Diagonals and contiguous vectors: result by result, so that none is stored and loaded again.
// No column has rows enough for a round, so a transposed product's sums run from row to row as well. There the first
// column of a pair takes its first product as it is, the others begin at 0, which only the sign of a zero can tell.
template<int Diagonals, transposition Op, class T>
__attribute__((noinline)) void add_narrow_band(const band_call<T>& call) {
  constexpr bool transposed = Op != transposition::none, conjugated = Op == transposition::conjugated;
  const int64_t terms = transposed ? call.rows : call.columns, before = transposed ? call.above : call.below,
                behind = transposed ? call.below : call.above;
  int64_t results = transposed ? call.columns : call.rows;
  T* y = call.y;
  scale(results, call.beta, contiguous<T>{y});
  if (is_zero(call.alpha)) return;
  if (!transposed) results = std::min(results, terms + before);  // the band ends there
  using V = std::conditional_t<is_complex<T>, register_of<T>, T>;
  const int64_t next_column = call.lda, next_term = transposed ? 1 : next_column - 1,
                next_result = transposed ? next_column - 1 : 1;
  const factor<T> by_alpha(call.alpha);
  const T *a = call.a + call.above, *x = call.x;
  const auto at = [](const T* p) QOR_INLINE {
    if constexpr (is_complex<T>) return load_one(p);
    else return *p;
  };
  const auto times_alpha = [&](V v) QOR_INLINE {
    if constexpr (is_complex<T>) return by_alpha * v;
    else return by_alpha.value[0] * v;
  };
  const auto factor_at = [&](int64_t k) QOR_INLINE { return transposed ? at(x + k) : times_alpha(at(x + k)); };
  const auto result = [&](V sum, const auto& each_term) QOR_INLINE {
    if constexpr (!transposed) sum = at(y);
    each_term([&](int64_t k, V x_k) QOR_INLINE {
      if constexpr (is_complex<T>) sum = sum + row_factor<T, conjugated>(x_k) * load_column<1>(a, k * next_term);
      else sum = sum + x_k * a[k * next_term];
    });
    keep_in_register(sum);  // several results at a time would have to be prepared
    if constexpr (transposed) sum = times_alpha(sum) + at(y);
    if constexpr (is_complex<T>) store_one(y, sum);
    else *y = sum;
    ++y, --results;
  };
  constexpr bool keeps = !transposed;
  V factors[Diagonals];  // of a whole result, which leaves all but the first to the next one
  const auto cut_short = [&](V start, int64_t count) QOR_INLINE {
    result(start, [&](const auto& add) QOR_INLINE {
      up_to<Diagonals>(count, [&](int k) QOR_INLINE { add(k, keeps ? factors[k] : factor_at(k)); });
    });
  };
  const auto leave_first = [&] QOR_INLINE {
    for (int k = 1; k < Diagonals; ++k) {
      V next = factors[k];
      if constexpr (!is_complex<T>)
        keep_in_register(next);  // or the compiler moves several as one, which takes it longer
      factors[k - 1] = next;
    }
  };
  const auto whole = [&](V start) QOR_INLINE {
    factors[Diagonals - 1] = factor_at(Diagonals - 1);
    result(
        start, [&](const auto& add) QOR_INLINE { repeat<Diagonals>([&](auto k) QOR_INLINE { add(k, factors[k]); }); });
    leave_first();
    a += next_column, ++x;
  };
  const V zero{}, as_it_is = -zero;
  if constexpr (keeps) up_to<Diagonals - 1>(terms, [&](int k) QOR_INLINE { factors[k] = factor_at(k); });
  for (int64_t r = 0; r < before && results > 0; ++r)
    cut_short(zero, std::min(terms, behind + 1 + r)), a += next_result;
  int64_t left = terms;  // from the first term of a result on
  int64_t count = transposed ? std::min(results, left - before) - behind : std::min(results, left - before - behind);
  if (!keeps && count > 0)
    for (int k = 0; k < Diagonals - 1; ++k) factors[k] = factor_at(k);
  for (left -= std::max<int64_t>(count, 0); count > 1; count -= 2) whole(as_it_is), whole(zero);
  if (count > 0) whole(zero);
  for (V start = as_it_is; results > 0; start = -start, --left, a += next_column, ++x) {
    cut_short(results == 1 || left <= 0 ? zero : start, std::min(left, before + behind + 1));
    if constexpr (keeps) leave_first();
  }
}

template<transposition Op, bool FromMemory, class T>
__attribute__((noinline)) void add_any_band(const band_call<T>& call) {
  constexpr bool transposed = Op != transposition::none;
  const auto [m, n, below, above, alpha, a, lda, x, incx, beta, y, incy] = call;
  const int64_t results = transposed ? n : m, terms = transposed ? m : n;
  scale_in_lanes(results, beta, y, incy);
  if (is_zero(alpha)) return;
  const band_columns<const T> band{a, lda, m, below, above};
  if (!transposed && incy == 0) {  // one element takes all products, one by one
    const auto from = standard_walk(x, n, incx);
    for (int64_t j = 0; j < n; ++j) {
      const T t = from[j] * alpha;
      for (int64_t i = band.first(j); i < band.end(j); ++i) *y = *y + t * band(j)[i];
    }
    return;
  }
  with_walks(terms, x, incx, results, y, incy, [=](auto x, auto y) QOR_INLINE {
    if constexpr (!transposed) add_band<FromMemory>(n, alpha, band, x, y);
    else add_band_dots<is_complex<T> && Op == transposition::conjugated, FromMemory>(n, alpha, band, x, y);
  });
}

template<transposition Op, class T> void gbmv(const band_call<T>& call) {
  // More diagonals gain nothing by going result by result, or are summed up in rounds if transposed.
  constexpr bool plain = Op == transposition::none;
  constexpr int most_of_narrow = is_complex<T> ? plain || is_wide<T> ? 7 : 3 : plain ? 13 : 7;
  if (call.incx == 1 && call.incy == 1 &&
      with_constant<most_of_narrow>(
          call.below + call.above + 1, [&](auto diagonals) QOR_INLINE { add_narrow_band<diagonals, Op>(call); }))
    return;
  if (beyond_caches<T>(call.columns * call.lda)) add_any_band<Op, true>(call);
  else add_any_band<Op, false>(call);
}
template<class T> inline void gbmv(transposition op, const band_call<T>& call) {
  if (op == transposition::none) gbmv<transposition::none>(call);
  else if (is_complex<T> && op == transposition::conjugated) gbmv<transposition::conjugated>(call);
  else gbmv<transposition::transposed>(call);
}

// y1 += alpha A x1 and y2 += alpha A^H x2 in one pass over A. Real columns beside the groups of four go singly.
template<bool FromMemory, class T, class X, class Y>
void add_both_products(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, X x1, X x2, Y y1, Y y2) {
  const auto group = [=](int64_t j, auto k) QOR_INLINE {
    constexpr manner how{.conjugate = true, .from_memory = FromMemory};
    const T* columns[k];
    T t[k], dots[k] = {};
    for (int c = 0; c < k; ++c) columns[c] = a + (j + c) * lda, t[c] = scaled(x1[j + c], alpha);
    if constexpr (!is_complex<T>) {
      open_sum<T> open[k];
      update_and_sum<how>(m, columns, t, y1, x2, open);
      for (int c = 0; c < k; ++c) dots[c] = join_lanes<join::pairs, T, lanes_per_register<T>>(open[c].lanes);
    } else if constexpr (k == 1) update_and_sum<how, leading<T>>(m, columns, t, y1, x2, dots);
    else update_and_sum<how, of_four<T>>(m, columns, t, y1, x2, dots);
    for (int c = 0; c < k; ++c) y2[j + c] = dots[c] * alpha + y2[j + c];
  };
  if constexpr (is_complex<T>) in_groups<4, 2, 1>(0, n, group);
  else in_groups<4, 1>(0, n, group);
}

// The same with one element of y1 that stands for all: neighbouring rows add to it in lanes of their own.
template<class T>
void add_to_one_element(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, strided<const T> x1,
    strided<const T> x2, T& y1, strided<T> y2) {
  in_groups<2, 1>(0, n, [&](int64_t j, auto k) {
    const T* columns[k];
    T t[k], dots[k] = {};
    for (int c = 0; c < k; ++c) columns[c] = a + (j + c) * lda, t[c] = scaled(x1[j + c], alpha);
    sums<manner{.conjugate = true}, k == 1 ? leading<T> : of_four<T>>(m, columns, x2, dots);
    const auto term = [&](int64_t q) {  // two rows of each column in turn
      const int64_t row = q / (2 * k) * 2, rows = std::min<int64_t>(2, m - row), c = q % (2 * k) / rows;
      return t[c] * columns[c][row + q % rows];
    };
    y1 = ordered_sum<leading<T>>(k * m, term, y1);
    for (int c = 0; c < k; ++c) y2[j + c] = dots[c] * alpha + y2[j + c];
  });
}

// Two complex columns where each counts as an AXPY and a dot product: elements
// and sums take their terms as those would.
template<class T> void add_pair(int64_t m, const T* a, int64_t lda, const T (&t)[2], const T* x, T* y, T (&dots)[2]) {
  using V = register_of<T>;
  constexpr int L = lanes_per_register<T>, line = per_cache_line<T>, block = is_wide<T> ? 2 : 32;
  const T* const columns[] = {a, a + lda};
  const factor<T> factors[] = {factor<T>(t[0]), factor<T>(t[1])};
  const prefetcher<T, 2> ahead(0, m, lda);
  dot_in_parts<T> sums[2][2];  // registers of rows go to two sums in turn, those after the last block to the first
  const auto add = [&](int64_t k, int turn) QOR_INLINE {
    const V x_k = load<V>(x + k);
    V y_k = load<V>(y + k);
#pragma GCC unroll 2
    for (int c = 0; c < 2; ++c) {
      const V column = load<V>(columns[c] + k);
      y_k = factors[c].add_by_parts(y_k, column);
      sums[c][turn].add(column, x_k);
    }
    store(y + k, y_k);
  };
  int64_t k = 0;
  for (const int64_t blocks = m & -block; k < blocks; k += 2 * L) {
    if (k % line == 0)
      for (const T* const c : columns) __builtin_prefetch(c + ahead.of(k));
    add(k, 0), add(k + L, 1);
  }
  for (; k + L <= m; k += L) add(k, 0);
  for (int c = 0; c < 2; ++c) {
    if (k < m) {  // a last single value's product is formed first
      const V column = load_one(columns[c] + k);
      store_one(y + k, load_one(y + k) + factors[c] * column);
      sums[c][0].add(column, load_one(x + k));
    }
    dots[c] = lane<T, L>((sums[c][0] + sums[c][1]).template joined<true>(), 0);
  }
}

template<class T>
void gem2v(int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda, const T* x1, int64_t incx1, const T* x2,
    int64_t incx2, const T& beta, T* y1, int64_t incy1, T* y2, int64_t incy2) {
  if (m <= 0 || n <= 0) return;
  const auto from_x1 = standard_walk(x1, n, incx1);
  const auto to_y1 = standard_walk(y1, m, incy1), to_y2 = standard_walk(y2, n, incy2);
  const bool narrow = std::is_same_v<T, cfloat> && n < 200;  // goes in one pass, whatever the increments
  const auto scale_one = [&](int64_t n, T* y, int64_t incy) {
    narrow ? scale_in_lanes(n, beta, y, incy) : scale(n, beta, y, incy);
  };
  scale_one(m, y1, incy1), scale_one(n, y2, incy2);
  if (is_zero(alpha)) return;
  const bool all_contiguous = incx1 == 1 && incx2 == 1 && incy1 == 1 && incy2 == 1;
  if constexpr (!is_wide<T>)
    if (all_contiguous && (!is_complex<T> || narrow)) {
      const auto products = beyond_caches<T>(m * n) ? add_both_products<true, T, contiguous<const T>, contiguous<T>>
                                                    : add_both_products<false, T, contiguous<const T>, contiguous<T>>;
      return products(m, n, alpha, a, lda, {x1}, {x2}, {y1}, {y2});
    }
  if constexpr (std::is_same_v<T, cfloat>)
    if (narrow) {
      const auto from_x2 = standard_walk(x2, m, incx2);
      if (incy1 == 0) return add_to_one_element(m, n, alpha, a, lda, from_x1, from_x2, *y1, to_y2);
      return add_both_products<false>(m, n, alpha, a, lda, from_x1, from_x2, to_y1, to_y2);
    }
  // Everything else goes column by column, the second product finding it in cache, or two complex ones at a time.
  const auto add_column = [&](int64_t j) {
    axpy(m, from_x1[j] * alpha, a + j * lda, 1, y1, incy1);
    to_y2[j] = dot<is_complex<T>>(m, a + j * lda, 1, x2, incx2) * alpha + to_y2[j];
  };
  int64_t j = 0;
  if constexpr (is_complex<T>)
    if (incx2 == 1 && incy1 == 1)
      for (; j + 2 <= n; j += 2) {
        const T t[] = {from_x1[j] * alpha, from_x1[j + 1] * alpha};
        if (is_zero(t[0]) || is_zero(t[1])) add_column(j), add_column(j + 1);  // AXPY leaves a column out
        else {
          T dots[2];
          add_pair(m, a + j * lda, lda, t, x2, y1, dots);
          for (int c = 0; c < 2; ++c) to_y2[j + c] = dots[c] * alpha + to_y2[j + c];
        }
      }
  for (; j < n; ++j) add_column(j);
}

}  // namespace

template<class T>
__attribute__((noinline)) void gemv(transposition op, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda,
    const T* x, int64_t incx, const T& beta, T* y, int64_t incy, bool from_memory) {
  if (m <= 0 || n <= 0) return;
  const int64_t length = op == transposition::none ? m : n;
  scale(length, beta, y, incy);
  if (is_zero(alpha)) return;
  if (incx == 1 && incy == 1) add_product(op, m, n, alpha, a, lda, x, y, from_memory);
  else add_strided(op, m, n, alpha, a, lda, x, incx, y, incy, from_memory);
}

// The usual case goes straight to its kernel: a small product takes no longer than its entry.
template<class T>
inline void enter_gemv(transposition op, int64_t m, int64_t n, const T& alpha, const T* a, int64_t lda, const T* x,
    int64_t incx, const T& beta, T* y, int64_t incy) {
  if (m > 0 && n > 0 && incx == 1 && incy == 1 && !is_zero(alpha)) {
    scale(op == transposition::none ? m : n, beta, contiguous<T>{y});
    add_product(op, m, n, alpha, a, lda, x, y, false);
  } else gemv(op, m, n, alpha, a, lda, x, incx, beta, y, incy);
}

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define GENERAL(p, T)                                                                                                \
  template void gemv(                                                                                                \
      transposition, int64_t, int64_t, const T&, const T*, int64_t, const T*, int64_t, const T&, T*, int64_t, bool); \
  void qor_blas_ry4_x##p##gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha, const T* a,    \
      const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {               \
    enter_gemv(transposition_of(*trans), *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy);                        \
  }                                                                                                                  \
  void qor_blas_ry4_##p##gbmv(const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl,              \
      const int64_t* ku, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx,            \
      const T* beta, T* y, const int64_t* incy) {                                                                    \
    if (*m > 0 && *n > 0)                                                                                            \
      gbmv(transposition_of(*trans), band_call<T>{*m, *n, *kl, *ku, *alpha, a, *lda, x, *incx, *beta, y, *incy});    \
  }
QOR_FOR_ALL(GENERAL)

#define GEM2V(name, T)                                                                                         \
  void qor_blas_ry4_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, \
      const T* x1, const int64_t* incx1, const T* x2, const int64_t* incx2, const T* beta, T* y1,              \
      const int64_t* incy1, T* y2, const int64_t* incy2) {                                                     \
    gem2v(*m, *n, *alpha, a, *lda, x1, *incx1, x2, *incx2, *beta, y1, *incy1, y2, *incy2);                     \
  }
GEM2V(sgem2vu, float)
GEM2V(dgem2vu, double)
GEM2V(cgem2vc, cfloat)
GEM2V(zgem2vc, cdouble)

}  // namespace qor
