// Products of sparse matrices beside the loops that anybody would write.
#include <numeric>

#include "bench.h"
#include "numeric/sparse_rows.h"
#include "numeric/work_array.h"
#include "qor_spblas_csr.h"
#include "sparse_matrices.h"

using namespace qor;
using namespace qor::bench;

namespace {

// Entries. The few thousand rows of the first size are remembered branch by branch, which no large matrix is.
constexpr int64_t in_cache = 20'000, in_last_cache = 400'000, from_memory = 12'000'000;

template<class T> constexpr T one{real_of<T>(1)};
// A real entry costs a multiply and an add; a complex one 4 multiplies and 4 adds.
template<class T> constexpr double flops_an_entry = is_complex<T> ? 8 : 2;
std::string times(double plain, double ours, const char* what = "a plain loop") {
  char text[80];
  std::snprintf(text, sizeof text, "%5.2f times %s", plain / ours, what);
  return text;
}

// Knows the two cached sizes only and calls whatever is not in_cache the last cache, so
// vector_rows has to deal with from_memory before it gets here.
const char* where(int64_t entries) { return entries == in_cache ? ", in cache" : ", in the last cache"; }

// y = beta y + alpha A x
template<class T, class Int>
__attribute__((noipa)) void plain_vector(const csr_sample<T, Int>& a, T alpha, const T* x, T beta, T* y) {
  for (Int r = 0; r < a.rows; ++r) {
    T sum{};
    for (Int k = a.begin[r]; k < a.begin[r + 1]; ++k) sum += a.values[k] * x[a.columns[k]];
    // With beta zero the old y is not read, so NaN or infinity left in it cannot reach the result.
    // The other products below keep the same rule.
    y[r] = is_zero(beta) ? alpha * sum : beta * y[r] + alpha * sum;
  }
}
// y = alpha A' x
template<class T, class Int>
__attribute__((noipa)) void plain_transposed(const csr_sample<T, Int>& a, T alpha, const T* x, T beta, T* y) {
  // Row r adds to y at any column, so the whole of y has to be scaled before the first row is
  // scattered.
  for (Int r = 0; r < a.rows; ++r) y[r] = is_zero(beta) ? T{} : beta * y[r];
  for (Int r = 0; r < a.rows; ++r) {
    const T t = alpha * x[r];
    for (Int k = a.begin[r]; k < a.begin[r + 1]; ++k) y[a.columns[k]] += a.values[k] * t;
  }
}
// the same with L + L' + D
template<class T, class Int>
__attribute__((noipa)) void plain_symmetric(const csr_sample<T, Int>& a, T alpha, const T* x, T beta, T* y) {
  for (Int r = 0; r < a.rows; ++r) y[r] = is_zero(beta) ? T{} : beta * y[r];
  for (Int r = 0; r < a.rows; ++r) {
    const T t = alpha * x[r];
    T sum{};
    for (Int k = a.begin[r]; k < a.begin[r + 1]; ++k) {
      // Only the lower triangle counts, whatever else is stored. An entry left of the diagonal
      // serves twice, once in the sum of its own row and once, mirrored, in y[c]; the diagonal
      // passes the first test but not the second and is added once.
      const Int c = a.columns[k];
      if (c > r) continue;
      sum += a.values[k] * x[c];
      if (c < r) y[c] += a.values[k] * t;
    }
    y[r] += alpha * sum;
  }
}
// The lower triangle with its diagonal. Entries right of it are tested and skipped one by one, so
// columns need no order within a row.
template<class T, class Int>
__attribute__((noipa)) void plain_triangle(const csr_sample<T, Int>& a, T alpha, const T* x, T beta, T* y) {
  for (Int r = 0; r < a.rows; ++r) {
    T sum{};
    for (Int k = a.begin[r]; k < a.begin[r + 1]; ++k)
      if (a.columns[k] <= r) sum += a.values[k] * x[a.columns[k]];
    y[r] = is_zero(beta) ? alpha * sum : beta * y[r] + alpha * sum;
  }
}
// The least that any product has to wait for: columns, and the elements of x that they name.
template<class T, class Int> __attribute__((noipa)) double only_gathers(const csr_sample<T, Int>& a, const T* x) {
  // Eight separate sums let the loads overlap instead of waiting for one chain of additions. Up to
  // 7 entries at the end are left out, and the total is returned so that the caller can keep it
  // alive.
  real_of<T> sums[8] = {};
  for (int64_t k = 0; k + 8 <= a.entries(); k += 8)
    for (int i = 0; i < 8; ++i) sums[i] += real(x[a.columns[k + i]]);
  return std::accumulate(sums, sums + 8, 0.);
}
// The least that any product with 8 columns does: it fetches each entry and its row of B, multiplies and adds, in 8
// sums that keep both units busy. Complex rows of B hold their real parts first, so that no part has to move.
template<class T, class Int> __attribute__((noipa)) void only_products(const csr_sample<T, Int>& a, const T* b) {
  using R = real_of<T>;
  using V = register_of<R>;
  // parts * registers * abreast makes the 8 sums. With 4 lanes, double has 2 registers to a row of
  // 8 columns and takes 4 entries abreast; complex double has 2 registers for each of 2 parts and
  // takes 2 entries. A register may hold at most 8 lanes, or registers becomes 0 and the division
  // no longer compiles.
  constexpr int parts = sizeof(T) / sizeof(R), registers = 8 / lanes_per_register<R>, abreast = 8 / (parts * registers);
  V sums[abreast][registers][parts] = {};
  for (int64_t k = 0; k + abreast <= a.entries(); k += abreast)
#pragma GCC unroll 4
    for (int e = 0; e < abreast; ++e) {
      const V re = broadcast(real(a.values[k + e])), im = broadcast(imag(a.values[k + e]));
      const V* x = reinterpret_cast<const V*>(b + int64_t(a.columns[k + e]) * 8);
      // An empty statement that claims to change x: the compiler has to form the address in a
      // register and cannot fold it into the loads below.
      asm("" : "+r"(x));
#pragma GCC unroll 4
      for (int i = 0; i < registers; ++i) {
        V* const sum = sums[e][i];
        // A complex row of B is a run of registers with real parts, then as many with imaginary
        // parts, so x[registers + i] belongs to x[i] and the product needs no shuffles.
        if constexpr (parts == 1) sum[0] += re * x[i];
        else {
          sum[0] += re * x[i] - im * x[registers + i];
          sum[1] += re * x[registers + i] + im * x[i];
        }
      }
    }
  // Nothing else uses the sums. Naming each as an input of a volatile asm keeps the compiler from
  // dropping the whole loop.
  for (auto& entry : sums)
    for (auto& value : entry)
      for (const V sum : value) asm volatile("" : : "x"(sum));
}
// C = beta C + alpha A B, column-major
template<class T, class Int>
void plain_columns(const csr_sample<T, Int>& a, int64_t n, T alpha, const T* b, T beta, T* c) {
  for (int64_t j = 0; j < n; ++j) plain_vector(a, alpha, b + j * a.rows, beta, c + j * a.rows);
}
// the same, row-major, where the caller knows how many columns there are
template<int N, class T, class Int>
__attribute__((noipa)) void plain_rows(const csr_sample<T, Int>& a, T alpha, const T* b, T beta, T* c) {
  for (Int r = 0; r < a.rows; ++r, c += N) {
    // The sums of a row stay in a local array of known length, so that the compiler can hold them
    // in registers, and c is written once at the end. The index into b is widened since column
    // times N may overflow a 32-bit Int.
    T sums[N] = {};
    for (Int k = a.begin[r]; k < a.begin[r + 1]; ++k)
      for (int j = 0; j < N; ++j) sums[j] += a.values[k] * b[int64_t(a.columns[k]) * N + j];
    for (int j = 0; j < N; ++j) c[j] = is_zero(beta) ? alpha * sums[j] : beta * c[j] + alpha * sums[j];
  }
}

template<class T, class Int>
using vector_kernel = void(const Int*, const Int*, const Int*, const Int*, const T*, const T*, const Int*, const Int*,
    const Int*, const T*, T*, const T*);
template<class T, class Int>
using dense_kernel = void(const Int*, const Int*, const Int*, const Int*, const Int*, const T*, const T*, const Int*,
    const Int*, const Int*, const T*, const Int*, T*, const Int*, const T*);

// First and last row count from 1 although the matrix's own arrays count from 0. Beta is zero, so
// y does not pile up from one repetition to the next.
template<class T, class Int> void run(vector_kernel<T, Int>* kernel, const csr_sample<T, Int>& a, const T* x, T* y) {
  const Int first = 1;
  const T beta{};
  kernel(&first, &a.rows, &a.rows, &a.rows, &one<T>, a.values.data(), a.columns.data(), a.begin.data(), a.end(), x, y,
      &beta);
}
template<class T, class Int>
void run(dense_kernel<T, Int>* kernel, const csr_sample<T, Int>& a, bool row_major, Int n, const T* b, T* c) {
  // The range covers rows when the dense matrices lie by rows and columns when they lie by
  // columns. With n = 8 and 5000 rows that is 1 to 5000 with ld 8, or 1 to 8 with ld 5000.
  const Int first = 1, last = row_major ? a.rows : n, ld = row_major ? n : a.rows;
  const T beta{};
  kernel(&first, &last, &a.rows, &n, &a.rows, &one<T>, a.values.data(), a.columns.data(), a.begin.data(), a.end(), b,
      &ld, c, &ld, &beta);
}

template<class T, class Int, class Plain>
void vector_rows(const char* name, vector_kernel<T, Int>* kernel, const Plain& plain, int64_t entries) {
  for (const auto& a : all_samples<T, Int>(entries)) {
    std::vector<T> x(a.rows, one<T>), y(a.rows);
    double sum = 0;
    const auto [ours, theirs, gathers] = side_by_side([&] { run(kernel, a, x.data(), y.data()); },
        [&] { plain(a, one<T>, x.data(), T{}, y.data()); }, [&] { sum += only_gathers(a, x.data()); });
    keep(&sum);
    if (entries == from_memory) {
      // What has to pass through memory at least: value and column of each entry, and for each row
      // an element of x, one of y and a row start. For double with 32-bit indices that is 12 bytes
      // an entry and 20 a row.
      const double bytes =
          double(a.entries()) * (sizeof(T) + sizeof(Int)) + double(a.rows) * (2 * sizeof(T) + sizeof(Int));
      // If merely fetching the columns and the elements of x takes longer than streaming all these
      // bytes would, reads of x set the limit, and the bound becomes the rate at the time of
      // only_gathers instead of the machine's read bandwidth.
      const bool scattered = gathers > bytes / machine().read;
      row(name, a.name, ours, bytes, unit::bytes, scattered ? bytes / gathers : machine().read,
          times(theirs, ours) + ", from memory" + (scattered ? ", where reads of x bind" : ""));
    } else
      row(name, a.name, ours, flops_an_entry<T> * double(a.entries()), unit::flops, peak<T>(),
          times(theirs, ours) + where(entries));
  }
}

}  // namespace

