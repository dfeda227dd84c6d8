// GEMM objects against the plain product with the arguments that they keep.
#include "qor_gemm_objects.h"

#include "core/test_control.h"
#include "gemm/orders.h"

namespace qor {
namespace {

using namespace test;

// Leads from an element type to its C entry points, so that the typed tests can name them without
// the letter. The general template has no body, so a type that QOR_FOR_ALL leaves out does not
// compile.
template<class T> struct family;
#define FAMILY(p, T)                                                       \
  template<> struct family<T> {                                            \
    static constexpr auto create = qor_blas_ry4_qor_jit_create_##p##gemm;  \
    static constexpr auto create_x = qor_blas_ry4_jit_create_x##p##gemm;   \
    static constexpr auto kernel = qor_blas_ry4_qor_jit_get_##p##gemm_ptr; \
    static constexpr auto forwarded = qor_blas_ry4_qor_##p##gemm_jit;      \
    static constexpr auto plain = qor_blas_ry4_x##p##gemm;                 \
  };
QOR_FOR_ALL(FAMILY)

template<class T> class GemmObjects : public ::testing::Test {};
using all_types = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(GemmObjects, all_types);

TYPED_TEST(GemmObjects, RunTheProductThatTheyWereMadeFor) {
  using T = TypeParam;
  using f = family<T>;
  const int64_t blocks = core::qor_test_blocks_in_use();
  // One code letter can stand for both layout and transa: O, U and V mean layout R with N, T and
  // C, while N, t, C and v are kept as they are for both. A layout given by itself is stored
  // unchanged, so the layout O in the last row is not the code O and does not exchange the
  // matrices.
  struct {
    char code, layout, transa, stored_layout;           // code 0: made from layout and transa
  } const cases[] = {{'O', 'R', 'N', 'R'}, {'U', 'R', 'T', 'R'}, {'V', 'R', 'C', 'R'}, {'N', 'C', 'N', 'C'},
      {'t', 'C', 't', 'C'}, {'C', 'C', 'C', 'C'}, {'v', 'C', 'v', 'C'}, {0, 'R', 'T', 'R'}, {0, 'r', 'N', 'r'},
      {0, 'c', 'T', 'c'}, {0, 'O', 'N', 'O'}};
  inputs in(1);
  for (const auto& row : cases) {
    product<T> p(in, row.transa, 'T', 13, 9, 7, in.next<T>(), in.next<T>());
    gemm_jit_object<T>* object = nullptr;
    {
      product<T> given = p;                             // whose scalars are gone when the object runs
      const int status = row.code ? f::create(&object, &row.code, &given.tb, &given.m, &given.n, &given.k, &given.alpha,
                                        &given.lda, &given.ldb, &given.beta, &given.ldc)
                                  : f::create_x(&object, &row.layout, &given.ta, &given.tb, &given.m, &given.n,
                                        &given.k, &given.alpha, &given.lda, &given.ldb, &given.beta, &given.ldc);
      ASSERT_EQ(status, 1);
      // Cleared on purpose: an object that had kept pointers instead of values would now see m = 0
      // and zero scalars.
      given.alpha = given.beta = T{}, given.m = 0;
    }
    EXPECT_EQ(object->layout, row.stored_layout);
    EXPECT_EQ(object->transa, row.transa);
    // An object of layout R takes B first and A second. The product itself stays the same, so the
    // plain call below needs no exchange.
    const bool exchanges = same_letter(row.layout, 'R');
    for (int run = 0; run < 2; ++run) {
      // Both copies have to be made before the plain call, which updates p.c in place. The second
      // pass starts from the result of the first and shows that an object can be used again.
      std::vector<T> c = p.c, forwarded = p.c;
      f::kernel(object)(object, exchanges ? p.b.data() : p.a.data(), exchanges ? p.a.data() : p.b.data(), c.data());
      f::forwarded(&p.ta, &p.tb, &p.m, &p.n, &p.k, &p.alpha, p.a.data(), &p.lda, p.b.data(), &p.ldb, &p.beta,
          forwarded.data(), &p.ldc);
      f::plain(&p.ta, &p.tb, &p.m, &p.n, &p.k, &p.alpha, p.a.data(), &p.lda, p.b.data(), &p.ldb, &p.beta, p.c.data(),
          &p.ldc);
      EXPECT_TRUE(same(c, p.c));
      EXPECT_TRUE(same(forwarded, p.c));
    }
    EXPECT_EQ(qor_blas_ry4_qor_jit_destroy(object), 0);
  }
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
}

TYPED_TEST(GemmObjects, WithoutMemoryThereIsNone) {
  using T = TypeParam;
  const int64_t size = 2;
  const T one{1};
  // The question mark is part of the message, and both ways to create an object report the same
  // name.
  const std::string name = std::string(1, char(letter_of<T> - 'a' + 'A')) + "QOR_JIT_CREATE_?GEMM";
  for (const bool plain : {true, false}) {
    // object starts out pointing at something, so the check for null below proves that a failed
    // call clears it. The status is then 2, where success gives 1.
    gemm_jit_object<T> existing, *object = &existing;
    core::qor_test_last_warning();
    core::qor_test_fail_allocation(1);
    EXPECT_EQ(plain ? family<T>::create(&object, "N", "N", &size, &size, &size, &one, &size, &size, &one, &size)
                    : family<T>::create_x(&object, "C", "N", "N", &size, &size, &size, &one, &size, &size, &one, &size),
        2);
    core::qor_test_fail_allocation(0);
    EXPECT_EQ(object, nullptr);
    EXPECT_NE(std::string(core::qor_test_last_warning()).find(name), std::string::npos);
  }
  EXPECT_EQ(family<T>::kernel(nullptr), nullptr);
  EXPECT_EQ(qor_blas_ry4_qor_jit_destroy(nullptr), 0);
}

}  // namespace
}  // namespace qor
