// y := alpha A x + beta y for symmetric and Hermitian matrices by one triangle, full, packed or banded. One pass over
// a stored column serves twice: it updates y, and it sums the row that mirrors it.
#include "qor_blas_level2.h"
#include "qor_core.h"
#include "symmetric_fours.h"

namespace qor::blas {
namespace {

// A diagonal counts with its real part alone where A is Hermitian.
template<class T> inline T on_diagonal(T a, T t) {
  if constexpr (is_complex<T>) return a.re * t;
  else return a * t;
}
// A row mirrored from a stored column of a Hermitian matrix holds the conjugates of that column,
// so the sums conjugate for complex T and take elements as they are for real T.
template<class T> constexpr manner mirrored{.conjugate = is_complex<T>};
constexpr sum_order by_twos{1, 2, 2};  // every other row; a last odd one is added at the end

// Adds alpha A x to y, which must already hold beta y. Stored column j gives t times its elements
// to the y of their rows, while s gathers those elements times x; then y[j] takes the diagonal and
// alpha s. With alpha = 1, y = 0, x = (1, 1) and the lower triangle 1, 2, 3 by columns, column 0
// puts 1 into y[0] and 2 into y[1], and its sum 2 makes y[0] 3; column 1 adds 3, so y[1] is 5.
template<triangle Stored, manner Where, class T, class Columns, class X, class Y>
struct symmetric : symmetric_fours<Stored, Where, T, Columns, X, Y> {
  using fours = symmetric_fours<Stored, Where, T, Columns, X, Y>;
  using fours::upper, fours::unit_stride, fours::column, fours::alpha, fours::x, fours::y;
  static constexpr bool in_band = std::is_same_v<Columns, band_columns<const T>>;
  static constexpr sum_order lone = unit_stride ? leading<T> : is_complex<T> ? running : by_twos;

  // Only a band that comes from memory is prefetched here, in pass; the other storages leave it to
  // the shared kernels by way of from_memory.
  static constexpr bool prefetches = Where.from_memory && in_band;
  const decltype(prefetching<prefetches>(column, 1)) prefetched = prefetching<prefetches>(column, 1);

  // The term that a stored element gives to the row of its own column: element (i, j) stands for
  // conj(a) at (j, i).
  static T mirror(T a, T v) { return conj(a) * v; }

  // Rows first .. end-1 of K columns, their mirrored sums running on from s.
  template<sum_order O, manner M = mirrored<T>, int K, class Sum>
  void pass(int64_t first, int64_t end, const int64_t (&j)[K], const T (&t)[K], Sum (&s)[K]) const {
    // Empty ranges are normal: column 0 has no rows above the diagonal and column n-1 none below.
    // The sums then keep the values they came with.
    if (end <= first) return;
    // The rows of the lead are taken off the front: the pointers into a, x and y all start behind
    // them, and their number goes along to update_and_sum_after. The branch without a lead passes
    // no such number, so there lead must be 0 or rows would be lost.
    const int64_t lead = fours::lead(first, end);
    first += lead;
    const T* a[K];
    // A column is indexed by the row number of the matrix in every storage, so the same offset
    // fits a, x and y.
    for (int c = 0; c < K; ++c) a[c] = column(j[c]) + first;
    // Asks for the rows of all K columns, one element per cache line, before any of them is worked
    // on.
    if constexpr (prefetches)
      for (int64_t k = 0; k < end - first; k += per_cache_line<T>)
        for (int c = 0; c < K; ++c) prefetched(a[c]).prefetch(k);
    // For a band from_memory is cleared, since the loop above has already done the asking;
    // otherwise the kernel gets it as Where has it.
    constexpr manner how = [] {
      manner m = M;
      m.from_memory = in_band ? 0 : Where.from_memory;
      return m;
    }();
    if constexpr (fours::leads)
      update_and_sum_after<how, O>(lead, end - first, a, t, from(y, first), from(x, first), s);
    else update_and_sum<how, O>(end - first, a, t, from(y, first), from(x, first), s);
  }

