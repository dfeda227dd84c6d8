// The core's texts and where they go: a catalog of numbered messages, the console, and log files.
//
//   char text[20];
//   qor_serv_sprintf_s(text, sizeof text, "%d of %d", 3, 7);  // "3 of 7", never longer than its place
#pragma once
#include <cstdio>

#include "qor_core.h"

// clang-format off
#define QOR_MESSAGE_SERVICES(SERVICE)                                                                        \
  /* the text of that number, filled with `count` values, each a text or a double; good until the next call  \
     of this thread */                                                                                       \
  SERVICE(const char*, qor_serv_get_msg, (int32_t number, int32_t count, ...))                               \
  SERVICE(void, qor_serv_print, (int32_t, int32_t number, int32_t count, ...))                               \
  SERVICE(void, qor_serv_format_print, (int32_t, const char* format, int32_t count, ...))                    \
  SERVICE(int32_t, qor_serv_printf_s, (const char* format, ...))                                             \
  /* like the C library's bounded functions: `to` always ends within its size; 0 for success */              \
  SERVICE(int32_t, qor_serv_strncpy_s, (char* to, int64_t size, const char* text, int64_t most))             \
  SERVICE(int32_t, qor_serv_strncat_s, (char* to, int64_t size, const char* text, int64_t most))             \
  SERVICE(int32_t, qor_serv_sprintf_s, (char* to, int64_t size, const char* format, ...))                    \
  SERVICE(FILE*, qor_serv_fopen, (const char* name, const char* mode))                                       \
  SERVICE(int32_t, qor_serv_fprintf_s, (FILE* file, const char* format, ...))                                \
  SERVICE(int32_t, qor_serv_fclose, (FILE* file))
// clang-format on

QOR_MESSAGE_SERVICES(QOR_CORE_SERVICE)
