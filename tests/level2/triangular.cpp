// Products and solutions with full and packed triangles against wider precision.
#include "oracle.h"
#include "qor_blas_level2.h"

namespace qor {
namespace {
using namespace test;

#define FUNCTIONS(p, T)                                                        \
  constexpr auto trmv_of(T) { return qor_blas_ry4_x##p##trmv; }           \
  constexpr auto piece_of(T) { return qor_blas_ry4_x##p##trmv_in_thread; } \
  constexpr auto trsv_of(T) { return qor_blas_ry4_x##p##trsv; } \
  constexpr auto tpmv_of(T) { return qor_blas_ry4_##p##tpmv; } \
  constexpr auto tpsv_of(T) { return qor_blas_ry4_##p##tpsv; }
FOR_ALL(FUNCTIONS)
#undef FUNCTIONS

template<class T> struct Triangular : testing::Test {};
using precisions = testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Triangular, precisions);

// A triangle whose solutions stay small, and op of it by element.
template<class T> struct problem {
  char uplo, trans, diag;
  int64_t n;
  matrix<T> a;
  problem(inputs& in, char uplo, char trans, char diag, int64_t n) : uplo(uplo), trans(trans), diag(diag), n(n), a(in, n, n) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) a(i, j) = i == j ? T{1} + a(i, j) * real_of<T>(.3) : a(i, j) * real_of<T>(2. / (n + 1));
  }
  bool upper() const { return uplo == 'U'; }
  bool plain() const { return trans == 'N'; }
  T op(int64_t i, int64_t k) const {
    if (i == k && diag == 'U') return T{1};
    const T e = plain() ? a(i, k) : a(k, i);
    return trans == 'C' ? conj(e) : e;
  }
  // The elements that result i is made of.
  int64_t first(int64_t i) const { return upper() == plain() ? i : 0; }
  int64_t end(int64_t i) const { return upper() == plain() ? n : i + 1; }
  wider<T> product(int64_t i, stored_vector<T>& x) const {
    wider<T> sum{};
    for (int64_t k = first(i); k < end(i); ++k) sum += widen(op(i, k)) * widen(x[k]);
    return sum;
  }
  std::string name(int64_t incx, int64_t i) const {
    return std::string{uplo, trans, diag} + ", n = " + std::to_string(n) + ", incx = " + std::to_string(incx) + ", row " + std::to_string(i);
  }
};

template<class T, class Work> void for_each_problem(std::initializer_list<int64_t> sizes, const Work& work) {
  inputs in(1);
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', 'T', 'C'})
      for (const char diag : {'N', 'U'})
        for (const int64_t n : sizes) {
          const problem<T> p(in, uplo, trans, diag, n);
          for (const int64_t incx : increments) work(p, stored_vector<T>(in, n, incx));
        }
}

template<class T> storage full(const problem<T>& p) { return storage::full(triangle_of(p.uplo), p.n, p.n + 3); }

TYPED_TEST(Triangular, ProductIsNearTheWideSum) {
  using T = TypeParam;
  for_each_problem<T>({0, 1, 2, 3, 4, 5, 7, 8, 19, 32, 33, 40, 64, 65, 131}, [](const problem<T>& p, stored_vector<T> x) {
    const storage s = full(p);
    const auto array = s.array(p.a, p.diag == 'U');
    stored_vector<T> got = x;
    trmv_of(T{})(&p.uplo, &p.trans, &p.diag, &p.n, array.data(), &s.lda, got.x, &x.inc);
    const auto packed = storage::packed(triangle_of(p.uplo), p.n).array(p.a, p.diag == 'U');
    stored_vector<T> of_packed = x;
    tpmv_of(T{})(&p.uplo, &p.trans, &p.diag, &p.n, packed.data(), of_packed.x, &x.inc);
    for (int64_t i = 0; i < p.n; ++i) {
      ASSERT_TRUE(near(got[i], p.product(i, x), 20 * epsilon<T>)) << p.name(x.inc, i);
      ASSERT_TRUE(near(of_packed[i], p.product(i, x), 20 * epsilon<T>)) << "packed " << p.name(x.inc, i);
    }
  });
}

TYPED_TEST(Triangular, SolutionGivesBackTheRightHandSide) {
  using T = TypeParam;
  for_each_problem<T>({0, 1, 2, 3, 4, 5, 7, 8, 19, 32, 33, 40, 64, 65, 131}, [](const problem<T>& p, stored_vector<T> b) {
    const storage s = full(p);
    const auto array = s.array(p.a, p.diag == 'U');
    stored_vector<T> x = b;
    trsv_of(T{})(&p.uplo, &p.trans, &p.diag, &p.n, array.data(), &s.lda, x.x, &x.inc);
    const auto packed = storage::packed(triangle_of(p.uplo), p.n).array(p.a, p.diag == 'U');
    stored_vector<T> of_packed = b;
    tpsv_of(T{})(&p.uplo, &p.trans, &p.diag, &p.n, packed.data(), of_packed.x, &b.inc);
    for (int64_t i = 0; i < p.n; ++i) {
      ASSERT_TRUE(near(T{}, p.product(i, x) - widen(b[i]), 60 * epsilon<T>)) << p.name(x.inc, i);
      ASSERT_TRUE(near(T{}, p.product(i, of_packed) - widen(b[i]), 60 * epsilon<T>)) << "packed " << p.name(x.inc, i);
    }
  });
}

// Every piece reads a copy of the old elements and makes results of its own.
TYPED_TEST(Triangular, PiecesOfAProductMakeTheWhole) {
  using T = TypeParam;
  for_each_problem<T>({0, 5, 100, 170}, [](const problem<T>& p, stored_vector<T> x) {
    const storage s = full(p);
    const auto array = s.array(p.a, p.diag == 'U');
    std::vector<T> old;
    for (int64_t i = 0; i < p.n; ++i) old.push_back(x[i]);
    stored_vector<T> got = x;
    const int64_t cuts[] = {0, p.n * 3 / 10, p.n * 3 / 10, p.n * 6 / 10, p.n};
    for (int c = 0; c < 4; ++c) {
      const int64_t r = cuts[c], npart = cuts[c + 1] - r;
      const bool rest_behind = p.upper() == p.plain();
      const int64_t n = rest_behind ? p.n - r : r + npart, start = rest_behind ? r : 0;
      const int64_t corner = p.plain() ? r + start * s.lda : start + r * s.lda;
      T* const part = npart > 0 ? &got[x.inc > 0 ? r : r + npart - 1] : got.x;
      piece_of(T{})(&p.uplo, &p.trans, &p.diag, &n, array.data() + corner, &s.lda, part, &x.inc, &npart, old.data() + start);
    }
    for (int64_t i = 0; i < p.n; ++i) ASSERT_TRUE(near(got[i], p.product(i, x), 20 * epsilon<T>)) << p.name(x.inc, i);
  });
}

}  // namespace
}  // namespace qor
