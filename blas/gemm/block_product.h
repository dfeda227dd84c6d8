// A block of C from a panel of A and B, which is a panel too or still lies in its matrix.
#pragma once
#include "odd_rows.h"

namespace qor {

// How a kernel is told where B is. The last form adds as if B were a panel: only the library's own drivers
// ask for it, of its own kernels.
inline constexpr int32_t panel_mode = 2, in_place_mode = 3, padded_in_place_mode = -3;

// So few rows that packing B would take longer than the product.
template<class T> inline constexpr int64_t few_rows = 4 * precision<T>.mr;

enum class b_operand { panel, plain, plain_transposed, plain_conjugated };

template<class T> class block_product {
  using R = real_of<T>;
  static constexpr int mr = precision<T>.mr, parts = detail::parts<T>;

 public:
  int64_t m, n, k;                            // k: for a panel the padded depth
  const T* a;
  int64_t a_stride;
  const T* b;
  int64_t b_stride;
  b_operand form;
  bool pads;                                  // odd rows add as if a plain B were a panel
  bool add;                                   // to C; else C is not read
  T* c;
  int64_t ldc;
  R* scratch;                                 // 64 bytes a depth step

  // All strips of B pass over as many rows of A as half of the second cache holds.
  void run() const {
    const int64_t whole = m / mr * mr, piece = std::max<int64_t>(64, (512 * 1024) / (depth() * int64_t(sizeof(T))) / 16 * 16);
    // Odd rows meet the columns of a plain B where they are, unless zeros are wanted below them.
    detail::contiguous_rows<T> below;
    const bool by_depth = !is_complex<T> && whole < m && form == b_operand::plain && odd_steps() == k && k <= below.most_steps;
    if (by_depth) below.copy(int(m - whole), k, a + whole / mr * a_stride);
    for (int64_t i = 0; i < m; i += piece) {
      const int64_t rows = std::min(piece, whole - i);
      for_each_strip<T>(n, b_stride, depth(), [&](const column_strip& s) {
        if (rows > 0) whole_rows(i, rows, s);
        if constexpr (mr > 1)
          if (whole < m && i + piece >= m) odd_rows(whole, s, by_depth ? &below : nullptr);
      });
    }
  }

 private:
  int64_t depth() const { return round_up(k, depth_step); }
  int64_t odd_steps() const { return pads ? depth() : k; }
  template<class Multiply> void as_added(const Multiply& multiply) const { add ? multiply(std::true_type()) : multiply(std::false_type()); }

  void pack(const column_strip& s, int64_t l, int64_t steps, R* to) const {
    using enum transposition;
    T* const strip = reinterpret_cast<T*>(to);
    if (form == b_operand::plain) pack_strip<T, none>(s, steps, b + l, b_stride, strip);
    else if (form == b_operand::plain_transposed) pack_strip<T, transposed>(s, steps, b + l * b_stride, b_stride, strip);
    else pack_strip<T, conjugated>(s, steps, b + l * b_stride, b_stride, strip);
  }
  const T* packed(const column_strip& s) const {
    if (form == b_operand::panel) return b + s.offset;
    pack(s, 0, k, scratch);
    return reinterpret_cast<const T*>(scratch);
  }

  void odd_rows(int64_t whole, const column_strip& s, const detail::contiguous_rows<T>* below) const {
    const detail::sums_in_c<T> to{s, add, c + whole + s.first * ldc, ldc};
    const auto multiply = [&](const auto& columns) { detail::odd_rows(int(m - whole), odd_steps(), a + whole / mr * a_stride, columns); };
    if constexpr (!is_complex<T>)
      if (below) return multiply(detail::columns_by_depth<T>{to, *below, b + s.first * b_stride, b_stride});
    if (form == b_operand::plain_transposed && odd_steps() == k && s.columns == s.width) multiply(detail::columns_by_register<T>{to, b + s.first, b_stride});
    else multiply(detail::columns_by_register<T>{to, packed(s), s.width});
  }

  // The next columns, whose first lines would come late: all their lines where they are contiguous, else one a
  // depth step.
  void prefetch(const T* from, int columns) const {
    if (form == b_operand::plain)
      for (int q = 0; q < columns; ++q)
        for (int64_t l = 0; l < k; l += 64 / sizeof(T)) __builtin_prefetch(from + q * b_stride + l);
    else
      for (int64_t l = 0; l < k; ++l) __builtin_prefetch(from + columns + l * b_stride);
  }

  // A strip of A that has no neighbour to share a tile with meets all columns at once.
  void lone_strip(int64_t i, const column_strip& s) const {
    const auto multiply = [&](const auto& numbers) {
      as_added([&](auto adds) {
        detail::multiply_narrow<T, decltype(adds)::value, 8>(mr, k, a + i / mr * a_stride, a_stride, numbers, c + i + s.first * ldc, ldc);
      });
    };
    const int64_t step = form == b_operand::plain ? b_stride : 1;
    const T* from = b + s.first * step;
    prefetch(from + s.columns * step, s.columns);
    if (form == b_operand::plain) multiply(detail::plain_numbers<T, false, 8>(from, b_stride, s.columns));
    else multiply(detail::plain_numbers<T, true, 8>(from, b_stride, s.columns));
  }

  void whole_rows(int64_t i, int64_t rows, const column_strip& s) const {
    if (rows / mr % 2 == 1 && s.columns == precision<T>.nr && (form == b_operand::plain || form == b_operand::plain_transposed)) {
      lone_strip(i + rows - mr, s);
      if ((rows -= mr) == 0) return;
    }
    const int width = s.width * parts;        // in reals, of which a tile takes four
    const auto multiply = [&](int v, const auto& numbers) {
      const int columns = std::min(4 / parts, s.columns - v / parts);
      as_added([&](auto adds) {
        detail::multiply_columns<T, decltype(adds)::value>(rows, k, a + i / mr * a_stride, a_stride, numbers, columns, c + i + (s.first + v / parts) * ldc, ldc);
      });
    };
    const auto straight_from = [&](auto transposed) {
      for (int j = 0; j < s.columns; j += 4 / parts) {
        const int columns = std::min(4 / parts, s.columns - j);
        const T* from = b + (s.first + j) * (transposed ? 1 : b_stride);
        if (!transposed) prefetch(from + 4 / parts * b_stride, 4 / parts);
        multiply(j * parts, detail::plain_numbers<T, decltype(transposed)::value>(from, b_stride, columns));
      }
    };
    const bool unpacked = m <= few_rows<T> || s.columns * parts < 4;
    if (unpacked && form == b_operand::plain) straight_from(std::false_type());
    else if (unpacked && form == b_operand::plain_transposed) straight_from(std::true_type());
    else if constexpr (std::is_same_v<R, float>) {
      for (int v = 0; v < width; v += 4) {
        spread(s, v);
        multiply(v, detail::b_numbers<R, 16, 4>{scratch});
      }
    } else {
      const R* strip = reinterpret_cast<const R*>(packed(s));
      switch (width) {
        case 8: multiply(0, detail::b_numbers<R, 8, 4>{strip}), multiply(4, detail::b_numbers<R, 8, 4>{strip + 4}); break;
        case 6: if constexpr (is_complex<T>) multiply(0, detail::b_numbers<R, 6, 4>{strip}), multiply(4, detail::b_numbers<R, 6, 2>{strip + 4}); break;
        case 4: multiply(0, detail::b_numbers<R, 4, 4>{strip}); break;
        default: multiply(0, detail::b_numbers<R, 2, 2>{strip});
      }
    }
  }

  // Up to four numbers a depth step, from number v of the strip on, each in all lanes of a register.
  void spread(const column_strip& s, int v) const {
    const int width = s.width * parts, count = std::min(4, width - v);
    const auto put = [](f32x4 x, R* to) {
      store(to, f32x4(_mm_shuffle_ps(x, x, 0))), store(to + 4, f32x4(_mm_shuffle_ps(x, x, 0x55)));
      store(to + 8, f32x4(_mm_shuffle_ps(x, x, 0xAA))), store(to + 12, f32x4(_mm_shuffle_ps(x, x, 0xFF)));
    };
    const auto rows = [&](const R* row, int pitch, int64_t steps, R* to) {
      for (; steps > 0; --steps, row += pitch, to += 16) put(count == 4 ? load<f32x4>(row) : load_one(reinterpret_cast<const cfloat*>(row)), to);
    };
    if (form == b_operand::panel) return rows(reinterpret_cast<const R*>(b + s.offset) + v, width, k, scratch);
    const column_strip part{s.first + v / parts, 0, std::min(count / parts, s.columns - v / parts), count / parts};
    int64_t l = 0;
    if (part.columns * parts == 4) {                             // straight from the matrix
      constexpr int L = lanes_per_register<T>;
      if (form == b_operand::plain)
        for (; l + L <= k; l += L) {
          f32x4 x[L];
          for (int q = 0; q < L; ++q) x[q] = load<f32x4>(b + l + (part.first + q) * b_stride);
          detail::transpose(x);
          for (int q = 0; q < L; ++q) put(x[q], scratch + 16 * (l + q));
        }
      else if (form == b_operand::plain_transposed)
        for (; l < k; ++l) put(load<f32x4>(b + part.first + l * b_stride), scratch + 16 * l);
    }
    for (int64_t steps; l < k; l += steps) {
      alignas(16) R some[4 * 64];
      steps = std::min<int64_t>(64, k - l);
      pack(part, l, steps, some);
      rows(some, count, steps, scratch + 16 * l);
    }
  }
};

}  // namespace qor
