// All back ends by name. Each is defined, and its record instantiated, in the file that is named here.
#pragma once
#include "backend.h"
#include "qor_dft.h"

namespace qor::dft {

// lists.cpp: the default engine, one record a kind.
#define DFT_DEFAULT_ENGINE(p, kind, rank) extern dft_backend dft_default_backend_##p##_##kind##_##rank;
QOR_FOR_DFT_ENGINES(DFT_DEFAULT_ENGINE)
#undef DFT_DEFAULT_ENGINE

// small_grids.cpp; E is an element of the side that is transformed.
template<class E, int Rank> struct small_grid;
template<class E> using small_plane = small_grid<E, 2>;
template<class E> using small_cube = small_grid<E, 3>;

// vectors.cpp; E as above.
template<class E> struct vectors;

// complex_boxes.cpp
template<class T, int Rank> struct complex_box;

// real_boxes.cpp
template<class R, int Rank> struct real_box;
template<class R> using real_plane = real_box<R, 2>;

// split.cpp; the first two serve both precisions.
struct split_batches;
struct split_axes;
template<class R> struct split_vectors;
extern template struct backend<split_batches>;
extern template struct backend<split_axes>;
extern template struct backend<split_vectors<double>>;
extern template struct backend<split_vectors<float>>;

// half_length.cpp; chirp.cpp, where E tells the list that the record stands in.
template<class R> struct half_length;
template<class E> struct chirp;

#define DFT_BACKENDS(p, E)                        \
  extern template struct backend<vectors<E>>;     \
  extern template struct backend<chirp<E>>;       \
  extern template struct backend<small_plane<E>>; \
  extern template struct backend<small_cube<E>>;
QOR_FOR_ALL(DFT_BACKENDS)
#undef DFT_BACKENDS
#define DFT_BACKENDS(p, T)                           \
  extern template struct backend<complex_box<T, 3>>; \
  extern template struct backend<complex_box<T, 4>>;
QOR_FOR_COMPLEX(DFT_BACKENDS)
#undef DFT_BACKENDS
#define DFT_BACKENDS(p, R)                        \
  extern template struct backend<half_length<R>>; \
  extern template struct backend<real_box<R, 2>>; \
  extern template struct backend<real_box<R, 3>>;
QOR_FOR_REAL(DFT_BACKENDS)
#undef DFT_BACKENDS

}  // namespace qor::dft
