// Memory of one transform plan: a block that is allocated once and handed out piece by piece. The cursor
// moves forward on each request and back on each release, so releases come in the reverse order. Nothing here
// tests the end of the block: a plan adds up its sizes beforehand.
#pragma once
#include <cstdint>

#include "qor_dft.h"

namespace qor::dft {

constexpr int64_t align_up(int64_t size, int64_t alignment) { return (size + alignment - 1) & -alignment; }

inline char* dft_pool_alloc(char** cursor, int64_t size) {
  char* block = *cursor;
  *cursor += size;
  return block;
}
inline void dft_pool_free(char** cursor, void*, int64_t size) { *cursor -= size; }

// A sized buffer of 8-byte words in the pool, such as a table of twiddles. count is 0 while nothing is reserved.
struct dft_pool_block {
  char* base;
  char** cursor;
  int64_t alignment, count;
};

inline dft_pool_block* dft_pool_block_init(dft_pool_block* block, char** cursor, int64_t alignment) {
  *block = {nullptr, cursor, alignment, 0};
  return block;
}
inline int64_t dft_pool_block_size(int64_t count, int64_t alignment) { return align_up(8 * count, alignment); }
inline int32_t dft_pool_block_reserve(dft_pool_block* block, int64_t count) {
  if (block->count) return dft_internal;
  block->base = dft_pool_alloc(block->cursor, dft_pool_block_size(count, block->alignment));
  block->count = count;
  return dft_ok;
}
inline void dft_pool_block_release(dft_pool_block* block) {
  if (block->count > 0) dft_pool_free(block->cursor, block->base, dft_pool_block_size(block->count, block->alignment));
  block->count = 0;
}

// The nodes of a plan, in the order in which they were made. A node begins with a pointer to its kind. The
// first cell of a list lives in its owner's record, the others in the pool.
struct dft_node_kind {
  int32_t object_size;
  void (*destroy)(void* node);
};
struct dft_node_list {
  void* node;
  dft_node_list* next;
  char** cursor;
  int64_t alignment;
};

inline dft_node_list* dft_node_list_init(dft_node_list* cell, char** cursor, int64_t alignment) {
  *cell = {nullptr, nullptr, cursor, alignment};
  return cell;
}
inline int64_t dft_node_list_cells_size(int64_t cells, int64_t alignment) {
  return cells * align_up(sizeof(dft_node_list), alignment);
}

inline void* dft_node_list_append(dft_node_list* header, void* node) {
  dft_node_list* last = header;
  while (last->next) last = last->next;
  if (!last->node) return last->node = node;   // only the header of an empty list is without a node
  auto cell =
      reinterpret_cast<dft_node_list*>(dft_pool_alloc(header->cursor, dft_node_list_cells_size(1, header->alignment)));
  last->next = dft_node_list_init(cell, header->cursor, header->alignment);
  return cell->node = node;
}
inline void dft_node_list_destroy(dft_node_list* header) {
  for (dft_node_list* cell = header; cell; cell = cell->next)
    if (cell->node) {
      const dft_node_kind* kind = *static_cast<const dft_node_kind* const*>(cell->node);
      const int64_t size = align_up(kind->object_size, cell->alignment);
      kind->destroy(cell->node);
      dft_pool_free(cell->cursor, cell->node, size);
    }
}
inline void dft_node_list_free_cells(dft_node_list* header) {
  for (const dft_node_list* cell = header->next; cell; cell = cell->next)
    dft_pool_free(header->cursor, nullptr, dft_node_list_cells_size(1, header->alignment));
}

}  // namespace qor::dft
