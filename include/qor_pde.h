// Poisson and Helmholtz solvers, -div grad u + q u = f, and the trigonometric transforms beneath them.
//
//   const int64_t n = 4;                                               // intervals in x and y: 25 points
//   const double from = 0, to = 1, q = 2, one[] = {1, 1, 1, 1, 1};     // u = 1 on every side
//   double f[25], reals[5 * (n + n) / 2 + 16];
//   for (double& value : f) value = 2;
//   int64_t integers[qor::pde_ipar::entries] = {}, stat;
//   qor::dft_descriptor* handle = nullptr;
//   qor::qor_pdepl_ry4_d_init_helmholtz_2d(&from, &to, &from, &to, &n, &n, "DDDD", &q, integers, reals, &stat);
//   qor::qor_pdepl_ry4_d_commit_helmholtz_2d(f, one, one, one, one, &handle, integers, reals, &stat);
//   qor::qor_pdepl_ry4_d_helmholtz_2d(f, one, one, one, one, &handle, integers, reals, &stat);
//   qor::qor_pdepl_ry4_free_helmholtz_2d(&handle, integers, &stat);    // f holds u: 1 everywhere
//
// A solver runs in four calls: init, commit, solve, free; a transform in init, commit, forward or backward, free. All
// state lies in two arrays of the caller, who may change their entries between the calls. Everything is passed by
// address. Each call leaves a pde_status in `stat` and in the status entry.
//
// What callers have to know:
// - The reals of a solver take 5 (nx + ny + nz) / 2 + 16 entries, those of a transform 5 n / 2 + 2; nobody checks.
// - Handles start as null, ipar with zeros: `kind` is tested, but few inits set it, and `compact` is an input of some.
// - A commit turns lengths into steps and makes new transforms. Before another one with stage 0: free and init.
// - For a new right-hand side, store stage 9 in the status entry, commit and solve again.
// - A negative q is solved with a warning, without pivoting.
// - A periodic direction takes four intervals or more, unless it is the last one (the first of uneven boxes).
#pragma once
#include "dft_descriptor.h"
#include "qor_core.h"

