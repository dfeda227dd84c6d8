// Kernels on matrices of blocks behind handles: a header for each kind of them.
#pragma once
#include "qor_sparse_bsr_dense.h"
#include "qor_sparse_bsr_described.h"
#include "qor_sparse_bsr_products.h"
#include "qor_sparse_bsr_solves.h"
#include "qor_sparse_bsr_vector.h"
