// All back ends by name. Each is defined, and its record instantiated, in the file that is named here.
#pragma once
#include "backend.h"

namespace qor {}  // namespace qor
