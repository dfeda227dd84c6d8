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

}  // namespace qor::sparse
