// Products and updates of a matrix and vectors. What binds them is the loading of the matrix, from memory or, for
// real ones, from the first cache; complex ones in cache are bound by arithmetic. Where small sizes matter, a
// plain loop down the columns runs beside them.
#include "bench.h"
#include "blas/level2/level2.h"
#include "qor_blas_level2.h"

using namespace qor;

namespace {

// A row for a pass over `elements` stored elements, each of which is multiplied and added `uses` times.
template<class T> void row(const std::string& operation, const std::string& size, double seconds, int64_t elements, int uses = 1, const std::string& remark = "") {
  const auto& machine = bench::machine();
  const double bytes = double(elements * sizeof(T)), flops = double(elements) * uses * (is_complex<T> ? 8 : 2);
  if (bytes > 32e6) bench::row(operation, size, seconds, bytes, bench::unit::bytes, machine.read, remark);
  else if (!is_complex<T> && uses == 1) bench::row(operation, size, seconds, bytes, bench::unit::bytes, machine.load, remark);
  else bench::row(operation, size, seconds, flops, bench::unit::flops, bench::peak<T>(), remark);
}

// Runs work(letter, T{}) for every precision.
template<class Work> void in_each_precision(const Work& work) {
#define RUN(p, T) work(std::string(#p), T{});
  FOR_ALL(RUN)
#undef RUN
}

template<class T> struct problem {                   // a square matrix or its band, and two pairs of vectors
  int64_t n, one = 1;
  T alpha{1};
  std::vector<T> a, x, y, x2, y2;
  explicit problem(int64_t n) : n(n), a(n * n, T{0.01f}), x(n, T{1}), y(n), x2(n, T{1}), y2(n) {}
};

std::string times_as_long(double plain, double ours) {
  char text[40];
  std::snprintf(text, sizeof text, "plain loop: %.2f times as long", plain / ours);
  return text;
}

template<class T> __attribute__((noinline)) void plain_columns(int64_t n, const T& alpha, const T* a, const T* x, T* y) {
  for (int64_t j = 0; j < n; ++j) {
    const T t = alpha * x[j];
    for (int64_t i = 0; i < n; ++i) y[i] = y[i] + a[i + j * n] * t;
  }
}

template<class T> __attribute__((noinline)) void plain_dots(int64_t n, const T& alpha, const T* a, const T* x, T* y) {
  for (int64_t j = 0; j < n; ++j) {
    T dot = {};
    for (int64_t i = 0; i < n; ++i) dot = dot + a[i + j * n] * x[i];
    y[j] = y[j] + alpha * dot;
  }
}
template<class T> __attribute__((noinline)) void plain_update(int64_t n, const T& alpha, const T* x, const T* y, T* a) {
  for (int64_t j = 0; j < n; ++j) {
    const T t = alpha * y[j];
    for (int64_t i = 0; i < n; ++i) a[i + j * n] = a[i + j * n] + x[i] * t;
  }
}

constexpr auto ger_of(float) { return qor_blas_ry4_xsger; }
constexpr auto ger_of(double) { return qor_blas_ry4_xdger; }
constexpr auto ger_of(cfloat) { return qor_blas_ry4_xcgeru; }
constexpr auto ger_of(cdouble) { return qor_blas_ry4_xzgeru; }
constexpr auto gbmv_of(float) { return qor_blas_ry4_sgbmv; }
constexpr auto gbmv_of(double) { return qor_blas_ry4_dgbmv; }
constexpr auto gbmv_of(cfloat) { return qor_blas_ry4_cgbmv; }
constexpr auto gbmv_of(cdouble) { return qor_blas_ry4_zgbmv; }
constexpr auto gem2v_of(float) { return qor_blas_ry4_sgem2vu; }
constexpr auto gem2v_of(double) { return qor_blas_ry4_dgem2vu; }
constexpr auto gem2v_of(cfloat) { return qor_blas_ry4_cgem2vc; }
constexpr auto gem2v_of(cdouble) { return qor_blas_ry4_zgem2vc; }
#define UPDATES(T, one, two) constexpr auto one_vector_of(T) { return qor_blas_ry4_##one; } constexpr auto two_vectors_of(T) { return qor_blas_ry4_##two; }
UPDATES(float, xssyr, xssyr2) UPDATES(double, xdsyr, xdsyr2) UPDATES(cfloat, cher, cher2) UPDATES(cdouble, zher, zher2)
#define GENERAL(p, T) constexpr auto gemv_of(T) { return qor_blas_ry4_x##p##gemv; }
FOR_ALL(GENERAL)
#undef GENERAL
#define TRIANGULAR(p, T)                                                                                                            \
  constexpr auto triangular_of(T) { return std::array{qor_blas_ry4_x##p##trmv, qor_blas_ry4_x##p##trsv}; }                    \
  constexpr auto packed_triangular_of(T) { return std::array{qor_blas_ry4_##p##tpmv, qor_blas_ry4_##p##tpsv}; }                      \
  constexpr auto banded_triangular_of(T) { return std::array{qor_blas_ry4_##p##tbmv, qor_blas_ry4_##p##tbsv}; }
FOR_ALL(TRIANGULAR)
#undef TRIANGULAR

}  // namespace

// In cache from n = 100 on, and from memory, a product is held against bare loads of the same matrix; complex ones in
// cache, which arithmetic binds, against its peak.
BENCH(gemv) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t n : {4, 8, 16, 32, 100, 200, 300, 400, 4000}) {
      problem<T> q(n);
      const auto product = [&](const char* trans) {
        return [&, trans] { gemv_of(T{})(trans, &n, &n, &q.alpha, q.a.data(), &n, q.x.data(), &q.one, &q.alpha, q.y.data(), &q.one); };
      };
      const int64_t bytes = n * n * sizeof(T);
      const auto [loads, none, transposed, columns, dots] = bench::side_by_side(
          [&] { bench::load_all(q.a.data(), bytes); }, product("N"), product("T"),
          [&] { plain_columns(n, q.alpha, q.a.data(), q.x.data(), q.y.data()); }, [&] { plain_dots(n, q.alpha, q.a.data(), q.x.data(), q.y.data()); });
      const auto show = [&](const char* trans, double seconds, double plain) {
        const std::string name = "gemv " + p + trans, size = "n = " + std::to_string(n), remark = times_as_long(plain, seconds);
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
      q.alpha = T{1e-9f};
      const auto [update, plain] = bench::side_by_side(
          [&] { ger_of(T{})(&n, &n, &q.alpha, q.x.data(), &q.one, q.x2.data(), &q.one, q.a.data(), &n); },
          [&] { plain_update(n, q.alpha, q.x.data(), q.x2.data(), q.a.data()); });
      const double limit = n < 1000 ? bench::machine().load : bench::machine().copy;
      bench::row("ger " + p, "n = " + std::to_string(n), update, 2. * sizeof(T) * n * n, bench::unit::bytes, limit, times_as_long(plain, update));
    }
  });
}

// The same for a triangle, with one vector and with two.
template<bool Upper, class T> __attribute__((noinline)) static void plain_triangle(int64_t n, real_of<T> alpha, const T* x, const T* y, T* a) {
  for (int64_t j = 0; j < n; ++j) {
    const T t = alpha * conj(x[j]), u = y ? alpha * conj(y[j]) : T{};
    T* const column = a + j * n;
    const int64_t first = Upper ? 0 : j, end = Upper ? j + 1 : n;
    if (y) for (int64_t i = first; i < end; ++i) column[i] = column[i] + x[i] * u + y[i] * t;
    else for (int64_t i = first; i < end; ++i) column[i] = column[i] + x[i] * t;
    if constexpr (is_complex<T>) column[j].im = 0;
  }
}
BENCH(updates_of_triangles) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t n : {4, 8, 16, 32, 100, 1000, 4000})
      for (const bool upper : {true, false}) {
        const char* const uplo = upper ? "U" : "L";
        problem<T> q(n);
        const real_of<T> tiny = 1e-9f;
        q.alpha = T{tiny};
        const auto plain = [&](const T* y) {
          return [&, y] { (upper ? plain_triangle<true, T> : plain_triangle<false, T>)(n, tiny, q.x.data(), y, q.a.data()); };
        };
        const auto [one, two, plain_one, plain_two] = bench::side_by_side(
            [&] { one_vector_of(T{})(uplo, &n, &tiny, q.x.data(), &q.one, q.a.data(), &n); },
            [&] { two_vectors_of(T{})(uplo, &n, &q.alpha, q.x.data(), &q.one, q.x2.data(), &q.one, q.a.data(), &n); }, plain(nullptr), plain(q.x2.data()));
        const double limit = n < 2000 ? bench::machine().load : bench::machine().copy, bytes = double(sizeof(T)) * n * (n + 1);
        const std::string name = is_complex<T> ? "her" : "syr", size = "n = " + std::to_string(n);
        bench::row(name + " " + p + " " + uplo, size, one, bytes, bench::unit::bytes, limit, times_as_long(plain_one, one));
        bench::row(name + "2 " + p + " " + uplo, size, two, bytes, bench::unit::bytes, limit, times_as_long(plain_two, two));
      }
  });
}

