// Products of a general CSR matrix with dense columns, row-major or column-major.
#pragma once
#include <optional>

#include "copied_columns.h"
#include "csr_rows.h"

namespace qor::spblas {

// Row-major dense operands: alpha goes into each entry, so that a row of C takes them one by one.
template<kernel K, class Int, class X, class Y>
inline QOR_INLINE void add_entries(const csr_rows<K, Int, X, Y>& p, int64_t first, int64_t last) {
  using T = value_of<K>;
  using E = typename X::value;
  const auto rows = p.a.rows();
  const factor<T> by(p.alpha);
  for (int64_t r = first; r < last; ++r) {
    const auto entries = rows(r);
    E total = scaled(p.y, r + K.base, p.beta);
    const auto entry = [&](int64_t k) {
      if constexpr (std::is_same_v<E, T>) return (p.alpha * entries.values[k]) * p.x(entries.columns[k]);
      else if constexpr (X::width == 1)
        return E{multiply<T>(
            by * conj_register<T, K.conjugated>(load_one(entries.values + k)), p.x(entries.columns[k]).part[0])};
      else return entry_times_row<T, entry_use{K.conjugated}, X>(by, entries.values + k, p.x, entries.columns[k]);
    };
    constexpr bool one_register = !is_complex<T> && sizeof(E) == 16;
    if constexpr (one_register)  // two entries a round take longer in some places of a library
#pragma GCC unroll 4
      for (int64_t k = 0; k < entries.size; ++k) total = total + entry(k);
    else if constexpr (sizeof(T) == 4 || sizeof(E) <= (is_complex<T> ? 32 : 64))
      each_entry<E>(entries.size, [&](int64_t k) { total = total + entry(k); });
    else if (entries.size > 0) {  // an entry times alpha takes long: it's under way before the last one's products are
      auto now = entry(0);
      for (int64_t k = 1; k < entries.size; ++k) {
        auto next = entry(k);
        keep_in_register(next.v);
        if constexpr (is_complex<T>) keep_in_register(next.other);
        total = total + now;
        now = next;
      }
      total = total + now;
    }
    p.y.put(r + K.base, total);
  }
}

// A piece of rows, where row-major operands meet a general matrix: a row of C, or a strip of it, stays in registers
// while its entries go by. Long rows go one by one, strip after strip: memory sees whole rows of B. With Sums, alpha
// multiplies a row's sum instead of its entries.
template<kernel K, bool Sums = false, class Int>
void csr_rows_times_dense(int64_t first, int64_t last, int64_t n, value_of<K> alpha,
    const csr_matrix<value_of<K>, Int>& a, const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc,
    value_of<K> beta) {
  using T = value_of<K>;
  const auto multiply = [=](int64_t first, int64_t last) __attribute__((noinline)) {
    by_overlapping_strips<T, 8 * lanes_per_register<T>>(n, [&](auto width, int64_t j, int64_t missing) QOR_INLINE {
      known_if_none(missing, [&](auto missing) QOR_INLINE {
        constexpr bool in_registers = width > 1 || is_complex<T>;
        using X = dense_view<const T, width, true, in_registers, decltype(missing)>;
        using Y = dense_view<T, width, true, in_registers, decltype(missing)>;
        const T* from = b + j;
        asm("" : "+r"(from));  // or the compiler adds j for each entry
        const csr_rows<K, Int, X, Y> p{
            a, X{from, ldb, missing}.shifted(K.base), Y{c + j, ldc, missing}.shifted(K.base), alpha, beta};
        if constexpr (Sums) p.sum_rows(first, last, std::integral_constant<sum_order, sum_order{}>());
        else add_entries(p, first, last);
      });
    });
  };
  const int64_t size = n * int64_t(sizeof(T)), together = size <= 128 ? 1024 : size <= 256 ? 16 : 1;
  for (int64_t r = first - 1; r < last; r += together) multiply(r, std::min(last, r + together));
}

// Rows of A times rows of B that were copied side by side, where C is column-major: as many rows as a register of a
// column holds end together, and turn in registers.
template<kernel K, class Int, class X, class Y>
__attribute__((noinline)) void sum_rows_into_columns(const csr_rows<K, Int, X, Y>& p, int64_t m, auto order) {
  using T = value_of<K>;
  using row = typename csr_matrix<T, Int>::row;
  // Columns fill the registers: each lane of a sum becomes a sum of its own, so that a product joins it at once.
  constexpr sum_order given = order,
                      O = given.lanes == 1 ? given : sum_order{1, given.lanes, given.block, given.across_lanes};
  static_assert(given.lanes == 1 || (given.registers == 1 && given.rest == leftover::one_by_one));
  constexpr int together = lanes_per_register<T>, at_once = column_registers(given) * together;
  // Strips may be wider than that if the partial sums of short rows are joined in turn: that's the same as one by one.
  static_assert(X::width <= at_once || joins_in_turn(O));
  const auto rows = p.a.rows();
  const X b = p.x;
  const bool fresh = is_zero(p.beta);
  const struct ending {  // sums need all registers: what only their end needs waits in memory
    factor<T> by, old;
    Y c;
  } last{factor<T>(p.alpha), factor<T>(p.beta), p.y};
  const auto finish = [&]<int... I>(int64_t r, std::integer_sequence<int, I...>) QOR_INLINE {
    alignas(16) typename X::element at[sizeof...(I) * X::row_size];
    const X sums{at};
    const ending* end = &last;
    const auto sum = [&]<sum_order Order, class B>(std::integral_constant<sum_order, Order>, const row& entries,
                         const B& b, const B& to, int i) QOR_INLINE {
      using strip = csr_rows<K, Int, B, Y>;
      const auto total = ordered_sum<Order, typename B::value>(entries.size, typename strip::products{entries, b});
      asm("" : "+r"(end));
      to.put(i, end->by * total);
    };
    const auto sum_row = [&](const row& entries, int i) QOR_INLINE {
      using whole = std::integral_constant<sum_order, O>;
      if constexpr (X::width <= at_once) sum(whole(), entries, b, sums, i);
      else if (entries.size < 2 * O.block) {
        row few = entries;
        asm("" : "+r"(few.size));  // the compiler would write the loop out for each size
        sum(std::integral_constant<sum_order, sum_order{}>(), few, b, sums, i);
      } else
        for (int j = 0; j < X::width; j += at_once)
          sum(whole(), entries, b.template strip<at_once>(j), sums.template strip<at_once>(j), i);
    };
    (sum_row(rows(r + I), I), ...);
    rows_to_columns(sums, sizeof...(I), end->c.from(r),
        [&](auto was, register_of<T> v) { return fresh ? v : end->old * was() + v; });
  };
  int64_t r = 0;
  for (; r + together <= m; r += together) finish(r, std::make_integer_sequence<int, together>());
  for (; r < m; ++r) finish(r, std::make_integer_sequence<int, 1>());
}

// A piece of columns, where column-major operands meet a general matrix. Some columns of B are copied side by side
// first, so that an entry finds its row of B together: for doubles as A's rows go on, if there are many and they stay
// within a band; else all at once, if they have more entries than rows of B to be copied.
template<kernel K, sum_order O = order_of(K, step::dense_product), class Int>
void csr_times_columns(int64_t first, int64_t last, int64_t m, value_of<K> alpha, const csr_matrix<value_of<K>, Int>& a,
    const value_of<K>* b, int64_t ldb, value_of<K>* c, int64_t ldc, value_of<K> beta) {
  using T = value_of<K>;
  constexpr std::integral_constant<sum_order, O> order;
  constexpr int lanes = lanes_per_register<T>,
                registers = joins_in_turn(order.value) ? 4 : column_registers(order.value);
  constexpr int64_t together =
      border(6144, 8);  // rows of A: fewer would stop the processor from asking ahead too often
  if (m <= 0 || last < first) return;
  constexpr bool may_move = std::is_same_v<T, double>;
  const bool moves = may_move && last - first + 1 >= lanes && m >= 2 * together;
  work_array<T> copy = moves ? take_work<T>(moving_copy<1, T>::room) : nullptr;
  std::optional<number_span> rows;  // of B that A names, once all are copied
  by_overlapping_strips<T, registers * lanes, 2>(  // columns too many are copied and turned back, too
      last,
      [&](auto columns, int64_t j, int64_t missing) {
        constexpr int width = columns == 1 ? 1 : std::max<int>(columns, lanes);
        int64_t r = 0;
        if constexpr (width > 1) {
          using X = columns_side_by_side<T, width>;
          using Y = strip_view<T, width, false>;
          const strip_view<const T, width, false> b_columns{b + j * ldb, ldb, missing};
          const auto multiply = [&](const X& x, int64_t count) {
            sum_rows_into_columns(
                csr_rows<K, Int, X, Y>{a.from(r), x.shifted(K.base), Y{c + j * ldc + r, ldc, missing}, alpha, beta},
                count, order);
            r += count;
          };
          if constexpr (may_move)
            if (moves && !rows && copy) {
              moving_copy<width, T> b_rows{X{copy.get()}};
              while (r < m) {
                const int64_t count = std::min(together, m - r);
                if (!b_rows.move_to(columns_used(a.from(r), count, K.base), b_columns)) break;
                multiply(b_rows.copy.shifted(b_rows.first), count);
              }
              if (r == m) return;
            }
          if (!rows) {
            rows = columns_used(a, m, K.base);
            const int64_t height = rows->end - rows->first, entries = int64_t(a.end[m - 1]) - a.begin[0];
            copy = height < entries ? take_work<T>(height * registers * lanes) : nullptr;
          }
          if (copy) {
            const X x{reinterpret_cast<typename X::element*>(copy.get())};
            columns_to_rows(b_columns.from(rows->first), rows->end - rows->first, x);
            return multiply(x.shifted(rows->first), m - r);
          }
        }
        for (int64_t q = j; q < j + width - missing; ++q) {
          using X = dense_view<const T, 1, false>;
          using Y = dense_view<T, 1, false>;
          csr_rows<K, Int, X, Y>::template sum_rows_apart<false>(
              {a, X{b + q * ldb, ldb}.shifted(K.base), Y{c + q * ldc, ldc}.shifted(K.base), alpha, beta}, r, m, order);
        }
      },
      first - 1);
}

}  // namespace qor::spblas
