// The eigenproblem of a small real matrix: balance it, reduce it to Hessenberg form, find its Schur form and the
// eigenvectors of that, and take every step back.
#include <algorithm>

#include "columns.h"
#include "eigen.h"
#include "numeric/options.h"
#include "qor_core.h"
#include "qor_lapack_eigen.h"
#include "reflector.h"
#include "rotate.h"

namespace qor::lapack {
namespace {

// What balancing did to a matrix: outside the block, record[j] is the row and column that changed places with j;
// inside, what row j was multiplied by and column j divided.
struct balanced {
  int64_t n;
  double* record;
  active_block block;

  static void exchange(real_matrix a, active_block block, int64_t n, int64_t j, int64_t m) {
    if (j == m) return;
    swap(block.end, &a(0, j), 1, &a(0, m), 1);
    swap(n - block.first, &a(j, block.first), a.ld, &a(m, block.first), a.ld);
  }

  // Eigenvalues that stand alone in their row go to the end, those alone in their
  // column to the front. False if none is left.
  bool isolate(real_matrix a) {
    auto& [first, end] = block;
    const auto alone = [&](int64_t j, int64_t from, bool in_row) {
      for (int64_t i = from; i < end; ++i)
        if (i != j && (in_row ? a(j, i) : a(i, j)) != 0) return false;
      return true;
    };
    for (int64_t j = end - 1; j >= 0;)
      if (alone(j, 0, true)) {
        record[end - 1] = double(j);
        exchange(a, block, n, j, end - 1);
        if (end == 1) return false;
        j = --end - 1;
      } else --j;
    for (int64_t j = first; j < end;)
      if (alone(j, first, false)) {
        record[first] = double(j);
        exchange(a, block, n, j, first);
        j = ++first;
      } else ++j;
    return true;
  }

  // Powers of two that bring each row of the block and its column near to the same length. False for a NaN.
  bool scale(real_matrix a) const {
    constexpr double top = 0x1p969, bottom = 0x1p-970;
    const auto [first, end] = block;
    std::fill(record + first, record + end, 1.);
    for (bool again = true; again;) {
      again = false;
      for (int64_t i = first; i < end; ++i) {
        double c = nrm2(end - first, &a(first, i), 1), r = nrm2(end - first, &a(i, first), a.ld);
        if (c + r != c + r) return false;
        if (c == 0 || r == 0) break;
        double most_c = 0, most_r = 0;
        for (int64_t k = 0; k < end; ++k) most_c = std::max(most_c, std::abs(a(k, i)));
        for (int64_t k = first; k < n; ++k) most_r = std::max(most_r, std::abs(a(i, k)));
        const double sum = c + r;
        double factor = 1;
        while (c < r / 2 && std::max({factor, c, most_c}) < top && std::min(r / 2, most_r) > bottom)
          factor *= 2, c *= 2, most_c *= 2, r /= 2, most_r /= 2;
        while (c / 2 >= r && std::max(r, most_r) < top && std::min({factor, c / 2, most_c}) > bottom)
          factor /= 2, c /= 2, most_c /= 2, r *= 2, most_r *= 2;
        double& all = record[i];
        if (c + r >= 0.95 * sum || (factor < 1 && all < 1 && factor * all <= bottom) ||
            (factor > 1 && all > 1 && all >= 2 * top / factor))
          continue;
        all *= factor, again = true;
        for (int64_t k = first; k < n; ++k) a(i, k) *= 1 / factor;
        for (int64_t k = 0; k < end; ++k) a(k, i) *= factor;
      }
    }
    return true;
  }

