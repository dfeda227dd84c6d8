// Parts of op(A) op(B)' so small that calls and copies would take longer than the products. The rows of both operands
// are laid side by side once; then sums of some rows with two others at a time fill the registers and go straight into
// C. Every sum is that of a product by blocks.
#pragma once
#include "block_product.h"
#include "gemm.h"
#include "small.h"
#include "trans/tile.h"

namespace qor::blas {

using namespace trans;

// Where rows of a general product go in pairs, the last of an odd number adds in an order of its own.
template<class T> constexpr bool in_pairs = precision<T>.mr == 2;

// The rows of an operand side by side, a line of them for each step of the depth.
template<class T> class small_operand {
  static constexpr int L = lanes_per_register<T>;
  using V = register_of<T>;

public:
  static constexpr int64_t most = 32;
  static bool fits(int64_t n, int64_t k) { return n >= 4 && n <= most && k >= 4 && k <= most; }
  operator const T*() const { return at; }

  // The first n rows of op(X), changed on their way.
  template<class Change> void lay_out(bool plain, int64_t n, int64_t k, const T* x, int64_t ldx, const Change& change) {
    for_each_register(plain, n, k, x, ldx, [&](int64_t to, const V& v) QOR_INLINE {
      V changed = change(v);
      keep_in_register(changed);  // or the compiler calls a library routine, which takes longer
      store(at + to, changed);
    });
    if (std::is_same_v<T, cfloat> && n % 2 == 1) fill_depth(n, k);
  }
  void lay_out(bool plain, int64_t n, int64_t k, const T* x, int64_t ldx, const T& alpha, small_operand& scaled) {
    const factor<T> by(alpha);
    for_each_register(plain, n, k, x, ldx,
        [&, by](int64_t to, const V& v) QOR_INLINE { store(at + to, v), store(scaled.at + to, by * v); });
    if (std::is_same_v<T, cfloat> && n % 2 == 1) fill_depth(n, k);
  }
  // To a whole step of the depth, as odd rows add up.
  void fill_depth(int64_t n, int64_t k) {
    for (; k % depth_step != 0; ++k) clear(n, at + k * most);
  }

private:
  alignas(16) T at[most * most];

  // put(place in `at`, register of rows); where rows are missing, zeros or the last one again.
  template<class Put>
  void for_each_register(bool plain, int64_t n, int64_t k, const T* x, int64_t ldx, const Put& put) const {
    if (plain)
      for (int64_t l = 0; l < k; ++l)
        for (int64_t i = 0; i < n; i += L)
          put(i + l * most, i + L <= n ? load<V>(x + i + l * ldx) : load_up_to(x + i + l * ldx, n - i));
    else
      for (int64_t i = 0; i < n; i += L) {
        const T* row[L];
        for (int q = 0; q < L; ++q) row[q] = x + std::min(i + q, n - 1) * ldx;
        for (int64_t next = 0; next < k; next += L) {
          const int64_t l = L == 1 ? next : std::min(next, k - L);
          V v[L];
          for (int q = 0; q < L; ++q) v[q] = load<V>(row[q] + l);
          transpose_square<L>(v);
          for (int q = 0; q < L; ++q) put(i + (l + q) * most, v[q]);
        }
      }
  }
};

// Sums of some rows of X with one or two of Y. Complex numbers are added straight, their parts apart; with Conjugate,
// Y's are conjugated. Real ones are added straight, or by depth modulo the lanes of a register, perhaps after the first
// product by itself.
enum class adding { straight, by_lanes, first_apart };
template<class T, int Columns, int Registers> struct small_tile {
  register_of<T> sum[Columns][Registers];
};
template<bool Conjugate, adding How, int Columns, int Registers, class T>
inline QOR_INLINE small_tile<T, Columns, Registers> tile_of(const T* x, const T* y, int64_t k) {
  using V = register_of<T>;
  constexpr int L = lanes_per_register<T>, count = Columns * Registers;
  constexpr int64_t ld = small_operand<T>::most;
  small_tile<T, Columns, Registers> to;
  const auto rows = [&](int r) QOR_INLINE -> const V& { return *reinterpret_cast<const V*>(x + r * L); };
  // Four steps at a time: of shorter loops the processor decodes some anew each time.
  int64_t l = 0;
  if constexpr (is_complex<T>) {
    using R = real_of<T>;
    V with_re[count] = {}, with_im[count] = {};
    const auto step = [&]() QOR_INLINE {
      if constexpr (count == 4) {
        const R *const p = reinterpret_cast<const R*>(y), *const q = reinterpret_cast<const R*>(y + 1);
        detail::tile_sums<V> s{
            with_re[0], with_im[0], with_re[2], with_im[2], with_re[1], with_im[1], with_re[3], with_im[3]};
        if constexpr (sizeof(R) == 8) detail::tile_step(rows(0), rows(1), p, p + 1, q, q + 1, s);
        else detail::tile_step_unspread(rows(0), rows(1), p, p + 1, q, q + 1, s);
        with_re[0] = s.s0, with_im[0] = s.s1, with_re[2] = s.s2, with_im[2] = s.s3;
        with_re[1] = s.t0, with_im[1] = s.t1, with_re[3] = s.t2, with_im[3] = s.t3;
      } else
#pragma GCC unroll 4
        for (int c = 0; c < count; ++c) {
          const T& number = y[c / Registers];
          with_re[c] += rows(c % Registers) * broadcast(number.re),
              with_im[c] += rows(c % Registers) * broadcast(number.im);
        }
      x += ld, y += ld;
    };
    for (; l + 4 <= k; l += 4) step(), step(), step(), step();
    for (; l < k; ++l) step();
#pragma GCC unroll 4
    for (int c = 0; c < count; ++c) {
      const V crossed = swap_parts(with_im[c]);
      to.sum[c / Registers][c % Registers] =
          Conjugate ? V(with_re[c] + conj_parts(crossed)) : subtract_add(with_re[c], crossed);
    }
  } else {
    V sum[count];
#pragma GCC unroll 4
    for (int c = 0; c < count; ++c)
      sum[c] = How == adding::first_apart ? -V{} : V{};  // so a first product stays itself
    const auto step = [&](V(&sums)[count]) QOR_INLINE {
#pragma GCC unroll 4
      for (int c = 0; c < count; ++c) sums[c] += rows(c % Registers) * broadcast(y[c / Registers]);
      x += ld, y += ld;
    };
    if constexpr (How == adding::first_apart) step(sum), ++l;
    if constexpr (How != adding::straight)
      if (l + L <= k) {
        V lanes[L][count] = {};
        do {
#pragma GCC unroll 4
          for (int q = 0; q < L; ++q) step(lanes[q]);
          l += L;
        } while (l + L <= k);
#pragma GCC unroll 4
        for (int c = 0; c < count; ++c)
          sum[c] +=
              L == 4 ? (lanes[0][c] + lanes[2 % L][c]) + (lanes[1][c] + lanes[3 % L][c]) : lanes[0][c] + lanes[1][c];
      }
    for (; l < k; ++l) step(sum);
#pragma GCC unroll 4
    for (int c = 0; c < count; ++c) to.sum[c / Registers][c % Registers] = sum[c];
  }
  return to;
}

// beta C + sum, conjugated if it `turns`. No sum of a general product is a negative zero: adding zero makes it so here.
template<class T> struct small_ending {
  using V = register_of<T>;
  factor<T> beta;
  bool overwrites, keeps, turns;
  small_ending(const T& beta, bool keeps, bool turns)
      : beta(beta), overwrites(is_zero(beta)), keeps(keeps), turns(turns) {}
  V operator()(const V& c, const V& sum) const {
    return (overwrites ? V{} : keeps ? c : beta * c) + (turns ? V(conj_parts(sum) + V{}) : sum);
  }
};

// Which elements of C: all, or those of a triangle.
enum class elements_of { rectangle, upper, lower };
inline elements_of elements_in(triangle half) {
  return half == triangle::upper ? elements_of::upper : elements_of::lower;
}
struct some_rows {
  int64_t begin, end;
};
inline some_rows rows_of_column(elements_of which, int64_t m, int64_t j) {
  return {which == elements_of::lower ? j : 0, which == elements_of::upper ? std::min(j + 1, m) : m};
}

// Whether a general product m x n has the sums below: it takes other roads where it has few rows, or adds little to C.
template<class T> bool adds_by_blocks(int64_t m, int64_t n, int64_t k, const T& beta) {
  return m >= precision<T>.m_min && n >= precision<T>.nr &&
         (!is_one(beta) || std::max({m, n, k}) > small_limit || m < precision<T>.small_from);
}

// C := ending(C, sum) for the lanes from .. to - 1 of the Count first ones.
template<int Count, class T, class Ending>
inline QOR_INLINE void end_lanes(T* c, const register_of<T>& sum, int64_t from, int64_t to, const Ending& ending) {
  using V = register_of<T>;
  constexpr int L = lanes_per_register<T>, half = Count / 2;
  if (from <= 0 && to >= Count) {
    if constexpr (Count == L) store(c, ending(load<V>(c), sum));
    else if constexpr (Count == 1) store_one(c, ending(load_one(c), sum));
    else store(c, f64x2(ending(V(f64x2{load<double>(c)}), sum))[0]);
  } else if constexpr (Count > 1) {
    if (from < half) end_lanes<half>(c, sum, from, to, ending);
    if (to > half)
      end_lanes<half>(
          c + half, Count == L ? V(upper_half(sum)) : V(_mm_movehdup_ps((f32x4)sum)), from - half, to - half, ending);
  }
}

// C := ending(C, X Y') in a square of order two on the diagonal, without the element beyond it. Conjugated triangles
// have X = Y, and their imaginary parts don't count on the diagonal: half the products do.
template<bool Conjugate, class T, class Ending>
inline QOR_INLINE void small_square(
    elements_of which, int64_t k, const T* x, const T* y, T* c, int64_t ldc, const Ending& ending) {
  using V = register_of<T>;
  const int64_t lower = which == elements_of::lower;
  struct sums {
    V with_re{}, with_im{};
  } first, second, beside;
  const auto add = [](sums& s, const V& row, const T& number)
                       QOR_INLINE { s.with_re += row * broadcast(number.re), s.with_im += row * broadcast(number.im); };
  const auto step = [&]() QOR_INLINE {
    const V a = load<V>(x), b = load<V>(x + 1);
    if constexpr (Conjugate) first.with_re += a * a, second.with_re += b * b;
    else add(first, a, y[0]), add(second, b, y[1]);
    add(beside, load<V>(x + lower), y[1 - lower]);
    x += small_operand<T>::most, y += small_operand<T>::most;
  };
  int64_t l = 0;
  for (; l + 4 <= k; l += 4) step(), step(), step(), step();
  for (; l < k; ++l) step();
  const auto put = [&](T* to, const V& sum) QOR_INLINE { store_one(to, ending(load_one(to), sum)); };
  const auto own = [](const sums& s) {
    return Conjugate ? V(s.with_re + swap_parts(s.with_re)) : subtract_add(s.with_re, swap_parts(s.with_im));
  };
  const V crossed = swap_parts(beside.with_im);
  put(c, own(first)), put(c + 1 + ldc, own(second));
  put(c + (lower ? 1 : ldc),
      Conjugate ? V(beside.with_re + conj_parts(crossed)) : subtract_add(beside.with_re, crossed));
}

// C := ending(C, X Y') in one column or two, m x n being all of C.
template<bool Conjugate, adding How, int Columns, class T, class Ending>
inline QOR_INLINE void small_columns(elements_of which, int64_t m, int64_t j, int64_t k, const T* x, const T* y, T* c,
    int64_t ldc, const Ending& ending) {
  constexpr int L = lanes_per_register<T>,
                most = L == 4 && How != adding::straight ? 1 : 2;  // as many sums as there are registers
  int64_t i = rows_of_column(which, m, j).begin / L * L;
  int64_t end = rows_of_column(which, m, j + Columns - 1).end;
  if constexpr (L == 1 && Columns == 2)
    if (which != elements_of::rectangle &&
        (Conjugate || m < 10)) {  // in loops that aren't written out, it only repays if it halves
      small_square<Conjugate>(which, k, x + j, y + j, c + j * (ldc + 1), ldc, ending);
      which == elements_of::lower ? i += 2 : end -= 2;
    }
  const auto tile = [&]<int Registers>() QOR_INLINE {
    const auto t = tile_of<Conjugate, How, Columns, Registers>(x + i, y + j, k);
#pragma GCC unroll 2
    for (int q = 0; q < Columns; ++q) {
      const some_rows rows = rows_of_column(which, m, j + q);
#pragma GCC unroll 2
      for (int r = 0; r < Registers; ++r) {
        const int64_t row = i + r * L;
        end_lanes<L>(c + row + (j + q) * ldc, t.sum[q][r], rows.begin - row, rows.end - row, ending);
      }
    }
    i += Registers * L;
  };
  if constexpr (most == 2) {
    while (i + L < end) tile.template operator()<2>();
    if (i < end) tile.template operator()<1>();
  } else
    while (i < end) tile.template operator()<1>();
}

// C := ending(C, X Y'), m x n. An order of at most Order that the compiler knows is
// written out, and nothing is left to decide.
template<bool Conjugate, adding How, int Order = 0, class T, class Ending>
inline QOR_INLINE void small_product(elements_of which, int64_t m, int64_t n, int64_t k, const T* x, const T* y, T* c,
    int64_t ldc, const Ending& ending) {
  const auto from = [&](int64_t j) QOR_INLINE {
    if (j + 2 <= n) small_columns<Conjugate, How, 2>(which, m, j, k, x, y, c, ldc, ending);
    else if (j < n) small_columns<Conjugate, How, 1>(which, m, j, k, x, y, c, ldc, ending);
  };
  if constexpr (Order > 0)
    [&]<int... J>(std::integer_sequence<int, J...>)
        QOR_INLINE { (from(2 * J), ...); }(std::make_integer_sequence<int, (Order + 1) / 2>());
  else
    for (int64_t j = 0; j < n; j += 2) from(j);
}

// The same for W = X Y' where C takes W, or W' if `turned`: upper triangles do, so that the last row is whole.
template<bool Conjugate, int Order = 0, class T, class Ending>
inline QOR_INLINE void small_part_of(bool turned, elements_of which, int64_t m, int64_t n, int64_t k, const T* x,
    const T* y, T* c, int64_t ldc, const Ending& ending) {
  const int64_t rows = turned ? n : m, columns = turned ? m : n, odd = in_pairs<T> ? rows % 2 : 0;
  small_product<Conjugate, adding::straight, Order>(
      which, turned ? m : m - odd, turned ? n - odd : n, k, turned ? y : x, turned ? x : y, c, ldc, ending);
  if constexpr (in_pairs<T>) {
    if (!odd) return;
    using V = register_of<T>;
    constexpr int64_t most = small_operand<T>::most;
    alignas(16) T row[2 * most], last[most];
    const int64_t i = rows - 1, depth = round_up(k, depth_step);
    for (int64_t l = 0; l < depth; ++l) row[2 * l] = l < k ? conj_if<Conjugate>(x[i + l * most]) : T{};
    for_each_strip<T>(columns, 0, 0, [&](const column_strip& s) {
      const int readable = is_complex<T> ? s.width : int(most);  // known, it saves doubles a decision a load
      const detail::sums_in_c<T> to{s, false, last + s.first, 1};
      detail::odd_rows(1, depth, row, detail::columns_by_register<T>{to, y + s.first, most, readable});
    });
    for (int64_t j = 0; j < columns; ++j) {
      const int64_t row_of_c = turned ? j : i, column = turned ? i : j;
      T* const to = c + row_of_c + column * ldc;
      const V sum = load_one(last + j);
      store_one(to, ending(load_one(to), Conjugate && !turned ? V(conj_parts(sum) + V{}) : sum));
    }
  }
}

}  // namespace qor::blas
