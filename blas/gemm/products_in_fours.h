// Real products whose operands are both transposed. Four terms are added up before they join a sum, but for the last of
// an odd number of double-precision columns, whose fours are dealt to several sums.
#pragma once
#include "numeric/ordered_sum.h"
#include "numeric/work_array.h"
#include "row_updates.h"

namespace qor::blas::unpacked {

template<class T> struct products_in_fours {
  int64_t m, n, k;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  void run() const {
    const int64_t whole = std::is_same_v<T, double> ? n / 2 * 2 : n;
    m < 4 ? by_rows(whole) : by_columns(whole);
    if constexpr (std::is_same_v<T, double>)
      if (whole < n) last_column();
  }

private:
  static constexpr joining in_fours = std::is_same_v<T, float> ? joining::fours_in_pairs : joining::fours_backwards;

  void finish(int64_t i, int64_t j, const T& sum) const { join_c(c[i + j * ldc], sum, alpha, beta); }

  // Lanes run along the columns of C, which are those of B.
  void by_rows(int64_t end) const {
    long_rows<T> sums;
    for (int64_t j = 0; j < end; j += sums.width) {
      const int64_t count = std::min(sums.width, end - j);
      for (int64_t i = 0; i < m; ++i) clear(count, sums.at[i]);
      update<T, in_fours>(
          count, m, k, b + j, ldb, unchanged<T>{}, [&](int64_t l, int64_t i) { return factor<T>(a[l + i * lda]); },
          sums.at[0], sums.width);
      for (int64_t i = 0; i < m; ++i)
        for (int64_t q = 0; q < count; ++q) finish(i, j + q, sums.at[i][q]);
    }
  }

  // Lanes run along the rows of C: squares of A's registers are transposed on their way, and the numbers of some
  // columns of op(B) stand ready to be spread.
  void by_columns(int64_t end) const {
    constexpr int L = lanes_per_register<T>, width = 8, twice = 8 / sizeof(T);
    constexpr int64_t most_steps = border(1024, 32), most_rows = border(256, 16);
    const int64_t whole = k / 4 * 4;
    alignas(16) T number[most_steps * width * twice], sums[most_rows / L][width * L];
    for (int64_t j = 0; j < end; j += width)
      for (int64_t i = 0; i < m; i += most_rows) {
        const int count = std::min<int64_t>(width, end - j);
        const int64_t rows = std::min(most_rows, m - i);
        std::fill_n(sums[0], (rows + L - 1) / L * width * L, T{});
        for (int64_t l = 0; l < whole; l += most_steps) {
          const int64_t steps = std::min(most_steps, whole - l);
          for (int64_t s = 0; s < steps; ++s)
            for (int q = 0; q < count * twice; ++q) number[s * count * twice + q] = b[j + q / twice + (l + s) * ldb];
          for (int64_t r = 0; r < rows; r += L) {
            const auto add = [&]<int Count>() {
              add_fours<Count>(steps, a + l + (i + r) * lda, std::min<int64_t>(L, rows - r) - 1, number, sums[r / L]);
            };
            switch (count) {  // a list of comparisons takes a third longer
              case 1: add.template operator()<1>(); break;
              case 2: add.template operator()<2>(); break;
              case 3: add.template operator()<3>(); break;
              case 4: add.template operator()<4>(); break;
              case 5: add.template operator()<5>(); break;
              case 6: add.template operator()<6>(); break;
              case 7: add.template operator()<7>(); break;
              case 8: add.template operator()<8>(); break;
            }
          }
        }
        for (int q = 0; q < count; ++q)
          for (int64_t r = 0; r < rows; ++r) {
            T total = sums[r / L][q * L + r % L];
            for (int64_t l = whole; l < k; ++l) total = total + a[l + (i + r) * lda] * b[j + q + l * ldb];
            finish(i + r, j + q, total);
          }
      }
  }
  // last: of the rows that there are; it takes the place of others.
  template<int Count>
  __attribute__((noinline)) void add_fours(int64_t steps, const T* x, int64_t last, const T* number, T* sums) const {
    constexpr int L = lanes_per_register<T>;
    using V = register_of<T>;
    const T* row[L];
    for (int r = 0; r < L; ++r) row[r] = x + std::min<int64_t>(r, last) * lda;
    const prefetcher<T, L> ahead(0, steps, lda);
    const int64_t further = Count <= 2 ? 8 * lda : 0;  // rows that are done sooner than memory answers
    detail::tile_sums<V> all;
    all.template each<Count>([&](V& sum, int q) { sum = load<V>(sums + q * L); });
    for (int64_t l = 0; l < steps; l += 4) {
      if (l % ahead.line == 0)
        for (int r = 0; r < L; ++r) __builtin_prefetch(row[r] + ahead.of(l) + further);
      V v[4];
#pragma GCC unroll 2
      for (int s = 0; s < 4; s += L) {
#pragma GCC unroll 4
        for (int r = 0; r < L; ++r) v[s + r] = load_whole<V>(row[r] + l + s);
        transpose_square<L>(v + s);
      }
      all.template each<Count>([&](V& sum, int q) QOR_INLINE {
        sum = join_terms<in_fours, 4>(sum, [&](int s) {
          return V(_mm_loaddup_pd(reinterpret_cast<const double*>(number + ((l + s) * Count + q) * (8 / sizeof(T))))) *
                 v[s];
        });
        keep_in_register(sum);
      });
    }
    all.template each<Count>([&](const V& sum, int q) { store(sums + q * L, sum); });
  }

  // Its numbers are brought together, if there is room for them: all rows need them.
  void last_column() const {
    using V = f64x2;
    constexpr int64_t here = 1024;
    alignas(16) T stack[here];
    const work_array<T> buffer = k <= here ? nullptr : take_work<T>(k);
    T* const room = k <= here ? stack : buffer.get();
    const T* const y = room ? room : b + n - 1;
    const int64_t step = room ? 1 : ldb;
    for (int64_t l = 0; l < k && room; ++l) room[l] = b[n - 1 + l * ldb];
    for (int64_t i = 0; i < m; i += 2) {
      const T *const x = a + i * lda, *const next = i + 1 < m ? x + lda : x;
      const V sums = ordered_sum<sum_order{2, 2, 8, join::pairs, join::halves, leftover::second_round}, V>(
          k / 4,
          [&](int64_t g) QOR_INLINE {
            const int64_t l = 4 * g;
            __builtin_prefetch((g % 2 ? next : x) + l + 2 * lda, 0, 2);
            V v[4];
#pragma GCC unroll 2
            for (int s = 0; s < 4; s += 2) {
              v[s] = load_whole<V>(x + l + s), v[s + 1] = load_whole<V>(next + l + s);
              transpose_square<2>(v + s);
            }
            const auto number = [&](int s) { return broadcast(y[(l + s) * step]); };
            return ((number(0) * v[0] + number(1) * v[1]) + number(2) * v[2]) + number(3) * v[3];
          },
          V{});
      for (int r = 0; r < 2 && i + r < m; ++r) {
        T total = sums[r];
        for (int64_t l = k / 4 * 4; l < k; ++l) total = total + x[l + r * lda] * y[l * step];
        finish(i + r, n - 1, total);
      }
    }
  }
};

}  // namespace qor::blas::unpacked
