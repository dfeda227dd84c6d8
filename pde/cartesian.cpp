// Helmholtz problems on rectangles and boxes: -div grad u + q u = f by the difference scheme of second order. All
// directions but one are transformed; for each mode a tridiagonal system along the last one remains.
#include <algorithm>

#include "kernel_tables.h"
#include "numeric/options.h"

namespace qor::pde {
namespace {

enum class scheme { rectangle, box, uneven_box };    // uneven: each interval in x has a step of its own

template<scheme S> inline constexpr int dimensions = S == scheme::rectangle ? 2 : 3;
template<scheme S> inline constexpr int transforms = dimensions<S> - 1;
// The direction of each transform, and behind them that of the linear systems.
template<scheme S>
inline constexpr int direction[3] = {S == scheme::uneven_box ? 2 : 0, 1, S == scheme::uneven_box ? 0 : 2};
// y for rectangles, z for even boxes, and x for uneven ones, whose steps differ there, so that
// this direction is the one left to the linear systems.
template<scheme S> inline constexpr int last_direction = direction<S>[transforms<S>];

// Indexed by direction; unknown_side by 2 * direction + upper, the numbering that the sides in
// ipar, side_values and the bc string share.
constexpr int64_t no_intervals[] = {message::no_x_intervals, message::no_y_intervals, message::no_z_intervals},
                  no_length[] = {message::no_x_length, message::no_y_length, message::no_z_length},
                  unknown_side[] = {message::unknown_ax, message::unknown_bx, message::unknown_ay, message::unknown_by,
                      message::unknown_az, message::unknown_bz};

template<class R, int D> using side_values = const R * [2 * D];

// Any other letter is not refused here: init stores what comes back and check_sides tests it at
// commit.
constexpr int64_t side_of(char letter) {
  return same_letter(letter, 'D')   ? pde_dirichlet
         : same_letter(letter, 'N') ? pde_neumann
         : same_letter(letter, 'P') ? pde_periodic
                                    : pde_unknown_side;
}

// Only records the problem in ipar and dpar; nothing is judged before commit, so the result is
// always 0. The entry for compact storage is read here, so the caller has to set it beforehand.
template<class R, int D>
int32_t init(
    const side_values<R, D>& ends, const int64_t* const (&n)[D], const char* bc, const R* q, QOR_PDE_STATE(R)) {
  const solver<R> s{ipar, dpar, stat};
  s.finish(pde_running);
  // print_diagnostics writes to the console while the entries for errors and warnings are
  // positive, otherwise to its log file.
  ipar[pde_ipar::errors] = ipar[pde_ipar::warnings] = ipar[pde_ipar::style] = 1;
  for (int side = 0; side < 2 * D; ++side) ipar[pde_ipar::sides + side] = side_of(bc[side]);
  for (int d = 0; d < D; ++d) {
    ipar[pde_ipar::sizes + d] = *n[d];
    // The whole length for now. set_up turns it into a step by dividing by the number of
    // intervals.
    dpar[pde_dpar::steps + d] = *ends[2 * d + 1] - *ends[2 * d];
    if constexpr (D == 3 && sizeof(R) == 4) {
      ipar[pde_ipar::full_sizes + d] = *n[d];
      const side_pair sides = sides_of(ipar, d);
      // Points are one more than the size, so this leaves just the stored rows. With n = 8,
      // Dirichlet at both ends gives 6, the 7 inner points; a periodic direction gives 7, its 8
      // distinct points; Neumann at both ends keeps 8 and all 9 points. The sides must be in ipar
      // already, hence the loop above.
      if (ipar[pde_ipar::compact])
        ipar[pde_ipar::sizes + d] -= (sides.lower != pde_neumann) + (sides.upper == pde_dirichlet);
    }
  }
  dpar[pde_dpar::q] = *q;
  // run_kernels measures q against this when it decides whether the problem is singular.
  dpar[pde_dpar::tolerance] = R(D == 2 && sizeof(R) == 4 ? 1e-4 : 1e-10);
  qor_pdepl_pl_get_max_thread(&ipar[pde_ipar::threads], stat);
  s.finish(pde_ok);
  return 0;
}

// The points of f, x fastest. `compact`: none on sides with Dirichlet values.
template<class R> struct grid {
  R* f;
  // Directions beyond the dimension keep one point, so the loops over a plane and the product
  // stride[2] * points[2], the number of all values, hold for rectangles too.
  int64_t points[3] = {1, 1, 1}, stride[3];
  bool compact;
  grid(R* f, const int64_t* ipar, int dimensions, bool compact) : f(f), compact(compact) {
    for (int d = 0; d < dimensions; ++d) points[d] = ipar[pde_ipar::sizes + d] + 1;
    stride[0] = 1, stride[1] = points[0], stride[2] = points[0] * points[1];
  }
  // Calls at(value of f, place on the side, place along direction `along`) for the points with that place in d.
  template<class At> void on_plane(int d, int64_t place, const At& at, int along = 0) const {
    // The two directions of the plane, the faster one first: y and z for d = 0, x and z for d = 1,
    // x and y for d = 2. The place on the side, i + j * points[a], is therefore also the order in
    // which the arrays of side values are read.
    const int a = d == 0, b = d == 2 ? 1 : 2;
    for (int64_t j = 0; j < points[b]; ++j)
      for (int64_t i = 0; i < points[a]; ++i)
        at(f[place * stride[d] + i * stride[a] + j * stride[b]], i + j * points[a], along == a ? i : j);
  }
};

struct side {
  int direction;
  bool upper;
};

// Folds the values g of one side into f: Dirichlet values into the row beside it, outward derivatives into its own.
// Derivatives count half of `neumann` twice; at both ends of direction `along`, if there is one, once for the last
// value and once for its neighbour.
template<class R>
void fold_side(const grid<R>& f, side at, int64_t condition, const R* g, R dirichlet, R neumann, int along) {
  // In compact storage a Dirichlet side has no row, so the outermost stored row is already the one
  // beside it, and `own` serves for it below. With two points in the direction, `beside` is the
  // row of the opposite side.
  const int64_t last = f.points[at.direction] - 1, own = at.upper ? last : 0, beside = at.upper ? last - 1 : 1;
  if (condition == pde_dirichlet)
    f.on_plane(
        at.direction, f.compact ? own : beside, [=](R& value, int64_t i, int64_t) { value += dirichlet * g[i]; });
  if (condition == pde_neumann) {
    // With -1 neither end is recognised and each value simply counts twice.
    const int64_t end = along < 0 ? -1 : f.points[along] - 1;
    // Distance in g between neighbours along `along`: 1 if that is the faster direction of the
    // side, otherwise a whole row. On a y side of a box, with `along` = z, it is points[0].
    const int64_t step = along == (at.direction == 0) ? 1 : f.points[at.direction == 0];
    f.on_plane(
        at.direction, own,
        [=](R& value, int64_t i, int64_t k) {
          value += end >= 0 && k == 0     ? neumann * (g[i] + g[i + step])
                   : end >= 0 && k == end ? neumann * (g[i] + g[i - step])
                                          : 2 * neumann * g[i];
        },
        along);
  }
}

// One commit call. Its steps talk through ipar and dpar: lay_out stores positions in ipar, and the
// later ones find their tables there through at(). A method returning false has recorded its
// failure already, so the callers just leave.
template<class R, scheme S> struct commitment : solver<R> {
  using solver<R>::ipar, solver<R>::dpar, solver<R>::fail, solver<R>::at;
  static constexpr int D = dimensions<S>;
  static constexpr bool uneven = S == scheme::uneven_box;
  dft_descriptor** const* handles;
  // A negative q doesn't stop the set-up. It is remembered so that the call ends with pde_warned
  // instead of pde_ok.
  bool negative_q = false;

  // Transforms, tables and steps need the true number of intervals. For uneven boxes `sizes` may
  // have been reduced by init, so the unreduced copy is taken.
  int64_t intervals(int d) const { return ipar[(uneven ? pde_ipar::full_sizes : pde_ipar::sizes) + d]; }

  // Judges the reduced sizes in compact storage: n = 2 between two Dirichlet sides has become 0
  // and is refused.
  bool check_sizes() const {
    for (int d = 0; d < D; ++d)
      if (ipar[pde_ipar::sizes + d] <= 0) return fail(no_intervals[d]);
    return true;
  }
  bool check_kind() const {
    // The unsigned comparison also catches negative values; check_sides relies on the same.
    if (uint64_t(ipar[pde_ipar::kind]) > (D == 2 ? 15 : 63))
      return fail(D == 2 ? message::kind_above_15 : message::kind_above_63);
    return true;
  }
  bool check_sides() const {
    for (int side = 0; side < 2 * D; ++side)
      if (uint64_t(ipar[pde_ipar::sides + side]) > pde_periodic) return fail(unknown_side[side]);
    return true;
  }

  bool set_up() {
    // Even boxes share init with uneven ones, so sizes may have been reduced for a storage that
    // the kernels of this scheme aren't given here.
    if (S == scheme::box && sizeof(R) == 4 && ipar[pde_ipar::compact]) return fail(message::compact_box);
    if ((D == 3 && !check_kind()) || !check_sides()) return false;
    constexpr int64_t half_periodic[] = {message::half_periodic_x, message::half_periodic_y,
        S == scheme::box && sizeof(R) == 8 ? message::half_periodic_z : message::mixed_box};
    // A periodic side makes sense only with its counterpart. The later steps look at the pair as a
    // whole, so this has to come before them.
    for (int d = 0; d < D; ++d) {
      const side_pair sides = sides_of(ipar, d);
      if ((sides.lower == pde_periodic) != (sides.upper == pde_periodic)) return fail(half_periodic[d]);
    }
    // Lengths become steps in place: length 1 with 8 intervals leaves 0.125. Each set-up therefore
    // needs a fresh init before it; a second one on the same dpar would divide again. fold_sides,
    // make_table and the scaling rely on the result.
    for (int d = 0; d < D; ++d) {
      if (dpar[d] <= 0) return fail(no_length[d]);
      dpar[d] /= R(intervals(d));
    }
    if (dpar[pde_dpar::q] < 0) {
      report(message::negative_q, ipar, dpar);
      negative_q = true;
    }
    // First of all, since table(t) and the transforms read their positions from ipar.
    lay_out();
    for (int t = 0; t < transforms<S>; ++t)
      clear_ends(table(t), intervals(direction<S>[t]), sides_of(ipar, direction<S>[t]).periodic());
    for (int t = 0; t < transforms<S>; ++t)
      if (!make_transforms(t)) return false;
    // The spectrum is written last, because make_transforms is handed the same tables.
    for (int t = 0; t < transforms<S>; ++t)
      if (!make_table(t)) return false;
    return true;
  }

  R* table(int t) const { return at(t ? pde_ipar::second_table : pde_ipar::first_table); }

  // Gives each table and each transform its range as a pair of entries, first and last place, one
  // range behind the other. A rectangle with n = 8 has the end of its table at 14 and the
  // transform from 15 to 27. commit puts the reciprocal steps of uneven boxes behind all of this,
  // so a longer range here must move them too.
  void lay_out() const {
    using namespace pde_ipar;
    const int64_t n = intervals(direction<S>[0]), m = intervals(direction<S>[1]);
    if (D == 2 && sides_of(ipar, 0).periodic()) return lay_out_circle(ipar, true);
    ipar[first_table] = pde_dpar::tables + 1;
    ipar[first_table + 1] = n + 6;
    if constexpr (D == 2) {
      ipar[first_transform] = n + 7;
      ipar[first_transform + 1] = n + 7 + 3 * n / 2;
    } else {
      ipar[second_table] = n + 7;
      ipar[second_table + 1] = n + m + 7;
      ipar[first_transform] = n + m + 8;
      // The order matters: the first pass stores where the second transform begins, and the second
      // pass reads it.
      for (int t = 0; t < 2; ++t) {
        const int begin = t ? second_transform : first_transform, partner = t ? second_partner : first_partner;
        const int64_t length = intervals(direction<S>[t]);
        if (sides_of(ipar, direction<S>[t]).periodic()) {
          ipar[begin + 1] = ipar[begin] + 3 * length / 4;
          ipar[partner] = ipar[begin + 1] + 1;
          ipar[partner + 1] = ipar[partner] + 3 * length / 4;
        } else {
          // The partner gets no room of its own and just repeats the end, so that the line behind
          // finds the next free place in both cases. For begin 20 and length 8 the range ends at
          // 33; in the periodic case it is split into 20 to 26 and 27 to 33. The next transform
          // begins at 34 either way.
          ipar[begin + 1] = ipar[begin] + 1 + 3 * length / 2;
          if (t == 0) ipar[partner] = ipar[partner + 1] = ipar[begin + 1];
        }
        if (t == 0) ipar[second_transform] = ipar[first_partner + 1] + 1;
      }
    }
  }

  // Periodic directions take two transforms of half their length: the tables of both stay, and the second descriptor.
  bool make_transforms(int t) const {
    const int d = direction<S>[t], begin = t ? pde_ipar::second_transform : pde_ipar::first_transform,
              partner = t ? pde_ipar::second_partner : pde_ipar::first_partner;
    const side_pair sides = sides_of(ipar, d);
    const int64_t n = intervals(d);
    // Both work through the same handle, so the first has to be released before the second is
    // made.
    nested_transform<R> first{*this, t, handles[t]}, second{*this, t + 2, handles[t]};
    if (!sides.periodic()) {
      // Mixed ends take the staggered cosine, two Neumann sides the cosine, two Dirichlet sides
      // the sine. Periodic pairs have left the choice already.
      const int64_t kind = !sides.same_ends() ? tt_staggered_cosine : sides.lower == pde_neumann ? tt_cosine : tt_sine;
      return first.make(n, kind, begin, table(t)) || fail(message::transform_not_committed, pde_transform_failed);
    }
    constexpr bool single_box = D == 3 && sizeof(R) == 4;  // which reports some failures under other names
    if (!first.make(n / 2, tt_sine, begin, table(t)) || !first.release())
      return fail(!single_box        ? message::sine_not_committed
                  : uneven || t == 1 ? message::transform_not_committed
                                     : message::transform_not_set_up,
          pde_transform_failed);
    return second.make(n / 2, tt_cosine, partner, table(t)) ||
           fail(single_box && t == 1 ? message::second_not_committed : message::cosine_not_committed,
               pde_transform_failed);
  }

  // What a transformed direction adds to the diagonal of the linear systems, and with it, once, q and the diagonal's 2.
  bool make_table(int t) const {
    const int d = direction<S>[t];
    const side_pair sides = sides_of(ipar, d);
    const bool mixed = !sides.same_ends();
    const R h = dpar[d], last = dpar[last_direction<S>], q = t == 0 ? dpar[pde_dpar::q] : 0;
    // set_up let only positive lengths through, so a zero can come just from underflow in its
    // division. It would be divided by below.
    if (h == 0) return fail(message::systems_failed, pde_zero_step);
    // The second difference with step h has the eigenvalues (2 / h * sin a)^2, where a is k pi /
    // (2n) for equal ends, k pi / n for periodic ones and (2k + 1) pi / (4n) for mixed ones. With
    // n = 8 the angles go in steps of pi / 16 or pi / 8, or take the odd multiples of pi / 32.
    const R turn = std::numbers::pi_v<R> / (sides.periodic() ? 1 : mixed ? 4 : 2);
    // Mixed ends begin with the odd multiple 1 and go on by 2. Compact storage between Dirichlet
    // sides has no row for mode 0, so it begins with mode 1.
    const int64_t first = mixed || (uneven && ipar[pde_ipar::compact] && sides.is(pde_dirichlet, pde_dirichlet));
    // Even schemes are multiplied by the square of the last step. For a box with q = 4 and last
    // step 0.5 the constants are 1 + 4 * 0.25 = 2 and 1, together 2 + q * last^2 = 3. Uneven boxes
    // have no common step to multiply by, so their tables hold the bare spectrum.
    write_spectrum(table(t), intervals(d), turn / R(intervals(d)), uneven ? 2 / h : 2 * last / h,
        uneven ? 0 : R(D == 2 ? 2 : 1) + q * last * last, first, 1 + mixed);
    return true;
  }

  // Weights are those of the difference equation, which even steps multiply by the square of the last one.
  void fold_sides(const grid<R>& f, const side_values<R, D>& g, const R* hx) const {
    // The order decides what shared edges keep: clearing in a later direction wipes what earlier
    // ones folded there, while later folds into rows cleared before stay.
    constexpr int order[] = {D == 2 ? 1 : 0, D == 2 ? 0 : 1, 2};
    for (int i = 0; i < D; ++i) {
      const int d = order[i];
      const side_pair sides = sides_of(ipar, d);
      // Rows of Dirichlet sides hold no unknowns, so the right-hand side is zeroed there; solve
      // writes the given values into them at the end.
      const auto clear_own = [&](bool upper) {
        if ((upper ? sides.upper : sides.lower) == pde_dirichlet && !f.compact)
          f.on_plane(d, upper ? f.points[d] - 1 : 0, [](R& value, int64_t, int64_t) { value = 0; });
      };
      // With a single interval the row beside one side is the other's own: on rectangles it keeps what it gets in y.
      const bool both_first = D == 2 && d == 1;
      if (both_first) clear_own(true);
      for (const bool upper : {false, true}) {
        if (!upper || !both_first) clear_own(upper);
        const int64_t condition = upper ? sides.upper : sides.lower, other = upper ? sides.lower : sides.upper;
        const R h = dpar[d], last = dpar[last_direction<S>];
        // The equation has the weight 1 / h^2 for the neighbour and 2 / h for the derivative, the
        // 2 being applied by fold_side. With h = 0.2 and last step 0.1 this gives 0.25 and 0.05.
        R dirichlet = last / h * (last / h), neumann = last * last / h;
        if (uneven) {
          dirichlet = 1 / (h * h), neumann = 1 / h;
          if (d == 0) {
            const int64_t n = intervals(0);
            // The difference for unequal steps: equal ones give back 1 / h^2, steps 0.5 and 0.25
            // at the lower side give 2 / (0.5 * 0.75) = 5.33. With a single interval there is no
            // next step, and 0 turns the weight into 2 / own^2.
            const R own = hx[upper ? n - 1 : 0], next = n == 1 ? 0 : hx[upper ? n - 2 : 1];
            dirichlet = 2 / (own * (own + next)), neumann = 1 / own;
          }
        } else if (d == last_direction<S>) {
          // The row beside the side is halved where it is a Neumann side itself.
          dirichlet = f.points[d] == 2 && other == pde_neumann ? 2 : 1, neumann = h;
        }
        fold_side(f, {d, upper}, condition, g[2 * d + upper], dirichlet, neumann, D == 2 ? 1 - d : d == 2 ? -1 : 2);
      }
    }
    // Only after all folding, since the weights above are meant for rows not yet halved. A row
    // where two Neumann sides meet is halved twice.
    for (int d = 0; d < D; ++d)
      for (const bool upper : {false, true})
        if (ipar[pde_ipar::sides + 2 * d + upper] == pde_neumann)
          f.on_plane(d, upper ? f.points[d] - 1 : 0, [](R& value, int64_t, int64_t) { value *= R(0.5); });
  }

  // The stored status tells which steps are still due. Their order is fixed: set-up makes the
  // steps, scaling uses the last of them, and the boundary comes after scaling because its weights
  // contain the square already.
  void commit(R* data, const side_values<R, D>& g, const R* hx) {
    const auto todo = stage::of(ipar[pde_ipar::status]);
    if (!todo) return void(fail(message::wrong_state, pde_wrong_stage));
    const grid<R> f(data, ipar, D, uneven && ipar[pde_ipar::compact]);
    if (!todo->nothing() && !check_sizes()) return;
    if (todo->set_up && !set_up()) return;
    if (!uneven && todo->scaling) {
      const R h = dpar[D - 1];
      // Without a set-up in this call the step comes from dpar as the caller hands it over, so it
      // is tested here again.
      if (!todo->set_up && h <= 0) return void(fail(D == 2 ? message::no_y_step : message::no_z_step));
      std::for_each_n(data, f.stride[2] * f.points[2], [square = h * h](R& value) { value *= square; });
    }
    if (todo->boundary) {
      // set_up would have made these checks; without it fold_sides still needs valid conditions.
      if (!todo->set_up && !(check_kind() && check_sides())) return;
      fold_sides(f, g, hx);
    }
    if (uneven) {
      for (int d = 0; d < D; ++d)
        if (intervals(d) < 0) return void(fail(no_intervals[d]));  // the table would begin in front of the array
      // Behind the ranges of lay_out: with 8 intervals in z and 4 in y these end at 41, and the
      // reciprocals begin at 43.
      const int64_t n = intervals(0), first = 5 * (intervals(1) + intervals(2)) / 2 + 13;
      ipar[pde_ipar::reciprocal_steps] = first;
      // One more entry than there are steps, the last one repeated: steps 0.5 and 0.25 give 2, 4,
      // 4. This runs in each uneven commit that gets here, so hx is needed even if nothing else is
      // left to do.
      for (int64_t i = 0; n > 0 && i <= n; ++i) dpar[first + i] = 1 / hx[std::min(i, n - 1)];
    }
    this->finish(negative_q ? pde_warned : pde_ok);
  }
};

template<class R, scheme S>
void commit(R* f, const side_values<R, dimensions<S>>& g, dft_descriptor** const* handles, QOR_PDE_STATE(R),
    const R* hx = nullptr) {
  commitment<R, S>{{ipar, dpar, stat}, handles}.commit(f, g, hx);
}

// `choice` refers to a static table of kernels<R>, which outlives any step.
struct solve_step {
  const kernel_choice& choice;
  int direction;
  int64_t failure;  // its message
};

// Transforms forwards, linear systems, then the inverse transforms in reverse order. Each step
// names the direction whose pair of conditions selects its kernel.
template<class R, scheme S> constexpr auto steps_of() {
  using k = kernels<R>;
  constexpr int64_t transform = message::box_transform_failed, systems = message::systems_failed;
  if constexpr (S == scheme::rectangle)
    return std::array{solve_step{k::ft_2d, 0, message::rectangle_transform_failed}, solve_step{k::lu_2d, 1, systems},
        solve_step{k::inv_ft_2d, 0, message::rectangle_transform_failed}};
  else if constexpr (S == scheme::box)
    return std::array{solve_step{k::ft_3d_x, 0, transform}, solve_step{k::ft_3d_y, 1, transform},
        solve_step{k::lu_3d, 2, systems}, solve_step{k::inv_ft_3d_y, 1, transform},
        solve_step{k::inv_ft_3d_x, 0, transform}};
  else
    return std::array{solve_step{k::ft_3d_y, 1, transform}, solve_step{k::ft_3d_z, 2, transform},
        solve_step{k::lu_nonuniform_3d, 0, systems}, solve_step{k::inv_ft_3d_z, 2, transform},
        solve_step{k::inv_ft_3d_y, 1, transform}};
}

// The status of the kernels, or `running` when there is no memory for their block.
template<class R, scheme S> int64_t run_kernels(const solver<R>& s, const grid<R>& f, dft_descriptor** const* handles) {
  // The block keeps a place for each precision: 0 for double, 1 for float.
  constexpr int precision = sizeof(R) == 4;
  const int64_t* const ipar = s.ipar;
  const kernel_run<R> block{s};
  if (!block.start(f.f)) return pde_running;
  if constexpr (S == scheme::rectangle) {
    block->x_table_2d[precision] = s.at(pde_ipar::first_table);
    block->handle_2d = *handles[0];
  } else {
    block->first_table[precision] = s.at(pde_ipar::first_table);
    block->second_table[precision] = s.at(pde_ipar::second_table);
    block->handles[0] = *handles[0], block->handles[1] = *handles[1];
    if (sizeof(R) == 4) block->compact = ipar[pde_ipar::compact] != 0;
  }
  // Without a side that fixes values and with q practically zero, a solution stays one when a
  // constant is added, and the systems are singular.
  bool free = true;
  for (int d = 0; d < dimensions<S>; ++d) free &= sides_of(ipar, d).free();
  const R h = S == scheme::uneven_box ? 0 : s.dpar[last_direction<S>];
  block->singular = free && counts_as_zero(s.dpar[pde_dpar::q], h * h, s.dpar[pde_dpar::tolerance]);

  constexpr int64_t unknown_pair = 7;
  constexpr auto steps = steps_of<R, S>();
  for (const solve_step& step : steps) {
    const uint64_t pair = sides_of(ipar, step.direction).number();
    // No kernel for a pair means that the conditions in ipar no longer fit. Earlier steps only
    // note this for the test behind the loop; the last one reports at once and sets another
    // status, so the two reports don't both occur. On a rectangle with a bad pair in x, the first
    // step notes it and the last one reports it.
    if (pair < std::size(step.choice) && step.choice[pair]) block.run(step.choice[pair], step.failure);
    else if (&step != &steps.back()) block->status = unknown_pair;
    else report(message::changed_conditions, ipar, s.dpar), block->status = pde_bad_argument;
  }
  // Of the solutions that differ by a constant, this settles on one by taking out the mean, and
  // tells the caller with a warning.
  if (block->singular && block->status == 0) {
    report(message::no_constant, ipar, s.dpar);
    remove_mean(f.f, f.points);
    return pde_warned;
  }
  if (block->status == unknown_pair) {
    report(message::changed_conditions, ipar, s.dpar);
    return pde_bad_argument;
  }
  return block->status;
}

template<class R, scheme S>
void solve(R* data, const side_values<R, dimensions<S>>& g, dft_descriptor** const* handles, QOR_PDE_STATE(R)) {
  constexpr int D = dimensions<S>;
  const solver<R> s{ipar, dpar, stat};
  // Only after a commit that ended well or with a warning; compared unsigned, negative states are
  // refused too.
  if (uint64_t(ipar[pde_ipar::status]) > pde_warned) return void(s.fail(message::wrong_state, pde_wrong_stage));
  for (int d = 0; d < D; ++d)
    if (ipar[pde_ipar::sizes + d] <= 0) return void(s.fail(no_intervals[d]));
  s.finish(pde_running);
  const grid<R> f(data, ipar, D, S == scheme::uneven_box && ipar[pde_ipar::compact]);
  const int64_t result = run_kernels<R, S>(s, f, handles);
  s.finish(result);
  // After a failure f stays as the kernels left it, without the side values.
  if (uint64_t(result) > pde_warned) return;
  // Commit zeroed these rows. Directions go upwards, so on an edge shared by two Dirichlet sides
  // the value of the later direction remains: y wins over x at the corners of a rectangle.
  if (!f.compact)
    for (int d = 0; d < D; ++d)
      for (const bool upper : {false, true})
        if (ipar[pde_ipar::sides + 2 * d + upper] == pde_dirichlet)
          f.on_plane(d, upper ? f.points[d] - 1 : 0,
              [side = g[2 * d + upper]](R& value, int64_t i, int64_t) { value = side[i]; });
  // Comes after finish, so the stored status is pde_ok even when the result was a warning.
  ipar[pde_ipar::status] = pde_ok;
}

template<int N> void release(dft_descriptor** const (&handles)[N], int64_t* ipar, int64_t* stat) {
  // The callers have no array of reals to give, and solver wants one.
  float no_reals[1] = {};
  const solver<float> s{ipar, no_reals, stat};
  *stat = pde_running;
  bool released = true;
  // `&=` doesn't short-circuit, so the remaining handles are released even if an earlier one
  // fails.
  for (int t = 0; t < N; ++t) released &= nested_transform<float>{s, t, handles[t]}.release();
  if (!released)
    s.fail(N == 1 ? message::transform_not_released : message::transforms_not_released, pde_transform_failed);
  else s.finish(pde_ok);
}

}  // namespace
}  // namespace qor::pde