BENCH(gbmv) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t k : {1, 4, 16, 100}) {          // diagonals on each side
      const int64_t n = 1000, lda = 2 * k + 1;
      problem<T> q(n);
      const auto product = [&](const char* trans) {
        return [&, trans] { gbmv_of(T{})(trans, &n, &n, &k, &k, &q.alpha, q.a.data(), &lda, q.x.data(), &q.one, &q.alpha, q.y.data(), &q.one); };
      };
      const auto plain = [&] {
        for (int64_t j = 0; j < n; ++j) {
          const T t = q.alpha * q.x[j], *a = q.a.data() + j * lda + k - j;
          for (int64_t i = std::max<int64_t>(0, j - k), end = std::min(n, j + k + 1); i < end; ++i) q.y[i] = q.y[i] + a[i] * t;
        }
      };
      const auto [none, transposed, columns] = bench::side_by_side(product("N"), product("T"), plain);
      const std::string size = "n = 1000, k = " + std::to_string(k);
      row<T>("gbmv " + p + " N", size, none, n * lda, 1, times_as_long(columns, none));
      row<T>("gbmv " + p + " T", size, transposed, n * lda);
    }
  });
}

BENCH(gem2v) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t n : {32, 100, 300, 4000}) {
      problem<T> q(n);
      const auto [both, apart] = bench::side_by_side(
          [&] {
            gem2v_of(T{})(&n, &n, &q.alpha, q.a.data(), &n, q.x.data(), &q.one, q.x2.data(), &q.one, &q.alpha, q.y.data(), &q.one, q.y2.data(), &q.one);
          },
          [&] {
            gemv(transposition::none, n, n, q.alpha, q.a.data(), n, q.x.data(), 1, q.alpha, q.y.data(), 1);
            gemv(transposition::conjugated, n, n, q.alpha, q.a.data(), n, q.x2.data(), 1, q.alpha, q.y2.data(), 1);
          });
      char remark[40];
      std::snprintf(remark, sizeof remark, "gemv twice: %.2f times as long", apart / both);
      row<T>("gem2v " + p, "n = " + std::to_string(n), both, n * n, 2, remark);
    }
  });
}

