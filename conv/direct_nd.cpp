// Direct sums in two to seven dimensions. Four outputs that are neighbours along axis 1 go through the rows that they
// have in common one product at a time; all other rows are summed for themselves, plane by plane.
#include "sums.h"

namespace qor::conv {
namespace {

// Orders of rows, by the steps of the operands in them.
struct orders {
  row_orders contiguous, strided;
};
// clang-format off
constexpr orders orders_of[kinds] = {
    /* d  */ {{{2, 8, 16}}, {{2, 8, 16}}},
    /* sd */ {{in_two_rounds(2, 8, 16)}, {in_two_rounds(2, 8, 16)}},
    /* s  */ {{in_two_rounds(4, 8, 32)}, {{1, 8, 8, join::in_order}}},
    /* z  */ {{{1, 4, 4, join::in_order}}, {{1, 4, 4, join::in_order}}},
    /* cz */ {{one_by_one}, {one_by_one}},
    /* c  */ {{in_two_rounds(2, 1, 16)}, {in_two_rounds(2, 1, 16), four::halves}}};
// clang-format on

template<kind K, bool Unit> class correlation {
  using E = typename types_of<K>::element;
  using V = typename types_of<K>::value;
  using terms = row_products<E, V, Unit>;
  static constexpr row_orders row_order = Unit ? orders_of[K].contiguous : orders_of[K].strided;

public:
  explicit correlation(const problem& p)
      : p_(p),
        x_(static_cast<const E*>(p.x) + origin(p.x_axis, p.rank)),
        y_(static_cast<const E*>(p.y) + origin(p.y_axis, p.rank)),
        z_(static_cast<E*>(p.z) + origin(p.z_axis, p.rank)) {}

  void run() { each_plane_of_outputs(p_.rank - 1, x_, y_, z_); }

private:
  static constexpr int L = lanes_per_register<V>, abreast_registers = 2, many = abreast_registers * L;

  // Goes through the outputs along the axes from `d` down to 2, whose part of the box is the same for a whole plane.
  void each_plane_of_outputs(int d, const E* x, const E* y, E* z) {
    if (d < 2) return plane(x, y, z);
    const auto [nx, x_step] = p_.x_axis[d];
    const auto [ny, y_step] = p_.y_axis[d];
    for (int64_t i = 0; i < p_.z_axis[d].n; ++i) {
      const int64_t lag = p_.start[d] + i * p_.decimation[d];
      const overlap o(nx, ny, lag);
      box_.at[d] = {o.last - o.first + 1, x_step, y_step};
      each_plane_of_outputs(d - 1, x + o.first * x_step, y + (o.first + lag) * y_step, z + i * p_.z_axis[d].stride);
    }
  }

  overlap along(int d, int64_t lag) const { return {p_.x_axis[d].n, p_.y_axis[d].n, lag}; }

  void plane(const E* x, const E* y, E* z) const {
    const int64_t n0 = p_.z_axis[0].n, n1 = p_.z_axis[1].n, step0 = p_.decimation[0], step1 = p_.decimation[1];
    int64_t i1 = 0, lag1 = p_.start[1];
    for (; i1 + 4 <= n1; i1 += 4, lag1 += 4 * step1) {
      const overlap leading = along(1, lag1), trailing = along(1, lag1 + 3 * step1);
      const common_rows rows{
          leading.first, trailing.last, leading.last == trailing.last && leading.first == trailing.first};
      if (rows.last < rows.first) {
        for (int k = 0; k < 4; ++k) row_of_outputs(x, y, z, i1 + k, lag1 + k * step1);
        continue;
      }
      // Outputs whose rows begin and end together go into the lanes of registers; the last ones overlap.
      const int64_t whole_from = -p_.start[0], whole_to = whole_from + p_.y_axis[0].n - p_.x_axis[0].n;
      const int64_t from = std::max<int64_t>(0, whole_from), to = std::min(n0 - 1, whole_to);
      const bool in_lanes = Unit && step0 == 1 && to - from + 1 >= many;
      const E* const y1 = y + lag1 * p_.y_axis[1].stride;
      for (int64_t i0 = 0; i0 < n0;) {
        if (in_lanes && i0 >= from && i0 <= to) {
          const int64_t at = std::min(i0, to + 1 - many);
          block<register_of<V>, abreast_registers>(x, y1, z, at, i1, lag1, rows);
          i0 = at + many;
        } else block<V, 1>(x, y1, z, i0++, i1, lag1, rows);
      }
    }
    for (; i1 < n1; ++i1, lag1 += step1) row_of_outputs(x, y, z, i1, lag1);
  }

  // One element, or a register of neighbours.
  template<class T> static T operand(const E* from) {
    if constexpr (std::is_same_v<T, V>) return converted<V>(*from);
    else return row_products<E, V, true>::elements(from);
  }
  template<class T> static auto factor_of(const E* from) {
    if constexpr (std::is_same_v<T, V>) return converted<V>(*from);
    else return factor<V>(converted<V>(*from));
  }

  // The rows of x that four outputs have in common, and whether they have no others.
  struct common_rows {
    int64_t first, last;
    bool all;
  };
  // Outputs i0 .. of columns i1 .. i1+3.
  template<class T, int N>
  void block(const E* x, const E* y, E* z, int64_t i0, int64_t i1, int64_t lag1, const common_rows& common) const {
    constexpr int width = std::is_same_v<T, V> ? 1 : L;
    const int64_t lag0 = p_.start[0] + i0 * p_.decimation[0], step1 = p_.decimation[1];
    const overlap o = along(0, lag0);
    const int64_t x0 = Unit ? 1 : p_.x_axis[0].stride, y0 = Unit ? 1 : p_.y_axis[0].stride;
    const int64_t x1 = p_.x_axis[1].stride, y1 = p_.y_axis[1].stride, n = o.last - o.first + 1;
    const E *const x_first = x + o.first * x0, *const y_first = y + (o.first + lag0) * y0;
    abreast<abreast<T, N>, 4> sums;
    for (auto& row : sums.each)
      for (T& sum : row.each) sum = T{};             // one by one: an array cleared at once leaves its registers
    for_each_index(box_, 2, p_.rank, -1, [&](int64_t x_offset, int64_t y_offset) {
      auto own = sums;                               // what is captured by reference can't stay in registers
      for (int64_t row = common.first; row <= common.last; ++row) {
        const E* a = x_first + x_offset + row * x1;
        const E* b = y_first + y_offset + row * y1;
        for (int64_t j = 0; j < n; ++j, a += x0, b += y0) {
          const auto f = factor_of<T>(a);
          asm("" : "+r"(b));  // or the compiler keeps loads for the next step, and has no registers left
#pragma GCC unroll 4
          for (int k = 0; k < 4; ++k)
#pragma GCC unroll 4
            for (int r = 0; r < N; ++r) {
              T& sum = own.each[k].each[r];
              sum = sum + f * operand<T>(b + k * step1 * y1 + r * width);
            }
        }
      }
      sums = own;
      return 0;
    });
    const int64_t z0 = p_.z_axis[0].stride;
    for (int k = 0; k < 4; ++k) {
      E* const to = z + i0 * z0 + (i1 + k) * p_.z_axis[1].stride;
      if (common.all) {
        put<E, V>(to, z0, sums.each[k]);
        continue;
      }
      const overlap rows = along(1, lag1 + k * step1);
      const E* const own_y = y + k * step1 * y1;
      for (int i = 0; i < N * width; ++i) {
        V sum = value_at<V>(sums.each[k].each[i / width], i % width);
        if (rows.first < common.first) sum = planes(sum, x, own_y, lag0 + i, o, rows.first, common.first - 1);
        if (rows.last > common.last) sum = planes(sum, x, own_y, lag0 + i, o, common.last + 1, rows.last);
        to[i * z0] = converted<E>(sum);
      }
    }
  }

  // sum + the rows from `first` to `last` of each plane, which have a sum of their own. y stands at the lag of axis 1.
  V planes(V sum, const E* x, const E* y, int64_t lag0, const overlap& o, int64_t first, int64_t last) const {
    const int64_t x0 = p_.x_axis[0].stride, y0 = p_.y_axis[0].stride, x1 = p_.x_axis[1].stride,
                  y1 = p_.y_axis[1].stride;
    for_each_index(box_, 2, p_.rank, -1, [&](int64_t x_offset, int64_t y_offset) {
      V own{};
      for (int64_t row = first; row <= last; ++row) {
        const terms p{x + x_offset + o.first * x0 + row * x1, y + y_offset + (o.first + lag0) * y0 + row * y1, x0, y0};
        own = row_sum<row_order, V>(o.last - o.first + 1, p, own, false);
      }
      sum = sum + own;
      return 0;
    });
    return sum;
  }

  void row_of_outputs(const E* x, const E* y, E* z, int64_t i1, int64_t lag1) const {
    const overlap rows = along(1, lag1);
    for (int64_t i0 = 0; i0 < p_.z_axis[0].n; ++i0) {
      const int64_t lag0 = p_.start[0] + i0 * p_.decimation[0];
      z[i0 * p_.z_axis[0].stride + i1 * p_.z_axis[1].stride] =
          converted<E>(planes(V{}, x, y + lag1 * p_.y_axis[1].stride, lag0, along(0, lag0), rows.first, rows.last));
    }
  }

  const problem& p_;
  const E *x_, *y_;
  E* z_;
  axes box_{};  // of the planes that meet, along the axes from 2 on
};

template<kind K> int32_t run(const problem& given) {
  if (given.rank == 1) return conv_bad_rank;
  return run_direct<typename types_of<K>::element>(given, [](const problem& p) {
    if (p.x_axis[0].stride == 1 && p.y_axis[0].stride == 1) correlation<K, true>(p).run();
    else correlation<K, false>(p).run();
  });
}

}  // namespace

const routine direct_nd[kinds] = {run<kind_d>, run<kind_sd>, run<kind_s>, run<kind_z>, run<kind_cz>, run<kind_c>};

}  // namespace qor::conv
