// Graph products with a vector, and merging, beside the loops that one would write first.
#include "bench.h"
#include "qor_graph.h"
#include "sparse_matrices.h"

using namespace qor;
using namespace bench;

namespace {

// One dot product a row, written over y, so an empty row gives 0. Without Values the entries count
// as ones and a.values is never read.
template<bool Values>
__attribute__((noinline)) void plain_rows(const csr_sample<fp32, i32>& a, const fp32* x, fp32* y) {
  for (i64 r = 0; r < a.rows; ++r) {
    fp32 sum = 0;
    for (i64 k = a.begin[r]; k < a.begin[r + 1]; ++k) sum += Values ? a.values[k] * x[a.columns[k]] : x[a.columns[k]];
    y[r] = sum;
  }
}
// Reads the same arrays as compressed columns: begin[c] bounds column c, and a.columns holds row
// numbers. Results scatter over y and are added to what is there, so y grows from call to call
// unless someone clears it.
template<bool Values>
__attribute__((noinline)) void plain_columns(const csr_sample<fp32, i32>& a, const fp32* x, fp32* y) {
  for (i64 c = 0; c < a.rows; ++c)
    for (i64 k = a.begin[c]; k < a.begin[c + 1]; ++k) y[a.columns[k]] += Values ? a.values[k] * x[c] : x[c];
}

// The matrix must be square, as x and y both get a.rows elements.
void compare(const csr_sample<fp32, i32>& a, const char* what, auto kernel, auto plain, bool values) {
  std::vector<fp32> x(a.rows, 0.5f), y(a.rows);
  const auto times =
      side_by_side([&] { kernel(0, a.rows, y.data(), x.data(), a.values.data(), a.begin.data(), a.columns.data()); },
          [&] { plain(a, x.data(), y.data()); });
  // An entry is a 4-byte column and, where values are read, a 4-byte value: 1,000,000 entries make
  // 8 MB or 4 MB. The vectors aren't counted. The flag has to agree with the kernel, or the rate
  // is wrong by a factor of two.
  const double bytes = double(a.entries()) * (values ? 8 : 4);
  row(what, std::to_string(a.entries()) + " " + a.name, times, bytes, unit::bytes, machine().read);
}

// The partials lie end to end, n elements apart, and are joined into y one after the other. y is
// an input too: what it held before takes part in the result.
template<class V, class Join>
__attribute__((noinline)) void plain_merge(i64 n, i32 count, const V* partials, V* y, const Join& join) {
  for (i64 k = 0; k < count; ++k)
    for (i64 i = 0; i < n; ++i) y[i] = join(y[i], partials[k * n + i]);
}

}  // namespace

BENCH(graph_vectors) {
  for (const i64 entries : {100'000, 1'000'000, 10'000'000})
    for (const auto& a : all_samples<fp32, i32>(entries)) {
      compare(a, "mxv_plus_times_fp32", qor_graph_mxv_plus_times_fp32_def_i32_i32_fp32_ry4, plain_rows<true>, true);
      compare(a, "mxv_plus_times_fp32_nomatval", qor_graph_mxv_plus_times_fp32_nomatval_def_i32_i32_fp32_ry4,
          plain_rows<false>, false);
      compare(a, "mxv_csc_plus_times_fp32", qor_graph_mxv_csc_plus_times_fp32_def_i32_i32_fp32_ry4, plain_columns<true>,
          true);
      compare(a, "mxv_csc_plus_times_fp32_nomatval", qor_graph_mxv_csc_plus_times_fp32_nomatval_def_i32_i32_fp32_ry4,
          plain_columns<false>, false);
    }
}

BENCH(graph_merges) {
  for (const i64 n : {10'000, 10'000'000})
    for (const i32 count : {4, 12}) {
      // Keeps the partials to 160 MB: 4 of 10,000,000 are just at the bound and run, 12 of them
      // are skipped.
      if (n * count > 40'000'000) continue;
      std::vector<fp32> partials(n * count, 0.5f), y(n);
      const auto compare = [&](const char* what, auto kernel, auto join) {
        const auto times = side_by_side([&] { kernel(0, n, n, count, partials.data(), y.data()); },
            [&] { plain_merge(n, count, partials.data(), y.data(), join); });
        // Each partial is counted once and y once, at 4 bytes an element: 4 partials of 10000 make
        // 200000 bytes.
        row(what, std::to_string(count) + " of " + std::to_string(n), times, 4. * double(n) * (count + 1), unit::bytes,
            machine().read);
      };
      // The lambda goes to the plain loop alone and has to do what the kernel named beside it
      // does.
      compare("merge_plus", qor_graph_merge_plus_def_i32_i32_fp32_ry4, [](fp32 a, fp32 b) { return a + b; });
      compare("merge_min", qor_graph_merge_min_def_i32_i32_fp32_ry4, [](fp32 a, fp32 b) { return a < b ? a : b; });
    }
}
