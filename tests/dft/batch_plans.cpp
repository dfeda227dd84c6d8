// Many vectors at once: every layout against the exact transform, one vector's bits whatever stands beside it, and the
// figures that callers count with.
#include "dft/batch_plan.h"

#include "core/test_control.h"
#include "support/exact_transform.h"

namespace qor {
using namespace dft;

namespace {

// Where `count` vectors of n elements lie in an array that begins before them all.
struct placement {
  vector_layout layout;
  int64_t n, count;
  // A negative stride or distance reaches below the first element of vector 0. Five vectors of 18
  // elements at stride -6 and distance 1 reach down to 17 * -6 = -102; with positive steps the
  // result is 0.
  int64_t lowest() const {
    return std::min<int64_t>(0, (n - 1) * layout.stride) + std::min<int64_t>(0, (count - 1) * layout.distance);
  }
  // The span from the lowest to the highest element, gaps included: 17 * 6 + 4 * 1 + 1 = 107 in
  // the same example.
  int64_t size() const { return (n - 1) * std::abs(layout.stride) + (count - 1) * std::abs(layout.distance) + 1; }
  // Subtracting the lowest offset turns a position into a valid index: there element 0 of vector 0
  // stands at 102 and its element 17 at 0.
  int64_t at(int64_t vector, int64_t k) const { return vector * layout.distance + k * layout.stride - lowest(); }
};

template<class T> struct BatchPlans : testing::Test {
  // The plan's own memory counts as in use, so each test gives it back.
  struct plan_of_length {
    batch_plan<T>* plan = nullptr;
    // The plan is created for one contiguous vector and the forward direction. The tests then pass
    // layout, count and direction to each run, so one plan serves them all.
    explicit plan_of_length(int64_t n) { EXPECT_EQ(batch_plan<T>::create(&plan, n, {1, n}, 1, forward), 0) << n; }
    ~plan_of_length() { dft_memory.free(plan); }
    batch_plan<T>* operator->() const { return plan; }
  };

  void SetUp() override { dft_memory_hooks_init(nullptr); }

  // Runs the plan on a copy of x and returns the array with the results, trimmed so that
  // placement::at applies to it. Equal layouts are run in place unless `odd` is set, which shifts
  // the output by that many elements and forces a second array.
  static std::vector<T> transformed(const plan_of_length& plan, const placement& from, const placement& to,
      const std::vector<T>& x, direction way, int64_t abreast, int64_t odd = 0) {
    const bool in_place = from.layout.stride == to.layout.stride && from.layout.distance == to.layout.distance && !odd;
    // The output starts as NaN, so places that the plan doesn't write can be told from results.
    std::vector<T> in = x, out(to.size() + odd, test::not_a_number<T>());
    std::vector<T> buffer(plan->buffer_length(abreast) + from.n * abreast + 1);
    // The plan expects a pointer to element 0 of vector 0, which is not the start of the array
    // when a step is negative.
    T* const source = in.data() - from.lowest();
    T* const target = in_place ? source : out.data() + odd - to.lowest();
    plan->run(source, from.layout, target, to.layout, from.count, buffer.data(), way, abreast);
    return in_place ? in : std::vector<T>(out.begin() + odd, out.end());
  }
};
using complex_types = testing::Types<cdouble, cfloat>;
TYPED_TEST_SUITE(BatchPlans, complex_types);

TYPED_TEST(BatchPlans, AgreeWithExactTransformsInEveryLayout) {
  using T = TypeParam;
  const auto check = [&](int64_t n, const std::vector<std::pair<placement, placement>>& places) {
    const typename TestFixture::plan_of_length plan(n);
    std::vector<T> first_bits;
    for (const auto& [from, to] : places)
      for (const direction way : {forward, backward}) {
        // A new generator for each pass repeats the same sequence, so vector 0 holds the same
        // values in each layout. The comparison of bits below depends on that.
        test::inputs random;
        std::vector<T> x(from.size(), test::not_a_number<T>());
        std::vector<std::vector<T>> vectors(from.count);
        for (int64_t j = 0; j < from.count; ++j) {
          vectors[j] = random.vector<T>(n);
          for (int64_t k = 0; k < n; ++k) x[from.at(j, k)] = vectors[j][k];
        }
        const std::vector<T> y = this->transformed(plan, from, to, x, way, 4);
        test::error_meter errors;
        int64_t numbers = 0;
        // NaN is unequal to itself, so this counts the places holding numbers. It must be exactly
        // n for each vector: fewer means a missing result, more means a write into a gap.
        for (const T& v : y) numbers += v.re == v.re;
        EXPECT_EQ(numbers, n * from.count) << n;                       // nothing between the vectors
        // With more than three vectors only the first and the last are compared with the exact
        // transform: for a count of 5 the step is 4 and j takes 0 and 4.
        for (int64_t j = 0; j < from.count; j += from.count > 3 ? from.count - 1 : 1)
          for (const auto& [k, want] : test::exact_bins(vectors[j], way == forward ? -1 : 1))
            errors.add(y[to.at(j, k)], want);
        EXPECT_LT(errors.reading(test::epsilon<T>, n), 0.5) << n << " at stride " << from.layout.stride;
        // The first vector is the same in all layouts, and so are its bits.
        if (way == backward) continue;
        std::vector<T> bits(n);
        for (int64_t k = 0; k < n; ++k) bits[k] = y[to.at(0, k)];
        // The first forward pass sets the reference, and later layouts must match it bit for bit,
        // not just within rounding.
        if (first_bits.empty()) first_bits = bits;
        EXPECT_TRUE(test::same(bits, first_bits)) << n << " at stride " << from.layout.stride;
      }
  };
  // Short lengths are all tried if there is a plan for them, in place and from close to wider
  // rows.
  for (int64_t n = 2; n <= 256; ++n)
    if (batch_plan<T>::serves(n)) {
      const placement adjacent{{5, 1}, n, 5}, wider{{8, 1}, n, 5};
      check(n, {{adjacent, adjacent}, {adjacent, wider}});
    }
  for (const int64_t n : {18, 30, 100, 243, 1000, 4095, 4096, 30030}) {
    // The woven vectors have stride 7 and distance 8, so their elements interleave. Two of them
    // could meet only where 8 * j = 7 * k, that is seven vectors apart, and there are just four.
    const placement adjacent{{7, 1}, n, 7}, wider{{9, 1}, n, 7}, contiguous{{1, n + 3}, n, 7}, scattered{{11, 3}, n, 3},
        woven{{7, 8}, n, 4}, reversed{{-6, 1}, n, 5}, alone{{3, 1}, n, 1};
    check(n, {{adjacent, adjacent}, {adjacent, wider}, {contiguous, contiguous}, {contiguous, adjacent},
                 {scattered, scattered}, {reversed, reversed}, {alone, alone}});
    if (n == 18) check(n, {{woven, woven}});
  }
}

TYPED_TEST(BatchPlans, GiveAVectorTheSameBitsWhateverStandsBesideIt) {
  using T = TypeParam;
  for (const int64_t n : {15, 66, 96, 240, 243}) {
    const typename TestFixture::plan_of_length plan(n);
    const placement all{{23, 1}, n, 23};
    test::inputs random;
    const std::vector<T> x = random.vector<T>(all.size());
    // The reference handles all 23 vectors abreast. 23 is no multiple of 2, 5 or 16, so those
    // widths can't divide the vectors evenly.
    const std::vector<T> want = this->transformed(plan, all, all, x, forward, 23);
    for (const int64_t abreast : {1, 2, 5, 16})
      EXPECT_TRUE(test::same(this->transformed(plan, all, all, x, forward, abreast), want));
    EXPECT_TRUE(test::same(this->transformed(plan, all, all, x, forward, 16, 1), want)) << "off 16 bytes";
    // Takes 1 vector from the fourth on, then 9 from the fifth on, out of the middle of the array.
    // Their bits must equal those of the run over all 23, although their neighbours and places in
    // a group differ.
    for (const auto& [first, count] : std::vector<std::pair<int64_t, int64_t>>{{3, 1}, {4, 9}}) {
      std::vector<T> part = x, buffer(plan->buffer_length(16));
      plan->run(&part[first], {23, 1}, &part[first], {23, 1}, count, buffer.data(), forward);
      for (int64_t j = first; j < first + count; ++j)
        for (int64_t k = 0; k < n; ++k) ASSERT_TRUE(test::same(part[all.at(j, k)], want[all.at(j, k)])) << n;
    }
  }
}

// n, distance, stride, batch, and the bytes that a workspace must have; -1 for lengths without a plan.
struct figure {
  int64_t n, distance, stride, batch, bytes;
};
TEST(NamedBatchPlans, AnswerTheFiguresThatCallersCountWith) {
  // The first row is 272 + 100 * 8 * 16 = 13072 bytes. The last one has a distance of 2^32 and
  // needs 272 + 2^37 bytes, so the sizes must be worked out in 64 bits.
  const figure in_double[] = {{100, 1, 8, 8, 13072}, {243, 1, 3, 2, 12048}, {18, 2, 1, 4, 528}, {128, 1, 32, 16, 65808},
      {130, 1, -5, 4, 10768}, {67, 1, 4, 4, -1}, {34, 1, 4, 4, -1}, {1, 1, 4, 4, -1},
      {18, int64_t(1) << 32, 1, 2, 272 + (int64_t(32) << 32)}};
  const figure in_single[] = {{18, 1, 100, 4, 14864}, {12, 1, 64, 8, 272}, {19, 1, 4, 4, -1}};
  for (const auto& [n, distance, stride, batch, want] : in_double) {
    // For a length without a plan the status is 7 and the size must read -1, the value it starts
    // with.
    int64_t bytes = -1;
    EXPECT_EQ(dft_z_batch_plan_workspace_size_fwd(n, distance, stride, batch, 1, &bytes), want < 0 ? 7 : 0);
    EXPECT_EQ(bytes, want) << n;
  }
  for (const auto& [n, distance, stride, batch, want] : in_single) {
    int64_t bytes = -1;
    EXPECT_EQ(dft_c_batch_plan_workspace_size_bwd(n, distance, stride, batch, &bytes), want < 0 ? 7 : 0);
    EXPECT_EQ(bytes, want) << n;
  }
}

TEST(NamedBatchPlans, TransformTheirPartsWithinTheirWorkspace) {
  dft_memory_hooks_init(nullptr);
  const int64_t blocks = core::qor_test_blocks_in_use();
  for (const auto& [n, distance, stride] :
      std::vector<std::array<int64_t, 3>>{{20, 1, 11}, {100, 1, 11}, {60, 60, 1}, {18, 8, 7}}) {
    // At stride 7 and distance 8, vectors seven apart would share elements, so that case gets 6
    // vectors; the others get 11.
    const placement place{{stride, distance}, n, stride < distance && stride > 1 ? 6 : 11};
    int64_t bytes;
    ASSERT_EQ(dft_z_batch_plan_workspace_size_bwd(n, distance, stride, place.count, 1, &bytes), 0);
    dft_z_batch_plan* plan;
    ASSERT_EQ(dft_z_batch_plan_create_bwd(&plan, n, distance, stride, place.count, 1), 0);
    test::inputs random;
    const std::vector<cdouble> x = random.vector<cdouble>(place.size());
    std::vector<cdouble> whole = x, parts = x;
    // The 64 bytes behind the stated size are guards: they must still hold 'x' after all the runs.
    std::vector<char> workspace(bytes + 64, 'x');
    dft_batch_exec_context context{1, 0, workspace.data()};
    EXPECT_EQ(dft_z_batch_plan_execute_bwd(whole.data(), &context, plan), 0);
    for (int64_t part = 0; part < 5; ++part) {                        // the fourth takes the rest, the fifth is none
      context = {4, part, workspace.data()};
      // The plan was made for the backward direction, and the call named forward must give the
      // same bits as the backward one above: the direction was settled when the plan was created.
      EXPECT_EQ(dft_z_batch_plan_execute_fwd(parts.data(), &context, plan), 0);
    }
    EXPECT_TRUE(test::same(whole, parts)) << n;
    EXPECT_EQ(std::count(workspace.end() - 64, workspace.end(), 'x'), 64) << n;
    std::vector<cdouble> first(n);
    for (int64_t k = 0; k < n; ++k) first[k] = x[place.at(0, k)];
    for (const auto& [k, want] : test::exact_bins(first, 1))
      EXPECT_NEAR(whole[place.at(0, k)].re, double(want.re), 1e-12 * double(n));
    EXPECT_EQ(dft_z_batch_plan_execute_fwd(nullptr, &context, plan), 3);
    EXPECT_EQ(dft_z_batch_plan_destroy(plan), 0);
  }
  dft_c_batch_plan* none = nullptr;
  // The statuses tell the causes apart: 3 for a missing pointer, 7 for a length without a plan and
  // 1 when memory runs out. After the failures `none` must still be null.
  EXPECT_EQ(dft_c_batch_plan_create_fwd(nullptr, 12, 1, 1, 1), 3);
  EXPECT_EQ(dft_c_batch_plan_create_fwd(&none, 17, 1, 1, 1), 7);
  core::qor_test_fail_allocation(1);
  EXPECT_EQ(dft_c_batch_plan_create_fwd(&none, 12, 1, 1, 1), 1);
  core::qor_test_fail_allocation(0);
  EXPECT_EQ(none, nullptr);
  EXPECT_EQ(dft_c_batch_plan_destroy(nullptr), 3);
  // The count was taken before the first plan, so equality shows that plans were given back and
  // that the failed creations left no block behind.
  EXPECT_EQ(core::qor_test_blocks_in_use(), blocks);
}

}  // namespace
}  // namespace qor
