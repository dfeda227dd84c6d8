// Products and updates of a matrix and vectors. What binds them is the loading of the matrix, from memory or, for
// real ones, from the first cache; complex ones in cache are bound by arithmetic. Where small sizes matter, a
// plain loop down the columns runs beside them.
#include "bench.h"
#include "blas/level2/level2.h"
#include "blas/level2/triangular_fours.h"
#include "qor_blas_level2.h"

using namespace qor;
using namespace qor::blas;

namespace {

// A row for a pass over `elements` stored elements, each of which is multiplied and added `uses` times.
template<class T>
void row(const std::string& operation, const std::string& size, double seconds, int64_t elements, int uses = 1,
    const std::string& remark = "") {
  // The size of the pass picks its yardstick. Above 32 MB it is bytes against the memory's read
  // rate, so 4000 x 4000 floats, 64 MB, land there. Below that, real elements used once are held
  // against the load rate, and complex or reused ones against the arithmetic peak.
  const auto& machine = bench::machine();
  // A complex multiplication with its addition takes eight real operations, a real one two: 10000
  // cfloat elements used once make 80000 bytes and 80000 operations.
  const double bytes = double(elements * sizeof(T)), flops = double(elements) * uses * (is_complex<T> ? 8 : 2);
  if (bytes > 32e6) bench::row(operation, size, seconds, bytes, bench::unit::bytes, machine.read, remark);
  else if (!is_complex<T> && uses == 1)
    bench::row(operation, size, seconds, bytes, bench::unit::bytes, machine.load, remark);
  else bench::row(operation, size, seconds, flops, bench::unit::flops, bench::peak<T>(), remark);
}

// Runs work(letter, T{}) for every precision.
template<class Work> void in_each_precision(const Work& work) {
// The value T{} carries nothing but its type, from which the generic lambdas deduce T and the
// overloads further down choose a routine.
#define RUN(p, T) work(std::string(#p), T{});
  QOR_FOR_ALL(RUN)
#undef RUN
}

// The routines take their arguments by address, so the order, the stride `one` and alpha live here
// as objects. Several benchmarks pass alpha as beta too; with both at 1 each run adds to y, which
// starts at zero.
template<class T> struct problem {                   // a square matrix or its band, and two pairs of vectors
  int64_t n, one = 1;
  T alpha{1};
  std::vector<T> a, x, y, x2, y2;
  // A band fits in the same n * n elements as long as its leading dimension is at most n: 201 by
  // 1000 at the widest one below.
  explicit problem(int64_t n) : n(n), a(n * n, T{0.01f}), x(n, T{1}), y(n), x2(n, T{1}), y2(n) {}
};

// Above 1 the routine wins: 3 microseconds for the loop and 1 for the routine give 3.00. The fixed
// words take 26 characters, which leaves 13 for the number before snprintf cuts the text short.
std::string times_as_long(double plain, double ours) {
  char text[40];
  std::snprintf(text, sizeof text, "plain loop: %.2f times as long", plain / ours);
  return text;
}

// Plain loops as anyone would write them. They take the arguments of the routines that they stand beside and do all of
// their work. A column either reaches its rows or gathers them.
template<class T> struct whole_columns {
  // A column type answers three questions: where column j lies, so that a[i] is the element in row
  // i, and at which rows it begins and ends. The loops below ask nothing else, so the same loop
  // serves full and banded storage.
  const T* a;
  int64_t lda, rows;
  const T* operator()(int64_t j) const { return a + j * lda; }
  int64_t first(int64_t) const { return 0; }
  int64_t end(int64_t) const { return rows; }
};
// Computes y := alpha op(A) x + beta y. Any letter but N gathers, and elements are taken as
// stored, without conjugation.
template<class T, class Columns>
inline void plain_product(char trans, int64_t m, int64_t n, T alpha, const Columns& column, const T* x, int64_t incx,
    T beta, T* y, int64_t incy) {
  const bool gathers = trans != 'N';
  const int64_t results = gathers ? n : m;
  // The lengths of x and y change places with the operation: for m = 2 and n = 5, x has five
  // elements and y two under N, the reverse under T. The parameters of the lambda hide the raw
  // pointers, so the body indexes by element and not by stride.
  with_walks(gathers ? m : n, x, incx, results, y, incy, [=](auto x, auto y) {
    // A zero beta stores zeros instead of multiplying, since a NaN or infinity left in y would
    // survive the multiplication. A beta of one saves the pass.
    if (!is_one(beta))
      for (int64_t i = 0; i < results; ++i) y[i] = is_zero(beta) ? T{} : beta * y[i];
    if (gathers)
      for (int64_t j = 0; j < n; ++j) {
        // Gathering sums a whole column before it touches y, so each result costs one
        // multiplication by alpha and one store.
        const T* const a = column(j);
        T dot = {};
        for (int64_t i = column.first(j), end = column.end(j); i < end; ++i) dot += a[i] * x[i];
        y[j] += alpha * dot;
      }
    else
      for (int64_t j = 0; j < n; ++j) {
        // The product alpha * x[j] is formed once per column, which leaves one multiplication and
        // one addition for each element.
        const T t = alpha * x[j], *const a = column(j);
        for (int64_t i = column.first(j), end = column.end(j); i < end; ++i) y[i] += a[i] * t;
      }
  });
}
// Kept out of line and given pointers like the routine, the loop pays for a call and for loading
// its arguments as well, which counts at n = 4.
template<class T>
__attribute__((noinline)) void plain_gemv(const char* trans, const int64_t* m, const int64_t* n, const T* alpha,
    const T* a, const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {
  plain_product(*trans, *m, *n, *alpha, whole_columns<T>{a, *lda, *m}, x, *incx, *beta, y, *incy);
}
template<class T>
__attribute__((noinline)) void plain_gbmv(const char* trans, const int64_t* m, const int64_t* n, const int64_t* kl,
    const int64_t* ku, const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* incx, const T* beta,
    T* y, const int64_t* incy) {
  // Only the bounds of the columns differ from the full product: the loop skips what lies outside
  // the kl diagonals below and the ku above.
  plain_product(*trans, *m, *n, *alpha, band_columns<const T>{a, *lda, *m, *kl, *ku}, x, *incx, *beta, y, *incy);
}

// Adds alpha x y^T without conjugating y, which for complex numbers matches the geru routines
// chosen in ger_of.
template<class T>
__attribute__((noinline)) void plain_ger(const int64_t* rows, const int64_t* columns, const T* alpha_at, const T* x,
    const int64_t* incx, const T* y, const int64_t* incy, T* a, const int64_t* lda) {
  const int64_t m = *rows, n = *columns;
  const T alpha = *alpha_at;
  with_walks(m, x, *incx, n, y, *incy, [=, lda = *lda](auto x, auto y) {
    for (int64_t j = 0; j < n; ++j) {
      // In the other precisions a zero in y leaves its column untouched, even if x holds an
      // infinity or a NaN.
      if (!std::is_same_v<T, double> && is_zero(y[j])) continue;  // double precision alone lets infinity meet the zero
      const T t = alpha * y[j];
      T* const column = a + j * lda;
      for (int64_t i = 0; i < m; ++i) column[i] += x[i] * t;
    }
  });
}

// Overloads on an unused argument map a precision to its routine, so a generic benchmark can write
// ger_of(T{}).
constexpr auto ger_of(float) { return qor_blas_ry4_xsger; }
constexpr auto ger_of(double) { return qor_blas_ry4_xdger; }
constexpr auto ger_of(cfloat) { return qor_blas_ry4_xcgeru; }
constexpr auto ger_of(cdouble) { return qor_blas_ry4_xzgeru; }
constexpr auto gbmv_of(float) { return qor_blas_ry4_sgbmv; }
constexpr auto gbmv_of(double) { return qor_blas_ry4_dgbmv; }
constexpr auto gbmv_of(cfloat) { return qor_blas_ry4_cgbmv; }
constexpr auto gbmv_of(cdouble) { return qor_blas_ry4_zgbmv; }
// The complex routines are the conjugating ones, so the benchmark compares them with a gemv whose
// second product is conjugated. For real numbers that is the plain transpose.
constexpr auto gem2v_of(float) { return qor_blas_ry4_sgem2vu; }
constexpr auto gem2v_of(double) { return qor_blas_ry4_dgem2vu; }
constexpr auto gem2v_of(cfloat) { return qor_blas_ry4_cgem2vc; }
constexpr auto gem2v_of(cdouble) { return qor_blas_ry4_zgem2vc; }
// Complex types get the Hermitian updates. Those take a real alpha with one vector and a complex
// one with two, hence the two scalars in the benchmark of triangles.
#define UPDATES(T, one, two)                                     \
  constexpr auto one_vector_of(T) { return qor_blas_ry4_##one; } \
  constexpr auto two_vectors_of(T) { return qor_blas_ry4_##two; }
// clang-format off
UPDATES(float, xssyr, xssyr2) UPDATES(double, xdsyr, xdsyr2) UPDATES(cfloat, cher, cher2) UPDATES(cdouble, zher, zher2)
// clang-format on
#define GENERAL(p, T) \
  constexpr auto gemv_of(T) { return qor_blas_ry4_x##p##gemv; }
QOR_FOR_ALL(GENERAL)
#undef GENERAL
#define TRIANGULAR(p, T)                                                                                        \
  constexpr auto triangular_of(T) { return std::array{qor_blas_ry4_x##p##trmv, qor_blas_ry4_x##p##trsv}; }      \
  constexpr auto packed_triangular_of(T) { return std::array{qor_blas_ry4_##p##tpmv, qor_blas_ry4_##p##tpsv}; } \
  constexpr auto banded_triangular_of(T) { return std::array{qor_blas_ry4_##p##tbmv, qor_blas_ry4_##p##tbsv}; }
QOR_FOR_ALL(TRIANGULAR)
#undef TRIANGULAR

}  // namespace

// In cache from n = 100 on, and from memory, a product is held against bare loads of the same matrix; complex ones in
// cache, which arithmetic binds, against its peak.
BENCH(gemv) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t n : {4, 8, 16, 32, 100, 200, 300, 400, 4000}) {
      problem<T> q(n);
      // Routine and plain loop share one signature, so one closure builder times both with exactly
      // the same arguments.
      const auto product = [&](auto gemv, const char* trans) {
        return [&, gemv, trans] {
          gemv(trans, &n, &n, &q.alpha, q.a.data(), &n, q.x.data(), &q.one, &q.alpha, q.y.data(), &q.one);
        };
      };
      const int64_t bytes = n * n * sizeof(T);
      // The times come back in the order of the calls. A bare pass over the same matrix is timed
      // among them, so that its rate can serve as the limit.
      const auto [loads, none, transposed, columns, dots] =
          bench::side_by_side([&] { bench::load_all(q.a.data(), bytes); }, product(gemv_of(T{}), "N"),
              product(gemv_of(T{}), "T"), product(plain_gemv<T>, "N"), product(plain_gemv<T>, "T"));
      // Complex matrices below n = 1000 go through row() and end at the arithmetic peak, as even
      // 400 x 400 cdouble is only 2.56 MB. The rest are shown in bytes against the rate of the
      // bare pass.
      const auto show = [&](const char* trans, double seconds, double plain) {
        const std::string name = "gemv " + p + trans, size = "n = " + std::to_string(n),
                          remark = times_as_long(plain, seconds);
        if (is_complex<T> && n < 1000) row<T>(name, size, seconds, n * n, 1, remark);
        else bench::row(name, size, seconds, double(bytes), bench::unit::bytes, double(bytes) / loads, remark);
      };
      show(" N", none, columns), show(" T", transposed, dots);
    }
  });
}

// Rank-one updates read and write the matrix: from memory the limit is the bandwidth of a copy.
BENCH(ger) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t n : {4, 8, 16, 32, 100, 300, 4000}) {
      problem<T> q(n);
      // The matrix is updated in place on every run, so the step has to be tiny: a million runs
      // add about 0.001 to elements that start at 0.01.
      q.alpha = T{1e-9f};
      const auto update_by = [&](auto ger) {
        return [&, ger] { ger(&n, &n, &q.alpha, q.x.data(), &q.one, q.x2.data(), &q.one, q.a.data(), &n); };
      };
      const auto [update, plain] = bench::side_by_side(update_by(ger_of(T{})), update_by(plain_ger<T>));
      const double limit = n < 1000 ? bench::machine().load : bench::machine().copy;
      // Each element is read and written back, so it counts twice: n = 300 in double precision
      // moves 2 * 8 * 90000 bytes, or 1.44 MB.
      bench::row("ger " + p, "n = " + std::to_string(n), update, 2. * sizeof(T) * n * n, bench::unit::bytes, limit,
          times_as_long(plain, update));
    }
  });
}

// The same for a triangle, with one vector and with two.
template<class T>
__attribute__((noinline)) static void plain_update_of_triangle(const char* uplo, const int64_t* order, const T* alpha,
    const T* x, const int64_t* incx, const T* y, const int64_t* incy, T* at, const int64_t* lda) {
  const int64_t n = *order;
  const full_columns<T> a{at, *lda, n, triangle_of(*uplo)};
  // A caller with one vector passes it as both x and y, and equal addresses select the rank-one
  // loop. The initializer of `two` still sees the raw pointers, because the lambda's own x and y
  // begin later.
  with_walks(n, x, *incx, n, y, *incy, [=, alpha = *alpha, two = y != x](auto x, auto y) {
    for (int64_t j = 0; j < n; ++j) {
      T* const column = a(j);
      const int64_t first = a.first(j), end = a.end(j);
      // Element (i, j) gains x[i] alpha conj(y[j]) and, with two vectors, y[i] conj(alpha x[j]).
      // The second term mirrors the first, which keeps the matrix Hermitian; for real numbers conj
      // changes nothing.
      const T t = alpha * conj(y[j]), u = conj(alpha * x[j]);
      // With two vectors a column may be skipped only if both factors are zero, as either one
      // alone still contributes.
      if (!is_zero(x[j]) || !is_zero(y[j])) {
        if (two)
          for (int64_t i = first; i < end; ++i) column[i] = column[i] + x[i] * t + y[i] * u;
        else
          for (int64_t i = first; i < end; ++i) column[i] += x[i] * t;
      }
      // The diagonal of a Hermitian matrix is real. This stands outside the test above, so that a
      // skipped column has its imaginary part cleared too.
      if constexpr (is_complex<T>) column[j].im = 0;
    }
  });
}
BENCH(updates_of_triangles) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t n : {4, 8, 16, 32, 100, 1000, 4000})
      for (const char* uplo : {"U", "L"}) {
        problem<T> q(n);
        const real_of<T> tiny = 1e-9f;
        q.alpha = T{tiny};
        // The address decides what is timed: q.x gives the update with one vector, q.x2, with
        // equal values at another address, the one with two.
        const auto plain = [&](const T* y) {
          return
              [&, y] { plain_update_of_triangle(uplo, &n, &q.alpha, q.x.data(), &q.one, y, &q.one, q.a.data(), &n); };
        };
        const auto [one, two, plain_one, plain_two] = bench::side_by_side(
            [&] { one_vector_of(T{})(uplo, &n, &tiny, q.x.data(), &q.one, q.a.data(), &n); },
            [&] { two_vectors_of(T{})(uplo, &n, &q.alpha, q.x.data(), &q.one, q.x2.data(), &q.one, q.a.data(), &n); },
            plain(q.x.data()), plain(q.x2.data()));
        // A triangle holds n (n + 1) / 2 elements, each read and written, hence n (n + 1) of them:
        // 8 MB for n = 1000 in double precision, 128 MB for n = 4000.
        const double limit = n < 2000 ? bench::machine().load : bench::machine().copy,
                     bytes = double(sizeof(T)) * n * (n + 1);
        const std::string name = is_complex<T> ? "her" : "syr", size = "n = " + std::to_string(n);
        bench::row(
            name + " " + p + " " + uplo, size, one, bytes, bench::unit::bytes, limit, times_as_long(plain_one, one));
        bench::row(
            name + "2 " + p + " " + uplo, size, two, bytes, bench::unit::bytes, limit, times_as_long(plain_two, two));
      }
  });
}

