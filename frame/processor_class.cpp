#include "qor_frame.h"

// The class of processors this library is built for: those with SSE4.2.
QOR_EXPORT int32_t dll_cpu_version() { return 3; }
