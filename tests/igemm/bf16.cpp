// bf16 products have the bits of single-precision ones.
#include "blas/igemm/bf16.h"

#include "core/test_control.h"
#include "gemm/orders.h"
#include "qor_blas_integer.h"

namespace qor {
using namespace blas;

namespace {

using namespace test;

TEST(Bf16Gemm, HasTheBitsOfTheWiderProduct) {
  inputs in(1);
  // Compared again after the loops, so that calls whose allocation fails must also give back what
  // they took.
  const int64_t blocks = core::qor_test_blocks_in_use();
  for (const char ta : {'N', 'T', 'x'})
    for (const char tb : {'N', 'C'})
      for (const int64_t k : {-1, 0, 1, 7, 300})
        for (const float beta : {0.f, 1.f, -.3f}) {
          // The operands are built for a depth of at least 0, and only then is the real k put in.
          // The call thus sees -1 with arrays of a valid size.
          product<float> p(in, ta, tb, 21, 13, std::max<int64_t>(k, 0), .7f, beta);
          p.k = k;
          const auto narrowed = [](std::vector<float>& wide) {
            std::vector<uint16_t> narrow;
            // The lower 16 bits are cut off, not rounded. The widened value goes back into `p`, so
            // the expected product is made from the very numbers the routine gets; this must
            // happen before `expected(p)`.
            for (float& x : wide) narrow.push_back(std::bit_cast<uint32_t>(x) >> 16), x = igemm::widened(narrow.back());
            return narrow;
          };
          const auto a = narrowed(p.a), b = narrowed(p.b);
          const auto call = [&] {
            std::vector<float> c = p.c;
            qor_blas_ry4_xgemm_bf16bf16f32(&ta, &tb, nullptr, &p.m, &p.n, &p.k, &p.alpha, a.data(), &p.lda, nullptr,
                b.data(), &p.ldb, nullptr, &p.beta, c.data(), &p.ldc);
            return c;
          };
          EXPECT_TRUE(same(call(), expected(p)));
          EXPECT_STREQ(core::qor_test_last_warning(), "");
          if (k <= 0) continue;
          std::vector<float> want = p.c;
          for (int64_t j = 0; j < p.n; ++j)
            for (int64_t i = 0; i < p.m; ++i) {
              float& to = want[i + j * p.ldc];
              // A beta of 0 sets zero without multiplying, so a NaN or infinity in C would not
              // survive.
              if (beta != 1) to = beta == 0 ? 0 : to * beta;
              // Alpha is multiplied into A before B, and the sum starts from the scaled C. Either
              // choice changes the rounding, and the bits must agree.
              to = naive_sum({2, 1, 2}, k, [&](int64_t l) { return p.op_a(i, l) * p.alpha * p.op_b(l, j); }, to);
            }
          // Whether the first or the second request for memory fails, the result is the same, and
          // a warning names the routine.
          for (const int request : {1, 2}) {
            core::qor_test_last_warning();
            core::qor_test_fail_allocation(request);
            EXPECT_TRUE(same(call(), want));
            core::qor_test_fail_allocation(0);
            EXPECT_NE(std::string(core::qor_test_last_warning()).find("GEMM_BF16BF16F32"), std::string::npos);
          }
        }
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
  const int64_t m = 100, n = 5000, k = 300;
  EXPECT_EQ(qor_blas_ry4_gemm_bf16bf16f32_pack_get_size("A", &m, &n, &k), 7475328);
  // With m and n exchanged, the other letter asks for the same size.
  EXPECT_EQ(qor_blas_ry4_gemm_bf16bf16f32_pack_get_size("X", &n, &m, &k), 7475328);
}

}  // namespace
}  // namespace qor
