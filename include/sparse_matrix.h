// A sparse matrix behind a handle, with everything that hangs from it: records that this library and the core share by
// layout. Int is the width of indices: int32_t for names with i4, int64_t for those with i8.
//
// The handle owns all records below it; a record owns its arrays only where it says so. Owned blocks come from
// qor_serv_malloc and are null once they are released, so that a handle can be destroyed in any state.
//
//   int64_t begin[] = {0, 2, 3}, columns[] = {0, 1, 1};  // (1 2) above (0 3)
//   double values[] = {1, 2, 3};
//   qor::sparse_csr_data<int64_t> rows{.rows = 2, .cols = 2, .nnz = 3, .block_size = 1, .three_array = 1,
//       .row_begin = begin, .row_end = begin + 1, .col_index = columns, .values = values};
//   qor::sparse_matrix_handle<int64_t> matrix{
//       .value_type = qor::sparse_double, .format = qor::sparse_csr, .data = &rows};
//   const int64_t entries = matrix.lines()->row_end[0] - matrix.lines()->row_begin[0];  // of the first row: 2
#pragma once
#include "qor_types.h"

// X(letter, type, width, index) for each kernel family; LIST(X, letter, type, width, index) for lists of several.
#define QOR_FOR_SPARSE(X)    \
  X(s, float, i4, int32_t)   \
  X(d, double, i4, int32_t)  \
  X(c, cfloat, i4, int32_t)  \
  X(z, cdouble, i4, int32_t) \
  X(s, float, i8, int64_t)   \
  X(d, double, i8, int64_t) X(c, cfloat, i8, int64_t) X(z, cdouble, i8, int64_t)
#define QOR_FOR_SPARSE_LIST(LIST, X) \
  LIST(X, s, float, i4, int32_t)     \
  LIST(X, d, double, i4, int32_t)    \
  LIST(X, c, cfloat, i4, int32_t)    \
  LIST(X, z, cdouble, i4, int32_t)   \
  LIST(X, s, float, i8, int64_t)     \
  LIST(X, d, double, i8, int64_t) LIST(X, c, cfloat, i8, int64_t) LIST(X, z, cdouble, i8, int64_t)
#define QOR_FOR_INDEX_WIDTHS(X) X(i4, int32_t) X(i8, int64_t)

// Headers of kernels list qor_sparse_TYPE_NAME_WIDTH_ry4 as KERNEL(result, type, name, width, (parameters)), and what
// serves all types as KERNEL(result, name, width, (parameters)). What a name does stands in sparse/, as CALL_name.
#define QOR_SPARSE_DECLARE(result, p, name, w, parameters) \
  QOR_EXPORT result qor_sparse_##p##_##name##_##w##_ry4 parameters;
#define QOR_SPARSE_DECLARE_ROUTINE(result, name, w, parameters) \
  QOR_EXPORT result qor_sparse_##name##_##w##_ry4 parameters;

// Compressed rows as arguments, with the number that their indices begin with.
#define QOR_SPARSE_ROWS(T, Int, Base, x) \
  Base x##_base, const T *x##_values, const Int *x##_columns, const Int *x##_begin, const Int *x##_end

