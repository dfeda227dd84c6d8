// Matrices and vectors that end, or begin, beside memory that isn't there. What a band or a packed triangle doesn't
// hold isn't there either.
#include <array>

#include "oracle.h"
#include "qor_blas_level2.h"
#include "support/guarded_array.h"

namespace qor {
namespace {

using namespace test;

// Left without a general definition, so that a type lacking its line below fails to compile
// instead of testing the wrong routines.
template<class T> struct routines;
// Gathers the routines of one precision under common names, so that one test body serves the four
// types. In the three arrays of triangular routines, index 0 is the product and index 1 the
// solution; std::array deduces its type here, which requires both to have the same signature.
#define ROUTINES(p, T, full, packed, band, rank_one, rank_two, both)                                    \
  template<> struct routines<T> {                                                                       \
    static constexpr auto gemv = qor_blas_ry4_x##p##gemv, symv = qor_blas_ry4_##full;                   \
    static constexpr auto gbmv = qor_blas_ry4_##p##gbmv;                                                \
    static constexpr auto spmv = qor_blas_ry4_##packed;                                                 \
    static constexpr auto sbmv = qor_blas_ry4_##band;                                                   \
    static constexpr auto ger = qor_blas_ry4_##rank_one;                                                \
    static constexpr auto syr2 = qor_blas_ry4_##rank_two;                                               \
    static constexpr auto gem2v = qor_blas_ry4_##both;                                                  \
    static constexpr auto full_triangle = std::array{qor_blas_ry4_x##p##trmv, qor_blas_ry4_x##p##trsv}; \
    static constexpr auto packed_triangle = std::array{qor_blas_ry4_##p##tpmv, qor_blas_ry4_##p##tpsv}; \
    static constexpr auto band_triangle = std::array{qor_blas_ry4_##p##tbmv, qor_blas_ry4_##p##tbsv};   \
  };
// The complex types take the Hermitian routines where the real ones take the symmetric. For the
// rank-one update, single complex tests the conjugated form and double complex the plain one, so
// each form is tried in one precision.
ROUTINES(s, float, xssymv, sspmv, ssbmv, xsger, xssyr2, sgem2vu)
ROUTINES(d, double, xdsymv, dspmv, dsbmv, xdger, xdsyr2, dgem2vu)
ROUTINES(c, cfloat, chemv, chpmv, chbmv, xcgerc, cher2, cgem2vc)
ROUTINES(z, cdouble, zhemv, zhpmv, zhbmv, xzgeru, zher2, zgem2vc)
#undef ROUTINES

template<class T> class Level2Borders : public ::testing::Test {};
using precisions = ::testing::Types<float, double, cfloat, cdouble>;
TYPED_TEST_SUITE(Level2Borders, precisions);

// Diagonals go up to 20 while extents begin at 1, so many bands are wider than their matrix. With
// n = 1 and 20 diagonals, a column of band storage has 21 places, of which one belongs to the
// matrix.
constexpr int64_t extents[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 15, 17, 33, 66, 131},
                  diagonals[] = {0, 1, 2, 3, 5, 9, 20};

TYPED_TEST(Level2Borders, GeneralMatricesStayInside) {
  const same_bits_everywhere setting;
  using T = TypeParam;
  using all = routines<T>;
  inputs in;
  const T one{1};
  for (const int64_t m : extents)
    for (const int64_t n : extents)
      for (const int64_t inc : {int64_t(1), int64_t(-2)}) {
        // The shortest array that holds the elements, with nothing to spare at either end: 5
        // elements at an increment of -2 take 4 * 2 + 1 = 9 places.
        const auto vector = [&](int64_t length) { return in.vector<T>((length - 1) * std::abs(inc) + 1); };
        const std::vector<T> a = in.vector<T>(m * n), rows = vector(m), columns = vector(n);
        const auto where = [&] { return std::to_string(m) + " x " + std::to_string(n) + ", " + std::to_string(inc); };
        for (const char* trans : {"N", "T", "C"}) {
          const bool plain = *trans == 'N';
          // Only the pointers are parameters, so that stays_inside can run the same call on arrays
          // it has placed itself. It gets the arrays in the order of these parameters, with the
          // one to be written last.
          const auto call = [&](const T* a, const T* x, T* y) {
            all::gemv(trans, &m, &n, &one, a, &m, x, &inc, &one, y, &inc);
          };
          // Untransposed, x has one element per column and y one per row; otherwise they change
          // places.
          ASSERT_TRUE(stays_inside(call, a, plain ? columns : rows, plain ? rows : columns)) << trans << where();
          for (const int64_t above : diagonals)
            for (const int64_t below : {int64_t(0), int64_t(1), above}) {
              // The smallest leading dimension the band allows. With above = 2 and below = 1 it is
              // 4, and the first two places of column 0 lie outside the matrix. The routine takes
              // the count below the diagonal first, then the one above.
              const int64_t ld = above + below + 1;
              const auto call = [&](const T* a, const T* x, T* y) {
                all::gbmv(trans, &m, &n, &below, &above, &one, a, &ld, x, &inc, &one, y, &inc);
              };
              ASSERT_TRUE(stays_inside(call, in.vector<T>(ld * n), plain ? columns : rows, plain ? rows : columns))
                  << trans << where() << ", diagonals " << below << " and " << above;
            }
        }
        const auto update = [&](const T* x, const T* y, T* a) { all::ger(&m, &n, &one, x, &inc, y, &inc, a, &m); };
        ASSERT_TRUE(stays_inside(update, rows, columns, a)) << where();
        // The first product takes x1 by columns and gives y1 by rows, the transposed one takes x2
        // by rows and gives y2 by columns; hence the order columns, rows, rows, columns below.
        const auto both = [&](const T* a, const T* x1, const T* x2, T* y1, T* y2) {
          all::gem2v(&m, &n, &one, a, &m, x1, &inc, x2, &inc, &one, y1, &inc, y2, &inc);
        };
        ASSERT_TRUE(stays_inside(both, a, columns, rows, rows, columns)) << where();
      }
}

TYPED_TEST(Level2Borders, TrianglesStayInside) {
  const same_bits_everywhere setting;
  using T = TypeParam;
  using all = routines<T>;
  inputs in;
  const T one{1};
  for (const int64_t n : extents)
    for (const int64_t inc : {int64_t(1), int64_t(-2)})
      for (const char uplo : {'U', 'L'}) {
        // The triangles hold ones because they are solved with too: no division by zero occurs,
        // and the results stay small. For a full lower triangle, right-hand sides 3, 5, 9 give 3,
        // 2, 4. Packed storage keeps n * (n + 1) / 2 elements, 10 instead of 16 at n = 4.
        const std::vector<T> x = in.vector<T>((n - 1) * std::abs(inc) + 1), y = in.vector<T>(x.size()),
                             full(n * n, one), packed(n * (n + 1) / 2, one);
        const auto where = [&] { return uplo + std::to_string(n) + ", " + std::to_string(inc); };
        const auto symmetric = [&](const T* a, const T* x, T* y) {
          all::symv(&uplo, &n, &one, a, &n, x, &inc, &one, y, &inc);
        };
        ASSERT_TRUE(stays_inside(symmetric, full, x, y)) << where();
        const auto symmetric_packed = [&](const T* a, const T* x, T* y) {
          all::spmv(&uplo, &n, &one, a, x, &inc, &one, y, &inc);
        };
        ASSERT_TRUE(stays_inside(symmetric_packed, packed, x, y)) << where();
        const auto update = [&](const T* x, const T* y, T* a) { all::syr2(&uplo, &n, &one, x, &inc, y, &inc, a, &n); };
        ASSERT_TRUE(stays_inside(update, x, y, full)) << where();
        for (const int64_t k : diagonals) {
          const int64_t ld = k + 1;
          const auto banded = [&](const T* a, const T* x, T* y) {
            all::sbmv(&uplo, &n, &k, &one, a, &ld, x, &inc, &one, y, &inc);
          };
          // A product doesn't divide, so random values will do here, unlike in the triangular
          // bands further down.
          ASSERT_TRUE(stays_inside(banded, in.vector<T>(ld * n), x, y)) << where() << ", diagonals " << k;
        }
        // Two options in one string: the first letter is trans, the second diag. The routines get
        // pointers into it and must read one character each, since no terminator follows the
        // first.
        for (const char* letters : {"NN", "NU", "TN", "CU"})
          for (const int what : {0, 1}) {
            const char *const trans = letters, *const diag = letters + 1;
            // The vector is both operand and result, so there are two pointers where the symmetric
            // products have three.
            const auto triangle = [&](const T* a, T* x) {
              all::full_triangle[what](&uplo, trans, diag, &n, a, &n, x, &inc);
            };
            ASSERT_TRUE(stays_inside(triangle, full, x)) << where() << letters << what;
            const auto in_a_row = [&](const T* a, T* x) {
              all::packed_triangle[what](&uplo, trans, diag, &n, a, x, &inc);
            };
            ASSERT_TRUE(stays_inside(in_a_row, packed, x)) << where() << letters << what;
            for (const int64_t k : diagonals) {
              const int64_t ld = k + 1;
              const auto band = [&](const T* a, T* x) {
                all::band_triangle[what](&uplo, trans, diag, &n, &k, a, &ld, x, &inc);
              };
              ASSERT_TRUE(stays_inside(band, std::vector<T>(ld * n, one), x)) << where() << letters << what << ' ' << k;
            }
          }
      }
}

}  // namespace
}  // namespace qor
