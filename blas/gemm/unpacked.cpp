// The order in which an element collects its terms is part of the result, and it differs by operation,
// precision and place in C. Speed comes from several elements at once: lanes run along the rows or the
// columns of C wherever terms join it one by one, and sums that run along the depth go four abreast.
#include "unpacked.h"

#include <algorithm>

#include "gemm.h"
#include "numeric/ordered_sum.h"
#include "numeric/work_array.h"
#include "column_products.h"

namespace qor {
namespace {

// A register of A's values as they meet values of T. A real one meets both parts of a complex value.
template<class T, class A> inline register_of<T> load_as(const A* from) {
  if constexpr (std::is_same_v<A, T>) return load<register_of<T>>(from);
  else if constexpr (sizeof(A) == 8) return broadcast(*from);
  else {
    const f32x4 two = (f32x4)f64x2{load<double>(from)};
    return _mm_unpacklo_ps(two, two);
  }
}
template<class T, class A> inline register_of<T> load_one_as(const A* from) {
  if constexpr (std::is_same_v<A, T>) return load_one(from);
  else return broadcast(*from);
}
template<class T> struct repeated {                            // a complex factor of such real values
  register_of<T> value;
  repeated() = default;
  explicit repeated(T x) {
    for (int i = 0; i < lanes_per_register<T>; ++i) set_lane<T, lanes_per_register<T>>(value, i, x);
  }
  register_of<T> operator*(register_of<T> v) const { return value * v; }
};
template<class A, class T> using factor_of = std::conditional_t<std::is_same_v<A, T>, factor<T>, repeated<T>>;

template<transposition Form, class T> inline register_of<T> in_form(register_of<T> v) {
  if constexpr (is_complex<T> && Form == transposition::conjugated) return conj_parts(v);
  else return v;
}

// to(r, s) = from(s, r) in its form.
template<transposition Form, class T> void copy_transposed(int64_t rows, int64_t columns, const T* from, int64_t ld, T* to, int64_t ldto) {
  constexpr int L = lanes_per_register<T>;
  const auto one_by_one = [&](int64_t r, int64_t last_r, int64_t s, int64_t last_s) {
    for (; r < last_r; ++r)
      for (int64_t q = s; q < last_s; ++q) to[r + q * ldto] = conj_if<Form == transposition::conjugated>(from[q + r * ld]);
  };
  int64_t r = 0;
  for (; r + L <= rows; r += L) {
    int64_t s = 0;
    for (; s + L <= columns; s += L) {
      register_of<T> v[L];
      for (int i = 0; i < L; ++i) v[i] = in_form<Form, T>(load<register_of<T>>(from + s + (r + i) * ld));
      transpose_square<L>(v);
      for (int i = 0; i < L; ++i) store(to + r + (s + i) * ldto, v[i]);
    }
    one_by_one(r, r + L, s, columns);
  }
  one_by_one(r, rows, 0, columns);
}

// Room for a piece of op(A), transposed so that lanes can run along its rows.
template<class T, class A> struct transposed_piece {
  static constexpr int64_t room = 131072 / sizeof(T), most_steps = 64;
  alignas(16) A at[room];
  int64_t steps, rows;
  explicit transposed_piece(int64_t k) : steps(std::min(k, most_steps)), rows(room / std::max<int64_t>(steps, 1) / 4 * 4) {}
};

// ---- terms that join C one by one ----

enum class joining {
  straight,                        // one by one
  halves,                          // of eight, the second four are added up by themselves first
  fours_in_pairs, fours_backwards  // four are added up, (0+1)+(2+3) or ((3+2)+1)+0, before they join
};

template<joining J, int Steps, class V, class Term> inline V join_terms(V sum, const Term& term) {
  if constexpr (J == joining::halves && Steps == 8)
    return join_terms<joining::straight, 4>(sum, term) + (((term(4) + term(5)) + term(6)) + term(7));
  else if constexpr (J >= joining::fours_in_pairs && Steps >= 4) {
#pragma GCC unroll 2
    for (int l = 0; l < Steps; l += 4)
      sum = sum + (J == joining::fours_in_pairs ? (term(l) + term(l + 1)) + (term(l + 2) + term(l + 3)) : ((term(l + 3) + term(l + 2)) + term(l + 1)) + term(l));
  } else {
#pragma GCC unroll 8
    for (int l = 0; l < Steps; ++l) sum = sum + term(l);
  }
  return sum;
}

// Some steps of the depth for some columns of C.
template<class T, joining J, int Steps, int Columns, class X, class Change, class Factor>
void add_steps(int64_t rows, const X* x, int64_t ldx, const Change& change, const Factor (&t)[Columns][Steps], T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>;
  using V = register_of<T>;
  V v[Steps];
  const bool long_columns = rows * sizeof(T) > 4096;           // of C, which may come from memory
  const auto updated = [&](int q, V sum) { return join_terms<J, Steps>(sum, [&](int l) { return t[q][l] * v[l]; }); };
  int64_t i = 0;
  for (; i + L <= rows; i += L) {
    if constexpr (Steps < 4)
      if (long_columns)
        for (int q = 0; q < Columns; ++q) __builtin_prefetch(c + i + 512 / sizeof(T) + q * ldc, 1);
#pragma GCC unroll 8
    for (int l = 0; l < Steps; ++l) v[l] = change(load_as<T>(x + i + l * ldx));
#pragma GCC unroll 4
    for (int q = 0; q < Columns; ++q) store(c + i + q * ldc, updated(q, load<V>(c + i + q * ldc)));
  }
  for (; i < rows; ++i) {
    for (int l = 0; l < Steps; ++l) v[l] = change(load_one_as<T>(x + i + l * ldx));
    for (int q = 0; q < Columns; ++q) store_one(c + i + q * ldc, updated(q, load_one(c + i + q * ldc)));
  }
}

// C += change(X) t, lanes along the columns of X as it is stored; factors(l, j) gives t. A piece of X's rows
// stays in the cache while all columns of C pass.
template<class T, joining J, class X, class Change, class Factors>
void update(int64_t m, int64_t n, int64_t k, const X* x, int64_t ldx, const Change& change, const Factors& factors, T* c, int64_t ldc) {
  using Factor = decltype(factors(0, 0));
  const int64_t piece = n <= 2 ? m : (k < 4 ? 256 * 1024 : 8192) / sizeof(T);
  for (int64_t i = 0; i < m; i += piece) {
    const int64_t rows = std::min(piece, m - i);
    const auto columns = [&]<int Steps, int Columns>(int64_t l, int64_t j) {
      Factor t[Columns][Steps];
      for (int q = 0; q < Columns; ++q)
        for (int s = 0; s < Steps; ++s) t[q][s] = factors(l + s, j + q);
      add_steps<T, J>(rows, x + i + l * ldx, ldx, change, t, c + i + j * ldc, ldc);
    };
    const auto steps = [&]<int Steps>(int64_t l) {
      int64_t j = 0;
      if constexpr (Steps < 4)
        for (; j + 4 <= n; j += 4) columns.template operator()<Steps, 4>(l, j);
      for (; j + 2 <= n; j += 2) columns.template operator()<Steps, 2>(l, j);
      if (j < n) columns.template operator()<Steps, 1>(l, j);
    };
    int64_t l = 0;
    for (; l + 8 <= k; l += 8) steps.template operator()<8>(l);
    if (l + 4 <= k) steps.template operator()<4>(l), l += 4;
    switch (k - l) {
      case 3: steps.template operator()<3>(l); break;
      case 2: steps.template operator()<2>(l); break;
      case 1: steps.template operator()<1>(l); break;
    }
  }
}

constexpr auto unchanged = [](auto v) { return v; };

// C += A t for three to seven columns of real values.
template<class R, class Value> void update_few_columns(int64_t m, int64_t n, int64_t k, const R* a, int64_t lda, const Value& value, R* c, int64_t ldc) {
  column_products<R> products;
  const int64_t piece = 512 * 1024 / sizeof(R) / 8;              // of C, which stays in the second cache
  for (int64_t i = 0; i < m; i += piece)
    for (int64_t l = 0; l < k; l += products.steps) {
      const int steps = std::min<int64_t>(products.steps, k - l);
      for (int s = 0; s < steps; ++s)
        for (int j = 0; j < n; ++j) products.set(s, j, value(l + s, j));
      products.add(std::min(piece, m - i), steps, n, a + i + l * lda, lda, c + i, ldc);
    }
}

// C += A' t, a piece of A transposed at a time.
template<class T, class A, class Factors>
void update_transposed(int64_t m, int64_t n, int64_t k, const A* a, int64_t lda, const Factors& factors, T* c, int64_t ldc) {
  transposed_piece<T, A> x(k);
  for (int64_t i = 0; i < m; i += x.rows)
    for (int64_t l0 = 0; l0 < k; l0 += x.steps) {
      const int64_t rows = std::min(x.rows, m - i), steps = std::min(x.steps, k - l0);
      copy_transposed<transposition::transposed>(rows, steps, a + l0 + i * lda, lda, x.at, x.rows);
      update<T, joining::straight>(rows, n, steps, x.at, x.rows, unchanged, [&](int64_t l, int64_t j) { return factors(l0 + l, j); }, c + i, ldc);
    }
}

// Room for up to four rows of C, or partial sums of one, on which lanes run along the columns of C.
template<class T> struct long_rows {
  static constexpr int64_t count = 4, width = 16384 / sizeof(T);
  alignas(16) T at[count][width];
};

// Less than four rows against a transposed B, whose columns lie as those of C: the rows are taken out of C.
template<class T, joining J, transposition FormB, class Factors>
void update_few_long_rows(int64_t m, int64_t n, int64_t k, const T& alpha, const Factors& a, const T* b, int64_t ldb, T* c, int64_t ldc) {
  long_rows<T> aside;
  const factor<T> by(alpha);
  for (int64_t j = 0; j < n; j += aside.width, c += aside.width * ldc) {
    const int64_t columns = std::min(aside.width, n - j);
    const auto each = [&](const auto& use) {
      for (int64_t q = 0; q < columns; ++q)
        for (int64_t r = 0; r < m; ++r) use(c[r + q * ldc], aside.at[r][q]);
    };
    const auto add = [&](auto scaled) {
      each([](const T& old, T& sum) { sum = old; });
      update<T, J>(columns, m, k, b + j, ldb, [&](register_of<T> v) {
        v = in_form<FormB, T>(v);
        return scaled ? by * v : v;
      }, a, aside.at[0], aside.width);
    };
    add_scaled(alpha, add, each);
    each([](T& to, const T& sum) { to = sum; });
  }
}

// A plain B and few rows of a plain A: lanes run along the columns of C, and squares of B's registers, which
// run along the depth, are transposed on their way.
template<class T, joining J, int Rows, class A>
void update_few_rows(int64_t n, int64_t k, const T& alpha, const A* a, int64_t lda, const T* b, int64_t ldb, T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>, groups = Rows == 1 ? 4 : 2;   // registers side by side
  constexpr int64_t piece = 65536 / sizeof(factor<A>) / Rows;
  using V = register_of<T>;
  factor<A> values[Rows][piece];
  const factor<T> scale(alpha);
  for (int64_t l0 = 0; l0 < k; l0 += piece) {
    const int64_t depth = std::min(piece, k - l0);
    for (int r = 0; r < Rows; ++r)
      for (int64_t l = 0; l < depth; ++l) values[r][l] = factor<A>(a[r + (l0 + l) * lda]);
    const auto columns = [&]<int Groups, int Lanes>(int64_t j) {           // Lanes columns a register
      V sum[Groups][Rows] = {};
      const auto each = [&](const auto& use) {
        for (int g = 0; g < Groups; ++g)
          for (int r = 0; r < Rows; ++r)
            for (int q = 0; q < Lanes; ++q) use(sum[g][r], q, c[r + (j + g * Lanes + q) * ldc]);
      };
      const auto add = [&]<int Steps>(int64_t l, auto scaled) {
#pragma GCC unroll 4
        for (int g = 0; g < Groups; ++g) {
          const T* from = b + l0 + l + (j + g * Lanes) * ldb;
          if constexpr (Steps * sizeof(T) >= 64)                 // lines of each column
            for (int q = 0; q < Lanes; ++q)
              for (int i = 0; i < Steps; i += 64 / sizeof(T)) __builtin_prefetch(from + 512 / sizeof(T) + i + q * ldb);
          V v[Steps];
          if constexpr (Lanes == L && Steps % L == 0)
#pragma GCC unroll 8
            for (int s = 0; s < Steps; s += L) {
#pragma GCC unroll 4
              for (int q = 0; q < L; ++q) v[s + q] = load<V>(from + s + q * ldb);
              transpose_square<L>(v + s);
              if constexpr (L == 1) asm("" : "+x"(v[s]));        // or it would be loaded twice
            }
          else
            for (int s = 0; s < Steps; ++s) {
              v[s] = V{};
              for (int q = 0; q < Lanes; ++q) set_lane<T, L>(v[s], q, from[s + q * ldb]);
            }
          if constexpr (scaled)
#pragma GCC unroll 8
            for (int s = 0; s < Steps; ++s) v[s] = scale * v[s];
#pragma GCC unroll 4
          for (int r = 0; r < Rows; ++r) sum[g][r] = join_terms<J, Steps>(sum[g][r], [&](int s) { return values[r][l + s] * v[s]; });
        }
      };
      add_scaled(alpha, [&](auto scaled) {
        each([&](V& v, int q, T& x) { set_lane<T, L>(v, q, x); });
        int64_t l = 0;
        for (; l + 8 <= depth; l += 8) add.template operator()<8>(l, scaled);
        for (; l < depth; ++l) add.template operator()<1>(l, scaled);
      }, [&](const auto& use) { each([&](const V& v, int q, T& x) { use(x, lane<T, L>(v, q)); }); });
      each([&](V& v, int q, T& x) { x = lane<T, L>(v, q); });
    };
    int64_t j = 0;
    for (; j + groups * L <= n; j += groups * L) columns.template operator()<groups, L>(j);
    for (; j + L <= n; j += L) columns.template operator()<1, L>(j);
    for (; j < n; ++j) columns.template operator()<1, 1>(j);
  }
}

// ---- terms that are summed before they meet C: A is transposed ----

// The order of a sum depends on the place of its element: sum<order>() is called with it.
template<class T, class A, transposition FormA, transposition FormB, class Sum>
inline auto by_place(int64_t i, int64_t j, int64_t m, int64_t n, const Sum& sum) {
  using enum join;
  const bool last_column = j == n - 1 && n % 2 == 1, last_row = i == m - 1 && m % 2 == 1, whole_four = i < m / 4 * 4;
  if constexpr (std::is_same_v<T, cfloat>)
    return last_row ? sum.template operator()<sum_order{2, 1, 8, pairs, halves, leftover::second_round}>() : sum.template operator()<sum_order{2, 1, 4}>();
  else if constexpr (std::is_same_v<T, cdouble>) {
    constexpr bool four_sums = std::is_same_v<A, T> ? FormA == transposition::transposed : FormB == transposition::transposed;
    if constexpr (four_sums)
      if (last_row) return sum.template operator()<sum_order{4, 1, 4, pairs, in_order}>();
    return sum.template operator()<sum_order{}>();
  } else if constexpr (std::is_same_v<T, double>) {
    if (!last_column) return j % 2 == 0 ? sum.template operator()<sum_order{2, 2, 8}>() : sum.template operator()<sum_order{2, 1, 8}>();
    return whole_four ? sum.template operator()<sum_order{2, 1, 2}>() : sum.template operator()<sum_order{2, 4, 8}>();
  } else {
    if (!last_column) return j % 2 == 0 ? sum.template operator()<sum_order{4, 2, 8}>() : sum.template operator()<sum_order{4, 1, 8}>();
    return whole_four ? sum.template operator()<sum_order{4, 1, 4}>() : sum.template operator()<sum_order{4, 2, 8}>();
  }
}

// Real values with both operands transposed: four terms join before they meet the sum, in the last column of
// an odd n of double precision in an order of its own.
template<class T> constexpr joining in_fours = std::is_same_v<T, float> ? joining::fours_in_pairs : joining::fours_backwards;
template<class T, class Sum, class Terms> inline Sum sum_in_fours(int64_t k, bool last_column, const Terms& terms) {
  const int64_t groups = k / 4;
  const auto term = [&](int64_t l) { return detail::single_term(terms, l); };
  Sum sum{};
  int64_t l = 4 * groups;
  if (std::is_same_v<T, double> && last_column)
    sum = ordered_sum<sum_order{2, 2, 8, join::pairs, join::halves, leftover::second_round}, Sum>(
        groups, [&](int64_t g) { return ((term(4 * g) + term(4 * g + 1)) + term(4 * g + 2)) + term(4 * g + 3); });
  else if constexpr (std::is_same_v<T, float>)
    sum = ordered_sum<sum_order{}, Sum>(groups, [&](int64_t g) { return join_lanes<join::pairs, Sum, 4>(detail::vector_of_terms<4, Sum>(terms, 4 * g)); });
  else
    for (l = 0; l + 4 <= k; l += 4) sum = join_terms<in_fours<T>, 4>(sum, [&](int s) { return term(l + s); });
  for (; l < k; ++l) sum = sum + term(l);
  return sum;
}

// A complex double is added as the register it fills.
template<class T> using summand = std::conditional_t<sizeof(T) == 16, register_of<T>, T>;
inline cdouble value_of(f64x2 v) { return {v[0], v[1]}; }
template<class T> inline T value_of(T x) { return x; }

// The products of N elements of C, over contiguous columns of A and of op(B).
template<class T, class A, transposition FormA, int N> struct products_abreast {
  using sum = abreast<summand<T>, N>;
  const A* a[N];
  const T* b[N];
  int64_t next = 0;                                            // from these columns of A to those that follow

  sum one(int64_t k) const {
    sum p;
    for (int r = 0; r < N; ++r)
      if constexpr (sizeof(T) == 16) p.each[r] = product(a[r] + k, b[r] + k);
      else p.each[r] = conj_if<FormA == transposition::conjugated>(a[r][k]) * b[r][k];
    return p;
  }
  template<int L> requires(L == lanes_per_register<T> && L > 1) lanes<sum, L> vector(int64_t k) const {
    fetch<L>(k);
    lanes<sum, L> p;
    for (int r = 0; r < N; ++r) p.each[r] = product(a[r] + k, b[r] + k);
    return p;
  }

 private:
  template<int L> void fetch(int64_t k) const {                // a line of each in turn
    if constexpr (N == 4) __builtin_prefetch(a[k / L % 4] + k + next, 0, 2);
  }
  static register_of<T> product(const A* x, const T* y) {
    if constexpr (std::is_same_v<A, T>) return multiply<T>(in_form<FormA, T>(load<register_of<T>>(x)), load<register_of<T>>(y));
    else return load_as<T>(x) * load<register_of<T>>(y);
  }
};

// A single column of C += A' (alpha conj(B')): terms join one by one here too, but run down the columns of A.
template<class T, class A> void update_column(int64_t m, int64_t k, const T& alpha, const A* a, int64_t lda, const T* b, int64_t ldb, T* c) {
  constexpr int64_t piece = 1024;
  T scaled[piece];
  for (int64_t l = 0; l < k; l += piece, a += piece) {
    const int64_t steps = std::min(piece, k - l);
    for (int64_t s = 0; s < steps; ++s) scaled[s] = alpha * conj(b[(l + s) * ldb]);
    const auto rows = [&]<int N>(int64_t i) {
      products_abreast<T, A, transposition::transposed, N> terms;
      abreast<summand<T>, N> sum;
      for (int r = 0; r < N; ++r) {
        terms.a[r] = a + (i + r) * lda, terms.b[r] = scaled;
        sum.each[r] = load<summand<T>>(c + i + r);
      }
      sum = ordered_sum<sum_order{}, decltype(sum)>(steps, terms, sum);
      for (int r = 0; r < N; ++r) c[i + r] = value_of(sum.each[r]);
    };
    int64_t i = 0;
    for (; i + 4 <= m; i += 4) rows.template operator()<4>(i);
    for (; i < m; ++i) rows.template operator()<1>(i);
  }
}

template<class T, class A, transposition FormA, transposition FormB> struct dot_products {
  int64_t m, n, k;
  T alpha;
  const A* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;
  static constexpr bool fours = !is_complex<T> && FormB != transposition::none;

  void run() const {
    const bool few = m >= 4 || n < 16;
    if (few && k == 1) few_steps<1>();
    else if (few && k == 2) few_steps<2>();
    else if (few && k == 3) few_steps<3>();
    else if constexpr (FormB == transposition::none) columns(0, n, b, ldb);
    else {
      int64_t done = 0;
      if (m < 4 && n >= 16) done = by_rows();
      if (done < n) by_copied_rows(done);
    }
  }

 private:
  void finish(int64_t i, int64_t j, T sum) const {
    T& to = c[i + j * ldc];
    const T product = alpha * sum;
    to = is_zero(beta) ? product : to * beta + product;
  }

  template<class Terms> auto sum(int64_t i, int64_t j, const Terms& terms) const {
    using S = decltype(detail::single_term(terms, 0));
    if constexpr (fours) return sum_in_fours<T, S>(k, j == n - 1 && n % 2 == 1, terms);
    else return by_place<T, A, FormA, FormB>(i, j, m, n, [&]<sum_order O>() { return ordered_sum<O, S>(k, terms); });
  }

  // Up to three terms are added one by one wherever they stand.
  template<int Steps> void few_steps() const { is_zero(beta) ? few_steps<Steps, true>() : few_steps<Steps, false>(); }
  template<int Steps, bool Overwrite> void few_steps() const {
    constexpr int L = lanes_per_register<T>;
    using V = register_of<T>;
    const factor<T> by(alpha), old(beta);
    transposed_piece<T, A> x(Steps);
    for (int64_t i0 = 0; i0 < m; i0 += x.rows) {
      const int64_t rows = std::min(x.rows, m - i0);
      copy_transposed<FormA>(rows, Steps, a + i0 * lda, lda, x.at, x.rows);
      const auto columns = [&, by, old, ld = ldc]<int Columns>(int64_t j) {      // copies stay in registers
        factor_of<A, T> t[Columns][Steps];
        for (int q = 0; q < Columns; ++q)
          for (int l = 0; l < Steps; ++l)
            t[q][l] = factor_of<A, T>(conj_if<FormB == transposition::conjugated>(FormB == transposition::none ? b[l + (j + q) * ldb] : b[j + q + l * ldb]));
        T* to = c + i0 + j * ld;
        const A* from = x.at;
        const int64_t next = x.rows;
        const auto result = [&](int q, V before, const V (&v)[Steps]) {
          const V product = by * join_terms<joining::straight, Steps>(V{}, [&](int l) { return t[q][l] * v[l]; });
          return Overwrite ? product : old * before + product;
        };
        V v[Steps];
        int64_t i = 0;
        for (; i + L <= rows; i += L, to += L, from += L) {
          for (int l = 0; l < Steps; ++l) v[l] = load_as<T>(from + l * next);
#pragma GCC unroll 4
          for (int q = 0; q < Columns; ++q) {
            T* const at = to + q * ld;
            __builtin_prefetch(at + 512 / sizeof(T), 1);
            store(at, result(q, load<V>(at), v));
          }
        }
        for (; i < rows; ++i, ++to, ++from) {
          for (int l = 0; l < Steps; ++l) v[l] = load_one_as<T>(from + l * next);
          for (int q = 0; q < Columns; ++q) store_one(to + q * ld, result(q, load_one(to + q * ld), v));
        }
      };
      int64_t j = 0;
      for (; j + 4 <= n; j += 4) columns.template operator()<4>(j);
      for (; j < n; ++j) columns.template operator()<1>(j);
    }
  }

  // Four rows of some columns whose terms join in fours: lanes run along the rows, squares of A's registers are
  // transposed on their way.
  template<int Columns> void four_rows(int64_t i, int64_t j, const T* y, int64_t ldy) const {
    constexpr int L = lanes_per_register<T>, groups = 4 / L;
    using V = register_of<T>;
    const T* x = a + i * lda;
    V sum[Columns][groups] = {};
    int64_t l = 0;
    for (; l + 4 <= k; l += 4) {
      for (int g = 0; g < groups; ++g) __builtin_prefetch(x + l + (4 + (l / L + g) % 4) * lda, 0, 2);    // lines of the next rows in turn
      V v[groups][4];
#pragma GCC unroll 2
      for (int g = 0; g < groups; ++g)
#pragma GCC unroll 2
        for (int s = 0; s < 4; s += L) {
#pragma GCC unroll 4
          for (int r = 0; r < L; ++r) v[g][s + r] = load<V>(x + l + s + (g * L + r) * lda);
          transpose_square<L>(v[g] + s);
        }
#pragma GCC unroll 4
      for (int q = 0; q < Columns; ++q)
#pragma GCC unroll 2
        for (int g = 0; g < groups; ++g) sum[q][g] = join_terms<in_fours<T>, 4>(sum[q][g], [&](int s) { return broadcast(y[l + s + q * ldy]) * v[g][s]; });
    }
    for (int q = 0; q < Columns; ++q)
      for (int r = 0; r < 4; ++r) {
        T total = sum[q][r / L][r % L];
        for (int64_t s = l; s < k; ++s) total = total + x[s + r * lda] * y[s + q * ldy];
        finish(i + r, j + q, total);
      }
  }

  // Four rows of a pair of real columns, whose orders differ, share what they read of A.
  void pair_of_columns(int64_t i, int64_t j, const T* y, int64_t ldy) const {
    constexpr int L = lanes_per_register<T>;
    using V = register_of<T>;
    const T* const x = a + i * lda;
    V even[4][2] = {}, odd[4] = {};
    int64_t l = 0;
    for (; l + 8 <= k; l += 8) {
#pragma GCC unroll 4
      for (int s = 0; s < 8; s += L) {
        __builtin_prefetch(x + l + s + (4 + (l + s) / L % 4) * lda, 0, 2);      // lines of the next rows in turn
        const V left = load<V>(y + l + s), right = load<V>(y + l + s + ldy);
#pragma GCC unroll 4
        for (int r = 0; r < 4; ++r) {
          const V v = load<V>(x + l + s + r * lda);
          even[r][s / L % 2] += v * left, odd[r] += v * right;
        }
      }
    }
    for (int r = 0; r < 4; ++r) {
      T sums[] = {join_lanes<join::halves, T, L>(even[r][0] + even[r][1]), join_lanes<join::halves, T, L>(odd[r])};
      for (int q = 0; q < 2; ++q) {
        for (int64_t s = l; s < k; ++s) sums[q] += x[s + r * lda] * y[s + q * ldy];
        finish(i + r, j + q, sums[q]);
      }
    }
  }

  // Columns first .. first + count - 1 of C, from as many contiguous columns of op(B). Sums that go abreast
  // have one order: four rows of a column, or every second column of a row.
  void columns(int64_t first, int64_t count, const T* y, int64_t ldy) const {
    const auto put = [&]<int N>(int64_t i, int64_t j, int64_t down, int64_t right) {
      products_abreast<T, A, FormA, N> terms;
      for (int r = 0; r < N; ++r) terms.a[r] = a + (i + r * down) * lda, terms.b[r] = y + (j + r * right) * ldy;
      terms.next = N * down * lda;
      const auto sums = sum(i, first + j, terms);
      for (int r = 0; r < N; ++r) finish(i + r * down, first + j + r * right, value_of(sums.each[r]));
    };
    int64_t i = 0, j = 0;
    for (; i + 4 <= m; i += 4) {
      int64_t q = 0;
      if constexpr (fours) {
        constexpr int most = lanes_per_register<T>;
        const int64_t end = std::is_same_v<T, double> && n % 2 == 1 ? std::min(count, n - 1 - first) : count;
        const auto some = [&]<int Columns>() { four_rows<Columns>(i, first + q, y + q * ldy, ldy), q += Columns; };
        while (q + most <= end) some.template operator()<most>();
        if (most > 2 && q + 3 == end) some.template operator()<3>();
        if (most > 2 && q + 2 == end) some.template operator()<2>();
        if (q < end) some.template operator()<1>();
      }
      if constexpr (!fours && !is_complex<T>)
        for (; q + 2 <= count; q += 2) pair_of_columns(i, first + q, y + q * ldy, ldy);
      for (; q < count; ++q) put.template operator()<4>(i, q, 1, 0);
    }
    for (; i < m && j + 8 <= count; j += 8)
      for (int64_t r = i; r < m; ++r) put.template operator()<4>(r, j, 0, 2), put.template operator()<4>(r, j + 1, 0, 2);
    for (; j < count; ++j)
      for (int64_t r = i; r < m; ++r) put.template operator()<1>(r, j, 0, 0);
  }

  // Rows of B are laid side by side as columns, if there is room for them.
  void by_copied_rows(int64_t first) const {
    constexpr int64_t width = 128 / sizeof(T), here = 8192 / sizeof(T);
    alignas(16) T stack[here];
    const int64_t size = std::min(width, n - first) * k;
    const work_array<T> buffer = size <= here ? nullptr : take_work<T>(size);
    T* const rows = size <= here ? stack : buffer.get();
    for (int64_t j = first; j < n; j += width) {
      const int64_t count = std::min(width, n - j);
      if (!rows) {
        for (int64_t q = j; q < j + count; ++q)
          for (int64_t i = 0; i < m; ++i)
            finish(i, q, sum(i, q, [&](int64_t l) {
              return conj_if<FormA == transposition::conjugated>(a[l + i * lda]) * conj_if<FormB == transposition::conjugated>(b[q + l * ldb]);
            }));
        continue;
      }
      copy_transposed<FormB>(k, count, b + j, ldb, rows, k);
      columns(j, count, rows, k);
    }
  }

  // Few rows: lanes run along the columns of C, and each lane of an order is a sum of its own over its share
  // of the depth. Returns the number of columns that are done.
  int64_t by_rows() const {
    const int64_t end = fours && std::is_same_v<T, double> ? n / 2 * 2 : n;
    long_rows<T> sums;
    for (int64_t j = 0; j < end; j += sums.width) {
      const int64_t count = std::min(sums.width, end - j);
      // Adds terms l, l + step, ... of `rows` rows to their sums.
      const auto add = [&]<joining J>(int64_t i, int64_t rows, int64_t l, int64_t step, int64_t terms, T* to) {
        update<T, J>(count, rows, terms, b + j + l * ldb, step * ldb, [](register_of<T> v) { return in_form<FormB, T>(v); },
                     [&](int64_t s, int64_t r) { return factor<A>(conj_if<FormA == transposition::conjugated>(a[l + s * step + (i + r) * lda])); }, to, sums.width);
      };
      if constexpr (fours) {
        for (int64_t i = 0; i < m; ++i) std::fill_n(sums.at[i], count, T{});
        add.template operator()<in_fours<T>>(0, m, 0, 1, k, sums.at[0]);
        for (int64_t i = 0; i < m; ++i)
          for (int64_t q = 0; q < count; ++q) finish(i, j + q, sums.at[i][q]);
      } else
        for (int64_t i = 0; i < m; ++i) {
          std::fill_n(sums.at[0], count, T{});
          by_place<T, A, FormA, FormB>(i, j, m, n, [&]<sum_order O>() {
            static_assert(O.registers == 1 && (O.lanes <= 2 || O.across_lanes == join::in_order));
            int64_t l = 0;
            const auto deal = [&](int64_t terms) {             // to the lanes in turn
              for (int r = 0; r < O.lanes; ++r) {
                if (r > 0) std::fill_n(sums.at[r], count, T{});
                add.template operator()<joining::straight>(i, 1, l + r, O.lanes, terms / O.lanes, sums.at[r]);
              }
              for (int r = 1; r < O.lanes; ++r)
                for (int64_t q = 0; q < count; ++q) sums.at[0][q] = sums.at[0][q] + sums.at[r][q];
              l += terms;
            };
            if (O.lanes > 1 && k >= O.block) deal(k / O.block * O.block);
            if (O.rest == leftover::second_round && k - l >= O.lanes) deal((k - l) / O.lanes * O.lanes);
            add.template operator()<joining::straight>(i, 1, l, 1, k - l, sums.at[0]);
          });
          for (int64_t q = 0; q < count; ++q) finish(i, j + q, sums.at[0][q]);
        }
    }
    return end;
  }
};

template<class T, class A, transposition FormA, transposition FormB>
void multiply_forms(int64_t m, int64_t n, int64_t k, const T& alpha, const A* a, int64_t lda, const T* b, int64_t ldb, const T& beta, T* c, int64_t ldc) {
  using enum transposition;
  constexpr bool plain = FormA == none;
  if constexpr (plain || (is_complex<T> && FormA == transposed && FormB == conjugated)) {
    constexpr joining J = plain && std::is_same_v<A, cdouble> ? joining::halves : joining::straight;
    if (!is_one(beta)) scale(m, n, beta, c, ldc);
    const auto factors = [&](int64_t l, int64_t j) {
      return factor_of<A, T>(alpha * conj_if<FormB == conjugated>(FormB == none ? b[l + j * ldb] : b[j + l * ldb]));
    };
    if constexpr (plain && !is_complex<T>)
      if (m >= 64 && n >= 3 && n < 8 && k >= 4)
        return update_few_columns(m, n, k, a, lda, [&](int64_t l, int64_t j) { return alpha * (FormB == none ? b[l + j * ldb] : b[j + l * ldb]); }, c, ldc);
    if (plain && (m >= 4 || n * k < 64)) update<T, J>(m, n, k, a, lda, unchanged, factors, c, ldc);
    else if (!plain && m >= 4 && n == 1) update_column(m, k, alpha, a, lda, b, ldb, c);
    else if (!plain && m >= 4) update_transposed<T>(m, n, k, a, lda, factors, c, ldc);
    else if constexpr (FormB == none) {
      const auto rows = [&]<int Rows>() { update_few_rows<T, J, Rows>(n, k, alpha, a, lda, b, ldb, c, ldc); };
      m == 1 ? rows.template operator()<1>() : m == 2 ? rows.template operator()<2>() : rows.template operator()<3>();
    } else update_few_long_rows<T, J, FormB>(m, n, k, alpha, [&](int64_t l, int64_t i) { return factor<A>(plain ? a[i + l * lda] : a[l + i * lda]); }, b, ldb, c, ldc);
  } else dot_products<T, A, FormA, FormB>{m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}.run();
}

}  // namespace

template<class A, class T>
void gemm_unpacked(transposition ta, transposition tb, int64_t m, int64_t n, int64_t k, const T& alpha, const A* a, int64_t lda, const T* b,
                   int64_t ldb, const T& beta, T* c, int64_t ldc) {
  using enum transposition;
  if (m <= 0 || n <= 0) return;
  const T by = alpha, old = beta;                              // either may lie in C
  const auto with = [&]<transposition FormA, transposition FormB>() { multiply_forms<T, A, FormA, FormB>(m, n, k, by, a, lda, b, ldb, old, c, ldc); };
  const auto with_b = [&]<transposition FormA>() {
    if (tb == none) with.template operator()<FormA, none>();
    else if (!is_complex<T> || tb == transposed) with.template operator()<FormA, transposed>();
    else if constexpr (is_complex<T>) with.template operator()<FormA, conjugated>();
  };
  if (ta == none) with_b.template operator()<none>();
  else if (!is_complex<A> || ta == transposed) with_b.template operator()<transposed>();
  else if constexpr (is_complex<A>) with_b.template operator()<conjugated>();
}

#define INSTANTIATE(A, T)                                                                                                    \
  template void gemm_unpacked(transposition, transposition, int64_t, int64_t, int64_t, const T&, const A*, int64_t, const T*, int64_t, const T&, T*, int64_t);
INSTANTIATE(float, float) INSTANTIATE(double, double) INSTANTIATE(cfloat, cfloat) INSTANTIATE(cdouble, cdouble)
INSTANTIATE(float, cfloat) INSTANTIATE(double, cdouble)

}  // namespace qor
