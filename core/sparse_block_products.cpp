// Products of sparse matrices in rows of blocks. Their columns are counted like those of single values.
#include "qor_core_sparse.h"
#include "qor_sparse_bsr_dense.h"
#include "qor_sparse_bsr_products.h"
#include "sparse_products.h"

namespace qor {
namespace core {
namespace {

// How the blocks of two operands are stored.
struct layouts {
  bool a, b;                             // by columns
  int64_t size;
};

// Left without a body: a type or index width that the macro below does not cover fails to compile.
template<class T, class Int> struct block_kernels;
// The first letter after notr_row_ or notr_ stands for the blocks of A and the second for those of
// B, c by columns and r by rows. Mixed layouts have kernels of their own, so no operand is
// rearranged before a product. The rank-k product has one operand and so needs one flag.
#define BLOCK_KERNELS(p, T, w, Int)                                                                  \
  template<> struct block_kernels<T, Int> {                                                          \
    static auto fill(const layouts& is) {                                                            \
      return is.a && is.b ? KERNEL(qor_sparse_##p##_bsr__g_n_spmm_notr_row_ccc_##w##_ry4)            \
             : is.a       ? KERNEL(qor_sparse_##p##_bsr__g_n_spmm_notr_row_crr_##w##_ry4)            \
             : is.b       ? KERNEL(qor_sparse_##p##_bsr__g_n_spmm_notr_row_rcr_##w##_ry4)            \
                          : KERNEL(qor_sparse_##p##_bsr__g_n_spmm_notr_row_rrr_##w##_ry4);                 \
    }                                                                                                \
    static auto fill_triple(const layouts& is) {                                                     \
      return is.a && is.b ? KERNEL(qor_sparse_##p##_bsr__g_n_sypr_notr_cc_##w##_ry4)                 \
             : is.a       ? KERNEL(qor_sparse_##p##_bsr__g_n_sypr_notr_cr_##w##_ry4)                 \
             : is.b       ? KERNEL(qor_sparse_##p##_bsr__g_n_sypr_notr_rc_##w##_ry4)                 \
                          : KERNEL(qor_sparse_##p##_bsr__g_n_sypr_notr_rr_##w##_ry4);                      \
    }                                                                                                \
    static auto fill_rank_k(const layouts& is) {                                                     \
      return is.a ? KERNEL(qor_sparse_##p##_bsr__g_n_syrk_notr_cc_##w##_ry4)                         \
                  : KERNEL(qor_sparse_##p##_bsr__g_n_syrk_notr_rr_##w##_ry4);                        \
    }                                                                                                \
    static auto add_to_rows() { return KERNEL(qor_sparse_##p##_bsr_ng_n_spmmd_c_ker_##w##_ry4); }    \
    static auto add_to_columns() { return KERNEL(qor_sparse_##p##_bsr_ng_n_spmmd_f_ker_##w##_ry4); } \
  };
FOR_SPARSE(BLOCK_KERNELS)

template<class T, class Int> struct product_kernels : product_structure<T, Int> {
  layouts is;
  // Without values the blocks count as single entries, so the kernel for the structure of ordinary
  // sparse matrices does the work and the block size plays no part. With values the kernel for the
  // given layouts gets the columns and the values together.
  void fill(product_scratch<T, Int>& own, int64_t first, int64_t last, bool with_values, const Int* starts,
      Int* columns, T* values) const {
    // The pointer is moved back by a base so that a number counted from that base finds its own
    // entry: with base 1, column 1 is at marker[0]. The structure kernel goes by the base of B,
    // the other by that of the result.
    Int* const marker = own.marker.get();
    if (!with_values)
      this->call(structure_kernels<T, Int>::columns(), marker - this->b.base, first, last, starts, columns, values);
    else
      this->call(
          block_kernels<T, Int>::fill(is), marker - this->c_base, first, last, starts, columns, values, Int(is.size));
  }
};
template<class T, class Int> struct triple_kernels : triple_structure<T, Int> {
  layouts is;
  void fill(product_scratch<T, Int>& own, int64_t first, int64_t last, bool with_values, const Int* starts,
      Int* columns, T* values) const {
    // The structure needs no block kernel. The call below also takes room for an intermediate row,
    // from between and values, and passes the marker unmoved with the base of the result as an
    // argument of its own.
    if (!with_values) return this->fill_columns(own, first, last, starts, columns);
    block_kernels<T, Int>::fill_triple(is)(own.marker.get(), own.between.get(), own.values.get(), own.cursor.get(),
        Int(first), Int(last), ROWS(this->a), ROWS(this->b), ROWS(this->t), Int(this->c_base), values, columns, starts,
        Int(is.size));
  }
};
template<class T, class Int> struct rank_k_kernels : rank_k_structure<T, Int> {
  layouts is;
  // The flag for values has no name because it is not looked at: one kernel is called either way,
  // with the arrays as given.
  void fill(product_scratch<T, Int>& own, int64_t first, int64_t last, bool, const Int* starts, Int* columns,
      T* values) const {
    block_kernels<T, Int>::fill_rank_k(is)(own.marker.get(), own.cursor.get(), Int(first), Int(last), ROWS(this->a),
        ROWS(this->t), Int(this->c_base), values, columns, starts, Int(is.size));
  }
};

template<class T, class Int> using blocks = line_reader<T, Int>;

template<class T, class Int>
int32_t multiply(int64_t rows, int64_t cols, const blocks<T, Int>& a, const blocks<T, Int>& b, int64_t c_base,
    int32_t stage, const product_arrays<T, Int>& c, const layouts& is) {
  // Missing values are an error only in a stage that forms values; the structure alone can be
  // found without them.
  if (forms_values(stage) && (!a.values || !b.values)) return sparse_invalid;
  return product_in_stages(
      product_shape{rows, c_base, cols, 0, a.elements}, stage, c, product_kernels<T, Int>{{a, b, c_base}, is});
}

// The result has rows * size rows and cols * size columns of single values. Each part writes the
// rows of C that belong to its own rows of blocks, so the threads need no lock.
template<class T, class Int>
int32_t multiply_into_dense(int64_t rows, int64_t cols, const blocks<T, Int>& a, const blocks<T, Int>& b, T* c,
    int32_t layout, int64_t ldc, const T& alpha, const T& beta, const layouts& is) {
  if (!a.values || !b.values) return sparse_invalid;
  // With base 1 and blocks of 3, the first column of B is numbered 1 and would land on columns 3
  // to 5 of C. Starting 3 columns earlier puts it on 0 to 2.
  const int64_t size = is.size, shift = b.base * size;               // columns of B are used as they stand
  // At most one part for each 16 rows of blocks, and one more: 40 rows give 1 + 2 = 3 parts,
  // however many threads there are.
  run_parts(int32_t(std::min<int64_t>(thread_count(), 1 + rows / 16)), [&](int32_t part, int32_t parts) {
    const auto first = int64_t(share_begin(rows, 1, part, parts)),
               last = int64_t(share_begin(rows, 1, part + 1, parts));
    // The kernel for columns takes no beta, so C is scaled here before anything is added, in the
    // rows of this part alone. A beta of zero stores zeros instead of multiplying, or a NaN in an
    // array not yet set would survive. With C by rows, beta goes to the kernel.
    if (layout != sparse_by_rows)
      for (int64_t j = 0; j < cols * size; ++j)
        for (T* x = c + j * ldc + first * size; x != c + j * ldc + last * size; ++x)
          *x = is_zero(beta) ? T{} : beta * *x;
    // A row of A without blocks is passed on too: with C by rows, that call is the one place where
    // beta reaches these rows.
    for (int64_t r = first; r < last; ++r) {
      // Counted from 0, this serves both arrays: block p has its column at p and its values at p *
      // elements. The count comes from begin and end, so gaps between rows do no harm.
      const int64_t p = a.begin[r] - a.base;
      const auto count = Int(a.end[r] - a.begin[r]);
      // Columns of A pick rows of B, so the row bounds of B are moved by the base of A: with base
      // 1, column 1 reads b_begin[0]. The positions found there count from the base of B, and its
      // columns and values are moved by that one.
      const Int *const b_begin = b.begin - a.base, *const b_end = b.end - a.base, *const b_columns = b.columns - b.base;
      const Int* const columns = a.columns + p;
      const T *const values = a.values + p * a.elements, *const b_values = from_base(b.values, b.base, b.elements);
      if (layout == sparse_by_rows)
        block_kernels<T, Int>::add_to_rows()(count, columns, values, Int(cols * size), Int(b.base), b_values, b_begin,
            b_end, b_columns, c + r * size * ldc - shift, beta, alpha, is.a, is.b, Int(size), Int(ldc));
      else
        block_kernels<T, Int>::add_to_columns()(count, columns, values, b_values, b_begin, b_end, b_columns,
            c + r * size - shift * ldc, Int(ldc), alpha, is.a, is.b, Int(size));
    }
  });
  return sparse_ok;
}

}  // namespace
}  // namespace core

// The block size is widened before it is squared, since with 32-bit indices a product such as
// 50000 * 50000 would overflow.
#define GIVEN(T, Int, x) \
  core::blocks<T, Int>(x##_values, x##_columns, x##_begin, x##_end, x##_base, int64_t(block_size) * block_size)
#define RESULT(T, Int) \
  core::product_arrays<T, Int> { *c_values, *c_columns, *c_starts }
// Layout flags of any value but 0 mean blocks by columns. The rank-k product has a single matrix,
// whose flag fills both places of the layouts.
#define DEFINE(p, T, w, Int)                                                                                          \
  int32_t qor_sparse_##p##_bsr__g_n_spmm_##w(QOR_SPARSE_SPMM(T, Int), Int a_layout, Int b_layout, Int block_size) {   \
    return core::multiply<T, Int>(rows, cols, GIVEN(T, Int, a), GIVEN(T, Int, b), c_base, stage, RESULT(T, Int),      \
        {a_layout != 0, b_layout != 0, block_size});                                                                  \
  }                                                                                                                   \
  int32_t qor_sparse_##p##_bsr_ng_n_spmmd_##w(QOR_SPARSE_SPMMD(T, Int), Int a_layout, Int b_layout, Int block_size) { \
    return core::multiply_into_dense<T, Int>(rows, cols, GIVEN(T, Int, a), GIVEN(T, Int, b), c, layout, ldc,          \
        value_of<T>(alpha), value_of<T>(beta), {a_layout != 0, b_layout != 0, block_size});                           \
  }                                                                                                                   \
  int32_t qor_sparse_##p##_bsr__g_n_sypr_##w(QOR_SPARSE_SYPR(T, Int), Int a_layout, Int b_layout, Int block_size) {   \
    return core::triple_product<core::triple_kernels, T, Int>(stage,                                                  \
        {operation, rows, cols, GIVEN(T, Int, a), GIVEN(T, Int, t)}, *b_descr, *b, c_base, RESULT(T, Int),            \
        core::layouts{a_layout != 0, b_layout != 0, block_size});                                                     \
  }                                                                                                                   \
  int32_t qor_sparse_##p##_bsr__g_n_syrk_##w(QOR_SPARSE_SYRK(T, Int), Int a_layout, Int block_size) {                 \
    return core::rank_k_product<core::rank_k_kernels, T, Int>(stage,                                                  \
        {operation, rows, cols, GIVEN(T, Int, a), GIVEN(T, Int, t)}, c_base, RESULT(T, Int),                          \
        core::layouts{a_layout != 0, a_layout != 0, block_size});                                                     \
  }
FOR_SPARSE(DEFINE)

}  // namespace qor
