// Integer products one element at a time, with the pairs of byte products that saturate.
#pragma once
#include "blas/igemm/kinds.h"
#include "support/values.h"

namespace qor::test {
using namespace blas;

// Draws random integer matrices, keeps one product together with its arguments, and works out
// element by element what a fast routine should return. An integer_product is built first;
// expected() and expected_without_memory() then derive the wanted matrix from its inputs, while
// computed_by() hands the same inputs to a routine and returns what that wrote. These calls leave
// the product unchanged, so one object serves several comparisons. The padding rows of c are
// copied into both sides, which exposes stray writes.
template<class Element> std::vector<Element> integers(inputs& in, int64_t n) {
  std::vector<Element> v(n);
  for (Element& x : v)
    x = in.integer(0, 3) > 0 ? Element(in.integer(INT16_MIN, INT16_MAX))         // and the extremes, which saturate
        : in.integer(0, 1)   ? std::numeric_limits<Element>::min()
                             : std::numeric_limits<Element>::max();
  return v;
}

inline int64_t clamped(int64_t x) { return std::clamp<int64_t>(x, INT16_MIN, INT16_MAX); }

// The sum of u(l) * s(l) for l from 0 to depth - 1.
template<class U, class S> int64_t sum_of_saturated_pairs(int64_t depth, const U& u, const S& s) {
  // Bytes 255, 255 against 127, 127 give 64770, which counts as 32767. An odd last term needs no
  // clamp for bytes: the extreme 255 * -128 is -32640 and still fits 16 bits.
  int64_t sum = 0, l = 0;
  for (; l + 2 <= depth; l += 2) sum += clamped(int64_t(u(l)) * s(l) + int64_t(u(l + 1)) * s(l + 1));
  return l < depth ? sum + int64_t(u(l)) * s(l) : sum;
}
template<class Kind, class A, class B> int64_t sum_of_products(int64_t depth, const A& a, const B& b) {
  // For one-byte elements b supplies the unsigned factor and a the signed one, hence the swapped
  // arguments. Wider elements are summed exactly.
  if constexpr (sizeof(typename Kind::a) == 1) return sum_of_saturated_pairs(depth, b, a);
  int64_t sum = 0;
  for (int64_t l = 0; l < depth; ++l) sum += int64_t(a(l)) * b(l);
  return sum;
}

// One product with everything it depends on.
template<class Kind> struct integer_product {
  using A = typename Kind::a;
  using B = typename Kind::b;
  char transa, transb, offsetc;
  int64_t m, n, k;
  float alpha, beta;
  A ao, bo;
  // These stand before the vectors because members are initialized in this order, and the sizes of
  // a, b and c are computed from them.
  int64_t lda, ldb, ldc;
  std::vector<A> a;
  std::vector<B> b;
  std::vector<int32_t> c, co;

  integer_product(inputs& in, char transa, char transb, char offsetc, int64_t m, int64_t n, int64_t k, float alpha,
      float beta, A ao, A bo)
      : transa(transa),
        transb(transb),
        offsetc(offsetc),
        m(m),
        n(n),
        k(k),
        alpha(alpha),
        beta(beta),
        ao(ao),
        bo(bo),
        lda((transa == 'N' ? m : k) + 3),
        ldb((transb == 'N' ? k : n) + 1),
        ldc(m + 2),
        a(integers<A>(in, lda * (transa == 'N' ? k : m))),
        b(integers<B>(in, ldb * (transb == 'N' ? n : k))),
        c(integers<int32_t>(in, ldc * n)),
        co(integers<int32_t>(in, std::max(m, n))) {}

  A left(int64_t i, int64_t l) const { return transa == 'N' ? a[i + l * lda] : a[l + i * lda]; }
  B right(int64_t l, int64_t j) const { return transb == 'N' ? b[l + j * ldb] : b[j + l * ldb]; }
  int32_t offset(int64_t i, int64_t j) const {
    return offsetc == 'F' ? co[0] : offsetc == 'R' ? co[j] : offsetc == 'C' ? co[i] : 0;
  }
  // A depth of 300 gives two blocks of 150, one of 301 gives 151 and 150, and one of 600 gives
  // 256, 256 and 88.
  int64_t depth_block() const { return k <= 256 ? k : k < 512 ? (k + 1) / 2 : 256; }

  // Byte products saturate in pairs that begin with each block.
  int32_t element(int64_t i, int64_t j, int64_t block) const {
    // Expands (left + ao) * (right + bo), because saturation applies to the raw products while the
    // three offset terms are added exactly. With a block of 151 the last term of the first block
    // stands alone and the next pair starts at 151.
    int64_t sum = 0;
    for (int64_t first = 0; first < k; first += block)
      sum += sum_of_products<Kind>(
          std::min(block, k - first), [&](int64_t l) { return left(i, first + l); },
          [&](int64_t l) { return right(first + l, j); });
    if (ao != 0)
      for (int64_t l = 0; l < k; ++l) sum += int64_t(ao) * right(l, j);
    if (bo != 0)
      for (int64_t l = 0; l < k; ++l) sum += int64_t(bo) * left(i, l);
    return int32_t(sum + k * ao * bo);
  }
  int32_t result(int64_t i, int64_t j, int64_t block) const {
    using igemm::rounded;
    const int32_t old = c[i + j * ldc];
    int64_t value;
    // Here old passes through float with its 24 bits of precision, whereas the general case below
    // works in double, so the two can differ for large numbers.
    if (alpha == 0 || k == 0) value = beta == 1 ? old : rounded(float(old) * beta);
    else {
      const int32_t sum = element(i, j, block);
      // Unscaled sums stay in 64-bit integers and are cut to 32 bits at the very end, without
      // going through floating point.
      if (alpha == 1 && (beta == 0 || beta == 1)) value = beta == 0 ? sum : int64_t(sum) + old;
      else if (alpha == -1 && beta == 0) value = -int64_t(sum);
      else value = rounded(double(old) * beta + double(sum) * alpha);
    }
    return int32_t(value + offset(i, j));
  }
  std::vector<int32_t> expected(int64_t block) const {
    std::vector<int32_t> want = c;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) want[i + j * ldc] = result(i, j, block);
    return want;
  }
  std::vector<int32_t> expected() const { return expected(std::max<int64_t>(depth_block(), 1)); }

  // The same without panels: exact sums in double, rounded once.
  std::vector<int32_t> expected_without_memory() const {
    std::vector<int32_t> want = c;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        // Pairs don't saturate here, and the offset joins the sum before the rounding instead of
        // after it.
        double sum = 0;
        for (int64_t l = 0; l < k; ++l) sum += double(left(i, l) + ao) * double(right(l, j) + bo);
        sum *= alpha;
        if (beta != 0) sum += double(want[i + j * ldc]) * beta;
        want[i + j * ldc] = igemm::rounded(sum + offset(i, j));
      }
    return want;
  }

  template<class Gemm> std::vector<int32_t> computed_by(const Gemm& gemm) const {
    std::vector<int32_t> result = c;
    gemm(&transa, &transb, &offsetc, &m, &n, &k, &alpha, a.data(), &lda, &ao, b.data(), &ldb, &bo, &beta, result.data(),
        &ldc, co.data());
    return result;
  }
};

}  // namespace qor::test
