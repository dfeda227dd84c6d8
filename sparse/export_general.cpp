// Products with general matrices: the loops are those of the classic sparse kernels, the orders of additions their own.
#include "exports.h"
#include "qor_sparse_vector.h"
#include "spblas/general_rows.h"

namespace qor {
namespace sparse {

// Rows lie one behind the other. Positions of complex matrices may decrease: such a row has no entries, and the next
// one begins in its place. use(r, count, a): rows r .. r+count-1 are those of a.
template<class T, class Int, class Use>
void each_run_of_rows(int64_t rows, const T* values, const Int* rows_start, const Int* col_indx, const Use& use) {
  // Or-ing keeps the sign bit of any negative size: 3 | -2 | 3 is negative. Real types skip the
  // test, so they always take the single run below.
  Int sizes = 0;  // negative if one of them is
  if constexpr (is_complex<T>)
    for (int64_t r = 0; r < rows; ++r) sizes |= rows_start[r + 1] - rows_start[r];
  // The usual way: all rows in one run, with no copying of positions. The run has no rows if rows
  // is 0, so use() must cope with that.
  if (sizes >= 0) return use(0, rows, csr_matrix<T, Int>{values, col_indx, rows_start, rows_start + 1});
  for (int64_t r = 0; r < rows; ++r) {
    // Positions start from 0 for each row, as values and col_indx are moved along with it.
    const Int row[] = {0, std::max<Int>(rows_start[r + 1] - rows_start[r], 0)};
    use(r, 1, csr_matrix<T, Int>{values, col_indx, row, row + 1});
    // Moves on by the corrected size. With positions 0, 3, 1, 4 the sizes are 3, 0 and 3, so the
    // third row takes entries 3 to 5, not 1 to 3.
    values += row[1], col_indx += row[1];
  }
}

// A row's sum. Real types only take more than one sum where the rows that a call gets are long enough on average.
template<class T>
inline constexpr sum_order long_row_order =
    std::is_same_v<T, float>    ? sum_order{4, 1, 4, join::pairs, join::pairs}
    : std::is_same_v<T, double> ? sum_order{2, 1, 4}
    : std::is_same_v<T, cfloat> ? sum_order{2, 1, 2, join::pairs, join::halves, leftover::one_by_one, true}
                                : sum_order{1, 2, 2};
// The average must be greater than this: 100 rows of float with 600 entries count as short, with
// 601 as long. For complex types -1 lets every average from zero up pass.
template<class T> inline constexpr double short_row = is_complex<T> ? -1 : sizeof(T) == 4 ? 6 : 3;

template<bool Beta, class T, class Int>
void multiply_general_rows(int64_t rows, const T& beta, const T& alpha, T* y, const T* x, const T* values,
    const Int* rows_start, const Int* col_indx) {
  // Also keeps the average below from dividing by zero.
  if (rows <= 0) return;
  // Widened before the subtraction, so that the difference is formed in 64 bits. One average
  // decides for all rows of the call, so the same row may be summed in another order when the rows
  // are split differently.
  const bool long_rows = double(int64_t(rows_start[rows]) - rows_start[0]) / double(rows) > short_row<T>;
  // Each run counts its rows from 0, hence y + r; x stays whole, as columns address it.
  each_run_of_rows(rows, values, rows_start, col_indx, [&](int64_t r, int64_t count, const csr_matrix<T, Int>& a) {
    if (long_rows) spblas::rows_times_vector<long_row_order<T>, !Beta>(0, count, alpha, a, x, beta, y + r);
    else spblas::rows_times_vector<sum_order{}, !Beta>(0, count, alpha, a, x, beta, y + r);
  });
}

// Only cfloat takes lanes and follows the alignment; the other types add the products in the
// default order.
template<class T>
inline constexpr sum_order dot_order =
    std::is_same_v<T, cfloat> ? sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round, true}
                              : sum_order{};

// own_x: the elements of x that these rows have.
template<bool Beta, class T, class Int>
void multiply_rows_and_dot(int64_t rows, const T& beta, const T& alpha, T* y, T& dot, const T* x, const T* own_x,
    const T* values, const Int* rows_start, const Int* col_indx) {
  multiply_general_rows<Beta>(rows, beta, alpha, y, x, values, rows_start, col_indx);
  // Has to come after the product, as it reads the finished y. The dot is stored even if there are
  // no rows, when y is left alone.
  dot = ordered_sum<dot_order<T>, T>(std::max<int64_t>(rows, 0), products<T>{own_x, y});
}

// Terms for a matrix without stored values: each entry counts as one, so a term is just the
// element of x in its column.
template<class T, class Int> struct elements_of_row {
  const T* x;
  const Int* columns;
  T one(int64_t k) const { return x[columns[k]]; }
  template<int L> lanes<T, L> vector(int64_t k) const { return gathered<L>(x, columns + k); }
};
template<class T, class Int>
void multiply_pattern_rows(int64_t rows, const T& given_beta, const T& given_alpha, T* y, const T* x,
    const Int* rows_start, const Int* col_indx) {
  // Chosen by size alone, so double and cfloat share the second order.
  constexpr sum_order order = sizeof(T) == 4   ? sum_order{4, 1, 4}
                              : sizeof(T) == 8 ? sum_order{2, 1, 2}
                                               : sum_order{1, 2, 2};
  const T alpha = given_alpha, beta = given_beta;
  for (int64_t r = 0; r < rows; ++r) {
    // Only differences of positions are used, so their base doesn't matter, but col_indx has to
    // point at the entries of the first row. A negative size counts as an empty row.
    const int64_t size = std::max<int64_t>(int64_t(rows_start[r + 1]) - rows_start[r], 0);
    const T sum = alpha * ordered_sum<order, T>(size, elements_of_row<T, Int>{x, col_indx});
    // With beta zero the old y isn't read, so a NaN there is overwritten.
    y[r] = is_zero(beta) ? sum : beta * y[r] + sum;
    col_indx += size;
  }
}

template<class T, class Int>
void spread_general_rows(int64_t rows, int64_t cols, int64_t base, const T& beta, const T& alpha, T* y, const T* x,
    const T* values, const Int* rows_start, const Int* col_indx) {
  // All of y is scaled before any row is spread, since a row may add to any column and later rows
  // add to the same ones.
  for (int64_t c = 0; c < cols; ++c) y[c] = is_zero(beta) ? T{} : beta * y[c];
  each_run_of_rows(rows, values, rows_start, col_indx, [&](int64_t r, int64_t count, const csr_matrix<T, Int>& a) {
    // y moves back by the base, as columns count from it: with base 1, column 1 lands in y[0].
    // Runs without rows are skipped.
    if (count > 0) spblas::add_transposed_rows(0, count, alpha, a, x + r, y - base);
  });
}

}  // namespace sparse

