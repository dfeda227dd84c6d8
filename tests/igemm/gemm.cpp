// Integer products through every way in, against exact integers.
#include "blas/igemm/framework.h"

#include "core/test_control.h"
#include "model.h"
#include "qor_core_integer.h"

namespace qor {
namespace {

using namespace test;
using igemm::s16s16;
using igemm::s8u8;

// Ties a kind to its exported functions, so that each typed test is written once and runs for both
// kinds.
template<class Kind> struct interface;
#define INTERFACE(kind, name)                                                       \
  template<> struct interface<kind> {                                               \
    static constexpr auto gemm = qor_blas_ry4_xgemm_##name;                         \
    static constexpr auto core_gemm = qor_blas_gemm_##name;                         \
    static constexpr auto pack = qor_blas_ry4_xgemm_##name##_pack;                  \
    static constexpr auto pack_size = qor_blas_ry4_gemm_##name##_pack_get_size;     \
    static constexpr auto map = qor_blas_ry4_gemm_##name##_map_thread_to_kernel;    \
    static constexpr auto buffers = qor_blas_ry4_gemm_##name##_initialize_buffers;  \
    static constexpr auto info = qor_blas_ry4_gemm_##name##_initialize_kernel_info; \
  };
INTERFACE(s16s16, s16s16s32)
INTERFACE(s8u8, s8u8s32)

template<class Kind> class IntegerGemm : public ::testing::Test {
public:
  // Read before the test body runs and compared after it, so every test must give back its blocks,
  // also when it makes allocations fail.
  const int64_t blocks = core::qor_test_blocks_in_use();
  ~IntegerGemm() { EXPECT_EQ(core::qor_test_blocks_in_use(), blocks); }
};
using kinds = ::testing::Types<s16s16, s8u8>;
TYPED_TEST_SUITE(IntegerGemm, kinds);

TYPED_TEST(IntegerGemm, GivesTheIntegersOfItsBlocks) {
  using f = interface<TypeParam>;
  inputs in(1);
  const auto check = [&](const integer_product<TypeParam>& p) {
    // The results are integers, so they are compared exactly, with no tolerance even for a
    // fractional alpha or beta.
    const auto got = p.computed_by(f::gemm), want = p.expected();
    ASSERT_EQ(got, want) << p.transa << p.transb << p.offsetc << ' ' << p.m << " x " << p.n << " x " << p.k
                         << ", alpha " << p.alpha << ", beta " << p.beta << ", offsets " << int(p.ao) << ' '
                         << int(p.bo);
  };
  // The letter 'x' is none of the usual ones; the model fixes what comes of it.
  for (const char ta : {'N', 'T', 'C', 'x'})
    for (const char tb : {'N', 'T', 'x'})
      for (const char offsetc : {'F', 'R', 'C', 'x'}) check({in, ta, tb, offsetc, 21, 7, 11, 1, 1, 3, -2});
  for (const float alpha : {0.f, 1.f, -1.f, .3f, float(NAN)})
    for (const float beta : {-0.f, 1.f, .5f, -3.f})
      for (const int offsets : {0, 1, 2, 3})
        check({in, 'N', 'N', 'C', 18, 5, 9, alpha, beta, typename TypeParam::a(offsets & 1 ? -77 : 0),
            typename TypeParam::a(offsets & 2 ? 120 : 0)});
  // Depth is worked off in blocks of at most 256, so these values lie on both sides of one and two
  // full blocks. For instance, 256 is one block, while 257 is split into 129 and 128.
  for (const int64_t k : {0, 1, 255, 256, 257, 511, 512, 600})
    for (const float beta : {1.f, .5f}) check({in, 'T', 'N', 'R', 33, 3, k, 1, beta, 1, 1});
  // A block has at most 4096 rows, so 4096 fills one exactly and 4100 leaves four rows for a
  // second.
  check({in, 'N', 'N', 'F', 4096, 3, 20, 1, 1, 1, 1}), check({in, 'N', 'N', 'C', 4100, 3, 257, 1, 0, 1, 1});
  check({in, 'N', 'T', 'R', 5, 2051, 9, 2, 1, 1, 1}), check({in, 'T', 'N', 'R', 5, 600, 60, 1, 1, 1, 1});
  for (const int64_t none : {0, -1}) {
    // Built with three rows so that the arrays exist, and then m is changed. Even with beta 2 an
    // empty product must leave C as it was.
    integer_product<TypeParam> p(in, 'N', 'N', 'F', 3, 3, 3, 0, 2, 1, 1);
    p.m = none;
    EXPECT_EQ(p.computed_by(f::gemm), p.c);
  }
}

TYPED_TEST(IntegerGemm, WithoutMemoryAddsExactly) {
  using f = interface<TypeParam>;
  inputs in(2);
  const std::string name = TypeParam::name;
  for (const float alpha : {1.f, .01f})
    for (const char offsetc : {'F', 'R', 'C'})
      for (int request = 1; request <= (alpha == 1 ? 1 : 2); ++request) {
        const integer_product<TypeParam> p(in, 'T', 'N', offsetc, 9, 6, 300, alpha, 1, 3, -5);
        core::qor_test_last_warning();
        core::qor_test_fail_allocation(request);
        const auto got = p.computed_by(f::gemm);
        // Switched off at once, so that the failure meets no later allocation.
        core::qor_test_fail_allocation(0);
        EXPECT_EQ(got, p.expected_without_memory());
        EXPECT_NE(std::string(core::qor_test_last_warning()).find(name), std::string::npos);
      }
}

TYPED_TEST(IntegerGemm, ThreadsOfTheCoreShareIt) {
  inputs in(3);
  // 50 x 37 does not divide evenly among 3 or 8 threads. The split must not show: the result has
  // to equal that of the other entry point.
  for (const int threads : {1, 3, 8}) {
    core::qor_test_set_threads(threads);
    for (const char offsetc : {'F', 'R', 'C'}) {
      const integer_product<TypeParam> p(in, 'N', 'T', offsetc, 50, 37, 300, 1, .5, 3, -5);
      EXPECT_EQ(p.computed_by(interface<TypeParam>::core_gemm), p.computed_by(interface<TypeParam>::gemm));
    }
  }
  // The number of threads was set for the process, not for this test, so it is put back.
  core::qor_test_set_threads(1);
}

// The records as the core fills them.
template<class Kind> struct records {
  using f = interface<Kind>;
  // The records point into `p` and into `result`, so `p` must outlive this object, and the object
  // must stay where it is.
  const integer_product<Kind>& p;
  std::vector<int32_t> result;
  igemm_call call;
  igemm_matrix a, b, c;
  igemm_kernel_params params;
  igemm_kernel_info info;

  records(const integer_product<Kind>& p, int32_t thread_kernel) : p(p), result(p.c) {
    call = {{}, &p.transa, &p.transb, &p.offsetc, p.alpha, p.beta, 2, 2, 2, 0, 0,
        p.offsetc == 'F'   ? one_offset
        : p.offsetc == 'R' ? offset_per_column
                           : offset_per_row,
        11, thread_kernel, &p.ao, &p.bo, p.co.data()};
    // Rows and columns are those of the operand as it is used, after any transposition; the letter
    // decides only how they are addressed. Any letter but 'N' counts as transposed. The casts are
    // there because the record's pointers aren't const.
    const auto view = [](const auto* x, int64_t rows, int64_t cols, int64_t ld, char letter, const void* offset) {
      const bool plain = letter == 'N';
      return igemm_matrix{const_cast<void*>(static_cast<const void*>(x)), rows, cols, ld, 0, 0, rows, sizeof *x,
          plain ? igemm_plain : igemm_transposed,
          plain ? igemm::blas_igemm_address_colmajor : igemm::blas_igemm_address_rowmajor, const_cast<void*>(offset),
          nullptr, igemm::blas_igemm_offset_fixed};
    };
    a = view(p.a.data(), p.m, p.k, p.lda, p.transa, &p.ao), b = view(p.b.data(), p.k, p.n, p.ldb, p.transb, &p.bo);
    c = view(result.data(), p.m, p.n, p.ldc, 'N', p.co.data());
    // `view` gives every matrix one fixed offset. C may instead have one per column for 'R' or one
    // per row for the remaining letters, in line with the choice in `call`.
    c.offset_of = p.offsetc == 'F'   ? igemm::blas_igemm_offset_fixed
                  : p.offsetc == 'R' ? igemm::blas_igemm_offset_per_col
                                     : igemm::blas_igemm_offset_per_row;
    // `map` fills `params`, which `info` then reads, so their order matters. It refuses thread
    // kernel 5.
    EXPECT_EQ(f::map(&call, &params), thread_kernel != 5);
    f::info(&call, &a, &b, &c, &params, &info);
  }
  std::vector<int32_t> run(igemm_buffers* buffers) {
    // The sizes are equal, so the copy reuses the memory that `c` points to, and each run starts
    // from the original C.
    result = p.c;
    // Without a caller's `buffers` the driver takes a record of its own.
    EXPECT_EQ(info.driver(&call, &a, &b, &c, buffers, &info), 0);
    return result;
  }
};

TYPED_TEST(IntegerGemm, APackedAServesManyCalls) {
  using f = interface<TypeParam>;
  inputs in(4);
  for (const float alpha : {1.f, .5f})
    for (const int64_t k : {60, 300, 700}) {
      integer_product<TypeParam> p(in, 'N', 'T', 'C', 1030, 5, k, alpha, 1, 3, -5);
      records<TypeParam> r(p, 1);
      igemm_buffers buffers;
      f::buffers(&r.a, &r.b, &r.info.params, &buffers);
      // Kind 2 asks for room for B alone; the packed A lies in the test's own vectors below.
      EXPECT_EQ(buffers.kind, 2);
      const bool is_longer = k > buffers.kb;  // than the record's place for B, which comes in one depth with A
      // A depth of 60 fits the record's place for B, while 300 and 700 don't, and then the driver
      // needs memory of its own.
      EXPECT_EQ(is_longer, k != 60);
      buffers.allocate(&buffers);
      std::vector<typename TypeParam::a> panels(p.m * k);
      std::vector<int32_t> sums(p.m);
      // Put in after `allocate`, so that the record leads to the caller's panels and sums when
      // `pack_a` writes them.
      buffers.a.data = panels.data(), buffers.a.sums = sums.data();
      r.info.pack_a(&r.a, &buffers.a, &alpha, nullptr, &p.bo);
      const auto packed = panels;
      for (int call = 0; call < 3; ++call) {
        // B changes before each call while A stays packed. The record points at `p.b`, so both the
        // driver and the model see the new values.
        for (auto& x : p.b) x += 1;
        EXPECT_EQ(r.run(&buffers), p.expected(k));
      }
      // The driver may read the packed A but not write to it, or the next call would go wrong.
      EXPECT_EQ(panels, packed);
      core::qor_test_fail_allocation(1);
      // With alpha 1 and a depth of 60 the driver asks for nothing, so the failing request doesn't
      // touch it. Otherwise it falls back to the product without memory.
      const bool needs_more = alpha != 1 || is_longer;
      EXPECT_EQ(r.run(&buffers), needs_more ? p.expected_without_memory() : p.expected(k));
      core::qor_test_fail_allocation(0);
      buffers.release(&buffers);
      // After the release the record has no memory left, and the driver must notice that.
      EXPECT_EQ(r.run(&buffers), p.expected_without_memory());
    }
}

TYPED_TEST(IntegerGemm, DriversWorkOnTheCallersRecords) {
  using f = interface<TypeParam>;
  inputs in(5);
  const integer_product<TypeParam> p(in, 'T', 'N', 'R', 40, 30, 520, 1, 1, 3, -5);
  const auto want = p.expected();
  for (const int32_t thread_kernel : {0, 3, 7}) {
    records<TypeParam> r(p, thread_kernel);
    EXPECT_EQ(r.info.params.mode, thread_kernel == 3 ? 32 : 2);
    EXPECT_STREQ(r.info.name, TypeParam::name);
    // The order of the loops may change the speed but not the integers. The driver reads it from
    // `info` at each run, so setting the field is enough.
    for (const int32_t order : {4, 32, 128}) {
      r.info.params.loop_order = order;
      EXPECT_EQ(r.run(nullptr), want);
    }
    r.info.params.loop_order = 5;
    // An unknown loop order does nothing: C stays as it was, and the driver still returns 0.
    EXPECT_EQ(r.run(nullptr), p.c);
    r.info.params.loop_order = 4;
    for (const int32_t scheme : {0, 2}) {
      r.info.params.buffer_scheme = scheme;
      EXPECT_EQ(r.run(nullptr), want);  // its own record never uses the placed scheme
      igemm_buffers buffers;
      f::buffers(&r.a, &r.b, &r.info.params, &buffers);
      // With the caller's record, scheme 2 leads to the product without memory, unlike the run
      // above with the driver's own record.
      EXPECT_EQ(r.run(&buffers), scheme == 2 ? p.expected_without_memory() : want);
      EXPECT_EQ(buffers.raw, nullptr);  // what the driver has taken it has released
    }
    // Memory that the caller keeps.
    static igemm_buffers kept;
    // The loop above left the scheme at 2, so it is first set back to 0, inside the argument.
    f::buffers(&r.a, &r.b, &(r.info.params.buffer_scheme = 0, r.info.params), &kept);
    kept.allocate(&kept);
    igemm_buffers lent = kept;
    lent.allocate = [](igemm_buffers* w) {
      w->raw = kept.raw, w->a = kept.a, w->b = kept.b;
      return 0;
    };
    // Run twice with the same memory, so the first run must leave it fit for use.
    EXPECT_EQ(r.run(&lent), want);
    EXPECT_EQ(r.run(&lent), want);
    // The test took this memory and gives it back itself; the fixture would count it otherwise.
    kept.release(&kept);
  }
  // For the thread kernel that `map` refuses, the parameters are still filled in, with an `mr` of
  // 0.
  records<TypeParam> none(p, 5);
  EXPECT_EQ(none.info.params.mr, 0);
  EXPECT_EQ(none.info.params.layout, 4);
}

// Every area lies in its block, sums behind it, at the promised distance from a border.
TYPED_TEST(IntegerGemm, BuffersHoldTheirAreas) {
  using f = interface<TypeParam>;
  constexpr int64_t huge_page = 2 << 20, element = sizeof(typename TypeParam::a);
  inputs in(6);
  // Rows round up to 16 and stop at 4096: 20 gives 32, and 5000 gives 4096. Depth is at least 128
  // and at most 256, and 257 is halved to 129. With 1000 columns, `nb` is 24 at a depth of 47 but
  // 256 at 48.
  struct {
    int64_t m, n, k, mb, nb, kb;
  } const sizes[] = {{1, 1, 5, 16, 2, 128}, {4096, 1000, 47, 4096, 24, 128}, {5000, 1000, 48, 4096, 256, 128},
      {20, 23, 256, 32, 24, 256}, {1, 1, 257, 16, 2, 129}, {1, 1, 511, 16, 2, 256}, {1, 1, 100000, 16, 2, 256}};
  for (const auto& size : sizes)
    for (const int32_t scheme : {0, 2})
      for (int32_t kind = 0; kind <= 6; ++kind) {
        igemm_kernel_params params;
        igemm_call call{};
        f::map(&call, &params);
        params.buffer_scheme = scheme;
        igemm_matrix a{}, b{};
        a.rows = size.m, a.cols = b.rows = size.k, b.cols = size.n;
        igemm_buffers w;
        f::buffers(&a, &b, &params, &w);
        EXPECT_TRUE(w.mb == size.mb && w.nb == size.nb && w.kb == size.kb) << size.m << ' ' << size.n << ' ' << size.k;
        w.kind = kind, w.copies = 2;
        w.a.data = w.b.data = nullptr;
        // Kinds 0 and 6 are never known, and 5 is known to scheme 2 alone. That scheme accepts
        // kind 3 but takes no memory for it.
        const bool known = kind >= 1 && kind <= (scheme == 2 ? 5 : 4), empty = scheme == 2 && kind == 3;
        ASSERT_EQ(w.allocate(&w), !known);
        if (!known || empty) {
          EXPECT_EQ(w.raw, nullptr);
          continue;
        }
        // Written to the last byte: the sanitizers see what is outside.
        const auto fill = [&](igemm_matrix& area, int64_t lines, int64_t copies) {
          // An area has `kb` elements for each line, and its sums one i32 for each line, both
          // times the number of copies.
          std::memset(area.data, 1, lines * w.kb * element * copies);
          std::memset(area.sums, 2, lines * copies * sizeof(int32_t));
          EXPECT_EQ(static_cast<char*>(area.data)[lines * w.kb * element * copies - 1], 1);
          EXPECT_EQ(uintptr_t(area.sums) % 4096, 0u);
        };
        if (kind == 1 || kind == 3) {
          // A starts 1664 bytes past a 2 MiB border. B starts 768 bytes past a border, of 2 MiB in
          // scheme 2 and of 4096 bytes otherwise.
          EXPECT_EQ(uintptr_t(w.a.data) % huge_page, 1664u);
          fill(w.a, w.mb, 1);
        }
        if (kind == 2 || kind == 3) {
          EXPECT_EQ(uintptr_t(w.b.data) % (scheme == 2 ? huge_page : 4096), 768u);
          fill(w.b, w.nb, 1);
        }
        if (kind == 4) fill(w.b, w.nb, w.copies);
        if (kind == 5) fill(w.a, w.mb, w.copies);
        if (scheme == 2 && kind <= 2) {
          const auto& header = *static_cast<igemm_packed_header*>(w.header);
          // `distance` counts elements, not bytes, so it is multiplied by their size to get from
          // the header to the data.
          EXPECT_EQ(static_cast<char*>(w.header) + header.distance * element, (kind == 1 ? w.a : w.b).data);
          EXPECT_TRUE(header.mb == w.mb && header.kb == w.kb && header.minus_one == -1);
        }
        w.release(&w);
        EXPECT_EQ(w.raw, nullptr);
      }
}

TYPED_TEST(IntegerGemm, LaysOperandsDown) {
  using f = interface<TypeParam>;
  using A = typename TypeParam::a;
  const int64_t m = 2, n = 3, k = 3, ld = 3, ldto = 4;
  const A from[9] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
  A a[12] = {}, b[12] = {};
  f::pack("a", "T", &m, &n, &k, nullptr, from, &ld, a, &ldto);
  f::pack("B", "N", &m, &n, &k, nullptr, from, &ld, b, &ldto);
  // The stored columns 1 2 3 and 4 5 6 are the rows of the transposed A, so they come out as 1 4,
  // 2 5 and 3 6. Columns are four apart in the target, and the places between them are not
  // written. The letters work in either case.
  EXPECT_EQ(std::vector<A>(a, a + 12), (std::vector<A>{1, 4, 0, 0, 2, 5, 0, 0, 3, 6, 0, 0}));
  EXPECT_EQ(std::vector<A>(b, b + 12), (std::vector<A>{1, 2, 3, 0, 4, 5, 6, 0, 7, 8, 9, 0}));
  const int64_t rows = 100, columns = 50, depth = 300;
  const bool words = sizeof(A) == 2;
  EXPECT_EQ(f::pack_size("A", &rows, &columns, &depth), words ? 9583360 : 12865280);
  EXPECT_EQ(f::pack_size("b", &rows, &columns, &depth), words ? 9582464 : 12864384);
  // A letter that names neither matrix has no size.
  EXPECT_EQ(f::pack_size("X", &rows, &columns, &depth), 0);
}

}  // namespace
}  // namespace qor
