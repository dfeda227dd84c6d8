// A block of C from a panel of A and B, which is a panel too or still lies in its matrix.
#pragma once
#include "few_long_rows.h"
#include "few_single_rows.h"
#include "numeric/caches.h"
#include "odd_rows.h"

namespace qor::blas {

// How a kernel is told where B is. The last form adds as if B were a panel: only the library's own drivers
// ask for it, of its own kernels.
inline constexpr int32_t panel_mode = 2, in_place_mode = 3, padded_in_place_mode = -3;
// The only format of a descriptor's pack_a and pack_b.
inline constexpr int32_t panels_for_real_by_complex = 4096;

// So few rows that packing B would take longer than the product.
template<class T> constexpr int64_t few_rows(bool plain_b) {
  return plain_b ? 16 : std::max<int64_t>(8, 4 * precision<T>.mr);
}

enum class b_operand { panel, plain, plain_transposed, plain_conjugated };
template<class T> constexpr b_operand plain_form(transposition t) {
  return t == transposition::none                          ? b_operand::plain
         : t == transposition::conjugated && is_complex<T> ? b_operand::plain_conjugated
                                                           : b_operand::plain_transposed;
}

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

  void run() const;

private:
  // All strips of B pass over as many rows of A as half of the second cache holds.
  void by_strips() const {
    const int64_t whole = m / mr * mr,
                  piece = std::max<int64_t>(64, in_second_cache / (depth() * int64_t(sizeof(T))) / 16 * 16);
    // Odd rows meet the columns of a plain B where they are, unless zeros are wanted below them.
    detail::contiguous_rows<T> below;
    const bool by_depth =
        !is_complex<T> && whole < m && form == b_operand::plain && odd_steps() == k && k <= below.most_steps;
    if (by_depth) below.copy(int(m - whole), k, a + whole / mr * a_stride);
    if constexpr (std::is_same_v<T, float>)
      if (form == b_operand::plain && detail::few_single_rows::worthwhile(whole, n, k)) {
        const detail::few_single_rows above(whole, k, a, a_stride);
        return for_each_strip<T>(n, b_stride, depth(), [&](const column_strip& s) {
          as_added([&](auto adds) {
            above.multiply<decltype(adds)::value>(s.columns, b + s.first * b_stride, b_stride, c + s.first * ldc, ldc);
          });
          if (whole < m) odd_rows(whole, s, by_depth ? &below : nullptr, nullptr);
        });
      }
    for (int64_t i = 0; i < m; i += piece) {
      const int64_t rows = std::min(piece, whole - i);
      for_each_strip<T>(n, b_stride, depth(), [&](const column_strip& s) {
        const T* const strip = rows > 0 ? whole_rows(i, rows, s) : nullptr;
        if constexpr (mr > 1)
          if (whole < m && i + piece >= m) odd_rows(whole, s, by_depth ? &below : nullptr, strip);
      });
    }
  }

  int64_t depth() const { return round_up(k, depth_step); }
  int64_t odd_steps() const { return pads ? depth() : k; }
  template<class Multiply> void as_added(const Multiply& multiply) const {
    add ? multiply(std::true_type()) : multiply(std::false_type());
  }

  void pack(const column_strip& s, int64_t l, int64_t steps, R* to) const {
    using enum transposition;
    T* const strip = reinterpret_cast<T*>(to);
    if (form == b_operand::plain) pack_strip<T, none>(s, steps, b + l, b_stride, strip);
    else if (form == b_operand::plain_transposed)
      pack_strip<T, transposed>(s, steps, b + l * b_stride, b_stride, strip);
    else pack_strip<T, conjugated>(s, steps, b + l * b_stride, b_stride, strip);
  }
  const T* packed(const column_strip& s) const {
    if (form == b_operand::panel) return b + s.offset;
    pack(s, 0, k, scratch);
    return reinterpret_cast<const T*>(scratch);
  }

  void odd_rows(int64_t whole, const column_strip& s, const detail::contiguous_rows<T>* below, const T* strip) const {
    const detail::sums_in_c<T> to{s, add, c + whole + s.first * ldc, ldc};
    const auto multiply = [&](const auto& columns) {
      detail::odd_rows(int(m - whole), odd_steps(), a + whole / mr * a_stride, columns);
    };
    if constexpr (!is_complex<T>)
      if (below) return multiply(detail::columns_by_depth<T>{to, *below, b + s.first * b_stride, b_stride});
    if (form == b_operand::plain_transposed && odd_steps() == k)
      multiply(detail::columns_by_register<T>{to, b + s.first, b_stride, s.columns});
    else multiply(detail::columns_by_register<T>{to, strip ? strip : packed(s), s.width, s.width});
  }

  // numbers(v): those of the strip from the v-th on, for a tile of them. A strip of A that has no neighbour to share
  // a tile with meets all eight at once.
  template<class Numbers> void multiply(int64_t i, int64_t rows, const column_strip& s, const Numbers& numbers) const {
    const T* const strip = a + i / mr * a_stride;
    T* const to = c + i + s.first * ldc;
    as_added([&](auto adds) {
      constexpr bool Add = decltype(adds)::value;
      if (s.columns == precision<T>.nr && rows / mr % 2 == 1) {
        rows -= mr;
        detail::multiply_narrow<T, Add, 8>(mr, k, strip + rows / mr * a_stride, a_stride,
            numbers(std::integral_constant<int, 8>(), 0), to + rows, ldc);
      }
      if (rows > 0)
        for (int j = 0; j < s.columns; j += 4 / parts)
          detail::multiply_columns<T, Add>(rows, k, strip, a_stride,
              numbers(std::integral_constant<int, 4>(), j * parts), std::min(4 / parts, s.columns - j), to + j * ldc,
              ldc);
    });
  }

