// Products of sparse matrices in compressed rows.
#include "sparse_products.h"

#include "kernels.h"
#include "qor_core_sparse.h"
#include "qor_sparse_dense.h"
#include "qor_sparse_products.h"

namespace qor {
namespace core {
namespace {

template<class T, class Int> struct row_kernels;
#define ROW_KERNELS(p, T, w, Int)                                                                              \
  template<> struct row_kernels<T, Int> {                                                                      \
    static auto count() { return KERNEL(qor_sparse_##p##_csr__g_n_spmm_notr_row_struct_##w##_ry4); }           \
    static auto fill() { return KERNEL(qor_sparse_##p##_csr__g_n_spmm_notr_row_##w##_ry4); }                   \
    static auto columns() { return KERNEL(qor_sparse_##p##_csr__g_n_spmm_notr_row_pattern_##w##_ry4); }        \
    static auto count_triple() { return KERNEL(qor_sparse_##p##_csr__g_n_sypr_notr_row_struct_##w##_ry4); }    \
    static auto fill_triple() { return KERNEL(qor_sparse_##p##_csr__g_n_sypr_notr_row_##w##_ry4); }            \
    static auto triple_columns() { return KERNEL(qor_sparse_##p##_csr__g_n_sypr_notr_row_pattern_##w##_ry4); } \
    static auto count_rank_k() { return KERNEL(qor_sparse_##p##_csr__g_n_syrk_notr_struct_##w##_ry4); }        \
    static auto fill_rank_k() { return KERNEL(qor_sparse_##p##_csr__g_n_syrk_notr_row_##w##_ry4); }            \
    static auto add_to_row() { return KERNEL(qor_sparse_##p##_csr_ng_n_spmmd_alf_c_ker_##w##_ry4); }           \
    static auto add_to_line() { return KERNEL(qor_sparse_##p##_csr_ng_n_spmmd_alf_f_ker_##w##_ry4); }          \
  };
FOR_SPARSE(ROW_KERNELS)

// Kernels use stored numbers as they are: what those from 1 address begins one element earlier.
template<class E> E* from_base(E* array, int64_t base) { return array ? array - base : nullptr; }

template<class T, class Int> struct product_kernels {
  using scratch = product_scratch<T, Int>;
  using rows = line_reader<T, Int>;
  rows a, b;
  int64_t c_base;

  void skip(scratch&, int64_t, int64_t) const {}
  void count(scratch& own, int64_t first, int64_t last, Int* counts) const {
    row_kernels<T, Int>::count()(Int(first), Int(last), own.marker.get() - b.base, a.begin, a.end, a.values,
        a.columns - a.base, b.begin - a.base, b.end - a.base, b.columns - b.base, counts);
  }
  void fill(
      scratch& own, int64_t first, int64_t last, bool with_values, const Int* starts, Int* columns, T* values) const {
    const auto kernel = with_values ? row_kernels<T, Int>::fill() : row_kernels<T, Int>::columns();
    kernel(0, 0, Int(first), Int(last), own.marker.get() - b.base, a.begin, a.end, from_base(a.values, a.base),
        a.columns - a.base, b.begin - a.base, b.end - a.base, b.columns - b.base, from_base(b.values, b.base),
        Int(b.base), Int(c_base), starts, from_base(values, c_base), columns - c_base);
  }
};

#define ROWS(x) Int((x).base), (x).values, (x).columns, (x).begin, (x).end

template<class T, class Int> struct triple_kernels {
  using scratch = product_scratch<T, Int>;
  using rows = line_reader<T, Int>;
  rows a, b, t;
  int64_t c_base;
  int64_t* products;

  void skip(scratch&, int64_t, int64_t) const {}
  void count(scratch& own, int64_t first, int64_t last, Int* counts) const {
    row_kernels<T, Int>::count_triple()(own.marker.get(), own.between.get(), own.cursor.get(), Int(first), Int(last),
        ROWS(a), ROWS(b), ROWS(t), counts, products);
  }
  void fill(
      scratch& own, int64_t first, int64_t last, bool with_values, const Int* starts, Int* columns, T* values) const {
    const auto kernel = with_values ? row_kernels<T, Int>::fill_triple() : row_kernels<T, Int>::triple_columns();
    kernel(own.marker.get(), own.between.get(), own.values.get(), own.cursor.get(), Int(first), Int(last), 0, ROWS(a),
        ROWS(b), ROWS(t), Int(c_base), values, columns, starts);
  }
};

template<class T, class Int> struct rank_k_kernels {
  using scratch = product_scratch<T, Int>;
  using rows = line_reader<T, Int>;
  rows a, t;
  int64_t c_base;
  int64_t* products;

  // A cursor counts a column's entries in all rows above.
  void skip(scratch& own, int64_t first, int64_t last) const {
    for (int64_t r = first; r < last; ++r)
      for (int64_t p = a.begin[r] - a.base; p < a.end[r] - a.base; ++p) ++own.cursor[a.columns[p] - a.base];
  }
  void count(scratch& own, int64_t first, int64_t last, Int* counts) const {
    row_kernels<T, Int>::count_rank_k()(
        own.marker.get(), own.cursor.get(), Int(first), Int(last), ROWS(a), ROWS(t), counts, products);
  }
  void fill(scratch& own, int64_t first, int64_t last, bool, const Int* starts, Int* columns, T* values) const {
    row_kernels<T, Int>::fill_rank_k()(own.marker.get(), own.cursor.get(), Int(first), Int(last), ROWS(a), ROWS(t),
        Int(c_base), values, columns, starts);
  }
};

template<class T, class Int> using csr = line_reader<T, Int>;

template<class T, class Int>
int32_t multiply(int64_t rows, int64_t cols, const csr<T, Int>& a, const csr<T, Int>& b, int64_t c_base, int32_t stage,
    const product_arrays<T, Int>& c) {
  if (forms_values(stage) && (!a.values || !b.values)) return sparse_invalid;      // only structures were given
  return product_in_stages(product_shape{rows, c_base, cols}, stage, c, product_kernels<T, Int>{a, b, c_base});
}

// Rows of A one after the other, each into its place.
template<class T, class Int>
int32_t multiply_into_dense(int64_t rows, int64_t cols, const csr<T, Int>& a, const csr<T, Int>& b, T* c,
    int32_t layout, int64_t ldc, T alpha, T beta) {
  if (!a.values || !b.values) return sparse_invalid;
  const bool by_rows = layout == sparse_by_rows;
  run_parts(int32_t(std::min<int64_t>(thread_count(), 1 + rows / 16)), [&](int32_t part, int32_t parts) {
    const auto first = int64_t(share_begin(rows, 1, part, parts)),
               last = int64_t(share_begin(rows, 1, part + 1, parts));
    if (!by_rows)
      for (int64_t j = 0; j < cols; ++j)
        for (T* x = c + j * ldc + first; x != c + j * ldc + last; ++x) *x = is_zero(beta) ? T{} : beta * *x;
    for (int64_t r = first; r < last; ++r) {
      const int64_t p = a.begin[r] - a.base;
      const auto size = Int(a.end[r] - a.begin[r]);
      const Int *const b_begin = b.begin - a.base, *const b_end = b.end - a.base, *const b_columns = b.columns - b.base;
      const T* const b_values = b.values - b.base;
      if (by_rows)
        row_kernels<T, Int>::add_to_row()(size, a.columns + p, a.values + p, Int(cols), Int(b.base), b_values, b_begin,
            b_end, b_columns, c + r * ldc - b.base, as_scalar<T>(beta), as_scalar<T>(alpha));
      else
        row_kernels<T, Int>::add_to_line()(size, a.columns + p, a.values + p, b_values, b_begin, b_end, b_columns,
            c + r - b.base * ldc, Int(ldc), as_scalar<T>(alpha));
    }
  });
  return sparse_ok;
}

// All of a symmetric matrix that is stored by one triangle.
template<class T, class Int>
int32_t complete(const sparse_csr_data<Int>& b, const sparse_matrix_descr& descr, own_rows<T, Int>& result) {
  const bool lower = descr.mode == sparse_lower, hermitian = descr.type == sparse_hermitian;
  return result.form(b.rows, b.index_base, 1, b.values, [&](const auto& use) {
    line_reader<T, Int>(b).each(b.rows, [&](int64_t r, int64_t c, const T* v) {
      if (lower ? c > r : c < r) return;
      use(r, c, [&](T* to) { *to = *v; });
      if (c != r) use(c, r, [&](T* to) { *to = hermitian ? conj(*v) : *v; });
    });
  });
}

// op(A) and its transpose out of A and A'. The latter is sorted, A needn't be.
template<class T, class Int> struct symmetric_operands {
  int64_t order, inner;
  csr<T, Int> left, right;
  own_rows<T, Int> tidy_left, tidy_right;

  symmetric_operands(int32_t operation, int64_t rows, int64_t cols, const csr<T, Int>& a, const csr<T, Int>& t)
      : order(operation == sparse_plain ? rows : cols),
        inner(operation == sparse_plain ? cols : rows),
        left(operation == sparse_plain ? a : t),
        right(operation == sparse_plain ? t : a) {}
  int32_t tidy(bool both) {
    int32_t status = sparse_ok;
    if (!is_tidy(right, inner) && (status = make_tidy(right, inner, order, tidy_right)) == sparse_ok)
      right = tidy_right.read();
    if (status == sparse_ok && both && !is_tidy(left, order) &&
        (status = make_tidy(left, order, inner, tidy_left)) == sparse_ok)
      left = tidy_left.read();
    return status;
  }
};

template<class T, class Int>
int32_t triple_product(int32_t stage, symmetric_operands<T, Int> x, const sparse_matrix_descr& b_descr,
    const sparse_matrix_handle<Int>& b, int64_t c_base, const product_arrays<T, Int>& c) {
  if (!b.data) return sparse_internal;
  const auto& record = *b.lines();
  if (record.rows != x.inner || record.cols != x.inner) return sparse_invalid;
  if (forms_values(stage) && (!x.left.values || !record.values)) return sparse_invalid;
  own_rows<T, Int> middle;
  int32_t status = x.tidy(false);
  if (status == sparse_ok) status = complete(record, b_descr, middle);
  if (status != sparse_ok) return status;
  const auto products = take_filled<int64_t>(x.order + 1, 0);
  if (!products) return sparse_no_memory;
  return product_in_stages(product_shape{x.order, c_base, std::max(x.order, x.inner), x.inner}, stage, c,
      triple_kernels<T, Int>{x.left, middle.read(), x.right, c_base, products.get()});
}

template<class T, class Int>
int32_t rank_k_product(int32_t stage, symmetric_operands<T, Int> x, int64_t c_base, const product_arrays<T, Int>& c) {
  if (stage == 93 || stage == 94) return sparse_not_supported;       // its kernel always forms values
  if (!x.left.values) return sparse_invalid;
  if (const int32_t status = x.tidy(true); status != sparse_ok) return status;
  const auto products = take_filled<int64_t>(x.order + 1, 0);
  if (!products) return sparse_no_memory;
  return product_in_stages(product_shape{x.order, c_base, x.order, x.inner}, stage, c,
      rank_k_kernels<T, Int>{x.left, x.right, c_base, products.get()});
}

}  // namespace
}  // namespace core

#define GIVEN(T, Int, x) core::csr<T, Int>(x##_values, x##_columns, x##_begin, x##_end, x##_base)
#define RESULT(T, Int) \
  core::product_arrays<T, Int> { *c_values, *c_columns, *c_starts }
#define DEFINE(p, T, w, Int)                                                                                       \
  int32_t qor_sparse_##p##_csr__g_n_spmm_##w(QOR_SPARSE_SPMM(T, Int)) {                                            \
    return core::multiply(rows, cols, GIVEN(T, Int, a), GIVEN(T, Int, b), c_base, stage, RESULT(T, Int));          \
  }                                                                                                                \
  int32_t qor_sparse_##p##_csr_ng_n_spmmd_##w(QOR_SPARSE_SPMMD(T, Int)) {                                          \
    return core::multiply_into_dense(                                                                              \
        rows, cols, GIVEN(T, Int, a), GIVEN(T, Int, b), c, layout, ldc, value_of<T>(alpha), value_of<T>(beta));    \
  }                                                                                                                \
  int32_t qor_sparse_##p##_csr__g_n_sypr_##w(QOR_SPARSE_SYPR(T, Int)) {                                            \
    return core::triple_product<T, Int>(                                                                           \
        stage, {operation, rows, cols, GIVEN(T, Int, a), GIVEN(T, Int, t)}, *b_descr, *b, c_base, RESULT(T, Int)); \
  }                                                                                                                \
  int32_t qor_sparse_##p##_csr__g_n_syrk_##w(QOR_SPARSE_SYRK(T, Int)) {                                            \
    return core::rank_k_product<T, Int>(                                                                           \
        stage, {operation, rows, cols, GIVEN(T, Int, a), GIVEN(T, Int, t)}, c_base, RESULT(T, Int));               \
  }
FOR_SPARSE(DEFINE)

}  // namespace qor
