// Operands of integer products as the kernel reads them. A line is a row of op(A) or a column of op(B). Panels of
// `Widest` lines come first, then narrower ones: 8, 4, 2, 1. In a panel stand groups of neighbours in depth, line by
// line: as many as 32 bits hold, then what is left by halves. Nothing is padded.
#pragma once
#include <algorithm>

#include "numeric/registers.h"

namespace qor::blas::igemm {

constexpr int64_t panel_width(int64_t lines, int widest) {
  int64_t width = widest;
  while (width > lines) width /= 2;
  return width;
}

namespace detail {
template<int Bytes> __m128i low_of(__m128i a, __m128i b) {
  return Bytes == 1 ? _mm_unpacklo_epi8(a, b) : Bytes == 2 ? _mm_unpacklo_epi16(a, b) : _mm_unpacklo_epi32(a, b);
}
template<int Bytes> __m128i high_of(__m128i a, __m128i b) {
  return Bytes == 1 ? _mm_unpackhi_epi8(a, b) : Bytes == 2 ? _mm_unpackhi_epi16(a, b) : _mm_unpackhi_epi32(a, b);
}

// Whole groups of a wide panel, by registers; answers how many depth steps that were.
template<int Width, class Element>
int64_t pack_registers(int64_t depth, const Element* from, int64_t down, int64_t across, Element* to) {
  constexpr int bytes = sizeof(Element), group = 4 / bytes, in_register = 16 / bytes;
  int64_t l = 0;
  if (down == 1)  // four groups of some lines are words of a matrix to transpose
    for (; l + in_register <= depth; l += in_register, to += in_register * Width) {
      if constexpr (Width == 2) {
        const auto x = load<__m128i>(from + l), y = load<__m128i>(from + across + l);
        store(to, low_of<4>(x, y)), store(to + in_register, high_of<4>(x, y));
      } else
        for (int r = 0; r < Width; r += 4) {
          f32x4 word[4];
          for (int i = 0; i < 4; ++i) word[i] = load<f32x4>(from + (r + i) * across + l);
          transpose_square<4>(word);
          for (int i = 0; i < 4; ++i) store(to + (i * Width + r) * group, word[i]);
        }
    }
  else if constexpr (Width == 16)  // neighbours lie side by side: lines are woven into each other
    for (; l + group <= depth; l += group, to += group * Width)
      for (int r = 0; r < Width; r += in_register) {
        __m128i line[group];
        for (int i = 0; i < group; ++i) line[i] = load<__m128i>(from + (l + i) * down + r);
        if constexpr (group == 2)
          store(to + r * group, low_of<2>(line[0], line[1])), store(to + r * group + 8, high_of<2>(line[0], line[1]));
        else {
          const __m128i first = low_of<1>(line[0], line[1]), second = low_of<1>(line[2], line[3]),
                        third = high_of<1>(line[0], line[1]), fourth = high_of<1>(line[2], line[3]);
          store(to, low_of<2>(first, second)), store(to + 16, high_of<2>(first, second));
          store(to + 32, low_of<2>(third, fourth)), store(to + 48, high_of<2>(third, fourth));
        }
      }
  return l;
}

template<int Width, class Element>
Element* pack_panel(int64_t depth, const Element* from, int64_t down, int64_t across, Element* to) {
  int64_t l = Width == 16 || Width == 2 ? pack_registers<Width>(depth, from, down, across, to) : 0;
  to += l * Width;
  const auto groups = [&]<int Group>() {
    for (; l + Group <= depth; l += Group)
      for (int r = 0; r < Width; ++r)
        for (int i = 0; i < Group; ++i) *to++ = from[(l + i) * down + r * across];
  };
  if constexpr (sizeof(Element) == 1) groups.template operator()<4>();
  groups.template operator()<2>(), groups.template operator()<1>();
  return to;
}
}  // namespace detail

// Line r, value l lies at from[l * down + r * across]; one of the steps is 1. sums: of each line, or null.
template<int Widest, class Element>
void pack(int64_t depth, int64_t lines, const Element* from, int64_t down, int64_t across, Element* to, int32_t* sums) {
  for (int64_t r = 0, width; r < lines; r += width) {
    const Element* line = from + r * across;
    width = panel_width(lines - r, Widest);
    const auto panel = [&]<int Width>() { to = detail::pack_panel<Width>(depth, line, down, across, to); };
    if constexpr (Widest == 16) {
      if (width == 16) panel.template operator()<16>();
      if (width == 8) panel.template operator()<8>();
      if (width == 4) panel.template operator()<4>();
    }
    if (width == 2) panel.template operator()<2>();
    if (width == 1) panel.template operator()<1>();
  }
  if (!sums) return;
  auto* const wrapping = reinterpret_cast<uint32_t*>(sums);
  std::fill_n(wrapping, lines, 0);
  if (across == 1)
    for (int64_t l = 0; l < depth; ++l)
      for (int64_t r = 0; r < lines; ++r) wrapping[r] += from[l * down + r];
  else
    for (int64_t r = 0; r < lines; ++r) {
      uint32_t sum = 0;
      for (int64_t l = 0; l < depth; ++l) sum += from[l * down + r * across];
      wrapping[r] = sum;
    }
}

}  // namespace qor::blas::igemm
