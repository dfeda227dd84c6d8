// Small blocks, all of them or triangles, alone and mirrored, beside the loops that anybody would write.
#include "bench.h"

#include "numeric/complex.h"
#include "qor_spblas_bsr.h"

using namespace qor;

namespace {

enum class kind { general, triangular, symmetric, skew };

// C := C + alpha op(A) B, where op mirrors blocks of the lower triangle, or does nothing.
template<kind K, int Base, class T>
__attribute__((noipa)) void plain(int64_t m, int64_t n, int64_t size, T alpha, const std::vector<T>& values,
    const std::vector<int64_t>& columns, const std::vector<int64_t>& begin, const T* b, T* c) {
  // Base picks the layout as well as the first index. With 0, B and C lie row by row and add
  // covers all n columns at once, so the outer loop runs a single time; with 1 they lie column by
  // column and that loop moves b and c on by m * size.
  const int64_t row = Base == 0 ? n : 1, step = Base == 0 ? 1 : m * size, side_by_side = Base == 0 ? n : 1;
  const auto add = [&](T v, int64_t from, int64_t to) {
    for (int64_t j = 0; j < side_by_side; ++j) c[to + j] = c[to + j] + v * b[from + j];
  };
  for (int64_t j = 0; j < n; j += side_by_side, b += step, c += step)
    for (int64_t i = 0; i < m; ++i)
      for (int64_t p = begin[i] - Base; p < begin[i + 1] - Base; ++p) {
        const int64_t at = columns[p] - Base;
        // Blocks above the diagonal are skipped rather than expected to be absent: measure stores
        // the whole band for every kind.
        if (K != kind::general && at > i) continue;
        const T* const block = &values[p * size * size];
        for (int64_t r = 0; r < size; ++r)
          for (int64_t s = 0; s < (K == kind::general || at < i ? size : r + 1); ++s) {
            // Elements lie by rows inside a block for base 0 and by columns for base 1.
            const T v = alpha * block[Base == 0 ? r * size + s : s * size + r];
            const int64_t own = (i * size + r) * row, other = (at * size + s) * row;
            // own equals other just on the diagonal, where a skew matrix is zero, so the stored
            // value is ignored. A symmetric one adds its diagonal once, as the mirrored add needs
            // own != other.
            if (K == kind::skew && own == other) continue;
            add(v, other, own);
            if ((K == kind::symmetric || K == kind::skew) && own != other) add(K == kind::skew ? -v : v, own, other);
          }
      }
}

template<kind K, int Base, class T, class Call> void measure(const std::string& name, int64_t n, const Call& call) {
  for (const int64_t size : {1, 2, 3, 4, 5, 6, 8}) {
    // A band of 3 gives up to 7 blocks a row, so m keeps the stored values near 40000 for each
    // size: 5714 rows of blocks at size 1, 89 at size 8.
    const int64_t m = 40000 / (size * size * 7), band = 3;
    std::vector<T> values;
    std::vector<int64_t> columns, begin{Base};
    for (int64_t i = 0; i < m; ++i) {
      for (int64_t j = std::max<int64_t>(0, i - band); j <= std::min(m - 1, i + band); ++j) columns.push_back(j + Base);
      begin.push_back(columns.size() + Base);
    }
    values.assign(columns.size() * size * size, T{real_of<T>(.01)});
    std::vector<T> x(m * size * n, T{1}), y(x.size());
    const T alpha{1};
    const auto t = bench::side_by_side(
        [&] { call(m, n, size, alpha, values.data(), columns.data(), begin.data(), x.data(), y.data()); },
        [&] { plain<K, Base>(m, n, size, alpha, values, columns, begin, x.data(), y.data()); });
    // Flops count all stored values, also those skipped. General blocks cost a multiply and an add
    // for each; mirrored kinds use about half of them twice, which comes to the same 2, and
    // triangular ones use that half once, hence 1. Complex arithmetic takes 8 operations instead
    // of 2, hence the 4.
    bench::row(name + (Base == 0 ? " 0" : " 1"), "blocks of " + std::to_string(size), t,
        (is_complex<T> ? 4. : 1.) * (K == kind::triangular ? 1 : 2) * values.size() * n, bench::unit::flops,
        bench::peak<T>());
  }
}

template<kind K, int Base, class T, class Call> void dense(const std::string& name, const Call& call) {
  measure<K, Base, T>(name, 1, call);
  // One-based triangular and skew blocks know a single column.
  if (Base == 0 || K == kind::general || K == kind::symmetric) measure<K, Base, T>(name + " x 8", 8, call);
}
template<int Base, class T, class Piece, class General, class Symmetric, class Triangular, class Skew>
void all_kinds(const std::string& type, const Piece& piece, const General& general, const Symmetric& symmetric,
    const Triangular& triangular, const Skew& skew) {
  // Static, so that the lambdas below need not capture them and the addresses stay valid.
  static const int64_t one = 1, shift = 0;
  measure<kind::symmetric, Base, T>(type + " symmetric piece", 1,
      [&](int64_t m, int64_t, int64_t size, T alpha, const T* values, const int64_t* columns, const int64_t* begin,
          const T* x, T* y) { piece(&one, &m, &m, &size, &alpha, values, columns, begin, begin + 1, x, y); });
  // Turns a kernel into the call that measure expects: the codes are copied pointers, the kernel
  // is a reference that all_kinds outlives.
  const auto called_with = [](const auto& kernel, auto... codes) {
    return [=, &kernel](int64_t m, int64_t n, int64_t size, T alpha, const T* values, const int64_t* columns,
               const int64_t* begin, const T* x, T* y) {
      // The distance between rows for base 0 and between columns for base 1. A is square, so B and
      // C share it.
      const int64_t ld = Base == 0 ? n : m * size;
      kernel(codes..., &m, &n, &size, &alpha, values, columns, begin, begin + 1, x, &ld, y, &ld, &shift);
    };
  };
  dense<kind::general, Base, T>(type + " general", called_with(general, &one));
  dense<kind::symmetric, Base, T>(type + " symmetric", called_with(symmetric, &one, &one, &one));
  dense<kind::triangular, Base, T>(type + " triangular", called_with(triangular, &one, &one, &one));
  dense<kind::skew, Base, T>(type + " skew", called_with(skew, &one));
}

}  // namespace

#define EACH(p, T)                                                                                    \
  all_kinds<0, T>(#p, qor_spblas_ry4_##p##bsr0nslnc__mvout_par, qor_spblas_ry4_cspblas_##p##bsrmmgen, \
      qor_spblas_ry4_cspblas_##p##bsrmmsym, qor_spblas_ry4_cspblas_##p##bsrmmtr,                      \
      qor_spblas_ry4_cspblas_##p##bsrmmskew);                                                         \
  all_kinds<1, T>(#p, qor_spblas_ry4_##p##bsr1nslnf__mvout_par, qor_spblas_ry4_##p##bsrmmgen,         \
      qor_spblas_ry4_##p##bsrmmsym, qor_spblas_ry4_##p##bsrmmtr, qor_spblas_ry4_##p##bsrmmskew);
BENCH(sparse_small_blocks) { QOR_FOR_ALL(EACH) }
