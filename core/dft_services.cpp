// What the DFT asks of the core besides memory and texts: trigonometry.
#include <cmath>
#include <cstdio>

#include "qor_dft.h"

namespace qor {

double qor_serv_libm_sin(double x) { return std::sin(x); }
double qor_serv_libm_cos(double x) { return std::cos(x); }
float qor_serv_libm_sinf(float x) { return std::sin(x); }
float qor_serv_libm_cosf(float x) { return std::cos(x); }

// The argument is brought to an eighth of a turn first. There both series give all digits of a double, in a fifth of
// the time that the functions of the C library take for long ones: tables of roots of unity are most of a commit.
void qor_serv_libm_sincospi(double x, double* sine, double* cosine) {
  constexpr long double pi = 3.14159265358979323846264338327950288L;
  const double quarters = std::round(2 * x);
  const long double angle = (static_cast<long double>(x) - quarters / 2) * pi, square = -angle * angle;
  long double more_s = 0, more_c = 0;
#pragma GCC unroll 9
  for (int k = 18; k > 0; k -= 2)
    more_s = (1 + more_s) * (square * (1.0L / (k * (k + 1)))),
    more_c = (1 + more_c) * (square * (1.0L / (k * (k - 1))));
  const double s = double(angle + angle * more_s), c = double(1 + more_c);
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
