// Products with a vector by rows and by columns, under all their names, against the rules written out entry by entry.
#include <string>

#include "numeric/in_double.h"
#include "sample.h"
#include "support/naive_sum.h"

namespace qor {
namespace {

using namespace test;

struct routine {
  std::string name;
  bool has(const char* part) const { return name.find(part) != name.npos; }
  bool reads_matrix() const { return !has("nomatval"); }
  // Only the end of the name tells this, because "_plus" also stands inside names such as
  // mxv_plus_times.
  bool joins() const { return name.ends_with("_plus") || name.ends_with("_min"); }
};

// What an entry makes of a result.
template<class Out, class V> Out updated(const routine& r, Out y, V a, V x) {
  // Here both operands are converted before they are added, while the products below are converted
  // after multiplying. A NaN term is not less than y, so y stays.
  if (r.has("min_plus")) {
    const Out term = r.reads_matrix() ? added(converted<Out>(a), converted<Out>(x)) : converted<Out>(x);
    return term < y ? term : y;
  }
  // The old y is ignored, so when several entries are applied in turn the last one remains.
  if (r.has("any_times")) return r.reads_matrix() ? converted<Out>(multiplied(a, x)) : converted<Out>(x);
  if (r.reads_matrix()) return added(y, converted<Out>(multiplied(a, x)));
  // Without a matrix, floating values are added in their own type and converted after each step.
  // With y = 1 in fp32 and x = 2^-24 + 2^-49 in fp64 this gives 1 + 2^-23, where converting x
  // first would give 1.
  if constexpr (std::is_floating_point_v<V>) return converted<Out>(V(V(y) + x));
  else return added(y, converted<Out>(x));
}

// Rounding makes an fp32 sum depend on the order of its additions, so the expected sum must follow
// the kernel's order to have the same bits. The width of the indices matters for 'b' alone.
sum_order order_of(bool reads_matrix, char value_type, bool wide_indices) {
  switch (value_type) {
    case 'b':
      if (reads_matrix)
        return wide_indices ? sum_order{.lanes = 2, .block = 2, .peel = true} : sum_order{.lanes = 4, .block = 4};
      return wide_indices ? sum_order{.lanes = 4, .registers = 2, .block = 8, .peel = true}
                          : sum_order{.lanes = 4, .registers = 4, .block = 16, .across_registers = join::in_order};
    case 'l': return {};  // i64
    default:
      return reads_matrix ? sum_order{.lanes = 4, .block = 4, .peel = true}
                          : sum_order{.lanes = 4, .registers = 2, .block = 8};
  }
}

template<class Out, class I, class V>
Out row_result(const routine& r, i64 n, const V* a, const I* indices, const V* x) {
  // Names with nomatval never read `a`; `updated` ignores the V{} that stands in its place.
  const auto value = [&](i64 k) { return r.reads_matrix() ? a[k] : V{}; };
  // By rows the first entry is the result, and an empty row gives zero.
  if (r.has("any_times")) return n > 0 ? updated(r, Out{}, value(0), x[indices[0]]) : Out{};
  if constexpr (std::is_same_v<Out, fp32>) {
    const char type = std::is_same_v<V, bl> ? 'b' : std::is_same_v<V, i64> ? 'l' : ' ';
    const sum_order order = order_of(r.reads_matrix(), type, sizeof(I) == 8);
    // The lead follows the address of the indices for 'b' and of the matrix values otherwise.
    // Without a matrix just 'b' can peel, so `a` is not asked where it isn't read.
    const i64 lead = !order.peel ? 0 : type == 'b' ? lead_of(indices) : lead_of(a);
    if constexpr (std::is_same_v<V, fp64>)
      if (!r.reads_matrix())
        return naive_sum<in_double<fp32>>(order, n, [&](i64 k) { return in_double<fp32>(x[indices[k]]); });
    return naive_sum<fp32>(
        order, n,
        [&](i64 k) {
          return r.reads_matrix() ? converted<fp32>(multiplied(a[k], x[indices[k]])) : converted<fp32>(x[indices[k]]);
        },
        0.f, lead);
  }
  // An empty row keeps the start value: the largest Out for min_plus, otherwise zero. Joined to an
  // old y, either leaves it as it was.
  Out result = r.has("min_plus") ? std::numeric_limits<Out>::max() : Out{};
  for (i64 k = 0; k < n; ++k) result = updated(r, result, value(k), x[indices[k]]);
  return result;
}

// As a kernel gets it: positions count from anywhere, and 32-bit ones may wrap.
template<class R> std::vector<R> shifted_positions(const rows_of_indices& m) {
  // In 32 bits the first position is 2147483627, and the one 21 entries later wraps to INT32_MIN.
  // In 64 bits the last position is taken off too, so the greatest is 20 below the maximum and
  // nothing wraps.
  return as<R>(m.positions, i64(std::numeric_limits<R>::max()) - 20 - (sizeof(R) == 8 ? m.positions.back() : 0));
}

// Values that stand `off` bytes past a register's place.
template<class V> struct placed {
  // `at` points into `storage`, so a copy of the object would still point into the first one's
  // memory.
  std::vector<char> storage;
  const V* at;
  placed(const std::vector<V>& values, int off) : storage(values.size() * sizeof(V) + 32) {
    // The negated address modulo 16 is the way up to the next multiple of 16: 7 bytes from an
    // address that ends in 9. That is at most 15, and with an offset of up to 4 it stays within
    // the 32 spare bytes.
    char* const place = storage.data() + (-reinterpret_cast<uintptr_t>(storage.data()) % 16) + off;
    std::memcpy(place, values.data(), values.size() * sizeof(V));
    at = reinterpret_cast<const V*>(place);
  }
};

constexpr i64 elements = 90;

TEST(GraphVectorProducts, ByRows) {
  inputs in;
  rows_of_indices m;
  for (i64 r = 0; r < 45; ++r) {
    // Lengths run from 0 to 44, with every ninth row empty and one of 80, so short remainders and
    // long loops both occur. The indices are neither sorted nor unique.
    std::vector<i64> row(r % 9 == 8 ? 0 : r == 40 ? 80 : r);
    for (i64& index : row) index = in.integer(0, elements - 1);
    m.add(row);
  }
  // The types are deduced from the kernel's pointer, so one body serves all the names that the
  // macro below lists.
  const auto check = [&]<class Out, class R, class I, class V>(
                         const char* name, i64 (*kernel)(i64, i64, Out*, const V*, const V*, const R*, const I*)) {
    const routine r{name};
    const auto positions = shifted_positions<R>(m);
    const auto indices = as<I>(m.indices);
    for (const int wild : {0, 12})
      for (const int off : {0, 4, 2}) {  // the last one isn't the place of any number
        // Just the matrix values are moved, so offsets mean nothing for kernels without them. Wild
        // values are tried at offset 0 alone.
        if (off && (wild || sizeof(V) == 1 || !r.reads_matrix())) continue;
        const auto x = any_values<V>(in, elements, wild);
        const placed<V> a(any_values<V>(in, std::ssize(indices), wild), off);
        // One element more than there are rows: it must keep its value, which shows a write past
        // the end. The random start shows whether a kernel joins the old y or replaces it.
        auto y = any_values<Out>(in, m.rows() + 1, 0), want = y;
        for (i64 i = 0; i < m.rows(); ++i) {
          const i64 from = m.positions[i];
          const Out result = row_result<Out>(r, m.size(i), a.at + from, indices.data() + from, x.data());
          want[i] = !r.joins() ? result : r.has("min_plus") ? std::min(want[i], result) : added(want[i], result);
        }
        // An empty range, and one that ends before it begins, must return 0 without touching a
        // pointer.
        EXPECT_EQ(kernel(7, 7, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
        EXPECT_EQ(kernel(7, 5, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
        // Rows are numbered from 7, but the pointers belong to the first row of the range: y[0] is
        // the result of row 7.
        EXPECT_EQ(kernel(7, 7 + m.rows(), y.data(), x.data(), r.reads_matrix() ? a.at : nullptr, positions.data(),
                      indices.data()),
            0);
        // A failed ASSERT leaves just this lambda, so the names after it are still checked.
        ASSERT_TRUE(equal(y, want)) << name << ", sizes " << sizeof(R) << sizeof(I) << sizeof(V) << ", " << off
                                    << " bytes off";
      }
  };
#define CHECK(routine, parameters, Out, R, I, V) check(#routine, QOR_GRAPH_NAME(routine, R, I, V));
  QOR_GRAPH_ROW_PRODUCTS(CHECK)
#undef CHECK
}

TEST(GraphVectorProducts, ByColumns) {
  inputs in;
  rows_of_indices m;
  for (i64 c = 0; c < 60; ++c) {
    // Columns have 0 to 4 entries, and every seventh is empty.
    std::vector<i64> column(c % 7 == 6 ? 0 : c % 5);
    for (i64& index : column) index = in.integer(0, 15);  // some twice
    m.add(column);
  }
  const auto check = [&]<class Out, class R, class I, class V>(
                         const char* name, i64 (*kernel)(i64, i64, Out*, const V*, const V*, const R*, const I*)) {
    const routine r{name};
    const auto positions = shifted_positions<R>(m);
    const auto indices = as<I>(m.indices);
    for (const int wild : {0, 12}) {
      const auto x = any_values<V>(in, m.rows(), wild), a = any_values<V>(in, std::ssize(indices), wild);
      // Indices go up to 15, so y[16] belongs to no entry and must stay as it was.
      auto y = any_values<Out>(in, 17, 0), want = y;
      for (i64 c = 0; c < m.rows(); ++c)
        for (i64 k = m.positions[c]; k < m.positions[c + 1]; ++k)
          want[m.indices[k]] = updated(r, want[m.indices[k]], r.reads_matrix() ? a[k] : V{}, x[c]);
      EXPECT_EQ(kernel(7, 5, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
      EXPECT_EQ(kernel(7, 7 + m.rows(), y.data(), x.data(), r.reads_matrix() ? a.data() : nullptr, positions.data(),
                    indices.data()),
          0);
      ASSERT_TRUE(equal(y, want)) << name << ", sizes " << sizeof(R) << sizeof(I) << sizeof(V);
    }
  };
#define CHECK(routine, parameters, Out, R, I, V) check(#routine, QOR_GRAPH_NAME(routine, R, I, V));
  QOR_GRAPH_COLUMN_PRODUCTS(CHECK)
#undef CHECK
}

// Rows that end before they begin have no entries, and those of the next row stand where theirs would.
TEST(GraphVectorProducts, DecreasingPositions) {
  // Row 0 runs from 5 to 3 and is empty; row 1 runs from 3 to 4 and has one entry. Stepping by the
  // difference of the positions would go back two places. Instead row 1 takes the first entry,
  // a[0] * x[indices[0]] = 3 * 20 = 60.
  const i32 positions[] = {5, 3, 4}, indices[] = {1, 0}, x[] = {10, 20}, a[] = {3, 4};
  i32 y[] = {-1, -1};
  qor_graph_mxv_plus_times_i32_def_i32_i32_i32_ry4(0, 2, y, x, a, positions, indices);
  EXPECT_EQ(y[0], 0);
  EXPECT_EQ(y[1], 60);
  // By columns the product is added to what y holds, so y[1] goes from 60 to 120.
  qor_graph_mxv_csc_plus_times_i32_def_i32_i32_i32_ry4(0, 2, y, x, a, positions, indices);
  EXPECT_EQ(y[1], 60 + 3 * 20);
}

// A signalling NaN is copied as it is.
TEST(GraphVectorProducts, AnyTimesMovesBits) {
  const fp32 x = std::numeric_limits<fp32>::signaling_NaN();
  const i64 positions[] = {0, 1}, index = 0;
  fp32 y[2] = {};
  qor_graph_mxv_any_times_fp32_nomatval_def_i64_i64_fp32_ry4(0, 1, y, &x, nullptr, positions, &index);
  qor_graph_mxv_csc_any_times_fp32_nomatval_def_i64_i64_fp32_ry4(0, 1, y + 1, &x, nullptr, positions, &index);
  // Bytes are compared because a NaN never equals itself, and because arithmetic on a signalling
  // NaN would make it a quiet one.
  for (const fp32& got : y) EXPECT_EQ(std::memcmp(&got, &x, sizeof x), 0);
}

}  // namespace
}  // namespace qor
