// Products with matrices of blocks behind handles, beside plain loops.
#include <cstdio>

#include "bench.h"
#include "qor_sparse_bsr_dense.h"
#include "qor_sparse_bsr_described.h"
#include "qor_sparse_bsr_vector.h"

using namespace qor;
using namespace qor::bench;

namespace {

// A band of seven blocks a row.
template<class T> struct band_of_blocks {
  // Positions in begin and the entries of columns are counted from base, while blocks in values
  // are counted from zero, so a reader takes base off a position before it looks up a block.
  int64_t rows, size, base;
  std::vector<T> values;
  std::vector<int64_t> columns, begin;

  // The band has about as many stored values as elements asks for: 16384 elements in blocks of 4
  // make 16384 / (7 * 16) = 146 rows. The floor of 8 rows keeps a full row of seven blocks in the
  // middle even when the blocks are large.
  band_of_blocks(int64_t elements, int64_t size, int64_t base)
      : rows(std::max<int64_t>(elements / (7 * size * size), 8)), size(size), base(base), begin{base} {
    // The band is clipped at the edges, so row 0 holds four blocks and row 3 is the first with
    // seven. Columns ascend within a row.
    for (int64_t i = 0; i < rows; ++i) {
      for (int64_t j = std::max<int64_t>(0, i - 3); j <= std::min(rows - 1, i + 3); ++j) columns.push_back(j + base);
      begin.push_back(int64_t(columns.size()) + base);
    }
    // Writing through the real type sets just the real part, so one line serves real and complex
    // T, and the imaginary part stays zero. As all values are equal, blocks read by rows and by
    // columns give the same product.
    T value{};
    reinterpret_cast<real_of<T>&>(value) = real_of<T>(.01);
    values.assign(columns.size() * size * size, value);
  }
  // Counts the values and the column indices, but neither begin nor the vectors.
  double bytes() const { return double(values.size() * sizeof(T) + columns.size() * sizeof(int64_t)); }
};

// The fold over the comma runs the body for one size after another, from left to right. The size
// arrives as a template argument, so the plain loops in the body get it as a constant.
template<int... Sizes, class Body> void each_size(const Body& body) { (body.template operator()<Sizes>(), ...); }

// The loops of a program that knows the size of its blocks: each is read once, sums stay in local variables.
enum class plain { product, triangle, mirror, transposed };
// The attribute keeps the compiler from using what it knows of the caller, so the loop is compiled
// as a routine of its own, like the kernel beside it.
template<plain K, int N, bool ByColumns, class T>
__attribute__((noipa)) void plain_product(const band_of_blocks<T>& a, const T* x, T* y) {
  // Half means that blocks above the diagonal are passed over. Adds means that a block also
  // scatters into the rows of y that belong to its column, so y has to be added to; the other two
  // kinds overwrite it.
  constexpr bool half = K == plain::triangle || K == plain::mirror, adds = K == plain::mirror || K == plain::transposed;
  for (int64_t i = 0; i < a.rows; ++i) {
    const T* const own = x + i * N;
    T sums[N] = {};
    for (int64_t p = a.begin[i] - a.base; p < a.begin[i + 1] - a.base; ++p) {
      const int64_t column = a.columns[p] - a.base;
      if (half && column > i) continue;
      const T* const block = &a.values[p * N * N];
      // Entry (1, 2) of a block of 3 lies at 2 * 3 + 1 = 7 by columns and at 1 * 3 + 2 = 5 by
      // rows.
      const auto entry = [&](int r, int k) { return block[ByColumns ? k * N + r : r * N + k]; };
      // Of a diagonal block just the lower half is read. For the mirror, an entry below the
      // diagonal works a second time with r and k exchanged; k < r keeps the diagonal itself from
      // counting twice.
      if (half && column == i) {
        for (int r = 0; r < N; ++r)
          for (int k = 0; k <= r; ++k) {
            sums[r] = sums[r] + entry(r, k) * own[k];
            if (adds && k < r) sums[k] = sums[k] + entry(r, k) * own[r];
          }
        continue;
      }
      // The rows of y for this column are held in a local copy while the block is worked on and go
      // back before the next block, which may belong to another part of y.
      T other[N];
      if (adds) std::copy_n(y + column * N, N, other);
      for (int r = 0; r < N; ++r)
        for (int k = 0; k < N; ++k) {
          // A transposed product leaves sums at zero outright, as its results all go through
          // other.
          if (K != plain::transposed) sums[r] = sums[r] + entry(r, k) * x[column * N + k];
          if (adds) other[k] = other[k] + entry(r, k) * own[r];
        }
      if (adds) std::copy_n(other, N, y + column * N);
    }
    // This comes after the last block of the row, because a transposed diagonal block has by then
    // written its own share to these same entries of y.
    for (int r = 0; r < N; ++r) y[i * N + r] = adds ? y[i * N + r] + sums[r] : sums[r];
  }
}
// C = A B for n columns, which lie by rows.
template<int N, class T>
__attribute__((noipa)) void plain_product(const band_of_blocks<T>& a, int64_t n, const T* b, T* c) {
  // Positions and columns are used as they stand, so the band must have base 0, and its blocks
  // must lie by rows.
  for (int64_t i = 0; i < a.rows; ++i)
    for (int r = 0; r < N; ++r) {
      // One row of C gathers here, which limits n to 16.
      T sums[16] = {};
      for (int64_t p = a.begin[i]; p < a.begin[i + 1]; ++p)
        for (int k = 0; k < N; ++k) {
          // Points at the row of B that this entry multiplies; its n values are adjacent, so the
          // innermost loop runs along memory.
          const T entry = a.values[(p * N + r) * N + k], *const from = b + (a.columns[p] * N + k) * n;
          for (int64_t j = 0; j < n; ++j) sums[j] = sums[j] + entry * from[j];
        }
      std::copy_n(sums, n, c + (i * N + r) * n);
    }
}

// Blocks by rows are paired with base 0 and blocks by columns with base 1, as the flag also serves
// as the base.
template<bool ByColumns, class T, class Kernel> void times_vector(const std::string& p, const Kernel& kernel) {
  for (const int64_t elements : {int64_t(1) << 14, int64_t(1) << 24})
    each_size<2, 3, 4, 5, 6, 8, 16>([&]<int N>() {
      // Elements are counted in units of four bytes, so types of different width get about the
      // same memory: 1 << 14 gives 64 KiB of values, as 16384 floats or 8192 doubles, unless the
      // floor on the rows makes it more.
      const band_of_blocks<T> a(elements / int64_t(sizeof(T) / 4), N, ByColumns);
      const std::vector<T> x(a.rows * N, T{1});
      std::vector<T> y = x;
      const auto t = side_by_side(
          [&] {
            kernel(
                0, a.rows, N, a.base, T{}, T{1}, y.data(), x.data(), a.values.data(), a.begin.data(), a.columns.data());
          },
          [&] { plain_product<plain::product, N, ByColumns>(a, x.data(), y.data()); },
          [&] {
            // The third contender just loads the arrays that bytes() counts, which gives a floor
            // for the time of a product that is bound by memory.
            load_all(a.values.data(), int64_t(a.values.size() * sizeof(T)));
            load_all(a.columns.data(), int64_t(a.columns.size() * sizeof(int64_t)));
          });
      char text[100];
      // If the loads take 3 ms and the kernel 4 ms, the text says 75 %.
      std::snprintf(text, sizeof text, "%3.0f %% of a bare loop of loads", 100 * t[2] / t[0]);
      row(p + " blocks" + (ByColumns ? " by columns" : " by rows") + " times vector",
          std::to_string(N) + (elements < 1 << 20 ? ", in cache" : ", memory"), {t[0], t[1]}, a.bytes(), unit::bytes,
          machine().read, text);
    });
}

// Each call adds x - D x to z. With ones everywhere and blocks of 2, every entry of z changes by 1
// - 2 = -1.
template<class T, class Kernel> void residual(const std::string& p, const Kernel& kernel) {
  for (const int64_t size : {2, 3, 4, 5, 7, 8, 9, 16}) {
    // Holds the stored values near 16384 whatever the size: 1820 rows for blocks of 3, 64 for
    // blocks of 16.
    const int64_t rows = (1 << 14) / (size * size);
    const std::vector<T> diag(rows * size * size, T{1}), x(rows * size, T{1});
    std::vector<T> z = x;
    row(p + " residual of diagonal blocks", std::to_string(size),
        side_by_side([&] { kernel(0, rows, size, diag.data(), x.data(), x.data(), z.data()); },
            [&] {
              for (int64_t i = 0; i < rows; ++i)
                for (int64_t r = 0; r < size; ++r) {
                  T rest = x[i * size + r];
                  for (int64_t k = 0; k < size; ++k) rest = rest - diag[(i * size + r) * size + k] * x[i * size + k];
                  z[i * size + r] = z[i * size + r] + rest;
                }
            }),
        (is_complex<T> ? 8. : 2.) * double(diag.size()), unit::flops, peak<T>());
  }
}

// The descriptor chooses what the kernel does with one and the same full band, and the matching
// kind of plain loop makes the same choice at compile time.
template<bool ByColumns, class T, class Kernel> void described(const std::string& p, const Kernel& kernel) {
  each_size<2, 3, 4, 5, 8, 16>([&]<int N>() {
    const band_of_blocks<T> a(1 << 14, N, ByColumns);
    const std::vector<T> x(a.rows * N, T{1});
    std::vector<T> y = x;
    // The descriptor is taken by value, so the address handed to the kernel stays good for the
    // whole measurement.
    const auto measure = [&]<plain K>(const char* what, sparse_matrix_descr descr, int32_t operation = sparse_plain) {
      const auto t = side_by_side(
          [&] {
            kernel(0, a.rows, a.base, a.begin.data(), a.begin.data() + 1, a.columns.data(), a.values.data(),
                as_scalar(T{1}), as_scalar(T{}), x.data(), y.data(), operation, &descr, ByColumns, N);
          },
          [&] { plain_product<K, N, ByColumns>(a, x.data(), y.data()); });
      // A triangle uses about half of the stored values. The symmetric product also reads half,
      // but uses the entries off the diagonal twice, so it counts in full.
      row(p + (ByColumns ? " blocks by columns, " : " blocks by rows, ") + what, std::to_string(N), t,
          (is_complex<T> ? 8. : 2.) * double(a.values.size()) * (K == plain::triangle ? .5 : 1), unit::flops,
          peak<T>());
    };
    measure.template operator()<plain::product>("general", {sparse_general, sparse_full, sparse_non_unit});
    measure.template operator()<plain::transposed>(
        "transposed", {sparse_general, sparse_full, sparse_non_unit}, sparse_transposed);
    measure.template operator()<plain::triangle>("triangle", {sparse_triangular, sparse_lower, sparse_non_unit});
    measure.template operator()<plain::mirror>("symmetric", {sparse_symmetric, sparse_lower, sparse_non_unit});
  });
}

// One flag sets the layout of the blocks, the layout of the dense matrices and the base.
template<bool ByColumns, class T, class Times> void times_dense(const std::string& p, const Times& times) {
  each_size<2, 3, 4, 5, 8, 16>([&]<int N>() {
    const band_of_blocks<T> a(1 << 14, N, ByColumns);
    const int64_t rows = a.rows * N;
    for (const int64_t n : {3, 16}) {
      const std::vector<T> b(rows * n, T{1});
      std::vector<T> c = b;
      // The distance between columns is the full height when they are stored whole, and between
      // rows it is the number of columns.
      const int64_t ld = ByColumns ? rows : n;
      const auto t = side_by_side(
          [&] {
            times(0, a.rows, 0, n, N, ByColumns, a.begin.data(), a.columns.data(), a.values.data(), T{1}, ByColumns,
                b.data(), ld, T{}, c.data(), ld, a.base);
          },
          [&] {
            // Dense columns are adjacent in memory, so they go one by one through the vector loop.
            // In the other branch the template argument is an integer, which selects the overload
            // for dense rows.
            if constexpr (ByColumns)
              for (int64_t j = 0; j < n; ++j)
                plain_product<plain::product, N, true>(a, b.data() + j * rows, c.data() + j * rows);
            else plain_product<N>(a, n, b.data(), c.data());
          });
      row(p + " blocks" + (ByColumns ? " by columns" : " by rows") + " times " + std::to_string(n) + " columns",
          std::to_string(N), t, (is_complex<T> ? 8. : 2.) * double(a.values.size() * n), unit::flops, peak<T>());
    }
  });
}

// Seven blocks times their rows.
template<class T, class Into> void into_dense(const std::string& p, const Into& into) {
  each_size<2, 3, 4, 5, 8, 16>([&]<int N>() {
    const band_of_blocks<T> a(1 << 14, N, 0);
    // The middle row lies at least three rows from either edge: with 8 rows it is row 4, with
    // columns 1 to 7. So seven blocks can be taken from first on.
    const int64_t rows = a.rows * N, first = a.begin[a.rows / 2];
    // One row of blocks of the result, stored densely by rows: N rows of a.rows * N values. Both
    // contenders add to it.
    std::vector<T> c(N * rows);
    const auto t = side_by_side(
        [&] {
          into(7, a.columns.data() + first, a.values.data() + first * N * N, 0, 0, a.values.data(), a.begin.data(),
              a.begin.data() + 1, a.columns.data(), c.data(), T{}, T{1}, 0, 0, N, rows);
        },
        [&] {
          for (int64_t p = first; p < first + 7; ++p)
            for (int64_t q = a.begin[a.columns[p]]; q < a.begin[a.columns[p] + 1]; ++q)
              for (int r = 0; r < N; ++r)
                for (int s = 0; s < N; ++s) {
                  T sum{};
                  for (int k = 0; k < N; ++k) sum = sum + a.values[(p * N + r) * N + k] * a.values[(q * N + k) * N + s];
                  T& to = c[r * rows + a.columns[q] * N + s];
                  to = to + sum;
                }
        });
    // Away from the edges seven blocks each meet a row of seven, which makes 49 products of blocks
    // with N * N * N multiplications each.
    row(p + " blocks into dense", std::to_string(N), t, (is_complex<T> ? 8. : 2.) * 49 * N * N * N, unit::flops,
        peak<T>());
  });
}

}  // namespace

