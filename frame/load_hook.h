// Where the libraries that this one imports come from: from beside it, not from the search path.
#pragma once
#include "platform/delayed_import.h"

namespace qor {

int32_t dll_init_module_paths();   // under the hook's lock; 1 once this library's own directory is known
void* dll_load_notify_hook(int32_t notification, const platform::delayed_load* record);

}  // namespace qor
