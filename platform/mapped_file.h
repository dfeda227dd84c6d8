// Where a library lies, and what lies beside it. The loader lists it by the name it was loaded with: perhaps that of a
// link, which may be gone, or one that begins in a folder which the program has left since.
#pragma once
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <fstream>
#include <string>

namespace qor::platform {

// The file that holds the code or data at an address, by its whole name and without links.
inline std::string file_mapped_at(const void* address) {
  std::ifstream maps("/proc/self/maps");
  for (std::string line; std::getline(maps, line);) {
    uintptr_t begin, end;
    int path = 0;
    std::sscanf(line.c_str(), "%lx-%lx %*s %*s %*s %*s %n", &begin, &end, &path);
    if (path && begin <= uintptr_t(address) && uintptr_t(address) < end) return line.substr(path);
  }
  return {};
}

// Where the library that holds this address lies, with a slash at the end.
inline std::string folder_of(const void* address) {
  const std::string path = file_mapped_at(address);
  return path.substr(0, path.rfind('/') + 1);
}

// Loads a library that lies beside this one, or beside the link that this one was loaded by, which the loader remembers
// as $ORIGIN, or where the system looks. The program ends if there is none, since `wanted` is needed of it.
inline void* load_sibling(const char* name, const char* wanted) {
  std::string folder = folder_of(reinterpret_cast<const void*>(&load_sibling));
  if (folder.empty()) folder = "$ORIGIN/";  // /proc may be missing
  for (const std::string& place : {folder, std::string("$ORIGIN/"), std::string()})
    if (void* library = dlopen((place + name).c_str(), RTLD_LAZY | RTLD_LOCAL)) return library;
  std::fprintf(stderr, "qor: %s could not be loaded from %s or the system's library folders; %s needs it\n", name,
      folder.c_str(), wanted);
  std::abort();
}

}  // namespace qor::platform
