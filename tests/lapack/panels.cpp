// Panels, norms and copies of triangles against the plain loops that say what they compute.
#include "qor_lapack_norms.h"
#include "qor_lapack_panels.h"

#include "core/test_control.h"
#include "numeric/options.h"
#include "support/naive_sum.h"
#include "support/stored_vector.h"

namespace qor {
namespace {

using namespace test;

// Runs the panel, norm and copy routines on small inputs and compares them with reference loops,
// mostly bit for bit, so the loops repeat the order in which terms are added and rounded. Each
// check template draws its inputs, computes the wanted result, calls the routine it was given and
// compares whole buffers, which shows writes beyond the result too. The tests at the end of each
// part supply the routine for each element type. Products also depend on a global reproducibility
// setting, which is set before the call and put back to 1 afterwards.
inline constexpr int64_t unread = 77;                        // increments that nobody looks at

// An array that begins `shift` elements behind 16 bytes, or as many halves of a double complex one, with NaN around
// what is held.
template<class T> struct placed {
  using R = real_of<T>;
  // Holds real parts rather than T, so that a double complex array can begin in the middle of a
  // 16-byte unit.
  std::vector<R> storage;
  T* at;
  placed(int64_t n, int shift) : storage((n + 12) * sizeof(T) / sizeof(R), not_a_number<R>()) {
    // Leaves at least four NaN in front; the loop then moves up to the next multiple of 16 bytes,
    // which takes at most three more floats.
    R* first = storage.data() + 4;
    while (reinterpret_cast<uintptr_t>(first) % 16) ++first;
    // One shift is 4 bytes for float and 8 for the other three: a cfloat moves by 8 / 4 = 2 reals,
    // a whole element, and a cdouble by one real, half an element.
    at = reinterpret_cast<T*>(first + shift * (sizeof(T) == 8 ? 8 / sizeof(R) : 1));
  }
  // The pointer has to lead into the copy's own storage, at the same distance from its start; a
  // plain copy would still point into the other's. It relies on storage being declared before at.
  // The distance is kept, not the alignment, which is enough for the wanted results that are only
  // compared.
  placed(const placed& other)
      : storage(other.storage),
        at(reinterpret_cast<T*>(storage.data() + (reinterpret_cast<R*>(other.at) - other.storage.data()))) {}
};

struct placement {
  int a, x, y;                                               // shifts of the arrays
  int64_t lda;                                               // what is added to an even number of fours
};
// Equal shifts let a, x and y reach a 16-byte boundary in the same row, unequal ones don't. Adding
// 2 to lda keeps all columns of doubles on one alignment (2 to a unit) but not those of floats (4
// to a unit); adding 1 spoils it for both.
const placement placements[] = {
    {0, 0, 0, 0}, {1, 1, 1, 0}, {2, 2, 2, 0}, {3, 3, 3, 0}, {0, 1, 0, 0}, {0, 0, 0, 1}, {0, 0, 0, 2}, {3, 3, 3, 2}};

// Fills only the stored triangle of columns first to last - 1. The other triangle, the other
// columns and the rows below n stay NaN, so a routine that takes an element from there gives a
// NaN.
template<class T> struct triangle_in_memory : placed<T> {
  int64_t n, lda;
  bool upper;
  triangle_in_memory(inputs& in, int64_t n, int64_t lda, int shift, bool upper, int64_t first, int64_t last)
      : placed<T>(lda * n, shift), n(n), lda(lda), upper(upper) {
    for (int64_t j = first; j < last; ++j)
      for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) (*this)(i, j) = in.next<T>();
  }
  T& operator()(int64_t i, int64_t j) { return this->at[i + j * lda]; }
};

// How the rows of a column are summed: lead rows, whole rounds, leftovers.
template<class T> struct panel_orders {
  // The first two are for columns taken one at a time, without and with a common alignment of the
  // arrays; the last is for columns taken in fours.
  sum_order lone, lone_aligned, four;
};
// The argument only selects the overload by its type; its value isn't used.
const panel_orders<float> orders_of(float) { return {{4, 2, 8}, {4, 2, 8}, {4, 1, 4}}; }
// Only for double does the order of a lone column depend on the alignment.
const panel_orders<double> orders_of(double) {
  return {{2, 2, 8}, {2, 2, 8, join::pairs, join::halves, leftover::second_round}, {2, 1, 2}};
}
const panel_orders<cfloat> orders_of(cfloat) { return {{2, 1, 4}, {2, 1, 4}, {2, 1, 2}}; }
const panel_orders<cdouble> orders_of(cdouble) { return {{}, {}, {}}; }

// Checks y = beta y + alpha A x, restricted to a panel of a symmetric or Hermitian A: the last
// min(n, k) columns of an upper triangle or the first ones of a lower. Setting 1 takes columns in
// fours and lines up with 16 bytes; setting 2 takes each column alone, without regard to
// alignment.
template<class T, class Routine> void check_products(const Routine& routine) {
  inputs in(1);
  // Elements in 16 bytes: 4 floats, 2 doubles or cfloats, 1 cdouble.
  constexpr int64_t w = sizeof(T) >= 16 ? 1 : 16 / sizeof(T);
  for (const int setting : {1, 2})
    for (const bool upper : {true, false})
      for (const auto& place : placements)
        for (const int64_t n : {1, 2, 5, 8, 13, 24, 39, 64})
          for (const int64_t k : {int64_t(1), int64_t(3), int64_t(4), int64_t(6), n, n + 1}) {
            // k = n + 1 asks for more columns than there are and is cut to n. Here lda is n
            // rounded up to fours plus the placement's share: n = 5 gives 8, 9 or 10.
            const int64_t width = std::min(n, k), lda = (n + 3) / 4 * 4 + place.lda;
            triangle_in_memory<T> a(in, n, lda, place.a, upper, upper ? n - width : 0, upper ? n : width);
            placed<T> x(n, place.x), y(n, place.y);
            for (int64_t i = 0; i < n; ++i) x.at[i] = in.next<T>(), y.at[i] = in.next<T>();
            // The three cases of beta follow from n: 24 and 39 give one, 1, 13 and 64 give zero,
            // and 2, 5 and 8 a drawn value.
            const T alpha = in.next<T>(), beta = n % 3 == 0 ? T{1} : n % 3 == 1 ? T{} : in.next<T>();
            auto want = y;
            for (int64_t i = 0; i < n; ++i)
              want.at[i] = is_one(beta) ? want.at[i] : is_zero(beta) ? T{} : want.at[i] * beta;
            // A zero beta must overwrite y, not multiply it, or this NaN would survive. It's put
            // in after want was copied and cleared, so that want stays free of it.
            if (is_zero(beta)) y.at[n / 2] = not_a_number<T>();

            core::qor_test_set_reproducibility(setting);
            // The letter x stands for the lower triangle: anything but an upper letter is expected
            // to mean that. Both increments are 77 although x and y are contiguous, so using them
            // would go astray.
            routine(upper ? "u" : "x", &n, &k, &alpha, a.at, &lda, x.at, &unread, &beta, y.at);

            const bool fast = setting == 1;
            const auto orders = orders_of(T{});
            // All three arrays must be equally far from a 16-byte boundary, and lda must carry
            // that over from column to column; otherwise no lead rows are split off.
            const bool aligned = fast && place.a % w == place.x % w && place.a % w == place.y % w && lda % w == 0;
            // The first row of a column that lies on a 16-byte boundary: floats shifted by 1 have
            // it in row 3.
            const int64_t cls = (w - place.a % w) % w;
            // Only the real part of a diagonal element counts. For complex types the imaginary
            // part holds a drawn number, so using it would show.
            const auto d = [&](int64_t j) { return real(a(j, j)); };
            // One pass over rows r0 to end - 1 of column j does two things: it adds the column
            // times alpha x[j] to want, and it returns the product of the conjugated column with
            // x, which is the share of the mirrored triangle. Rows before the common boundary are
            // summed singly first and start off the sum of the rest. With floats shifted by 1 and
            // r0 = 5, lead is ((3 - 5) % 4 + 4) % 4 = 2, so whole rounds begin in row 7.
            const auto sweep = [&](int64_t r0, int64_t end, int64_t j, sum_order order) {
              const int64_t lead = aligned && end > r0 ? std::min(end - r0, ((cls - r0) % w + w) % w) : 0;
              const auto term = [&](int64_t r) { return conj(a(r0 + r, j)) * x.at[r0 + r]; };
              T s{};
              for (int64_t r = 0; r < lead; ++r) s = s + term(r);
              for (int64_t r = r0; r < end; ++r) want.at[r] = want.at[r] + (alpha * x.at[j]) * a(r, j);
              return naive_sum(
                  order, std::max<int64_t>(0, end - r0) - lead, [&](int64_t r) { return term(lead + r); }, s);
            };
            int64_t turn = 0;
            // Blocks of four start at the outer end of the panel: at the right for upper, at the
            // left for lower. With n = 13 and k = 6, upper takes columns 9 to 12 together and
            // leaves 8 and then 7 to the loop for lone columns.
            for (; fast && turn + 4 <= width; turn += 4) {
              const int64_t j = upper ? n - turn - 4 : turn;
              // Multiplies the full 4 x 4 block on the diagonal, taking elements of the missing
              // half as conjugates of their mirror images. Each row starts with its diagonal term.
              // Real types add on top of y at once, complex ones gather the row first and add it
              // to y at the end, which rounds differently.
              const auto square = [&] {
                for (int64_t r = j; r < j + 4; ++r) {
                  T sum = d(r) * (alpha * x.at[r]);
                  if (!is_complex<T>) sum = want.at[r] + sum;
                  for (int64_t c = j; c < j + 4; ++c)
                    if (c != r) sum = sum + (upper == (r < c) ? a(r, c) : conj(a(c, r))) * (alpha * x.at[c]);
                  want.at[r] = is_complex<T> ? want.at[r] + sum : sum;
                }
              };
              // The block on the diagonal comes before the rest of the columns for lower and after
              // it for upper. Both add to the same four elements of want, so swapping them would
              // change the last bits.
              if (!upper) square();
              T s[4];
              for (int c = 0; c < 4; ++c)
                s[c] = upper ? sweep(0, j, j + c, orders.four) : sweep(j + 4, n, j + c, orders.four);
              for (int c = 0; c < 4; ++c) want.at[j + c] = want.at[j + c] + alpha * s[c];
              if (upper) square();
            }
            // Takes what is left after the fours, or with setting 2 the entire panel.
            for (; turn < width; ++turn) {
              const int64_t j = upper ? n - 1 - turn : turn;
              const sum_order order = aligned ? orders.lone_aligned : orders.lone;
              if (upper) {
                const T s = sweep(0, j, j, order);
                // Upper adds the sum before the diagonal term, lower the diagonal term before the
                // sum. The parentheses are part of the expected result.
                want.at[j] = (want.at[j] + alpha * s) + d(j) * (alpha * x.at[j]);
              } else {
                want.at[j] = want.at[j] + d(j) * (alpha * x.at[j]);
                const T s = sweep(j + 1, n, j, order);
                want.at[j] = want.at[j] + alpha * s;
              }
            }
            ASSERT_TRUE(same(y.storage, want.storage))
                << "n = " << n << ", k = " << k << ", setting " << setting << ", upper " << upper << ", a, x, y at "
                << place.a << place.x << place.y << ", lda " << lda;
          }
  // The setting is global, so later tests would otherwise run with 2.
  core::qor_test_set_reproducibility(1);
}
TEST(Panels, ProductsWithVectors) {
  check_products<float>(qor_lapack_ps_ry4_ssymv_nb);
  check_products<double>(qor_lapack_ps_ry4_dsymv_nb);
  check_products<cfloat>(qor_lapack_ps_ry4_chemv_nb);
  check_products<cdouble>(qor_lapack_ps_ry4_zhemv_nb);
}

// Checks A + alpha x y^H + conj(alpha) y x^H on a panel of one triangle. k = 0 must leave
// everything as it was, and k = n + 3 is cut to n columns.
template<class T, class Routine> void check_rank_2(const Routine& routine) {
  inputs in(2);
  for (const bool upper : {true, false})
    for (const int64_t n : {1, 2, 5, 11, 24})
      for (const int64_t k : {int64_t(0), int64_t(1), int64_t(3), n, n + 3}) {
        const int64_t width = std::min(n, k), lda = n + 1;
        triangle_in_memory<T> a(in, n, lda, 0, upper, upper ? n - width : 0, upper ? n : width);
        auto want = a;
        const auto x = in.vector<T>(n), y = in.vector<T>(n);
        const T alpha = in.next<T>();
        routine(upper ? "U" : "L", &n, &k, &alpha, x.data(), &unread, y.data(), &unread, a.at, &lda);
        for (int64_t turn = 0; turn < width; ++turn) {
          const int64_t j = upper ? n - 1 - turn : turn;
          // The x term is added first, and alpha is multiplied into the second vector's element
          // before the product; other groupings round differently.
          for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i)
            want(i, j) = (want(i, j) + x[i] * (alpha * conj(y[j]))) + y[i] * conj(alpha * x[j]);
          // The diagonal of a Hermitian matrix is real, so the drawn imaginary part must be
          // replaced by zero and not merely left alone.
          if constexpr (is_complex<T>) want(j, j).im = 0;
        }
        ASSERT_TRUE(same(a.storage, want.storage)) << n << ' ' << k << ' ' << upper;
      }
}
TEST(Panels, Rank2Updates) {
  check_rank_2<float>(qor_lapack_ps_ry4_ssyr2_nb);
  check_rank_2<double>(qor_lapack_ps_ry4_dsyr2_nb);
  check_rank_2<cfloat>(qor_lapack_ps_ry4_cher2_nb);
  check_rank_2<cdouble>(qor_lapack_ps_ry4_zher2_nb);
}

