// Transforms through the descriptor interface, as applications ask for them.
#include <cmath>

#include "bench.h"
#include "core/test_control.h"
#include "dft/axes.h"
#include "dft/node_setup.h"
#include "numeric/complex.h"
#include "primitives/pum_dft.h"
#include "qor_dfti.h"

using namespace qor;
using namespace qor::dft;
using namespace qor::primitives;

namespace {

// Counts by the usual 5 n log2 n for a complex transform of n points: 51,200 for n = 1024. The
// weight is 0.5 for real input and is multiplied by the number of vectors in a batch. The limit is
// the double precision peak of one thread, also for rows on 8 threads.
template<class Compute>
void row_of(const std::string& name, const std::string& size, double n, double weight, const Compute& compute) {
  bench::row(name, size, bench::seconds(compute), weight * 5 * n * std::log2(n), bench::unit::flops,
      bench::machine().flops_double);
}

// Creates and commits a double precision descriptor that the caller must free. The thread count is
// raised just for creation and commit and is back at 1 before any timing, so rows on several
// threads depend on the descriptor keeping what it found at commit.
dft_descriptor* committed(int32_t domain, std::vector<int64_t> lengths, int32_t threads) {
  dft_descriptor* d;
  core::qor_test_set_threads(threads);
  qor_dft_dfticreatedescriptor_d_md(&d, domain, int32_t(lengths.size()), lengths.data());
  if (domain == dft_real) {
    qor_dft_dftisetvalue(d, dfti_placement, int32_t(dft_out_of_place)),
        qor_dft_dftisetvalue(d, dfti_conjugate_even_storage, int32_t(dft_as_complex));
    // Output strides run from the fastest axis to the slowest, after a leading offset of 0. The
    // last length shrinks to its n / 2 + 1 stored values: {64, 64, 64} gives {0, 1, 33, 2112}.
    std::vector<int64_t> strides{0, 1};
    for (std::size_t k = 1; k < lengths.size(); ++k)
      strides.push_back(strides.back() * (k == 1 ? lengths.back() / 2 + 1 : lengths[lengths.size() - k]));
    d->param_ops->set_output_strides(d, strides.data());
  }
  qor_dft_dfticommitdescriptor(d);
  core::qor_test_set_threads(1);
  return d;
}

}  // namespace

BENCH(dft_planes) {
  const std::vector<int64_t> shapes[] = {
      {256, 256}, {1024, 1024}, {1000, 1000}, {64, 64, 64}, {128, 128, 128}, {100, 100, 100}};
  for (const auto& shape : shapes) {
    double n = 1;
    std::string size;
    for (const int64_t length : shape)
      n *= double(length), size += (size.empty() ? "" : " x ") + std::to_string(length);
    // One array serves both kinds: the complex transform works in place on all n values, while the
    // real one reads the front of the same memory as n doubles and writes its half spectrum to y.
    std::vector<cdouble> x(int64_t(n), cdouble{1, 2}), y(int64_t(n) + 4096);
    for (const int32_t threads : {1, 8}) {
      // Made anew for each thread count, since the count takes effect while a descriptor is
      // created and committed.
      dft_descriptor *z = committed(dft_complex, shape, threads), *d = committed(dft_real, shape, threads);
      const std::string on = threads == 1 ? "" : ", 8 threads";
      row_of("dft z" + on, size, n, 1, [&] { qor_dft_dfticomputeforward(z, x.data()); });
      row_of("dft d" + on, size, n, 0.5, [&] { qor_dft_dfticomputeforward(d, x.data(), y.data()); });
      qor_dft_dftifreedescriptor(&z), qor_dft_dftifreedescriptor(&d);
    }
  }
}

