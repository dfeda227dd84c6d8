// The file that holds the code or data at an address, by its whole name and without links. The loader lists a library
// by the name it was loaded with, which may begin in a folder that the program has left since.
#pragma once
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <fstream>
#include <string>

namespace qor::platform {

inline std::string mapped_at(const void* address) {
  std::ifstream maps("/proc/self/maps");
  for (std::string line; std::getline(maps, line);) {
    uintptr_t begin, end;
    int path = 0;
    std::sscanf(line.c_str(), "%lx-%lx %*s %*s %*s %*s %n", &begin, &end, &path);
    if (path && begin <= uintptr_t(address) && uintptr_t(address) < end) return line.substr(path);
  }
  return {};
}

inline std::string file_mapped_at(const void* address) {
  Dl_info own;
  const bool whole = dladdr(address, &own) && *own.dli_fname == '/';
  char path[PATH_MAX];
  return realpath(whole ? own.dli_fname : mapped_at(address).c_str(), path) ? path : "";
}

// Where the library that holds this address lies, with a slash at the end.
inline std::string folder_of(const void* address) {
  const std::string path = file_mapped_at(address);
  return path.substr(0, path.rfind('/') + 1);
}

}  // namespace qor::platform
