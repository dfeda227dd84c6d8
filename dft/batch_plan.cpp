/*
 * Transforms many vectors of one length by taking groups of them through the passes side by side.
 * Creating a plan factors the length and puts record and tables into one block, so a single free
 * returns both. Executing picks one part's share of the batch, works out how many vectors the
 * workspace holds abreast, and hands the share to `run`, which also takes other layouts. The
 * workspace must be sized for the plan's own length, layout and batch, since executing reckons its
 * room by the same formula.
 */
#include "batch_plan.h"
#include "numeric/caches.h"

#include <bit>
#include <cstdlib>

namespace qor::dft {
namespace {

// Lengths that need no workspace by the figures that callers count with.
template<class T> bool needs_no_workspace(int64_t n) {
  return n <= 16 || n == 20 || n == 25 || n == 32 || n == 64 || (std::is_same_v<T, cfloat> && n == 128);
}

// A fixed head and a copy of the batch's extent, but never less than the passes need for one
// vector. The extent is the longer step times its count: cfloat with n 100, stride 10, distance 1
// and batch 10 spans 1000 elements or 8000 bytes, which round up to 8192 and make 8464 with the
// head.
template<class T> int64_t workspace_bytes(int64_t n, vector_layout v, int64_t batch, const complex_plan<T>& passes) {
  constexpr int64_t head = 272;
  const int64_t stride = std::abs(v.stride), distance = std::abs(v.distance);
  const int64_t extent = stride < distance ? distance * batch : stride * n;
  const int64_t copy = needs_no_workspace<T>(n) ? 0 : (extent * int64_t(sizeof(T)) + 255) / 256 * 256;
  return std::max(head + copy, passes.buffer_length(1) * int64_t(sizeof(T)));
}

template<class T> int32_t workspace_size(int64_t n, vector_layout layout, int64_t batch, int64_t* bytes) {
  if (!batch_plan<T>::serves(n)) return dft_internal;
  complex_plan<T> passes;
  passes.factor(n, 13, layout.stride);
  *bytes = workspace_bytes(n, layout, batch, passes);
  return dft_ok;
}

// One part of the plan's batch; the last one takes what is left over.
template<class T> int32_t execute(void* data, const dft_batch_exec_context* context, const batch_plan<T>* plan) {
  if (!data || !context || !plan) return dft_invalid;
  const auto [parts, part, workspace] = *context;
  const auto& [passes, layout, batch, way] = *plan;
  // Of 10 vectors in 4 parts, the first three parts take 2 each and the last takes 4. With more
  // parts than vectors the share is 0, and the last part does them all.
  const int64_t share = batch / parts, first = part * share;
  const int64_t count = part >= parts ? 0 : part == parts - 1 ? batch - first : share;
  const int64_t room = workspace_bytes(passes.length, layout, batch, passes) / int64_t(sizeof(T));
  // Elements for each vector abreast; those that aren't adjacent need a row too. Raising the
  // result to 1 still fits: the room is never below buffer_length(1), and `run` packs no rows for
  // a single vector.
  const int64_t each = passes.buffer_length(1) + (layout.distance == 1 ? 0 : passes.length);
  const int64_t abreast = std::clamp<int64_t>(each ? room / each : batch, 1, batch_plan<T>::usual);
  T* const start = static_cast<T*>(data) + first * layout.distance;
  plan->run(start, layout, start, layout, count, static_cast<T*>(workspace), way, abreast);
  return dft_ok;
}

template<class T> int32_t destroy(batch_plan<T>* plan) {
  if (!plan) return dft_invalid;
  dft_memory.free(plan);
  return dft_ok;
}

// Lines of the next vectors, while others are at work: processors don't predict columns.
template<class T> void prefetch(const T* at, int64_t n, int64_t stride, int64_t count) {
  for (int64_t k = 0; k < n; ++k)
    for (int64_t j = 0; j < count; j += per_cache_line<T>) __builtin_prefetch(at + k * stride + j);
}

}  // namespace

template<class T> bool batch_plan<T>::serves(int64_t n) {
  // Keeps 0 out of the loop below, which would never end on it. Of 1001 = 7 * 11 * 13 the
  // divisions leave 1, of 34 they leave 17, so 34 isn't served.
  if (n < 2 || n > INT32_MAX) return false;
  for (const int p : {2, 3, 5, 7, 11, 13})
    while (n % p == 0) n /= p;
  return n == 1;
}

template<class T> bool batch_plan<T>::pays(int64_t n, int64_t stride) {
  constexpr bool wide = std::is_same_v<T, cdouble>;
  return n >= (wide ? 65 : 3) && n <= 256 && !std::has_single_bit(uint64_t(n)) && (wide || n != 196) &&
         (stride & 255) != 0 && serves(n);
}

template<class T>
int32_t batch_plan<T>::create(batch_plan** out, int64_t n, vector_layout layout, int64_t batch, direction way) {
  if (!out) return dft_invalid;
  if (!serves(n)) return dft_internal;
  complex_plan<T> passes;
  passes.factor(n, 13, layout.stride);
  constexpr int64_t record = (sizeof(batch_plan) + 63) / 64 * 64;
  const int64_t tables = (passes.table_bytes() + 63) / 64 * 64;
  void* const block = dft_memory.malloc(record + tables + n * int64_t(sizeof(T)), 4096, nullptr);
  if (!block) return dft_no_memory;
  char* const after = static_cast<char*>(block) + record;
  // Must come before passes is copied into the record, so that whatever this sets in it goes
  // along.
  passes.fill_tables(after, reinterpret_cast<T*>(after + tables), true);
  *out = new (block) batch_plan{passes, layout, batch, way};
  return dft_ok;
}

template<class T>
void batch_plan<T>::run(const T* in, vector_layout from, T* out, vector_layout to, int64_t count, T* buffer,
    direction way, int64_t abreast) const {
  const int64_t n = passes.length;
  const bool adjacent = from.distance == 1 && to.distance == 1;
  const bool from_memory = adjacent && count * n * int64_t(sizeof(T)) > beyond_own_caches;
  for (int64_t now; count > 0; count -= now, in += now * from.distance, out += now * to.distance) {
    // 10 vectors with abreast 4 go as 4, 4 and 2; with abreast 0 the loop would never end.
    now = std::min(count, abreast);
    // A single vector has no use for the distance, so it needs no rows even where the layout has
    // gaps.
    if (adjacent || now == 1) {
      if (from_memory && count > now) prefetch(in + now, n, from.stride, std::min(count - now, abreast));
      passes.run_adjacent(in, from.stride, out, to.stride, now, buffer, way);
    } else {
      // The passes keep the front of the buffer. In the rows behind it, element k of vector j lies
      // at k * now + j, which makes the vectors adjacent with stride now.
      T* const rows = buffer + passes.buffer_length(now);
      dft_gather(now, n, rows, now, in, from.distance, from.stride);
      passes.run_adjacent(rows, now, rows, now, now, buffer, way);
      dft_scatter(now, n, rows, now, out, to.distance, to.stride);
    }
  }
}

template<class T> int32_t batch_plan_marker<T>::release(dft_backend*, dft_descriptor* node) {
  if (node->backend_data) destroy(static_cast<batch_plan<T>*>(node->backend_data));
  node->backend_data = nullptr, node->backend = nullptr;
  return dft_ok;
}

template struct batch_plan<cdouble>;
template struct batch_plan<cfloat>;
template struct batch_plan_marker<cdouble>;
template struct batch_plan_marker<cfloat>;

// Callers give distance before stride, vector_layout holds them the other way round. The direction
// matters only to create: execute follows the plan, whichever suffix it is called by.
#define ENTRIES(p, suffix, way, ...)                                                                           \
  int32_t dft_##p##_batch_plan_workspace_size_##suffix(                                                        \
      int64_t n, int64_t distance, int64_t stride, int64_t batch, ##__VA_ARGS__, int64_t* bytes) {             \
    return workspace_size<dft_##p##_batch_plan::element>(n, {stride, distance}, batch, bytes);                 \
  }                                                                                                            \
  int32_t dft_##p##_batch_plan_create_##suffix(                                                                \
      dft_##p##_batch_plan** out, int64_t n, int64_t distance, int64_t stride, int64_t batch, ##__VA_ARGS__) { \
    return dft_##p##_batch_plan::create(out, n, {stride, distance}, batch, way);                               \
  }                                                                                                            \
  int32_t dft_##p##_batch_plan_execute_##suffix(                                                               \
      void* data, const dft_batch_exec_context* context, const dft_##p##_batch_plan* plan) {                   \
    return execute(data, context, plan);                                                                       \
  }
ENTRIES(z, fwd, forward, int64_t)
ENTRIES(z, bwd, backward, int64_t)
ENTRIES(c, fwd, forward)
ENTRIES(c, bwd, backward)
#undef ENTRIES

int32_t dft_z_batch_plan_destroy(dft_z_batch_plan* plan) { return destroy(plan); }
int32_t dft_c_batch_plan_destroy(dft_c_batch_plan* plan) { return destroy(plan); }

}  // namespace qor::dft
