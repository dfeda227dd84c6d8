// Matrices of short numbers times a vector. Rows go abreast: their sums don't wait for each other.
#include <algorithm>
#include "qor_blas_narrow_gemv.h"

#include "bf16.h"
#include "kinds.h"
#include "numeric/caches.h"
#include "numeric/options.h"
#include "numeric/work_array.h"

namespace qor::blas {
namespace igemm {

namespace {

// A sum's even terms join y, its odd ones a sum of their own, which joins them at the end. The last one of an odd
// number comes after that. Columns: the sums of some rows wait in the first cache while eight columns at a time pass.
void add_bf16_columns(
    int64_t m, int64_t n, float alpha, const uint16_t* a, int64_t lda, strided<const uint16_t> x, strided<float> y) {
  // Each array takes a quarter of in_first_cache, so both together fill half of it.
  constexpr int64_t most = in_first_cache / 4 / sizeof(float);
  float even[most], odd[most];
  for (int64_t first = 0; first < m; first += most) {
    const int64_t rows = std::min(most, m - first);
    for (int64_t i = 0; i < rows; ++i) even[i] = y[first + i], odd[i] = 0;
    // k is even in each call, since only steps of eight and two come before it, so c % 2 is also
    // the parity of column k + c. Passes of eight and of two therefore add the same terms in the
    // same order.
    const auto columns = [&]<int Count>(int64_t k) {
      f32x4 number[Count];
      for (int c = 0; c < Count; ++c) number[c] = broadcast(widened(x[k + c]));
      const auto add = [&](int64_t i, const auto& value, const auto& get, const auto& put) {
        f32x4 sum[2] = {get(even + i), get(odd + i)};
#pragma GCC unroll 8
        // The value meets alpha before the vector's number, as in add_bf16_rows; another order
        // could round differently.
        for (int c = 0; c < Count; ++c)
          sum[c % 2] = sum[c % 2] + value(a + first + i + (k + c) * lda) * alpha * number[c];
        put(even + i, sum[0]), put(odd + i, sum[1]);
      };
      int64_t i = 0;
      for (; i + 4 <= rows; i += 4) add(i, widened_four, load<f32x4>, store<f32x4>);
      for (; i < rows; ++i)
        add(i, [](const uint16_t* from) { return f32x4{widened(*from)}; }, load_one<float>, store_one<float>);
    };
    int64_t k = 0;
    for (; k + 8 <= n; k += 8) columns.template operator()<8>(k);
    for (; k + 2 <= n; k += 2) columns.template operator()<2>(k);
    // From here even holds the whole sum, so a last odd column can join it directly. With n = 11,
    // columns 0 to 7 go in one pass, 8 and 9 in the next, then the two sums meet and column 10
    // follows.
    for (int64_t i = 0; i < rows && n > 1; ++i) even[i] = even[i] + odd[i];
    if (k < n) columns.template operator()<1>(k);
    for (int64_t i = 0; i < rows; ++i) y[first + i] = even[i];
  }
}

// Rows: four abreast, whose products are transposed into terms.
void add_bf16_rows(
    int64_t m, int64_t n, float alpha, const uint16_t* a, int64_t lda, strided<const uint16_t> x, strided<float> y) {
  for (int64_t i = 0; i < m; i += 4) {
    const int count = std::min<int64_t>(4, m - i);
    const uint16_t* row[4];
    f32x4 sum{}, odd{};
    // Rows past the last one repeat it, so that four can be read without leaving the matrix; count
    // keeps their lanes out of y. With m = 6 the second round reads rows 4, 5, 5, 5 and stores two
    // results.
    for (int r = 0; r < 4; ++r) row[r] = a + std::min(i + r, m - 1) * lda;
    for (int r = 0; r < count; ++r) sum[r] = y[i + r];
    int64_t k = 0;
    for (; k + 4 <= n; k += 4) {
      const f32x4 number = x.step == 1 ? widened_four(&x[k])
                                       : f32x4{widened(x[k]), widened(x[k + 1]), widened(x[k + 2]), widened(x[k + 3])};
      f32x4 term[4];
      for (int r = 0; r < 4; ++r) term[r] = widened_four(row[r] + k) * alpha * number;
      // Before this term[r] holds four products of row r, after it term[j] those of column k + j
      // for the four rows. So even and odd columns reach their own sums, as in add_bf16_columns.
      transpose_square<4>(term);
      sum = sum + term[0], odd = odd + term[1], sum = sum + term[2], odd = odd + term[3];
    }
    const auto term = [&](int64_t k) {
      return f32x4{widened(row[0][k]), widened(row[1][k]), widened(row[2][k]), widened(row[3][k])} * alpha *
             widened(x[k]);
    };
    for (; k + 2 <= n; k += 2) sum = sum + term(k), odd = odd + term(k + 1);
    if (n > 1) sum = sum + odd;
    if (k < n) sum = sum + term(k);
    for (int r = 0; r < count; ++r) y[i + r] = sum[r];
  }
}

}  // namespace

// m counts results and n terms in both forms: result i takes a[i + k * lda] when plain, a[k + i *
// lda] otherwise.
void add_bf16_products(bool plain, int64_t m, int64_t n, float alpha, const uint16_t* a, int64_t lda,
    strided<const uint16_t> x, strided<float> y) {
  (plain ? add_bf16_columns : add_bf16_rows)(m, n, alpha, a, lda, x, y);
}

namespace {

// Bytes k .. n-1, fewer than sixteen, with zeros behind them.
inline __m128i last_bytes(const int8_t* from, int64_t k, int64_t n) {
  if (n >= 16) {  // the last sixteen move down: numbers of 128 and more take a zero
    // With n = 20 and k = 16 each index grows by 124: lane 0 gets 124, whose low four bits pick
    // byte 12 of the load, which is from[16]; lane 4 gets 128 and becomes zero. A whole register
    // loaded at k would reach past n.
    const __m128i each = _mm_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    return _mm_shuffle_epi8(load<__m128i>(from + n - 16), _mm_add_epi8(each, _mm_set1_epi8(128 + k - n)));
  }
  __m128i v{};
  // With n below 16 the caller's k is 0, so the copy starts at from.
  std::memcpy(&v, from, n);
  return v;
}

template<bool MatrixUnsigned>
void byte_products(
    int64_t m, int64_t n, float alpha, const int8_t* a, int64_t lda, const int8_t* x, float beta, int32_t* y) {
  // Plain sums stay integers and wrap, while the last form clamps: 1 added to INT32_MAX gives
  // INT32_MIN in the second case but would stay INT32_MAX through rounded.
  const auto result = [=](int32_t sum, int32_t old) {
    if (alpha == 1 && beta == 0) return sum;
    if (alpha == 1 && beta == 1) return int32_t(uint32_t(sum) + uint32_t(old));
    return rounded(double(old) * double(beta) + double(sum) * double(alpha));
  };
  const int64_t whole = n / 16 * 16;
  // The calls below share m, a and y, so each width goes on where the wider one stopped: 15 rows
  // go as 8, 4, 2 and 1.
  const auto groups = [&]<int Rows>() {
    for (; m >= Rows; m -= Rows, a += Rows * lda) {
      __m128i sums[Rows] = {};
      const auto add = [&](const auto& bytes) QOR_INLINE {
        const __m128i v = bytes(x);
#pragma GCC unroll 8
        for (int r = 0; r < Rows; ++r) {
          const __m128i row = bytes(a + r * lda);
          // products wants the signed operand first and the unsigned one second, so the two change
          // places with MatrixUnsigned.
          sums[r] = _mm_add_epi32(sums[r], MatrixUnsigned ? s8u8::products(v, row) : s8u8::products(row, v));
        }
      };
      for (int64_t k = 0; k < whole; k += 16) add([=](const int8_t* from) { return load<__m128i>(from + k); });
      if (whole < n) add([=](const int8_t* from) { return last_bytes(from, whole, n); });
      for (int r = 0; r < Rows; ++r, ++y) {
        const __m128i halves = _mm_hadd_epi32(sums[r], sums[r]);
        *y = result(_mm_cvtsi128_si32(_mm_hadd_epi32(halves, halves)), *y);
      }
    }
  };
  groups.template operator()<8>(), groups.template operator()<4>(), groups.template operator()<2>(),
      groups.template operator()<1>();
}

// Strided results are computed side by side. Without memory for that their sums are exact and rounded once, as those of
// whole matrices are then.
template<bool MatrixUnsigned>
void any_byte_products(int64_t m, int64_t n, float alpha, const int8_t* a, int64_t lda, const int8_t* x, float beta,
    int32_t* y, int64_t incy) {
  if (incy == 1) return byte_products<MatrixUnsigned>(m, n, alpha, a, lda, x, beta, y);
  const auto results = take_work<int32_t>(m);
  if (qor_serv_check_ptr_and_warn(results.get(), s8u8::name)) {
    for (int64_t i = 0; i < m; ++i, a += lda, y += incy) {
      uint32_t sum = 0;
      for (int64_t k = 0; k < n; ++k) sum += MatrixUnsigned ? uint8_t(a[k]) * x[k] : a[k] * uint8_t(x[k]);
      *y = rounded(double(*y) * double(beta) + double(int32_t(sum)) * double(alpha));
    }
    return;
  }
  // With beta 0 the old y isn't read. The zeros are still needed, as byte_products reads its
  // result array whatever beta is.
  for (int64_t i = 0; i < m; ++i) results[i] = beta == 0 ? 0 : y[i * incy];
  byte_products<MatrixUnsigned>(m, n, alpha, a, lda, x, beta, results.get());
  for (int64_t i = 0; i < m; ++i) y[i * incy] = results[i];
}

}  // namespace
}  // namespace igemm

}  // namespace qor::blas

