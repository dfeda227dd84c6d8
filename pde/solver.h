// What the solvers share: reports, stages of a commit, nested transforms, tables of eigenvalues, the block that the
// core's kernels get, and the mean of solutions that are fixed only up to a constant.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>

#include "messages.h"
#include "numeric/work_array.h"

namespace qor::pde {

template<class R> struct solver {
  int64_t* ipar;
  R* dpar;
  int64_t* stat;

  R* at(int entry) const { return dpar + ipar[entry] - 1; }            // of a region, by the entry with its position
  void finish(int64_t result) const { *stat = ipar[pde_ipar::status] = result; }
  bool fail(int64_t code, int64_t result = pde_bad_argument) const {  // false, so that a step can end with it
    report(code, ipar, dpar);
    finish(result);
    return false;
  }
};

// What a commit does, from the stage that it finds: a 9 skips the step of its digit.
struct stage {
  bool set_up, boundary, scaling;
  static std::optional<stage> of(int64_t code) {
    const int64_t units = code % 10, tens = code / 10 % 10, hundreds = code / 100;
    for (const int64_t digit : {units, tens, hundreds})
      if (digit != 0 && digit != 9) return {};
    return stage{units == 0, tens == 0, hundreds == 0};
  }
  bool nothing() const { return !set_up && !boundary && !scaling; }
};

// Both ends of a direction. As a number they select its kernels.
struct side_pair {
  int64_t lower, upper;
  bool is(int64_t a, int64_t b) const { return lower == a && upper == b; }
  bool periodic() const { return is(pde_periodic, pde_periodic); }
  bool same_ends() const { return lower == upper; }
  bool free() const { return periodic() || is(pde_neumann, pde_neumann); }  // leaves a constant undetermined
  uint64_t number() const { return 2 * uint64_t(lower) + uint64_t(upper); }
};
inline side_pair sides_of(const int64_t* ipar, int direction) {
  return {ipar[pde_ipar::sides + 2 * direction], ipar[pde_ipar::sides + 2 * direction + 1]};
}

// One transform of a solver, in the given block of ipar. Its warnings count as failures.
template<class R> struct nested_transform {
  const solver<R>& s;
  int block;
  dft_descriptor** handle;
  int64_t status;

  int64_t* ipar() const { return s.ipar + pde_ipar::transforms + block * pde_tt_ipar::entries; }
  void prepare(int64_t n, int64_t kind, int position) {
    int64_t* const own = ipar();
    if constexpr (sizeof(R) == 4) qor_pdett_ry4_s_init_trig_transform(&n, &kind, own, s.at(position), &status);
    else qor_pdett_ry4_d_init_trig_transform(&n, &kind, own, s.at(position), &status);
    own[pde_tt_ipar::errors] = s.ipar[pde_ipar::errors];
    own[pde_tt_ipar::warnings] = s.ipar[pde_ipar::warnings];
    own[pde_tt_ipar::style] = s.ipar[pde_ipar::style];
    own[pde_tt_ipar::threads] = s.ipar[pde_ipar::threads];
  }
  // `zeros` is what the commit takes for data, and finds to vanish at the ends.
  bool commit(int position, R* zeros) {
    if constexpr (sizeof(R) == 4) qor_pdett_ry4_s_commit_trig_transform(zeros, handle, ipar(), s.at(position), &status);
    else qor_pdett_ry4_d_commit_trig_transform(zeros, handle, ipar(), s.at(position), &status);
    return status == 0;
  }
  bool make(int64_t n, int64_t kind, int position, R* zeros) {
    prepare(n, kind, position);
    return commit(position, zeros);
  }
  bool release() {
    qor_pdett_ry4_free_trig_transform(handle, ipar(), &status);
    return status == 0;
  }
};

// Positions of a circle or an arc, whose linear systems may need the sines of ny+1 latitudes.
inline void lay_out_circle(int64_t* ipar, bool periodic) {
  using namespace pde_ipar;
  const int64_t nx = ipar[sizes], ny = ipar[sizes + 1];
  ipar[first_table] = pde_dpar::tables + 1;
  ipar[first_table + 1] = nx + 7;
  ipar[second_table] = nx + 8;
  ipar[second_table + 1] = nx + ny + 9;
  ipar[first_transform] = nx + ny + 10;
  ipar[first_transform + 1] = ipar[first_transform] + (periodic ? 3 * nx / 4 : 3 * nx / 2);
  if (!periodic) return;
  ipar[first_partner] = ipar[first_transform + 1] + 1;
  ipar[first_partner + 1] = ipar[first_partner] + 3 * nx / 4;
}

// The table of a direction also serves as the data that the commit of its transform checks.
template<class R> void clear_ends(R* table, int64_t n, bool periodic) {
  table[0] = 0;
  if (periodic) table[n / 2] = table[n / 2 + 1] = 0;
  else table[n] = 0;
}

// table[k] = (sin((first + k each) step) scale)^2 + base, k = 0 .. n. The sines are those of rounded angles.
template<class R>
void write_spectrum(R* table, int64_t n, R step, R scale, R base, int64_t first = 0, int64_t each = 1) {
  for (int64_t k = 0; k <= n; ++k) {
    const R t = R(std::sin(double(R(first + k * each) * step))) * scale;
    table[k] = t * t + base;
  }
}

// Without q and without a fixed value anywhere, solutions differ by a constant. `square` is what commits multiply q by.
template<class R> bool counts_as_zero(R q, R square, R tolerance) {
  return std::abs(q) <= tolerance && std::abs(q) * square <= tolerance;
}

// Sums of rows, then of planes: a single running sum would stop growing.
template<class R> void remove_mean(R* f, const int64_t (&points)[3]) {
  const auto sum_of = [](int64_t n, const auto& part) {
    R sum = 0;
    for (int64_t i = 0; i < n; ++i) sum += part(i);
    return sum;
  };
  const int64_t row = points[0], plane = points[0] * points[1], all = plane * points[2];
  const R mean = sum_of(points[2], [&](int64_t k) {
    return sum_of(
        points[1], [&](int64_t j) { return sum_of(row, [&](int64_t i) { return f[k * plane + j * row + i]; }); });
  }) / R(all);
  for (int64_t i = 0; i < all; ++i) f[i] -= mean;
}

// A solve hands its kernels one block; there may be no memory for it.
using kernel = void (*)(void**);
template<class R> struct kernel_run {
  static constexpr int precision = sizeof(R) == 4;
  const solver<R>& s;
  scratch_array<pde_kernel_block> memory = take_scratch<pde_kernel_block>(1, 64);

  pde_kernel_block* operator->() const { return memory.get(); }
  bool start(R* f) const {
    if (!memory) return false;
    pde_kernel_block& block = memory[0] = {};
    block.f[precision] = f, block.parameters[precision] = s.dpar, block.ipar = s.ipar;
    std::copy_n(s.ipar + pde_ipar::sizes, 3, block.sizes);
    return true;
  }
  // Runs one step; a failure is reported under `code`, and the steps behind it run all the same.
  void run(kernel step, int64_t code) const {
    step(reinterpret_cast<void**>(memory.get()));
    if (memory[0].status < 0) {
      report(code, s.ipar, s.dpar);
      memory[0].status = pde_bad_argument;
    }
  }
};

}  // namespace qor::pde
