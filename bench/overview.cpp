// What ./dev bench shows unless asked for more: each family in double, called as the core calls it, beside the loop
// that a careful user would write instead. Sizes are those of many calls, and one for which memory or the peak counts.
#include <cmath>

#include "bench.h"
#include "qor_blas_gemm.h"
#include "qor_blas_level1.h"
#include "qor_blas_level2.h"
#include "qor_blas_symmetric.h"
#include "qor_blas_triangular.h"
#include "qor_conv.h"
#include "qor_dfti.h"
#include "qor_graph.h"
#include "qor_lapack_cholesky.h"
#include "qor_lapack_lu.h"
#include "qor_pde.h"
#include "qor_spblas_csr.h"
#include "qor_trans.h"
#include "sparse_matrices.h"

using namespace qor;
using namespace qor::bench;

namespace {

// The routines take their scalars by address, so these are objects that can be pointed to and not
// literals.
constexpr int64_t inc = 1;
constexpr double one = 1, zero = 0;

std::string order(int64_t n) { return "n = " + std::to_string(n); }

void vectors() {
  for (const int64_t n : {8, 1000, 16 << 20}) {
    // y is a second array and not another view of x, so a run reads 16 bytes for each index, 8
    // from either. With n = 16 << 20 that is 256 MiB, and the rate is set against machine().read;
    // the shorter lengths are set against machine().load.
    const std::vector<double> x(n + 4096, 1.0), y = x;
    const auto both = side_by_side([&] { qor_blas_ry4_xddot(&n, x.data(), &inc, y.data(), &inc); },
        [&] {
          double sum = 0;
          for (int64_t i = 0; i < n; ++i) sum += x[i] * y[i];
          // Nothing else uses sum, so without this the compiler could drop the whole loop.
          keep(&sum);
        });
    row("dot", order(n), both, 16. * n, unit::bytes, n > 1000 ? machine().read : machine().load);
  }
}

// A and B are column-major and of order n, A's lower triangle is that of an operand with half of a matrix.
struct matrices {
  int64_t n;
  std::vector<double> a, b, c, x, y;
  // A holds 1 on the diagonal and 1e-6 elsewhere. Solves that work in place run again on their own
  // result, and such a matrix changes it only a little each time: three ones become 1, 0.999999
  // and about 0.999998. Both triangles hold the same values, so one array serves as a general, a
  // symmetric or a triangular operand, and it is positive definite at the orders that Cholesky
  // uses.
  explicit matrices(int64_t n) : n(n), a(n * n, 1e-6), b(n * n, 1.0), c(n * n), x(n, 1.0), y(n) {
    for (int64_t i = 0; i < n; ++i) a[i * n + i] = 1;
  }
  // y(from .. n-1) += t * column j of A
  void add_column(int64_t j, int64_t from, double t, double* to) const {
    const double* const column = a.data() + j * n;
    for (int64_t i = from; i < n; ++i) to[i] += t * column[i];
  }
};

void matrix_and_vector() {
  for (const int64_t n : {8, 100, 5000}) {
    matrices m(n);
    // The share is the part of A that has to be read: 1 for the whole, 0.5 for a triangle. At n =
    // 5000 these are 200 MB and 100 MB; the vectors are left out of the count.
    const auto show = [&](const char* name, double share, const auto& call, const auto& plain) {
      row(name, order(n), side_by_side(call, plain), share * 8 * n * n, unit::bytes,
          n > 100 ? machine().read : machine().load);
    };
    double *const a = m.a.data(), *const x = m.x.data(), *const y = m.y.data();
    show(
        "gemv", 1, [&] { qor_blas_ry4_xdgemv("N", &n, &n, &one, a, &n, x, &inc, &zero, y, &inc); },
        [&] {
          // Columns are added into y below, so it has to be cleared first.
          std::fill_n(y, n, 0.0);
          for (int64_t j = 0; j < n; ++j) m.add_column(j, 0, x[j], y);
        });
    show(
        "gemv, transposed", 1, [&] { qor_blas_ry4_xdgemv("T", &n, &n, &one, a, &n, x, &inc, &zero, y, &inc); },
        [&] {
          for (int64_t j = 0; j < n; ++j) {
            double sum = 0;
            for (int64_t i = 0; i < n; ++i) sum += a[i + j * n] * x[i];
            y[j] = sum;
          }
        });
    show(
        "symv", 0.5, [&] { qor_blas_ry4_xdsymv("L", &n, &one, a, &n, x, &inc, &zero, y, &inc); },
        [&] {
          std::fill_n(y, n, 0.0);
          for (int64_t j = 0; j < n; ++j) {
            double sum = a[j + j * n] * x[j];
            // Each entry below the diagonal counts twice, as a(i, j) for y[i] and as a(j, i) for
            // sum. At the end y[j] is added to and not set, since earlier columns have left their
            // parts there. With A = [1 2; 2 3] and x = (1, 1), the first column gives y = (3, 2)
            // and the second makes it (3, 5).
            for (int64_t i = j + 1; i < n; ++i) y[i] += a[i + j * n] * x[j], sum += a[i + j * n] * x[i];
            y[j] += sum;
          }
        });
    show(
        "trsv", 0.5, [&] { qor_blas_ry4_xdtrsv("L", "N", "N", &n, a, &n, x, &inc); },
        [&] {
          // The division has to come first: x[j] is then final, and its multiple of column j is
          // taken from the rows below. Both sides overwrite the same x, so a run starts from what
          // an earlier one left.
          for (int64_t j = 0; j < n; ++j) x[j] /= a[j + j * n], m.add_column(j, j + 1, -x[j], x);
        });
  }
}

void products_of_matrices() {
  for (const int64_t n : {4, 16, 200, 1000}) {
    matrices m(n);
    double *const a = m.a.data(), *const b = m.b.data(), *const c = m.c.data();
    const auto show = [&](const char* name, double flops, const auto& call, const auto& plain) {
      row(name, order(n), side_by_side(call, plain), flops * n * n * n, unit::flops, peak<double>());
    };
    // C := A B from row from(j) of column j on
    const auto plain_product = [&](const auto& from) {
      // With from(j) = 0 this fills all of C, with from(j) = j only its lower triangle. At n = 4
      // the triangle has 4 + 3 + 2 + 1 = 10 of the 16 entries; the factors 2 and 1 given to show
      // keep just the term in n cubed.
      std::fill_n(c, n * n, 0.0);
      for (int64_t j = 0; j < n; ++j)
        for (int64_t k = 0; k < n; ++k) m.add_column(k, from(j), b[k + j * n], c + j * n);
    };
    const auto whole = [](int64_t) { return int64_t(0); };
    show(
        "gemm", 2, [&] { qor_blas_ry4_xdgemm("N", "N", &n, &n, &n, &one, a, &n, b, &n, &zero, c, &n); },
        [&] { plain_product(whole); });
    show(
        "symm", 2, [&] { qor_blas_ry4_xdsymm("L", "L", &n, &n, &one, a, &n, b, &n, &zero, c, &n); },
        [&] {
          for (int64_t j = 0; j < n; ++j) {
            double *const to = c + j * n, *const from = b + j * n;
            std::fill_n(to, n, 0.0);
            // As in symv, one pass down the stored half of column k serves both halves. Earlier
            // values of k have already written to to[k], so sum is added to it.
            for (int64_t k = 0; k < n; ++k) {
              double sum = a[k + k * n] * from[k];
              for (int64_t i = k + 1; i < n; ++i) to[i] += a[i + k * n] * from[k], sum += a[i + k * n] * from[i];
              to[k] += sum;
            }
          }
        });
    show(
        "syrk", 1, [&] { qor_blas_ry4_xdsyrk("L", "N", &n, &n, &one, a, &n, &zero, c, &n); },
        [&] { plain_product([](int64_t j) { return j; }); });
    show(
        "trsm", 1, [&] { qor_blas_ry4_xdtrsm("L", "L", "N", "N", &n, &n, &one, a, &n, b, &n); },
        [&] {
          // Forward substitution on one column of B after another. It overwrites B, so it comes
          // after the cases that read the ones in B.
          for (int64_t j = 0; j < n; ++j)
            for (int64_t k = 0; k < n; ++k)
              b[k + j * n] /= a[k + k * n], m.add_column(k, k + 1, -b[k + j * n], b + j * n);
        });
  }
}

void factors() {
  for (const int64_t n : {4, 16, 64}) {
    const matrices m(n);
    std::vector<double> a(n * n);
    std::vector<int64_t> pivots(n);
    int64_t info;
    const auto show = [&](const char* name, double flops, const auto& call, const auto& plain) {  // and a copy of A
      // The factors replace the matrix in a, so each run first restores it from m.a; otherwise the
      // next run would factor a factor. The copy is timed on both sides.
      row(name, order(n), side_by_side([&] { a = m.a, call(); }, [&] { a = m.a, plain(); }), flops * n * n * n,
          unit::flops, peak<double>());
    };
    // Callers pass j > k, so the loop starts at row j and leaves the upper triangle alone.
    const auto eliminate = [&](int64_t k, int64_t j, double t) {
      for (int64_t i = std::max(j, k + 1); i < n; ++i) a[i + j * n] -= a[i + k * n] * t;
    };
    show(
        "Cholesky", 1. / 3, [&] { qor_lapack_ps_ry4_dpotrf_small("L", &n, a.data(), &n, &info); },
        [&] {
          for (int64_t k = 0; k < n; ++k) {
            // The root and the division of column k must precede the updates to its right, since
            // eliminate reads the divided entries. For A = [4 2; 2 5] the root is 2, the entry
            // below it becomes 1, the next diagonal entry 5 - 1 * 1 = 4 and its root 2.
            const double root = a[k + k * n] = std::sqrt(a[k + k * n]);
            for (int64_t i = k + 1; i < n; ++i) a[i + k * n] /= root;
            for (int64_t j = k + 1; j < n; ++j) eliminate(k, j, a[j + k * n]);
          }
        });
    show(
        "LU", 2. / 3, [&] { qor_lapack_ps_ry4_dgetrf_small(&n, &n, a.data(), &n, pivots.data(), &info); },
        [&] {
          for (int64_t k = 0; k < n; ++k) {
            // The strict comparison keeps the first of equal candidates. Rows are exchanged over
            // their full length, so that multipliers already stored to the left of column k move
            // with them. In this matrix the diagonal stays largest: the search is timed, but no
            // rows move.
            int64_t p = k;
            for (int64_t i = k + 1; i < n; ++i)
              if (std::abs(a[i + k * n]) > std::abs(a[p + k * n])) p = i;
            if (p != k)
              for (int64_t j = 0; j < n; ++j) std::swap(a[k + j * n], a[p + j * n]);
            // Pivots count rows from 1, as LAPACK does.
            pivots[k] = p + 1;
            for (int64_t i = k + 1; i < n; ++i) a[i + k * n] /= a[k + k * n];
            for (int64_t j = k + 1; j < n; ++j)
              for (int64_t i = k + 1; i < n; ++i) a[i + j * n] -= a[i + k * n] * a[k + j * n];
          }
        });
  }
}

void transposition() {
  for (const uint64_t n : {8, 2000}) {
    const std::vector<double> a(n * n, 1.0);
    std::vector<double> b(n * n);
    const auto both = side_by_side([&] { qor_trans_ry4_qor_domatcopy('R', 'T', n, n, one, a.data(), n, b.data(), n); },
        [&] {
          // Writes run through b in sequence while reads step through a by n. An element counts 16
          // bytes, 8 read and 8 written, which makes 64 MB at n = 2000.
          for (uint64_t i = 0; i < n; ++i)
            for (uint64_t j = 0; j < n; ++j) b[i * n + j] = a[j * n + i];
        });
    row("transpose", order(n), both, 16. * n * n, unit::bytes, n > 8 ? machine().copy : machine().load);
  }
}

// A textbook's transform: a pass for each prime factor, from one array to another.
class plain_transform {
public:
  explicit plain_transform(int64_t n) : roots(n), x(n), y(n) {
    // roots[k] is exp(-2 pi i k / n), with the sign of a forward transform. The passes find every
    // root they need in this one table.
    for (int64_t k = 0; k < n; ++k) roots[k] = {std::cos(2 * M_PI * k / n), -std::sin(2 * M_PI * k / n)};
  }
  void run(cdouble* data, int64_t step) {
    const int64_t n = int64_t(x.size());
    for (int64_t k = 0; k < n; ++k) x[k] = data[k * step];
    // left * stride stays equal to n. For n = 1000 the factors are 2, 2, 2, 5, 5, 5 and stride
    // goes 1, 2, 4, 8, 40, 200. r need not go back to 2, because smaller factors are used up by
    // then. The swap after each pass makes its output the next input.
    for (int64_t left = n, stride = 1, r = 2; left > 1; left /= r, stride *= r, std::swap(x, y)) {
      while (left % r) ++r;
      const int64_t groups = left / r;
      for (int64_t g = 0; g < groups; ++g)
        for (int64_t q = 0; q < stride; ++q) {
          // The r inputs of a butterfly lie n / r apart and its outputs stride apart. This
          // reordering between the two arrays leaves the result in natural order, with no separate
          // permutation.
          const cdouble* const in = &x[g * stride + q];
          cdouble* const out = &y[r * g * stride + q];
          if (r == 2) {
            // For r = 2 the inner root is -1, so a sum and a difference replace the general loop
            // below.
            const cdouble a = in[0], b = in[groups * stride];
            out[0] = a + b, out[stride] = (a - b) * roots[g * stride];
            continue;
          }
          for (int64_t k = 0; k < r; ++k) {
            cdouble sum = in[0];
            // The remainder picks the r-th root and keeps the index below n: for n = 1000, r = 5,
            // j = 3, k = 4 it is 12 % 5 * 200 = 400. The index g * k * stride needs no remainder,
            // as g < groups and k < r keep it below n.
            for (int64_t j = 1; j < r; ++j) sum += in[j * groups * stride] * roots[j * k % r * (n / r)];
            out[k * stride] = sum * roots[g * k * stride];
          }
        }
    }
    // The swap also follows the last pass, so the result is in x whatever the number of passes.
    for (int64_t k = 0; k < n; ++k) data[k * step] = x[k];
  }

private:
  std::vector<cdouble> roots, x, y;
};

void transforms() {
  for (const std::vector<int64_t>& lengths :
      std::vector<std::vector<int64_t>>{{64}, {1000}, {4096}, {1 << 20}, {1000, 1000}, {128, 128, 128}}) {
    int64_t n = 1;
    std::string size;
    for (const int64_t length : lengths) n *= length, size += (size.empty() ? "" : " x ") + std::to_string(length);
    std::vector<cdouble> x(n);
    dft_descriptor* d;
    qor_dft_dfticreatedescriptor_d_md(&d, dft_complex, int32_t(lengths.size()), lengths.data());
    qor_dft_dfticommitdescriptor(d);
    plain_transform plain(lengths[0]);                       // all axes have the same length
    // stride is the distance between neighbours along the current axis. For 1000 x 1000 the first
    // round transforms 1000 contiguous rows; in the second, i is only 0 and k walks over the 1000
    // columns with a step of 1000.
    const auto along_each_axis = [&] {
      for (int64_t stride = 1; stride < n; stride *= lengths[0])
        for (int64_t i = 0; i < n; i += lengths[0] * stride)
          for (int64_t k = 0; k < stride; ++k) plain.run(&x[i + k], stride);
    };
    row("Fourier transform", size, side_by_side([&] { qor_dft_dfticomputeforward(d, x.data()); }, along_each_axis),
        5. * n * std::log2(double(n)), unit::flops, peak<double>());
    qor_dft_dftifreedescriptor(&d);
  }
}

void convolution() {
  for (const int32_t taps : {3, 64}) {
    const int32_t n = 1000, nz = n + taps - 1;
    const std::vector<double> x(taps, 1.0), y(n, 1.0);
    std::vector<double> z(nz);
    conv_task* task;
    qor_conv_ry4_newtask(&task, conv_convolution, 0, conv_direct, 1, conv_double, 1, &taps, &n, &nz);
    const auto both =
        side_by_side([&] { qor_conv_ry4_exec(task, x.data(), nullptr, y.data(), nullptr, z.data(), nullptr); },
            [&] {
              for (int32_t k = 0; k < nz; ++k) {
                double sum = 0;
                // The bounds keep both j inside x and k - j inside y. With 3 taps, k = 0 leaves
                // only j = 0 and the last k = 1001 only j = 2. Over all k each pair meets once,
                // hence 2 * taps * n operations.
                for (int32_t j = std::max(0, k - n + 1); j <= std::min(k, taps - 1); ++j) sum += x[j] * y[k - j];
                z[k] = sum;
              }
            });
    row("convolution", std::to_string(taps) + " by 1000", both, 2. * taps * n, unit::flops, peak<double>());
    qor_conv_ry4_deletetask(&task);
  }
}

void poisson() {
  const int64_t n = 1000;
  // The grid has n intervals and so n + 1 points a side, borders included. One array of zeros
  // serves as the values on all four borders.
  std::vector<double> f((n + 1) * (n + 1)), side(n + 1), reals(5 * n + 16);
  int64_t integers[pde_ipar::entries] = {}, stat;
  dft_descriptor* handle = nullptr;
  qor_pdepl_ry4_d_init_helmholtz_2d(&zero, &one, &zero, &one, &n, &n, "DDDD", &one, integers, reals.data(), &stat);
  // Commit and solve share one list of arguments, and the commit has to come before the solve that
  // is timed.
  const auto run = [&](auto call) {
    call(f.data(), side.data(), side.data(), side.data(), side.data(), &handle, integers, reals.data(), &stat);
  };
  run(qor_pdepl_ry4_d_commit_helmholtz_2d);
  row("Poisson solver", "1000 x 1000", seconds([&] { run(qor_pdepl_ry4_d_helmholtz_2d); }), 8. * double(f.size()),
      unit::bytes, machine().copy);
  qor_pdepl_ry4_free_helmholtz_2d(&handle, integers, &stat);
}

void sparse_matrices() {
  for (const auto& a : {grid<double, int64_t>(10'000), band<double, int64_t>(10'000'000)}) {
    // The library gets its rows as a range from 1 to rows, although the indices in the arrays
    // start at 0. x and y have room for 8 columns, 640 MB each at ten million rows; the single
    // vector uses the first rows entries.
    const int64_t first = 1, rows = a.rows, n = 8;
    std::vector<double> x(rows * n, 1.0), y(rows * n);
    // An entry costs 16 bytes, a value and a column index. A row adds 24: its place in begin and
    // an element each of x and y.
    const double entries = double(a.entries()), bytes = 16 * entries + 24. * rows;
    const std::string name = std::string(a.name) + ", " + std::to_string(rows);
    const auto from = rows > 10'000 ? machine().read : machine().load;
    row("sparse x vector", name,
        side_by_side(
            [&] {
              qor_spblas_ry4_dcsr0ng__c__mvout_par(&first, &rows, &rows, &rows, &one, a.values.data(), a.columns.data(),
                  a.begin.data(), a.end(), x.data(), y.data(), &zero);
            },
            [&] {
              for (int64_t r = 0; r < rows; ++r) {
                double sum = 0;
                for (int64_t k = a.begin[r]; k < a.begin[r + 1]; ++k) sum += a.values[k] * x[a.columns[k]];
                y[r] = sum;
              }
            }),
        bytes, unit::bytes, from);
    row("sparse x 8 columns", name,
        side_by_side(
            [&] {
              qor_spblas_ry4_dcsr0ng__c__mmout_par(&first, &rows, &rows, &n, &rows, &one, a.values.data(),
                  a.columns.data(), a.begin.data(), a.end(), x.data(), &n, y.data(), &n, &zero);
            },
            [&] {
              // The 8 columns are interleaved, so element c of row i is at i * 8 + c, and one pass
              // over a row of A serves them all.
              for (int64_t r = 0; r < rows; ++r) {
                double sums[8] = {};
                for (int64_t k = a.begin[r]; k < a.begin[r + 1]; ++k)
                  for (int c = 0; c < 8; ++c) sums[c] += a.values[k] * x[a.columns[k] * 8 + c];
                std::copy_n(sums, 8, y.data() + r * 8);
              }
            }),
        2 * entries * n, unit::flops, peak<double>());
    // No values of A are read here, and with degrees all 1 each sum is the number of entries in
    // its row. That leaves 8 bytes an entry for the column, and 12 a row for begin and the float
    // result.
    const std::vector<float> degrees(rows, 1);
    std::vector<float> sums(rows);
    row("graph: sums of neighbours", name,
        side_by_side(
            [&] {
              qor_graph_mxv_plus_times_fp32_nomatval_def_i64_i64_fp32_ry4(
                  0, rows, sums.data(), degrees.data(), nullptr, a.begin.data(), a.columns.data());
            },
            [&] {
              for (int64_t r = 0; r < rows; ++r) {
                float sum = 0;
                for (int64_t k = a.begin[r]; k < a.begin[r + 1]; ++k) sum += degrees[a.columns[k]];
                sums[r] = sum;
              }
            }),
        8 * entries + 12. * rows, unit::bytes, from);
  }
}

}  // namespace

BENCH(overview) {
  vectors();
  matrix_and_vector();
  products_of_matrices();
  factors();
  transposition();
  transforms();
  convolution();
  poisson();
  sparse_matrices();
}
