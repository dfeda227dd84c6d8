// What the name of a sparse kernel says:
//   <type><format><base><operation><kind><triangle><diagonal><layout>__<call>
// parse<Int>("dcsr0nslnc__mvout_par") reads it once, into a `kernel` K: double values, columns counted from 0, A
// itself, which is symmetric and stored as its lower triangle with the diagonal, row-major. Exports, algorithms and
// tests ask K, in words; nobody reads a name again. include/qor_spblas_csr.h lists all letters.
//
// Kernels come in lists X(type, name), in include/qor_spblas_FORMAT.h. DEFINE_KERNEL exports what such a line names,
// for both widths of integers: export_csr_vector.cpp is the shortest example.
#pragma once
#include <string_view>
#include <tuple>
#include <utility>

#include "numeric/complex.h"

namespace qor::spblas {

enum class kind { general, symmetric, hermitian, skew, triangular, diagonal };
enum class half { none, lower, upper, either };      // either: told at run time

struct kernel {
  char type;                                  // of the values: s d c z
  bool wide;                                  // 64-bit integers
  int base;                                   // of stored column numbers
  spblas::kind kind;
  half triangle = half::none;  // which counts: of A, or of op(A) if A is skew
  bool unit = false;                          // ones on the diagonal, whatever is stored there
  bool transposed = false, conjugated = false;  // op(A)
  bool row_major = false;                     // dense operands

  constexpr bool is_complex() const { return type == 'c' || type == 'z'; }
  constexpr bool plain() const { return !transposed && !conjugated; }
  // One triangle stands for both: an entry counts in its own row, and mirrored in the row that its column names.
  constexpr bool mirrors() const { return kind == kind::symmetric || kind == kind::hermitian || kind == kind::skew; }
  constexpr bool conjugates_mirrored() const { return conjugated != (kind == kind::hermitian); }
  constexpr bool counts_diagonal() const { return !unit && kind != kind::skew; }
  bool operator==(const kernel&) const = default;
};

template<class Int> constexpr kernel parse(std::string_view name) {
  const auto place = [&](std::string_view letters, int at) { return int(letters.find(name[at])); };
  kernel k{name[0], sizeof(Int) == 8, name[4] - '0'};
  if (name.find("__") == name.npos) {  // kernels of blocks have names like cspblas_dbsrmmsym
    constexpr std::pair<std::string_view, kind> words[] = {{"gen", kind::general}, {"sym", kind::symmetric},
        {"her", kind::hermitian}, {"skew", kind::skew}, {"tr", kind::triangular}, {"gauss", kind::triangular},
        {"diag", kind::diagonal}};
    if (name.starts_with("cspblas_")) k.type = name[8];
    k.base = name.find("cspblas") == name.npos;
    for (const auto& [word, kind] : words)
      if (name.ends_with(word)) k.kind = kind;
    return k;
  }
  k.kind = kind(place("gshatd", 6));
  k.triangle = half(place("_lu", 7));
  k.unit = name[8] == 'u';
  k.row_major = name[9] == 'c';
  // The transpose of a mirrored matrix is the matrix itself, its conjugate or, if it is skew, its negative.
  const bool t = name[5] == 't', c = name[5] == 'c', hermitian = k.kind == kind::hermitian;
  k.transposed = k.mirrors() ? t && k.kind == kind::skew : t || c;
  k.conjugated = k.is_complex() && (hermitian ? t : c || name[5] == 's');
  return k;
}

// Large kernels that differ only in the triangle that counts share one body, which is told at run time.
constexpr kernel for_either_triangle(kernel k) {
  if (k.triangle != half::none) k.triangle = half::either;
  return k;
}

// So do those that differ in index base and layout, where operands are shifted and told apart by other means.
constexpr kernel for_any_base(kernel k) {
  k.base = 0, k.row_major = true;
  return k;
}

constexpr std::string_view type_letters = "sdcz";
using types = std::tuple<float, double, cfloat, cdouble>;
template<char Letter> struct type_of_letter : std::tuple_element<type_letters.find(Letter), types> {};
template<kernel K> using value_of = typename type_of_letter<K.type>::type;
template<class T> inline constexpr char letter_of = type_letters[2 * is_complex<T> + (sizeof(real_of<T>) == 8)];

// What a kernel has no use for may come with any address: it isn't read.
template<class T> inline T read_if(bool used, const T* at) { return used ? *at : T{}; }

}  // namespace qor::spblas

// What QOR_SPBLAS_DECLARE declares. The body serves both widths of integers; it knows the parameters, and their type as
// Int.
#define SPARSE_DEFINE(PARAMETERS, T, name, ...)             \
  void qor_spblas_ry4_##name(PARAMETERS(T, int64_t)) {      \
    using Int [[maybe_unused]] = int64_t;                   \
    __VA_ARGS__;                                            \
  }                                                         \
  void qor_spblas_lp64_ry4_##name(PARAMETERS(T, int32_t)) { \
    using Int [[maybe_unused]] = int32_t;                   \
    __VA_ARGS__;                                            \
  }
// The same for a kernel whose name is parsed: the body also knows K.
#define DEFINE_KERNEL(PARAMETERS, T, name, ...) \
  SPARSE_DEFINE(PARAMETERS, T, name, constexpr kernel K = parse<Int>(#name); __VA_ARGS__)
