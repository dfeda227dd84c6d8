// C := alpha op(A) op(A)' + beta C on the triangle of a diagonal block, whole and in a way of its own for each kind of
// matrix. What lies beside a block is a general product.
#pragma once
#include "blas/gemm/gemm.h"
#include "blas/gemm/small_operands.h"
#include "half_square.h"
#include "numeric/ordered_sum.h"
#include "trans/tile.h"
#include "triangle_tools.h"

namespace qor::blas::rank_k_update {

using namespace trans;

// Blocks on the diagonal of real and Hermitian matrices, and the slices of their sums.
template<class T>
constexpr int64_t panel_columns = std::is_same_v<T, cfloat>    ? 16
                                  : std::is_same_v<T, cdouble> ? 8
                                                               : 32;
// Each depth is a multiple of the lanes of a register, so a full slice leaves no remainder.
// Together with panel_columns it sets the size of the buffers on the stack: 32 * 72 doubles are 18
// KB.
template<class T> constexpr int64_t panel_depth = is_complex<T> ? 48 : 72;

// Hermitian updates have real alpha and beta, hence S. The struct is a view: it owns neither A nor
// C, and block() makes smaller views of the same memory.
template<class T, bool Hermitian> struct update {
  using S = std::conditional_t<Hermitian, real_of<T>, T>;
  char uplo, trans;
  int64_t n, k;
  S alpha;
  const T* a;
  int64_t lda;
  S beta;
  T* c;
  int64_t ldc;
  const T *rows = nullptr, *scaled = nullptr;          // small operands: op(A) and alpha op(A), if they are laid out

  bool plain() const { return same_letter(trans, 'N'); }
  triangle half() const { return triangle_of(uplo); }
  // Elements of a row of op(A) lie lda apart if A is plain; otherwise the row is a column of A and
  // contiguous. Nothing is conjugated here, so callers must do that themselves.
  const T* row(int64_t i) const { return plain() ? a + i : a + i * lda; }        // of op(A)
  T* at(int64_t i, int64_t j) const { return c + i + j * ldc; }
  // The update of the diagonal block that begins at p.
  update block(int64_t p, int64_t order) const {
    // The depth k stays whole; only the rows of op(A) and the corner in C move. The laid-out
    // operands have to move by the same p, or they would belong to other rows.
    update part{uplo, trans, order, k, alpha, row(p), lda, beta, at(p, p), ldc};
    if (rows) part.rows = rows + p, part.scaled = scaled + p;
    return part;
  }

  static T widen(const S& s) {
    if constexpr (Hermitian) return widened<T>(s);
    else return s;
  }
  // A rectangle beside the diagonal.
  void rectangle(int64_t i, int64_t j, int64_t m, int64_t columns, const T& scale) const {
    if constexpr (is_complex<T>)
      if (rows && adds_by_blocks(m, columns, k, scale))
        return small_part_of<Hermitian>(false, elements_of::rectangle, m, columns, k, scaled + i, rows + j, at(i, j),
            ldc, small_ending<T>(scale, is_one(scale), Hermitian && !plain()));
    // Plain matrices give op(A) op(A)' as N times T or C, the others as T or C times N. The second
    // factor begins at row j because the columns of C belong to the rows of op(A) from there on.
    const char turned = Hermitian ? 'C' : 'T', first = plain() ? 'N' : turned, second = plain() ? turned : 'N';
    gemm<T>(&first, &second, m, columns, k, widen(alpha), row(i), lda, row(j), lda, scale, at(i, j), ldc);
  }
  bool changes_nothing() const { return n <= 0 || ((is_zero(alpha) || k == 0) && is_one(beta)); }
};

// Real and Hermitian blocks: dot products of rows that were brought together, a slice of the depth at a time, which go
// into C as soon as they are complete.
template<class T> struct sliced_products {
  using V = register_of<T>;
  static constexpr int L = lanes_per_register<T>;
  elements_of which;
  int64_t k;
  const T* rows;
  int64_t ld;
  V alpha, beta;
  // Set when beta is zero: the old C then enters no result, so a NaN in it can't survive as it
  // would in 0 * NaN.
  bool overwrites;
  T* c;
  int64_t ldc;

  // The lanes of L sums, joined, in a register. Complex ones come as the products of like parts and of unlike ones.
  static V joined(const V (&s)[L], const V (&crossed)[L]) {
    // Lane r of the result is the sum of all lanes of s[r], added as (0 + 2) + (1 + 3): {1, 2, 3,
    // 4} gives 4 + 6 = 10.
    if constexpr (std::is_same_v<T, float>) {
      const V low = _mm_unpacklo_ps(s[0], s[1]) + _mm_unpackhi_ps(s[0], s[1]),
              high = _mm_unpacklo_ps(s[2], s[3]) + _mm_unpackhi_ps(s[2], s[3]);
      return _mm_movelh_ps(low, high) + _mm_movehl_ps(high, low);
    } else if constexpr (std::is_same_v<T, double>) return _mm_unpacklo_pd(s[0], s[1]) + _mm_unpackhi_pd(s[0], s[1]);
    else if constexpr (std::is_same_v<T, cdouble>)
      return conj_parts(_mm_unpacklo_pd(s[0], crossed[0])) + _mm_unpackhi_pd(s[0], crossed[0]);
    else {
      // The result is p times the conjugate of q. For p = 1 + 2i and q = 3 + 4i the like parts
      // give 3 and 8, the unlike ones 4 and 6; conj_parts turns the 4 negative, which leaves 11 +
      // 2i.
      const V low = _mm_unpacklo_ps(s[0], crossed[0]) + _mm_unpackhi_ps(s[0], crossed[0]),
              high = _mm_unpacklo_ps(s[1], crossed[1]) + _mm_unpackhi_ps(s[1], crossed[1]);
      return conj_parts(_mm_movelh_ps(low, high)) + _mm_movehl_ps(high, low);
    }
  }

  // Rows i.. times the conjugated rows j..: all dot products run side by side, each in the lanes of one register or,
  // for complex numbers, of two. A function of its own has enough registers for them.
  template<int Rows, int Columns> __attribute__((noinline)) void add(int64_t i, int64_t j) const {
    // Real types need no crossed sums and get a single zero entry as a placeholder. Complex ones
    // get one entry more than there are rows, for the lanes past the last row.
    constexpr int unlike = is_complex<T> ? Rows : 0;
    const T *const p = rows + i * ld, *const q = rows + j * ld;
    V s[Columns][Rows] = {}, crossed[Columns][unlike + 1] = {};
    const auto step = [&](int64_t l, const auto& load) QOR_INLINE {
      V columns[Columns];
#pragma GCC unroll 2
      for (int y = 0; y < Columns; ++y) columns[y] = load(q + y * ld + l);
#pragma GCC unroll 4
      for (int x = 0; x < Rows; ++x) {
        V row = load(p + x * ld + l);
        keep_in_register(row);  // or the compiler loads it again for each product
#pragma GCC unroll 2
        for (int y = 0; y < Columns; ++y) {
          s[y][x] += row * columns[y];
          if constexpr (is_complex<T>) crossed[y][x] += row * swap_parts(columns[y]);
        }
      }
    };
    const auto whole = [](const T* at) { return load<V>(at); };
    int64_t l = 0;
    // A full slice has a constant number of steps, which lets the compiler unroll the loop
    // completely. It ends with l = k, so the next loop then does nothing.
    if (k == panel_depth<T>)
#pragma GCC unroll 6
      for (; l < panel_depth<T>; l += L) step(l, whole);
    // The bound is signed: with k smaller than L it is negative and the loop is skipped.
    for (const int64_t last = k - L; l <= last; l += L) step(l, whole);
    // Only single complex numbers can have one element left, as a double complex one fills a
    // register.
    if constexpr (is_complex<T>)
      if (l < k) step(l, [](const T* at) { return load_one(at); });
    constexpr int registers = (Rows + L - 1) / L;
    V sum[Columns][registers];
#pragma GCC unroll 2
    for (int y = 0; y < Columns; ++y)
#pragma GCC unroll 4
      for (int x = 0; x < registers; ++x) {
        V some[L], others[L];
#pragma GCC unroll 4
        // The indices are capped for groups that don't fill the last register: with one row of
        // floats all four lanes repeat row 0. The surplus lanes are never stored, because `to`
        // ends at the last row.
        for (int r = 0; r < L; ++r)
          some[r] = s[y][std::min(x * L + r, Rows - 1)], others[r] = crossed[y][std::min(x * L + r, unlike)];
        sum[y][x] = joined(some, others);
      }
    // Real elements left over are added after the lanes were joined, at most three for float and
    // one for double. The index t covers columns and rows: with four rows of doubles, t = 6 is
    // column 1, row 2, thus register 1, lane 0.
    if constexpr (!is_complex<T>)
      for (; l < k; ++l)
#pragma GCC unroll 8
        for (int t = 0; t < Columns * Rows; ++t)
          sum[t / Rows][t % Rows / L][t % Rows % L] += p[t % Rows * ld + l] * q[t / Rows * ld + l];
    const auto finish = [&](bool whole) QOR_INLINE {
#pragma GCC unroll 2
      for (int y = 0; y < Columns; ++y)
#pragma GCC unroll 4
        for (int x = 0; x < registers; ++x) {
          // In a block that crosses the diagonal, lanes outside the triangle must stay as they are
          // in C. Lower, with row 0 and column 1, starts at lane 1; upper, with row 0 and column
          // 0, stops after lane 0.
          const int64_t row = i + x * L, column = j + y,
                        from = !whole && which == elements_of::lower ? column - row : 0;
          const int64_t to =
              !whole && which == elements_of::upper ? std::min<int64_t>(column + 1 - row, Rows - x * L) : Rows - x * L;
          end_lanes<L>(c + row + column * ldc, sum[y][x], from, to,
              [&](const V& old, const V& sum) { return overwrites ? V(sum * alpha) : V(old * beta + sum * alpha); });
        }
    };
    (which == elements_of::upper ? i + Rows <= j + 1 : i + 1 >= j + Columns) ? finish(true) : finish(false);
  }
};

template<class T, bool Hermitian> void update_panel(const update<T, Hermitian>& u, T* packed) {
  constexpr int64_t slice = panel_depth<T>;
  const bool upper = u.half() == triangle::upper;
  sliced_products<T> sums{
      elements_in(u.half()), 0, packed, slice, broadcast(u.alpha), broadcast(u.beta), u.beta == 0, u.c, u.ldc};
  // The sums are p conj(q), but the product wanted here is conj(p) q, its conjugate. As alpha is
  // real, changing the sign in its imaginary lanes conjugates every sum on the way into C.
  if constexpr (Hermitian)
    if (!u.plain()) sums.alpha = conj_parts(sums.alpha);  // the other factor is the conjugated one
  for (int64_t begin = 0; begin < u.k; begin += slice) {
    sums.k = std::min(slice, u.k - begin);
    // The dot products need each row contiguous. Rows of a plain A are therefore copied slice by
    // slice, while columns of A can be read where they are.
    if (u.plain()) transpose_tile(sums.k, u.n, unchanged<T>{}, u.a + begin * u.lda, u.lda, packed, slice);
    else sums.rows = u.a + begin, sums.ld = u.lda;
    for (int64_t j = 0; j < u.n; j += 2) {
      // Five real rows, upper: columns 0 and 1 take rows 0-1, columns 2 and 3 take rows 0-3,
      // column 4 takes its five rows singly. A lower half starts at row j instead and runs to the
      // end.
      const int64_t to = upper ? std::min(j + 2, u.n) : u.n;
      int64_t i = upper ? 0 : j;
      if (j + 2 <= u.n) {
        if constexpr (!is_complex<T>)
          for (; i + 4 <= to; i += 4) sums.template add<4, 2>(i, j);
        for (; i + 2 <= to; i += 2) sums.template add<2, 2>(i, j);
        if (i < to) sums.template add<1, 2>(i, j);
      } else
        for (; i < to; ++i) sums.template add<1, 1>(i, j);
    }
    // Beta belongs to the first slice only. With k = 100 and real numbers the slices are 72 and 28
    // deep; scaling again in the second would also scale the sums of the first.
    sums.beta = broadcast(real_of<T>(1)), sums.overwrites = false;
  }
}

template<class R> void add_without_memory(const update<R, false>& u) {
  if (!is_one(u.beta)) scale_triangle<false>(u.half(), u.n, u.beta, u.c, u.ldc);
  const auto x = elements(u.a, u.lda, u.plain() ? transposition::none : transposition::transposed);
  for_each_column(u.half(), u.n, [&](int64_t j, int64_t from, int64_t to) {
    add_plain_product(
        from, to, j, u.k, u.alpha, x, [&](int64_t l, int64_t column) { return x(column, l); }, u.c, u.ldc);
  });
}

template<class R> void diagonal_block(const update<R, false>& u) requires(!is_complex<R>) {
  if (u.changes_nothing()) return;
  // update_panel applies beta along with its first slice, so without any depth C would stay
  // unscaled.
  if (is_zero(u.alpha) || u.k == 0) return scale_triangle<false>(u.half(), u.n, u.beta, u.c, u.ldc);
  constexpr int64_t width = panel_columns<R>;
  R packed[width * panel_depth<R>];
  for (int64_t j = 0; j < u.n; j += width) {
    const int64_t columns = std::min(width, u.n - j), below = j + columns;
    // C isn't scaled beforehand: each block and each rectangle applies beta itself, and since they
    // don't overlap, each element is scaled once. For upper and n = 80 the rectangles are 32 by 32
    // and 64 by 16.
    if (u.half() == triangle::upper && j) u.rectangle(0, j, j, columns, u.beta);
    update_panel(u.block(j, columns), packed);
    if (u.half() == triangle::lower && below < u.n) u.rectangle(below, j, u.n - below, columns, u.beta);
  }
}

// Order 4: the first product starts each sum, then come whole registers, then the rest.
template<class R> void diagonal_four(const update<R, false>& u) {
  if (u.n != 4) return diagonal_block(u);
  if (u.changes_nothing()) return;
  if (is_zero(u.alpha) || u.k == 0) return scale_triangle<false>(u.half(), u.n, u.beta, u.c, u.ldc);
  constexpr int L = lanes_per_register<R>;
  const int64_t along = u.plain() ? u.lda : 1;
  for (int j = 0; j < 4; ++j)
    for (int i = 0; i <= j; ++i) {
      const R *const p = u.row(i), *const q = u.row(j);
      const auto product = [=](int64_t l) { return p[l * along] * q[l * along]; };
      // The first product is taken already, so whole registers are counted from k - 1: for float
      // and k = 7 product 0 comes first, then 1 to 4 together, then 5 and 6.
      const int64_t whole = (u.k - 1) / L * L;
      R sum = product(0);
      if (whole) sum += ordered_sum<sum_order{L, 1, L}, R>(whole, [=](int64_t l) { return product(l + 1); });
      for (int64_t l = whole + 1; l < u.k; ++l) sum += product(l);
      // The product is symmetric, so the sum for (i, j) also serves (j, i) in a lower half.
      R& c = u.half() == triangle::upper ? *u.at(i, j) : *u.at(j, i);
      c = u.beta == 0 ? sum * u.alpha : c * u.beta + sum * u.alpha;
    }
}

// Complex symmetric blocks: half a square by a general product's sums.
template<class T> void add_sums(const update<T, false>& u, T* tile, T* room) {
  const bool upper = u.half() == triangle::upper, plain = u.plain();
  if (u.n >= precision<T>.nr && u.k >= depth_step) half_square(plain, u.n, u.k, u.alpha, u.a, u.lda, tile, room);
  else gemm<T>(plain ? "N" : "T", plain ? "T" : "N", u.n, u.n, u.k, u.alpha, u.a, u.lda, u.a, u.lda, T{}, tile, u.n);
  // Both halves read the tile on and below its diagonal; for an upper C the indices are swapped,
  // which symmetry allows. Alpha is in the tile already, and beta must have been applied to C
  // before.
  for_each_column(u.half(), u.n, [&](int64_t j, int64_t from, int64_t to) {
    T* const column = u.at(0, j);
    for (int64_t i = from; i < to; ++i) column[i] += upper ? tile[j + i * u.n] : tile[i + j * u.n];
  });
}

template<class T> void diagonal_block(const update<T, false>& u) requires is_complex<T> {
  if (u.changes_nothing()) return;
  if (u.rows)
    return small_part_of<false>(u.half() == triangle::upper, elements_in(u.half()), u.n, u.n, u.k, u.scaled, u.rows,
        u.c, u.ldc, small_ending<T>(u.beta, is_one(u.beta) && u.plain(), false));
  if (is_zero(u.alpha)) return scale_triangle<false>(u.half(), u.n, u.beta, u.c, u.ldc);
  const int64_t width = std::is_same_v<T, cdouble> && !u.plain() ? 32 : 128, order = std::min(width, u.n);
  const int64_t room = room_for_half_square<T>(order, u.k);
  // One allocation serves both purposes: the first `room` elements are working space for
  // half_square, and the square tile follows them.
  const work_tile<T> work(room + order * order, std::is_same_v<T, cfloat> ? "CSYRK" : "ZSYRK");
  // This has to come before C is scaled, because add_without_memory applies beta itself.
  if (!work) return add_without_memory(u);
  if (!is_one(u.beta) || !u.plain()) scale_triangle<false>(u.half(), u.n, u.beta, u.c, u.ldc);
  for (int64_t j = 0; j < u.n; j += width) {
    const update<T, false> block = u.block(j, std::min(width, u.n - j));
    add_sums<T>(block, work + room, work);
    const int64_t next = j + block.n;
    if (next >= u.n) break;
    // C has been scaled as a whole, so rectangles only add, with a factor of 1. Here they lie to
    // the right of the block, or below it for a lower half.
    if (u.half() == triangle::upper) u.rectangle(j, next, block.n, u.n - next, T{1});
    else u.rectangle(next, j, u.n - next, block.n, T{1});
  }
}

template<class T> void diagonal_block(const update<T, true>& u) {
  if (u.changes_nothing()) return;
  if (!is_one(u.beta)) scale_triangle<true>(u.half(), u.n, u.beta, u.c, u.ldc);
  if (is_zero(u.alpha)) return;
  constexpr int64_t width = panel_columns<T>;
  T packed[width * panel_depth<T>];
  for (int64_t j = 0; j < u.n; j += width) {
    update<T, true> block = u.block(j, std::min(width, u.n - j));
    // Beta was applied to the whole triangle above; the block's copy would apply it a second time.
    block.beta = 1;
    if (u.rows) {
      // Conjugates the sums through the signs of alpha, as update_panel does.
      const register_of<T> alpha = broadcast(u.alpha), by = u.plain() ? alpha : conj_parts(alpha);
      small_product<true, adding::straight>(elements_in(u.half()), block.n, block.n, u.k, block.rows, block.rows,
          block.c, u.ldc, [by](const auto& c, const auto& sum) { return c + by * sum; });
    } else update_panel(block, packed);
    // The diagonal of a Hermitian matrix is real, so whatever imaginary part C or the sums left
    // there is cleared.
    for (int64_t i = 0; i < block.n; ++i) block.at(i, i)->im = 0;
    const int64_t next = j + block.n;
    if (next >= u.n) break;
    if (u.half() == triangle::upper) u.rectangle(j, next, block.n, u.n - next, T{1});
    else u.rectangle(next, j, u.n - next, block.n, T{1});
  }
}

}  // namespace qor::blas::rank_k_update
