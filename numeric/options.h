// Option letters, decoded once at the entry of a routine; below it there are only these enums.
#pragma once
#include <cstdint>

namespace qor {

// Case is one bit. A byte from 0x80 on matches nothing.
constexpr bool same_letter(char given, char upper) {
  return (static_cast<unsigned char>(given) & 0xDF) == static_cast<unsigned char>(upper);
}

enum class transposition { none, transposed, conjugated };   // conjugated: transposed and conjugated
enum class triangle { upper, lower };
enum class diagonal { stored, unit };
enum class side { left, right };

// An unknown letter means what most routines take it for; where one differs, it says so itself.
constexpr transposition transposition_of(char letter) {
  return same_letter(letter, 'N')   ? transposition::none
         : same_letter(letter, 'T') ? transposition::transposed
                                    : transposition::conjugated;
}
constexpr triangle triangle_of(char letter) { return same_letter(letter, 'U') ? triangle::upper : triangle::lower; }
constexpr side side_of(char letter) { return same_letter(letter, 'L') ? side::left : side::right; }

}  // namespace qor
