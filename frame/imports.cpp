// The core's services, each bound at its first call. A domain adds its list here.
#include "platform/delayed_import.h"
#include "qor_core.h"
#include "qor_conv.h"
#include "qor_core_blas.h"
#include "qor_core_sparse.h"
#include "qor_core_lapack.h"
#include "qor_core_messages.h"
#include "qor_dft.h"
#include "qor_dfti.h"
#include "qor_pde.h"
#include "qor_trans.h"

#define HIDDEN_IMPORT(result, name, arguments) QOR_DELAYED_IMPORT(".hidden", "qor_core.1.so", name)
#define EXPORTED_IMPORT(result, name, arguments) QOR_DELAYED_IMPORT(".globl", "qor_core.1.so", name)

QOR_CORE_SERVICES(HIDDEN_IMPORT)
QOR_CORE_BLAS_SERVICES(HIDDEN_IMPORT)
QOR_SPARSE_CORE_SERVICES(HIDDEN_IMPORT)
QOR_CORE_LAPACK_SERVICES(HIDDEN_IMPORT)
QOR_DFT_CORE_SERVICES(HIDDEN_IMPORT)
QOR_DFTI_SERVICES(HIDDEN_IMPORT)
QOR_TRANS_CORE_SERVICES(HIDDEN_IMPORT)
QOR_MESSAGE_SERVICES(HIDDEN_IMPORT)
QOR_DFTI_BY_ADDRESS_SERVICES(HIDDEN_IMPORT)
QOR_CONV_CORE_SERVICES(HIDDEN_IMPORT)
QOR_PDE_CORE_SERVICES(HIDDEN_IMPORT)

#define IMPORT_TASK_FUNCTION(name, ...) HIDDEN_IMPORT(int32_t, qor_conv_##name, )
QOR_CONV_ENTRIES(IMPORT_TASK_FUNCTION)
#define IMPORT_PDE_KERNEL(p, R, operation, pair) HIDDEN_IMPORT(void, qor_pdepl_##p##_##operation##_##pair, )
QOR_PDE_KERNELS(IMPORT_PDE_KERNEL)

// The core's level-1 BLAS with 32-bit integers is also to be had from here, under the same names.
QOR_CORE_LP64_BLAS_SERVICES(EXPORTED_IMPORT)
