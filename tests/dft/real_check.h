// A real transform of any format, layout and rank through the core's interface: forwards against direct sums, backwards
// from the exact half spectrum.
#pragma once
#include <sstream>

#include "transform_case.h"

namespace qor::test {

// Where the parts of bin k of n stand in a packed vector; -1: not stored.
inline int64_t packed_place(int32_t format, int64_t n, int64_t k, bool imaginary) {
  // With ccs each bin has its pair of places, even where the imaginary part must be zero, so -1
  // doesn't occur: n = 8 fills 0 to 9.
  if (format == dft_ccs) return 2 * k + imaginary;
  const bool real_bin = k == 0 || 2 * k == n;
  if (imaginary && real_bin) return -1;
  // For n = 8 perm puts bin 0 at 0, bin 4 at 1 and bin 1 at 2 and 3. Odd lengths have no Nyquist
  // bin and go on to the last line, where pack for n = 8 puts bin 1 at 1 and 2 and bin 4 at 7.
  if (format == dft_perm && n % 2 == 0) return k == 0 ? 0 : 2 * k == n ? 1 : 2 * k + imaginary;
  return k == 0 ? 0 : 2 * k - 1 + imaginary;
}

// A half spectrum as reals: the columns 0 and Nyquist of a plane are packed along the other axis in turn.
inline std::vector<std::pair<std::vector<int64_t>, long double>> packed_values(
    const std::vector<value>& x, const std::vector<int64_t>& lengths, int32_t format) {
  std::vector<std::pair<std::vector<int64_t>, long double>> all;
  const int64_t n0 = lengths[0], n1 = lengths.size() > 1 ? lengths[1] : 1;
  for (int64_t k = 0; k <= n0 / 2; ++k)
    for (const bool imaginary : {false, true}) {
      const int64_t at = packed_place(format, n0, k, imaginary);
      const bool real_bin = k == 0 || 2 * k == n0;
      // In a plane the real bins of the first axis give columns that are conjugate even along the
      // second axis, so half of each is enough, and the loops below pack both of its parts into
      // the rows of one column. The neighbouring column is therefore skipped and not compared.
      if (at < 0 || (n1 > 1 && real_bin && imaginary)) continue;
      // The zeros of ccs are stored as an exact 0, by which check finds the places that aren't to
      // be read.
      if (n1 == 1) all.push_back({{at}, real_bin && imaginary ? 0 : imaginary ? x[k].imag() : x[k].real()});
      else if (!real_bin)
        for (int64_t j = 0; j < n1; ++j)
          all.push_back({{at, j}, imaginary ? x[k + j * n0].imag() : x[k + j * n0].real()});
      else
        for (int64_t j = 0; j <= n1 / 2; ++j)
          for (const bool second : {false, true})
            if (const int64_t row = packed_place(format, n1, j, second); row >= 0)
              all.push_back(
                  {{at, row}, second ? (j == 0 || 2 * j == n1 ? 0 : x[k + j * n0].imag()) : x[k + j * n0].real()});
    }
  return all;
}

struct real_case {
  std::vector<int64_t> lengths;
  int32_t half, packed = dft_ccs;
  bool in_place = false;
  int64_t howmany = 1, gap = 1;  // gap: stride of the first axis
  int32_t threads = 1;
  bool interleaved = false;
  double forward_scale = 0.5, backward_scale = 0;  // 0: 1/n
  dft_backend_list backends = nullptr;
};

// Strides for rows of `row` elements and `columns` of them in a plane.
inline layout with_rows(const real_case& c, int64_t row, int64_t columns) {
  // After the loop stride has grown past the last axis and becomes the distance. With lengths 6
  // and 5, gap 1, row 6 and columns 5, the strides are 1 and 6 and the distance 30; interleaved
  // transforms start at stride howmany instead and lie 1 apart.
  layout l;
  int64_t stride = c.interleaved ? c.howmany : c.gap;
  for (std::size_t k = 0; k < c.lengths.size(); ++k)
    l.strides.push_back(stride), stride *= k == 0 ? row : k == 1 ? columns : c.lengths[k];
  l.distance = c.interleaved ? 1 : stride;
  return l;
}

inline int64_t at(const layout& l, const std::vector<int64_t>& index) {
  int64_t sum = 0;
  for (std::size_t k = 0; k < index.size(); ++k) sum += index[k] * l.strides[k];
  return sum;
}

template<class R> void check(const real_case& c, const std::string& name) {
  const bool complex = c.half == dft_as_complex;
  const int64_t n0 = c.lengths[0], half = n0 / 2 + 1, n1 = c.lengths.size() > 1 ? c.lengths[1] : 1,
                n = product(c.lengths);
  // In place both sides share one array; a row of reals then has room for its half spectrum.
  const layout reals = with_rows(c, c.in_place ? 2 * half : n0, c.in_place && !complex ? n1 + 2 : n1);
  // This layout counts in complex elements when the half spectrum is complex, otherwise in reals.
  // For n0 = 9 in place, a row of 10 reals covers the 5 complex bins; packed data in place uses
  // the very layout of the reals, with n1 + 2 columns to hold ccs.
  const layout halves = complex ? with_rows(c, half, n1) : c.in_place ? reals : with_rows(c, 2 * half, n1 + 2);
  std::vector<std::vector<value>> x(c.howmany), spectrum(c.howmany);
  inputs random;
  for (int64_t t = 0; t < c.howmany; ++t) {
    for (int64_t i = 0; i < n; ++i) x[t].push_back(random.next<R>());
    spectrum[t] = direct_transform(x[t], c.lengths, -1);
  }
  const auto index_of = [&](int64_t i) {
    // The first axis runs fastest: with lengths 6 and 5, i = 7 becomes (1, 1).
    std::vector<int64_t> index;
    for (const int64_t length : c.lengths) index.push_back(i % length), i /= length;
    return index;
  };
  // visit(place in reals, value) for every stored real of both sides.
  const auto each_real = [&](const auto& visit) {
    for (int64_t t = 0; t < c.howmany; ++t)
      for (int64_t i = 0; i < n; ++i) visit(t * reals.distance + at(reals, index_of(i)), x[t][i].real());
  };
  const auto each_half = [&](const auto& visit) {
    for (int64_t t = 0; t < c.howmany; ++t)
      if (complex) {
        for (int64_t i = 0; i < n; ++i)
          if (const auto index = index_of(i); index[0] < half) {
            const int64_t place = 2 * (t * halves.distance + at(halves, index));
            visit(place, spectrum[t][i].real()), visit(place + 1, spectrum[t][i].imag());
          }
      } else
        for (const auto& [index, part] : packed_values(spectrum[t], c.lengths, c.packed))
          visit(t * halves.distance + at(halves, index), part);
  };

  for (const bool forward : {true, false}) {
    // Input and output layouts belong to a direction, so each direction has a descriptor of its
    // own with the two swapped.
    descriptor d;
    const transform_case settings{.lengths = c.lengths,
        .howmany = c.howmany,
        .in_place = c.in_place,
        .conjugate_even = c.half,
        .packed = c.packed,
        .forward_scale = c.forward_scale,
        .backward_scale = c.backward_scale ? c.backward_scale : 1.0 / double(n),
        .threads = c.threads,
        .backends = c.backends};
    ASSERT_EQ((make<R>(d, settings, dft_real, forward ? reals : halves, forward ? halves : reals)), 0) << name;
    const int64_t room = 2 * c.gap * c.howmany * (n0 + 2) * (n1 + 2) * (n / (n0 * n1));
    std::vector<R> from(room, R(77)), to(room, R(77));
    if (forward) each_real([&](int64_t place, long double v) { from[place] = R(v); });
    else
      each_half([&](int64_t place, long double v) {
        // A NaN in a place that ccs fixes at zero spoils the result if it is read.
        from[place] = v == 0 && !complex ? not_a_number<R>() : R(v);
      });  // nobody reads these
    const std::vector<R> before = from;
    ASSERT_EQ((forward ? qor_dft_dfticomputeforward : qor_dft_dfticomputebackward)(d.handle, from.data(), to.data()), 0)
        << name;
    const std::vector<R>& got = c.in_place ? from : to;
    const double bound = 8 * epsilon<R> * std::sqrt(double(n)) * std::log2(double(n) + 2);
    int wrong = 0;
    const auto compare = [&](long double scale) {
      // scale is captured by value because the returned function outlives the call to compare.
      return [&, scale](int64_t place, long double v) {
        // Negating <= makes a NaN count as wrong. Every miss is counted, but only the first is
        // described.
        if (!(std::abs(got[place] - v * scale) <= bound * std::max(1.0L, scale)) && wrong++ == 0)
          ADD_FAILURE() << name << (forward ? ", forward" : ", backward") << " at " << place << ": got "
                        << double(got[place]) << ", want " << double(v * scale);
      };
    };
    // The backward input is the unscaled spectrum, so the transform gives n times x before its
    // scale; the default 1 / n brings back x itself.
    if (forward) each_half(compare(c.forward_scale));
    else each_real(compare(c.backward_scale ? c.backward_scale * double(n) : 1));
    EXPECT_EQ(wrong, 0) << name;
    EXPECT_TRUE(c.in_place || same(from, before)) << name << ": the input has changed";
  }
}

inline std::string name_of(const real_case& c) {
  std::ostringstream name;
  for (const int64_t n : c.lengths) name << n << ' ';
  name << (c.half == dft_as_complex  ? "complex"
              : c.packed == dft_ccs  ? "ccs"
              : c.packed == dft_pack ? "pack"
                                     : "perm")
       << (c.in_place ? " in place" : "") << " x" << c.howmany << " gap " << c.gap << " threads " << c.threads
       << (c.interleaved ? " interleaved" : "");
  return name.str();
}

}  // namespace qor::test