namespace qor {

enum sparse_status : int32_t {
  sparse_ok = 0,
  sparse_not_initialized = 1,  // a pointer is missing
  sparse_no_memory = 2,
  sparse_invalid = 3,
  sparse_internal = 5,  // a handle in a state that the routine can't work with
  sparse_not_supported = 6
};

// Codes of the core's public interface.
// clang-format off
enum sparse_code : int32_t {
  sparse_double = 0, sparse_single = 1, sparse_double_complex = 2, sparse_single_complex = 3,
  sparse_coo = 0, sparse_csr = 1, sparse_csc = 2, sparse_bsr = 3,
  sparse_plain = 10, sparse_transposed = 11, sparse_conjugated = 12,             // operations; the last one transposes too
  sparse_general = 20, sparse_symmetric, sparse_hermitian, sparse_triangular, sparse_diagonal,
  sparse_block_triangular, sparse_block_diagonal,
  sparse_lower = 40, sparse_upper = 41, sparse_full = 42,
  sparse_non_unit = 50, sparse_unit = 51,
  sparse_keep_memory = 80, sparse_use_memory = 81,                               // whether optimize may copy the matrix
  sparse_all = 90, sparse_row_starts = 91, sparse_rest = 92,                     // stages of products: at once, or in two
  sparse_structure = 93, sparse_rest_of_structure = 94,                          // the same without values
  sparse_by_rows = 101, sparse_by_columns = 102                                  // layout of dense operands and blocks
};
// clang-format on

template<class T> inline constexpr int32_t sparse_value_type = -1;
template<> inline constexpr int32_t sparse_value_type<double> = sparse_double;
template<> inline constexpr int32_t sparse_value_type<float> = sparse_single;
template<> inline constexpr int32_t sparse_value_type<cdouble> = sparse_double_complex;
template<> inline constexpr int32_t sparse_value_type<cfloat> = sparse_single_complex;

// What of a matrix counts. Kernels take other codes too (sparse/case_table.h); hints and copies refuse them.
struct sparse_matrix_descr {
  int32_t type, mode, diag;
  bool operator==(const sparse_matrix_descr& other) const {
    return type == other.type && mode == other.mode && diag == other.diag;
  }
};

// What optimizers derive from the rows: `arrays` begin with the diagonal and its reciprocals, one value a row. For BSR
// the factors of the diagonal blocks and their pivots follow.
template<class Int> struct sparse_index_data {
  Int counters[4];
  Int owns_arrays;  // 1: `arrays` go with the record; `work` always does
  void* work[3];
  void* arrays[8];
  static constexpr int first_of_diagonal = 1;
};

// Slots 0, 1, 8 and 9 of the optimized data.
template<class Int> struct sparse_opt_slot0_data {
  void* arrays[5];
  Int numbers[6];
};
template<class Int> using sparse_opt_slot8_data = sparse_opt_slot0_data<Int>;

// Slices: `height` rows side by side, padded to the longest. Slice s holds columns starts[s] .. starts[s+1]-1.
template<class Int> struct sparse_slices {
  Int* starts;
  Int* columns;
  void* values;
};

// Slot 2: a matrix for symmetric Gauss-Seidel. Blocks of rows are shared among threads; the entries left and right of
// the diagonal stand in slices, numbered along each thread's blocks. Arrays without a name are the core's.
template<class Int> struct sparse_opt_slot2_data {
  Int number0, dense_order, number2, slice_height, number4, number5;
  Int* block_start;  // these four stand in one array that `array0` owns
  void* array0[8];
  Int *thread_block_start, *block_order;
  void *array1[6], *dense_values, *array2[3];
  Int* thread_slice_start;
  void* array3[3];
  sparse_slices<Int> lower, upper;

  template<class Use> void each_owned(const Use& use) {  // use(pointer&)
    for (void*& p : array0) use(p);
    for (void*& p : array1) use(p);
    use(dense_values);
    for (void*& p : array2) use(p);
    for (void*& p : array3) use(p);
    for (auto* part : {&lower, &upper}) use(part->starts), use(part->columns), use(part->values);
  }
};

// Slot 3: diagonal blocks for triangular solves. From arrays[4] on: reciprocals, factors, pivots.
template<class Int> struct sparse_jit_solve_data {
  void* arrays[7];
  static constexpr int first_of_diagonal = 4;
  Int stale;   // 1: the matrix has other values now
  void* gemm;  // a GEMM object, released with the record
};
template<class Int> struct sparse_opt_slot4_data {
  void* arrays[4];
  Int stale;
};

// What optimizers have built.
template<class Int> struct sparse_optimized_data {
  sparse_opt_slot0_data<Int>*slot0, *slot1;
  sparse_opt_slot2_data<Int>* slot2;
  sparse_jit_solve_data<Int>* slot3;
  sparse_opt_slot4_data<Int>* slot4;
  void *slot5, *slot6, *slot7;  // plain arrays
  sparse_opt_slot8_data<Int>*slot8, *slot9;
};

// A matrix in compressed rows (CSR), columns (CSC) or rows of blocks (BSR, where sizes count blocks).
template<class Int> struct sparse_csr_data {
  Int reserved;
  Int rows, cols;  // of the matrix, whose columns are compressed in CSC
  Int nnz;
  Int index_base, block_size;
  Int block_layout;  // 0: blocks by rows, 1: by columns
  Int owns_arrays;  // the next four arrays are released with the record
  Int three_array;  // row_end is row_begin + 1: no gaps between rows
  Int *row_begin, *row_end, *col_index;
  void *values, *extra;  // extra: conjugated values, always owned
  sparse_index_data<Int>* index_data;
  sparse_optimized_data<Int>* opt_data;

  Int lines(int32_t format) const { return format == sparse_csc ? cols : rows; }  // that are compressed
};

template<class Int> struct sparse_coo_data {
  Int rows, cols, nnz, index_base, owns_arrays;
  Int *row_index, *col_index;
  void* values;
};

template<class Int> struct sparse_matrix_handle;
template<class Int> struct sparse_hint;

// Shared by all optimizers of one call. What they leave in the three scratch pointers is released at its end.
template<class Int> struct sparse_optimize_context {
  void** scratch;
  Int shared_word;
};
template<class Int>
using sparse_optimizer = int32_t (*)(
    sparse_matrix_handle<Int>* matrix, sparse_hint<Int>* hint, sparse_optimize_context<Int>* context);

// An operation that the application announces. The optimizer stores in `result` what it built for it.
template<class Int> struct sparse_hint {
  int32_t operation;
  sparse_matrix_descr descr;
  Int expected_calls;
  int32_t dense_layout;
  Int dense_width;
  sparse_optimizer<Int> optimizer;
  void *result, *core_word;
  int32_t done;  // 1: the optimizer was asked, 2: it will be asked again
  sparse_hint* next;  // of the handle's hints
  sparse_hint* next_optimized;  // of those that its operation can use
  sparse_hint** list_head;  // where the latter begin
  void* core_words[3];
};

// The core's, for its QR routines.
template<class Int> struct sparse_qr_data {
  void* arrays[19];
  Int hint_flag;
  void* more_arrays[6];
};

template<class Int> struct sparse_matrix_handle {
  int32_t value_type, format, memory_hint, reserved;
  Int rows, cols;
  void* data;  // sparse_coo_data or sparse_csr_data; null where its creation failed
  sparse_csr_data<Int>* derived[3];  // the first one is the transpose
  void* spare;
  sparse_hint<Int>* hints;  // the newest first; the lists below link those that were served
  sparse_hint<Int>*sv_hints, *sm_hints, *mv_hints, *dotmv_hints, *mm_hints, *symgs_hints, *lu_smoother_hints;
  sparse_qr_data<Int>* qr;

  // False where the creation failed, and for a product whose rows are only counted.
  bool has_entries() const { return data && (format == sparse_coo || lines()->col_index); }
  sparse_csr_data<Int>* lines() const { return static_cast<sparse_csr_data<Int>*>(data); }  // CSR, CSC, BSR
  sparse_coo_data<Int>* entries() const { return static_cast<sparse_coo_data<Int>*>(data); }  // COO
};

// Kernels that were compiled elsewhere find these places.
static_assert(offsetof(sparse_index_data<int32_t>, arrays) == 48 && offsetof(sparse_index_data<int64_t>, arrays) == 64);
static_assert(offsetof(sparse_jit_solve_data<int32_t>, gemm) == 64);
static_assert(offsetof(sparse_jit_solve_data<int64_t>, gemm) == 64);
template<class Int> constexpr bool has_slot2_layout(std::size_t more) {
  using record = sparse_opt_slot2_data<Int>;
  return offsetof(record, block_start) == 24 + more && offsetof(record, thread_block_start) == 96 + more &&
         offsetof(record, block_order) == 104 + more && offsetof(record, dense_values) == 160 + more &&
         offsetof(record, thread_slice_start) == 192 + more && offsetof(record, lower) == 224 + more &&
         offsetof(record, upper) == 248 + more && sizeof(record) == 272 + more;
}
static_assert(has_slot2_layout<int32_t>(0) && has_slot2_layout<int64_t>(24));

}  // namespace qor
