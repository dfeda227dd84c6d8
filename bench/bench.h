// A benchmark is a function that prints rows: BENCH(dot) { ... row("dot d", "n = 1000", ...); }
// Every speed stands beside the machine's own limit, measured in the same run; alternatives are timed
// turn by turn, so that a noisy neighbour meets all of them.
#pragma once
#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "numeric/complex.h"

namespace qor::bench {

struct limits {                              // one thread
  double flops_single, flops_double;         // multiply and add, per second
  double additions_single, additions_double; // additions alone
  double words, bytes;                       // products of 16-bit and of 8-bit integers that sums take, per second
  double load;                               // bytes per second from the first-level cache
  double read, copy;                         // bytes per second from memory; a copy counts read and written bytes
};
const limits& machine();
template<class T> double peak() { return sizeof(real_of<T>) == 4 ? machine().flops_single : machine().flops_double; }

// A bare loop of loads: what every reader of the array needs at least, wherever it lies.
void load_all(const void* data, int64_t bytes);

// Keeps the compiler from dropping or moving what is measured.
inline void keep(const void* data) { asm volatile("" : : "g"(data) : "memory"); }

// Seconds a call of each alternative takes: rounds of all of them in turn, the best round of each.
template<class... Work> std::array<double, sizeof...(Work)> side_by_side(Work&&... work) {
  using clock = std::chrono::steady_clock;
  constexpr double round = 0.01;
  const auto timed = [](auto& call, int64_t times) {
    const auto start = clock::now();
    for (int64_t i = 0; i < times; ++i) call(), keep(nullptr);
    return std::chrono::duration<double>(clock::now() - start).count();
  };
  std::array<int64_t, sizeof...(Work)> times;
  std::array<double, sizeof...(Work)> best;
  int i = 0;
  const auto prepare = [&](auto& call) {
    int64_t n = 1;
    double t = timed(call, 1);
    while ((t = timed(call, n)) < round / 4) n *= 2;
    times[i] = std::max<int64_t>(1, int64_t(n * round / t));
    best[i++] = t / n;
  };
  (prepare(work), ...);
  for (int turn = 0; turn < 7; ++turn) {
    i = 0;
    ((best[i] = std::min(best[i], timed(work, times[i]) / times[i]), ++i), ...);
  }
  return best;
}
template<class Work> double seconds(Work&& work) { return side_by_side(work)[0]; }

// One line: operation, size, speed, share of the limit it is held against, and a remark.
enum class unit { flops, bytes };
void row(const std::string& operation, const std::string& size, double seconds, double amount, unit, double limit,
    const std::string& remark = "");
// The same beside the loop that a careful user would write: seconds are {ours, a plain loop's}.
void row(const std::string& operation, const std::string& size, const std::array<double, 2>& seconds, double amount,
    unit, double limit, const std::string& remark = "");

struct entry {
  const char* name;
  void (*run)();
};
std::vector<entry>& entries();
struct registered {
  registered(const char* name, void (*run)()) { entries().push_back({name, run}); }
};

}  // namespace qor::bench

#define BENCH(name)                                                             \
  static void bench_##name();                                                   \
  static const ::qor::bench::registered registered_##name(#name, bench_##name); \
  static void bench_##name()
