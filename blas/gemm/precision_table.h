// What differs between the four precisions of the blocked product, one row each.
#pragma once
#include "numeric/complex.h"

namespace qor::blas {

struct gemm_precision {
  int64_t mr, nr;                             // rows and columns of a strip
  int32_t scratch_mult, flags;                // flags: what other drivers may ask of the kernels
  int64_t m_min;                              // n_min and k_min are 4
  int64_t m_blk_small_cache, m_blk;           // up to 4 MiB of last-level cache, and above
  int64_t n_blk_limit;
  int32_t kernels;                            // rows of the kernel table
  int64_t small_from;                         // fewer rows or columns never take the road of small products
  int64_t pack_step, pack_gap;                // of the size a packed operand may take
  const char* name;                           // in warnings
};
template<class T> inline constexpr gemm_precision precision{};
template<> inline constexpr gemm_precision precision<double>{2, 8, 1, 126, 4, 384, 640, 5000, 2, 1, 256, 64, "DGEMM"};
template<> inline constexpr gemm_precision precision<float>{4, 8, 2, 126, 4, 768, 1280, 5000, 1, 1, 512, 128, "SGEMM"};
template<> inline constexpr gemm_precision precision<cfloat>{2, 4, 2, 106, 2, 320, 512, 5000, 1, 3, 0, 0, "CGEMM"};
template<> inline constexpr gemm_precision precision<cdouble>{1, 4, 1, 106, 2, 160, 256, 2000, 1, 3, 0, 0, "ZGEMM"};

inline constexpr int64_t depth_step = 4;      // panels are padded to it with zeros
constexpr int64_t round_up(int64_t x, int64_t step) { return x % step == 0 ? x : (x / step + 1) * step; }

}  // namespace qor::blas
