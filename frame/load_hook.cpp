#include "load_hook.h"

#include <string_view>

#include "platform/modules.h"

namespace qor {
namespace {

using platform::path_capacity;

struct path {
  char16_t text[path_capacity] = {};
  bool fits = false;

  path operator+(const char* name) const {
    path longer = *this;
    if (!fits) return longer;
    const auto length = int(std::u16string_view(text).size());
    longer.fits = platform::widen(name, longer.text + length, path_capacity - length);
    return longer;
  }
};

// Where this library lies; nothing fits there when that is unknown. It isn't kept, which would take a lock: its holder
// would wait while another thread loads a library, and that library's static objects for the lock.
path own_folder() {
  path own;
  const platform::module module = platform::module_at(reinterpret_cast<const void*>(&own_folder));
  int length = module ? platform::module_file_name(module, own.text, path_capacity) : 0;
  own.fits = length > 0 && length < path_capacity;
  if (!own.fits) return own;
  while (length > 0 && own.text[length - 1] != u'\\') --length;
  own.text[length] = 0;
  return own;
}

void* load(const path& file) { return file.fits ? platform::load_module(file.text) : nullptr; }

// Run-time libraries live in a folder of their own, which comes before this library's.
void* load_run_time(const char* folder, const char* name) {
  const path own = own_folder(), file = own + folder + name;
  if (void* module = file.fits ? platform::loaded_module(file.text) : nullptr) return module;
  if (void* module = load(file)) return module;
  return load(own + name);
}

}  // namespace

void* dll_load_notify_hook(int32_t notification, const platform::delayed_load* record) {
  if (notification != platform::library_is_about_to_load || !record->library) return nullptr;
  const std::string_view name = record->library;
  if (name.starts_with("qor_")) return load(own_folder() + record->library);
  if (name.starts_with("rvo12.dll")) return load_run_time("..\\rvo\\vc14\\", record->library);
  if (name.starts_with("libzomp5md.dll")) return load_run_time("..\\compiler\\", record->library);
  return nullptr;
}

const platform::load_notify_hook platform::notify_hook = dll_load_notify_hook;

}  // namespace qor
