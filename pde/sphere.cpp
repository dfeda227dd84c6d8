// Helmholtz problems on the sphere, by longitude and latitude: between Dirichlet values on all four sides (np), or on
// whole circles of latitude (p), whose ends are poles or Dirichlet values.
#include <bit>

#include "kernel_tables.h"

namespace qor::pde {
namespace {

// An arc gets by with one sine transform over nx intervals. A circle needs a sine and a cosine
// transform, each over nx/2.
enum class longitudes { arc, circle };
using enum longitudes;

// Leaves whole lengths in dpar[0] and dpar[1] and the caller's own q. The commit that sets up
// turns these into steps and a multiplied q, in place.
template<class R, longitudes L> int32_t init(QOR_PDE_INIT_SPH(R)) {
  const solver<R> s{ipar, dpar, stat};
  const R tolerance = R(sizeof(R) == 4 ? 1e-4 : 1e-10);
  s.finish(pde_running);
  ipar[pde_ipar::errors] = ipar[pde_ipar::warnings] = ipar[pde_ipar::style] = 1;
  // 0 stands for a circle's problem that reaches from pole to pole, with ay near 0 and by near pi.
  // Anything else is 1, as with ay = 0 and by = pi/2, where one end has Dirichlet values.
  ipar[pde_ipar::kind] = L == arc || std::abs(*ay) > tolerance || std::abs(std::numbers::pi_v<R> - *by) > tolerance;
  ipar[pde_ipar::sizes] = *nx, ipar[pde_ipar::sizes + 1] = *ny;
  dpar[0] = *bx - *ax, dpar[1] = *by - *ay, dpar[2] = *ay;
  dpar[pde_dpar::q] = *q;
  dpar[pde_dpar::tolerance] = tolerance;
  qor_pdepl_pl_get_max_thread(&ipar[pde_ipar::threads], stat);
  s.finish(pde_ok);
  return 0;
}

// Keeps a real in an integer entry of ipar without rounding, so that a later comparison is exact.
// 1.0f becomes 1065353216.
template<class R> int64_t bits_of(R value) {
  if constexpr (sizeof(R) == 4) return std::bit_cast<int32_t>(value);
  else return std::bit_cast<int64_t>(value);
}

// One commit. The handles belong to the caller, and the array of their addresses has to last only
// as long as the call.
template<class R, longitudes L> struct commitment : solver<R> {
  using solver<R>::ipar, solver<R>::dpar, solver<R>::fail, solver<R>::at;
  dft_descriptor** const* handles;
  bool negative_q = false;

  int64_t nx() const { return ipar[pde_ipar::sizes]; }
  int64_t ny() const { return ipar[pde_ipar::sizes + 1]; }
  // Steps and q as a commit has left them are taken for that, not for lengths and another q.
  bool is_stored(int entry, R value) const { return ipar[entry] == bits_of(value); }

  // A circle's nx must be even, because its transforms have length nx/2 and the cleared entries of
  // the table lie around its middle.
  bool check_sizes() const {
    if (nx() <= 0) return fail(message::no_longitudes);
    if (ny() <= 0) return fail(message::no_y_intervals);
    if (L == circle && nx() % 2) return fail(message::odd_circle);
    return true;
  }

  // Lays out ipar, then commits the transforms while the first table still holds the zeros that
  // they check. The eigenvalues overwrite these zeros later, so make_tables has to come after
  // this.
  bool set_up() {
    // As an unsigned number a negative flag is huge, so this lets through 0 and 1 alone.
    if (uint64_t(ipar[pde_ipar::warnings]) > 1) return fail(message::unknown_warnings);
    lay_out_circle(ipar, L == circle);
    if (L == arc) ipar[pde_ipar::second_transform] = ipar[pde_ipar::second_transform + 1] = 0;
    std::fill_n(&ipar[pde_ipar::committed_steps], 3, 0);
    R* const table = at(pde_ipar::first_table);
    clear_ends(table, nx(), L == circle);
    if (L == arc) table[nx() + 1] = 0;
    // Only a warning: the commit goes on and ends with pde_warned instead of pde_ok.
    if (dpar[pde_dpar::q] < 0) {
      report(message::negative_sphere_q, ipar, dpar);
      negative_q = true;
    }
    nested_transform<R> sine{*this, 0, handles[0]};
    if (L == arc)
      return sine.make(nx(), tt_sine, pde_ipar::first_transform, table) ||
             fail(message::sine_not_committed, pde_transform_failed);
    // Block 2, not 1: release finds the transforms by the same even numbers.
    nested_transform<R> cosine{*this, 2, handles[1]};
    sine.prepare(nx() / 2, tt_sine, pde_ipar::first_transform);
    cosine.prepare(nx() / 2, tt_cosine, pde_ipar::first_partner);
    if (!sine.commit(pde_ipar::first_transform, table)) return fail(message::sine_not_committed, pde_transform_failed);
    return cosine.commit(pde_ipar::first_partner, table) || fail(message::cosine_not_committed, pde_transform_failed);
  }

  // Divides the lengths in dpar by nx and ny, so it must see lengths and not steps. A caller who
  // asks for a new set-up has to put both lengths back first.
  bool make_tables() const {
    R* const latitudes = at(pde_ipar::second_table);
    // Needs the whole height, so it stands before the division below. Adding and subtracting the
    // start rounds the height as the end latitude is rounded; without that the last digits of the
    // sines may differ.
    const R from = dpar[2], step = (from + dpar[1] - from) / R(ny());
    for (int64_t j = 0; j <= ny(); ++j) latitudes[j] = R(std::sin(double(R(j) * step + from)));
    constexpr int64_t no_length[] = {message::no_width, message::no_height};
    for (int d = 0; d < 2; ++d) {
      if (dpar[d] <= 0) return fail(no_length[d]);
      dpar[d] /= R(ipar[pde_ipar::sizes + d]);
      ipar[pde_ipar::committed_steps + d] = bits_of(dpar[d]);
    }
    // A tiny width can become 0 when divided, and a commit whose steps are all skipped has not
    // checked nx.
    if (nx() == 0 || dpar[0] == 0) return fail(message::no_eigenvalues, pde_zero_step);
    constexpr R turn = std::numbers::pi_v<R> / (L == arc ? 2 : 1);
    // Eigenvalues of the second difference in longitude, times the squared latitude step. With nx
    // = 4 and equal steps, entry 2 is 4 sin(pi/2)^2 = 4 on a circle and 4 sin(pi/4)^2 = 2 on an
    // arc.
    write_spectrum(at(pde_ipar::first_table), nx(), turn / R(nx()), 2 * dpar[1] / dpar[0], R(0));
    return true;
  }

  // Multiplies f in place at every call, so f must hold a new right-hand side each time. `fresh`
  // means that this commit has also set up, and make_tables has already checked the steps.
  bool scale(R* f, bool fresh) const {
    const R h = dpar[1], *latitudes = at(pde_ipar::second_table);
    if (!fresh && h <= 0) return fail(message::no_latitude_step);
    if (dpar[0] == 0) return fail(message::no_longitude_step, pde_zero_step);
    R& q = dpar[pde_dpar::q];
    // q is multiplied once. With h = 0.5 a q of 8 becomes 2; the next commit finds the bits of 2
    // and leaves it.
    if (fresh || !is_stored(pde_ipar::committed_q, q)) ipar[pde_ipar::committed_q] = bits_of(q *= h * h);
    for (int64_t j = 0; j <= ny(); ++j) {
      const R weight = latitudes[j] * (h * h);
      for (int64_t i = 0; i <= nx(); ++i) f[j * (nx() + 1) + i] *= weight;
    }
    return true;
  }

  // The status says which steps to skip: 99 leaves only the scaling. The result then overwrites
  // it, so a caller sets it again before another partial commit.
  void commit(R* f) {
    const auto todo = stage::of(ipar[pde_ipar::status]);
    if (!todo) return void(fail(message::wrong_sphere_state, pde_wrong_stage));
    if (!todo->nothing() && !check_sizes()) return;
    if (todo->set_up && !set_up()) return;
    const bool uses_tables = L == circle || todo->scaling;
    // Positions count from 1, so 0 or less can't be one, and at() would point before dpar.
    if (uses_tables && ipar[pde_ipar::second_table] <= 0)
      return void(fail(message::wrong_sphere_state, pde_wrong_stage));  // no set-up yet
    const bool has_steps =
        is_stored(pde_ipar::committed_steps, dpar[0]) && is_stored(pde_ipar::committed_steps + 1, dpar[1]);
    // A circle also accepts new lengths without a set-up. If either differs from its stored step,
    // both are divided, so both must be given as lengths.
    if ((todo->set_up || (L == circle && !has_steps)) && !make_tables()) return;
    if (todo->scaling && !scale(f, todo->set_up)) return;
    this->finish(negative_q ? pde_warned : pde_ok);
  }
};

// Whether ipar still describes what a commit lays out.
bool has_layout(const int64_t* ipar, bool periodic) {
  // Only the entries in front of the transforms' blocks are filled and compared.
  int64_t expected[pde_ipar::entries];
  std::copy_n(ipar, int(pde_ipar::transforms), expected);
  lay_out_circle(expected, periodic);
  // Laying out again changes nothing unless sizes or positions have changed. After a commit with
  // nx = 8 the first table ends at 15; if nx is then set to 10, 17 is expected.
  return std::equal(ipar, ipar + pde_ipar::transforms, expected);
}

// Transforms f along the longitudes, solves the systems across the latitudes that this separates,
// and transforms back, all through one block. Without memory for the block the result is
// pde_running.
template<class R, longitudes L> int64_t run_kernels(const solver<R>& s, R* f, dft_descriptor* handle) {
  using k = kernels<R>;
  constexpr int precision = sizeof(R) == 4;
  const kernel_run<R> block{s};
  if (!block.start(f)) return pde_running;
  const R h = s.dpar[1], q = s.dpar[pde_dpar::q];
  block->x_table_2d[precision] = s.at(pde_ipar::first_table);
  block->latitudes[precision] = s.at(pde_ipar::second_table);
  if constexpr (precision) block->q_single = q;
  else block->q_double = q;
  block->handle_2d = handle;
  const int64_t kind = L == arc ? 1 : s.ipar[pde_ipar::kind];
  // The commit has multiplied q by h^2, so the division recovers the caller's q for the test.
  // Dirichlet values anywhere fix the constant, hence only kind 0 can be singular.
  block->singular = kind == 0 && counts_as_zero(q / (h * h), h * h, s.dpar[pde_dpar::tolerance]);

  constexpr int pair = L == arc ? 0 : 6;             // of the longitudes
  // Positive, because run() takes a negative status for a kernel's failure and would replace it.
  constexpr int64_t unknown_kind = 7;
  block.run(k::ft_2d[pair], message::rectangle_transform_failed);
  if (uint64_t(kind) <= 1) block.run(kind ? k::lu_between_latitudes : k::lu_sphere, message::systems_failed);
  else block->status = unknown_kind;
  block.run(k::inv_ft_2d[pair], message::rectangle_transform_failed);
  if (block->singular && block->status == 0) {
    report(message::no_constant, s.ipar, s.dpar);
    // The plain mean over all (nx+1)(ny+1) points, not weighted by latitude.
    remove_mean(f, {s.ipar[pde_ipar::sizes] + 1, s.ipar[pde_ipar::sizes + 1] + 1, 1});
    return pde_warned;
  }
  if (block->status == unknown_kind) {
    report(message::changed_conditions, s.ipar, s.dpar);
    return pde_bad_argument;
  }
  return block->status;
}

// Expects f and the tables as a commit has left them, and a status from 0 to pde_warned; a
// negative one fails the unsigned comparison.
template<class R, longitudes L> void solve(R* f, dft_descriptor** handle, QOR_PDE_STATE(R)) {
  const solver<R> s{ipar, dpar, stat};
  if (uint64_t(ipar[pde_ipar::status]) > pde_warned) return void(s.fail(message::wrong_sphere_state, pde_wrong_stage));
  for (int d = 0; d < 2; ++d)
    if (ipar[pde_ipar::sizes + d] <= 0) return void(s.fail(d ? message::no_latitudes : message::no_longitudes));
  s.finish(pde_running);
  const bool moved = !has_layout(ipar, L == circle);
  if (moved) report(message::other_layout, ipar, dpar);
  const int64_t result = run_kernels<R, L>(s, f, *handle);
  // A changed layout turns success into a warning but never hides an error.
  s.finish(result == pde_ok && moved ? pde_warned : result);
}

// The second transform stays when the first can't be released.
template<int N> void release(dft_descriptor** const (&handles)[N], int64_t* ipar, int64_t* stat) {
  // Releasing uses no reals and is the same for both precisions; this only gives the reports an
  // address.
  double no_reals[1] = {};
  const solver<double> s{ipar, no_reals, stat};
  *stat = pde_running;
  for (int t = 0; t < N; ++t)
    if (!nested_transform<double>{s, 2 * t, handles[t]}.release())
      return void(s.fail(t ? message::cosine_not_released : message::sine_not_released, pde_transform_failed));
  s.finish(pde_ok);
}

}  // namespace
}  // namespace qor::pde