namespace qor {

enum pde_status : int64_t {
  pde_ok = 0,
  pde_warned = 1,                // a negative q; a solution fixed only up to a constant; ends that aren't zero
  pde_replaced = 10,             // transforms: a default has taken the place of a parameter; 11: and warned
  pde_zero_step = -2,
  pde_bad_argument = -100,       // the message names it
  pde_zero_in_tables = -200,
  pde_transform_failed = -1000,
  pde_wrong_stage = -10000,      // the status entry allows no such call: a failure before, or no commit
  pde_running = -99999           // stays where a solve has got no memory
};

// Entries of a transform's integers. Its reals hold the tolerance of the boundary checks and, from entry 2 on, tables.
namespace pde_tt_ipar {
enum entry {
  intervals = 0,
  errors = 1,      // messages: 0 none, positive on the console, negative into the log file
  warnings = 2,    // likewise
  kind = 5,
  status = 6,      // a call that finds it non-zero refuses to work: also after a commit with a warning
  set_up = 7,      // 0: the commit only checks
  style = 8,       // 0: the other set of message texts
  threads = 9,     // that will compute with one handle at once
  plain = 10,      // non-zero: no boundary checks, no scaling
  entries = 20     // that a solver keeps for each
};
}
namespace pde_tt_dpar {
enum entry { tolerance = 0, tables = 2 };
}

// What trig_kernels.h computes: forward and backward are inverse to each other.
enum tt_kind : int64_t {
  tt_sine,
  tt_cosine,
  tt_staggered_cosine,
  tt_staggered_sine,
  tt_staggered2_cosine,
  tt_staggered2_sine
};

// Entries of a solver's integers. Positions count entries of the reals from 1, the entry `reciprocal_steps` from 0.
namespace pde_ipar {
enum entry {
  status = 0,
  errors = 1,                 // messages, as for transforms
  warnings = 2,
  compact = 4,                // non-zero: f holds nothing but unknowns (single-precision boxes with uneven steps)
  kind = 5,                   // sphere: 1 where both ends of the latitudes have Dirichlet values, 0 for poles
  sides = 6,                  // pde_side of x = ax, x = bx, y = ay, ...
  sizes = 12,                 // numbers of intervals
  first_table = 15,           // positions: begin and end of each region
  second_table = 17,
  first_transform = 19,
  second_transform = 21,
  style = 23,
  threads = 24,
  first_partner = 25,         // second transform of a periodic direction
  second_partner = 27,
  committed_steps = 29,       // sphere: steps and q as the last commit stored them, as bits
  committed_q = 31,
  transforms = 40,            // pde_tt_ipar of the first and second direction, then of their partners
  reciprocal_steps = 120,
  full_sizes = 122,           // as given to the single-precision init of boxes
  entries = 125
};
}
namespace pde_dpar {
enum entry { steps = 0, q = 3, tolerance = 4, tables = 5 };  // lengths before the commit
}

enum pde_side : int64_t { pde_dirichlet, pde_neumann, pde_periodic, pde_unknown_side = -1 };

// What a solve hands to the core's kernels. Pairs hold a double caller's value first, a single one's second.
struct pde_kernel_block {
  void *f[2], *parameters[2], *x_table_2d[2];
  void *first_table[2], *second_table[2];
  int64_t* ipar;
  void* latitudes[2];
  double q_double;
  float q_single;
  int64_t sizes[3];
  int64_t singular;
  int64_t status;             // a kernel that fails makes it negative
  int64_t compact;
  dft_descriptor *handle_2d, *handles[2];
  int64_t unused, zeros[14];
};
static_assert(offsetof(pde_kernel_block, first_table) == 6 * 8 && offsetof(pde_kernel_block, ipar) == 10 * 8 &&
              offsetof(pde_kernel_block, q_double) == 13 * 8 && offsetof(pde_kernel_block, sizes) == 15 * 8 &&
              offsetof(pde_kernel_block, singular) == 18 * 8 && offsetof(pde_kernel_block, compact) == 20 * 8 &&
              offsetof(pde_kernel_block, handle_2d) == 21 * 8 && offsetof(pde_kernel_block, zeros) == 25 * 8 &&
              sizeof(pde_kernel_block) == 312);

// Transforms. Every function has two names. f holds n+1 values (kinds 4 and 5: n).
//   init(n, kind, ipar, dpar, stat), commit, forward and backward(f, handle, ipar, dpar, stat), free(handle, ipar,
//   stat)
#define QOR_TT_INIT(R) const int64_t *n, const int64_t *kind, int64_t *ipar, R *dpar, int64_t *stat
#define QOR_TT_RUN(R) R *f, dft_descriptor **handle, int64_t *ipar, R *dpar, int64_t *stat
#define QOR_TT_FREE dft_descriptor **handle, int64_t *ipar, int64_t *stat
#define QOR_TT_ROUTINES(X, prefix, R)                           \
  X(qor_pdett_##prefix##_init_trig_transform, QOR_TT_INIT(R))   \
  X(qor_pdett_##prefix##_commit_trig_transform, QOR_TT_RUN(R))  \
  X(qor_pdett_##prefix##_forward_trig_transform, QOR_TT_RUN(R)) \
  X(qor_pdett_##prefix##_backward_trig_transform, QOR_TT_RUN(R))
#define QOR_TT_DECLARE(name, ...) QOR_EXPORT void name(__VA_ARGS__);
QOR_TT_ROUTINES(QOR_TT_DECLARE, ry4_d, double)
QOR_TT_ROUTINES(QOR_TT_DECLARE, ry4__d, double)
QOR_TT_ROUTINES(QOR_TT_DECLARE, ry4_s, float)
QOR_TT_ROUTINES(QOR_TT_DECLARE, ry4__s, float)
QOR_TT_DECLARE(qor_pdett_ry4_free_trig_transform, QOR_TT_FREE)
QOR_TT_DECLARE(qor_pdett_ry4__free_trig_transform, QOR_TT_FREE)
#undef QOR_TT_DECLARE

// Solvers. f holds (nx+1)(ny+1)(nz+1) values, x fastest; g_ax to g_bz hold the values, or outward derivatives, of u on
// each side, laid out like f there. `bc` has a letter for each side: D, N or P. Where there is no z:
//   init(ax, bx, ay, by, nx, ny, bc, q, ipar, dpar, stat)
//   commit and solve(f, g_ax, g_bx, g_ay, g_by, handle_x, ipar, dpar, stat), free(handle_x, ipar, stat)
#define QOR_PDE_SIDES_2D(R) const R *g_ax, const R *g_bx, const R *g_ay, const R *g_by
#define QOR_PDE_SIDES_3D(R) QOR_PDE_SIDES_2D(R), const R *g_az, const R *g_bz
#define QOR_PDE_STATE(R) int64_t *ipar, R *dpar, int64_t *stat
#define QOR_PDE_INIT_2D(R)                                                                                  \
  const R *ax, const R *bx, const R *ay, const R *by, const int64_t *nx, const int64_t *ny, const char *bc, \
      const R *q, QOR_PDE_STATE(R)
#define QOR_PDE_INIT_3D(R)                                                                                            \
  const R *ax, const R *bx, const R *ay, const R *by, const R *az, const R *bz, const int64_t *nx, const int64_t *ny, \
      const int64_t *nz, const char *bc, const R *q, QOR_PDE_STATE(R)
#define QOR_PDE_RUN_2D(R) R *f, QOR_PDE_SIDES_2D(R), dft_descriptor **handle_x, QOR_PDE_STATE(R)
#define QOR_PDE_RUN_3D(R) \
  R *f, QOR_PDE_SIDES_3D(R), dft_descriptor **handle_x, dft_descriptor **handle_y, QOR_PDE_STATE(R)
#define QOR_PDE_INIT_SPH(R) \
  const R *ax, const R *bx, const R *ay, const R *by, const int64_t *nx, const int64_t *ny, const R *q, QOR_PDE_STATE(R)
#define QOR_PDE_RUN_SPH_NP(R) R *f, dft_descriptor **handle_sin, QOR_PDE_STATE(R)
#define QOR_PDE_RUN_SPH_P(R) R *f, dft_descriptor **handle_sin, dft_descriptor **handle_cos, QOR_PDE_STATE(R)

#define QOR_PDE_DECLARE(p, R)                                                                     \
  QOR_EXPORT int32_t qor_pdepl_ry4_##p##_init_helmholtz_2d(QOR_PDE_INIT_2D(R));                   \
  QOR_EXPORT int32_t qor_pdepl_ry4_##p##_init_helmholtz_3d(QOR_PDE_INIT_3D(R));                   \
  QOR_EXPORT int32_t qor_pdepl_ry4_##p##_init_sph_np(QOR_PDE_INIT_SPH(R));                        \
  QOR_EXPORT int32_t qor_pdepl_ry4_##p##_init_sph_p(QOR_PDE_INIT_SPH(R));                         \
  QOR_EXPORT void qor_pdepl_ry4_##p##_commit_helmholtz_2d(QOR_PDE_RUN_2D(R));                     \
  QOR_EXPORT void qor_pdepl_ry4_##p##_commit_helmholtz_3d(QOR_PDE_RUN_3D(R));                     \
  QOR_EXPORT void qor_pdepl_ry4_##p##_commit_sph_np(QOR_PDE_RUN_SPH_NP(R));                       \
  QOR_EXPORT void qor_pdepl_ry4_##p##_commit_sph_p(QOR_PDE_RUN_SPH_P(R));                         \
  QOR_EXPORT void qor_pdepl_ry4_##p##_helmholtz_2d(QOR_PDE_RUN_2D(R));                            \
  QOR_EXPORT void qor_pdepl_ry4_##p##_helmholtz_3d(QOR_PDE_RUN_3D(R));                            \
  QOR_EXPORT void qor_pdepl_ry4_##p##_sph_np(QOR_PDE_RUN_SPH_NP(R));                              \
  QOR_EXPORT void qor_pdepl_ry4_##p##_sph_p(QOR_PDE_RUN_SPH_P(R));                                \
  QOR_EXPORT void qor_pdepl_ry4_##p##_pl_print_diagnostics_c(                                     \
      const int64_t* code, const int64_t* ipar, const R* dpar, const char* text, int64_t length); \
  QOR_EXPORT void qor_pdepl_ry4_##p##_pl_print_diagnostics_f(                                     \
      const int64_t* code, const int64_t* ipar, const R* dpar, const char* text, int64_t length);
QOR_FOR_REAL(QOR_PDE_DECLARE)
#undef QOR_PDE_DECLARE

// Boxes with steps of their own in x: hx holds one for each interval.
QOR_EXPORT int32_t qor_pdepl_ry4_s_init_helmholtz_nonuniform_3d(QOR_PDE_INIT_3D(float));
QOR_EXPORT void qor_pdepl_ry4_s_commit_helmholtz_nonuniform_3d(float* f, QOR_PDE_SIDES_3D(float),
    dft_descriptor** handle_x, dft_descriptor** handle_y, int64_t* ipar, float* spar, const float* hx, int64_t* stat);
QOR_EXPORT void qor_pdepl_ry4_s_helmholtz_nonuniform_3d(QOR_PDE_RUN_3D(float));

// Both precisions.
QOR_EXPORT void qor_pdepl_ry4_free_helmholtz_2d(dft_descriptor** handle_x, int64_t* ipar, int64_t* stat);
QOR_EXPORT void qor_pdepl_ry4_free_helmholtz_3d(
    dft_descriptor** handle_x, dft_descriptor** handle_y, int64_t* ipar, int64_t* stat);
QOR_EXPORT void qor_pdepl_ry4_free_sph_np(dft_descriptor** handle_sin, int64_t* ipar, int64_t* stat);
QOR_EXPORT void qor_pdepl_ry4_free_sph_p(
    dft_descriptor** handle_sin, dft_descriptor** handle_cos, int64_t* ipar, int64_t* stat);

// The core's kernels: transforms along a direction, there and back, and tridiagonal solves along the last one. The last
// letters are the conditions at both ends: Dirichlet, Neumann, periodic.
// clang-format off
#define QOR_PDE_PAIRS(X, ...) X(__VA_ARGS__, dd) X(__VA_ARGS__, dn) X(__VA_ARGS__, nd) X(__VA_ARGS__, nn) X(__VA_ARGS__, pp)
#define QOR_PDE_TRANSFORM_KERNELS_OF(X, p, R)                                                     \
  QOR_PDE_PAIRS(X, p, R, ft_2d) QOR_PDE_PAIRS(X, p, R, inv_ft_2d) QOR_PDE_PAIRS(X, p, R, ft_3d_x) \
  QOR_PDE_PAIRS(X, p, R, inv_ft_3d_x) QOR_PDE_PAIRS(X, p, R, ft_3d_y) QOR_PDE_PAIRS(X, p, R, inv_ft_3d_y)
#define QOR_PDE_TRANSFORM_KERNELS(X)                                                   \
  QOR_PDE_TRANSFORM_KERNELS_OF(X, d, double) QOR_PDE_TRANSFORM_KERNELS_OF(X, s, float) \
  QOR_PDE_PAIRS(X, s, float, ft_3d_z) QOR_PDE_PAIRS(X, s, float, inv_ft_3d_z)
#define QOR_PDE_SYSTEM_KERNELS_OF(X, p, R) \
  QOR_PDE_PAIRS(X, p, R, lu_2d) QOR_PDE_PAIRS(X, p, R, lu_3d) X(p, R, lu_sph_2d, dd) X(p, R, lu_sph_2d, pp)
#define QOR_PDE_SYSTEM_KERNELS(X)                                                \
  QOR_PDE_SYSTEM_KERNELS_OF(X, d, double) QOR_PDE_SYSTEM_KERNELS_OF(X, s, float) \
  QOR_PDE_PAIRS(X, s, float, lu_nonuniform_3d)
#define QOR_PDE_KERNELS(X) QOR_PDE_TRANSFORM_KERNELS(X) QOR_PDE_SYSTEM_KERNELS(X)
// clang-format on
#define QOR_PDE_DECLARE_KERNEL(p, R, operation, pair) \
  QOR_CORE_SERVICE(void, qor_pdepl_##p##_##operation##_##pair, (void** block))
QOR_PDE_KERNELS(QOR_PDE_DECLARE_KERNEL)
#undef QOR_PDE_DECLARE_KERNEL

#define QOR_PDE_CORE_SERVICES(SERVICE) SERVICE(void, qor_pdepl_pl_get_max_thread, (int64_t* count, int64_t* stat))
QOR_PDE_CORE_SERVICES(QOR_CORE_SERVICE)

}  // namespace qor
