// The core's interface to transforms, as applications and other domains of the kernel library use it. Calls give
// a status of dft_descriptor.h; an argument list ends with as many arrays as the descriptor's storage and placement ask
// for.
//
//   qor::cdouble x[2][4] = {{{1, 0}, {2, 0}, {3, 0}, {4, 0}}, {{1, 0}}};
//   qor::dft_descriptor* transform;
//   qor::qor_dft_dfticreatedescriptor_d_1d(&transform, qor::dft_complex, 4);
//   transform->param_ops->set_number_of_transforms(transform, 2);  // a single one needs neither this
//   transform->param_ops->set_input_distance(transform, 4);  // nor this, without which both work on the first vector
//   qor::qor_dft_dfticommitdescriptor(transform);
//   qor::qor_dft_dfticomputeforward(transform, x);  // x_k := sum of x_j exp(-2 pi i j k / n)
//   qor::qor_dft_dftifreedescriptor(&transform);  // x = {{10, -2 + 2i, -2, -2 - 2i}, {1, 1, 1, 1}}
//
// Real data has a half spectrum: of n values along the last axis n/2 + 1 complex ones. Here a plane goes there and
// back:
//
//   double u[2][4] = {{1, 2, 3, 4}, {5, 6, 7, 8}};
//   qor::cdouble v[2][3];
//   const int64_t lengths[] = {2, 4}, reals[] = {0, 1, 4}, half[] = {0, 1, 3};
//   qor::dft_descriptor* plane;
//   qor::qor_dft_dfticreatedescriptor_d_md(&plane, qor::dft_real, 2, lengths);
//   qor::qor_dft_dftisetvalue(plane, qor::dfti_placement, qor::dft_out_of_place);
//   qor::qor_dft_dftisetvalue(plane, qor::dfti_conjugate_even_storage, qor::dft_as_complex);
//   qor::qor_dft_dftisetvalue(plane, qor::dfti_backward_scale, 1 / 8.);
//   plane->param_ops->set_output_strides(plane, half);
//   qor::qor_dft_dfticommitdescriptor(plane);
//   qor::qor_dft_dfticomputeforward(plane, u, v);  // v = {{36, -4 + 4i, -4}, {-16, 0, 0}}
//   plane->param_ops->set_input_strides(plane, half), plane->param_ops->set_output_strides(plane, reals);
//   qor::qor_dft_dfticommitdescriptor(plane);
//   qor::qor_dft_dfticomputebackward(plane, v, u);  // u as it was
//   qor::qor_dft_dftifreedescriptor(&plane);
//
// Strides are an offset, then a stride for each axis, the innermost (last) one first: the other way round than lengths.
// Those of a half spectrum count complex values. Unless they are set, its rows lie as far apart as those of the reals,
// n values and not n/2 + 1: an array of the usual size is overrun. By default a transform works in place, and half
// spectra are packed among reals (CCS order: n + 2 places for an even n). A setting that changes ends the commit.
//
// Out of place, several transforms need an output distance as well. The results may replace the input where both sides
// lie alike: its array is then given twice.
//
// A transform has seven axes at most. Backwards, the half spectrum of a real plane or box must be one that reals can
// have: in its first column, and for an even n in its last one, values that mirror each other are conjugates.
#pragma once
#include "dft_descriptor.h"
#include "qor_core.h"

namespace qor {

// What can be set: two doubles, the others int32 (of dft_setting, but for the last).
enum dfti_code : int32_t {
  dfti_forward_scale = 4,
  dfti_backward_scale = 5,
  dfti_conjugate_even_storage = 10,
  dfti_placement = 11,
  dfti_packed_format = 21,
  dfti_user_threads = 26  // that compute with this descriptor at the same time
};

// clang-format off
#define QOR_DFTI_SERVICES(SERVICE)                                                                                             \
  /* lengths: the outermost axis first */                                                                                      \
  SERVICE(int32_t, qor_dft_dfticreatedescriptor_d_md, (dft_descriptor** handle, int32_t domain, int32_t rank, const int64_t* lengths)) \
  SERVICE(int32_t, qor_dft_dfticreatedescriptor_s_md, (dft_descriptor** handle, int32_t domain, int32_t rank, const int64_t* lengths)) \
  SERVICE(int32_t, qor_dft_dfticreatedescriptor_d_1d, (dft_descriptor** handle, int32_t domain, int64_t length))               \
  SERVICE(int32_t, qor_dft_dfticreatedescriptor_s_1d, (dft_descriptor** handle, int32_t domain, int64_t length))               \
  SERVICE(int32_t, qor_dft_dftisetvalue, (dft_descriptor* handle, int32_t code, ...))                                          \
  SERVICE(int32_t, qor_dft_dfticommitdescriptor, (dft_descriptor* handle))                                                     \
  SERVICE(int32_t, qor_dft_dfticomputeforward, (dft_descriptor* handle, void* data, ...))                                      \
  SERVICE(int32_t, qor_dft_dfticomputebackward, (dft_descriptor* handle, void* data, ...))                                     \
  SERVICE(int32_t, qor_dft_dftifreedescriptor, (dft_descriptor** handle))                                                      \
  SERVICE(int32_t, qor_dft_dftierrorclass, (int32_t status, int32_t of_class)) /* class 0: nonzero for success */

// The same functions with all arguments by address, for one-dimensional real transforms in place. `precision` points to
// a value of the descriptor's own type.
#define QOR_DFTI_BY_ADDRESS(SERVICE, p, R)                                                                             \
  SERVICE(int32_t, qor_dft_dfti_create_descriptor_##p##_1d, (dft_descriptor** handle, const R* precision,              \
                                        const int64_t* domain, const int64_t* dimension, const int64_t* length))       \
  SERVICE(int32_t, qor_dft_dfti_compute_forward_##p, (dft_descriptor** handle, R* x))                                  \
  SERVICE(int32_t, qor_dft_dfti_compute_backward_##p, (dft_descriptor** handle, R* x))
#define QOR_DFTI_BY_ADDRESS_SERVICES(SERVICE)                                                                          \
  QOR_DFTI_BY_ADDRESS(SERVICE, s, float) QOR_DFTI_BY_ADDRESS(SERVICE, d, double)                                       \
  SERVICE(int32_t, qor_dft_dfti_set_value_intval, (dft_descriptor** handle, const int64_t* code, const int64_t* value)) \
  SERVICE(int32_t, qor_dft_dfti_commit_descriptor_external, (dft_descriptor** handle))                                 \
  SERVICE(int32_t, qor_dft_dfti_free_descriptor_external, (dft_descriptor** handle))                                   \
  SERVICE(void, qor_dft_dfti_error_message_external, (char* text, int64_t length, const int64_t* status))
// clang-format on

QOR_DFTI_SERVICES(QOR_CORE_SERVICE)
QOR_DFTI_BY_ADDRESS_SERVICES(QOR_CORE_SERVICE)

}  // namespace qor