// Many short vectors, one after another or element by element.
BENCH(dft_short) {
  constexpr int64_t many = 1000;
  for (const int64_t n : {8, 12, 15, 16, 32, 60, 64})
    for (const int32_t domain : {int32_t(dft_complex), int32_t(dft_real)})
      for (const bool adjacent : {false, true}) {
        // A real vector of n needs n / 2 + 1 complex results in its own place, so its row has two
        // more elements: for n = 8, 10 doubles hold 5 complex values. Adjacent vectors swap the
        // roles of stride and distance: elements of one vector lie 1000 apart, and the next vector
        // starts one element on.
        const int64_t row = domain == dft_real ? n + 2 : n, strides[] = {0, adjacent ? many : 1};
        dft_descriptor* d;
        qor_dft_dfticreatedescriptor_d_1d(&d, domain, n);
        const dft_param_ops& set = *d->param_ops;
        // Input and output get the same layout because the transform runs in place. All of this
        // must be set before the commit below.
        set.set_number_of_transforms(d, many), set.set_input_strides(d, strides), set.set_output_strides(d, strides);
        set.set_input_distance(d, adjacent ? 1 : row), set.set_output_distance(d, adjacent ? 1 : row);
        core::qor_test_set_threads(1);
        qor_dft_dfticommitdescriptor(d);
        std::vector<cdouble> x(many * row);
        const std::string name = std::string(domain == dft_real ? "dft d" : "dft z") +
                                 (adjacent ? ", adjacent vectors" : ", vectors in a row");
        // The logarithm is taken of a single vector's length; the number of vectors enters through
        // the weight alone.
        row_of(name, std::to_string(many) + " of " + std::to_string(n), double(n),
            many * (domain == dft_real ? 0.5 : 1), [&] { qor_dft_dfticomputeforward(d, x.data()); });
        qor_dft_dftifreedescriptor(&d);
      }
}

// What the descriptor costs beside a bare transform.
BENCH(dft_vectors) {
  for (const int64_t n : {4, 16, 64, 256, 1000, 4096, 65536}) {
    dft_descriptor* d;
    qor_dft_dfticreatedescriptor_d_1d(&d, dft_complex, n);
    qor_dft_dfticommitdescriptor(d);
    pum_dft_spec* bare;
    pum_dft_z_init(&bare, int32_t(n), pum_unscaled, 0);
    std::vector<cdouble> x(n), work(2 * n + 64);
    // Both calls transform the same x in place, so they meet the same cache state and differ by
    // the descriptor's own overhead.
    const auto [through, direct] = bench::side_by_side([&] { qor_dft_dfticomputeforward(d, x.data()); },
        [&] { pum_dft_z_fwd(x.data(), x.data(), bare, work.data()); });
    char remark[64];
    // For 120 ns through the descriptor and 100 ns directly this prints 20.0 ns (20 %). Noise can
    // make the difference negative.
    std::snprintf(remark, sizeof remark, "%.1f ns (%.0f %%) more than the bare transform", 1e9 * (through - direct),
        100 * (through / direct - 1));
    bench::row("dft z, one vector", "n = " + std::to_string(n), through, 5 * double(n) * std::log2(double(n)),
        bench::unit::flops, bench::machine().flops_double, remark);
    pum_dft_z_free(bare), qor_dft_dftifreedescriptor(&d);
  }
}

// Long vectors go by four steps: above a length, for callers that want no work buffers, and on several threads. Beside
// them the primitive layer's passes over the whole vector, on one thread.
template<class T> void long_vector(int64_t n, const char* setting, int32_t workspace, int32_t threads) {
  // Selects between the z and c routines. Where both have one signature a conditional expression
  // does; the calls that take T* need if constexpr, as the branch for the other type would not
  // compile.
  constexpr bool wide = std::is_same_v<T, cdouble>;
  dft_descriptor* d;
  (wide ? qor_dft_dfticreatedescriptor_d_1d : qor_dft_dfticreatedescriptor_s_1d)(&d, dft_complex, n);
  // Written straight into the descriptor, and before the commit, so that the commit can choose its
  // method by it.
  d->workspace = workspace;
  core::qor_test_set_threads(threads);
  qor_dft_dfticommitdescriptor(d);
  core::qor_test_set_threads(1);
  pum_dft_spec* passes;
  (wide ? pum_dft_z_init : pum_dft_c_init)(&passes, int32_t(n), pum_unscaled, 0);
  std::vector<T> x(n), work(n + 64);
  const auto [steps, direct] = bench::side_by_side([&] { qor_dft_dfticomputeforward(d, x.data()); },
      [&] {
        if constexpr (wide) pum_dft_z_fwd(x.data(), x.data(), passes, work.data());
        else pum_dft_c_fwd(x.data(), x.data(), passes, work.data());
      });
  char remark[64];
  // Above 1 the descriptor wins. The passes stay on one thread, so with 8 threads this includes
  // the gain from threading.
  std::snprintf(remark, sizeof remark, "%.2f times as fast as passes", direct / steps);
  bench::row(std::string(wide ? "four steps z" : "four steps c") + setting, "n = " + std::to_string(n), steps,
      5 * double(n) * std::log2(double(n)), bench::unit::flops, bench::peak<T>(), remark);
  (wide ? pum_dft_z_free : pum_dft_c_free)(passes), qor_dft_dftifreedescriptor(&d);
}
BENCH(dft_long) {
  // Both lengths come to 288 MiB of data: 9 * 2^21 values of 16 bytes and 9 * 2^22 values of 8.
  long_vector<cdouble>(9 << 21, "", dft_allow, 1), long_vector<cfloat>(9 << 22, "", dft_allow, 1);
  for (const int64_t n : {1 << 16, 1 << 18, 1 << 20, 1 << 22}) {
    long_vector<cdouble>(n, ", 8 threads", dft_allow, 8), long_vector<cfloat>(n, ", 8 threads", dft_allow, 8);
    long_vector<cdouble>(n, ", no workspace", dft_avoid, 1), long_vector<cfloat>(n, ", no workspace", dft_avoid, 1);
  }
}