// Checks C - A B^H - B A^H on a panel of one triangle. Sums aren't gathered: each product is
// subtracted from the element at once, so the expected bits depend on the sequence of the
// products, which in turn depends on the type, the placement and whether two columns are taken
// together.
template<class T, class Routine> void check_rank_2k(const Routine& routine) {
  inputs in(3);
  constexpr bool is_z = std::is_same_v<T, cdouble>;
  for (const bool upper : {true, false})
    for (const int shift : {0, 1, 5})                        // 5: only c moves
      for (const int64_t n : {1, 4, 9, 22})
        for (const int64_t k : {1, 3, 4, 5, 11, 37})
          for (const int64_t nb : {int64_t(1), int64_t(2), int64_t(5), n, n + 1}) {
            const int64_t width = std::min(n, nb), ld = (n + 3) / 4 * 4;
            // Shift 5 gives c a shift of 1 while a and b get 5 % 5 = 0; with 0 and 1 all three
            // move alike.
            triangle_in_memory<T> c(in, n, ld, shift == 5 ? 1 : shift, upper, upper ? n - width : 0, upper ? n : width);
            auto want = c;
            placed<T> a(ld * k, shift % 5), b(ld * k, shift % 5);
            for (int64_t l = 0; l < k; ++l)
              for (int64_t i = 0; i < n; ++i) a.at[i + l * ld] = in.next<T>(), b.at[i + l * ld] = in.next<T>();
            // The null arguments mustn't be read; there is no alpha or beta in the expected
            // update.
            routine(upper ? "U" : "N", nullptr, &n, &k, &nb, nullptr, a.at, &ld, b.at, &ld, nullptr, c.at, &ld);
            // Columns go in pairs if c is placed like a and b; double complex needs them on 16
            // bytes as well.
            const bool by_pairs = is_z ? shift == 0 : shift != 5;
            for (int64_t turn = 0; turn < width; ++turn) {
              const int64_t j = upper ? n - 1 - turn : turn;
              // A column is paired if its partner's turn is below nb, not below width. With n = 9,
              // the last turn 8 counts as paired for nb = 10, though there is no ninth partner,
              // and as single for nb = 9.
              const bool paired = by_pairs && (turn | 1) < nb;
              for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) {
                T& e = want(i, j);
                // The diagonal element of the first column in a pair, which has an order of its
                // own.
                const bool lone = paired && i == j && turn % 2 == 0;
                const auto p = [&](int64_t l) { e = e - a.at[i + l * ld] * conj(b.at[j + l * ld]); };
                const auto q = [&](int64_t l) { e = e - b.at[i + l * ld] * conj(a.at[j + l * ld]); };
                // Products go in rounds of four and then singly: k = 11 gives 0 to 3, 4 to 7, 8, 9
                // and 10.
                for (int64_t l = 0; l < k;) {
                  const int64_t end = l + 4 <= k ? l + 4 : l + 1;
                  // For real types the two products on the diagonal are equal, so one is doubled.
                  // Within a round it runs backwards: k = 5 gives 3, 2, 1, 0 and then 4.
                  if (lone && !is_complex<T>)
                    for (int64_t m = end; m-- > l;) e = e + (T(-2) * b.at[j + m * ld]) * a.at[j + m * ld];
                  else if (is_z && paired && !lone) {
                    for (int64_t m = end; m-- > l;) p(m);
                    for (int64_t m = end; m-- > l;) q(m);
                  } else if (is_z && lone && !upper) {
                    for (int64_t m = l; m < end; ++m) q(m);
                    for (int64_t m = l; m < end; ++m) p(m);
                  } else
                    for (int64_t m = l; m < end; ++m) p(m), q(m);
                  l = end;
                }
              }
            }
            ASSERT_TRUE(same(c.storage, want.storage)) << n << ' ' << k << ' ' << nb << ' ' << upper << ' ' << shift;
          }
}
TEST(Panels, Rank2kUpdates) {
  check_rank_2k<float>(qor_lapack_ps_ry4_ssyr2k_nb);
  check_rank_2k<double>(qor_lapack_ps_ry4_dsyr2k_nb);
  check_rank_2k<cfloat>(qor_lapack_ps_ry4_cher2k_nb);
  check_rank_2k<cdouble>(qor_lapack_ps_ry4_zher2k_nb);
}