// Triangles, held against plain loops down the columns and against general products: percent of their speed.
BENCH(triangular) {
  in_each_precision([]<class T>(const std::string& p, T) {
    for (const int64_t n : {8, 32, 1000, 4000})
      for (const bool upper : {true, false}) {
        const char* const uplo = upper ? "U" : "L";
        problem<T> q(n);
        std::fill(q.a.begin(), q.a.end(), T{});        // the unit matrix in both storages: x keeps its size
        std::vector<T> ap(n * (n + 1) / 2);
        for (int64_t j = 0; j < n; ++j) q.a[j * (n + 1)] = ap[upper ? j * (j + 3) / 2 : j * (2 * n - j + 1) / 2] = T{1};
        const auto full = [&](int solve, const char* trans) {
          return [&, solve, trans] { triangular_of(T{})[solve](uplo, trans, "N", &n, q.a.data(), &n, q.x.data(), &q.one); };
        };
        const auto packed = [&](int solve, const char* trans) {
          return [&, solve, trans] { packed_triangular_of(T{})[solve](uplo, trans, "N", &n, ap.data(), q.x.data(), &q.one); };
        };
        const auto general = [&](transposition op) {
          return [&, op] { gemv(op, n, n, q.alpha, q.a.data(), n, q.x.data(), 1, q.alpha, q.y.data(), 1); };
        };
        const auto plain = [&](bool solve) {
          return [&, solve] {
            for (int64_t s = 0; s < n; ++s) {
              const int64_t j = upper != solve ? s : n - 1 - s;
              const T* const a = q.a.data() + j * n;
              const T t = solve ? quotient(q.x[j], a[j]) : q.x[j];
              for (int64_t i = upper ? 0 : j + 1, end = upper ? j : n; i < end; ++i) q.x[i] = solve ? q.x[i] - a[i] * t : q.x[i] + a[i] * t;
              q.x[j] = solve ? t : a[j] * t;
            }
          };
        };
        const auto times = bench::side_by_side(full(0, "N"), full(0, "T"), packed(0, "N"), packed(0, "T"), full(1, "N"), full(1, "T"),
                                               packed(1, "N"), packed(1, "T"), general(transposition::none),
                                               general(transposition::transposed), plain(false), plain(true));
        const char* const names[] = {"trmv ", "tpmv ", "trsv ", "tpsv "};
        for (int i = 0; i < 8; ++i) {
          char remark[60];
          std::snprintf(remark, sizeof remark, "%.0f %% of gemv, ", 50 * (1 + 1. / n) * times[8 + i % 2] / times[i]);
          row<T>(names[i / 2] + p + " " + uplo + (i % 2 ? " T" : " N"), "n = " + std::to_string(n), times[i], n * (n + 1) / 2, 1,
                 remark + times_as_long(times[10 + i / 4], times[i]));
        }
      }
  });
}

