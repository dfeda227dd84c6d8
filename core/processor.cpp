// Facts about the machine, and the modes that an application can set.
#include <unistd.h>

#include "qor_core.h"
#include "test_control.h"

namespace qor::core {
namespace {

// Levels count from 0, so 2 asks for the third-level cache. A level outside 0 to 2 does not index
// the table, and where sysconf answers -1 or 0 for a size it cannot tell, the result is 0.
int64_t cache_bytes(int32_t level) {   // 0: unknown
  static constexpr int names[] = {_SC_LEVEL1_DCACHE_SIZE, _SC_LEVEL2_CACHE_SIZE, _SC_LEVEL3_CACHE_SIZE};
  const long bytes = level >= 0 && level < 3 ? sysconf(names[level]) : 0;
  return bytes > 0 ? bytes : 0;
}

cache_record machine_cache() {
  // Asked once and kept for later calls. Without a third-level cache the size of the second level
  // stands in, and if that is 0 too, the first word of the record is 0.
  static const int64_t last = cache_bytes(2) ? cache_bytes(2) : cache_bytes(1);
  return {{last > 0, 0, 0, last, 0}};
}

// Null means the facts of the machine. The pointer is kept, not the record, so a record set here
// must outlive its use.
const cache_record* set_cache = nullptr;
int32_t microarchitecture = 0, processor_family = 3, reproducibility = 1;

}  // namespace

QOR_EXPORT void qor_test_set_cache(const cache_record* record) { set_cache = record; }
QOR_EXPORT void qor_test_set_microarchitecture(int32_t code) { microarchitecture = code; }
QOR_EXPORT void qor_test_set_processor_family(int32_t code) { processor_family = code; }
QOR_EXPORT void qor_test_set_reproducibility(int32_t setting) { reproducibility = setting; }

}  // namespace qor::core

using namespace qor::core;

void qor_serv_cache_info(int64_t record[5]) {
  const cache_record facts = set_cache ? *set_cache : machine_cache();
  for (int i = 0; i < 5; ++i) record[i] = facts.word[i];
}
int64_t qor_serv_get_cache_size(int32_t level) { return cache_bytes(level); }
int32_t qor_serv_get_microarchitecture() { return microarchitecture; }
int32_t qor_serv_cpu_detect() { return processor_family; }
int32_t qor_serv_cbwr_get(int32_t) { return reproducibility; }
