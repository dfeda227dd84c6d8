// Many vectors of one length, transformed side by side: nothing is brought to rows of its own, as run_lines does it.
// The commits give a plan to axes where it is faster than one row after another.
#pragma once
#include "dft_descriptor.h"
#include "fft/complex_plan.h"
#include "lines.h"
#include "slots.h"

namespace qor::dft {

struct vector_layout {
  int64_t stride, distance;  // from an element to the next, from a vector to the next
};

template<class T> struct batch_plan {  // for both directions, any count and layout; only read once it is made
  using element = T;
  complex_plan<T> passes;
  vector_layout layout;  // what the named entries below transform, and which way
  int64_t batch;
  direction way;

  static constexpr int64_t usual = bytes_together / int64_t(sizeof(T));  // vectors abreast

  static bool serves(int64_t n);
  // Whether a plan beats one row after another: for some lengths, and unless rows meet in one set of the cache.
  static bool pays(int64_t n, int64_t stride);
  static int32_t create(batch_plan** out, int64_t n, vector_layout layout, int64_t batch, direction way);

  // What `run` needs, in elements, for vectors that are adjacent on both sides; for others n * abreast more.
  int64_t buffer_length(int64_t abreast) const { return passes.buffer_length(abreast); }
  void run(const T* in, vector_layout from, T* out, vector_layout to, int64_t count, T* buffer, direction way,
      int64_t abreast = usual) const;
};

// The plan that a commit has left on a node, if any: the marker's address tells.
template<class T> struct batch_plan_marker {
  static int32_t release(dft_backend*, dft_descriptor* node);
  static inline dft_backend record{nullptr, release};
  static const batch_plan<T>* plan_of(const dft_descriptor* node) {
    return node->backend == &record ? static_cast<const batch_plan<T>*>(node->backend_data) : nullptr;
  }
};

using dft_z_batch_plan = batch_plan<cdouble>;
using dft_c_batch_plan = batch_plan<cfloat>;

struct dft_batch_exec_context {
  int64_t part_count, part_index;
  void* workspace;
};

// Plans for one layout, in place. Sizes count complex elements, workspaces bytes.
#define DFT_BATCH_PLAN(p, way, ...)                                                                           \
  int32_t dft_##p##_batch_plan_workspace_size_##way(                                                          \
      int64_t n, int64_t distance, int64_t stride, int64_t batch, ##__VA_ARGS__, int64_t* bytes);             \
  int32_t dft_##p##_batch_plan_create_##way(                                                                  \
      dft_##p##_batch_plan** out, int64_t n, int64_t distance, int64_t stride, int64_t batch, ##__VA_ARGS__); \
  int32_t dft_##p##_batch_plan_execute_##way(                                                                 \
      void* data, const dft_batch_exec_context* context, const dft_##p##_batch_plan* plan);
DFT_BATCH_PLAN(z, fwd, int64_t parts)
DFT_BATCH_PLAN(z, bwd, int64_t parts)
DFT_BATCH_PLAN(c, fwd)
DFT_BATCH_PLAN(c, bwd)
#undef DFT_BATCH_PLAN
int32_t dft_z_batch_plan_destroy(dft_z_batch_plan* plan);
int32_t dft_c_batch_plan_destroy(dft_c_batch_plan* plan);

}  // namespace qor::dft
