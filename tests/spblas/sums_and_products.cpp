// Sums and products of sparse matrices against the same entries worked out row by row.
#include <algorithm>

#include "core/test_control.h"
#include "tools.h"

namespace qor {
namespace {

using namespace test;

template<class T, class Int> struct entry {
  Int column;
  T value;
};
template<class T, class Int> using entries = std::vector<std::vector<entry<T, Int>>>;         // by rows

template<class T, class Int> struct csr {
  std::vector<T> values;
  std::vector<Int> columns, rows{1};

  csr() = default;
  explicit csr(const entries<T, Int>& from) {
    for (const auto& row : from) {
      for (const auto& e : row) columns.push_back(e.column), values.push_back(e.value);
      rows.push_back(columns.size() + 1);
    }
  }
  csr(int64_t row_count, int64_t capacity)
      : values(capacity + 1, not_a_number<T>()), columns(capacity + 1, -5), rows(row_count + 1, -5) {}
};

// Small whole numbers, so that sums cancel; short, empty and full rows; in order on demand.
template<class T, class Int> entries<T, Int> sample_rows(inputs& in, int64_t rows, int64_t columns, bool sorted) {
  entries<T, Int> m(rows);
  for (int64_t r = 0; r < rows; ++r)
    for (int64_t k = r % 4 == 2 ? 0 : r % 5 == 1 ? columns : in.integer(1, 4); k > 0; --k) {
      T v{real_of<T>(in.integer(-2, 2))};
      if constexpr (is_complex<T>) v.im = in.integer(-2, 2);
      m[r].push_back({Int(in.integer(1, columns)), v});
    }
  if (sorted)
    for (auto& row : m) std::stable_sort(row.begin(), row.end(), [](auto& x, auto& y) { return x.column < y.column; });
  return m;
}

template<class T, class Int> entries<T, Int> transposed(const entries<T, Int>& m, int64_t rows, bool conjugate) {
  entries<T, Int> t(rows);
  for (std::size_t r = 0; r < m.size(); ++r)
    for (const auto& e : m[r])
      if (e.column <= rows) t[e.column - 1].push_back({Int(r + 1), conjugate ? conj(e.value) : e.value});
  return t;
}

template<class T, class Int> entries<T, Int> product(const entries<T, Int>& a, const entries<T, Int>& b) {
  entries<T, Int> c(a.size());
  for (std::size_t r = 0; r < a.size(); ++r)
    for (const auto& x : a[r])
      for (const auto& y : b[x.column - 1]) {
        const auto at = std::find_if(c[r].begin(), c[r].end(), [&](auto& e) { return e.column == y.column; });
        if (at == c[r].end()) c[r].push_back({y.column, x.value * y.value});
        else at->value = at->value + x.value * y.value;
      }
  return c;
}

template<class T, class Int> void sort_distinct(entries<T, Int>& m) {
  for (auto& row : m) std::sort(row.begin(), row.end(), [](auto& x, auto& y) { return x.column < y.column; });
}

// Calls form(request, C, nzmax, info) by every road: in one pass with room enough, too little at every place, and by
// counting first. `info_of(row)` is what stopping in a row must report.
template<class T, class Int, class Form, class InfoOf>
void check_requests(const entries<T, Int>& want, bool makes_positions, const Form& form, const InfoOf& info_of) {
  const csr<T, Int> expected(want);
  const Int size = expected.columns.size();
  for (Int room = 0; room <= size; ++room) {
    csr<T, Int> c(want.size(), room);
    Int info = -9;
    form(0, c, &room, &info);
    Int fits = 0;                                             // rows that do
    while (fits < Int(want.size()) && expected.rows[fits + 1] - 1 <= room) ++fits;
    EXPECT_EQ(info, fits == Int(want.size()) ? 0 : info_of(fits + 1)) << "room for " << room << " of " << size;
    for (Int r = 0; r <= Int(want.size()); ++r) EXPECT_EQ(c.rows[r], r <= fits ? expected.rows[r] : -5);
    EXPECT_EQ(c.columns[room], -5);
    if (room < size) continue;
    EXPECT_TRUE(same(c.values.data(), expected.values.data(), size));
    EXPECT_TRUE(std::equal(expected.columns.begin(), expected.columns.end(), c.columns.begin()));
  }
  csr<T, Int> c(want.size(), size);
  Int info = -9;
  form(1, c, nullptr, &info);
  EXPECT_EQ(info, 0);
  if (!makes_positions) {
    EXPECT_EQ(c.rows[0], -5);
    c.rows[0] = 1;
    for (std::size_t r = 1; r < c.rows.size(); ++r) c.rows[r] += c.rows[r - 1];
  }
  EXPECT_EQ(c.rows, expected.rows);
  form(2, c, nullptr, &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(same(c.values.data(), expected.values.data(), size));
  EXPECT_TRUE(std::equal(expected.columns.begin(), expected.columns.end(), c.columns.begin()));
}

template<class Tools> struct SparseMatrices : ::testing::Test {};
TYPED_TEST_SUITE(SparseMatrices, all_tools);
const auto same_row = [](auto r) { return r; };
#define CSR(m) (m).values.data(), (m).columns.data(), (m).rows.data()

TYPED_TEST(SparseMatrices, RowsAreSortedWithTheirValues) {
  TOOLS_UNDER_TEST;
  const struct {
    std::vector<Int> columns;
    std::vector<int> order;
  } cases[] = {{{3, 1, 2}, {1, 2, 0}}, {{1, 2, 3, 4, 9}, {0, 1, 2, 3, 4}}, {{4, 4}, {1, 0}}, {{4, 4, 4}, {2, 1, 0}},
      {{1, 2, 2, 3}, {0, 2, 1, 3}}, {{5, -1}, {1, 0}}};
  for (const auto& c : cases)
    for (const Int base : {0, 1}) {
      const Int n = c.columns.size(), first = 1, last = 2, none = 0;
      const std::vector<Int> rows{base, base, Int(base + n), Int(base + n + 1)};
      std::vector<Int> columns = c.columns, sorted = c.columns;
      columns.push_back(0), sorted.push_back(0);              // a row that is left alone
      std::sort(sorted.begin(), sorted.end() - 1);
      std::vector<T> values, want;
      for (Int i = 0; i <= n; ++i)
        values.push_back(T{real_of<T>(i)}), want.push_back(T{real_of<T>(i < n ? c.order[i] : n)});
      Tools::sortrow(&first, &none, rows.data(), columns.data(), values.data());
      Tools::sortrow(&first, &last, rows.data(), columns.data(), values.data());
      EXPECT_EQ(columns, sorted);
      EXPECT_TRUE(same(values, want));
    }
  const Int n = 5000, row = 1;
  const std::vector<Int> rows{1, n + 1};
  std::vector<Int> columns(n);
  std::vector<T> values(n);
  for (Int i = 0; i < n; ++i) columns[i] = in.integer(1, 900), values[i] = T{real_of<T>(columns[i])};
  Tools::sortrow(&row, &row, rows.data(), columns.data(), values.data());
  EXPECT_TRUE(std::is_sorted(columns.begin(), columns.end()));
  for (Int i = 0; i < n; ++i) ASSERT_EQ(real(values[i]), columns[i]);
}

TYPED_TEST(SparseMatrices, SumsMergeTheirRows) {
  TOOLS_UNDER_TEST;
  const Int rows = 13, columns = 9;
  const T beta{3};
  // Row by row: equal columns meet, everything else stays in order.
  const auto sum = [&](const entries<T, Int>& a, const entries<T, Int>& b) {
    entries<T, Int> c(rows);
    for (Int r = 0; r < rows; ++r) {
      std::size_t p = 0, q = 0;
      while (p < a[r].size() || q < b[r].size()) {
        const Int far = columns + 20, x = p < a[r].size() ? a[r][p].column : far,
                  y = q < b[r].size() ? b[r][q].column : far;
        if (p < a[r].size() && (x < y || q == b[r].size())) c[r].push_back(a[r][p++]);
        else if (y < x || p == a[r].size()) c[r].push_back({y, b[r][q].value * beta}), ++q;
        else c[r].push_back({y, b[r][q].value * beta + a[r][p].value}), ++p, ++q;
      }
    }
    return c;
  };
  const auto a = sample_rows<T, Int>(in, rows, columns, true), b = sample_rows<T, Int>(in, rows, columns, true);
  const auto b_for_transpose = sample_rows<T, Int>(in, columns, rows + 2, false);  // unsorted, and wider than C is long
  const Int first = 1, sort = 0, block = 4;
  check_requests(
      sum(a, b), false,
      [&](Int request, csr<T, Int>& c, const Int* room, Int* info) {
        csr<T, Int> x(a), y(b);
        Tools::mcsradd_notr(&first, &rows, &request, &sort, CSR(x), &beta, CSR(y), CSR(c), room, info);
      },
      same_row);
  for (const Int conjugate : {0, 2})
    check_requests(
        sum(a, transposed(b_for_transpose, rows, conjugate)), false,
        [&](Int request, csr<T, Int>& c, const Int* room, Int* info) {
          csr<T, Int> x(a), y(b_for_transpose);
          Tools::mcsradd_tr(
              &conjugate, &rows, &columns, &request, &sort, CSR(x), &beta, CSR(y), CSR(c), room, &block, info);
        },
        same_row);
}

TYPED_TEST(SparseMatrices, SumsSortOnDemand) {
  TOOLS_UNDER_TEST;
  const Int rows = 5, first = 1, one = 1, room = 1000, other_request = 3;
  const T beta{1};
  const auto a = sample_rows<T, Int>(in, rows, rows, false), b = sample_rows<T, Int>(in, rows, rows, false);
  for (const bool transposes : {false, true})
    for (const Int sort : {0, 1, 2, 3, 4})
      for (const Int request : {0, 1, 2, 3}) {
        csr<T, Int> x(a), y(b), c(rows, room), sorted_x = x, sorted_y = y;
        for (Int r = 0; r <= rows; ++r) c.rows[r] = 1 + r * 20;
        const bool sorts = request < 2;
        if (sorts && (sort == 1 || sort == 3))
          Tools::sortrow(&first, &rows, sorted_x.rows.data(), sorted_x.columns.data(), sorted_x.values.data());
        if (sorts && (sort == 2 || sort == 3))
          Tools::sortrow(&first, &rows, sorted_y.rows.data(), sorted_y.columns.data(), sorted_y.values.data());
        Int info = -9;
        if (transposes)
          Tools::mcsradd_tr(&one, &rows, &rows, &request, &sort, CSR(x), &beta, CSR(y), CSR(c), &room, &one, &info);
        else Tools::mcsradd_notr(&first, &rows, &request, &sort, CSR(x), &beta, CSR(y), CSR(c), &room, &info);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(x.columns, sorted_x.columns);
        EXPECT_EQ(y.columns, sorted_y.columns);
        EXPECT_TRUE(request != other_request || c.columns[0] == -5);
      }
  const Int all = 0, no_room = 0, block = 3;  // without room for a first entry its block of rows is sorted all the same
  csr<T, Int> x(a), y(b), c(rows, 0), sorted_x = x;
  Int info = -9;
  Tools::mcsradd_tr(&one, &rows, &rows, &all, &one, CSR(x), &beta, CSR(y), CSR(c), &no_room, &block, &info);
  ASSERT_GT(info, 0);
  const Int last = info > block ? rows : block;
  Tools::sortrow(&first, &last, sorted_x.rows.data(), sorted_x.columns.data(), sorted_x.values.data());
  EXPECT_EQ(x.columns, sorted_x.columns);
}

TYPED_TEST(SparseMatrices, ProductsIntoRows) {
  TOOLS_UNDER_TEST;
  constexpr bool narrow = sizeof(Int) == 4;
  const Int rows = 11, inner = 7, columns = 70, first = 1, before = 0, block = 3, conjugations[] = {0, 1, 2};
  const auto a = sample_rows<T, Int>(in, rows, inner, false), b = sample_rows<T, Int>(in, inner, columns, false);
  const csr<T, Int> x(a), y(b);
  check_requests(
      product(a, b), false,
      [&](Int request, csr<T, Int>& c, const Int* room, Int* info) {
        Tools::mcsr_notr(
            &first, &rows, &columns, &request, nullptr, CSR(x), CSR(y), CSR(c), room, &before, nullptr, info);
      },
      same_row);

  const auto long_b = sample_rows<T, Int>(in, rows, columns, false);
  const csr<T, Int> z(long_b);
  for (const Int conjugate : conjugations) {
    // Rows of blocks 1-3 and 4-7.
    const auto in_order = product(transposed(a, inner, conjugate == 1), long_b);
    auto sorted = in_order;
    sort_distinct(sorted);
    for (const Int sort : {0, 3, 4, -1})
      check_requests(
          sort >= 0 && sort < 4 ? sorted : in_order, true,
          [&](Int request, csr<T, Int>& c, const Int* room, Int* info) {
            Int hint = 9;
            Tools::multcsr_trom(&conjugate, &rows, &inner, &columns, &request, &sort, &block, CSR(x), CSR(z), CSR(c),
                room, &hint, info);
            EXPECT_EQ(hint, 2);
          },
          [&](Int r) { return narrow && r > 3 ? r - 3 : r; });

    auto nonzero = product(transposed(a, inner, conjugate != 0), long_b);
    sort_distinct(nonzero);
    for (auto& row : nonzero) std::erase_if(row, [](auto& e) { return is_zero(e.value); });
    const csr<T, Int> expected(nonzero);
    for (Int room = 0; room <= Int(expected.columns.size()); ++room) {
      const Int in_one = 0;
      csr<T, Int> c(inner, room);
      Int info = -9, stopped = 0;
      Tools::multcsr_tr(&conjugate, &rows, &inner, &columns, &in_one, &block, CSR(x), CSR(z), CSR(c), &room, &info);
      while (stopped < inner && expected.rows[stopped + 1] - 1 <= room) ++stopped;
      EXPECT_EQ(info, stopped == inner ? 0 : stopped + 1 + narrow);
      for (Int k = 0; k < room; ++k)
        EXPECT_TRUE(c.columns[k] == expected.columns[k] && is_zero(c.values[k] - expected.values[k]));
    }
    csr<T, Int> c(inner, expected.columns.size());
    Int info = -9, request = 7;
    Tools::multcsr_tr(nullptr, &rows, &inner, &columns, &request, &block, CSR(x), CSR(z), CSR(c), nullptr, &info);
    EXPECT_EQ(c.rows, (csr<T, Int>(in_order).rows));  // zeros are counted
    request = 2;
    Tools::multcsr_tr(&conjugate, &rows, &inner, &columns, &request, &block, CSR(x), CSR(z), CSR(c), nullptr, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(c.rows, expected.rows);
  }
}

TYPED_TEST(SparseMatrices, BigProductsKeepToTheirCapacityAndBlocksMayBeTooLarge) {
  TOOLS_UNDER_TEST;
  const Int rows = 8001, inner = 8, columns = 5, request = 0, none = 0, one = 1, sort = 0, large = 100;
  const auto a = sample_rows<T, Int>(in, rows, inner, true), b = sample_rows<T, Int>(in, rows, columns, true);
  const csr<T, Int> x(a), y(b);
  const Int room = 12;
  for (const Int* block : {&one, &large}) {
    csr<T, Int> c(inner, room);
    Int hint = 4, info = 0;
    Tools::multcsr_trom(
        &none, &rows, &inner, &columns, &request, &sort, block, CSR(x), CSR(y), CSR(c), &room, &hint, &info);
    EXPECT_EQ(info, block == &one && sizeof(Int) == 4 ? 1 : 3);
    EXPECT_EQ(c.columns[room], -5);
  }
  csr<T, Int> c(inner, inner * columns);
  Int hint = 4, info = 0;
  Tools::multcsr_trom(
      &none, &rows, &inner, &columns, &request, &sort, &one, CSR(x), CSR(y), CSR(c), nullptr, &hint, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(c.rows[inner], inner * columns + 1);
}

TYPED_TEST(SparseMatrices, ProductsIntoDenseRows) {
  TOOLS_UNDER_TEST;
  const Int rows = 9, inner = 6, columns = 8, ldc = 11, first = 2, last = 7;
  const auto a = sample_rows<T, Int>(in, rows, inner, false), b = sample_rows<T, Int>(in, inner, columns, false),
             long_b = sample_rows<T, Int>(in, rows, columns, false);
  const csr<T, Int> x(a), y(b), z(long_b);
  const auto expect = [&](const entries<T, Int>& c, const std::vector<T>& got, Int from, Int to) {
    std::vector<T> want(ldc * columns, T{9});
    for (Int r = from; r <= to; ++r) {
      for (Int j = 0; j < columns; ++j) want[j * ldc + r - 1] = T{};
      for (const auto& e : c[r - 1]) want[(e.column - 1) * ldc + r - 1] = T{} + e.value;
    }
    EXPECT_TRUE(same(got, want));
  };
  for (const Int conjugate : {0, 2}) {
    auto ax = a;
    if (conjugate)
      for (auto& row : ax)
        for (auto& e : row) e.value = conj(e.value);
    std::vector<T> c(ldc * columns, T{9});
    Tools::csrmultd_ker(&conjugate, &last, &first, &columns, CSR(x), CSR(y), c.data(), &ldc);  // no rows
    Tools::csrmultd_ker(&conjugate, &first, &last, &columns, CSR(x), CSR(y), c.data(), &ldc);
    expect(product(ax, b), c, first, last);
    std::fill(c.begin(), c.end(), T{9});
    Tools::csrmultd_ker_t(&conjugate, &rows, &inner, &columns, CSR(x), CSR(z), c.data(), &ldc);
    expect(product(transposed(ax, inner, false), long_b), c, 1, inner);
  }
}

TYPED_TEST(SparseMatrices, RefusedMemoryIsReported) {
  TOOLS_UNDER_TEST;
  const Int n = 6, first = 1, zero = 0, room = 1000, block = 2;
  const T beta{1};
  const auto rows = sample_rows<T, Int>(in, n, n, true);
  csr<T, Int> a(rows), b(rows);
  const auto in_use = core::qor_test_blocks_in_use();
  // The first of them that succeeds has met no refusal.
  const auto refused = [&](const auto& call) {
    std::vector<Int> reports;
    for (int nth = 1;; ++nth) {
      Int info = 0;
      csr<T, Int> c(n, room);
      core::qor_test_fail_allocation(nth);
      call(c, &info);
      core::qor_test_fail_allocation(0);
      EXPECT_EQ(core::qor_test_blocks_in_use(), in_use);
      if (info == 0) return reports;
      EXPECT_EQ(c.columns[0], -5);
      reports.push_back(info);
    }
  };
  Int hint = 1;
  EXPECT_EQ(refused([&](auto& c, Int* info) {
    Tools::mcsradd_tr(&zero, &n, &n, &zero, &zero, CSR(a), &beta, CSR(b), CSR(c), &room, &block, info);
  }),
      (std::vector<Int>{-1, -1, -1}));
  EXPECT_EQ(refused([&](auto& c, Int* info) {
    Tools::mcsr_notr(&first, &n, &n, &zero, nullptr, CSR(a), CSR(b), CSR(c), &room, &zero, nullptr, info);
  }),
      (std::vector<Int>{-1}));
  EXPECT_EQ(refused([&](auto& c, Int* info) {
    Tools::multcsr_tr(&zero, &n, &n, &n, &zero, &block, CSR(a), CSR(b), CSR(c), &room, info);
  }),
      (std::vector<Int>{-1, -1, -1, -1, -1, -1}));
  EXPECT_EQ(refused([&](auto& c, Int* info) {
    Tools::multcsr_trom(&zero, &n, &n, &n, &zero, &zero, &block, CSR(a), CSR(b), CSR(c), &room, &hint, info);
  }),
      (std::vector<Int>{-1, -1, -3, -1}));
}

}  // namespace
}  // namespace qor
