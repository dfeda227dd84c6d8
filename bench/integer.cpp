// Products of short numbers. Integer ones are held against bare chains of their multiplications and additions, bf16
// against the single-precision product.
#include "bench.h"
#include "qor_blas_gemm.h"
#include "qor_blas_integer.h"
#include "qor_blas_narrow_gemv.h"

using namespace qor;

namespace {

// Equal elements make the result easy to foresee: without offsets and with alpha 1, each element
// of c is 15 n, at most 30000 for the largest n here. beta is zero, so calls don't pile up.
template<class A, class B, class Gemm>
void measure(const char* name, const Gemm& gemm, double limit, char ta, char tb, int64_t n, float alpha, A offset) {
  const std::vector<A> a(n * n, A(3));
  const std::vector<B> b(n * n, B(5));
  std::vector<int32_t> c(n * n);
  const float beta = 0;
  const int32_t co = 0;
  const double t = bench::seconds([&] {
    gemm(&ta, &tb, "F", &n, &n, &n, &alpha, a.data(), &n, &offset, b.data(), &n, &offset, &beta, c.data(), &n, &co);
  });
  // A multiplication with its addition counts as one here, so n = 500 makes 125 million. The limit
  // passed in has to count the same way.
  bench::row(std::string("gemm ") + name + ' ' + ta + tb, "n = " + std::to_string(n), t, double(n) * n * n,
      bench::unit::flops, limit,
      alpha != 1 ? "alpha"
      : offset   ? "offsets"
                 : "");
}
// Sizes are swept in the plain case alone. Offsets and an alpha other than 1 are tried at n = 500,
// where their extra cost can be read against the row without them.
template<class A, class B, class Gemm> void measure_all(const char* name, const Gemm& gemm, double limit) {
  for (const int64_t n : {16, 64, 200, 500, 1000, 2000}) measure<A, B>(name, gemm, limit, 'N', 'N', n, 1, 0);
  // The last two arguments are alpha and the offset, and the one offset is handed over for both
  // factors.
  for (const char ta : {'N', 'T'})
    for (const char tb : {'N', 'T'}) measure<A, B>(name, gemm, limit, ta, tb, 500, 1, 1);
  measure<A, B>(name, gemm, limit, 'N', 'N', 500, .5, 0);
}

}  // namespace

BENCH(integer) {
  measure_all<int16_t, int16_t>("s16", qor_blas_ry4_xgemm_s16s16s32, bench::machine().words);
  measure_all<int8_t, uint8_t>("s8u8", qor_blas_ry4_xgemm_s8u8s32, bench::machine().bytes);
}

BENCH(bf16) {
  const float one = 1, zero = 0;
  for (const int64_t n : {100, 1000}) {
    // One array serves as both factors, which is fine as neither is written.
    const std::vector<uint16_t> a(n * n, 0x3F80);
    const std::vector<float> wide(n * n, 1);
    std::vector<float> c(n * n);
    // The two times come back in the order of the calls, so single belongs to sgemm.
    const auto [narrow, single] = bench::side_by_side(
        [&] {
          qor_blas_ry4_xgemm_bf16bf16f32(
              "N", "N", nullptr, &n, &n, &n, &one, a.data(), &n, nullptr, a.data(), &n, nullptr, &zero, c.data(), &n);
        },
        [&] {
          qor_blas_ry4_xsgemm("N", "N", &n, &n, &n, &one, wide.data(), &n, wide.data(), &n, &zero, c.data(), &n);
        });
    const double flops = 2. * n * n * n;
    // The limit is the rate sgemm has just reached at the same n, not one of the machine. If sgemm
    // took 0.02 s for 2e9 flops, the limit is 1e11, and a bf16 product in half the time shows
    // twice that.
    bench::row("gemm bf16", "n = " + std::to_string(n), narrow, flops, bench::unit::flops, flops / single, "of sgemm");
  }
  for (const char trans : {'N', 'T'}) {
    // The vector is the first column of a, so no array of its own is needed.
    const int64_t n = 1000, inc = 1;
    const std::vector<uint16_t> a(n * n, 0x3F80);
    std::vector<float> y(n);
    bench::row(std::string("gemv bf16 ") + trans, "n = 1000", bench::seconds([&] {
      qor_blas_ry4_xgemv_bf16bf16f32(&trans, &n, &n, &one, a.data(), &n, a.data(), &inc, &zero, y.data(), &inc);
    }),
        2. * n * n, bench::unit::flops, bench::peak<float>());
  }
  const int64_t n = 1000, inc = 1;
  const std::vector<int8_t> a(n * n, 1);
  std::vector<int32_t> y(n);
  // Again the start of a is the vector. The count is n * n, one for each multiplication with its
  // addition, as for the integer products above.
  bench::row("gemv s8u8", "n = 1000", bench::seconds([&] {
    qor_blas_ry4_xgemv_s8u8s32(nullptr, nullptr, &n, &n, &one, a.data(), &n, nullptr, a.data(), nullptr, nullptr, &zero,
        y.data(), &inc, nullptr, 0);
  }),
      double(n) * n, bench::unit::flops, bench::machine().bytes);
}
