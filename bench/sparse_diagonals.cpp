// Matrices stored by diagonals, against a plain loop over the same storage.
#include "bench.h"
#include "numeric/complex.h"
#include "qor_spblas_dia.h"

namespace qor {
namespace {

// The plain and the symmetric product share one template parameter, so their routines must have
// the same signature.
template<class T, class Vector, class Dense, class Solve>
void measure(const char* type, const Vector& vector, const Vector& symmetric, const Dense& dense, const Solve& solve) {
  // Distances count columns to the right of the main diagonal, negative ones to the left. They
  // ascend and mirror around 0, so the main diagonal is in the middle. On a grid of 300 x 300
  // points the neighbours are 1 and 300 away, which gives 90000 rows.
  struct {
    const char* name;
    int64_t m;
    std::vector<int64_t> distances;
  } const matrices[] = {{"grid 300 x 300", 90000, {-300, -1, 0, 1, 300}},
      {"grid 1000 x 1000", 1000000, {-1000, -1, 0, 1, 1000}},
      {"band of 17", 20000, {-8, -7, -6, -5, -4, -3, -2, -1, 0, 1, 2, 3, 4, 5, 6, 7, 8}}};
  for (const auto& [name, m, distances] : matrices) {
    const int64_t count = distances.size(), one = 1, columns = 8;
    const T alpha{real_of<T>(.5)};
    // A diagonal takes m places whatever its true length, and a value is found by its row: row i
    // of diagonal d is at i + d * m.
    std::vector<T> values(m * count, T{real_of<T>(.01)}), x(m * columns, T{1}), y(m * columns);
    const auto plain = [&](int64_t n) {
      for (int64_t j = 0; j < n; ++j)
        for (int64_t d = 0; d < count; ++d)
          for (int64_t i = std::max<int64_t>(0, -distances[d]); i < std::min(m, m - distances[d]); ++i)
            y[i + j * m] += values[i + d * m] * alpha * x[i + distances[d] + j * m];
    };
    const auto show = [&](const char* what, int64_t n, const auto& times) {
      // For each row this counts the values of all diagonals and, for each column, one entry of x
      // and one of y that is both read and written. Five diagonals and one vector make 5 + 3 = 8
      // numbers a row.
      bench::row(std::string(type) + what, name, times, double(sizeof(T)) * m * (count + 3 * n), bench::unit::bytes,
          bench::machine().read);
    };
    const T* v = values.data();
    const int64_t* at = distances.data();
    const auto once = [&](const auto& kernel) {
      kernel(&one, &one, &m, &m, &alpha, v, &m, at, &count, x.data(), y.data());
    };
    show(" times vector", 1, bench::side_by_side([&] { once(vector); }, [&] { plain(1); }));
    show(" symmetric", 1, bench::side_by_side([&] { once(symmetric); }, [&] { plain(1); }));
    show(" times 8 columns", columns,
        bench::side_by_side(
            [&] { dense(&one, &columns, &m, &m, &alpha, v, &m, at, &count, x.data(), &m, nullptr, y.data(), &m); },
            [&] { plain(columns); }));
    // The number of diagonals below the main one, 2 for the grids and 8 for the band. Counted from
    // 1, these are diagonals 1 to last.
    const int64_t last = count / 2;
    show(" unit solve", 1,
        bench::side_by_side([&] { solve(&m, v, &m, at, y.data(), &one, &last, nullptr, nullptr); },
            [&] {
              // Solves in place with ones taken for the main diagonal, so nothing is divided. Rows
              // ascend because each uses entries of y that are already solved, and the test skips
              // columns left of the matrix.
              for (int64_t i = 0; i < m; ++i)
                for (int64_t d = 0; d < last; ++d)
                  if (i + distances[d] >= 0) y[i] = y[i] - values[i + d * m] * y[i + distances[d]];
            }));
  }
}

}  // namespace

// The routines stand in the order of the parameters of measure: general product, symmetric
// product, product with columns and solve.
#define EACH(p, T)                                                                                   \
  measure<T>(#p, qor_spblas_ry4_##p##dia1ng__f__mvout_par, qor_spblas_ry4_##p##dia1nslnf__mvout_par, \
      qor_spblas_ry4_##p##dia1ng__f__mmout_par, qor_spblas_ry4_##p##dia1ntluf__svout_seq);
BENCH(sparse_diagonals) { QOR_FOR_ALL(EACH) }

}  // namespace qor
