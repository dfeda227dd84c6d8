// Every product kernel, found by its name, against the dense matrix that its letters describe.
#include "qor_spblas_csr.h"
#include "spblas/kernel_name.h"
#include "support/values.h"

namespace qor {
namespace {

using namespace test;
using sparse::kernel;

// A matrix with empty rows, repeated and unsorted entries in both triangles, positions that start at 7.
template<class T, class Int> struct sample {
  int64_t rows, columns;
  std::vector<T> values;
  std::vector<Int> column, begin, end;
  std::vector<int64_t> row_of;

  sample(inputs& in, int64_t rows, int64_t columns, int base, bool distinct) : rows(rows), columns(columns) {
    for (int64_t r = 0; r < rows; ++r) {
      begin.push_back(values.size() + 7);
      std::vector<int64_t> used;
      const int64_t size = r % 5 == 3 ? 0 : r % 7 == 1 ? columns : in.integer(1, columns / 2);
      for (int64_t i = 0; i < size; ++i) {
        const int64_t c = in.integer(0, columns - 1);
        if (distinct && std::find(used.begin(), used.end(), c) != used.end()) continue;
        used.push_back(c), values.push_back(in.next<T>()), column.push_back(c + base), row_of.push_back(r);
      }
      end.push_back(values.size() + 7 - (size == 0 ? r % 2 : 0));       // an end before its start is an empty row too
    }
  }

  // The dense matrix that a kernel means, in the wider precision: op applied, triangles mirrored.
  std::vector<wider<T>> meant(const kernel& k) const {
    std::vector<wider<T>> d(rows * columns);                              // the kind's matrix, row-major
    const auto conj_wide = [](wider<T> v) { return conj(v); };
    for (std::size_t i = 0; i < values.size(); ++i) {
      const int64_t r = row_of[i], c = column[i] - k.base, side = k.fill == 'l' ? r - c : c - r;
      const wider<T> v = widen(values[i]);
      if (k.kind == 'd' ? r != c || k.unit() : k.kind != 'g' && (side < 0 || (side == 0 && (k.unit() || k.kind == 'a')))) continue;
      d[r * columns + c] += v;
      if (side > 0 && k.kind == 's') d[c * columns + r] += v;
      if (side > 0 && k.kind == 'h') d[c * columns + r] += conj_wide(v);
      if (side > 0 && k.kind == 'a') d[c * columns + r] += -v;
    }
    if (k.unit())
      for (int64_t r = 0; r < rows; ++r) d[r * columns + r] += wider<T>{1};
    // Where a triangle is mirrored, c of a symmetric or skew matrix and t of a Hermitian one conjugate it.
    const bool mirrored = k.kind == 's' || k.kind == 'h' || k.kind == 'a', transposes = k.transposes() && !mirrored;
    std::vector<wider<T>> op(rows * columns);
    for (int64_t r = 0; r < rows; ++r)
      for (int64_t c = 0; c < columns; ++c) {
        wider<T> v = d[r * columns + c];
        if (k.conjugates() || (k.kind == 'h' && k.operation == 't')) v = conj_wide(v);
        op[transposes ? c * rows + r : r * columns + c] = v;
      }
    return op;
  }
};

template<class Int> kernel named(const char* name) {
  const std::string_view n(name);
  return {n[0], n[4] - '0', n[5], n[6], n[7], n[8], n[9], sizeof(Int) == 8};
}

template<class T> ::testing::AssertionResult close(T got, const std::vector<wider<T>>& op, int64_t row, int64_t columns, T alpha, const T* x, int64_t step, T beta, T old) {
  wider<T> sum{};
  for (int64_t c = 0; c < columns; ++c) sum += op[row * columns + c] * widen(x[c * step]);
  return near(got, widen(alpha) * sum + (is_zero(beta) ? wider<T>{} : widen(beta) * widen(old)), 400 * epsilon<T>);
}

constexpr int64_t order = 37, wide_columns = 23;

// Pieces that reach beyond their rows have a result of their own; the sum of all is the product.
template<class T, class Int, class Call> void check_vector(const char* name, const Call& call, bool whole) {
  const kernel k = named<Int>(name);
  inputs in(k.kind + k.operation);
  const int64_t columns = k.kind == 'g' ? wide_columns : order;
  const sample<T, Int> a(in, order, columns, k.base, false);
  const auto op = a.meant(k);
  const int64_t rows_out = k.transposes() ? columns : order, columns_in = k.transposes() ? order : columns;
  const bool windowed = k.operation == 'n' && k.kind == 's' && k.fill == 'u' && !k.unit();
  const bool owns_rows = !k.transposes() && (k.kind == 'g' || k.kind == 't');
  const T alpha = in.next<T>();
  for (const T beta : {T{}, in.next<T>()}) {
    const auto x = in.vector<T>(columns_in);
    const auto old = is_zero(beta) ? std::vector<T>(rows_out, not_a_number<T>()) : in.vector<T>(rows_out);
    std::vector<T> y = old;
    const int pieces = whole ? 1 : 3;
    std::vector<T> sum(rows_out);
    for (int p = 0; p < pieces; ++p) {
      const Int first = p * order / pieces + 1, last = (p + 1) * order / pieces;
      std::vector<T> own = p == 0 ? old : std::vector<T>(rows_out);
      const int64_t from = windowed ? first - 1 : 0;
      const Int m = order, count = windowed ? rows_out - from : rows_out;
      T* out = owns_rows ? y.data() : own.data() + from;
      if (windowed && p > 0) out = own.data() + from;
      call(first, last, m, count, alpha, a, x.data() + from, out, beta);
      for (int64_t i = 0; i < rows_out; ++i) sum[i] = sum[i] + own[i];
    }
    if (!owns_rows) y = sum;
    for (int64_t i = 0; i < rows_out; ++i) ASSERT_TRUE(close(y[i], op, i, columns_in, alpha, x.data(), 1, beta, old[i])) << name << " row " << i;
  }
}

template<class T, class Int, class Call> void check_dense(const char* name, const Call& call, bool whole) {
  const kernel k = named<Int>(name);
  inputs in(k.kind + k.operation);
  const int64_t columns = k.kind == 'g' ? wide_columns : order, n = 19;
  const sample<T, Int> a(in, order, columns, k.base, k.transposes());
  const auto op = a.meant(k);
  const int64_t rows_out = k.transposes() ? columns : order, rows_in = k.transposes() ? order : columns;
  const bool by_rows = k.kind == 'g' && !k.transposes() && k.row_major();
  const Int ldb = k.row_major() ? n + 1 : rows_in + 1, ldc = k.row_major() ? n + 2 : rows_out + 2;
  const auto at = [&](int64_t i, int64_t j, int64_t ld) { return k.row_major() ? i * ld + j : i + j * ld; };
  const T alpha = in.next<T>();
  for (const T beta : {T{}, in.next<T>()}) {
    const auto b = in.vector<T>(ldb * (k.row_major() ? rows_in : n));
    auto c = in.vector<T>(ldc * (k.row_major() ? rows_out : n));
    const auto old = c;
    const int pieces = whole ? 1 : 3;
    const int64_t extent = by_rows ? order : n;
    for (int p = 0; p < pieces; ++p)
      call(Int(p * extent / pieces + 1), Int((p + 1) * extent / pieces), Int(order), Int(n), Int(rows_out), alpha, a, b.data(), ldb, c.data(), ldc, beta);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < rows_out; ++i)
        ASSERT_TRUE(close(c[at(i, j, ldc)], op, i, rows_in, alpha, b.data() + at(0, j, ldb), k.row_major() ? int64_t(ldb) : 1, beta, old[at(i, j, ldc)]))
            << name << " element " << i << ", " << j;
    for (int64_t i = 0; i < std::ssize(c); ++i)
      if (i % ldc >= (k.row_major() ? n : rows_out)) ASSERT_TRUE(same(c[i], old[i])) << name;
  }
}

#define BOTH(check, T, name, call) \
  { check<T, int64_t>(#name, call(T, int64_t, qor_spblas_ry4_##name)); check<T, int32_t>(#name, call(T, int32_t, qor_spblas_lp64_ry4_##name)); }

TEST(SparseProducts, PiecesTimesVector) {
#define CALL(T, Int, kernel)                                                                                                  \
  [](Int first, Int last, Int m, Int k, T alpha, const sample<T, Int>& a, const T* x, T* y, T beta) {                         \
    kernel(&first, &last, &m, &k, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), x, y, &beta);       \
  }, false
#define RUN(T, name) BOTH(check_vector, T, name, CALL)
  CSR_VECTOR_PIECES(RUN)
#undef CALL
}

TEST(SparseProducts, WholeMatrixTimesVector) {
#define CALL(T, Int, kernel)                                                                                                  \
  [](Int, Int, Int m, Int k, T alpha, const sample<T, Int>& a, const T* x, T* y, T beta) {                                    \
    kernel(&m, &k, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), x, y, &beta);                      \
  }, true
  CSR_VECTOR_WHOLE(RUN)
#undef CALL
#undef RUN
}

TEST(SparseProducts, PiecesTimesDenseColumns) {
#define CALL(T, Int, kernel)                                                                                                  \
  [](Int first, Int last, Int m, Int n, Int k, T alpha, const sample<T, Int>& a, const T* b, Int ldb, T* c, Int ldc, T beta) { \
    kernel(&first, &last, &m, &n, &k, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), b, &ldb, c, &ldc, &beta); \
  }, false
#define RUN(T, name) BOTH(check_dense, T, name, CALL)
  CSR_DENSE_PIECES_REAL(RUN, float, s) CSR_DENSE_PIECES_REAL(RUN, double, d)
  CSR_DENSE_PIECES_COMPLEX(RUN, cfloat, c) CSR_DENSE_PIECES_COMPLEX(RUN, cdouble, z)
#undef CALL
}

TEST(SparseProducts, DiagonalTimesDenseColumns) {
#define CALL(T, Int, kernel)                                                                                                  \
  [](Int, Int, Int m, Int n, Int k, T alpha, const sample<T, Int>& a, const T* b, Int ldb, T* c, Int ldc, T beta) {           \
    kernel(&m, &n, &k, &alpha, a.values.data(), a.column.data(), a.begin.data(), a.end.data(), b, &ldb, c, &ldc, &beta);      \
  }, true
  CSR_DENSE_WHOLE(RUN)
#undef CALL
#undef RUN
}

}  // namespace
}  // namespace qor
