#include "delayed_import.h"

#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>

#include "mapped_file.h"

namespace qor::platform {

struct import_cell {
  void* target;
  delayed_load wanted;
};

// Two threads may both come here at a first call: they find and store the same address.
extern "C" __attribute__((visibility("hidden"), used)) void* qor_bind_import(import_cell* cell) {
  void* library = notify_hook ? notify_hook(library_is_about_to_load, &cell->wanted) : nullptr;
  if (!library) library = dlopen(cell->wanted.library, RTLD_LAZY | RTLD_LOCAL);
  void* target = library ? dlsym(library, cell->wanted.function) : nullptr;
  if (!target) {
    const auto [name, function] = cell->wanted;
    if (library) std::fprintf(stderr, "qor: %s has no function %s\n", name, function);
    else
      std::fprintf(stderr, "qor: %s could not be loaded from %s or the system's library folders; %s needs it\n", name,
          folder_of(reinterpret_cast<void*>(&qor_bind_import)).c_str(), function);
    std::abort();
  }
  __atomic_store_n(&cell->target, target, __ATOMIC_RELEASE);
  return target;
}

}  // namespace qor::platform

// The first call: every register that can carry an argument outlives the look-up.
asm(R"(
  .pushsection .text
  .p2align 4
  .hidden qor_first_call
  .globl qor_first_call
  .type qor_first_call, @function
qor_first_call:
  push %rdi; push %rsi; push %rdx; push %rcx; push %r8; push %r9; push %rax; push %r10
  sub $136, %rsp
  movups %xmm0, (%rsp);   movups %xmm1, 16(%rsp); movups %xmm2, 32(%rsp); movups %xmm3, 48(%rsp)
  movups %xmm4, 64(%rsp); movups %xmm5, 80(%rsp); movups %xmm6, 96(%rsp); movups %xmm7, 112(%rsp)
  mov %r11, %rdi
  call qor_bind_import
  mov %rax, %r11
  movups (%rsp), %xmm0;   movups 16(%rsp), %xmm1; movups 32(%rsp), %xmm2; movups 48(%rsp), %xmm3
  movups 64(%rsp), %xmm4; movups 80(%rsp), %xmm5; movups 96(%rsp), %xmm6; movups 112(%rsp), %xmm7
  add $136, %rsp
  pop %r10; pop %rax; pop %r9; pop %r8; pop %rcx; pop %rdx; pop %rsi; pop %rdi
  jmp *%r11
  .size qor_first_call, .-qor_first_call
  .popsection
)");