BENCH(gbmv) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t k : {1, 4, 16, 100}) {  // diagonals on each side
      // Band storage keeps one row per diagonal: k below, k above and the main one.
      const int64_t n = 1000, lda = 2 * k + 1;
      problem<T> q(n);
      const auto product = [&](auto gbmv, const char* trans) {
        return [&, gbmv, trans] {
          gbmv(trans, &n, &n, &k, &k, &q.alpha, q.a.data(), &lda, q.x.data(), &q.one, &q.alpha, q.y.data(), &q.one);
        };
      };
      const auto [none, transposed, columns, dots] = bench::side_by_side(product(gbmv_of(T{}), "N"),
          product(gbmv_of(T{}), "T"), product(plain_gbmv<T>, "N"), product(plain_gbmv<T>, "T"));
      const std::string size = "n = 1000, k = " + std::to_string(k);
      // The count is that of the storage, with the corners that lie outside the matrix: for k =
      // 100 it is 201000 elements, of which 10100 are such corners.
      row<T>("gbmv " + p + " N", size, none, n * lda, 1, times_as_long(columns, none));
      row<T>("gbmv " + p + " T", size, transposed, n * lda, 1, times_as_long(dots, transposed));
    }
  });
}

BENCH(gem2v) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t n : {32, 100, 300, 4000}) {
      problem<T> q(n);
      // The combined routine does both products in one call; the other closure does them one after
      // the other on the same data, so apart / both tells what joining them gains.
      const auto [both, apart] = bench::side_by_side(
          [&] {
            gem2v_of(T{})(&n, &n, &q.alpha, q.a.data(), &n, q.x.data(), &q.one, q.x2.data(), &q.one, &q.alpha,
                q.y.data(), &q.one, q.y2.data(), &q.one);
          },
          [&] {
            gemv(transposition::none, n, n, q.alpha, q.a.data(), n, q.x.data(), 1, q.alpha, q.y.data(), 1);
            gemv(transposition::conjugated, n, n, q.alpha, q.a.data(), n, q.x2.data(), 1, q.alpha, q.y2.data(), 1);
          });
      char remark[40];
      std::snprintf(remark, sizeof remark, "gemv twice: %.2f times as long", apart / both);
      // Every element is used twice, so in cache even real matrices are held against the
      // arithmetic peak. From memory the bytes still count once, as for a single pass.
      row<T>("gem2v " + p, "n = " + std::to_string(n), both, n * n, 2, remark);
    }
  });
}

