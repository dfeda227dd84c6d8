// Sums, products and conversions of sparse matrices beside what one would write first: markers for a product, dense
// blocks of rows for a transposed one, lists of entries for a transposed sum.
#include "bench.h"

#include <cstdio>
#include <random>

#include "qor_spblas_tools.h"

using namespace qor;

namespace {

// A square matrix in compressed rows with one-based indices: ia holds n + 1 positions, starts at
// 1, and row r spans ia[r - 1] to ia[r] - 1.
struct matrix {
  int64_t n;
  std::vector<double> a;
  std::vector<int64_t> ja, ia{1};

  template<class Row> matrix(int64_t n, Row row) : n(n) {
    for (int64_t r = 1; r <= n; ++r) {
      row(r, [&](int64_t c) {
        // Columns outside 1 to n are dropped, so that a generator need not care about the edges:
        // row 1 of the grid keeps 1, 2 and 101 out of five. Entries stay in the order given, and
        // both loops with cursors rely on that being ascending.
        if (c >= 1 && c <= n) ja.push_back(c), a.push_back(1. / double(r + c));
      });
      ia.push_back(int64_t(a.size()) + 1);
    }
  }
};

const struct {
  const char* name;
  matrix m;
} inputs[] = {{"grid", {10000,
                           [](int64_t r, const auto& add) {
                             for (const int64_t d : {-100, -1, 0, 1, 100}) add(r + d);
                           }}},
    {"scattered", {5000, [random = std::mt19937(1)](int64_t, const auto& add) mutable {
                     std::vector<int64_t> columns(20);
                     for (int64_t& c : columns) c = random() % 5000 + 1;
                     std::sort(columns.begin(), columns.end());
                     for (const int64_t c : columns) add(c);
                   }}}};

std::string times(double theirs, double ours, const char* what) {
  char text[80];
  std::snprintf(text, sizeof text, "%5.2f times %s", theirs / ours, what);
  return text;
}

struct result {
  std::vector<double> c;
  std::vector<int64_t> jc, ic;
  explicit result(const matrix& m, int64_t room) : c(room), jc(room), ic(m.n + 1) {}
};

void plain_product(const matrix& a, const matrix& b, result& c) {
  // Where each column was last written. A place before begin belongs to an earlier row, so the
  // markers need no clearing between rows, and -1 suits the first.
  std::vector<int64_t> place(b.n, -1);
  int64_t next = 0;
  for (int64_t r = 0; r < a.n; ++r) {
    const int64_t begin = next;
    for (int64_t p = a.ia[r] - 1; p < a.ia[r + 1] - 1; ++p)
      for (int64_t q = b.ia[a.ja[p] - 1] - 1; q < b.ia[a.ja[p]] - 1; ++q) {
        const int64_t column = b.ja[q] - 1;
        // A column's first product opens a new entry, and later ones add to it. Columns therefore
        // come out in the order of first meeting, not sorted.
        if (place[column] < begin) c.jc[next] = column + 1, c.c[next] = a.a[p] * b.a[q], place[column] = next++;
        else c.c[place[column]] += a.a[p] * b.a[q];
      }
    c.ic[r + 1] = next + 1;
  }
}

void plain_transposed_product(const matrix& a, const matrix& b, result& c) {
  constexpr int64_t block = 64;
  std::vector<double> dense(block * b.n);
  // Each row of a goes on where the previous block stopped, so every entry is visited once in all;
  // this needs ascending columns.
  std::vector<int64_t> cursor(a.ia.begin(), a.ia.end() - 1);
  int64_t next = 0;
  for (int64_t first = 1; first <= a.n; first += block) {
    const int64_t last = std::min(first + block - 1, a.n);
    std::fill(dense.begin(), dense.end(), 0.);
    for (int64_t r = 0; r < a.n; ++r)
      for (; cursor[r] < a.ia[r + 1] && a.ja[cursor[r] - 1] <= last; ++cursor[r])
        for (int64_t q = b.ia[r] - 1; q < b.ia[r + 1] - 1; ++q)
          dense[(b.ja[q] - 1) * block + a.ja[cursor[r] - 1] - first] += a.a[cursor[r] - 1] * b.a[q];
    for (int64_t r = first; r <= last; ++r) {
      // Scans all columns, which gives sorted output; sums that cancel to exactly zero are left
      // out.
      for (int64_t j = 0; j < b.n; ++j)
        if (const double v = dense[j * block + r - first]; v != 0) c.jc[next] = j + 1, c.c[next++] = v;
      c.ic[r] = next + 1;
    }
  }
}

// Rows of B' gathered `block` at a time.
void plain_transposed_sum(const matrix& a, const matrix& b, double beta, result& c) {
  constexpr int64_t block = 1000;
  // column is the row of B, which is the column in B', counted from one; position counts from
  // zero.
  struct entry {
    int64_t column, position;
  };
  std::vector<int64_t> cursor(b.ia.begin(), b.ia.end() - 1);
  std::vector<std::vector<entry>> lists(block);
  int64_t next = 0;
  for (int64_t first = 1; first <= a.n; first += block) {
    const int64_t last = std::min(first + block - 1, a.n);
    for (auto& list : lists) list.clear();
    // Rows are taken in ascending order, so each list ends up sorted by column, as the merge below
    // requires.
    for (int64_t r = 0; r < b.n; ++r)
      for (; cursor[r] < b.ia[r + 1] && b.ja[cursor[r] - 1] <= last; ++cursor[r])
        lists[b.ja[cursor[r] - 1] - first].push_back({r + 1, cursor[r] - 1});
    for (int64_t r = first; r <= last; ++r) {
      int64_t p = a.ia[r - 1] - 1;
      const int64_t end = a.ia[r] - 1;
      for (const entry& e : lists[r - first]) {
        while (p < end && a.ja[p] < e.column) c.jc[next] = a.ja[p], c.c[next++] = a.a[p++];
        double v = beta * b.a[e.position];
        // A column that both have becomes one entry; entries of A before it were copied by the
        // loop above.
        if (p < end && a.ja[p] == e.column) v += a.a[p++];
        c.jc[next] = e.column, c.c[next++] = v;
      }
      while (p < end) c.jc[next] = a.ja[p], c.c[next++] = a.a[p++];
      c.ic[r] = next + 1;
    }
  }
}

void plain_columns(const matrix& a, result& c) {
  std::vector<int64_t> next(a.n + 1);
  for (const int64_t column : a.ja) ++next[column];
  // Column k, counted from one, was tallied in next[k], so the running sum leaves in next[k] the
  // start of the column after it: columns 1, 3, 3 of n = 3 tally to 0 1 0 2 and sum to 0 1 1 3,
  // where column 3 starts at 1.
  for (int64_t k = 0; k < a.n; ++k) next[k + 1] += next[k];
  // Has to be copied now, as the loop below moves each start along while it places the entries.
  for (int64_t k = 0; k <= a.n; ++k) c.ic[k] = next[k] + 1;
  for (int64_t r = 0; r < a.n; ++r)
    for (int64_t p = a.ia[r] - 1; p < a.ia[r + 1] - 1; ++p) {
      const int64_t at = next[a.ja[p] - 1]++;
      c.jc[at] = r + 1, c.c[at] = a.a[p];
    }
}

}  // namespace

