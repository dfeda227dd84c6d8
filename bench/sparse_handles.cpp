// Kernels of sparse handles beside the classic ones of the same storage, and beside loops that anybody would write.
#include "bench.h"
#include "core/sparse_slices.h"
#include "qor_sparse_dense.h"
#include "qor_sparse_slices.h"
#include "qor_sparse_solves.h"
#include "qor_sparse_vector.h"
#include "qor_spblas_csr.h"
#include "sparse_matrices.h"

using namespace qor;
using namespace qor::bench;

namespace {

// Times sparse kernels family by family: products with vectors and dense blocks, merges of partial
// results, products under a description, triangular solves, smoothing sweeps, and small dense or
// banded blocks. A template for each family builds the data, wraps the kernel and its rival in
// lambdas over the same arrays, and hands both to beside or beside_plain, which time them and
// print a row; only merges has no rival. The BENCH bodies supply the kernels for each type through
// a macro. The plain loops spell out the work that a kernel is compared with, so a change to a
// kernel's arguments may need one in its loop.
constexpr int64_t entries = 400'000;                 // in the last cache

// A real multiply-add is 2 operations. A complex product takes 4 products and 2 sums, and adding
// it 2 more sums, which makes 8.
template<class T> constexpr double flops_an_entry = is_complex<T> ? 8 : 2;
template<class T, class Ours, class Other>
void beside(const std::string& what, const char* matrix, double flops, const char* other_name, const Ours& ours,
    const Other& other) {
  // The ratio printed is the rival's time over ours, so more than 1 means that ours is faster: 2
  // ms against 3 ms gives 1.50.
  const auto [t, other_t] = side_by_side(ours, other);
  char text[80];
  std::snprintf(text, sizeof text, "%5.2f times %s", other_t / t, other_name);
  row(what, matrix, t, flops, unit::flops, peak<T>(), text);
}
template<class T, class Ours, class Plain>
void beside_plain(const std::string& what, const char* matrix, double flops, const Ours& ours, const Plain& plain) {
  row(what, matrix, side_by_side(ours, plain), flops, unit::flops, peak<T>());
}
template<class T, class Use> void each_matrix(const Use& use) {
  // With 400000 entries the grid has 282 * 282 = 79524 rows, the band 23529 and the long rows
  // 4000: about equal work on vectors of very different length.
  use(grid<T, int32_t>(entries)), use(band<T, int32_t>(entries)), use(long_rows<T, int32_t>(entries));
}

// A matrix in slices of 8 rows; places count entries.
template<class T> struct sliced {
  core::own_slices<T, int32_t> all;
  std::vector<int32_t> places;
  explicit sliced(const csr_sample<T, int32_t>& a) {
    all.form(a.rows, 8, false, [&](int64_t r, const auto& use) {
      for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k) use(a.columns[k], a.values[k]);
    });
    // starts counts in steps of 8 entries, one for each row of a slice. The loop goes one past the
    // last slice, as the kernel is also given places + 1 for the ends.
    for (int64_t s = 0; s <= (a.rows + 7) / 8; ++s) places.push_back(all.starts[s] * 8);
  }
};

