/*
 * Splits a length into two factors near its root and computes the long transform as many short
 * ones over a matrix. init_data_1d_via_2d hangs a plan on the node, with the two inner
 * descriptors, the table of roots and perhaps a buffer, and must succeed before a kernel runs. A
 * whole transform goes from four_step to through, which takes all columns into a matrix and then
 * all rows out of it. The exported pieces do the same two steps for a share of the columns or
 * rows, so all columns must be done before the first row. Computations change nothing in the plan
 * but buffer_in_use, under its lock.
 */
#include "four_step.h"

#include <algorithm>
#include <cmath>

#include "inner.h"
#include "lines.h"
#include "node_setup.h"
#include "qor_dft_compute.h"
#include "trans/transpose.h"

namespace qor::dft {

using namespace trans;
namespace {

// The smaller of two factors near the root of n; 1 when n is prime, or no vector can be so long.
int64_t smaller_factor(int64_t n) {
  // Up to 2^44 the 44 places for primes below suffice, since no prime is less than 2. A result of
  // 1 makes init_data_1d_via_2d refuse the length.
  if (n < 1 || n > int64_t(1) << 44) return 1;
  // Half the exponent, rounded down: 2^20 gives 1024, and so does 2^21, beside 2048. Lengths 1 and
  // 2 give 1 and are not split.
  if (std::has_single_bit(uint64_t(n))) return int64_t(1) << (std::bit_width(uint64_t(n)) - 1) / 2;
  int64_t root = int64_t(std::sqrt(double(n)));
  while (root * root < n) ++root;
  int64_t primes[44], rest = n;
  int count = 0;
  for (int64_t p = 2; p * p <= rest; p += p > 2 ? 2 : 1)
    for (; rest % p == 0; rest /= p) primes[count++] = p;
  if (rest > 1) primes[count++] = rest;
  // For 1000 the root is 32 and the primes are 5, 5, 5, 2, 2, 2: a takes 5, b takes 5, a grows to
  // 25, and b takes the twos up to 40, so 25 is returned. For a prime n the only factor exceeds
  // the root and goes to b, which leaves a = 1.
  int64_t a = 1, b = 1;  // the largest primes first, each to the smaller product while it fits
  while (count-- > 0) (b >= a && a * primes[count] <= root ? a : b) *= primes[count];
  return std::min(a, b);
}

// T[m] = exp(-i pi m^2 / 2N), m = 0 .. N1+N2-1: the root of unity for column c and row i is T[c+i] conj(T[|c-i|]), so
// that few entries stand in for N. The first cache line holds those that follow T[0], mirrored.
template<class T> inline constexpr int64_t mirrored = 64 / sizeof(T);
template<class T> T* new_twiddles(int64_t n1, int64_t n2) {
  const int64_t n = n1 * n2, size = n1 + n2;
  T* const table = static_cast<T*>(dft_memory.malloc((mirrored<T> + size) * sizeof(T), 64, nullptr));
  for (int64_t k = 0; table && k < size; ++k) {
    double sine, cosine;
    // The exponent repeats when k^2 grows by 4n, so k^2 is reduced as an integer, before rounding
    // to double could cost digits of the angle. The argument stays above -2 and at most 0.
    qor_serv_libm_sincospi(-double(k * k % (4 * n)) / (2.0 * double(n)), &sine, &cosine);
    T* const zero = table + mirrored<T>;
    zero[k] = {real_of<T>(cosine), real_of<T>(sine)};
    if (k <= mirrored<T>) zero[-k] = zero[k];
  }
  // This is the start of the block, as free needs it; readers add `mirrored` to reach T[0]. Null
  // means that there was no memory.
  return table;
}

// Elements of neighbouring rows times the roots of unity for their column and row.
template<class T, direction Way> struct turned {
  using V = register_of<T>;
  const T* roots;

  explicit turned(const dft_four_step_plan* plan) : roots(static_cast<const T*>(plan->twiddles) + mirrored<T>) {}
  V operator()(V x, int64_t column, int64_t row) const {
    // (c+i)^2 - (c-i)^2 = 4ci, so the product of the two entries is exp(-2 pi i ci/N). Backwards
    // the other entry is conjugated, which gives the conjugate root from the same table.
    const V sum = load<V>(roots + column + row), difference = at_distance(row - column);
    return Way == forward ? multiply<T>(conj_parts(difference), multiply<T>(sum, x))
                          : multiply<T>(conj_parts(sum), multiply<T>(difference, x));
  }

private:
  V at_distance(int64_t d) const {
    // With two lanes the second belongs to the next row, at distance d + 1. Each needs its own
    // absolute value: d = -1 asks for T[1] and T[0], which no single load gives in that order. One
    // single-precision complex value is as long as a double and is loaded as one.
    if constexpr (lanes_per_register<T> == 1) return load<V>(roots + std::abs(d));
    else return (V)f64x2{load<double>(roots + std::abs(d)), load<double>(roots + std::abs(d + 1))};
  }
};

// The first two steps for columns first, first+1, ... With `to_the_end` a kernel's failure stops nothing.
template<class T, direction Way>
int32_t transform_columns(const lines<T>& in, const lines<T>& out, int64_t count, const dft_four_step_plan* plan,
    int64_t first, bool to_the_end, dft_node_kernel kernel, void* rows, void* work) {
  const turned<T, Way> turn(plan);
  int64_t c = first;
  int32_t failures = dft_ok;
  const int32_t status = run_lines(in, out, count, rows, [&](void* row, void* target) {
    void* const result = in.lie() ? target : row;  // a column that needs no gathering is the caller's
    // Status bits are collected over the columns. When the work goes on to the end, a failed
    // column is still multiplied and stored, and the run reports the failure only when all are
    // done.
    failures |= kernel(row, result, plan->inner1, work);
    if (failures && !to_the_end) return failures;
    const T* const from = static_cast<const T*>(result);
    T* const to = static_cast<T*>(target);
    constexpr int W = lanes_per_register<T>;
    int64_t i = 0;
#pragma GCC unroll 2
    for (; i + W <= in.length; i += W) store(to + i, turn(load<register_of<T>>(from + i), c, i));
    for (; i < in.length; ++i) store_one(to + i, turn(load_one(from + i), c, i));
    // run_lines takes the vectors in order, so a plain count keeps c equal to the column whose
    // roots are applied.
    ++c;
    return int32_t(dft_ok);
  });
  return status | failures;
}

template<class T, class... Moving>
int32_t transform_rows(const lines<T>& in, const lines<T>& out, int64_t count, real_of<T> scale, dft_node_kernel kernel,
    dft_descriptor* inner, void* rows, void* work, const Moving&... moving) {
  return run_lines(
      in, out, count, rows,
      [&](void* from, void* to) {
        const int32_t status = kernel(from, to, inner, work);
        // The scale acts on the row before it is scattered, over twice as many reals as there are
        // complex elements.
        if (!status && scale != 1) dft_scale(2 * in.length, scale, static_cast<real_of<T>*>(to), 1);
        return status;
      },
      moving...);
}

void release_plan(dft_descriptor* node) {
  const auto plan = static_cast<dft_four_step_plan*>(node->four_step_plan);
  if (!plan) return;
  // Equal factors share one descriptor, which must be released only once. Fields that a failed
  // setup never reached are still null from calloc and are skipped, so a half-built plan may come
  // here too.
  if (plan->inner2 != plan->inner1) release_inner(plan->inner2);
  release_inner(plan->inner1);
  for (void* block : {plan->twiddles, plan->buffer, static_cast<void*>(plan)})
    if (block) dft_memory.free(block);
  node->four_step_plan = nullptr;
}

// The plan's own buffer goes to one computation at a time; others allocate.
class work_matrix {
public:
  work_matrix(dft_four_step_plan* of, int64_t bytes) : plan(of) {
    qor_serv_lock(&plan->buffer_lock);
    const bool free = !plan->buffer_in_use && plan->buffer;
    if (free) plan->buffer_in_use = 1;
    qor_serv_unlock(&plan->buffer_lock);
    // The allocation happens outside the lock, so others need not wait for it. `data` is null when
    // it fails, and the caller must check that.
    data = free ? plan->buffer : dft_memory.allocate(bytes, 64, nullptr);
  }
  ~work_matrix() {
    if (!data) return;
    // The address tells whose memory it is: the plan's buffer is only marked free again, for the
    // next computation.
    if (data == plan->buffer) {
      qor_serv_lock(&plan->buffer_lock);
      plan->buffer_in_use = 0;
      qor_serv_unlock(&plan->buffer_lock);
    } else dft_memory.deallocate(data);
  }
  void* data;

private:
  dft_four_step_plan* plan;
};

// Columns become rows of `between`, whose columns are the rows of the matrix. These meet the roots of unity as they are
// gathered, which costs less than a pass of its own.
template<class T, direction Way> int32_t through(const lines<T>& columns, T* between, T* out, dft_descriptor* node) {
  using R = real_of<T>;
  const auto plan = static_cast<dft_four_step_plan*>(node->four_step_plan);
  const int64_t n1 = plan->len1, n2 = plan->len2;
  constexpr int64_t at_once =
      2 * bytes_together;  // memory likes longer pieces better than the second cache likes fewer rows
  // Column c becomes the n1 elements from between + c * n1, so element c of matrix row i stands at
  // i + c * n1. Results go to the same places in `out`, which puts them in natural order: with n1
  // = 2 and n2 = 3, row 1 fills out[1], out[3] and out[5].
  const lines<T> to{between, n1, 1, n1}, matrix_rows{between, n2, n1, 1}, results{out, n2, n1, 1};
  // The two steps run one after the other and share both areas, so each area has the size of the
  // larger need. at_once must be the same here and in the runs below, or the rows would outgrow
  // their memory.
  const work_area rows(std::max(rows_bytes(columns, to, n2, at_once), rows_bytes(matrix_rows, results, n1, at_once))),
      work(std::max(plan->inner1->workspace_bytes, plan->inner2->workspace_bytes));
  if (rows.missing || work.missing) return dft_no_memory;
  const dft_node_kernel kernel1 = slots<R>::complex_kernel(plan->inner1, Way),
                        kernel2 = slots<R>::complex_kernel(plan->inner2, Way);
  const int32_t status = run_lines(
      columns, to, n2, rows.get(),
      [&](void* row, void* result) { return kernel1(row, result, plan->inner1, work.get()); }, at_once);
  // run_lines applies the roots only to what it gathers. The matrix rows have stride n1, which is
  // at least 2 because the setup refuses 1, so no row misses them. The scale is applied in this
  // step alone, as the inner transforms are made with scale 1.
  return status ? status
                : transform_rows<T>(matrix_rows, results, n1, slots<R>::scale(node, Way), kernel2, plan->inner2,
                      rows.get(), work.get(), at_once, turned<T, Way>(plan));
}

template<class T, direction Way> int32_t four_step(void* in_array, void* out_array, dft_descriptor* node) {
  const auto plan = static_cast<dft_four_step_plan*>(node->four_step_plan);
  T *const in = static_cast<T*>(in_array), *const out = static_cast<T*>(out_array);
  const int64_t n1 = plan->len1, n2 = plan->len2;
  // With two arrays, `out` itself holds the matrix between the steps and `in` is only read. The
  // second step may then read and write `out`, since each block of rows is gathered before its
  // results return to the same places.
  if (in != out) return through<T, Way>({in, n1, n2, 1}, out, out, node);
  if (plan->workspace_mode) {
    transpose_in_place(n1, n2, unchanged<T>{}, in, n2, n1);  // needs no memory, but is several times as quick with some
    return through<T, Way>({in, n1, 1, n1}, in, in, node);
  }
  // All columns are in the matrix before the first result is written over the input. The size must
  // match that of the plan's buffer, which may be handed out instead.
  const work_matrix matrix(plan, n1 * plan->ld2 * int64_t(sizeof(T)));
  return matrix.data ? through<T, Way>({in, n1, n2, 1}, static_cast<T*>(matrix.data), out, node)
                     : int32_t(dft_no_memory);
}

template<class T>
int32_t columns_piece(const dft_descriptor* node, int64_t n1, int64_t in_stride, T* in, T* out, dft_node_kernel kernel,
    int64_t count, void* work, const dft_four_step_plan* plan, int64_t first, int64_t way) {
  // `in` and `out` must already point at the caller's first column, because `first` only selects
  // the roots. With the buffer, element i of column j goes to out[j + i * ld2]; out of place the
  // columns become contiguous in `out`; otherwise they already lie so in `in` and stay there, and
  // `out` is not touched.
  const lines<T> strided{in, n1, in_stride, 1}, gathered{in, n1, 1, n1};
  const bool buffered = plan->workspace_mode == 0,
             out_of_place = plan->workspace_mode == 1 && node->placement != dft_in_place;
  const lines<T> from = buffered || out_of_place ? strided : gathered, to = buffered ? lines<T>{out, n1, plan->ld2, 1}
                                                                            : out_of_place ? lines<T>{out, n1, 1, n1}
                                                                                           : gathered;
  const work_area rows(rows_bytes(from, to, count));
  if (rows.missing) return dft_no_memory;
  const auto transform = way == 1 ? transform_columns<T, forward> : transform_columns<T, backward>;
  return transform(from, to, count, plan, first, buffered, kernel, rows.get(), work);
}

template<class T>
int32_t rows_piece(T* data, int64_t stride, int64_t length, dft_node_kernel kernel, int64_t count, void* inner,
    void* work, real_of<T> scale) {
  // The rows are neighbours and go back where they came from. They have met their roots in
  // columns_piece, so none are applied here.
  const lines<T> strided{data, length, stride, 1};
  const work_area rows(rows_bytes(strided, strided, count));
  return rows.missing ? int32_t(dft_no_memory)
                      : transform_rows(strided, strided, count, scale, kernel, static_cast<dft_descriptor*>(inner),
                            rows.get(), work);
}

}  // namespace

template<class T> int32_t init_data_1d_via_2d(dft_descriptor* node, dft_descriptor*) {
  const int64_t n1 = smaller_factor(node->length), n2 = node->length / n1;
  if (n1 == 1) return dft_no_split;
  const auto plan = static_cast<dft_four_step_plan*>(dft_memory.calloc(1, sizeof(dft_four_step_plan), 64, nullptr));
  if (!plan) return dft_no_memory;
  // The plan is attached before anything else can fail, so that release_plan finds whatever has
  // been made by then.
  node->four_step_plan = plan;
  node->four_step_release = release_plan;
  plan->len1 = n1, plan->len2 = n2;
  // The pitch is an odd number of cache lines: 1024 elements of 16 bytes fill 256 lines, which
  // become 257, so ld2 is 1028.
  plan->ld1 = row_pitch(n1 * int64_t(sizeof(T))) / int64_t(sizeof(T)),
  plan->ld2 = row_pitch(n2 * int64_t(sizeof(T))) / int64_t(sizeof(T));
  plan->workspace_mode = node->workspace == dft_avoid;
  const auto commit = [](dft_descriptor** inner, int64_t length) {
    return make_inner<real_of<T>>(inner, {.length = length, .placement = dft_in_place, .flags = inside_four_step});
  };
  int32_t status = commit(&plan->inner1, n1);  // first, since not all lengths are served
  if (!status && n1 == n2) plan->inner2 = plan->inner1;
  else if (!status) status = commit(&plan->inner2, n2);
  if (!status && !(plan->twiddles = new_twiddles<T>(n1, n2))) status = dft_no_memory;
  if (!status && !plan->workspace_mode)  // without it each computation in place allocates
    plan->buffer = dft_memory.malloc(n1 * plan->ld2 * sizeof(T), 4096, nullptr);
  if (status) {
    // This also clears four_step_plan; with the release function gone too, the node keeps no trace
    // of the attempt.
    release_plan(node);
    node->four_step_release = nullptr;
  }
  return status;
}

// The direction is fixed at compile time, and the caller's work area is ignored, since through
// makes its own.
template<class T> int32_t four_step_fwd(void* in, void* out, dft_descriptor* node, void*) {
  return four_step<T, forward>(in, out, node);
}
template<class T> int32_t four_step_bwd(void* in, void* out, dft_descriptor* node, void*) {
  return four_step<T, backward>(in, out, node);
}

}  // namespace qor::dft