// Here y, rows_start and the entries already begin at row start, so only the number of rows is
// passed. T{} fills the place of beta, which the flag false switches off.
#define CALL_csr_ng_n_mv_ker \
  multiply_general_rows<false>(int64_t(end) - start, T{}, value_of<T>(alpha), y, x, values, rows_start, col_indx)
#define CALL_csr_ng_n_mv_ker_beta \
  multiply_general_rows<true>(    \
      int64_t(end) - start, value_of<T>(beta), value_of<T>(alpha), y, x, values, rows_start, col_indx)
// x is addressed by columns that count from the base, so the element belonging to row start is
// x[start + base].
#define CALL_csr_ng_n_dotmv_ker \
  multiply_rows_and_dot<false>( \
      int64_t(end) - start, T{}, value_of<T>(alpha), y, *dot, x, x + start + base, values, rows_start, col_indx)
#define CALL_csr_ng_n_dotmv_ker_beta                                                                   \
  multiply_rows_and_dot<true>(int64_t(end) - start, value_of<T>(beta), value_of<T>(alpha), y, *dot, x, \
      x + start + base, values, rows_start, col_indx)
// Here y and rows_start count from row 0 and are moved on to start, while col_indx already points
// at that row's entries.
#define CALL_csr_ng_n_mv_ker_b \
  multiply_pattern_rows(       \
      int64_t(end) - start, value_of<T>(beta), value_of<T>(alpha), y + start, x, rows_start + start, col_indx)
// Takes all rows at once: any row can write anywhere in y, and beta is applied to the whole of it.
#define CALL_csr_ng_t_mv_ker \
  spread_general_rows(rows, cols, base, value_of<T>(beta), value_of<T>(alpha), y, x, values, rows_start, col_indx)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_GENERAL, DEFINE)

}  // namespace qor
