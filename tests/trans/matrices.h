// The exported routines by precision, and plain definitions of what they compute.
#pragma once
#include <optional>

#include "core/test_control.h"
#include "qor_trans.h"
#include "support/values.h"

namespace qor::test {

// Binds the exported routines of each precision to common names and defines in simple loops what
// they should produce. A test draws a matrix with special values in it, describes where its
// elements lie with a `place`, and lets the reference loop fill the expected array. That loop
// either multiplies or moves, because the two can differ in bits even when alpha is one.
template<class T> struct routines;
#define ROUTINES(p, T)                                                                    \
  template<> struct routines<T> {                                                         \
    static constexpr auto in_place = qor_trans_ry4_qor_##p##imatcopy;                     \
    static constexpr auto in_place_batch = qor_trans_ry4_qor_##p##imatcopy_batch_strided; \
    static constexpr auto copy = qor_trans_ry4_qor_##p##omatcopy;                         \
    static constexpr auto copy_steps = qor_trans_ry4_qor_##p##omatcopy2;                  \
    static constexpr auto copy_alone = qor_trans_ry4_qor_##p##omatcopy2_seq;              \
    static constexpr auto copy_batch = qor_trans_ry4_qor_##p##omatcopy_batch_strided;     \
    static constexpr auto add = qor_trans_ry4_qor_##p##omatadd;                           \
  };
QOR_FOR_ALL(ROUTINES)
#undef ROUTINES

template<class T> T number(double re, double im) {
  if constexpr (is_complex<T>) return {real_of<T>(re), real_of<T>(im)};
  else return T(re);
}

// Ordinary values, among them infinities and signed zeros, which show whether a product was formed.
template<class T> std::vector<T> elements(inputs& in, int64_t n) {
  auto v = in.vector<T>(n);
  // Every fifth element is special: 0, 10, 20 get -infinity in the real part, 5, 15, 25 get -0.0
  // there and infinity in the imaginary part.
  for (int64_t i = 0; i < n; i += 5) v[i] = i % 2 ? number<T>(-0.0, INFINITY) : number<T>(-INFINITY, -0.0);
  return v;
}

struct place {                                       // of element (i, j)
  bool by_rows;
  int64_t ld, step = 1;
  int64_t operator()(int64_t i, int64_t j) const { return by_rows ? i * ld + j * step : j * ld + i * step; }
  // One past the last element, without the rest of its line: 2 x 3 by rows with ld 10 and step 2
  // gives 10 + 4 + 1 = 15. An empty matrix needs 0, and the test keeps negative indexes out.
  int64_t extent(int64_t rows, int64_t cols) const { return rows && cols ? (*this)(rows - 1, cols - 1) + 1 : 0; }
};

// Setting bit 0x20 folds upper case into lower case and leaves all other bits, so a letter with
// its top bit set doesn't match.
constexpr bool transposes(char trans) { return (trans | 0x20) == 't' || (trans | 0x20) == 'c'; }
constexpr bool conjugates(char trans) { return (trans | 0x20) == 'r' || (trans | 0x20) == 'c'; }
template<class T> T product(T alpha, char trans, T x) { return alpha * (conjugates(trans) ? conj(x) : x); }

// b := alpha op(a), where b may be a; `moves`: no product is formed.
template<class T>
void define_copy(
    char trans, int64_t rows, int64_t cols, T alpha, bool moves, std::vector<T> a, place in_a, T* b, place in_b) {
  for (int64_t i = 0; i < rows; ++i)
    for (int64_t j = 0; j < cols; ++j) {
      // The source came by value, so what is written to b can't change elements still to be read,
      // even when the caller passes the same array twice.
      const T x = a[in_a(i, j)];
      b[transposes(trans) ? in_b(j, i) : in_b(i, j)] =
          moves ? conjugates(trans) ? conj(x) : x : product(alpha, trans, x);
    }
}

}  // namespace qor::test
