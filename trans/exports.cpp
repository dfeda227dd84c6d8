// The exported routines: letters are decoded, trivial calls answered, large ones handed to the core's
// drivers, and all others reduced to m lines of n elements, in which no ordering is left.
#include <optional>

#include "add.h"
#include "numeric/options.h"
#include "qor_trans.h"
#include "transpose.h"

namespace qor::trans {
namespace {

// For real data R and C fall back to plain and transposed, so conjugating operations never come up
// for it. Letters are decoded before anything is written: an unknown one gives an empty result, on
// which the callers return.
template<class T> std::optional<operation> operation_of(char letter) {
  if (same_letter(letter, 'N')) return operation::plain;
  if (same_letter(letter, 'T')) return operation::transposed;
  if (same_letter(letter, 'R')) return is_complex<T> ? operation::conjugated : operation::plain;
  if (same_letter(letter, 'C')) return is_complex<T> ? operation::both : operation::transposed;
  return {};
}

struct extents {
  uint64_t lines, length;
};

// Column ordering just swaps the two: 2 rows and 5 columns become 5 lines of 2 elements. Any other
// letter gives an empty result, and the callers differ in what they make of it.
std::optional<extents> extents_of(char ordering, uint64_t rows, uint64_t cols) {
  if (same_letter(ordering, 'R')) return extents{rows, cols};
  if (same_letter(ordering, 'C')) return extents{cols, rows};
  return {};
}

// use(change), where change makes alpha op(x) of an element x. With `moves`, no product is formed when alpha is one.
template<class T, class Use> void with_change(operation op, T alpha, bool moves, const Use& use) {
  // Conj travels as a type, so that use is compiled once for each kind of change and its loops
  // have no such choice left in them.
  const auto with = [&]<bool Conj>(std::bool_constant<Conj>) {
    if (moves && is_one(alpha)) use(element_change<T, Conj, true>{});
    else use(element_change<T, Conj, false>(alpha));
  };
  // This is a test at run time, so both branches are compiled for real T too. The constant is then
  // false, and no conjugating change is made for real data.
  if (is_complex<T> && conjugates(op)) with(std::bool_constant<is_complex<T>>{});
  else with(std::false_type{});
}

// Does the whole copy itself, whatever its size, and never turns to the drivers. An unknown letter
// leaves b as it was.
template<class T> void copy_alone(QOR_TRANS_STEPS(T)) {
  const T factor = value_of<T>(alpha);
  const auto op = operation_of<T>(trans);
  const auto size = extents_of(ordering, rows, cols);
  if (!op || !size) return;
  const auto [m, n] = *size;
  const bool turned = transposes(*op), neighbours = stepa == 1 && stepb == 1;
  // True when neither array has gaps between its lines. Of the plain copies only these skip the
  // product for an alpha of one; with gaps or steps it is formed even then.
  const bool one_block = *op == operation::plain && neighbours && n == lda && n == ldb;
  with_change(*op, factor, turned || one_block, [&, m = m, n = n](const auto& change) {
    // copy_steps puts element (i, j) at i times its first distance plus j times its second. When
    // turned, it belongs at i * stepb + j * ldb, hence the exchanged arguments.
    if (!neighbours) copy_steps(m, n, change, a, lda, stepa, b, turned ? stepb : ldb, turned ? ldb : stepb);
    else if (turned) transpose(m, n, change, a, lda, b, ldb, next_reader::later);
    else copy_lines(m, n, change, a, lda, b, ldb, next_reader::later);
  });
}

// Each precision's own names among the core's drivers.
template<class T> struct drivers;
// Gives the templates below one spelling for names that differ by a prefix letter.
#define DRIVERS(p, T)                                                                     \
  template<> struct drivers<T> {                                                          \
    static constexpr auto copy = qor_trans_qor_##p##omatcopy2_par;                        \
    static constexpr auto copy_batch = qor_trans_qor_##p##omatcopy_batch_strided_par;     \
    static constexpr auto in_place_batch = qor_trans_qor_##p##imatcopy_batch_strided_par; \
    static constexpr auto transpose_square = qor_trans_qor_##p##imatcopy_square_t_par;    \
  };
QOR_FOR_ALL(DRIVERS)
#undef DRIVERS

template<class T> void copy(QOR_TRANS_STEPS(T)) {
  if (!rows || !cols) return;
  // Narrow or small copies stay here, the rest goes to the driver. The letters are passed on as
  // they came, without being checked first.
  if (rows <= 16 || cols <= 16 || rows * cols * sizeof(T) <= border(32 << 10, 2 << 10))
    return copy_alone<T>(ordering, trans, rows, cols, alpha, a, lda, stepa, b, ldb, stepb);
  const T factor = value_of<T>(alpha);
  drivers<T>::copy(ordering, trans, rows, cols, as_scalar(factor), a, lda, stepa, b, ldb, stepb);
}

template<class T> void copy_batch(QOR_TRANS_BATCH(T)) {
  if (!batch_size) return;
  // A single matrix has no neighbour, so the strides are dropped and the usual choice between
  // small and large applies. An empty batch returns before alpha is looked at.
  if (batch_size == 1) return copy<T>(ordering, trans, rows, cols, alpha, a, lda, 1, b, ldb, 1);
  const T factor = value_of<T>(alpha);
  drivers<T>::copy_batch(ordering, trans, rows, cols, as_scalar(factor), a, lda, stridea, b, ldb, strideb, batch_size);
}

// The work for one of several parts, in the form in which transpose_square hands it to the driver.
// It covers the leading square of whole blocks: if side were 8, an n of 100 would give 96. As it
// moves elements unchanged, it fits an alpha of one only.
template<class T> void square_part(uint64_t n, T* ab, uint64_t lda, int32_t part, int32_t parts) {
  constexpr uint64_t side = square_in_place<T>::side;
  square_in_place(n - n % side, ab, lda).transpose(unchanged<T>{}, part, parts);
}

template<class T> void transpose_square(uint64_t n, T alpha, T* ab, uint64_t lda) {
  const square_in_place square(n, ab, lda);
  const bool one = is_one(alpha), whole_blocks = n % square.side == 0 || lda % square.side == 0;
  // The driver may decline by returning false, and then the square is transposed here.
  if (one && n > 64 && drivers<T>::transpose_square(n, ab, lda, square_part<T>)) return;
  // An alpha of one takes the unscaled way only if n or lda is a multiple of the block side.
  // Otherwise it is multiplied like any other alpha.
  if (one && whole_blocks) square.transpose(unchanged<T>{});
  else square.transpose(scaled<T>(alpha));
}

template<class T> void in_place(QOR_TRANS_IN_PLACE(T)) {
  if (!rows || !cols) return;
  const T factor = value_of<T>(alpha);
  const auto op = operation_of<T>(trans);
  if (!op) return;
  const bool square = rows == cols && lda == ldb;
  // Comes before the ordering is decoded, as the transposed square is the same in both. An unknown
  // ordering letter therefore goes unnoticed here.
  if (square && *op == operation::transposed) return transpose_square(rows, factor, ab, lda);
  // Both orderings see the same square.
  const auto size = square && lda == rows ? extents{rows, cols} : extents_of(ordering, rows, cols);
  if (!size) return;
  const auto [m, n] = *size;
  // With false, the product is formed even for an alpha of one.
  with_change(*op, factor, false, [&, m = m, n = n](const auto& change) {
    if (transposes(*op)) transpose_in_place(m, n, change, ab, lda, ldb);
    else if (lda >= ldb) copy_lines(m, n, change, ab, lda, ab, ldb, next_reader::at_once);
    else copy_lines_backwards(m, n, change, ab, lda, ab, ldb);
  });
}

template<class T> void in_place_batch(QOR_TRANS_IN_PLACE_BATCH(T)) {
  if (!batch_size) return;
  // One matrix needs no stride and is handled here without the driver.
  if (batch_size == 1) return in_place<T>(ordering, trans, rows, cols, alpha, ab, lda, ldb);
  const T factor = value_of<T>(alpha);
  drivers<T>::in_place_batch(ordering, trans, rows, cols, as_scalar(factor), ab, lda, ldb, stride, batch_size);
}

template<class T> void sum(QOR_TRANS_SUM(T)) {
  if (!rows || !cols) return;
  const T factor_a = value_of<T>(alpha), factor_b = value_of<T>(beta);
  const auto opa = operation_of<T>(transa), opb = operation_of<T>(transb);
  if (!opa || !opb) return;
  // Unlike the copies, a sum takes an unknown ordering letter for rows; only an unknown operation
  // makes it return.
  const auto [m, n] = extents_of(ordering, rows, cols).value_or(extents{rows, cols});
  // Picks the instance compiled for this pair of operations and runs it at any size, without a
  // driver.
  adder_for<T>(*opa, *opb)(m, n, factor_a, a, lda, factor_b, b, ldb, c, ldc);
}

}  // namespace

}  // namespace qor::trans

