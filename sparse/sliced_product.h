// Matrix times vector on slices. A row adds up its entries, part after part, then its diagonal term; dot products run
// over the finished rows of a slice.
#pragma once
#include "numeric/caches.h"
#include "numeric/in_double.h"
#include "numeric/work_array.h"
#include "row_sum.h"
#include "slices.h"
#include "sparse_matrix.h"

namespace qor::sparse {

// How dot products take the rows of a slice. The last slice of a Gauss-Seidel product, and of ESB with beta = 0, has an
// order of its own.
template<class T>
inline constexpr sum_order slice_dot_order =
    std::is_same_v<T, float>    ? sum_order{4, 2, 8}
    : std::is_same_v<T, double> ? sum_order{2, 2, 8, join::pairs, join::halves, leftover::second_round}
    : std::is_same_v<T, cfloat> ? sum_order{2, 1, 4}
                                : sum_order{};
// Types not named here fall back to slice_dot_order, so a change there reaches them too.
template<class T>
inline constexpr sum_order tail_dot_order =
    std::is_same_v<T, double>   ? sum_order{2, 4, 8}
    : std::is_same_v<T, cfloat> ? sum_order{2, 1, 8, join::pairs, join::halves, leftover::second_round}
                                : slice_dot_order<T>;

// Height: that of all slices, if it is known; 0: `height` is.
template<int Height, class T, class Int>
void multiply_esb(int64_t height, int64_t first_slice, int64_t end_slice, int64_t last_rows, const T* values,
    const Int* columns, const Int* slice_start, const Int* slice_end, const T* x, T* y, T* dot, const T& alpha,
    const T& beta) {
  // A known height replaces the argument, so the strides and the division in width_of work with a
  // constant.
  if constexpr (Height > 0) height = Height;
  // With beta = 0, y is written without being read first, so old contents such as NaN do not
  // spread into the result.
  const bool clears = is_zero(beta);
  // Column indices count from the start of x, while y, values and slice_start already begin at the
  // first slice. The dot product needs x shifted to the same rows.
  const T* own_x = x + first_slice * height;
  T dot_sum{};
  const factor<T> by_alpha(alpha), by_beta(beta);
  const auto sum_rows = [&](int64_t width, int64_t rows) {
    const auto strip_of = [&]<int N>(int64_t r) {
      using strip = short_line<T, N>;
      typename strip::type sums{};
      add_strip<N>(sums, values + r, columns + r, height, width, x);
      // alpha scales the finished sum of a row, not its single products; moving it into the loop
      // would change the rounding.
      sums = by_alpha * sums;
      if (!clears) sums = by_beta * strip::template load_from<false>(y + r, 1) + sums;
      strip::store_to(y + r, sums);
    };
    // The first branch is compiled for Height = 0 too, though not taken there; max keeps its strip
    // size at 1 or more.
    if (Height > 0 && rows == Height) strip_of.template operator()<std::max(Height, 1)>(0);
    else each_strip(rows, strip_of);
  };
  // y is read back after the slice is stored, so the dot product takes the new y, beta term
  // included. dot_sum goes in as the start and so carries one sum through the slices.
  const auto add_dot = [&]<sum_order O>(std::integral_constant<sum_order, O>, int64_t rows) {
    dot_sum = ordered_sum<O, T>(rows, products<T>{own_x, y}, dot_sum);
  };
  const auto add_dot_across = [&](int64_t rows) {
    constexpr sum_order cleared = std::is_same_v<T, double> ? tail_dot_order<T> : slice_dot_order<T>;
    if (clears) add_dot(std::integral_constant<sum_order, cleared>(), rows);
    else add_dot(std::integral_constant<sum_order, slice_dot_order<T>>(), rows);
  };
  // Entries divided by the height, rounded up: 20 entries at height 8 give (20 + 7) / 8 = 3
  // columns. A slice that ends before it starts counts as empty.
  const auto width_of = [&](int64_t s) {
    return std::max<int64_t>((int64_t(slice_end[s]) - slice_start[s] + height - 1) / height, 0);
  };
  // A nonzero last_rows takes one slice off the full ones: slices 2 to 7 (end excluded) with
  // last_rows = 3 give 4 full slices and one of 3 rows.
  const int64_t full = std::max<int64_t>(end_slice - first_slice - (last_rows != 0), 0);
  // A negative last_rows, or one above the height, leaves the last slice out.
  const bool more = last_rows > 0 && last_rows <= height;
  for (int64_t s = 0; s < full + more; ++s) {
    const int64_t width = width_of(s), rows = s < full ? height : last_rows;
    sum_rows(width, rows);
    if (dot)
      Height > 0 && s < full ? add_dot(std::integral_constant<sum_order, sum_order{}>(), height) : add_dot_across(rows);
    // The step uses the rounded-up width, so slices must follow one another without gaps;
    // slice_start and slice_end give widths, not positions.
    values += width * height, columns += width * height, y += height, own_x += height;
  }
  // Replaces *dot, where multiply_slices_and_dot adds to it.
  if (dot) *dot = dot_sum;
}

// y := the parts times x, or y + them; with `diag`, own_x diag joins last. after(rows, y, own_x) follows each slice.
// y may be x: a slice is stored when all its rows are summed. Without memory that holds for low ones only.
template<class T, class Int, int Parts, class After>
void multiply_slices(const slice_run& run, slice_set<T, Int> (&&parts)[Parts], const T* x, T* y, const T* own_x,
    const T* diag, bool adds, const After& after) {
  constexpr int64_t low = border(512, 16);
  const int64_t height = run.height, full = run.full(), count = full + (run.tail > 0);
  // A null result is no error: the slice then goes through the stack array in pieces of `low`
  // rows.
  const auto room = height > low ? take_scratch<T>(height) : nullptr;
  const int64_t at_once = room ? height : low;
  T few[low], *const total = room ? room.get() : few;
  for (int64_t s = 0; s < count; ++s) {
    const int64_t rows = s < full ? height : run.tail;
    for (int64_t from = 0; from < rows; from += at_once) {
      const int64_t now = std::min(at_once, rows - from);
      // Up to 8 rows form a single strip, whose sums are complete before the store, so they need
      // no buffer even if y is x. No `from` is added to y here, so `low` must not fall below 8.
      T* const to = rows <= 8 ? y : total;
      each_strip(now, [&]<int N>(int64_t r) QOR_INLINE {
        using strip = short_line<T, N>;
        const int64_t first = from + r;
        auto sums = no_sums<N, T>();
        if (adds) sums = strip::template load_from<false>(y + first, 1);
        // A row adds its parts in the order of the array; swapping them changes the rounding.
        for (const auto& part : parts)
          add_strip<N>(sums, part.values + first, part.columns + first, height, part.width(s), x);
        if (diag) {
          const auto a = strip::template load_from<false>(own_x + first, 1),
                     b = strip::template load_from<false>(diag + first, 1);
          sums = sums + a.each([&](int i) { return multiply<T>(a.part[i], b.part[i]); });
        }
        strip::store_to(to + r, sums);
      });
      // Copied after the whole piece is summed, since its later strips may still read x where y
      // lies.
      if (to != y) std::copy_n(total, now, y + from);
    }
    after(rows, y, own_x);
    // A tail slice is stored at full height too, so entries move by width * height while y moves
    // by rows. `starts` stays put, which is why width takes the running s.
    for (auto& part : parts) part.skip(part.width(s) * height);
    y += rows;
    // Without diag, own_x stays where it is and may be null; an `after` that reads own_x needs
    // diag as well.
    if (diag) own_x += rows, diag += rows;
  }
}
template<class T, class Int, int Parts>
void multiply_slices(const slice_run& run, slice_set<T, Int> (&&parts)[Parts], const T* x, T* y,
    const T* own_x = nullptr, const T* diag = nullptr, bool adds = false) {
  multiply_slices(run, std::move(parts), x, y, own_x, diag, adds, [](int64_t, const T*, const T*) {});
}
template<class T, class Int>
void multiply_slices_and_dot(
    const slice_run& run, slice_set<T, Int> (&&parts)[2], const T* x, T* y, const T* own_x, const T* diag, T& dot) {
  // Summed apart over the slices of this call and added to the caller's dot once, at the end; dot
  // must hold a value beforehand.
  T sum{};
  multiply_slices(run, std::move(parts), x, y, own_x, diag, false, [&](int64_t rows, const T* y, const T* own_x) {
    sum = ordered_sum<slice_dot_order<T>, T>(rows, products<T>{own_x, y}, sum);
  });
  dot = sum + dot;
}

// The product with the upper triangle needs no diagonal: index_data may be null there.
template<class T, class Int>
void multiply_gauss_seidel(const sparse_index_data<Int>* index_data, const sparse_opt_slot2_data<Int>& matrix,
    const sparse_matrix_descr& descr, const T* x, T* y, int64_t thread, T* dot) {
  const bool triangular = descr.type == sparse_triangular, lower = descr.mode == sparse_lower,
             upper = triangular && descr.mode == sparse_upper;
  // A triangular matrix with neither fill mode leaves y and *dot as they were.
  if (triangular && !lower && !upper) return;
  const T* const diagonal = upper ? nullptr : static_cast<const T*>(index_data->arrays[0]);
  const int64_t height = matrix.slice_height;
  int64_t slice = 0;
  // starts counts columns, not entries: at height 8, starts[slice] = 5 puts the first entry at 40.
  // The shifted starts let a run count its slices from 0.
  const auto part = [&](const sparse_slices<Int>& all) {
    const int64_t first = int64_t(all.starts[slice]) * height;
    return slice_set<T, Int>{all.starts + slice, all.columns + first, static_cast<const T*>(all.values) + first};
  };
  const Int* const threads = matrix.thread_block_start;
  for (int64_t p = threads[thread]; p < threads[thread + 1]; ++p) {
    // Set at the thread's first block, then advanced by run.count. Slices must therefore be stored
    // in the order of p, not by block number.
    if (p == threads[thread]) slice = matrix.thread_slice_start[thread];
    const int64_t block = matrix.block_order[p], first = matrix.block_start[block];
    const int64_t rows = matrix.block_start[block + 1] - first, tail = rows % height;
    // 20 rows at height 8 give tail 4 and count 3; 16 rows give tail 0 and count 2.
    const slice_run run{height, rows / height + (tail > 0), tail};
    // The upper triangle overwrites y; the lower one adds itself and the diagonal to what y holds,
    // so it has to run second if both are to build one product.
    if (rows > 0 && upper) multiply_slices(run, {part(matrix.upper)}, x, y + first);
    else if (rows > 0 && triangular)
      multiply_slices(run, {part(matrix.lower)}, x, y + first, x + first, diagonal + first, true);
    if (!triangular) {
      // One sum per block, added to *dot when the block is done; the caller sets the starting
      // value.
      T sum{};
      if (rows > 0)
        multiply_slices(run, {part(matrix.upper), part(matrix.lower)}, x, y + first, x + first, diagonal + first, false,
            [&](int64_t rows, const T* y, const T* own_x) {
              const products<T> terms{own_x, y};
              if (!dot) return;
              sum = rows == height ? ordered_sum<slice_dot_order<T>, T>(rows, terms, sum)
                                   : ordered_sum<tail_dot_order<T>, T>(rows, terms, sum);
            });
      if (dot) *dot = sum + *dot;
    }
    slice += run.count;
  }
}

// Single precision sums its rounded products in double.
template<class T> struct dense_products {
  using sum = wide<T>;
  const T *values, *x;
  int64_t step = 1;

  // Measured on x, which is read without gaps whatever the step between values.
  int64_t terms_to_alignment() const { return lead_of(x); }
  sum one(int64_t k) const { return to_double(values[k * step] * x[k]); }
  // One complex number fills the register, so a step other than 1 needs no gathering.
  f64x2 in_register(int64_t k) const requires std::is_same_v<T, cdouble> {
    return multiply<T>(load<f64x2>(values + k * step), load<f64x2>(x + k));
  }
  static T rounded(const sum& v) {
    if constexpr (is_complex<T>) return {real_of<T>(v.re), real_of<T>(v.im)};
    else return T(v);
  }
};
template<class T>
inline constexpr sum_order dense_order =
    std::is_same_v<T, float>    ? sum_order{2, 2, 8, join::pairs, join::halves, leftover::one_by_one, true}
    : std::is_same_v<T, double> ? sum_order{2, 3, 8, join::in_order, join::halves, leftover::one_by_one, true}
                                : sum_order{};

template<class T, class Int>
void multiply_dense_triangle(
    const sparse_opt_slot2_data<Int>& matrix, const sparse_matrix_descr& descr, const T* x, T* y) {
  using terms = dense_products<T>;
  using sum = typename terms::sum;
  const int64_t n = matrix.dense_order;
  const T* const values = static_cast<const T*>(matrix.dense_values);
  if (descr.type != sparse_triangular) return;
  // Row i takes the entries below the diagonal in column i, as mirror images of its own upper
  // ones: for i = 0, values[8], values[16] up to values[56] with x[1] to x[7]. The diagonal is
  // left out, so y[7] becomes 0.
  if (n == 8 && descr.mode == sparse_upper)
    for (int64_t i = 0; i < n; ++i)
      y[i] = terms::rounded(ordered_sum<sum_order{}, sum>(n - 1 - i, terms{values + (i + 1) * n + i, x + i + 1, n}));
  // Row i adds its i + 1 entries up to and including the diagonal to y[i]. The old y[i] joins in
  // the wide type, so single precision rounds once, at the end.
  if (n == 64 && descr.mode == sparse_lower)
    for (int64_t i = 0; i < n; ++i)
      y[i] = terms::rounded(to_double(y[i]) + ordered_sum<dense_order<T>, sum>(i + 1, terms{values + i * n, x}));
}

}  // namespace qor::sparse
