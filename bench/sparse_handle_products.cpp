// Rows of products of sparse matrices, and sums of rows, beside the loops that anybody would write.
#include "bench.h"
#include "qor_sparse_products.h"
#include "sparse_matrices.h"

using namespace qor;
using namespace qor::bench;

namespace {

// Times the product A A of a sparse matrix with itself, and sums of pairs of rows, each library
// kernel beside a plain loop. products first lets a count pass put the row sizes into starts,
// turns them into positions by a running sum, and then has the fill passes write columns and
// values into arrays of that total size. Those passes share one marker array, which must be back
// at -1 before each run. sums merges row r with row r + 9 of a band matrix into two small buffers.
template<class T> using sample = csr_sample<T, int32_t>;

// marker[c] == r means that column c was already met in row r, so ++count sees each column once.
// Row numbers differ, so nothing is cleared between rows; but marks left by an earlier run would
// hide columns, hence the caller's refill with -1.
template<class T> __attribute__((noipa)) void plain_count(const sample<T>& a, int32_t* marker, int32_t* counts) {
  for (int32_t r = 0; r < a.rows; ++r) {
    int32_t count = 0;
    for (int32_t p = a.begin[r]; p < a.begin[r + 1]; ++p)
      for (int32_t k = a.columns[p], q = a.begin[k]; q < a.begin[k + 1]; ++q)
        if (marker[a.columns[q]] != r) marker[a.columns[q]] = r, ++count;
    // Sizes go one place late, which leaves the first place at 0 and lets a running sum turn them
    // into starts.
    counts[r + 1] = count;
  }
}
template<class T>
__attribute__((noipa)) void plain_fill(
    const sample<T>& a, int32_t* marker, const int32_t* starts, int32_t* columns, T* values) {
  for (int32_t r = 0; r < a.rows; ++r) {
    const int32_t begin = starts[r];
    int32_t end = begin;
    for (int32_t p = a.begin[r]; p < a.begin[r + 1]; ++p)
      for (int32_t k = a.columns[p], q = a.begin[k]; q < a.begin[k + 1]; ++q) {
        const int32_t c = a.columns[q];
        const T term = a.values[p] * a.values[q];
        // Here marker[c] is the place of column c in the output, negative before its first term.
        // Terms 2 and 3 for the same column thus end as one entry 5, and columns stand in the
        // order they were first met, not sorted.
        if (marker[c] < 0) marker[c] = end, columns[end] = c, values[end++] = term;
        else values[marker[c]] = values[marker[c]] + term;
      }
    // Takes back only the marks that this row set, at the cost of its own length. Without it the
    // next row would add its terms to entries of this one.
    for (int32_t k = begin; k < end; ++k) marker[columns[k]] = -1;
  }
}

template<class T, class Count, class Fill, class Columns, class Values>
void products(
    const std::string& p, const Count& count, const Fill& fill, const Columns& columns, const Values& values) {
  const auto measure = [&](const sample<T>& a) {
    const int32_t n = a.rows, *begin = a.begin.data(), *end = a.end();
    double pairs = 0;
    // An entry in column c meets all of row c, so pairs is the number of products formed: a row
    // with entries in columns 2 and 5, whose rows hold 3 and 4 entries, adds 7.
    for (const int32_t c : a.columns) pairs += a.begin[c + 1] - a.begin[c];
    std::vector<int32_t> marker(n, -1), starts(n + 1);
    const auto counted = side_by_side(
        [&] {
          std::fill(marker.begin(), marker.end(), -1);
          count(0, n, marker.data(), begin, end, a.values.data(), a.columns.data(), begin, end, a.columns.data(),
              starts.data());
        },
        [&] {
          std::fill(marker.begin(), marker.end(), -1);
          plain_count(a, marker.data(), starts.data());
        });
    row("count rows of A A " + p, a.name, counted, pairs, unit::flops, peak<T>());
    // Sizes 2, 0, 3 become starts 0, 2, 2, 5, and the last one is the size of the result. This
    // must come after the count and before the arrays are allocated.
    for (int32_t r = 0; r < n; ++r) starts[r + 1] += starts[r];
    std::vector<int32_t> c_columns(starts[n]);
    std::vector<T> room(starts[n] + 300);
    T* const c_values = room.data() + 300;  // elsewhere in its page than the columns: processors mix them up
    // One wrapper serves the three fill kernels, as they take the same arguments. The refill of
    // marker is timed with them, as it is with the plain loop.
    const auto run = [&](const auto& kernel) {
      return [&] {
        std::fill(marker.begin(), marker.end(), -1);
        kernel(0, 0, 0, n, marker.data(), begin, end, a.values.data(), a.columns.data(), begin, end, a.columns.data(),
            a.values.data(), 0, 0, starts.data(), c_values, c_columns.data());
      };
    };
    const auto filled = side_by_side(run(fill), run(columns), run(values), [&] {
      std::fill(marker.begin(), marker.end(), -1);
      plain_fill(a, marker.data(), starts.data(), c_columns.data(), c_values);
    });
    const double flops = pairs * (is_complex<T> ? 8 : 2);
    // The names follow the order in which the kernels were passed to side_by_side; filled[3] is
    // the plain loop, against which all three are set.
    for (int i = 0; const char* what : {"rows of A A ", "... columns ", "... values "})
      row(what + p, a.name, {filled[i++], filled[3]}, flops, unit::flops, peak<T>());
  };
  measure(grid<T, int32_t>(100'000)), measure(band<T, int32_t>(100'000)), measure(power_law<T, int32_t>(100'000));
}
BENCH(sparse_row_products) {
#define PRODUCTS(p, T)                                                                                        \
  products<T>(#p, qor_sparse_##p##_csr__g_n_spmm_notr_row_struct_i4_ry4,                                      \
      qor_sparse_##p##_csr__g_n_spmm_notr_row_i4_ry4, qor_sparse_##p##_csr__g_n_spmm_notr_row_pattern_i4_ry4, \
      qor_sparse_##p##_csr__g_n_spmm_notr_row_values_i4_ry4);
  QOR_FOR_ALL(PRODUCTS)
}

// A + A row by row.
template<class T>
__attribute__((noipa)) void plain_sum(T alpha, const int32_t* a_columns, const T* a, int32_t m,
    const int32_t* b_columns, const T* b, int32_t n, int32_t* columns, T* c) {
  // Merges two rows sorted by column. A row that has run out reads as INT32_MAX and loses to any
  // real column; equal columns give one entry and advance both rows. Columns 0 2 and 2 5 give 0 2
  // 5.
  int32_t i = 0, j = 0, k = 0;
  while (i < m || j < n) {
    const int32_t u = i < m ? a_columns[i] : INT32_MAX, v = j < n ? b_columns[j] : INT32_MAX;
    columns[k] = std::min(u, v);
    c[k++] = u == v ? alpha * a[i] + b[j] : u < v ? alpha * a[i] : b[j];
    i += u <= v, j += v <= u;
  }
}
template<class T, class Sorted> void sums(const std::string& p, const Sorted& sorted) {
  const auto a = band<T, int32_t>(100'000);
  // Two full rows of the band have 34 entries, so 40 places hold any sum.
  std::vector<int32_t> columns(40);
  std::vector<T> values(40);
  const T alpha{2};
  const int32_t n = a.rows;
  const auto each_row = [&](const auto& use) {
    return [&a, use, n] {
      // Row r reaches columns r - 8 to r + 8 and row r + 9 reaches r + 1 to r + 17. Away from the
      // ends they share 8 columns and give 26, so the merge takes all three of its branches.
      for (int32_t r = 0; r + 9 < n; ++r) use(r, r + 9);
    };
  };
  const auto times = side_by_side(each_row([&](int32_t r, int32_t s) {
    const int32_t *const begin = a.begin.data() + r, *const other = a.begin.data() + s;
    sorted(1, n, 0, 0, 0, 0, 0, 0, begin, begin + 1, a.columns.data() + *begin, a.values.data() + *begin, other,
        other + 1, a.columns.data() + *other, a.values.data() + *other, columns.data(), values.data(),
        as_scalar(alpha));
  }),
      each_row([&](int32_t r, int32_t s) {
        const int32_t i = a.begin[r], j = a.begin[s];
        plain_sum(alpha, a.columns.data() + i, a.values.data() + i, a.begin[r + 1] - i, a.columns.data() + j,
            a.values.data() + j, a.begin[s + 1] - j, columns.data(), values.data());
      }));
  row("sums of rows " + p, a.name, times, double(a.entries()) * (is_complex<T> ? 8 : 2), unit::flops, peak<T>());
}
BENCH(sparse_row_sums) {
#define SUMS(p, T) sums<T>(#p, qor_sparse_##p##_add_sorted_ker_i4_ry4);
  QOR_FOR_ALL(SUMS)
}

}  // namespace
