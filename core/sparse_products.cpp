// Products of sparse matrices. An entry is a single value, or a block.
#include "sparse_products.h"

#include "numeric/caches.h"
#include "qor_core_sparse.h"
#include "qor_sparse_bsr_dense.h"
#include "qor_sparse_bsr_products.h"
#include "qor_sparse_dense.h"
#include "qor_sparse_products.h"

namespace qor {
namespace core {
namespace {

// Multiplies sparse matrices: A times B into a sparse or a dense C, the triple product of A, B and
// A's transpose, and A times its own transpose. For a sparse C the templates check the operands,
// pack them into a struct with skip, count and fill, and leave the stages and the sharing of rows
// to product_in_stages, which hands in a scratch for each call. These structs also adapt arrays
// whose numbers begin at 1 to what the kernels expect. A dense C needs no counting, so
// multiply_into_dense runs its threads itself.
struct entry_form {
  int64_t block_size = 0;                          // 0: single values
  bool a_by_columns = false, b_by_columns = false;  // how blocks of the operands are stored

  // A block of order 3 has 9 elements. Single values, marked by 0, count as one, so positions can
  // be multiplied by this in either case.
  int64_t elements() const { return block_size ? block_size * block_size : 1; }
  // The kernel for operands by columns (c) and by rows (r).
  template<class Kernel> Kernel one_of(Kernel cc, Kernel cr, Kernel rc, Kernel rr) const {
    return a_by_columns ? (b_by_columns ? cc : cr) : (b_by_columns ? rc : rr);
  }
};

// Products of blocks use the same counting and column kernels as single values, since the places
// of blocks in C don't depend on what is in them. Only kernels that form values have variants for
// blocks and their layouts.
template<class T, class Int> struct entry_kernels;
#define ENTRY_KERNELS(p, T, w, Int)                                                                            \
  template<> struct entry_kernels<T, Int> {                                                                    \
    /* what products learn from the columns alone */                                                           \
    static auto count() { return KERNEL(qor_sparse_##p##_csr__g_n_spmm_notr_row_struct_##w##_ry4); }           \
    static auto columns() { return KERNEL(qor_sparse_##p##_csr__g_n_spmm_notr_row_pattern_##w##_ry4); }        \
    static auto count_triple() { return KERNEL(qor_sparse_##p##_csr__g_n_sypr_notr_row_struct_##w##_ry4); }    \
    static auto triple_columns() { return KERNEL(qor_sparse_##p##_csr__g_n_sypr_notr_row_pattern_##w##_ry4); } \
    static auto count_rank_k() { return KERNEL(qor_sparse_##p##_csr__g_n_syrk_notr_struct_##w##_ry4); }        \
                                                                                                               \
    static auto rows() { return KERNEL(qor_sparse_##p##_csr__g_n_spmm_notr_row_##w##_ry4); }                   \
    static auto triple_rows() { return KERNEL(qor_sparse_##p##_csr__g_n_sypr_notr_row_##w##_ry4); }            \
    static auto rank_k_rows() { return KERNEL(qor_sparse_##p##_csr__g_n_syrk_notr_row_##w##_ry4); }            \
    static auto into_row() { return KERNEL(qor_sparse_##p##_csr_ng_n_spmmd_alf_c_ker_##w##_ry4); }             \
    static auto into_line() { return KERNEL(qor_sparse_##p##_csr_ng_n_spmmd_alf_f_ker_##w##_ry4); }            \
    static auto block_rows(const entry_form& is) {                                                             \
      return is.one_of(KERNEL(qor_sparse_##p##_bsr__g_n_spmm_notr_row_ccc_##w##_ry4),                          \
          KERNEL(qor_sparse_##p##_bsr__g_n_spmm_notr_row_crr_##w##_ry4),                                       \
          KERNEL(qor_sparse_##p##_bsr__g_n_spmm_notr_row_rcr_##w##_ry4),                                       \
          KERNEL(qor_sparse_##p##_bsr__g_n_spmm_notr_row_rrr_##w##_ry4));                                      \
    }                                                                                                          \
    static auto triple_block_rows(const entry_form& is) {                                                      \
      return is.one_of(KERNEL(qor_sparse_##p##_bsr__g_n_sypr_notr_cc_##w##_ry4),                               \
          KERNEL(qor_sparse_##p##_bsr__g_n_sypr_notr_cr_##w##_ry4),                                            \
          KERNEL(qor_sparse_##p##_bsr__g_n_sypr_notr_rc_##w##_ry4),                                            \
          KERNEL(qor_sparse_##p##_bsr__g_n_sypr_notr_rr_##w##_ry4));                                           \
    }                                                                                                          \
    static auto rank_k_block_rows(const entry_form& is) {                                                      \
      return is.a_by_columns ? KERNEL(qor_sparse_##p##_bsr__g_n_syrk_notr_cc_##w##_ry4)                        \
                             : KERNEL(qor_sparse_##p##_bsr__g_n_syrk_notr_rr_##w##_ry4);                       \
    }                                                                                                          \
    static auto into_block_rows() { return KERNEL(qor_sparse_##p##_bsr_ng_n_spmmd_c_ker_##w##_ry4); }          \
    static auto into_block_lines() { return KERNEL(qor_sparse_##p##_bsr_ng_n_spmmd_f_ker_##w##_ry4); }         \
  };
QOR_FOR_SPARSE(ENTRY_KERNELS)

// Kernels use stored numbers as they are: what those from 1 address begins one element, or block, earlier.
template<class E> E* from_base(E* array, int64_t base, int64_t elements = 1) {
  // With numbers from 1, stored number 1 has to reach the first element: single values move back
  // by 1, blocks of order 2 by 4. Null stays null, so an absent array isn't turned into an
  // address.
  return array ? array - base * elements : nullptr;
}
#define ROWS(x) Int((x).base), (x).values, (x).columns, (x).begins, (x).ends

template<class T, class Int> struct product_kernels {
  entry_form entry;
  stored_rows<T, Int> a, b;
  int64_t c_base;

  // A row of this product depends on no row of C before it, so a share can begin anywhere.
  void skip(product_scratch<T, Int>&, int64_t, int64_t) const {}
  void count(product_scratch<T, Int>& own, int64_t first, int64_t last, Int* counts) const {
    // An array moves back by the base of the numbers that index it, not of those it holds: B's row
    // starts are looked up by A's columns and move by a.base, while B's columns are looked up by
    // those starts and move by b.base.
    entry_kernels<T, Int>::count()(Int(first), Int(last), own.marker.get() - b.base, a.begins, a.ends, a.values,
        a.columns - a.base, b.begins - a.base, b.ends - a.base, b.columns - b.base, counts);
  }
  void fill(product_scratch<T, Int>& own, int64_t first, int64_t last, bool with_values, const Int* starts,
      Int* columns, T* values) const {
    // C's blocks have the order of A's, so a.elements measures steps in C's values too. values may
    // be null while only columns are formed, as from_base hands null on.
    const auto run = [&](const auto& kernel, int64_t marked_from, auto... block_size) {
      kernel(0, 0, Int(first), Int(last), own.marker.get() - marked_from, a.begins, a.ends,
          from_base(a.values, a.base, a.elements), a.columns - a.base, b.begins - a.base, b.ends - a.base,
          b.columns - b.base, from_base(b.values, b.base, b.elements), Int(b.base), Int(c_base), starts,
          from_base(values, c_base, a.elements), columns - c_base, block_size...);
    };
    using kernels = entry_kernels<T, Int>;
    // Block kernels get a marker that is shifted by the base of C, the others one shifted by the
    // base of B; mixing them up would put marks one place off where the bases differ.
    if (with_values && entry.block_size) run(kernels::block_rows(entry), c_base, Int(entry.block_size));
    else run(with_values ? kernels::rows() : kernels::columns(), b.base);
  }
};

// What a thread has for itself, and its rows.
#define SHARE own.marker.get(), own.between.get(), own.values.get(), own.cursor.get(), Int(first), Int(last)
// Here t is the transpose of A, and the kernels are told each base and get the arrays unshifted.
// products is borrowed and shared by all shares of rows, so it must outlive the struct.
template<class T, class Int> struct triple_kernels {
  entry_form entry;
  stored_rows<T, Int> a, b, t;
  int64_t c_base;
  int64_t* products;

  void skip(product_scratch<T, Int>&, int64_t, int64_t) const {}
  void count(product_scratch<T, Int>& own, int64_t first, int64_t last, Int* counts) const {
    entry_kernels<T, Int>::count_triple()(own.marker.get(), own.between.get(), own.cursor.get(), Int(first), Int(last),
        ROWS(a), ROWS(b), ROWS(t), counts, products);
  }
  void fill(product_scratch<T, Int>& own, int64_t first, int64_t last, bool with_values, const Int* starts,
      Int* columns, T* values) const {
    using kernels = entry_kernels<T, Int>;
    // A block size alone doesn't call for block kernels: while only columns are formed, a block
    // counts as one entry.
    if (with_values && entry.block_size)
      kernels::triple_block_rows(entry)(
          SHARE, ROWS(a), ROWS(b), ROWS(t), Int(c_base), values, columns, starts, Int(entry.block_size));
    else
      (with_values ? kernels::triple_rows() : kernels::triple_columns())(
          SHARE, 0, ROWS(a), ROWS(b), ROWS(t), Int(c_base), values, columns, starts);
  }
};

// Unlike in the other two structs, work on a share depends on the rows above it, so skip has to
// pass these before count or fill runs with the same scratch.
template<class T, class Int> struct rank_k_kernels {
  entry_form entry;
  stored_rows<T, Int> a, t;
  int64_t c_base;
  int64_t* products;

  // A cursor counts a column's entries in all rows above.
  void skip(product_scratch<T, Int>& own, int64_t first, int64_t last) const {
    // The cursors must be zero at the outset. After rows 0 to 4, a column with entries in rows 0,
    // 2 and 7 has a cursor of 2. If the transpose keeps its entries in order, entry 2 of that
    // column is the one of row 7, the first that a share from row 5 on has to meet.
    for (int64_t r = first; r < last; ++r)
      for (int64_t p = a.begin(r); p < a.end(r); ++p) ++own.cursor[a.column(p)];
  }
  void count(product_scratch<T, Int>& own, int64_t first, int64_t last, Int* counts) const {
    entry_kernels<T, Int>::count_rank_k()(
        own.marker.get(), own.cursor.get(), Int(first), Int(last), ROWS(a), ROWS(t), counts, products);
  }
  void fill(product_scratch<T, Int>& own, int64_t first, int64_t last, bool, const Int* starts, Int* columns,
      T* values) const {
    const auto run = [&](const auto& kernel, auto... block_size) {
      kernel(own.marker.get(), own.cursor.get(), Int(first), Int(last), ROWS(a), ROWS(t), Int(c_base), values, columns,
          starts, block_size...);
    };
    if (entry.block_size) run(entry_kernels<T, Int>::rank_k_block_rows(entry), Int(entry.block_size));
    else run(entry_kernels<T, Int>::rank_k_rows());
  }
};

// How many pairs of entries meet.
template<class T, class Int>
int64_t count_products(int64_t rows, const stored_rows<T, Int>& a, const stored_rows<T, Int>& b) {
  int64_t count = 0;
  // Each entry of A meets the whole row of B that its column names: entries in columns 2 and 5,
  // where B's rows have 3 and 4 entries, make 7.
  a.each(rows, [&](int64_t, int64_t column, const T*) { count += b.size(column); });
  return count;
}
template<class T, class Int>
bool lacks_factors(int64_t rows, const stored_rows<T, Int>& a, const stored_rows<T, Int>& b) {
  // B may lack values if no entry of A meets one of B, for then none is read. The count walks all
  // of A, but only when B's values are missing.
  return lacks_values(a, rows) || (!b.values && count_products(rows, a, b) > 0);
}

template<class T, class Int>
int32_t multiply(const entry_form& entry, int64_t rows, int64_t cols, stored_rows<T, Int> a, stored_rows<T, Int> b,
    int64_t c_base, int32_t stage, const product_arrays<T, Int>& c) {
  // The callers fill in only base and arrays of each operand, so the size of an entry is set here,
  // before checks and kernels measure by it.
  a.elements = b.elements = entry.elements();
  // Stages that find only the structure may come without values.
  if (forms_values(stage) && lacks_factors(rows, a, b)) return sparse_invalid;
  return product_in_stages(
      product_shape{rows, c_base, cols, 0, a.elements}, stage, c, product_kernels<T, Int>{entry, a, b, c_base});
}

// Rows of A one after the other, each into its place. Columns of C that begin multiples of 512 bytes apart share few
// places of the caches: where many products go there, strips of rows are formed in memory of their own, if there is
// any. They take up to seven cache lines of each column, and fewer of a C that is too wide for the caches: the thinner
// they are, the more products must pay for them.
template<class T, class Int>
int32_t multiply_into_dense(const entry_form& entry, int64_t rows, int64_t cols, stored_rows<T, Int> a,
    stored_rows<T, Int> b, T* c, int32_t layout, int64_t ldc, const T& alpha, const T& beta) {
  a.elements = b.elements = entry.elements();
  if (lacks_factors(rows, a, b)) return sparse_invalid;
  using kernels = entry_kernels<T, Int>;
  const bool by_rows = layout == sparse_by_rows;
  // A first column numbered 1 must land in column 0 of C, so C's address moves back by one column,
  // or by as many as a block is wide.
  const int64_t size = std::max<int64_t>(entry.block_size, 1),
                shift = b.base * size;  // B's columns are used as they are
  // Kernels for C by rows are given beta; those for C by columns are not and only add, so C must
  // have been scaled before. c and ldc may describe a strip instead of C: they hide the outer
  // names.
  const auto form_rows = [&](int64_t first, int64_t last, T* c, int64_t ldc) {
    for (int64_t r = first; r < last; ++r) {
      const int64_t p = a.begin(r);
      // One row of A makes size rows of C: with blocks of order 2, row 3 begins at row 6 of C,
      // which is 6 * ldc elements on.
      const auto into_rows = [&](const auto& kernel, auto... more) {
        kernel(Int(a.size(r)), a.columns + p, a.values + p * a.elements, Int(cols * size), Int(b.base),
            from_base(b.values, b.base, b.elements), b.begins - a.base, b.ends - a.base, b.columns - b.base,
            c + r * size * ldc - shift, more...);
      };
      // By columns the same row begins r * size elements down each column, and the shift for B's
      // base goes across columns, hence its factor ldc.
      const auto into_lines = [&](const auto& kernel, auto... more) {
        kernel(Int(a.size(r)), a.columns + p, a.values + p * a.elements, from_base(b.values, b.base, b.elements),
            b.begins - a.base, b.ends - a.base, b.columns - b.base, c + r * size - shift * ldc, Int(ldc), more...);
      };
      const Int by_columns[] = {entry.a_by_columns, entry.b_by_columns};
      if (by_rows && entry.block_size)
        into_rows(kernels::into_block_rows(), beta, alpha, by_columns[0], by_columns[1], Int(size), Int(ldc));
      else if (by_rows) into_rows(kernels::into_row(), as_scalar<T>(beta), as_scalar<T>(alpha));
      else if (entry.block_size)
        into_lines(kernels::into_block_lines(), alpha, by_columns[0], by_columns[1], Int(size));
      else into_lines(kernels::into_line(), as_scalar<T>(alpha));
    }
  };
  // held is the height at which all columns together take beyond_all_caches bytes. Below one cache
  // line it is used as it is, otherwise odd_lines gets at most 7 lines to work from. A strip
  // counts rows of A, so the height is divided by the order of blocks; it is at least 1, or the
  // loop over strips would stand still.
  const int64_t held = beyond_all_caches / int64_t(sizeof(T)) / std::max<int64_t>(cols * size, 1),
                line = per_cache_line<T>,
                strip = std::max<int64_t>((held < line ? held : odd_lines<T>(std::min(held, 7 * line))) / size, 1);
  // For 100 by 100 single values and strips of 20 elements or more, over 2 * 100 * 100 / 20 = 1000
  // products are needed; strips of 8 ask for more than 2500. The count comes last because it walks
  // all of A, and is spared when the layout or ldc rules strips out.
  const bool in_strips = !by_rows && ldc * sizeof(T) % 512 == 0 &&
                         count_products(rows, a, b) > 2 * rows * cols / std::min<int64_t>(strip * size, 20);
  // One thread more for every 16 rows of A. Shares are whole rows, so no two threads write the
  // same element of C.
  run_parts(int32_t(std::min<int64_t>(thread_count(), 1 + rows / 16)), [&](int32_t part, int32_t parts) {
    const auto first = int64_t(share_begin(rows, 1, part, parts)),
               last = int64_t(share_begin(rows, 1, part + 1, parts));
    if (by_rows) return form_rows(first, last, c, ldc);
    // Without memory own is null and the share is formed in C itself, in a single round; that is
    // no error.
    const auto own = in_strips ? take_scratch<T>(strip * size * cols * size) : nullptr;
    for (int64_t r = first, end; r < last; r = end) {
      end = own ? std::min(r + strip, last) : last;
      const int64_t n = (end - r) * size, ld = own ? strip * size : ldc;
      T* const to = own ? own.get() : c + r * size;
      for (int64_t j = 0; j < cols * size; ++j) {
        const T* const from = c + j * ldc + r * size;
        // A zero beta must clear and not multiply: C may hold NaN or nothing meaningful yet, and 0
        // * NaN is NaN.
        if (is_zero(beta)) std::fill_n(to + j * ld, n, T{});
        else std::transform(from, from + n, to + j * ld, [&](const T& x) { return beta * x; });
      }
      // form_rows adds r * size to reach its first row, so that is taken off in advance and the
      // row lands at the start of to.
      form_rows(r, end, to - r * size, ld);
      for (int64_t j = 0; own && j < cols * size; ++j) std::copy_n(to + j * ld, n, c + j * ldc + r * size);
    }
  });
  return sparse_ok;
}

template<class T, class Int>
int32_t triple_product(const entry_form& entry, int32_t stage, symmetric_factors<T, Int> x,
    const sparse_matrix_descr& b_descr, const sparse_matrix_handle<Int>& b, int64_t c_base,
    const product_arrays<T, Int>& c) {
  x.left.elements = x.right.elements = entry.elements();
  if (!b.has_entries()) return sparse_internal;
  const auto& record = *b.lines();
  // B stands between A and its transpose, so its rows and its columns must both match their inner
  // size.
  if (record.rows != x.inner || record.cols != x.inner) return sparse_invalid;
  if (forms_values(stage) && (lacks_values(x.left, x.order) || lacks_values(rows_of<T>(record), record.rows)))
    return sparse_invalid;
  // middle receives B as its descriptor means it. The kernels get a view of it, so it has to live
  // until product_in_stages returns, and so does products.
  own_rows<T, Int> middle;
  int32_t status = x.tidy(false);
  if (status == sparse_ok) status = complete(record, b_descr, middle);
  if (status != sparse_ok) return status;
  const auto products = take_filled<int64_t>(x.order + 1, 0);
  if (!products) return sparse_no_memory;
  return product_in_stages(
      x.shape(c_base), stage, c, triple_kernels<T, Int>{entry, x.left, middle.read(), x.right, c_base, products.get()});
}

template<class T, class Int>
int32_t rank_k_product(const entry_form& entry, int32_t stage, symmetric_factors<T, Int> x, int64_t c_base,
    const product_arrays<T, Int>& c) {
  x.left.elements = x.right.elements = entry.elements();
  if (sparse::is_structure(stage)) return sparse_not_supported;  // its kernel always forms values
  if (lacks_values(x.left, x.order)) return sparse_invalid;
  // This comes before the kernels take over x.left and x.right, as they must see the factors in
  // the state that tidy leaves.
  if (const int32_t status = x.tidy(true); status != sparse_ok) return status;
  const auto products = take_filled<int64_t>(x.order + 1, 0);
  if (!products) return sparse_no_memory;
  return product_in_stages(
      x.shape(c_base), stage, c, rank_k_kernels<T, Int>{entry, x.left, x.right, c_base, products.get()});
}

}  // namespace
}  // namespace core

#define GIVEN(x) {x##_base, x##_values, x##_columns, x##_begin, x##_end}
#define RESULT {*c_values, *c_columns, *c_starts}
// The entry points for single values and for blocks differ in entry_form: {} means single values,
// and a layout other than 0 means blocks by columns. The product of A with its own transpose takes
// just one layout, as both operands come from A.
#define DEFINE(p, T, w, Int)                                                                                          \
  int32_t qor_sparse_##p##_csr__g_n_spmm_##w(QOR_SPARSE_SPMM(T, Int)) {                                               \
    return core::multiply<T, Int>({}, rows, cols, GIVEN(a), GIVEN(b), c_base, stage, RESULT);                         \
  }                                                                                                                   \
  int32_t qor_sparse_##p##_csr_ng_n_spmmd_##w(QOR_SPARSE_SPMMD(T, Int)) {                                             \
    return core::multiply_into_dense<T, Int>(                                                                         \
        {}, rows, cols, GIVEN(a), GIVEN(b), c, layout, ldc, value_of<T>(alpha), value_of<T>(beta));                   \
  }                                                                                                                   \
  int32_t qor_sparse_##p##_csr__g_n_sypr_##w(QOR_SPARSE_SYPR(T, Int)) {                                               \
    return core::triple_product<T, Int>(                                                                              \
        {}, stage, {operation, rows, cols, GIVEN(a), GIVEN(t)}, *b_descr, *b, c_base, RESULT);                        \
  }                                                                                                                   \
  int32_t qor_sparse_##p##_csr__g_n_syrk_##w(QOR_SPARSE_SYRK(T, Int)) {                                               \
    return core::rank_k_product<T, Int>({}, stage, {operation, rows, cols, GIVEN(a), GIVEN(t)}, c_base, RESULT);      \
  }                                                                                                                   \
  int32_t qor_sparse_##p##_bsr__g_n_spmm_##w(QOR_SPARSE_SPMM(T, Int), Int a_layout, Int b_layout, Int block_size) {   \
    return core::multiply<T, Int>(                                                                                    \
        {block_size, a_layout != 0, b_layout != 0}, rows, cols, GIVEN(a), GIVEN(b), c_base, stage, RESULT);           \
  }                                                                                                                   \
  int32_t qor_sparse_##p##_bsr_ng_n_spmmd_##w(QOR_SPARSE_SPMMD(T, Int), Int a_layout, Int b_layout, Int block_size) { \
    return core::multiply_into_dense<T, Int>({block_size, a_layout != 0, b_layout != 0}, rows, cols, GIVEN(a),        \
        GIVEN(b), c, layout, ldc, value_of<T>(alpha), value_of<T>(beta));                                             \
  }                                                                                                                   \
  int32_t qor_sparse_##p##_bsr__g_n_sypr_##w(QOR_SPARSE_SYPR(T, Int), Int a_layout, Int b_layout, Int block_size) {   \
    return core::triple_product<T, Int>({block_size, a_layout != 0, b_layout != 0}, stage,                            \
        {operation, rows, cols, GIVEN(a), GIVEN(t)}, *b_descr, *b, c_base, RESULT);                                   \
  }                                                                                                                   \
  int32_t qor_sparse_##p##_bsr__g_n_syrk_##w(QOR_SPARSE_SYRK(T, Int), Int a_layout, Int block_size) {                 \
    return core::rank_k_product<T, Int>(                                                                              \
        {block_size, a_layout != 0}, stage, {operation, rows, cols, GIVEN(a), GIVEN(t)}, c_base, RESULT);             \
  }
QOR_FOR_SPARSE(DEFINE)

}  // namespace qor
