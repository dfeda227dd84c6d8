// Specifications: one block of memory that holds a transform's choices and tables.
#include "pum_dft.h"

#include <cmath>
#include <cstring>
#include <new>

#include "any_length.h"
#include "fft/packed_spectrum.h"
#include "fft/small/real_grid.h"
#include "numeric/work_array.h"
#include "odd_length.h"
#include "real_step.h"

namespace qor::primitives {

using namespace fft;

// The part that does not depend on the precision. check reads kind through it before a pointer is
// cast to spec<T>, and the buffer size is read from it too.
struct pum_dft_spec {
  int32_t kind, length;
  int32_t scaling, hint, work_bytes;
};

namespace {

enum layout { complex_layout, split_layout, real_layout };

// Single precision gives 13 to 15 and double 16 to 18, so the six kinds differ, and none is the 0
// that free_spec writes.
template<class T> constexpr int32_t kind_of(layout l) { return (std::is_same_v<T, cdouble> ? 16 : 13) + l; }

// Added to the exponents of the length limits: 1 for cfloat, 0 for cdouble.
template<class T> inline constexpr int single_bit = std::is_same_v<T, cfloat>;  // single precision goes twice as far

// Stands at the start of its block with its tables behind it. It is completed as a local value and
// then copied there.
template<class T> struct spec : pum_dft_spec {
  real_grid<T> grid;  // of real data; or null
  any_length<T> transform;
  bool halved;  // real data, and the transform is of half their length
  bool in_rows;  // real data of odd length, and it is of the rows that `odd` makes of them
  int64_t own_copy;  // elements that each call takes for a copy of the data, where the work buffer has no room; or 0
  const register_of<T>* turns;
  odd_length<T> odd;
  // Set for each scaling, even pum_unscaled; scales decides whether a direction uses it.
  real_of<T> scale;
};

// Rounds up to a multiple of 64: 1 and 64 give 64, 65 gives 128. with_buffer uses it on addresses
// too.
constexpr int64_t whole_lines(int64_t bytes) { return (bytes + 63) & -64; }

// Whether one codelet is the whole transform. For 32 reals a grid is twice as quick.
constexpr bool whole_codelet(layout l, int64_t n) { return has_codelet(n) && !(l == real_layout && n == 32); }

// Bytes of the specification with its tables, and of the work buffer with its room for alignment.
struct sizes {
  int64_t block, work;
};

// Everything about a specification but its tables.
template<class T> int32_t prepare(spec<T>& s, layout l, int32_t n, int32_t scaling, int32_t hint, sizes& size) {
  if (n < 1) return pum_bad_size;
  if (scaling != pum_forward_by_n && scaling != pum_inverse_by_n && scaling != pum_both_by_root &&
      scaling != pum_unscaled)
    return pum_bad_flag;
  // Powers of two may reach 2^27 in double precision, with one more bit for single precision and
  // another for real data, so 2^29 for real floats. Other lengths must stay below 2^26 or 2^27,
  // whatever the layout. The two limits report different statuses.
  if ((n & (n - 1)) == 0) {
    if (n > int64_t(1) << (27 + single_bit<T> + (l == real_layout))) return pum_too_long;
  } else if (n >= int64_t(1) << (26 + single_bit<T>)) return pum_bad_size;
  // Short transforms are scaled inside, and callers rely on the rounding.
  const bool by_grid = l == real_layout && (!whole_codelet(l, n) || scaling == pum_unscaled);
  // A real length that a codelet could do gets a grid only when unscaled. If there is no grid, the
  // codelet remains, or for longer data one of the general ways below.
  s.grid = by_grid ? find_real_grid<T>(n) : real_grid<T>{};
  const bool whole = whole_codelet(l, n) || s.grid.inverse;
  s.kind = kind_of<T>(l), s.length = n, s.scaling = scaling, s.hint = hint;
  // The root is taken in double precision and then rounded. For n = 4 the factor is 0.5 with
  // pum_both_by_root and 0.25 otherwise.
  s.scale = scaling == pum_both_by_root ? real_of<T>(1 / std::sqrt(double(n))) : 1 / real_of<T>(n);
  s.halved = s.in_rows = false;
  // The transform's length, the bytes of what turns its results, and the array that split or real data pass through.
  int64_t length = n, turns = 0, copy = 0;
  // A codelet or grid does the whole work and transform.run is not called, so the shortest length
  // will do.
  if (whole) length = 1;
  else if (l == real_layout && n % 2 == 0)
    s.halved = true, length = n / 2, turns = turns_length<T>(n) * int64_t(sizeof *s.turns);
  else if (l == real_layout && s.odd.choose(n)) {
    // For n = 45 the radix is 15 and m is 3: 8 rows at a pitch of 5 take 40 elements. An odd
    // length that no radix divides, such as 17, falls through to a complex copy of n elements, as
    // does split data.
    s.in_rows = true, length = s.odd.transform_length(), copy = s.odd.rows_length();
    turns = s.odd.turns_length() * int64_t(sizeof(T));
  } else if (l != complex_layout) copy = n;
  // Allocation sizes are int32_t. Rounding adds up to 63 bytes and alignment of the work buffer 64
  // more, 127 together.
  constexpr int64_t room = INT32_MAX - 128;  // in a block of memory, with what rounding takes
  if (const int32_t status = s.transform.choose(length, room - whole_lines(sizeof s) - turns, room)) return status;
  // init finds the tables and turns by the same sums, in this order; both places must change
  // together.
  size.block = whole_lines(sizeof s) + whole_lines(s.transform.table_bytes()) + turns;
  int64_t work = s.transform.buffer_length();
  // Normally the copy follows the transform's buffer in the work area. Where both would exceed the
  // limit, the work area holds the buffer alone and each call takes the copy separately.
  s.own_copy = (work + copy) * int64_t(sizeof(T)) > room ? copy : 0;
  if (!s.own_copy) work += copy;
  // The extra 64 bytes let with_buffer move up to a cache line: 100 elements of 16 bytes make 1600
  // + 64. Zero stays zero, which tells with_buffer that no memory is needed.
  size.work = work ? whole_lines(work * int64_t(sizeof(T))) + 64 : 0;
  s.work_bytes = int32_t(size.work);
  return pum_ok;
}

// *out is written only on success. The work buffer allocated here serves to fill the tables and is
// gone before the return.
template<class T> int32_t init(pum_dft_spec** out, layout l, int32_t n, int32_t scaling, int32_t hint) {
  if (!out) return pum_null_pointer;
  spec<T> s;
  sizes size;
  if (const int32_t status = prepare(s, l, n, scaling, hint, size)) return status;
  char* const block = static_cast<char*>(qor_dft_pumMalloc(int32_t(size.block)));
  void* const buffer = block && size.work ? qor_dft_pumMalloc(int32_t(size.work)) : nullptr;
  // Whichever allocation failed, nothing remains allocated.
  if (!block || (size.work && !buffer)) {
    qor_dft_pumFree(block);
    return pum_no_memory;
  }
  char* const tables = block + whole_lines(sizeof s);
  // Tables come before the copy into the block, since filling them may set members of s. Pointers
  // such as s.turns stay valid in the copy because they point into the block and not into s.
  s.transform.fill_tables(tables, static_cast<T*>(buffer));
  qor_dft_pumFree(buffer);
  char* const turns = tables + whole_lines(s.transform.table_bytes());
  if (s.halved) {
    const auto at = reinterpret_cast<register_of<T>*>(turns);
    s.turns = at;
    fill_turns<T>(at, n);
  } else if (s.in_rows) s.odd.fill_turns(reinterpret_cast<T*>(turns));
  *out = new (block) spec<T>(s);
  return pum_ok;
}

template<class T>
int32_t get_size(layout l, int32_t n, int32_t scaling, int32_t hint, int32_t* block, int32_t* setup, int32_t* work) {
  // Runs the same prepare as init but allocates nothing, so both refuse the same arguments. On
  // failure the three results stay untouched. Setup needs as much work memory as a call.
  if (!block || !setup || !work) return pum_null_pointer;
  spec<T> s;
  sizes size;
  if (const int32_t status = prepare(s, l, n, scaling, hint, size)) return status;
  *block = int32_t(size.block), *setup = *work = int32_t(size.work);
  return pum_ok;
}

// Null is tested first, as the kind can only be read from a real specification.
int32_t check(const pum_dft_spec* s, int32_t kind) {
  return !s ? pum_null_pointer : s->kind != kind ? pum_other_kind : pum_ok;
}

// A specification of another precision or layout is refused and stays allocated. The tables share
// its block, so one release is enough.
int32_t free_spec(pum_dft_spec* s, int32_t kind) {
  if (const int32_t status = check(s, kind)) return status;
  s->kind = 0;
  qor_dft_pumFree(s);
  return pum_ok;
}

// n counts reals: n complex values need 2 n.
template<class R> void scale_by(R factor, R* x, int64_t n) {
  for (int64_t k = 0; k < n; ++k) x[k] *= factor;
}

// A call's work buffer: the caller's from its first cache line on, or one of its own. Short transforms need none.
template<class T, class Work> int32_t with_buffer(const spec<T>& s, void* given, const Work& run) {
  // Here neither the transform nor a copy needs room, so run gets a null pointer, and a buffer
  // that was given is ignored.
  if (!s.work_bytes) return run(nullptr), pum_ok;
  const bool allocates = !given;
  char* const own = allocates ? static_cast<char*>(qor_dft_pumMalloc(s.work_bytes)) : nullptr;
  if (allocates && !own) return pum_no_memory;
  // Rounding skips at most 63 bytes, which work_bytes includes. The caller's buffer must therefore
  // have the full size reported for it, even if it is already aligned.
  run(reinterpret_cast<T*>(whole_lines(reinterpret_cast<int64_t>(given ? given : own))));
  if (own) qor_dft_pumFree(own);
  return pum_ok;
}

// The same with room for a complex copy of the data: run(copy, work).
template<class T, class Work> int32_t with_copy(const spec<T>& s, void* given, const Work& run) {
  // run does not start unless both pieces of memory are there, so a failed allocation leaves the
  // output unwritten.
  const scratch_array<T> own = s.own_copy ? take_scratch<T>(s.own_copy) : nullptr;
  if (s.own_copy && !own) return pum_no_memory;
  return with_buffer(s, given, [&](T* work) { run(own ? own.get() : work + s.transform.buffer_length(), work); });
}

template<class T> bool scales(const spec<T>& s, direction way) {
  // pum_both_by_root scales both ways, the two by_n settings one way each, and pum_unscaled
  // neither.
  return s.scaling == pum_both_by_root || s.scaling == (way == forward ? pum_forward_by_n : pum_inverse_by_n);
}

template<class T> codelet<real_of<T>> codelet_for(const spec<T>& s, codelet_group layout, direction way) {
  const codelet_group scaled = way == forward ? codelet_forward_scaled : codelet_inverse_scaled;
  // Each plain group follows its scaled one, so the negated test adds 1. A split inverse without
  // scaling is 4 + 2 + 1 = 7, which is codelet_split + codelet_inverse.
  return codelet_of<real_of<T>>(s.length, layout + scaled + !scales(s, way));
}
// Interleaved complex or real data.
template<class T>
void run_codelet(const spec<T>& s, codelet_group layout, const real_of<T>* in, real_of<T>* out, direction way) {
  const auto c = codelet_for(s, layout, way);
  // The member of the union must agree with the group that codelet_for picked; both depend on the
  // same call of scales.
  scales(s, way) ? c.scaled(in, out, s.scale) : c.plain(in, out);
}

template<class T>
int32_t complex_transform(const T* in, T* out, const pum_dft_spec* given, void* buffer, direction way) {
  // The kind has to be checked before the cast below, which relies on it.
  if (const int32_t status = check(given, kind_of<T>(complex_layout))) return status;
  if (!in || !out) return pum_null_pointer;
  const auto& s = static_cast<const spec<T>&>(*given);
  // Codelets scale inside and use no buffer.
  if (has_codelet(s.length)) return run_codelet(s, codelet_complex, &in->re, &out->re, way), pum_ok;
  return with_buffer(s, buffer, [&](T* work) {
    s.transform.run(in, out, work, way);
    // The general transform is unscaled, so the factor follows in a pass over 2 n reals.
    if (scales(s, way)) scale_by(s.scale, &out->re, 2 * int64_t(s.length));
  });
}

template<class T, class R = real_of<T>>
int32_t split_transform(
    const R* re, const R* im, R* out_re, R* out_im, const pum_dft_spec* given, void* buffer, direction way) {
  if (const int32_t status = check(given, kind_of<T>(split_layout))) return status;
  if (!re || !im || !out_re || !out_im) return pum_null_pointer;
  const auto& s = static_cast<const spec<T>&>(*given);
  if (has_codelet(s.length)) {
    const auto c = codelet_for(s, codelet_split, way);
    scales(s, way) ? c.split_scaled(re, im, out_re, out_im, s.scale) : c.split(re, im, out_re, out_im);
    return pum_ok;
  }
  const int64_t n = s.length;
  // Both inputs are read completely into x before any output is written, so the outputs may be the
  // inputs, even exchanged.
  return with_copy(s, buffer, [&](T* x, T* work) {
    for (int64_t k = 0; k < n; ++k) x[k] = {re[k], im[k]};
    s.transform.run(x, x, work, way);
    const R factor = scales(s, way) ? s.scale : 1;
    for (int64_t k = 0; k < n; ++k) out_re[k] = x[k].re * factor, out_im[k] = x[k].im * factor;
  });
}

// Apart from the entries below, which reach grids with as little ado as possible.
template<class T, class R>
__attribute__((noinline)) int32_t real_forward_without_grid(
    const spec<T>& s, const R* in, R* out, void* buffer, int32_t format) {
  const packed_spectrum X(out, s.length, format);
  const int64_t n = s.length;
  // Codelets write PERM order, which is then rearranged within out to the format asked for.
  if (whole_codelet(real_layout, n)) {
    run_codelet(s, codelet_real, in, out, forward);
    return copy_spectrum(packed_spectrum(out, n, dft_perm), X), pum_ok;
  }
  return with_copy(s, buffer, [&](T* x, T* work) {
    // Neighbouring reals serve as the two parts of n/2 complex values. Bin 0 is copied to z first
    // because the step may write over it. It yields both real bins: 1, 2, 3, 4 become 1+2i and
    // 3+4i with the sum 4+6i, hence 10 for bin 0 and -2 for bin n/2.
    if (s.halved) {
      T* const half = reinterpret_cast<T*>(out);
      s.transform.run(reinterpret_cast<const T*>(in), half, work, forward);
      const T z = half[0];
      step_between_halves<forward>(half, X.bins(), n / 2, s.turns);
      X.set_ends({z.re + z.im, z.re - z.im});
    } else if (s.in_rows) X.set_ends({s.odd.forwards(in, X.bins(), s.transform, x, work), 0});
    else {
      // Odd lengths without a usable radix come here. For n = 17 bins 1 to 8 are kept; the others
      // are their conjugates.
      for (int64_t k = 0; k < n; ++k) x[k] = {in[k], 0};
      s.transform.run(x, x, work, forward);
      std::copy(x + 1, x + n / 2 + 1, X.bins() + 1);
      X.set_ends(x[0]);
    }
    // The ways above leave the spectrum unscaled, so the factor comes last, over as many reals as
    // the format holds.
    if (scales(s, forward)) scale_by(s.scale, out, X.length());
  });
}

template<class T, class R>
__attribute__((noinline)) int32_t real_inverse_without_grid(
    const spec<T>& s, const R* in, R* out, void* buffer, int32_t format) {
  const packed_spectrum X(in, s.length, format);
  const int64_t n = s.length;
  if (whole_codelet(real_layout, n)) {
    // Codelets read PERM order. A format with zeros is first repacked into out, and the codelet
    // then works in place there; in itself is not rearranged.
    if (X.zeros) copy_spectrum(X, packed_spectrum(out, n, dft_perm));
    return run_codelet(s, codelet_real, X.zeros ? out : in, out, backward), pum_ok;
  }
  return with_copy(s, buffer, [&](T* x, T* work) {
    // The ends are copied before anything is written, as out may be the same memory as in.
    const T ends = X.ends(), *const bins = X.bins();
    // Unlike the forward way, the factor goes into the steps themselves, which saves a pass over
    // the results.
    const R scale = scales(s, backward) ? s.scale : 1;
    if (s.halved) {
      T* const half = reinterpret_cast<T*>(out);
      step_between_halves<backward>(bins, half, n / 2, s.turns, scale);
      // Undoes the ends of the forward way, at twice the size: 10 and -2 give 8+12i, which is 2
      // (4+6i). The transform of n/2 values contributes the other n/2 of the unscaled factor n.
      half[0] = scale * T{ends.re + ends.im, ends.re - ends.im};
      // Running forward gives the backward result only if values k and n/2 - k have changed
      // places, which leaves value 0 where it is.
      s.transform.run(half, half, work, forward);
    } else if (s.in_rows) s.odd.backwards(ends.re, bins, out, s.transform, x, work, scale);
    else {
      x[0] = ends;
      // Restores the missing half by symmetry: for n = 17, bins 1 to 8 also fill places 16 down to
      // 9 as conjugates. The result is then real, and its imaginary parts are dropped.
      for (int64_t k = 1; 2 * k < n; ++k) x[k] = bins[k], x[n - k] = conj(bins[k]);
      s.transform.run(x, x, work, backward);
      for (int64_t k = 0; k < n; ++k) out[k] = scale * x[k].re;
    }
  });
}

template<class T, class R = real_of<T>>
int32_t real_forward(const R* in, R* out, const pum_dft_spec* given, void* buffer, int32_t format) {
  if (const int32_t status = check(given, kind_of<T>(real_layout))) return status;
  if (!in || !out) return pum_null_pointer;
  const auto& s = static_cast<const spec<T>&>(*given);
  // A grid needs neither buffer nor copy, so this path cannot run out of memory.
  if (!s.grid.forward) return real_forward_without_grid(s, in, out, buffer, format);
  const packed_spectrum X(out, s.length, format);
  // The grid writes the inner bins and returns the two ends, which set_ends places as the format
  // wants them.
  X.set_ends(s.grid.forward(in, X.bins()));
  if (scales(s, forward)) scale_by(s.scale, out, X.length());
  return pum_ok;
}

template<class T, class R = real_of<T>>
int32_t real_inverse(const R* in, R* out, const pum_dft_spec* given, void* buffer, int32_t format) {
  if (const int32_t status = check(given, kind_of<T>(real_layout))) return status;
  if (!in || !out) return pum_null_pointer;
  const auto& s = static_cast<const spec<T>&>(*given);
  if (!s.grid.inverse) return real_inverse_without_grid(s, in, out, buffer, format);
  const packed_spectrum X(in, s.length, format);
  s.grid.inverse(X.ends(), X.bins(), out);
  // The grid takes no factor, so scaling follows over the n reals.
  if (scales(s, backward)) scale_by(s.scale, out, s.length);
  return pum_ok;
}

}  // namespace

// Real kinds are named by the complex type as well, so d means cdouble with real_layout, and
// kind_of tells it from z by the layout. The buffer size is written only if the specification is
// of the right kind.
#define KIND(k, T, l)                                                                            \
  int32_t pum_dft_##k##_init(pum_dft_spec** out, int32_t n, int32_t scaling, int32_t hint) {     \
    return init<T>(out, l, n, scaling, hint);                                                    \
  }                                                                                              \
  int32_t pum_dft_##k##_get_size(                                                                \
      int32_t n, int32_t scaling, int32_t hint, int32_t* block, int32_t* setup, int32_t* work) { \
    return get_size<T>(l, n, scaling, hint, block, setup, work);                                 \
  }                                                                                              \
  int32_t pum_dft_##k##_get_buffer_size(const pum_dft_spec* s, int32_t* bytes) {                 \
    if (!bytes) return pum_null_pointer;                                                         \
    const int32_t status = check(s, kind_of<T>(l));                                              \
    if (!status) *bytes = s->work_bytes;                                                         \
    return status;                                                                               \
  }                                                                                              \
  int32_t pum_dft_##k##_free(pum_dft_spec* s) { return free_spec(s, kind_of<T>(l)); }
