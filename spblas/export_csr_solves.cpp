#include "csr_solve.h"
#include "qor_spblas_csr.h"

namespace qor {

using namespace sparse;

#define VECTOR(T, symbol, name, Int)                                                                      \
  void symbol(CSR_VECTOR_SOLVE(T, Int)) {                                                                 \
    csr_solve_vector<parse<Int>(name), Int>(*m, K_ALPHA(name), {values, columns, row_begin, row_end}, y); \
  }
#define DENSE(T, symbol, name, Int)                                                                       \
  void symbol(CSR_DENSE_SOLVE(T, Int)) {                                                                  \
    csr_solve_dense<parse<Int>(name), Int>(                                                               \
        *first, *last, *m, K_ALPHA(name), {values, columns, row_begin, row_end}, c, *ldc, *column_shift); \
  }
// Only the diagonal kinds scale: the others may get no alpha at all.
#define K_ALPHA(name) \
  parse<int64_t>(name).kind == 'd' ? *alpha : std::remove_cvref_t<decltype(*alpha)> {}

#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(VECTOR, T, name)
CSR_VECTOR_SOLVES(DEFINE)
#undef DEFINE
#define DEFINE(T, name) DEFINE_BOTH_WIDTHS(DENSE, T, name)
CSR_DENSE_SOLVES(DEFINE)

}  // namespace qor