// Magnitudes as the norms take them; double complex ones aren't promised to the last bit.
template<class T> real_of<T> size_of(T x) {
  // The squares are formed in the wider type, where a float's can't overflow, and the root is
  // rounded once to R.
  if constexpr (!is_complex<T>) return std::abs(x);
  else {
    const wider<real_of<T>> re = x.re, im = x.im;
    return real_of<T>(std::sqrt(re * re + im * im));
  }
}
template<class R>::testing::AssertionResult near_norm(R got, R want) {
  // A wanted NaN must be met by a NaN, since no distance from it can be small. For a wanted zero
  // the tolerance is zero too.
  return want != want ? same(got, want) : near(got, widen(want), 30 * want * epsilon<R>);
}

// Checks the largest magnitude, the largest column sum, the Frobenius norm and the largest row
// sum, each for all the letters that ask for it, with and without a NaN among the elements.
template<class T, class Routine> void check_general_norms(const Routine& routine) {
  using R = real_of<T>;
  constexpr int W = 16 / sizeof(R);
  const sum_order by_column{W, 8, 8 * W, join::pairs, join::halves, leftover::joined_register};
  inputs in(4);
  for (const int64_t m : {0, 1, 3, 4, 7, 15, 16, 18, 31, 33, 71})
    for (const int64_t n : {0, 1, 4, 6})
      for (const bool with_nan : {false, true}) {
        const int64_t lda = m + 2;
        std::vector<T> a(lda * n + 1, not_a_number<T>());
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i) a[i + j * lda] = in.next<T>();
        // The NaN sits in the middle of the matrix, where a maximum that merely compares would
        // pass over it.
        if (with_nan && m > 0 && n > 0) a[m / 2 + n / 2 * lda] = not_a_number<T>();
        const auto element = [&](int64_t i, int64_t j) { return size_of(a[i + j * lda]); };
        R largest = 0, column = 0, row = 0;
        // The -1 tells whether work was written at all, and the element beyond m whether too much
        // was.
        std::vector<R> rows(m), work(m + 1, -1);
        wider<R> squares = 0;
        for (int64_t j = 0; j < n; ++j) {
          for (int64_t i = 0; i < m; ++i) {
            rows[i] += element(i, j), squares += widen(element(i, j)) * element(i, j);
            largest = std::max(largest, element(i, j));
          }
          R sum = naive_sum(by_column, m, [&](int64_t i) { return element(i, j); }, R{});
          if constexpr (std::is_same_v<T, cfloat>) {         // the last three are rounded once they are added
            const int64_t whole = m / 4 * 4;
            double last = 0;
            for (int64_t i = whole; i < m; ++i) {
              const cfloat x = a[i + j * lda];
              // The magnitude stays in double until it's added, so each row rounds to float once
              // and not twice. For m = 7 these are rows 4 to 6.
              last = float(last + std::sqrt(double(x.re) * x.re + double(x.im) * x.im));
            }
            sum = naive_sum(by_column, whole, [&](int64_t i) { return element(i, j); }, R{}) + float(last);
          }
          if constexpr (std::is_same_v<T, cdouble>) {  // what no whole round takes is added in the wider format
            // With m = 18, rows 16 and 17 are added in long double and the sum is rounded once at
            // the end.
            const int64_t whole = m / 16 * 16;
            long double all = naive_sum(by_column, whole, [&](int64_t i) { return element(i, j); }, R{});
            for (int64_t i = whole; i < m; ++i) all += element(i, j);
            sum = R(all);
          }
          column = std::max(column, sum);
        }
        for (const R sum : rows) row = std::max(row, sum);
        const auto norm = [&](const char* letter) { return routine(letter, &m, &n, a.data(), &lda, work.data()); };
        const struct {
          const char* letters;
          R want;
        } norms[] = {{"Mm", largest}, {"Oo1", column}, {"fFeE", R(std::sqrt(squares))}, {"iI", row}, {"x", 0}};
        for (const auto& each : norms)
          for (const char* letter = each.letters; *letter; ++letter) {
            const R got = norm(letter);
            // A NaN must come through in every norm, while an unknown letter still gives 0. Empty
            // matrices have no room for one and give 0 as well.
            const R want = with_nan && m > 0 && n > 0 && *letter != 'x' ? not_a_number<R>() : each.want;
            EXPECT_TRUE(each.letters[0] == 'f' ? near_norm(got, want) : same(got, want)) << *letter << m << ' ' << n;
            // Only the row sums may touch work. The letter x belongs here because it's tried last,
            // when work has already been filled.
            EXPECT_EQ(work[0] != -1, m > 0 && n > 0 && (*letter == 'i' || *letter == 'I' || *letter == 'x')) << *letter;
          }
        // After the calls work holds the sum of each row, not only their maximum; without columns
        // it was never written.
        for (int64_t i = 0; n > 0 && i < m; ++i) EXPECT_TRUE(same(work[i], rows[i])) << i;
        EXPECT_EQ(work[m], -1);
      }
}
TEST(Norms, General) {
  check_general_norms<float>(qor_lapack_ps_ry4_xslange);
  check_general_norms<double>(qor_lapack_ps_ry4_xdlange);
  check_general_norms<cfloat>(qor_lapack_ps_ry4_xclange);
  check_general_norms<cdouble>(qor_lapack_ps_ry4_xzlange);
}

