// y := alpha A x + beta y by rows of A, each in one running sum of ascending columns. An addition waits for the one
// before, so four rows go abreast.
#pragma once
#include <algorithm>
#include <array>

#include "double_double.h"
#include "numeric/vectors.h"

namespace qor::xblas {

// Row i holds the columns from i - below to i + above, as far as there are any. Column k of it lies at i down + k
// along; in a mirrored matrix what is left of the diagonal does so by steps of its own.
template<class T> struct matrix_rows {
  struct steps {
    int64_t down, along;
    bool conjugated;
  };
  const T* a;
  int64_t rows, columns, below, above;
  steps right, left;
  bool mirrored = false, real_diagonal = false;

  int64_t begin(int64_t row) const { return std::max<int64_t>(0, row - below); }
  int64_t end(int64_t row) const { return std::min(columns, row + above + 1); }
};

// Which parts of alpha A x + beta y a call forms.
struct update {
  bool sums, multiplies, adds_y;                             // without sums there is no alpha either
};

// How numbers of T are held: W is float or double, with `Extra` in pairs. V is W, or a register of neighbours.
template<class T, class W, bool Extra> struct format {
  using R = real_of<T>;
  template<class V, class Part> using whole = std::conditional_t<is_complex<T>, complex_value<Part>, Part>;
  template<class V> using factor = whole<V, std::conditional_t<Extra, exact<V, R>, V>>;
  template<class V> using sum = whole<V, std::conditional_t<Extra, double_double<V>, V>>;

  template<class V> static factor<V> made(V re, V im) {
    if constexpr (is_complex<T>) return std::bit_cast<factor<V>>(std::array{re, im});
    else return std::bit_cast<factor<V>>(re);
  }
  static factor<W> of(T x) { return made<W>(real(x), imag(x)); }
  template<class Sum> static T rounded(const Sum& x) {
    const auto part = [](const auto& v) {
      if constexpr (Extra) return R(v.head);
      else return R(v);
    };
    if constexpr (is_complex<T>) return {part(x.re), part(x.im)};
    else return part(x);
  }
};

// Products of numbers whose parts have products of another type.
template<class A, class B> inline auto product(const A& a, const B& b) { return a * b; }
template<class A, class B> inline auto product(const complex_value<A>& a, const complex_value<B>& b) {
  using Part = decltype(a.re * b.re);
  return complex_value<Part>{a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
}

// Sums of one row each, a row in each lane of the wide one; and back.
template<class Wide, class Sum, class W, int64_t Lanes = sizeof(Wide) / sizeof(Sum)>
inline Wide side_by_side(const Sum* rows) {
  std::array<W, sizeof(Wide) / sizeof(W)> wide;
  for (int64_t l = 0; l < Lanes; ++l) {
    const auto parts = std::bit_cast<std::array<W, sizeof(Sum) / sizeof(W)>>(rows[l]);
    for (std::size_t p = 0; p < parts.size(); ++p) wide[p * Lanes + l] = parts[p];
  }
  return std::bit_cast<Wide>(wide);
}
template<class Wide, class Sum, class W, int64_t Lanes = sizeof(Wide) / sizeof(Sum)>
inline void take_apart(const Wide& sums, Sum* rows) {
  const auto wide = std::bit_cast<std::array<W, sizeof(Wide) / sizeof(W)>>(sums);
  for (int64_t l = 0; l < Lanes; ++l) {
    std::array<W, sizeof(Sum) / sizeof(W)> parts;
    for (std::size_t p = 0; p < parts.size(); ++p) parts[p] = wide[p * Lanes + l];
    rows[l] = std::bit_cast<Sum>(parts);
  }
}

// Four neighbouring rows times one vector or two.
template<class T, class W, bool Extra, int Vectors> class row_block {
  using number = format<T, W, Extra>;
  using V = register_of<W>;
  using sum = typename number::template sum<W>;
  using wide_sum = typename number::template sum<V>;
  static constexpr int lanes = lanes_per_register<W>, registers = 4 / lanes;

  const matrix_rows<T>& of;
  const strided<const T>* x;
  int64_t row[4];                                            // the last one again where there are no more

  // Columns that all rows have, on one side of the diagonal if it matters.
  void add_shared(int64_t begin, int64_t end, const typename matrix_rows<T>::steps& steps) {
    if (begin >= end) return;
    wide_sum held[Vectors][registers];
    for (int v = 0; v < Vectors; ++v)
      for (int r = 0; r < registers; ++r) held[v][r] = side_by_side<wide_sum, sum, W>(&sums[v][r * lanes]);
    const T* at[4];
    for (int l = 0; l < 4; ++l) at[l] = of.a + row[l] * steps.down + begin * steps.along;
    for (int64_t k = begin; k < end; ++k)
      for (int r = 0; r < registers; ++r) {
        V re, im;
        for (int l = 0; l < lanes; ++l) {
          const T a = *at[r * lanes + l];
          at[r * lanes + l] += steps.along;
          re[l] = real(a), im[l] = steps.conjugated ? -imag(a) : imag(a);
        }
        const auto a = number::made(re, im);
        for (int v = 0; v < Vectors; ++v)
          held[v][r] = held[v][r] + product(a, number::made(broadcast(W(real(x[v][k]))), broadcast(W(imag(x[v][k])))));
      }
    for (int v = 0; v < Vectors; ++v)
      for (int r = 0; r < registers; ++r) take_apart<wide_sum, sum, W>(held[v][r], &sums[v][r * lanes]);
  }

  // Columns that some rows have, or that lie on the diagonal of others.
  void add_apart(int64_t begin, int64_t end) {
    for (int64_t k = begin; k < end; ++k)
      for (int l = 0; l < 4; ++l) {
        if (k < of.begin(row[l]) || k >= of.end(row[l])) continue;
        const auto& steps = k < row[l] ? of.left : of.right;
        const T element = of.a[row[l] * steps.down + k * steps.along];
        const auto a = number::of(steps.conjugated ? conj(element) : element);
        for (int v = 0; v < Vectors; ++v) {
          const auto xk = number::of(x[v][k]);
          if constexpr (is_complex<T>)
            if (of.real_diagonal && k == row[l]) {
              sums[v][l] = sums[v][l] + sum{a.re * xk.re, a.re * xk.im};
              continue;
            }
          sums[v][l] = sums[v][l] + product(a, xk);
        }
      }
  }

public:
  sum sums[Vectors][4] = {};

  row_block(const matrix_rows<T>& of, int64_t first, const strided<const T>* x) : of(of), x(x) {
    for (int l = 0; l < 4; ++l) row[l] = std::min(first + l, of.rows - 1);
    const int64_t last = row[3], from = of.begin(first), to = of.end(last);
    if (of.mirrored) {
      add_shared(from, first, of.left);
      add_apart(first, last + 1);
      add_shared(last + 1, to, of.right);
    } else {
      const int64_t begin = std::min(of.begin(last), to), end = std::max(begin, of.end(first));
      add_apart(from, begin);
      add_shared(begin, end, of.right);
      add_apart(end, to);
    }
  }
};

template<class T, class W, bool Extra, int Vectors>
void multiply(
    const matrix_rows<T>& a, const strided<const T> (&x)[Vectors], T alpha, T beta, strided<T> y, const update& how) {
  using number = format<T, W, Extra>;
  const auto by = number::of(alpha), keep = number::of(beta);
  for (int64_t i = 0; i < a.rows; i += 4) {
    const auto store = [&](int64_t l, const auto& value) { y[i + l] = number::rounded(value); };
    const int64_t rows = std::min<int64_t>(4, a.rows - i);
    if (!how.sums) {
      for (int64_t l = 0; l < rows; ++l)
        if (how.adds_y) store(l, product(number::of(y[i + l]), keep));
        else y[i + l] = T{};
      continue;
    }
    const row_block<T, W, Extra, Vectors> block(a, i, x);
    const auto scaled = [&](const auto& sum) { return how.multiplies ? product(sum, by) : sum; };
    for (int64_t l = 0; l < rows; ++l) {
      const auto sum = [&] {
        const auto& s = block.sums;
        if constexpr (Vectors == 1) return scaled(s[0][l]);
        else return a.mirrored ? scaled(s[0][l] + s[1][l]) : scaled(s[0][l]) + scaled(s[1][l]);
      }();
      store(l, how.adds_y ? sum + product(number::of(y[i + l]), keep) : sum);
    }
  }
}

// In the sums that prec asks for: 211 .. 214.
template<class T, int Vectors>
void multiply(int32_t prec, const matrix_rows<T>& a, const strided<const T> (&x)[Vectors], T alpha, T beta,
    strided<T> y, const update& how) {
  if (prec == 214) multiply<T, double, true>(a, x, alpha, beta, y, how);
  else if (prec == 211) multiply<T, real_of<T>, false>(a, x, alpha, beta, y, how);
  else multiply<T, double, false>(a, x, alpha, beta, y, how);
}

}  // namespace qor::xblas
