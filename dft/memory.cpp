#include "memory.h"

#include <atomic>
#include <cstring>
#include <mutex>
#include <set>

#include "qor_core.h"

namespace qor::dft {

dft_memory_hooks dft_memory;

namespace {

std::atomic<bool> installed;
int32_t installation_lock;

uint64_t whole_lines(uint64_t size) { return (size + 63) & ~uint64_t(63); }

void* take(dft_arena* arena, uint64_t size) {
  void* block = arena->cursor;
  arena->cursor += whole_lines(size);
  return block;
}

// Some requests name no arena. The core serves them, and these blocks alone are released again.
std::mutex strays_lock;
std::set<void*> strays;

void* stray(void* block) {
  const std::lock_guard hold(strays_lock);
  if (block) strays.insert(block);
  return block;
}

template<void (*Release)(void*)> void release_stray(void* block) {
  {
    const std::lock_guard hold(strays_lock);
    if (!strays.erase(block)) return;
  }
  Release(block);
}

constexpr dft_memory_hooks core_hooks = {qor_serv_free,
    [](uint64_t count, uint64_t size, int32_t alignment, dft_arena*) {
      return qor_serv_calloc(count, size, alignment);
    },
    [](uint64_t size, int32_t alignment, dft_arena*) { return qor_serv_malloc(size, alignment); },
    [](uint64_t size, int32_t alignment, dft_arena*) { return qor_serv_allocate(size, alignment); },
    qor_serv_deallocate};

constexpr dft_memory_hooks arena_hooks = {release_stray<qor_serv_free>, dft_arena_calloc, dft_arena_malloc,
    dft_arena_allocate, release_stray<qor_serv_deallocate>};

}  // namespace

void* dft_arena_malloc(uint64_t size, int32_t alignment, dft_arena* arena) {
  if (!arena) return stray(qor_serv_malloc(size, alignment));
  void* block = take(arena, size);
  return arena->live ? block : nullptr;
}

void* dft_arena_calloc(uint64_t count, uint64_t size, int32_t alignment, dft_arena* arena) {
  if (!arena) return stray(qor_serv_calloc(count, size, alignment));
  void* block = take(arena, count * size);
  return arena->live ? std::memset(block, 0, count * size) : nullptr;
}

void* dft_arena_allocate(uint64_t size, int32_t alignment, dft_arena* arena) {
  return arena ? take(arena, size) : stray(qor_serv_allocate(size, alignment));
}

void dft_memory_hooks_init(const dft_create_config* config) {
  if (installed.load(std::memory_order_acquire)) return;
  qor_serv_lock(&installation_lock);
  if (!installed.load(std::memory_order_relaxed)) {
    dft_memory = config ? arena_hooks : core_hooks;
    installed.store(true, std::memory_order_release);
  }
  qor_serv_unlock(&installation_lock);
}

}  // namespace qor::dft
