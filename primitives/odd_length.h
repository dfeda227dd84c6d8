// Real transforms of odd length n = r m from complex ones of length m. Of every r neighbouring reals the first goes to
// one row, and each pair of the others, as a complex value, to a row of its own. After the transforms of these rows one
// step takes the spectra of pairs apart, turns them, and joins all of them by transforms of length r.
#pragma once
#include "any_length.h"
#include "fft/small/groups.h"
#include "fft/small_dft.h"
#include "real_step.h"

namespace qor::primitives {

template<class T> class odd_length {
  using R = real_of<T>;
  using V = register_of<T>;
  static constexpr int W = lanes_per_register<T>;

public:
  // Takes the first radix that divides n, if there is one. Rows without factors of 13 and 11 are the quickest.
  bool choose(int64_t n) {
    for (const radix_step& s : steps<13, 11, 15, 9, 7, 5, 3>)
      if (n % s.radix == 0) return step = &s, m = n / s.radix, true;
    return false;
  }
  int64_t transform_length() const { return m; }
  int64_t rows_length() const { return (step->radix / 2 + 1) * pitch(m); }
  int64_t turns_length() const { return groups(columns(m), W) * W * (step->radix - 1); }

  // `at` holds turns_length elements: exp(-2 pi i jk/n) for the reals j of each r and the columns k in a register, and
  // -i times that where they are the imaginary parts of a pair.
  void fill_turns(T* at) {
    turns = at;
    for (int group = 0; group < groups(columns(m), W); ++group)
      for (int j = 1; j < step->radix; ++j)
        for (int lane = 0; lane < W; ++lane) {
          const T w = unit_root<T>(j * int64_t(group_start(group, columns(m), W) + lane), step->radix * m);
          *at++ = j % 2 ? w : T{w.im, -w.re};
        }
  }

  // `rows` has rows_length elements, `buffer` what the transform needs. Bins k = 1 .. n/2 stand at bins[k].
  R forwards(const R* in, T* bins, const any_length<T>& transform, T* rows, T* buffer) const {
    for (T* at = rows; at < rows + m; ++at, in += step->radix) {
      at[0] = {in[0], 0};
      for (int p = 1; p <= step->radix / 2; ++p) at[pitch(m) * p] = {in[2 * p - 1], in[2 * p]};
    }
    transform_rows(transform, rows, buffer);
    return step->join(rows, m, turns, bins);
  }
  // Conjugates of the rows are transformed forwards. Pairs come at half their size.
  void backwards(R first, const T* bins, R* out, const any_length<T>& transform, T* rows, T* buffer, R scale) const {
    step->part(first, bins, m, turns, rows);
    transform_rows(transform, rows, buffer);
    const R twice = scale + scale;
    for (const T* at = rows; at < rows + m; ++at, out += step->radix) {
      out[0] = scale * at[0].re;
      for (int p = 1; p <= step->radix / 2; ++p) {
        const T z = at[pitch(m) * p];
        out[2 * p - 1] = twice * z.re, out[2 * p] = -twice * z.im;
      }
    }
  }

private:
  struct radix_step {
    int radix;
    R (*join)(const T* rows, int64_t m, const T* turn, T* bins);  // returns bin 0
    void (*part)(R first, const T* bins, int64_t m, const T* turn, T* rows);
  };

  // From a row to the next. A row ends with its first value once more, and an odd pitch keeps rows from lying powers of
  // two apart.
  static int64_t pitch(int64_t m) { return m + 2; }
  static int columns(int64_t m) { return int(m / 2 + 1); }  // of a row; the others are mirrored

  void transform_rows(const any_length<T>& transform, T* rows, T* buffer) const {
    for (T* row = rows; row < rows + rows_length(); row += pitch(m))
      transform.run(row, row, buffer, forward), row[m] = row[0];
  }

  // Column k has the bins m j + k, and beyond the middle, mirrored, m j - k. Both ways the spectra of a pair are
  // halved before they meet, as the sum of large ones would overflow.
  template<int r> static FLATTEN R join(const T* rows, int64_t m, const T* turn, T* bins) {
    R first;
    for (int group = 0; group < groups(columns(m), W); ++group) {
      const int64_t k = group_start(group, columns(m), W);
      const T *low = rows + k, *high = rows + m - k - (W - 1);
      packed<T> x[r], y[r];
      x[0].v = load<V>(low);
      each<r / 2>([&](auto p) {
        const V a = half * load<V>(low += pitch(m)), b = mirrored(half * load<V>(high += pitch(m)));
        x[2 * p + 1].v = product(turn, 0, a + b), x[2 * p + 2].v = product(turn, W, a - b), turn += 2 * W;
      });
      quick_dft<r>(x, y);
      if (k > 0) store(bins + k, y[0].v);
      else {
        first = y[0].v[0];
        if constexpr (W == 2) store_one(bins + 1, upper_half(y[0].v));
      }
      each<r / 2>([&](auto i) {
        T* const middle = bins + m * (i + 1);
        store(middle + k, y[i + 1].v), store(middle - k - (W - 1), mirrored(y[r - 1 - i].v));
      });
    }
    return first;
  }
  template<int r> static FLATTEN void part(R first, const T* bins, int64_t m, const T* turn, T* rows) {
    for (int group = 0; group < groups(columns(m), W); ++group) {
      const int64_t k = group_start(group, columns(m), W);
      T *low = rows + k, *high = rows + m - k - (W - 1);
      packed<T> x[r], y[r];
      if (k > 0) x[0].v = conj_parts(load<V>(bins + k));
      else if constexpr (W == 2) x[0].v = V{first, 0, bins[1].re, -bins[1].im};
      else x[0].v = V{first, 0};
      each<r / 2>([&](auto i) {
        const T* const middle = bins + m * (i + 1);
        x[i + 1].v = conj_parts(load<V>(middle + k)), x[r - 1 - i].v = exchanged(load<V>(middle - k - (W - 1)));
      });
      quick_dft<r>(x, y);
      store(low, y[0].v), store(high, mirrored(y[0].v));
      each<r / 2>([&](auto p) {
        const V a = product(turn, 0, half * y[2 * p + 1].v), b = product(turn, W, half * y[2 * p + 2].v);
        turn += 2 * W;
        store(low += pitch(m), a + b), store(high += pitch(m), mirrored(a - b));
      });
    }
  }

  static constexpr R half = 0.5;
  static V mirrored(V v) { return conj_parts(exchanged(v)); }

  template<int... r> static constexpr radix_step steps[] = {{r, join<r>, part<r>}...};

  const radix_step* step;
  int64_t m;
  const T* turns;
};

}  // namespace qor::primitives