  // Returns the strip if that had to be packed, for the odd rows.
  const T* whole_rows(int64_t i, int64_t rows, const column_strip& s) const {
    const auto straight_from = [&](auto transposed) {
      constexpr bool Transposed = decltype(transposed)::value;
      multiply(i, rows, s, [&](auto count, int v) {
        constexpr int columns = decltype(count)::value / parts;
        const T* from = b + (s.first + v / parts) * (Transposed ? 1 : b_stride);
        return detail::plain_numbers<T, Transposed, decltype(count)::value>(
            from, b_stride, std::min(columns, s.columns - v / parts), k);
      });
    };
    const auto from_strip = [&](auto step, const R* strip, int64_t fours) {
      multiply(i, rows, s,
          [&](auto, int v) { return detail::b_numbers<R, decltype(step)::value>{strip + v / 4 * fours, fours}; });
    };
    if (const bool unpacked = m <= few_rows<T>(form == b_operand::plain) || s.columns * parts < 3;
        unpacked && form == b_operand::plain)
      return straight_from(std::false_type()), nullptr;
    else if (unpacked && form == b_operand::plain_transposed) return straight_from(std::true_type()), nullptr;
    if constexpr (std::is_same_v<R, float>)
      return spread(s), from_strip(std::integral_constant<int, 8>(), scratch, 8 * k), nullptr;
    else {
      const T* const panel = packed(s);
      const R* strip = reinterpret_cast<const R*>(panel);
      switch (s.width * parts) {
        case 8: from_strip(std::integral_constant<int, 8>(), strip, 4); break;
        case 6:
          if constexpr (is_complex<T>) from_strip(std::integral_constant<int, 6>(), strip, 4);
          break;
        case 4: from_strip(std::integral_constant<int, 4>(), strip, 4); break;
        default: from_strip(std::integral_constant<int, 2>(), strip, 4);
      }
      return panel;
    }
  }

  // The numbers of a strip in groups of four, each of them twice.
  void spread(const column_strip& s) const {
    constexpr int L = lanes_per_register<T>;
    const int64_t depth = k, ld = b_stride;  // which a store might change, for all the compiler knows
    const int width = s.width * parts;
    const auto put = [](f32x4 x, R* to) {
      store(to, f32x4(_mm_unpacklo_ps(x, x))), store(to + 4, f32x4(_mm_unpackhi_ps(x, x)));
    };
    for (int v = 0; v < width; v += 4) {
      R* to = scratch + 2 * v * depth;
      const int64_t column = s.first + v / parts;
      if (form == b_operand::plain && depth >= L && width - v >= 4) {  // straight from the matrix
        const T* from[L];
        for (int q = 0; q < L; ++q) from[q] = b + std::min<int64_t>(column + q, s.first + s.columns - 1) * ld;
        for (int64_t l = 0;; l = std::min(l + L, depth - L)) {  // the last steps again, if they are fewer
          f32x4 x[L];
          for (int q = 0; q < L; ++q) x[q] = load<f32x4>(from[q] + l);
          transpose_square<L>(x);
          for (int q = 0; q < L; ++q) put(x[q], to + 8 * (l + q));
          if (l + L == depth) break;
        }
      } else if (form != b_operand::plain) {
        const bool panel = form == b_operand::panel;
        const f32x4 signs = form == b_operand::plain_conjugated ? f32x4{0, -0.f, 0, -0.f} : f32x4{};
        const R* row = reinterpret_cast<const R*>(panel ? b + s.offset : b + s.first) + v;
        const int64_t pitch = panel ? width : ld * parts, count = (panel ? width : s.columns * parts) - v;
        for (int64_t l = 0; l < depth; ++l, row += pitch, to += 8) put(_mm_xor_ps(load_up_to(row, count), signs), to);
      } else {
        const column_strip part{column, 0, std::min(4 / parts, s.columns - v / parts), std::min(4, width - v) / parts};
        alignas(16) R some[4 * 64];
        for (int64_t l = 0, steps; l < depth; l += steps) {
          steps = std::min<int64_t>(64, depth - l);
          pack(part, l, steps, some);
          for (int64_t q = 0; q < steps; ++q, to += 8)
            put(load_up_to(some + part.width * parts * q, part.width * parts), to);
        }
      }
    }
  }
};

// Compiled once, in descriptor.cpp.
template<class T> void block_product<T>::run() const {
  using long_rows = detail::few_long_rows<T>;
  const int64_t done = form == b_operand::plain_transposed && long_rows::pays(m, n, k, pads) ? n / 4 * 4 : 0;
  if (done == 0) return by_strips();
  long_rows{int(m), k, a, a_stride, b, b_stride, add, c, ldc}.multiply(done);
  block_product rest = *this;
  rest.n -= done, rest.b += done, rest.c += done * ldc;
  if (rest.n > 0) rest.by_strips();
}
#define ONCE(p, T) extern template void block_product<T>::run() const;
QOR_FOR_ALL(ONCE)
#undef ONCE

}  // namespace qor::blas
