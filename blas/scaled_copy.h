// An operand laid down as a plain matrix, as it is or transposed.
#pragma once
#include <algorithm>
#include <cstdint>

namespace qor {

// to(i, j) := value(from(i, j)), or value(from(j, i)) unless plain.
template<class T, class Value>
void scaled_copy(
    bool plain, int64_t rows, int64_t columns, const T* from, int64_t ld, T* to, int64_t ldto, const Value& value) {
  constexpr int64_t tile = 16;                          // of a transposed source, so that its lines are used up
  if (plain) {
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < rows; ++i) to[i + j * ldto] = value(from[i + j * ld]);
  } else
    for (int64_t j0 = 0; j0 < columns; j0 += tile)
      for (int64_t i0 = 0; i0 < rows; i0 += tile)
        for (int64_t j = j0; j < std::min(columns, j0 + tile); ++j)
          for (int64_t i = i0; i < std::min(rows, i0 + tile); ++i) to[i + j * ldto] = value(from[j + i * ld]);
}

}  // namespace qor
