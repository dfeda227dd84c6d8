// Products with matrices of blocks behind handles, beside the classic kernels of the same storage and plain loops.
#include <cstdio>

#include "bench.h"
#include "qor_sparse_bsr_dense.h"
#include "qor_sparse_bsr_described.h"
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

// C += alpha A B, entry by entry; or alpha A' B.
template<class T>
__attribute__((noipa)) void plain_product(const band_of_blocks<T>& a, const T& alpha, int64_t n, int64_t row,
    int64_t column, const T* b, T* c, bool transposed) {
  const int64_t size = a.size;
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t p = a.begin[i] - a.base; p < a.begin[i + 1] - a.base; ++p)
      for (int64_t r = 0; r < size; ++r)
        for (int64_t k = 0; k < size; ++k) {
          const T entry = alpha * a.values[p * size * size + (a.base == 0 ? r * size + k : k * size + r)];
          int64_t from = (a.columns[p] - a.base) * size + k, to = i * size + r;
          if (transposed) std::swap(from, to);
          for (int64_t j = 0; j < n; ++j)
            c[to * row + j * column] = c[to * row + j * column] + entry * b[from * row + j * column];
        }
}

void beside_plain(
    const std::string& what, const std::string& size, double flops, double limit, const std::array<double, 2>& t) {
  char text[80];
  std::snprintf(text, sizeof text, "%5.2f times a plain loop", t[1] / t[0]);
  row(what, size, t[0], flops, unit::flops, limit, text);
}

template<class T, class Kernel> void residual(const std::string& p, const Kernel& kernel) {
  for (const int64_t size : {2, 3, 4, 5, 7, 8, 9, 16}) {
    const int64_t rows = (1 << 14) / (size * size);
    const std::vector<T> diag(rows * size * size, T{1}), x(rows * size, T{1});
    std::vector<T> z = x;
    beside_plain(p + " residual of diagonal blocks", std::to_string(size),
        (is_complex<T> ? 8. : 2.) * double(diag.size()), peak<T>(),
        side_by_side([&] { kernel(0, rows, size, diag.data(), x.data(), x.data(), z.data()); },
            [&] {
              for (int64_t i = 0; i < rows; ++i)
                for (int64_t r = 0; r < size; ++r) {
                  T rest = x[i * size + r];
                  for (int64_t k = 0; k < size; ++k) rest = rest - diag[(i * size + r) * size + k] * x[i * size + k];
                  z[i * size + r] = z[i * size + r] + rest;
                }
            }));
  }
}

template<class T, class Kernel, class Direct>
void described(const std::string& p, const Kernel& kernel, const Direct& direct, bool by_columns) {
  const std::string layout = by_columns ? " blocks by columns" : " blocks by rows";
  for (const int64_t size : {2, 3, 4, 5, 8, 16}) {
    const band_of_blocks<T> a(1 << 14, size, by_columns);
    const std::vector<T> x(a.rows * size, T{1});
    std::vector<T> y = x;
    const T alpha{1}, beta{};
    const double flops = (is_complex<T> ? 8. : 2.) * double(a.values.size());
    const auto measure = [&](const char* what, sparse_matrix_descr descr, int32_t operation = sparse_plain) {
      const auto call = [&] {
        kernel(0, a.rows, a.base, a.begin.data(), a.begin.data() + 1, a.columns.data(), a.values.data(),
            as_scalar(alpha), as_scalar(beta), x.data(), y.data(), operation, &descr, by_columns, size);
      };
      if (descr.type == sparse_general && operation == sparse_plain) {
        const auto t = side_by_side(call, [&] {
          direct(0, a.rows, size, a.base, beta, alpha, y.data(), x.data(), a.values.data(), a.begin.data(),
              a.columns.data());
        });
        char text[80];
        std::snprintf(text, sizeof text, "%5.2f of the direct kernel's time", t[0] / t[1]);
        row(p + layout + what, std::to_string(size), t[0], flops, unit::flops, peak<T>(), text);
      } else
        beside_plain(p + layout + what, std::to_string(size), flops, peak<T>(), side_by_side(call, [&] {
          plain_product(a, alpha, 1, 1, 1, x.data(), y.data(), operation != sparse_plain);
        }));
    };
    measure(", described", {sparse_general, sparse_full, sparse_non_unit});
    measure(", transposed", {sparse_general, sparse_full, sparse_non_unit}, sparse_transposed);
    measure(", conjugated", {sparse_general, sparse_full, sparse_non_unit}, sparse_conjugated);
    measure(", triangle", {sparse_triangular, sparse_lower, sparse_unit});
    measure(", symmetric", {sparse_symmetric, sparse_lower, sparse_non_unit});
  }
}

