// Convolution by transforms in several dimensions: both operands on a grid that holds the whole result, their spectra
// multiplied, and a window of what comes back. Real planes take real transforms.
#include "numeric/axes.h"
#include "numeric/work_array.h"
#include "problem.h"
#include "qor_dfti.h"

namespace qor::conv {
namespace {

// The lambda captures nothing, so it converts to a plain function pointer, and the body travels as
// the record. It is passed by address and has to outlive all parts.
template<class Body> void in_parallel(const Body& body) {
  const auto call = [](int32_t part, int32_t parts, void* record) { (*static_cast<const Body*>(record))(part, parts); };
  qor_conv_do_parallel(call, const_cast<Body*>(&body));
}
// Where a part begins; the next one begins where it ends, so nothing is left out or done twice.
// For n = 10 and 3 parts: 0, 3, 6, 10. The product is taken in 128 bits because it may exceed 63.
constexpr int64_t share(int64_t n, int32_t part, int32_t parts) {
  return int64_t(static_cast<unsigned __int128>(n) * part / parts);
}

// Real values on a complex grid have no imaginary part, and lose it on the way back.
template<class To, class From> constexpr To moved(From v) {
  if constexpr (is_complex<To> == is_complex<From>) return converted<To>(v);
  else if constexpr (is_complex<To>) return {real_of<To>(v), 0};
  else return To(v.re);
}

// Every element to its place. Three axes are shared among threads, more in blocks of three.
template<class To, class From> void move(const From* from, To* to, const axes& a) {
  // Moves what lies along the axes below `first`, starting from the given offsets; axis 0 is the
  // innermost loop.
  const auto rows = [&](int first, int64_t in, int64_t out) {
    for_each_index(
        a, 1, first, -1,
        [&](int64_t in, int64_t out) {
          const axis& row = a.at[0];
          for (int64_t i = 0; i < row.length; ++i) to[out + i * row.out] = moved<To>(from[in + i * row.in]);
          return 0;
        },
        in, out);
  };
  // Two axes are moved by the calling thread alone.
  if (a.rank < 3) return rows(a.rank, 0, 0);
  for_each_index(a, 3, a.rank, -1, [&](int64_t in, int64_t out) {
    in_parallel([&](int32_t part, int32_t parts) {
      const axis& outer = a.at[2];
      // Each part takes its own slices of axis 2, and rows(2, ...) moves axes 0 and 1 of each.
      for (int64_t k = share(outer.length, part, parts); k < share(outer.length, part + 1, parts); ++k)
        rows(2, in + k * outer.in, out + k * outer.out);
    });
    return 0;
  });
}

template<class T> void clear(T* grid, int64_t n) {
  in_parallel([=](int32_t part, int32_t parts) {
    std::fill(grid + share(n, part, parts), grid + share(n, part + 1, parts), T{});
  });
}

// Lengths and strides of a dense grid. No elements: more than 63 bits.
struct dense_grid {
  int64_t length[conv_most_axes], stride[conv_most_axes], elements = 1;
  template<class Length> dense_grid(int rank, const Length& length_of) {
    for (int d = 0; d < rank; ++d) {
      stride[d] = elements, length[d] = length_of(d);
      // Once zero, the product stays zero, whatever lengths follow. Lengths are at least 1, so
      // zero can mean nothing but overflow.
      if (__builtin_mul_overflow(elements, length[d], &elements)) elements = 0;
    }
  }
};

// Lengths that transforms like; with many axes the padding would cost more than it saves.
int64_t padded(int64_t n, int rank) {
  // Two axes go up to a power of two, 5 to 8 and 9 to 16. Below, three axes go up to multiples of
  // 4, 9 to 12, four to even lengths, 5 to 6, and more stay as they are. A length must never
  // shrink below n, or the ends of the result would wrap around onto its beginning.
  if (rank == 2) {
    int64_t power = 1;
    while (power < n) power *= 2;
    return power;
  }
  const int64_t step = rank == 3 ? 4 : rank == 4 ? 2 : 1;
  return (n + step - 1) / step * step;
}

// A descriptor whose calls stop at the first failure.
class transform {
public:
  // The first parameter only lets R be deduced, as a constructor can't be given template arguments
  // explicitly.
  template<class R> transform(std::type_identity<R>, int rank, const dense_grid& grid, bool real) {
    int64_t outermost_first[conv_most_axes];
    // Axis 0 is the contiguous one here, but the descriptor wants it last: a grid of 8 by 16 is
    // passed as 16, 8.
    std::reverse_copy(grid.length, grid.length + rank, outermost_first);
    const int32_t domain = real ? dft_real : dft_complex;
    if constexpr (sizeof(R) == 4) done(qor_dft_dfticreatedescriptor_s_md(&handle_, domain, rank, outermost_first));
    else done(qor_dft_dfticreatedescriptor_d_md(&handle_, domain, rank, outermost_first));
    constexpr int32_t spectrum_as_complex = 57;
    // Real transforms go between a real grid and a separate complex spectrum; complex ones keep
    // the default placement and work in their one array.
    if (real)
      set(dfti_placement, dft_out_of_place), set(dfti_packed_format, spectrum_as_complex),
          set(dfti_conjugate_even_storage, dft_as_complex);
    set(dfti_backward_scale, 1. / double(grid.elements));
    // Has to follow the settings, which take effect with the commit.
    if (works_) done(qor_dft_dfticommitdescriptor(handle_));
  }
  // The handle has one owner; a copy would free it a second time.
  transform(const transform&) = delete;
  ~transform() { release(); }

