// Memory for packed operands: one block with all areas, or areas laid into memory that the core keeps.
#include <algorithm>

#include "framework.h"
#include "qor_core.h"

namespace qor::blas {
namespace igemm {
namespace {

// Works out block sizes for packed operands and supplies the routines that size, allocate, place
// and release their memory. `initialize_buffers` fills the record and its function pointers first;
// sizes then follow from kind, kb, mb and nb, so a caller that changes these must do so before
// allocating. Kind 1 is A alone, 2 is B alone, 3 is both, and 4 and 5 are copies of B or of A. A
// failed allocation still returns 0 and shows only as a null raw, which callers have to test.
constexpr int64_t page = 4096, huge_page = 2 << 20, block_alignment = 128;
constexpr int64_t a_offset = 1664, b_offset = 768;  // so that the operands don't compete for the same cache lines

// The step must be a power of two, as its negative serves as the mask: with 4096, address 4097
// goes to 8192 and 8192 stays.
template<class To = void> To* aligned(const void* from, int64_t step) {
  return reinterpret_cast<To*>((reinterpret_cast<uintptr_t>(from) + step - 1) & -uintptr_t(step));
}
template<class To = void> To* beyond(const void* from, int64_t bytes) {
  return reinterpret_cast<To*>(reinterpret_cast<uintptr_t>(from) + bytes);
}

int64_t bytes_of_a(const igemm_buffers& w) { return w.kb * w.mb * w.a.elem_size; }
int64_t bytes_of_b(const igemm_buffers& w) { return w.kb * w.nb * w.b.elem_size; }

// Each with the sums of its lines, and what it takes to place them on pages.
int64_t room_for_a(const igemm_buffers& w, int64_t pages) { return bytes_of_a(w) + 4 * w.mb + a_offset + pages * page; }
int64_t room_for_b(const igemm_buffers& w, int64_t pages) { return bytes_of_b(w) + 4 * w.nb + b_offset + pages * page; }

// An area and the sums of its lines behind it.
void place(igemm_matrix& area, void* data, int64_t bytes) {
  // The sums begin on the first page boundary at or after the end of the data, so `bytes` has to
  // cover the whole area.
  area.data = data, area.sums = aligned<int32_t>(beyond(data, bytes), page);
}

int32_t allocate(igemm_buffers* w) {
  const int64_t a = room_for_a(*w, 2) + 2 * huge_page, b = room_for_b(*w, 4);
  const auto get = [&](int64_t bytes) { return w->raw = qor_serv_allocate(bytes, block_alignment); };
  switch (w->kind) {
    case 1:
      if (get(a)) place(w->a, beyond(aligned(w->raw, huge_page), w->a_offset), bytes_of_a(*w));
      return 0;
    case 2:
      if (get(b)) place(w->b, beyond(aligned(w->raw, page), w->b_offset), bytes_of_b(*w));
      return 0;
    case 3:
      if (!get(a + b)) return 0;
      place(w->b, beyond(aligned(w->raw, page), w->b_offset), bytes_of_b(*w));
      place(w->a, beyond(aligned(beyond(w->b.data, bytes_of_b(*w)), huge_page), w->a_offset), bytes_of_a(*w));
      // `place` put B's sums right behind B's data, where A may now lie, so they move behind the
      // mb sums of A.
      w->b.sums = aligned<int32_t>(w->a.sums + w->mb, page);
      return 0;
    case 4:
      if (get(b * w->copies + 2 * huge_page))
        place(w->b, aligned(w->raw, huge_page), (w->kb * w->nb + w->b_offset) * w->copies * w->b.elem_size);
      return 0;
    default: return 1;
  }
}

void release(igemm_buffers* w) {
  qor_serv_deallocate(w->raw);
  w->raw = nullptr;
}

int64_t placed_size(igemm_buffers* w) {
  // Slack for moving up to the block alignment and then to a huge page. What place_areas skips has
  // to be counted here.
  const int64_t start = block_alignment + 2 * huge_page;
  switch (w->kind) {
    case 1: return room_for_a(*w, 2) + huge_page + start;
    case 2: return room_for_b(*w, 2) + huge_page + start;
    case 3: w->a.data = w->b.data = nullptr; return 0;
    case 4: w->b_align = page; return room_for_b(*w, 4) * w->copies + start;
    case 5: w->a_align = page; return room_for_a(*w, 4) * w->copies + start;
    default: return 0;
  }
}

// Unit: in which the header counts the way to the first element.
template<int64_t Unit> int32_t place_areas(void* memory, igemm_buffers* w) {
  void* const start = w->raw = aligned(memory, block_alignment);
  const auto with_header = [&](igemm_matrix& area, int64_t offset, int64_t bytes) {
    w->header = start;
    // 8192 bytes are left for the header before the next huge page. If start lies on a huge page
    // itself, A's data begin 2097152 + 1664 = 2098816 bytes on, a distance of 1049408 for Unit 2.
    place(area, beyond(aligned(beyond(start, 8192), huge_page), offset), bytes);
    static_cast<igemm_packed_header*>(start)->distance =
        (static_cast<char*>(area.data) - static_cast<char*>(start)) / Unit;
  };
  switch (w->kind) {
    case 1: with_header(w->a, w->a_offset, bytes_of_a(*w)); return 0;
    case 2: with_header(w->b, w->b_offset, bytes_of_b(*w)); return 0;
    case 3: w->a.data = w->b.data = nullptr; return 0;
    case 4:
      w->b_align = page;
      place(w->b, aligned(start, huge_page), (w->kb * w->nb + w->b_offset) * w->copies * w->b.elem_size);
      return 0;
    case 5:
      w->a_align = page;
      place(w->a, aligned(start, huge_page), (w->kb * w->mb + w->a_offset) * w->copies * w->a.elem_size);
      return 0;
    default: return 1;
  }
}

template<int64_t Unit> int32_t allocate_placed(igemm_buffers* w) {
  if (w->kind < 1 || w->kind > 5) return 1;
  // Needed for its side effects too: it clears both data pointers for kind 3 and sets the
  // alignment for kinds 4 and 5.
  const int64_t bytes = placed_size(w);
  if (w->kind == 3) return 0;  // nothing is kept for it
  w->raw = qor_serv_allocate(bytes, block_alignment);
  if (!w->raw) return 0;
  place_areas<Unit>(w->raw, w);
  // place_areas sets the header pointer for kinds 1 and 2 only, so the others must not reach the
  // writes below.
  if (w->kind > 2) return 0;
  auto& header = *static_cast<igemm_packed_header*>(w->header);
  header.mb = w->mb, header.nb = w->nb, header.kb = w->kb, header.zero = 0, header.minus_one = -1;
  return 0;
}

}  // namespace

bool takes_own_memory(const igemm_buffers& w) {
  return w.allocate == allocate || w.allocate == allocate_placed<1> || w.allocate == allocate_placed<2>;
}

void allocate_for_b(igemm_buffers& w, int64_t depth) {
  // Goes to `allocate` whatever w.allocate holds. On failure b.data keeps its old value, so raw is
  // the one to test.
  w.kind = 2, w.kb = depth;
  allocate(&w);
}

template<class Kind>
void initialize_buffers(const igemm_matrix& a, const igemm_matrix& b, const igemm_kernel_params& p, igemm_buffers& w) {
  constexpr int64_t unit = sizeof(typename Kind::a);
  const int64_t m = a.rows, n = b.cols, k = a.cols;
  w.raw = nullptr, w.release = release;
  if (p.buffer_scheme == 2) w.allocate = allocate_placed<unit>, w.size = placed_size, w.place = place_areas<unit>;
  else w.allocate = allocate, w.place = nullptr;

  w.kind = p.mode == 4 ? 2 : 3;  // 4: all of A lies packed already
  // A depth a little over 256 is halved rather than cut into a full piece and a thin rest: with kr
  // = 4, k = 300 gives 152, for pieces of 152 and 148. k = 100 gives the minimum of 128, and from
  // 512 on pieces are 256 deep.
  w.kb = k <= 256 ? std::max<int64_t>(round_up(k, p.kr), 128) : k < 512 ? round_up((k + 1) / 2, p.kr) : 256;
  w.mb = round_up(std::clamp<int64_t>(m, p.mr, 4096), p.mr);
  // A shallow product gets narrow blocks: with nr = 2, n = 1000 gives 24 at k = 40 and 256 at k =
  // 48. nr must not exceed 24, or clamp has no valid range.
  w.nb = round_up(std::clamp<int64_t>(n, p.nr, k < 48 ? 24 : 256), p.nr);
  const auto packed = [&](igemm_matrix& area, const igemm_matrix& from, int64_t cols, int64_t width) {
    const int64_t depth = round_up(w.kb, p.kr);
    area = {nullptr, w.kb, cols, width * depth, p.kr, width, depth, unit == 1 && p.widen ? 2 : unit, igemm_packed,
        blas_igemm_address_packed, from.offset, nullptr, from.offset_of};
  };
  packed(w.a, a, w.mb, p.mr), packed(w.b, b, w.nb, p.nr);
  w.a_offset = a_offset, w.a_align = huge_page, w.b_offset = b_offset, w.b_align = page, w.copies = 1;
}

}  // namespace igemm

}  // namespace qor::blas

namespace qor {
using namespace blas;

#define EXPORTS(name, kind)                                                                                      \
  template void igemm::initialize_buffers<igemm::kind>(                                                          \
      const igemm_matrix&, const igemm_matrix&, const igemm_kernel_params&, igemm_buffers&);                     \
  void qor_blas_ry4_gemm_##name##_initialize_buffers(                                                            \
      const igemm_matrix* a, const igemm_matrix* b, const igemm_kernel_params* params, igemm_buffers* buffers) { \
    igemm::initialize_buffers<igemm::kind>(*a, *b, *params, *buffers);                                           \
  }
EXPORTS(s16s16s32, s16s16)
EXPORTS(s8u8s32, s8u8)

}  // namespace qor