// Like the general check, for matrices of which one triangle is stored: each element off the
// diagonal counts for its column and, mirrored, for its row.
template<class T, class Routine> void check_triangle_norms(const Routine& routine, bool hermitian) {
  using R = real_of<T>;
  const sum_order by_column{16 / sizeof(R), 2, 8};
  inputs in(5);
  for (const bool upper : {true, false})
    for (const int64_t n : {0, 1, 2, 7, 9, 17, 26}) {
      const int64_t lda = n + 1;
      triangle_in_memory<T> a(in, n, lda, 0, upper, 0, n);
      // The imaginary parts on a Hermitian diagonal are to be ignored, and as NaN they would spoil
      // each norm that took them in.
      if constexpr (is_complex<T>)
        for (int64_t j = 0; hermitian && j < n; ++j) a(j, j).im = not_a_number<R>();
      const auto element = [&](int64_t i, int64_t j) {
        return i == j && hermitian ? std::abs(real(a(i, i))) : size_of(a(i, j));
      };
      R largest = 0, most = 0;
      wider<R> squares = 0;
      std::vector<R> work(n + 1, -1), sums(n);
      for (int64_t j = 0; j < n; ++j) {
        const R own = element(j, j);
        const int64_t first = upper ? 0 : j + 1, rows = upper ? j : n - 1 - j;
        // For lower, sums[j] already holds what the columns to the left gave to row j, so the sum
        // starts from there and is complete after this column. For upper, columns to the right
        // still add to sums[j], so the maximum has to wait until all are done.
        const R sum =
            naive_sum(by_column, rows, [&](int64_t i) { return element(first + i, j); }, upper ? R{} : own + sums[j]);
        for (int64_t i = first; i < first + rows; ++i) {
          sums[i] += element(i, j), largest = std::max(largest, element(i, j));
          squares += 2 * widen(element(i, j)) * element(i, j);
        }
        largest = std::max(largest, own), squares += widen(own) * own;
        // For lower, sums keeps just the part left of the diagonal, and work is compared with
        // that. With n = 2, sums[0] stays 0 and sums[1] is the size of a(1, 0).
        if (upper) sums[j] = own + sum;
        else most = std::max(most, sum);
      }
      for (int64_t j = 0; upper && j < n; ++j) most = std::max(most, sums[j]);
      const auto norm = [&](const char* letter) {
        return routine(letter, upper ? "u" : "N", &n, a.at, &lda, work.data());
      };
      EXPECT_TRUE(same(norm("m"), largest));
      EXPECT_TRUE(near_norm(norm("E"), R(std::sqrt(squares))));
      EXPECT_EQ(norm("q"), 0);
      // None of the norms so far may use work.
      EXPECT_EQ(work[0], -1);
      for (const char* letter : {"1", "o", "I"}) {
        EXPECT_TRUE(same(norm(letter), most)) << letter << n << upper;
        for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(same(work[i], sums[i])) << i;
      }
      if (n > 1) {
        // The corner farthest from the diagonal, within the stored triangle.
        a(upper ? 0 : n - 1, upper ? n - 1 : 0) = not_a_number<T>();
        for (const char* letter : {"M", "1", "F"}) EXPECT_TRUE(std::isnan(norm(letter))) << letter;
      }
    }
}
TEST(Norms, SymmetricAndHermitian) {
  check_triangle_norms<float>(qor_lapack_ps_ry4_xslansy, false);
  check_triangle_norms<double>(qor_lapack_ps_ry4_xdlansy, false);
  check_triangle_norms<cfloat>(qor_lapack_ps_ry4_xclansy, false);
  check_triangle_norms<cdouble>(qor_lapack_ps_ry4_xzlansy, false);
  check_triangle_norms<cfloat>(qor_lapack_ps_ry4_xclanhe, true);
  check_triangle_norms<cdouble>(qor_lapack_ps_ry4_xzlanhe, true);
}
TEST(Norms, DoubleComplexLengthsAreRoundedOnce) {
  inputs in(8);
  const int64_t one = 1, n = 6;
  for (int round = 0; round < 50; ++round) {
    cdouble row[n], square[n * n] = {};
    double scale = 0, squares = 1;  // rounded after each column ...
    long double wide_scale = 0, wide_squares = 1;  // ... or never, on a diagonal
    for (int64_t j = 0; j < n; ++j) {
      const double size = in.next<double>();
      row[j] = square[j * (n + 1)] = {size, 0};
      // Keeps scale^2 * squares equal to the sum of the squares so far. Sizes 3 and 4 give scale 3
      // and squares 1, then scale 4 and squares 0.75^2 + 1 = 1.5625, and 4 * 1.25 = 5. The type of
      // squares decides whether each step is rounded to double.
      const auto add = [t = std::abs((long double)size)](auto& scale, auto& squares) {
        const long double ratio = t > scale ? scale / t : t / scale;
        squares = t > scale ? squares * ratio * ratio + 1 : squares + ratio * ratio;
        if (t > scale) scale = t;
      };
      add(scale, squares), add(wide_scale, wide_squares);
    }
    EXPECT_EQ(
        qor_lapack_ps_ry4_xzlange("F", &one, &n, row, &one, nullptr), double(scale * std::sqrt((long double)squares)));
    EXPECT_EQ(
        qor_lapack_ps_ry4_xzlanhe("F", "U", &n, square, &n, nullptr), double(wide_scale * std::sqrt(wide_squares)));
  }
}