BENCH(spblas_products) {
  for (const int64_t entries : {in_cache, in_last_cache, from_memory}) {
    vector_rows<double, int32_t>(
        "csr x vector d", qor_spblas_lp64_ry4_dcsr0ng__c__mvout_par, plain_vector<double, int32_t>, entries);
    vector_rows<float, int32_t>(
        "csr x vector s", qor_spblas_lp64_ry4_scsr0ng__c__mvout_par, plain_vector<float, int32_t>, entries);
    vector_rows<cfloat, int32_t>(
        "csr x vector c", qor_spblas_lp64_ry4_ccsr0ng__c__mvout_par, plain_vector<cfloat, int32_t>, entries);
    vector_rows<cdouble, int32_t>(
        "csr x vector z", qor_spblas_lp64_ry4_zcsr0ng__c__mvout_par, plain_vector<cdouble, int32_t>, entries);
    vector_rows<double, int64_t>(
        "csr x vector d, 64-bit", qor_spblas_ry4_dcsr0ng__c__mvout_par, plain_vector<double, int64_t>, entries);
  }
}

BENCH(spblas_kinds) {
  for (const int64_t entries : {in_cache, in_last_cache, from_memory}) {
    vector_rows<double, int32_t>(
        "csr' x vector d", qor_spblas_lp64_ry4_dcsr0tg__c__mvout_par, plain_transposed<double, int32_t>, entries);
    vector_rows<double, int32_t>(
        "csr symmetric d", qor_spblas_lp64_ry4_dcsr0nslnc__mvout_par, plain_symmetric<double, int32_t>, entries);
    vector_rows<double, int32_t>(
        "csr triangular d", qor_spblas_lp64_ry4_dcsr0ntlnc__mvout_par, plain_triangle<double, int32_t>, entries);
    vector_rows<float, int32_t>(
        "csr triangular s", qor_spblas_lp64_ry4_scsr0ntlnc__mvout_par, plain_triangle<float, int32_t>, entries);
    vector_rows<cdouble, int32_t>(
        "csr symmetric z", qor_spblas_lp64_ry4_zcsr0nslnc__mvout_par, plain_symmetric<cdouble, int32_t>, entries);
  }
}

