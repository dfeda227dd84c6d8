// The matrices that sparse kernels are measured with: short regular rows, a band, rows of very different
// length, and long rows.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

#include "numeric/complex.h"

namespace qor::bench {

// Builds square test matrices in compressed row storage whose shapes load a kernel in different
// ways. Each generator only chooses a size and lists the columns of a row, counted from 0;
// detail::sample sorts them, drops duplicates, adds the base and sets all values to 0.25. Row r
// lies between begin[r] and begin[r + 1], and end() is the same array one place on, for kernels
// that take both ends. The members are filled by position in braces, so their order matters.
template<class T, class Int> struct csr_sample {
  const char* name;
  Int rows;                                          // and columns
  std::vector<T> values;
  std::vector<Int> columns, begin;                   // begin has rows + 1 positions; all count from base
  int64_t entries() const { return int64_t(values.size()); }
  const Int* end() const { return begin.data() + 1; }
};

namespace detail {
// columns_of(r, row) appends the columns of row r, from 0.
template<class T, class Int, class Columns>
csr_sample<T, Int> sample(const char* name, int64_t rows, int base, const Columns& columns_of) {
  csr_sample<T, Int> a{name, Int(rows), {}, {}, {Int(base)}};
  for (int64_t r = 0; r < rows; ++r) {
    // All rows share one vector, so sorting and removing duplicates must start at this row's first
    // entry.
    const std::size_t first = a.columns.size();
    columns_of(r, a.columns);
    std::sort(a.columns.begin() + first, a.columns.end());
    a.columns.erase(std::unique(a.columns.begin() + first, a.columns.end()), a.columns.end());
    // The base is added last, as columns_of counts from 0: columns 3 1 3 with base 1 become 1 3
    // and then 2 4.
    for (std::size_t k = first; k < a.columns.size(); ++k) a.columns[k] += Int(base);
    a.begin.push_back(Int(a.columns.size()) + Int(base));
  }
  T value{};
  // Sets the real part only, so a complex value is 0.25 with no imaginary part.
  reinterpret_cast<real_of<T>&>(value) = real_of<T>(0.25);
  a.values.assign(a.columns.size(), value);
  return a;
}
}  // namespace detail

// About `entries` stored entries each.
template<class T, class Int> csr_sample<T, Int> grid(int64_t entries, int base = 0) {        // 5 points, square
  // 400000 entries give sqrt(80000), cut to 282, and 79524 rows. Points on the border lack
  // neighbours, so slightly fewer entries come out.
  const int64_t side = std::max<int64_t>(2, int64_t(std::sqrt(double(entries) / 5)));
  return detail::sample<T, Int>("5-point grid", side * side, base, [=](int64_t r, std::vector<Int>& row) {
    row.push_back(Int(r));
    // Without this test the first point of a line would be tied to the last point of the line
    // before.
    if (r % side > 0) row.push_back(Int(r - 1));
    if (r % side < side - 1) row.push_back(Int(r + 1));
    if (r >= side) row.push_back(Int(r - side));
    if (r + side < side * side) row.push_back(Int(r + side));
  });
}
template<class T, class Int> csr_sample<T, Int> band(int64_t entries, int base = 0) {  // 16 neighbours and itself
  const int64_t rows = std::max<int64_t>(17, entries / 17);
  return detail::sample<T, Int>("band of 17", rows, base, [=](int64_t r, std::vector<Int>& row) {
    for (int64_t c = std::max<int64_t>(0, r - 8); c <= std::min(rows - 1, r + 8); ++c) row.push_back(Int(c));
  });
}
template<class T, class Int>
csr_sample<T, Int> power_law(int64_t entries, int base = 0) {  // few rows and columns hold most
  const int64_t rows = std::max<int64_t>(64, entries / 10);
  // A fixed seed gives the same matrix on each run, so times can be compared.
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> unit(0, 1);
  return detail::sample<T, Int>("power-law graph", rows, base, [&, rows](int64_t, std::vector<Int>& row) {
    // Few draws are small, so few rows are long: 0.04 gives 20 columns, 0.81 only 5. The 1e-9
    // avoids a division by zero, and no row asks for more than a quarter of the columns.
    const int64_t size = std::min<int64_t>(rows / 4, int64_t(4 / std::sqrt(unit(random) + 1e-9)) + 1);
    for (int64_t k = 0; k < size; ++k) {
      const double u = unit(random);
      // The cube crowds columns towards 0: half of the draws fall into the first eighth. Repeats
      // are dropped later, so rows end up shorter than size.
      row.push_back(Int(double(rows) * u * u * u));
    }
  });
}
template<class T, class Int> csr_sample<T, Int> long_rows(int64_t entries, int base = 0) {  // 100 anywhere
  const int64_t rows = std::max<int64_t>(200, entries / 100);
  std::mt19937_64 random(1);
  std::uniform_int_distribution<int64_t> anywhere(0, rows - 1);
  return detail::sample<T, Int>("100 entries a row", rows, base, [&](int64_t, std::vector<Int>& row) {
    // Repeated columns are merged, so a row may have a few less than 100.
    for (int k = 0; k < 100; ++k) row.push_back(Int(anywhere(random)));
  });
}

template<class T, class Int> std::vector<csr_sample<T, Int>> all_samples(int64_t entries, int base = 0) {
  return {grid<T, Int>(entries, base), band<T, Int>(entries, base), power_law<T, Int>(entries, base),
      long_rows<T, Int>(entries, base)};
}

// The same with a diagonal that outweighs everything: solutions stay near their right-hand sides.
template<class T, class Int> csr_sample<T, Int> solvable(const csr_sample<T, Int>& a) {
  auto s = detail::sample<T, Int>(a.name, a.rows, 0, [&](int64_t r, std::vector<Int>& row) {
    // Uses begin as plain offsets, so the given matrix must count from 0. If the diagonal is there
    // already, the second one added below is dropped as a duplicate.
    row.insert(row.end(), a.columns.begin() + a.begin[r], a.columns.begin() + a.begin[r + 1]);
    row.push_back(Int(r));
  });
  for (int64_t r = 0; r < s.rows; ++r)
    for (Int k = s.begin[r]; k < s.begin[r + 1]; ++k)
      reinterpret_cast<real_of<T>&>(s.values[k]) = s.columns[k] == r ? real_of<T>(1) : real_of<T>(1e-9);
  return s;
}

}  // namespace qor::bench
