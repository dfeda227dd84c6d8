// What tests may set in the core, to reach the paths that a healthy machine never takes.
#pragma once
#include "qor_types.h"

namespace qor::core {

struct cache_record {
  int64_t word[5];
};

QOR_EXPORT void qor_test_fail_allocation(int64_t nth);  // the n-th request from now on fails, once; 0: none
QOR_EXPORT int64_t qor_test_allocations();  // requests since the program began
QOR_EXPORT int64_t qor_test_blocks_in_use();  // allocated and not yet released
QOR_EXPORT void qor_test_set_cache(const cache_record* record);  // null: the machine's own again
QOR_EXPORT void qor_test_set_microarchitecture(int32_t code);
QOR_EXPORT void qor_test_set_processor_family(int32_t code);  // what qor_serv_cpu_detect answers: 3 unless set
QOR_EXPORT void qor_test_set_reproducibility(int32_t setting);
QOR_EXPORT void qor_test_set_threads(int32_t threads);  // of the core's drivers: 1 unless set; 0: one a processor
QOR_EXPORT void qor_test_set_verbose(int32_t mode);
QOR_EXPORT const char* qor_test_last_verbose_line();
QOR_EXPORT const char* qor_test_last_warning();  // its text is cleared by reading it
// The messages asked for on this thread since the last call, as "206:0 207": numbers, and the values given to them.
// The first call begins the record.
QOR_EXPORT const char* qor_test_messages();

}  // namespace qor::core
