// The name of a sparse kernel is its parameter list:
//   <type><format><base><operation><kind><fill><diagonal><layout>__<call>
// dcsr0nslnc__mvout_par: double, CSR, columns counted from 0, A itself, symmetric, of which the lower triangle is
// stored with its diagonal, row-major, one thread's piece of a product with a vector.
//
// A family of kernels is a list X(type, name) in include/qor_spblas_FORMAT.h. Its export_FORMAT.cpp defines both
// widths of integers from that list, with parse<Int>("name") as the argument of the template that does the work;
// tests go through the same list. export_csr_vector.cpp is the shortest example.
#pragma once
#include <string_view>

#include "numeric/complex.h"

namespace qor::sparse {

struct kernel {
  char type;                    // s d c z
  int base;                     // of stored column numbers
  char operation;               // n A, t transposed, c conjugated and transposed, s conjugated
  char kind;                    // g general, s symmetric, h Hermitian, a skew, t triangular, d diagonal
  char fill;                    // l u _: the triangle that counts
  char diagonal;                // n stored, u unit, _
  char layout;                  // c row-major, f column-major
  bool wide;                    // 64-bit integers

  constexpr bool is_complex() const { return type == 'c' || type == 'z'; }
  constexpr bool transposes() const { return operation == 't' || operation == 'c'; }
  constexpr bool conjugates() const { return is_complex() && (operation == 'c' || operation == 's'); }
  constexpr bool mirrors() const { return kind == 's' || kind == 'h' || kind == 'a'; }  // one triangle stands for both
  constexpr bool spreads() const { return transposes() && !mirrors(); }  // a row of A adds to the rows that it names
  constexpr bool unit() const { return diagonal == 'u'; }
  constexpr bool row_major() const { return layout == 'c'; }
};

template<class Int> consteval kernel parse(std::string_view name) {  // any format: three letters after the type
  return {name[0], name[4] - '0', name[5], name[6], name[7], name[8], name[9], sizeof(Int) == 8};
}

// Outside the family, names with cspblas in them count from 0.
consteval int base_of(std::string_view name) { return name.find("cspblas") == name.npos; }

// Large kernels that differ only in the triangle that counts share one body, which is told at run time.
constexpr char either_triangle = '*';
constexpr kernel for_either_triangle(kernel k) {
  if (k.fill != '_') k.fill = either_triangle;
  return k;
}

// So do those that differ in index base and layout, where operands are shifted and told apart by other means.
constexpr kernel for_any_base(kernel k) {
  k.base = 0, k.layout = 'c';
  return k;
}

template<char Type> struct type_of_letter;
template<> struct type_of_letter<'s'> {
  using type = float;
};
template<> struct type_of_letter<'d'> {
  using type = double;
};
template<> struct type_of_letter<'c'> {
  using type = cfloat;
};
template<> struct type_of_letter<'z'> {
  using type = cdouble;
};
template<kernel K> using value_of = typename type_of_letter<K.type>::type;

// A count that a kernel has no use for may come with any address: it isn't read.
template<class Int> inline int64_t read_if(bool used, const Int* count) { return used ? int64_t(*count) : 0; }

}  // namespace qor::sparse

// DEFINE(type, symbol, "name", integer type, ...) for both widths of integers.
#define DEFINE_BOTH_WIDTHS(DEFINE, T, name, ...)                              \
  DEFINE(T, qor_spblas_ry4_##name, #name, int64_t __VA_OPT__(, ) __VA_ARGS__) \
  DEFINE(T, qor_spblas_lp64_ry4_##name, #name, int32_t __VA_OPT__(, ) __VA_ARGS__)
