// Transforms of all lines of a Poisson problem along a direction, through the kernel library's own entries.
#include <optional>

#include "kernels.h"
#include "poisson.h"
#include "qor_dfti.h"

namespace qor::core::pde {
namespace {

// Replaces the lines of the right-hand side along one direction by their modes, or the modes by
// the lines again, so that the linear systems can be solved mode by mode in between. Each kernel
// fixes a direction, a pair of ends and a sense and hands them to transform_lines, whose buffers
// and line_transform belong to one thread while the tables in the block are shared. The commit
// must have filled handles, parameters and tables before. A transform that fails ends the walk and
// leaves a negative status, with which later kernels do nothing.
template<class R> struct transform_entries;
#define ENTRIES(p, R)                                                                      \
  template<> struct transform_entries<R> {                                                 \
    static auto forward() { return KERNEL(qor_pdett_ry4_##p##_forward_trig_transform); }   \
    static auto backward() { return KERNEL(qor_pdett_ry4_##p##_backward_trig_transform); } \
    static constexpr auto create = qor_dft_dfticreatedescriptor_##p##_1d;                  \
  };
QOR_FOR_REAL(ENTRIES)
#undef ENTRIES

// Odd periodic lines have no transforms of half their length: a Fourier transform of the whole one.
template<class R> class odd_circle {
public:
  explicit odd_circle(int64_t n) : n_(n) {
    // Zero means success, so the first call that fails skips the rest and run() then refuses. The
    // scale 1/n sits on the backward transform alone, so forward and inverse together give the
    // line back.
    ready_ = !transform_entries<R>::create(&handle_, dft_real, n) &&
             !qor_dft_dftisetvalue(handle_, dfti_packed_format, dft_perm) &&
             !qor_dft_dftisetvalue(handle_, dfti_backward_scale, 1. / double(n)) &&
             !qor_dft_dfticommitdescriptor(handle_);
  }
  // The destructor frees the handle, so a copy would free it twice. The closure that holds a
  // line_transform is therefore built in place and never copied.
  odd_circle(const odd_circle&) = delete;
  ~odd_circle() { qor_dft_dftifreedescriptor(&handle_); }
  // Real parts go to the places of their modes, imaginary ones to those from behind.
  bool run(R* x, R* packed, bool inverse) const {
    if (!ready_) return false;
    // With n = 5 the transform holds r0 r1 i1 r2 i2, and the line holds r0 r1 r2 i2 i1. x[n] is
    // left to the caller.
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
    // In three dimensions z shares the first set with x, as only one of them is transformed in a
    // solve.
    const int t = d == 1;  // the second direction of a box is always y
    handle_ = p.dimensions == 2 ? p.block.handle_2d : p.block.handles[t];
    tables_[0] = p.at(t ? pde_ipar::second_transform : pde_ipar::first_transform);
    if (pair == pp) tables_[1] = p.at(t ? pde_ipar::second_partner : pde_ipar::first_partner);
    for (int i = 0; i < 2; ++i) {
      // Private copies, since the transform gets them as writable and threads run at once.
      std::copy_n(p.block.ipar + pde_ipar::transforms + (t + 2 * i) * pde_tt_ipar::entries, int(pde_tt_ipar::entries),
          ipar_[i]);
      ipar_[i][pde_tt_ipar::status] = 0;
      // A periodic line is split into two transforms of half its length: 8 intervals need 4 in
      // both sets.
      if (i == 0 || pair == pp) committed_ &= ipar_[i][pde_tt_ipar::intervals] == (pair == pp ? n_ / 2 : n_);
    }
    if (pair != pp) return;
    if (n_ % 2) circle_.emplace(n_);
    // Room for two halves with both their ends: n = 8 takes 5 + 5 places.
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
        // Puts the Neumann end first, as staggered() expects. Modes keep their order, so the
        // inverse turns the line only afterwards.
        if (!inverse_) std::reverse(x, x + n_ + 1);
        const bool done = staggered(x);
        if (inverse_) std::reverse(x, x + n_ + 1);
        return done;
      }
      case nd: return staggered(x);
      default:
        // The closing point repeats the first one after an inverse and is no mode after a forward
        // transform. The trailing `true` keeps a value of zero from counting as failure.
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
    // The commit has halved the right-hand side at the Neumann end, which lies at 0 here.
    if (!inverse_) x[0] *= 2;
    const bool done = run(x, 0);
    // After an inverse this is the fixed end; after a forward transform there are only the n modes
    // 0 to n - 1.
    x[n_] = 0;
    return done;
  }
  // The even part of the line through the cosine transform, to the places in front; the odd one through the sine
  // transform, to those from behind.
  bool even_circle(R* x) {
    const int64_t m = n_ / 2;
    R *const even = halves_.data(), *const odd = even + m + 1;
    // Points 0 and m are their own mirror images, so they have no odd part.
    even[0] = x[0], even[m] = x[m], odd[0] = 0;
    for (int64_t i = 1; i < m; ++i) {
      // For n = 8, x[1] = 5 and x[7] = 1 give the even part 3 and the odd part 2; the inverse gets
      // back 3 + 2 and 3 - 2 below.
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
  array<R> halves_;
  std::optional<odd_circle<R>> circle_;
};

template<class R> void transform_lines(pde_kernel_block& block, int dimensions, int d, ends pair, bool inverse) {
  const problem<R> p{block, dimensions};
  const int64_t length = p.intervals(d) + 1, stored = p.points(d);
  // Compact lines begin with the first unknown, or the first mode, that there is.
  const int64_t first_point = p.compact() && lower_fixed(pair), first_mode = p.compact() && pair == dd;
  // For compact dn lines with n = 8 the unknowns are points 1 to 8 but the modes are 0 to 7:
  // forward reads to place 1 on and writes from place 0 on, the inverse the other way round.
  const int64_t from = inverse ? first_mode : first_point, to = inverse ? first_point : first_mode;
  p.each_strip(d, [&](int64_t along, int64_t across) {
    // Only contiguous lines that store both ends can be transformed where they lie; others go
    // through `lines`.
    const bool in_place = along == 1 && stored == length;
    return [=, transform = line_transform<R>(p, d, pair, inverse), lines = array<R>(in_place ? 0 : length * lanes<R>)](
               R* f, int64_t count, int64_t, int64_t) mutable {
      bool done = true;
      if (in_place) {
        for (int64_t w = 0; w < count && done; ++w) done = transform(f + w * across);
        return done;
      }
      // Clears what the previous strip left, as places that compact lines don't store must enter
      // as zero.
      std::fill(lines.begin(), lines.end(), R(0));
      for (int64_t i = 0; i < stored; ++i)
        for (int64_t w = 0; w < count; ++w) lines[w * length + from + i] = f[w * across + i * along];
      // After a failure the strip is still written back, but the status tells that f is of no use.
      for (int64_t w = 0; w < count && done; ++w) done = transform(&lines[w * length]);
      for (int64_t i = 0; i < stored; ++i)
        for (int64_t w = 0; w < count; ++w) f[w * across + i * along] = lines[w * length + to + i];
      return done;
    };
  });
}

template<class R> void ft_2d(pde_kernel_block& b, ends pair) { transform_lines<R>(b, 2, 0, pair, false); }
template<class R> void inv_ft_2d(pde_kernel_block& b, ends pair) { transform_lines<R>(b, 2, 0, pair, true); }
template<class R> void ft_3d_x(pde_kernel_block& b, ends pair) { transform_lines<R>(b, 3, 0, pair, false); }
template<class R> void inv_ft_3d_x(pde_kernel_block& b, ends pair) { transform_lines<R>(b, 3, 0, pair, true); }
template<class R> void ft_3d_y(pde_kernel_block& b, ends pair) { transform_lines<R>(b, 3, 1, pair, false); }
template<class R> void inv_ft_3d_y(pde_kernel_block& b, ends pair) { transform_lines<R>(b, 3, 1, pair, true); }
// Used where the systems run along x, as in lu_nonuniform_3d.
template<class R> void ft_3d_z(pde_kernel_block& b, ends pair) { transform_lines<R>(b, 3, 2, pair, false); }
template<class R> void inv_ft_3d_z(pde_kernel_block& b, ends pair) { transform_lines<R>(b, 3, 2, pair, true); }

}  // namespace
}  // namespace qor::core::pde

namespace qor {

// The macro calls core::pde::operation<R> by name, so an operation in the list needs a template of
// that name above.
QOR_PDE_TRANSFORM_KERNELS(QOR_DEFINE_PDE_KERNEL)

void qor_pdepl_pl_get_max_thread(int64_t* count, int64_t* stat) {
  *count = core::thread_count();
  *stat = 0;
}

}  // namespace qor
