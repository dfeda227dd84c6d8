// Products of a matrix stored by its diagonals with a vector or with dense columns. A diagonal is walked in runs,
// where its entries, x and y all lie side by side. What a kernel does is asked once a run, so that all kernels of a
// type share one body.
#pragma once
#include <algorithm>

#include "dense_view.h"
#include "kernel_name.h"

namespace qor::spblas {

template<class T, class Int> struct dia_matrix {
  const T* values;
  int64_t ld;
  const Int* distances;                       // column minus row, a number for each stored diagonal
  int64_t count;
  const T* diagonal(int64_t d) const { return values + d * ld; }
};

struct unscaled {
  template<class V> V operator*(V v) const { return v; }
};

// y := y +- (alpha v) x along runs of n entries on N diagonals, one after the other, for W dense columns.
template<int W, int N, class Factor, class T>
void add_runs(entry_use use, int64_t n, const T* const (&v)[N], const Factor& alpha, const T* const (&x)[N],
    int64_t ldx, T* y, int64_t ldy) {
  using V = register_of<T>;
  constexpr int L = lanes_per_register<T>;
  const auto run = [&]<bool Conjugated, bool Subtracted>() {
    const auto step = [&](int64_t i, auto read, auto write) QOR_INLINE {
      V sum[W];
#pragma GCC unroll 4
      for (int j = 0; j < W; ++j) sum[j] = read(y + i + j * ldy);
#pragma GCC unroll 4
      for (int d = 0; d < N; ++d) {
        V entry = read(v[d] + i);
        if constexpr (Conjugated) entry = conj_parts(entry);
        entry = alpha * entry;
#pragma GCC unroll 4
        for (int j = 0; j < W; ++j) {
          const V product = multiply<T>(entry, read(x[d] + i + j * ldx));
          sum[j] = Subtracted ? sum[j] - product : sum[j] + product;
        }
      }
#pragma GCC unroll 4
      for (int j = 0; j < W; ++j) write(y + i + j * ldy, sum[j]);
    };
    int64_t i = 0;
#pragma GCC unroll 2
    for (; i + L <= n; i += L)
      step(i, [](const T* at) { return load<V>(at); }, [](T* at, V value) { store(at, value); });
    for (; i < n; ++i) step(i, load_one<T>, store_one<T>);
  };
  if constexpr (is_complex<T>)
    if (use.conjugated)
      return use.subtracted ? run.template operator()<true, true>() : run.template operator()<true, false>();
  use.subtracted ? run.template operator()<false, true>() : run.template operator()<false, false>();
}

// Blocks of `length`, of which the last takes the rest too: body(from, to).
template<class Body> void by_blocks(int64_t size, int64_t length, const Body& body) {
  for (int64_t from = 0, to; from < size; from = to) body(from, to = size - from < 2 * length ? size : from + length);
}

// The dense columns first .. last, four at a time: body(how many, column).
template<class Body> void by_fours(int64_t first, int64_t last, const Body& body) {
  int64_t j = first - 1;
  for (; j + 4 <= last; j += 4) body(std::integral_constant<int, 4>(), j);
  for (; j < last; ++j) body(std::integral_constant<int, 1>(), j);
}

template<class T, class Int> struct dia_product {
  kernel k;
  int64_t m, n;                               // rows and columns of op(A)
  T alpha;
  dia_matrix<T, Int> a;
  int64_t ldx, ldy;
  bool dense;

  bool counts(int64_t distance) const {
    if (k.kind == kind::general) return true;
    if (distance == 0) return k.counts_diagonal();
    return k.kind != kind::diagonal && (distance < 0) == (k.triangle == half::lower);
  }

  // Entries lie by their row in A; rows and offsets are those of op(A).
  const T* entries(int64_t d, int64_t row, int64_t offset) const {
    return a.diagonal(d) + row + (k.transposed ? offset : 0);
  }

  template<int W> void add_diagonal(int64_t d, int64_t from, int64_t to, int64_t offset, const T* x, T* y) const {
    const bool main = offset == 0;
    const entry_use own{k.conjugated && !(main && k.kind == kind::hermitian)};
    const entry_use mirrored{k.conjugates_mirrored(), k.kind == kind::skew};
    const factor<T> scale(alpha);
    const auto add = [&] {
      add_runs<W, 1>(own, to - from, {entries(d, from, offset)}, scale, {x + from + offset}, ldx, y + from, ldy);
    };
    const auto mirror = [&] {
      add_runs<W, 1>(mirrored, to - from, {entries(d, from, offset)}, scale, {x + from}, ldx, y + from + offset, ldy);
    };
    if (!k.mirrors() || main) return add();
    // Dense columns take both terms row by row: right of the main diagonal an element's mirrored term comes first.
    if (dense && offset > 0) mirror(), add();
    else add(), mirror();
  }

  struct stretch {                            // of a diagonal: its rows from .. to-1
    int64_t diagonal, offset, from, to;
  };
  template<int W> void add_alone(const stretch& r, int64_t from, int64_t to, const T* x, T* y) const {
    if (from < to) add_diagonal<W>(r.diagonal, from, to, r.offset, x, y);
  }
  // Without mirrored terms a row adds up several diagonals at once, where all of them have entries.
  template<int W, int N> void add_together(const stretch (&r)[4], const T* x, T* y) const {
    int64_t from = 0, to = m;
    for (int i = 0; i < N; ++i) from = std::max(from, r[i].from), to = std::min(to, r[i].to);
    to = std::max(from, to);
    for (int i = 0; i < N; ++i) add_alone<W>(r[i], r[i].from, std::min(from, r[i].to), x, y);
    const T *v[N], *at[N];
    for (int i = 0; i < N; ++i) v[i] = entries(r[i].diagonal, from, r[i].offset), at[i] = x + from + r[i].offset;
    if (from < to) add_runs<W, N>({.conjugated = k.conjugated}, to - from, v, factor<T>(alpha), at, ldx, y + from, ldy);
    for (int i = 0; i < N; ++i) add_alone<W>(r[i], std::max(to, r[i].from), r[i].to, x, y);
  }

  // The blocks decide in which order terms reach an element of y.
  template<int W> void add_blocks(const T* x, T* y) const {
    by_blocks(m, 20000, [&](int64_t top, int64_t bottom) {
      by_blocks(n, 5000, [&](int64_t left, int64_t right) {
        stretch waiting[4];
        int count = 0;
        for (int64_t d = 0; d < a.count; ++d) {
          const int64_t distance = a.distances[d], offset = k.transposed ? -distance : distance;
          const int64_t from = std::max(top, left - offset), to = std::min(bottom, right - offset);
          if (from >= to || !counts(k.kind == kind::skew ? offset : distance))
            continue;      // a skew kind names the triangle of op(A)
          if (k.mirrors()) {
            add_diagonal<W>(d, from, to, offset, x, y);
            continue;
          }
          waiting[count++] = {d, offset, from, to};
          if (count == 4) add_together<W, 4>(waiting, x, y), count = 0;
        }
        if (count == 3) add_together<W, 3>(waiting, x, y);  // all that a tridiagonal matrix has
        else
          for (int i = 0; i < count; ++i) add_alone<W>(waiting[i], waiting[i].from, waiting[i].to, x, y);
      });
    });
  }

  // A diagonal matrix has m rows, whatever n says.
  template<int W> void add_main(const T* x, T* y) const {
    for (int64_t d = 0; d < a.count; ++d) {
      if (a.distances[d] != 0) continue;
      if (dense) add_diagonal<W>(d, 0, m, 0, x, y);
      else
        for (int64_t i = 0; i < m; ++i) {
          const T v = a.diagonal(d)[i];
          y[i] = y[i] + (k.conjugated ? conj(v) : v) * (alpha * x[i]);
        }
    }
  }

  template<int W> void run(const T* x, T* y) const {
    if (k.kind == kind::diagonal) return add_main<W>(x, y);
    if (m == 0 || n == 0) return;
    if (k.unit)
      for (int j = 0; j < W; ++j)
        for (int64_t i = 0; i < m; ++i) y[i + j * ldy] = y[i + j * ldy] + alpha * x[i + j * ldx];
    add_blocks<W>(x, y);
  }
};

template<class T, class Int>
void dia_vector(const kernel& k, int64_t m, int64_t n, T alpha, const dia_matrix<T, Int>& a, const T* x, T* y) {
  dia_product<T, Int>{k, m, n, alpha, a, 0, 0, false}.template run<1>(x, y);
}

template<class T, class Int>
void dia_dense(const kernel& k, int64_t first, int64_t last, int64_t m, int64_t n, T alpha, const dia_matrix<T, Int>& a,
    const T* b, int64_t ldb, T* c, int64_t ldc) {
  const dia_product<T, Int> product{k, m, n, alpha, a, ldb, ldc, true};
  by_fours(first, last, [&](auto width, int64_t j) { product.template run<width>(b + j * ldb, c + j * ldc); });
}

}  // namespace qor::spblas
