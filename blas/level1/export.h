// What exported vector kernels share.
#pragma once
#include "qor_types.h"

// An exported kernel holds its whole body: one more call would cost short vectors a tenth of their speed.
#define QOR_KERNEL QOR_EXPORT __attribute__((flatten))
