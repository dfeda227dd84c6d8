// What every exported declaration needs: the complex record, the export macro, and the lists of
// precisions from which families of names are written.
#pragma once
#include <cstddef>
#include <cstdint>

#define QOR_EXPORT extern "C" __attribute__((visibility("default")))

namespace qor {

template<class Real> struct complex_value {
  Real re, im;
};
using cfloat = complex_value<float>;
using cdouble = complex_value<double>;

}  // namespace qor

// X(letter, type) for each precision: FOR_ALL(X) writes a family, one line a name.
#define FOR_REAL(X) X(s, float) X(d, double)
#define FOR_COMPLEX(X) X(c, cfloat) X(z, cdouble)
#define FOR_ALL(X) FOR_REAL(X) FOR_COMPLEX(X)
