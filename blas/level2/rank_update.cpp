// Updates of rank one and two: general, and of a symmetric or Hermitian matrix by its triangle, full or packed.
// Every element is made once, by one of few formulas; everything else is the walk to it.
#include "numeric/caches.h"
#include "numeric/options.h"
#include "passes.h"
#include "qor_blas_level2.h"
#include "qor_core.h"

namespace qor::blas {
namespace {

// The same rows of one vector, or of two: a register of them, or a single one.
template<class T, int Vectors> struct rows {
  register_of<T> of[Vectors];
};
template<int Rows, class X, int Vectors> inline auto load_each(const X (&x)[Vectors], int64_t i) {
  rows<std::decay_t<decltype(x[0][i])>, Vectors> loaded;
  for (int v = 0; v < Vectors; ++v) loaded.of[v] = load_rows<Rows>(x[v], i);
  return loaded;
}

// What an element takes from its row: the product with its column's factor ...
template<class T> struct product {
  factor<T> by;
  register_of<T> operator()(const register_of<T>& old, const rows<T, 1>& x) const { return old + by * x.of[0]; }
  product rest() const { return *this; }  // for rows that fill no register
};
// ... whose parts with re(t) and im(t) join it one after the other, as in AXPY ...
template<class T> struct product_in_parts {
  factor<T> by;
  register_of<T> operator()(const register_of<T>& old, const rows<T, 1>& x) const {
    return by.add_by_parts(old, x.of[0]);
  }
  auto rest() const {
    if constexpr (lanes_per_register<T> == 1) return *this;
    else return product<T>{by};
  }
};
// ... or two products, with x and y, that join it one after the other or as a sum of their own.
enum class joins { in_turn, together };
template<joins J, class T> struct two_products {
  factor<T> by_x, by_y;
  register_of<T> operator()(const register_of<T>& old, const rows<T, 2>& x) const {
    if constexpr (J == joins::in_turn) return old + by_x * x.of[0] + by_y * x.of[1];
    else return old + (by_x * x.of[0] + by_y * x.of[1]);
  }
  two_products rest() const { return *this; }
};

template<int Rows, class T, class Term, int Vectors>
inline QOR_INLINE void add_to(T* column, int64_t i, const Term& term, const rows<T, Vectors>& x) {
  const contiguous<T> a{column};
  store_rows<Rows>(a, i, term(load_rows<Rows>(a, i), x));
}

// K columns side by side, each with its terms. What is loaded of the vectors serves
// all of them, and the memory is kept busy.
template<int K, class Term, class X, int Vectors> struct columns {
  using T = std::decay_t<decltype(std::declval<X>()[0])>;
  static constexpr int L = lanes_per_register<T>, line = per_cache_line<T>;
  static constexpr int some =
      is_complex<T> && Vectors == 2 ? 1 : 2;  // registers at a time: their stores share a line of the cache
  X x[Vectors];
  T* at[K];
  Term term[K];

  template<int Registers> QOR_INLINE void add(int64_t i) const {
    rows<T, Vectors> v[Registers];
    for (int r = 0; r < Registers; ++r) v[r] = load_each<L>(x, i + r * L);
#pragma GCC unroll 8
    for (int c = 0; c < K; ++c)
      for (int r = 0; r < Registers; ++r) add_to<L>(at[c], i + r * L, term[c], v[r]);
  }
  // Whole lines of the cache; each column asks for rows that follow.
  __attribute__((noinline)) int64_t add_lines(int64_t i, int64_t end) const {
    const columns own = *this;  // a copy that no store to a column can change
    const prefetcher<T, K> ahead(i, end, at[K - 1] - at[K - 2]);
    while (i + line <= end) {
      for (T* const c : own.at) __builtin_prefetch(c + ahead.of(i));
#pragma GCC unroll 1
      for (const int64_t next = i + line; i < next; i += some * L) own.template add<some>(i);
    }
    return i;
  }
  QOR_INLINE void add_rows(int64_t i, int64_t end) const {
    if constexpr (K > 1 && std::is_same_v<X, contiguous<const T>>)
      if (end - i >= 8 * line)
        i = columns(*this).add_lines(i, end);  // a copy again, or this one would have to be in memory
    for (; i + some * L <= end; i += some * L) add<some>(i);
    if constexpr (some > 1)
      if (i + L <= end) add<1>(i), i += L;
#pragma GCC unroll 1
    for (int left = 1; left < L && i < end; ++left, ++i) {
      const auto v = load_each<1>(x, i);
      for (int c = 0; c < K; ++c) add_to<1>(at[c], i, term[c].rest(), v);
    }
  }
};

// How a complex product with x joins: when x is contiguous, as in AXPY.
template<class T, class X> inline constexpr bool in_parts = is_complex<T> && std::is_same_v<X, contiguous<const T>>;
template<class T, class X> using product_with = std::conditional_t<in_parts<T, X>, product_in_parts<T>, product<T>>;

// Neither zero nor what infinity makes of zero
template<class T> inline bool is_certain(const T& t) {
  return __builtin_islessgreater(real(t), 0) || __builtin_islessgreater(imag(t), 0);
}

// A column is left out whose factor of y is zero or, as in AXPY, whose product with alpha is.
template<bool SkipZeros, bool Conjugate, class T, class X>
__attribute__((noinline)) void add_outer_product(
    int64_t m, int64_t n, const T& alpha_at, X x, const T* y, int64_t incy, T* a, int64_t lda) {
  constexpr bool like_axpy = SkipZeros && (!is_complex<T> || std::is_same_v<X, contiguous<const T>>);
  const T alpha = alpha_at;
  // The next k columns, if there are as many and none might be left out; a single one decides for itself.
  const auto next = [&](auto k) QOR_INLINE {
    if (n < k) return false;
    T t[k];
    for (int c = 0; c < k; ++c) {
      t[c] = alpha * conj_if<Conjugate>(y[c * incy]);
      if (SkipZeros && k > 1 && !is_certain(t[c])) return false;
    }
    if (SkipZeros && k == 1 && (is_zero(*y) || (like_axpy && is_zero(t[0])))) return false;
    columns<k, product_with<T, X>, X, 1> all;
    all.x[0] = x;
    for (int c = 0; c < k; ++c) all.at[c] = a + c * lda, all.term[c].by = factor<T>(t[c]);
    all.add_rows(0, m);
    n -= k, y += k * incy, a += k * lda;
    return true;
  };
  while (n > 0)
    if (!(next(constant<4>) || next(constant<2>) || next(constant<1>))) --n, y += incy, a += lda;
}

template<bool SkipZeros, bool Conjugate, class T>
void general(
    int64_t m, int64_t n, const T& alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a, int64_t lda) {
  if (m <= 0 || n <= 0 || is_zero(alpha)) return;
  const T* const first = standard_walk(y, n, incy).first;
  with_walk(m, x, incx,
      [=, &alpha](auto x) QOR_INLINE { add_outer_product<SkipZeros, Conjugate>(m, n, alpha, x, first, incy, a, lda); });
}

// Where the columns of a triangle begin: at[i] is an element of row i. Full ones stand lda apart, packed ones by a
// distance that grows or shrinks.
template<int Growth, class T> struct column_walk {
  T* at;
  int64_t distance;
  template<int K> void take(T* (&column)[K]) {
    for (int c = 0; c < K; ++c) column[c] = at, at += distance, distance += Growth;
  }
};

// n columns of a triangle can be a range of a larger one: `outer` rows lie above them in an upper triangle, below them
// in a lower one. What the functions take fits in registers, which a small triangle needs.

// Offers group(j, K) four columns or two from j on, if there are as many; where it refuses, it gets two one by one.
template<bool Fours, class Group> inline QOR_INLINE void offer_groups(int64_t n, const Group& group) {
  for (int64_t j = 0; j < n;) {
    if (Fours && j + 4 <= n && group(j, constant < Fours ? 4 : 1 >)) j += 4;
    else if (j + 2 <= n && group(j, constant<2>)) j += 2;
    else {
      group(j, constant<1>);
      if (j + 1 < n) group(j + 1, constant<1>);
      j += 2;
    }
  }
}

// The square on the diagonal: element(r, c, rows, their elements of the vectors) for one row of it or two. Two real
// ones go together, but for a diagonal element that is `apart`.
template<int K, bool Upper, bool Apart, class X, int Vectors, class Element>
inline QOR_INLINE void in_own_square(int64_t own, const X (&x)[Vectors], const Element& element) {
  using T = std::decay_t<decltype(x[0][0])>;
  constexpr int most = !is_complex<T> && std::is_same_v<X, contiguous<const T>> ? 2 : 1;
  constexpr auto is_held = [](int r, int c) { return Upper ? r <= c : r >= c; };
  constexpr auto go_together = [](int r, int c) {
    return most == 2 && r + 1 < K && (Upper ? r + 1 + Apart <= c : r >= c + Apart);
  };
  rows<T, Vectors> single[K], pair[K];
  for (int r = 0; r < K; ++r) single[r] = load_each<1>(x, own + r);
  for (int r = 0; r + 1 < K; r += 2) pair[r] = load_each<most>(x, own + r);
  repeat<K>([&](auto c) QOR_INLINE {
    repeat<K>([&](auto r) QOR_INLINE {
      if constexpr (r % 2 == 0 && go_together(r, c)) element(r, c, constant<most>, pair[r]);
      else if constexpr (is_held(r, c) && !(r % 2 == 1 && go_together(r - 1, c))) element(r, c, constant<1>, single[r]);
    });
  });
}

template<bool Upper, int Growth, class T, class X>
__attribute__((noinline)) void add_square(
    int64_t n, int64_t outer, column_walk<Growth, T> a, real_of<T> alpha, X x, bool skips_zeros) {
  const int64_t order = n + outer;
  offer_groups<!is_complex<T> && std::is_same_v<X, contiguous<const T>>>(n, [&](int64_t j, auto k) QOR_INLINE {
    const int64_t own = Upper ? outer + j : j;  // the first row of the square on the diagonal
    columns<k, product_with<T, X>, X, 1> all;
    all.x[0] = x;
    T t[k];
    for (int c = 0; c < k; ++c) {
      t[c] = alpha * conj(x[own + c]);
      if (k > 1 && !is_certain(t[c])) return false;
      all.term[c].by = factor<T>(t[c]);
    }
    a.take(all.at);
    if (k == 1 && is_zero(x[own])) {
      if constexpr (is_complex<T>) return all.at[0][own].im = 0, true;
      if (skips_zeros) return true;
    }
    if (!in_parts<T, X> || k > 1 || !is_zero(t[0])) {
      // AXPY takes the last of an odd number of single complex elements as a whole product. Above the diagonal that
      // is the one beside it in the second column; below, the first column makes its last element anew.
      constexpr bool ends_apart = in_parts<T, X> && !Upper && k == 2 && lanes_per_register<T> == 2;
      const int64_t end = order - 1;
      [[maybe_unused]] const T last = ends_apart ? all.at[0][end] : T{};
      all.add_rows(Upper ? 0 : own + k, Upper ? own : order);
      in_own_square<k, Upper, false>(own, all.x, [&](auto r, auto c, auto size, const auto& row) QOR_INLINE {
        if constexpr (is_complex<T> && r == c) return;
        else if constexpr (Upper) add_to<size>(all.at[c], own + r, all.term[c].rest(), row);
        else add_to<size>(all.at[c], own + r, all.term[c], row);
      });
      if constexpr (ends_apart) {
        const auto row = load_each<1>(all.x, end);
        store_one(all.at[0] + end,
            (end - own) % 2 ? all.term[0].rest()(load_one(&last), row) : all.term[0](load_one(&last), row));
      }
    }
    if constexpr (is_complex<T>)
      for (int c = 0; c < k; ++c) {
        T& d = all.at[c][own + c];
        d = {(x[own + c].re * t[c].re - x[own + c].im * t[c].im) + d.re, 0};
      }
    return true;
  });
}

// Real columns of a full triangle with contiguous vectors go in pairs: rows
// that both hold take their products as a sum.
template<bool Upper, bool InPairs, int Growth, class T, class X, class Y>
__attribute__((noinline)) void add_products(int64_t n, int64_t outer, column_walk<Growth, T> a, T alpha, X x, Y y) {
  constexpr joins usual = std::is_same_v<X, contiguous<const T>> ? joins::in_turn : joins::together;
  constexpr bool pairs = InPairs && usual == joins::in_turn;
  const int64_t order = n + outer;
  offer_groups<usual == joins::in_turn && !is_complex<T>>(n, [&](int64_t j, auto k) QOR_INLINE {
    const int64_t own = Upper ? outer + j : j;
    columns<k, two_products<(pairs && k > 1) ? joins::together : usual, T>, X, 2> all;
    all.x[0] = x, all.x[1] = y;
    for (int c = 0; c < k; ++c) {
      const T x_c = x[own + c], y_c = y[own + c];
      if (k > 1 && is_zero(x_c) && is_zero(y_c)) return false;
      if (k == 1 && is_zero(x_c) && is_zero(y_c)) {
        a.take(all.at);
        if constexpr (is_complex<T>) all.at[0][own].im = 0;
        return true;
      }
      if constexpr (is_complex<T>) {
        const factor<T> by_alpha(alpha);
        const auto first = [](const register_of<T>& v) { return factor<T>(lane<T, lanes_per_register<T>>(v, 0)); };
        all.term[c].by_x = first(by_alpha * conj_parts(load_one(&y[own + c]))),
        all.term[c].by_y = first(conj_parts(by_alpha * load_one(&x[own + c])));
      } else all.term[c].by_x = factor<T>(alpha * y_c), all.term[c].by_y = factor<T>(alpha * x_c);
    }
    a.take(all.at);
    all.add_rows(Upper ? 0 : own + k, Upper ? own : order);
    in_own_square<k, Upper, pairs>(own, all.x, [&](auto r, auto c, auto size, const auto& row) QOR_INLINE {
      const int64_t i = own + r;
      if constexpr (is_complex<T> && r == c) {
        const two_products<joins::in_turn, T> term{all.term[c].by_x, all.term[c].by_y};
        all.at[c][i] = {term(load_one(all.at[c] + i), row)[0], 0};
      } else if (!Upper && pairs && k == 1 && j % 2 == 0 &&
                 j + 1 == n)  // a last diagonal element by itself counts once, doubled
        all.at[c][i] += qor_serv_cbwr_get(1) == 1 ? ((2 * alpha) * x[i]) * y[i] : ((2 * x[i]) * y[i]) * alpha;
      else if constexpr (pairs && r == c && c % 2 == Upper)  // held by one of the pair alone
        add_to<1>(all.at[c], i, two_products<usual, T>{all.term[c].by_x, all.term[c].by_y}, row);
      else add_to<size>(all.at[c], i, all.term[c], row);
    });
    return true;
  });
}

// Calls work(upper, the columns): full ones if lda is given.
template<class T, class Work>
inline QOR_INLINE void with_triangle(char uplo, int64_t n, T* a, const int64_t* lda, const Work& work) {
  const bool upper = triangle_of(uplo) == triangle::upper;
  if (lda && upper) work(std::true_type{}, column_walk<0, T>{a, *lda});
  else if (lda) work(std::false_type{}, column_walk<0, T>{a, *lda});
  else if (upper) work(std::true_type{}, column_walk<1, T>{a, 1});
  else work(std::false_type{}, column_walk<-1, T>{a, n - 1});
}
template<class T>
inline QOR_INLINE void one_vector(char uplo, int64_t n, int64_t outer, real_of<T> alpha, const T* x_at, int64_t incx,
    T* a, const int64_t* lda, bool is_piece = false) {
  if (n <= 0 || alpha == 0) return;
  with_triangle(uplo, n, a, lda, [&](auto upper, auto columns) QOR_INLINE {
    with_walk(n + outer, x_at, incx,
        [&](auto x) QOR_INLINE { add_square<upper>(n, outer, columns, alpha, x, !is_piece || !upper); });
  });
}
template<bool InPairs, class T>
inline QOR_INLINE void two_vectors(char uplo, int64_t n, int64_t outer, const T& alpha, const T* x_at, int64_t incx,
    const T* y_at, int64_t incy, T* a, const int64_t* lda) {
  if (n <= 0 || is_zero(alpha)) return;
  with_triangle(uplo, n, a, lda, [&](auto upper, auto columns) QOR_INLINE {
    with_walks(n + outer, x_at, incx, n + outer, y_at, incy,
        [&](auto x, auto y) QOR_INLINE { add_products<upper, InPairs>(n, outer, columns, alpha, x, y); });
  });
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define GENERAL(name, T, skips, conjugates)                                                                     \
  void qor_blas_ry4_##name(const int64_t* m, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, \
      const T* y, const int64_t* incy, T* a, const int64_t* lda) {                                              \
    general<skips, conjugates>(*m, *n, *alpha, x, *incx, y, *incy, a, *lda);                                    \
  }
// clang-format off
GENERAL(xsger, float, true, false) GENERAL(xdger, double, false, false)
GENERAL(xcgeru, cfloat, true, false) GENERAL(xcgerc, cfloat, true, true)
GENERAL(xzgeru, cdouble, true, false) GENERAL(xzgerc, cdouble, true, true)

#define ONE(full_name, packed_name, T, R)                                                                                     \
  void qor_blas_ry4_##full_name(const char* uplo, const int64_t* n, const R* alpha, const T* x, const int64_t* incx, T* a, const int64_t* lda) { \
    one_vector(*uplo, *n, 0, *alpha, x, *incx, a, lda);                                                                       \
  }                                                                                                                           \
  void qor_blas_ry4_##packed_name(const char* uplo, const int64_t* n, const R* alpha, const T* x, const int64_t* incx, T* ap) { \
    one_vector(*uplo, *n, 0, *alpha, x, *incx, ap, nullptr);                                                                  \
  }