// The same kinds with 8 dense columns, against as many plain products with one vector.
template<class T, class Plain>
void dense_kind_rows(
    const char* name, dense_kernel<T, int32_t>* rows, dense_kernel<T, int32_t>* columns, const Plain& plain) {
  // Both layouts get the range 1 to n here, where run gives the kernel by rows 1 to a.rows.
  const int32_t first = 1, n = 8;
  const T beta{};
  for (const auto& a : all_samples<T, int32_t>(in_cache)) {
    std::vector<T> b(int64_t(a.rows) * n, one<T>), c(b.size());
    const auto multiply = [&](dense_kernel<T, int32_t>* kernel, int32_t ld) {
      kernel(&first, &n, &a.rows, &n, &a.rows, &one<T>, a.values.data(), a.columns.data(), a.begin.data(), a.end(),
          b.data(), &ld, c.data(), &ld, &beta);
    };
    const auto [by_rows, by_columns, theirs] =
        side_by_side([&] { multiply(rows, n); }, [&] { multiply(columns, a.rows); },
            [&] {
              for (int64_t j = 0; j < n; ++j) plain(a, one<T>, b.data() + j * a.rows, beta, c.data() + j * a.rows);
            });
    // theirs is a structured binding, which a lambda cannot capture by default before C++20, hence
    // the named copy.
    const auto show = [&, theirs = theirs](const char* layout, double ours) {
      row(std::string(name) + layout, a.name, ours, flops_an_entry<T> * double(a.entries()) * n, unit::flops, peak<T>(),
          times(theirs, ours));
    };
    show(" by rows", by_rows);
    show(" by columns", by_columns);
  }
}