// Small triangular bands beside plain loops down their columns. A column either reaches its rows or gathers them.
template<class T> __attribute__((noinline)) static void plain_band(bool solve, bool gathers, bool upper, int64_t n, int64_t k, const T* band, T* x) {
  for (int64_t s = 0; s < n; ++s) {
    const int64_t j = (upper != solve) != gathers ? s : n - 1 - s, first = upper ? std::max<int64_t>(0, j - k) : j + 1, end = upper ? j : std::min(n, j + k + 1);
    const T* const a = band + j * (k + 1) + (upper ? k : 0) - j;
    T t = solve && !gathers ? quotient(x[j], a[j]) : x[j];
    if (gathers) {
      if (!solve) t = a[j] * t;
      for (int64_t i = first; i < end; ++i) t = solve ? t - a[i] * x[i] : t + a[i] * x[i];
      x[j] = solve ? quotient(t, a[j]) : t;
    } else {
      for (int64_t i = first; i < end; ++i) x[i] = solve ? x[i] - a[i] * t : x[i] + a[i] * t;
      x[j] = solve ? t : a[j] * t;
    }
  }
}

BENCH(bands_of_triangles) {
  in_each_precision([]<class T>(const std::string& p, T) {
    const int64_t n = 32, k = 8, lda = k + 1;
    for (const bool upper : {true, false}) {
      const char* const uplo = upper ? "U" : "L";
      problem<T> q(n);
      std::fill(q.a.begin(), q.a.end(), T{});          // the unit matrix
      for (int64_t j = 0; j < n; ++j) q.a[j * lda + (upper ? k : 0)] = T{1};
      const auto ours = [&](int solve, const char* trans) {
        return [&, solve, trans] { banded_triangular_of(T{})[solve](uplo, trans, "N", &n, &k, q.a.data(), &lda, q.x.data(), &q.one); };
      };
      const auto plain = [&](bool solve, bool gathers) { return [&, solve, gathers] { plain_band(solve, gathers, upper, n, k, q.a.data(), q.x.data()); }; };
      const auto times = bench::side_by_side(ours(0, "N"), ours(0, "T"), ours(1, "N"), ours(1, "T"), plain(false, false), plain(false, true), plain(true, false), plain(true, true));
      for (int i = 0; i < 4; ++i)
        row<T>((i / 2 ? "tbsv " : "tbmv ") + p + " " + uplo + (i % 2 ? " T" : " N"), "n = 32, k = 8", times[i], n * lda, 1, times_as_long(times[4 + i], times[i]));
    }
  });
}
