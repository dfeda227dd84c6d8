// Lists of axes or of sets of transforms, as descriptors hold them.
#pragma once
#include "dft_descriptor.h"

namespace qor::dft {

int32_t dft_dim_list_alloc(dft_dim_list* list, int32_t count, dft_create_config* config);
void dft_dim_list_free(dft_dim_list* list);
int32_t dft_dim_list_copy(dft_dim_list* to, const dft_dim_list* from, int32_t in_place,
    dft_create_config* config);   // in_place & 1: output strides become the input strides
void dft_dim_list_sort_by_stride(dft_dim_list* list);
void dft_dim_list_drop_unit(dft_dim_list* list);   // axes of length 1 go, but one axis always stays
void dft_dim_list_merge(dft_dim_list* list);       // neighbours that are contiguous on both sides become one

// The handlers that a commit stands behind, and the backends in the order in which it tries them.
int32_t dft_descriptor_commit(dft_descriptor* desc);
int32_t dft_descriptor_commit_prepared(dft_descriptor* desc);

extern dft_backend* const backends_dc1d[];
extern dft_backend* const backends_dcmd[];
extern dft_backend* const backends_dr1d[];
extern dft_backend* const backends_drmd[];
extern dft_backend* const backends_sc1d[];
extern dft_backend* const backends_scmd[];
extern dft_backend* const backends_sr1d[];
extern dft_backend* const backends_srmd[];

}  // namespace qor::dft
