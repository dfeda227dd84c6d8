// What all back ends share: the protocol by which a commit offers them a descriptor.
#pragma once
#include <new>
#include <type_traits>

#include "fft/direction.h"
#include "dft/memory.h"
#include "dft/one_array.h"

namespace qor::dft {

using namespace fft;

// ---- what descriptors are asked

inline bool is_free(const dft_descriptor* desc) { return !(desc->layout_flags & inside_four_step); }
inline bool in_place(const dft_descriptor* desc) { return desc->placement == dft_in_place; }
inline bool has_unit_strides(const dft_descriptor* desc) {
  return desc->internal_dims.items[0].input_stride == 1 && desc->internal_dims.items[0].output_stride == 1;
}
inline bool holds_complex(const dft_descriptor* desc, int32_t storage) {
  return desc->forward_domain == dft_complex && desc->complex_storage == storage;
}

// ---- the protocol

// A back end B is what it keeps on a descriptor; an empty B keeps nothing.
//   static bool accepts(const dft_descriptor*);      changes nothing
//   int32_t build(dft_descriptor*);                  a status; the destructor drops what was half built
//   template<direction Way> int32_t run(dft_descriptor*, void* a0, void* a1, void* a2, void* a3, void* work) const;
//   static constexpr bool stays = true;              if a repeated commit builds on what is there
// The file that defines B instantiates backend<B>; lists.h declares it to others.
template<class B> struct backend {
  static int32_t try_create(dft_backend*, dft_descriptor* desc);
  static int32_t release(dft_backend*, dft_descriptor* desc);
  static dft_backend record;  // its address is the back end's identity

private:
  template<direction Way>
  static int32_t compute(dft_descriptor* desc, void* a0, void* a1, void* a2, void* a3, void* work) {
    if constexpr (std::is_empty_v<B>) return B{}.template run<Way>(desc, a0, a1, a2, a3, work);
    else return static_cast<const B*>(desc->backend_data)->template run<Way>(desc, a0, a1, a2, a3, work);
  }
  static void drop(dft_descriptor* desc) {
    if constexpr (!std::is_empty_v<B>) {
      if (!desc->backend_data) return;
      static_cast<B*>(desc->backend_data)->~B();
      dft_memory.free(desc->backend_data);
    }
    desc->backend_data = nullptr;
  }
  static int32_t build(dft_descriptor* desc) {
    if constexpr (std::is_empty_v<B>) return B{}.build(desc);
    else {
      if (!desc->backend_data) {
        void* const memory = dft_memory.malloc(sizeof(B), 64, nullptr);
        if (!memory) return dft_no_memory;
        desc->backend_data = new (memory) B{};
      }
      return static_cast<B*>(desc->backend_data)->build(desc);
    }
  }
};

template<class B> dft_backend backend<B>::record{try_create, release};

// Nothing is offered while sizes are counted: the engine alone computes in memory that the caller provides. Rows of
// rows of transforms are for those who serve split storage.
template<class B> int32_t backend<B>::try_create(dft_backend*, dft_descriptor* desc) {
  const bool rows_of_rows = desc->internal_batch.count > 1 && !holds_complex(desc, dft_split);
  if (counts_sizes(desc->create_config) || rows_of_rows || !B::accepts(desc)) return dft_not_applicable;
  constexpr bool stays = requires { requires B::stays; };
  if (!stays || desc->backend != &record) desc->decommit(desc);
  desc->backend = &record;
  if (const int32_t status = build(desc)) {
    desc->compute_forward = desc->compute_backward = nullptr, desc->commit_state = dft_uncommitted;
    drop(desc);
    return status;
  }
  desc->compute_forward = compute<forward>, desc->compute_backward = compute<backward>;
  desc->data_arg_count = (desc->placement == dft_in_place ? 1 : 2) *
                         (desc->forward_domain == dft_complex && desc->complex_storage == dft_split ? 2 : 1);
  desc->commit_state = dft_committed;
  return dft_ok;
}

template<class B> int32_t backend<B>::release(dft_backend*, dft_descriptor* desc) {
  if (desc->backend != &record) return dft_internal;
  desc->compute_forward = desc->compute_backward = nullptr, desc->commit_state = dft_uncommitted;
  drop(desc);
  return dft_ok;
}

}  // namespace qor::dft
