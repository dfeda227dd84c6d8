// The linear systems of a Poisson problem: for each mode of the transformed directions, one along the last direction.
#include <cmath>
#include <cstring>
#include <numbers>

#include "poisson.h"

namespace qor::core::pde {
namespace {

// A line of unknowns u_j, each linked to the next: the sum of links times differences, plus `excess` times u_j, is the
// right-hand side. The excess of a mode is its eigenvalue times `weight` and q times `mass`.
template<class R> struct chain {
  bool periodic = false;
  R before = 0, behind = 0;  // links to fixed ends
  array<R> link, weight, mass, load;  // load: what the right-hand side is multiplied by
  explicit chain(int64_t n) : link(n), weight(n, 1), mass(n, 1), load(n, 1) {}
  int64_t size() const { return int64_t(link.size()); }
};

// No pivot comes from a difference, so that a small excess keeps its digits. A pivot of zero belongs to a constant
// that nothing determines. Strips are taken apart into registers: the compiler would keep whole ones in memory.
template<class R>
void solve_strip(const chain<R>& c, const strip<R>& eigenvalue, const strip<R>& q, strip<R>* u, strip<R>* reciprocal,
    strip<R>* far) {
  typedef R piece __attribute__((vector_size(16), may_alias));
  constexpr int pieces = sizeof(strip<R>) / sizeof(piece);
  const int64_t n = c.size(), last = n - 1;
  const auto at = [](auto* strips, int64_t j, int i) -> auto& { return reinterpret_cast<piece*>(&strips[j])[i]; };
  const auto excess = [&](int64_t j, int i) {
    return reinterpret_cast<const piece*>(&eigenvalue)[i] * c.weight[j] +
           reinterpret_cast<const piece*>(&q)[i] * c.mass[j];
  };
  const auto quotient = [](piece a, piece b) { return b == 0 ? piece{} : a / b; };
  piece e[pieces];
  for (int i = 0; i < pieces; ++i) e[i] = excess(0, i) + c.before;
  if (!c.periodic) {
    for (int64_t j = 0; j < last; ++j) {
      const R a = c.link[j];
#pragma GCC unroll 8
      for (int i = 0; i < pieces; ++i) {
        const piece r = 1 / (e[i] + a), share = a * r;
        at(reciprocal, j, i) = r;
        at(u, j + 1, i) += share * at(u, j, i);
        e[i] = excess(j + 1, i) + share * e[i];
      }
    }
    for (int i = 0; i < pieces; ++i) at(u, last, i) = quotient(at(u, last, i), e[i] + c.behind);
    for (int64_t j = last - 1; j >= 0; --j)
#pragma GCC unroll 8
      for (int i = 0; i < pieces; ++i) at(u, j, i) = (at(u, j, i) + c.link[j] * at(u, j + 1, i)) * at(reciprocal, j, i);
    return;
  }
  // The last unknown is linked to all others: `far` holds these links.
  piece to_last[pieces], e_last[pieces], u_last[pieces];
  for (int i = 0; i < pieces; ++i)
    to_last[i] = piece{} + c.link[last], e_last[i] = excess(last, i), u_last[i] = at(u, last, i);
  for (int64_t j = 0; j < last; ++j) {
    const bool neighbour = j == last - 1;
    const R a = neighbour ? 0 : c.link[j], joins = neighbour ? c.link[j] : 0;
#pragma GCC unroll 8
    for (int i = 0; i < pieces; ++i) {
      const piece link = to_last[i] + joins, r = 1 / (e[i] + a + link), share = link * r, next = a * r;
      at(reciprocal, j, i) = r, at(far, j, i) = link;
      e_last[i] += share * e[i], u_last[i] += share * at(u, j, i);
      if (neighbour) continue;
      at(u, j + 1, i) += next * at(u, j, i);
      e[i] = excess(j + 1, i) + next * e[i];
      to_last[i] = a * share;
    }
  }
  for (int i = 0; i < pieces; ++i) at(u, last, i) = u_last[i] = quotient(u_last[i], e_last[i]);
  for (int64_t j = last - 1; j >= 0; --j) {
    const R a = j == last - 1 ? 0 : c.link[j];
#pragma GCC unroll 8
    for (int i = 0; i < pieces; ++i)
      at(u, j, i) = (at(u, j, i) + a * at(u, j + 1, i) + at(far, j, i) * u_last[i]) * at(reciprocal, j, i);
  }
}

// Where nothing determines a constant, a right-hand side needs the mean zero to have a solution. What remains of it in
// single precision would grow with the square of the length.
template<class R> void remove_mean(const chain<R>& c, array<strip<R>>& u) {
  double sum = 0, whole = 0;
  for (int64_t k = 0; k < c.size(); ++k) sum += u[k][0], whole += c.mass[k];
  for (int64_t k = 0; k < c.size(); ++k) u[k][0] = R(u[k][0] - sum * (c.mass[k] / whole));
}

// Solves the systems of all modes along d. `first` is the place of the first unknown in a line. excess(i, j) gives
// eigenvalue and q of a mode; mode (0, 0) may be the one that determines no constant.
template<class R, class Excess>
void solve_chains(const problem<R>& p, int d, const chain<R>& c, int64_t first, bool singular, const Excess& excess) {
  const int64_t n = c.size(), stored = p.points(d);
  p.each_strip(d, [&](int64_t along, int64_t across) {
    using strips = array<strip<R>>;
    return [&, along, across, u = strips(n), r = strips(n), far = strips(c.periodic ? n : 0)](
               R* f, int64_t count, int64_t i, int64_t j) mutable {
      strip<R> eigenvalue = strip<R>{} + 1, q{};
      for (int64_t w = 0; w < count; ++w) {
        const auto [of_mode, of_q] = excess(i + w, j);
        eigenvalue[w] = of_mode, q[w] = of_q;
      }
      R* const line = f + first * along;
      for (int64_t k = 0; k < n; ++k) {
        strip<R> v{};
        if (across == 1 && count == lanes<R>) std::memcpy(&v, line + k * along, sizeof v);
        else
          for (int64_t w = 0; w < count; ++w) v[w] = line[k * along + w * across];
        u[k] = v * c.load[k];
      }
      if (singular && i == 0 && j == 0) remove_mean(c, u);
      solve_strip(c, eigenvalue, q, u.data(), r.data(), far.data());
      const auto put = [&](int64_t place, const strip<R>& v) {
        if (across == 1 && count == lanes<R>) std::memcpy(f + place * along, &v, sizeof v);
        else
          for (int64_t w = 0; w < count; ++w) f[place * along + w * across] = v[w];
      };
      for (int64_t k = 0; k < first; ++k) put(k, strip<R>{});
      for (int64_t k = 0; k < n; ++k) put(first + k, u[k]);
      for (int64_t k = first + n; k < stored; ++k) put(k, c.periodic ? u[0] : strip<R>{});
      return true;
    };
  });
}

template<class R> struct mode_excess {
  R of_mode, of_q;
};

// The unknowns of a line with n intervals, whose reciprocal steps `link(i)` gives; `step(i)` gives the steps.
template<class R, class Link, class Step>
chain<R> chain_between(int64_t n, ends pair, const Link& link, const Step& step) {
  const int64_t first = lower_fixed(pair), last = pair == pp || upper_fixed(pair) ? n - 1 : n;
  chain<R> c(std::max<int64_t>(last - first + 1, 0));
  c.periodic = pair == pp;
  for (int64_t i = first; i <= last; ++i) {
    const int64_t j = i - first;
    const bool at_end = !c.periodic && (i == 0 || i == n);
    const R below = i ? step(i - 1) : c.periodic ? step(n - 1) : 0, above = i < n ? step(i) : 0;
    c.link[j] = i < n ? link(i) : 0;
    c.weight[j] = c.mass[j] = R(0.5) * (below + above);
    c.load[j] = at_end ? below + above : c.mass[j];  // the commit has halved the right-hand side there
  }
  if (lower_fixed(pair)) c.before = link(0);
  if (upper_fixed(pair)) c.behind = link(n - 1);
  return c;
}

// What a transformed direction adds to the diagonal, by its modes. The commit's table holds `beside` more, which costs
// small ones their digits where the last direction is much finer: those are computed anew, and single ones always. The
// sines of all would take a tenth of some solves.
template<class R> array<R> excess(const problem<R>& p, int d, const void* table, R beside, R q) {
  const int64_t* const sides = p.block.ipar + pde_ipar::sides + 2 * d;
  const int64_t n = p.intervals(d);
  const bool mixed = sides[0] != sides[1];
  const double turn = std::numbers::pi / double((sides[0] == pde_periodic ? 1 : mixed ? 4 : 2) * n);
  const double ratio = 2 * double(p.reals()[p.dimensions - 1]) / p.reals()[d];
  array<R> all(n + 1);
  for (int64_t k = 0; k <= n; ++k) {
    all[k] = static_cast<const R*>(table)[k] - beside;
    if (!p.precision && all[k] >= 1) continue;
    const double t = ratio * std::sin(double(mixed ? 2 * k + 1 : k) * turn);
    all[k] = R(t * t) + q;
  }
  return all;
}

// Even steps: everything is multiplied by the square of the step, the right-hand side already by the commit.
template<class R> void solve_even(pde_kernel_block& block, int dimensions, ends pair) {
  const problem<R> p{block, dimensions};
  const int d = dimensions - 1;
  constexpr auto one = [](int64_t) { return R(1); };
  chain<R> c = chain_between<R>(p.intervals(d), pair, one, one);
  if (c.size() == 0) return;
  std::fill(c.load.begin(), c.load.end(), R(1));
  const R h = p.reals()[d], q = p.reals()[pde_dpar::q] * h * h;
  const array<R> x = dimensions == 2 ? excess<R>(p, 0, block.x_table_2d[p.precision], 2, q)
                                     : excess<R>(p, 0, block.first_table[p.precision], 1, q);
  const array<R> y = dimensions == 2 ? array<R>(1) : excess<R>(p, 1, block.second_table[p.precision], 1, 0);
  solve_chains(p, d, c, lower_fixed(pair), block.singular, [&](int64_t i, int64_t j) -> mode_excess<R> {
    return {block.singular && i == 0 && j == 0 ? 0 : x[i] + y[j], 0};
  });
}
template<class R> void lu_2d(pde_kernel_block& block, ends pair) { solve_even<R>(block, 2, pair); }
template<class R> void lu_3d(pde_kernel_block& block, ends pair) { solve_even<R>(block, 3, pair); }

template<class R> void lu_nonuniform_3d(pde_kernel_block& block, ends pair) {
  const problem<R> p{block, 3};
  const R* const reciprocal = p.reals() + block.ipar[pde_ipar::reciprocal_steps];
  const chain<R> c = chain_between<R>(
      p.intervals(0), pair, [=](int64_t i) { return reciprocal[i]; }, [=](int64_t i) { return 1 / reciprocal[i]; });
  if (c.size() == 0) return;
  const R* const z = static_cast<const R*>(block.first_table[p.precision]);
  const R* const y = static_cast<const R*>(block.second_table[p.precision]);
  const R q = block.singular ? 0 : p.reals()[pde_dpar::q];
  solve_chains(p, 0, c, p.compact() ? 0 : lower_fixed(pair), block.singular,
      [&](int64_t j, int64_t k) -> mode_excess<R> { return {z[k] + y[j], q}; });
}

// Latitudes, all equations multiplied by the sine of theirs. A whole sphere has poles, where only mode 0 differs from
// 0.
template<class R> void lu_sph_2d(pde_kernel_block& block, ends pair) {
  const problem<R> p{block, 2};
  const int64_t n = p.intervals(1);
  const R* const s = static_cast<const R*>(block.latitudes[p.precision]);
  const R* const of_modes = static_cast<const R*>(block.x_table_2d[p.precision]);
  const R h = p.reals()[1], q = p.precision ? R(block.q_single) : R(block.q_double);
  const R half_cosine = std::cos(h / 2), half_sine = std::sin(h / 4), cap = 2 * half_sine * half_sine / h;
  const auto link = [=](int64_t j) { return (s[j] + s[j + 1]) / (2 * half_cosine); };
  if (n < 2) return void(std::fill_n(p.f(), p.points(0) * p.points(1), R(0)));

  array<R> mode_0;  // solved by itself before the others overwrite its poles
  if (pair == pp) {
    R* const f = p.f();
    const int64_t row = p.points(0);
    chain<R> c(n + 1);
    for (int64_t j = 0; j <= n; ++j) {
      c.mass[j] = j == 0 || j == n ? cap : s[j];
      if (j < n) c.link[j] = link(j);
    }
    array<strip<R>> u(n + 1), r(n + 1);
    for (int64_t j = 1; j < n; ++j) u[j][0] = f[j * row];
    u[0][0] = f[row] / s[1] * cap, u[n][0] = f[(n - 1) * row] / s[n - 1] * cap;
    if (block.singular) remove_mean(c, u);
    solve_strip<R>(c, strip<R>{}, strip<R>{} + (block.singular ? 0 : q), u.data(), r.data(), nullptr);
    for (const auto& each : u) mode_0.push_back(each[0]);
  }

  chain<R> c(n - 1);
  for (int64_t j = 1; j < n; ++j) c.link[j - 1] = link(j), c.weight[j - 1] = 1 / s[j], c.mass[j - 1] = s[j];
  c.before = link(0), c.behind = link(n - 1);
  solve_chains(p, 1, c, 1, false, [&](int64_t i, int64_t) -> mode_excess<R> { return {of_modes[i], q}; });
  for (std::size_t j = 0; j < mode_0.size(); ++j) p.f()[j * p.points(0)] = mode_0[j];
}

}  // namespace
}  // namespace qor::core::pde

namespace qor {

QOR_PDE_SYSTEM_KERNELS(QOR_DEFINE_PDE_KERNEL)

}  // namespace qor
