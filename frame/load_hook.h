// Where the libraries that this one imports come from: from beside it, not from the search path.
#pragma once
#include "platform/delayed_import.h"

namespace qor {

void* dll_load_notify_hook(int32_t notification, const platform::delayed_load* record);

}  // namespace qor