namespace qor {

using pde::scheme;

// Lower before upper, direction by direction, as init and fold_sides index them by 2 * direction +
// upper. These lists use the parameter names of the QOR_PDE macros.
#define ENDS_2D {ax, bx, ay, by}
#define ENDS_3D {ax, bx, ay, by, az, bz}
#define SIDES_2D {g_ax, g_bx, g_ay, g_by}
#define SIDES_3D {g_ax, g_bx, g_ay, g_by, g_az, g_bz}
#define STATE ipar, dpar, stat
#define DEFINE(p, R)                                                  \
  int32_t qor_pdepl_ry4_##p##_init_helmholtz_2d(QOR_PDE_INIT_2D(R)) { \
    return pde::init<R, 2>(ENDS_2D, {nx, ny}, bc, q, STATE);          \
  }                                                                   \
  int32_t qor_pdepl_ry4_##p##_init_helmholtz_3d(QOR_PDE_INIT_3D(R)) { \
    return pde::init<R, 3>(ENDS_3D, {nx, ny, nz}, bc, q, STATE);      \
  }                                                                   \
  void qor_pdepl_ry4_##p##_commit_helmholtz_2d(QOR_PDE_RUN_2D(R)) {   \
    pde::commit<R, scheme::rectangle>(f, SIDES_2D, &handle_x, STATE); \
  }                                                                   \
  void qor_pdepl_ry4_##p##_helmholtz_2d(QOR_PDE_RUN_2D(R)) {          \
    pde::solve<R, scheme::rectangle>(f, SIDES_2D, &handle_x, STATE);  \
  }                                                                   \
  void qor_pdepl_ry4_##p##_commit_helmholtz_3d(QOR_PDE_RUN_3D(R)) {   \
    dft_descriptor** const handles[] = {handle_x, handle_y};          \
    pde::commit<R, scheme::box>(f, SIDES_3D, handles, STATE);         \
  }                                                                   \
  void qor_pdepl_ry4_##p##_helmholtz_3d(QOR_PDE_RUN_3D(R)) {          \
    dft_descriptor** const handles[] = {handle_x, handle_y};          \
    pde::solve<R, scheme::box>(f, SIDES_3D, handles, STATE);          \
  }