namespace qor {
using namespace dft;

// The header only declares the templates, so both precisions must be instantiated here. In the
// column piece, direction 1 means forwards and any other value backwards.
#define EXPORTS(p, T, R)                                                                                               \
  template int32_t init_data_1d_via_2d<T>(dft_descriptor*, dft_descriptor*);                                           \
  template int32_t four_step_fwd<T>(void*, void*, dft_descriptor*, void*);                                             \
  template int32_t four_step_bwd<T>(void*, void*, dft_descriptor*, void*);                                             \
  int32_t qor_dft_ry4_x##p##_init_data_1d_via_2d(dft_descriptor* node, dft_descriptor* root) {                         \
    return init_data_1d_via_2d<T>(node, root);                                                                         \
  }                                                                                                                    \
  int32_t qor_dft_ry4_x##p##_4step_1_2(dft_descriptor* node, int64_t n1, int64_t in_stride, void* in, void* out,       \
      dft_node_kernel kernel, int64_t count, void* work, dft_four_step_plan* plan, int64_t first, int64_t direction) { \
    return columns_piece(                                                                                              \
        node, n1, in_stride, static_cast<T*>(in), static_cast<T*>(out), kernel, count, work, plan, first, direction);  \
  }                                                                                                                    \
  int32_t qor_dft_ry4_x##p##_4step_3(void* data, int64_t stride, int64_t length, int64_t, dft_node_kernel kernel,      \
      int64_t count, void* inner, void* work, R scale) {                                                               \
    return rows_piece(static_cast<T*>(data), stride, length, kernel, count, inner, work, scale);                       \
  }
// clang-format off
EXPORTS(z, cdouble, double) EXPORTS(c, cfloat, float)

}  // namespace qor
