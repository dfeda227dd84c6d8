// The records of a handle: made empty, filled by whoever needs them, and released with all that they own.
#pragma once
#include <algorithm>
#include <initializer_list>
#include <new>

#include "qor_core.h"
#include "sparse_matrix.h"

namespace qor::sparse {

constexpr int32_t record_alignment = 4096;

// use(T{}) with the type of a handle's values; an unknown one is an error.
template<class Use> int32_t with_value_type(int32_t value_type, const Use& use) {
  switch (value_type) {
    case sparse_double: return use(double{});
    case sparse_single: return use(float{});
    case sparse_double_complex: return use(cdouble{});
    case sparse_single_complex: return use(cfloat{});
    default: return sparse_internal;
  }
}

constexpr bool is_one_of(int32_t code, int32_t first, int32_t last) { return first <= code && code <= last; }
constexpr bool is_operation(int32_t operation) { return is_one_of(operation, sparse_plain, sparse_conjugated); }
constexpr bool is_layout(int32_t layout) { return is_one_of(layout, sparse_by_rows, sparse_by_columns); }
// Stages of a product: whether they complete a result that an earlier one has begun, and whether values are left out.
constexpr bool completes(int32_t stage) { return stage == sparse_rest || stage == sparse_rest_of_structure; }
constexpr bool is_structure(int32_t stage) { return is_one_of(stage, sparse_structure, sparse_rest_of_structure); }
// The fill mode of diagonal matrices isn't looked at, and neither is anything of general ones.
constexpr bool is_valid(const sparse_matrix_descr& descr) {
  const bool known = is_one_of(descr.type, sparse_general, sparse_block_diagonal),
             general = descr.type == sparse_general,
             diagonal = descr.type == sparse_diagonal || descr.type == sparse_block_diagonal;
  return known && (general || diagonal || is_one_of(descr.mode, sparse_lower, sparse_full)) &&
         (general || is_one_of(descr.diag, sparse_non_unit, sparse_unit));
}

// Null without memory, and for sizes beyond 63 bits.
template<class T = char> T* take_array(int64_t n, int64_t element_size = sizeof(T)) {
  int64_t bytes;
  if (__builtin_mul_overflow(n, element_size, &bytes)) return nullptr;
  return static_cast<T*>(qor_serv_malloc(bytes, record_alignment));
}
template<class Record> Record* take_record() {
  Record* const record = take_array<Record>(1);
  return record ? new (record) Record{} : nullptr;
}

template<class T> void release_array(T*& array) {
  if (array) qor_serv_free(array);
  array = nullptr;
}

template<class Int> void release(sparse_index_data<Int>*& data) {
  if (!data) return;
  for (void*& array : data->work) release_array(array);
  if (data->owns_arrays == 1)
    for (void*& array : data->arrays) release_array(array);
  release_array(data);
}
// Slots of the optimized data.
template<class Int> void release(sparse_opt_slot2_data<Int>*& data) {
  if (data) data->each_owned([](auto*& array) { release_array(array); });
  release_array(data);
}
void destroy_product(void* gemm_object);  // which this library and the core reach in ways of their own
template<class Record> void release_slot(Record*& data) {
  if (!data) return;
  for (void*& array : data->arrays) release_array(array);
  if constexpr (requires { data->gemm; }) destroy_product(data->gemm);
  release_array(data);
}
template<class Int> void release(sparse_optimized_data<Int>*& data) {
  if (!data) return;
  release_slot(data->slot0), release_slot(data->slot1);
  release(data->slot2);
  release_slot(data->slot3), release_slot(data->slot4);
  release_slot(data->slot8), release_slot(data->slot9);
  release_array(data->slot5), release_array(data->slot6), release_array(data->slot7);
  release_array(data);
}

template<class Int> void release_arrays(sparse_csr_data<Int>& record) {
  if (!record.owns_arrays) return;
  if (record.row_end == record.row_begin + 1) record.row_end = nullptr;  // inside the other one's block
  release_array(record.row_end), release_array(record.row_begin);
  release_array(record.col_index), release_array(record.values);
}
template<class Int> void release(sparse_csr_data<Int>*& record) {
  if (!record) return;
  release_arrays(*record);
  release_array(record->extra);
  release(record->index_data);
  release(record->opt_data);
  release_array(record);
}
template<class Int> void release(sparse_coo_data<Int>*& record) {
  if (!record) return;
  if (record->owns_arrays)
    release_array(record->row_index), release_array(record->col_index), release_array(record->values);
  release_array(record);
}

template<class Int> void release_derived(sparse_matrix_handle<Int>& matrix) {
  for (int i : {1, 2, 0}) release(matrix.derived[i]);
}
// States of a hint. Setters find those that an optimization has seen; new ones may repeat.
enum hint_state : int32_t { is_new, was_asked, to_be_asked_again };
// Hints stand on up to two lists, of which the first one holds them all.
template<class Int> void release_hints(sparse_matrix_handle<Int>& matrix) {
  matrix.sv_hints = matrix.sm_hints = matrix.mv_hints = matrix.dotmv_hints = nullptr;
  matrix.mm_hints = matrix.symgs_hints = matrix.lu_smoother_hints = nullptr;
  while (auto* hint = matrix.hints) {
    matrix.hints = hint->next;
    release_array(hint);
  }
}
// Those of some operations wait for the next optimization.
template<class Int>
void ask_again(sparse_matrix_handle<Int>& matrix, std::initializer_list<sparse_hint<Int>**> operations) {
  for (auto** served : operations) {
    *served = nullptr;
    for (auto* hint = matrix.hints; hint; hint = hint->next)
      if (hint->list_head == served && hint->done)
        hint->done = to_be_asked_again, hint->result = nullptr, hint->next_optimized = nullptr;
  }
}

enum class change {
  values,
  diagonal_value,  // one that its copies have too
  none             // new values didn't fit: callers count on transposes and index data being gone all the same
};
// What was computed from a matrix goes when the matrix changes, and here it is decided what. Solve data only learns
// that it's old.
template<class Int> void release_computed(sparse_matrix_handle<Int>& matrix, change what) {
  const bool keeps_diagonal = what == change::diagonal_value;
  auto& record = *matrix.lines();
  release_derived(matrix);
  if (!keeps_diagonal) release(record.index_data);
  ask_again(matrix, {&matrix.sv_hints, &matrix.sm_hints, &matrix.symgs_hints, &matrix.lu_smoother_hints});
  if (what == change::none) return;
  ask_again(matrix, {&matrix.mv_hints, &matrix.dotmv_hints, &matrix.mm_hints});
  release_array(record.extra);
  if (auto* slots = record.opt_data) {
    release_slot(slots->slot0), release_slot(slots->slot1);
    if (!keeps_diagonal) release(slots->slot2);
    release_slot(slots->slot8), release_slot(slots->slot9);
    if (slots->slot3) slots->slot3->stale = 1;
    if (slots->slot4) slots->slot4->stale = 1;
  }
}

template<class Int> int32_t destroy(sparse_matrix_handle<Int>* matrix) {
  if (!matrix) return sparse_not_initialized;
  if (!is_one_of(matrix->value_type, 0, 3)) return sparse_internal;
  if (matrix->format == sparse_coo) {
    auto* record = matrix->entries();
    release(record);
  } else if (is_one_of(matrix->format, sparse_csr, sparse_bsr)) {
    release_derived(*matrix);
    auto* record = matrix->lines();
    release(record);
  }
  if (auto*& qr = matrix->qr) {
    for (void*& array : qr->arrays) release_array(array);
    for (void*& array : qr->more_arrays) release_array(array);
    release_array(qr);
  }
  release_hints(*matrix);
  release_array(matrix);
  return sparse_ok;
}

// A record with empty index data and slots; null without memory for all three.
template<class Int> sparse_csr_data<Int>* new_record() {
  auto* record = take_record<sparse_csr_data<Int>>();
  if (!record) return nullptr;
  record->index_data = take_record<sparse_index_data<Int>>();
  record->opt_data = take_record<sparse_optimized_data<Int>>();
  if (record->index_data) record->index_data->owns_arrays = 1;
  if (!record->index_data || !record->opt_data) release(record);
  return record;
}

template<class Int> sparse_matrix_handle<Int>* new_handle(int32_t value_type, int32_t format, Int rows, Int cols) {
  auto* matrix = take_record<sparse_matrix_handle<Int>>();
  if (matrix) {
    matrix->value_type = value_type, matrix->format = format, matrix->memory_hint = sparse_use_memory;
    matrix->rows = rows, matrix->cols = cols;
  }
  return matrix;
}

// A handle over the caller's arrays in compressed rows, columns or rows of blocks. When memory fails after the first
// request, a handle without a record stays in `out`.
template<class Int>
int32_t make_lines(sparse_matrix_handle<Int>** out, int32_t value_type, int32_t format, int32_t index_base,
    int32_t block_layout, Int rows, Int cols, Int block_size, Int* begin, Int* end, Int* index, void* values) {
  if (!out || !begin || !end || !index) return sparse_not_initialized;
  if (!is_one_of(index_base, 0, 1) || rows < 1 || cols < 1 || block_size < 1) return sparse_invalid;
  auto* const matrix = new_handle(value_type, format, rows, cols);
  if (!matrix) return sparse_no_memory;
  *out = matrix;
  auto* const record = new_record<Int>();
  if (!record) return sparse_no_memory;
  record->rows = rows, record->cols = cols;
  record->index_base = index_base, record->block_size = block_size,
  record->block_layout = block_layout != sparse_by_rows;
  record->three_array = end == begin + 1;
  record->row_begin = begin, record->row_end = end, record->col_index = index, record->values = values;
  record->nnz = end[record->lines(format) - 1] - Int(index_base);
  matrix->data = record;
  return sparse_ok;
}
template<class Int>
int32_t make_coo(sparse_matrix_handle<Int>** out, int32_t value_type, int32_t index_base, Int rows, Int cols, Int nnz,
    Int* row_index, Int* col_index, void* values) {
  if (!out || !row_index || !col_index || !values) return sparse_not_initialized;
  if (!is_one_of(index_base, 0, 1) || rows < 1 || cols < 1 || nnz < 1) return sparse_invalid;
  auto* const matrix = new_handle(value_type, sparse_coo, rows, cols);
  if (!matrix) return sparse_no_memory;
  *out = matrix;
  auto* const record = take_record<sparse_coo_data<Int>>();
  if (!record) return sparse_no_memory;
  *record = {rows, cols, nnz, Int(index_base), 0, row_index, col_index, values};
  matrix->data = record;
  return sparse_ok;
}

}  // namespace qor::sparse
