// Transforms of the lengths 1 to 16 and 32, each one straight sequence of operations: natural order, unnormalised, real
// half spectra in PERM order. The destination may be the source. No argument is checked.
#pragma once
#include <array>

#include "qor_types.h"

namespace qor::primitives {

// One entry. Scaled codelets take the factor last.
template<class R> union codelet {
  void (*plain)(const R* in, R* out);  // interleaved complex or real data
  void (*scaled)(const R* in, R* out, R scale);
  void (*split)(const R* re, const R* im, R* out_re, R* out_im);
  void (*split_scaled)(const R* re, const R* im, R* out_re, R* out_im, R scale);
};

// A group is a layout and a variant, such as codelet_split + codelet_inverse.
enum codelet_group {
  codelet_complex = 0,
  codelet_split = 4,
  codelet_real = 8,
  codelet_forward_scaled = 0,
  codelet_forward = 1,
  codelet_inverse_scaled = 2,
  codelet_inverse = 3
};

template<class R> struct codelet_tables {
  static const std::array<codelet<R>, 12 * 16> orders;
  static const std::array<codelet<R>, 12 * 6> powers_of_two;
};
template<class R> inline constexpr auto& pum_dft_codelet_table = codelet_tables<R>::orders;  // [group * 16 + n - 1]
template<class R>
inline constexpr auto& pum_dft_codelet_table_pow2 = codelet_tables<R>::powers_of_two;  // [group * 6 + log2 n]

constexpr bool has_codelet(int64_t n) { return n <= 16 || n == 32; }
template<class R> codelet<R> codelet_of(int64_t n, int group) {
  return n == 32 ? pum_dft_codelet_table_pow2<R>[group * 6 + 5] : pum_dft_codelet_table<R>[group * 16 + n - 1];
}

}  // namespace qor::primitives
