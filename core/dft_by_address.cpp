// Transforms with all arguments by address, as the trigonometric transforms ask for them.
#include <cstdio>

#include "qor_dfti.h"

namespace qor {
namespace {

// Any other status gets the last text, so the result is never null. The texts are literals and
// need no freeing.
constexpr const char* text_of(int64_t status) {
  switch (status) {
    case dft_ok: return "no error";
    case dft_no_memory: return "no memory for the transform";
    case dft_invalid: return "settings that don't go together";
    case dft_not_served: return "a layout that isn't served";
    case dft_too_long: return "a length beyond 32 bits";
    default: return "an internal error";
  }
}

}  // namespace

// The precision arrives as a number of the entry's own real type and must name that same type;
// only one dimension is accepted. Otherwise the handle is left untouched. compute_forward and
// compute_backward pass x alone, so these transforms run in place.
#define DEFINE(p, R)                                                                                                  \
  int32_t qor_dft_dfti_create_descriptor_##p##_1d(dft_descriptor** handle, const R* precision, const int64_t* domain, \
      const int64_t* dimension, const int64_t* length) {                                                              \
    if (int64_t(*precision) != (sizeof(R) == 4 ? dft_single : dft_double) || *dimension != 1) return dft_invalid;     \
    return qor_dft_dfticreatedescriptor_##p##_1d(handle, int32_t(*domain), *length);                                  \
  }                                                                                                                   \
  int32_t qor_dft_dfti_compute_forward_##p(dft_descriptor** handle, R* x) {                                           \
    return qor_dft_dfticomputeforward(*handle, x);                                                                    \
  }                                                                                                                   \
  int32_t qor_dft_dfti_compute_backward_##p(dft_descriptor** handle, R* x) {                                          \
    return qor_dft_dfticomputebackward(*handle, x);                                                                   \
  }
QOR_FOR_REAL(DEFINE)
#undef DEFINE

int32_t qor_dft_dfti_set_value_intval(dft_descriptor** handle, const int64_t* code, const int64_t* value) {
  // Code and value come in 64 bits and go on in 32, so both have to fit there.
  return qor_dft_dftisetvalue(*handle, int32_t(*code), int32_t(*value));
}
int32_t qor_dft_dfti_commit_descriptor_external(dft_descriptor** handle) {
  return qor_dft_dfticommitdescriptor(*handle);
}
// The handle itself is passed on, not the descriptor as in commit, so the callee can change the
// caller's pointer.
int32_t qor_dft_dfti_free_descriptor_external(dft_descriptor** handle) { return qor_dft_dftifreedescriptor(handle); }

void qor_dft_dfti_error_message_external(char* text, int64_t length, const int64_t* status) {
  // snprintf writes length characters at most, the closing zero included: "no error" in a text of
  // 4 becomes "no ". A length of 0 writes nothing.
  std::snprintf(text, length, "%s", text_of(*status));
}

}  // namespace qor