TEST(Norms, MagnitudesKeepTheirRange) {
  const int64_t one = 1, two = 2;
  double work[2];
  // Squaring these directly would overflow or vanish in double, though the lengths 5e200 and
  // 5e-200 are ordinary numbers. The zeros must give 0, not the NaN of a division by a zero scale.
  const cdouble large[] = {{1e200, 1e200}, {3e200, 4e200}}, small[] = {{3e-200, -4e-200}, {0, 5e-324}}, zeros[2] = {};
  EXPECT_DOUBLE_EQ(qor_lapack_ps_ry4_xzlange("M", &two, &one, large, &two, work), 5e200);
  EXPECT_DOUBLE_EQ(qor_lapack_ps_ry4_xzlange("1", &two, &one, small, &two, work), 5e-200);
  EXPECT_DOUBLE_EQ(qor_lapack_ps_ry4_xzlange("F", &two, &one, small, &two, work), 5e-200);
  EXPECT_EQ(qor_lapack_ps_ry4_xzlange("I", &two, &one, zeros, &two, work), 0);
  // The first length, about 4.2e38, is beyond the largest float and so becomes infinity; the
  // second has squares too small for float.
  const cfloat single[] = {{3e38f, 3e38f}, {3e-30f, 4e-30f}};
  EXPECT_EQ(qor_lapack_ps_ry4_xclange("M", &one, &one, single, &one, nullptr), INFINITY);
  EXPECT_FLOAT_EQ(qor_lapack_ps_ry4_xclange("M", &one, &one, single + 1, &one, nullptr), 5e-30f);
  const double infinite[] = {INFINITY, 1, 2, INFINITY};
  EXPECT_EQ(qor_lapack_ps_ry4_xdlange("F", &two, &one, infinite, &two, work), INFINITY);
  EXPECT_TRUE(std::isnan(qor_lapack_ps_ry4_xdlange("F", &two, &two, infinite, &two, work)));  // two such columns
}

