// Products and solves with matrices in skyline storage beside plain loops over the same segments.
#include "bench.h"
#include "numeric/complex.h"
#include "qor_spblas_skyline.h"

using namespace qor;

namespace {

// Compares kernels for lower triangles in skyline storage with plain loops for the product, the
// symmetric product and the solve. Each row is one unbroken segment that ends at its diagonal, and
// begin counts positions from 1. The plain loops walk the segments through each_row, while the
// kernels get the raw arrays. compare runs all three for short, middling and long segments.
template<class T> struct skyline {
  int32_t order;
  std::vector<T> values;
  std::vector<int32_t> begin{1};

  skyline(int32_t order, int32_t length) : order(order) {
    for (int32_t i = 0; i < order; ++i) {
      // The first rows are cut short at column 0: with length 3 the sizes are 1, 2, 3, 3 and begin
      // is 1, 2, 4, 7, 10.
      const int32_t size = std::min(i + 1, length);
      values.insert(values.end(), size - 1, T{real_of<T>(1e-3)});
      values.push_back(T{1});
      begin.push_back(begin.back() + size);
    }
  }
  // row(i, its values, their number, its first column)
  template<class Row> void each_row(const Row& row) const {
    for (int32_t i = 0; i < order; ++i) {
      const int32_t size = begin[i + 1] - begin[i];
      // Takes 1 off because begin counts from 1. A segment of 3 in row 3 starts at column 3 + 1 -
      // 3 = 1.
      row(i, &values[begin[i] - 1], size, i + 1 - size);
    }
  }
};

template<class T> __attribute__((noinline)) void plain_product(const skyline<T>& a, const T& alpha, const T* x, T* y) {
  a.each_row([&](int32_t i, const T* v, int32_t n, int32_t first) {
    T sum{};
    for (int32_t k = 0; k < n; ++k) sum = sum + v[k] * x[first + k];
    y[i] = y[i] + alpha * sum;
  });
}
template<class T>
__attribute__((noinline)) void plain_symmetric(const skyline<T>& a, const T& alpha, const T* x, T* y) {
  a.each_row([&](int32_t i, const T* v, int32_t n, int32_t first) {
    T sum{};
    const T t = alpha * x[i];
    for (int32_t k = 0; k < n; ++k) sum = sum + v[k] * x[first + k];
    // Stops before the diagonal, which the sum above already holds. The other entries act a second
    // time here, for the triangle that is not stored.
    for (int32_t k = 0; k < n - 1; ++k) y[first + k] = y[first + k] + t * v[k];
    y[i] = y[i] + alpha * sum;
  });
}
template<class T> __attribute__((noinline)) void plain_solve(const skyline<T>& a, T* x) {
  a.each_row([&](int32_t i, const T* v, int32_t n, int32_t first) {
    T sum{};
    for (int32_t k = 0; k < n - 1; ++k) sum = sum + v[k] * x[first + k];
    // Forward substitution in place: x[first + k] is solved already, and v[n - 1] is the diagonal.
    // The next run starts from the x that this one leaves.
    x[i] = quotient(x[i] - sum, v[n - 1]);
  });
}

template<class T>
void show(
    const std::string& name, const skyline<T>& a, int32_t length, double passes, const std::array<double, 2>& times) {
  // passes is how often a stored value is used: 2 for the symmetric product, otherwise 1.
  bench::row(name, "segments of " + std::to_string(length), times,
      (is_complex<T> ? 8. : 2.) * passes * double(a.values.size()), bench::unit::flops, bench::peak<T>());
}

template<class T, class Product, class Symmetric, class Solve>
void compare(const std::string& p, const Product& product, const Symmetric& symmetric, const Solve& solve) {
  for (const int32_t length : {3, 17, 100}) {
    // The order shrinks as segments grow, 6666, 1176 and 200 rows, so that at most 20000 values
    // are stored.
    const skyline<T> a(20'000 / length, length);
    std::vector<T> x(a.order, T{1}), y(a.order);
    const int32_t rows = 1, one = 1;
    const T alpha{real_of<T>(0.5)};
    show(p + "sky x vector", a, length, 1,
        bench::side_by_side(
            [&] {
              product(&rows, nullptr, &a.order, &one, &one, &one, &alpha, a.values.data(), a.begin.data(), x.data(),
                  &a.order, y.data(), &a.order);
            },
            [&] { plain_product(a, alpha, x.data(), y.data()); }));
    show(p + "sky symmetric x vector", a, length, 2,
        bench::side_by_side(
            [&] {
              symmetric(nullptr, &a.order, &one, &one, &alpha, a.values.data(), a.begin.data(), x.data(), &a.order,
                  y.data(), &a.order);
            },
            [&] { plain_symmetric(a, alpha, x.data(), y.data()); }));
    // Comes last because it overwrites x, which the two products before it read as ones.
    show(p + "sky solve", a, length, 1,
        bench::side_by_side(
            [&] { solve(&rows, nullptr, &one, &one, &a.order, a.values.data(), a.begin.data(), x.data()); },
            [&] { plain_solve(a, x.data()); }));
  }
}

}  // namespace

#define COMPARE(p, T) \
  compare<T>(#p, qor_spblas_lp64_ry4_##p##skymmgk, qor_spblas_lp64_ry4_##p##skymmsk, qor_spblas_lp64_ry4_##p##skysvk);
BENCH(sparse_skyline) { QOR_FOR_ALL(COMPARE) }
