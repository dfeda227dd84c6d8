// Convolution by transforms: both operands on a grid that holds the whole result, their spectra multiplied, and a
// window of what comes back. One and two axes of real data take real transforms.
#include "numeric/axes.h"
#include "numeric/work_array.h"
#include "problem.h"
#include "qor_dfti.h"

namespace qor::conv {
namespace {

template<class Body> void in_parallel(const Body& body) {
  const auto call = [](int32_t part, int32_t parts, void* record) { (*static_cast<const Body*>(record))(part, parts); };
  qor_conv_do_parallel(call, const_cast<Body*>(&body));
}
constexpr int64_t share(int64_t n, int32_t part, int32_t parts) {
  return int64_t(static_cast<unsigned __int128>(n) * part / parts);
}

// Real values on a complex grid have no imaginary part, and lose it on the way back.
template<class To, class From> constexpr To moved(From v) {
  if constexpr (is_complex<To> == is_complex<From>) return converted<To>(v);
  else if constexpr (is_complex<To>) return {real_of<To>(v), 0};
  else return To(v.re);
}
enum class mode { store, add };

// Every element to its place, or added to what is there. Three axes are shared among threads, more in blocks of three.
template<class To, class From> void move(const From* from, To* to, const axes& a, mode how = mode::store) {
  const auto rows = [&](int first, int64_t in, int64_t out) {
    for_each_index(
        a, 1, first, -1,
        [&](int64_t in, int64_t out) {
          const axis& row = a.at[0];
          for (int64_t i = 0; i < row.length; ++i) {
            const To v = moved<To>(from[in + i * row.in]);
            To& place = to[out + i * row.out];
            place = how == mode::add ? place + v : v;
          }
          return 0;
        },
        in, out);
  };
  if (a.rank < 3) return rows(a.rank, 0, 0);
  for_each_index(a, 3, a.rank, -1, [&](int64_t in, int64_t out) {
    in_parallel([&](int32_t part, int32_t parts) {
      const axis& outer = a.at[2];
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
      if (__builtin_mul_overflow(elements, length[d], &elements)) elements = 0;
    }
  }
};

// Lengths that transforms like; with many axes the padding would cost more than it saves.
int64_t padded(int64_t n, int rank) {
  if (rank <= 2) {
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
  template<class R> transform(std::type_identity<R>, int rank, const dense_grid& grid, bool real) {
    int64_t outermost_first[conv_most_axes];
    std::reverse_copy(grid.length, grid.length + rank, outermost_first);
    const int32_t domain = real ? dft_real : dft_complex;
    if constexpr (sizeof(R) == 4)
      done(rank == 1 ? qor_dft_dfticreatedescriptor_s_1d(&handle_, domain, grid.length[0])
                     : qor_dft_dfticreatedescriptor_s_md(&handle_, domain, rank, outermost_first));
    else
      done(rank == 1 ? qor_dft_dfticreatedescriptor_d_1d(&handle_, domain, grid.length[0])
                     : qor_dft_dfticreatedescriptor_d_md(&handle_, domain, rank, outermost_first));
    constexpr int32_t spectrum_as_complex = 57;
    if (real)
      set(dfti_placement, dft_out_of_place), set(dfti_packed_format, spectrum_as_complex),
          set(dfti_conjugate_even_storage, dft_as_complex);
    set(dfti_backward_scale, 1. / double(grid.elements));
    if (works_) done(qor_dft_dfticommitdescriptor(handle_));
  }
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
  bool release() {
    if (handle_) done(qor_dft_dftifreedescriptor(&handle_));
    handle_ = nullptr;
    return works_;
  }

private:
  template<class Value> void set(int32_t code, Value value) {
    if (works_) done(qor_dft_dftisetvalue(handle_, code, value));
  }
  void done(int32_t status) { works_ = works_ && qor_dft_dftierrorclass(status, 0); }

  dft_descriptor* handle_ = nullptr;
  bool works_ = true;
};

// q := p q
template<class C> void multiply_spectra(const C* p, C* q, int64_t rows, int64_t length, int64_t stride) {
  in_parallel([=](int32_t part, int32_t parts) {
    const int64_t all = rows * length;
    for (int64_t at = share(all, part, parts), end = share(all, part + 1, parts); at < end;) {
      const int64_t row = at / length, from = at % length, to = std::min(length, from + end - at);
      for (int64_t i = row * stride + from; i < row * stride + to; ++i) q[i] = p[i] * q[i];
      at += to - from;
    }
  });
}

// The elements of an operand that take part, on each axis.
struct range {
  int64_t first[conv_most_axes] = {}, count[conv_most_axes];
};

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
    range x, y;
    for (int d = 0; d < p_.rank; ++d) x.count[d] = p_.x_axis[d].n, y.count[d] = p_.y_axis[d].n;
    if (const int32_t status = p_.rank == 1 ? in_tiles(x, y) : convolve(x, y, mode::store)) return status;

    axes window{p_.rank, {}};
    int64_t first = 0;
    for (int d = 0; d < p_.rank; ++d) {
      first += (p_.start[d] - p_.first_lag(d)) * full_.stride[d];
      window.at[d] = {p_.z_axis[d].n, p_.decimation[d] * full_.stride[d], p_.z_axis[d].stride};
    }
    move(result_.get() + first, static_cast<E*>(p_.z) + origin(p_.z_axis, p_.rank), window);
    return conv_ok;
  }

private:
  // One axis: the longer operand is cut so that a tile and the other one fill a power of two.
  int32_t in_tiles(range x, range y) {
    const int64_t nx = x.count[0], ny = y.count[0];
    const auto tile_beside = [](int64_t other) {
      const int64_t power = padded(other, 1), length = 2 * power - other + 1;
      return length < 3 ? length + 2 * power : length;
    };
    int64_t of_x = tile_beside(ny), of_y = tile_beside(nx);
    if (nx < 3) of_y = ny;
    if (ny < 3) of_x = nx;
    const bool cut_y = of_y < ny, cut_x = !cut_y && of_x < nx;
    if (!cut_x && !cut_y) return convolve(x, y, mode::store);
    clear(result_.get(), full_.elements);
    range& cut = cut_y ? y : x;
    const int64_t n = cut.count[0], length = cut_y ? of_y : of_x;
    for (cut.first[0] = 0; cut.first[0] < n; cut.first[0] += length) {
      cut.count[0] = std::min(length, n - cut.first[0]);
      if (const int32_t status = convolve(x, y, mode::add, cut.first[0])) return status;
    }
    return conv_ok;
  }

  // Puts the given parts of x and y, or adds them, to the full result from `at` on.
  int32_t convolve(const range& x, const range& y, mode how, int64_t at = 0) {
    const int rank = p_.rank;
    const auto result_length = [&](int d) { return x.count[d] + y.count[d] - 1; };
    const dense_grid grid(rank, [&](int d) { return padded(result_length(d), rank); });
    if (!grid.elements) return conv_no_memory;
    const bool correlates = p_.what == job::correlation, real = !is_complex<V> && rank <= 2;
    const int64_t n = grid.elements;
    const scratch_array<C> p = take_scratch<C>(n), q = take_scratch<C>(n);
    if (!p || !q) return conv_no_memory;

    const auto transform_on = [&](auto* x_grid, auto* y_grid) -> int32_t {
      clear(x_grid, n);
      clear(y_grid, n);
      put_operand(x_grid, grid, p_.x, p_.x_axis, x, correlates);
      put_operand(y_grid, grid, p_.y, p_.y_axis, y, false);
      transform t(std::type_identity<R>{}, rank, grid, real);
      if (real) {
        t.forward(x_grid, p.get());
        t.forward(y_grid, q.get());
        if (t.works())
          multiply_spectra(p.get(), q.get(), rank == 2 ? grid.length[1] : 1, grid.length[0] / 2 + 1,
              rank == 2 ? t.spectrum_row() : 0);
        t.backward(q.get(), y_grid);
      } else {
        t.forward(x_grid);
        t.forward(y_grid);
        if (t.works()) multiply_spectra(p.get(), q.get(), 1, n, 0);
        t.backward(y_grid);
      }
      if (!t.works()) return conv_transform_failed;
      axes result{rank, {}};
      for (int d = 0; d < rank; ++d) result.at[d] = {result_length(d), grid.stride[d], full_.stride[d]};
      move(y_grid, result_.get() + at, result, how);
      return t.release() ? conv_ok : conv_transform_failed;
    };
    if (!real) return transform_on(p.get(), q.get());
    const scratch_array<R> x_grid = take_scratch<R>(n), y_grid = take_scratch<R>(n);
    return x_grid && y_grid ? transform_on(x_grid.get(), y_grid.get()) : int32_t(conv_no_memory);
  }

  // The part of an operand in front of a cleared grid; reversed: its last element, less the offset, comes first.
  template<class G>
  void put_operand(G* to, const dense_grid& grid, const void* operand, const operand_axis* axis, const range& part,
      bool reversed) const {
    const E* from = static_cast<const E*>(operand) + origin(axis, p_.rank);
    axes all{p_.rank, {}};
    for (int d = 0; d < p_.rank; ++d) {
      const int64_t stride = axis[d].stride;
      from += (reversed ? axis[d].n - 1 - part.first[d] : part.first[d]) * stride;
      all.at[d] = {part.count[d], reversed ? -stride : stride, grid.stride[d]};
    }
    move(from, to, all);
  }

  const problem& p_;
  const dense_grid full_;
  scratch_array<V> result_;
};

template<kind K> int32_t run(const problem& p) {
  const int32_t status = refusal(p);
  return status ? status : convolution<K>(p).run();
}

}  // namespace

const routine fft_nd[kinds] = {run<kind_d>, run<kind_sd>, run<kind_s>, run<kind_z>, run<kind_cz>, run<kind_c>};

}  // namespace qor::conv
