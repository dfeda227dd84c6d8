// Solves, sweeps and bands under all their names.
#include "bands.h"
#include "dense_block_solve.h"
#include "gauss_seidel.h"
#include "lu_smoother.h"
#include "qor_sparse_solves.h"

namespace qor {

#define DEFINE_PLAIN(result, name, kernel, parameters, given) \
  result name parameters {                                    \
    sparse::kernel given;                                   \
    return result();                                          \
  }
#define DEFINE_STATUS(result, name, kernel, parameters, given) \
  result name parameters { return sparse::kernel given; }
#define DEFINE(p, T, w, Int)                           \
  QOR_SPARSE_ROW_SOLVES(DEFINE_PLAIN, p, T, w, Int)    \
  QOR_SPARSE_DENSE_SOLVES(DEFINE_PLAIN, p, T, w, Int)  \
  QOR_SPARSE_GAUSS_SEIDEL(DEFINE_STATUS, p, T, w, Int) \
  QOR_SPARSE_LU_SMOOTHERS(DEFINE_PLAIN, p, T, w, Int)  \
  QOR_SPARSE_BANDS(DEFINE_PLAIN, p, T, w, Int)
FOR_SPARSE(DEFINE)

}  // namespace qor
