/*
 * Supplies the allocators behind the process-wide hooks and installs one of two sets of them. The
 * core's set passes requests straight on. In the arena set a request that names an arena moves
 * that arena's cursor forward, while one without an arena gets a core block that is entered in a
 * locked list. The release hooks of that set look blocks up in the list and leave alone what isn't
 * there. The first call of dft_memory_hooks_init settles the choice.
 */
#include "memory.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "qor_core.h"

namespace qor::dft {

dft_memory_hooks dft_memory;

namespace {

std::atomic<bool> installed;
int32_t installation_lock;

uint64_t whole_lines(uint64_t size) { return (size + 63) & ~uint64_t(63); }

void* take(dft_arena* arena, uint64_t size) {
  void* block = arena->cursor;
  // Whole cache lines keep an aligned cursor aligned: 100 bytes move it by 128.
  arena->cursor += whole_lines(size);
  return block;
}

// Some requests name no arena. The core serves them, and these blocks alone are released again: a link at the end of
// each leads to the one that came before it.
struct stray {
  stray* next;
  void* block;
};
stray* strays;
int32_t strays_lock;

template<void* (*Serve)(int64_t, int32_t)> void* stray_block(uint64_t size, int32_t alignment) {
  int64_t bytes;
  if (__builtin_add_overflow(whole_lines(size), sizeof(stray), &bytes) || bytes < int64_t(size)) return nullptr;
  char* const block = static_cast<char*>(Serve(bytes, alignment));
  if (!block) return nullptr;
  // The link fills the last 16 bytes: for a size of 100 the block has 128 + 16 bytes and the link
  // stands at 128.
  stray* const link = reinterpret_cast<stray*>(block + bytes) - 1;
  qor_serv_lock(&strays_lock);
  *link = {strays, block};
  strays = link;
  qor_serv_unlock(&strays_lock);
  return block;
}

template<void (*Release)(void*)> void release_stray(void* block) {
  qor_serv_lock(&strays_lock);
  stray** at = &strays;
  while (*at && (*at)->block != block) at = &(*at)->next;
  stray* const found = *at;
  if (found) *at = found->next;
  qor_serv_unlock(&strays_lock);
  // The link lies inside the block, so it had to leave the list before the memory goes.
  if (found) Release(block);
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
  if (!arena) return stray_block<qor_serv_malloc>(size, alignment);
  void* block = take(arena, size);
  // The cursor has moved even when the arena isn't live, so such a pass still adds up the sizes.
  return arena->live ? block : nullptr;
}

void* dft_arena_calloc(uint64_t count, uint64_t size, int32_t alignment, dft_arena* arena) {
  uint64_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* const block = dft_arena_malloc(bytes, alignment, arena);
  return block ? std::memset(block, 0, bytes) : nullptr;
}

void* dft_arena_allocate(uint64_t size, int32_t alignment, dft_arena* arena) {
  return arena ? take(arena, size) : stray_block<qor_serv_allocate>(size, alignment);
}

void dft_memory_hooks_init(const dft_create_config* config) {
  if (installed.load(std::memory_order_acquire)) return;
  qor_serv_lock(&installation_lock);
  if (!installed.load(std::memory_order_relaxed)) {
    dft_memory = config ? arena_hooks : core_hooks;
    // Stored last and with release order: whoever reads true with acquire order also sees the
    // hooks complete.
    installed.store(true, std::memory_order_release);
  }
  qor_serv_unlock(&installation_lock);
}

}  // namespace qor::dft
