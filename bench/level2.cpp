// Products and updates of a matrix and vectors. In cache the limit is the rate at which the matrix can be
// loaded, from memory the read bandwidth; at small sizes a plain loop down the columns runs beside them.
#include "bench.h"
#include "blas/level2/level2.h"

using namespace qor;

namespace {

template<class T> struct problem {
  int64_t n;
  std::vector<T> a, x, y;
  explicit problem(int64_t n) : n(n), a(n * n), x(n), y(n) {}
  double bytes() const { return double(n * n * sizeof(T)); }
  double limit() const { return bytes() > 32e6 ? bench::machine().read : bench::machine().load; }
};

template<class T> __attribute__((noinline)) void plain_columns(const problem<T>& p, T* y) {
  for (int64_t j = 0; j < p.n; ++j) {
    const T t = p.x[j];
    for (int64_t i = 0; i < p.n; ++i) y[i] = y[i] + p.a[i + j * p.n] * t;
  }
}

template<class T> void gemv_rows(const char* name) {
  for (const int64_t n : {4, 8, 16, 32, 100, 300, 1000, 4000}) {
    problem<T> p(n);
    const auto product = [&](transposition op) { return [&p, n, op] { gemv(op, n, n, T{1}, p.a.data(), n, p.x.data(), 1, T{1}, p.y.data(), 1); }; };
    const auto [none, transposed, plain] = bench::side_by_side(product(transposition::none), product(transposition::transposed), [&] { plain_columns(p, p.y.data()); });
    const std::string size = "n = " + std::to_string(n);
    char remark[40];
    std::snprintf(remark, sizeof remark, "plain loop: %.2f times as long", plain / none);
    bench::row(std::string("gemv ") + name + " N", size, none, p.bytes(), bench::unit::bytes, p.limit(), remark);
    bench::row(std::string("gemv ") + name + " T", size, transposed, p.bytes(), bench::unit::bytes, p.limit());
  }
}

}  // namespace

BENCH(gemv) {
  gemv_rows<float>("s");
  gemv_rows<double>("d");
  gemv_rows<cfloat>("c");
  gemv_rows<cdouble>("z");
}
