// Direct sums along one axis. Four outputs go abreast over what their overlaps have in common; the rest of each, before
// and behind, joins by itself.
#include "numeric/caches.h"
#include "sums.h"

namespace qor::conv {
namespace {

// Orders of what four outputs share, and of all other sums, by the steps of the operands. Copies are contiguous.
struct orders {
  sum_order common;
  row_orders contiguous, strided;
};
// clang-format off
constexpr orders orders_of[kinds] = {
    /* d  */ {{2, 1, 2}, {{2, 8, 16}}, {{2, 8, 16}}},
    /* sd */ {{2, 1, 2}, {in_two_rounds(2, 8, 16)}, {in_two_rounds(2, 8, 16)}},
    /* s  */ {{4, 1, 4}, {in_two_rounds(4, 8, 32), four::pairs}, {{1, 8, 8, join::in_order}}},
    /* z  */ {one_by_one, {one_by_one}, {one_by_one}},
    /* cz */ {{2, 1, 2}, {one_by_one}, {one_by_one}},
    /* c  */ {{2, 1, 2}, {in_two_rounds(2, 1, 16)}, {in_two_rounds(2, 1, 16), four::halves}}};
// clang-format on

// Unit: both operands are contiguous. AddsAsUnit: their sums have the orders of that.
template<kind K, bool Unit, bool AddsAsUnit> void correlate(const problem& p) {
  using E = typename types_of<K>::element;
  using V = typename types_of<K>::value;
  using terms = row_products<E, V, Unit>;
  constexpr sum_order common = orders_of[K].common;
  constexpr row_orders alone_orders = AddsAsUnit ? orders_of[K].contiguous : orders_of[K].strided;
  const auto [nx, x_step] = p.x_axis[0];
  const auto [ny, y_step] = p.y_axis[0];
  const auto [nz, z_step] = p.z_axis[0];
  const E* const x = static_cast<const E*>(p.x) + origin(p.x_axis, 1);
  const E* const y = static_cast<const E*>(p.y) + origin(p.y_axis, 1);
  E* const z = static_cast<E*>(p.z) + origin(p.z_axis, 1);
  const auto products = [&, x_step = x_step, y_step = y_step](int64_t first, int64_t lag) {
    return terms{x + first * x_step, y + (first + lag) * y_step, x_step, y_step};
  };
  const auto sum = [&](int64_t first, int64_t last, int64_t lag) {
    return row_sum<alone_orders, V>(last - first + 1, products(first, lag), V{}, true);
  };
  const int64_t step = p.decimation[0];
  const auto alone = [&, nx = nx, ny = ny, z_step = z_step](int64_t k) {
    const int64_t lag = p.start[0] + k * step;
    const overlap o(nx, ny, lag);
    z[k * z_step] = converted<E>(sum(o.first, o.last, lag));
  };
  const auto four = [&, nx = nx, ny = ny, z_step = z_step](int64_t k) {
    const int64_t lag = p.start[0] + k * step;
    // Lags grow: the first output begins last, the last one ends first.
    const overlap leading(nx, ny, lag), trailing(nx, ny, lag + 3 * step);
    const int64_t first = leading.first, last = trailing.last;
    if (last < first) {
      for (int i = 0; i < 4; ++i) alone(k + i);
      return;
    }
    const terms_abreast<terms, 4> each{{products(first, lag), products(first, lag + step),
        products(first, lag + 2 * step), products(first, lag + 3 * step)}};
    auto sums = ordered_sum<common, abreast<V, 4>>(last - first + 1, each);
    if (trailing.first < first || leading.last > last)
      for (int i = 0; i < 4; ++i) {
        const overlap o(nx, ny, lag + i * step);
        if (o.first < first) sums.each[i] = sum(o.first, first - 1, lag + i * step) + sums.each[i];
        if (o.last > last) sums.each[i] = sums.each[i] + sum(last + 1, o.last, lag + i * step);
      }
    for (int i = 0; i < 4; ++i) z[(k + i) * z_step] = converted<E>(sums.each[i]);
  };

  // Short filters: neighbouring outputs fill registers where they meet all of x.
  constexpr int longest = border(64, 4), registers = 4, many = registers * lanes_per_register<V>;
  static_assert(many % 4 == 0);
  const int64_t whole_from = -p.start[0];
  const int64_t whole_to = Unit && step == 1 && nx <= longest ? std::min(nz, whole_from + ny - nx + 1) : whole_from;
  factor<V> taps[longest];
  if (whole_from < whole_to)
    for (int64_t j = 0; j < nx; ++j) taps[j] = factor<V>(converted<V>(x[j]));

  int64_t k = 0;
  while (k + 4 <= nz)
    if (k >= whole_from && k + many <= whole_to) {
      put<E, V>(z + k * z_step, z_step,
          ordered_sum<common, abreast<register_of<V>, registers>>(
              nx, outputs_abreast<E, V, registers>{taps, y + k - whole_from}));
      k += many;
    } else four(k), k += 4;
  for (; k < nz; ++k) alone(k);
}

template<kind K> int32_t run(const problem& given) {
  return run_direct<typename types_of<K>::element>(given, [&](const problem& p) {
    if (p.x_axis[0].stride == 1 && p.y_axis[0].stride == 1) correlate<K, true, true>(p);
    else if (K == kind_s && given.what == job::convolution) correlate<K, false, true>(p);
    else correlate<K, false, false>(p);
  });
}

}  // namespace

const routine direct_1d[kinds] = {run<kind_d>, run<kind_sd>, run<kind_s>, run<kind_z>, run<kind_cz>, run<kind_c>};

}  // namespace qor::conv
