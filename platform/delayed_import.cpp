#include "delayed_import.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>

#include "mapped_file.h"

namespace qor::platform {

struct import_cell {
  void* target;
  delayed_load wanted;
};
extern import_cell first_import[] asm("__start_qor_imports"), end_of_imports[] asm("__stop_qor_imports");

// Threads may come here at the same time: they find and store the same addresses. What is left for later calls is bound
// at the first: a thread that helps while a library is being loaded can't look it up.
extern "C" __attribute__((visibility("hidden"), used)) void* qor_bind_import(import_cell* cell) {
  const auto [name, function] = cell->wanted;
  void* library = notify_hook ? notify_hook(library_is_about_to_load, &cell->wanted) : nullptr;
  if (!library) library = load_sibling(name, function);
  void* const target = dlsym(library, function);
  if (!target) {
    std::fprintf(stderr, "qor: %s has no function %s\n", name, function);
    std::abort();
  }
  for (import_cell* each = first_import; each < end_of_imports; ++each)
    if (void* found = std::strcmp(each->wanted.library, name) ? nullptr : dlsym(library, each->wanted.function))
      __atomic_store_n(&each->target, found, __ATOMIC_RELEASE);
  return target;
}

// Exported for the core, whose threads must find everything in place.
extern "C" __attribute__((visibility("default"))) void qor_bind_imports() { qor_bind_import(first_import); }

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
