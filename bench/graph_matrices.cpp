// Products of two graphs, on the pattern of a mask and row by row, beside the loops that one would write first.
#include <numeric>

#include "bench.h"
#include "qor_graph.h"
#include "sparse_matrices.h"

using namespace qor;
using namespace bench;

namespace {

using sample = csr_sample<fp32, i32>;

// Row r of A times row j of B for each entry of A.
template<bool Values> __attribute__((noinline)) void plain_masked(const sample& a, const sample& b, i32* c) {
  // Results go to c at the position of the entry in A, so c needs as many elements as A has
  // entries and the pattern never changes.
  for (i64 r = 0; r < a.rows; ++r)
    for (i64 e = a.begin[r]; e < a.begin[r + 1]; ++e) {
      const i64 j = a.columns[e];
      i32 sum = 0;
      // Two sorted lists are walked in step, the smaller column moving on, which needs ascending
      // columns in both rows. Columns 2, 5, 9 against 5, 9, 11 meet twice. Without Values each
      // meeting counts as 1, so the sum there is 2.
      for (i64 p = a.begin[r], q = b.begin[j]; p < a.begin[r + 1] && q < b.begin[j + 1];)
        if (a.columns[p] < b.columns[q]) ++p;
        else if (b.columns[q] < a.columns[p]) ++q;
        else sum += Values ? i32(a.values[p]) * i32(b.values[q]) : 1, ++p, ++q;
      c[e] = sum;
    }
}

void compare_masked(const sample& a, const sample& b, const std::string& size) {
  // A copy of the columns, because a is const and the kernel is handed a writable pointer.
  std::vector<i32> c(a.entries()), columns = a.columns;
  const auto compare = [&](const char* what, auto kernel, auto plain) {
    const auto times = side_by_side(
        [&] {
          kernel(0, a.rows, a.begin.data(), a.columns.data(), a.values.data(), b.begin.data(), b.columns.data(),
              b.values.data(), columns.data(), c.data(), 0);
        },
        [&] { plain(a, b, c.data()); });
    // Both row lengths are added up for each entry of A, which bounds the steps of the merge in
    // plain_masked from above. It stands in for the work, although a merge may end sooner when one
    // row runs out.
    double entries = 0;
    for (i64 r = 0; r < a.rows; ++r)
      for (i64 e = a.begin[r]; e < a.begin[r + 1]; ++e)
        entries += a.begin[r + 1] - a.begin[r] + b.begin[a.columns[e] + 1] - b.begin[a.columns[e]];
    row(what, size, times, entries, unit::flops, machine().additions_single);
  };
  compare("mxm_dot_aliased", qor_graph_mxm_dot_aliased_phase2_plus_times_i32_def_i32_i32_fp32_ry4, plain_masked<true>);
  compare("mxm_dot_aliased_nomatval", qor_graph_mxm_dot_aliased_phase2_plus_times_i32_nomatval_def_i32_i32_fp32_ry4,
      plain_masked<false>);
}

// Multiplies a by itself. The caller gives in positions where each row of the result begins, and
// sums and met with one zero per column. Both are zero again on return, so the next call can use
// them as they are.
__attribute__((noinline)) void plain_product(const sample& a, const i32* positions, i32* columns, fp32* values,
    std::vector<fp32>& sums, std::vector<char>& met) {
  for (i64 r = 0; r < a.rows; ++r) {
    i32* const row = columns + positions[r];
    i64 size = 0;
    for (i64 p = a.begin[r]; p < a.begin[r + 1]; ++p)
      for (i64 q = a.begin[a.columns[p]]; q < a.begin[a.columns[p] + 1]; ++q) {
        const i32 column = a.columns[q];
        // A flag is needed besides the sum, since 1 and -1 may cancel to zero in the middle of a
        // row and the column would then be listed twice.
        if (!met[column]) met[column] = 1, row[size++] = column;
        sums[column] += a.values[p] * a.values[q];
      }
    // Columns were listed in the order they were met, and the result keeps them ascending.
    std::sort(row, row + size);
    // Clearing just the columns of this row keeps the cost to its size, not to the width of the
    // matrix.
    for (i64 k = 0; k < size; ++k) values[positions[r] + k] = sums[row[k]], sums[row[k]] = 0, met[row[k]] = 0;
  }
}

}  // namespace

BENCH(graph_masked) {
  for (const auto& a : all_samples<fp32, i32>(100'000))
    compare_masked(a, a, std::to_string(a.entries()) + " " + a.name);
  // One short row against one very long one, where a merge step by step wastes nearly all its
  // steps.
  sample few{"", 1, std::vector<fp32>(30, 1), {}, {0, 30}}, many{"", 1, std::vector<fp32>(100'000, 1), {}, {}};
  for (i32 k = 0; k < 30; ++k) few.columns.push_back(k * 3000), many.begin.push_back(0);
  many.columns.resize(100'000);
  std::iota(many.columns.begin(), many.columns.end(), 0);
  // Row 0 of many holds all 100000 entries and the later rows are empty. The columns of few end at
  // 87000, so 90001 bounds cover each row they name. The work comes to 30 * 30 + 100000 = 100900.
  many.begin.assign(90'001, 100'000), many.begin[0] = 0;
  compare_masked(few, many, "30 against 100000");
}

BENCH(graph_row_by_row) {
  for (const auto& a : all_samples<fp32, i32>(100'000)) {
    std::vector<i64> marker(a.rows);
    std::vector<i32> positions(a.rows + 1);
    const i32 *const at = a.begin.data(), *const named = a.columns.data();
    qor_graph_mxm_gus_phase1_def_i32_i32_fp32_ry4(0, a.rows, at, named, at, named, positions.data(), marker.data());
    // Turns counts into beginnings: 0, 2, 3 becomes 0, 2, 5. The last element is then the size of
    // the whole product, which sizes columns and values below.
    std::partial_sum(positions.begin(), positions.end(), positions.begin());
    std::vector<i32> columns(positions.back());
    std::vector<fp32> values(positions.back()), sums(a.rows);
    std::vector<char> met(a.rows);
    i64 base = a.rows + 1;
    const auto times = side_by_side(
        [&] {
          qor_graph_mxm_gus_phase2_plus_times_fp32_def_i32_i32_fp32_ry4(0, a.rows, at, named, a.values.data(), at,
              named, a.values.data(), positions.data(), columns.data(), values.data(), marker.data(), base);
          // The marker isn't cleared between calls. Moving base on by the size of the product
          // gives the next call numbers of its own.
          base += positions.back();
        },
        [&] { plain_product(a, positions.data(), columns.data(), values.data(), sums, met); });
    double products = 0;
    // An entry in column k meets all of row k, and each meeting is a multiplication and an
    // addition, hence twice this count.
    for (const i32 k : a.columns) products += at[k + 1] - at[k];
    row("mxm_gus_phase2_plus_times_fp32", std::to_string(a.entries()) + " " + a.name, times, 2 * products, unit::flops,
        machine().flops_single);
  }
}