// A plain product or solution for any storage: a column either reaches its rows or gathers them.
template<bool Solve, class T, class Columns>
static inline void plain_triangular(const triangular_options& o, int64_t n, const Columns& column, T* x, int64_t incx) {
  // Operation and triangle become template arguments here, so the choices that depend on them are
  // settled before the loops run.
  with_case<T>(o, [&]<transposition Op, triangle Stored>() {
    constexpr bool upper = Stored == triangle::upper, gathers = Op != transposition::none;
    with_walk(n, x, incx, [=, unit = o.unit](auto x) {
      for (int64_t s = 0; s < n; ++s) {
        // The order makes the update in place possible. An upper product under N ascends: column j
        // adds to rows above it and finds x[j] still unchanged. The upper solution under N
        // descends, because x[j] is final only once all later columns are subtracted. Transposing
        // turns either order round, and so does a lower triangle. The range from first to end
        // leaves out the diagonal.
        const int64_t j = (upper != Solve) != gathers ? s : n - 1 - s, first = upper ? column.first(j) : j + 1,
                      end = upper ? j : column.end(j);
        const T* const a = column(j);
        T t = x[j];
        if constexpr (gathers) {
          // A product scales x[j] by the diagonal before it gathers, whereas a solution subtracts
          // everything known first and divides last. A unit diagonal is never read.
          if (!Solve && !unit) t = a[j] * t;
          for (int64_t i = first; i < end; ++i) t = Solve ? t - a[i] * x[i] : t + a[i] * x[i];
          x[j] = Solve && !unit ? quotient(t, a[j]) : t;
        } else {
          // In a solution the division must come before the column is used, since the other rows
          // need the solved x[j]. A product spreads the old x[j] and applies the diagonal only
          // when it stores the result.
          if (Solve && !unit) t = quotient(t, a[j]);
          for (int64_t i = first; i < end; ++i) x[i] = Solve ? x[i] - a[i] * t : x[i] + a[i] * t;
          x[j] = Solve || unit ? t : a[j] * t;
        }
      }
    });
  });
}
template<bool Solve, class T>
__attribute__((noinline)) static void plain_full(const char* uplo, const char* trans, const char* diag,
    const int64_t* n, const T* a, const int64_t* lda, T* x, const int64_t* incx) {
  const triangular_options o{*uplo, *trans, *diag};
  plain_triangular<Solve>(o, *n, full_columns<const T>{a, *lda, *n, o.stored}, x, *incx);
}
template<bool Solve, class T>
__attribute__((noinline)) static void plain_band(const char* uplo, const char* trans, const char* diag,
    const int64_t* n, const int64_t* k, const T* a, const int64_t* lda, T* x, const int64_t* incx) {
  const triangular_options o{*uplo, *trans, *diag};
  // The same loops run on a band, whose column bounds confine them to k diagonals beside the main
  // one.
  plain_triangular<Solve>(o, *n, triangular_band(a, *lda, *n, *k, o.stored), x, *incx);
}

