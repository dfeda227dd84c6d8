/*
 * Measures what the machine can do at best and runs the benchmarks that the other files register.
 * Arithmetic peaks come from chains of instructions in registers, bandwidths from passes over a
 * small and a large buffer; both are taken once, at the first call of machine(), and shared by all
 * rows. The main function sorts the registered entries, picks them by a part of their name and has
 * the limits measured before the first one runs. Each benchmark then reports through row(), which
 * turns a time and an amount into a rate and a share of its limit.
 */
#include "bench.h"

#include <cstdio>
#include <cstring>
#include <immintrin.h>

namespace qor::bench {
namespace {

// Sixteen chains hide the latency of all units; written in assembler, because a
// compiler's loop would measure the compiler.
#define CHAIN(operation, i) operation " %%xmm" #i ", %%xmm" #i "\n"
// clang-format off
#define EVERY_CHAIN(first, second)                                                                              \
  CHAIN(first, 0) CHAIN(second, 1) CHAIN(first, 2) CHAIN(second, 3) CHAIN(first, 4) CHAIN(second, 5)            \
  CHAIN(first, 6) CHAIN(second, 7) CHAIN(first, 8) CHAIN(second, 9) CHAIN(first, 10) CHAIN(second, 11)          \
  CHAIN(first, 12) CHAIN(second, 13) CHAIN(first, 14) CHAIN(second, 15)
// clang-format on
#define CHAIN_OF_THREE(a, b, c) \
  CHAIN("pmaddubsw", a)         \
  CHAIN("pmaddwd", b)           \
  CHAIN("paddd", c)
// Told that these registers are overwritten, the compiler keeps no value of its own in them across
// the assembler.
#define ALL_REGISTERS                                                                                                 \
  "xmm0", "xmm1", "xmm2", "xmm3", "xmm4", "xmm5", "xmm6", "xmm7", "xmm8", "xmm9", "xmm10", "xmm11", "xmm12", "xmm13", \
      "xmm14", "xmm15"
// Every turn issues sixteen instructions, so four lanes make 16 * 4 * 10000 = 640000 operations a
// run. The registers are zeroed first, because leftover bits could be denormal numbers, which slow
// the arithmetic down.
#define PER_SECOND(lanes, first, second)                                                          \
  (16.0 * lanes * 10000 / seconds([] {                                                            \
    asm volatile(EVERY_CHAIN("xorps", "xorps") : : : ALL_REGISTERS);                              \
    for (int i = 0; i < 10000; ++i) asm volatile(EVERY_CHAIN(first, second) : : : ALL_REGISTERS); \
  }))

double read_rate(const std::vector<char>& data) {
  return double(data.size()) / seconds([&] { load_all(data.data(), int64_t(data.size())); });
}

}  // namespace

void load_all(const void* data, int64_t bytes) {
  const auto* at = static_cast<const __m128i*>(data);
  __m128i a = {}, b = {}, c = {}, d = {};
  // A turn reads eight vectors, 128 bytes, and a remainder is left unread: of 1000 bytes, seven
  // turns read 896. Four separate accumulators keep the loads from waiting for one chain of ORs.
  for (const auto* const end = at + bytes / 128 * 8; at < end; at += 8) {
    a = _mm_or_si128(a, _mm_loadu_si128(at)), b = _mm_or_si128(b, _mm_loadu_si128(at + 1));
    c = _mm_or_si128(c, _mm_loadu_si128(at + 2)), d = _mm_or_si128(d, _mm_loadu_si128(at + 3));
    a = _mm_or_si128(a, _mm_loadu_si128(at + 4)), b = _mm_or_si128(b, _mm_loadu_si128(at + 5));
    c = _mm_or_si128(c, _mm_loadu_si128(at + 6)), d = _mm_or_si128(d, _mm_loadu_si128(at + 7));
  }
  a = _mm_or_si128(_mm_or_si128(a, b), _mm_or_si128(c, d));
  // The empty statement claims to use the result; without it the compiler could drop all the
  // loads.
  asm volatile("" : : "x"(a));
}

const limits& machine() {
  // The static is initialized once, so later calls only return the reference.
  static const limits measured = [] {
    limits l;
    l.flops_single = PER_SECOND(4, "mulps", "addps");
    l.flops_double = PER_SECOND(2, "mulpd", "addpd");
    l.additions_single = PER_SECOND(4, "addps", "addps");
    l.additions_double = PER_SECOND(2, "addpd", "addpd");
    l.words = 4 * PER_SECOND(1, "pmaddwd", "paddd");   // half of the sixteen instructions multiply, eight pairs each
    // Each of the five chains multiplies sixteen bytes, and its three instructions work on
    // registers of their own.
    l.bytes = 5 * 16.0 * 10000 / seconds([] {
      for (int i = 0; i < 10000; ++i)
        asm volatile(CHAIN_OF_THREE(0, 1, 2) CHAIN_OF_THREE(3, 4, 5) CHAIN_OF_THREE(6, 7, 8) CHAIN_OF_THREE(9, 10, 11)
                CHAIN_OF_THREE(12, 13, 14)
            :
            :
            : ALL_REGISTERS);
    });
    l.load = read_rate(std::vector<char>(16 << 10, 1));
    // Both buffers are written when they are built, so the first touch of their pages is not part
    // of the timing.
    const std::vector<char> from(256 << 20, 1);
    std::vector<char> to(from.size());
    l.read = read_rate(from);
    // A copy reads and writes each byte, hence the factor of two.
    l.copy =
        2.0 * double(from.size()) / seconds([&] { std::memcpy(to.data(), from.data(), from.size()), keep(to.data()); });
    return l;
  }();
  return measured;
}

// A static inside the function exists from its first use, so initializers in other files can add
// entries in whatever order they run.
std::vector<entry>& entries() {
  static std::vector<entry> all;
  return all;
}

void row(const std::string& operation, const std::string& size, double seconds, double amount, unit u, double limit,
    const std::string& remark) {
  // Two million operations in 0.1 ms are 20 Gflop/s, and 50 % of a limit of 40e9 per second.
  std::printf("%-28s %-24s %9.2f %s %5.0f %%  %s\n", operation.c_str(), size.c_str(), amount / seconds / 1e9,
      u == unit::flops ? "Gflop/s" : "GB/s   ", 100 * amount / seconds / limit, remark.c_str());
  std::fflush(stdout);
}
void row(const std::string& operation, const std::string& size, const std::array<double, 2>& seconds, double amount,
    unit u, double limit, const std::string& remark) {
  char beside[40];
  // The first time is that of the routine, the second that of the plain loop.
  std::snprintf(beside, sizeof beside, "%7.2f times a plain loop", seconds[1] / seconds[0]);
  row(operation, size, seconds[0], amount, u, limit, beside + remark);
}

}  // namespace qor::bench

