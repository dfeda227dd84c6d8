// What the tests of single back ends share: lists that hold only one of them, and names for their cases.
#pragma once
#include "complex_check.h"
#include "dft/backends/lists.h"
#include "real_check.h"

namespace qor::test {
using namespace dft;

template<class B> inline dft_backend* const only[] = {&backend<B>::record, nullptr};

inline std::string named(const transform_case& c) {
  std::string name;
  for (const int64_t n : c.lengths) name += std::to_string(n) + ' ';
  return name + (c.in_place ? "in place x" : "x") + std::to_string(c.howmany) + ", threads " +
         std::to_string(c.threads);
}

// Refuses each request of a commit and of the computation after it in turn: what then happens has a status, nothing
// leaks, and the descriptor serves again. commit(descriptor) makes and commits it or commits it once more.
template<class Commit, class Compute>
void refuse_each_allocation(const std::string& name, const Commit& commit, const Compute& compute) {
  const int64_t before = core::qor_test_blocks_in_use();
  for (const bool computing : {false, true})
    for (int64_t n = 1, requests = 1; n <= requests; ++n) {
      {
        descriptor d;
        const int64_t first = core::qor_test_allocations();
        core::qor_test_fail_allocation(computing ? 0 : n);
        int32_t status = commit(d);
        if (!computing) requests = core::qor_test_allocations() - first;
        EXPECT_TRUE(status == dft_ok || status == dft_no_memory) << name << ", commit " << n << ": " << status;
        if (computing) {
          const int64_t begun = core::qor_test_allocations();
          core::qor_test_fail_allocation(n);
          status = compute(d);
          requests = core::qor_test_allocations() - begun;
          EXPECT_EQ(status, requests >= n ? dft_no_memory : dft_ok) << name << ", request " << n;
        }
        core::qor_test_fail_allocation(0);
        if (d.handle) {
          EXPECT_EQ(qor_dft_dfticommitdescriptor(d.handle), 0) << name;
          EXPECT_EQ(compute(d), 0) << name;
        }
      }
      EXPECT_EQ(core::qor_test_blocks_in_use(), before) << name << ", request " << n;
    }
}

}  // namespace qor::test
