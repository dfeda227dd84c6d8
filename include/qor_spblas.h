// All kernels for sparse matrices in classic storage, one header a format.
#pragma once
#include "qor_spblas_bsr.h"
#include "qor_spblas_coo.h"
#include "qor_spblas_coo_solves.h"
#include "qor_spblas_csr.h"
#include "qor_spblas_dia.h"
#include "qor_spblas_skyline.h"