QOR_FOR_REAL(DEFINE)

int32_t qor_pdepl_ry4_s_init_helmholtz_nonuniform_3d(QOR_PDE_INIT_3D(float)) {
  return pde::init<float, 3>(ENDS_3D, {nx, ny, nz}, bc, q, STATE);
}
// Written out, as hx stands between the reals and stat. The solver below takes no hx, because
// commit has left the reciprocal steps in spar.
void qor_pdepl_ry4_s_commit_helmholtz_nonuniform_3d(float* f, QOR_PDE_SIDES_3D(float), dft_descriptor** handle_x,
    dft_descriptor** handle_y, int64_t* ipar, float* spar, const float* hx, int64_t* stat) {
  dft_descriptor** const handles[] = {handle_x, handle_y};
  pde::commit<float, scheme::uneven_box>(f, SIDES_3D, handles, ipar, spar, stat, hx);
}
void qor_pdepl_ry4_s_helmholtz_nonuniform_3d(QOR_PDE_RUN_3D(float)) {
  dft_descriptor** const handles[] = {handle_x, handle_y};
  pde::solve<float, scheme::uneven_box>(f, SIDES_3D, handles, STATE);
}

void qor_pdepl_ry4_free_helmholtz_2d(dft_descriptor** handle_x, int64_t* ipar, int64_t* stat) {
  pde::release({handle_x}, ipar, stat);
}
void qor_pdepl_ry4_free_helmholtz_3d(
    dft_descriptor** handle_x, dft_descriptor** handle_y, int64_t* ipar, int64_t* stat) {
  pde::release({handle_x, handle_y}, ipar, stat);
}

}  // namespace qor