  // Row j goes to y in one piece: the next columns load it so, and would wait for the halves of a complex one.
  void finish(int64_t j, const T& row) const { store_one(&y[j], in_first_lane<T, lanes_per_register<T>>(row)); }

  // Does one column by itself: what the blocks and pairs leave over, and all columns where those
  // can't be used. column.first and column.end limit the pass to the stored rows, so it also suits
  // the ends of a band.
  template<sum_order O = lone> void one(int64_t j) const {
    const int64_t only[1] = {j};
    // The declarators are initialized from left to right, so own may use t[0].
    const T t[1] = {scaled(x[j], alpha)}, own = on_diagonal(column(j)[j], t[0]);
    T s[1] = {};
    if (upper) {
      pass<O>(column.first(j), j, only, t, s);
      // y[j] is read only after the pass, which ends at row j-1. The brackets fix the order of the
      // additions, and with it the rounding; regrouping them can change the last bits of a result.
      finish(j, (own + y[j]) + alpha * s[0]);
    } else {
      // Below the diagonal the own term goes in before the pass and the sum after it. The pass
      // begins at row j+1 and leaves y[j] alone.
      y[j] = own + y[j];
      pass<O>(j + 1, column.end(j), only, t, s);
      y[j] = y[j] + alpha * s[0];
    }
  }

  template<bool Aligned = upper> QOR_INLINE void full(int64_t first, int64_t last) const {
    // The blocks return the first column that they haven't done; those from there to last go one
    // by one.
    for (int64_t j = fours::template blocks_of_full<Aligned>(first, last); j < last; ++j) one(j);
  }

  // The columns of a packed real triangle that make no four: the rows above them fill registers, below two of them
  // there is one at most. The last one below the diagonal has no sum, not even zero times an infinite alpha.
  void last_packed(int64_t j, int64_t n) const {
    // At most three columns may be left here. With n = 7 and j = 4, columns 4 and 5 go as a pair
    // and column 6 alone. Below the diagonal a pair handles one further row and the last column
    // only its diagonal, so with more columns left, elements would be missed.
    if (const int64_t k = j + 1; k < n) {
      const int64_t both[2] = {j, k};
      const T t[2] = {alpha * x[j], alpha * x[k]}, *const a = column(j), *const b = column(k);
      if (upper) {
        // b[j] lies between the two diagonals, outside the rows 0 .. j-1 that both columns share.
        // Its mirrored term starts the sum of column k, and its direct term enters y[j] below as
        // b[j] * t[1].
        T s[2] = {T{}, x[j] * b[j]};
        pass<of_four<T>>(0, j, both, t, s);
        y[k] = (b[k] * t[1] + y[k]) + alpha * s[1];
        y[j] = ((a[j] * t[0] + y[j]) + b[j] * t[1]) + alpha * s[0];
      } else {
        // Here a[k] is the element between the diagonals: it starts the sum of column j and
        // reaches y[k] as a[k] * t[0].
        T s[2] = {x[k] * a[k], T{}};
        if (const int64_t r = k + 1; r < n)
          y[r] = (b[r] * t[1] + a[r] * t[0]) + y[r], s[0] = s[0] + a[r] * x[r], s[1] = s[1] + b[r] * x[r];
        y[k] = ((b[k] * t[1] + a[k] * t[0]) + y[k]) + alpha * s[1];
        y[j] = (a[j] * t[0] + y[j]) + alpha * s[0];
      }
      j += 2;
    }
    if (j < n) {
      if (upper) one(j);
      else y[j] = column(j)[j] * (alpha * x[j]) + y[j];
    }
  }