template<class T, class General, class Esb, class Classic>
void products(const std::string& p, const General& general, const Esb& esb, const Classic& classic) {
  each_matrix<T>([&](const csr_sample<T, int32_t>& a) {
    const std::vector<T> x(a.rows, T{1});
    std::vector<T> y(a.rows);
    const double flops = flops_an_entry<T> * double(a.entries());
    const T one{1}, zero{};
    // The classic kernel takes everything by address and a range that starts at 1, although the
    // positions and columns in its arrays count from 0.
    const int32_t first = 1, rows = a.rows;
    const sliced<T> slices(a);
    const auto ours = [&] {
      // The zero comes before the one here, while the slice kernel below takes the one first.
      general(0, rows, 0, as_scalar(zero), as_scalar(one), y.data(), x.data(), a.values.data(), a.begin.data(),
          a.columns.data());
    };
    beside<T>("handle x vector " + p, a.name, flops, "the classic kernel", ours, [&] {
      classic(&first, &rows, &rows, &rows, &one, a.values.data(), a.columns.data(), a.begin.data(), a.end(), x.data(),
          y.data(), &zero);
    });
    beside<T>(
        "slices x vector " + p, a.name, flops, "rows",
        [&] {
          // The slices are rounded up and the remainder tells how many rows the last one has:
          // 79524 rows make 9941 slices with 4 rows in the last. For 4000 rows the remainder is 0
          // and the last of 500 slices is full.
          esb(0, (rows + 7) / 8, rows % 8, nullptr, slices.all.values.get(), slices.all.columns.get(),
              slices.places.data(), slices.places.data() + 1, x.data(), y.data(), nullptr, one, zero);
        },
        ours);
  });
}
BENCH(sparse_handle_products) {
#define PRODUCTS(p, T)                                                                          \
  products<T>(#p, qor_sparse_##p##_csr_ng_n_mv_ker_i4_ry4, qor_sparse_##p##_xESB_SpMV_8_i4_ry4, \
      qor_spblas_lp64_ry4_##p##csr0ng__c__mvout_par);
  QOR_FOR_ALL(PRODUCTS)
}

template<class T, class Kernel, class Classic>
void times_dense(const std::string& what, const Kernel& kernel, const Classic& classic, bool by_rows) {
  each_matrix<T>([&](const csr_sample<T, int32_t>& a) {
    // ld is the distance between neighbours across the layout: by rows, element (r, j) lies at r *
    // 8 + j; by columns, at r + j * rows.
    const int32_t n = 8, rows = a.rows, first = 1, ld = by_rows ? n : rows;
    const std::vector<T> b(int64_t(rows) * n, T{1});
    std::vector<T> c(b.size());
    const T one{1}, zero{};
    beside<T>(
        what, a.name, flops_an_entry<T> * double(a.entries()) * n, "the classic kernel",
        [&] {
          kernel(0, rows, n, as_scalar(one), a.values.data(), a.columns.data(), a.begin.data(), a.end(), b.data(), ld,
              c.data(), ld, as_scalar(zero), 0);
        },
        [&] {
          // The range given to the classic kernel runs over the rows in the layout by rows, but
          // over the 8 vectors in the layout by columns.
          classic(&first, by_rows ? &rows : &n, &rows, &n, &rows, &one, a.values.data(), a.columns.data(),
              a.begin.data(), a.end(), b.data(), &ld, c.data(), &ld, &zero);
        });
  });
}
BENCH(sparse_handle_dense) {
// The flag has to agree with the layout of both kernels on its line, since it sets ld and the
// classic kernel's range.
#define DENSE(p, T)                                                                   \
  times_dense<T>("handle x 8 rows " #p, qor_sparse_##p##_csr_ng_n_mm_c_ker_i4_ry4,    \
      qor_spblas_lp64_ry4_##p##csr0ng__c__mmout_par, true);                           \
  times_dense<T>("handle x 8 columns " #p, qor_sparse_##p##_csr_ng_n_mm_f_ker_i4_ry4, \
      qor_spblas_lp64_ry4_##p##csr0ng__f__mmout_par, false);
  QOR_FOR_ALL(DENSE)
}

template<class T, class Scaled, class Sums> void merges(const std::string& p, const Scaled& scaled, const Sums& sums) {
  const int32_t n = int32_t((32 << 20) / sizeof(T));
  for (const int32_t count : {2, 4, 8}) {
    const std::vector<T> partials(int64_t(count) * n, T{1});
    std::vector<T> y(n);
    // Each partial vector counts once and y twice, for its load and its store: 4 vectors of 32 MB
    // make 192 MB a run. Hence the comparison with the machine's copy rate rather than with peak
    // flops.
    const double bytes = double(sizeof(T)) * n * (count + 2);
    const auto size = std::to_string(count) + " vectors of 32 MB";
    row("merge " + p, size,
        seconds([&] { scaled(0, n, n, count, as_scalar(T{1}), as_scalar(T{1}), partials.data(), y.data()); }), bytes,
        unit::bytes, machine().copy);
    row("merge1 " + p, size, seconds([&] { sums(0, n, n, count, partials.data(), y.data()); }), bytes, unit::bytes,
        machine().copy);
  }
}
BENCH(sparse_handle_merges) {
#define MERGES(p, T) merges<T>(#p, qor_sparse_##p##_csr_mv_merge_i4_ry4, qor_sparse_##p##_csr_mv_merge1_i4_ry4);
  QOR_FOR_ALL(MERGES)
}

// y := y + A x for a symmetric matrix of which the lower triangle counts.
template<class T> __attribute__((noipa)) void plain_mirror(const csr_sample<T, int32_t>& a, const T* x, T* y) {
  // An entry below the diagonal serves twice: in row 2, column 0 it adds v * x[0] to the sum of
  // row 2 and v * x[2] to y[0]. The diagonal enters the sum only, or it would count double. y[c]
  // always belongs to an earlier row, so sum can stay apart until the row ends.
  for (int32_t r = 0; r < a.rows; ++r) {
    T sum{};
    for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k) {
      const int32_t c = a.columns[k];
      if (c > r) continue;
      sum += a.values[k] * x[c];
      if (c < r) y[c] += a.values[k] * x[r];
    }
    y[r] += sum;
  }
}
template<class T> __attribute__((noipa)) void plain_rows(const csr_sample<T, int32_t>& a, const T* x, T* y) {
  for (int32_t r = 0; r < a.rows; ++r) {
    T sum{};
    for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k) sum += a.values[k] * x[a.columns[k]];
    y[r] = sum;
  }
}
template<class T> __attribute__((noipa)) void plain_triangle(const csr_sample<T, int32_t>& a, const T* x, T* y) {
  for (int32_t r = 0; r < a.rows; ++r) {
    T sum{};
    for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k)
      if (a.columns[k] <= r) sum += a.values[k] * x[a.columns[k]];
    y[r] = sum;
  }
}
template<class T> __attribute__((noipa)) void plain_identity(const csr_sample<T, int32_t>& a, const T* x, T* y) {
  // Reads no stored entry: the diagonal is taken as ones and the rest as absent.
  for (int32_t r = 0; r < a.rows; ++r) y[r] = T{1} * x[r];
}
// Row r is scattered over y at its columns, which gives the product with the transpose. No element
// of y is final before the last row, unlike in plain_rows.
template<class T> __attribute__((noipa)) void plain_spread(const csr_sample<T, int32_t>& a, const T* x, T* y) {
  for (int32_t r = 0; r < a.rows; ++r)
    for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k) y[a.columns[k]] += a.values[k] * x[r];
}
// What programs store of a symmetric or triangular matrix.
template<class T> csr_sample<T, int32_t> lower_half(const csr_sample<T, int32_t>& a) {
  // begin starts with 0 and gains the end of each row, so it has rows + 1 positions even where
  // rows are empty. The test c <= r needs columns that count from 0.
  csr_sample<T, int32_t> half{a.name, a.rows, {}, {}, {0}};
  for (int32_t r = 0; r < a.rows; ++r) {
    for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k)
      if (a.columns[k] <= r) half.columns.push_back(a.columns[k]), half.values.push_back(a.values[k]);
    half.begin.push_back(int32_t(half.columns.size()));
  }
  return half;
}
template<class T, class Kernel> void described(const std::string& p, const Kernel& kernel) {
  each_matrix<T>([&](const csr_sample<T, int32_t>& whole) {
    const std::vector<T> x(whole.rows, T{1});
    std::vector<T> y(whole.rows);
    const auto row = [&](const char* what, const auto& a, int32_t operation, const sparse_matrix_descr& descr,
                         const auto& plain) {
      // The type 21 goes with plain_mirror, where an entry off the diagonal is used twice; the
      // diagonal is counted twice too, a small excess.
      const double flops = flops_an_entry<T> * double(a.entries()) * (descr.type == 21 ? 2 : 1);
      // The inner brackets make a std::string first, since two character pointers cannot be added.
      beside_plain<T>(
          "described " + (what + (" " + p)), a.name, flops,
          [&] {
            kernel(0, a.rows, 0, a.begin.data(), a.end(), a.columns.data(), a.values.data(), as_scalar(T{1}),
                as_scalar(T{}), x.data(), y.data(), operation, &descr);
          },
          [&] { plain(a, x.data(), y.data()); });
    };
    const auto half = lower_half(whole);
    // The operation and the description on each line must suit the plain loop that ends it, or the
    // two times would measure different work.
    row("rows", whole, 10, {20, 40, 50}, plain_rows<T>), row("spread", whole, 11, {20, 40, 50}, plain_spread<T>);
    row("triangle", half, 10, {23, 40, 50}, plain_triangle<T>), row("mirror", half, 10, {21, 40, 50}, plain_mirror<T>);
    row("unit diagonal", half, 10, {24, 40, 51}, plain_identity<T>);
  });
}
BENCH(sparse_handle_described) {
#define DESCRIBED(p, T) described<T>(#p, qor_sparse_##p##_csr_mv_def_ker_i4_ry4);
  QOR_FOR_ALL(DESCRIBED)
}

