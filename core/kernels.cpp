#include "kernels.h"

#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>

#include "platform/mapped_file.h"

namespace qor::core {

extern kernel_cell first_cell[] asm("__start_qor_kernels"), end_of_cells[] asm("__stop_qor_kernels");

// Threads may come here at the same time: they find and store the same addresses.
void* find_kernel(kernel_cell& wanted) {
  void* from = RTLD_DEFAULT;                           // a program that holds kernels itself, such as a test
  void* function = dlsym(from, wanted.name);
  if (!function) function = dlsym(from = platform::load_sibling("qor_ry4.1.so", wanted.name), wanted.name);
  if (!function) {
    std::fprintf(stderr, "qor: qor_ry4.1.so has no function %s\n", wanted.name);
    std::abort();
  }
  // What is left for later calls is bound now: a thread that helps while a library is being loaded can't look it up.
  if (const auto bind = reinterpret_cast<void (*)()>(dlsym(from, "qor_bind_imports"))) bind();
  for (kernel_cell* cell = first_cell; cell < end_of_cells; ++cell)
    if (!cell->function) cell->function = dlsym(from, cell->name);
  return function;
}

}  // namespace qor::core
