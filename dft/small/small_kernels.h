// Node kernels for short vectors without gaps: (in, out, node, work), status 0. They read the scale of their direction
// from the node, and real ones the packed format; in may equal out, and the work buffer is not used.
#pragma once
#include <array>

#include "dft/direction.h"
#include "dft_descriptor.h"
#include "numeric/complex.h"

namespace qor::dft {

// Complex double transforms: length n in slot n - 2, for n = 2 .. 64.
extern const std::array<dft_node_kernel, 64> dft_z_small_fwd_table, dft_z_small_bwd_table;

// The same without a node.
using small_transform = void (*)(const cdouble* in, cdouble* out, double scale, direction way);
extern const std::array<small_transform, 63> dft_z_small_transforms;

// The primitive layer is as quick for powers of two, and callers rely on its rounding.
constexpr bool has_small_kernel(int64_t n) { return n >= 2 && n <= 64 && (n & (n - 1)) != 0; }
// Those of 47 and 59 are so long that they outgrow what processors keep of instructions: a pass takes less time.
constexpr bool has_quick_kernel(int64_t n) { return n != 47 && n != 59 && has_small_kernel(n); }

// dft_d_r2c_codelet_fwd_n8 and so on.
#define FOR_DFT_REAL_CODELETS(X) \
  X(d, double, 2)                \
  X(d, double, 4)                \
  X(d, double, 8)                \
  X(d, double, 16)               \
  X(d, double, 32)               \
  X(d, double, 64) X(s, float, 2) X(s, float, 4) X(s, float, 8) X(s, float, 16) X(s, float, 32) X(s, float, 64)
#define DECLARE(p, R, n)                                                             \
  int32_t dft_##p##_r2c_codelet_fwd_n##n(void*, void*, dft_descriptor* node, void*); \
  int32_t dft_##p##_r2c_codelet_bwd_n##n(void*, void*, dft_descriptor* node, void*);
FOR_DFT_REAL_CODELETS(DECLARE)
#undef DECLARE

int32_t dft_s_c2c_codelet_fwd_n2(void*, void*, dft_descriptor* node, void*);
int32_t dft_s_c2c_codelet_bwd_n2(void*, void*, dft_descriptor* node, void*);
int32_t dft_s_c2c_codelet_fwd_n4(void*, void*, dft_descriptor* node, void*);
int32_t dft_s_c2c_codelet_bwd_n4(void*, void*, dft_descriptor* node, void*);

}  // namespace qor::dft
