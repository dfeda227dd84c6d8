// C := alpha op(A) op(B)' + conj(alpha) op(B) op(A)' + beta C on one triangle: for each diagonal block one product W,
// which enters the block as W + W', and two products for what lies beside it.
#include "qor_blas_symmetric.h"
#include "part_of_product.h"
#include "small_triangle.h"
#include "trans/tile.h"

namespace qor {
namespace {

// W := alpha op(A) op(B)' for a few rows.
template<bool Hermitian, class T>
void small_square(bool plain, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, const T* b, int64_t ldb, T* w) requires is_complex<T> {
  const bool turns = Hermitian && !plain;
  small_operand<T> x, y;
  x.lay_out(plain, n, k, a, lda, scaled<T>(turns ? conj(alpha) : alpha));
  y.lay_out(plain, n, k, b, ldb, unchanged<T>{});
  small_part_of<Hermitian>(false, elements_of::rectangle, n, n, k, +x, +y, w, n, small_ending<T>(T{}, false, turns));
}

// The same for real numbers, whose sums in so small a product are straight. Only a transposed A adds the first four rows of
// the last column, if their number is odd, by lanes.
template<bool, class R>
void small_square(bool plain, int64_t n, int64_t k, const R& alpha, const R* a, int64_t lda, const R* b, int64_t ldb, R* w) requires (!is_complex<R>) {
  using V = register_of<R>;
  small_operand<R> x, y;
  x.lay_out(plain, n, k, a, lda, unchanged<R>{});
  y.lay_out(plain, n, k, b, ldb, scaled<R>(plain ? alpha : 1));
  const auto part = [&, by = broadcast(plain ? 1 : alpha)](int64_t i, int64_t j, int64_t rows, int64_t columns, adding how) {
    small_product<false>(elements_of::rectangle, rows, columns, k, x + i, y + j, w + i + j * n, n, how, [by](const V&, const V& sum) { return by * sum; });
  };
  const int64_t last = plain ? n : n / 2 * 2;
  part(0, 0, n, last, adding::straight);
  if (last < n) part(0, last, 4, 1, adding::by_lanes), part(4, last, n - 4, 1, adding::straight);
}

template<class T, bool Hermitian, class S>
void rank_2k(triangle half, bool plain, int64_t n, int64_t k, const T& alpha, const T* a, int64_t lda, const T* b, int64_t ldb, const S& beta,
             T* c, int64_t ldc) {
  if (n <= 0 || ((is_zero(alpha) || k == 0) && is_one(beta))) return;
  if (is_complex<T> || !is_one(beta)) scale_triangle<Hermitian>(half, n, beta, c, ldc);
  if (is_zero(alpha)) return;
  constexpr int64_t order = std::is_same_v<T, cdouble> ? 64 : 128;
  constexpr bool on_stack = std::is_same_v<T, cdouble> || std::is_same_v<T, float>;
  const T second = conj_if<Hermitian>(alpha), one = widened<T>(1);
  const int64_t ld = std::min(n, order);
  // A product that leaves its panel and its result on the stack needn't be a general one.
  alignas(64) T near[on_stack ? order * order : 16 * 1024 / sizeof(T)];
  const int64_t room = k < 256 ? room_for_part<T>(n, k) : order * order;
  const bool small = n >= precision<T>.nr && k >= depth_step && room + n * n <= int64_t(std::size(near)), fits = ld * ld <= int64_t(std::size(near));
  const work_array<T> far = fits ? nullptr : take_work<T>(ld * ld);
  if (!fits) qor_serv_check_ptr_and_warn(far.get(), std::is_same_v<T, double> ? "DSYR2K" : Hermitian ? "CHER2K" : "CSYR2K");
  T* const w = small ? near + room : fits ? near : far.get();
  if (!w) {
    const auto p = elements(a, lda, plain ? transposition::none : Hermitian ? transposition::conjugated : transposition::transposed);
    const auto q = elements(b, ldb, plain ? transposition::none : Hermitian ? transposition::conjugated : transposition::transposed);
    for_each_column(half, n, [&](int64_t j, int64_t from, int64_t to) {
      add_plain_product(from, to, j, k, alpha, p, [&](int64_t l, int64_t column) { return conj_if<Hermitian>(q(column, l)); }, c, ldc);
      add_plain_product(from, to, j, k, second, q, [&](int64_t l, int64_t column) { return conj_if<Hermitian>(p(column, l)); }, c, ldc);
      if constexpr (Hermitian) c[j + j * ldc].im = 0;
    });
    return;
  }

  const char turned = Hermitian ? 'C' : 'T', first_letter = plain ? 'N' : turned, second_letter = plain ? turned : 'N';
  const auto row = [plain](const T* x, int64_t ld, int64_t i) { return plain ? x + i : x + i * ld; };
  const auto product = [&](int64_t rows, int64_t columns, const T& factor, const T* x, int64_t ldx, const T* y, int64_t ldy, const T& keep, T* to, int64_t ld) {
    gemm<T>(&first_letter, &second_letter, rows, columns, k, factor, x, ldx, y, ldy, keep, to, ld);
  };
  const bool few = small_operand<T>::fits(n, k) && (is_complex<T> ? n <= 8 : n < 8 && (plain || k < 8));
  for (int64_t s = 0; s < n; s += order) {
    const int64_t nb = std::min(order, n - s), next = s + nb;
    if (few) small_square<Hermitian>(plain, n, k, alpha, a, lda, b, ldb, w);
    else if (small) part_of_product(part::square, transposition_of(first_letter), transposition_of(second_letter), n, k, alpha, a, lda, b, ldb, w, ld, near);
    else product(nb, nb, alpha, row(a, lda, s), lda, row(b, ldb, s), ldb, T{}, w, ld);
    for_each_column(half, nb, [&](int64_t j, int64_t from, int64_t to) {
      T* const column = c + s + (s + j) * ldc;
      for (int64_t i = from; i < to; ++i) {
        const T there = w[i + j * ld], mirror = conj_if<Hermitian>(w[j + i * ld]);
        if (Hermitian && i == j) column[i] = column[i] + widened<T>(real(there) + real(there));
        else column[i] = (column[i] + there) + mirror;
      }
    });
    const bool upper = half == triangle::upper;
    const int64_t i = upper ? s : next, j = upper ? next : s, rows = upper ? nb : n - next, columns = upper ? n - next : nb;
    if (next >= n) break;
    product(rows, columns, alpha, row(a, lda, i), lda, row(b, ldb, j), ldb, one, c + i + j * ldc, ldc);
    product(rows, columns, second, row(b, ldb, i), ldb, row(a, lda, j), lda, one, c + i + j * ldc, ldc);
  }
}

}  // namespace

#define UPDATE(name, T, S, Hermitian)                                                                                                        \
  void qor_blas_ry4_##name(const char* uplo, const char* trans, const int64_t* n, const int64_t* k, const T* alpha, const T* a,              \
                           const int64_t* lda, const T* b, const int64_t* ldb, const S* beta, T* c, const int64_t* ldc) {                    \
    rank_2k<T, Hermitian>(triangle_of(*uplo), same_letter(*trans, 'N'), *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                   \
  }
#define SYR2K(p, T) UPDATE(x##p##syr2k, T, T, false)
FOR_ALL(SYR2K)
UPDATE(xcher2k, cfloat, float, true) UPDATE(xzher2k, cdouble, double, true)

}  // namespace qor