// Checks B = beta B + alpha A on a triangle or trapezoid, once into a full matrix and once into
// packed storage. A letter that is neither triangle changes nothing, and m = -1 counts as no rows.
template<class T, class Full, class Packed> void check_copies(const Full& full, const Packed& packed) {
  inputs in(6);
  for (const char uplo : {'U', 'l', 'x'})
    for (const int64_t m : {-1, 0, 1, 2, 5, 11, 19})
      for (const int64_t n : {0, 1, 3, 11, 20}) {
        const int64_t rows = std::max<int64_t>(m, 0), lda = rows + 1, ldb = rows + 2;
        const auto a = in.vector<T>(lda * n + 1), old = in.vector<T>(ldb * n + 1);
        auto b = old, want = old, ap = old, want_packed = old;
        const T alpha = in.next<T>(), beta = in.next<T>();
        // Counts only the elements inside the triangle, so the packed form has no holes: upper
        // with m = 2 and n = 3 takes 1 + 2 + 2 = 5. What lies behind must keep its old values.
        int64_t next = 0;
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < rows; ++i)
            if (uplo == 'U' ? i <= j : uplo == 'l' && i >= j) {
              const T add = a[i + j * lda] * alpha;
              want[i + j * ldb] = want[i + j * ldb] * beta + add;
              want_packed[next] = want_packed[next] * beta + add, ++next;
            }
        full(&uplo, &m, &n, a.data(), &lda, &alpha, b.data(), &ldb, &beta);
        packed(&uplo, &m, &n, a.data(), &lda, &alpha, ap.data(), &beta);
        ASSERT_TRUE(same(b, want)) << uplo << m << ' ' << n;
        ASSERT_TRUE(same(ap, want_packed)) << uplo << m << ' ' << n;
      }
}
TEST(TriangleCopies, AddScaledTriangles) {
  check_copies<float>(qor_lapack_ps_ry4_slacpy2, qor_lapack_ps_ry4_slacpy3);
  check_copies<double>(qor_lapack_ps_ry4_dlacpy2, qor_lapack_ps_ry4_dlacpy3);
  check_copies<cfloat>(qor_lapack_ps_ry4_clacpy2, qor_lapack_ps_ry4_clacpy3);
  check_copies<cdouble>(qor_lapack_ps_ry4_zlacpy2, qor_lapack_ps_ry4_zlacpy3);
}