namespace qor {

using enum pde::longitudes;

// In the order of the members of solver, which {STATE} fills one by one.
#define STATE ipar, dpar, stat
// The solve on a circle passes on only the cosine handle; its sine handle stays unnamed and
// unused.
#define DEFINE(p, R)                                                                                      \
  int32_t qor_pdepl_ry4_##p##_init_sph_np(QOR_PDE_INIT_SPH(R)) {                                          \
    return pde::init<R, arc>(ax, bx, ay, by, nx, ny, q, STATE);                                           \
  }                                                                                                       \
  int32_t qor_pdepl_ry4_##p##_init_sph_p(QOR_PDE_INIT_SPH(R)) {                                           \
    return pde::init<R, circle>(ax, bx, ay, by, nx, ny, q, STATE);                                        \
  }                                                                                                       \
  void qor_pdepl_ry4_##p##_commit_sph_np(QOR_PDE_RUN_SPH_NP(R)) {                                         \
    pde::commitment<R, arc>{{STATE}, &handle_sin}.commit(f);                                              \
  }                                                                                                       \
  void qor_pdepl_ry4_##p##_commit_sph_p(QOR_PDE_RUN_SPH_P(R)) {                                           \
    dft_descriptor** const handles[] = {handle_sin, handle_cos};                                          \
    pde::commitment<R, circle>{{STATE}, handles}.commit(f);                                               \
  }                                                                                                       \
  void qor_pdepl_ry4_##p##_sph_np(QOR_PDE_RUN_SPH_NP(R)) { pde::solve<R, arc>(f, handle_sin, STATE); }    \
  void qor_pdepl_ry4_##p##_sph_p(R* f, dft_descriptor**, dft_descriptor** handle_cos, QOR_PDE_STATE(R)) { \
    pde::solve<R, circle>(f, handle_cos, STATE);                                                          \
  }
QOR_FOR_REAL(DEFINE)

void qor_pdepl_ry4_free_sph_np(dft_descriptor** handle_sin, int64_t* ipar, int64_t* stat) {
  pde::release({handle_sin}, ipar, stat);
}
void qor_pdepl_ry4_free_sph_p(dft_descriptor** handle_sin, dft_descriptor** handle_cos, int64_t* ipar, int64_t* stat) {
  pde::release({handle_sin, handle_cos}, ipar, stat);
}

}  // namespace qor
