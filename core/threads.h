// Threads of the core's drivers: a body runs for each part of an operation, on this thread and on
// helpers that sleep between operations.
#pragma once
#include "qor_types.h"

namespace qor::core {

int32_t thread_count();   // parts that a driver should make: 1 unless a test asks for more

// Exported for tests; drivers use the template below.
QOR_EXPORT void qor_core_run_parts(
    int32_t parts, void (*body)(const void* work, int32_t part, int32_t parts), const void* work);

// body(part, parts) once for each part, each on whichever thread is free; returns when all have ended.
// Parts must not wait for each other: inside another operation, or when threads are scarce, they run in turn.
template<class Body> void run_parts(int32_t parts, const Body& body) {
  qor_core_run_parts(
      parts, [](const void* work, int32_t part, int32_t parts) { (*static_cast<const Body*>(work))(part, parts); },
      &body);
}

// The same for parts that wait for each other: only as many as there are threads free to run them at the same time.
QOR_EXPORT void qor_core_run_together(
    int32_t parts, void (*body)(const void* work, int32_t part, int32_t parts), const void* work);
template<class Body> void run_together(int32_t parts, const Body& body) {
  qor_core_run_together(
      parts, [](const void* work, int32_t part, int32_t parts) { (*static_cast<const Body*>(work))(part, parts); },
      &body);
}

// Where a part's share of n items begins, in whole steps; part `parts` begins at the end.
constexpr uint64_t share_begin(uint64_t n, uint64_t step, int32_t part, int32_t parts) {
  const uint64_t steps = n / step + (n % step != 0), each = steps / parts, more = steps % parts, p = part;
  const uint64_t begin = (each * p + (p < more ? p : more)) * step;
  return begin < n ? begin : n;
}

}  // namespace qor::core
