// What the names of sparse kernels say.
#include "spblas/kernel_name.h"

#include <gtest/gtest.h>

namespace qor::spblas {
namespace {

// Parses names of several storage formats and compares the whole kernel, so a wrongly set field
// fails even if its row does not mention it.
TEST(SparseKernelNames, SayWhatAKernelDoes) {
  const struct {
    const char* name;
    // Fields left out of a row take their defaults, so a row names just what differs from them,
    // besides a few spelled out for clarity such as a base of 0.
    kernel meaning;
  } cases[] = {
      // clang-format off
      {"dcsr0ng__c__mvout_par", {.type = 'd', .wide = true, .base = 0, .kind = kind::general, .row_major = true}},
      {"ccsr0nd_nc__mmout_seq", {.type = 'c', .wide = true, .base = 0, .kind = kind::diagonal, .row_major = true}},
      {"dcoo1stunf__smout_par", {.type = 'd', .wide = true, .base = 1, .kind = kind::triangular, .triangle = half::upper}},
      {"zcsr1ctluf__svout_seq", {.type = 'z', .wide = true, .base = 1, .kind = kind::triangular, .triangle = half::lower,
                                 .unit = true, .transposed = true, .conjugated = true}},
      // A mirrored matrix is transposed only if it is skew: the others are conjugated, or stay as they are.
      {"ccsr1csunf__mvout_par", {.type = 'c', .wide = true, .base = 1, .kind = kind::symmetric, .triangle = half::upper,
                                 .conjugated = true}},
      {"zdia1thlnf__mmout_par", {.type = 'z', .wide = true, .base = 1, .kind = kind::hermitian, .triangle = half::lower,
                                 .conjugated = true}},
      {"sdia1tal_f__mmout_par", {.type = 's', .wide = true, .base = 1, .kind = kind::skew, .triangle = half::lower,
                                 .transposed = true}},
      {"cspblas_cbsrmmher", {.type = 'c', .wide = true, .base = 0, .kind = kind::hermitian}},
      {"sbsrmmdiag", {.type = 's', .wide = true, .base = 1, .kind = kind::diagonal}},
      {"zbsc_cspblas_gauss", {.type = 'z', .wide = true, .base = 0, .kind = kind::triangular}},
      // clang-format on
  };
  // The width is not part of the name: parse takes it from its template argument. That is why all
  // rows expect wide, and why the same name read with int32_t below must give false.
  for (const auto& [name, meaning] : cases) EXPECT_TRUE(parse<int64_t>(name) == meaning) << name;
  EXPECT_FALSE(parse<int32_t>("sbsrmmdiag").wide);
}

}  // namespace
}  // namespace qor::spblas