namespace qor {
using namespace trans;

// The exported names only forward to the templates above. omatcopy is omatcopy2 with both steps 1,
// and omatcopy2_seq goes straight to copy_alone, past the size test in copy.
#define EXPORTS(p, T)                                                                                \
  void qor_trans_ry4_qor_##p##imatcopy(QOR_TRANS_IN_PLACE(T)) {                                      \
    in_place<T>(ordering, trans, rows, cols, alpha, ab, lda, ldb);                                   \
  }                                                                                                  \
  void qor_trans_ry4_qor_##p##imatcopy_batch_strided(QOR_TRANS_IN_PLACE_BATCH(T)) {                  \
    in_place_batch<T>(ordering, trans, rows, cols, alpha, ab, lda, ldb, stride, batch_size);         \
  }                                                                                                  \
  void qor_trans_ry4_qor_##p##omatcopy(QOR_TRANS_SOURCE(T), T* b, uint64_t ldb) {                    \
    copy<T>(ordering, trans, rows, cols, alpha, a, lda, 1, b, ldb, 1);                               \
  }                                                                                                  \
  void qor_trans_ry4_qor_##p##omatcopy2(QOR_TRANS_STEPS(T)) {                                        \
    copy<T>(ordering, trans, rows, cols, alpha, a, lda, stepa, b, ldb, stepb);                       \
  }                                                                                                  \
  void qor_trans_ry4_qor_##p##omatcopy2_seq(QOR_TRANS_STEPS(T)) {                                    \
    copy_alone<T>(ordering, trans, rows, cols, alpha, a, lda, stepa, b, ldb, stepb);                 \
  }                                                                                                  \
  void qor_trans_ry4_qor_##p##omatcopy_batch_strided(QOR_TRANS_BATCH(T)) {                           \
    copy_batch<T>(ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb, strideb, batch_size); \
  }                                                                                                  \
  void qor_trans_ry4_qor_##p##omatadd(QOR_TRANS_SUM(T)) {                                            \
    sum<T>(ordering, transa, transb, rows, cols, alpha, a, lda, beta, b, ldb, c, ldc);               \
  }
QOR_FOR_ALL(EXPORTS)

}  // namespace qor
