// Matrices stored by their diagonals: every kernel, found by its name, against the dense matrix that its letters
// describe, and bit for bit against the promised order of additions.
#include "qor_spblas_dia.h"
#include "sample.h"

namespace qor {
namespace {

using namespace test;

template<class T, class Int> struct diagonals {
  int64_t rows, columns, ld;
  std::vector<Int> distances;
  std::vector<T> values;                     // NaN where no entry belongs

  diagonals(inputs& in, int64_t rows, int64_t columns, std::vector<Int> distances, bool real_main)
      : rows(rows), columns(columns), ld(rows + 3), distances(distances), values(ld * distances.size(), not_a_number<T>()) {
    for (int64_t d = 0; d < std::ssize(distances); ++d)
      for (int64_t r = 0; r < rows; ++r)
        if (holds(r, r + distances[d])) value(d, r) = distances[d] == 0 && real_main ? T{real(in.next<T>())} : in.next<T>();
  }
  bool holds(int64_t r, int64_t c) const { return r >= 0 && r < rows && c >= 0 && c < columns; }
  T& value(int64_t d, int64_t r) { return values[d * ld + r]; }
  T value(int64_t d, int64_t r) const { return values[d * ld + r]; }

  std::vector<wider<T>> meant(const kernel& k, inputs& in) const {
    sample<T, Int> entries(in, rows, columns, k.base, false);
    entries.values.clear(), entries.column.clear(), entries.row_of.clear();
    for (int64_t d = 0; d < std::ssize(distances); ++d)
      for (int64_t r = 0; r < rows; ++r)
        if (const int64_t c = r + distances[d]; holds(r, c)) entries.values.push_back(value(d, r)), entries.column.push_back(c + k.base), entries.row_of.push_back(r);
    return entries.meant(k);
  }
};

// One element of y, its terms sorted as promised: by blocks of 20000 rows and 5000 columns, of which the last takes
// the rest, then by stored diagonal; then a vector takes the entry's own term first, dense columns go row by row.
template<class T, class Int> T in_order(const kernel& k, bool dense, const diagonals<T, Int>& a, int64_t row, T alpha, const T* x, T y) {
  struct term {
    std::array<int64_t, 4> place;
    T value;
  };
  const int64_t n = a.rows;
  const auto block = [n](int64_t i, int64_t size) { return std::min(i / size, std::max<int64_t>(n / size, 1) - 1); };
  const bool skew = k.kind == 'a', hermitian = k.kind == 'h', mirrors = skew || hermitian || k.kind == 's';
  const bool transposes = mirrors ? skew && k.operation == 't' : k.transposes();
  std::vector<term> terms;
  for (int64_t d = 0; d < std::ssize(a.distances); ++d) {
    const int64_t distance = a.distances[d], offset = transposes ? -distance : distance;
    if (k.kind == 'd' ? distance != 0 : k.kind != 'g' && (distance == 0 ? k.diagonal != 'n' : (distance < 0) != (k.fill == 'l'))) continue;
    const auto add = [&](int64_t i, bool mirrored) {             // the entry in row i of op(A)
      const int64_t j = i + offset;
      if (i < 0 || i >= n || j < 0 || j >= n) return;
      T v = a.value(d, transposes ? j : i);
      if (hermitian ? distance != 0 && (k.operation == 'n') == mirrored : k.conjugates()) v = conj(v);
      const T from = x[mirrored ? i : j], product = k.kind == 'd' && !dense ? v * (from * alpha) : (v * alpha) * from;
      terms.push_back({{block(i, 20000), block(j, 5000), d, dense ? i : mirrored}, mirrored && skew ? -product : product});
    };
    add(row, false);
    if (mirrors && distance != 0) add(row - offset, true);
  }
  if (k.kind != 'd') std::stable_sort(terms.begin(), terms.end(), [](const term& a, const term& b) { return a.place < b.place; });
  if (k.unit()) y = y + alpha * x[row];
  for (const term& t : terms) y = y + t.value;
  return y;
}

template<class T, class Int> using product_call = void(Int first, Int last, Int m, Int k, T alpha, const diagonals<T, Int>&, const T* b, Int ldb, T* c, Int ldc);

template<class T, class Int> void check_product(const char* name, product_call<T, Int>* call, bool dense) {
  const kernel k = named<Int>(name);
  inputs in(k.kind + k.operation);
  const T alpha = in.next<T>();
  const Int columns = dense ? 7 : 1;
  {
    const int64_t rows = 37;
    const diagonals<T, Int> a(in, rows, k.kind == 'g' ? 23 : rows, {5, -3, 0, 36, -1, 5, 50, 0, 2, -37, -30}, k.kind == 'h');
    const int64_t m = k.transposes() ? a.columns : rows, n = k.transposes() ? rows : a.columns, ldb = n + 2, ldc = m + 1;
    const auto op = a.meant(k, in);
    const auto b = in.vector<T>(ldb * columns), old = in.vector<T>(ldc * columns);
    auto c = old;
    if (dense) call(6, columns, m, n, alpha, a, b.data(), ldb, c.data(), ldc);
    call(1, dense ? 5 : columns, m, n, alpha, a, b.data(), ldb, c.data(), ldc);
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < ldc; ++i) {
        wider<T> sum{};
        for (int64_t q = 0; i < m && q < n; ++q) sum += op[i * n + q] * widen(b[q + j * ldb]);
        ASSERT_TRUE(near(c[i + j * ldc], widen(old[i + j * ldc]) + widen(alpha) * sum, 100 * epsilon<T>)) << name << " element " << i << ", " << j;
      }
  }
  const Int n = 40003;
  static const diagonals<T, Int> a(in, n, n, {20001, -6000, 1, 0, -1, 6000, -20001, 3}, false);
  static const auto b = in.vector<T>(n), old = in.vector<T>(n);
  auto c = old;
  call(1, 1, n, n, alpha, a, b.data(), n, c.data(), n);
  for (const int64_t seam : {0, 5000, 6000, 14000, 20000, 26000, 35000, 40000})
    for (int64_t i = std::max<int64_t>(seam - 4, 0); i < std::min<int64_t>(seam + 4, n); ++i)
      ASSERT_TRUE(same_bits(c[i], in_order(k, dense, a, i, alpha, b.data(), old[i]))) << name << " row " << i;
}

#define MATRIX a.values.data(), &ld, a.distances.data(), &count
TEST(SparseDiagonals, TimesVector) {
#define CALL(T, Int, kernel)                                                                                        \
  [](Int, Int, Int m, Int k, T alpha, const diagonals<T, Int>& a, const T* x, Int, T* y, Int) {                     \
    const Int ld = a.ld, count = a.distances.size();                                                                \
    kernel(nullptr, nullptr, &m, &k, &alpha, MATRIX, x, y);                                                         \
  }, false
#define RUN(T, name) IN_BOTH_WIDTHS(check_product, T, name, CALL)
  DIA_VECTOR_PRODUCTS(RUN)
#undef CALL
}

TEST(SparseDiagonals, TimesDenseColumns) {
#define CALL(T, Int, kernel)                                                                                        \
  [](Int first, Int last, Int m, Int k, T alpha, const diagonals<T, Int>& a, const T* b, Int ldb, T* c, Int ldc) {  \
    const Int ld = a.ld, count = a.distances.size();                                                                \
    kernel(&first, &last, &m, &k, &alpha, MATRIX, b, &ldb, nullptr, c, &ldc);                                       \
  }, true
  DIA_DENSE_PRODUCTS(RUN)
#undef CALL
#undef RUN
}

}  // namespace
}  // namespace qor
