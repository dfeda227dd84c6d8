#include "kernels.h"

#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <string>

#include "platform/mapped_file.h"

namespace qor::core {

void* find_kernel(const char* name) {
  if (void* own = dlsym(RTLD_DEFAULT, name)) return own;  // a program that holds kernels itself, such as a test
  static void* const library = [] {
    Dl_info own;
    dladdr(reinterpret_cast<void*>(&find_kernel), &own);
    const std::string path = *own.dli_fname == '/' ? own.dli_fname : platform::file_mapped_at(own.dli_fbase);
    return dlopen((path.substr(0, path.rfind('/') + 1) + "qor_ry4.1.so").c_str(), RTLD_LAZY | RTLD_LOCAL);
  }();
  void* kernel = library ? dlsym(library, name) : nullptr;
  if (!kernel) {
    std::fprintf(stderr,
        library ? "qor: qor_ry4.1.so has no function %s\n" : "qor: qor_ry4.1.so could not be loaded; %s needs it\n",
        name);
    std::abort();
  }
  return kernel;
}

}  // namespace qor::core
