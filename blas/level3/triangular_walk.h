// Every triangular product and solve as one walk: E times, or its inverse times, a panel. On the left side E is
// op(A); on the right side it is op(A) transposed, and B counts as transposed too.
#pragma once
#include <algorithm>

#include "blas/gemm/gemm.h"
#include "numeric/options.h"

namespace qor::blas {

enum class task { multiply, solve };

struct range {
  int64_t begin, end;
  int64_t size() const { return end - begin; }
};

template<class T> struct triangular {
  const T* a;
  int64_t ld, order;
  bool as_stored;                     // E(i, k) is A(i, k), else A(k, i)
  bool lower, unit, conjugates;       // lower: E is

  T operator()(int64_t i, int64_t k) const {
    const T x = as_stored ? a[i + k * ld] : a[k + i * ld];
    return conjugates ? conj(x) : x;
  }
  triangular block(range r) const { return {a + r.begin * (ld + 1), ld, r.size(), as_stored, lower, unit, conjugates}; }
};

template<class T> bool transposes(const triangular<T>& e, bool right) { return e.as_stored == right; }

template<class T> struct panel {      // `free` neighbours of each row of E's order
  T* b;
  int64_t ld, free;
  bool right;
  panel rows(range r) const { return {b + r.begin * (right ? ld : 1), ld, free, right}; }
  panel columns(range r) const { return {b + r.begin * (right ? 1 : ld), ld, r.size(), right}; }
};

// body(r, rest) for diagonal blocks of some size in their order, the short one last. E's block (rest, r) lies beside r:
// what comes of r is added to the rest, after a solution and before a product.
template<task What, class T, class Body> void for_each_block(const triangular<T>& e, int64_t size, const Body& body) {
  const bool forward = (What == task::solve) == e.lower;
  for (int64_t done = 0; done < e.order; done += size) {
    const int64_t end = std::min(done + size, e.order);
    const range r = forward ? range{done, end} : range{e.order - end, e.order - done};
    body(r, e.lower ? range{r.end, e.order} : range{0, r.begin});
  }
}

// What lies beside the diagonal: B(rest) += f E(rest, r) B(r) by general products.
template<task What, class T> struct general_products {
  T alpha{1};
  void operator()(const triangular<T>& e, const panel<T>& b, range rest, range r) const {
    const char letter = e.conjugates ? 'C' : transposes(e, b.right) ? 'T' : 'N';
    const range rows = e.as_stored ? rest : r, columns = e.as_stored ? r : rest;
    const T* a = e.a + rows.begin + columns.begin * e.ld;
    const T f = What == task::solve ? T{-1} : alpha, one{1};
    T *from = b.rows(r).b, *to = b.rows(rest).b;
    const auto product = [&](const char* ta, const char* tb, int64_t m, int64_t n, int64_t k, const T* x, int64_t ldx,
                             const T* y, int64_t ldy) {
      if constexpr (What == task::multiply) gemm(ta, tb, m, n, k, f, x, ldx, y, ldy, one, to, b.ld);
      else gemm_blocked(ta, tb, m, n, k, f, x, ldx, y, ldy, one, to, b.ld, is_complex<T> ? both_packed : b_in_place);
    };
    if (b.right) product("N", &letter, b.free, rest.size(), r.size(), from, b.ld, a, e.ld);
    else product(&letter, "N", rest.size(), b.free, r.size(), a, e.ld, from, b.ld);
  }
};

// Sizes of the diagonal blocks, from coarse to fine, then 0. They are part of the result: what a block gives to the
// others is a general product of its depth. The inner ones stay in the first cache.
struct block_sizes {
  int outer[4], inner[3];
};

// blocks: such sizes. What is left of a block goes to leaf(e, b); give(e, b, rest, r) does everything beside the
// diagonal.
template<task What, class T, class Leaf, class Give>
void walk(const triangular<T>& e, const panel<T>& b, const int* blocks, const Leaf& leaf, const Give& give) {
  while (blocks[1] && blocks[0] >= e.order) ++blocks;
  if (!blocks[1] && e.order <= blocks[0]) return leaf(e, b);
  for_each_block<What>(e, blocks[0], [&](range r, range rest) {
    if (What == task::solve) walk<What>(e.block(r), b.rows(r), blocks, leaf, give);
    if (rest.size() > 0) give(e, b, rest, r);
    if (What == task::multiply) walk<What>(e.block(r), b.rows(r), blocks, leaf, give);
  });
}

// Runs body on panels of B, `width` values each. Their borders are part of the results.
template<class T, class Body> void by_panels(const panel<T>& b, int64_t width, const Body& body) {
  for (int64_t j = 0; j < b.free; j += width) body(b.columns({j, std::min(b.free, j + width)}));
}
// Runs body on some of b's rows after the other, at least `width` each: what
// comes back to them finds them in the cache.
template<class T, class Body> void by_pieces(const panel<T>& b, int64_t width, const Body& body) {
  for (int64_t j = 0, end; j < b.free; j = end) {
    end = b.free - j < 2 * width ? b.free : j + width;
    body(b.columns({j, end}));
  }
}
// Of a long B on the right side of a small triangle.
inline int64_t rows_at_once(int64_t order, int64_t all) { return order <= 64 ? 1024 : all; }

}  // namespace qor::blas
