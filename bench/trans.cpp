/*
 * Times scaled copies, transpositions and sums of matrices stored by rows, beside a plain memcpy.
 * The routines template maps an element type to its library calls, measure runs ten variants in
 * turn and prints a row for each, and BENCH goes through the sizes for four element types.
 */
#include "qor_trans.h"

#include <cstring>

#include "bench.h"

using namespace qor;

namespace {

// Left undefined, so that an element type without a ROUTINES entry fails to compile.
template<class T> struct routines;
#define ROUTINES(p, T)                                                \
  template<> struct routines<T> {                                     \
    static constexpr char letter = #p[0];                             \
    static constexpr auto copy = qor_trans_ry4_qor_##p##omatcopy;     \
    static constexpr auto in_place = qor_trans_ry4_qor_##p##imatcopy; \
    static constexpr auto add = qor_trans_ry4_qor_##p##omatadd;       \
  };
QOR_FOR_ALL(ROUTINES)

// Shares are of memcpy of the same bytes, timed in turn with the rest.
template<class T> void measure(uint64_t n, uint64_t gap) {
  const uint64_t ld = n + gap, bytes = n * ld * sizeof(T);
  // Both start as zeros and stay so, which keeps the repeated doubling in place from running into
  // overflow.
  std::vector<T> a(n * ld), b(n * ld);
  const T one{1}, two{2};
  using r = routines<T>;
  const auto times = bench::side_by_side([&] { std::memcpy(b.data(), a.data(), bytes); },
      [&] { r::copy('R', 'T', n, n, as_scalar(one), a.data(), ld, b.data(), ld); },
      [&] { r::copy('R', 'T', n, n, as_scalar(two), a.data(), ld, b.data(), ld); },
      [&] { r::copy('R', 'N', n, n, as_scalar(one), a.data(), ld, b.data(), ld); },
      [&] { r::copy('R', 'N', n, n, as_scalar(two), a.data(), ld, b.data(), ld); },
      [&] { r::in_place('R', 'T', n, n, as_scalar(one), a.data(), ld, ld); },
      [&] { r::copy('R', 'T', n, n / 2, as_scalar(two), a.data(), n / 2, b.data(), n); },
      [&] { r::in_place('R', 'T', n, n / 2, as_scalar(two), a.data(), n / 2, n); },
      [&] { r::add('R', 'N', 'N', n, n, as_scalar(one), a.data(), ld, as_scalar(two), a.data(), ld, b.data(), ld); },
      [&] { r::add('R', 'N', 'T', n, n, as_scalar(one), a.data(), ld, as_scalar(two), a.data(), ld, b.data(), ld); });
  // In the order of the lambdas above, since times and names are matched by index. memcpy has to
  // stay first: times[0] sets the limit for the rows.
  const char* names[] = {"memcpy", "transpose", "transpose scaled", "copy", "copy scaled", "transpose in place",
      "transpose half", "half in place", "add", "add transposed"};
  const std::string size = "n = " + std::to_string(n) + ", ld = " + std::to_string(ld);
  // The factor 2 counts a byte once as read and once as written: n = 2000 in double is 32,000,000
  // bytes and counts 64,000,000.
  for (std::size_t i = 0; i < times.size(); ++i)
    bench::row(std::string(names[i]) + " " + r::letter, size, times[i], 2.0 * bytes, bench::unit::bytes,
        2.0 * bytes / times[0]);
}

}  // namespace

BENCH(trans) {
  // The first entry spells out std::pair to fix the type of the list; the braced ones after it
  // cannot be deduced.
  for (const auto& [n, gap] : {std::pair{10, 0}, {64, 0}, {300, 0}, {2000, 0}, {2001, 0}, {4096, 0}}) {
    measure<float>(n, gap);
    measure<double>(n, gap);
    measure<cfloat>(n, gap);
    measure<cdouble>(n, gap);
  }
}