// Against plain loops, against as many products with one vector, and as a share of what bare products reach.
template<class T>
void dense_rows(const char* name, dense_kernel<T, int32_t>* rows, dense_kernel<T, int32_t>* columns,
    vector_kernel<T, int32_t>* vector, int64_t entries, std::initializer_list<int32_t> widths) {
  for (const auto& a : all_samples<T, int32_t>(entries))
    for (const int32_t n : widths) {
      std::vector<T> b(int64_t(a.rows) * n, one<T>), c(b.size());
      // Always 8 columns, whatever n is, because only_products knows no other width. Cleared
      // memory will do, as its results are discarded.
      const auto eight_columns = take_cleared_work<T>(int64_t(a.rows) * 8);
      const auto [by_rows, by_columns, rows_plain, columns_plain, one_by_one, bare] = side_by_side(
          [&] { run(rows, a, true, n, b.data(), c.data()); }, [&] { run(columns, a, false, n, b.data(), c.data()); },
          [&] {
            // plain_rows needs its width at compile time, so by_size passes n on as a constant.
            // The test of n > 0 keeps plain_rows from being instantiated with an empty array of
            // sums.
            by_size<1, 4, 8, 32>(n, [&](auto n) {
              if constexpr (n > 0) plain_rows<n>(a, one<T>, b.data(), T{}, c.data());
            });
          },
          [&] { plain_columns(a, n, one<T>, b.data(), T{}, c.data()); },
          [&] {
            for (int32_t j = 0; j < n; ++j)
              run(vector, a, b.data() + int64_t(j) * a.rows, c.data() + int64_t(j) * a.rows);
          },
          [&] { only_products(a, eight_columns.get()); });
      const std::string size = std::string(a.name) + ", n = " + std::to_string(n);
      const auto show = [&, &one_by_one = one_by_one, &bare = bare](const char* layout, double ours, double plain) {
        char share[80] = "";
        // bare covers 8 columns, so bare * n / 8 is the time for n. With bare 1, n = 32, ours 5
        // and one_by_one 12, bare products would need 4: the share is 80 % and the last number
        // 3.00. Fewer than 8 columns print no share.
        if (n >= 8)
          std::snprintf(share, sizeof share, " (%.0f %% of bare products' %.2f)", 100 * bare * n / 8 / ours,
              one_by_one / (bare * n / 8));
        row(std::string(name) + layout, size, ours, flops_an_entry<T> * double(a.entries()) * n, unit::flops, peak<T>(),
            times(plain, ours) + "," + times(one_by_one, ours, "one by one") + share +
                (entries == in_cache ? "" : ", from memory"));
      };
      show(" by rows", by_rows, rows_plain);
      show(" by columns", by_columns, columns_plain);
    }
}

