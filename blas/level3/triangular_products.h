// Between the blocks of a small triangle: B(rest) += f E(rest, r) B(r), f being 1 or -1. Each row adds up as in the
// general product of these sizes, which has E as its first operand, or as its second one on the right side. On the left
// side B has more than eight columns.
#pragma once
#include "blas/gemm/precision_table.h"
#include "blas/gemm/small.h"
#include "triangular_leaf.h"

namespace qor::blas {

template<task What, bool Right, class T> class small_product {
  static constexpr bool solves = What == task::solve;
  static constexpr auto& p = precision<T>;
  const bool transposes, conjugates;
  const int64_t free;  // values beside each other in all of B

public:
  small_product(const triangular<T>& e, const panel<T>& b)
      : transposes(!Right && !e.as_stored), conjugates(e.conjugates), free(b.free) {}

  // b: some of these values, rows side by side.
  __attribute__((flatten)) void operator()(
      const triangular<T>& triangle, const panel<T>& b, range rest, range r) const {
    const turned_triangle<T> e(triangle);
    const int64_t order = e.order, count = rest.size(), step = e.lower ? b.ld : -b.ld;
    T* const corner = b.b + (e.lower ? 0 : (order - 1) * b.ld);
    const depth terms = e.lower ? depth{r, false} : depth{{order - r.end, order - r.begin}, true};
    const auto row = [&](int64_t i) { return e.lower ? rest.begin + i : order - 1 - rest.begin - i; };
    const auto each = [&]<int Registers>(const auto& work) QOR_INLINE {
      each_strip<Registers, (Right ? 2 : 4)>(corner, b.free, [&]<class Width>(Width, T* strip) {
        work(rows_in_memory<What, Width, T, turned_triangle<T>>{e, strip, step});
      });
    };

    const int64_t m = Right ? free : count, n = Right ? count : free, k = r.size();
    const bool tiny = !solves && std::max({m, n, k}) <= small_limit && std::min(m, n) >= p.small_from,
               thin = !tiny && (k < depth_step || m < p.m_min || n < (solves ? 4 : p.nr));
    if (tiny || (thin && !transposes)) {
      for (int64_t i = 0; i < count; ++i)
        each.template operator()<4>([&](const auto& rows) QOR_INLINE {
          const int64_t s = row(i);
          if constexpr (is_complex<T>)
            if (thin) return rows.put(s, joined(rows, s, terms));
          rows.put(s, rows.add(rows.old(s), s, terms.rows, terms.backwards));
        });
      return;
    }
    // Most rows add up alike, real ones two at a time, which share what they load.
    const int64_t alike = thin ? 0 : Right ? count : count / p.mr * p.mr;
    for (int64_t i = 0; i < alike; i += is_complex<T> ? 1 : 2)
      each.template operator()<4>([&](const auto& rows) QOR_INLINE {
        if constexpr (is_cfloat<T> && Right && rows.alone)
          rows.put(row(i), odd(rows, row(i), terms, i >= count / 4 * 4));
        else if (!usual<false>(rows, row(i), row(i + 1), terms))
          if constexpr (is_complex<T>) usual<true>(rows, row(i), row(i + 1), terms);
      });
    for (int64_t i = alike; i < count; ++i)
      each.template operator()<2>([&](const auto& rows) QOR_INLINE {
        if (thin) rows.put(row(i), apart(rows, row(i), terms));
        else if constexpr (!is_cdouble<T>)
          rows.put(row(i), odd(rows, row(i), terms, is_cfloat<T> ? rows.alone : i % 4 > 0 || count % 4 == 3));
      });
  }

private:
  // The rows of a block in the order of a product's depth.
  struct depth {
    range rows;
    bool backwards;
    int64_t size() const { return rows.size(); }
    int64_t operator[](int64_t l) const { return backwards ? rows.end - 1 - l : rows.begin + l; }
  };

  // A general product of complex numbers multiplies one operand by f first, which shows in infinite values and in signs
  // of zeros.
  static factor<T> f() { return factor<T>(T{real_of<T>(solves ? -1 : 1)}); }
  static factor<T> times_f(const factor<T>& x) {
    const auto re = f().re, im = f().im;
    factor<T> product;
    product.re = re * x.re - im * x.im, product.im = re * x.im + im * x.re;
    return product;
  }
  template<class value> static bool is_finite(const value& x) {
    auto all = x.part[0];
    for (int q = 1; q < value::registers; ++q) all = all + x.part[q];
    return _mm_movemask_ps(f32x4(all - all == decltype(all){})) == 15;
  }

  // Thin products with a matrix as it is stored: terms join a row one by one, but of eight in double precision the
  // second four by themselves.
  template<class Rows> static auto joined(const Rows& rows, int64_t s, const depth& terms) {
    using value = typename Rows::value;
    const auto term = [&](int64_t l) -> value {
      const factor<T> number = rows.number(s, terms[l]);
      return Right ? times_f(number) * rows.old(terms[l]) : number * (f() * rows.old(terms[l]));
    };
    value sum = rows.old(s);
    int64_t l = 0;
    if constexpr (is_cdouble<T>)
      for (; l + 8 <= terms.size(); l += 8) {
        for (int q = 0; q < 4; ++q) sum = sum + term(l + q);
        sum = sum + (((term(l + 4) + term(l + 5)) + term(l + 6)) + term(l + 7));
      }
    for (; l < terms.size(); ++l) sum = sum + term(l);
    return sum;
  }

  // Thin products with a transposed one: rows have sums of their own. More than three terms meet fewer rows than a
  // general product packs: up to three of single numbers, where every second column has an order of its own, or a
  // single one.
  template<class Rows> __attribute__((noinline)) auto apart(const Rows& rows, int64_t s, const depth& terms) const {
    using value = typename Rows::value;
    const auto by = [&]<sum_order O>() -> value { return rows.template sum<O>(s, terms.rows, terms.backwards); };
    value sum;
    if (terms.size() < depth_step || (is_cdouble<T> && conjugates)) sum = by.template operator()<sum_order{}>();
    else if constexpr (is_cdouble<T>) sum = by.template operator()<sum_order{4, 1, 4, join::pairs, join::in_order}>();
    else if constexpr (is_cfloat<T> || !requires { sum.part; }) sum = by.template operator()<along_column<T>>();
    else sum = alternate(by.template operator()<sum_order{4, 2, 8}>(), by.template operator()<sum_order{4, 1, 8}>());
    const value old = rows.old(s), result = solves ? old - sum : old + sum;
    if constexpr (is_complex<T>)
      if (!is_finite(result)) return value(factor<T>(T{1}) * old + f() * sum);
    return result;
  }

  // Rows s and t, a real product's neighbours, or row s alone: in one pass over what they share. The two parts of
  // complex numbers have sums of their own. False, and nothing done, where infinite values want to be seen.
  template<bool Infinite, class Rows>
  static inline QOR_INLINE bool usual(const Rows& rows, int64_t s, int64_t t, const depth& terms) {
    using value = typename Rows::value;
    const auto times = [](const auto& number, const value& x) QOR_INLINE {
      if constexpr (requires { x.part; }) return value::each([&](int q) { return number * x.part[q]; });
      else return number[0] * x;
    };
    constexpr bool subtracts = solves && !Infinite;
    const int64_t k = terms.size(), start = terms[0], next = terms.backwards ? -1 : 1;
    value first{}, second{};
#pragma GCC unroll 2
    for (int64_t l = 0; l < k; ++l) {
      const int64_t q = start + l * next;
      factor<T> number = rows.number(s, q);
      value x = rows.old(q);
      if constexpr (Infinite) Right ? void(x = f() * x) : void(number = times_f(number));
      value a, b;
      if constexpr (is_complex<T>) a = times(number.re, x), b = times(number.im, x);
      else a = times(number.value, x), b = times(rows.number(t, q).value, x);
      first = subtracts ? first - a : first + a, second = subtracts ? second - b : second + b;
    }
    if constexpr (is_complex<T>) {
      first = value::each([&](int q) { return subtract_add(first.part[q], swap_parts(second.part[q])); }) + rows.old(s);
      if (!Infinite && !is_finite(first)) return false;
      rows.put(s, first);
    } else rows.put(s, first + rows.old(s)), rows.put(t, second + rows.old(t));
    return true;
  }

  // The last rows, which fill no strip of a general product, or a last value on the right side. `late`: beyond its
  // whole fours in the other direction, too.
  template<class Rows>
  __attribute__((noinline)) static auto odd(const Rows& rows, int64_t s, const depth& terms, bool late) {
    using value = typename Rows::value;
    if constexpr (!is_complex<T>) {
      const auto by = [&]<sum_order O>() -> value {
        return rows.template add<O>(value{}, s, terms.rows, terms.backwards) + rows.old(s);
      };
      return !Rows::alone ? by.template operator()<sum_order{4, 1, 4}>()
             : late       ? by.template operator()<sum_order{4, 1, 8}>()
                          : by.template operator()<sum_order{4, 2, 8}>();
    } else {  // both parts of a number at once
      value part[4] = {};
      for (int64_t l = 0; l < terms.size(); ++l) {
        factor<T> number = rows.number(s, terms[l]);
        value x = rows.old(terms[l]);
        if (Right) {
          const T of_e{number.re[0], number.im[0]};
          x = f() * x, number = factor<T>(lane<T, lanes_per_register<T>>(x.part[0], 0)), x.part[0] = load_one(&of_e);
        } else number = times_f(number);
        value& sum = part[late ? l % 4 : 0];
        sum = value::each([&](int q) { return number.add_by_parts(sum.part[q], x.part[q]); });
      }
      return (late ? (part[0] + part[2]) + (part[1] + part[3]) : part[0]) + rows.old(s);
    }
  }
};

// With so few values general products are ahead between blocks: on the left side they run along A's columns.
template<class T> bool few_values(const triangular<T>& e, const panel<T>& b, const int* blocks) {
  return b.free <= 8 && e.order > (b.right ? 32 : blocks[0]);
}

// Runs leaf(e, rows) on the diagonal blocks of a triangle of up to `limit` rows, some values of B at a time in the
// first cache; `blocks` are their sizes, as for walk().
template<task What, int64_t limit, class T, class Leaf>
void in_first_cache_at_once(
    const triangular<T>& triangle, const panel<T>& b, const T& alpha, const int* blocks, const Leaf& leaf) {
  const auto run = [&](const triangular<T>& e) {
    by_cachefuls<limit>(b, e.order, [&](const panel<T>& rows) {
      if constexpr (is_complex<T>)
        if (b.right) return walk<What>(e, rows, blocks, leaf, small_product<What, true, T>(e, b));
      if constexpr (!is_double<T>)
        if (!b.right) return walk<What>(e, rows, blocks, leaf, small_product<What, false, T>(e, b));
      leaf(e, rows);
    });
  };
  if (b.free <= 32 && is_one(alpha)) return run(triangle);
  [&]() __attribute__((noinline)) { run(copied_triangle<T, limit>(triangle, alpha).e); }();
}

}  // namespace qor::blas
