// The core's services, each bound at its first call. A domain adds its list here.
#include "platform/delayed_import.h"
#include "qor_core.h"
#include "qor_dft.h"
#include "qor_dfti.h"

#define HIDDEN_IMPORT(result, name, arguments) QOR_DELAYED_IMPORT(".hidden", "qor_core.1.so", name)
#define EXPORTED_IMPORT(name) QOR_DELAYED_IMPORT(".globl", "qor_core.1.so", name)

QOR_CORE_SERVICES(HIDDEN_IMPORT)
QOR_DFT_CORE_SERVICES(HIDDEN_IMPORT)
QOR_DFTI_SERVICES(HIDDEN_IMPORT)

// The core's level-1 BLAS with 32-bit integers is also to be had from here, under the same names.
EXPORTED_IMPORT(qor_blas_lp64_saxpy)
EXPORTED_IMPORT(qor_blas_lp64_daxpy)
EXPORTED_IMPORT(qor_blas_lp64_caxpy)
EXPORTED_IMPORT(qor_blas_lp64_zaxpy)
EXPORTED_IMPORT(qor_blas_lp64_sdot)
EXPORTED_IMPORT(qor_blas_lp64_ddot)
EXPORTED_IMPORT(qor_blas_lp64_cdotu)
EXPORTED_IMPORT(qor_blas_lp64_zdotu)
