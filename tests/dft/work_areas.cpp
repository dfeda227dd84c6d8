// What compute calls ask of memory: rows for the vectors that move, and nothing
// for those that lie as kernels need them.
#include "dft/backends/lists.h"
#include "dft/node_setup.h"
#include "support/stack_use.h"
#include "transform_case.h"

namespace qor {
using namespace dft;

namespace {

using test::transform_case;

// The largest request of commits and computations while it lives.
class largest_request {
public:
  // The hooks in force are saved before they are replaced, since `noted` passes each request on to
  // them. Only one such object may live at a time: a second would save `noted` itself, which would
  // then call itself without end.
  largest_request() {
    bytes = 0, own = dft_memory;
    dft_memory.allocate = noted<&dft_memory_hooks::allocate>, dft_memory.malloc = noted<&dft_memory_hooks::malloc>;
  }
  ~largest_request() { dft_memory = own; }
  static inline uint64_t bytes;

private:
  static inline dft_memory_hooks own;
  // Keeps the largest single request, not the sum. Being made once per hook, it passes a request
  // on to the same member that it replaced. Requests through `calloc` are not seen.
  template<auto Hook> static void* noted(uint64_t size, int32_t alignment, dft_arena* arena) {
    bytes = std::max(bytes, size);
    return (own.*Hook)(size, alignment, arena);
  }
};

TEST(WorkAreas, HoldOnlyTheVectorsThatMove) {
  constexpr int64_t n = 1 << 15, row = n * 16 + 64;  // bytes of a row
  static dft_backend* const complex[] = {&dft_default_backend_d_c2c_1d, &dft_default_backend_d_c2c_md, nullptr};
  static dft_backend* const real[] = {&dft_default_backend_d_r2c_1d, &dft_default_backend_d_r2c_md, nullptr};
  // Where the long axis has stride 1 in both arrays, nothing is allowed for rows. Where it is
  // strided on either side, two rows are: 2 * (32768 * 16 + 64) = 1048704 bytes. {n, 2} and {2, n}
  // show the difference, as only the second has its long axis at stride 2.
  const struct {
    transform_case c;
    int32_t domain;
    uint64_t most;  // beside what the kernels work in
  } cases[] = {
      {{.lengths = {n}, .howmany = 2}, dft_complex, 0},
      {{.lengths = {n}, .howmany = 2, .in_place = false}, dft_complex, 0},
      {{.lengths = {n}, .howmany = 2, .in = {{2}, 1}}, dft_complex, 2 * row},
      {{.lengths = {n}, .howmany = 2, .in = {{2}, 2 * n}, .out = {{1}, n}, .in_place = false}, dft_complex, 2 * row},
      {{.lengths = {n, 2}}, dft_complex, 0},
      {{.lengths = {2, n}}, dft_complex, 2 * row},
      {{.lengths = {n}, .howmany = 2, .in_place = false}, dft_real, 0},
      {{.lengths = {n}, .howmany = 2, .in = {{1}, n + 2}}, dft_real, 0},
      {{.lengths = {n, 2}, .in = {{1, n + 2}}, .in_place = false, .conjugate_even = dft_as_complex}, dft_real, 0},
      {{.lengths = {2, n}, .in_place = false, .conjugate_even = dft_as_complex}, dft_real, 2 * row},
  };
  for (const auto& [c, domain, most] : cases) {
    test::descriptor d;
    transform_case with = c;
    with.backends = domain == dft_complex ? complex : real;
    // In place there is only one layout, so the output's is the input's and `c.out` is not looked
    // at.
    const test::layout in = test::filled(c.in, c.lengths), out = c.in_place ? in : test::filled(c.out, c.lengths);
    ASSERT_EQ(test::make<cdouble>(d, with, domain, in, out), 0);
    std::vector<cdouble> x(test::extent(in, c.lengths, c.howmany) + n), y(test::extent(out, c.lengths, c.howmany) + n);
    for (const auto compute : {d->compute_forward, d->compute_backward}) {
      // Made after the commit and anew for each direction, so it sees the requests of one compute
      // call alone.
      const largest_request request;
      ASSERT_EQ(compute(d.handle, x.data(), y.data(), nullptr, nullptr, nullptr), 0);
      // The kernels' own workspace may be asked for in any case, so the limit is the larger of the
      // two and not their sum.
      EXPECT_LE(request.bytes, std::max<uint64_t>(most, d->max_workspace_bytes))
          << c.lengths[0] << " * " << c.howmany << " at " << in.strides[0];
    }
  }
}

// A factor that no transform takes is found before anything is made for the vector.
TEST(WorkAreas, AreNotTakenForVectorsThatNobodyTakes) {
  test::descriptor d;
  // At 16 bytes an element this length would take about 8.6 GB. The watcher below is there before
  // the commit, so a request for the vector would far exceed the 10000 bytes allowed.
  const test::layout l{{1}, 32 * 16777259};
  const largest_request request;
  EXPECT_EQ(test::make<cdouble>(d, {.lengths = {l.distance}}, dft_complex, l, l), dft_invalid);
  EXPECT_LT(request.bytes, 10000);
}

// Without workspace a long vector is transposed where it lies, be it a square or not, and memory only makes that quick.
TEST(WorkAreas, AreNotNeededToTransposeLongVectors) {
  for (const int64_t n : {65538, 100000, 131072}) {
    test::descriptor d;
    const test::layout l{{1}, n};
    ASSERT_EQ(test::make<cdouble>(d, {.lengths = {n}}, dft_complex, l, l), 0);
    // `make` has already committed with the default setting, so the change needs a second commit
    // to take effect.
    d->workspace = dft_avoid;
    ASSERT_EQ(qor_dft_dfticommitdescriptor(d.handle), 0);
    // Without this plan the vector would not be transposed, and the comparison would say nothing
    // about it.
    ASSERT_NE(d->four_step_plan, nullptr);
    test::inputs random;
    const auto x = random.vector<cdouble>(n);
    std::vector<cdouble> want = x, got = x;
    ASSERT_EQ(qor_dft_dfticomputeforward(d.handle, want.data()), 0);
    // The first run could take memory. The second has an allocation fail, and must still succeed
    // and give the same bits.
    core::qor_test_fail_allocation(1);
    ASSERT_EQ(qor_dft_dfticomputeforward(d.handle, got.data()), 0) << n;
    EXPECT_TRUE(test::same(got, want)) << n;
  }
}

// A commit that only counts leaves nothing to compute with.
TEST(WorkAreas, AreCountedAsTheyAreNeeded) {
  static dft_backend* const engine[] = {&dft_default_backend_d_c2c_md, nullptr};
  const struct {
    std::vector<int64_t> lengths;
    int32_t storage;
  } cases[] = {{{12}, dft_interleaved}, {{100}, dft_interleaved}, {{5000}, dft_interleaved}, {{100}, dft_split},
      {{1 << 14}, dft_split}, {{12, 100}, dft_interleaved}, {{100, 12, 67}, dft_interleaved}};
  for (const auto& [lengths, storage] : cases) {
    const transform_case c{.lengths = lengths, .complex_storage = storage, .backends = engine};
    const test::layout l = test::filled({}, lengths);
    test::descriptor d, counted;
    ASSERT_EQ(test::make<cdouble>(d, c, dft_complex, l, l), 0);
    ASSERT_EQ(test::make<cdouble>(counted, c, dft_complex, l, l), 0);
    // Clears what the ordinary commit in `make` left behind, so that the checks below see only
    // what the counting commit does.
    counted->decommit(counted.handle), counted->kernel_z_fwd = nullptr;
    // One byte is enough, since counting only moves the cursors. Their distance from here is the
    // number of bytes that would be needed.
    char from[1];
    dft_arena arenas[3] = {{from, 0}, {from, 0}, {from, 0}};
    dft_create_config count{{&arenas[0], &arenas[1], &arenas[2]}, 1};
    const dft_memory_hooks own = dft_memory;
    // The hooks are exchanged only after both descriptors were made, and restored before the
    // results are checked. `create_config` points to a local and has to be cleared before that
    // goes out of scope.
    dft_memory.malloc = dft_arena_malloc, dft_memory.calloc = dft_arena_calloc, counted->create_config = &count;
    EXPECT_EQ(qor_dft_dfticommitdescriptor(counted.handle), 0);
    dft_memory = own, counted->create_config = nullptr;
    int64_t needed = 0;
    for (const dft_descriptor *node = d.handle, *other = counted.handle; node;
        node = node->next_node, other = other->next_node) {
      // Each node's workspace is rounded up to a multiple of 64, 100 bytes becoming 128, and the
      // third arena must have counted exactly the sum.
      needed += (node->workspace_bytes + 63) / 64 * 64;
      ASSERT_NE(other, nullptr);
      EXPECT_EQ(other->workspace_bytes, node->workspace_bytes) << node->length;
      // Counted nodes say they are committed, yet hold neither a spec nor a kernel.
      EXPECT_TRUE(other->commit_state == dft_committed && !other->spec_z && !other->kernel_z_fwd) << node->length;
    }
    EXPECT_EQ(arenas[2].cursor - from, needed);
    EXPECT_EQ(counted->compute_forward, nullptr);
  }
}

// Very long vectors, too, are counted and take nothing from the core.
TEST(WorkAreas, AreCountedForVeryLongVectors) {
  test::descriptor d;
  ASSERT_EQ(qor_dft_dfticreatedescriptor_d_1d(&d.handle, dft_complex, 1 << 21), 0);
  char from[1];
  dft_arena arenas[3] = {{from, 0}, {from, 0}, {from, 0}};
  dft_create_config count{{&arenas[0], &arenas[1], &arenas[2]}, 1};
  // Read after the descriptor was created, so that its own allocations do not count.
  const int64_t before = core::qor_test_allocations();
  d->create_config = &count;
  const dft_memory_hooks own = dft_memory;
  dft_memory.malloc = dft_arena_malloc;
  EXPECT_EQ(qor_dft_dfticommitdescriptor(d.handle), 0);
  dft_memory = own, d->create_config = nullptr;
  // Both arenas must pass 2097152 bytes, which shows that the work was counted and not skipped.
  EXPECT_GT(arenas[0].cursor - from, 1 << 21);
  EXPECT_GT(arenas[2].cursor - from, 1 << 21);
  EXPECT_EQ(core::qor_test_allocations(), before);
}

// Counted over a record that is there, a new one takes as much.
TEST(WorkAreas, AreCountedForRecords) {
  alignas(64) char memory[4096];
  // Both arenas start at the same aligned address, so rounding to an alignment costs them the same
  // and the cursors can be compared directly.
  dft_arena taken{memory, 1}, counted{memory, 0};
  dft_create_config take{{&taken}, 0}, count{{&counted}, 1};
  dft_descriptor* d = nullptr;
  const dft_memory_hooks own = dft_memory;
  dft_memory.malloc = dft_arena_malloc, dft_memory.calloc = dft_arena_calloc;
  // The order matters: the first round places a record in `memory` and sets `d`, and the second
  // counts with `d` already pointing to it. The record lies in the local buffer and is not freed.
  for (dft_create_config* config : {&take, &count}) EXPECT_EQ(qor_dft_ry4_dfti_create_dc1d(&d, 8, config), 0);
  dft_memory = own;
  EXPECT_EQ(counted.cursor, taken.cursor);
}

// Threads of applications may have little more stack than a cube's half spectrum takes.
TEST(WorkAreas, StandOnTheStackOnlyWhereTheyAreUsed) {
  for (const int rank : {2, 3}) {
    const transform_case c{
        .lengths = std::vector<int64_t>(rank, 32), .howmany = 2, .in_place = false, .conjugate_even = dft_as_complex};
    const test::layout l = test::filled({}, c.lengths);
    test::descriptor d;
    ASSERT_EQ(test::make<double>(d, c, dft_real, l, l), 0);
    const int64_t n = l.distance * c.howmany;
    std::vector<double> x(n);
    std::vector<cdouble> y(n);
    qor_dft_dfticomputeforward(d.handle, x.data(), y.data());  // finds its kernels
    // A cube's half spectrum takes 17 * 32 * 32 * 16 = 278528 bytes, or 272 KiB, so 290 leaves 18
    // for the rest. A plane must stay below 30 KiB, which shows that it does not pay for the
    // cube's array.
    EXPECT_LT(test::stack_use([&] { qor_dft_dfticomputeforward(d.handle, x.data(), y.data()); }),
        rank == 2 ? 30 << 10 : 290 << 10);
  }
}

}  // namespace
}  // namespace qor
