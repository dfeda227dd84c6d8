// Updates of rank one and two: general, and of a symmetric or Hermitian matrix by its triangle, full or packed.
// Every element is made once, by one of few formulas; everything else is the walk to it.
#include "blas/level1/level1.h"
#include "columns.h"
#include "qor_blas_level2.h"
#include "qor_core.h"
#include "vectors.h"

namespace qor {
namespace {

// column[i] := formula(column[i], x[i], y[i]) for rows `from` .. `to` - 1, registers of them at a time.
template<class T, class X, class Y, class Formula> inline void for_rows(int64_t from, int64_t to, T* column, X x, Y y, const Formula& formula) {
  constexpr int L = lanes_per_register<T>;
  const contiguous<T> a{column};
  int64_t i = from;
#pragma GCC unroll 2
  for (; i + L <= to; i += L) store_rows<L>(a, i, formula(load_rows<L>(a, i), load_rows<L>(x, i), load_rows<L>(y, i)));
  for (; i < to; ++i) store_rows<1>(a, i, formula(load_rows<1>(a, i), load_rows<1>(x, i), load_rows<1>(y, i)));
}
template<class T, class X> inline void add_column(int64_t from, int64_t to, T* column, X x, T t) {
  const factor<T> f(t);
  for_rows(from, to, column, x, x, [&](auto a, auto v, auto) { return a + f * v; });
}

// The same at unit stride in complex precisions, where the products with re(t) and im(t) join an element one after the
// other, as in AXPY; short columns are done before that would begin.
template<class T> inline void add_complex(int64_t n, T t, const T* x, T* a) {
  if (n > 24) return axpy(n, t, x, 1, a, 1);
  if (is_zero(t)) return;
  const factor<T> f(t);
  const bool forms_last_product = std::is_same_v<T, cfloat> && n % 2 == 1;
  if (forms_last_product) --n;
  const contiguous<const T> from{x};
  for_rows(0, n, a, from, from, [&](auto old, auto v, auto) { return subtract_add(old + f.re * v, f.im * swap_parts(v)); });
  if (forms_last_product) a[n] += t * x[n];
}

// K columns of a general matrix side by side, with their factors: what is loaded of x serves them all, and the memory is
// kept busy. Complex products join as in AXPY when x is contiguous.
template<int K, class T, class X> inline __attribute__((always_inline)) void add_to_columns(int64_t m, T* a, int64_t lda, X x, const T (&t)[K]) {
  constexpr int L = lanes_per_register<T>;
  constexpr bool in_turn = is_complex<T> && std::is_same_v<X, contiguous<const T>>;
  factor<T> f[K];
  T* column[K];
  for (int c = 0; c < K; ++c) f[c] = factor<T>(t[c]), column[c] = a + c * lda;
  int64_t i = 0;
  if constexpr (!is_complex<T>)
    for (; i + 2 * L <= m; i += 2 * L) {               // two registers at a time: their stores share a line of the cache
      const auto v = load_rows<L>(x, i), w = load_rows<L>(x, i + L);
#pragma GCC unroll 8
      for (int c = 0; c < K; ++c) {
        store(column[c] + i, load<register_of<T>>(column[c] + i) + f[c] * v);
        store(column[c] + i + L, load<register_of<T>>(column[c] + i + L) + f[c] * w);
      }
    }
  for (; i + L <= m; i += L) {
    const auto v = load_rows<L>(x, i);
#pragma GCC unroll 8
    for (int c = 0; c < K; ++c) {
      const auto old = load<register_of<T>>(column[c] + i);
      if constexpr (in_turn) store(column[c] + i, subtract_add(old + f[c].re * v, f[c].im * swap_parts(v)));
      else store(column[c] + i, old + f[c] * v);
    }
  }
  for (; i < m; ++i)
    for (int c = 0; c < K; ++c) store_one(column[c] + i, load_one(column[c] + i) + f[c] * load_rows<1>(x, i));
}

// A column is left out whose factor of y is zero or, as in AXPY, whose product with alpha is.
template<bool SkipZeros, bool Conjugate, int... Groups, class T, class X>
__attribute__((noinline)) void add_outer_product(int64_t m, int64_t n, const T& alpha_at, X x, const T* y, int64_t incy, T* a, int64_t lda) {
  constexpr bool like_axpy = SkipZeros && (!is_complex<T> || std::is_same_v<X, contiguous<const T>>);
  const factor<T> alpha(alpha_at);
  // The next k columns, if there are as many and none might be left out; a single one decides for itself.
  const auto next = [&](auto k) __attribute__((always_inline)) {
    if (n < k) return false;
    T t[k];
    auto count = register_of<T>{} == register_of<T>{};
    for (int c = 0; c < k; ++c) {
      auto y_c = load_one(y + c * incy);
      if constexpr (Conjugate) y_c = conj_parts(y_c);
      const auto product = alpha * y_c;
      t[c] = lane<T, lanes_per_register<T>>(product, 0);
      const auto size = absolute(product);
      if constexpr (is_complex<T>) count &= size + swap_parts(size) > 0;
      else count &= size > 0;
    }
    if (SkipZeros && (k > 1 ? !count[0] : is_zero(*y) || (like_axpy && is_zero(t[0])))) return false;
    add_to_columns(m, a, lda, x, t);
    n -= k, y += k * incy, a += k * lda;
    return true;
  };
  while (n > 0)
    if (!(next(std::integral_constant<int, Groups>{}) || ...)) --n, y += incy, a += lda;
}

template<bool SkipZeros, bool Conjugate, class T>
void general(int64_t m, int64_t n, const T& alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a, int64_t lda) {
  if (m <= 0 || n <= 0 || is_zero(alpha)) return;
  const T* const first = standard_walk(y, n, incy).first;
  if (incx != 1) add_outer_product<SkipZeros, Conjugate, 8, 4, 2, 1>(m, n, alpha, standard_walk(x, m, incx), first, incy, a, lda);
  else if (n >= 8) add_outer_product<SkipZeros, Conjugate, 8, 4, 2, 1>(m, n, alpha, contiguous<const T>{x}, first, incy, a, lda);
  else add_outer_product<SkipZeros, Conjugate, 4, 2, 1>(m, n, alpha, contiguous<const T>{x}, first, incy, a, lda);
}

// The columns of a triangle that one call works on, as a range of a larger one: `outer` rows lie above them in
// an upper triangle, below them in a lower one.
struct part {
  triangle stored;
  int64_t n, outer = 0;
  int64_t order() const { return n + outer; }
  int64_t own(int64_t j) const { return stored == triangle::upper ? outer + j : j; }             // the diagonal's row
  int64_t first(int64_t j) const { return stored == triangle::upper ? 0 : j; }
  int64_t end(int64_t j) const { return stored == triangle::upper ? outer + j + 1 : order(); }
};

template<class T, class Columns>
void one_vector(const part& p, real_of<T> alpha, const T* x_at, int64_t incx, const Columns& column, bool skips_zeros = true) {
  if (p.n <= 0 || alpha == 0) return;
  with_walk(p.order(), x_at, incx, [&](auto x) {
    for (int64_t j = 0; j < p.n; ++j) {
      const int64_t own = p.own(j);
      const T x_j = x[own];
      T* const a = column(j);
      if constexpr (!is_complex<T>) {
        if (!skips_zeros || !is_zero(x_j)) add_column(p.first(j), p.end(j), a, x, x_j * alpha);
      } else if (is_zero(x_j)) a[own].im = 0;
      else {
        const T t = alpha * conj(x_j);
        const auto beside = [&](int64_t from, int64_t to) {
          if (incx == 1) add_complex(to - from, t, x_at + from, a + from);
          else add_column(from, to, a, x, t);
        };
        beside(p.first(j), own), beside(own + 1, p.end(j));
        a[own] = {(x_j.re * t.re - x_j.im * t.im) + a[own].re, 0};
      }
    }
  });
}

// Two products join an element one after the other, or as a sum of their own.
enum class joins { in_turn, together };
template<joins J, class T, class X, class Y> inline void add_columns(int64_t from, int64_t to, T* a, X x, Y y, T t1, T t2) {
  const factor<T> f1(t1), f2(t2);
  for_rows(from, to, a, x, y, [&](auto old, auto u, auto v) {
    if constexpr (J == joins::in_turn) return old + f1 * u + f2 * v;
    else return old + (f1 * u + f2 * v);
  });
}

template<class T, class Columns>
void two_vectors(const part& p, const T& alpha_at, const T* x_at, int64_t incx, const T* y_at, int64_t incy, const Columns& column, bool in_pairs) {
  if (p.n <= 0 || is_zero(alpha_at)) return;
  const T alpha = alpha_at;
  with_walks(p.order(), x_at, incx, p.order(), y_at, incy, [&](auto x, auto y) {
    constexpr joins form = std::is_same_v<decltype(x), contiguous<const T>> ? joins::in_turn : joins::together;
    const auto active = [&](int64_t j) { return !is_zero(x[p.own(j)]) || !is_zero(y[p.own(j)]); };
    const auto add = [&](auto how, int64_t j, int64_t from, int64_t to) {
      const T t1 = alpha * conj(y[p.own(j)]), t2 = conj(alpha * x[p.own(j)]);
      add_columns<decltype(how)::value>(from, to, column(j), x, y, t1, t2);
    };
    constexpr std::integral_constant<joins, form> usual;
    constexpr std::integral_constant<joins, joins::together> together;
    for (int64_t j = 0; j < p.n; ++j) {
      const int64_t own = p.own(j);
      if constexpr (is_complex<T>) {
        T& d = column(j)[own];
        if (!active(j)) { d.im = 0; continue; }
        const T x_j = x[own], y_j = y[own], t1 = alpha * conj(y_j), t2 = conj(alpha * x_j);
        add(usual, j, p.first(j), own), add(usual, j, own + 1, p.end(j));
        d = {((x_j * t1).re + d.re) + (y_j * t2).re, 0};
      } else if (form == joins::together || !in_pairs) {
        if (active(j)) add(usual, j, p.first(j), p.end(j));
      } else if (j + 1 < p.n && active(j) && active(j + 1)) {       // the rows that a pair shares, then the one beside them
        const int64_t from = p.first(j + 1), to = p.end(j);
        add(together, j, from, to), add(together, j + 1, from, to);
        if (p.stored == triangle::upper) add(usual, j + 1, to, to + 1);
        else add(usual, j, from - 1, from);
        ++j;
      } else if (j + 1 < p.n) {
        if (active(j)) add(usual, j, p.first(j), p.end(j));
        if (active(j + 1)) add(usual, j + 1, p.first(j + 1), p.end(j + 1));
        ++j;
      } else if (active(j)) {
        if (p.stored == triangle::upper) add(usual, j, p.first(j), p.end(j));
        else {                                                      // a last diagonal element by itself counts once, doubled
          const T u = x[own], v = y[own];
          column(j)[own] += qor_serv_cbwr_get(1) == 1 ? ((2 * alpha) * u) * v : ((2 * u) * v) * alpha;
          add(usual, j, own + 1, p.end(j));
        }
      }
    }
  });
}

template<class T> full_columns<T> full(const char* uplo, int64_t n, T* a, int64_t lda) { return {a, lda, n, triangle_of(*uplo)}; }

}  // namespace

#define GENERAL(name, T, skips, conjugates)                                                                                   \
  void qor_blas_ry4_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* y, const int64_t* incy, T* a, \
                           const int64_t* lda) { general<skips, conjugates>(*m, *n, *alpha, x, *incx, y, *incy, a, *lda); }
