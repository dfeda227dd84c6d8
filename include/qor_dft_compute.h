// Computing committed transforms: whole batches on the calling thread, and the pieces that the core's threaded
// drivers call with one thread's share.
//
//   qor::cdouble x[2][3] = {{{1, 0}, {2, 0}, {3, 0}}, {{4, 0}, {5, 0}, {6, 0}}};
//   const int64_t lengths[] = {2, 3};
//   qor::dft_descriptor* transform;
//   qor::qor_dft_dfticreatedescriptor_d_md(&transform, qor::dft_complex, 2, lengths);
//   qor::qor_dft_dfticommitdescriptor(transform);
//   qor::qor_dft_ry4_xzforward(transform, x, 1, nullptr);  // x[0][0] = 21
//   qor::qor_dft_dftifreedescriptor(&transform);
//
// The descriptor must have been committed by the default engine, which takes what no other back end does. Names tell
// what is transformed: z and c are complex values, d and s reals, in double and single precision; dz is the way from
// reals to a half spectrum of complex values, zd the way back. With d or s alone the half spectrum is packed among
// reals in the descriptor's format. `work` has room for the root's max_workspace_bytes.
#pragma once
#include "qor_dfti.h"

namespace qor {

// ---- whole batches: `howmany` transforms

using dft_in_one_array = int32_t(dft_descriptor* root, void* data, int64_t howmany, void* work);
QOR_EXPORT dft_in_one_array qor_dft_ry4_xzforward, qor_dft_ry4_xzbackward, qor_dft_ry4_xcforward,
    qor_dft_ry4_xcbackward, qor_dft_ry4_xdforward, qor_dft_ry4_xdbackward, qor_dft_ry4_xsforward,
    qor_dft_ry4_xsbackward;

using dft_in_two_arrays = int32_t(dft_descriptor* root, void* in, void* out, int64_t howmany, void* work);
QOR_EXPORT dft_in_two_arrays qor_dft_ry4_xzforward_out, qor_dft_ry4_xzbackward_out, qor_dft_ry4_xcforward_out,
    qor_dft_ry4_xcbackward_out, qor_dft_ry4_xdforward_out, qor_dft_ry4_xdbackward_out, qor_dft_ry4_xsforward_out,
    qor_dft_ry4_xsbackward_out, qor_dft_ry4_xdzforward_out, qor_dft_ry4_xzdbackward_out, qor_dft_ry4_xscforward_out,
    qor_dft_ry4_xcsbackward_out;
// In place: both addresses lie in one array.
QOR_EXPORT dft_in_two_arrays qor_dft_ry4_xdzforward, qor_dft_ry4_xzdbackward, qor_dft_ry4_xscforward,
    qor_dft_ry4_xcsbackward;

// ---- one plane: strides of its two axes

// In place, with the kernels of both axes and the node of the first.
using dft_plane = int32_t(void* data, const int64_t* stride_a, const int64_t* stride_b, dft_node_kernel a,
    dft_node_kernel b, dft_descriptor* node, void* work);
QOR_EXPORT dft_plane qor_dft_ry4_xzdft2d, qor_dft_ry4_xcdft2d;

// Real data forwards (xdz) and backwards (xzd) with a packed half; with another z or c that is one of complex values.
using dft_real_plane = int32_t(void* in, void* out, const int64_t* in_a, const int64_t* in_b, const int64_t* out_a,
    const int64_t* out_b, dft_descriptor* root, void* work);
QOR_EXPORT dft_real_plane qor_dft_ry4_xdzdft2d, qor_dft_ry4_xzddft2d, qor_dft_ry4_xscdft2d, qor_dft_ry4_xcsdft2d,
    qor_dft_ry4_xdzzdft2d, qor_dft_ry4_xzzddft2d, qor_dft_ry4_xsccdft2d, qor_dft_ry4_xccsdft2d;

// ---- a share of a plane: `count` vectors along its first axis, or along its second

using dft_rows = void(void* data, const int64_t* stride, const int64_t* distance, const int64_t* count,
    dft_node_kernel kernel, dft_descriptor* node, int32_t* status, void* work);
QOR_EXPORT dft_rows qor_dft_ry4_z2_c_dft, qor_dft_ry4_c2_c_dft;
QOR_EXPORT dft_rows qor_dft_ry4_dz2_c_dft, qor_dft_ry4_sc2_c_dft;  // reals forwards, packed
QOR_EXPORT dft_rows qor_dft_ry4_zd2_c_dft, qor_dft_ry4_cs2_c_dft, qor_dft_ry4_zzd2_c_dft,
    qor_dft_ry4_ccs2_c_dft;  // backwards: from a packed half; from one of complex values

using dft_rows_out = void(void* in, void* out, const int64_t* in_stride, const int64_t* in_distance,
    const int64_t* out_stride, const int64_t* out_distance, const int64_t* count, dft_node_kernel kernel,
    dft_descriptor* node, int32_t* status, void* work);
QOR_EXPORT dft_rows_out qor_dft_ry4_z2_c_out_dft, qor_dft_ry4_c2_c_out_dft;
QOR_EXPORT dft_rows_out qor_dft_ry4_ddz2_c_out_dft, qor_dft_ry4_ssc2_c_out_dft;  // reals to complex values

// Complex columns, from the address of the first.
using dft_columns = void(void* data, const int64_t* stride_a, const int64_t* stride_b, const int64_t* count,
    dft_node_kernel kernel, dft_descriptor* root, int32_t* status, void* work);
QOR_EXPORT dft_columns qor_dft_ry4_z2_r_dft, qor_dft_ry4_c2_r_dft;
QOR_EXPORT dft_columns qor_dft_ry4_dz2_r_dft, qor_dft_ry4_sc2_r_dft, qor_dft_ry4_zd2_r_dft,
    qor_dft_ry4_cs2_r_dft;  // among packed halves: both ways

// The same from the root's input strides to its output strides, where columns are packed; zzd and ccs: their input
// isn't.
using dft_columns_out = void(void* in, void* out, const int64_t* count, dft_node_kernel kernel, dft_descriptor* root,
    int32_t* status, void* work);
QOR_EXPORT dft_columns_out qor_dft_ry4_zd2_r_out_dft, qor_dft_ry4_cs2_r_out_dft, qor_dft_ry4_zzd2_r_out_dft,
    qor_dft_ry4_ccs2_r_out_dft;

// ---- a share of a transform with more axes

// Planes of the first two axes, `count` indices of the last one. The kernels are those of complex data.
using dft_planes = int32_t(
    void* data, const int64_t* count, dft_node_kernel a, dft_node_kernel b, dft_descriptor* root, void* work);
QOR_EXPORT dft_planes qor_dft_ry4_z2_nd_par, qor_dft_ry4_c2_nd_par;
using dft_planes_out = int32_t(
    void* in, void* out, const int64_t* count, dft_node_kernel a, dft_node_kernel b, dft_descriptor* root, void* work);
QOR_EXPORT dft_planes_out qor_dft_ry4_z2_nd_out_par, qor_dft_ry4_c2_nd_out_par, qor_dft_ry4_ddz2_nd_out_par,
    qor_dft_ry4_ssc2_nd_out_par;
using dft_planes_back = int32_t(
    void* in, void* out, const int64_t* count, dft_descriptor* root, dft_descriptor* unused, void* work);
QOR_EXPORT dft_planes_back qor_dft_ry4_zzd2_nd_out_par, qor_dft_ry4_ccs2_nd_out_par;

// Vectors along axis d, `count` indices of the last other axis, in place: where the input lies, or for names with `out`
// the output.
using dft_along_axis = int32_t(void* data, const int64_t* count, const int64_t* d, dft_descriptor* root,
    dft_node_kernel kernel, dft_descriptor* node, void* work);
QOR_EXPORT dft_along_axis qor_dft_ry4_z1_nd_par, qor_dft_ry4_c1_nd_par, qor_dft_ry4_z1_nd_out_par,
    qor_dft_ry4_c1_nd_out_par, qor_dft_ry4_ddz1_nd_out_par, qor_dft_ry4_ssc1_nd_out_par;
using dft_along_axis_back = int32_t(void* in, void* out, const int64_t* count, const int64_t* d, dft_node_kernel kernel,
    dft_descriptor* root, dft_descriptor* node, void* work);
QOR_EXPORT dft_along_axis_back qor_dft_ry4_zzd1_nd_out_par, qor_dft_ry4_ccs1_nd_out_par;

// ---- one very long vector, cut into a matrix

// `buffer` goes to one computation at a time.
struct dft_four_step_plan {
  int64_t len1, len2;  // rows and columns, len1 <= len2
  int64_t ld1, ld2;  // the same, padded
  dft_descriptor *inner1, *inner2;  // transforms of these lengths; one object when they are equal
  void* twiddles;
  int32_t workspace_mode;  // 0: through a work matrix; 1: without
  int32_t buffer_lock, buffer_in_use;
  void* buffer;
};
// Gives the node its plan.
using dft_make_four_steps = int32_t(dft_descriptor* node, dft_descriptor* root);
QOR_EXPORT dft_make_four_steps qor_dft_ry4_xz_init_data_1d_via_2d, qor_dft_ry4_xc_init_data_1d_via_2d;
// `count` columns from `first` on: transformed and multiplied; direction 1 is forward.
using dft_first_steps = int32_t(dft_descriptor* node, int64_t n1, int64_t in_stride, void* in, void* out,
    dft_node_kernel kernel, int64_t count, void* work, dft_four_step_plan* plan, int64_t first, int64_t direction);
QOR_EXPORT dft_first_steps qor_dft_ry4_xz_4step_1_2, qor_dft_ry4_xc_4step_1_2;
// `count` adjacent vectors in place, then scaled.
template<class Real>
using dft_last_step = int32_t(void* data, int64_t stride, int64_t length, int64_t ld, dft_node_kernel kernel,
    int64_t count, void* inner, void* work, Real scale);
QOR_EXPORT dft_last_step<double> qor_dft_ry4_xz_4step_3;
QOR_EXPORT dft_last_step<float> qor_dft_ry4_xc_4step_3;

// Vectors from rows back to a strided array: element i of vector j to array[j * distance + i * stride].
using dft_scatter_rows = void(
    int64_t length, int64_t count, const void* rows, int64_t pitch, void* array, int64_t stride, int64_t distance);
QOR_EXPORT dft_scatter_rows qor_dft_ry4_scatter_c_c, qor_dft_ry4_scatter_z_z;

}  // namespace qor
