// Where optimizers leave what they build: slots of a matrix's optimized data.
#pragma once
#include "sparse/handle.h"

namespace qor::core {

// False for a slot that a hint uses; other content is released.
template<class Int, class Record> bool make_room(const sparse_matrix_handle<Int>& matrix, Record*& slot) {
  for (const auto* hint = matrix.hints; hint; hint = hint->next)
    if (slot && hint->result == slot) return false;
  if constexpr (requires { slot->lower; }) sparse::release(slot);
  else sparse::release_slot(slot);
  return true;
}

}  // namespace qor::core
