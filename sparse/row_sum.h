// Sums over the entries of a row.
#pragma once
#include "numeric/ordered_sum.h"
#include "numeric/sparse_rows.h"

namespace qor::sparse {

// What a row's entries add to its sum or take away: their products with x.
template<class T, class Int, bool Taken = true> struct row_products {
  const T* values;
  const Int* columns;
  const T* x;                                 // counts rows as the stored columns do

  int64_t terms_to_alignment() const { return lead_of(values); }
  template<class V> static V signed_as_asked(const V& product) {
    if constexpr (Taken) return -product;
    else return product;
  }
  T one(int64_t k) const { return signed_as_asked(values[k] * x[columns[k]]); }
  register_of<T> in_register(int64_t k) const requires is_complex<T> {
    return signed_as_asked(multiply<T>(load_one(values + k), load_one(x + columns[k])));
  }
  template<int L> requires(L == lanes_per_register<T> || !is_complex<T>) lanes<T, L> vector(int64_t k) const {
    const auto v = load<lanes<T, L>>(values + k), w = gathered<L>(x, columns + k);
    if constexpr (is_complex<T>) return signed_as_asked(multiply<T>(v, w));
    else return signed_as_asked(v * w);
  }
};

// An ordered sum. Complex terms that go one by one, all of them or those of a short row, stay in registers: as two
// numbers they would wait for each other in memory.
template<sum_order O, class T, class Terms> inline T sum_of(int64_t n, const Terms& terms, const T& start = {}) {
  if constexpr (requires { terms.in_register(n); })
    if (O.lanes * O.registers == 1 || (O.peel && n < O.block)) {
      auto sum = load_one(&start);
      for (int64_t k = 0; k < n; ++k) sum = sum + terms.in_register(k);
      T total;
      store_one(&total, sum);
      return total;
    }
  return ordered_sum<O, T>(n, terms, start);
}

}  // namespace qor::sparse