BENCH(spblas_kinds_dense) {
// letters must bring its underscores along, as they fill up the name: d and tg__ give
// qor_spblas_lp64_ry4_dcsr0tg__c__mmout_par by rows, and the same with f for c by columns.
#define KIND(p, T, letters, name, plain)                                                       \
  dense_kind_rows<T>("csr " name " " #p, qor_spblas_lp64_ry4_##p##csr0##letters##c__mmout_par, \
      qor_spblas_lp64_ry4_##p##csr0##letters##f__mmout_par, plain<T, int32_t>);
#define KINDS(p, T)                                \
  KIND(p, T, tg__, "transposed", plain_transposed) \
  KIND(p, T, nsln, "symmetric", plain_symmetric)   \
  KIND(p, T, ntln, "triangular", plain_triangle)
  QOR_FOR_ALL(KINDS)
}

BENCH(spblas_products_dense) {
#define DENSE(p, T, entries, ...)                                                                            \
  dense_rows<T>("csr x dense " #p, qor_spblas_lp64_ry4_##p##csr0ng__c__mmout_par,                            \
      qor_spblas_lp64_ry4_##p##csr0ng__f__mmout_par, qor_spblas_lp64_ry4_##p##csr0ng__c__mvout_par, entries, \
      {__VA_ARGS__});
#define IN_CACHE(p, T) DENSE(p, T, in_cache, 1, 4, 8, 32)
  QOR_FOR_ALL(IN_CACHE)
  DENSE(d, double, from_memory / 4, 8)
}

namespace {

// L y = y, U y = y and L' y = y. A row may lack its diagonal, which then counts as one.
template<class T, class Int> __attribute__((noipa)) void plain_lower(const csr_sample<T, Int>& a, T* y) {
  // Solves in place: y enters as the right-hand side, and rows before r already hold the solution.
  // Columns must ascend within a row, since the walk stops at the first one not left of the
  // diagonal and takes that entry for the diagonal.
  for (Int r = 0; r < a.rows; ++r) {
    T sum{};
    Int k = a.begin[r];
    const Int end = a.begin[r + 1];
    for (; k < end && a.columns[k] < r; ++k) sum += a.values[k] * y[a.columns[k]];
    y[r] = k < end ? quotient(y[r] - sum, a.values[k]) : y[r] - sum;
  }
}
template<class T, class Int> __attribute__((noipa)) void plain_upper(const csr_sample<T, Int>& a, T* y) {
  // Backwards, because row r needs the unknowns to its right.
  for (Int r = a.rows - 1; r >= 0; --r) {
    T sum{};
    Int k = a.begin[r];
    const Int end = a.begin[r + 1];
    while (k < end && a.columns[k] < r) ++k;
    const T d = k < end ? a.values[k] : one<T>;
    // Steps over the diagonal. In a row that ends before it, k goes one past end, and the loop
    // still does not start.
    for (++k; k < end; ++k) sum += a.values[k] * y[a.columns[k]];
    y[r] = quotient(y[r] - sum, d);
  }
}
template<class T, class Int> __attribute__((noipa)) void plain_lower_transposed(const csr_sample<T, Int>& a, T* y) {
  for (Int r = a.rows - 1; r >= 0; --r) {
    const Int begin = a.begin[r];
    // Searches from the end of the row, as the diagonal is the last entry that counts in a lower
    // triangle.
    Int k = a.begin[r + 1] - 1;
    while (k >= begin && a.columns[k] > r) --k;
    // Rows of L are columns of L', so the order turns round: once y[r] is final, its share is
    // taken out of the earlier unknowns. Nothing later changes y[r], as the remaining rows only
    // reach columns left of their own diagonal.
    const T x = y[r] = k >= begin ? quotient(y[r], a.values[k]) : y[r];
    for (--k; k >= begin; --k) y[a.columns[k]] -= a.values[k] * x;
  }
}
// L C = C and U C = C, n columns by rows
template<class T, class Int>
__attribute__((noipa)) void plain_lower_rows(const csr_sample<T, Int>& a, int64_t n, T* c) {
  for (Int r = 0; r < a.rows; ++r) {
    T* const to = c + r * n;
    Int k = a.begin[r];
    const Int end = a.begin[r + 1];
    for (; k < end && a.columns[k] < r; ++k) {
      const T v = a.values[k], *const from = c + a.columns[k] * n;
      for (int64_t j = 0; j < n; ++j) to[j] -= v * from[j];
    }
    // One division a row instead of n: the reciprocal then multiplies every column. The result may
    // differ from a division in the last bits.
    const T d = k < end ? quotient(one<T>, a.values[k]) : one<T>;
    for (int64_t j = 0; j < n; ++j) to[j] = d * to[j];
  }
}
template<class T, class Int>
__attribute__((noipa)) void plain_upper_rows(const csr_sample<T, Int>& a, int64_t n, T* c) {
  for (Int r = a.rows - 1; r >= 0; --r) {
    T* const to = c + r * n;
    Int k = a.begin[r];
    const Int end = a.begin[r + 1];
    while (k < end && a.columns[k] < r) ++k;
    const T d = k < end ? quotient(one<T>, a.values[k]) : one<T>;
    for (++k; k < end; ++k) {
      const T v = a.values[k], *const from = c + a.columns[k] * n;
      for (int64_t j = 0; j < n; ++j) to[j] -= v * from[j];
    }
    for (int64_t j = 0; j < n; ++j) to[j] = d * to[j];
  }
}

template<class T, class Int>
using vector_solve = void(const Int*, const T*, const T*, const Int*, const Int*, const Int*, T*);
template<class T, class Int>
using dense_solve = void(const Int*, const Int*, const Int*, const Int*, const T*, const T*, const Int*, const Int*,
    const Int*, T*, const Int*, const Int*);

template<class T, class Int, class Plain>
void solve_rows(const char* name, vector_solve<T, Int>* kernel, const Plain& plain) {
  for (const int64_t entries : {in_cache, in_last_cache})
    for (const auto& sample : all_samples<T, Int>(entries)) {
      const auto a = solvable(sample);
      // y is solved in place and never reset, so each run takes the last solution as its
      // right-hand side. The matrix from solvable has to keep the numbers from overflowing or
      // fading into denormals, which would distort the times.
      std::vector<T> y(a.rows, one<T>);
      const auto [ours, theirs] = side_by_side(
          [&] { kernel(&a.rows, &one<T>, a.values.data(), a.columns.data(), a.begin.data(), a.end(), y.data()); },
          [&] { plain(a, y.data()); });
      // Only one triangle takes part, about half of the entries, so double counts 1 flop for each
      // stored entry instead of 2.
      row(name, a.name, ours, flops_an_entry<T> / 2 * double(a.entries()), unit::flops, peak<T>(),
          times(theirs, ours) + where(entries));
    }
}
template<class T, class Int, class PlainRows, class PlainColumn>
void solve_dense_rows(const char* name, dense_solve<T, Int>* rows, dense_solve<T, Int>* columns,
    const PlainRows& plain_rows, const PlainColumn& plain_column, int64_t entries) {
  for (const auto& sample : all_samples<T, Int>(entries))
    for (const Int n : {4, 32}) {
      const auto a = solvable(sample);
      std::vector<T> c(int64_t(a.rows) * n, one<T>);
      // The kernel by rows gets ld = n and shift 0, the one by columns ld = a.rows and shift 1.
      // Both read the same arrays, which count from zero.
      const auto solve = [&](dense_solve<T, Int>* kernel, Int ld, Int shift) {
        const Int first = 1;
        kernel(&first, &n, &a.rows, &n, &one<T>, a.values.data(), a.columns.data(), a.begin.data(), a.end(), c.data(),
            &ld, &shift);
      };
      const auto [by_rows, by_columns, rows_plain, columns_plain] = side_by_side([&] { solve(rows, n, 0); },
          [&] { solve(columns, a.rows, 1); }, [&] { plain_rows(a, n, c.data()); },
          [&] {
            for (int64_t j = 0; j < n; ++j) plain_column(a, c.data() + j * a.rows);
          });
      const std::string size = std::string(a.name) + ", n = " + std::to_string(n);
      const auto show = [&](const char* layout, double ours, double plain) {
        row(std::string(name) + layout, size, ours, flops_an_entry<T> / 2 * double(a.entries()) * n, unit::flops,
            peak<T>(), times(plain, ours));
      };
      show(" by rows", by_rows, rows_plain);
      show(" by columns", by_columns, columns_plain);
    }
}

}  // namespace

BENCH(spblas_solves) {
  solve_rows<double, int32_t>("solve lower d", qor_spblas_lp64_ry4_dcsr0ntlnc__svout_seq, plain_lower<double, int32_t>);
  solve_rows<double, int32_t>("solve upper d", qor_spblas_lp64_ry4_dcsr0ntunc__svout_seq, plain_upper<double, int32_t>);
  solve_rows<double, int32_t>(
      "solve lower' d", qor_spblas_lp64_ry4_dcsr0ttlnc__svout_seq, plain_lower_transposed<double, int32_t>);
  solve_rows<float, int32_t>("solve upper s", qor_spblas_lp64_ry4_scsr0ntunc__svout_seq, plain_upper<float, int32_t>);
  solve_rows<cfloat, int32_t>("solve lower c", qor_spblas_lp64_ry4_ccsr0ntlnc__svout_seq, plain_lower<cfloat, int32_t>);
  solve_rows<cdouble, int32_t>(
      "solve lower z", qor_spblas_lp64_ry4_zcsr0ntlnc__svout_seq, plain_lower<cdouble, int32_t>);
  solve_dense_rows<double, int32_t>("solve lower d", qor_spblas_lp64_ry4_dcsr0ntlnc__smout_par,
      qor_spblas_lp64_ry4_dcsr1ntlnf__smout_par, plain_lower_rows<double, int32_t>, plain_lower<double, int32_t>,
      in_cache);
  solve_dense_rows<double, int32_t>("solve upper d", qor_spblas_lp64_ry4_dcsr0ntunc__smout_par,
      qor_spblas_lp64_ry4_dcsr1ntunf__smout_par, plain_upper_rows<double, int32_t>, plain_upper<double, int32_t>,
      in_cache);
}