// Triangles, held against plain loops and against general products: percent of their speed.
BENCH(triangular) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t n : {8, 32, 1000, 4000})
      for (const char* uplo : {"U", "L"}) {
        problem<T> q(n);
        std::fill(q.a.begin(), q.a.end(), T{});  // the unit matrix in both storages: x keeps its size
        std::vector<T> ap(n * (n + 1) / 2);
        // The diagonal of column j, for n = 4 and j = 2: element 10 in full storage, 5 in the
        // packed upper triangle after columns of one and two elements, and 7 in the packed lower
        // one after columns of four and three.
        for (int64_t j = 0; j < n; ++j)
          q.a[j * (n + 1)] = ap[*uplo == 'U' ? j * (j + 3) / 2 : j * (2 * n - j + 1) / 2] = T{1};
        // The fixed "N" declares a diagonal that is not implied, so the routines have to read it
        // and multiply or divide by it.
        const auto full = [&](auto routine, const char* trans) {
          return [&, routine, trans] { routine(uplo, trans, "N", &n, q.a.data(), &n, q.x.data(), &q.one); };
        };
        const auto packed = [&](auto routine, const char* trans) {
          return [&, routine, trans] { routine(uplo, trans, "N", &n, ap.data(), q.x.data(), &q.one); };
        };
        const auto general = [&](transposition op) {
          return [&, op] { gemv(op, n, n, q.alpha, q.a.data(), n, q.x.data(), 1, q.alpha, q.y.data(), 1); };
        };
        const auto [multiply, solve] = triangular_of(T{});
        const auto [multiply_packed, solve_packed] = packed_triangular_of(T{});
        // The indices below rely on this order: 0 to 7 are the routines in pairs of N and T, 8 and
        // 9 the general products, 10 to 13 the plain loops, products before solutions. Packed
        // routines are compared with the plain loops on full storage.
        const auto times = bench::side_by_side(full(multiply, "N"), full(multiply, "T"), packed(multiply_packed, "N"),
            packed(multiply_packed, "T"), full(solve, "N"), full(solve, "T"), packed(solve_packed, "N"),
            packed(solve_packed, "T"), general(transposition::none), general(transposition::transposed),
            full(plain_full<false, T>, "N"), full(plain_full<false, T>, "T"), full(plain_full<true, T>, "N"),
            full(plain_full<true, T>, "T"));
        const char* const names[] = {"trmv ", "tpmv ", "trsv ", "tpsv "};
        for (int i = 0; i < 8; ++i) {
          char remark[60];
          // A triangle has (1 + 1 / n) / 2 of the square's elements, and the factor allows for
          // that: at n = 8 a routine that takes as long as gemv runs at 56 % of its speed.
          std::snprintf(remark, sizeof remark, "%.0f %% of gemv, ", 50 * (1 + 1. / n) * times[8 + i % 2] / times[i]);
          row<T>(names[i / 2] + p + " " + uplo + (i % 2 ? " T" : " N"), "n = " + std::to_string(n), times[i],
              n * (n + 1) / 2, 1, remark + times_as_long(times[10 + i / 4 * 2 + i % 2], times[i]));
        }
      }
  });
}