  QOR_INLINE void one_packed(int64_t j, int64_t n) const {
    const int64_t only[1] = {j};
    const T t[1] = {scaled(x[j], alpha)}, own = on_diagonal(column(j)[j], t[0]);
    T s[1] = {};
    upper ? pass<unit_stride ? leading<T> : running>(0, j, only, t, s) : pass<running>(j + 1, n, only, t, s);
    // Both forms add the same three terms, but in a different order, so they may round
    // differently.
    finish(j, upper && is_wide<T> ? (y[j] + alpha * s[0]) + own : (y[j] + own) + alpha * s[0]);
  }
  // Two neighbouring columns a and b of a packed lower triangle. Their element c, in row b of
  // column a, is outside the shared rows from b+1 on, so it is used by hand: conjugated for y[a],
  // as stored for y[b]. If c is i and both x are 1, y[a] gains -i alpha and y[b] gains i alpha.
  QOR_INLINE void two_below(int64_t a, int64_t n) const {
    const int64_t b = a + 1, both[2] = {a, b};
    const T t[2] = {scaled(x[a], alpha), scaled(x[b], alpha)}, c = column(a)[b];
    T s[2] = {mirror(c, x[b]), T{}};
    pass<running, manner{.conjugate = true, .terms_first = true}>(b + 1, n, both, t, s);
    y[a] = (y[a] + on_diagonal(column(a)[a], t[0])) + alpha * s[0];
    y[b] = ((on_diagonal(column(b)[b], t[1]) + t[0] * c) + y[b]) + alpha * s[1];
  }
  QOR_INLINE void packed_hermitian(int64_t n) const {
    if (is_wide<T> && !unit_stride && !upper) {
      int64_t j = 0;
      for (; j + 2 <= n; j += 2) two_below(j, n);
      // With odd n the last column has no rows below its diagonal, so there is no sum to add.
      if (j < n) y[j] = y[j] + on_diagonal(column(j)[j], alpha * x[j]);
    } else
      for (int64_t j = fours::blocks_of_packed(n); j < n; ++j) one_packed(j, n);
  }

  // Two columns of a band. Each may reach one row that the other doesn't: it starts that column's sum.
  QOR_INLINE void two_banded(int64_t j, int64_t k) const {
    const int64_t both[2] = {j, j + 1};
    const T t[2] = {alpha * x[j], alpha * x[j + 1]};
    // Does the one row that only column c reaches: adds its direct term to y and returns its
    // mirrored term, with which the sum of c starts. t is indexed from j, hence c - j.
    const auto start = [&](int64_t c, int64_t row) {
      const T a = column(c)[row];
      y[row] = t[c - j] * a + y[row];
      return a * x[row];
    };
    const auto close = [&](int64_t c, T s) { y[c] = (column(c)[c] * t[c - j] + y[c]) + alpha * s; };
    T s[2] = {};
    if (upper) {
      // With k = 0 the band is the diagonal alone and no element lies between the two columns, so
      // none is read.
      const T c = k > 0 ? column(j + 1)[j] : T{};
      if (j < k) {  // both begin in row 0
        s[0] = x[j + 1] * c;
        pass<of_four<T>>(0, j, both, t, s);
        close(j, s[0]);
        y[j + 1] = ((c * t[0] + y[j + 1]) + column(j + 1)[j + 1] * t[1]) + alpha * s[1];
      } else {
        // Column j begins one row above column j+1. With k = 2 and j = 5, column 5 holds rows 3
        // and 4 above its diagonal and column 6 rows 4 and 5: row 3 goes through start, row 4 is
        // shared, and row 5 of column 6 is c.
        if (k > 0) s[0] = start(j, j - k) + x[j + 1] * c, s[1] = x[j] * c;
        pass<of_four<T>>(j - k + 1, j, both, t, s);
        close(j, s[0]), close(j + 1, s[1]);
      }
    } else {
      y[j + 1] = column(j + 1)[j + 1] * t[1] + y[j + 1];
      y[j] = column(j)[j] * t[0] + y[j];
      if (k > 0) {
        const T c = column(j)[j + 1];
        // Below the diagonal it is column j+1 that reaches one row further, to j+1+k. That row
        // must exist, which the loop bound n - k in banded ensures.
        s[0] = c * x[j + 1], s[1] = start(j + 1, j + 1 + k) + x[j] * c;
      }
      pass<of_four<T>>(j + 2, j + k + 1, both, t, s);
      y[j] = y[j] + alpha * s[0];
      y[j + 1] = y[j + 1] + alpha * s[1];
    }
  }
  // Above the diagonal, pairs run through the first min(n, k) columns, an odd one goes alone, and
  // pairs go on from there: n = 10 and k = 3 give 0-1, 2, 3-4, 5-6, 7-8, 9. Below it, pairs stop
  // while both columns still have all k rows: 0-1, 2-3, 4-5, then 6 to 9 singly, since the matrix
  // may cut those short.
  void banded(int64_t n, int64_t k) const {
    int64_t j = 0;
    if (upper) {
      const int64_t top = std::min(n, k);
      for (; j + 2 <= top; j += 2) two_banded(j, k);
      if (j < top) one(j++);
      for (; j + 2 <= n; j += 2) two_banded(j, k);
    } else
      for (; j + 2 <= n - k; j += 2) two_banded(j, k);
    for (; j < n; ++j) one(j);
  }

