// Sparse times dense and sparse times sparse into dense, under all their names.
#include "into_dense.h"
#include "qor_sparse_dense.h"
#include "times_dense.h"

namespace qor {

#define DEFINE_ONE(result, name, kernel, parameters, given) \
  result name parameters { return sparse::kernel given; }
#define DEFINE(p, T, w, Int) \
  QOR_SPARSE_TIMES_DENSE(DEFINE_ONE, p, T, w, Int) QOR_SPARSE_INTO_DENSE(DEFINE_ONE, p, T, w, Int)
FOR_SPARSE(DEFINE)

}  // namespace qor
