// Products of groups, each matrix against plain loops that add in the promised order.
#include "routines.h"
#include "support/naive_sum.h"

namespace qor::test {
namespace {

// Multiplies groups and compares them bit for bit with product_element, which forms each element
// on its own by naive_sum in the order that order_in gives for the format. check builds the
// operands, the expected group and the message for a failure. The remaining tests fix special
// values: infinity times a zero alpha, scalars that lie inside the result, and the sign of zero.
template<class T> struct product_case {
  int32_t layout, transa, transb, format;
  int64_t m, n, k, nm;
  T alpha, beta;
};

// Real and complex numbers are opposites here. Real ones use eight partial sums in packs (4 * 2
// floats or 2 * 4 doubles) and add one by one when alone; complex ones add one by one in packs and
// use a register's partial sums when alone.
template<class T> sum_order order_in(int32_t format) {
  const bool alone = format < 181 || format > 183;
  if (!is_complex<T>) return alone ? sum_order{} : sizeof(T) == 4 ? sum_order{4, 2, 8} : sum_order{2, 4, 8};
  return !alone ? sum_order{} : sizeof(T) == 8 ? sum_order{4, 1, 4} : sum_order{2, 1, 2};
}

template<class T>
T product_element(const product_case<T>& c, const compact_group<T>& a, const compact_group<T>& b, int64_t t, int64_t i,
    int64_t j, T old) {
  const auto element = [&](const compact_group<T>& x, int32_t trans, int64_t row, int64_t column) {
    const T value = trans == 112 || trans == 113 ? x(t, column, row) : x(t, row, column);
    return trans == 113 ? conj(value) : value;
  };
  // Which factor takes alpha decides the rounding: real products give it to b's element by rows
  // and to a's by columns, complex ones multiply by it last.
  const auto term = [&](int64_t p) {
    const T x = element(a, c.transa, i, p), y = element(b, c.transb, p, j);
    if constexpr (is_complex<T>) return c.alpha * (x * y);
    else return c.layout == 101 ? (c.alpha * y) * x : (c.alpha * x) * y;
  };
  // A zero beta drops the old value unread, even a NaN, and a beta of one skips the
  // multiplication. With k = 0 this start is the whole result.
  const T start = is_zero(c.beta) ? T{} : is_one(c.beta) ? old : c.beta * old;
  if (c.k <= 0) return start;
  // A complex matrix alone sums its products first and adds the start at the end; all others begin
  // with the start, which rounds differently.
  if (is_complex<T> && a.width == 1) return naive_sum<T>(order_in<T>(c.format), c.k, term) + start;
  return naive_sum<T>(order_in<T>(c.format), c.k, term, start);
}

template<class T> void check(const product_case<T>& p) {
  inputs in;
  const auto turned = [](int32_t trans) { return trans == 112 || trans == 113; };
  compact_group<T> a(in, p.layout, turned(p.transa) ? p.k : p.m, turned(p.transa) ? p.m : p.k, p.format, p.nm),
      b(in, p.layout, turned(p.transb) ? p.n : p.k, turned(p.transb) ? p.k : p.n, p.format, p.nm, 2),
      c(in, p.layout, p.m, p.n, p.format, p.nm, 3);
  // With beta zero a NaN in the old result must vanish.
  if (is_zero(p.beta))
    for (int64_t t = 0; t < p.nm / c.width * c.width; ++t) c.set(t, 0, 0, not_a_number<T>());
  auto want = c;
  // Only whole packs are multiplied: of 19 matrices at width 4 the first 16 change and the last
  // three must stay as they were.
  want.each([&](int64_t t, int64_t i, int64_t j) {
    if (t < p.nm / c.width * c.width) want.set(t, i, j, product_element(p, a, b, t, i, j, c(t, i, j)));
  });
  compact_routines<T>::multiply(p.layout, p.transa, p.transb, p.m, p.n, p.k, as_scalar(p.alpha), a.data(), a.ld,
      b.data(), b.ld, as_scalar(p.beta), c.data(), c.ld, p.format, p.nm);
  EXPECT_TRUE(same(c.storage, want.storage)) << p.layout << ' ' << p.transa << ' ' << p.transb << ", format "
                                             << p.format << ", " << p.m << " x " << p.n << " x " << p.k;
}

TYPED_TEST(Compact, MultipliesInTheOrderOfEachFormat) {
  using T = TypeParam;
  inputs in(7);
  const T general = in.next<T>(), other = in.next<T>();
  // One counter deals these pairs out over all cases. A beta of -0 has to count as zero too.
  const std::pair<T, T> scalars[] = {{general, other}, {{1}, {0}}, {{0}, {1}}, {general, {-0.}}};
  int turn = 0;
  for (const int32_t layout : {101, 102})
    for (const int32_t transa : {111, 112, 113, 114})
      for (const int32_t transb : {111, 112, 113})
        for (const int32_t format : {181, 182, 183, 0})
          for (const auto& [m, n, k] : {std::array{1, 1, 1}, {3, 2, 4}, {2, 5, 7}, {4, 3, 8}, {5, 7, 19}, {2, 3, 0}}) {
            const auto& [alpha, beta] = scalars[turn++ % 4];
            check<T>({layout, transa, transb, format, m, n, k, 19, alpha, beta});
          }
}

TYPED_TEST(Compact, FormsProductsWithZeroToo) {
  using T = TypeParam;
  const T infinite{std::numeric_limits<real_of<T>>::infinity()}, one{1}, zero{};
  compact_group<T> a(102, 1, 1, 181, 4, 0), b = a, c = a;
  // Matrix 1 gives 0 * infinity = NaN, so a zero alpha must not skip the product; its neighbours
  // in the pack stay numbers.
  a.each([&](int64_t t, int64_t, int64_t) { a.set(t, 0, 0, t == 1 ? infinite : one), b.set(t, 0, 0, one); });
  compact_routines<T>::multiply(
      102, 111, 111, 1, 1, 1, as_scalar(zero), a.data(), 1, b.data(), 1, as_scalar(zero), c.data(), 1, 181, 4);
  for (int64_t t = 0; t < 4; ++t) EXPECT_EQ(std::isnan(real(c(t, 0, 0))), t == 1);
}

// They come by address, and may lie in what the call changes.
TEST(CompactProducts, ReadTheirScalarsOnce) {
  const cdouble one{1}, two{2}, x[] = {one, one};
  cdouble c[] = {two, {3}}, b[] = {two, {3}};
  const auto parts = [](auto* numbers) { return &numbers->re; };
  // beta is c[0] = 2, giving 1 + 2 * 2 = 5 and 1 + 2 * 3 = 7. Read again after the first result,
  // it would make the second 1 + 5 * 3 = 16.
  qor_blas_ry4_xzgemm_compact(102, 111, 111, 1, 1, 1, &one, parts(x), 1, parts(x), 1, c, parts(c), 1, 0, 2);
  EXPECT_TRUE(same(c, std::array{cdouble{5}, cdouble{7}}.data(), 2));
  // alpha is b[0] = 2; read again once b[0] is 4, it would give 12 instead of 6.
  qor_blas_ry4_xztrsm_compact(102, 141, 121, 111, 131, 1, 1, b, parts(x), 1, parts(b), 1, 0, 2);
  EXPECT_TRUE(same(b, std::array{cdouble{4}, cdouble{6}}.data(), 2));
}

// Sums of nothing but -0: only those that have parts of their own begin somewhere at +0.
TEST(CompactProducts, KeepTheSignOfZero) {
  // Seven products do not fill a round of eight and are added straight to the old -0, which stays
  // -0. Eight go through partial sums that begin at +0, and +0 + -0 is +0.
  for (const int64_t k : {7, 8}) {
    const std::vector<double> a(2 * k, -0.), b(2 * k, 1);
    double c[] = {-0., -0.};
    qor_blas_ry4_xdgemm_compact(102, 111, 111, 1, 1, k, 1, a.data(), 1, b.data(), k, 1, c, 1, 181, 2);
    EXPECT_EQ(std::signbit(c[0]), k == 7);
  }
}

}  // namespace
}  // namespace qor::test
