// Small triangles that meet few rows of B on the right side: strips of them, as wide as registers allow, stay in the
// cache until all is done, and the triangle is read where it lies.
#pragma once
#include "blas/gemm/small.h"
#include "triangular_leaf.h"

namespace qor {

// So many rows of B, or orders, strips serve at most.
constexpr int64_t most_for_strips = 32;

// Whether a problem is one for strips. Between blocks of complex triangles, fewer than four rows add up in another
// order.
template<class T> bool fit_strips(const triangular<T>& e, const panel<T>& b) {
  const int64_t most = !is_complex<T> ? 16 : b.free < 4 ? 8 : most_for_strips;
  return b.right && b.free <= most_for_strips && e.order <= most;
}
// Of more rows, a triangle that is laid out for them repays where they fill whole strips of its leaf.
template<class T> int64_t whole_strips(const panel<T>& b) {
  constexpr int64_t width = 4 * lanes_per_register<T>;
  return b.free <= most_for_strips ? 0 : b.free / width * width;
}

// Blocks of a complex triangle: B(rest) += f E(rest, r) B(r) for a strip, as a general product with all rows of B adds
// it.
template<task What, int Width, class T> struct product_of_strip {
  using V = register_of<T>;
  static constexpr int L = lanes_per_register<T>;
  static constexpr bool solves = What == task::solve;
  static constexpr int part = Width > 6 * L ? (Width / L + 1) / 2 * L : Width;  // each register has two sums
  const int64_t all;

  void operator()(const triangular<T>& e, const panel<T>& b, range rest, range r) const {
    const turned_triangle<T> numbers(e);
    const int64_t n = rest.size(), count = r.size(), along = e.as_stored ? e.ld : 1;
    const bool small = !solves && all <= small_limit && n <= small_limit,
               thin = n < precision<T>.nr || count < depth_step;
    for (int64_t i = rest.begin; i < rest.end; ++i) {
      const T* const row = e.a + (e.as_stored ? i + r.begin * e.ld : r.begin + i * e.ld);
      const auto factor_at = [&](int64_t k) { return numbers.spread(row + k * along); };
      each_strip<part, std::max(Width - part, 1), 1>(b.b, b.free, [&](auto width, T* strip) {
        constexpr int W = width;
        using value = detail::strip_value<T, W>;
        T *const from = strip + r.begin * b.ld, *const to = strip + i * b.ld;
        const auto x = [&](int64_t k) { return detail::row_at<W>(from + k * b.ld); };
        value sum = detail::row_at<W>(to);
        if (small) {
          for (int64_t k = 0; k < count; ++k) sum = sum + factor_at(k) * x(k);
        } else if (thin) {  // one by one, but of eight in double precision the second four by themselves
          const int64_t half = is_cdouble<T> && count == 8 ? 4 : count;
          for (int64_t k = 0; k < half; ++k) sum = sum + scaled(factor_at(k)) * x(k);
          value second = -value{};
          for (int64_t k = half; k < count; ++k) second = second + scaled(factor_at(k)) * x(k);
          sum = sum + second;
        } else if constexpr (W < L) sum = odd_value(factor_at, x, count, i - rest.begin < n / 4 * 4) + sum;
        else {
          value product = parts_apart(factor_at, x, count);
          V joined = product.part[0];
          for (int q = 1; q < value::registers; ++q) joined = joined + product.part[q];
          if (_mm_movemask_ps(f32x4(joined - joined == V{})) != 15)  // infinite values of B spread to both parts
            product = parts_apart(factor_at, [&](int64_t k) { return factor<T>(T{1}) * x(k); }, count);
          sum = product + sum;
        }
        detail::put_row<W>(to, sum);
      });
    }
  }

private:
  // An element of E times 1 or -1, as a general product scales it: infinite parts spread.
  static factor<T> scaled(const factor<T>& x) {
    const V one = broadcast(real_of<T>(solves ? -1 : 1)), zero{};
    factor<T> f;
    f.re = one * x.re - zero * x.im, f.im = one * x.im + zero * x.re;
    return f;
  }
  // What the two parts of E's numbers make is added up apart.
  template<class Factors, class Values>
  static auto parts_apart(const Factors& factor_at, const Values& x, int64_t count) {
    using value = decltype(x(0));
    value re{}, im{};
#pragma GCC unroll 1
    for (int64_t k = 0; k < count; ++k) {
      const factor<T> by = factor_at(k);
      const value v = x(k);
#pragma GCC unroll 8
      for (int q = 0; q < value::registers; ++q) {
        const V s = by.re * v.part[q], t = by.im * v.part[q];
        re.part[q] = solves ? re.part[q] - s : re.part[q] + s, im.part[q] = solves ? im.part[q] - t : im.part[q] + t;
      }
    }
    return value::each([&](int q) { return subtract_add(re.part[q], swap_parts(im.part[q])); });
  }
  // The last one of an odd number of single complex values.
  template<class Factors, class Values>
  static auto odd_value(const Factors& factor_at, const Values& x, int64_t count, bool one_by_one) {
    using value = decltype(x(0));
    V sum[4] = {};
    for (int64_t k = 0; k < count; ++k) {
      const factor<T> f = factor_at(k);
      const T own = T{real_of<T>(solves ? -1 : 1)} * lane<T, L>(x(k).part[0], 0), number{f.re[0], f.im[0]};
      V& to = sum[one_by_one ? 0 : k % 4];
      to = factor<T>(own).add_by_parts(to, load_one(&number));
    }
    return one_by_one ? value{sum[0]} : value{(sum[0] + sum[2]) + (sum[1] + sum[3])};
  }
};

template<task What, class T, class Rule>
void by_strips_of_rows(const triangular<T>& e, const panel<T>& b, const Rule& rule, int64_t reciprocals = 0) {
  constexpr int L = lanes_per_register<T>, most = 8;
  const auto strip = [&]<int R>(
                         const panel<T>& part) __attribute__((noinline)) {  // or all callers would make room for them
    constexpr int width = R * L;
    const auto leaf = [&](const triangular<T>& block, const panel<T>& rows) {
      const turned_triangle<T> turned(block);
      if constexpr (What == task::solve) solve_rows<width, 2, 1>(turned, rows.b, rows.ld, rows.free, rule, reciprocals);
      else multiply_rows<width, 2, 1>(turned, rows.b, rows.ld, rows.free, rule);
    };
    if constexpr (is_complex<T>) {  // in single precision solutions go on to the others by sixteen
      constexpr int by_eight[] = {8, 0}, by_sixteen[] = {16, 8, 0};
      walk<What>(e, part, What == task::solve && L > 1 ? by_sixteen : by_eight, leaf,
          product_of_strip<What, width, T>{b.free});
    } else leaf(e, part);
  };
  for (int64_t j = 0, end; j < b.free; j = end) {
    const int64_t registers = std::max<int64_t>(1, (b.free - j) / L), strips = (registers + most - 1) / most,
                  now = (registers + strips - 1) / strips;
    end = now < registers ? j + now * L : b.free;
    [&]<int... R>(std::integer_sequence<int, R...>) {
      ((now == R + 1 ? strip.template operator()<R + 1>(b.columns({j, end})) : void()), ...);
    }(std::make_integer_sequence<int, most>());
  }
}

}  // namespace qor