GENERAL(xsger, float, true, false) GENERAL(xdger, double, false, false)
GENERAL(xcgeru, cfloat, true, false) GENERAL(xcgerc, cfloat, true, true)
GENERAL(xzgeru, cdouble, true, false) GENERAL(xzgerc, cdouble, true, true)

#define ONE(full_name, packed_name, T, R)                                                                                     \
  void qor_blas_ry4_##full_name(const char* uplo, const int64_t* n, const R* alpha, const T* x, const int64_t* incx, T* a, const int64_t* lda) { \
    one_vector<T>({triangle_of(*uplo), *n}, *alpha, x, *incx, full(uplo, *n, a, *lda));                                       \
  }                                                                                                                           \
  void qor_blas_ry4_##packed_name(const char* uplo, const int64_t* n, const R* alpha, const T* x, const int64_t* incx, T* ap) { \
    one_vector<T>({triangle_of(*uplo), *n}, *alpha, x, *incx, packed_columns<T>{ap, *n, triangle_of(*uplo)});                 \
  }
ONE(xssyr, sspr, float, float) ONE(xdsyr, dspr, double, double) ONE(cher, chpr, cfloat, float) ONE(zher, zhpr, cdouble, double)

#define TWO(full_name, packed_name, T)                                                                                        \
  void qor_blas_ry4_##full_name(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* y, const int64_t* incy, \
                                T* a, const int64_t* lda) {                                                                   \
    two_vectors<T>({triangle_of(*uplo), *n}, *alpha, x, *incx, y, *incy, full(uplo, *n, a, *lda), true);                      \
  }                                                                                                                           \
  void qor_blas_ry4_##packed_name(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* y, const int64_t* incy, \
                                  T* ap) {                                                                                    \
    two_vectors<T>({triangle_of(*uplo), *n}, *alpha, x, *incx, y, *incy, packed_columns<T>{ap, *n, triangle_of(*uplo)}, false); \
  }
TWO(xssyr2, sspr2, float) TWO(xdsyr2, dspr2, double) TWO(cher2, chpr2, cfloat) TWO(zher2, zhpr2, cdouble)

// An upper piece updates columns whose vector element is zero, too.
#define PIECES(p, T)                                                                                                          \
  void qor_blas_ry4_x##p##syr_in_thread(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, T* a, const int64_t* lda, \
                                        const int64_t* outer) {                                                               \
    one_vector<T>({triangle_of(*uplo), *n, *outer}, *alpha, x, *incx, full(uplo, *n, a, *lda), triangle_of(*uplo) == triangle::lower); \
  }                                                                                                                           \
  void qor_blas_ry4_x##p##syr2_in_thread(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* y, \
                                         const int64_t* incy, T* a, const int64_t* lda, const int64_t* outer) {               \
    two_vectors<T>({triangle_of(*uplo), *n, *outer}, *alpha, x, *incx, y, *incy, full(uplo, *n, a, *lda), true);              \
  }
FOR_REAL(PIECES)

}  // namespace qor
