// C += alpha op(A) B for a matrix of blocks. A block adds its direct product to its own block row; a mirrored or
// transposed one goes to the block row that its column names.
#pragma once
#include <algorithm>

#include "block_column.h"
#include "numeric/block_lines.h"

namespace qor::spblas {

// Several neighbouring columns of row-major operands; alpha goes into the entries, and every term into C.
template<class T, int W, class Missing> struct block_strip {
  int64_t size;
  dense_view<const T, W, true, (W > 1), Missing> x;
  dense_view<T, W, true, (W > 1), Missing> y;

  template<entry_use Use> auto term(const T& alpha, const T* entry, int64_t from) const {
    if constexpr (W == 1) return joining<Use>((alpha * conj_if<Use.conjugated>(*entry)) * x(from));
    else return entry_times_row<T, Use, decltype(x)>(factor<T>(alpha), entry, x, from);
  }
  // out row r += sum over k of (alpha entry(r, k)) in row k
  template<entry_use Use>
  void add(const T* a, int64_t step, int64_t along, int64_t out, int64_t in, const T& alpha) const {
    for (int64_t r = 0; r < size; ++r) {
      auto sum = y(out * size + r);
      for (int64_t k = 0; k < size; ++k) sum = sum + term<Use>(alpha, a + r * step + k * along, in * size + k);
      y.put(out * size + r, sum);
    }
  }
  template<entry_use Use = entry_use{}, sum_order = sum_order{}>
  void direct(const T* a, int64_t i, int64_t j, const T& alpha) const {
    add<Use>(a, size, 1, i, j, alpha);
  }
  template<entry_use Use = entry_use{}, sum_order = sum_order{}>
  void mirrored(const T* a, int64_t i, int64_t j, const T& alpha) const {
    add<Use>(a, 1, size, j, i, alpha);
  }
  template<entry_use Use = entry_use{}> void add_to(int64_t row, const T& alpha, const T* entry, int64_t from) const {
    y.put(row, y(row) + term<Use>(alpha, entry, from));
  }
  void add_ones(int64_t first, int64_t count, const T& alpha) const { add_rows(y, x, first, count, alpha); }
  void add_diagonal(const T* a, int64_t i, const T& alpha, auto conjugate) const {
    for (int64_t r = i * size, k = 0; k < size; ++k)
      add_to<entry_use{conjugate}>(r + k, alpha, a + k * (size + 1), r + k);
  }

  template<conjugated C, bool Skew>
  void symmetric(const T* a, int64_t i, bool lower, bool diagonal, const T& alpha) const {
    const int64_t at = i * size;
    for (int64_t r = 0; r < size; ++r) {
      for (int64_t s = lower ? 0 : r + 1; s < (lower ? r : size); ++s) {
        const T* const entry = a + r * size + s;
        add_to<entry_use{C.direct}>(at + r, alpha, entry, at + s);
        add_to<entry_use{C.mirrored, Skew}>(at + s, alpha, entry, at + r);
      }
      if (diagonal) add_to<entry_use{C.diagonal}>(at + r, alpha, a + r * (size + 1), at + r);
    }
  }
  void triangle(const T* a, int64_t i, bool lower, bool unit, auto plain, const T& alpha) const {
    const int64_t at = i * size;
    for (int64_t r = 0; r < size; ++r)
      for (int64_t s = lower ? 0 : r + unit; s < (lower ? r + !unit : size); ++s)
        plain ? add_to(at + r, alpha, a + r * size + s, at + s) : add_to(at + s, alpha, a + r * size + s, at + r);
    if (unit) add_ones(at, size, alpha);
  }
};

// Runs body(columns, single) over the dense columns, as many at a time as the layout allows.
template<int Base, class T, class Body> void over_columns(const dense_operands<T>& d, int64_t size, const Body& body) {
  if (d.columns == 1)
    for_size(size, [&](auto size) { body(block_column<T, Base, true, decltype(size)>{size, d.b, d.c}); });
  else if constexpr (Base == 0)
    by_overlapping_strips<T, widest_strip<T>>(d.columns, [&](auto width, int64_t j, int64_t missing) {
      known_if_none(missing, [&](auto missing) {
        body(block_strip<T, width, decltype(missing)>{size, {d.b + j, d.ldb, missing}, {d.c + j, d.ldc, missing}});
      });
    });
  else
    for_size(size, [&](auto size) {
      for (int64_t j = 0; j < d.columns; ++j)
        body(block_column<T, Base, false, decltype(size)>{size, d.b + j * d.ldb, d.c + j * d.ldc});
    });
}

// Short sums of all blocks of a row, N columns wide and stored by columns: its part of y stays in registers.
template<int N, term_order O, class T, class Int>
void add_row_of_short_sums(const block_rows<T, Int>& a, int64_t i, const T& alpha, const T* x, T* y) {
  T sum[N];
  std::copy_n(y + i * N, N, sum);
  a.each(i, [&](const T* block, int64_t j) {
#pragma GCC unroll 3
    for (int r = 0; r < N; ++r) sum[r] = sum[r] + alpha * short_sum<O>(block + r, N, x + j * N, N);
  });
  std::copy_n(sum, N, y + i * N);
}

template<int Base, class T, class Int>
void bsr_general(int64_t code, int64_t m, const block_rows<T, Int>& a, T alpha, const dense_operands<T>& d) {
  // One-based blocks treat every column as if it came alone.
  const auto columns = [&](const auto& body) {
    if constexpr (Base == 0) over_columns<0>(d, a.size, body);
    else
      for_size(a.size, [&](auto size) {
        for (int64_t j = 0; j < d.columns; ++j)
          body(block_column<T, 1, true, decltype(size)>{size, d.b + j * d.ldb, d.c + j * d.ldc});
      });
  };
  const auto each = [&](const auto& use) {
    for (int64_t i = 0; i < m; ++i) a.each(i, [&](const T* block, int64_t j) { use(block, i, j); });
  };
  const auto transposed = [&](auto conjugate) {
    columns([&]<class Out>(const Out& out) {
      constexpr int N = constant_size<decltype(Out::size)>;
      each([&](const T* block, int64_t i, int64_t j) {
        if constexpr (Base == 0) out.template mirrored<entry_use{conjugate}, sum_order{}>(block, i, j, alpha);
        else if constexpr (N == 2 || N == 3)
          add_short_sums<conjugate, term_order::rising>(block, out.size, N, 1, alpha, out.x + i * N, out.y + j * N);
        else out.template mirrored<entry_use{conjugate}>(block, i, j, alpha);
      });
    });
  };
  if (code != 1) return is_complex<T> && code != 0 ? transposed(std::true_type()) : transposed(std::false_type());

  columns([&]<class Out>(const Out& out) {
    constexpr int N = constant_size<decltype(Out::size)>;
    if constexpr (Base == 1 && (N == 2 || N == 3)) {
      constexpr bool falls = N == 3 && !is_complex<T> && sizeof(Int) == 4;
      for (int64_t i = 0; i < m; ++i)
        add_row_of_short_sums<N, falls ? term_order::falling : term_order::rising>(a, i, alpha, out.x, out.y);
    } else
      each([&](const T* block, int64_t i, int64_t j) {
        if constexpr (Base == 1) out.direct(block, i, j, alpha);
        else if constexpr (N >= 2 && N <= (std::is_same_v<T, cfloat> ? 3 : 4))
          add_short_sums<false, single_pairs<T>>(block, out.size, N, 1, alpha, out.x + j * N, out.y + i * N);
        else if constexpr (N == 4)  // a sum of its own, which then joins
          for (int64_t r = i * N; r < i * N + N; ++r, block += N) {
            const scaled_products<T> t{alpha, block, out.x + j * N};
            out.y[r] = out.y[r] + ((t.one(0) + t.one(2)) + (t.one(1) + t.one(3)));
          }
        else  // written out, pairs of single values would pass through memory
          out.template direct<entry_use{}, std::is_same_v<T, float> && N ? sum_order{1, 2, 2} : in_pairs<T>>(
              block, i, j, alpha);
      });
  });
}

// One for a stored diagonal; any other code adds alpha B.
template<int Base, class T, class Int>
void bsr_diagonal(int64_t code, int64_t m, const block_rows<T, Int>& a, T alpha, const dense_operands<T>& d) {
  over_columns<Base>(d, a.size, [&](const auto& out) {
    if (code == 1)
      for (int64_t i = 0; i < m; ++i)
        a.each(i, [&](const T* block, int64_t j) {
          if (i == j) out.add_diagonal(block, i, alpha, std::false_type());
        });
    else out.add_ones(0, m * a.size, alpha);
  });
}

template<int Base, conjugated C, bool Skew, class T, class Int>
void bsr_mirrored_kind(
    bool lower, bool diagonal, int64_t m, const block_rows<T, Int>& a, T alpha, const dense_operands<T>& d) {
  over_columns<Base>(d, a.size, [&](const auto& out) {
    const auto both = [&](const T* block, int64_t i, int64_t j) {
      out.template direct<entry_use{C.direct}>(block, i, j, alpha);
      out.template mirrored<entry_use{C.mirrored, Skew}>(block, i, j, alpha);
    };
    each_of_triangle(0, m, a, lower, both,
        [&](const T* block, int64_t i) { out.template symmetric<C, Skew>(block, i, lower, diagonal, alpha); });
  });
}

template<int Base, class T, class Int>
void bsr_skew(int64_t lower, int64_t m, const block_rows<T, Int>& a, T alpha, const dense_operands<T>& d) {
  bsr_mirrored_kind<Base, conjugated{}, true>(lower == 1, false, m, a, alpha, d);
}

template<int Base, class T, class Int>
void bsr_symmetric(int64_t code, int64_t lower, int64_t diagonal, int64_t m, const block_rows<T, Int>& a, T alpha,
    const dense_operands<T>& d) {
  constexpr conjugated all{is_complex<T>, is_complex<T>, is_complex<T>};
  if (code == 2) bsr_mirrored_kind<Base, all, false>(lower == 1, diagonal != 0, m, a, alpha, d);
  else bsr_mirrored_kind<Base, conjugated{}, false>(lower == 1, diagonal != 0, m, a, alpha, d);
}

// H, its transpose, and with code 2 its conjugate transpose; for zero-based blocks that is the conjugate of the matrix
// that takes both triangles from the stored one unchanged.
template<int Base, class T, class Int>
void bsr_hermitian(int64_t code, int64_t lower, int64_t diagonal, int64_t m, const block_rows<T, Int>& a, T alpha,
    const dense_operands<T>& d) {
  const auto run = [&]<conjugated C>() {
    bsr_mirrored_kind<Base, C, false>(lower == 1, diagonal != 0, m, a, alpha, d);
  };
  if (code == 0) run.template operator()<conjugated{.mirrored = true}>();
  else if (code == 1) run.template operator()<conjugated{.direct = true}>();
  else run.template operator()<conjugated{Base == 0, true, true}>();
}

// Codes other than 1: the transpose, the upper triangle, a diagonal of ones where a diagonal block is stored.
template<int Base, class T, class Int>
void bsr_triangular(int64_t code, int64_t lower, int64_t stored, int64_t m, const block_rows<T, Int>& a, T alpha,
    const dense_operands<T>& d) {
  const auto run = [&](auto plain) {
    over_columns<Base>(d, a.size, [&](const auto& out) {
      const auto off = [&](const T* block, int64_t i, int64_t j) {
        if constexpr (plain) out.direct(block, i, j, alpha);
        else out.mirrored(block, i, j, alpha);
      };
      each_of_triangle(0, m, a, lower == 1, off,
          [&](const T* block, int64_t i) { out.triangle(block, i, lower == 1, stored != 1, plain, alpha); });
    });
  };
  code == 1 ? run(std::true_type()) : run(std::false_type());
}

// Kinds that know the codes 0, 1 and 2 leave C alone with any other; the rest takes it for one of them.
constexpr bool knows_code(const kernel& k, int64_t code) {
  const bool three = k.kind == kind::symmetric || k.kind == kind::hermitian || (k.kind == kind::general && k.base == 0);
  return !three || (code >= 0 && code <= 2);
}

// One-based kinds that know a single dense column read neither their number nor a leading dimension.
constexpr bool knows_one_column(const kernel& k) {
  return k.base == 1 && (k.kind == kind::diagonal || k.kind == kind::skew || k.kind == kind::triangular);
}

template<kernel K, class T, class Int>
inline QOR_INLINE void bsr_product(
    int64_t m, const block_rows<T, Int>& a, T alpha, const dense_operands<T>& d, auto... codes) {
  if constexpr (K.kind == kind::general) bsr_general<K.base>(codes..., m, a, alpha, d);
  else if constexpr (K.kind == kind::diagonal) bsr_diagonal<K.base>(codes..., m, a, alpha, d);
  else if constexpr (K.kind == kind::skew) bsr_skew<K.base>(codes..., m, a, alpha, d);
  else if constexpr (K.kind == kind::symmetric) bsr_symmetric<K.base>(codes..., m, a, alpha, d);
  else if constexpr (K.kind == kind::hermitian) bsr_hermitian<K.base>(codes..., m, a, alpha, d);
  else bsr_triangular<K.base>(codes..., m, a, alpha, d);
}

// How many blocks stand more than `distance` block rows from the diagonal.
template<class T, class Int>
__attribute__((noinline)) int64_t blocks_beyond(int64_t distance, int64_t m, const block_rows<T, Int>& a) {
  int64_t count = 0;
  for (int64_t i = 0; i < m; ++i) a.each(i, [&](const T*, int64_t j) { count += std::abs(i - j) > distance; });
  return count;
}

// Strips take turns by block rows. These are a matrix of their own, seen from the first of them: what a block adds to
// other rows lies where it did.
template<kernel K, class T, class Int>
void bsr_dense(int64_t m, const block_rows<T, Int>& a, T alpha, const dense_operands<T>& d, auto... codes) {
  if constexpr (K.base == 1) bsr_product<K>(m, a, alpha, d, codes...);
  else {
    const int64_t rows = m * a.size;
    const auto many_beyond = [&](int64_t distance) { return blocks_beyond(distance / a.size, m, a) > m; };
    const bool in_turns = strips_take_turns(d, rows) &&  // a diagonal of ones may come without arrays
                          (K.kind == kind::diagonal || !strips_go_alone(d, rows, many_beyond));
    const int64_t some = in_turns ? 16 / a.size + 1 : m;
    for (int64_t i = 0; i < m; i += some) {
      const int64_t row = i * a.size;
      block_rows<T, Int> part = a;
      part.begin += i, part.end += i, part.base += i;
      const dense_operands<T> from{d.columns, d.b + row * d.ldb, d.ldb, d.c + row * d.ldc, d.ldc};
      bsr_product<K>(std::min(some, m - i), part, alpha, from, codes...);
    }
  }
}

}  // namespace qor::spblas
