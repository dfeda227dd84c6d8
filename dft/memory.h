// All memory of the DFT comes through five process-wide hooks, chosen by the first descriptor that is made:
// the core's allocators, or arenas that the caller provides.
#pragma once
#include "dft_descriptor.h"

namespace qor::dft {

struct dft_memory_hooks {
  void (*free)(void* block);
  void* (*calloc)(uint64_t count, uint64_t size, int32_t alignment, dft_arena* context);
  void* (*malloc)(uint64_t size, int32_t alignment, dft_arena* context);
  void* (*allocate)(uint64_t size, int32_t alignment, dft_arena* context);   // work areas of one call
  void (*deallocate)(void* block);
};
extern dft_memory_hooks dft_memory;

void dft_memory_hooks_init(const dft_create_config* config);

void* dft_arena_malloc(uint64_t size, int32_t alignment, dft_arena* arena);
void* dft_arena_calloc(uint64_t count, uint64_t size, int32_t alignment, dft_arena* arena);
void* dft_arena_allocate(uint64_t size, int32_t alignment, dft_arena* arena);

inline bool counts_sizes(const dft_create_config* config) { return config && config->mode == 1; }
inline dft_arena* arena_of(const dft_create_config* config, int which = 0) {
  return config ? config->arenas[which] : nullptr;
}

// A work area of one call: what the caller provides, else on the stack below 16 KB, else from the hooks. `missing` when
// there was no memory.
class work_area {
public:
  explicit work_area(uint64_t bytes, void* provided = nullptr)
      : block(provided || bytes < sizeof small ? nullptr : dft_memory.allocate(bytes, 4096, nullptr)),
        missing(!provided && bytes >= sizeof small && !block),
        start(!bytes     ? nullptr
              : provided ? provided
              : block    ? block
                         : small) {}
  ~work_area() {
    if (block) dft_memory.deallocate(block);
  }
  work_area(const work_area&) = delete;
  template<class T = void> T* get() const { return static_cast<T*>(start); }

private:
  alignas(4096) char small[16384];
  void* block;

public:
  const bool missing;

private:
  void* start;
};

}  // namespace qor::dft
