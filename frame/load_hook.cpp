#include "load_hook.h"

#include <atomic>
#include <cstring>
#include <immintrin.h>

#include "platform/modules.h"

namespace qor {
namespace {

using platform::path_capacity;

struct path {
  char16_t text[path_capacity];
  bool fits;

  void set(const path& folder, const char* name) {
    char16_t wide[path_capacity];
    int length = 0, more = 0;
    fits = folder.fits && platform::widen(name, wide, path_capacity);
    if (!fits) return;
    while (folder.text[length]) ++length;
    while (wide[more]) ++more;
    fits = length + more < path_capacity;
    if (!fits) return;
    std::memcpy(text, folder.text, length * sizeof *text);
    std::memcpy(text + length, wide, (more + 1) * sizeof *text);
  }
};

std::atomic<int32_t> lock;
int32_t dir_known;
path module_dir, rvo_dir, compiler_dir;

bool directories_known() {
  for (int32_t free = 0; !lock.compare_exchange_weak(free, 1, std::memory_order_acquire); free = 0) _mm_pause();
  const bool known = dll_init_module_paths();
  lock.store(0, std::memory_order_release);
  return known;
}

void* load_from(const path& folder, const char* name) {
  path full;
  full.set(folder, name);
  return full.fits ? platform::load_module(full.text) : nullptr;
}

void* loaded_from(const path& folder, const char* name) {
  path full;
  full.set(folder, name);
  return full.fits ? platform::loaded_module(full.text) : nullptr;
}

// Run-time libraries live in a folder of their own, which comes before this library's.
void* load_run_time(const path& folder, const char* name) {
  if (void* module = loaded_from(folder, name)) return module;
  if (void* module = load_from(folder, name)) return module;
  return load_from(module_dir, name);
}

}  // namespace

int32_t dll_init_module_paths() {
  if (dir_known) return 1;
  const platform::module own = platform::module_at(reinterpret_cast<const void*>(&dll_init_module_paths));
  if (!own) return 0;
  int length = platform::module_file_name(own, module_dir.text, path_capacity);
  if (length <= 0 || length >= path_capacity) return 0;
  while (length > 0 && module_dir.text[length - 1] != u'\\') --length;
  module_dir.text[length] = 0;
  module_dir.fits = true;
  rvo_dir.set(module_dir, "..\\rvo\\vc14\\");
  compiler_dir.set(module_dir, "..\\compiler\\");
  return dir_known = 1;
}

void* dll_load_notify_hook(int32_t notification, const platform::delayed_load* record) {
  if (notification != platform::library_is_about_to_load || !record->library) return nullptr;
  const char* name = record->library;
  const auto begins = [name](const char* with) { return std::strncmp(name, with, std::strlen(with)) == 0; };
  if (begins("qor_")) return directories_known() ? load_from(module_dir, name) : nullptr;
  if (begins("rvo12.dll")) return directories_known() ? load_run_time(rvo_dir, name) : nullptr;
  if (begins("libzomp5md.dll")) return directories_known() ? load_run_time(compiler_dir, name) : nullptr;
  return nullptr;
}

const platform::load_notify_hook platform::notify_hook = dll_load_notify_hook;

}  // namespace qor