// The letter p is pasted into the kernel's name and also printed as the label. The two layouts
// have separate kernels here.
#define EACH(p, T)                                                     \
  times_vector<false, T>(#p, qor_sparse_##p##_bsr0ng_n_mv_ker_i8_ry4); \
  times_vector<true, T>(#p, qor_sparse_##p##_bsr1ng_n_mv_ker_i8_ry4);
BENCH(sparse_block_handles) { QOR_FOR_ALL(EACH) }
#undef EACH
// One kernel serves both layouts, as it is told the layout at run time.
#define EACH(p, T)                                                 \
  described<false, T>(#p, qor_sparse_##p##_bsr_mv_def_ker_i8_ry4); \
  described<true, T>(#p, qor_sparse_##p##_bsr_mv_def_ker_i8_ry4);
BENCH(described_blocks) { QOR_FOR_ALL(EACH) }
#undef EACH
#define EACH(p, T) residual<T>(#p, qor_sparse_##p##_block_diag_mv_ker_i8_ry4);
BENCH(block_residuals) { QOR_FOR_ALL(EACH) }
#undef EACH
#define EACH(p, T)                                                     \
  times_dense<false, T>(#p, qor_sparse_##p##_bsr_ng_n_mm_rows_i8_ry4); \
  times_dense<true, T>(#p, qor_sparse_##p##_bsr_ng_n_mm_rows_i8_ry4);  \
  into_dense<T>(#p, qor_sparse_##p##_bsr_ng_n_spmmd_c_ker_i8_ry4);
BENCH(blocks_with_dense) { QOR_FOR_ALL(EACH) }
