// Singular values and vectors of a small square matrix by rotations from both sides, a pair of rows and columns at a
// time, until all that lies off the diagonal is negligible.
#include "qor_lapack_qr_svd.h"
#include "rotate.h"
#include "scalars.h"

namespace qor::lapack {
namespace {

template<class T> void scale(int64_t n, T* x, int64_t step, T by) {
  with_step(step, [=](auto step) {
    for (int64_t k = 0; k < n; ++k) x[k * step] = x[k * step] * by;
  });
}

// Columns of U go with rows of A, rows of VT with its columns: their product stays what it was. Null pointers stand for
// matrices that nobody wants.
template<class T> struct square_svd {
  using R = real_of<T>;
  int64_t m, n;
  T* a;
  int64_t lda;
  T* u;
  int64_t ldu;
  T* vt;
  int64_t ldvt;
  int64_t order = std::min(m, n);
  R largest = 0;  // on the diagonal so far

  static constexpr R tiny = safe_minimum<R>;

  T& at(int64_t i, int64_t j) const { return a[i + j * lda]; }
  R negligible() const { return R(0.1 * relative_precision<R> * largest); }
  void see(int64_t i) { largest = std::max(largest, abs1(at(i, i))); }
  bool is_off_diagonal(int64_t p, int64_t q, R bound) const { return abs1(at(p, q)) > bound || abs1(at(q, p)) > bound; }

  template<class Factor> void rotate_left(int64_t p, int64_t q, Factor c, Factor s) const {
    rotate(order, a + p, a + q, lda, c, s);
    if (u) rotate(m, u + p * ldu, u + q * ldu, 1, conj(c), conj(s));
  }
  void rotate_right(int64_t p, int64_t q, R c, R s) const {
    rotate(order, a + p * lda, a + q * lda, 1, c, -s);
    if (vt) rotate(n, vt + p, vt + q, ldvt, c, -s);
  }

  // The number of size 1 that makes z real and positive.
  static T phase(T z) { return quotient(T{modulus(z)}, z); }
  static bool is_complex_number(T z) { return std::abs(imag(z)) > tiny; }
  void turn_row(int64_t i, T by) const {
    scale(order, a + i, lda, by);
    if (u) scale(m, u + i * ldu, 1, conj(by));
  }

  // Makes the block of a pair real: an upper triangle. A column too short for a direction counts as zero.
  void make_real(int64_t p, int64_t q) const {
    const R length = hypotenuse(modulus(at(p, p)), modulus(at(q, p)));
    if (length >= tiny) {
      const T c = at(p, p), s = at(q, p);
      rotate_left(p, q, T{c.re / length, c.im / length}, T{s.re / length, s.im / length});
      if (is_complex_number(at(p, q))) {
        const T by = phase(at(p, q));
        scale(order, a + q * lda, 1, by);
        if (vt) scale(n, vt + q, ldvt, conj(by));
      }
    } else {
      at(p, p) = at(q, p) = T{};
      if (is_complex_number(at(p, q))) turn_row(p, phase(at(p, q)));
    }
    if (is_complex_number(at(q, q))) turn_row(q, phase(at(q, q)));
  }

  // A rotation from the left makes the real block of a pair symmetric, one from both sides then makes it diagonal.
  void diagonalize(int64_t p, int64_t q) const {
    const R pp = real(at(p, p)), pq = real(at(p, q)), qp = real(at(q, p)), qq = real(at(q, q));
    R c1 = 1, s1 = 0, c2 = 1, s2 = 0;
    if (const R d = qp - pq; !(std::abs(d) < tiny)) {
      const R rho = (pp + qq) / d, h = hypotenuse(R(1), rho);
      c1 = rho / h, s1 = 1 / h;
    }
    if (const R b = pq * c1 + qq * s1; !(2 * std::abs(b) < tiny)) {
      const R zeta = ((qq - pp) * c1 - pq * s1 - qp * s1) * R(0.5) / b, h = std::abs(zeta) + hypotenuse(R(1), zeta),
              t = zeta > 0 ? 1 / h : -1 / h;
      c2 = 1 / hypotenuse(R(1), t), s2 = t * c2;
    }
    rotate_left(p, q, c1 * c2 + s1 * s2, s1 * c2 - c1 * s2);
    rotate_right(p, q, c2, s2);
  }

  // Whether there was something to do.
  bool step(int64_t p, int64_t q) {
    if (!is_off_diagonal(p, q, std::max(tiny, negligible()))) return false;
    if constexpr (is_complex<T>) {
      make_real(p, q), see(p), see(q);
      if (!is_off_diagonal(p, q, negligible())) return true;
    }
    diagonalize(p, q), see(p), see(q);
    return true;
  }

  // Returns whether what lies off the diagonal is small. With equal singular values rotations may go on for ever over
  // remainders that no longer matter, as they do over those that `diagonalize` takes for nothing.
  bool iterate() {
    for (int64_t i = 0; i < order; ++i) see(i);
    if (order == 2) return step(0, 1), true;
    for (int64_t sweep = 0; sweep < 5 * order; ++sweep) {
      bool rotated = false;
      for (int64_t p = 1; p < order; ++p)
        for (int64_t q = 0; q < p; ++q) rotated |= step(p, q);
      if (!rotated) return true;
    }
    const R bound = std::max(4 * tiny, order * relative_precision<R> * largest);
    for (int64_t p = 1; p < order; ++p)
      for (int64_t q = 0; q < p; ++q)
        if (is_off_diagonal(p, q, bound)) return false;
    return true;
  }

  void finish(R* s) const {
    for (int64_t i = 0; i < order; ++i) {  // U takes the phases of the diagonal
      T& d = at(i, i);
      if (const T z = d; is_complex_number(z)) {
        const R size = modulus(z);
        if constexpr (is_complex<T>)
          if (u) scale(m, u + i * ldu, 1, T{z.re / size, z.im / size});
        d = T{size};
      } else if (real(z) < 0) {
        d = T{-real(z)};
        if (u)
          for (int64_t k = 0; k < m; ++k) u[k + i * ldu] = -u[k + i * ldu];
      }
    }
    for (int64_t i = 0; i < order; ++i) {
      int64_t most = i;
      for (int64_t j = i + 1; j < order; ++j)
        if (abs1(at(j, j)) > abs1(at(most, most))) most = j;
      if (most != i) {
        std::swap(at(i, i), at(most, most));
        if (u) swap(m, u + i * ldu, 1, u + most * ldu, 1);
        if (vt) swap(n, vt + i, ldvt, vt + most, ldvt);
      }
      s[i] = real(at(i, i));
    }
  }
};

// What a job letter says: the identity in place of x, no x at all, or x as it is.
template<class T> T* prepared(char job, int64_t rows, int64_t columns, T* x, int64_t ldx) {
  if (job == 'Y')
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < rows; ++i) x[i + j * ldx] = T{real_of<T>(i == j)};
  return job == 'N' ? nullptr : x;
}

template<class T>
void jacobi_svd(char jobu, char jobvt, int64_t m, int64_t n, T* a, int64_t lda, real_of<T>* s, int64_t ucols, T* u,
    int64_t ldu, int64_t vtrows, T* vt, int64_t ldvt, int64_t* info) {
  u = prepared(jobu, m, ucols, u, ldu), vt = prepared(jobvt, vtrows, n, vt, ldvt);
  square_svd<T> svd{m, n, a, lda, u, ldu, vt, ldvt};
  *info = svd.iterate() ? 0 : 1;
  svd.finish(s);
}

}  // namespace
}  // namespace qor::lapack

namespace qor {

#define DEFINE(p, T, ...)                                                                                        \
  void qor_lapack_ps_ry4_##p##gesvd_square_small(const char* jobu, const char* jobvt, const int64_t* m,          \
      const int64_t* n, T* a, const int64_t* lda, real_of<T>* s, const int64_t* ucols, T* u, const int64_t* ldu, \
      const int64_t* vtrows, T* vt, const int64_t* ldvt, T*, const int64_t* __VA_ARGS__, int64_t* info) {        \
    lapack::jacobi_svd(*jobu, *jobvt, *m, *n, a, *lda, s, *ucols, u, *ldu, *vtrows, vt, *ldvt, info);            \
  }
// clang-format off
DEFINE(s, float) DEFINE(d, double) DEFINE(c, cfloat, , float*) DEFINE(z, cdouble, , double*)
// clang-format on

}  // namespace qor
