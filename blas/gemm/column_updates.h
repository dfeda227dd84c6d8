// Products whose terms join C one by one, straight from the caller's arrays: lanes run along the rows or the columns
// of C, so that many elements are added up at once.
#pragma once
#include <algorithm>

#include "column_products.h"
#include "numeric/caches.h"

namespace qor::unpacked {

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
  return conj_register<T, (Form == transposition::conjugated)>(v);
}

// to(r, s) = from(s, r) in its form.
template<transposition Form, class T>
void copy_transposed(int64_t rows, int64_t columns, const T* from, int64_t ld, T* to, int64_t ldto) {
  constexpr int L = lanes_per_register<T>;
  const auto one_by_one = [&](int64_t r, int64_t last_r, int64_t s, int64_t last_s) {
    for (; r < last_r; ++r)
      for (int64_t q = s; q < last_s; ++q)
        to[r + q * ldto] = conj_if<(Form == transposition::conjugated)>(from[q + r * ld]);
  };
  int64_t r = 0;
  for (; r + L <= rows; r += L) {
    int64_t s = 0;
    for (; s + L <= columns; s += L) {
      register_of<T> v[L];
      for (int i = 0; i < L; ++i) v[i] = in_form<Form, T>(load_whole<register_of<T>>(from + s + (r + i) * ld));
      transpose_square<L>(v);
      for (int i = 0; i < L; ++i) store(to + r + (s + i) * ldto, v[i]);
    }
    one_by_one(r, r + L, s, columns);
  }
  one_by_one(r, rows, 0, columns);
}

// Room for a piece of op(A), transposed so that lanes can run along its rows. A line lies between its columns, or all
// would compete for the same ones of the cache.
template<class T, class A> struct transposed_piece {
  static constexpr int64_t room = 131072 / sizeof(T), most_steps = 64;
  alignas(16) A at[room];
  int64_t steps, rows;
  explicit transposed_piece(int64_t k)
      : steps(std::min(k, most_steps)), rows(room / std::max<int64_t>(steps, 1) / 4 * 4 - per_cache_line<T>) {}
};

enum class joining {
  straight,         // one by one
  halves,           // of eight, the second four are added up by themselves first
  fours_in_pairs,   // four are added up before they join, (0+1)+(2+3)
  fours_backwards,  // or ((3+2)+1)+0
};

template<joining J, int Steps, class V, class Term> inline V join_terms(V sum, const Term& term) {
  if constexpr (J == joining::halves && Steps == 8)
    return join_terms<joining::straight, 4>(sum, term) + (((term(4) + term(5)) + term(6)) + term(7));
  else if constexpr (J >= joining::fours_in_pairs && Steps >= 4) {
#pragma GCC unroll 2
    for (int l = 0; l < Steps; l += 4)
      sum = sum + (J == joining::fours_in_pairs ? (term(l) + term(l + 1)) + (term(l + 2) + term(l + 3))
                                                : ((term(l + 3) + term(l + 2)) + term(l + 1)) + term(l));
  } else {
#pragma GCC unroll 8
    for (int l = 0; l < Steps; ++l) sum = sum + term(l);
  }
  return sum;
}

// The sum of terms that come in order, in two halves if J wants them. Compilers would rather form many products before
// they add any, and run out of registers.
template<class V, joining J> struct running_sum {
  static constexpr bool halves = J == joining::halves;
  V part[halves ? 2 : 1];
  running_sum() = default;
  explicit running_sum(V start) {
    part[halves] = -V{};                                         // as if it weren't there
    part[0] = start;
  }
  void add(int step, V term) {
    V& sum = part[halves && step % 8 >= 4];
    if constexpr (std::is_same_v<V, f32x4>) asm("addps %1, %0" : "+x"(sum) : "x"(term));
    else asm("addpd %1, %0" : "+x"(sum) : "x"(term));
  }
  V total() const { return halves ? part[0] + part[halves] : part[0]; }
};

