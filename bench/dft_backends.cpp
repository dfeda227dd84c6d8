// Transforms by the back ends that applications get for them, beside the default engine on the same descriptor.
#include <cmath>

#include "bench.h"
#include "core/test_control.h"
#include "dft_descriptor.h"
#include "numeric/complex.h"
#include "qor_dfti.h"

using namespace qor;

namespace {

// Filled by position as {lengths, howmany, threads, storage}, so the order of the fields matters;
// those left out mean one interleaved transform on one thread.
struct task {
  std::vector<int64_t> lengths;  // slowest first
  int64_t howmany = 1;
  int32_t threads = 1, storage = dft_interleaved;
};

// E: element of the input. Complex data in place, real data from one array to another.
template<class E> dft_descriptor* committed(const task& t, bool engine_alone) {
  constexpr bool wide = std::is_same_v<real_of<E>, double>, real = !is_complex<E>;
  const int32_t domain = real ? dft_real : dft_complex, rank = int32_t(t.lengths.size());
  dft_descriptor* d;
  if (rank == 1)
    (wide ? qor_dft_dfticreatedescriptor_d_1d : qor_dft_dfticreatedescriptor_s_1d)(&d, domain, t.lengths[0]);
  else
    (wide ? qor_dft_dfticreatedescriptor_d_md : qor_dft_dfticreatedescriptor_s_md)(&d, domain, rank, t.lengths.data());
  // Entry 0 is the offset, then come the strides from the fastest axis to the slowest, and the
  // last entry is the size of a whole transform, used below as the distance to the next. Real {64,
  // 100} gives in = {0, 1, 100, 6400} and out = {0, 1, 51, 3264}, as 100 real values leave 51
  // complex ones.
  std::vector<int64_t> in{0, 1}, out{0, 1};
  for (int k = rank - 1; k >= 0; --k) {
    in.push_back(in.back() * t.lengths[k]);
    out.push_back(out.back() * (real && k == rank - 1 ? t.lengths[k] / 2 + 1 : t.lengths[k]));
  }
  const dft_param_ops& set = *d->param_ops;
  set.set_number_of_transforms(d, t.howmany);
  set.set_input_strides(d, in.data()), set.set_output_strides(d, out.data());
  set.set_input_distance(d, in.back()), set.set_output_distance(d, out.back());
  d->complex_storage = t.storage, d->conjugate_even_storage = dft_as_complex;
  d->placement = real ? dft_out_of_place : dft_in_place;
  // Static because the descriptor keeps a pointer to this list after the function returns. The
  // second place stays null and ends the list.
  static dft_backend* engine[2] = {};
  // The engine is recognised as the back end without a release function; if several had none, the
  // last would be taken.
  for (dft_backend_list each = d->backend_list; *each; ++each)
    if (!(*each)->release) engine[0] = *each;
  // The list has to be replaced before the commit, which is where a back end is chosen.
  if (engine_alone) d->backend_list = engine;
  core::qor_test_set_threads(t.threads);
  const int32_t status = qor_dft_dfticommitdescriptor(d);
  core::qor_test_set_threads(1);
  if (status) std::printf("not committed: %d\n", status);
  return d;
}

template<class E> void beside_engine(const std::string& name, const task& t) {
  double n = 1;
  std::string size = t.howmany > 1 ? std::to_string(t.howmany) + " of " : "";
  // Builds labels such as "50 of 8x8": no x is put before the first length, whether the text is
  // still empty or ends in the blank after "of".
  for (const int64_t length : t.lengths)
    n *= double(length), size.append(size.empty() || size.back() == ' ' ? "" : "x").append(std::to_string(length));
  // y is used for real input alone. A half spectrum takes 2 (n / 2 + 1) real values for each n
  // along the last axis, at worst twice the input, when that length is 2; hence the factor.
  std::vector<E> x(int64_t(n) * t.howmany), y(2 * x.size() + 4096);
  // Two descriptors for the same task, so that the choice of back end is the one difference
  // between the timings.
  dft_descriptor *own = committed<E>(t, false), *engine = committed<E>(t, true);
  const auto [with, without] = bench::side_by_side([&] { qor_dft_dfticomputeforward(own, x.data(), y.data()); },
      [&] { qor_dft_dfticomputeforward(engine, x.data(), y.data()); });
  char remark[64];
  std::snprintf(remark, sizeof remark, "%.2f times as fast as the engine", without / with);
  // The operation count is that of one transform times howmany, and real input counts half. The
  // limit stays the peak of one thread, even where the row has 8.
  bench::row(name + (t.threads > 1 ? ", " + std::to_string(t.threads) + " threads" : ""), size, with,
      (is_complex<E> ? 5 : 2.5) * n * double(t.howmany) * std::log2(n), bench::unit::flops, bench::peak<real_of<E>>(),
      remark);
  qor_dft_dftifreedescriptor(&own), qor_dft_dftifreedescriptor(&engine);
}

}  // namespace

