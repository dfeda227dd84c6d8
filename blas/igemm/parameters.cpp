// Which routines and unrolls an integer product takes: the slots that the core and the entries call.
#include "framework.h"
#include "kernel.h"

namespace qor::blas {
namespace igemm {

// A zero means that nothing was chosen: normalise later puts a default in place of mode, layout
// and loop_order. The paddings aren't set here either, so the parameters are complete only after
// normalise has run.
void reset(igemm_kernel_params& p) {
  p.layout = p.mode = p.loop_order = p.buffer_scheme = p.widen = p.reserved[0] = p.reserved[1] = 0;
  p.mr = 16, p.nr = 2, p.kr = 1, p.align = 16, p.normalise = normalise;
}

// 1 when the unrolls were those of the mode already. Mode 16 has none, for a core that packs nothing.
int32_t normalise(igemm_kernel_params* p, const igemm_matrix*, const igemm_matrix*, const igemm_matrix*) {
  const bool unrolled = p->mode != 16;
  const int64_t mr = unrolled ? 16 : 0, nr = unrolled ? 2 : 0, kr = unrolled;
  // This must be compared before the unrolls are overwritten. Mode 0 counts as unrolled here and
  // becomes 2 below. Values other than 0 are kept, save for the layout of mode 16, so a second
  // call changes nothing and returns 1.
  const bool same = p->mr == mr && p->nr == nr && p->kr == kr;
  p->mr = mr, p->nr = nr, p->kr = kr;
  p->mr_padded = p->nr_padded = p->kr_padded = unrolled ? 16 : 0;
  if (!unrolled) p->layout = 4;
  if (p->mode == 0) p->mode = 2;
  if (p->layout == 0) p->layout = 2;
  if (p->loop_order == 0) p->loop_order = 4;
  return same;
}

namespace {

// A kernel without a case keeps mode 0, which normalise turns into 2. The answer is 0 for kernel 5
// alone: reset has set the unrolls 16, 2, 1, and mode 16 wants 0, 0, 0.
int32_t map_thread_to_kernel(const igemm_call* call, igemm_kernel_params* params) {
  reset(*params);
  switch (call->thread_kernel) {
    case 0: params->mode = 2; break;
    case 1: params->mode = 4; break;
    case 3: params->mode = 32; break;
    case 5: params->mode = 16; break;
  }
  return params->normalise(params, nullptr, nullptr, nullptr);
}

template<class Kind, bool IsA, bool Transposed>
void pack_operand(const igemm_matrix* from, igemm_matrix* packed, const float*, const int64_t*, const void* offset) {
  using Element = std::conditional_t<IsA, typename Kind::a, typename Kind::b>;
  constexpr bool contiguous = IsA == Transposed;        // along the depth
  // The sizes in from are those of op(A) or op(B), transposed or not. Once packed, both operands
  // have the depth as rows and their lines as cols; kernel_dispatch takes a->rows for the depth.
  packed->rows = IsA ? from->cols : from->rows, packed->cols = IsA ? from->rows : from->cols;
  // With an offset of 0 the sums are neither computed nor stored. kernel_dispatch likewise leaves
  // out the sums whose factor is 0.
  const bool sums_up = *static_cast<const typename Kind::offset*>(offset) != 0;
  // The widths 16 and 2 are the mr and nr that normalise sets; they have to change together.
  pack<IsA ? 16 : 2>(packed->rows, packed->cols, static_cast<const Element*>(from->data), contiguous ? 1 : from->ld,
      contiguous ? from->ld : 1, static_cast<Element*>(packed->data), sums_up ? packed->sums : nullptr);
}

template<class Kind>
void initialize_kernel_info(const igemm_call* call, const igemm_matrix* a, const igemm_matrix* b, const igemm_matrix* c,
    const igemm_kernel_params* params, igemm_kernel_info* info) {
  const auto transposed = [](const igemm_matrix* x) { return (x->flags & (igemm_transposed | igemm_conjugated)) != 0; };
  // The copy is normalised, so the caller's parameters stay as they were.
  info->params = *params;
  info->params.normalise(&info->params, a, b, c);
  info->reserved[0] = info->reserved[1] = info->reserved[2] = info->reserved_too = info->reserved_as_well = 0;
  if (call->operation == 11) info->name = Kind::name;
  info->pack_a = transposed(a) ? pack_operand<Kind, true, true> : pack_operand<Kind, true, false>;
  info->pack_b = transposed(b) ? pack_operand<Kind, false, true> : pack_operand<Kind, false, false>;
  info->scale_c = scale_c;
  info->kernel = kernel_dispatch<Kind>;
  info->driver = info->params.mode == 4 ? driver_prepacked_a<Kind> : driver<Kind>;
  info->reference = reference<Kind>;
}

}  // namespace

// All offsets join two vectors of terms, one value a row and one a column. Sums wrap, so a constant may go to either.
template<class Kind>
void kernel_dispatch(const float*, const igemm_matrix* a, const igemm_matrix* b, const float* beta,
    const igemm_matrix* c, const void*, const int32_t* offset_code) {
  // Blocks have to hold whole panels, so these are multiples of 16 and of 2. As nothing is padded,
  // the panel that begins with line i then lies at i * depth, which the call of multiply counts
  // on.
  constexpr int64_t most_rows = 1024, most_columns = 256;
  uint32_t row_terms[most_rows], column_terms[most_columns];
  const auto offset = [](const igemm_matrix* x) -> uint32_t {
    return *static_cast<const typename Kind::offset*>(x->offset);
  };
  const uint32_t ao = offset(a), bo = offset(b);
  const int64_t depth = a->rows;
  // The sum of (a + ao) * (b + bo) is that of a * b, plus bo times the sum of a, ao times the sum
  // of b, and this constant. For a = 1, 2 and b = 3, 4 with ao = 1, bo = 2: 11 + 6 + 7 + 4 = 28,
  // which is 2 * 5 + 3 * 6.
  const uint32_t constant = ao * bo * uint32_t(depth);
  const offsets_of_c co(c->offset, *offset_code);
  // sums: of the other operand's offset there may be none
  const auto fill = [](uint32_t* terms, int64_t first, int64_t count, uint32_t offset, const int32_t* sums,
                        const auto& rest) {
    for (int64_t i = 0; i < count; ++i) terms[i] = rest(first + i);
    if (offset != 0 && sums)
      for (int64_t i = 0; i < count; ++i) terms[i] += offset * uint32_t(sums[first + i]);
  };
  for (int64_t i = 0; i < c->rows; i += most_rows) {
    const int64_t rows = std::min(c->rows - i, most_rows);
    // An offset of c enters once: with the rows if co.down holds, otherwise with the columns
    // below.
    fill(row_terms, i, rows, bo, a->sums, [&](int64_t r) { return co.down ? co(r, 0) : 0; });
    for (int64_t j = 0; j < c->cols; j += most_columns) {
      const int64_t columns = std::min(c->cols - j, most_columns);
      fill(column_terms, j, columns, ao, b->sums, [&](int64_t r) { return constant + (co.down ? 0 : co(0, r)); });
      // Of beta only whether it is 0 goes on from here; a NaN counts as not 0.
      multiply<Kind>(rows, columns, depth, static_cast<const typename Kind::a*>(a->data) + i * depth,
          static_cast<const typename Kind::b*>(b->data) + j * depth, !(*beta == 0),
          static_cast<int32_t*>(c->data) + i + j * c->ld, c->ld, reinterpret_cast<const int32_t*>(row_terms),
          reinterpret_cast<const int32_t*>(column_terms));
    }
  }
}

}  // namespace igemm

}  // namespace qor::blas

namespace qor {
using namespace blas;

// One use makes the two entries of a kind. It also instantiates kernel_dispatch, whose body stands
// here, so that other source files can link to it.
#define EXPORTS(name, kind)                                                                                       \
  template void igemm::kernel_dispatch<igemm::kind>(const float*, const igemm_matrix*, const igemm_matrix*,       \
      const float*, const igemm_matrix*, const void*, const int32_t*);                                            \
  int32_t qor_blas_ry4_gemm_##name##_map_thread_to_kernel(const igemm_call* call, igemm_kernel_params* params) {  \
    return igemm::map_thread_to_kernel(call, params);                                                             \
  }                                                                                                               \
  void qor_blas_ry4_gemm_##name##_initialize_kernel_info(const igemm_call* call, const igemm_matrix* a,           \
      const igemm_matrix* b, const igemm_matrix* c, const igemm_kernel_params* params, igemm_kernel_info* info) { \
    igemm::initialize_kernel_info<igemm::kind>(call, a, b, c, params, info);                                      \
  }
EXPORTS(s16s16s32, s16s16)
EXPORTS(s8u8s32, s8u8)

}  // namespace qor
