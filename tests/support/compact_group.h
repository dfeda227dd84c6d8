// A group of small matrices in the compact layout, addressed the slow way. What isn't an element of a matrix is NaN.
#pragma once
#include "qor_blas_compact.h"
#include "values.h"

namespace qor::test {

// Keeps nm matrices in packs of `width`, with the same element of all matrices of a pack side by
// side; a complex element has `width` real parts, then `width` imaginary ones. Storage starts as
// NaN and the second constructor fills in only the elements, so the gap of each line, the spare
// places of the last pack and one value at the end stay NaN. Reading and writing share one address
// calculation.
template<class T> struct compact_group {
  using R = real_of<T>;
  bool by_columns;
  int64_t m, n, ld, width, nm;
  std::vector<R> storage;

  compact_group(int32_t layout, int64_t m, int64_t n, int32_t format, int64_t nm, int64_t gap = 1)
      : by_columns(layout == 102),
        m(m),
        n(n),
        ld((by_columns ? m : n) + gap),
        width(std::max<int64_t>(compact_width<T>(format), 1)),  // in an unknown format each matrix is alone
        nm(nm),
        storage(packs() * pack_size() + 1, not_a_number<R>()) {}
  compact_group(inputs& in, int32_t layout, int64_t m, int64_t n, int32_t format, int64_t nm, int64_t gap = 1)
      : compact_group(layout, m, n, format, nm, gap) {
    each([&](int64_t t, int64_t i, int64_t j) { set(t, i, j, in.next<T>()); });
  }

  // Rounds up: 5 matrices at width 4 take 2 packs.
  int64_t packs() const { return (nm + width - 1) / width; }
  int64_t pack_size() const { return ld * (by_columns ? n : m) * width * int64_t(sizeof(T) / sizeof(R)); }
  R* data() { return storage.data(); }
  // For real 2 x 3 matrices by columns with ld 3 and width 4, a pack has 36 values, and element
  // (1, 2) of matrix 5 is at 36 + 7 * 4 + 1 = 65.
  const R* at(int64_t t, int64_t i, int64_t j) const {
    const int64_t element = by_columns ? j * ld + i : i * ld + j;
    return storage.data() + t / width * pack_size() + element * width * int64_t(sizeof(T) / sizeof(R)) + t % width;
  }
  T operator()(int64_t t, int64_t i, int64_t j) const {
    if constexpr (is_complex<T>) return {at(t, i, j)[0], at(t, i, j)[width]};
    else return *at(t, i, j);
  }
  void set(int64_t t, int64_t i, int64_t j, T x) {
    R* to = const_cast<R*>(at(t, i, j));
    *to = real(x);
    if constexpr (is_complex<T>) to[width] = x.im;
  }
  template<class Use> void each(const Use& use) const {
    for (int64_t t = 0; t < nm; ++t)
      for (int64_t i = 0; i < m; ++i)
        for (int64_t j = 0; j < n; ++j) use(t, i, j);
  }
};

}  // namespace qor::test
