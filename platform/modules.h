// Loaded libraries, as the frame sees them: handles, and file names in 16-bit characters with
// backslashes. Names are translated here, at the border to this system.
#pragma once

namespace qor::platform {

using module = void*;                                          // null: not found
inline constexpr int path_capacity = 260;                      // characters of a path, its end included

module module_at(const void* address);  // the module that holds this address; counts no reference
int module_file_name(module, char16_t* name, int capacity);  // its length; 0: unknown; capacity: it did not fit
module loaded_module(const char16_t* path);  // only if it is loaded already; counts no reference
module load_module(const char16_t* path);
bool widen(const char* text, char16_t* wide, int capacity);  // false when text does not fit or is not UTF-8

}  // namespace qor::platform
