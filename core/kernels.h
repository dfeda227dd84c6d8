// Kernels, as the core calls them: KERNEL(qor_blas_ry4_xdgemm)(...) calls the function of that name in the running
// program, else in the kernel library beside this one. The declaration in include/ gives its type.
#pragma once
#include <atomic>

namespace qor::core {

struct kernel_cell {
  std::atomic<void*> function;
  const char* name;
};
void* find_kernel(kernel_cell& wanted);  // and all others; ends the program with a message when there is none

}  // namespace qor::core

// Cells of all kernels lie in a section of their own, so that the first call can find them together.
#define KERNEL(name)                                                                           \
  ([] {                                                                                        \
    ::qor::core::kernel_cell* cell;                                                            \
    asm(".pushsection .rodata.str1.1,\"aMS\",@progbits,1\n0: .string \"" #name                 \
        "\"\n.popsection\n"                                                                    \
        ".pushsection qor_kernels,\"aw\"\n.p2align 3\n1: .quad 0, 0b\n.popsection\n"           \
        "lea 1b(%%rip), %0"                                                                    \
        : "=r"(cell));                                                                         \
    void* const found = cell->function.load(std::memory_order_acquire);                        \
    return reinterpret_cast<decltype(&name)>(found ? found : ::qor::core::find_kernel(*cell)); \
  }())
