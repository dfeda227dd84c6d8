// Optimizers of matrices in compressed rows: most of them build slices of 8 rows. What they build hangs in a slot of
// the matrix's optimized data, one an operation. A slot that another hint uses is left alone: then nothing is built.
#include "qor_core_sparse.h"
#include "sparse_rows.h"
#include "sparse_slices.h"
#include "sparse_slots.h"
#include "threads.h"

namespace qor {
namespace core {
namespace {

// Rewrites a matrix in compressed rows into the layouts that special kernels read. fill_slot
// checks the matrix, takes an empty record for the slot if that is free, and lets a builder fill
// it. The builders for products, solves and Gauss-Seidel first have write_out spell out op(A) as
// plain rows and then cut these into slices; compact_rows packs the stored rows directly. A
// builder whose layout doesn't suit the matrix returns sparse_ok with the record empty, and
// fill_slot gives the slot back. Only a filled record reaches hint->result.
constexpr int64_t height = 8;

// The entries of op(A), as the descriptor means them: triangles mirrored, unit diagonals written out.
template<class T, class Int>
int32_t write_out(
    const sparse_csr_data<Int>& a, int32_t operation, const sparse_matrix_descr& d, own_rows<T, Int>& rows) {
  // half means that one triangle counts and the other has to be made from it; with mode
  // sparse_full both are read as stored.
  const bool hermitian = d.type == sparse_hermitian, whole = d.type == sparse_symmetric || hermitian,
             general = d.type == sparse_general, half = whole && d.mode != sparse_full,
             unit = !general && d.diag != sparse_non_unit, mirrored = half && d.type == sparse_symmetric;
  // Transposing a symmetric matrix changes nothing, nor does the conjugate transpose of a
  // Hermitian one. What remains for a matrix given by half needs no turning either: the transpose
  // of a Hermitian matrix is its conjugate, so only the values change.
  const bool changed = operation != sparse_plain &&
                       !(whole && operation == (hermitian ? sparse_conjugated : sparse_transposed)),
             turned = changed && !half, conjugated = changed && (half || operation == sparse_conjugated);
  const auto visit = [&](const auto& use) {
    const auto put = [&](int64_t r, int64_t c, const T& v) {
      const T value = conjugated ? conj(v) : v;
      turned ? use(c, r, [=](T* to) { *to = value; }) : use(r, c, [=](T* to) { *to = value; });
    };
    rows_of<T>(a).each(a.rows, [&](int64_t r, int64_t c, const T* v) {
      // A stored diagonal is dropped where ones replace it, and so are entries on the wrong side
      // where one triangle counts: with sparse_lower, an entry in row 2, column 5 goes.
      if (!general && (r == c ? unit : (half || !whole) && (d.mode == sparse_lower ? c > r : c < r))) return;
      put(r, c, *v);
      // The partner goes through put as well, so a conjugation by the operation comes on top of
      // the Hermitian one. Diagonal entries have no partner and would otherwise be counted twice.
      if (half && r != c) put(c, r, mirrored ? *v : conj(*v));
    });
    if (unit)
      for (int64_t r = 0; r < a.rows; ++r) put(r, r, T{1});
  };
  return rows.form(turned ? a.cols : a.rows, 0, 1, true, visit);
}
// The function returned keeps a reference, so rows must outlive it.
template<class T, class Int> auto entries_of(const own_rows<T, Int>& rows) {
  return [&rows](int64_t r, const auto& use) {
    for (int64_t p = rows.starts[r]; p < rows.starts[r + 1]; ++p) use(rows.columns[p], rows.values[p]);
  };
}

// Whether slices of these rows are worth their padding. General products as they stand break even where it doubles the
// number of entries, all others where it makes four of one.
template<class T, class Int> bool fills_slices(const own_rows<T, Int>& rows, int64_t n, const sparse_hint<Int>& hint) {
  int64_t places = 0;
  for (int64_t r = 0; r < n; r += height) {
    int64_t longest = 0;
    const int64_t end = std::min(n, r + height);
    for (int64_t i = r; i < end; ++i) longest = std::max<int64_t>(longest, rows.starts[i + 1] - rows.starts[i]);
    places += longest * (end - r);
  }
  const bool as_it_stands = hint.descr.type == sparse_general && hint.operation == sparse_plain;
  // Rows of 3, 1, 1, 1, 1, 1, 1 and 1 entries make 10 entries in 24 places: too many for a general
  // product as it stands, where 20 is the limit, but accepted for the others, where it is 40.
  return places <= (as_it_stands ? 2 : 4) * int64_t(rows.starts[n]);
}

// Products: arrays are places, columns and values (sparse_slices.h).
template<class T, class Int>
int32_t slice_for_products(
    const sparse_csr_data<Int>& a, const sparse_hint<Int>& hint, sparse_opt_slot0_data<Int>& to) {
  own_rows<T, Int> rows;
  if (const int32_t status = write_out(a, hint.operation, hint.descr, rows)) return status;
  const int64_t n = hint.operation == sparse_plain ? a.rows : a.cols;
  if (!fills_slices(rows, n, hint)) return sparse_ok;
  own_slices<T, Int> slices;
  if (const int32_t status = slices.form(n, height, false, entries_of(rows))) return status;
  // The kernels want starts as positions of entries: with height 8, a start of 3 becomes 24. The
  // bound is inclusive because the end of the last slice needs scaling too.
  for (int64_t s = 0; s <= (n + height - 1) / height; ++s) slices.starts[s] *= height;
  to = {{slices.starts.release(), slices.columns.release(), slices.values.release()}, {Int(height), Int(n)}};
  return sparse_ok;
}

// Triangular solves: arrays are the starts of slices and of the rows' own lists, columns and values of slices, and
// those of the lists; reciprocals of the diagonal follow the latter.
template<class T, class Int>
int32_t slice_for_solves(const sparse_csr_data<Int>& a, const sparse_hint<Int>& hint, sparse_opt_slot8_data<Int>& to) {
  if (hint.descr.type != sparse_triangular && hint.descr.type != sparse_block_triangular) return sparse_ok;
  own_rows<T, Int> rows;
  if (const int32_t status = write_out(a, hint.operation, hint.descr, rows)) return status;
  const int64_t n = a.rows, slices = (n + height - 1) / height;
  // Transposing swaps the triangles: for an upper one that is transposed both comparisons are
  // false, hence equal, and op(A) is lower.
  const bool lower = (hint.descr.mode == sparse_lower) == (hint.operation == sparse_plain);
  own_solve<T, Int> solve;
  if (const int32_t status = solve.form(n, height, lower, entries_of(rows))) return status;
  const int64_t inner = solve.inner_starts[n];
  // Two tables share this array, the starts of slices before those of the rows' lists: 20 rows
  // make 3 slices and need 4 + 21 places.
  auto starts = take_scratch<Int>(slices + 1 + n + 1);
  auto values = take_scratch<T>(inner + n);
  if (!starts || !values) return sparse_no_memory;
  std::copy_n(solve.inner_starts.get(), n + 1, std::copy_n(solve.outer.starts.get(), slices + 1, starts.get()));
  T* const reciprocals = std::copy_n(solve.inner_values.get(), inner, values.get());
  for (int64_t r = 0; r < n; ++r) {
    // Zero stands for a diagonal that the row lacks, and is then the divisor below.
    T diagonal{};
    entries_of(rows)(r, [&](int64_t c, const T& v) { diagonal = c == r ? v : diagonal; });
    reciprocals[r] = quotient(T{1}, diagonal);
  }
  // inner is handed on because it tells where the reciprocals begin in the last array.
  to = {{starts.release(), solve.outer.columns.release(), solve.outer.values.release(), solve.inner_columns.release(),
            values.release()},
      {Int(height), Int(n), Int(lower), Int(inner)}};
  return sparse_ok;
}

// Symmetric Gauss-Seidel: both sides of the diagonal in slices, the rows in one block a thread. Orders 8 and 64 have a
// dense copy too, which kernels read by rows and by columns.
template<class T, class Int>
int32_t slice_for_gauss_seidel(sparse_csr_data<Int>& a, const sparse_hint<Int>& hint, sparse_opt_slot2_data<Int>& to) {
  const int64_t n = a.rows;
  if (n != a.cols) return sparse_ok;
  own_rows<T, Int> rows;
  if (const int32_t status = write_out(a, hint.operation, hint.descr, rows)) return status;
  const auto entries = entries_of(rows);
  if (!a.index_data && (a.index_data = sparse::take_record<sparse_index_data<Int>>())) a.index_data->owns_arrays = 1;
  if (!a.index_data) return sparse_no_memory;
  // Both arrays exist before the old ones are released, so a lack of memory here leaves the former
  // diagonal whole. The new ones stay in index_data even if a later step fails.
  auto values = take_scratch<T>(n), reciprocals = take_scratch<T>(n);
  if (!values || !reciprocals) return sparse_no_memory;
  for (int64_t r = 0; r < n; ++r) {
    values[r] = {};
    entries(r, [&](int64_t c, const T& v) { values[r] = c == r ? v : values[r]; });
    reciprocals[r] = quotient(T{1}, values[r]);
  }
  void** const diagonal = a.index_data->arrays;
  sparse::release_array(diagonal[0]), sparse::release_array(diagonal[1]);
  diagonal[0] = values.release(), diagonal[1] = reciprocals.release();

  // false and true index the lower and the upper side. Both comparisons are strict, so the
  // diagonal is in neither; it went into index_data above.
  own_slices<T, Int> sides[2];
  for (const bool upper : {false, true})
    if (const int32_t status = sides[upper].form(n, height, false, [&](int64_t r, const auto& use) {
          entries(r, [&](int64_t c, const T& v) {
            if (upper ? c > r : c < r) use(c, v);
          });
        }))
      return status;
  const bool symmetric = hint.descr.type == sparse_symmetric;
  scratch_array<T> dense;
  if (n == 8 || (n == 64 && symmetric)) {
    if (!(dense = take_scratch<T>(n * n))) return sparse_no_memory;
    std::fill_n(dense.get(), n * n, T{});
    // Adding lets repeated entries sum up. An entry in row 5, column 3 of order 8 goes to 3 * 8 +
    // 5 = 29.
    for (int64_t r = 0; r < n; ++r) entries(r, [&](int64_t c, const T& v) { dense[c * n + r] = dense[c * n + r] + v; });
  }
  const int32_t threads = thread_count();
  // Four tables lie in one array, two of threads + 1 places and two of threads: 4 threads need 5 +
  // 5 + 4 + 4 = 18.
  auto schedule = take_scratch<Int>(4 * int64_t(threads) + 2);
  if (!schedule) return sparse_no_memory;
  to.slice_height = Int(height), to.dense_order = Int(dense ? n : 0);
  to.block_start = schedule.get(), to.thread_block_start = to.block_start + threads + 1;
  to.block_order = to.thread_block_start + threads + 1, to.thread_slice_start = to.block_order + threads;
  // Each thread has one block, which bears its own number. Cutting in steps of height keeps a
  // slice from being split between threads.
  for (int32_t t = 0; t <= threads; ++t) {
    to.block_start[t] = Int(share_begin(n, height, t, threads)), to.thread_block_start[t] = t;
    if (t < threads) to.block_order[t] = t, to.thread_slice_start[t] = Int(to.block_start[t] / height);
  }
  // array0[0] takes over the whole array; the four pointers set above look into it and must not be
  // released by themselves.
  to.array0[0] = schedule.release(), to.dense_values = dense.release();
  sides[0].move_to(to.lower), sides[1].move_to(to.upper);
  return sparse_ok;
}

// LU smoother: arrays are the compact form that its kernel reads, counts of near and far entries, offsets, values and
// the diagonal. Rows that the form can't hold leave the matrix as it is.
template<class T, class Int>
int32_t compact_rows(const sparse_csr_data<Int>& a, const sparse_hint<Int>&, sparse_opt_slot8_data<Int>& to) {
  const int64_t n = a.rows;
  if (n != a.cols) return sparse_ok;
  // Casting to 16 bits leaves a distance as it was only from -32768 to 32767.
  const auto is_near = [](int64_t r, int64_t c) { return c - r == int16_t(c - r); };
  auto near_count = take_scratch<uint8_t>(n), far_count = take_scratch<uint8_t>(n);
  auto offsets = take_scratch<int16_t>(a.nnz);
  auto values = take_scratch<T>(a.nnz), diagonal = take_scratch<T>(n);
  if (!near_count || !far_count || !offsets || !values || !diagonal) return sparse_no_memory;
  const auto lines = rows_of<T>(a);
  int64_t place = 0;
  for (int64_t r = 0; r < n; ++r) {
    const int64_t from = lines.begin(r), end = std::max<int64_t>(lines.end(r), from);
    int64_t counts[2] = {}, diagonals = 0;
    for (const bool near : {true, false})
      for (int64_t p = from; p < end; ++p) {
        const int64_t c = lines.column(p);
        // The diagonal comes by in both passes but counts only in the near one, and takes no place
        // among the offsets.
        if (c == r) diagonals += near, diagonal[r] = lines.values[p];
        else if (is_near(r, c) == near) {
          // Far columns count back from the end of the matrix. With n = 100000, column 90000 in
          // row 0 is far and gets -10000; column 50000 would get -50000, which doesn't fit, so the
          // form is given up.
          const int64_t offset = near ? c - r : c - n;
          if (offset != int16_t(offset) || place == a.nnz) return sparse_ok;
          ++counts[near], offsets[place] = int16_t(offset), values[place++] = lines.values[p];
        }
      }
    // A row needs exactly one diagonal entry, and the limit of 255 holds for near and far entries
    // together.
    if (diagonals != 1 || counts[0] + counts[1] > 255) return sparse_ok;
    near_count[r] = uint8_t(counts[true]), far_count[r] = uint8_t(counts[false]);
  }
  to = {{near_count.release(), far_count.release(), offsets.release(), values.release(), diagonal.release()}, {Int(n)}};
  return sparse_ok;
}

// build(T{}, record) fills the record of a slot, or leaves it empty.
template<class Int, class Record, class Build>
int32_t fill_slot(sparse_matrix_handle<Int>* matrix, sparse_hint<Int>* hint, Record* sparse_optimized_data<Int>::* slot,
    const Build& build) {
  if (!matrix || !matrix->data || matrix->format != sparse_csr || !matrix->lines()->values) return sparse_internal;
  auto& a = *matrix->lines();
  const int32_t type = hint->descr.type;
  // The slots are part of opt_data, which isn't made here: without it nothing is built.
  if (!a.opt_data || type == sparse_diagonal || type == sparse_block_diagonal) return sparse_ok;
  if (type != sparse_general && a.rows != a.cols) return sparse_ok;
  Record*& place = a.opt_data->*slot;
  if (!make_room(*matrix, place)) return sparse_ok;
  if (!(place = sparse::take_record<Record>())) return sparse_no_memory;
  const int32_t status =
      sparse::with_value_type(matrix->value_type, [&](auto value) { return build(value, a, *hint, *place); });
  // Builders fill the record at their very end, so one array tells whether they got there: the
  // starts of the lower side for Gauss-Seidel, arrays[0] for the others.
  const bool empty = [&] {
    if constexpr (requires { place->lower; }) return !place->lower.starts;
    else return !place->arrays[0];
  }();
  // hint doesn't point to the record yet, so make_room can take it back, after a failure as after
  // a deliberate skip. An error still reaches the caller through status.
  if (empty) make_room(*matrix, place);
  else hint->result = place;
  return status;
}

}  // namespace
}  // namespace core

#define OPTIMIZER(operation, w, Int, slot, build)                                                 \
  int32_t qor_sparse_optimize_csr_##operation##_##w(                                              \
      sparse_matrix_handle<Int>* matrix, sparse_hint<Int>* hint, sparse_optimize_context<Int>*) { \
    return core::fill_slot(matrix, hint, &sparse_optimized_data<Int>::slot,                       \
        [](auto value, auto&... given) { return core::build<decltype(value), Int>(given...); });  \
  }
#define OPTIMIZERS(w, Int)                                                            \
  OPTIMIZER(mv, w, Int, slot0, slice_for_products)                                    \
  OPTIMIZER(dotmv, w, Int, slot1, slice_for_products)                                 \
  OPTIMIZER(symgs, w, Int, slot2, slice_for_gauss_seidel)                             \
  OPTIMIZER(trsv, w, Int, slot8, slice_for_solves)                                    \
  OPTIMIZER(lu_smoother, w, Int, slot9, compact_rows)                                 \
  int32_t qor_sparse_optimize_csr_mm_##w(                                             \
      sparse_matrix_handle<Int>*, sparse_hint<Int>*, sparse_optimize_context<Int>*) { \
    return sparse_ok; /* its kernels read the rows as they are */                     \
  }
QOR_FOR_INDEX_WIDTHS(OPTIMIZERS)

}  // namespace qor