// Adjacent vectors many at once, beside the same vectors brought to rows one after another.
template<class T> void adjacent_vectors(int64_t n, int64_t count) {
  constexpr bool wide = std::is_same_v<T, cdouble>;
  batch_plan<T>* plan;
  // A plan that cannot be made leaves out the row. This comes before the descriptor is created, so
  // nothing needs releasing on the way out.
  if (batch_plan<T>::create(&plan, n, {count, 1}, count, forward)) return;
  dft_descriptor* d;
  (wide ? qor_dft_dfticreatedescriptor_d_1d : qor_dft_dfticreatedescriptor_s_1d)(&d, dft_complex, n);
  core::qor_test_set_threads(1);
  qor_dft_dfticommitdescriptor(d);
  std::vector<T> x(n * count), buffer(plan->buffer_length(batch_plan<T>::usual));
  // The size of the workspace is read from the descriptor, so this has to follow the commit.
  std::vector<char> rows(rows_bytes<T>(n)), work(d->max_workspace_bytes + 4096);
  const lines<T> vectors{x.data(), n, count, 1};
  // The kernel is taken from the committed descriptor and called for each line by run_lines,
  // without going through the compute entry point.
  const dft_node_kernel kernel = slots<real_of<T>>::complex_kernel(d, forward);
  const auto [at_once, by_rows] =
      bench::side_by_side([&] { plan->run(x.data(), {count, 1}, x.data(), {count, 1}, count, buffer.data(), forward); },
          [&] { run_lines(vectors, vectors, count, rows.data(), kernel_call(kernel, d, work.data())); });
  char remark[64];
  std::snprintf(remark, sizeof remark, "%.2f times as fast as rows", by_rows / at_once);
  bench::row(std::string("adjacent vectors ") + (wide ? "z" : "c"), std::to_string(count) + " of " + std::to_string(n),
      at_once, 5 * double(count * n) * std::log2(double(n)), bench::unit::flops, bench::peak<T>(), remark);
  dft_memory.free(plan), qor_dft_dftifreedescriptor(&d);
}
BENCH(dft_adjacent) {
  // adjacent_vectors makes its plan before any descriptor and frees it through dft_memory, so the
  // hooks are set up first.
  dft_memory_hooks_init(nullptr);
  for (const int64_t n : {3, 7, 12, 15, 24, 50, 66, 72, 96, 100, 110, 144, 169, 192, 200, 240, 243, 252}) {
    if (batch_plan<cdouble>::pays(n, 1000)) adjacent_vectors<cdouble>(n, 1000);
    if (batch_plan<cfloat>::pays(n, 1000)) adjacent_vectors<cfloat>(n, 1000);
  }
  // Here pays is not asked: 100,000 vectors of 100 are measured whatever it would say, with 160 MB
  // of data in double precision.
  adjacent_vectors<cdouble>(100, 100000), adjacent_vectors<cfloat>(100, 100000);
}
