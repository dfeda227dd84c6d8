// Products of handles. Operands are brought into one orientation, the core's drivers form the result with the kernels
// of this library, and a handle takes it. Transposed operands stay with their handles.
#include "core_calls.h"
#include "exports.h"
#include "handle.h"
#include "numeric/complex.h"
#include "qor_sparse_products.h"

namespace qor {
namespace sparse {
namespace {

// A view of one factor, which owns nothing: the record and its arrays belong to a handle that must
// outlive the call. A null record means that the factor couldn't be had, so callers test it before
// they ask complete() or values().
template<class Int> struct operand {
  const sparse_csr_data<Int>* record;
  bool conjugated = false;                         // its values stand apart then

  // False for a conjugation that the core had no memory for.
  bool complete() const { return !conjugated || record->extra || !record->values; }
  // The cast is unchecked. Callers compare the value types of the handles with T before they build
  // an operand.
  template<class T> const T* values() const {
    return static_cast<const T*>(conjugated ? record->extra : record->values);
  }
};
// The status of the transposition is dropped here; callers judge by the record and by complete().
// Only complex types read separate conjugated values, as for real ones both transpositions are the
// same.
template<class T, class Int> operand<Int> transposed(sparse_matrix_handle<Int>* a, int32_t operation) {
  transpose_in_core(a, operation);
  return {a->derived[0], is_complex<T> && operation == sparse_conjugated};
}
// A plain operand is read straight from the handle's own arrays, without a copy.
template<class T, class Int> operand<Int> as_given(sparse_matrix_handle<Int>* a, int32_t operation) {
  return operation == sparse_plain ? operand<Int>{a->lines()} : transposed<T>(a, operation);
}

// The conjugated values of a matrix as it stands. They stay with it.
template<class T, class Int> bool conjugate(const sparse_matrix_handle<Int>& matrix) {
  auto& record = *matrix.lines();
  // An earlier product may have left the conjugated values here, and they are used again.
  if (record.extra) return true;
  // Rows with separate begins and ends may stand in any order, so the last row needn't end last.
  // With base 1 and row ends 4, 9, 7, the arrays reach over 9 - 1 = 8 values. One value an entry
  // is enough, since only products that mix CSR and CSC come here, not blocks.
  const int64_t n = *std::max_element(record.row_end, record.row_end + record.lines(matrix.format)) - record.index_base;
  T* const copy = record.values ? take_array<T>(n) : nullptr;
  if (copy)
    std::transform(
        static_cast<T*>(record.values), static_cast<T*>(record.values) + n, copy, [](T v) { return conj(v); });
  record.extra = copy;
  // Null, and so false, if there was no memory or the matrix has no values to conjugate.
  return copy;
}

// A result from the first request to the last field: a new handle, or one that an earlier stage has begun.
template<class T, class Int> class product_result {
public:
  T* values = nullptr;                             // what the driver gets and returns
  Int *columns = nullptr, *starts = nullptr;

  product_result(
      sparse_matrix_handle<Int>** out, const sparse_matrix_handle<Int>& a, Int rows, Int cols, Int block_size)
      : out_(out), a_(a), rows_(rows), cols_(cols), block_size_(block_size) {}
  // Any return before end() succeeds destroys a handle begun here. One from an earlier stage isn't
  // held in fresh_ and stays with the caller.
  ~product_result() {
    if (fresh_) destroy(fresh_);
  }

  int32_t begin() {
    // The caller's pointer isn't touched yet; end() sets it once the driver has succeeded. If only
    // the record fails, the destructor still removes the handle.
    if (!(fresh_ = new_handle<Int>(sparse_value_type<T>, sparse_csr, 0, 0))) return sparse_no_memory;
    return (fresh_->data = new_record<Int>()) ? sparse_ok : sparse_no_memory;
  }
  // A result that this product can't have begun is refused: the driver would trust its arrays.
  int32_t continue_with(bool all_arrays) {
    if (!*out_ || !(*out_)->data) return sparse_no_memory;
    const auto& c = **out_;
    const auto& record = *c.lines();
    if (c.format == sparse_coo) return sparse_invalid;
    if (!record.row_begin) return sparse_internal;
    // Type, format, sizes and block size must be those that this product would give. The arrays
    // must also belong to the handle, as end() may release them, and be in three-array form, as
    // only row_begin is passed on.
    if (c.value_type != sparse_value_type<T> || c.format != a_.format || c.rows != rows_ || c.cols != cols_ ||
        record.block_size != block_size_ || !record.owns_arrays || !record.three_array)
      return sparse_invalid;
    starts = record.row_begin;
    // Without all_arrays the driver gets the row starts alone, and columns and values reach it as
    // null.
    if (all_arrays) columns = record.col_index, values = static_cast<T*>(record.values);
    gave_all_ = all_arrays;
    return sparse_ok;
  }

  // What the driver has answered, and the form of what it made.
  int32_t end(int32_t status, Int index_base, Int block_layout) {
    // On failure no field of a continued handle is changed.
    if (status != sparse_ok) return status;
    auto* const c = fresh_ ? fresh_ : *out_;
    auto& record = *c->lines();
    if (!fresh_) {
      release_computed(*c, change::values);
      // The driver has been given no columns or values, so what it returns replaces what the
      // handle held. The old arrays are released, unless the driver gave the same pointer back,
      // which would otherwise be freed while in use.
      if (!gave_all_ && record.col_index != columns) release_array(record.col_index);
      if (!gave_all_ && record.values != values) release_array(record.values);
    }
    c->value_type = sparse_value_type<T>, c->format = a_.format;
    c->memory_hint = a_.memory_hint, c->reserved = a_.reserved, c->rows = rows_, c->cols = cols_;
    record.reserved = 0, record.rows = rows_, record.cols = cols_;
    record.index_base = index_base, record.block_size = block_size_, record.block_layout = block_layout;
    record.owns_arrays = record.three_array = 1;
    // Starts and ends share one array: with starts 0, 2, 5 the ends are 2, 5. Only one of the two
    // pointers stands for an allocation.
    record.row_begin = starts, record.row_end = starts ? starts + 1 : nullptr;
    record.col_index = columns, record.values = values;
    // Two lines with starts 1, 3, 6 and base 1 have 6 - 1 = 5 entries. In a block format this
    // counts blocks, not single values. -1 marks a result without starts.
    record.nnz = starts ? starts[record.lines(c->format)] - index_base : -1;
    *out_ = c, fresh_ = nullptr;
    return sparse_ok;
  }

private:
  sparse_matrix_handle<Int>** out_;
  const sparse_matrix_handle<Int>& a_;
  Int rows_, cols_, block_size_;
  // Owned by this object until end() hands it to the caller and clears the pointer.
  sparse_matrix_handle<Int>* fresh_ = nullptr;
  // Tells end() that the driver worked on the handle's own columns and values, which then mustn't
  // be released as leftovers.
  bool gave_all_ = false;
};

// Rows as drivers take them.
#define ROWS_OF(T, x) \
  (x).record->index_base, (x).template values<T>(), (x).record->col_index, (x).record->row_begin, (x).record->row_end

// op(A) op(B). CSC is the transpose in rows: there the operands change places.
template<class T, class Int>
int32_t multiply_values(int32_t a_operation, sparse_matrix_handle<Int>* a, int32_t b_operation,
    sparse_matrix_handle<Int>* b, int32_t stage, sparse_matrix_handle<Int>** c) {
  if (!is_one_of(a->format, sparse_csr, sparse_bsr)) return sparse_not_supported;
  if (!a->has_entries() || !b->has_entries()) return sparse_internal;
  const operand<Int> left = as_given<T>(a, a_operation);
  if (!left.record) return sparse_internal;
  // Mixed means one operand in CSR and the other in CSC, since formats_fit lets no other pair
  // through. Turned means that B is wanted transposed as well, and the two changes of orientation
  // cancel out.
  const bool mixed = a->format != b->format, turned = mixed && b_operation != sparse_plain;
  operand<Int> right;
  if (!mixed) right = as_given<T>(b, b_operation);
  else if (!turned) right = transposed<T>(b, sparse_transposed);
  else {                                           // B's arrays, read in A's orientation, are its transpose
    // No transposition is needed here, only conjugated values if the operation asks for them.
    // These are made in B's own record, where operand::values() finds them.
    right = {b->lines(), is_complex<T> && b_operation == sparse_conjugated};
    if (right.conjugated && right.record && !conjugate<T>(*b)) return sparse_no_memory;
  }
  // The record of a mixed right operand can describe the transpose, so sizes come from the handle.
  // For a turned B, op(B) has b->cols rows: a left operand of 2 by 3 fits a B of 4 by 3 and gives
  // 2 by 4.
  if (mixed && (turned ? b->cols : b->rows) != left.record->cols) return sparse_invalid;
  if (!right.record || !left.complete() || !right.complete()) return sparse_internal;
  const bool blocks = a->format == sparse_bsr;
  if (blocks && left.record->block_size != right.record->block_size) return sparse_not_supported;
  if (!mixed && left.record->cols != right.record->rows) return sparse_invalid;

  const Int rows = left.record->rows,
            cols = !mixed   ? right.record->cols
                   : turned ? b->rows
                            : b->cols,
            size = left.record->block_size;
  product_result<T, Int> result(c, *a, rows, cols, size);
  // A completing stage takes up the handle in *c, any other starts a new one. Only sparse_rest
  // lends the driver columns and values too; the other completing stages pass the starts alone.
  const int32_t begun = completes(stage) ? result.continue_with(stage == sparse_rest) : result.begin();
  if (begun != sparse_ok) return begun;
  // The result counts from 1 only if both operands do: 1 & 1 is 1, but 1 & 0 is 0. The block
  // layout follows the same rule, and end() records what the driver was told.
  const Int base = left.record->index_base & right.record->index_base,
            layout = left.record->block_layout & right.record->block_layout;
  const auto call = [&](const auto& driver, Int m, Int n, const auto& x, const auto& y, auto... more) {
    return driver(
        m, n, ROWS_OF(T, x), ROWS_OF(T, y), base, &result.values, &result.columns, &result.starts, stage, more...);
  };
  // Stages that form structure alone treat a block as one entry, so the driver for single entries
  // serves block matrices there. Block size and layouts matter only once values are formed.
  const int32_t status = a->format == sparse_csc ? call(core<T, Int>::spmm, cols, rows, right, left)
                         : blocks && !is_structure(stage)
                             ? call(core<T, Int>::block_spmm, rows, cols, left, right, left.record->block_layout,
                                   right.record->block_layout, size)
                             : call(core<T, Int>::spmm, rows, cols, left, right);
  return result.end(status, base, layout);
}

// Blocks and entries don't mix, and coordinates only meet their like, to be refused later.
template<class Int> bool formats_fit(const sparse_matrix_handle<Int>& a, const sparse_matrix_handle<Int>& b) {
  const auto lines = [](int32_t format) { return format != sparse_coo && format != sparse_bsr; };
  return a.format == b.format || (lines(a.format) && lines(b.format));
}

// Tests that need no value type come first, in the order null, operation, format. The types must
// then agree, because multiply_values reads both operands as the type of A.
template<class Int>
int32_t multiply(int32_t a_operation, sparse_matrix_handle<Int>* a, int32_t b_operation, sparse_matrix_handle<Int>* b,
    int32_t stage, sparse_matrix_handle<Int>** c) {
  if (!a || !b || !c) return sparse_not_initialized;
  if (!is_operation(a_operation) || !is_operation(b_operation)) return sparse_invalid;
  if (!formats_fit(*a, *b)) return sparse_not_supported;
  return with_value_type(a->value_type, [&]<class T>(T) -> int32_t {
    if (b->value_type != a->value_type) return sparse_invalid;
    return multiply_values<T>(a_operation, a, b_operation, b, stage, c);
  });
}

template<class Int>
int32_t multiply_described(int32_t a_operation, const sparse_matrix_descr* a_descr, sparse_matrix_handle<Int>* a,
    int32_t b_operation, const sparse_matrix_descr* b_descr, sparse_matrix_handle<Int>* b, int32_t stage,
    sparse_matrix_handle<Int>** c) {
  // A completing stage needs the handle of an earlier one. Tested here, its absence is reported as
  // not initialized; continue_with would call it lack of memory.
  if (!a || !b || !c || (completes(stage) && !*c)) return sparse_not_initialized;
  if (!is_operation(a_operation) || !is_operation(b_operation)) return sparse_invalid;
  if (a_descr->type != sparse_general || b_descr->type != sparse_general) return sparse_not_supported;
  return multiply(a_operation, a, b_operation, b, stage, c);
}

// T is fixed by the routine called, so both handles are compared with it instead of choosing a
// type from A. The result goes straight into the caller's array, and no product_result is needed.
template<class T, class Int>
int32_t multiply_into_dense(
    int32_t operation, sparse_matrix_handle<Int>* a, sparse_matrix_handle<Int>* b, int32_t layout, T* c, Int ldc) {
  if (!a || !b || !c) return sparse_not_initialized;
  if (!is_operation(operation) || !is_layout(layout) || ldc < 0) return sparse_invalid;
  if (!formats_fit(*a, *b) || !is_one_of(a->format, sparse_csr, sparse_bsr)) return sparse_not_supported;
  if (a->value_type != sparse_value_type<T> || b->value_type != sparse_value_type<T>) return sparse_invalid;
  if (!a->has_entries() || !b->has_entries()) return sparse_internal;
  const operand<Int> left = as_given<T>(a, operation);
  if (!left.record || !left.complete()) return sparse_internal;
  const bool mixed = a->format != b->format, blocks = a->format == sparse_bsr;
  // B has no operation of its own. It is transposed only to bring it into A's orientation, never
  // conjugated, which is why complete() isn't asked for it.
  const operand<Int> right = mixed ? transposed<T>(b, sparse_transposed) : operand<Int>{b->lines()};
  if (mixed && b->rows != left.record->cols) return sparse_invalid;
  if (!right.record) return sparse_internal;
  // Blocks are taken only with layout 0 and base 0, or with another layout and base 1. Each
  // operand is tested by itself, so the two may still differ from each other.
  if (blocks)
    for (const auto* record : {left.record, right.record})
      if ((record->block_layout != 0) != (record->index_base == 1)) return sparse_not_supported;
  if (!mixed && left.record->cols != right.record->rows) return sparse_invalid;
  if (blocks && left.record->block_size != right.record->block_size) return sparse_not_supported;

  // For a mixed B the transposed record may have its sizes exchanged, so the columns come from the
  // handle.
  const Int rows = left.record->rows, cols = mixed ? b->cols : right.record->cols;
  // The driver computes alpha op(A) B + beta C; with 1 and 0 the product replaces what C held.
  const T one{1}, zero{};
  const auto call = [&](const auto& driver, Int m, Int n, const auto& x, const auto& y, int32_t order, auto... more) {
    return driver(m, n, ROWS_OF(T, x), ROWS_OF(T, y), c, order, ldc, as_scalar<T>(one), as_scalar<T>(zero), more...);
  };
  if (a->format == sparse_csc)                     // the transposes, written in the other layout
    return call(core<T, Int>::spmmd, cols, rows, right, left, sparse_by_rows + sparse_by_columns - layout);
  if (!blocks) return call(core<T, Int>::spmmd, rows, cols, left, right, layout);
  return call(core<T, Int>::block_spmmd, rows, cols, left, right, layout, left.record->block_layout,
      right.record->block_layout, left.record->block_size);
}

// What both symmetric products need of A: itself, and A' with conjugated values.
template<class T, class Int> struct symmetric_operands {
  operand<Int> a, t;
  Int order = 0;

  // Must succeed before the other fields are used. The transpose is made whatever the operation,
  // as the drivers take both A and A' and get the operation as well.
  int32_t take(int32_t operation, sparse_matrix_handle<Int>* matrix) {
    if (matrix->format != sparse_csr && matrix->format != sparse_bsr) return sparse_not_supported;
    const int32_t transposition = is_complex<T> ? sparse_conjugated : sparse_transposed;
    if (transpose_in_core(matrix, transposition) != sparse_ok) return sparse_internal;
    a = {matrix->lines()}, t = {matrix->derived[0], is_complex<T>};
    if (!a.record || !t.record || !t.complete()) return sparse_internal;
    // The result is square. For A of 3 by 5 the plain operation, A A', gives order 3, and the
    // others, A' A, give order 5.
    order = operation == sparse_plain ? a.record->rows : a.record->cols;
    return sparse_ok;
  }
};
// Drivers of symmetric products take bases of 32 bits.
#define NARROW_ROWS_OF(T, x)                                                                               \
  int32_t((x).record->index_base), (x).template values<T>(), (x).record->col_index, (x).record->row_begin, \
      (x).record->row_end

template<class T, class Int>
int32_t rank_k_values(
    int32_t operation, sparse_matrix_handle<Int>* matrix, sparse_matrix_handle<Int>** c, int32_t stage) {
  symmetric_operands<T, Int> x;
  if (const int32_t status = x.take(operation, matrix); status != sparse_ok) return status;
  product_result<T, Int> result(c, *matrix, x.order, x.order, x.a.record->block_size);
  // Only sparse_rest goes on with an earlier handle, and even then the driver gets just the row
  // starts. It returns its own columns and values, and end() releases the old ones.
  const int32_t begun = stage == sparse_rest ? result.continue_with(false) : result.begin();
  if (begun != sparse_ok) return begun;
  const auto& record = *x.a.record;
  const auto call = [&](const auto& driver, auto... more) {
    return driver(stage, operation, record.rows, record.cols, NARROW_ROWS_OF(T, x.a), NARROW_ROWS_OF(T, x.t),
        int32_t(record.index_base), &result.values, &result.columns, &result.starts, more...);
  };
  const int32_t status = matrix->format == sparse_csr
                             ? call(core<T, Int>::syrk)
                             : call(core<T, Int>::block_syrk, record.block_layout, record.block_size);
  return result.end(status, record.index_base, record.block_layout);
}

template<class T, class Int>
int32_t triple_product_values(int32_t operation, sparse_matrix_handle<Int>* matrix, sparse_matrix_handle<Int>* b,
    const sparse_matrix_descr& b_descr, sparse_matrix_handle<Int>** c, int32_t stage) {
  symmetric_operands<T, Int> x;
  if (const int32_t status = x.take(operation, matrix); status != sparse_ok) return status;
  if (!b->has_entries()) return sparse_internal;
  const auto &record = *x.a.record, &middle = *b->lines();
  if (matrix->format == sparse_bsr && record.block_size != middle.block_size) return sparse_not_supported;
  // The core gets B as a handle, not as separate arrays, and it must be in three-array form. This
  // is settled before a result is begun, and it works on the caller's B itself.
  if (!middle.three_array)
    if (const int32_t status = core<T, Int>::close_gaps(b, as_scalar<T>(T{})); status != sparse_ok) return status;
  product_result<T, Int> result(c, *matrix, x.order, x.order, middle.block_size);
  const int32_t begun = completes(stage) ? result.continue_with(stage == sparse_rest) : result.begin();
  if (begun != sparse_ok) return begun;
  const auto call = [&](const auto& driver, auto... more) {
    return driver(stage, operation, record.rows, record.cols, NARROW_ROWS_OF(T, x.a), NARROW_ROWS_OF(T, x.t), &b_descr,
        b, int32_t(middle.index_base), &result.values, &result.columns, &result.starts, more...);
  };
  const int32_t status = matrix->format == sparse_csr ? call(core<T, Int>::sypr)
                                                      : call(core<T, Int>::block_sypr, record.block_layout,
                                                            middle.block_layout, record.block_size);
  // Base and block layout follow B here, not A as in rank_k_values; the driver was given B's base
  // too.
  return result.end(status, middle.index_base, middle.block_layout);
}

// The default stage serves the routine that knows no stages; triple_product passes its own.
template<class Int>
int32_t rank_k_product(
    int32_t operation, sparse_matrix_handle<Int>* a, sparse_matrix_handle<Int>** c, int32_t stage = sparse_all) {
  if (!a || !c) return sparse_not_initialized;
  if (!is_operation(operation)) return sparse_invalid;
  return with_value_type(a->value_type, [&]<class T>(T) { return rank_k_values<T>(operation, a, c, stage); });
}

template<class Int>
int32_t triple_product(int32_t operation, sparse_matrix_handle<Int>* a, sparse_matrix_handle<Int>* b,
    const sparse_matrix_descr* b_descr, sparse_matrix_handle<Int>** c, int32_t stage) {
  // B isn't tested yet, because a unit diagonal description replaces it and it may then be null.
  if (!a || !c || (completes(stage) && !*c)) return sparse_not_initialized;
  if (!is_operation(operation) || !is_valid(*b_descr)) return sparse_invalid;
  // With B as the identity, op(A) B op(A)' is the rank-k product, so B's arrays are never read.
  // Stages that give structure alone are refused on this path.
  if (b_descr->type == sparse_diagonal && b_descr->diag == sparse_unit)            // B is the identity
    return is_structure(stage) ? int32_t(sparse_not_supported) : rank_k_product(operation, a, c, stage);
  if (!is_one_of(b_descr->type, sparse_symmetric, sparse_hermitian) ||
      !is_one_of(b_descr->mode, sparse_lower, sparse_upper) || b_descr->diag != sparse_non_unit)
    return sparse_not_supported;
  if (!b) return sparse_not_initialized;
  if (a->format != b->format) return sparse_not_supported;
  // The description is copied into the lambda, and the driver gets the address of that copy, which
  // lives until the call returns.
  return with_value_type(a->value_type, [&, descr = *b_descr]<class T>(T) -> int32_t {
    if (b->value_type != a->value_type) return sparse_invalid;
    return triple_product_values<T>(operation, a, b, descr, c, stage);
  });
}

}  // namespace
}  // namespace sparse

// These macros tie each public routine to its template. They use the parameter names of the
// generated definitions, so the names on both sides must stay the same.
#define CALL_spmm multiply(operation, a, sparse_plain, b, sparse_all, c)
#define CALL_sp2m multiply_described(a_operation, a_descr, a, b_operation, b_descr, b, stage, c)
#define CALL_sypr triple_product(operation, a, b, b_descr, c, stage)
#define CALL_syrk rank_k_product(operation, a, c)
#define CALL_spmmd multiply_into_dense(operation, a, b, layout, c, ldc)
// One list gives the routines twice, with indices of 32 and of 64 bits. The products into dense
// arrays come from a list of their own, because their signatures depend on the value type.
QOR_SPARSE_HANDLE_PRODUCTS(DEFINE_ROUTINE, i4, int32_t)
QOR_SPARSE_HANDLE_PRODUCTS(DEFINE_ROUTINE, i8, int64_t)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_HANDLES_INTO_DENSE, DEFINE)

}  // namespace qor
