// What the kernels of the Poisson solvers share: the arrays of a solve, walked by strips of neighbouring lines.
#pragma once
#include <algorithm>
#include <atomic>
#include <new>
#include <vector>

#include "numeric/caches.h"
#include "qor_pde.h"
#include "threads.h"

namespace qor::core::pde {

// Arrays from the core's memory, which tests can refuse.
template<class T> struct from_core {
  using value_type = T;
  T* allocate(std::size_t n) const {
    if (void* const block = qor_serv_malloc(int64_t(n * sizeof(T)), 128)) return static_cast<T*>(block);
    throw std::bad_alloc();
  }
  void deallocate(T* block, std::size_t) const { qor_serv_free(block); }
  bool operator==(const from_core&) const = default;
};
template<class T> using array = std::vector<T, from_core<T>>;

enum ends { dd, dn, nd, nn, pp };                    // Dirichlet, Neumann, periodic; the lower end first
constexpr bool lower_fixed(ends e) { return e == dd || e == dn; }
constexpr bool upper_fixed(ends e) { return e == dd || e == nd; }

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
    const int64_t most = std::clamp<int64_t>(block.ipar[pde_ipar::threads], 1, thread_count());
    constexpr int64_t worth_a_thread = border(4096, 64);  // of strips times their lengths
    std::atomic<bool> failed = false;
    run_parts(int32_t(std::min(most, 1 + all * points(d) / worth_a_thread)), [&](int32_t part, int32_t parts) {
      try {
        auto run = body(stride[d], stride[a]);  // has buffers of its own
        const int64_t end = share_begin(all, 1, part + 1, parts);
        for (int64_t s = share_begin(all, 1, part, parts); s < end && !failed; ++s) {
          const int64_t i = s % strips * lanes<R>, j = s / strips;
          if (!run(f() + i * stride[a] + j * stride[b], std::min<int64_t>(lanes<R>, points(a) - i), i, j))
            failed = true;
        }
      } catch (const std::bad_alloc&) { failed = true; }
    });
    if (failed) block.status = -1;
  }
};

// Runs a kernel. A lack of memory leaves its status in the block, with which later ones do nothing.
template<class Work> void run(void** raw, const Work& work) {
  pde_kernel_block& block = *reinterpret_cast<pde_kernel_block*>(raw);
  if (block.status < 0) return;
  try {
    work(block);
  } catch (const std::bad_alloc&) { block.status = -1; }
}
#define QOR_DEFINE_PDE_KERNEL(p, R, operation, pair)                                                 \
  void qor_pdepl_##p##_##operation##_##pair(void** block) {                                          \
    core::pde::run(block, [](pde_kernel_block& b) { core::pde::operation<R>(b, core::pde::pair); }); \
  }

}  // namespace qor::core::pde
