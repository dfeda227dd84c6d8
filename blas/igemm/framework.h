// What the files of the integer products have in common: routines for the slots of the shared records.
#pragma once
#include "blas/gemm/precision_table.h"
#include "kinds.h"
#include "numeric/options.h"
#include "qor_blas_integer.h"

namespace qor::blas::igemm {

// Where an element of a matrix lies, or the offset that belongs to it.
inline void* at_element(void* from, int64_t index, const igemm_matrix* x) {
  return static_cast<char*>(from) + index * x->elem_size;
}
inline void* blas_igemm_address_colmajor(int64_t i, int64_t j, const igemm_matrix* x) {
  return at_element(x->data, i + j * x->ld, x);
}
inline void* blas_igemm_address_rowmajor(int64_t i, int64_t j, const igemm_matrix* x) {
  // Indices are those of op(X), while ld belongs to the stored matrix: with ld = 10, element (2,
  // 3) lies 23 elements in, against 32 in column-major order.
  return at_element(x->data, j + i * x->ld, x);
}
inline void* blas_igemm_address_packed(int64_t i, int64_t j, const igemm_matrix* x) {  // j begins a panel
  // Panels are padded to whole groups of k_unroll steps: 5 rows with k_unroll 4 take a depth of 8,
  // so with panel_width 16 the second panel, j = 16, starts at 128. The depth comes from x->rows,
  // which must therefore be the depth that the panels were packed with.
  const int64_t depth = (x->rows + x->k_unroll - 1) / x->k_unroll * x->k_unroll;
  return at_element(x->data, i * x->panel_width + j * depth, x);
}
inline void* blas_igemm_offset_fixed(int64_t, int64_t, const igemm_matrix* x) { return x->offset; }
inline void* blas_igemm_offset_per_row(int64_t i, int64_t, const igemm_matrix* x) {
  // The stride is the matrix's own element size, so the offsets must be as wide as its elements.
  return at_element(x->offset, i, x);
}
inline void* blas_igemm_offset_per_col(int64_t, int64_t j, const igemm_matrix* x) {
  return at_element(x->offset, j, x);
}
inline void blas_igemm_matrix_sub(
    int64_t i, int64_t rows, int64_t j, int64_t cols, const igemm_matrix* from, igemm_matrix* to) {
  // Makes a view and copies no elements. Addresses are taken from the old record before `to` is
  // written, so both may be the same. A null offset stays null without calling offset_of, and sums
  // advance by j because there is one for each packed line.
  igemm_matrix block = *from;
  block.rows = rows, block.cols = cols, block.data = from->address_of(i, j, from);
  if (from->offset) block.offset = from->offset_of(i, j, from);
  if (from->sums) block.sums += j;
  *to = block;
}

constexpr int32_t transposition_code(const char* letter) {
  return !letter                     ? 3
         : same_letter(*letter, 'N') ? 0
         : same_letter(*letter, 'T') ? 1
         : same_letter(*letter, 'C') ? 2
                                     : -1;
}
// The letter names the shape of the offsets, the code how they are spread: R is a row of them, so
// one for each column of C, and C is a column, one for each row.
constexpr int32_t offset_code(const char* letter) {
  return !letter                     ? int32_t(no_offset)
         : same_letter(*letter, 'F') ? int32_t(one_offset)
         : same_letter(*letter, 'R') ? int32_t(offset_per_column)
         : same_letter(*letter, 'C') ? int32_t(offset_per_row)
                                     : -1;
}

// The offset of C at each place; zeros for codes that mean none.
struct offsets_of_c {
  const int32_t* at;
  int64_t down, across;
  // Strides of 0 or 1 cover all cases without a branch per element: one offset for each column
  // reads at[5] for (2, 5), a single one reads at[0]. `none` is static because `at` outlives the
  // constructor, and `values` may be null when it is used.
  offsets_of_c(const void* values, int32_t code) : at(static_cast<const int32_t*>(values)), down(0), across(0) {
    static constexpr int32_t none = 0;
    if (code == offset_per_column) across = 1;
    else if (code == offset_per_row) down = 1;
    else if (code != one_offset) at = &none;
  }
  int32_t operator()(int64_t i, int64_t j) const { return at[i * down + j * across]; }
};
// Unsigned addition wraps where signed addition would be undefined: 2147483647 + 1 gives
// -2147483648.
constexpr int32_t wrapped_sum(int32_t a, int32_t b) { return int32_t(uint32_t(a) + uint32_t(b)); }

template<class Kind>
void initialize_buffers(
    const igemm_matrix& a, const igemm_matrix& b, const igemm_kernel_params& params, igemm_buffers& buffers);
void allocate_for_b(igemm_buffers& buffers, int64_t depth);        // without memory raw is null
bool takes_own_memory(const igemm_buffers& buffers);    // `allocate` is one of this library's

void reset(igemm_kernel_params& params);
// packed_size passes null for all three matrices, so the routine must cope without them.
int32_t normalise(igemm_kernel_params* params, const igemm_matrix*, const igemm_matrix*, const igemm_matrix*);

template<class Kind>
int32_t driver(const igemm_call* call, igemm_matrix* a, igemm_matrix* b, igemm_matrix* c, igemm_buffers* buffers,
    const igemm_kernel_info* info);
template<class Kind>
int32_t driver_prepacked_a(const igemm_call* call, igemm_matrix* a, igemm_matrix* b, igemm_matrix* c,
    igemm_buffers* buffers, const igemm_kernel_info* info);
template<class Kind>
void kernel_dispatch(const float* alpha, const igemm_matrix* a, const igemm_matrix* b, const float* beta,
    const igemm_matrix* c, const void* co, const int32_t* offset_code);
template<class Kind>
void reference(const igemm_call* call, const igemm_matrix* a, const igemm_matrix* b, const igemm_matrix* c);
void scale_c(const igemm_matrix* c, const float* beta, int32_t offset_code);

}  // namespace qor::blas::igemm
