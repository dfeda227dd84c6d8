// Parts of op(A) op(B)' so small that calls and copies would take longer than the products. The rows of both operands are
// laid side by side once; then sums of some rows with two others at a time fill the registers and go straight into C.
// Every sum is that of a general product.
#pragma once
#include "blas/gemm/block_product.h"
#include "blas/gemm/small.h"
#include "triangle_tools.h"

namespace qor {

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
    for_each_register(plain, n, k, x, ldx, [&](int64_t to, const V& v) __attribute__((always_inline)) {
      V changed = change(v);
      asm("" : "+x"(changed));                                 // or the compiler calls a library routine, which takes longer
      store(at + to, changed);
    });
    finish(n, k);
  }
  void lay_out(bool plain, int64_t n, int64_t k, const T* x, int64_t ldx, const T& alpha, small_operand& scaled) {
    const factor<T> by(alpha);
    for_each_register(plain, n, k, x, ldx, [&, by](int64_t to, const V& v) __attribute__((always_inline)) { store(at + to, v), store(scaled.at + to, by * v); });
    finish(n, k);
  }

 private:
  alignas(16) T at[most * most];

  void finish(int64_t n, int64_t k) {                            // an odd row goes on to a whole step of the depth
    if (std::is_same_v<T, cfloat> && n % 2 == 1)
      for (; k % depth_step != 0; ++k) clear(n, at + k * most);
  }
  // put(place in `at`, register of rows); where rows are missing, zeros or the last one again.
  template<class Put> void for_each_register(bool plain, int64_t n, int64_t k, const T* x, int64_t ldx, const Put& put) const {
    if (plain)
      for (int64_t l = 0; l < k; ++l)
        for (int64_t i = 0; i < n; i += L) put(i + l * most, i + L <= n ? load<V>(x + i + l * ldx) : load_up_to(x + i + l * ldx, n - i));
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

// Sums of the first rows of X with the first two of Y, as far as they exist: what lies beyond may be slow to compute with.
// Complex numbers are added straight, their parts apart; with Conjugate, Y's are conjugated. Real ones are added straight, or
// by depth modulo the lanes of a register, perhaps after the first product by itself.
enum class adding { straight, by_lanes, first_apart };
template<class T> struct small_tile {
  using V = register_of<T>;
  static constexpr int L = lanes_per_register<T>, registers = std::is_same_v<T, float> ? 1 : 2, rows = L * registers;
  V sum[2][registers];
};
template<bool Conjugate, class T>
inline __attribute__((always_inline)) small_tile<T> tile_of(const T* x, const T* y, int64_t m, int64_t n, int64_t k, adding how) {
  using tile = small_tile<T>;
  using V = register_of<T>;
  constexpr int L = tile::L, registers = tile::registers;
  const int64_t down = m > L ? L : 0, right = n > 1, ld = small_operand<T>::most;
  tile to;
  // Four steps at a time: of shorter loops the processor decodes some anew each time.
  int64_t l = 0;
  if constexpr (is_complex<T>) {
    using R = real_of<T>;
    detail::tile_sums<V> s;
    const auto step = [&]() __attribute__((always_inline)) {
      const R *const p = reinterpret_cast<const R*>(y), *const q = reinterpret_cast<const R*>(y + right);
      const V &a = *reinterpret_cast<const V*>(x), &b = *reinterpret_cast<const V*>(x + down);
      if constexpr (sizeof(R) == 8) detail::tile_step(a, b, p, p + 1, q, q + 1, s);
      else detail::tile_step_unspread(a, b, p, p + 1, q, q + 1, s);
      x += ld, y += ld;
    };
    for (; l + 4 <= k; l += 4) step(), step(), step(), step();
    for (; l < k; ++l) step();
    const auto joined = [](const V& with_re, const V& with_im) {
      const V crossed = swap_parts(with_im);
      return Conjugate ? V(with_re + conj_parts(crossed)) : subtract_add(with_re, crossed);
    };
    to.sum[0][0] = joined(s.s0, s.s1), to.sum[0][1] = joined(s.t0, s.t1);
    to.sum[1][0] = joined(s.s2, s.s3), to.sum[1][1] = joined(s.t2, s.t3);
  } else {
    V first[2][registers] = {}, lanes[L][2][registers] = {};
    const auto step = [&](V (&sum)[2][registers]) __attribute__((always_inline)) {
#pragma GCC unroll 4
      for (int c = 0; c < 2 * registers; ++c) sum[c / registers][c % registers] += load<V>(x + c % registers * down) * broadcast(y[c / registers * right]);
      x += ld, y += ld;
    };
    if (how == adding::first_apart) step(first), ++l;
    for (; l + 4 <= k && how != adding::straight; l += 4) step(lanes[0]), step(lanes[1]), step(lanes[2 % L]), step(lanes[3 % L]);
    if (L == 2 && l + 2 <= k && how != adding::straight) step(lanes[0]), step(lanes[1]), l += 2;
#pragma GCC unroll 4
    for (int c = 0; c < 2 * registers; ++c) {
      const auto part = [&](int lane) { return lanes[lane][c / registers][c % registers]; };
      to.sum[c / registers][c % registers] = first[c / registers][c % registers] + (L == 4 ? (part(0) + part(2 % L)) + (part(1) + part(3 % L)) : part(0) + part(1));
    }
    for (; l < k; ++l) step(to.sum);
  }
  return to;
}

// beta C + sum, conjugated if it `turns`.
template<class T> struct small_ending {
  using V = register_of<T>;
  factor<T> beta;
  bool overwrites, keeps, turns;
  small_ending(const T& beta, bool keeps, bool turns) : beta(beta), overwrites(is_zero(beta)), keeps(keeps), turns(turns) {}
  V operator()(const V& c, const V& sum) const { return (overwrites ? V{} : keeps ? c : beta * c) + (turns ? conj_parts(sum) : sum); }
};

// Which elements of C: all, or those of a triangle.
enum class elements_of { rectangle, upper, lower };
inline elements_of elements_in(triangle half) { return half == triangle::upper ? elements_of::upper : elements_of::lower; }
struct row_range { int64_t from, to; };
inline row_range rows_of_column(elements_of which, int64_t m, int64_t j) {
  return {which == elements_of::lower ? j : 0, which == elements_of::upper ? std::min(j + 1, m) : m};
}

// Whether a general product m x n has the sums below: it takes other roads where it has few rows, or adds little to C.
template<class T> bool adds_by_blocks(int64_t m, int64_t n, int64_t k, const T& beta) {
  return m >= precision<T>.m_min && n >= precision<T>.nr && (!is_one(beta) || std::max({m, n, k}) > small_limit);
}

// C := ending(C, X Y'), m x n.
template<bool Conjugate, class T, class Ending>
void small_product(elements_of which, int64_t m, int64_t n, int64_t k, const T* x, const T* y, T* c, int64_t ldc, adding how, const Ending& ending) {
  constexpr int L = lanes_per_register<T>;
  using tile = small_tile<T>;
  using V = register_of<T>;
  for (int64_t j = 0; j < n; j += 2)
    for (int64_t i = rows_of_column(which, m, j).from / L * L, end = rows_of_column(which, m, j + 1).to; i < end; i += tile::rows) {
      const tile t = tile_of<Conjugate>(x + i, y + j, m - i, n - j, k, how);
#pragma GCC unroll 2
      for (int q = 0; q < 2; ++q) {
        if (j + q == n) break;
        const row_range range = rows_of_column(which, m, j + q);
#pragma GCC unroll 2
        for (int r = 0; r < tile::registers; ++r) {
          const int64_t row = i + r * L;
          T* const at = c + row + (j + q) * ldc;
          const V sum = t.sum[q][r];
          if (row >= range.from && row + L <= range.to) store(at, ending(load<V>(at), sum));
          else if constexpr (L > 1)
#pragma GCC unroll 4
            for (int lane = 0; lane < L; ++lane)
              if (row + lane >= range.from && row + lane < range.to) {
                V one{};
                set_lane<T, L>(one, 0, qor::lane<T, L>(sum, lane));
                store_one(at + lane, ending(load_one(at + lane), one));
              }
        }
      }
    }
}

// The same for W = X Y' where C takes W, or W' if `turned`. Single complex rows of W go in pairs: the last of an odd number
// adds in an order of its own.
template<bool Conjugate, class T, class Ending>
void small_part_of(bool turned, elements_of which, int64_t m, int64_t n, int64_t k, const T* x, const T* y, T* c, int64_t ldc, const Ending& ending) {
  using V = register_of<T>;
  const int64_t rows = turned ? n : m, columns = turned ? m : n, odd = std::is_same_v<T, cfloat> ? rows % 2 : 0;
  small_product<Conjugate>(which, turned ? m : m - odd, turned ? n - odd : n, k, turned ? y : x, turned ? x : y, c, ldc, adding::straight, ending);
  if constexpr (std::is_same_v<T, cfloat>) {
    if (!odd) return;
    constexpr int64_t most = small_operand<T>::most;
    alignas(16) cfloat row[2 * most], last[most];
    const int64_t i = rows - 1, depth = round_up(k, depth_step);
    for (int64_t l = 0; l < depth; ++l) row[2 * l] = l < k ? conj_if<Conjugate>(x[i + l * most]) : cfloat{};
    for_each_strip<cfloat>(columns, 0, 0, [&](const column_strip& s) {
      const detail::sums_in_c<cfloat> to{s, false, last + s.first, 1};
      detail::odd_rows(1, depth, row, detail::columns_by_register<cfloat>{to, y + s.first, most, s.width});
    });
    for (int64_t j = 0; j < columns; ++j) {
      const int64_t row_of_c = turned ? j : i, column = turned ? i : j;
      if ((which == elements_of::lower && row_of_c < column) || (which == elements_of::upper && row_of_c > column)) continue;
      cfloat* const to = c + row_of_c + column * ldc;
      const V sum = load_one(last + j);
      store_one(to, ending(load_one(to), Conjugate && !turned ? conj_parts(sum) : sum));
    }
  }
}

}  // namespace qor