namespace qor {
using namespace blas;

void qor_blas_ry4_xgemv_bf16bf16f32(const char* trans, const int64_t* m, const int64_t* n, const float* alpha,
    const uint16_t* a, const int64_t* lda, const uint16_t* x, const int64_t* incx, const float* beta, float* y,
    const int64_t* incy) {
  const bool plain = same_letter(*trans, 'N');
  const int64_t results = plain ? *m : *n, terms = plain ? *n : *m;
  const float by = *alpha, keep = *beta;  // which may lie in y
  const strided<float> to = standard_walk(y, results, *incy);
  // Scaling comes before the early return, so beta counts even when there are no terms to add. A
  // beta of 0 stores zeros instead of multiplying, which drops a NaN or an infinity in y.
  if (keep != 1)
    for (int64_t i = 0; i < results; ++i) to[i] = keep == 0 ? 0 : to[i] * keep;
  if (terms <= 0 || by == 0) return;
  igemm::add_bf16_products(plain, results, terms, by, a, *lda, standard_walk(x, terms, *incx), to);
}

// Unnamed arguments have no effect. Both operands travel as int8_t; matrix_unsigned tells which of
// them is taken as unsigned, the matrix or else the vector.
void qor_blas_ry4_xgemv_s8u8s32(const void*, const void*, const int64_t* m, const int64_t* n, const float* alpha,
    const void* a, const int64_t* lda, const void*, const void* x, const void*, const void*, const float* beta,
    int32_t* y, const int64_t* incy, const void*, int64_t matrix_unsigned) {
  const auto multiply = matrix_unsigned ? igemm::any_byte_products<true> : igemm::any_byte_products<false>;
  multiply(*m, *n, *alpha, static_cast<const int8_t*>(a), *lda, static_cast<const int8_t*>(x), *beta, y, *incy);
}

}  // namespace qor