TEST(TriangleCopies, PackedSymmetricUpdate) {
  inputs in(7);
  for (const bool upper : {true, false})
    for (const int64_t n : {0, 1, 4, 9})
      for (const int64_t inc : {1, -1, 2, 0}) {
        stored_vector<cfloat> x(in, n, inc);
        if (n == 9 && inc != 0) x[4] = {0, -0.f};  // its column stays as it is, a NaN in it too
        const cfloat alpha = in.next<cfloat>(), none = {0, -0.f};
        auto ap = in.vector<cfloat>(n * (n + 1) / 2 + 1);
        int64_t k = 0;
        // Both places are in column 4, whose x is zero: the upper column starts at 1 + 2 + 3 + 4 =
        // 10, the lower at 9 + 8 + 7 + 6 = 30.
        if (n == 9) ap[upper ? 12 : 31] = not_a_number<cfloat>();
        auto want = ap;
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i, ++k)
            if (!is_zero(x[j])) want[k] = want[k] + x[i] * (alpha * x[j]);
        // A zero alpha, here with a negative zero part, must change nothing, so want has no step
        // for this call.
        qor_lapack_ps_ry4_cspr(upper ? "u" : "N", &n, &none, x.x, &inc, ap.data());
        qor_lapack_ps_ry4_cspr(upper ? "u" : "N", &n, &alpha, x.x, &inc, ap.data());
        ASSERT_TRUE(same(ap, want)) << n << ' ' << inc << ' ' << upper;
      }
}

}  // namespace
}  // namespace qor
