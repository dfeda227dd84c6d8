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
    for (int64_t i = 0; i < m; i += piece) {
      const int64_t rows = std::min(piece, whole - i);
      for_each_strip<T>(n, b_stride, depth(), [&](const column_strip& s) {
        if (rows > 0) whole_rows(i, rows, s);
        if constexpr (mr > 1)
          if (whole < m && i + piece >= m)
            odd_rows(whole, s);
      });
    }
  }

 private:
  int64_t depth() const { return round_up(k, depth_step); }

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

  // From the matrix itself, unless zeros are wanted below it or beside it.
  void odd_rows(int64_t whole, const column_strip& s) const {
    const int64_t steps = pads ? depth() : k;
    const detail::sums_in_c<T> to{s, add, c + whole + s.first * ldc, ldc};
    const auto multiply = [&](const auto& columns) { detail::odd_rows(int(m - whole), steps, a + whole / mr * a_stride, columns); };
    if constexpr (!is_complex<T>)
      if (form == b_operand::plain && steps == k) return multiply(detail::columns_by_depth<T>{to, b + s.first * b_stride, b_stride});
    if (form == b_operand::plain_transposed && steps == k && s.columns == s.width) multiply(detail::columns_by_register<T>{to, b + s.first, b_stride});
    else multiply(detail::columns_by_register<T>{to, packed(s), s.width});
  }

  void whole_rows(int64_t i, int64_t rows, const column_strip& s) const {
    const int width = s.width * parts;        // in reals, of which a tile takes four
    const auto multiply = [&](int v, auto numbers, int64_t steps) {
      const int columns = std::min(4 / parts, s.columns - v / parts);
      const auto into = [&](auto adds) {
        detail::multiply_columns<T, decltype(adds)::value>(rows, steps, a + i / mr * a_stride, a_stride, numbers, columns, c + i + (s.first + v / parts) * ldc, ldc);
      };
      add ? into(std::true_type()) : into(std::false_type());
    };
    const auto straight_from = [&](auto transposed) {
      for (int j = 0; j < s.columns; j += 4 / parts) {
        const int columns = std::min(4 / parts, s.columns - j);
        const T* from = b + (s.first + j) * (transposed ? 1 : b_stride);
        if (!transposed)
          for (int q = 4 / parts; q < 8 / parts; ++q)            // the next columns, whose first lines would come late
            for (int64_t l = 0; l < k; l += 64 / sizeof(T)) __builtin_prefetch(from + q * b_stride + l);
        multiply(j * parts, detail::plain_numbers<T, decltype(transposed)::value>(from, b_stride, columns), k);
      }
    };
    const bool unpacked = m <= few_rows<T> || s.columns * parts < 4;
    if (unpacked && form == b_operand::plain) straight_from(std::false_type());
    else if (unpacked && form == b_operand::plain_transposed) straight_from(std::true_type());
    else if constexpr (std::is_same_v<R, float>) {
      for (int v = 0; v < width; v += 4) {
        spread(s, v);
        multiply(v, detail::b_numbers<R, 16, 4>{scratch}, k);
      }
    } else {
      const R* strip = reinterpret_cast<const R*>(packed(s));
      switch (width) {
        case 8: multiply(0, detail::b_numbers<R, 8, 4>{strip}, k), multiply(4, detail::b_numbers<R, 8, 4>{strip + 4}, k); break;
        case 6: if constexpr (is_complex<T>) multiply(0, detail::b_numbers<R, 6, 4>{strip}, k), multiply(4, detail::b_numbers<R, 6, 2>{strip + 4}, k); break;
        case 4: multiply(0, detail::b_numbers<R, 4, 4>{strip}, k); break;
        default: multiply(0, detail::b_numbers<R, 2, 2>{strip}, k);
      }
    }
  }

  // Up to four numbers a depth step, from number v of the strip on, each in all lanes of a register.
  void spread(const column_strip& s, int v) const {
    const int width = s.width * parts, count = std::min(4, width - v);
    const auto rows = [&](const R* row, int pitch, int64_t steps, R* to) {
      for (; steps > 0; --steps, row += pitch, to += 16) {
        const f32x4 x = count == 4 ? load<f32x4>(row) : load_one(reinterpret_cast<const cfloat*>(row));
        store(to, f32x4(_mm_shuffle_ps(x, x, 0))), store(to + 4, f32x4(_mm_shuffle_ps(x, x, 0x55)));
        store(to + 8, f32x4(_mm_shuffle_ps(x, x, 0xAA))), store(to + 12, f32x4(_mm_shuffle_ps(x, x, 0xFF)));
      }
    };
    if (form == b_operand::panel) return rows(reinterpret_cast<const R*>(b + s.offset) + v, width, depth(), scratch);
    const column_strip part{s.first + v / parts, 0, std::min(count / parts, s.columns - v / parts), count / parts};
    for (int64_t l = 0, steps; l < k; l += steps) {
      alignas(16) R some[4 * 64];
      steps = std::min<int64_t>(64, k - l);
      pack(part, l, steps, some);
      rows(some, count, round_up(steps, depth_step), scratch + 16 * l);
    }
  }
};

}  // namespace qor
