// Conversions between compressed rows and other storages: what each storage must hold follows from the dense matrix.
#include <algorithm>

#include "core/test_control.h"
#include "tools.h"

namespace qor {
namespace {

using namespace test;

template<class T, class Int> struct rows_storage {
  std::vector<T> values;
  std::vector<Int> columns, positions;
  rows_storage() = default;
  // NaN and -5 mark what no conversion has written. Later checks look for them to show that an
  // array was left alone.
  rows_storage(int64_t rows, int64_t room)
      : values(room, not_a_number<T>()), columns(room, -5), positions(rows + 1, -5) {}
  bool operator==(const rows_storage& o) const {
    return columns == o.columns && positions == o.positions && same(values, o.values);
  }
  // Storages start with room to spare. This drops what lies behind the last position, so the
  // positions must be filled before; taking off positions[0] makes it work for either base.
  void cut() { values.resize(positions.back() - positions[0]), columns.resize(positions.back() - positions[0]); }
};
#define ROWS(m) (m).values.data(), (m).columns.data(), (m).positions.data()

template<class T> struct matrix {
  int64_t m, n;
  std::vector<T> at;                                             // by rows
  matrix(int64_t m, int64_t n) : m(m), n(n), at(m * n) {}
  T& operator()(int64_t r, int64_t c) { return at[r * n + c]; }
  const T& operator()(int64_t r, int64_t c) const { return at[r * n + c]; }

  matrix(inputs& in, int64_t m, int64_t n) : matrix(m, n) {        // with empty rows and a full one
    // Of 13 rows, 3 and 8 are full and 2, 6 and 10 are empty, while the others are filled at
    // random.
    for (int64_t r = 0; r < m; ++r)
      for (int64_t c = 0; c < n; ++c)
        if (r % 5 == 3 || (r % 4 != 2 && in.integer(0, 2) == 0)) (*this)(r, c) = in.next<T>();
  }
  template<class Keep> matrix part(const Keep& keep) const {
    matrix p = *this;
    for (int64_t r = 0; r < m; ++r)
      for (int64_t c = 0; c < n; ++c)
        if (!keep(r, c)) p(r, c) = T{};
    return p;
  }
  // What is not zero, rows from left to right or from right to left.
  template<class Int> rows_storage<T, Int> rows(Int base, bool backwards = false) const {
    // There is one more position than rows, and an empty row repeats the position before it. Zeros
    // never get in, so a tool that keeps them needs another expectation.
    rows_storage<T, Int> s;
    s.positions.push_back(base);
    for (int64_t r = 0; r < m; ++r) {
      for (int64_t k = 0; k < n; ++k)
        if (const int64_t c = backwards ? n - 1 - k : k; !is_zero((*this)(r, c)))
          s.values.push_back((*this)(r, c)), s.columns.push_back(c + base);
      s.positions.push_back(s.values.size() + base);
    }
    return s;
  }
  matrix transposed() const {
    matrix t(n, m);
    for (int64_t r = 0; r < m; ++r)
      for (int64_t c = 0; c < n; ++c) t(c, r) = (*this)(r, c);
    return t;
  }
};

template<class Tools> struct SparseConversions : ::testing::Test {};
TYPED_TEST_SUITE(SparseConversions, all_tools);

TYPED_TEST(SparseConversions, RowsAndColumns) {
  TOOLS_UNDER_TEST;
  using storage = rows_storage<T, Int>;
  const Int bases[] = {0, 1};
  for (const Int n : {0, 1, 13})
    for (const Int base : bases)
      for (const Int column_base : bases)
        for (const Int with_values : {0, 1}) {
          const matrix<T> a(in, n, n);
          // Entries of each row go in backwards, yet each column must come out with ascending
          // rows. That order follows from taking the rows from top to bottom, not from the order
          // within a row.
          storage rows = a.rows(base, true), columns(n, rows.values.size());
          auto want = a.transposed().rows(column_base);
          if (!with_values) std::fill(want.values.begin(), want.values.end(), not_a_number<T>());
          Int job[6] = {0, base, column_base, -1, -1, with_values}, info = -9;
          Tools::csrcsc(job, &n, ROWS(rows), ROWS(columns), &info);
          EXPECT_EQ(info, 0);
          EXPECT_TRUE(columns == want);
          job[0] = 1, job[5] = 1;
          // The way back starts from reversed columns, writes over the old rows and must give
          // ascending ones again.
          columns = a.transposed().rows(column_base, true);
          Tools::csrcsc(job, &n, ROWS(rows), ROWS(columns), &info);
          EXPECT_TRUE(rows == a.rows(base));
        }
}

TYPED_TEST(SparseConversions, Coordinates) {
  TOOLS_UNDER_TEST;
  using storage = rows_storage<T, Int>;
  const Int bases[] = {0, 1};
  const Int n = 9;
  const matrix<T> a(in, n, n);
  for (const Int base : bases)
    for (const Int other : bases) {
      storage rows = a.rows(base);
      const Int size = rows.values.size();
      std::vector<T> values(size, not_a_number<T>());
      std::vector<Int> row(size, -5), column(size, -5);
      Int nnz = -7, info = -9;
      // nnz, values, row and column are shared by all calls of convert, so each step builds on
      // what the one before has left in them.
      const auto convert = [&](Int direction, Int room, Int wanted, storage& s) {
        const Int job[] = {direction, base, other, -1, room, wanted};
        Tools::csrcoo(job, &n, ROWS(s), &nnz, values.data(), row.data(), column.data(), &info);
        return info;
      };
      // Too little room gives 1 and a request for nothing gives 2. Both leave the outputs alone.
      EXPECT_EQ(convert(0, size - 1, 3, rows), 1);
      EXPECT_EQ(convert(0, size, 0, rows), 2);
      EXPECT_TRUE(nnz == -7 && row[0] == -5);
      // As wanted grows from 1 to 3, row numbers, then columns, then values are written too. A
      // value that differs from itself is still NaN.
      EXPECT_EQ(convert(0, size, 1, rows), 0);
      EXPECT_TRUE(nnz == size && row[size - 1] != -5 && column[0] == -5);
      EXPECT_EQ(convert(0, size, 2, rows), 0);
      EXPECT_TRUE(column[0] != -5 && values[0] != values[0]);
      EXPECT_EQ(convert(0, size, 3, rows), 0);
      EXPECT_TRUE(same(values, rows.values));
      for (Int k = 0; k < size; ++k) EXPECT_EQ(column[k] - other, rows.columns[k] - base);

      // Back: in two steps while rows are in order; then from any order, with and without a sort.
      storage back(n, size);
      // Direction 2 with 1 fills the positions only. Direction 1 with 2 then puts columns and
      // values in place by them, so the order of the two calls matters.
      EXPECT_EQ(convert(2, 0, 1, back), 0);
      EXPECT_TRUE(back.positions == rows.positions && back.columns[0] == -5);
      EXPECT_EQ(convert(1, 0, 2, back), 0);
      EXPECT_TRUE(back == rows);
      // Now the last entry comes first. Direction 1 keeps the order in which the entries of a row
      // are met, so rows come out backwards, while direction 2 sorts them.
      std::reverse(values.begin(), values.end()), std::reverse(row.begin(), row.end()),
          std::reverse(column.begin(), column.end());
      convert(1, 0, 3, back);
      EXPECT_TRUE(back == a.rows(base, true));
      convert(2, 0, 3, back);
      EXPECT_TRUE(back == rows);
    }
}

TYPED_TEST(SparseConversions, DenseMatrices) {
  TOOLS_UNDER_TEST;
  using storage = rows_storage<T, Int>;
  const Int bases[] = {0, 1};
  const struct {
    Int m, n;
  } sizes[] = {{7, 7}, {5, 9}, {9, 5}, {0, 4}};
  for (const auto [m, n] : sizes)
    for (const Int by_columns : {0, 1})
      for (const Int base : bases)
        for (const Int part : {0, 1, 2}) {
          const auto inside = [&](int64_t r, int64_t c) { return part == 2 || (part == 0 ? c <= r : c >= r); };
          const matrix<T> a(in, m, n);
          const Int ld = (by_columns ? m : n) + 2;
          // The padding holds 7, which would turn up as an extra entry if it were read.
          std::vector<T> dense(ld * (by_columns ? n : m) + 1, T{7});
          const auto place = [&](int64_t r, int64_t c) { return by_columns ? r + c * ld : r * ld + c; };
          // Zeros go in with their sign turned, as negative zeros, and must still count as zeros.
          for (Int r = 0; r < m; ++r)
            for (Int c = 0; c < n; ++c) dense[place(r, c)] = is_zero(a(r, c)) ? -a(r, c) : a(r, c);
          const auto want = a.part(inside).rows(base);
          const Int size = want.values.size();
          for (Int room = -1; room <= size; ++room) {
            storage rows(m, size);
            // fits counts the leading rows that fit whole. With rows of 2 and 3 entries and room 4
            // it is 1, so info must name row 2, counted from 1. A room of -1 sets no limit.
            Int job[] = {0, by_columns, base, part, room, 1}, info = -9, fits = 0;
            while (fits < m && want.positions[fits + 1] - base <= room) ++fits;
            Tools::dnscsr(job, &m, &n, dense.data(), &ld, ROWS(rows), &info);
            if (room < 0) EXPECT_TRUE(info == 0 && rows == want);
            else EXPECT_EQ(info, fits == m ? 0 : fits + 1);
          }
          // With job[5] zero only positions are written, so the storage needs no room for entries.
          storage positions(m, 0);
          Int job[] = {0, by_columns, base, part, 0, 0}, info = -9;
          Tools::dnscsr(job, &m, &n, dense.data(), &ld, ROWS(positions), &info);
          EXPECT_TRUE(info == 0 && positions.positions == want.positions);

          // Back, over old contents: what is outside the part stays.
          std::vector<T> filled(dense.size(), T{9}), expected = filled;
          // Inside the part zeros are written as well; the rest, padding included, keeps its 9.
          for (Int r = 0; r < m; ++r)
            for (Int c = 0; c < n; ++c)
              if (inside(r, c)) expected[place(r, c)] = a(r, c);
          storage rows = want;
          job[0] = 1;
          Tools::dnscsr(job, &m, &n, filled.data(), &ld, ROWS(rows), &info);
          EXPECT_EQ(info, 0);
          EXPECT_TRUE(same(filled, expected));
          if (size == 0) continue;
          // The last entry now names a column one past the end, and info must be its row, counted
          // from 1. With positions 0, 2, 5, 5 the third row is empty, so last goes from 3 down to
          // 2.
          rows.columns.back() = n + base;
          Tools::dnscsr(job, &m, &n, filled.data(), &ld, ROWS(rows), &info);
          Int last = m;
          while (want.positions[last - 1] == want.positions[m]) --last;
          EXPECT_EQ(info, last);
        }
}

TYPED_TEST(SparseConversions, Blocks) {
  TOOLS_UNDER_TEST;
  using storage = rows_storage<T, Int>;
  const Int bases[] = {0, 1};
  for (const Int size : {1, 2, 3})
    for (const Int base : bases)
      for (const Int block_base : bases) {
        // stride leaves one unused value behind each block. 11 rows make 6 block rows at size 2
        // and 4 at size 3, the last of them incomplete.
        const Int m = 11, stride = size * size + 1, block_rows = (m - 1) / size + 1;
        const matrix<T> a(in, m, m);
        storage rows = a.rows(base), counted(0, 0), blocks(block_rows, 0);
        Int job[] = {0, base, block_base, 0, -1, -1}, info = -9;
        const auto convert = [&](Int count, storage& to) {
          Tools::csrbsr(job, &count, &size, &stride, ROWS(rows), ROWS(to), &info);
        };
        // In this mode the number of blocks comes back in positions[0], so a storage with a single
        // position is enough.
        convert(m, counted);
        Int count = 0;
        for (Int r = 0; r < block_rows; ++r)
          for (Int c = 0; c < block_rows; ++c) {
            bool stored = false;
            for (Int i = r * size; i < std::min((r + 1) * size, m); ++i)
              for (Int j = c * size; j < std::min((c + 1) * size, m); ++j) stored |= !is_zero(a(i, j));
            count += stored;
          }
        EXPECT_TRUE(info == 0 && counted.positions[0] == count);
        blocks.columns.assign(count, -5), blocks.values.assign(count * stride, not_a_number<T>());
        job[5] = 0;
        convert(m, blocks);
        EXPECT_TRUE(blocks.values[0] != blocks.values[0]);
        job[5] = 1;
        convert(m, blocks);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(blocks.positions[block_rows], count + block_base);
        // Element by element.
        matrix<T> held(block_rows * size, block_rows * size);
        for (Int r = 0; r < block_rows; ++r)
          for (Int q = blocks.positions[r] - block_base; q < blocks.positions[r + 1] - block_base; ++q)
            for (Int i = 0; i < size; ++i)
              for (Int j = 0; j < size; ++j)
                held(r * size + i, (blocks.columns[q] - block_base) * size + j) =
                    blocks.values[q * stride + (block_base ? j * size + i : i * size + j)];
        for (Int r = 0; r < held.m; ++r)
          for (Int c = 0; c < held.n; ++c) EXPECT_TRUE(same(held(r, c), r < m && c < m ? a(r, c) : T{}));
        // Back, with and without zeros.
        job[0] = 1;
        for (const Int drop : {1, 0}) {
          job[3] = drop;
          rows = storage(block_rows * size, count * size * size);
          convert(block_rows, blocks);
          rows.cut();
          EXPECT_EQ(Int(rows.values.size()), drop ? Int(a.rows(base).values.size()) : count * size * size);
          // Entries come out in the order of the blocks, so they are sorted before they are
          // compared. Positions are left out of the comparison: at size 2 there are 12 rows here
          // against 11 in a.
          Tools::sortrow(&bases[1], &m, rows.positions.data(), rows.columns.data(), rows.values.data());
          EXPECT_TRUE(!drop || (same(rows.values, a.rows(base).values) && rows.columns == a.rows(base).columns));
        }
      }
  // Columns of blocks stand in the order in which they are met.
  storage rows, blocks(1, 8);
  // Row 0 meets columns 7, 3 and 6, which lie in block columns 3, 1 and 3 again; then row 1 meets
  // column 0. Counted from 1 that makes 4, 2, 1.
  rows.values = {T{1}, T{2}, T{3}, T{4}}, rows.columns = {7, 3, 6, 0}, rows.positions = {0, 3, 4, 4, 4, 4, 4, 4, 4};
  blocks.positions.resize(5), blocks.values.resize(40);
  const Int m = 8, two = 2, none = 0, three = 3, four = 4;
  Int job[] = {0, 0, 1, 0, 0, 1}, info = -9;
  Tools::csrbsr(job, &m, &two, &four, ROWS(rows), ROWS(blocks), &info);
  EXPECT_EQ(std::vector<Int>(blocks.columns.begin(), blocks.columns.begin() + 3), (std::vector<Int>{4, 2, 1}));
  // A block size of 0 gives 1. A stride of 3, less than the 4 values of a block, gives 2.
  Tools::csrbsr(job, &m, &none, &four, ROWS(rows), ROWS(blocks), &info);
  EXPECT_EQ(info, 1);
  Tools::csrbsr(job, &m, &two, &three, ROWS(rows), ROWS(blocks), &info);
  EXPECT_EQ(info, 2);
  for (const Int* stride : {&four, &three}) {  // a lack of memory is told first
    core::qor_test_fail_allocation(1);
    Tools::csrbsr(job, &m, &two, stride, ROWS(rows), ROWS(blocks), &info);
    core::qor_test_fail_allocation(0);
    EXPECT_EQ(info, -1);
  }
}

TYPED_TEST(SparseConversions, Diagonals) {
  TOOLS_UNDER_TEST;
  using storage = rows_storage<T, Int>;
  const Int bases[] = {0, 1};
  const Int n = 7, ld = 8, untouched = -9;
  const matrix<T> a(in, n, n);
  for (const Int base : bases)
    for (const Int rest_base : bases)
      for (const Int mode : {0, 1, 10, 11}) {
        storage rows = a.rows(base);
        std::vector<T> diagonals(ld * (2 * n), not_a_number<T>());
        std::vector<Int> distances(2 * n, -99), counts(2 * n);
        distances[0] = 2, distances[1] = 0, distances[2] = -3;
        // The tens of mode let the tool choose the diagonals itself instead of taking the three
        // distances, and the units ask for the remaining entries in rest.
        Int job[] = {0, base, rest_base, -1, -1, mode}, info = untouched, count = 3;
        storage rest(n, rows.values.size());
        Tools::csrdia(job, &n, ROWS(rows), diagonals.data(), &ld, distances.data(), &count, ROWS(rest), &info);
        EXPECT_EQ(info, untouched);
        for (Int r = 0; r < n; ++r)
          for (Int c = 0; c < n; ++c) counts[c - r + n] += !is_zero(a(r, c));
        if (mode >= 10) {
          // count now tells how many diagonals hold anything, no longer the 3 passed in. The
          // fullest come first, and ties go by ascending distance.
          EXPECT_EQ(count, std::count_if(counts.begin(), counts.end(), [](Int k) { return k > 0; }));
          for (Int k = 1; k < count; ++k) {
            const Int before = distances[k - 1], here = distances[k];
            EXPECT_TRUE(
                counts[before + n] > counts[here + n] || (counts[before + n] == counts[here + n] && before < here));
          }
        } else EXPECT_EQ(count, 3);
        const auto stored = [&](int64_t r, int64_t c) {
          return std::find(distances.begin(), distances.begin() + count, c - r) != distances.begin() + count;
        };
        for (Int k = 0; k < count; ++k)
          for (Int r = 0; r < ld; ++r) {
            // A diagonal is indexed by row: at distance 2, row 5 would need column 7, so its place
            // holds zero, as does the row that ld has beyond n.
            const Int c = r + distances[k];
            EXPECT_TRUE(same(diagonals[k * ld + r], r < n && c >= 0 && c < n ? a(r, c) : T{}));
          }
        const auto off = a.part([&](int64_t r, int64_t c) { return !stored(r, c); }).rows(rest_base);
        if (mode % 10) {
          EXPECT_EQ(rest.positions, off.positions);
          EXPECT_TRUE(std::equal(off.columns.begin(), off.columns.end(), rest.columns.begin()));
          // What is left may take the place of the matrix.
          storage in_place = rows;
          // The same three distances go in again, so this call must split off the same diagonals
          // as the one before and leave the same rest.
          Int again = 3;
          if (mode == 1) {
            Tools::csrdia(
                job, &n, ROWS(in_place), diagonals.data(), &ld, distances.data(), &again, ROWS(in_place), &info);
            EXPECT_TRUE(in_place.positions == off.positions &&
                        same(in_place.values.data(), off.values.data(), off.values.size()));
          }
        } else EXPECT_EQ(rest.positions[0], -5);

        // Back: only what is stored, without zeros or with them.
        job[0] = 1, job[5] = 0;
        // Rows are built in the order of the diagonals, so ascending columns need ascending
        // distances. The diagonals are filled anew to match; places outside the matrix keep old
        // values, which must not be used.
        std::sort(distances.begin(), distances.begin() + count);
        for (Int k = 0; k < count; ++k)
          for (Int r = 0; r < n; ++r)
            if (const Int c = r + distances[k]; c >= 0 && c < n) diagonals[k * ld + r] = a(r, c);
        storage back(n, n * n);
        Tools::csrdia(job, &n, ROWS(back), diagonals.data(), &ld, distances.data(), &count, ROWS(rest), &info);
        back.cut();
        EXPECT_TRUE(back == a.part(stored).rows(base));
        job[5] = 1;
        back = storage(n, n * n);
        Tools::csrdia(job, &n, ROWS(back), diagonals.data(), &ld, distances.data(), &count, ROWS(rest), &info);
        // With zeros kept, a diagonal yields an entry for each row it crosses: distances -3, 0 and
        // 2 give 4 + 7 + 5 = 16.
        Int places = 0;
        for (Int k = 0; k < count; ++k) places += n - std::abs(distances[k]);
        EXPECT_EQ(back.positions[n] - base, places);
      }
  storage rows = a.rows(Int(0));
  Int job[] = {0, 0, 0, 0, 0, 0}, info = untouched, count = 0;
  // The calls above left info as it was on success; a failed allocation must set it to -1.
  core::qor_test_fail_allocation(1);
  Tools::csrdia(job, &n, ROWS(rows), nullptr, &ld, nullptr, &count, ROWS(rows), &info);
  core::qor_test_fail_allocation(0);
  EXPECT_EQ(info, -1);
}

TYPED_TEST(SparseConversions, Skylines) {
  TOOLS_UNDER_TEST;
  using storage = rows_storage<T, Int>;
  const Int bases[] = {0, 1};
  for (const Int n : {0, 1, 12})
    for (const Int upper : {0, 1})
      for (const Int base : bases)
        for (const Int sky_base : bases)
          for (const bool backwards : {false, true}) {
            const matrix<T> a(in, n, n);
            const auto triangle = a.part([&](int64_t r, int64_t c) { return upper ? c >= r : c <= r; });
            // A lower triangle is kept by rows and an upper one by columns, so the transpose lets
            // one loop build both.
            const auto profiles = upper ? triangle.transposed() : triangle;
            std::vector<T> want;
            std::vector<Int> positions{sky_base};
            for (Int k = 0; k < n; ++k) {
              // A profile runs from its first value that isn't zero to the diagonal, which is
              // stored even if it is zero: row 3 with 0, 5, 0, 0 keeps 5, 0, 0.
              Int first = 0;
              while (first < k && is_zero(profiles(k, first))) ++first;
              for (; first <= k; ++first) want.push_back(profiles(k, first));
              positions.push_back(want.size() + sky_base);
            }
            storage rows = a.rows(base, backwards);
            std::vector<T> sky(want.size() + 1, not_a_number<T>());
            std::vector<Int> got(n + 1, -5);
            const Int size = want.size();
            // A job[5] other than zero asks for positions alone, and info is not written then.
            Int job[] = {0, base, sky_base, upper, size, 7}, info = -9;
            const auto convert = [&] { Tools::csrsky(job, &n, ROWS(rows), sky.data(), got.data(), &info); };
            convert();
            EXPECT_TRUE(info == -9 && got == positions && sky[0] != sky[0]);
            // One place too few gives 1 and no values. Positions are still laid out, but for a
            // lower triangle they count from 1 whatever sky_base is.
            job[5] = 0, job[4] = size - 1;
            convert();
            EXPECT_TRUE(info == 1 && got[0] == (upper ? sky_base : 1) && sky[0] != sky[0]);
            EXPECT_EQ(got[n] - got[0], size);
            job[4] = size;
            convert();
            EXPECT_TRUE(info == 0 && got == positions && sky[size] != sky[size]);
            EXPECT_TRUE(same(sky.data(), want.data(), size));
            // On the way back zeros inside a profile are dropped, and info is left alone again.
            job[0] = 1, info = -9;
            rows = storage(n, n * n);
            convert();
            rows.cut();
            EXPECT_TRUE(info == -9 && rows == triangle.rows(base));
          }
}

}  // namespace
}  // namespace qor
