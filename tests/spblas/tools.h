// The sparse tools by their exported names: tools<T, Int>::zeros is szeros, dzeros, ... of that index width.
#pragma once
#include "qor_spblas_tools.h"
#include "support/values.h"

namespace qor::test {

// Maps a pair of element type and index type to constant pointers to the exported functions, so
// that one typed test covers both index widths. The primary template has no body, so a pair
// without a specialisation doesn't compile. The list macro of the library's header supplies the
// members, the type list names the pairs to test, and the last macro opens a test body by
// unpacking its type parameter and declaring the inputs.
template<class Value, class Index> struct tools;
// The parameter list is dropped: auto takes the exact signature from the address.
#define MEMBER(exported, tool, parameters) static constexpr auto tool = &exported;
// 64-bit indexes go with the plain prefix, 32-bit ones with the lp64 prefix.
#define TOOLS(t, T)                                               \
  template<> struct tools<T, int64_t> {                           \
    using value = T;                                              \
    using index = int64_t;                                        \
    QOR_SPBLAS_TOOLS(MEMBER, qor_spblas_ry4_, t, T, int64_t)      \
  };                                                              \
  template<> struct tools<T, int32_t> {                           \
    using value = T;                                              \
    using index = int32_t;                                        \
    QOR_SPBLAS_TOOLS(MEMBER, qor_spblas_lp64_ry4_, t, T, int32_t) \
  };
QOR_FOR_ALL(TOOLS)
#undef MEMBER
#undef TOOLS

using all_tools =
    ::testing::Types<tools<float, int64_t>, tools<double, int64_t>, tools<cfloat, int64_t>, tools<cdouble, int64_t>,
        tools<float, int32_t>, tools<double, int32_t>, tools<cfloat, int32_t>, tools<cdouble, int32_t>>;

// What every typed test over them begins with.
#define TOOLS_UNDER_TEST                              \
  using Tools = TypeParam;                            \
  using T = typename Tools::value;                    \
  using Int [[maybe_unused]] = typename Tools::index; \
  [[maybe_unused]] inputs in

}  // namespace qor::test
