// What each element of a product must be, to the last bit: the roads a product can take and the order in
// which each adds, written out one element at a time.
#pragma once
#include "blas/gemm/gemm.h"
#include "numeric/options.h"
#include "support/naive_sum.h"

namespace qor::test {
using namespace blas;

// One problem with its operands. The leading dimensions exceed the extents by 3, 1 and 2, so that
// mixing them up, or writing into the gaps, can be noticed.
template<class T> struct product {
  char ta, tb;
  int64_t m, n, k;
  T alpha, beta;
  std::vector<T> a, b, c;
  int64_t lda, ldb, ldc;

  product(inputs& in, char ta, char tb, int64_t m, int64_t n, int64_t k, T alpha, T beta)
      : ta(ta),
        tb(tb),
        m(m),
        n(n),
        k(k),
        alpha(alpha),
        beta(beta),
        lda((plain(ta) ? m : k) + 3),
        ldb((plain(tb) ? k : n) + 1),
        ldc(m + 2) {
    // Filled in the body because the vectors are declared before the leading dimensions and would
    // be initialized ahead of them.
    a = in.vector<T>(lda * (plain(ta) ? k : m)), b = in.vector<T>(ldb * (plain(tb) ? n : k)), c = in.vector<T>(ldc * n);
  }
  static bool plain(char t) { return same_letter(t, 'N'); }
  static bool conjugates(char t) { return is_complex<T> && transposition_of(t) == transposition::conjugated; }
  // Element (i, l) of A after its transposition, so the formulas below need not look at the
  // letters to find a factor.
  T op_a(int64_t i, int64_t l) const {
    return plain(ta) ? a[i + l * lda] : conjugates(ta) ? conj(a[l + i * lda]) : a[l + i * lda];
  }
  T op_b(int64_t l, int64_t j) const {
    return plain(tb) ? b[l + j * ldb] : conjugates(tb) ? conj(b[j + l * ldb]) : b[j + l * ldb];
  }
};

// Tells the four types apart by size: a complex value of 8 bytes is c, a larger one z, and a real
// value of 4 bytes s, otherwise d.
template<class T>
inline constexpr int letter_of = is_complex<T>    ? sizeof(T) == 8 ? 'c' : 'z'
                                 : sizeof(T) == 4 ? 's'
                                                  : 'd';

// No extent above ten, beta = 1.
template<class T> T small_element(const product<T>& p, int64_t i, int64_t j) {
  const T old = p.c[i + j * p.ldc];
  const auto term = [&](int64_t l) { return p.op_a(i, l) * p.op_b(l, j); };
  if (is_zero(p.alpha)) return old;
  // With alpha one the terms join the old value directly. Otherwise they are summed first and
  // scaled at the end, which rounds differently.
  if (is_one(p.alpha)) return naive_sum(sum_order{}, p.k, term, old);
  // A single step multiplies alpha into B instead of scaling the finished term.
  if (p.k == 1) return old + p.op_a(i, 0) * (p.alpha * p.op_b(0, j));
  const bool by_twos = p.k == 4 && !p.plain(p.ta) && j == p.n - 1 && p.n % 2 == 1;
  // Rows beyond the last full group add their first four terms in pairs. For m = 7 these are rows
  // 4 to 6, or just row 6 when by_twos holds.
  const bool in_pairs = letter_of<T> == 's' && p.k >= 4 && i >= (by_twos ? p.m / 2 * 2 : p.m / 4 * 4) &&
                        !(p.plain(p.ta) && !p.plain(p.tb));
  T sum = in_pairs ? (term(0) + term(1)) + (term(2) + term(3)) : term(0);
  for (int64_t l = in_pairs ? 4 : 1; l < p.k; ++l) sum = sum + term(l);
  return old + sum * p.alpha;
}

// One extent below a tile; C is scaled already.
template<class T> T unpacked_element(const product<T>& p, int64_t i, int64_t j, T old) {
  constexpr char t = letter_of<T>;
  // Two roads: an update adds term after term to C with alpha already in B, while the other road
  // forms the whole sum first and scales it once.
  const bool update = p.plain(p.ta) || (is_complex<T> && !p.conjugates(p.ta) && p.conjugates(p.tb));
  if (update) {
    const auto term = [&](int64_t l) { return p.op_a(i, l) * (p.alpha * p.op_b(l, j)); };
    int64_t l = 0;
    if (t == 'z' && p.plain(p.ta))
      for (; l + 8 <= p.k; l += 8)
        old = ((((old + term(l)) + term(l + 1)) + term(l + 2)) + term(l + 3)) +
              (((term(l + 4) + term(l + 5)) + term(l + 6)) + term(l + 7));
    for (; l < p.k; ++l) old = old + term(l);
    return old;
  }
  const auto term = [&](int64_t l) { return p.op_a(i, l) * p.op_b(l, j); };
  const bool last_row = i == p.m - 1 && p.m % 2 == 1, last_column = j == p.n - 1 && p.n % 2 == 1,
             in_four = i < p.m / 4 * 4;
  using enum join;
  T sum{};
  if (!is_complex<T> && !p.plain(p.tb)) {
    // Real types with B transposed take the steps in fours. Single precision adds them in pairs,
    // double runs through them forwards in an odd last column and backwards elsewhere.
    const auto four = [&](int64_t g) {
      const T x[4] = {term(4 * g), term(4 * g + 1), term(4 * g + 2), term(4 * g + 3)};
      return t == 's'      ? (x[0] + x[1]) + (x[2] + x[3])
             : last_column ? ((x[0] + x[1]) + x[2]) + x[3]
                           : ((x[3] + x[2]) + x[1]) + x[0];
    };
    sum = naive_sum(t == 'd' && last_column ? sum_order{2, 2, 8, pairs, halves, leftover::second_round} : sum_order{},
        p.k / 4, four, T{});
    // The up to three steps that fill no group of four follow one at a time.
    for (int64_t l = p.k / 4 * 4; l < p.k; ++l) sum = sum + term(l);
  } else {
    // The order of the sum depends on whether the element lies in an odd last row or column, and
    // for real types also on whether the column is even and the row belongs to a full four.
    const sum_order order =
        t == 'c'       ? last_row ? sum_order{2, 1, 8, pairs, halves, leftover::second_round} : sum_order{2, 1, 4}
              : t == 'z' ? last_row && !p.conjugates(p.ta) ? sum_order{4, 1, 4, pairs, in_order} : sum_order{}
              : t == 'd' ? !last_column ? j % 2 == 0 ? sum_order{2, 2, 8} : sum_order{2, 1, 8}
                           : in_four ? sum_order{2, 1, 2}
                                        : sum_order{2, 4, 8}
              : !last_column ? j % 2 == 0 ? sum_order{4, 2, 8} : sum_order{4, 1, 8}
              : in_four ? sum_order{4, 1, 4}
                       : sum_order{4, 2, 8};
    sum = naive_sum(order, p.k, term, T{});
  }
  return old + p.alpha * sum;                                    // old * 1 changes no finite value
}

// By blocks: every depth block is a sum of its own that joins C.
template<class T> struct block_shape {
  int64_t depth;
  bool padded;
};   // padded: B comes packed
template<class T> T blocked_element(const product<T>& p, int64_t i, int64_t j, T old, block_shape<T> shape) {
  constexpr char t = letter_of<T>;
  const int64_t mr = t == 's' ? 4 : t == 'z' ? 1 : 2;
  const int rows_left = p.m % mr;
  // Rows and columns that fill no whole tile are summed differently. In single precision 45 rows
  // leave row 44, and 37 columns leave column 36. For z the tile has one row, so bottom never
  // holds.
  const bool bottom = i >= p.m - rows_left, narrow = j >= p.n / 4 * 4;
  for (int64_t l0 = 0; l0 < p.k; l0 += shape.depth) {
    // Padding rounds the steps up to a multiple of four, 22 to 24, and a and b deliver zeros for
    // the added ones.
    const int64_t steps = std::min(shape.depth, p.k - l0), depth = shape.padded ? (steps + 3) / 4 * 4 : steps;
    const auto a = [&](int64_t l) { return l < steps ? p.alpha * p.op_a(i, l0 + l) : T{}; };
    const auto b = [&](int64_t l) { return l < steps ? p.op_b(l0 + l, j) : T{}; };
    T sum{};
    if constexpr (is_complex<T>) {
      using R = real_of<T>;
      if (!bottom) {
        // Full tiles keep the four kinds of partial product in separate sums and combine them once
        // at the end, so the subtraction is rounded a single time.
        R part[4] = {};
        for (int64_t l = 0; l < depth; ++l) {
          const T x = a(l), y = b(l);
          part[0] += x.re * y.re, part[1] += x.im * y.im, part[2] += x.im * y.re, part[3] += x.re * y.im;
        }
        sum = {part[0] - part[1], part[2] + part[3]};
      } else {
        T part[4] = {};
        // In the narrow columns four sums take turns. Of 22 unpadded steps 20 go this way, and the
        // last 2 are added to the combined sum.
        const int64_t fours = narrow ? depth / 4 * 4 : 0;
        const auto step = [&](T s, int64_t l) {
          const T x = a(l), y = b(l);
          return T{(s.re + x.re * y.re) - x.im * y.im, (s.im + x.re * y.im) + x.im * y.re};
        };
        for (int64_t l = 0; l < fours; ++l) part[l % 4] = step(part[l % 4], l);
        sum = fours > 0 ? (part[0] + part[2]) + (part[1] + part[3]) : T{};
        for (int64_t l = fours; l < depth; ++l) sum = step(sum, l);
      }
    } else {
      const int r = i - (p.m - rows_left);
      const sum_order order = !bottom                   ? sum_order{}
                              : t == 'd'                ? narrow ? sum_order{2, 4, 8} : sum_order{2, 1, 2}
                                             : !narrow ? sum_order{4, 1, 4}
                              : rows_left < 3 && r == 0 ? sum_order{4, 2, 8}
                                                        : sum_order{4, 1, 8};
      sum = naive_sum(order, depth, [&](int64_t l) { return a(l) * b(l); }, T{});
    }
    // Each block joins C before the next begins, so the depth itself affects the last bits.
    old = sum + old;
  }
  return old;
}

// The whole product, by the road that its sizes lead to.
template<class T> std::vector<T> expected(const product<T>& p) {
  constexpr char t = letter_of<T>;
  std::vector<T> c = p.c;
  const int64_t least = is_complex<T> ? 3 : 1, mr = t == 's' ? 4 : t == 'z' ? 1 : 2, nr = is_complex<T> ? 4 : 8;
  // The road for small products needs beta one, which is why the loop below can take it before any
  // scaling.
  const bool small = p.m <= 10 && p.n <= 10 && p.k >= 1 && p.k <= 10 && p.m >= least && p.n >= least && is_one(p.beta);
  const bool unpacked = p.m < mr || p.n < nr || p.k < 4 || p.m < (is_complex<T> ? 2 : 4);
  const int64_t rounded = (p.k + 3) / 4 * 4;
  // Must agree with the depths that get_blks_size chooses. For real types k = 259 gives (129 + 3)
  // / 4 * 4 = 132.
  const int64_t depth = p.k < 256                ? std::max<int64_t>(rounded, 128)
                        : is_complex<T>          ? p.k <= 1024 ? 128 : 256
                        : p.k > 256 && p.k < 512 ? (p.k / 2 + 3) / 4 * 4
                                                 : 256;
  const int64_t columns = std::min<int64_t>((p.n + 7) / 8 * 8, 5000);
  // Single precision leaves B unpacked while a block of it fits in 512 KB: 256 steps by 512
  // columns just fit, and one column more is packed.
  const bool in_place = t == 's' && std::min(depth, p.k) * std::min(columns, p.n) * 4 <= 512 * 1024;
  for (int64_t j = 0; j < p.n; ++j)
    for (int64_t i = 0; i < p.m; ++i) {
      T& x = c[i + j * p.ldc];
      if (small) {
        x = small_element(p, i, j);
        continue;
      }
      if (!is_one(p.beta)) x = is_zero(p.beta) ? T{} : x * p.beta;
      // With alpha zero the scaled C is the result, and neither A nor B is read.
      if (is_zero(p.alpha)) continue;
      x = unpacked ? unpacked_element(p, i, j, x) : blocked_element(p, i, j, x, block_shape<T>{depth, !in_place});
    }
  return c;
}

}  // namespace qor::test
