// Row-major columns beyond the caches, where strips of them take turns, or go alone if entries stand anywhere: each
// column must have the bits that it gets in a call for its strip.
#include "qor_spblas_bsr.h"
#include "qor_spblas_coo.h"
#include "sample.h"
#include "spblas/dense_view.h"

namespace qor {
namespace {

using namespace test;

template<class T> constexpr int64_t strip = spblas::widest_strip<T>;
template<class T> constexpr int64_t columns = 4 * strip<T> + 3;
template<class T> constexpr int64_t rows = 2 * beyond_own_caches / (columns<T> * sizeof(T)) + 9;

// A column that is far from i on a matrix of order m.
template<class Int> Int opposite(inputs& in, Int i, Int m) { return (i + m * 3 / 8 + in.integer(0, m / 4)) % m; }

template<class T> const std::vector<T>& operand() {
  static inputs in(8);
  static const auto values = in.vector<T>(rows<T> * columns<T>);
  return values;
}

// call(how many columns, b, c)
template<class T, class Call> void check_strips(const char* name, const Call& call) {
  const std::vector<T>& b = operand<T>();
  auto together = b, apart = b;
  call(columns<T>, b.data(), together.data());
  for (int64_t j = 0; j < columns<T>; j += strip<T>)
    call(std::min(strip<T>, columns<T> - j), b.data() + j, apart.data() + j);
  ASSERT_TRUE(same(together, apart)) << name;
}

template<class T, class Int>
void check_coordinates(const char* name, void (*run)(QOR_COO_DENSE_PIECE(T, Int)), bool anywhere) {
  if (!parse<Int>(name).row_major) return;
  inputs in(6);
  const Int one = 1, m = rows<T>, ld = columns<T>, size = anywhere ? 6 * m : 300;
  std::vector<Int> row, column;
  for (Int p = 0; p < size; ++p) {
    row.push_back(in.integer(0, m - 1));
    column.push_back(p % 4 == 0 ? row.back() : anywhere ? opposite(in, row.back(), m) : in.integer(0, m - 1));
  }
  const auto values = in.vector<T>(size);
  const T alpha = in.next<T>(), beta = in.next<T>();
  check_strips<T>(name, [&](Int n, const T* b, T* c) {
    run(&one, &n, &m, &m, &alpha, values.data(), row.data(), column.data(), &size, b, &ld, c, &ld, &beta);
  });
}

template<class T, class Int, class Kernel> void check_blocks(const char* name, Kernel& run, bool anywhere) {
  if (parse<Int>(name).base == 1) return;
  inputs in(7);
  const Int size = 3, m = rows<T> / size, ld = columns<T>, shift = 2;
  std::vector<Int> column, begin;
  for (Int i = 0; i <= m; ++i) {
    begin.push_back(column.size() + 7);
    for (Int k = 0; k < (anywhere ? 2 : i % 3); ++k)
      column.push_back((anywhere ? opposite(in, i % m, m) : k ? i : in.integer(0, m - 1)) + shift);
  }
  const auto values = in.vector<T>(column.size() * size * size);
  const T alpha = in.next<T>();
  for (const Int code : {0, 1, 2})
    check_strips<T>(name, [&](Int n, const T* b, T* c) {
      const auto call = [&](auto... codes) {
        run(codes..., &m, &n, &size, &alpha, values.data(), column.data(), begin.data(), begin.data() + 1, b, &ld, c,
            &ld, &shift);
      };
      if constexpr (std::is_same_v<Kernel, void(QOR_BSR_DENSE_CODES(T, Int))>) call(&code, &code, &code);
      else call(&code);
    });
}

TEST(SparseStrips, TakeTurns) {
#define RUN(T, name) BOTH_WIDTHS(check_coordinates, T, name, false)
  QOR_COO_DENSE_PIECES(RUN);
#undef RUN
#define RUN(T, name) BOTH_WIDTHS(check_blocks, T, name, false)
  QOR_SPARSE_TYPES(QOR_BSR_DENSE_ONE_CODE, RUN);
  QOR_SPARSE_TYPES(QOR_BSR_DENSE_THREE_CODES, RUN);
  QOR_BSR_DENSE_HERMITIAN(RUN);
#undef RUN
}

// So many entries take long: one width will do.
TEST(SparseStrips, GoAlone) {
#define RUN(T, name) check_coordinates<T, int64_t>(#name, qor_spblas_ry4_##name, true);
  QOR_COO_DENSE_PIECES(RUN);
#undef RUN
#define RUN(T, name) check_blocks<T, int64_t>(#name, qor_spblas_ry4_##name, true);
  QOR_SPARSE_TYPES(QOR_BSR_DENSE_ONE_CODE, RUN);
  QOR_SPARSE_TYPES(QOR_BSR_DENSE_THREE_CODES, RUN);
  QOR_BSR_DENSE_HERMITIAN(RUN);
}

TEST(SparseStrips, OnesNeedNoMatrix) {
  const int64_t code = 0, size = 2, m = rows<double> / size, n = columns<double>, begin = 0;
  const double alpha = 2;
  const std::vector<double>& b = operand<double>();
  auto c = b, expected = b;
  for (int64_t i = 0; i < m * size * n; ++i) expected[i] += alpha * b[i];
  qor_spblas_ry4_cspblas_dbsrmmdiag(
      &code, &m, &n, &size, &alpha, nullptr, nullptr, &begin, nullptr, b.data(), &n, c.data(), &n, nullptr);
  EXPECT_TRUE(same(c, expected));
}

}  // namespace
}  // namespace qor
