// Kernels, as the core calls them: KERNEL(qor_blas_ry4_xdgemm)(...) finds the function at its first call:
// in the running program, else in the kernel library beside this one. The declaration in include/ gives its type.
#pragma once

namespace qor::core {

void* find_kernel(const char* name);   // ends the program with a message when there is none

}  // namespace qor::core

#define KERNEL(name)                                                                               \
  ([] {                                                                                            \
    static const auto kernel = reinterpret_cast<decltype(&name)>(::qor::core::find_kernel(#name)); \
    return kernel;                                                                                 \
  }())
