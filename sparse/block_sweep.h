// Sweeps of block smoothers, forward and backward: what a row's blocks make of solved neighbours is corrected by the
// inverse of its diagonal block. All blocks are stored by rows.
#pragma once
#include "block_sums.h"
#include "numeric/sparse_rows.h"
#include "numeric/work_array.h"
#include "qor_gemm_objects.h"
#include "qor_sparse_bsr_solves.h"

namespace qor::sparse {

// use(r, row r of the block times x) for all rows. Fused sweeps have orders of their own in single precision; double
// complex rows that stand alone are summed in turn.
template<bool Fused, bool EachAlone = false, class T, class Use>
inline QOR_INLINE void each_row_times(int64_t n, const T* block, const T* x, const Use& use) {
  constexpr bool single = std::is_same_v<T, float>;
  const auto row = [&]<sum_order O>(std::integral_constant<sum_order, O>, int64_t r) {
    use(r, ordered_sum<O, T>(n, products<T>{x, block + r * n}));
  };
  int64_t r = 0;
  if constexpr (single && Fused) {
    if (n == 4)
      for (const T* a = block; r < n; ++r, a += n) use(r, (a[0] * x[0] + a[1] * x[1]) + (a[2] * x[2] + a[3] * x[3]));
    if (n >= 8) residual_orders<T>::each(n, row), r = n;
  }
  if constexpr (!is_complex<T>) {
    if (n < 8) {                                     // too short for anything but themselves
      const auto rows = [&]<int W>() {
        const T* const entries = block + r * n;
        T sums[W];
        for (int q = 0; q < W; ++q) {
          const T first = entries[q * n] * x[0];
          sums[q] = std::is_same_v<T, double> ? first : 0 + first;  // no zeros with a sign in single precision
        }
        for (int64_t k = 1; k < n; ++k)
          for (int q = 0; q < W; ++q) sums[q] = sums[q] + entries[q * n + k] * x[k];
        for (int q = 0; q < W; ++q) use(r + q, sums[q]);
        r += W;
      };
      if (r + 4 <= n) rows.template operator()<4>();
      if (r + 3 == n) rows.template operator()<3>();
      if (r + 2 == n) rows.template operator()<2>();
      if (r + 1 == n) rows.template operator()<1>();
      return;
    }
  }
  const auto rows = [&]<int W>() {
    T sums[std::max(W, lanes_per_register<T>)];
    if constexpr (!is_complex<T>) {                  // any order
      constexpr int L = lanes_per_register<T>;
      const auto all =
          ordered_sum<sum_order{L, 1, L}, abreast<T, W>>(n, terms_of_rows<T, W, false>{block + r * n, n, x, {}});
      std::copy_n(all.each, W, sums);
    } else {
      const terms_in_registers<T, W, false, false, false> terms{block + r * n, n, x, {}};
      const bool from_first = Fused && n == 4;       // the others begin with 0
      auto all = from_first ? terms.one(0) : decltype(terms.one(0)){};
      for (int64_t k = from_first; k < n; ++k) all = all + terms.one(k);
      all.store_to(sums);
    }
    for (int q = 0; q < W; ++q) use(r + q, sums[q]);
    r += W;
  };
  const int64_t alone = !std::is_same_v<T, cdouble> || n < 4 ? 0 : EachAlone ? n : n % 2;
  while (r + 4 <= n - alone) rows.template operator()<4>();
  while (r + 2 <= n - alone) rows.template operator()<2>();
  while (r < n - alone) rows.template operator()<1>();
  for (; r < n; ++r) row(std::integral_constant<sum_order, sum_order{1, 4, 4, join::in_order}>(), r);
}

// The blocks of a matrix that lie on one side of the diagonal, and left of a limit.
template<class T, class Int> struct blocks_beside {
  static constexpr bool fused = false;
  const block_rows<T, Int>& a;
  bool lower;
  int64_t limit;
  template<class Use> bool each(int64_t i, const Use& use) {  // whether there were any
    bool any = false;
    a.each(i, [&](const T* block, int64_t column) {
      if (lower ? column < i : i < column && column < limit) use(block, column), any = true;
    });
    return any;
  }
};
// Lists in the order of the sweep, with the number of blocks of each row.
template<class T, class Int> struct listed_blocks {
  static constexpr bool fused = true;
  const T* values;
  const Int *counts, *columns;
  int64_t size, base;
  template<class Use> bool each(int64_t i, const Use& use) {
    const int64_t count = counts[i];
    for (int64_t k = 0; k < count; ++k, values += size * size) use(values, *columns++ - base);
    return count > 0;
  }
};

// What inverse diagonal blocks of size n do: set(n, i, x, y) is y := inverse x, `correct` is y := y - inverse x.
template<class T, bool Fused> struct inverse_by_rows {
  const T* blocks;
  void set(int64_t n, int64_t i, const T* x, T* y) const {
    each_row_times<Fused>(n, blocks + i * n * n, x, [&](int64_t r, T product) { y[r] = product; });
  }
  void correct(int64_t n, int64_t i, const T* x, T* y) const {
    each_row_times<Fused, !Fused>(n, blocks + i * n * n, x, [&](int64_t r, T product) { y[r] = y[r] - product; });
  }
};
template<class T> struct inverse_by_object {
  const T* blocks;
  const gemm_jit_object<T>* object;
  gemm_jit_kernel<T>* kernel;
  inverse_by_object(const T* blocks, const void* gemm)
      : blocks(blocks), object(static_cast<const gemm_jit_object<T>*>(gemm)) {
    if constexpr (std::is_same_v<T, float>) kernel = qor_blas_ry4_qor_jit_get_sgemm_ptr(object);
    else kernel = qor_blas_ry4_qor_jit_get_dgemm_ptr(object);
  }
  void set(int64_t n, int64_t i, const T* x, T* y) const { kernel(object, blocks + i * n * n, x, y); }
  void correct(int64_t n, int64_t i, T* x, T* y) const {  // x has a second block for the product
    set(n, i, x, x + n);
    for (int64_t r = 0; r < n; ++r) y[r] = y[r] - x[n + r];
  }
};
struct no_inverse {
  void set(int64_t, int64_t, const void*, const void*) const {}
};

// Every call begins with block row 0, so calls can't run side by side. Short blocks are compiled on their own.
template<class T, class Blocks, class Inverse>
int64_t sweep_lower_blocks(
    int64_t start, int64_t end, int64_t size, Blocks blocks, T* y, T* x, const Inverse& inverse) {
  by_size<1, 2, 3, 4>(size, [&](auto known) {
    const int64_t n = known > 0 ? known : size;
    inverse.set(n, 0, y, x);
    for (int64_t i = start; i < end; ++i) {
      T* const own = y + i * n;
      blocks.each(i, [&](const T* block, int64_t column) {
        each_row_times<Blocks::fused>(
            n, block, x + column * n, [&](int64_t r, T product) { own[r] = own[r] - product; });
      });
      inverse.set(n, i, own, x + i * n);
    }
  });
  return 0;
}

// `work` gathers a row; it is zero before and after.
template<class T, class Blocks, class Inverse>
int64_t sweep_upper_blocks(
    int64_t start, int64_t end, int64_t size, Blocks blocks, T* x, T* sum, T* work, const Inverse& inverse) {
  by_size<1, 2, 3, 4>(size, [&](auto known) {
    const int64_t n = known > 0 ? known : size;
    for (int64_t i = end - 1; i >= start; --i) {
      const bool any = blocks.each(i, [&](const T* block, int64_t column) {
        each_row_times<Blocks::fused>(
            n, block, x + column * n, [&](int64_t r, T product) { work[r] = work[r] + product; });
      });
      if (any) inverse.correct(n, i, work, x + i * n);
      for (int64_t r = 0; r < n; ++r) sum[i * n + r] = sum[i * n + r] + x[i * n + r], work[r] = T{};
    }
  });
  return 0;
}

template<class T, class Int>
int64_t smooth_lower_blocks(int64_t start, int64_t end, const T* inverse, const block_rows<T, Int>& a, T* y, T* x) {
  return sweep_lower_blocks(
      start, end, a.size, blocks_beside<T, Int>{a, true, 0}, y, x, inverse_by_rows<T, false>{inverse});
}

template<class T, class Int>
int32_t smooth_upper_blocks(
    int64_t start, int64_t end, int64_t limit, const T* inverse, const block_rows<T, Int>& a, T* x, T* sum) {
  const auto work = take_scratch<T>(a.size);
  if (!work && a.size > 0) return sparse_no_memory;
  std::fill_n(work.get(), a.size, T{});
  sweep_upper_blocks(start, end, a.size, blocks_beside<T, Int>{a, false, limit}, x, sum, work.get(),
      inverse_by_rows<T, false>{inverse});
  return sparse_ok;
}

}  // namespace qor::sparse
