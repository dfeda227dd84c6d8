// Half spectra among reals: X_0 comes first, X_(n/2) of an even length has a place of its own, and all others are pairs
// of a real and an imaginary part.
#pragma once
#include <cstring>
#include <type_traits>

#include "dft_descriptor.h"
#include "numeric/complex.h"

namespace qor::fft {

constexpr int64_t bins_of(int64_t n) { return n / 2 + 1; }  // of a half spectrum of complex values

struct packed_places {
  int64_t length, pairs, middle;  // reals in all; where X_1 and X_(n/2) stand
};
constexpr packed_places places_of(int32_t format, int64_t n) {
  if (format == dft_pack) return {n, 1, n - 1};
  if (format == dft_perm) return {n, n % 2 ? 1 : 2, 1};
  return {n / 2 * 2 + 2, 2, n};
}

// R may be const.
template<class R> struct packed_spectrum {
  using T = std::conditional_t<std::is_const_v<R>, const complex_value<std::remove_const_t<R>>, complex_value<R>>;
  R* at;
  int64_t n;
  packed_places places;
  bool zeros;  // CCS has them beside the real ones
  packed_spectrum(R* x, int64_t length, int32_t format)
      : at(x), n(length), places(places_of(format, length)), zeros(places.length > length) {}

  T* bins() const { return reinterpret_cast<T*>(at + places.pairs) - 1; }  // from 1 on
  std::remove_const_t<T> ends() const { return {at[0], n % 2 ? 0 : at[places.middle]}; }
  void set_ends(T x) const {
    if (zeros) at[1] = at[n % 2 ? 1 : n + 1] = 0;
    if (n % 2 == 0) at[places.middle] = x.im;
    at[0] = x.re;
  }
  int64_t length() const { return n + zeros; }  // without the zero at the end
};

// The arrays may be one.
template<class From, class R> void copy_spectrum(packed_spectrum<From> from, packed_spectrum<R> to) {
  const auto ends = from.ends();
  R* const pairs = to.at + to.places.pairs;
  const From* const found = from.at + from.places.pairs;
  if (to.n > 2 && pairs != found) std::memmove(pairs, found, (to.n - 2 + to.n % 2) * sizeof(R));
  to.set_ends(ends);
}

}  // namespace qor::fft
