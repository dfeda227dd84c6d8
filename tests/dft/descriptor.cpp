// Descriptors before any transform: creation, settings, lists, thread counts, plan memory, texts.
#include "core/test_control.h"
#include "dft/dim_list.h"
#include "dft/memory.h"
#include "dft/arithmetic.h"
#include "dft/plan_memory.h"
#include "qor_dfti.h"
#include "support/values.h"

namespace qor {
using namespace dft;

namespace {

using dims = std::vector<std::array<int64_t, 3>>;   // length, input stride, output stride

dims listed(const dft_dim_list& list) {
  dims all;
  for (int k = 0; k < list.count; ++k)
    all.push_back({list.items[k].length, list.items[k].input_stride, list.items[k].output_stride});
  return all;
}

// Creation writes to desc through its address; the destructor then releases through the
// descriptor's own function pointer. If desc is still null, nothing is released.
struct owned {
  dft_descriptor* desc = nullptr;
  ~owned() {
    if (desc) desc->release(desc);
  }
  dft_descriptor* operator->() const { return desc; }
};

TEST(Descriptor, BeginsWithNaturalStridesAndDefaults) {
  owned d;
  const int64_t lengths[] = {4, 5, 6};
  ASSERT_EQ(qor_dft_ry4_dfti_create_dcmd(&d.desc, 3, lengths, nullptr), 0);
  // Each stride is the product of the lengths before it: 1, 4 and 4 * 5 = 20.
  EXPECT_EQ(listed(d->user_dims), (dims{{4, 1, 1}, {5, 4, 4}, {6, 20, 20}}));
  EXPECT_EQ(listed(d->internal_dims), listed(d->user_dims));
  EXPECT_EQ(listed(d->user_batch), (dims{{1, 0, 0}}));
  EXPECT_EQ(d->commit_state, dft_uncommitted);
  EXPECT_EQ(std::memcmp(&d->magic, "DFT", 4), 0);
}

TEST(Descriptor, NeedsAnAxis) {
  const int64_t length = 4;
  dft_descriptor* d = nullptr;
  for (const int32_t rank : {0, -1})
    EXPECT_EQ(qor_dft_dfticreatedescriptor_d_md(&d, dft_complex, rank, &length), dft_invalid) << rank;
  EXPECT_EQ(d, nullptr);
}

TEST(Descriptor, LeavesNothingBehindWhenMemoryRunsOut) {
  // A first descriptor is made before the blocks are counted, so anything a first creation might
  // keep for later ones is already in the number.
  owned warm;
  ASSERT_EQ(qor_dft_ry4_dfti_create_dc1d(&warm.desc, 8, nullptr), 0);
  const int64_t before = core::qor_test_blocks_in_use();
  // Each round fails one request later than the last. The five requests of a creation fail in
  // rounds 1 to 5, so round 6 is the first to succeed and ends the loop.
  for (int n = 1;; ++n) {
    dft_descriptor* d = nullptr;
    core::qor_test_fail_allocation(n);
    const int32_t status = qor_dft_ry4_dfti_create_dc1d(&d, 8, nullptr);
    core::qor_test_fail_allocation(0);
    if (status == 0) {
      EXPECT_EQ(n, 6);   // a record and four lists
      d->release(d);
      break;
    }
    EXPECT_EQ(status, dft_no_memory);
    EXPECT_EQ(d, nullptr);
    EXPECT_EQ(core::qor_test_blocks_in_use(), before);
  }
}

TEST(Descriptor, SettingsComeBackAsTheyWereGiven) {
  owned d;
  const int64_t lengths[] = {8, 3};
  ASSERT_EQ(qor_dft_ry4_dfti_create_drmd(&d.desc, 2, lengths, nullptr), 0);
  const dft_param_ops& ops = *d->param_ops;
  // Two axes take three numbers: the offset 7, then a stride for each axis. Setting the input
  // strides leaves the output strides alone, so the second axis keeps its natural 8.
  const int64_t strides[] = {7, 1, 10};
  int64_t read[3];
  ops.set_input_strides(d.desc, strides), ops.get_input_strides(d.desc, read);
  EXPECT_TRUE(std::equal(strides, strides + 3, read));
  EXPECT_EQ(d->user_dims.items[1].output_stride, 8);

  char name[10];
  ops.set_name(d.desc, "abc", 3, '*'), ops.get_name(d.desc, name, 99);
  EXPECT_EQ(std::string(name, 10), "abc*******");

  EXPECT_EQ(ops.set_number_of_transforms(d.desc, 0), dft_invalid);
  EXPECT_EQ(ops.set_thread_limit(d.desc, -1), dft_invalid);
  EXPECT_EQ(ops.set_scale(d.desc, 2, 6), dft_invalid);

  // Only a scale that differs undoes a commit; a NaN always does.
  d->commit_state = dft_committed;
  // The state was set by hand, with no commit behind it. A scale of 1 equals the present one,
  // while a NaN compares unequal even to itself.
  ops.set_scale(d.desc, 1, 4);
  EXPECT_EQ(d->commit_state, dft_committed);
  ops.set_scale(d.desc, std::nan(""), 4);
  EXPECT_EQ(d->commit_state, dft_uncommitted);

  owned copy;
  ASSERT_EQ(ops.copy(d.desc, &copy.desc), 0);
  EXPECT_EQ(listed(copy->user_dims), listed(d->user_dims));
  EXPECT_EQ(copy->commit_state, 0);
}

TEST(DimList, SortsDropsAndMerges) {
  const auto with = [](std::vector<dft_dim> items, void (*change)(dft_dim_list*)) {
    dft_dim_list list{int32_t(items.size()), items.data()};
    change(&list);
    return listed(list);
  };
  // Equal strides keep their order: lengths 1 and 3 both have stride 8 and stay as they were.
  EXPECT_EQ(
      with({{1, 8, 0}, {2, 1, 0}, {3, 8, 0}}, dft_dim_list_sort_by_stride), (dims{{2, 1, 0}, {1, 8, 0}, {3, 8, 0}}));
  // When all axes have length 1 the first stays, so the list doesn't become empty.
  EXPECT_EQ(with({{1, 1, 1}, {1, 2, 2}, {1, 3, 3}}, dft_dim_list_drop_unit), (dims{{1, 1, 1}}));
  EXPECT_EQ(with({{5, 1, 1}, {1, 2, 2}, {7, 3, 3}}, dft_dim_list_drop_unit), (dims{{5, 1, 1}, {7, 3, 3}}));
  // Axes join where the next stride is length times stride on both sides: 4 * 1 = 4, then 20 * 1 =
  // 20. Below, an input stride of 8 keeps them apart, though the output side fits.
  EXPECT_EQ(with({{4, 1, 1}, {5, 4, 4}, {6, 20, 20}}, dft_dim_list_merge), (dims{{120, 1, 1}}));
  EXPECT_EQ(with({{4, 1, 1}, {5, 8, 4}}, dft_dim_list_merge), (dims{{4, 1, 1}, {5, 8, 4}}));
}

TEST(PlanMemory, ArenasCountAndHandOut) {
  alignas(64) char memory[512];
  std::memset(memory, 1, sizeof memory);
  dft_arena live{memory, 1}, counting{memory, 0};
  EXPECT_EQ(dft_arena_malloc(1, 64, &live), memory);
  // 65 bytes round up to 128, which moves the cursor from 64 to 192.
  EXPECT_EQ(dft_arena_malloc(65, 64, &live), memory + 64);
  EXPECT_EQ(live.cursor, memory + 192);
  dft_arena_calloc(3, 10, 64, &live);
  EXPECT_TRUE(memory[192 + 29] == 0 && memory[192 + 30] == 1);
  // A counting arena returns null but moves its cursor all the same, as the next call shows.
  EXPECT_EQ(dft_arena_malloc(1, 64, &counting), nullptr);
  EXPECT_EQ(dft_arena_allocate(1, 64, &counting), memory + 64);
}

TEST(PlanMemory, NodesAreDestroyedInOrderAndGiveTheirPlaceBack) {
  // A lambda that becomes a plain function pointer can't capture, so the record has to be static.
  static std::string destroyed;
  struct node {
    const dft_node_kind* kind;
    char letter;
  };
  const dft_node_kind kind{sizeof(node), [](void* n) { destroyed += static_cast<node*>(n)->letter; }};
  alignas(64) char memory[1024];
  char* cursor = memory;
  dft_node_list header;
  dft_node_list_init(&header, &cursor, 64);
  for (const char letter : {'a', 'b', 'c'})
    dft_node_list_append(&header, new (dft_pool_alloc(&cursor, 64)) node{&kind, letter});
  EXPECT_EQ(cursor - memory, 3 * 64 + dft_node_list_cells_size(2, 64));
  dft_node_list_destroy(&header);
  dft_node_list_free_cells(&header);
  EXPECT_EQ(destroyed, "abc");
  EXPECT_EQ(cursor, memory);

  dft_pool_block block;
  dft_pool_block_init(&block, &cursor, 256);
  // The block takes all its 256 bytes from the pool whatever is reserved, refuses a second
  // reservation, and may be released twice.
  EXPECT_EQ(dft_pool_block_reserve(&block, 3), 0);
  EXPECT_EQ(dft_pool_block_reserve(&block, 3), dft_internal);
  EXPECT_EQ(cursor - memory, 256);
  dft_pool_block_release(&block), dft_pool_block_release(&block);
  EXPECT_EQ(cursor, memory);
  // 3 * 5^2 = 75 leaves 5 modulo 7; with exponent 0 the first factor comes back unreduced, here
  // -3.
  EXPECT_EQ(dft_mul_pow_mod(3, 5, 2, 7), 5);
  EXPECT_EQ(dft_mul_pow_mod(-3, 5, 0, 7), -3);
  EXPECT_NEAR(dft_d_cospi(0.5), 6.1e-17, 1e-18);  // the product is rounded first
  EXPECT_EQ(dft_d_sinpi(0.5), 1);
  EXPECT_NEAR(dft_s_cospi(1.f / 3), 0.5, 1e-7);
  EXPECT_NEAR(dft_s_sinpi(0.25f), std::sqrt(0.5), 1e-7);
}

TEST(Copy, WalksFromTheFirstElementAndStopsAtZeroIncrements) {
  const double x[3] = {1, 2, 3};
  double y[3] = {};
  const int64_t n = 3, one = 1, back = -1, none = 0;
  // Reading starts at the pointer given, x + 2, and goes down, so y becomes 3, 2, 1.
  qor_dft_ry4_dft_dcopy(&n, x + 2, &back, y, &one);
  EXPECT_EQ(y[0], 3);
  EXPECT_EQ(y[2], 1);
  // An increment of zero copies nothing: y[0] would otherwise become 1.
  qor_dft_ry4_dft_dcopy(&n, x, &none, y, &one);
  EXPECT_EQ(y[0], 3);
}

}  // namespace
}  // namespace qor
