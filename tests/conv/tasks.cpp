// Tasks: their life, the defaults of a run, and every refusal in its order.
#include "core/test_control.h"
#include "task_case.h"

namespace qor {
namespace {

using namespace test;

// These make 12 elements of x, 10 of y and 4 of z, which the arrays in the tests below must hold.
constexpr int32_t xshape[] = {3, 4}, yshape[] = {5, 2}, zshape[] = {2, 2};

// The shapes have two entries, so a rank above 2 would read past them. The caller deletes the
// task.
conv_task* new_task(int32_t job = conv_correlation, int32_t method = conv_direct, int32_t rank = 2) {
  conv_task* task = nullptr;
  EXPECT_EQ(qor_conv_newtask(&task, job, 7, method, 1, conv_double, rank, xshape, yshape, zshape), 0);
  return task;
}

TEST(Tasks, AreCopiedWithAllTheyHold) {
  const int32_t stride[] = {1, 3}, start[] = {-1, 0}, method = 5, word = 9;
  double x[12] = {};
  conv_task *task = nullptr, *copy = nullptr;
  ASSERT_EQ(qor_conv_newtaskx(&task, 1, 7, 0, 1, conv_double, 2, xshape, yshape, zshape, x, stride), 0);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(task) % 4096, 0u);
  EXPECT_EQ(qor_conv_edittask(task, conv_edit_start, start), 0);
  EXPECT_EQ(qor_conv_edittask(task, conv_edit_method, &method), 0);
  EXPECT_EQ(qor_conv_edittask(task, conv_edit_auxiliary_word, &word), 0);
  ASSERT_EQ(qor_conv_copytask(&copy, task), 0);
  // The original goes before the copy is looked at, so whatever the copy still needs must be its
  // own. Its start and xstride have to point into its own arrays, while x stays the caller's
  // pointer.
  EXPECT_EQ(qor_conv_deletetask(&task), 0);
  EXPECT_EQ(copy->method, 5);
  EXPECT_EQ(copy->auxiliary_word, 9);
  EXPECT_EQ(copy->creation_word, 7);
  EXPECT_EQ(copy->x, x);
  // Decimation was not edited, and the copy keeps it as null instead of pointing at an unset
  // array.
  EXPECT_EQ(copy->decimation, nullptr);
  EXPECT_EQ(copy->start, copy->start_array);
  EXPECT_EQ(copy->start[0], -1);
  EXPECT_EQ(copy->xstride, copy->xstride_array);
  EXPECT_EQ(copy->xshape[1], 4);
  EXPECT_EQ(qor_conv_deletetask(&copy), 0);
  // The first deletion has set the pointer to null, and deleting a null task succeeds. A null
  // address of the pointer is an error, as the next test shows.
  EXPECT_EQ(qor_conv_deletetask(&copy), 0);
}

TEST(Tasks, RefuseWhatTheyCannotKeep) {
  conv_task* task = nullptr;
  EXPECT_EQ(qor_conv_newtask(&task, 1, 0, 0, 1, 2, 1, nullptr, yshape, zshape), conv_null_argument);
  // Rank 8 is one above the longest shapes that the transform tests run, which have seven axes.
  const int32_t large[100] = {};
  EXPECT_EQ(qor_conv_newtask(&task, 1, 0, 0, 1, 2, 8, large, large, large), conv_bad_rank);
  // Refuses the next request, here the one for the task itself. The refusal is spent after that,
  // so new_task() below gets its memory.
  core::qor_test_fail_allocation(1);
  EXPECT_EQ(qor_conv_newtask(&task, 1, 0, 0, 1, 2, 1, xshape, yshape, zshape), conv_no_task_memory);
  EXPECT_EQ(task, nullptr);

  task = new_task();
  const int32_t value = 1;
  for (const auto& [parameter, status] :
      {std::pair{0, -2211}, {20, -2211}, {1, -2212}, {7, -2212}, {19, -2212}, {4, 0}}) {
    // Set anew for each parameter, because an edit has to clear it even when the edit is refused.
    task->committed = 1;
    EXPECT_EQ(qor_conv_edittask(task, parameter, &value), status) << parameter;
    EXPECT_EQ(task->committed, 0);
  }
  // The null value is reported ahead of the parameter, which is out of range as well.
  EXPECT_EQ(qor_conv_edittask(task, 99, nullptr), conv_null_argument);
  EXPECT_EQ(qor_conv_edittask(nullptr, 3, &value), conv_null_argument);
  EXPECT_EQ(qor_conv_deletetask(&task), 0);
  EXPECT_EQ(qor_conv_deletetask(nullptr), conv_null_argument);
}

// Data that the core attaches follow their task by its hooks.
TEST(Tasks, HandDataOverToTheirHooks) {
  const int64_t blocks = core::qor_test_blocks_in_use();
  conv_task *task = new_task(), *copy = nullptr;
  // There is data now but no hook to copy it, so the copy is refused instead of sharing the
  // pointer.
  task->extension_data = qor_serv_malloc(8, 64);
  EXPECT_EQ(qor_conv_copytask(&copy, task), conv_copy_hook_failed);
  // Returns 0 if the new block was allocated and 1 if not, as a hook's nonzero result means
  // failure. The copy thus gets a block of its own.
  task->copy_hook = [](conv_task*, void** data) -> int32_t { return (*data = qor_serv_malloc(8, 64)) == nullptr; };
  EXPECT_EQ(qor_conv_copytask(&copy, task), 0);
  EXPECT_NE(copy->extension_data, task->extension_data);
  // This hook frees nothing, yet the block count must return to its start, so the deletion itself
  // has to free the data. The original has no release hook: its deletion reports that, but must
  // leave no block behind either.
  copy->release_hook = [](conv_task*, void*) -> int32_t { return 0; };
  EXPECT_EQ(qor_conv_deletetask(&copy), 0);
  EXPECT_EQ(qor_conv_deletetask(&task), conv_release_hook_failed);
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
}

// Without strides, start and decimation arrays are dense and the window begins with the result.
TEST(Runs, FillInWhatIsNotGiven) {
  // y is 1 at (0, 0) and 2 at (0, 1). The correlation starts at (-2, -3), where y(0, 0) meets x(2,
  // 3) = 12, the first result. One step along axis 1, y(0, 0) meets x(2, 2) = 9 and y(0, 1) meets
  // 12, which gives 9 + 2 * 12. The convolution starts at (0, 0) with x(0, 0) = 1.
  const double x[12] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, y[10] = {1, 0, 0, 0, 0, 2};
  for (const int32_t method : {int32_t(conv_direct), 0}) {
    double z[4];
    conv_task* task = new_task(conv_correlation, method);
    ASSERT_EQ(qor_conv_ry4_Exec(task, x, nullptr, y, nullptr, z, nullptr), 0);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(z[i], (std::array{12., 11., 9 + 2 * 12., 8 + 2 * 11.}[i]), 1e-12) << i;
    qor_conv_deletetask(&task);
    task = new_task(conv_convolution, method);
    ASSERT_EQ(qor_conv_exec(task, x, nullptr, y, nullptr, z, nullptr), 0);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(z[i], (std::array{1., 2., 4 + 2 * 1., 5 + 2 * 2.}[i]), 1e-12) << i;
    qor_conv_deletetask(&task);
  }
}

// Each case has two faults: the one that is found first gives the status.
struct refusal_case {
  // Changes the case and clears the flag of an operand that is to be passed as null. The expected
  // status is one_axis for rank 1 and planes for rank 2, as the two ranks check in different
  // orders.
  void (*spoil)(task_case&, bool& x, bool& y, bool& z);
  int32_t one_axis, planes;
};
TEST(Runs, RefuseTheFirstFaultAndFailForGood) {
  // With one axis the checks go operand by operand: x and its shape, y and its shape, then z, its
  // shape, its stride, start and decimation. With two axes the three pointers come first, then the
  // axes in turn. So in the last case the decimation of axis 0 is found before the extent of axis
  // 1.
  const refusal_case cases[] = {
      {[](task_case& c, bool& x, bool&, bool&) { x = false, c.xshape[0] = 0; }, conv_no_x, conv_no_x},
      {[](task_case& c, bool&, bool& y, bool&) { y = false, c.xshape[0] = 0; }, conv_bad_x_shape, conv_no_y},
      {[](task_case& c, bool&, bool& y, bool&) { y = false, c.yshape[0] = 0; }, conv_no_y, conv_no_y},
      {[](task_case& c, bool&, bool&, bool& z) { z = false, c.yshape[0] = 0; }, conv_bad_y_shape, conv_no_z},
      {[](task_case& c, bool&, bool&, bool& z) { z = false, c.zshape[0] = 0; }, conv_no_z, conv_no_z},
      {[](task_case& c, bool&, bool&, bool&) { c.zshape[0] = c.zstride[0] = 0; }, conv_bad_z_shape, conv_bad_z_shape},
      {[](task_case& c, bool&, bool&, bool&) { c.zstride[0] = 0, c.start[0] = -9; }, conv_bad_z_stride,
          conv_bad_z_stride},
      {[](task_case& c, bool&, bool&, bool&) { c.start[0] = -9, c.decimation[0] = 0; }, conv_bad_start, conv_bad_start},
      {[](task_case& c, bool&, bool&, bool&) { c.start[0] = 99, c.decimation[0] = 0; }, conv_bad_start, conv_bad_start},
      {[](task_case& c, bool&, bool&, bool&) { c.decimation[0] = 0; }, conv_bad_decimation, conv_bad_decimation},
      {[](task_case& c, bool&, bool&, bool&) { c.decimation[0] = INT32_MAX; }, conv_bad_decimation,
          conv_bad_decimation},
      {[](task_case& c, bool&, bool&, bool&) { c.decimation[0] = 0, c.xshape.back() = -1; }, conv_bad_x_shape,
          conv_bad_decimation}};
  for (const int rank : {1, 2})
    for (const int32_t method : {int32_t(conv_direct), 0})
      for (const int32_t job : {conv_convolution, conv_correlation})
        for (const refusal_case& r : cases) {
          task_case c{job, method};
          // With these extents a convolution has results from 0 to 5 and a correlation from -2 to
          // 3, so starts of -9 and 99 are outside both. From start 0, a decimation of INT32_MAX
          // would put the second result far past the end.
          c.xshape = extents(rank, 3), c.yshape = extents(rank, 4), c.zshape = extents(rank, 2);
          // The z strides have two entries for either rank; with one axis the second is not
          // needed.
          c.zstride = {1, 2}, c.start = extents(rank, 0), c.decimation = extents(rank, 1);
          bool has_x = true, has_y = true, has_z = true;
          r.spoil(c, has_x, has_y, has_z);
          const double x[9] = {}, y[16] = {};
          double z[4] = {5, 5, 5, 5};
          conv_task* task = nullptr;
          ASSERT_EQ(qor_conv_newtask(
                        &task, job, 0, method, 1, conv_double, rank, c.xshape.data(), c.yshape.data(), c.zshape.data()),
              0);
          qor_conv_edittask(task, conv_edit_start, c.start.data());
          qor_conv_edittask(task, conv_edit_decimation, c.decimation.data());
          const int32_t want = rank == 1 ? r.one_axis : r.planes;
          EXPECT_EQ(qor_conv_exec(task, has_x ? x : nullptr, nullptr, has_y ? y : nullptr, nullptr, has_z ? z : nullptr,
                        c.zstride.data()),
              want)
              << rank << " axes, method " << method << ", case " << &r - cases;
          // The refusal has to come before anything is written to z.
          EXPECT_EQ(z[0], 5);
          conv_task* copy = nullptr;
          // The arguments are good this time, yet the first status comes back: the task keeps it.
          // Edits and copies give it too, and deletion still works.
          EXPECT_EQ(qor_conv_exec(task, x, nullptr, y, nullptr, z, nullptr), want);
          EXPECT_EQ(qor_conv_edittask(task, conv_edit_method, &method), want);
          EXPECT_EQ(qor_conv_copytask(&copy, task), want);
          EXPECT_EQ(qor_conv_deletetask(&task), 0);
        }
}

TEST(Runs, RefuseRanksAndPrecisionsThatDoNotExist) {
  double z[4];
  const double x[12] = {};
  const int32_t single = conv_single;
  for (const int32_t method : {int32_t(conv_direct), 0}) {
    // Such ranks are accepted at creation and refused by the run. x is null as well, which shows
    // that the rank is checked before the pointers.
    for (const int32_t rank : {0, -3}) {
      conv_task* task = new_task(conv_correlation, method, rank);
      EXPECT_EQ(qor_conv_exec(task, nullptr, nullptr, x, nullptr, z, nullptr), conv_bad_rank);
      qor_conv_deletetask(&task);
    }
    for (const int32_t rank : {1, 2}) {
      conv_task* task = new_task(conv_correlation, method, rank);
      qor_conv_edittask(task, conv_edit_internal_precision, &single);
      // Single arithmetic on double data is refused for one axis and accepted for two. x also
      // serves as y, whose 10 elements fit in its 12.
      EXPECT_EQ(qor_conv_exec(task, x, nullptr, x, nullptr, z, nullptr), rank == 1 ? conv_no_such_precision : 0);
      qor_conv_deletetask(&task);
    }
  }
  conv_task* task = new_task();
  // execx takes x from the task, and a task made by qor_conv_newtask holds none.
  EXPECT_EQ(qor_conv_execx(task, x, nullptr, z, nullptr), conv_no_x);
  qor_conv_deletetask(&task);
  EXPECT_EQ(qor_conv_execx(nullptr, x, nullptr, z, nullptr), conv_null_argument);
}

// Whichever request fails, the run says so, leaves z alone and keeps no block.
template<class K> struct RunsWithoutMemory : ::testing::Test {};
TYPED_TEST_SUITE(RunsWithoutMemory, task_kinds);
TYPED_TEST(RunsWithoutMemory, LeaveNothingBehind) {
  using E = typename TypeParam::element;
  for (const int rank : {1, 2, 3})
    for (const int32_t method : {int32_t(conv_direct), 0})
      for (const int32_t job : {conv_convolution, conv_correlation}) {
        task_case c{job, method, extents(rank, 12), extents(rank, 13), extents(rank, 9)};
        c.start = extents(rank, 0), c.decimation = extents(rank, 1);
        c.xstride = strided_array<E>::dense(c.xshape), c.ystride = strided_array<E>::dense(c.yshape);
        // Both operands run backwards along their last axis; with one axis that is the whole
        // array.
        for (extents* stride : {&c.xstride, &c.ystride}) stride->back() *= -1;
        c.zstride = strided_array<E>::dense(c.zshape);
        inputs in;
        strided_array<E> x(c.xshape, c.xstride), y(c.yshape, c.ystride), z(c.zshape, c.zstride);
        x.fill(in), y.fill(in);
        // Shows that the case is valid, so a failure below comes from the refused request.
        ASSERT_EQ(c.run(TypeParam::code, x, y, z), 0);
        int failures = 0;
        // Refuses a later request in each round. The loop ends once a run succeeds, which happens
        // when it makes fewer than nth requests. The limit of 1000 stops a run that keeps on
        // failing.
        for (int64_t nth = 2;; ++nth) {              // the first block is the task's
          const int64_t blocks = core::qor_test_blocks_in_use();
          strided_array<E> untouched(c.zshape, c.zstride);
          core::qor_test_fail_allocation(nth);
          const int32_t status = c.run(TypeParam::code, x, y, untouched);
          // Withdraws a refusal that the run didn't reach, before it can hit a later request.
          core::qor_test_fail_allocation(0);
          EXPECT_EQ(core::qor_test_blocks_in_use(), blocks) << c.name() << ", request " << nth;
          if (status == 0) break;
          ++failures;
          // Transforms may also report their own failure, whereas the direct method has to name
          // the memory.
          EXPECT_TRUE(status == conv_no_memory || (method == 0 && status == conv_transform_failed)) << status;
          // A new array is all NaN, so the two match if the refused run wrote nothing.
          EXPECT_TRUE(same(untouched.storage, strided_array<E>(c.zshape, c.zstride).storage)) << c.name();
          ASSERT_LT(nth, 1000);
        }
        // Without this the test would pass even if the run made no request beyond the task's.
        EXPECT_GT(failures, 0) << c.name();
      }
}

}  // namespace
}  // namespace qor
