// Products with a triangle in packed storage: blocks of it are unpacked, then multiplied like any other matrix.
#include "blas/gemm/blocked.h"
#include "blas/level2/columns.h"
#include "blas/level2/passes.h"
#include "qor_blas_triangular.h"
#include "triangle_tools.h"
#include "triangular_walk.h"

namespace qor::blas {
namespace {

// Order of the diagonal blocks and width of the others. With 300 rows the blocks start at 0, 128
// and 256, or, from the end, at 172, 44 and 0; the last one has 44 rows either way.
constexpr int64_t block = 128;

template<class T> constexpr auto whole_product = qor_blas_ry4_xdtrmm;
template<> constexpr auto whole_product<float> = qor_blas_ry4_xstrmm;

// Overwrites B block by block with one reused tile. The steps carry alpha themselves, so B must
// not be scaled beforehand.
template<class T> struct packed_product {
  packed_columns<const T> column;
  char side, uplo, transa, diag;
  T alpha;
  // Borrowed from multiply(). Each unpack() overwrites it, its columns lying without gaps, so the
  // leading dimension is the number of rows unpacked.
  T* tile;

  // rows x columns of the triangle, from (i, j) on. A diagonal block becomes a full square.
  void unpack(int64_t i, int64_t j, int64_t rows, int64_t columns) const {
    for (int64_t c = 0; c < columns; ++c)
      for (int64_t r = 0; r < rows; ++r) {
        // Only diagonal blocks meet the other half: there the test keeps packed storage from being
        // read where it has no such element, and zeros go in instead.
        const bool stored = column.stored == triangle::upper ? i + r <= j + c : i + r >= j + c;
        tile[r + c * rows] = stored ? column(j + c)[i + r] : T{};
      }
  }

  // `product` must add alpha times the tile times the first panel to the second. "Rows" here are
  // columns of B when the triangle stands on the right.
  template<class Product> void run(const panel<T>& b, int64_t order, int64_t piece, const Product& product) const {
    const bool left = !b.right, upper = column.stored == triangle::upper, plain = same_letter(transa, 'N');
    const bool as_stored = left == plain, lower = upper != as_stored;  // of the matrix that meets B's rows
    for (int64_t done = 0; done < order; done += block) {
      // The walk starts where a block's old values are still wanted by the rows in `rest`, which
      // have had their own diagonal product already. So nothing is added to rows that are yet to
      // be read.
      const int64_t size = std::min(block, order - done), at = lower ? order - done - size : done;
      const range own{at, at + size}, rest = lower ? range{own.end, order} : range{0, at};
      for (int64_t p = rest.begin; p < rest.end; p += piece) {
        const int64_t rows = std::min(piece, rest.end - p);
        as_stored ? unpack(p, at, rows, size) : unpack(at, p, size, rows);
        product(rows, size, as_stored ? rows : size, b.rows(own), b.rows({p, p + rows}));
      }
      // Must follow the updates above: they read the old rows `own`, which the next product
      // overwrites, and they used the same tile.
      unpack(at, at, size, size);
      const int64_t m = left ? size : b.free, n = left ? b.free : size;
      whole_product<T>(&side, &uplo, &transa, &diag, &m, &n, &alpha, tile, &size, b.rows(own).b, &b.ld);
    }
  }
};

// The triangle as it lies times a column of B, two rows at a time. Doubles have an order of additions for columns in
// groups of four and one for the others.
template<class T>
void multiply_column(const packed_columns<const T>& a, bool transposes, bool unit, bool grouped, T* b) {
  constexpr int L = lanes_per_register<T>;
  const int64_t m = a.n;
  const bool upper = a.stored == triangle::upper;
  const auto own = [&](int64_t k) { return unit ? b[k] : a(k)[k] * b[k]; };
  for (int64_t done = 0; done < m; done += 2) {
    const bool alone = done + 1 == m;
    // The pair goes first whose old values no later pair needs. For m = 5 and no transposition, k
    // is 0, 2, 4 in an upper triangle and 3, 1, 0 in a lower one; the maximum catches the -1 of
    // the last step.
    const int64_t k = upper != transposes ? done : std::max<int64_t>(0, m - done - 2);
    const int64_t begin = upper ? 0 : k + 2 - alone, end = upper ? k : m;  // the other rows that these two meet
    // Old values are taken before any write, as both results of a pair need both of them.
    const T *const x = a(k), low = b[k], own_low = own(k);
    // An odd order leaves one row for the end. If transposed, its range is empty and just the
    // diagonal product remains; otherwise its column is added to all the others.
    if (alone) {
      for (int64_t i = begin; i < end; ++i) b[i] = b[i] + x[i] * low;
      b[k] = own_low;
      break;
    }
    const T *const y = a(k + 1), high = b[k + 1], own_high = own(k + 1), between = upper ? y[k] : x[k + 1];
    if (transposes) {
      const auto sum = [&]<sum_order Alone>(const T* column, const T& start) {
        const products<T> terms{column + begin, b + begin};
        return grouped ? ordered_sum<sum_order{L, 1, L}>(end - begin, terms, start)
                       : ordered_sum<Alone>(end - begin, terms, start);
      };
      // Both sums are finished before b[k] changes. A lower triangle starts from the pair's own
      // terms, an upper one adds them last: the same terms, but rounded differently.
      const T of_low = sum.template operator()<sum_order{L, 2, 8}>(x, upper ? T{} : own_low + between * high);
      const T of_high = sum.template operator()<sum_order{L, 1, 8}>(y, upper ? T{} : own_high);
      b[k] = upper ? own_low + of_low : of_low;
      b[k + 1] = upper ? own_high + (of_high + between * low) : of_high;
    } else {
      const T *const first = upper ? x : y, *const second = upper ? y : x, f = upper ? low : high,
                     s = upper ? high : low;
      // The brackets matter: with b[i] = 1 and products 1e20 and -1e20, the grouped form gives 1
      // and the other 0.
      if (grouped)
        for (int64_t i = begin; i < end; ++i) b[i] = b[i] + (first[i] * f + second[i] * s);
      else
        for (int64_t i = begin; i < end; ++i) b[i] = (b[i] + first[i] * f) + second[i] * s;
      b[k] = upper ? own_low + between * high : own_low;
      b[k + 1] = upper ? own_high : own_high + between * low;
    }
  }
}

// Rows of B times the triangle as it lies: a column of it adds up a result or, transposed, joins all those that it has
// a part in.
template<class T>
__attribute__((noinline)) void multiply_rows(
    const packed_columns<const T>& a, bool transposes, bool unit, T alpha, int64_t m, T* b, int64_t ldb) {
  const bool upper = a.stored == triangle::upper;
  const auto multiply = [&](auto rows) {
    const auto add = [&](T* to, const T* from, T t) {
      for (int64_t i = 0; i < rows; ++i) to[i] = to[i] + t * from[i];
    };
    for (int64_t done = 0; done < a.n; ++done) {
      // Columns are taken so that each is still old when it is read: from the last one down for an
      // upper triangle that isn't transposed.
      const int64_t k = upper == transposes ? done : a.n - 1 - done, first = upper ? 0 : k + 1, end = upper ? k : a.n;
      const T* const column = a(k);
      T few[3], *const at = b + k * ldb, *const own = rows < 4 ? few : at;  // few stay in registers
      if (rows < 4) std::copy_n(at, int(rows), own);
      // Transposed, the old column is handed out before the next line scales it. Otherwise it is
      // scaled first, so that what the others add isn't scaled too.
      for (int64_t j = first; transposes && j < end; ++j) add(b + j * ldb, own, alpha * column[j]);
      for (int64_t i = 0; i < rows; ++i) own[i] = (unit ? alpha : alpha * column[k]) * own[i];
      for (int64_t j = first; !transposes && j < end; ++j) add(own, b + j * ldb, alpha * column[j]);
      if (rows < 4) std::copy_n(own, int(rows), at);
    }
  };
  if (!with_constant<3>(m, multiply)) multiply(m);
}

template<class T>
void multiply(char side, char uplo, char transa, char diag, int64_t m, int64_t n, const T& alpha_at, const T* ap, T* b,
    int64_t ldb) {
  if (m < 1 || n < 1) return;
  const T alpha = alpha_at, one = 1;
  // Leaves before the triangle is read.
  if (alpha == 0) return scale(m, n, alpha, b, ldb);
  const bool left = same_letter(side, 'L'), upper = same_letter(uplo, 'U'), plain = same_letter(transa, 'N'),
             unit = same_letter(diag, 'U');
  // 4 KB of a column for either type.
  const int64_t order = left ? m : n, row_piece = std::is_same_v<T, double> ? 512 : 1024;
  const packed_columns<const T> columns{ap, order, upper ? triangle::upper : triangle::lower};
  const panel<T> all{b, ldb, left ? n : m, !left};

  // Holds the largest block of either side: 1000 x 128 on the right, row_piece x 128 on the left.
  // Narrow B asks for none.
  const work_tile<T> tile(m < 4 || n < 4 ? 0 : std::max(1000, int(row_piece)) * block);
  // Without a tile the work is still done, in place and with no further memory.
  if (m < 4 || n < 4 || !tile) {  // the triangle as it lies
    if (!left) return multiply_rows(columns, !plain, unit, alpha, m, b, ldb);
    if (alpha != 1) scale(m, n, alpha, b, ldb);
    // With n = 10, columns 0 to 7 of doubles count as grouped, 8 and 9 don't.
    for (int64_t j = 0; j < n; ++j)
      multiply_column(columns, !plain, unit, std::is_same_v<T, double> && j < n / 4 * 4, b + j * ldb);
    return;
  }

  // Any letter but N means transposed, as conjugation changes nothing in real numbers.
  const char letter = plain ? 'N' : 'T';
  const packed_product<T> product{columns, side, uplo, transa, diag, alpha, tile};
  if (!left)
    return product.run(
        all, order, 1000, [&](int64_t rows, int64_t size, int64_t ld, const panel<T>& from, const panel<T>& to) {
          // Rows of B don't depend on each other here, so they may be cut anywhere.
          for (int64_t i = 0; i < m; i += row_piece)
            gemm("N", &letter, std::min(row_piece, m - i), rows, size, alpha, from.b + i, ldb,
                static_cast<const T*>(tile), ld, one, to.b + i, ldb);
        });
  // A tall triangle keeps the block sizes that its first update chose.
  gemm_kernel_desc kept = own_descriptor<T>();
  // From 1025 rows of doubles or 2049 of floats.
  const bool by_blocks = m > 2 * row_piece;
  // Each strip of columns walks the whole triangle and unpacks it anew.
  for (int64_t j = 0; j < n; j += 1000)
    product.run(all.columns({j, std::min(n, j + 1000)}), order, row_piece,
        [&](int64_t rows, int64_t size, int64_t ld, const panel<T>& from, const panel<T>& to) {
          if (by_blocks)
            gemm_blocked<T>(
                {&letter, "N", rows, to.free, size, &alpha, tile, ld, from.b, ldb, &one, to.b, ldb}, b_in_place, kept);
          else
            gemm(
                &letter, "N", rows, to.free, size, alpha, static_cast<const T*>(tile), ld, from.b, ldb, one, to.b, ldb);
        });
}

}  // namespace

}  // namespace qor::blas

namespace qor {
using namespace blas;

// Scalars are read through their pointers at once, so these must be valid even when m or n is 0.
#define PACKED(p, T)                                                                                      \
  void qor_blas_ry4_x##p##ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, \
      const int64_t* m, const int64_t* n, const T* alpha, const T* ap, T* b, const int64_t* ldb) {        \
    multiply(*side, *uplo, *transa, *diag, *m, *n, *alpha, ap, b, *ldb);                                  \
  }
QOR_FOR_REAL(PACKED)

}  // namespace qor
