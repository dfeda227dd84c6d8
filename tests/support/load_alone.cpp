// load_alone LIBRARY: loads the kernel library in a process without the core, then calls what needs the core.
#include <cstdint>
#include <cstdio>
#include <dlfcn.h>

int main(int, char** arguments) {
  void* library = dlopen(arguments[1], RTLD_NOW);
  if (!library) return std::fprintf(stderr, "%s\n", dlerror()), 1;
  const auto processor_class = reinterpret_cast<int32_t (*)()>(dlsym(library, "dll_cpu_version"));
  std::fprintf(stderr, "loaded, class %d\n", processor_class());
  reinterpret_cast<void (*)()>(dlsym(library, "qor_blas_lp64_saxpy"))();
}
