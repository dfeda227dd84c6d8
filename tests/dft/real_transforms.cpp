// Real transforms of every format, layout and rank through the core's interface: forwards against direct sums,
// backwards from the exact half spectrum.
#include "transform_case.h"

namespace qor {
namespace {

using test::transform_case;
using test::value;

// Where the parts of bin k of n stand in a packed vector; -1: not stored.
int64_t packed_place(int32_t format, int64_t n, int64_t k, bool imaginary) {
  if (format == dft_ccs) return 2 * k + imaginary;
  const bool real_bin = k == 0 || 2 * k == n;
  if (imaginary && real_bin) return -1;
  if (format == dft_perm && n % 2 == 0) return k == 0 ? 0 : 2 * k == n ? 1 : 2 * k + imaginary;
  return k == 0 ? 0 : 2 * k - 1 + imaginary;
}

// A half spectrum as reals: the columns 0 and Nyquist of a plane are packed along the other axis in turn.
std::vector<std::pair<std::vector<int64_t>, long double>> packed_values(
    const std::vector<value>& x, const std::vector<int64_t>& lengths, int32_t format) {
  std::vector<std::pair<std::vector<int64_t>, long double>> all;
  const int64_t n0 = lengths[0], n1 = lengths.size() > 1 ? lengths[1] : 1;
  for (int64_t k = 0; k <= n0 / 2; ++k)
    for (const bool imaginary : {false, true}) {
      const int64_t at = packed_place(format, n0, k, imaginary);
      const bool real_bin = k == 0 || 2 * k == n0;
      if (at < 0 || (n1 > 1 && real_bin && imaginary)) continue;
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
  int64_t howmany = 1, gap = 1;      // gap: stride of the first axis
  int32_t threads = 1;
  bool interleaved = false;
};

// Strides for rows of `row` elements and `columns` of them in a plane.
test::layout with_rows(const real_case& c, int64_t row, int64_t columns) {
  test::layout l;
  int64_t stride = c.interleaved ? c.howmany : c.gap;
  for (std::size_t k = 0; k < c.lengths.size(); ++k)
    l.strides.push_back(stride), stride *= k == 0 ? row : k == 1 ? columns : c.lengths[k];
  l.distance = c.interleaved ? 1 : stride;
  return l;
}

int64_t at(const test::layout& l, const std::vector<int64_t>& index) {
  int64_t sum = 0;
  for (std::size_t k = 0; k < index.size(); ++k) sum += index[k] * l.strides[k];
  return sum;
}

template<class R> void check(const real_case& c, const std::string& name) {
  const bool complex = c.half == dft_as_complex;
  const int64_t n0 = c.lengths[0], half = n0 / 2 + 1, n1 = c.lengths.size() > 1 ? c.lengths[1] : 1,
                n = test::product(c.lengths);
  // In place both sides share one array; a row of reals then has room for its half spectrum.
  const test::layout reals = with_rows(c, c.in_place ? 2 * half : n0, c.in_place && !complex ? n1 + 2 : n1);
  const test::layout halves = complex ? with_rows(c, half, n1) : c.in_place ? reals : with_rows(c, 2 * half, n1 + 2);
  std::vector<std::vector<value>> x(c.howmany), spectrum(c.howmany);
  test::inputs random;
  for (int64_t t = 0; t < c.howmany; ++t) {
    for (int64_t i = 0; i < n; ++i) x[t].push_back(random.next<R>());
    spectrum[t] = test::direct_transform(x[t], c.lengths, -1);
  }
  const auto index_of = [&](int64_t i) {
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
    test::descriptor d;
    const transform_case settings{.lengths = c.lengths,
        .howmany = c.howmany,
        .in_place = c.in_place,
        .conjugate_even = c.half,
        .packed = c.packed,
        .forward_scale = 0.5,
        .backward_scale = 1.0 / double(n),
        .threads = c.threads};
    ASSERT_EQ((test::make<R>(d, settings, dft_real, forward ? reals : halves, forward ? halves : reals)), 0) << name;
    const int64_t room = 2 * c.gap * c.howmany * (n0 + 2) * (n1 + 2) * (n / (n0 * n1));
    std::vector<R> from(room, R(77)), to(room, R(77));
    if (forward) each_real([&](int64_t place, long double v) { from[place] = R(v); });
    else
      each_half([&](int64_t place, long double v) {
        from[place] = v == 0 && !complex ? test::not_a_number<R>() : R(v);
      });   // nobody reads these
    const std::vector<R> before = from;
    ASSERT_EQ((forward ? qor_dft_dfticomputeforward : qor_dft_dfticomputebackward)(d.handle, from.data(), to.data()), 0)
        << name;
    const std::vector<R>& got = c.in_place ? from : to;
    const double bound = 8 * test::epsilon<R> * std::sqrt(double(n)) * std::log2(double(n) + 2);
    int wrong = 0;
    const auto compare = [&](long double scale) {
      return [&, scale](int64_t place, long double v) {
        if (!(std::abs(got[place] - v * scale) <= bound) && wrong++ == 0)
          ADD_FAILURE() << name << (forward ? ", forward" : ", backward") << " at " << place << ": got "
                        << double(got[place]) << ", want " << double(v * scale);
      };
    };
    if (forward) each_half(compare(0.5L));
    else each_real(compare(1));
    EXPECT_EQ(wrong, 0) << name;
    EXPECT_TRUE(c.in_place || test::same(from, before)) << name << ": the input has changed";
  }
}

std::string name_of(const real_case& c) {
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

TEST(RealTransforms, AgreeWithDirectSums) {
  std::vector<real_case> cases;
  for (const bool in_place : {true, false})
    for (const int64_t gap : {1, 3})
      for (const int64_t n0 : {1, 2, 3, 8, 9, 20})
        for (const int64_t n1 : {0, 1, 2, 5, 6}) {
          const std::vector<int64_t> lengths = n1 ? std::vector{n0, n1} : std::vector{n0};
          cases.push_back({lengths, dft_as_complex, dft_ccs, in_place, 2, gap});
          for (const int32_t format : {dft_ccs, dft_pack, dft_perm})
            cases.push_back({lengths, dft_as_reals, format, in_place, 2, gap});
        }
  for (const bool in_place : {true, false})
    for (const int32_t threads : {1, 8}) {
      cases.push_back({{10, 9}, dft_as_complex, dft_ccs, in_place, 1, 1, threads});
      cases.push_back({{64, 60}, dft_as_complex, dft_ccs, in_place, 1, 1, threads});
      cases.push_back({{2, 400}, dft_as_complex, dft_ccs, in_place, 1, 1, threads});
      cases.push_back({{6, 5, 4}, dft_as_complex, dft_ccs, in_place, 2, 1, threads});
      cases.push_back({{24, 23, 22}, dft_as_complex, dft_ccs, in_place, 1, 1, threads});
      cases.push_back({{4, 3, 5, 2}, dft_as_complex, dft_ccs, in_place, 1, 2, threads});
      cases.push_back({{12, 10, 8, 9}, dft_as_complex, dft_ccs, in_place, 1, 1, threads});
      cases.push_back({{30}, dft_as_reals, dft_perm, in_place, 40, 1, threads});
      for (const int32_t packed : {dft_ccs, dft_pack, dft_perm})
        for (const int64_t n0 : {50, 51}) cases.push_back({{n0, 60}, dft_as_reals, packed, in_place, 1, 3, threads});
      cases.push_back({{30}, dft_as_reals, dft_ccs, in_place, 21, 1, threads, true});
      cases.push_back({{30}, dft_as_complex, dft_ccs, in_place, 21, 1, threads, true});
    }
  for (const real_case& c : cases) {
    check<double>(c, name_of(c));
    check<float>(c, name_of(c) + ", single");
  }
}

TEST(RealTransforms, OutOfPlaceMayGetOneArrayTwice) {
  for (const int64_t n0 : {50, 51})
    for (const int32_t packed : {dft_ccs, dft_pack, dft_perm})
      for (const int32_t threads : {1, 8})
        for (const auto compute : {qor_dft_dfticomputeforward, qor_dft_dfticomputebackward}) {
          test::descriptor d;
          const test::layout l{{1, 52}, 0};
          ASSERT_EQ(
              (test::make<double>(
                  d, {.lengths = {n0, 60}, .in_place = false, .packed = packed, .threads = threads}, dft_real, l, l)),
              0);
          test::inputs random;
          const auto x = random.vector<double>(52 * 62);
          std::vector<double> from = x, apart = x, over = x;
          ASSERT_EQ(compute(d.handle, from.data(), apart.data()) | compute(d.handle, over.data(), over.data()), 0);
          for (int64_t i = 0; i < 52 * 60; ++i)
            ASSERT_TRUE(i % 52 >= n0 || over[i] == apart[i])
                << n0 << " format " << packed << " threads " << threads << " at " << i;
        }
}

// In place the half spectrum takes more room than the reals.
TEST(RealTransforms, LeaveAZeroBehindTheirReals) {
  for (const int32_t half : {dft_as_reals, dft_as_complex})
    for (const int64_t n : {100, 101}) {
      test::descriptor d;
      ASSERT_EQ((test::make<double>(d, {.lengths = {n}, .conjugate_even = half}, dft_real, test::filled({}, {n}),
                    test::filled({}, {n}))),
          0);
      std::vector<double> x(n + 2, 1);
      ASSERT_EQ(qor_dft_dfticomputebackward(d.handle, x.data()), 0);
      EXPECT_EQ(x[n], 0) << n;
    }
}

TEST(RealTransforms, RefuseWhatTheyCannotStore) {
  const auto status = [](std::vector<int64_t> lengths, int32_t half, int32_t packed, test::layout out = {}) {
    test::descriptor d;
    const transform_case c{.lengths = lengths, .conjugate_even = half, .packed = packed};
    return test::make<double>(d, c, dft_real, test::filled({}, lengths), test::filled(out, lengths));
  };
  EXPECT_EQ(status({8, 2}, dft_as_reals, 57), dft_not_served);
  EXPECT_EQ(status({8}, dft_as_complex, 57), 0);
  EXPECT_EQ(status({4, 4, 4}, dft_as_reals, dft_ccs), dft_not_served);
  EXPECT_EQ(status({4, 4}, dft_as_complex, dft_ccs), dft_invalid);   // rows of both sides must stand 2 : 1
}

}  // namespace
}  // namespace qor