BENCH(bands_of_triangles) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t k : {1, 3, 8})
      for (const char* uplo : {"U", "L"}) {
        const int64_t n = 32, lda = k + 1;
        problem<T> q(n);
        std::fill(q.a.begin(), q.a.end(), T{});  // the unit matrix
        // In band storage the diagonal is the last row of an upper triangle and the first of a
        // lower one: for k = 3 and j = 2, element 11 or 8.
        for (int64_t j = 0; j < n; ++j) q.a[j * lda + (*uplo == 'U' ? k : 0)] = T{1};
        const auto call = [&](auto routine, const char* trans) {
          return [&, routine, trans] { routine(uplo, trans, "N", &n, &k, q.a.data(), &lda, q.x.data(), &q.one); };
        };
        const auto [multiply, solve] = banded_triangular_of(T{});
        // The plain loops follow in the order of the routines, so the partner of times[i] is
        // times[4 + i].
        const auto times = bench::side_by_side(call(multiply, "N"), call(multiply, "T"), call(solve, "N"),
            call(solve, "T"), call(plain_band<false, T>, "N"), call(plain_band<false, T>, "T"),
            call(plain_band<true, T>, "N"), call(plain_band<true, T>, "T"));
        for (int i = 0; i < 4; ++i)
          row<T>((i / 2 ? "tbsv " : "tbmv ") + p + " " + uplo + (i % 2 ? " T" : " N"),
              "n = 32, k = " + std::to_string(k), times[i], n * lda, 1, times_as_long(times[4 + i], times[i]));
      }
  });
}
