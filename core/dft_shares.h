// Work of one transform, cut into shares for the threads of its descriptor.
#pragma once
#include <algorithm>
#include <atomic>

#include "qor_dft.h"
#include "qor_dft_compute.h"
#include "threads.h"

namespace qor {

// Runs body(begin, count, work) for shares of n items; the first status that is not 0 counts. Threads come back for
// more, since some may be held up. Neighbours that a piece moves together are better not cut.
inline constexpr int64_t alone = 1, neighbours = 32;
inline int64_t side_by_side(const dft_descriptor* root) { return root->input_distance == 1 ? neighbours : alone; }
template<class Body> int32_t in_shares(const dft_descriptor* root, int64_t n, int64_t together, const Body& body) {
  const int64_t threads = std::clamp<int64_t>(n, 1, root->thread_count), most = (n + threads - 1) / threads;
  const int64_t share = std::min(most, std::max((most + 3) / 4, together));
  std::atomic<int64_t> next{0};
  std::atomic<int32_t> result{dft_ok};
  core::run_parts(int32_t(threads), [&](int32_t, int32_t) {
    void* work = root->max_workspace_bytes ? qor_serv_allocate(root->max_workspace_bytes, 4096) : nullptr;
    int32_t status = root->max_workspace_bytes && !work ? int32_t(dft_no_memory) : result.load();
    for (int64_t begin; !status && (begin = next.fetch_add(share)) < n;)
      status = body(begin, std::min(share, n - begin), work);
    qor_serv_deallocate(work);
    int32_t none = dft_ok;
    result.compare_exchange_strong(none, status);
  });
  return result;
}

}  // namespace qor
