// Computing committed transforms: whole batches on the calling thread, and the pieces that the core's threaded
// drivers call with one thread's share.
//
//   // with a descriptor that the default engine has committed
//   qor::qor_dft_ry4_xzforward(transform, x, 1, nullptr);  // x_k := sum of x_j exp(-2 pi i j k / n)
#pragma once
#include "dft_descriptor.h"

namespace qor {

// clang-format off
// Whole batches, in place or from one array to another.
#define QOR_DFT_ONE_ARRAY(name) \
  QOR_EXPORT int32_t qor_dft_ry4_##name(dft_descriptor* root, void* data, int64_t howmany, void* work);
#define QOR_DFT_TWO_ARRAYS(name) \
  QOR_EXPORT int32_t qor_dft_ry4_##name(dft_descriptor* root, void* in, void* out, int64_t howmany, void* work);

#define QOR_DFT_COMPLEX(p)                                                                                              \
  QOR_DFT_ONE_ARRAY(x##p##forward)                                                                                      \
  QOR_DFT_ONE_ARRAY(x##p##backward)                                                                                     \
  QOR_DFT_TWO_ARRAYS(x##p##forward_out)                                                                                 \
  QOR_DFT_TWO_ARRAYS(x##p##backward_out)                                                                                \
  /* one plane in place: strides of its two axes, their kernels, the node of the first */                               \
  QOR_EXPORT int32_t qor_dft_ry4_x##p##dft2d(void* data, const int64_t* stride_a, const int64_t* stride_b,              \
      dft_node_kernel a, dft_node_kernel b, dft_descriptor* node, void* work);                                          \
  /* `count` vectors of a two-dimensional transform along its first axis, and along its second */                       \
  QOR_EXPORT void qor_dft_ry4_##p##2_c_dft(void* data, const int64_t* stride, const int64_t* distance,                  \
      const int64_t* count, dft_node_kernel kernel, dft_descriptor* node, int32_t* status, void* work);                 \
  QOR_EXPORT void qor_dft_ry4_##p##2_c_out_dft(void* in, void* out, const int64_t* in_stride,                           \
      const int64_t* in_distance, const int64_t* out_stride, const int64_t* out_distance, const int64_t* count,         \
      dft_node_kernel kernel, dft_descriptor* node, int32_t* status, void* work);                                       \
  QOR_EXPORT void qor_dft_ry4_##p##2_r_dft(void* data, const int64_t* stride_a, const int64_t* stride_b,                \
      const int64_t* count, dft_node_kernel kernel, dft_descriptor* root, int32_t* status, void* work);                 \
  /* planes of the first two axes, `count` indices of the last */                                                       \
  QOR_EXPORT int32_t qor_dft_ry4_##p##2_nd_par(                                                                         \
      void* data, const int64_t* count, dft_node_kernel a, dft_node_kernel b, dft_descriptor* root, void* work);        \
  QOR_EXPORT int32_t qor_dft_ry4_##p##2_nd_out_par(void* in, void* out, const int64_t* count, dft_node_kernel a,        \
      dft_node_kernel b, dft_descriptor* root, void* work);                                                             \
  /* vectors along axis d, `count` indices of the last other axis; input strides, then output strides */                \
  QOR_EXPORT int32_t qor_dft_ry4_##p##1_nd_par(void* data, const int64_t* count, const int64_t* d,                      \
      dft_descriptor* root, dft_node_kernel kernel, dft_descriptor* node, void* work);                                  \
  QOR_EXPORT int32_t qor_dft_ry4_##p##1_nd_out_par(void* data, const int64_t* count, const int64_t* d,                  \
      dft_descriptor* root, dft_node_kernel kernel, dft_descriptor* node, void* work);
QOR_DFT_COMPLEX(z) QOR_DFT_COMPLEX(c)
#undef QOR_DFT_COMPLEX

// Real transforms; r is the letter of the reals, c that of the complex half. Packed halves are reals in the
// descriptor's format, the others complex values.
#define QOR_DFT_REAL_PLANE(name)                                                                                        \
  QOR_EXPORT int32_t qor_dft_ry4_##name(void* in, void* out, const int64_t* in_a, const int64_t* in_b,                  \
      const int64_t* out_a, const int64_t* out_b, dft_descriptor* root, void* work);
#define QOR_DFT_REAL_ROWS(name)                                                                                         \
  QOR_EXPORT void qor_dft_ry4_##name(void* data, const int64_t* stride, const int64_t* distance, const int64_t* count,  \
      dft_node_kernel kernel, dft_descriptor* node, int32_t* status, void* work);
#define QOR_DFT_REAL_COLUMNS(name)                                                                                      \
  QOR_EXPORT void qor_dft_ry4_##name(void* data, const int64_t* stride_a, const int64_t* stride_b,                      \
      const int64_t* count, dft_node_kernel kernel, dft_descriptor* root, int32_t* status, void* work);
#define QOR_DFT_REAL_COLUMNS_OUT(name)                                                                                  \
  QOR_EXPORT void qor_dft_ry4_##name(void* in, void* out, const int64_t* count, dft_node_kernel kernel,                 \
      dft_descriptor* root, int32_t* status, void* work);