#define CSR(m) m.a.data(), m.ja.data(), m.ia.data()
#define FORMED(r) r.c.data(), r.jc.data(), r.ic.data()

BENCH(spblas_tools) {
  const int64_t one = 1, zero = 0, block = 64;
  const double beta = 2;
  const auto& limits = bench::machine();
  for (const int64_t n : {1000, 1000000}) {
    const int64_t parts = 5;
    std::vector<double> partials(n * (parts - 1), 1), y(n);
    const auto [ours, plain] =
        bench::side_by_side([&] { qor_spblas_ry4_dsplit_par(&one, &n, &parts, &n, partials.data(), y.data()); },
            [&] {
              for (int64_t p = 0; p < parts - 1; ++p)
                for (int64_t i = 0; i < n; ++i) y[i] += partials[p * n + i];
            });
    // Four arrays read, y read and y written make parts + 1 = 6 times 8 bytes for each element.
    bench::row("add up 4 threads", std::to_string(n), ours, 8. * double(n * (parts + 1)), bench::unit::bytes,
        n > 10000 ? limits.read : limits.load, times(plain, ours, "a plain loop"));
  }
  for (const auto& [name, input] : inputs) {
    matrix m = input;
    int64_t pairs = 0, info = 0;
    // The multiplications in A A: each entry meets the whole row of A that its column names. In
    // the scattered matrix that is 5000 * 20 * 20 = 2000000.
    for (const int64_t column : m.ja) pairs += m.ia[column] - m.ia[column - 1];
    const int64_t room = pairs * 2, n = m.n, entries = m.a.size();
    result c(m, room);
    const std::string size = std::string(name) + ", " + std::to_string(entries / n) + " a row";

    const auto [product, plain] = bench::side_by_side(
        [&] {
          qor_spblas_ry4_dmcsr_notr(
              &one, &n, &n, &zero, nullptr, CSR(m), CSR(m), FORMED(c), &room, &zero, nullptr, &info);
        },
        [&] { plain_product(m, m, c); });
    bench::row("sparse A B", size, product, 2. * double(pairs), bench::unit::flops, limits.flops_double,
        times(plain, product, "markers"));

    const auto [transposed, dense] = bench::side_by_side(
        [&] { qor_spblas_ry4_dmultcsr_tr(&zero, &n, &n, &n, &zero, &block, CSR(m), CSR(m), FORMED(c), &room, &info); },
        [&] { plain_transposed_product(m, m, c); });
    bench::row("sparse A' B", size, transposed, 2. * double(pairs), bench::unit::flops, limits.flops_double,
        times(dense, transposed, "dense blocks"));

    // A value and an index of 8 bytes each. The sum reads two matrices and writes up to two
    // matrices' worth, hence 4 times this; the conversion reads one and writes one.
    const double moved = 16. * double(entries);
    const auto [sum, lists] = bench::side_by_side(
        [&] {
          qor_spblas_ry4_dmcsradd_tr(
              &zero, &n, &n, &zero, &zero, CSR(m), &beta, CSR(m), FORMED(c), &room, &block, &info);
        },
        [&] { plain_transposed_sum(m, m, beta, c); });
    bench::row("sparse A + B'", size, sum, 4 * moved, bench::unit::bytes, limits.copy, times(lists, sum, "lists"));

    const int64_t job[] = {0, 1, 1, 0, 0, 1};
    const auto [columns, sorted] = bench::side_by_side(
        [&] { qor_spblas_ry4_qor_dcsrcsc(job, &n, CSR(m), FORMED(c), &info); }, [&] { plain_columns(m, c); });
    bench::row("rows to columns", size, columns, 2 * moved, bench::unit::bytes, limits.copy,
        times(sorted, columns, "a plain loop"));
  }
}
