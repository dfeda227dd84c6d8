// Which back ends a commit offers a descriptor to, in which order. The walk stands in dft/commit.cpp.
#include "lists.h"

#include "dft/dim_list.h"

namespace qor::dft {

// Defines the records of the default engine and, for each of two precisions, four null-terminated
// lists: complex and real data, with one axis and with several. An engine record holds a function
// that hands the descriptor to the engine's own commit, and a null second field. The lists hold
// pointers, so one record, such as that of split_batches, can stand in several of them. In the
// lists for one axis, chirp comes after the default engine.
#define DEFAULT_ENGINE(p, kind, rank)                                                                           \
  dft_backend dft_default_backend_##p##_##kind##_##rank{                                                        \
      [](dft_backend*, dft_descriptor* desc) { return qor_dft_commit_node_##p##_##kind##_##rank##_omp(desc); }, \
      nullptr};
QOR_FOR_DFT_ENGINES(DEFAULT_ENGINE)

namespace {

// The address is a constant, so no code has to run at start-up to fill the lists.
template<class B> constexpr dft_backend* record_of = &backend<B>::record;

}  // namespace

// clang-format off
// Letter of the precision, complex and real type. Three axes go before two, but for real data in single precision.
#define DFT_LISTS(p, T, R, FIRST, SECOND)                                                                              \
  dft_backend* const backends_##p##c1d[] = {                                                                           \
      record_of<split_batches>, record_of<split_vectors<R>>, record_of<vectors<T>>, &dft_default_backend_##p##_c2c_1d, \
      record_of<chirp<T>>, nullptr};                                                                                   \
  dft_backend* const backends_##p##cmd[] = {                                                                           \
      record_of<small_cube<T>>, record_of<small_plane<T>>, record_of<complex_box<T, 3>>, record_of<complex_box<T, 4>>, \
      record_of<split_axes>, record_of<split_batches>, record_of<split_vectors<R>>, &dft_default_backend_##p##_c2c_md, \
      nullptr};                                                                                                        \
  dft_backend* const backends_##p##r1d[] = {                                                                           \
      record_of<vectors<R>>, record_of<half_length<R>>, &dft_default_backend_##p##_r2c_1d, record_of<chirp<R>>,        \
      nullptr};                                                                                                        \
  dft_backend* const backends_##p##rmd[] = {                                                                           \
      record_of<FIRST<R>>, record_of<SECOND<R>>, record_of<real_box<R, 3>>, record_of<real_plane<R>>,                  \
      &dft_default_backend_##p##_r2c_md, nullptr};
// The two small grids each demand their own number of axes, so swapping them changes only which
// test runs first. Their place before the boxes does matter: a real 32 by 32 plane with unit
// scales can pass the tests of both small_plane and real_plane.
DFT_LISTS(d, cdouble, double, small_cube, small_plane)
DFT_LISTS(s, cfloat, float, small_plane, small_cube)
// clang-format on

}  // namespace qor::dft