// A lower triangle with a heavy diagonal at the end of each row.
template<class T> struct triangle_of {
  std::vector<T> values;
  std::vector<int32_t> columns, begin{0}, order, diag_pos;
  explicit triangle_of(const csr_sample<T, int32_t>& a) {
    for (int32_t r = 0; r < a.rows; ++r) {
      for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k)
        if (a.columns[k] < r) columns.push_back(a.columns[k]), values.push_back(a.values[k] * real_of<T>(.01));
      // Taken before the diagonal is appended, so diag_pos[r] is its index. Row 0 has nothing to
      // its left: diag_pos[0] is 0 and begin[1] is 1.
      order.push_back(r), diag_pos.push_back(int32_t(columns.size()));
      // The other entries are 0.25 * 0.01 = 0.0025, so even 100 of them sum to 0.25 against a
      // diagonal of 4, and solutions stay tame.
      columns.push_back(r), values.push_back(T{4}), begin.push_back(int32_t(columns.size()));
    }
  }
};
// Forward substitution: row r reads x only at columns below r, which earlier rounds have finished.
// The inner loop stops at diag_pos[r], so k then points at the diagonal to divide by.
template<class T> __attribute__((noipa)) void plain_solve(const triangle_of<T>& a, const T* rhs, T* x) {
  for (std::size_t r = 0; r < a.order.size(); ++r) {
    T rest = rhs[r];
    int32_t k = a.begin[r];
    for (; k < a.diag_pos[r]; ++k) rest -= a.values[k] * x[a.columns[k]];
    x[r] = quotient(rest, a.values[k]);
  }
}
template<class T, class Row, class Scheduled>
void solves(const std::string& p, const Row& solve_row, const Scheduled& scheduled) {
  each_matrix<T>([&](const csr_sample<T, int32_t>& sample) {
    const triangle_of<T> a(sample);
    const int32_t n = sample.rows, slices = (n + 7) / 8;
    // Reciprocals of the diagonal 4 that triangle_of stores; the two have to change together.
    const std::vector<T> rhs(n, T{1}), reciprocals(n, T{.25});
    std::vector<T> x(n);
    core::own_solve<T, int32_t> built;
    built.form(n, 8, true, [&](int64_t r, const auto& use) {
      for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k) use(a.columns[k], a.values[k]);
    });
    std::vector<int32_t> widths;
    // The kernel wants the width of each slice besides its start; it is the distance to the next
    // start.
    for (int32_t s = 0; s < slices; ++s) widths.push_back(built.outer.starts[s + 1] - built.outer.starts[s]);
    const double flops = flops_an_entry<T> * double(a.values.size());
    const auto by_rows = [&] {
      // The kernel solves one row a call, so the calls must go upwards: row r needs the x of the
      // rows before it. The cost of a call for each row is part of this time.
      for (int32_t r = 0; r < n; ++r)
        solve_row(0, r, as_scalar(T{1}), a.values.data(), a.columns.data(), a.begin.data(), a.order.data(),
            a.diag_pos.data(), rhs.data(), x.data(), 0);
    };
    beside_plain<T>(
        "solve row by row " + p, sample.name, flops, by_rows, [&] { plain_solve(a, rhs.data(), x.data()); });
    beside<T>(
        "solve by slices " + p, sample.name, flops, "row by row",
        [&] {
          scheduled(8, slices, n % 8, built.outer.columns.get(), built.outer.values.get(), built.outer.starts.get(),
              widths.data(), nullptr, built.inner_starts.get(), built.inner_columns.get(), built.inner_values.get(),
              rhs.data(), x.data(), x.data(), reciprocals.data());
        },
        by_rows);
  });
}
BENCH(sparse_handle_solves) {
#define SOLVES(p, T) solves<T>(#p, qor_sparse_##p##_csr_ntl_sv_ker_i4_ry4, qor_sparse_##p##_sv_fwd_ker_n_i4_ry4);
  QOR_FOR_ALL(SOLVES)
}

