// The numerical sweeps of the Poisson solvers: transforms of all lines along a direction, and a tridiagonal system for
// each mode along the last one. Transforms run through the kernel library's own entries.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "kernels.h"
#include "qor_dfti.h"
#include "qor_pde.h"
#include "threads.h"

namespace qor {
namespace {

using core::run_parts;

enum ends { dd, dn, nd, nn, pp };                    // Dirichlet, Neumann, periodic; the lower end first
constexpr bool lower_fixed(ends e) { return e == dd || e == dn; }
constexpr bool upper_fixed(ends e) { return e == dd || e == nd; }
constexpr bool free_ends(ends e) { return e == nn || e == pp; }

template<class R> inline constexpr int lanes = 128 / sizeof(R);      // lines that are treated together
template<class R> struct strip_type {
  typedef R type __attribute__((vector_size(128)));
};
template<class R> using strip = typename strip_type<R>::type;        // a value of each

// The arrays of a solve. With `compact` f holds nothing but unknowns, and the full numbers of intervals stand in ipar.
template<class R> struct problem {
  pde_kernel_block& block;
  int dimensions;
  static constexpr int precision = sizeof(R) == 4;

  R* f() const { return static_cast<R*>(block.f[precision]); }
  R* reals() const { return static_cast<R*>(block.parameters[precision]); }
  R* at(int entry) const { return reals() + block.ipar[entry] - 1; }
  bool compact() const { return precision && dimensions == 3 && block.compact; }
  int64_t intervals(int d) const { return compact() ? block.ipar[pde_ipar::full_sizes + d] : block.sizes[d]; }
  int64_t points(int d) const { return d < dimensions ? block.sizes[d] + 1 : 1; }

  // body(first of up to `lanes` neighbouring lines along d, their number, their inner and outer index): false ends it.
  template<class Body> void each_strip(int d, const Body& body) const {
    const int64_t stride[] = {1, points(0), points(0) * points(1)};
    const int a = d == 0, b = d == 2 ? 1 : 2;
    const int64_t strips = (points(a) + lanes<R> - 1) / lanes<R>, all = strips * points(b);
    const int64_t most = std::clamp<int64_t>(block.ipar[pde_ipar::threads], 1, core::thread_count());
    std::atomic<bool> failed = false;
    run_parts(int32_t(std::min(most, 1 + all * points(d) / 4096)), [&](int32_t part, int32_t parts) {
      try {
        auto run = body(stride[d], stride[a]);  // has buffers of its own
        for (int64_t s = core::share_begin(all, 1, part, parts);
            s < int64_t(core::share_begin(all, 1, part + 1, parts)); ++s) {
          const int64_t i = s % strips * lanes<R>, j = s / strips;
          if (!run(f() + i * stride[a] + j * stride[b], std::min<int64_t>(lanes<R>, points(a) - i), i, j))
            failed = true;
        }
      } catch (const std::bad_alloc&) { failed = true; }
    });
    if (failed) block.status = -1;
  }
};

template<class R> struct transform_entries;
#define ENTRIES(p, R)                                                                      \
  template<> struct transform_entries<R> {                                                 \
    static auto forward() { return KERNEL(qor_pdett_ry4_##p##_forward_trig_transform); }   \
    static auto backward() { return KERNEL(qor_pdett_ry4_##p##_backward_trig_transform); } \
    static constexpr auto create = qor_dft_dfticreatedescriptor_##p##_1d;                  \
  };
FOR_REAL(ENTRIES)
#undef ENTRIES

// Odd periodic lines have no transforms of half their length: a Fourier transform of the whole one.
template<class R> class odd_circle {
public:
  explicit odd_circle(int64_t n) : n_(n) {
    ready_ = !transform_entries<R>::create(&handle_, dft_real, n) &&
             !qor_dft_dftisetvalue(handle_, dfti_packed_format, dft_perm) &&
             !qor_dft_dftisetvalue(handle_, dfti_backward_scale, 1. / double(n)) &&
             !qor_dft_dfticommitdescriptor(handle_);
  }
  odd_circle(const odd_circle&) = delete;
  ~odd_circle() { qor_dft_dftifreedescriptor(&handle_); }
  // Real parts go to the places of their modes, imaginary ones to those from behind.
  bool run(R* x, R* packed, bool inverse) const {
    if (!ready_) return false;
    if (!inverse) std::copy_n(x, n_, packed);
    else
      for (int64_t k = (packed[0] = x[0], 1); 2 * k < n_; ++k) packed[2 * k - 1] = x[k], packed[2 * k] = x[n_ - k];
    if (inverse ? qor_dft_dfticomputebackward(handle_, packed) : qor_dft_dfticomputeforward(handle_, packed))
      return false;
    if (inverse) std::copy_n(packed, n_, x);
    else
      for (int64_t k = (x[0] = packed[0], 1); 2 * k < n_; ++k) x[k] = packed[2 * k - 1], x[n_ - k] = packed[2 * k];
    return true;
  }

private:
  int64_t n_;
  dft_descriptor* handle_ = nullptr;
  bool ready_;
};

// Transforms one line x[0..n] at a time, with what the commit has prepared for its direction.
template<class R> class line_transform {
public:
  line_transform(const problem<R>& p, int d, ends pair, bool inverse)
      : n_(p.intervals(d)), pair_(pair), inverse_(inverse) {
    const int t = d == 1;  // the second direction of a box is always y
    handle_ = p.dimensions == 2 ? p.block.handle_2d : p.block.handles[t];
    tables_[0] = p.at(t ? pde_ipar::second_transform : pde_ipar::first_transform);
    if (pair == pp) tables_[1] = p.at(t ? pde_ipar::second_partner : pde_ipar::first_partner);
    for (int i = 0; i < 2; ++i) {
      std::copy_n(p.block.ipar + pde_ipar::transforms + (t + 2 * i) * pde_tt_ipar::entries, int(pde_tt_ipar::entries),
          ipar_[i]);
      ipar_[i][pde_tt_ipar::status] = 0;
      if (i == 0 || pair == pp) committed_ &= ipar_[i][pde_tt_ipar::intervals] == (pair == pp ? n_ / 2 : n_);
    }
    if (pair != pp) return;
    if (n_ % 2) circle_ = std::make_unique<odd_circle<R>>(n_);
    halves_.resize(n_ + 2);
  }

  bool operator()(R* x) {
    if (!committed_) return false;
    switch (pair_) {
      case dd: {
        const bool done = run(x, 0);
        x[0] = x[n_] = 0;
        return done;
      }
      case nn:
        if (!inverse_) x[0] *= 2, x[n_] *= 2;  // the commit has halved them
        return run(x, 0);
      case dn: {
        if (!inverse_) std::reverse(x, x + n_ + 1);
        const bool done = staggered(x);
        if (inverse_) std::reverse(x, x + n_ + 1);
        return done;
      }
      case nd: return staggered(x);
      default:
        return n_ % 2 ? circle_->run(x, halves_.data(), inverse_) && (inverse_ ? x[n_] = x[0] : x[n_] = 0, true)
                      : even_circle(x);
    }
  }

private:
  bool run(R* x, int which) {
    int64_t stat;
    (inverse_ ? transform_entries<R>::backward() : transform_entries<R>::forward())(
        x, &handle_, ipar_[which], tables_[which], &stat);
    return stat == 0;
  }
  bool staggered(R* x) {
    if (!inverse_) x[0] *= 2;
    const bool done = run(x, 0);
    x[n_] = 0;
    return done;
  }
  // The even part of the line through the cosine transform, to the places in front; the odd one through the sine
  // transform, to those from behind.
  bool even_circle(R* x) {
    const int64_t m = n_ / 2;
    R *const even = halves_.data(), *const odd = even + m + 1;
    even[0] = x[0], even[m] = x[m], odd[0] = 0;
    for (int64_t i = 1; i < m; ++i) {
      if (inverse_) even[i] = x[i], odd[i] = x[n_ - i];
      else even[i] = R(0.5) * (x[i] + x[n_ - i]), odd[i] = R(0.5) * (x[i] - x[n_ - i]);
    }
    const bool done = run(even, 1) && run(odd, 0);
    x[0] = even[0], x[m] = even[m], x[n_] = inverse_ ? x[0] : 0;
    for (int64_t i = 1; i < m; ++i) {
      if (inverse_) x[i] = even[i] + odd[i], x[n_ - i] = even[i] - odd[i];
      else x[i] = even[i], x[n_ - i] = odd[i];
    }
    return done;
  }

  int64_t n_, ipar_[2][pde_tt_ipar::entries];
  ends pair_;
  bool inverse_, committed_ = true;  // for this length and pair
  dft_descriptor* handle_;
  R* tables_[2];
  std::vector<R> halves_;
  std::unique_ptr<odd_circle<R>> circle_;
};

template<class R> void transform_lines(pde_kernel_block& block, int dimensions, int d, ends pair, bool inverse) {
  const problem<R> p{block, dimensions};
  const int64_t length = p.intervals(d) + 1, stored = p.points(d);
  // Compact lines begin with the first unknown, or the first mode, that there is.
  const int64_t first_point = p.compact() && lower_fixed(pair), first_mode = p.compact() && pair == dd;
  const int64_t from = inverse ? first_mode : first_point, to = inverse ? first_point : first_mode;
  p.each_strip(d, [&](int64_t along, int64_t across) {
    const bool in_place = along == 1 && stored == length;
    return
        [=, transform = line_transform<R>(p, d, pair, inverse),
            lines = std::vector<R>(in_place ? 0 : length * lanes<R>)](R* f, int64_t count, int64_t, int64_t) mutable {
          bool done = true;
          if (in_place) {
            for (int64_t w = 0; w < count; ++w) done &= transform(f + w * across);
            return done;
          }
          std::fill(lines.begin(), lines.end(), R(0));
          for (int64_t i = 0; i < stored; ++i)
            for (int64_t w = 0; w < count; ++w) lines[w * length + from + i] = f[w * across + i * along];
          for (int64_t w = 0; w < count; ++w) done &= transform(&lines[w * length]);
          for (int64_t i = 0; i < stored; ++i)
            for (int64_t w = 0; w < count; ++w) f[w * across + i * along] = lines[w * length + to + i];
          return done;
        };
  });
}

// A line of unknowns u_j, each linked to the next: the sum of links times differences, plus `excess` times u_j, is the
// right-hand side. The excess of a mode is its eigenvalue times `weight` and q times `mass`.
template<class R> struct chain {
  bool periodic = false;
  R before = 0, behind = 0;  // links to fixed ends
  std::vector<R> link, weight, mass, load;  // load: what the right-hand side is multiplied by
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

// Solves the systems of all modes along d. `first` is the place of the first unknown in a line. excess(i, j) gives
// eigenvalue and q of a mode; mode (0, 0) may be the one that determines no constant.
template<class R, class Excess>
void solve_chains(const problem<R>& p, int d, const chain<R>& c, int64_t first, bool singular, const Excess& excess) {
  const int64_t n = c.size(), stored = p.points(d);
  R whole = 0;
  for (const R mass : c.mass) whole += mass;
  p.each_strip(d, [&](int64_t along, int64_t across) {
    using strips = std::vector<strip<R>>;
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
      if (singular && i == 0 && j == 0) {  // what doesn't add up has no solution
        R sum = 0;
        for (int64_t k = 0; k < n; ++k) sum += u[k][0];
        for (int64_t k = 0; k < n; ++k) u[k][0] -= sum * (c.mass[k] / whole);
      }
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

// Even steps: everything is multiplied by the square of the step, the right-hand side already by the commit.
template<class R> void solve_even(pde_kernel_block& block, int dimensions, ends pair) {
  const problem<R> p{block, dimensions};
  const int d = dimensions - 1;
  constexpr auto one = [](int64_t) { return R(1); };
  chain<R> c = chain_between<R>(p.intervals(d), pair, one, one);
  if (c.size() == 0) return;
  std::fill(c.load.begin(), c.load.end(), R(1));
  const R* const x = static_cast<const R*>((dimensions == 2 ? block.x_table_2d : block.first_table)[p.precision]);
  const R* const y = static_cast<const R*>(block.second_table[p.precision]);
  // The tables have rounded a small q away beside 2, which the mode without an eigenvalue has nothing else than.
  bool free = true;
  for (int other = 0; other < d; ++other) {
    const int64_t* const sides = block.ipar + pde_ipar::sides + 2 * other;
    free &= sides[0] == sides[1] && sides[0] != pde_dirichlet;
  }
  const R h = p.reals()[d], q = p.reals()[pde_dpar::q] * h * h;
  solve_chains(p, d, c, lower_fixed(pair), block.singular, [&](int64_t i, int64_t j) -> mode_excess<R> {
    if (free && i == 0 && j == 0) return {0, block.singular ? 0 : q};
    return {dimensions == 2 ? x[i] - 2 : (x[i] - 1) + (y[j] - 1), 0};
  });
}

void solve_uneven(pde_kernel_block& block, ends pair) {
  const problem<float> p{block, 3};
  const float* const reciprocal = p.reals() + block.ipar[pde_ipar::reciprocal_steps];
  const chain<float> c = chain_between<float>(
      p.intervals(0), pair, [=](int64_t i) { return reciprocal[i]; }, [=](int64_t i) { return 1 / reciprocal[i]; });
  if (c.size() == 0) return;
  const float *const z = static_cast<const float*>(block.first_table[1]), *const y = static_cast<const float*>(
                                                                              block.second_table[1]);
  const float q = block.singular ? 0 : p.reals()[pde_dpar::q];
  solve_chains(p, 0, c, p.compact() ? 0 : lower_fixed(pair), block.singular,
      [&](int64_t j, int64_t k) -> mode_excess<float> { return {z[k] + y[j], q}; });
}

// Latitudes, all equations multiplied by the sine of theirs. A whole sphere has poles, where only mode 0 differs from
// 0.
template<class R> void solve_latitudes(pde_kernel_block& block, ends pair) {
  const problem<R> p{block, 2};
  const int64_t n = p.intervals(1);
  const R *const s = static_cast<const R*>(block.latitudes[p.precision]), *const eigenvalues = static_cast<const R*>(
                                                                              block.x_table_2d[p.precision]);
  const R h = p.reals()[1], q = p.precision ? R(block.q_single) : R(block.q_double);
  const R half_cosine = std::cos(h / 2), half_sine = std::sin(h / 4), cap = 2 * half_sine * half_sine / h;
  const auto link = [=](int64_t j) { return (s[j] + s[j + 1]) / (2 * half_cosine); };
  if (n < 2) return void(std::fill_n(p.f(), p.points(0) * p.points(1), R(0)));

  std::vector<R> mode_0;  // solved by itself before the others overwrite its poles
  if (pair == pp) {
    R* const f = p.f();
    const int64_t row = p.points(0);
    chain<R> c(n + 1);
    for (int64_t j = 0; j <= n; ++j) {
      c.mass[j] = j == 0 || j == n ? cap : s[j];
      if (j < n) c.link[j] = link(j);
    }
    std::vector<strip<R>> u(n + 1), r(n + 1);
    for (int64_t j = 1; j < n; ++j) u[j][0] = f[j * row];
    u[0][0] = f[row] / s[1] * cap, u[n][0] = f[(n - 1) * row] / s[n - 1] * cap;
    if (block.singular) {
      R sum = 0, whole = 0;
      for (int64_t j = 0; j <= n; ++j) sum += u[j][0], whole += c.mass[j];
      for (int64_t j = 0; j <= n; ++j) u[j][0] -= sum * (c.mass[j] / whole);
    }
    solve_strip<R>(c, strip<R>{}, strip<R>{} + (block.singular ? 0 : q), u.data(), r.data(), nullptr);
    for (const auto& each : u) mode_0.push_back(each[0]);
  }

  chain<R> c(n - 1);
  for (int64_t j = 1; j < n; ++j) c.link[j - 1] = link(j), c.weight[j - 1] = 1 / s[j], c.mass[j - 1] = s[j];
  c.before = link(0), c.behind = link(n - 1);
  solve_chains(p, 1, c, 1, false, [&](int64_t i, int64_t) -> mode_excess<R> { return {eigenvalues[i], q}; });
  for (std::size_t j = 0; j < mode_0.size(); ++j) p.f()[j * p.points(0)] = mode_0[j];
}

// What the name of a kernel asks for.
enum operation {
  ft_2d,
  inv_ft_2d,
  lu_2d,
  ft_3d_x,
  inv_ft_3d_x,
  ft_3d_y,
  inv_ft_3d_y,
  ft_3d_z,
  inv_ft_3d_z,
  lu_3d,
  lu_nonuniform_3d,
  lu_sph_2d
};
template<class R> void run(void** raw, operation what, ends pair) {
  pde_kernel_block& block = *reinterpret_cast<pde_kernel_block*>(raw);
  if (block.status < 0) return;  // a step before has failed
  try {
    switch (what) {
      case lu_2d: return solve_even<R>(block, 2, pair);
      case lu_3d: return solve_even<R>(block, 3, pair);
      case lu_sph_2d: return solve_latitudes<R>(block, pair);
      case lu_nonuniform_3d: return solve_uneven(block, pair);
      case ft_2d:
      case inv_ft_2d: return transform_lines<R>(block, 2, 0, pair, what == inv_ft_2d);
      default: return transform_lines<R>(block, 3, (what - ft_3d_x) / 2, pair, (what - ft_3d_x) % 2);
    }
  } catch (const std::bad_alloc&) { block.status = -1; }
}

}  // namespace

#define DEFINE(p, R, operation, pair) \
  void qor_pdepl_##p##_##operation##_##pair(void** block) { run<R>(block, operation, pair); }
QOR_PDE_KERNELS(DEFINE)

void qor_pdepl_pl_get_max_thread(int64_t* count, int64_t* stat) {
  *count = core::thread_count();
  *stat = 0;
}

}  // namespace qor
