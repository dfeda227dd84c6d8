// Products with described matrices, one line after the other: y := beta y + alpha op(A) x where a line is summed for
// itself, else y := y + op(A) x. What doesn't count of a line is multiplied by zero, not left out, so that its
// infinities show.
#pragma once
#include <algorithm>

#include "case_table.h"
#include "numeric/in_double.h"
#include "row_sum.h"

namespace qor::sparse {

// What a sum takes where conjugated entries join it. Single precision forms each such step in double.
template<class T, bool Conjugated>
using joined_by = std::conditional_t<Conjugated && sizeof(real_of<T>) == 4, in_double<T>, T>;

// Leaves x alone where the sum is kept in T. Otherwise x becomes double before it is multiplied,
// so a product of two floats is exact and only later steps round.
template<class Sum, class T> inline auto widened(const T& x) {
  if constexpr (std::is_same_v<Sum, T>) return x;
  else return to_double(x);
}

// The order of a line's own sum. Real types keep one for the entries that count and one for conjugated ones; single
// complex ones follow the place of the values.
template<class T, class Int> constexpr sum_order line_order(const mv_case& c) {
  // Real types reach the order by twos only without conjugation. Conjugated float sums are formed
  // in double, and entries has no vector() for those.
  constexpr sum_order one_by_one{}, by_twos = is_complex<T> ? sum_order{1, 2, 2} : sum_order{2, 1, 2};
  if (c.how == form::mirror) return !is_complex<T> && !c.conj_own ? by_twos : one_by_one;
  if (!is_complex<T>) return c.conj_own ? one_by_one : by_twos;
  if (!std::is_same_v<T, cfloat>) return by_twos;
  // From here on T is cfloat. The width of the indices now picks registers and round: conjugated
  // lines with 4-byte indices take 2 registers and rounds of 4, those with 8-byte indices 1 and 2.
  constexpr bool narrow = sizeof(Int) == 4;
  constexpr auto aligned = [](int registers, int round, leftover rest) {
    return sum_order{2, registers, round, join::pairs, join::halves, rest, true};
  };
  if (c.conj_own) return narrow ? aligned(2, 4, leftover::one_by_one) : aligned(1, 2, leftover::one_by_one);
  // Without weights the width of the indices plays no part: both widths take one register and
  // rounds of 8.
  if (c.kept == part::all && !c.unit) return aligned(1, 8, leftover::second_round);
  return narrow ? aligned(2, 4, leftover::one_by_one) : aligned(1, 4, leftover::second_round);
}

// y := beta y + alpha x
template<class T> void add_multiple(int64_t n, const T& given_alpha, const T& given_beta, const T* x, T* y) {
  // Copies, because the references may point into y, where a store would change the factor for the
  // elements that follow.
  const T alpha = given_alpha, beta = given_beta;
  // With beta zero y is never read, so a NaN or an unset value in it can't reach the result: alpha
  // 2 and x 3 give 6 whatever y held.
  if (is_zero(beta))
    for (int64_t i = 0; i < n; ++i) y[i] = alpha * x[i];
  else
    for (int64_t i = 0; i < n; ++i) y[i] = beta * y[i] + alpha * x[i];
}

// The arguments of one call, shared by all its lines. run<C>() loops over the lines and hands each
// to line<C>() or diagonal_line<C>(); the case C is a template argument, so its branches are
// settled before the loops start.
template<class T, class Int> struct described_lines {
  int64_t first, last;
  const Int *begin, *end, *index;             // positions and indices count from the base; so do the next three
  const T *values, *x;
  T* y;
  int64_t base;
  T alpha, beta;

  // y * beta is rounded to T before it joins a wider sum. With beta zero y isn't read.
  template<class Sum> Sum scaled_and(int64_t i, const Sum& product) const {  // with beta y, if that counts
    return is_zero(beta) ? product : Sum(T(y[i] * beta)) + product;
  }

  // The terms of one line as ordered_sum asks for them, singly or by lanes. In a mirrored line,
  // asking for a term also adds to y, so each k has to be asked for exactly once.
  template<mv_case C> struct entries {
    // A unit diagonal needs weights even if the whole matrix is kept, since a stored diagonal
    // entry must then count as zero.
    static constexpr bool all = C.kept == part::all && !C.unit;
    const Int* index;
    const T *values, *x;
    T* y;
    int64_t line;
    T own_x;                                  // where a line spreads
    // Built once per line from own_x, so it has to stay declared after it.
    factor<T> own{own_x};

    int64_t terms_to_alignment() const { return lead_of(values); }
    // 1 for entries that count, else 0.
    static real_of<T> weight(int64_t column, int64_t line, bool strictly) {
      if constexpr (C.kept == part::lower) return real_of<T>(column < line + !strictly);
      else if constexpr (C.kept == part::upper) return real_of<T>(column + !strictly > line);
      else return real_of<T>(column != line);
    }
    template<bool Conjugated> auto product(T value, const T& with) const {
      using Sum = joined_by<T, Conjugated>;
      return Sum(widened<Sum>(conj_if<Conjugated>(value)) * widened<Sum>(with));
    }
    auto gathered(int64_t k) const {
      T v = values[k];
      // The weight goes onto the value before x does: for a value 3 that doesn't count and an
      // infinite x, 0 * 3 = 0 and 0 * inf = NaN, which reaches the line's sum.
      if constexpr (!all) v = weight(index[k], line, C.unit) * v;
      return product<C.conj_own>(v, x[index[k]]);
    }
    static constexpr bool mirrors = C.how == form::mirror;
    void spread(int64_t k) const {
      using Sum = joined_by<T, C.conj_other>;
      if constexpr (is_complex<T> && std::is_same_v<Sum, T>) return spread_in_register(k);
      auto term = widened<Sum>(conj_if<C.conj_other>(values[k])) * widened<Sum>(own_x);
      // A mirrored line already gathers its diagonal entry, so spreading gives that entry weight
      // 0; otherwise it would count twice.
      if constexpr (!all) term = real_of<decltype(term)>(weight(index[k], line, mirrors || C.unit)) * term;
      T& to = y[index[k]];
      // The wider sum lasts for one entry only: y is rounded to T at each store. As y is read
      // again each time, entries with the same column add up.
      to = Sum(to) + Sum(term);
    }
    void spread_in_register(int64_t k) const {
      register_of<T> v = load_one(values + k);
      if constexpr (C.conj_other) v = conj_parts(v);
      v = own * v;
      if constexpr (!all) v = broadcast(weight(index[k], line, mirrors || C.unit)) * v;
      T* const to = y + index[k];
      store_one(to, load_one(to) + v);
    }
    auto one(int64_t k) const {
      // Spreading comes first here and in the vector forms, and it changes y only; the term itself
      // is made from x.
      if constexpr (C.how == form::mirror) spread(k);
      return gathered(k);
    }

    // The weights of L neighbours, for both parts of complex ones.
    template<int L> lanes<T, L> weights(int64_t k) const {
      typedef Int numbers __attribute__((vector_size(L * sizeof(Int))));
      // As wide as T up to 8 bytes, so that for cfloat one mark covers the real and the imaginary
      // part.
      typedef std::conditional_t<sizeof(T) == 4, int32_t, int64_t> mark;
      typedef mark marks __attribute__((vector_size(L * sizeof(T))));
      const auto columns = load<numbers>(index + k);
      const auto counts = [&] {
        if constexpr (C.kept == part::lower) return columns < Int(line + !C.unit);
        else if constexpr (C.kept == part::upper) return columns > Int(line - !C.unit);
        else return columns != Int(line);
      }();
      // A comparison gives -1 or 0, and -1 stays all ones when widened. Masking the bits of 1.0
      // with it leaves exactly 1.0 or 0.0.
      return (lanes<T, L>)(__builtin_convertvector(counts, marks) & (marks)(lanes<T, L>{} + real_of<T>(1)));
    }
    static constexpr bool in_registers = std::is_same_v<joined_by<T, C.conj_own>, T>;
    template<int L> requires(in_registers && (L == lanes_per_register<T> || !is_complex<T>) && L > 1)
    lanes<T, L> vector(int64_t k) const {
      if constexpr (C.how == form::mirror)
        for (int i = 0; i < L; ++i) spread(k + i);
      auto v = load<lanes<T, L>>(values + k);
      if constexpr (!all) v = weights<L>(k) * v;
      if constexpr (is_complex<T>) return multiply<T>(v, qor::gathered<L>(x, index + k));
      else return v * qor::gathered<L>(x, index + k);
    }
    register_of<T> in_register(int64_t k) const requires(in_registers && is_complex<T>) {
      if constexpr (C.how == form::mirror) spread(k);
      auto v = conj_register<T, C.conj_own>(load_one(values + k));
      if constexpr (!all) v = broadcast(weight(index[k], line, C.unit)) * v;
      return multiply<T>(v, load_one(x + index[k]));
    }
    // A register holds a single cdouble, so a vector of one lane is just that entry, conjugated if
    // the case asks for it.
    template<int L> requires(std::is_same_v<T, cdouble> && L == 1) f64x2 vector(int64_t k) const {
      return in_register(k);
    }
  };

  template<mv_case C> void line(int64_t i, const Int* index, const T* values, int64_t size) const {
    // A line that gathers may have a number beyond the end of x, if there are more lines than
    // columns. So x[i] is read here only for lines that spread.
    const entries<C> terms{index, values, x, y, i, C.how == form::gather ? T{} : x[i]};
    if constexpr (C.how == form::scatter) {
      for (int64_t k = 0; k < size; ++k) terms.spread(k);
      // The stored diagonal was spread with weight 0; the ones of the unit diagonal come in here.
      if constexpr (C.unit) y[i] = y[i] + x[i];
    } else {
      const T sum = ordered_sum<line_order<T, Int>(C), joined_by<T, C.conj_own>>(size, terms);
      // The unit diagonal joins before alpha, which has to scale it too. The mirrored form below
      // reads y[i] only after the sum is done, as this and earlier lines may have spread into it.
      if constexpr (C.how == form::gather) y[i] = scaled_and(i, T((C.unit ? sum + x[i] : sum) * alpha));
      else y[i] = C.unit ? x[i] + (sum + y[i]) : sum + y[i];
    }
  }
  // The first entry on the diagonal counts.
  template<mv_case C> void diagonal_line(int64_t i, const Int* index, const T* values, int64_t size) const {
    using Sum = joined_by<T, C.conj_own>;
    const int64_t k = std::find(index, index + size, Int(i)) - index;
    // A line without a stored diagonal entry, an empty one included, counts as zero: y is only
    // scaled, and x isn't read.
    if (k == size) y[i] = is_zero(beta) ? T{} : y[i] * beta;
    else {
      const auto d = widened<Sum>(conj_if<C.conj_own>(values[k])), a = widened<Sum>(alpha), v = widened<Sum>(x[i]);
      // The two groupings differ in rounding alone, so swapping them can change last bits.
      if (std::is_same_v<T, double> && C.conj_own && is_zero(beta)) y[i] = T(Sum(v * (a * d)));
      else y[i] = T(scaled_and(i, Sum((v * a) * d)));
    }
  }

  template<mv_case C> void run() const {
    if constexpr (C.how == form::identity) add_multiple(last - first, alpha, beta, x + first, y + first);
    else {
      const auto each_line = [](const described_lines& own) {
        for (int64_t i = own.first; i < own.last; ++i) {
          // begin and end aren't shifted by the base, but index and values are: with base 1 the
          // first line begins at 1, and (index - 1) + 1 is its first entry. An end before the
          // begin makes an empty line.
          const int64_t from = own.begin[i - own.base], size = std::max<int64_t>(own.end[i - own.base] - from, 0);
          if constexpr (C.how == form::diagonal)
            own.template diagonal_line<C>(i, own.index + from, own.values + from, size);
          else own.template line<C>(i, own.index + from, own.values + from, size);
        }
      };
      // Lines that scatter use neither alpha nor beta, so they need no copy.
      if constexpr (C.how == form::scatter) each_line(*this);
      else each_line(described_lines(*this));  // stores to y can't change a copy: alpha and beta stay in registers
    }
  }
};

namespace detail {
struct case_list {
  // Room for 64 different cases. One more would be written past the end, which a constant
  // expression doesn't allow, so the build would stop.
  mv_case at[64] = {};
  int count = 0;
  constexpr int find(const mv_case& c) const {
    int i = 0;
    while (i < count && !(at[i] == c)) ++i;
    // Equal to count if c isn't in the list; the loop that fills the list tells new cases by that.
    return i;
  }
};
// Every case that some codes lead to.
inline constexpr case_list cases = [] {
  // The loops try 7 * 4 * 3 * 3 * 2 = 504 combinations of codes, and each case is kept once,
  // however many of them lead to it.
  case_list found;
  for (int type = 20; type <= 26; ++type)
    for (int operation = 10; operation <= 13; ++operation)
      for (int mode = 40; mode <= 42; ++mode)
        for (int diag = 50; diag <= 52; ++diag)
          for (const bool by_columns : {false, true})
            if (const mv_case c = case_of(type, operation, mode, diag, by_columns); found.find(c) == found.count)
              found.at[found.count++] = c;
  return found;
}();
}  // namespace detail

template<class T, class Int>
void multiply_described_lines(int64_t start, int64_t end, int64_t base, const Int* lines_start, const Int* lines_end,
    const Int* index, const T* values, const T& alpha, const T& beta, const T* x, T* y, const mv_case& how) {
  // Leaves y as it is, without even applying beta.
  if (how.how == form::nothing) return;
  // Pointers move back by the base so that stored indices can be used as they are: with base 1,
  // column 1 reads (x - 1)[1], which is x[0].
  const described_lines<T, Int> lines{start + base, end + base, lines_start, lines_end, index - base, values - base,
      x - base, y - base, base, alpha, beta};
  [&]<int... I>(std::integer_sequence<int, I...>) {
    using run = void (described_lines<T, Int>::*)() const;
    static constexpr run runs[] = {&described_lines<T, Int>::template run<detail::cases.at[I]>...};
    (lines.*runs[detail::cases.find(how)])();
  }(std::make_integer_sequence<int, detail::cases.count>());
}

}  // namespace qor::sparse