// Two sweeps over rows without their diagonal.
template<class T>
__attribute__((noipa)) void plain_sweeps(const csr_sample<T, int32_t>& a, const T* diag, const T* rhs, T* x) {
  // Uses the newest x of all other rows, as Gauss-Seidel does. An entry stored in column r is
  // subtracted like the others, with the old x[r]; the divisor comes from diag alone.
  const auto solve = [&](int32_t r) {
    T rest = rhs[r];
    for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k) rest -= a.values[k] * x[a.columns[k]];
    x[r] = quotient(rest, diag[r]);
  };
  for (int32_t r = 0; r < a.rows; ++r) solve(r);
  // The test compares before it decrements, so the body sees rows - 1 down to 0.
  for (int32_t r = a.rows; r-- > 0;) solve(r);
}
// A symmetric Gauss-Seidel step with the lower triangle.
template<class T>
__attribute__((noipa)) void plain_step(const csr_sample<T, int32_t>& a, const T* rhs, T* x, T* total, T* diag) {
  const auto each = [&](int32_t r, const auto& use) {
    for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k)
      if (a.columns[k] < r) use(a.columns[k], a.values[k]);
  };
  // Clears the sums and picks the diagonal out of each row. A row without one leaves diag[r] as it
  // was, so the caller must make sure that all rows have theirs.
  for (int32_t r = 0; r < a.rows; ++r) {
    total[r] = {};
    for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k)
      if (a.columns[k] == r) diag[r] = a.values[k];
  }
  // Multiplies x by the strict upper triangle, which is not stored: the entry in row r, column c
  // acts as the one in row c, column r. It has to finish before x is overwritten below.
  for (int32_t r = 0; r < a.rows; ++r) each(r, [&](int32_t c, T v) { total[c] += v * x[r]; });
  for (int32_t r = 0; r < a.rows; ++r) x[r] = rhs[r] - total[r];
  // Solves forwards with the lower triangle and the diagonal, in place: x[c] is already new for c
  // < r.
  for (int32_t r = 0; r < a.rows; ++r) {
    each(r, [&](int32_t c, T v) { x[r] -= v * x[c]; });
    x[r] = quotient(x[r], diag[r]);
  }
  for (int32_t r = 0; r < a.rows; ++r) total[r] = {};
  // The other half of the step: now the strict lower triangle is multiplied by the new x, again in
  // full before x is replaced.
  for (int32_t r = 0; r < a.rows; ++r) each(r, [&](int32_t c, T v) { total[r] += v * x[c]; });
  for (int32_t r = 0; r < a.rows; ++r) x[r] = rhs[r] - total[r];
  // Solves backwards with the upper triangle. Once x[r] is final, its share is taken from all
  // earlier rows at once, as the rows of the upper triangle cannot be walked in this storage.
  for (int32_t r = a.rows; r-- > 0;) {
    x[r] = quotient(x[r], diag[r]);
    each(r, [&](int32_t c, T v) { x[c] -= v * x[r]; });
  }
}
template<class T, class Plain, class Compact, class Step>
void sweeps(const std::string& p, const Plain& smooth, const Compact& smooth_compact, const Step& step) {
  // Takes the matrix by value, because its entries are changed twice below.
  each_matrix<T>([&](csr_sample<T, int32_t> a) {
    for (T& v : a.values) v = v * real_of<T>(.001);
    const int32_t n = a.rows;
    const std::vector<T> rhs(n, T{1}), diag(n, T{4});
    std::vector<T> x(n), total(n), own_diag(n);
    std::vector<uint8_t> near(n), far(n);
    std::vector<int16_t> offsets;
    for (int32_t r = 0; r < n; ++r) {
      // Row lengths must fit 8 bits; the longest rows here have 100 entries. far stays all zero.
      near[r] = uint8_t(a.begin[r + 1] - a.begin[r]);
      // The compact form keeps columns as distances from the row in 16 bits.
      for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k) offsets.push_back(int16_t(a.columns[k] - r));
    }
    const double flops = 2 * flops_an_entry<T> * double(a.entries());
    const auto plain = [&] { plain_sweeps(a, diag.data(), rhs.data(), x.data()); };
    beside_plain<T>(
        "smoother " + p, a.name, flops,
        [&] {
          smooth(0, n, nullptr, diag.data(), a.values.data(), a.begin.data(), a.columns.data(), x.data(), rhs.data());
        },
        plain);
    // Below 32768 rows no distance can exceed 32767 either way, so int16_t holds them all. The
    // band with 23529 rows and the long rows with 4000 pass; the grid with 79524 does not.
    if (n < 32768)
      beside_plain<T>(
          "compact smoother " + p, a.name, flops,
          [&] {
            smooth_compact(
                n, 0, near.data(), far.data(), offsets.data(), a.values.data(), diag.data(), x.data(), rhs.data());
          },
          plain);
    // Must wait until the smoothers are measured: plain_sweeps subtracts a stored diagonal like
    // any entry, and 4 there would take a whole x[r] off each new x[r]. The Gauss-Seidel step, in
    // contrast, reads its diagonal from the matrix.
    for (int32_t r = 0; r < n; ++r)
      for (int32_t k = a.begin[r]; k < a.begin[r + 1]; ++k) a.columns[k] == r ? void(a.values[k] = T{4}) : void();
    bool diagonal_everywhere = true;
    // The search relies on sorted columns within each row. Grid and band have their diagonal by
    // construction, but long rows draw their columns at random and may lack it; plain_step would
    // then divide by the zero in own_diag.
    for (int32_t r = 0; r < n; ++r)
      diagonal_everywhere &= std::binary_search(a.columns.begin() + a.begin[r], a.columns.begin() + a.begin[r + 1], r);
    const sparse_matrix_descr lower{21, 40, 50};
    if (diagonal_everywhere)
      beside_plain<T>(
          "Gauss-Seidel step " + p, a.name, flops,
          [&] {
            step(n, 0, a.values.data(), a.begin.data(), a.end(), a.columns.data(), as_scalar(T{1}), rhs.data(),
                x.data(), &lower);
          },
          [&] { plain_step(a, rhs.data(), x.data(), total.data(), own_diag.data()); });
  });
}
BENCH(sparse_handle_sweeps) {
#define SWEEPS(p, T)                                                                                              \
  sweeps<T>(#p, qor_sparse_##p##_csr_lu_smoother_def_ker_i4_ry4, qor_sparse_##p##_csr_lu_smoother_opt_ker_i4_ry4, \
      qor_sparse_##p##_csr__g_n_symgs_def_i4_ry4);
  QOR_FOR_ALL(SWEEPS)
}

// Forward substitution by columns: a[c * N + r] is row r of column c, and each finished x[c] is
// taken from the rows below it. The diagonal of a is never read; inv_diag holds its reciprocals,
// so ones mean a unit diagonal.
template<class T, int N> __attribute__((noipa)) void plain_block(const T* a, const T* rhs, T* x, const T* inv_diag) {
  for (int r = 0; r < N; ++r) x[r] = rhs[r];
  for (int c = 0; c < N; ++c) {
    x[c] = x[c] * inv_diag[c];
    for (int r = c + 1; r < N; ++r) x[r] = x[r] - a[c * N + r] * x[c];
  }
}
template<class T>
__attribute__((noipa)) void plain_bands(
    int32_t blocks, int32_t cols, const int32_t* ptr, const int32_t* first, const T* values, const T* x, T* y) {
  for (int32_t b = 0; b < blocks; ++b) {
    T sums[8] = {};
    // A piece is 8 values along a diagonal: row r of the block reads column first[e] + r. Columns
    // outside the matrix are skipped, so a piece with first -1 gives nothing for r = 0 and reads
    // x[0] for r = 1.
    for (int32_t e = ptr[b]; e < ptr[b + 1]; ++e)
      for (int r = 0; r < 8; ++r)
        if (const int32_t c = first[e] + r; c >= 0 && c < cols) sums[r] += values[e * 8 + r] * x[c];
    for (int r = 0; r < 8; ++r) y[b * 8 + r] = sums[r];
  }
}
template<class T, class Eight, class SixtyFour, class Bands>
void blocks(const std::string& p, const Eight& eight, const SixtyFour& sixty_four, const Bands& bands) {
  const std::vector<T> a(64 * 64, T{real_of<T>(.01)}), rhs(64, T{1}), ones(64, T{1});
  std::vector<T> x(64);
  // A solve of order N has N * (N - 1) / 2 multiply-adds and N products, for real numbers N * N
  // operations: 28 * 2 + 8 = 64 for N = 8. Hence half the flops of an entry, times N * N.
  const double flop = flops_an_entry<T> / 2;
  beside_plain<T>(
      "dense block " + p, "8", flop * 64, [&] { eight(a.data(), rhs.data(), x.data(), ones.data()); },
      [&] { plain_block<T, 8>(a.data(), rhs.data(), x.data(), ones.data()); });
  beside_plain<T>(
      "dense block " + p, "64", flop * 64 * 64, [&] { sixty_four(a.data(), rhs.data(), x.data(), ones.data()); },
      [&] { plain_block<T, 64>(a.data(), rhs.data(), x.data(), ones.data()); });
  // pieces must equal the number of offsets listed below, since the flops are counted from it.
  constexpr int32_t n = 4096, pieces = 5;
  std::vector<int32_t> ptr{0}, first;
  for (int32_t b = 0; b < n / 8; ++b) {
    // Offsets of -64 and 64 put whole pieces outside the matrix in the first and last 8 blocks,
    // and -1 and 1 cut off a single element, so the kernel meets both kinds of edge.
    for (const int32_t offset : {-64, -1, 0, 1, 64}) first.push_back(b * 8 + offset);
    ptr.push_back(int32_t(first.size()));
  }
  const std::vector<T> values(first.size() * 8, T{1}), in(n, T{1});
  std::vector<T> y(n);
  beside_plain<T>(
      "bands " + p, "5 of 4096", flops_an_entry<T> * n * pieces,
      [&] {
        bands(
            n / 8, 0, n, ptr.data(), first.data(), values.data(), as_scalar(T{1}), as_scalar(T{}), in.data(), y.data());
      },
      [&] { plain_bands(n / 8, n, ptr.data(), first.data(), values.data(), in.data(), y.data()); });
}
BENCH(sparse_handle_blocks) {
#define BLOCKS(p, T)                                                                            \
  blocks<T>(#p, qor_sparse_##p##_dense_l_sv8x8_i4_ry4, qor_sparse_##p##_dense_l_sv64x64_i4_ry4, \
      qor_sparse_##p##_dia_mv_ker_i4_ry4);
  QOR_FOR_ALL(BLOCKS)
}

}  // namespace
