// The primitive layer: transforms of any length, its packed formats and statuses, and the linear convolution.
#include "core/test_control.h"
#include "primitives/any_length.h"
#include "primitives/linear_convolution.h"
#include "primitives/pum_dft.h"
#include "support/exact_transform.h"

namespace qor {
using namespace primitives;

namespace {

using test::error_meter, test::exact_bins;

// Lets a test written for a complex type reach the entry points of its precision: letters z and d
// for cdouble, c and s for cfloat. The complex type is the key for real transforms too.
template<class T> struct routines;
#define ROUTINES(T, c, r)                                                                                            \
  template<> struct routines<T> {                                                                                    \
    static constexpr auto init = pum_dft_##c##_init, split_init = pum_dft_##c##_split_init,                          \
                          real_init = pum_dft_##r##_init;                                                            \
    static constexpr auto free = pum_dft_##c##_free, split_free = pum_dft_##c##_split_free,                          \
                          real_free = pum_dft_##r##_free;                                                            \
    static constexpr auto fwd = pum_dft_##c##_fwd, inv = pum_dft_##c##_inv;                                          \
    static constexpr auto split_fwd = pum_dft_##c##_split_fwd, split_inv = pum_dft_##c##_split_inv;                  \
    static constexpr auto perm = pum_dft_##r##_fwd_perm, pack = pum_dft_##r##_fwd_pack, ccs = pum_dft_##r##_fwd_ccs; \
    static constexpr auto inv_perm = pum_dft_##r##_inv_perm, inv_ccs = pum_dft_##r##_inv_ccs;                        \
    static constexpr auto convolve = pum_conv_##r##_1d;                                                              \
  };
ROUTINES(cdouble, z, d)
ROUTINES(cfloat, c, s)

template<class T> void check_length(int64_t n) {
  using R = real_of<T>;
  using call = routines<T>;
  test::inputs random{unsigned(n)};
  const auto x = random.vector<T>(n);
  pum_dft_spec *spec, *split, *real;
  // The three specs have different scalings, which the checks allow for: the complex results are
  // compared as they are, the split ones are multiplied by sqrt(n), and a real round trip needs
  // nothing, as its inverse divides by n.
  ASSERT_EQ(call::init(&spec, int32_t(n), pum_unscaled, 0), 0) << n;
  ASSERT_EQ(call::split_init(&split, int32_t(n), pum_both_by_root, 0), 0) << n;
  ASSERT_EQ(call::real_init(&real, int32_t(n), pum_inverse_by_n, 0), 0) << n;
  for (const int sign : {-1, 1}) {
    const auto bins = exact_bins(x, sign);
    std::vector<T> y(n), z = x;
    ASSERT_EQ((sign < 0 ? call::fwd : call::inv)(x.data(), y.data(), spec, nullptr), 0);
    ASSERT_EQ((sign < 0 ? call::fwd : call::inv)(z.data(), z.data(), spec, nullptr), 0);
    EXPECT_TRUE(test::same(y, z)) << n << ": in place differs";
    std::vector<R> re(n), im(n);
    // The split transform runs in place and overwrites its input, so re and im are filled anew for
    // each sign.
    for (int64_t k = 0; k < n; ++k) re[k] = x[k].re, im[k] = x[k].im;
    ASSERT_EQ(
        (sign < 0 ? call::split_fwd : call::split_inv)(re.data(), im.data(), re.data(), im.data(), split, nullptr), 0);
    error_meter error, split_error;
    const long double root = std::sqrt(static_cast<long double>(n));
    for (const auto& [k, want] : bins)
      error.add(y[k], want), split_error.add(test::wide{re[k] * root, im[k] * root}, want);
    EXPECT_LT(error.reading(test::epsilon<T>, n), 1.5) << n << " sign " << sign;
    EXPECT_LT(split_error.reading(test::epsilon<T>, n), 1.5) << n << " split, sign " << sign;
  }

  // Real data: the three formats agree, and the way back leads to where it began.
  std::vector<T> reals(n);
  // CCS stores n / 2 + 1 whole bins, imaginary zeros included, which takes n + 2 reals for even n
  // and n + 1 for odd n. PERM and PACK leave those zeros out and fit in n.
  std::vector<R> r(n), perm(n), pack(n), ccs(n + 2), back(n);
  for (int64_t k = 0; k < n; ++k) r[k] = x[k].re, reals[k] = {r[k], 0};
  ASSERT_EQ(call::perm(r.data(), perm.data(), real, nullptr), 0);
  ASSERT_EQ(call::pack(r.data(), pack.data(), real, nullptr), 0);
  ASSERT_EQ(call::ccs(r.data(), ccs.data(), real, nullptr), 0);
  for (const auto& [forwards, want] : {std::pair{call::perm, &perm}, {call::pack, &pack}, {call::ccs, &ccs}}) {
    // In place the buffer must have room for the output, so it grows to n + 2 for CCS.
    std::vector<R> y = r;
    y.resize(want->size());
    ASSERT_EQ(forwards(y.data(), y.data(), real, nullptr), 0);
    EXPECT_TRUE(test::same(y, *want)) << n << ": real in place differs";
  }
  error_meter error;
  for (const auto& [k, want] : exact_bins(reals, -1)) {
    // Bins above the middle are conjugates of bins below it, and none of the three formats stores
    // them.
    if (2 * k > n) continue;
    const bool real_bin = k == 0 || 2 * k == n;
    error.add(T{ccs[2 * k], ccs[2 * k + 1]}, want);
    EXPECT_TRUE(!real_bin || ccs[2 * k + 1] == 0);
    // The place of the real part of bin k. PACK has bin 0 at 0 and bin k at 2 * k - 1. PERM does
    // the same for odd n, but for even n it has the middle bin at 1 and bin k at 2 * k. For n = 6,
    // bin 2 is at 4 in PERM and at 3 in PACK, and bin 3 is at 1 and at 5.
    const int64_t in_perm = n % 2        ? std::max<int64_t>(2 * k - 1, 0)
                            : 2 * k == n ? 1
                                         : 2 * k,
                  in_pack = std::max<int64_t>(2 * k - 1, 0);
    EXPECT_EQ(perm[in_perm], ccs[2 * k]);
    EXPECT_EQ(pack[in_pack], ccs[2 * k]);
    // real_bin comes first, because the two real bins have no imaginary place in PERM and PACK:
    // the next element belongs to another bin or is past the end.
    EXPECT_TRUE(real_bin || (perm[in_perm + 1] == ccs[2 * k + 1] && pack[in_pack + 1] == ccs[2 * k + 1]))
        << n << ' ' << k;
  }
  EXPECT_LT(error.reading(test::epsilon<T>, n), 1.5) << n << " real";
  for (const bool from_ccs : {false, true}) {
    ASSERT_EQ(from_ccs ? call::inv_ccs(ccs.data(), back.data(), real, nullptr)
                       : call::inv_perm(perm.data(), back.data(), real, nullptr),
        0);
    auto y = from_ccs ? ccs : perm;
    ASSERT_EQ((from_ccs ? call::inv_ccs : call::inv_perm)(y.data(), y.data(), real, nullptr), 0);
    // y has n + 2 elements if it began as CCS, so the length compared is that of back.
    EXPECT_TRUE(std::equal(back.begin(), back.end(), y.begin())) << n << ": real inverse in place differs";
    // The bound grows with log2(n), and the added one keeps it above zero at n = 1. For n = 1024
    // it is 4 * 11 = 44 epsilons.
    for (int64_t k = 0; k < n; ++k)
      ASSERT_NEAR(back[k], r[k], 4 * test::epsilon<T> * (std::log2(n) + 1)) << n << ' ' << k;
  }
  call::free(spec), call::split_free(split), call::real_free(real);
}

TEST(PrimitiveLayer, TransformsEveryLengthAccurately) {
  for (int64_t n = 1; n <= 300; ++n) check_length<cdouble>(n), check_length<cfloat>(n);
  // Longer ones: every grid, and passes of every kind.
  for (const int64_t n : {308, 310, 312, 315, 320, 322, 324, 328, 330, 344, 350, 360, 364, 374, 375, 378, 384, 396, 400,
           405, 406, 416, 418, 432, 434, 442, 450, 462, 468, 480, 484, 486, 490, 494, 500, 504, 512, 540, 550, 560, 572,
           578, 625, 660, 672, 700, 729, 750, 770, 793, 798, 1000, 1009, 1020, 1024, 1050, 1250, 1260, 1323, 1350, 1728,
           1800, 1830, 2018, 2250, 2744, 3087, 3125, 4096, 10648, 3 * 5 * 7 * 11 * 13, 32768, 65536, 65537, 100000,
           2 * 65537, 999983, 1 << 20})
    check_length<cdouble>(n), check_length<cfloat>(n);
}

// Callers rely on the rounding of codelets, scaled ones among them, and on their needing no memory.
template<class T> void check_short_length(int32_t n, int32_t scaling) {
  using R = real_of<T>;
  using call = routines<T>;
  pum_dft_spec *spec, *split, *real;
  ASSERT_EQ(call::init(&spec, n, scaling, 0) | call::split_init(&split, n, scaling, 0) |
                call::real_init(&real, n, scaling, 0),
      0);
  test::inputs random;
  const auto x = random.vector<R>(2 * n);
  // Results are compared for equality, not closeness, so this factor has to round to the value the
  // library uses. The root is taken in double and rounded once; the quotient is formed in R.
  const R scale = scaling == pum_both_by_root ? R(1 / std::sqrt(double(n))) : 1 / R(n);
  // From here the library's next request for memory fails. The runs get no buffer either, so a
  // status of 0 shows that they needed none. The specs have to be made before this.
  core::qor_test_fail_allocation(1);
  for (const bool forward : {true, false}) {
    // Tells whether this direction carries the factor: both do under pum_both_by_root, one under
    // each scaling by n, neither under pum_unscaled.
    const bool scaled = scaling == pum_both_by_root || scaling == (forward ? pum_forward_by_n : pum_inverse_by_n);
    // Adding !scaled relies on a plain variant being numbered right after its scaled one. With
    // pum_forward_by_n, forward adds 0 and inverse adds 1.
    const int variant = (forward ? codelet_forward_scaled : codelet_inverse_scaled) + !scaled;
    const auto entry = [&](int layout) { return codelet_of<R>(n, layout + variant); };
    // got starts as 2 * n zeros, as reals does, so the upper half of a real result must stay
    // untouched to agree.
    const auto check = [&](const std::vector<R>& want, const auto& run) {
      std::vector<R> got(2 * n);
      EXPECT_EQ(run(got.data()), 0);
      EXPECT_TRUE(test::same(got, want)) << n << (forward ? " forward" : " inverse") << ", scaling " << scaling;
    };
    std::vector<R> z(2 * n), parts(2 * n), reals(2 * n);
    scaled ? entry(codelet_complex).scaled(x.data(), z.data(), scale)
           : entry(codelet_complex).plain(x.data(), z.data());
    scaled ? entry(codelet_split).split_scaled(x.data(), &x[n], parts.data(), &parts[n], scale)
           : entry(codelet_split).split(x.data(), &x[n], parts.data(), &parts[n]);
    check(z, [&](R* y) {
      return (forward ? call::fwd : call::inv)(
          reinterpret_cast<const T*>(x.data()), reinterpret_cast<T*>(y), spec, nullptr);
    });
    check(parts,
        [&](R* y) { return (forward ? call::split_fwd : call::split_inv)(x.data(), &x[n], y, y + n, split, nullptr); });
    if (n == 32) continue;                                         // reals have a grid there
    scaled ? entry(codelet_real).scaled(x.data(), reals.data(), scale)
           : entry(codelet_real).plain(x.data(), reals.data());
    check(reals, [&](R* y) { return (forward ? call::perm : call::inv_perm)(x.data(), y, real, nullptr); });
  }
  // No request has sprung the trap if the test passes, so it must be disarmed or the next init
  // would fail.
  core::qor_test_fail_allocation(0);
  call::free(spec), call::split_free(split), call::real_free(real);
}

TEST(PrimitiveLayer, RunsOneCodeletForShortLengths) {
  for (const int32_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 32})
    for (const int32_t scaling : {pum_forward_by_n, pum_inverse_by_n, pum_both_by_root, pum_unscaled})
      check_short_length<cdouble>(n, scaling), check_short_length<cfloat>(n, scaling);
}

TEST(PrimitiveLayer, ReportsWhatItCannotDo) {
  pum_dft_spec* spec = nullptr;
  int32_t a, b, c;
  // The length 0 is wrong as well, so this also fixes the order: a null pointer is reported before
  // a bad size.
  EXPECT_EQ(pum_dft_z_init(nullptr, 0, 8, 0), pum_null_pointer);
  EXPECT_EQ(pum_dft_z_init(&spec, 0, 8, 0), pum_bad_size);
  EXPECT_EQ(pum_dft_z_init(&spec, 8, 3, 0), pum_bad_flag);
  // This is 2 above 1 << 26, yet 1 << 27 is accepted further down: the factors of a length count,
  // not its size alone.
  EXPECT_EQ(pum_dft_z_init(&spec, (1 << 26) + 2, 8, 0), pum_bad_size);
  EXPECT_EQ(pum_dft_z_get_size(1 << 28, 8, 0, &a, &b, &c), pum_too_long);
  // Lengths too long for a chirp: a prime, and those with one and two large factors.
  const struct {
    // 33554467 is 35 above 1 << 25 and 67108879 is 15 above 1 << 26. Double refuses both primes,
    // single the second alone. Likewise 97 << 20 is refused in double, though 97 << 19 is not.
    int32_t n, in_double, in_single;
  } lengths[] = {{33554467, pum_bad_size, 0}, {97 << 19, 0, 0}, {97 * 97 << 12, pum_bad_size, 0},
      {97 * 531441, pum_bad_size, 0}, {67108879, pum_bad_size, pum_bad_size}, {97 << 20, pum_bad_size, 0},
      {67 * 2 * 531441, pum_bad_size, pum_bad_size}};
  for (const auto& [n, in_double, in_single] : lengths) {
    EXPECT_EQ(pum_dft_z_get_size(n, 8, 0, &a, &b, &c), in_double) << n;
    EXPECT_EQ(pum_dft_c_get_size(n, 8, 0, &a, &b, &c), in_single) << n;
  }
  // What is within the limits finds a road in every layout.
  for (const int32_t n : {1 << 26, 1 << 27, 127 << 18, 33500009})
    for (const auto size : {pum_dft_z_get_size, pum_dft_z_split_get_size, pum_dft_d_get_size, pum_dft_c_get_size,
             pum_dft_c_split_get_size, pum_dft_s_get_size})
      EXPECT_EQ(size(n, 8, 0, &a, &b, &c), 0) << n;
  for (const auto size : {pum_dft_d_get_size, pum_dft_c_get_size, pum_dft_c_split_get_size, pum_dft_s_get_size})
    EXPECT_EQ(size(1 << 28, 8, 0, &a, &b, &c), 0);
  EXPECT_EQ(pum_dft_s_get_size(1 << 29, 8, 0, &a, &b, &c), 0);
  EXPECT_EQ(pum_dft_c_get_size(67000019, 8, 0, &a, &b, &c), 0);
  // Init asks for memory at least twice, and either refusal must come back as a status. A refusal
  // uses up the trap, so the init after the loop succeeds without a reset.
  for (const int failing : {1, 2}) {
    core::qor_test_fail_allocation(failing);
    EXPECT_EQ(pum_dft_d_init(&spec, 1000, 8, 0), pum_no_memory);
  }
  ASSERT_EQ(pum_dft_z_init(&spec, 130, 8, 0), 0);
  cdouble x[130] = {};
  double y[130] = {};
  // The input is null too, so this fixes that the kind of the spec is checked before the data
  // pointers.
  EXPECT_EQ(pum_dft_d_fwd_perm(nullptr, y, spec, nullptr), pum_other_kind);
  EXPECT_EQ(pum_dft_z_fwd(nullptr, x, spec, nullptr), pum_null_pointer);
  EXPECT_EQ(pum_dft_z_fwd(x, x, nullptr, nullptr), pum_null_pointer);
  // Without a buffer from the caller, a transform of length 130 asks for one itself, and that
  // request fails.
  core::qor_test_fail_allocation(1);
  EXPECT_EQ(pum_dft_z_fwd(x, x, spec, nullptr), pum_no_memory);
  // The wrong free must refuse and leave the spec whole, or the right one after it would work on
  // freed memory.
  EXPECT_EQ(pum_dft_c_free(spec), pum_other_kind);
  EXPECT_EQ(pum_dft_z_free(spec), 0);
}

// Lengths whose tables or buffer would outgrow a block of memory take other roads: here small blocks show them.
template<class T> void check_cramped(int64_t n, int64_t tables, int64_t buffer) {
  any_length<T> roads[2];
  ASSERT_EQ(roads[0].choose(n), 0);
  // If the road chosen with the default limits fitted the small ones, the second choice would show
  // nothing new, so the case must exceed at least one of them.
  EXPECT_TRUE(roads[0].table_bytes() > tables * int64_t(sizeof(T)) || roads[0].buffer_length() > buffer);
  ASSERT_EQ(roads[1].choose(n, tables * sizeof(T), buffer * sizeof(T)), 0);
  EXPECT_LE(roads[1].table_bytes(), tables * int64_t(sizeof(T)));
  EXPECT_LE(roads[1].buffer_length(), buffer);
  // The extra element covers a byte count that isn't a multiple of sizeof(T).
  std::vector<T> table(roads[1].table_bytes() / sizeof(T) + 1), work(roads[1].buffer_length());
  // fill_tables() borrows the work buffer, so that has to exist before the tables do; run() uses
  // it again later.
  roads[1].fill_tables(reinterpret_cast<char*>(table.data()), work.data());
  test::inputs random;
  const auto x = random.vector<T>(n);
  for (const direction way : {forward, backward}) {
    std::vector<T> y(n);
    roads[1].run(x.data(), y.data(), work.data(), way);
    error_meter error;
    for (const auto& [k, want] : exact_bins(x, way == forward ? -1 : 1)) error.add(y[k], want);
    EXPECT_LT(error.reading(test::epsilon<T>, n), 1.5) << n << (way == forward ? " forward" : " backward");
  }
}

TEST(PrimitiveLayer, FindsARoadWhereMemoryBlocksAreShort) {
  // 1 << 18 is 262144 and 97 << 11 is 198656, so their buffers of 140000 and 110000 are shorter
  // than the data itself.
  const struct {
    int64_t length, tables, buffer;                                // in elements
  } cases[] = {{100003, 420000, 400000}, {127 << 10, 200000, 200000}, {1 << 18, 140000, 140000},
      {1 << 18, 80000, 140000}, {97 << 11, 110000, 110000}};
  for (const auto& [n, tables, buffer] : cases)
    check_cramped<cdouble>(n, tables, buffer), check_cramped<cfloat>(n, tables, buffer);
}

template<class T> void check_convolution(int32_t na, int32_t nb) {
  using R = real_of<T>;
  test::inputs random;
  const auto a = random.vector<R>(na), b = random.vector<R>(nb);
  // Starts as NaN, so a result that isn't written fails the comparison.
  std::vector<R> got(na + nb - 1, test::not_a_number<R>());
  ASSERT_EQ(routines<T>::convolve(a.data(), na, b.data(), nb, got.data()), 0);
  for (int64_t k = 0; k < na + nb - 1; ++k) {
    double want = 0;
    // j runs over the pairs that exist for this k. With na = 3, nb = 2 and k = 3 it starts and
    // ends at 1, which leaves a[2] * b[1].
    for (int64_t j = std::max<int64_t>(0, k - na + 1); j < nb && j <= k; ++j) want += double(a[k - j]) * b[j];
    // A result has at most min(na, nb) terms and the bound grows with the root of that: for 300 x
    // 100 it is 80 * sqrt(101), about 804 epsilons.
    ASSERT_NEAR(got[k], want, 20 * test::epsilon<R> * std::sqrt(double(std::min(na, nb)) + 1) * 4)
        << na << " x " << nb << " at " << k;
  }
}

TEST(LinearConvolution, EqualsTheSumOnEveryRoad) {
  for (const auto& [na, nb] : {std::pair{1, 1}, {3, 2}, {5, 9}, {300, 100}, {1000, 63}, {10000, 10}, {9, 5000},
           {400, 200}, {1000, 64}, {64, 5000}, {2000, 900}})
    check_convolution<cdouble>(na, nb), check_convolution<cfloat>(na, nb);
  double x[2] = {1, 2};
  EXPECT_EQ(pum_conv_d_1d(x, 0, nullptr, 1, x), pum_null_pointer);
  EXPECT_EQ(pum_conv_d_1d(x, 0, x, 1, x), pum_bad_size);
  const std::vector<double> long_one(1000, 1);
  std::vector<double> to(1999);
  // Three requests of a long convolution are refused in turn. What was obtained before the refused
  // one has to be given back, so the count must return to this value.
  const int64_t before = core::qor_test_blocks_in_use();
  for (int n = 1; n <= 3; ++n) {
    core::qor_test_fail_allocation(n);
    EXPECT_EQ(pum_conv_d_1d(long_one.data(), 1000, long_one.data(), 1000, to.data()), pum_no_memory);
    EXPECT_EQ(core::qor_test_blocks_in_use(), before);
  }
  core::qor_test_fail_allocation(0);
}

}  // namespace
}  // namespace qor
