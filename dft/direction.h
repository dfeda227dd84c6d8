#pragma once

namespace qor {

// Forward has exp(-2 pi i jk/n).
enum direction { backward, forward };

}  // namespace qor
