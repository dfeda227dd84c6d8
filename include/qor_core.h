// The services of the core library. One list declares each for both sides: the kernel library reaches
// them through delayed imports (frame/), the core defines them. Domains with services of their own list
// them in their own header in the same way.
//
//   void* block = qor_serv_allocate(1000, 64);  // 1000 bytes at a multiple of 64; null without memory
//   qor_serv_deallocate(block);
#pragma once
#include <cstdarg>

#include "qor_types.h"

// clang-format off
#define QOR_CORE_SERVICES(SERVICE)                                                                      \
  /* aligned block or null; releasing null does nothing */                                              \
  SERVICE(void*, qor_serv_allocate, (int64_t bytes, int32_t alignment))                                 \
  SERVICE(void, qor_serv_deallocate, (void* block))                                                     \
  SERVICE(void*, qor_serv_malloc, (int64_t bytes, int32_t alignment))                                   \
  SERVICE(void*, qor_serv_calloc, (int64_t count, int64_t size, int32_t alignment))                     \
  SERVICE(void, qor_serv_free, (void* block))                                                           \
  /* word 0: the record is valid; word 3: bytes of the last-level cache */                              \
  SERVICE(void, qor_serv_cache_info, (int64_t record[5]))                                               \
  SERVICE(int64_t, qor_serv_get_cache_size, (int32_t level))                                            \
  SERVICE(int32_t, qor_serv_get_microarchitecture, ())                                                  \
  SERVICE(int32_t, qor_serv_cpu_detect, ())                                                             \
  /* reproducibility setting: 1 unless the application chose another */                                 \
  SERVICE(int32_t, qor_serv_cbwr_get, (int32_t selector))                                               \
  /* 1 and one warning that names the routine when the pointer is null, else 0 */                       \
  SERVICE(int32_t, qor_serv_check_ptr_and_warn, (const void* block, const char* routine))               \
  SERVICE(int32_t, qor_serv_lsame, (const char* a, const char* b, int64_t a_length, int64_t b_length))  \
  SERVICE(void, qor_serv_xerbla, (const char* routine, const int64_t* argument, int64_t length))        \
  /* texts: characters written, negative when cut; %Ii is a signed 64-bit integer */                     \
  SERVICE(int32_t, qor_serv_vsnprintf_s,                                                                \
      (char* text, int64_t size, int64_t count, const char* format, va_list))                           \
  SERVICE(int32_t, qor_serv_snprintf_s,                                                                 \
      (char* text, int64_t size, int64_t count, const char* format, ...))                               \
  /* the verbose mode: lines that say what a call did, and the clock behind their times */              \
  SERVICE(int32_t*, qor_serv_verbose_mode, ())                                                          \
  SERVICE(void, qor_serv_print_verbose_info, (int32_t, const char* line, double seconds))               \
  SERVICE(double, qor_serv_dsecnd, ())                                                                  \
  SERVICE(void, qor_serv_lock, (int32_t* word))                                                         \
  SERVICE(void, qor_serv_unlock, (int32_t* word))
// clang-format on

// The same for applications, for the core that defines it, and for the kernel library, which links a delayed import.
#define QOR_CORE_SERVICE(result, name, arguments) QOR_EXPORT result name arguments;

QOR_CORE_SERVICES(QOR_CORE_SERVICE)
