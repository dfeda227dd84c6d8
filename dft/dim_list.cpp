/*
 * Allocates, copies and simplifies the lists in which descriptors keep their axes and batches.
 * Items come from dft_memory, or from the arena of a configuration; when that only counts sizes,
 * requests are made but the list keeps its present items. The simplifying functions work in place,
 * lowering the count without giving memory back. Sorting by stride first helps merging, which
 * looks only at direct neighbours with the inner axis in front.
 */
#include "dim_list.h"

#include <algorithm>

#include "memory.h"

namespace qor::dft {
namespace {

dft_dim* new_items(int64_t count, dft_create_config* config) {
  return static_cast<dft_dim*>(dft_memory.malloc(uint64_t(count) * sizeof(dft_dim), 64, arena_of(config)));
}
// When only sizes are counted, the arena moves on and the list keeps the items that it has.
void count_items(int64_t count, dft_create_config* config) {
  if (arena_of(config)) new_items(count, config);
}

// Keeps the order of the remaining items.
void remove(dft_dim_list* list, int32_t k) {
  std::copy(list->items + k + 1, list->items + list->count, list->items + k);
  --list->count;
}

}  // namespace

// Items that the list already has are not freed here, so it should come without any unless sizes
// are being counted.
int32_t dft_dim_list_alloc(dft_dim_list* list, int32_t count, dft_create_config* config) {
  list->count = count;
  if (counts_sizes(config)) count_items(count, config);
  else list->items = new_items(count, config);
  return list->items ? dft_ok : dft_no_memory;
}

void dft_dim_list_free(dft_dim_list* list) {
  if (list->items) dft_memory.free(list->items);
  list->items = nullptr;
}

int32_t dft_dim_list_copy(dft_dim_list* to, const dft_dim_list* from, int32_t in_place, dft_create_config* config) {
  if (to->count < from->count) {
    if (counts_sizes(config)) {
      count_items(from->count, config);
      if (!to->items) return dft_no_memory;
    } else {
      // The new items are obtained before the old ones go, so a failure leaves the target
      // unchanged.
      dft_dim* items = new_items(from->count, config);
      if (!items) return dft_no_memory;
      dft_dim_list_free(to);
      to->items = items;
    }
  }
  to->count = from->count;
  for (int32_t k = 0; k < from->count; ++k) {
    to->items[k] = from->items[k];
    if (in_place & 1) to->items[k].output_stride = from->items[k].input_stride;
  }
  return dft_ok;
}

// Equal strides keep the places that this exchange gives them.
void dft_dim_list_sort_by_stride(dft_dim_list* list) {
  for (int32_t i = 0; i < list->count; ++i)
    for (int32_t j = i + 1; j < list->count; ++j)
      if (list->items[j].input_stride < list->items[i].input_stride) std::swap(list->items[i], list->items[j]);
}

void dft_dim_list_drop_unit(dft_dim_list* list) {
  // Runs backwards so that a removal doesn't shift items still to be visited. Of three unit axes
  // the first stays.
  for (int32_t k = list->count - 1; k >= 0 && list->count > 1; --k)
    if (list->items[k].length == 1) remove(list, k);
}

void dft_dim_list_merge(dft_dim_list* list) {
  for (int32_t k = list->count - 1; k > 0; --k) {
    dft_dim &inner = list->items[k - 1], &outer = list->items[k];
    // One item has one stride for each side, so both must fit. Length 8 with stride 1 and length 5
    // with stride 8 become length 40 with stride 1.
    if (inner.length * inner.input_stride != outer.input_stride ||
        inner.length * inner.output_stride != outer.output_stride)
      continue;
    inner.length *= outer.length;
    remove(list, k);
    k = list->count;   // what now stands last may fit what it could not reach before
  }
}

}  // namespace qor::dft