BENCH(backend_grids) {
  for (const int64_t n : {2, 3, 4, 5, 7, 8, 11, 12, 15, 16, 32})
    for (const std::vector<int64_t>& lengths : {std::vector{n, n}, std::vector{n, n, n}}) {
      beside_engine<cdouble>("grid z", {lengths}), beside_engine<double>("grid d", {lengths});
      beside_engine<cfloat>("grid c", {lengths}), beside_engine<float>("grid s", {lengths});
    }
}

// Where threads begin to pay.
BENCH(backend_threads) {
  // The total work grows with the count while each transform stays small, so the rows on 1 and 8
  // threads show from which count on sharing the work is worth its cost.
  for (const int64_t howmany : {50, 100, 200, 400, 1000, 10000})
    for (const int32_t threads : {1, 8}) {
      beside_engine<cdouble>("vectors z", {{100}, howmany, threads});
      beside_engine<cdouble>("grids z", {{8, 8}, howmany, threads});
    }
}

// Split storage beside interleaved values.
BENCH(backend_split) {
  for (const task& t : {task{{100}, 1000}, task{{256, 256}}, task{{1000}, 100}, task{{64, 64, 64}}}) {
    // The copy differs in its storage alone, so both descriptors have the same lengths, count and
    // threads.
    task split = t;
    split.storage = dft_split;
    double n = 1;
    for (const int64_t length : t.lengths) n *= double(length);
    const int64_t values = int64_t(n) * t.howmany;
    // The second argument is there for its type: it lets the call deduce T, and its value is not
    // used.
    const auto compare = [&]<class T>(const char* name, T) {
      using R = real_of<T>;
      std::vector<T> x(values);
      std::vector<R> re(values), im(values);
      dft_descriptor *one = committed<T>(t, false), *two = committed<T>(split, false);
      // Interleaved data is passed as one array, split data as two, real parts first. Both are
      // transformed in place.
      const auto [together, apart] = bench::side_by_side([&] { qor_dft_dfticomputeforward(one, x.data()); },
          [&] { qor_dft_dfticomputeforward(two, re.data(), im.data()); });
      char remark[64];
      // A ratio of times, not of speeds: above 1 the split storage is slower, unlike in the other
      // remarks of these benchmarks.
      std::snprintf(remark, sizeof remark, "%.2f times the time of interleaved values", apart / together);
      bench::row(name, std::to_string(t.howmany) + " of " + std::to_string(int64_t(n)), apart,
          5 * n * double(t.howmany) * std::log2(n), bench::unit::flops, bench::peak<R>(), remark);
      qor_dft_dftifreedescriptor(&one), qor_dft_dftifreedescriptor(&two);
    };
    compare("split z", cdouble{}), compare("split c", cfloat{});
  }
}

BENCH(backend_boxes) {
  const std::vector<int64_t> planes[] = {{64, 64}, {100, 100}, {256, 256}, {1000, 1000}, {1024, 1024}},
                             boxes[] = {{32, 32, 32}, {64, 64, 64}, {100, 100, 100}, {128, 128, 128}, {20, 20, 20, 20}};
  for (const int32_t threads : {1, 8}) {
    for (const auto& lengths : planes)
      beside_engine<double>("plane d", {lengths, 1, threads}), beside_engine<float>("plane s", {lengths, 1, threads});
    for (const auto& lengths : boxes) {
      beside_engine<cdouble>("box z", {lengths, 1, threads}), beside_engine<cfloat>("box c", {lengths, 1, threads});
      // The box of four axes is measured for complex data only.
      if (lengths.size() == 3)
        beside_engine<double>("box d", {lengths, 1, threads}), beside_engine<float>("box s", {lengths, 1, threads});
    }
  }
}

// A real vector beside a complex one of its length.
BENCH(backend_half_length) {
  for (const int32_t threads : {1, 8})
    for (const int64_t n : {10000, 1 << 16, 1 << 21}) {
      // Serves as the output of the real transform, which fills n / 2 + 1 values, and as the array
      // that the complex one transforms in place, which needs n.
      std::vector<cdouble> x(n + 1);
      std::vector<double> y(n);
      dft_descriptor *complex = committed<cdouble>({{n}, 1, threads}, false),
                     *real = committed<double>({{n}, 1, threads}, false);
      const auto [half, whole] = bench::side_by_side([&] { qor_dft_dfticomputeforward(real, y.data(), x.data()); },
          [&] { qor_dft_dfticomputeforward(complex, x.data()); });
      char remark[64];
      // By operation counts a real transform is half a complex one of the same length, so 0.50 is
      // the mark to compare with.
      std::snprintf(remark, sizeof remark, "%.2f of the time of a complex one", half / whole);
      bench::row(threads > 1 ? "long vector d, 8 threads" : "long vector d", std::to_string(n), half,
          2.5 * double(n) * std::log2(double(n)), bench::unit::flops, bench::peak<double>(), remark);
      qor_dft_dftifreedescriptor(&complex), qor_dft_dftifreedescriptor(&real);
      // The same real length once more, now against the engine alone instead of against a complex
      // vector.
      beside_engine<double>("long vector d", {{n}, 1, threads});
    }
}
