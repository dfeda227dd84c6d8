// Products of sparse matrices in compressed rows.
#include "sparse_products.h"

#include "qor_core_sparse.h"
#include "qor_sparse_dense.h"

namespace qor {
namespace core {
namespace {

template<class T, class Int> struct row_kernels;
#define ROW_KERNELS(p, T, w, Int)                                                                     \
  template<> struct row_kernels<T, Int> {                                                             \
    static auto fill() { return KERNEL(qor_sparse_##p##_csr__g_n_spmm_notr_row_##w##_ry4); }          \
    static auto fill_triple() { return KERNEL(qor_sparse_##p##_csr__g_n_sypr_notr_row_##w##_ry4); }   \
    static auto fill_rank_k() { return KERNEL(qor_sparse_##p##_csr__g_n_syrk_notr_row_##w##_ry4); }   \
    static auto add_to_row() { return KERNEL(qor_sparse_##p##_csr_ng_n_spmmd_alf_c_ker_##w##_ry4); }  \
    static auto add_to_line() { return KERNEL(qor_sparse_##p##_csr_ng_n_spmmd_alf_f_ker_##w##_ry4); } \
  };
FOR_SPARSE(ROW_KERNELS)

template<class T, class Int> struct product_kernels : product_structure<T, Int> {
  void fill(product_scratch<T, Int>& own, int64_t first, int64_t last, bool with_values, const Int* starts,
      Int* columns, T* values) const {
    const auto kernel = with_values ? row_kernels<T, Int>::fill() : structure_kernels<T, Int>::columns();
    this->call(kernel, own.marker.get() - this->b.base, first, last, starts, columns, values);
  }
};
template<class T, class Int> struct triple_kernels : triple_structure<T, Int> {
  void fill(product_scratch<T, Int>& own, int64_t first, int64_t last, bool with_values, const Int* starts,
      Int* columns, T* values) const {
    if (!with_values) return this->fill_columns(own, first, last, starts, columns);
    row_kernels<T, Int>::fill_triple()(own.marker.get(), own.between.get(), own.values.get(), own.cursor.get(),
        Int(first), Int(last), 0, ROWS(this->a), ROWS(this->b), ROWS(this->t), Int(this->c_base), values, columns,
        starts);
  }
};
template<class T, class Int> struct rank_k_kernels : rank_k_structure<T, Int> {
  void fill(product_scratch<T, Int>& own, int64_t first, int64_t last, bool, const Int* starts, Int* columns,
      T* values) const {
    row_kernels<T, Int>::fill_rank_k()(own.marker.get(), own.cursor.get(), Int(first), Int(last), ROWS(this->a),
        ROWS(this->t), Int(this->c_base), values, columns, starts);
  }
};

template<class T, class Int> using csr = line_reader<T, Int>;

template<class T, class Int>
int32_t multiply(int64_t rows, int64_t cols, const csr<T, Int>& a, const csr<T, Int>& b, int64_t c_base, int32_t stage,
    const product_arrays<T, Int>& c) {
  if (forms_values(stage) && (!a.values || !b.values)) return sparse_invalid;      // only structures were given
  return product_in_stages(product_shape{rows, c_base, cols}, stage, c, product_kernels<T, Int>{{a, b, c_base}});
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
    return core::triple_product<core::triple_kernels, T, Int>(                                                     \
        stage, {operation, rows, cols, GIVEN(T, Int, a), GIVEN(T, Int, t)}, *b_descr, *b, c_base, RESULT(T, Int)); \
  }                                                                                                                \
  int32_t qor_sparse_##p##_csr__g_n_syrk_##w(QOR_SPARSE_SYRK(T, Int)) {                                            \
    return core::rank_k_product<core::rank_k_kernels, T, Int>(                                                     \
        stage, {operation, rows, cols, GIVEN(T, Int, a), GIVEN(T, Int, t)}, c_base, RESULT(T, Int));               \
  }
FOR_SPARSE(DEFINE)

}  // namespace qor
