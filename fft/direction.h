#pragma once

namespace qor::fft {

// Forward has exp(-2 pi i jk/n).
enum class direction { backward, forward };
using enum direction;

}  // namespace qor::fft
