// Bodies of the codelets and their tables; each precision instantiates them in a file of its own.
#pragma once
#include "codelets.h"
#include "fft/small_dft.h"

namespace qor::primitives {

using namespace fft;
namespace {

// Where a scaled codelet multiplies: callers rely on the rounding.
enum class scaling { inputs, results };
// Decides more than the place of the factor: `split` also takes its packed road for the lengths 8,
// 16 and 32, scaled or not.
constexpr scaling split_scaling(int n) { return n == 8 || n == 16 || n == 32 ? scaling::results : scaling::inputs; }

// Multiplies each value as it enters the second step, in a rounded product of its own.
template<class R> struct scaled_steps : fft::detail::second_step {
  R scale;
  template<class C> inline QOR_INLINE C input(C v) const { return scale * v; }
};
// Hands over value and factor unmultiplied, so that the second step's own arithmetic applies the
// factor. That can round differently from a product made beforehand.
template<class R> struct scaled_second_inputs : fft::detail::second_step {
  R scale;
  template<class C> inline QOR_INLINE scaled_input<C> input(C v) const { return {v, scale}; }
};
// Replaces the inherited `run`, so that the second step goes by halves.
struct second_by_halves : fft::detail::second_step {
  template<int N, class In, class C> inline QOR_INLINE void run(const In* x, C* y) const {
    fft::detail::dft_by_halves<N, eighths::sums_first>(x, y);
  }
};

// Scales after the second step instead of before it; its inputs pass through unchanged.
template<class R> struct scaled_second_results : second_by_halves {
  R scale;
  template<int N, class In, class C> inline QOR_INLINE void run(const In* x, C* y) const {
    second_by_halves::run<N>(x, y);
    each<N>([&](auto k) { y[k] = scale * y[k]; });
  }
};

// Single-precision transforms of the lengths 16 and 32: two columns of four, and then two rows, share each register.
// They round as one at a time would.
template<int N, direction D, class Second>
inline QOR_INLINE void dft_two_abreast(const cfloat* in, cfloat* out, const Second& second) {
  // Columns of A = 4 come first, then rows of B: 4 for length 16 and 8 for length 32. All input is
  // read in the first loop and results are stored in the second, so both may be the same array.
  constexpr int A = 4, B = N / A;
  using C = packed<cfloat, D>;
  // columns[a][j] holds result a of the columns 2j and 2j + 1, side by side.
  f32x4 columns[A][B / 2];
  each<B / 2>([&](auto j) QOR_INLINE {
    C x[A], y[A];
    each<A>([&](auto a) { x[a] = load_packed<D>(in + B * a + 2 * j); });
    dft<A>(x, y);
    // Result 0 of a column would be turned by 1, so it needs no product.
    columns[0][j] = y[0].v;
    each<A - 1>([&](auto i) {
      constexpr int a = i + 1;
      // The two columns in a register need different turns, a times the column's number. For N =
      // 16, a = 1 and j = 1 these are roots 2 and 3 of 16.
      constexpr root_of_unity r = root(2 * a * j, N), t = root(a * (2 * j + 1), N);
      constexpr float sign = D == forward ? 1 : -1, s0 = sign * float(r.sine), s1 = sign * float(t.sine);
      // Forward this is y times (cosine - i sine); backward the sign of the sine changes.
      columns[a][j] = f32x4{float(r.cosine), float(r.cosine), float(t.cosine), float(t.cosine)} * y[a].v +
                      f32x4{s0, -s0, s1, -s1} * swap_parts(y[a].v);
    });
  });
  each<A / 2>([&](auto i) QOR_INLINE {
    // The element type follows from what `input` returns: plain registers, or values that carry
    // their factor.
    decltype(second.input(C{})) x[B];
    C y[B];
    each<B / 2>([&](auto j) {
      const f32x4 a = columns[2 * i][j], b = columns[2 * i + 1][j];
      // Regroups by rows: the low halves are column 2j of the rows 2i and 2i + 1, the high halves
      // column 2j + 1.
      x[2 * j] = second.input(C{_mm_movelh_ps(a, b)}), x[2 * j + 1] = second.input(C{_mm_movehl_ps(b, a)});
    });
    second.template run<B>(x, y);
    // Result k of row r belongs at r + 4k. For N = 16, i = 1 and k = 3 the pair goes to 14 and 15.
    each<B>([&](auto k) { store_packed(out + 2 * i + A * k, y[k]); });
  });
}

// `Scale` is empty or a single factor, so one body makes both the plain and the scaled codelet.
// The road depends on precision and length, because each places the factor where its rounding is
// expected.
template<int N, direction D, class R, class... Scale> FLATTEN void interleaved(const R* in, R* out, Scale... scale) {
  using T = complex_value<R>;
  using C = packed<T, D>;
  const auto from = reinterpret_cast<const T*>(in);
  const auto to = reinterpret_cast<T*>(out);
  constexpr bool single = std::is_same_v<R, float>, scaled = sizeof...(scale) > 0;
  if constexpr (single && scaled && N == 16) dft_two_abreast<N, D>(from, to, scaled_second_inputs<R>{{}, scale...});
  else if constexpr (single && scaled && N == 32)
    dft_two_abreast<N, D>(from, to, scaled_second_results<R>{{}, scale...});
  else if constexpr (single && (N == 16 || N == 32))
    dft_two_abreast<N, D>(from, to, std::conditional_t<(N == 16), fft::detail::second_step, second_by_halves>{});
  else {
    // These lengths are scaled between their two factor steps, and the store below must not scale
    // them again.
    constexpr bool between_steps = single && scaled && (N == 6 || N == 10 || N == 14);
    C x[N], y[N];
    each<N>([&](auto k) { x[k] = load_one_packed<D>(from + k); });
    if constexpr (between_steps) fft::detail::dft_by_factors<N>(x, y, scaled_steps<R>{{}, scale...});
    else dft<N>(x, y);
    // With no factor the fold is just y[k].
    each<N>([&](auto k) { store_one_packed(to + k, between_steps ? y[k] : (scale * ... * y[k])); });
  }
}

template<class R, class... Scale> using input = std::conditional_t<sizeof...(Scale) == 0, R, scaled_input<R>>;

// Takes real and imaginary parts from separate arrays. Everything is read before the first store,
// so results may replace their input.
template<int N, direction D, class R, class... Scale>
FLATTEN void split(const R* re, const R* im, R* out_re, R* out_im, Scale... scale) {
  if constexpr (split_scaling(N) == scaling::inputs) {
    // Exchanging the parts of both input and output turns a forward transform into the backward
    // one. The other branch has the direction in its register type and must not exchange them.
    if constexpr (D == backward) std::swap(re, im), std::swap(out_re, out_im);
    using In = input<R, Scale...>;
    planar<In> x[N];
    planar<R> y[N];
    each<N>([&](auto k) { x[k] = {In{re[k], scale...}, In{im[k], scale...}}; });
    dft<N>(x, y);
    each<N>([&](auto k) { out_re[k] = y[k].re, out_im[k] = y[k].im; });
  } else {
    // Both parts in one register halve the work, and round as interleaved data do.
    packed<complex_value<R>, D> x[N], y[N];
    each<N>([&](auto k) { x[k].v = register_of<R>{re[k], im[k]}; });
    dft<N>(x, y);
    each<N>([&](auto k) { y[k] = (scale * ... * y[k]), out_re[k] = y[k].v[0], out_im[k] = y[k].v[1]; });
  }
}

// PERM order: the real bins first, then pairs.
template<int N> constexpr int pair_at(int k) { return N % 2 ? 2 * k - 1 : 2 * k; }

template<int N, direction D, class R, class... Scale> FLATTEN void real(const R* in, R* out, Scale... scale) {
  using In = input<R, Scale...>;
  // Counts the bins that have an imaginary part: 3 for N = 7 and for N = 8.
  constexpr int pairs = (N - 1) / 2;
  if constexpr (D == forward) {
    In x[N];
    half_spectrum<N, R> X;
    each<N>([&](auto k) { x[k] = In{in[k], scale...}; });
    real_dft<N>(x, X);
    out[0] = X.c[0];
    if constexpr (N % 2 == 0) out[1] = X.c[N / 2];
    // The spectrum holds sums with the sine, and a forward imaginary part is minus that sum. For N
    // = 8 bin 4 is at out[1] and bin 1 at out[2] and out[3]; for N = 7 bin 1 is at out[1] and
    // out[2].
    each<pairs>([&](auto k) { out[pair_at<N>(k + 1)] = X.c[k + 1], out[pair_at<N>(k + 1) + 1] = -X.s[k + 1]; });
  } else {
    // Bin 0, and bin N / 2 of an even length, have no imaginary part in PERM order; the zeros set
    // here stand for them.
    In re[N / 2 + 1], im[N / 2 + 1]{};
    R x[N];
    re[0] = In{in[0], scale...};
    if constexpr (N % 2 == 0) re[N / 2] = In{in[1], scale...};
    each<pairs>([&](auto k) {
      re[k + 1] = In{in[pair_at<N>(k + 1)], scale...}, im[k + 1] = In{in[pair_at<N>(k + 1) + 1], scale...};
    });
    real_inverse_dft<N>(re, im, x);
    each<N>([&](auto k) { out[k] = x[k]; });
  }
}

// Twelve groups of the given lengths. Lengths 1 and 2 know no direction.
template<class R, int... Length> constexpr auto groups_of() {
  constexpr int slots = sizeof...(Length);
  std::array<codelet<R>, 12 * slots> table{};
  int slot = 0;
  const auto fill = [&]<int n>(std::integral_constant<int, n>) {
    // For lengths 1 and 2 the roots are 1 and -1, so the inverse entries can share the forward
    // function.
    constexpr direction back = n <= 2 ? forward : backward;
    // All lengths of one group lie together. With 16 slots, length 5 has slot 4, and in the group
    // where layout + variant is 3 its entry is 3 * 16 + 4 = 52.
    const auto at = [&](int layout, int variant) -> codelet<R>& { return table[(layout + variant) * slots + slot]; };
    // Each entry gets one kind of pointer, that of its group, and must be called through the same
    // member.
    at(codelet_complex, codelet_forward_scaled).scaled = interleaved<n, forward, R>;
    at(codelet_complex, codelet_forward).plain = interleaved<n, forward, R>;
    at(codelet_complex, codelet_inverse_scaled).scaled = interleaved<n, back, R>;
    at(codelet_complex, codelet_inverse).plain = interleaved<n, back, R>;
    at(codelet_split, codelet_forward_scaled).split_scaled = split<n, forward, R>;
    at(codelet_split, codelet_forward).split = split<n, forward, R>;
    at(codelet_split, codelet_inverse_scaled).split_scaled = split<n, back, R>;
    at(codelet_split, codelet_inverse).split = split<n, back, R>;
    at(codelet_real, codelet_forward_scaled).scaled = real<n, forward, R>;
    at(codelet_real, codelet_forward).plain = real<n, forward, R>;
    at(codelet_real, codelet_inverse_scaled).scaled = real<n, back, R>;
    at(codelet_real, codelet_inverse).plain = real<n, back, R>;
    ++slot;
  };
  (fill(std::integral_constant<int, Length>{}), ...);
  return table;
}

}  // namespace

// Length n has slot n - 1.
template<class R>
constexpr std::array<codelet<R>, 12 * 16> codelet_tables<R>::orders =
    groups_of<R, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>();
// The slot is the power: 1 has slot 0 and 32 has slot 5. The order of the lengths here fixes the
// places that a look-up must compute.
template<class R>
constexpr std::array<codelet<R>, 12 * 6> codelet_tables<R>::powers_of_two = groups_of<R, 1, 2, 4, 8, 16, 32>();

}  // namespace qor::primitives
