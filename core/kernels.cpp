#include "kernels.h"

#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <string>

#include "platform/mapped_file.h"

namespace qor::core {

void* find_kernel(const char* name) {
  if (void* own = dlsym(RTLD_DEFAULT, name)) return own;  // a program that holds kernels itself, such as a test
  static const std::string folder = platform::folder_of(reinterpret_cast<void*>(&find_kernel));
  static void* const library = dlopen((folder + "qor_ry4.1.so").c_str(), RTLD_LAZY | RTLD_LOCAL);
  void* kernel = library ? dlsym(library, name) : nullptr;
  if (!kernel) {
    if (library) std::fprintf(stderr, "qor: qor_ry4.1.so has no function %s\n", name);
    else std::fprintf(stderr, "qor: %sqor_ry4.1.so could not be loaded; %s needs it\n", folder.c_str(), name);
    std::abort();
  }
  return kernel;
}

}  // namespace qor::core