  // Eigenvectors of the balanced matrix become those of the given one.
  void take_back(eigenvector_side side, real_matrix v) const {
    const auto [first, end] = block;
    if (end - first > 1)
      for (int64_t i = first; i < end; ++i) {
        const double by = side == eigenvector_side::right ? record[i] : 1 / record[i];
        for (int64_t j = 0; j < n; ++j) v(i, j) *= by;
      }
    const auto exchange = [&](int64_t i) {
      if (const auto k = int64_t(record[i]); k != i) swap(n, &v(i, 0), v.ld, &v(k, 0), v.ld);
    };
    for (int64_t i = first; i-- > 0;) exchange(i);
    for (int64_t i = end; i < n; ++i) exchange(i);
  }
};

// a := Q' a Q, Hessenberg in the block. The reflectors of Q stand below its first subdiagonal.
void reduce_to_hessenberg(int64_t n, active_block block, real_matrix a, double* tau, double* work) {
  for (int64_t i = block.first; i + 1 < block.end; ++i) {
    const int64_t rows = block.end - i - 1;
    double* const v = &a(i + 1, i);
    tau[i] = make_reflector<true>(rows, v[0], v + 1);
    if (tau[i] == 0) continue;
    const double below = std::exchange(v[0], 1.);
    std::fill_n(work, block.end, 0.);
    add_columns(block.end, rows, &a(0, i + 1), a.ld, [=](int64_t j) { return v[j]; }, work);
    for (int64_t j = 0; j < rows; ++j) {
      const double *const product[1] = {work}, by[1] = {-tau[i] * v[j]};
      update(block.end, product, by, contiguous<double>{&a(0, i + 1 + j)});
    }
    apply_reflector(rows, n - i - 1, v, tau[i], &a(i + 1, i + 1), a.ld, work);
    v[0] = below;
  }
}

// The matrix Q of these reflectors, which stand in `a`. Column i + 1 is made of reflector i.
void make_q(
    int64_t n, active_block block, stored_matrix<const double> a, const double* tau, real_matrix q, double* work) {
  for (int64_t j = 0; j < n; ++j) std::fill_n(&q(0, j), n, 0.), q(j, j) = 1;
  for (int64_t i = block.end - 2; i >= block.first; --i) {
    const int64_t rows = block.end - i - 1;
    double* const v = &q(i + 1, i + 1);
    std::copy_n(&a(i + 1, i) + 1, rows - 1, v + 1);
    if (tau[i] != 0) apply_reflector(rows, rows - 1, v, tau[i], v + q.ld, q.ld, work);
    for (int64_t r = 1; r < rows; ++r) v[r] *= -tau[i];
    v[0] = 1 - tau[i];
  }
}

// Each vector gets the length 1; in a complex one the largest element becomes real.
void normalize(int64_t n, const double* wi, real_matrix v, double* work) {
  for (int64_t j = 0; j < n; ++j) {
    const bool is_pair = wi[j] > 0;
    if (wi[j] < 0) continue;
    double* const x = &v(0, j);
    const double length = is_pair ? hypotenuse(nrm2(n, x, 1), nrm2(n, x + v.ld, 1)) : nrm2(n, x, 1);
    for (int64_t i = 0; i < n; ++i) x[i] *= 1 / length;
    if (!is_pair) continue;
    double* const y = x + v.ld;
    for (int64_t i = 0; i < n; ++i) y[i] *= 1 / length, work[i] = x[i] * x[i] + y[i] * y[i];
    const int64_t k = first_largest(n, work);
    // It becomes negative if its real part is, being the larger one, or if it is an imaginary number below zero.
    const bool negative = x[k] == 0 ? y[k] < 0 : x[k] < 0 && std::abs(x[k]) >= std::abs(y[k]);
    const double size = negative ? -hypotenuse(x[k], y[k]) : hypotenuse(x[k], y[k]);
    if (y[k] != 0) rotate(n, x, y, 1, x[k] / size, y[k] / size);
    y[k] = 0;
  }
}

// A matrix of very small or large numbers is brought within reach of their squares.
struct scaling {
  double from = 1, to = 1;
  explicit scaling(int64_t n, real_matrix a) {
    double most = 0;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i)
        if (const double size = std::abs(a(i, j)); size > most || size != size) most = size;
    constexpr double small = 0x1p-459, large = 0x1p459;
    if (most > 0 && most < small) from = most, to = small;
    if (most > large) from = most, to = large;
    if (from != to) rescale(from, to, n, n, a.at, a.ld);
  }
  void undo(int64_t first, int64_t end, double* x) const {
    if (from != to) rescale(to, from, end - first, 1, x + first, end - first);
  }
};

// Returns 0, or the last row whose eigenvalue wasn't found.
int64_t solve(int64_t n, real_matrix a, double* wr, double* wi, real_matrix left, real_matrix right, double* work) {
  double *const tau = work + n, *const scratch = work + 2 * n;
  const scaling scaled(n, a);
  balanced b{n, work, {0, n}};
  if (b.isolate(a) && !b.scale(a)) {
    const int64_t matrix = 3;
    qor_serv_xerbla("DGEBAL", &matrix, 6);
    std::fill_n(wr, n, NAN), std::fill_n(wi, n, NAN);
    return n;
  }
  reduce_to_hessenberg(n, b.block, a, tau, scratch);
  const real_matrix vectors = left.at ? left : right;
  if (vectors.at) make_q(n, b.block, a, tau, vectors, scratch);
  const int64_t missing = schur_form(vectors.at != nullptr, n, b.block, a, wr, wi, vectors);
  if (!missing && left.at && right.at)
    for (int64_t j = 0; j < n; ++j) std::copy_n(&left(0, j), n, &right(0, j));
  for (const auto& [side, v] : {std::pair{eigenvector_side::right, right}, std::pair{eigenvector_side::left, left}})
    if (!missing && v.at) {
      eigenvectors(side, n, a, v, work + n);
      b.take_back(side, v);
      normalize(n, wi, v, work + n);
    }
  for (double* const w : {wr, wi}) {
    scaled.undo(missing, n, w);
    if (missing) scaled.undo(0, b.block.first, w);  // known before the iteration began
  }
  return missing;
}

}  // namespace
}  // namespace qor::lapack

void qor::qor_lapack_ps_ry4_dgeev_small(const char* jobvl, const char* jobvr, const int64_t* n, double* a,
    const int64_t* lda, double* wr, double* wi, double* vl, const int64_t* ldvl, double* vr, const int64_t* ldvr,
    double* work, const int64_t* lwork, int64_t* info) {
  const bool left = same_letter(*jobvl, 'V'), right = same_letter(*jobvr, 'V');
  const int64_t least = (left || right ? 4 : 3) * *n;
  *info = 0;
  if (*lwork < least) {  // -1 asks for the size
    *work = double(least);
    if (*lwork == -1) return;
    const int64_t bad = 13;
    *info = -bad;
    qor_serv_xerbla("DGEEV", &bad, 5);
  } else if (*n > 0)
    *info = lapack::solve(*n, {a, *lda}, wr, wi, {left ? vl : nullptr, *ldvl}, {right ? vr : nullptr, *ldvr}, work);
}