ONE(xssyr, sspr, float, float) ONE(xdsyr, dspr, double, double) ONE(cher, chpr, cfloat, float) ONE(zher, zhpr, cdouble, double)

#define TWO(full_name, packed_name, T)                                                                                        \
  void qor_blas_ry4_##full_name(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* y, const int64_t* incy, \
                                T* a, const int64_t* lda) {                                                                   \
    two_vectors<!is_complex<T>>(*uplo, *n, 0, *alpha, x, *incx, y, *incy, a, lda);                                            \
  }                                                                                                                           \
  void qor_blas_ry4_##packed_name(const char* uplo, const int64_t* n, const T* alpha, const T* x, const int64_t* incx, const T* y, const int64_t* incy, \
                                  T* ap) {                                                                                    \
    two_vectors<false>(*uplo, *n, 0, *alpha, x, *incx, y, *incy, ap, nullptr);                                                \
  }
TWO(xssyr2, sspr2, float) TWO(xdsyr2, dspr2, double) TWO(cher2, chpr2, cfloat) TWO(zher2, zhpr2, cdouble)
// clang-format on

// An upper piece updates columns whose vector element is zero, too.
#define PIECES(p, T)                                                                                          \
  void qor_blas_ry4_x##p##syr_in_thread(const char* uplo, const int64_t* n, const T* alpha, const T* x,       \
      const int64_t* incx, T* a, const int64_t* lda, const int64_t* outer) {                                  \
    one_vector(*uplo, *n, *outer, *alpha, x, *incx, a, lda, true);                                            \
  }                                                                                                           \
  void qor_blas_ry4_x##p##syr2_in_thread(const char* uplo, const int64_t* n, const T* alpha, const T* x,      \
      const int64_t* incx, const T* y, const int64_t* incy, T* a, const int64_t* lda, const int64_t* outer) { \
    two_vectors<true>(*uplo, *n, *outer, *alpha, x, *incx, y, *incy, a, lda);                                 \
  }
QOR_FOR_REAL(PIECES)

}  // namespace qor
