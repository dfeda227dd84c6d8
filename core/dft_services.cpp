// What the DFT asks of the core besides memory and texts: trigonometry.
#include <cmath>
#include <cstdio>

#include "qor_dft.h"

namespace qor {

double qor_serv_libm_sin(double x) { return std::sin(x); }
double qor_serv_libm_cos(double x) { return std::cos(x); }
float qor_serv_libm_sinf(float x) { return std::sin(x); }
float qor_serv_libm_cosf(float x) { return std::cos(x); }

// The argument is brought to an eighth of a turn first, where both functions are exact to the last bit or nearly.
void qor_serv_libm_sincospi(double x, double* sine, double* cosine) {
  constexpr long double pi = 3.14159265358979323846264338327950288L;
  const double quarters = std::nearbyint(2 * x);
  const long double rest = (static_cast<long double>(x) - quarters / 2) * pi;
  const double s = double(std::sin(rest)), c = double(std::cos(rest));
  switch (int64_t(std::fmod(quarters, 4)) & 3) {
    case 0: *sine = s, *cosine = c; break;
    case 1: *sine = c, *cosine = -s; break;
    case 2: *sine = -s, *cosine = -c; break;
    default: *sine = -c, *cosine = s;
  }
}

void* qor_dft_pumMalloc(int32_t bytes) { return qor_serv_malloc(bytes, 64); }
void qor_dft_pumFree(void* block) { qor_serv_free(block); }

void qor_serv_get_version_string_c(char* text, int32_t length) {
  std::snprintf(text, length, "Core stand-in for numerical kernels, version 1");
}

}  // namespace qor
