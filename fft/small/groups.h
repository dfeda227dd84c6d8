// Registers of W neighbours among n: the last group begins early rather than passing the end.
#pragma once
#include <algorithm>

namespace qor::fft {

constexpr int groups(int n, int W) { return (n + W - 1) / W; }
constexpr int group_start(int group, int n, int W) { return std::min(group * W, n - W); }

}  // namespace qor::fft