int main(int count, char** arguments) {
  using namespace qor::bench;
  // An empty argument counts as none, and then only entries with "overview" in their name run.
  const bool chosen = count > 1 && *arguments[1];
  const char* const filter = chosen ? arguments[1] : "overview";
  const auto list = [] {
    for (const entry& e : entries()) std::printf(" %s", e.name);
    std::puts("");
  };
  std::sort(entries().begin(), entries().end(),
      [](const entry& a, const entry& b) { return std::strcmp(a.name, b.name) < 0; });
  // An unknown name is turned down before machine() spends time on measuring.
  if (std::none_of(entries().begin(), entries().end(), [=](const entry& e) { return std::strstr(e.name, filter); })) {
    std::printf("No benchmark is called %s, but:", filter), list();
    return 2;
  }
  const limits& l = machine();
  std::printf(
      "This machine, one thread: %.1f / %.1f Gflop/s (single / double), %.0f GB/s from the first cache,\n"
      "%.1f GB/s read from memory, %.1f GB/s copied. Shares are of the limit that binds the operation;\n"
      "above 100 %%, data came from a cache nearer than the one that the row names.\n\n",
      l.flops_single / 1e9, l.flops_double / 1e9, l.load / 1e9, l.read / 1e9, l.copy / 1e9);
  for (const entry& e : entries())
    if (std::strstr(e.name, filter)) e.run();
  if (chosen) return 0;
  std::printf("\nIn detail, by any part of these names:"), list();
}
