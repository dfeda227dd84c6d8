// The tools under all their names.
#include "convert.h"
#include "matrix_products.h"
#include "matrix_sums.h"
#include "qor_core.h"
#include "qor_spblas_tools.h"
#include "vector_utilities.h"

namespace qor {

#define DEFINE(name, tool, parameters, given) \
  void name parameters { spblas::tool given; }
QOR_SPBLAS_ALL_TOOLS(DEFINE)

#define DEFINE_MEMORY(prefix)                                                                                        \
  void* prefix##spmalloc(const uint64_t* bytes) { return *bytes ? qor_serv_malloc(int64_t(*bytes), 128) : nullptr; } \
  void prefix##spfree(void* const* block) { qor_serv_free(*block); }
DEFINE_MEMORY(qor_spblas_ry4_)
DEFINE_MEMORY(qor_spblas_lp64_ry4_)

}  // namespace qor