template<class T, class Times, class Into> void with_dense(const std::string& p, const Times& times, const Into& into) {
  for (const bool by_columns : {false, true})
    for (const int64_t size : {2, 3, 4, 5, 8, 16}) {
      const std::string layout = by_columns ? " by columns" : " by rows";
      const band_of_blocks<T> a(1 << 14, size, by_columns);
      const int64_t rows = a.rows * size;
      const T alpha{1}, beta{};
      const double flops = (is_complex<T> ? 8. : 2.) * double(a.values.size());
      for (const int64_t n : {3, 16}) {
        const std::vector<T> b(rows * n, T{1});
        std::vector<T> c = b;
        const int64_t ld = by_columns ? rows : n;
        beside_plain(p + " blocks" + layout + " times " + std::to_string(n) + " columns", std::to_string(size),
            flops * double(n), peak<T>(),
            side_by_side(
                [&] {
                  times(0, a.rows, 0, n, size, by_columns, a.begin.data(), a.columns.data(), a.values.data(), alpha,
                      by_columns, b.data(), ld, beta, c.data(), ld, a.base);
                },
                [&] {
                  plain_product(a, alpha, n, by_columns ? 1 : n, by_columns ? rows : 1, b.data(), c.data(), false);
                }));
      }
      // Seven blocks times their rows.
      std::vector<T> c(size * rows);
      const int64_t i = a.rows / 2, first = a.begin[i] - a.base;
      const auto plain = [&] {
        for (int64_t p = first; p < first + 7; ++p)
          for (int64_t q = a.begin[a.columns[p] - a.base] - a.base; q < a.begin[a.columns[p] - a.base + 1] - a.base;
              ++q)
            for (int64_t r = 0; r < size; ++r)
              for (int64_t s = 0; s < size; ++s) {
                T sum{};
                for (int64_t k = 0; k < size; ++k)
                  sum = sum + a.values[(p * size + r) * size + k] * a.values[(q * size + k) * size + s];
                T& to = c[r * rows + (a.columns[q] - a.base) * size + s];
                to = to + alpha * sum;
              }
      };
      if (!by_columns)
        beside_plain(p + " blocks into dense", std::to_string(size), flops / double(a.rows) * 7 * double(size),
            peak<T>(),
            side_by_side(
                [&] {
                  into(7, a.columns.data() + first, a.values.data() + first * size * size, 0, 0, a.values.data(),
                      a.begin.data(), a.begin.data() + 1, a.columns.data(), c.data(), beta, alpha, 0, 0, size, rows);
                },
                plain));
    }
}

}  // namespace

#define EACH(p, T)                                                                                                 \
  times_vector<T>(#p, qor_sparse_##p##_bsr0ng_n_mv_ker_i8_ry4, qor_spblas_ry4_##p##bsr0ng__c__gemvout_par, false); \
  times_vector<T>(#p, qor_sparse_##p##_bsr1ng_n_mv_ker_i8_ry4, qor_spblas_ry4_##p##bsr1ng__f__gemvout_par, true);
BENCH(sparse_block_handles) { FOR_ALL(EACH) }
#undef EACH
#define EACH(p, T)                                                                                          \
  described<T>(#p, qor_sparse_##p##_bsr_mv_def_ker_i8_ry4, qor_sparse_##p##_bsr0ng_n_mv_ker_i8_ry4, false); \
  described<T>(#p, qor_sparse_##p##_bsr_mv_def_ker_i8_ry4, qor_sparse_##p##_bsr1ng_n_mv_ker_i8_ry4, true);
BENCH(described_blocks) { FOR_ALL(EACH) }
#undef EACH
#define EACH(p, T) residual<T>(#p, qor_sparse_##p##_block_diag_mv_ker_i8_ry4);
BENCH(block_residuals) { FOR_ALL(EACH) }
#undef EACH
#define EACH(p, T) \
  with_dense<T>(#p, qor_sparse_##p##_bsr_ng_n_mm_rows_i8_ry4, qor_sparse_##p##_bsr_ng_n_spmmd_c_ker_i8_ry4);
BENCH(blocks_with_dense) { FOR_ALL(EACH) }
