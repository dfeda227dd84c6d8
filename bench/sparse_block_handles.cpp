// Products with matrices of blocks behind handles, beside the classic kernels of the same storage and plain loops.
#include <cstdio>

#include "bench.h"
#include "qor_sparse_bsr_vector.h"
#include "qor_spblas_bsr.h"

using namespace qor;
using namespace qor::bench;

namespace {

// A band of seven blocks a row, from which 64-bit indices of the classic kernels are made too.
template<class T> struct band_of_blocks {
  int64_t rows, size, base;
  std::vector<T> values;
  std::vector<int64_t> columns, begin;

  band_of_blocks(int64_t elements, int64_t size, int64_t base)
      : rows(std::max<int64_t>(elements / (7 * size * size), 8)), size(size), base(base), begin{base} {
    for (int64_t i = 0; i < rows; ++i) {
      for (int64_t j = std::max<int64_t>(0, i - 3); j <= std::min(rows - 1, i + 3); ++j) columns.push_back(j + base);
      begin.push_back(int64_t(columns.size()) + base);
    }
    T value{};
    reinterpret_cast<real_of<T>&>(value) = real_of<T>(.01);
    values.assign(columns.size() * size * size, value);
  }
  double bytes() const { return double(values.size() * sizeof(T) + columns.size() * sizeof(int64_t)); }
};

template<class T, class Kernel, class Classic>
void times_vector(const char* p, const Kernel& kernel, const Classic& classic, bool by_columns) {
  for (const int64_t elements : {int64_t(1) << 14, int64_t(1) << 24})
    for (const int64_t size : {2, 3, 4, 5, 6, 8, 16}) {
      const band_of_blocks<T> a(elements / int64_t(sizeof(T) / 4), size, by_columns);
      const std::vector<T> x(a.rows * size, T{1});
      std::vector<T> y = x;
      const T alpha{1}, beta{};
      const int64_t one = 1;
      const auto t = side_by_side(
          [&] {
            kernel(0, a.rows, size, a.base, beta, alpha, y.data(), x.data(), a.values.data(), a.begin.data(),
                a.columns.data());
          },
          [&] {
            classic(&one, &a.rows, &a.rows, &size, &alpha, a.values.data(), a.columns.data(), a.begin.data(),
                a.begin.data() + 1, x.data(), &beta, y.data());
          },
          [&] {
            load_all(a.values.data(), int64_t(a.values.size() * sizeof(T)));
            load_all(a.columns.data(), int64_t(a.columns.size() * sizeof(int64_t)));
          });
      char text[100];
      std::snprintf(text, sizeof text, "%5.2f of the classic kernel's time, %3.0f %% of a bare loop of loads",
          t[0] / t[1], 100 * t[2] / t[0]);
      row(std::string(p) + " blocks" + (by_columns ? " by columns" : " by rows") + " times vector",
          std::to_string(size) + (elements < 1 << 20 ? ", in cache" : ", memory"), t[0], a.bytes(), unit::bytes,
          machine().read, text);
    }
}

}  // namespace

#define EACH(p, T)                                                                                                 \
  times_vector<T>(#p, qor_sparse_##p##_bsr0ng_n_mv_ker_i8_ry4, qor_spblas_ry4_##p##bsr0ng__c__gemvout_par, false); \
  times_vector<T>(#p, qor_sparse_##p##_bsr1ng_n_mv_ker_i8_ry4, qor_spblas_ry4_##p##bsr1ng__f__gemvout_par, true);
BENCH(sparse_block_handles) { FOR_ALL(EACH) }