  // Double complex: eight sums in turn, the leftover rows from the far end.
  void one_of_eight(int64_t j) const {
    // The mask rounds the number of rows down to a multiple of 8: of 21 rows, 16 go through the
    // pass and 5 remain, taken from row end-1 back to whole.
    const int64_t first = upper ? column.first(j) : j + 1, end = upper ? j : column.end(j),
                  whole = first + ((end - first) & -8);
    const int64_t only[1] = {j};
    const T t[1] = {scaled(x[j], alpha)};
    T s[1] = {};
    pass<sum_order{1, 8, 8, join::in_order}>(first, whole, only, t, s);
    // The leftover rows carry on from the sum of the pass, so they must come after it.
    register_of<T> sum = load_one(&s[0]);
    const column_factor<T> by_t(t[0]);
    up_to<7>(end - whole, [&](int r) QOR_INLINE {
      const int64_t i = end - 1 - r;
      const auto a = load_column<1>(column(j), i);
      sum = sum + row_factor<T, true>(load_one(&x[i])) * a;
      store_one(&y[i], load_one(&y[i]) + by_t * a);
    });
    const register_of<T> own = broadcast(column(j)[j].re) * load_one(&t[0]);
    store_one(&y[j], (load_one(&y[j]) + own) + factor<T>(alpha) * sum);
  }
};

constexpr manner far_away{.from_memory = 1};

enum class storage_kind { full, packed, banded };

// Gives the storages one form, a column indexed by matrix row. Packed storage uses neither lda nor
// k, and full storage no k.
template<triangle Stored, storage_kind S, class T> auto columns_of(const T* a, int64_t lda, int64_t n, int64_t k) {
  if constexpr (S == storage_kind::full) return full_columns<const T>{a, lda, n, Stored};
  else if constexpr (S == storage_kind::packed) return packed_columns<const T>{a, n, Stored};
  else return triangular_band(a, lda, n, k, Stored);
}

// y += alpha A x
template<triangle Stored, storage_kind S, manner Where, class T, class X, class Y>
inline QOR_INLINE void add_product(int64_t n, int64_t k, T alpha, const T* at, int64_t lda, X x, Y y) {
  using Columns = decltype(columns_of<Stored, S>(at, lda, n, k));
  const symmetric<Stored, Where, T, Columns, X, Y> a{{columns_of<Stored, S>(at, lda, n, k), alpha, x, y}};
  constexpr bool unit_stride = a.unit_stride;
  // This test has to come first, as the branches below work on several rows of y at once, which
  // needs separate elements.
  if (!unit_stride && step(y) == 0)  // one element takes all terms: no rows go abreast
    for (int64_t j = 0; j < n; ++j) a.one(j);
  else if constexpr (S == storage_kind::full) a.full(0, n);
  else if constexpr (S == storage_kind::packed && is_complex<T>) a.packed_hermitian(n);
  else if constexpr (is_complex<T>) {
    // Only bands get this far with complex T; full and packed storage were taken above.
    for (int64_t j = 0; j < n; ++j)
      if constexpr (is_wide<T> && unit_stride) a.one_of_eight(j);
      else a.one(j);
  } else if constexpr (!unit_stride)
    for (int64_t j = 0; j < n; ++j) a.one(j);
  else if constexpr (S == storage_kind::banded) a.banded(n, k);
  else a.last_packed(a.blocks_of_packed(n), n);
}

// Neither A nor alpha comes as a record: it would be stored in pieces, loaded whole, and wait. Callers give a copy of
// alpha, or their own loops would load it again for every row.
template<triangle Stored, storage_kind S, manner Where, class T, class X, class Y>
__attribute__((noinline)) void add_product_apart(
    int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, X x, Y y) {
  add_product<Stored, S, Where>(n, k, alpha, a, lda, x, y);
}

template<triangle Stored, storage_kind S, class T>
inline QOR_INLINE void multiply(int64_t n, int64_t k, const T& alpha_at, const T* a, int64_t lda, const T* x,
    int64_t incx, const T& beta_at, T* y, int64_t incy) {
  if (n <= 0) return;
  // Both are copied before y is written, so that no store to y can change them midway.
  const T alpha = alpha_at, beta = beta_at;
  // y would stay as it is, so neither a nor x is read.
  if (is_zero(alpha) && is_one(beta)) return;
  constexpr bool may_lead = S == storage_kind::full     ? std::is_same_v<T, float>
                            : S == storage_kind::banded ? std::is_same_v<T, double> || std::is_same_v<T, cfloat>
                                                        : false;
  with_walks(n, x, incx, n, y, incy, [=](auto from, auto to) QOR_INLINE {
    // Scaling comes first because the product only adds to y. With alpha zero this is the whole
    // job, and a and x stay unread.
    scale(n, beta, to);
    if (is_zero(alpha)) return;
    constexpr bool unit_stride = std::is_same_v<decltype(to), contiguous<T>>;
    if constexpr (unit_stride) {
      // The count estimates the stored elements: n k for a band, about half of n squared
      // otherwise. It is worked out for unit stride alone; walks with a step go to the plain call
      // at the end whatever their size.
      const bool from_memory = beyond_caches<T>(n * (S == storage_kind::banded ? k : n / 2));
      if constexpr (may_lead)  // the core is asked only where a round would wait
        if ((S == storage_kind::banded ? k > 2 : n >= 8 && lead_of(y) > 0) && qor_serv_cbwr_get(1) == 1) {
          const met_on_alignment<T> peeled{to};
          return from_memory ? add_product_apart<Stored, S, far_away>(n, k, T(alpha), a, lda, from, peeled)
                             : add_product_apart<Stored, S, manner{}>(n, k, T(alpha), a, lda, from, peeled);
        }
      // lda is tested along with a, because it decides where each later column starts.
      if constexpr (S == storage_kind::full && std::is_same_v<T, cfloat>)
        if (is_aligned(a, lda))
          return from_memory ? add_product_apart<Stored, S, manner{.from_memory = 1, .aligned = true}>(
                                   n, k, T(alpha), a, lda, from, to)
                             : add_product_apart<Stored, S, manner{.aligned = true}>(n, k, T(alpha), a, lda, from, to);
      if (from_memory) return add_product_apart<Stored, S, far_away>(n, k, T(alpha), a, lda, from, to);
    }
    add_product<Stored, S, manner{}>(n, k, alpha, a, lda, from, to);
  });
}

// A function for each triangle. It takes the arguments as they come, so that an export only has to jump.
template<triangle Stored, class T>
__attribute__((noinline)) void full(const char*, const int64_t* n, const T* alpha, const T* a, const int64_t* lda,
    const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {
  multiply<Stored, storage_kind::full>(*n, 0, *alpha, a, *lda, x, *incx, *beta, y, *incy);
}
template<triangle Stored, class T>
__attribute__((noinline)) void packed(const char*, const int64_t* n, const T* alpha, const T* ap, const T* x,
    const int64_t* incx, const T* beta, T* y, const int64_t* incy) {
  // The two zeros stand in for k and lda, which packed storage doesn't use.
  multiply<Stored, storage_kind::packed>(*n, 0, *alpha, ap, 0, x, *incx, *beta, y, *incy);
}
template<triangle Stored, class T>
__attribute__((noinline)) void banded(const char*, const int64_t* n, const int64_t* k, const T* alpha, const T* a,
    const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {
  multiply<Stored, storage_kind::banded>(*n, *k, *alpha, a, *lda, x, *incx, *beta, y, *incy);
}

// Columns first .. last, from 1, of a product whose y no other thread writes.
template<triangle Stored, class T>
void piece(const char*, const int64_t* n, const int64_t* first, const int64_t* last, const T* alpha, const T* a,
    const int64_t* lda, const T* x, const int64_t* clear, T* y) {
  // Clears just the rows that these columns can write. For n = 10 and columns 4 to 6 that is y[0]
  // .. y[5] with the upper triangle and y[3] .. y[9] with the lower one. max and min turn a piece
  // outside the matrix into an empty fill. With any other value of clear the product is added to
  // what y holds.
  if (*clear == 1) {
    if (Stored == triangle::upper) std::fill_n(y, std::max<int64_t>(*last, 0), T{});
    else std::fill(y + std::min(*first - 1, *n), y + *n, T{});
  }
  const full_columns<const T> columns{a, *lda, *n, Stored};
  // Columns first .. last counted from 1 become the half-open range first-1 .. last from 0, so 4
  // to 6 is passed as 3, 6. There is no beta here.
  const auto add = [&]<manner Where>() {
    symmetric<Stored, Where, T, full_columns<const T>, contiguous<const T>, contiguous<T>>{{columns, *alpha, {x}, {y}}}
        .template full<false>(*first - 1, *last);
  };
  // The whole triangle is measured, not the piece.
  if (beyond_caches<T>(*n * *n / 2)) add.template operator()<far_away>();
  else add.template operator()<manner{}>();
}

}  // namespace

// Yields the function for the triangle, to be called with the arguments that follow. It reads a
// variable uplo from the place of use, and whatever triangle_of doesn't report as upper goes to
// the lower one.
#define OF_TRIANGLE(routine, T) \
  (triangle_of(*uplo) == triangle::upper ? routine<triangle::upper, T> : routine<triangle::lower, T>)

}  // namespace qor::blas

namespace qor {
using namespace blas;

// Defines the three exports of one element type. The parameters mustn't be called full, packed or
// banded, or the preprocessor would replace the names of the templates in the bodies too. uplo is
// passed on although the templates ignore it, which keeps every argument in its place.
#define PRODUCTS(full_name, packed_name, banded_name, T)                                                            \
  void qor_blas_ry4_##full_name(const char* uplo, const int64_t* n, const T* alpha, const T* a, const int64_t* lda, \
      const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {                                  \
    OF_TRIANGLE(full, T)(uplo, n, alpha, a, lda, x, incx, beta, y, incy);                                           \
  }                                                                                                                 \
  void qor_blas_ry4_##packed_name(const char* uplo, const int64_t* n, const T* alpha, const T* ap, const T* x,      \
      const int64_t* incx, const T* beta, T* y, const int64_t* incy) {                                              \
    OF_TRIANGLE(packed, T)(uplo, n, alpha, ap, x, incx, beta, y, incy);                                             \
  }                                                                                                                 \
  void qor_blas_ry4_##banded_name(const char* uplo, const int64_t* n, const int64_t* k, const T* alpha, const T* a, \
      const int64_t* lda, const T* x, const int64_t* incx, const T* beta, T* y, const int64_t* incy) {              \
    OF_TRIANGLE(banded, T)(uplo, n, k, alpha, a, lda, x, incx, beta, y, incy);                                      \
  }
// clang-format off
PRODUCTS(xssymv, sspmv, ssbmv, float) PRODUCTS(xdsymv, dspmv, dsbmv, double)
PRODUCTS(chemv, chpmv, chbmv, cfloat) PRODUCTS(zhemv, zhpmv, zhbmv, cdouble)
// clang-format on

#define PIECE(p, T)                                                                                                  \
  void qor_blas_ry4_x##p##symv_kernel(const char* uplo, const int64_t* n, const int64_t* first, const int64_t* last, \
      const T* alpha, const T* a, const int64_t* lda, const T* x, const int64_t* clear, T* y) {                      \
    OF_TRIANGLE(piece, T)(uplo, n, first, last, alpha, a, lda, x, clear, y);                                         \
  }
QOR_FOR_REAL(PIECE)

}  // namespace qor
