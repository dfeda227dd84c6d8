// Node kernels for short vectors without gaps: (in, out, node, work), status 0. They read the scale of their direction
// from the node, and real ones the packed format; in may equal out, and the work buffer is not used.
#pragma once
#include <array>

#include "dft_descriptor.h"

namespace qor::dft {

// Complex double transforms: length n in slot n - 2, for n = 2 .. 64.
extern const std::array<dft_node_kernel, 64> dft_z_small_fwd_table, dft_z_small_bwd_table;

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