// A factor that will meet several registers: or it would be read again for each.
template<class Factor> inline Factor in_registers(Factor t) {
  if constexpr (requires { t.im; }) keep_in_register(t.re), keep_in_register(t.im);
  else keep_in_register(t.value);
  return t;
}

// A register of values that will meet several factors.
template<class T> struct shared_values {
  using V = register_of<T>;
  V straight, crossed;
  explicit shared_values(V v) : straight(v) {
    keep_in_register(straight);                                            // or it would be loaded for each of them
    if constexpr (is_complex<T>) crossed = swapped_copy(straight);
  }
  template<class Factor> friend V operator*(const Factor& t, const shared_values& v) {
    if constexpr (requires { t.im; }) return subtract_add(t.re * v.straight, t.im * v.crossed);
    else return t * v.straight;
  }
};

// What happens to B's values on their way into a product with few rows.
template<transposition Form, class T, bool Scaled> struct scaled_form {
  factor<T> by;
  register_of<T> operator()(register_of<T> v) const {
    v = in_form<Form, T>(v);
    if constexpr (Scaled) return by * v;
    else return v;
  }
};

// Some steps of the depth for some columns of C.
template<class T, joining J, int Steps, int Columns, class X, class Change, class Factor>
void add_steps(
    int64_t rows, const X* x, int64_t ldx, const Change& change, const Factor (&t)[Columns][Steps], T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>;
  using V = register_of<T>;
  V v[Steps];
  // Few steps wait for C, many for the columns of X, where these are long and may come from memory.
  constexpr bool few = Steps < 4;
  const bool prefetches = few ? rows * sizeof(T) > 4096 : Steps == 8 && rows * sizeof(T) >= 8192;
  const prefetcher<T, few ? Columns : Steps> ahead(0, rows, few ? ldc : ldx);
  Factor own[Columns][Steps];  // which no store to C can change: registers keep them
  const auto updated = [&](int q, V sum) { return join_terms<J, Steps>(sum, [&](int l) { return own[q][l] * v[l]; }); };
  int64_t i = 0;
  if constexpr (Steps == 8 && J <= joining::halves) {  // four registers share what they read of t
    const X* column[Steps];
    for (int l = 0; l < Steps; ++l) column[l] = x + l * ldx;
    for (; i + 4 * L <= rows; i += 4 * L) {
      asm("" : "+r"(i));  // or the compiler keeps four pointers for every column
      if (prefetches)
        for (int64_t l = 0, row = ahead.of(i); l < Steps; ++l) __builtin_prefetch(column[l] + row);
      Change changed = change;
      if constexpr (requires { changed.by; }) changed.by = in_registers(changed.by);
      running_sum<V, J> sum[Columns][4];
      T* to[Columns];
#pragma GCC unroll 2
      for (int q = 0; q < Columns; ++q) {
        to[q] = c + i + q * ldc;
        asm("" : "+r"(to[q]));
#pragma GCC unroll 4
        for (int r = 0; r < 4; ++r) sum[q][r] = running_sum<V, J>(load<V>(to[q] + r * L));
      }
#pragma GCC unroll 8
      for (int l = 0; l < Steps; ++l) {
        Factor factors[Columns];
#pragma GCC unroll 2
        for (int q = 0; q < Columns; ++q) factors[q] = in_registers(t[q][l]);
#pragma GCC unroll 4
        for (int r = 0; r < 4; ++r) {
          const shared_values<T> value(changed(load_as<T>(column[l] + i + r * L)));
#pragma GCC unroll 2
          for (int q = 0; q < Columns; ++q) sum[q][r].add(l, factors[q] * value);
        }
      }
#pragma GCC unroll 2
      for (int q = 0; q < Columns; ++q)
#pragma GCC unroll 4
        for (int r = 0; r < 4; ++r) store(to[q] + r * L, sum[q][r].total());
    }
  }
#pragma GCC unroll 4
  for (int q = 0; q < Columns; ++q)
#pragma GCC unroll 8
    for (int l = 0; l < Steps; ++l) own[q][l] = t[q][l];
  for (; i + L <= rows; i += L) {
    if (prefetches && i % ahead.line == 0) {
      if constexpr (few)
        for (int q = 0; q < Columns; ++q) __builtin_prefetch(c + ahead.of(i) + q * ldc, 1);
      else
        for (int l = 0; l < Steps; ++l) __builtin_prefetch(x + ahead.of(i) + l * ldx);
    }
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
void update(int64_t m, int64_t n, int64_t k, const X* x, int64_t ldx, const Change& change, const Factors& factors,
    T* c, int64_t ldc) {
  using Factor = decltype(factors(0, 0));
  constexpr int64_t piece = in_second_cache / 2 / sizeof(T);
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
      if constexpr (Steps >= 4 && J >= joining::fours_in_pairs)
        if (n == 3) return columns.template operator()<Steps, 3>(l, 0);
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

// C += A' t, a piece of A transposed at a time.
template<class T, joining J, class A, class Factors>
void update_transposed(
    int64_t m, int64_t n, int64_t k, const A* a, int64_t lda, const Factors& factors, T* c, int64_t ldc) {
  transposed_piece<T, A> x(k);
  for (int64_t i = 0; i < m; i += x.rows)
    for (int64_t l0 = 0; l0 < k; l0 += x.steps) {
      const int64_t rows = std::min(x.rows, m - i), steps = std::min(x.steps, k - l0);
      copy_transposed<transposition::transposed>(rows, steps, a + l0 + i * lda, lda, x.at, x.rows);
      update<T, J>(
          rows, n, steps, x.at, x.rows, unchanged, [&](int64_t l, int64_t j) { return factors(l0 + l, j); }, c + i,
          ldc);
    }
}

// Room for up to four rows of C, or partial sums of one, on which lanes run along the columns of C.
template<class T> struct long_rows {
  static constexpr int64_t count = 4, width = 2 * in_first_cache / sizeof(T);
  alignas(16) T at[count][width];
};

// Less than four rows, which are taken out of C: there its elements lie Down and Right apart. add(first, columns, rows,
// scaled) adds the terms of some columns.
template<int64_t Down, int64_t Right, class T, class Add>
void update_few_rows(int64_t m, int64_t n, int64_t k, const T& alpha, T* c, int64_t ldc, const Add& add) {
  constexpr int64_t width = long_rows<T>::width;
  alignas(16) T rows[4 * width];  // room for one more spares a warning: loops go by fours
  for (int64_t j = 0; j < n; j += width, c += width * ldc) {
    const int64_t columns = std::min(width, n - j);
    const auto each = [&](const auto& use) {
      for (int64_t q = 0; q < columns; ++q)
        for (int64_t r = 0; r < m; ++r) use(c[r + q * ldc], rows[r * Down + q * Right]);
    };
    const auto add_rows = [&](auto scaled) {
      each([](const T& old, T& sum) { sum = old; });
      add(j, columns, rows, scaled);
    };
    if constexpr (is_complex<T>) add_scaled(alpha, k, add_rows, each);
    else if (is_one(alpha)) add_rows(std::false_type());
    else add_rows(std::true_type());
    each([](T& to, const T& sum) { to = sum; });
  }
}

// C += A (alpha B) for few rows: lanes run along the columns of C, and squares of B's registers, which run along the
// depth, are transposed on their way.
template<class T, joining J, int Rows, bool Scaled, class A>
void add_by_squares(
    int64_t n, int64_t k, const T& alpha, const A* a, int64_t lda, const T* b, int64_t ldb, T* c, int64_t ldc) {
  constexpr int L = lanes_per_register<T>, groups = Rows == 1 ? 4 : 2;  // registers side by side
  constexpr int64_t piece = 65536 / sizeof(factor<A>) / Rows / 8 * 8;  // whole groups of terms
  using V = register_of<T>;
  factor<A> values[Rows][piece];
  const factor<T> scale(alpha);
  for (int64_t l0 = 0; l0 < k; l0 += piece) {
    const int64_t depth = std::min(piece, k - l0);
    for (int r = 0; r < Rows; ++r)
      for (int64_t l = 0; l < depth; ++l) values[r][l] = factor<A>(a[r + (l0 + l) * lda]);
    const auto columns = [&]<int Groups, int Lanes>(int64_t j) {  // Lanes columns a register
      V sum[Groups][Rows] = {};
      const auto each = [&](const auto& use) {
        for (int g = 0; g < Groups; ++g)
          for (int r = 0; r < Rows; ++r)
            for (int q = 0; q < Lanes; ++q) use(sum[g][r], q, c[r + (j + g * Lanes + q) * ldc]);
      };
      each([&](V& v, int q, T& x) { set_lane<T, L>(v, q, x); });
      const prefetcher<T, Groups * Lanes> ahead(0, depth, ldb);
      const auto add = [&]<int Steps>(int64_t l) {
        if constexpr (L == 1 && Steps == 8) {  // nothing to transpose: columns share what they read of A
          for (int g = 0; g < Groups; ++g)
            for (int i = 0; i < Steps; i += ahead.line) __builtin_prefetch(b + l0 + ahead.of(l) + i + (j + g) * ldb);
          running_sum<V, J> running[Groups][Rows];
#pragma GCC unroll 4
          for (int g = 0; g < Groups; ++g)
            for (int r = 0; r < Rows; ++r) running[g][r] = running_sum<V, J>(sum[g][r]);
#pragma GCC unroll 8
          for (int s = 0; s < Steps; ++s) {
            factor<A> factors[Rows];
            for (int r = 0; r < Rows; ++r) factors[r] = in_registers(values[r][l + s]);
#pragma GCC unroll 4
            for (int g = 0; g < Groups; ++g) {
              const V v = load<V>(b + l0 + l + s + (j + g) * ldb);
              const shared_values<T> value(Scaled ? scale * v : v);
              for (int r = 0; r < Rows; ++r) running[g][r].add(s, factors[r] * value);
            }
          }
#pragma GCC unroll 4
          for (int g = 0; g < Groups; ++g)
            for (int r = 0; r < Rows; ++r) sum[g][r] = running[g][r].total();
          return;
        }
#pragma GCC unroll 4
        for (int g = 0; g < Groups; ++g) {
          const T* from = b + l0 + l + (j + g * Lanes) * ldb;
          if constexpr (Steps * sizeof(T) >= 64)  // lines of each column
            for (int q = 0; q < Lanes; ++q)
              for (int i = 0; i < Steps; i += ahead.line) __builtin_prefetch(from - l + ahead.of(l) + i + q * ldb);
          V v[Steps];
          if constexpr (Lanes == L && Steps % L == 0)
#pragma GCC unroll 8
            for (int s = 0; s < Steps; s += L) {
#pragma GCC unroll 4
              for (int q = 0; q < L; ++q)  // four floats are loaded as a whole anyway
                v[s + q] = L < 4 ? load_whole<V>(from + s + q * ldb) : load<V>(from + s + q * ldb);
              transpose_square<L>(v + s);
            }
          else
            for (int s = 0; s < Steps; ++s) {
              v[s] = V{};
              for (int q = 0; q < Lanes; ++q) set_lane<T, L>(v[s], q, from[s + q * ldb]);
            }
          if constexpr (Scaled)
#pragma GCC unroll 8
            for (int s = 0; s < Steps; ++s) v[s] = scale * v[s];
#pragma GCC unroll 4
          for (int r = 0; r < Rows; ++r)
            sum[g][r] = join_terms<J, Steps>(sum[g][r], [&](int s) { return values[r][l + s] * v[s]; });
        }
      };
      int64_t l = 0;
      for (; l + 8 <= depth; l += 8) add.template operator()<8>(l);
      for (; l < depth; ++l) add.template operator()<1>(l);
      each([&](V& v, int q, T& x) { x = lane<T, L>(v, q); });
    };
    int64_t j = 0;
    for (; j + groups * L <= n; j += groups * L) columns.template operator()<groups, L>(j);
    for (; j + L <= n; j += L) columns.template operator()<1, L>(j);
    for (; j < n; ++j) columns.template operator()<1, 1>(j);
  }
}

}  // namespace qor::unpacked