#define QOR_DFT_REAL(r, c)                                                                                              \
  QOR_DFT_ONE_ARRAY(x##r##forward)                                                                                      \
  QOR_DFT_ONE_ARRAY(x##r##backward)                                                                                     \
  QOR_DFT_TWO_ARRAYS(x##r##forward_out)                                                                                 \
  QOR_DFT_TWO_ARRAYS(x##r##backward_out)                                                                                \
  /* complex halves: in place both addresses lie in one array */                                                        \
  QOR_DFT_TWO_ARRAYS(x##r##c##forward)                                                                                  \
  QOR_DFT_TWO_ARRAYS(x##c##r##backward)                                                                                 \
  QOR_DFT_TWO_ARRAYS(x##r##c##forward_out)                                                                              \
  QOR_DFT_TWO_ARRAYS(x##c##r##backward_out)                                                                             \
  /* one plane: packed forward and backward, then with a complex half */                                                \
  QOR_DFT_REAL_PLANE(x##r##c##dft2d)                                                                                    \
  QOR_DFT_REAL_PLANE(x##c##r##dft2d)                                                                                    \
  QOR_DFT_REAL_PLANE(x##r##c##c##dft2d)                                                                                 \
  QOR_DFT_REAL_PLANE(x##c##c##r##dft2d)                                                                                 \
  /* rows of a share */                                                                                                 \
  QOR_DFT_REAL_ROWS(r##c##2_c_dft)                                                                                      \
  QOR_DFT_REAL_ROWS(c##r##2_c_dft)                                                                                      \
  QOR_DFT_REAL_ROWS(c##c##r##2_c_dft)                                                                                   \
  QOR_EXPORT void qor_dft_ry4_##r##r##c##2_c_out_dft(void* in, void* out, const int64_t* in_stride,                     \
      const int64_t* in_distance, const int64_t* out_stride, const int64_t* out_distance, const int64_t* count,         \
      dft_node_kernel kernel, dft_descriptor* root, int32_t* status, void* work);                                       \
  /* complex columns of a share, from the address of the first */                                                       \
  QOR_DFT_REAL_COLUMNS(c##r##2_r_dft)                                                                                   \
  QOR_DFT_REAL_COLUMNS(r##c##2_r_dft)                                                                                   \
  QOR_DFT_REAL_COLUMNS_OUT(c##r##2_r_out_dft)                                                                           \
  QOR_DFT_REAL_COLUMNS_OUT(c##c##r##2_r_out_dft)                                                                        \
  /* planes and single axes of transforms with more than two, complex halves */                                         \
  QOR_EXPORT int32_t qor_dft_ry4_##r##r##c##2_nd_out_par(                                                               \
      void* in, void* out, const int64_t* count, dft_node_kernel, dft_node_kernel, dft_descriptor* root, void* work);   \
  QOR_EXPORT int32_t qor_dft_ry4_##r##r##c##1_nd_out_par(void* data, const int64_t* count, const int64_t* d,            \
      dft_descriptor* root, dft_node_kernel kernel, dft_descriptor* node, void* work);                                  \
  QOR_EXPORT int32_t qor_dft_ry4_##c##c##r##2_nd_out_par(                                                               \
      void* in, void* out, const int64_t* count, dft_descriptor* root, dft_descriptor*, void* work);                    \
  QOR_EXPORT int32_t qor_dft_ry4_##c##c##r##1_nd_out_par(void* in, void* out, const int64_t* count, const int64_t* d,   \
      dft_node_kernel kernel, dft_descriptor* root, dft_descriptor* node, void* work);
QOR_DFT_REAL(d, z) QOR_DFT_REAL(s, c)
// clang-format on
#undef QOR_DFT_REAL
#undef QOR_DFT_REAL_PLANE
#undef QOR_DFT_REAL_ROWS
#undef QOR_DFT_REAL_COLUMNS
#undef QOR_DFT_REAL_COLUMNS_OUT
#undef QOR_DFT_ONE_ARRAY
#undef QOR_DFT_TWO_ARRAYS

// One very long transform, cut into a matrix. `buffer` goes to one computation at a time.
struct dft_four_step_plan {
  int64_t len1, len2;                      // rows and columns, len1 <= len2
  int64_t ld1, ld2;                        // the same, padded
  dft_descriptor *inner1, *inner2;         // transforms of these lengths; one object when they are equal
  void* twiddles;
  int32_t workspace_mode;                  // 0: through a work matrix; 1: without
  int32_t buffer_lock, buffer_in_use;
  void* buffer;
};
#define QOR_DFT_FOUR_STEP(p, R)                                                                                  \
  QOR_EXPORT int32_t qor_dft_ry4_x##p##_init_data_1d_via_2d(dft_descriptor* node, dft_descriptor* root);         \
  /* `count` columns from `first` on: transformed and multiplied; direction 1 is forward */                      \
  QOR_EXPORT int32_t qor_dft_ry4_x##p##_4step_1_2(dft_descriptor* node, int64_t n1, int64_t in_stride, void* in, \
      void* out, dft_node_kernel kernel, int64_t count, void* work, dft_four_step_plan* plan, int64_t first,     \
      int64_t direction);                                                                                        \
  /* `count` adjacent vectors in place, then scaled */                                                           \
  QOR_EXPORT int32_t qor_dft_ry4_x##p##_4step_3(void* data, int64_t stride, int64_t length, int64_t ld,          \
      dft_node_kernel kernel, int64_t count, void* inner, void* work, R scale);
// clang-format off
QOR_DFT_FOUR_STEP(z, double) QOR_DFT_FOUR_STEP(c, float)
// clang-format on
#undef QOR_DFT_FOUR_STEP

// Vectors from rows back to a strided array: element i of vector j to array[j * distance + i * stride].
QOR_EXPORT void qor_dft_ry4_scatter_c_c(
    int64_t length, int64_t count, const void* rows, int64_t pitch, void* array, int64_t stride, int64_t distance);
QOR_EXPORT void qor_dft_ry4_scatter_z_z(
    int64_t length, int64_t count, const void* rows, int64_t pitch, void* array, int64_t stride, int64_t distance);

}  // namespace qor
