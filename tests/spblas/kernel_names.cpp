// What the names of sparse kernels say.
#include "spblas/kernel_name.h"

#include <gtest/gtest.h>

namespace qor::sparse {
namespace {

TEST(SparseKernelNames, SayWhatAKernelDoes) {
  const struct {
    const char* name;
    kernel meaning;
  } cases[] = {
      {"dcsr0ng__c__mvout_par", {'d', true, 0, kind::general, triangle::none, false, false, false, true}},
      {"zcsr1ctluf__svout_seq", {'z', true, 1, kind::triangular, triangle::lower, true, true, true}},
      {"dcoo1stunf__smout_par", {'d', true, 1, kind::triangular, triangle::upper}},
      {"ccsr0nd_nc__mmout_seq", {'c', true, 0, kind::diagonal, triangle::none, false, false, false, true}},
      // A mirrored matrix is transposed only if it is skew: the others are conjugated, or stay as they are.
      {"ccsr1csunf__mvout_par", {'c', true, 1, kind::symmetric, triangle::upper, false, false, true}},
      {"zdia1thlnf__mmout_par", {'z', true, 1, kind::hermitian, triangle::lower, false, false, true}},
      {"sdia1tal_f__mmout_par", {'s', true, 1, kind::skew, triangle::lower, false, true}},
      {"cspblas_cbsrmmher", {'c', true, 0, kind::hermitian}},
      {"sbsrmmdiag", {'s', true, 1, kind::diagonal}},
      {"zbsc_cspblas_gauss", {'z', true, 0, kind::triangular}},
  };
  for (const auto& [name, meaning] : cases) EXPECT_TRUE(parse<int64_t>(name) == meaning) << name;
  EXPECT_FALSE(parse<int32_t>("sbsrmmdiag").wide);
}

}  // namespace
}  // namespace qor::sparse