// clang-format off
KIND(z, cdouble, complex_layout) KIND(z_split, cdouble, split_layout) KIND(d, cdouble, real_layout)
KIND(c, cfloat, complex_layout) KIND(c_split, cfloat, split_layout) KIND(s, cfloat, real_layout)

#define COMPLEX(k, T, R)                                                                                                                            \
  int32_t pum_dft_##k##_fwd(const T* in, T* out, const pum_dft_spec* s, void* b) { return complex_transform(in, out, s, b, forward); }                 \
  int32_t pum_dft_##k##_inv(const T* in, T* out, const pum_dft_spec* s, void* b) { return complex_transform(in, out, s, b, backward); }                \
  int32_t pum_dft_##k##_split_fwd(const R* re, const R* im, R* x, R* y, const pum_dft_spec* s, void* b) { return split_transform<T>(re, im, x, y, s, b, forward); } \
  int32_t pum_dft_##k##_split_inv(const R* re, const R* im, R* x, R* y, const pum_dft_spec* s, void* b) { return split_transform<T>(re, im, x, y, s, b, backward); }
COMPLEX(z, cdouble, double) COMPLEX(c, cfloat, float)

#define REAL(k, T, R)                                                                                                                               \
  int32_t pum_dft_##k##_fwd_perm(const R* in, R* out, const pum_dft_spec* s, void* b) { return real_forward<T>(in, out, s, b, dft_perm); }              \
  int32_t pum_dft_##k##_fwd_pack(const R* in, R* out, const pum_dft_spec* s, void* b) { return real_forward<T>(in, out, s, b, dft_pack); }              \
  int32_t pum_dft_##k##_fwd_ccs(const R* in, R* out, const pum_dft_spec* s, void* b) { return real_forward<T>(in, out, s, b, dft_ccs); }                \
  int32_t pum_dft_##k##_inv_perm(const R* in, R* out, const pum_dft_spec* s, void* b) { return real_inverse<T>(in, out, s, b, dft_perm); }              \
  int32_t pum_dft_##k##_inv_ccs(const R* in, R* out, const pum_dft_spec* s, void* b) { return real_inverse<T>(in, out, s, b, dft_ccs); }
REAL(d, cdouble, double) REAL(s, cfloat, float)

}  // namespace qor::primitives
