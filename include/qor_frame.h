// What the library says of itself.
//
//   const int32_t processor_class = dll_cpu_version();
#pragma once
#include "qor_types.h"

QOR_EXPORT int32_t dll_cpu_version();   // 3: processors with SSE4.2
