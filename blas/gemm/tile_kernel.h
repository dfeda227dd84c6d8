// The inner loop of every blocked product. In each precision a depth step of a strip of A is one register. Two
// strips meet four real numbers of B at a time, each spread over a register: eight sums that need no shuffling.
// Complex numbers of B come as their two parts, and only part ways when the sums are written back.
#pragma once
#include "blas/prefetch.h"
#include "panels.h"

namespace qor::blas {

namespace detail {

template<class T> using raw = std::conditional_t<std::is_same_v<real_of<T>, float>, f32x4, f64x2>;
template<class T> inline constexpr int parts = is_complex<T> ? 2 : 1;

// The numbers of B for a tile, Step reals a depth step. One load spreads eight bytes over a register: a double in
// the strip that it lies in, or a float that stands twice in the scratch.
template<class R, int Step> struct b_numbers {
  static constexpr bool spread = true;
  const R* first;
  int64_t fours;                              // from one group of four numbers to the next
  const R* at(int64_t l, int i) const { return first + l * Step + i / 4 * fours + i % 4 * int(8 / sizeof(R)); }
};

// The same straight from a plain matrix. Where few tiles use the numbers, packing would take longer than the
// product. Missing columns are replaced by the last one.
template<class T, bool Transposed, int Count = 4> struct plain_numbers {
  using R = real_of<T>;
  static constexpr bool spread = std::is_same_v<R, double>;
  const R* number[Count];                     // of the first depth step
  int64_t step;                               // to the next one's, in reals
  prefetcher<T, Count / parts<T>> ahead;
  plain_numbers(const T* b, int64_t ldb, int columns, int64_t depth)
      : step(Transposed ? ldb * parts<T> : parts<T>), ahead(0, depth, ldb) {
    for (int i = 0; i < Count; ++i)
      number[i] =
          reinterpret_cast<const R*>(b + std::min(i / parts<T>, columns - 1) * (Transposed ? 1 : ldb)) + i % parts<T>;
  }
  const R* at(int64_t l, int i) const { return number[i] + l * (Transposed ? step : parts<T>); }
  void fetch(int64_t l) const {               // for eight steps
    if constexpr (!Transposed)
      for (int i = 0; i < Count; i += parts<T>)
        for (int s = 0; s < 8; s += ahead.line) __builtin_prefetch(at(ahead.of(l) + s, i));
  }
};
template<class Numbers> inline void fetch(const Numbers& b, int64_t l) {
  if constexpr (requires { b.fetch(l); }) b.fetch(l);
}
template<class Numbers> inline auto spread_number(const Numbers& b, int64_t l, int i) {
  using V = raw<std::decay_t<decltype(*b.at(0, 0))>>;
  if constexpr (Numbers::spread) return V(_mm_loaddup_pd(reinterpret_cast<const double*>(b.at(l, i))));
  else return broadcast(*b.at(l, i));
}

// The sums of a tile: of the first strip with each number, and of the second.
template<class V> struct tile_sums {
  V s0{}, s1{}, s2{}, s3{}, t0{}, t1{}, t2{}, t3{};
  // use(sum, i) for the first of them. Compilers keep arrays in memory where these stay in registers.
  template<int Count = 8, class Use> QOR_INLINE void each(const Use& use) {
    use(s0, 0);
    if constexpr (Count > 1) use(s1, 1);
    if constexpr (Count > 2) use(s2, 2);
    if constexpr (Count > 3) use(s3, 3);
    if constexpr (Count > 4) use(t0, 4);
    if constexpr (Count > 5) use(t1, 5);
    if constexpr (Count > 6) use(t2, 6);
    if constexpr (Count > 7) use(t3, 7);
  }
};

// A depth step of the tile: 25 instructions for 16 operations, which the processor starts in little more than four
// cycles. It has two loads a cycle to spare and is slow to copy what it has just loaded: two numbers are rather loaded
// twice. Compilers order the sums so that it takes half as long again.
#define TILE_NUMBER(load, again, p, i)                                                                       \
  load(i, x) again(i, y) "mulp" p " %[e], %[x]\n mulp" p " %[f], %[y]\n addp" p " %[x], %[s" #i "]\n addp" p \
                         " %[y], %[t" #i "]\n"
#define TILE_STEP(name, R, V, p, load, again)                                                                          \
  inline void name(const V& a, const V& next, const R* b0, const R* b1, const R* b2, const R* b3, tile_sums<V>& sum) { \
    V e, f, x, y;                                                                                                      \
    asm("movup" p " %[a], %[e]\n movup" p " %[next], %[f]\n" TILE_NUMBER(load, again, p, 0)                            \
            TILE_NUMBER(load, again, p, 1) TILE_NUMBER(load, COPIED, p, 2) load(                                       \
                3, x) "mulp" p " %[x], %[e]\n mulp" p " %[x], %[f]\n addp" p " %[e], %[s3]\n addp" p " %[f], %[t3]"    \
        : [s0] "+x"(sum.s0), [s1] "+x"(sum.s1), [s2] "+x"(sum.s2), [s3] "+x"(sum.s3), [t0] "+x"(sum.t0),               \
        [t1] "+x"(sum.t1), [t2] "+x"(sum.t2), [t3] "+x"(sum.t3), [e] "=&x"(e), [f] "=&x"(f), [x] "=&x"(x),             \
        [y] "=&x"(y)                                                                                                   \
        : [a] "m"(a), [next] "m"(next), [b0] "m"(*(const V*)b0), [b1] "m"(*(const V*)b1), [b2] "m"(*(const V*)b2),     \
        [b3] "m"(*(const V*)b3));                                                                                      \
  }
#define EIGHT_BYTES(i, to) "movddup %[b" #i "], %[" #to "]\n"
#define ONE_FLOAT(i, to) "movss %[b" #i "], %[" #to "]\n shufps $0, %[" #to "], %[" #to "]\n"
#define SIXTEEN_BYTES(i, to) "movups %[b" #i "], %[" #to "]\n"
#define COPIED(i, to) "movaps %[x], %[" #to "]\n"
TILE_STEP(tile_step, double, f64x2, "d", EIGHT_BYTES, EIGHT_BYTES)
TILE_STEP(tile_step, float, f32x4, "s", EIGHT_BYTES, EIGHT_BYTES)
TILE_STEP(tile_step_unspread, float, f32x4, "s", ONE_FLOAT, COPIED)
// Four whole registers in the place of the numbers: sums along the depth, of two columns with four others.
TILE_STEP(depth_step, double, f64x2, "d", SIXTEEN_BYTES, SIXTEEN_BYTES)
TILE_STEP(depth_step, float, f32x4, "s", SIXTEEN_BYTES, SIXTEEN_BYTES)

// One number's share of such a step, for tiles of other widths. The last one may use up the values of A.
// clang-format off
#define TILE_PART(V, p)                                                                                                       \
  inline void tile_part(const V& a, const V& next, const void* b, V& s, V& t) {                                               \
    V x, y;                                                                                                                   \
    asm("movddup %[b], %[x]\n movap" p " %[x], %[y]\n mulp" p " %[a], %[x]\n mulp" p " %[f], %[y]\n addp" p " %[x], %[s]\n addp" p " %[y], %[t]" \
        : [s] "+x"(s), [t] "+x"(t), [x] "=&x"(x), [y] "=&x"(y) : [a] "x"(a), [f] "x"(next), [b] "m"(*(const double*)b));       \
  }                                                                                                                           \
  inline void last_tile_part(V a, V next, const void* b, V& s, V& t) {                                                        \
    V x;                                                                                                                      \
    asm("movddup %[b], %[x]\n mulp" p " %[x], %[a]\n mulp" p " %[x], %[f]\n addp" p " %[a], %[s]\n addp" p " %[f], %[t]"         \
        : [s] "+x"(s), [t] "+x"(t), [x] "=&x"(x), [a] "+x"(a), [f] "+x"(next) : [b] "m"(*(const double*)b));                   \
  }                                                                                                                           \
  inline void lone_tile_part(const V& a, const void* b, V& s) {                                                               \
    V x;                                                                                                                      \
    asm("movddup %[b], %[x]\n mulp" p " %[a], %[x]\n addp" p " %[x], %[s]" : [s] "+x"(s), [x] "=&x"(x) : [a] "x"(a), [b] "m"(*(const double*)b)); \
  }
// clang-format on
TILE_PART(f64x2, "d")
TILE_PART(f32x4, "s")
#undef TILE_PART
#undef TILE_STEP
#undef TILE_NUMBER
#undef EIGHT_BYTES
#undef SIXTEEN_BYTES
#undef ONE_FLOAT
#undef COPIED

template<int Steps, class V, class Numbers>
inline void tile_steps(int64_t l, const V* a, const V* next, const Numbers& b, tile_sums<V>& sum) {
#pragma GCC unroll 8
  for (int64_t q = l; q < l + Steps; ++q)
    if constexpr (Numbers::spread) tile_step(a[q], next[q], b.at(q, 0), b.at(q, 1), b.at(q, 2), b.at(q, 3), sum);
    else tile_step_unspread(a[q], next[q], b.at(q, 0), b.at(q, 1), b.at(q, 2), b.at(q, 3), sum);
}

// The rows of one strip in a column of C, from the sums with the first and the last part of its numbers in B.
template<class T> inline raw<T> column_of(raw<T> first, raw<T> last) {
  if constexpr (std::is_same_v<T, double>) return first;
  else if constexpr (std::is_same_v<T, float>) return __builtin_shufflevector(first, first, 0, 2, 1, 3);
  else return subtract_add(first, swap_parts(last));
}

template<class T, bool Add> inline void put_column(raw<T> sum, T* to) { store(to, Add ? sum + load<raw<T>>(to) : sum); }

// Single complex numbers straight from a matrix are cheapest as they lie, both parts in turn: they meet a strip of A as
// it is and with its parts exchanged, and the sums hold the same products in other places.
template<class T, class Numbers> inline constexpr bool by_pairs = std::is_same_v<T, cfloat> && !Numbers::spread;

// Tiles of other shapes: one or two numbers a depth step for as many more strips of A, or eight for a single one.
template<class T, bool Add, int Count, class Numbers>
void multiply_narrow(int64_t m, int64_t depth, const T* a, int64_t a_stride, const Numbers& b, T* c, int64_t ldc) {
  using V = raw<T>;
  constexpr int mr = precision<T>.mr, abreast = 8 / Count;
  const int64_t strips = m / mr;
  for (int64_t first = 0; first < strips; first += abreast) {
    const V* from[abreast];
    for (int s = 0; s < abreast; ++s)
      from[s] = reinterpret_cast<const V*>(a + std::min(first + s, strips - 1) * a_stride);
    V sum[abreast][Count] = {};
    for (int64_t l = 0; l < depth; ++l) {
      if (l % 8 == 0) fetch(b, l);
      V x[Count];
      if constexpr (by_pairs<T, Numbers>) {
        for (int q = 0; q < Count; q += 2) x[q] = V(_mm_loaddup_pd(reinterpret_cast<const double*>(b.at(l, q))));
#pragma GCC unroll 8
        for (int s = 0; s < abreast; ++s) {
          const V straight = from[s][l], crossed = swapped_copy(straight);
          for (int q = 0; q < Count; q += 2) sum[s][q] += straight * x[q], sum[s][q + 1] += crossed * x[q];
        }
      } else {
        for (int q = 0; q < Count; ++q) x[q] = spread_number(b, l, q);
#pragma GCC unroll 8
        for (int s = 0; s < abreast; ++s)
          for (int q = 0; q < Count; ++q) sum[s][q] += from[s][l] * x[q];
      }
    }
    if constexpr (by_pairs<T, Numbers>)
      for (auto& of_strip : sum)
        for (int q = 0; q < Count; q += 2) {
          const V products = of_strip[q], others = of_strip[q + 1];
          of_strip[q] = V{products[0], others[0], products[2], others[2]},
          of_strip[q + 1] = V{others[1], products[1], others[3], products[3]};
        }
    for (int s = 0; s < abreast && first + s < strips; ++s)
      for (int j = 0; j < Count / parts<T>; ++j)
        put_column<T, Add>(
            column_of<T>(sum[s][j * parts<T>], sum[s][(j + 1) * parts<T> - 1]), c + (first + s) * mr + j * ldc);
  }
}

// All whole strips of A times a tile's columns.
template<class T, bool Add, class Numbers>
void multiply_columns(
    int64_t m, int64_t depth, const T* a, int64_t a_stride, const Numbers& b, int columns, T* c, int64_t ldc) {
  using V = raw<T>;
  constexpr int mr = precision<T>.mr;
  if (columns * parts<T> == 2) return multiply_narrow<T, Add, 2>(m, depth, a, a_stride, b, c, ldc);
  if constexpr (by_pairs<T, Numbers>) return multiply_narrow<T, Add, 4>(m, depth, a, a_stride, b, c, ldc);
  if constexpr (!is_complex<T>)
    if (columns == 1) return multiply_narrow<T, Add, 1>(m, depth, a, a_stride, b, c, ldc);
  // A shallow product waits for C: it comes from memory where columns are long.
  const int64_t ahead = depth > 64 ? 2 * mr : m * int64_t(sizeof(T)) > 4096 ? 512 / sizeof(T) : 0;
  const auto tile = [&](int columns, int strips, int64_t depth) QOR_INLINE {
    if (ahead > 0)
#pragma GCC unroll 4
      for (int j = 0; j < columns; ++j) __builtin_prefetch(c + ahead + j * ldc, 1);
    const V *first = reinterpret_cast<const V*>(a), *next = reinterpret_cast<const V*>(a + (strips - 1) * a_stride);
    tile_sums<V> sums;
    int64_t l = 0;
    for (; l + 8 <= depth; l += 8) fetch(b, l), tile_steps<8>(l, first, next, b, sums);
    if (l + 4 <= depth) tile_steps<4>(l, first, next, b, sums), l += 4;
    for (; l < depth; ++l) tile_steps<1>(l, first, next, b, sums);
    const V sum[2][4] = {{sums.s0, sums.s1, sums.s2, sums.s3}, {sums.t0, sums.t1, sums.t2, sums.t3}};
#pragma GCC unroll 4
    for (int j = 0; j < columns; ++j)
#pragma GCC unroll 2
      for (int s = 0; s < strips; ++s)
        put_column<T, Add>(column_of<T>(sum[s][j * parts<T>], sum[s][(j + 1) * parts<T> - 1]), c + s * mr + j * ldc);
    a += strips * a_stride, c += strips * mr;
  };
  int64_t strips = m / mr;
  if (constexpr int full = 4 / parts<T>; columns == full)
    for (; strips >= 2;
        strips -= 2)  // written out: no sum passes through memory, and nothing is left to decide for four
      depth == blas::depth_step ? tile(full, 2, blas::depth_step) : tile(full, 2, depth);
  for (; strips > 0; strips -= 2) tile(columns, std::min<int>(strips, 2), depth);  // a single one is taken twice
}

}  // namespace detail

}  // namespace qor::blas
