/*
 * Translates between the frame's 16-bit paths with backslashes and the UTF-8 paths of the dynamic
 * loader. A path on its way in goes through native_path to dlopen; a module's name comes from the
 * memory map, is recoded by widen and gets its backslashes last. Handles are the loader's link_map
 * pointers, whether they come from an address or from dlopen, so all functions here accept either.
 */
#include "modules.h"

#include <cstring>
#include <dlfcn.h>
#include <link.h>
#include <string>
#include <unistd.h>

#include "mapped_file.h"

namespace qor::platform {
namespace {

// One code point from UTF-8; -1 when the bytes are none.
long next_code_point(const unsigned char*& at) {
  const unsigned char lead = *at++;
  if (lead < 0x80) return lead;
  const int more = lead >= 0xF0 && lead < 0xF5 ? 3 : lead >= 0xE0 ? 2 : 1;
  if (lead < 0xC2 || lead >= 0xF5) return -1;
  // The mask keeps 5, 4 or 3 bits of the lead byte. E2 82 AC gives 2, then 0x82, then 0x20AC.
  long code = lead & (0x3F >> more);
  for (int i = 0; i < more; ++i) {
    // The end of the text fails this test too, so a sequence cut short is never read past its
    // zero.
    if ((*at & 0xC0) != 0x80) return -1;
    code = code << 6 | (*at++ & 0x3F);
  }
  const bool overlong = code < (more == 1 ? 0x80 : more == 2 ? 0x800 : 0x10000);
  return overlong || code > 0x10FFFF || (code >= 0xD800 && code < 0xE000) ? -1 : code;
}

std::string native_path(const char16_t* wide) {
  std::string path;
  while (*wide) {
    unsigned long code = *wide++;
    // A surrogate without its partner isn't joined and comes out as three bytes.
    if (code >= 0xD800 && code < 0xDC00 && *wide >= 0xDC00 && *wide < 0xE000)
      code = 0x10000 + ((code - 0xD800) << 10) + (*wide++ - 0xDC00);
    if (code == '\\') path += '/';
    else if (code < 0x80) path += char(code);
    else {
      const int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
      path += char((0xF80 >> more & 0xFF) | code >> 6 * more);
      for (int i = more - 1; i >= 0; --i) path += char(0x80 | (code >> 6 * i & 0x3F));
    }
  }
  return path;
}

}  // namespace

bool widen(const char* text, char16_t* wide, int capacity) {
  auto at = reinterpret_cast<const unsigned char*>(text);
  int length = 0;
  while (*at) {
    const long code = next_code_point(at);
    // `>=` keeps room for the final zero: a capacity of 260 takes 259 units at most.
    if (code < 0 || length + (code >= 0x10000 ? 2 : 1) >= capacity) return false;
    if (code < 0x10000) wide[length++] = char16_t(code);
    else wide[length++] = char16_t(0xD7C0 + (code >> 10)), wide[length++] = char16_t(0xDC00 + (code & 0x3FF));
  }
  wide[length] = 0;
  return true;
}

module module_at(const void* address) {
  Dl_info info;
  link_map* map = nullptr;
  return dladdr1(address, &info, reinterpret_cast<void**>(&map), RTLD_DL_LINKMAP) ? map : nullptr;
}

int module_file_name(module of, char16_t* name, int capacity) {
  // The dynamic section is mapped from the library's own file, so its address finds that file.
  const std::string file = file_mapped_at(static_cast<const link_map*>(of)->l_ld);
  if (file.empty()) return 0;
  if (!widen(file.c_str(), name, capacity)) return capacity;
  int length = 0;
  for (; name[length]; ++length)
    if (name[length] == u'/') name[length] = u'\\';
  return length;
}

module loaded_module(const char16_t* path) {
  void* handle = dlopen(native_path(path).c_str(), RTLD_LAZY | RTLD_NOLOAD);
  // RTLD_NOLOAD still counts a reference when it finds the library, and this gives it back.
  if (handle) dlclose(handle);
  return handle;
}

module load_module(const char16_t* path) { return dlopen(native_path(path).c_str(), RTLD_LAZY | RTLD_LOCAL); }

}  // namespace qor::platform
