// Blocks as entries of sparse products: what the walks of row_products.h and symmetric_products.h multiply.
//
// A product runs along the lines in which C's block is stored: a line of C is a sum of lines of one operand, each times
// a single value of the other one. For blocks by columns these are the columns of A and the values of B, for blocks by
// rows the rows of B and the values of A. An operand that is stored across its lines is gathered.
#pragma once
#include "numeric/sparse_rows.h"
#include "numeric/block_lines.h"
#include "numeric/ordered_sum.h"
#include "symmetric_products.h"

namespace qor::sparse {

// Values of a block that multiply lines: value k for line i of C.
template<class T, bool AlongLines> struct multipliers {
  const T* at;
  int64_t size;
  const T& operator()(int64_t i, int64_t k) const { return at[AlongLines ? i * size + k : k * size + i]; }
  bool aligned() const { return lead_of(at) == 0; }  // on 16 bytes
};

// c := c + (values) (lines), or 0 + ... for a new block, of any size from 4 on; c and `lines` are given line by line,
// or the latter across (Apart). Lines are columns of the blocks, or rows.
template<class T, bool AlongLines, bool Apart, bool Columns> struct long_block_product {
  static constexpr int L = lanes_per_register<T>, most_rows = is_complex<T> ? 2 : 4;
  // Terms are added in turn, but for single complex ones: even and odd terms go apart there, from where an operand that
  // lies along the sum stands on 16 bytes. Complex elements of the last column of an odd size, which no other column
  // goes with (Alone), have orders of their own.
  static constexpr sum_order order_of(bool alone) {
    if (std::is_same_v<T, cfloat>)
      return {.lanes = 2,
          .block = alone ? 8 : 4,
          .rest = alone ? leftover::second_round : leftover::one_by_one,
          .peel = AlongLines};
    if (std::is_same_v<T, cdouble> && AlongLines && Apart && alone) return {1, 4, 4, join::in_order};
    return {};
  }

  int64_t n;
  multipliers<T, AlongLines> value;
  const T* lines;
  T* c;
  bool is_new;

  // The terms of Rows lines of C, which share those that they are made of.
  template<int Rows, int Step, int W, bool Alone> struct terms {
    const long_block_product& of;
    int64_t i, j;
    abreast<neighbours<T, W>, Rows> one(int64_t k) const {
      const auto line = neighbours<T, W>::each([&](int q) {
        const int64_t column = j + q * L;
        return Apart ? load_apart(of.lines + column * of.n + k, of.n, L)
                     : load<register_of<T>>(of.lines + k * of.n + column);
      });
      abreast<neighbours<T, W>, Rows> all;
#pragma GCC unroll 4
      for (int r = 0; r < Rows; ++r) all.each[r] = of.value(i + r * Step, k) * line;
      return all;
    }
    int64_t terms_to_alignment() const {
      return lead_of(
          Alone && Apart && !Columns ? of.lines + (of.n - 1) * of.n : of.value.at + (i + (Rows - 1) * Step) * of.n);
    }
  };

  template<int Rows, int Step, int W, bool Alone = (Columns ? Rows : W) == 1>
  QOR_INLINE void tile(int64_t i, int64_t j, int64_t kept) const {
    using strip = neighbours<T, W>;
    const auto sum = ordered_sum<order_of(Alone), abreast<strip, Rows>>(n, terms<Rows, Step, W, Alone>{*this, i, j});
#pragma GCC unroll 4
    for (int r = 0; r < Rows; ++r) {
      T* const to = c + (i + r * Step) * n + j;
      const strip whole = (is_new ? strip{} : strip::load_from(to)) + sum.each[r];
      if (kept == W) whole.store_to(to);
      else {  // the others were there before
        T values[W];
        whole.store_to(values);
        std::copy(values + W - kept, values + W, to + W - kept);
      }
    }
  }
  // Flat: in a file of this size the compiler would call even the additions.
  template<int Rows, int Step = 1> __attribute__((flatten)) void rows(int64_t i) const {
    int64_t j = 0;
    for (; j + 2 * L <= n; j += 2 * L) tile<Rows, Step, 2 * L>(i, j, 2 * L);
    for (; j + L <= n; j += L) tile<Rows, Step, L>(i, j, L);
    if (j < n) tile<Rows, Step, L, !Columns || Rows == 1>(i, n - L, n - j);
  }
  __attribute__((noinline)) void form() const {
    int64_t i = 0;
    if constexpr (std::is_same_v<T, cfloat> && AlongLines &&
                  !Columns)  // of an odd size only every other row stands alike
      if (n % 2 == 1)
        for (; i < n; ++i)
          if (i % 4 < 2) i + 2 < n ? rows<2, 2>(i) : rows<1>(i);
    for (; i + most_rows <= n; i += most_rows) rows<most_rows>(i);
    if constexpr (most_rows > 2)
      if (i + 2 <= n) rows<2>(i), i += 2;
    if (i < n) rows<1>(i);
  }
};

// Size: of a side, if it is compiled on its own; 0: `size` tells.
template<class T, int Size, bool AByColumns, bool BByColumns, bool CByColumns> struct block_entries {
  static constexpr bool a_has_lines = CByColumns, apart = CByColumns ? !AByColumns : BByColumns,
                        values_along_lines = CByColumns ? BByColumns : !AByColumns;
  using line = typename short_line<T, std::max(Size, 1)>::type;
  using values = multipliers<T, values_along_lines>;
  int64_t size;

  struct lines_kept {
    line at[std::max(Size, 1)];
    const line& operator()(int k) const { return at[k]; }
  };
  struct values_kept {
    factor<T> at[std::max(Size, 1)][std::max(Size, 1)];
    bool on_16_bytes;
    const factor<T>& operator()(int i, int k) const { return at[i][k]; }
    bool aligned() const { return on_16_bytes; }
  };

  static lines_kept load_lines(const T* block) {
    lines_kept kept;
#pragma GCC unroll 8
    for (int k = 0; k < Size; ++k)
      kept.at[k] = short_line<T, Size>::template load_from<apart>(block + (apart ? k : k * Size), Size);
    return kept;
  }

  // What A's block gives while it meets a row of B.
  auto left(const T* a, int64_t i) const {
    const T* const block = a + i * size * size;
    if constexpr (Size == 0) return block;
    else if constexpr (a_has_lines) return load_lines(block);
    else {
      values_kept kept;
      kept.on_16_bytes = values{block, Size}.aligned();
#pragma GCC unroll 4
      for (int r = 0; r < Size; ++r)
#pragma GCC unroll 4
        for (int k = 0; k < Size; ++k) kept.at[r][k] = factor<T>(values{block, Size}(r, k));
      return kept;
    }
  }

  void set_product(T* c, int64_t k, const auto& a, const T* b, int64_t j) const { store_product<true>(c, k, a, b, j); }
  void add_product(T* c, int64_t k, const auto& a, const T* b, int64_t j) const { store_product<false>(c, k, a, b, j); }

  template<bool New> void store_product(T* c, int64_t place, const auto& a, const T* b, int64_t j) const {
    c += place * size * size, b += j * size * size;
    if constexpr (Size == 0) {
      const T *const with_values = a_has_lines ? b : a, *const with_lines = a_has_lines ? a : b;
      by_size<5, 6, 7>(is_complex<T> ? 0 : size, [&](auto known) {
        if constexpr (known > 0 && !is_complex<T>)  // where C lies by columns, its operands change places
          block_entries<T, known, !values_along_lines, apart, false>::template form_block<New>(
              c, with_values, with_lines);
        else
          long_block_product<T, values_along_lines, apart, CByColumns>{size, {with_values, size}, with_lines, c, New}
              .form();
      });
    } else if constexpr (a_has_lines) add_lines<New>(c, values{b, Size}, a);
    else add_lines<New>(c, a, load_lines(b));
  }
  // For sizes that are too large to be compiled into each walk.
  template<bool New>
  __attribute__((noinline, flatten)) static void form_block(T* c, const T* with_values, const T* with_lines) {
    add_lines<New>(c, values{with_values, Size}, load_lines(with_lines));
  }
  template<bool New> static void add_lines(T* c, const auto& value, const lines_kept& lines) {
    using in_memory = short_line<T, Size>;
    const bool in_rounds = Size == 4 && std::is_same_v<T, cfloat> && (!values_along_lines || value.aligned());
#pragma GCC unroll 8
    for (int i = 0; i < Size; ++i) {
      line sum = value(i, 0) * lines(0);
      if (in_rounds)  // as in long_block_product
        sum = (sum + value(i, 2) * lines(2)) + (value(i, 1) * lines(1) + value(i, 3) * lines(3));
      else
#pragma GCC unroll 8
        for (int k = 1; k < Size; ++k) sum = sum + value(i, k) * lines(k);
      T* const to = c + i * Size;
      if constexpr (!New) sum = in_memory::template load_from<false>(to, 1) + sum;
      else if constexpr (Size != 2 && Size != 3) sum = line{} + sum;  // no zeros with a sign
      in_memory::store_to(to, sum);
    }
  }
};

// The walks over blocks. Sizes up to 4 are compiled on their own; single values have no layout.
template<class T, bool AByColumns, bool BByColumns, bool CByColumns, int Size>
using entries_of_size =
    block_entries<T, Size, Size != 1 && AByColumns, Size != 1 && BByColumns, Size != 1 && CByColumns>;
template<class Body> inline void by_block_size(int64_t size, const Body& body) { by_size<1, 2, 3, 4>(size, body); }

// Here markers go by the columns that C gets.
template<filling What, bool AByColumns, bool BByColumns, bool CByColumns, class T, class Int>
void multiply_block_rows(int64_t start, int64_t end, Int* marker, const stored_rows<T, Int>& a,
    const stored_rows<T, Int>& b, int64_t c_shift, const Int* c_begins, T* c_values, Int* c_columns, int64_t size) {
  by_block_size(size, [&](auto known) {
    using entry = entries_of_size<T, AByColumns, BByColumns, CByColumns, known>;
    multiply_rows<What, T, Int, entry>(
        start, end, marker + c_shift, a, b, c_shift, c_begins, c_values, c_columns, size * size, {size});
  });
}

// Blocks of A B lie as those of B and C: so the second product finds their lines.
template<filling What, bool AByColumns, bool BByColumns, class T, class Int>
void triple_product_of_blocks(int64_t start, int64_t end, Int* marker, Int* between_columns, T* between_values,
    Int* passed, const stored_rows<T, Int>& a, const stored_rows<T, Int>& b, const stored_rows<T, Int>& t,
    int64_t c_base, T* c_values, Int* c_columns, const Int* c_begins, int64_t size) {
  by_block_size(size, [&](auto known) {
    using first = entries_of_size<T, AByColumns, BByColumns, BByColumns, known>;
    using second = entries_of_size<T, BByColumns, AByColumns, BByColumns, known>;
    triple_product_rows<What, T, Int, second, first>(start, end, marker, between_columns, between_values, passed, a, b,
        t, c_base, c_values, c_columns, c_begins, size * size, {size}, {size});
  });
}

// Kernels that leave a free marker at each column of A which they have visited, not only at those of C.
template<class T, class Int>
constexpr bool frees_columns_of_a =
    std::is_same_v<T, cdouble> || std::is_same_v<T, std::conditional_t<sizeof(Int) == 4, double, cfloat>>;

template<bool ByColumns, class T, class Int>
void rank_k_of_blocks(int64_t start, int64_t end, Int* marker, Int* passed, const stored_rows<T, Int>& a,
    const stored_rows<T, Int>& t, int64_t c_base, T* c_values, Int* c_columns, const Int* c_begins, int64_t size) {
  by_block_size(size, [&](auto known) {
    using entry = entries_of_size<T, ByColumns, ByColumns, ByColumns, known>;
    rank_k_rows<T, Int, entry>(
        start, end, marker, passed, a, t, c_base, c_values, c_columns, c_begins, size * size, {size});
  });
  if constexpr (frees_columns_of_a<T, Int>)
    for (int64_t r = start; r < end; ++r)
      for (int64_t p = a.begin(r); p < a.end(r); ++p) marker[a.column(p)] = -2;
}

}  // namespace qor::sparse
