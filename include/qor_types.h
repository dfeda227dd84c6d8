// What every exported declaration needs: the complex record, the export macro, and the lists of
// precisions from which families of names are written.
#pragma once
#include <cstddef>
#include <cstdint>
#include <type_traits>

#define QOR_EXPORT extern "C" __attribute__((visibility("default")))

namespace qor {

template<class Real> struct complex_value {
  Real re, im;
};
using cfloat = complex_value<float>;
using cdouble = complex_value<double>;

// Scalars in interfaces by value: a double complex one comes by address all the same.
template<class T> struct scalar_argument {
  using type = T;
};
template<> struct scalar_argument<cdouble> {
  using type = const cdouble*;
};
template<class T> using scalar = typename scalar_argument<T>::type;
template<class T> constexpr T value_of(scalar<T> given) {
  if constexpr (std::is_pointer_v<scalar<T>>) return *given;
  else return given;
}
template<class T> constexpr scalar<T> as_scalar(const T& value) {
  if constexpr (std::is_pointer_v<scalar<T>>) return &value;
  else return value;
}

}  // namespace qor

// X(letter, type) for each precision: QOR_FOR_ALL(X) writes a family, one line a name.
#define QOR_FOR_REAL(X) X(s, float) X(d, double)
#define QOR_FOR_COMPLEX(X) X(c, cfloat) X(z, cdouble)
#define QOR_FOR_ALL(X) \
  QOR_FOR_REAL(X)      \
  QOR_FOR_COMPLEX(X)
