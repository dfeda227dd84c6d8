// Functions of other libraries that are looked up at the first call of one. The import is a function of the
// same name: one indirect jump, which at first leads to the look-up. It works for every signature,
// because arguments stay where they are.
#pragma once
#include <cstdint>

namespace qor::platform {

struct delayed_load {
  const char *library, *function;
};
enum load_notification : int32_t { library_is_about_to_load = 1 };

// Asked before a library is loaded: a module handle, or null to let it be found as a sibling of this one.
using load_notify_hook = void* (*)(int32_t notification, const delayed_load*);
extern const load_notify_hook notify_hook;                     // the frame defines it

}  // namespace qor::platform

// `visibility` is .hidden, or .globl for an import that is also an export of this library.
#define QOR_DELAYED_IMPORT(visibility, library, function)                               \
  asm(".pushsection .text\n.p2align 4\n.globl " #function "\n" visibility " " #function \
      "\n"                                                                              \
      ".type " #function ", @function\n" #function                                      \
      ":\n"                                                                             \
      "  jmp *qor_import_" #function                                                    \
      "(%rip)\n"                                                                        \
      "0: lea qor_import_" #function                                                    \
      "(%rip), %r11\n"                                                                  \
      "  jmp qor_first_call\n.size " #function ", .-" #function                         \
      "\n.popsection\n"                                                                 \
      ".pushsection .rodata.str1.1,\"aMS\",@progbits,1\n1: .string \"" library          \
      "\"\n"                                                                            \
      "2: .string \"" #function                                                         \
      "\"\n.popsection\n"                                                               \
      ".pushsection qor_imports,\"aw\",@progbits\n.p2align 3\n"                         \
      "qor_import_" #function ": .quad 0b, 1b, 2b\n.popsection\n");