  template<class... Arrays> void forward(Arrays*... arrays) {
    if (works_) done(qor_dft_dfticomputeforward(handle_, arrays...));
  }
  template<class... Arrays> void backward(Arrays*... arrays) {
    if (works_) done(qor_dft_dfticomputebackward(handle_, arrays...));
  }
  // Elements between rows of the half spectrum.
  int64_t spectrum_row() const { return works_ ? handle_->user_dims.items[1].output_stride : 0; }
  bool works() const { return works_; }
  // Called before the result is returned, so that a failure to free counts too. The destructor
  // then finds a null handle and does nothing.
  bool release() {
    if (handle_) done(qor_dft_dftifreedescriptor(&handle_));
    handle_ = nullptr;
    return works_;
  }

private:
  template<class Value> void set(int32_t code, Value value) {
    if (works_) done(qor_dft_dftisetvalue(handle_, code, value));
  }
  // Once false, works_ stays false, and the calls that test it are skipped.
  void done(int32_t status) { works_ = works_ && qor_dft_dftierrorclass(status, 0); }

  dft_descriptor* handle_ = nullptr;
  bool works_ = true;
};

// q := p q
template<class C> void multiply_spectra(const C* p, C* q, int64_t rows, int64_t length, int64_t stride) {
  in_parallel([=](int32_t part, int32_t parts) {
    // Shares out elements, not rows, so a part may begin and end inside a row.
    const int64_t all = rows * length;
    for (int64_t at = share(all, part, parts), end = share(all, part + 1, parts); at < end;) {
      // With rows of 8, a part from 5 to 14 takes 5 to 7 of row 0, then 0 to 5 of row 1. Whatever
      // lies between `length` and `stride` is skipped.
      const int64_t row = at / length, from = at % length, to = std::min(length, from + end - at);
      for (int64_t i = row * stride + from; i < row * stride + to; ++i) q[i] = p[i] * q[i];
      at += to - from;
    }
  });
}

template<kind K> class convolution {
  using E = typename types_of<K>::element;
  using V = typename types_of<K>::value;
  using R = real_of<V>;
  using C = complex_value<R>;

public:
  explicit convolution(const problem& p)
      : p_(p), full_(p.rank, [&](int d) { return p.x_axis[d].n + p.y_axis[d].n - 1; }) {}

  int32_t run() {
    if (!full_.elements) return conv_no_memory;
    result_ = take_scratch<V>(full_.elements);
    if (!result_) return conv_no_memory;
    if (const int32_t status = convolve()) return status;

    axes window{p_.rank, {}};
    int64_t first = 0;
    for (int d = 0; d < p_.rank; ++d) {
      // The window begins at the distance of its start from the first lag, on each axis: with 3
      // elements of x, a correlation from lag 0 skips 2.
      first += (p_.start[d] - p_.first_lag(d)) * full_.stride[d];
      window.at[d] = {p_.z_axis[d].n, p_.decimation[d] * full_.stride[d], p_.z_axis[d].stride};
    }
    move(result_.get() + first, static_cast<E*>(p_.z) + origin(p_.z_axis, p_.rank), window);
    return conv_ok;
  }

private:
  // Puts the full result in its place.
  int32_t convolve() {
    const int rank = p_.rank;
    const dense_grid grid(rank, [&](int d) { return padded(full_.length[d], rank); });
    if (!grid.elements) return conv_no_memory;
    // Real data on more than two axes go through complex grids, and moved() drops the imaginary
    // part at the end.
    const bool correlates = p_.what == job::correlation, real = !is_complex<V> && rank == 2;
    const int64_t n = grid.elements;
    const scratch_array<C> p = take_scratch<C>(n), q = take_scratch<C>(n);
    if (!p || !q) return conv_no_memory;

    const auto transform_on = [&](auto* x_grid, auto* y_grid) -> int32_t {
      // The grids must be zero beyond the operands, since the transforms read all n elements.
      clear(x_grid, n);
      clear(y_grid, n);
      put_operand(x_grid, grid, p_.x, p_.x_axis, correlates);
      put_operand(y_grid, grid, p_.y, p_.y_axis, false);
      transform t(std::type_identity<R>{}, rank, grid, real);
      if (real) {
        t.forward(x_grid, p.get());
        t.forward(y_grid, q.get());
        // Real input needs only half of the spectrum along axis 0: 5 elements for a length of 8.
        // Rows may lie further apart than that, so the distance is asked of the descriptor.
        if (t.works()) multiply_spectra(p.get(), q.get(), grid.length[1], grid.length[0] / 2 + 1, t.spectrum_row());
        t.backward(q.get(), y_grid);
      } else {
        t.forward(x_grid);
        t.forward(y_grid);
        // The spectra are dense, so they count as a single row, and the stride of 0 is never
        // stepped.
        if (t.works()) multiply_spectra(p.get(), q.get(), 1, n, 0);
        t.backward(y_grid);
      }
      if (!t.works()) return conv_transform_failed;
      axes result{rank, {}};
      // Leaves the padding behind: of a grid length of 8 for a full length of 6, only 6 are
      // copied.
      for (int d = 0; d < rank; ++d) result.at[d] = {full_.length[d], grid.stride[d], full_.stride[d]};
      move(y_grid, result_.get(), result);
      return t.release() ? conv_ok : conv_transform_failed;
    };
    if (!real) return transform_on(p.get(), q.get());
    const scratch_array<R> x_grid = take_scratch<R>(n), y_grid = take_scratch<R>(n);
    return x_grid && y_grid ? transform_on(x_grid.get(), y_grid.get()) : int32_t(conv_no_memory);
  }

  // An operand in front of a cleared grid; reversed: its last element comes first.
  template<class G>
  void put_operand(G* to, const dense_grid& grid, const void* operand, const operand_axis* axis, bool reversed) const {
    const E* from = static_cast<const E*>(operand) + origin(axis, p_.rank);
    axes all{p_.rank, {}};
    for (int d = 0; d < p_.rank; ++d) {
      const int64_t n = axis[d].n, stride = axis[d].stride;
      // `from` stands at the first element of the walk, so this reaches the last one for either
      // sign: with n = 4, stride 2 adds 6, and stride -2 takes back the 6 that origin() added.
      if (reversed) from += (n - 1) * stride;
      all.at[d] = {n, reversed ? -stride : stride, grid.stride[d]};
    }
    move(from, to, all);
  }

  const problem& p_;
  const dense_grid full_;
  scratch_array<V> result_;
};

template<kind K> int32_t run(const problem& p) {
  if (p.rank == 1) return conv_bad_rank;
  // Must pass before a convolution is constructed, because the constructor already computes with
  // the rank and the lengths.
  const int32_t status = refusal(p);
  return status ? status : convolution<K>(p).run();
}

}  // namespace

const routine fft_nd[kinds] = {run<kind_d>, run<kind_sd>, run<kind_s>, run<kind_z>, run<kind_cz>, run<kind_c>};

}  // namespace qor::conv
