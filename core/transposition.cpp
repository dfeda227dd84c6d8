// Drivers of the transposition routines: lines or matrices are shared among threads, each of which calls the
// kernels with its own.
#include <algorithm>
#include <utility>

#include "kernels.h"
#include "numeric/caches.h"
#include "numeric/options.h"
#include "qor_trans.h"
#include "threads.h"

namespace qor {
namespace {

using namespace core;

// A sleeping thread is worth waking for some 2 MB.
int32_t parts_for(uint64_t bytes) {
  // Work smaller than one border gives a quotient of 0 and so a single part, which run_parts runs
  // on the calling thread without waking helpers.
  return int32_t(std::min<uint64_t>(thread_count(), 1 + bytes / border(2 << 20, 4 << 10)));
}

// A transposition is cut along its longer dimension, between cache lines of the result; a copy between lines, since
// kernels may treat whole lines and pieces of them differently.
template<class T, class Kernel> void share_copy(const Kernel& kernel, QOR_TRANS_STEPS(T)) {
  // Letters other than T and C count as a copy here, and orderings other than R as columns.
  const bool transposed = same_letter(trans, 'T') || same_letter(trans, 'C'), by_rows = same_letter(ordering, 'R');
  // Column ordering, 1000 rows by 10 columns, transposed: cut_lines is false and cut_rows true, so
  // the 1000 rows are divided and each part takes a piece of every line of a.
  const bool cut_lines = !transposed || (rows >= cols) == by_rows, cut_rows = cut_lines == by_rows;
  // A transposition turns lines of a into positions within lines of b, so a step of lda in a goes
  // with stepb in b, and stepa with ldb.
  const uint64_t distance_a = cut_lines ? lda : stepa, distance_b = cut_lines != transposed ? ldb : stepb;
  // Steps of 128 bytes keep two threads from writing to one cache line. For 100 doubles in 3 parts
  // the step is 16, and the parts begin at 0, 48 and 80.
  const uint64_t length = cut_rows ? rows : cols, step = transposed ? 128 / sizeof(T) : 1;
  run_parts(parts_for(rows * cols * sizeof(T)), [&](int32_t part, int32_t parts) {
    // With more parts than steps the last shares are empty, and the kernel is called with a count
    // of 0.
    const uint64_t begin = share_begin(length, step, part, parts),
                   count = share_begin(length, step, part + 1, parts) - begin;
    kernel(ordering, trans, cut_rows ? count : rows, cut_rows ? cols : count, alpha, a + begin * distance_a, lda, stepa,
        b + begin * distance_b, ldb, stepb);
  });
}

// Few matrices: one after the other, each with all threads. Many: each thread takes its share.
template<class Each> void share_batch(uint64_t batch_size, uint64_t bytes, const Each& each) {
  const int32_t parts = parts_for(batch_size * bytes);
  // A single part does not occupy the crew, so a kernel called from it can still get the helpers;
  // from within several parts its own parts would run in turn.
  run_parts(batch_size < uint64_t(parts) ? 1 : parts, [&](int32_t part, int32_t parts) {
    for (uint64_t k = share_begin(batch_size, 1, part, parts); k < share_begin(batch_size, 1, part + 1, parts); ++k)
      each(k);
  });
}

// The parts leave the last n % (64 / sizeof(T)) rows and columns to the loop below, which starts
// when all parts have ended. For doubles and n = 20 it swaps rows 16 to 19 with their columns; a
// body that had already moved these would see them moved back.
template<class T> int32_t transpose_square(uint64_t n, T* ab, uint64_t lda, trans_square_part<T> body) {
  run_parts(parts_for(n * n * sizeof(T)), [&](int32_t part, int32_t parts) { body(n, ab, lda, part, parts); });
  for (uint64_t i = n - n % (64 / sizeof(T)); i < n; ++i)
    for (uint64_t j = 0; j < i; ++j) std::swap(ab[i * lda + j], ab[j * lda + i]);
  return 1;
}

}  // namespace

// Batch kernels are looked up once, before the work is shared, and all parts use that pointer.
// Matrices of a batch may be written at the same time, so the strides must keep results apart.
#define DEFINE(p, T)                                                                                                  \
  void qor_trans_qor_##p##omatcopy2_par(QOR_TRANS_STEPS(T)) {                                                         \
    share_copy<T>(KERNEL(qor_trans_ry4_qor_##p##omatcopy2_seq), ordering, trans, rows, cols, alpha, a, lda, stepa, b, \
        ldb, stepb);                                                                                                  \
  }                                                                                                                   \
  void qor_trans_qor_##p##omatcopy_batch_strided_par(QOR_TRANS_BATCH(T)) {                                            \
    const auto kernel = KERNEL(qor_trans_ry4_qor_##p##omatcopy);                                                      \
    share_batch(batch_size, rows* cols * sizeof(T),                                                                   \
        [&](uint64_t k) { kernel(ordering, trans, rows, cols, alpha, a + k * stridea, lda, b + k * strideb, ldb); }); \
  }                                                                                                                   \
  void qor_trans_qor_##p##imatcopy_batch_strided_par(QOR_TRANS_IN_PLACE_BATCH(T)) {                                   \
    const auto kernel = KERNEL(qor_trans_ry4_qor_##p##imatcopy);                                                      \
    share_batch(batch_size, rows* cols * sizeof(T),                                                                   \
        [&](uint64_t k) { kernel(ordering, trans, rows, cols, alpha, ab + k * stride, lda, ldb); });                  \
  }                                                                                                                   \
  int32_t qor_trans_qor_##p##imatcopy_square_t_par(uint64_t n, T* ab, uint64_t lda, trans_square_part<T> body) {      \
    return transpose_square(n, ab, lda, body);                                                                        \
  }
QOR_FOR_ALL(DEFINE)

}  // namespace qor
