// Rows of products of matrices of blocks, beside the same walk with the loops that anybody would write for its blocks.
#include "bench.h"
#include "qor_sparse_bsr_products.h"
#include "sparse/row_products.h"

using namespace qor;
using namespace qor::bench;

namespace {

// The arithmetic on entries that sparse::multiply_rows is given, so that the walk over the rows
// stays the same and just the work on a block differs.
template<class T, bool AByColumns, bool BByColumns, bool CByColumns> struct plain_blocks {
  int64_t size;
  // Yields the block itself, which is why add_product moves c and b to their blocks but takes a as
  // it comes.
  const T* left(const T* a, int64_t i) const { return a + i * size * size; }
  // Clears the target first, so whatever the result array held before does not matter.
  void set_product(T* c, int64_t k, const T* a, const T* b, int64_t j) const {
    std::fill_n(c + k * size * size, size * size, T{});
    add_product(c, k, a, b, j);
  }
  void add_product(T* c, int64_t place, const T* a, const T* b, int64_t j) const {
    const int64_t n = size;
    // Both pointers must move before the loops, where an inner j hides the index of the block.
    c += place * n * n, b += j * n * n;
    for (int64_t i = 0; i < n; ++i)
      for (int64_t j = 0; j < n; ++j) {
        T sum{};
        // For blocks of 2, the entry in row 0 and column 1 is at 0 + 1 * 2 = 2 by columns and at 0
        // * 2 + 1 = 1 by rows. The three matrices choose independently.
        for (int64_t k = 0; k < n; ++k)
          sum = sum + a[AByColumns ? i + k * n : i * n + k] * b[BByColumns ? k + j * n : k * n + j];
        T& to = c[CByColumns ? i + j * n : i * n + j];
        to = to + sum;
      }
  }
};
template<class T, bool AC, bool BC, bool CC>
__attribute__((noipa)) void plain(int32_t rows, int32_t* marker, const stored_rows<T, int32_t>& a,
    const int32_t* starts, T* values, int32_t* columns, int64_t size) {
  using entry = plain_blocks<T, AC, BC, CC>;
  // The matrix is passed as both factors, and size * size tells the walk how many values belong to
  // one position of the result.
  sparse::multiply_rows<sparse::filling::all, T, int32_t, entry>(
      0, rows, marker, a, a, 0, starts, values, columns, size * size, {size});
}

// A A for a band of blocks.
template<class T, class Ours, class Plain> void product(const std::string& name, const Ours& ours, const Plain& plain) {
  for (const int32_t size : {1, 2, 3, 4, 5, 7, 8, 12, 16, 32}) {
    // Small blocks get 2000 / size / size rows, such as 80 for size 5; from size 16 on the floor
    // of 10 rows holds.
    const int32_t n = std::max(10, 2000 / size / size), width = 3, area = size * size;
    // The marker has one entry for each column of the result and starts at -1. Both contenders get
    // the same one, and it is not reset between them.
    std::vector<int32_t> begin{0}, columns, starts{0}, marker(n, -1);
    for (int32_t r = 0; r < n; ++r) {
      for (int32_t c = std::max(0, r - width / 2); c < std::min(n, r + width / 2 + 1); ++c) columns.push_back(c);
      begin.push_back(int32_t(columns.size()));
      // Multiplying two bands that reach one block to either side gives one that reaches two. Row
      // 5 gets min(n, 8) - 3 = 5 blocks and row 0 gets 3. The room must be known beforehand, as
      // the arrays for the result are sized by the last entry of starts.
      starts.push_back(starts.back() + std::min(n, r + width) - std::max(0, r - width + 1));
    }
    double pairs = 0;
    // A block in column c meets all blocks of row c, so a row well inside the band adds 3 * 3 = 9
    // pairs, each a full product of two blocks.
    for (const int32_t c : columns) pairs += begin[c + 1] - begin[c];
    std::vector<T> values(columns.size() * area, T{1}), c_values(starts[n] * area);
    std::vector<int32_t> c_columns(starts[n]);
    const stored_rows<T, int32_t> a{0, values.data(), columns.data(), begin.data(), begin.data() + 1};
    const auto t = side_by_side(
        [&] {
          ours(0, 0, 0, n, marker.data(), a.begins, a.ends, a.values, a.columns, a.begins, a.ends, a.columns, a.values,
              0, 0, starts.data(), c_values.data(), c_columns.data(), size);
        },
        [&] { plain(n, marker.data(), a, starts.data(), c_values.data(), c_columns.data(), size); });
    const double flops = pairs * area * size * (is_complex<T> ? 8 : 2);
    row("rows of blocks " + name, "size " + std::to_string(size), t, flops, unit::flops, peak<T>());
  }
}
BENCH(sparse_block_products) {
// The letters name the layouts of the left factor, the right factor and the result, in the order
// of the three flags: c goes with true and r with false.
#define PRODUCT(p, T, letters, ac, bc, cc) \
  product<T>(#p " " #letters, qor_sparse_##p##_bsr__g_n_spmm_notr_row_##letters##_i4_ry4, plain<T, ac, bc, cc>);
#define PRODUCTS(p, T)                    \
  PRODUCT(p, T, rrr, false, false, false) \
  PRODUCT(p, T, ccc, true, true, true) PRODUCT(p, T, crr, true, false, false) PRODUCT(p, T, rcr, false, true, false)
  QOR_FOR_ALL(PRODUCTS)
}

}  // namespace
