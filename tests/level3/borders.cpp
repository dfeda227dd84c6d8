// Triangular and symmetric routines on matrices that end, or begin, beside memory that isn't there.
#include "qor_blas_symmetric.h"
#include "support/guarded_array.h"
#include "triangular_routines.h"

namespace qor {
namespace {

using namespace test;

// The unnamed argument carries only a type: syrk(T{}) picks the routine for T by overload
// resolution.
#define SYMMETRIC(p, T)                                        \
  constexpr auto syrk(T) { return qor_blas_ry4_x##p##syrk; }   \
  constexpr auto syr2k(T) { return qor_blas_ry4_x##p##syr2k; } \
  constexpr auto symm(T) { return qor_blas_ry4_x##p##symm; }   \
  constexpr auto gemmt(T) { return qor_blas_ry4_x##p##gemmt; }
QOR_FOR_ALL(SYMMETRIC)
#define HERMITIAN(p, T)                                        \
  constexpr auto herk(T) { return qor_blas_ry4_x##p##herk; }   \
  constexpr auto her2k(T) { return qor_blas_ry4_x##p##her2k; } \
  constexpr auto hemm(T) { return qor_blas_ry4_x##p##hemm; }
QOR_FOR_COMPLEX(HERMITIAN)

template<class T> class Level3Borders : public ::testing::Test {};
TYPED_TEST_SUITE(Level3Borders, all_types);

// Lengths below, at and above multiples of 4, 8 and 16, such as 7, 8, 9 and 16, 17, so that loops
// with and without a remainder meet the edges.
constexpr int64_t extents[] = {1, 2, 3, 4, 5, 7, 8, 9, 12, 16, 17, 31, 33, 64, 67, 130};

TYPED_TEST(Level3Borders, TrianglesStayInside) {
  using T = TypeParam;
  inputs in;
  for (const int64_t order : extents)
    for (const int64_t across : extents)
      for (int letters = 0; letters < 16; ++letters) {
        // The bits of letters pick side, uplo, trans and diag from the lowest up: 6 is binary 0110
        // and gives L, L, C, N.
        const char side = "LR"[letters & 1], uplo = "UL"[letters >> 1 & 1], trans = "NC"[letters >> 2 & 1],
                   diag = "NU"[letters >> 3];
        const int64_t m = side == 'L' ? order : across, n = side == 'L' ? across : order;
        std::vector<T> a = in.vector<T>(order * order);
        // Index i lies on the diagonal when order + 1 divides it: 0, 4 and 8 for order 3. Ones
        // there and small values elsewhere hold back the growth of trsm's solutions.
        for (int64_t i = 0; i < order * order; ++i) a[i] = i % (order + 1) ? real_of<T>(0.01) * a[i] : T{1};
        const std::vector<T> b = in.vector<T>(m * n);
        const T alpha{1};
        for (const auto routine : {routines<T>::trmm, routines<T>::trsm}) {
          // The parameters hide the vectors of the same names, so the routine runs at the
          // addresses it is handed. Leading dimensions equal the numbers of rows, which leaves no
          // padding before the end of the storage.
          const auto call = [&](const T* a, T* b) {
            routine(&side, &uplo, &trans, &diag, &m, &n, &alpha, a, &order, b, &m);
          };
          ASSERT_TRUE(stays_inside(call, a, b)) << side << uplo << trans << diag << ' ' << m << " x " << n;
        }
      }
}

TYPED_TEST(Level3Borders, SymmetricMatricesStayInside) {
  using T = TypeParam;
  inputs in;
  for (const int64_t n : extents)
    for (const int64_t k : extents)
      for (const char uplo : {'U', 'L'}) {
        const T one{1};
        const std::vector<T> c = in.vector<T>(n * n), tall = in.vector<T>(n * k), other = in.vector<T>(n * k);
        for (const char trans : {'N', is_complex<T> ? 'C' : 'T'}) {
          // op(A) is n by k, so A itself is k by n when transposed. Both shapes hold n * k values,
          // and the same vectors serve for either.
          const int64_t ld = trans == 'N' ? n : k;
          // The scalar is a parameter because herk takes real factors where syrk takes T. In
          // rank_2k only beta varies, as her2k keeps a complex alpha.
          const auto rank_k = [&](const auto& routine, const auto& one, char trans) {
            const auto call = [&](const T* a, T* c) { routine(&uplo, &trans, &n, &k, &one, a, &ld, &one, c, &n); };
            ASSERT_TRUE(stays_inside(call, tall, c)) << uplo << trans << ' ' << n << ", depth " << k;
          };
          const auto rank_2k = [&](const auto& routine, const auto& beta, char trans) {
            const auto call = [&](const T* a, const T* b, T* c) {
              routine(&uplo, &trans, &n, &k, &one, a, &ld, b, &ld, &beta, c, &n);
            };
            ASSERT_TRUE(stays_inside(call, tall, other, c)) << uplo << trans << ' ' << n << ", depth " << k;
          };
          // syrk and syr2k transpose without conjugating, so the 'C' of complex types becomes 'T'
          // for them.
          const char transposed = trans == 'N' ? 'N' : 'T';
          rank_k(syrk(T{}), one, transposed), rank_2k(syr2k(T{}), one, transposed);
          if constexpr (is_complex<T>)
            rank_k(herk(T{}), real_of<T>(1), trans), rank_2k(her2k(T{}), real_of<T>(1), trans);
        }
        for (const char side : {'L', 'R'}) {
          // The symmetric matrix is n by n on either side, and c stands in for it. The other two
          // hold n * k values, with n rows on the left and n columns on the right.
          const int64_t rows = side == 'L' ? n : k, columns = side == 'L' ? k : n;
          const auto product = [&](const auto& routine) {
            const auto call = [&](const T* a, const T* b, T* c) {
              routine(&side, &uplo, &rows, &columns, &one, a, &n, b, &rows, &one, c, &rows);
            };
            ASSERT_TRUE(stays_inside(call, c, tall, other)) << side << uplo << ' ' << rows << " x " << columns;
          };
          product(symm(T{}));
          if constexpr (is_complex<T>) product(hemm(T{}));
        }
        const auto part = [&](const T* a, const T* b, T* c) {
          gemmt(T{})(&uplo, "N", "T", &n, &k, &one, a, &n, b, &n, &one, c, &n);
        };
        ASSERT_TRUE(stays_inside(part, tall, other, c)) << uplo << ' ' << n << ", depth " << k;
      }
}

}  // namespace
}  // namespace qor
