// load_alone LIBRARY: loads the kernel library or the core in a process without the other, removes its name, goes to
// another folder, and calls what needs both.
#include <cstdint>
#include <cstdio>
#include <dlfcn.h>
#include <unistd.h>

int main(int, char** arguments) {
  void* library = dlopen(arguments[1], RTLD_NOW);
  if (!library) return std::fprintf(stderr, "%s\n", dlerror()), 1;
  if (const auto processor_class = reinterpret_cast<int32_t (*)()>(dlsym(library, "dll_cpu_version")))
    std::fprintf(stderr, "loaded, class %d\n", processor_class());
  if (std::remove(arguments[1]) || chdir("/")) return std::perror(arguments[1]), 1;
  const int32_t one = 1;
  const float alpha = 2, x = 1;
  float y = 3;
  reinterpret_cast<void (*)(const int32_t*, const float*, const float*, const int32_t*, float*, const int32_t*)>(
      dlsym(library, "qor_blas_lp64_saxpy"))(&one, &alpha, &x, &one, &y, &one);
  return y != 5;
}
