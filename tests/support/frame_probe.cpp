// A library with a frame of its own: wherever a test copies it, it looks for its siblings from there.
#include "frame/load_hook.h"
#include "qor_types.h"

QOR_EXPORT void* request_library(int32_t notification, const char* name) {
  const qor::platform::delayed_load record{name, "any"};
  return qor::dll_load_notify_hook(notification, &record);
}
