// Whole integer products, or one thread's part of C: by blocks of packed operands, or element by element where there is
// no memory for those.
#include <algorithm>

#include "framework.h"
#include "qor_core.h"

namespace qor::blas::igemm {
namespace {

// Cuts C into blocks, packs the matching pieces of A and B and lets the kernel multiply them.
// `driver` packs both operands, while `driver_prepacked_a` finds A packed and takes the full depth
// at once. The kernel writes straight to C when alpha is 1 and beta is 0 or 1; otherwise sums
// gather in waiting_products, and `join` applies alpha, beta and the offset of C once they are
// complete. An empty or zero product only scales C, and `reference` takes over when an allocation
// fails.
constexpr float one = 1, zero = 0;

struct block {
  int64_t first, size;
};
template<class Work> void for_each_block(int64_t begin, int64_t end, int64_t step, const Work& work) {
  // The last block is cut to what is left: 0 to 10 by 4 gives {0, 4}, {4, 4}, {8, 2}. The step
  // must be positive, or the loop never ends.
  for (int64_t i = begin; i < end; i += step) work(block{i, std::min(step, end - i)});
}
igemm_matrix sub(const igemm_matrix& from, block rows, block columns) {
  igemm_matrix part;
  blas_igemm_matrix_sub(rows.first, rows.size, columns.first, columns.size, &from, &part);
  return part;
}

// Products by 1 that replace C or join it are made in place. Others gather in a block of their own, which joins C when
// it is complete.
bool is_made_in_place(const igemm_call& call) { return call.alpha == 1 && (call.beta == 0 || call.beta == 1); }

// It has no destructor: each driver frees block.data itself. The default null data stands for
// products made in place, which need no block.
struct waiting_products {
  igemm_matrix block{};

  // Null data: there is no memory.
  template<class Kind> static waiting_products of(int64_t rows, int64_t columns) {
    const int64_t ld = round_up(rows, Kind::ld_step) + Kind::ld_gap, element = sizeof(int32_t);
    void* const data = qor_serv_allocate(element * ld * columns, 4096);
    return {{data, rows, columns, ld, 0, 0, rows, element, 0, blas_igemm_address_colmajor, nullptr, nullptr, nullptr}};
  }
  void join(const igemm_call& call, const igemm_matrix& c) const {
    // Double holds every int32_t exactly, which float does not beyond 2^24.
    const double alpha = call.alpha, beta = call.beta;
    const offsets_of_c co(c.offset, call.offsetc_code);
    for (int64_t j = 0; j < c.cols; ++j) {
      const int32_t* const from = static_cast<const int32_t*>(block.data) + j * block.ld;
      int32_t* const to = static_cast<int32_t*>(c.data) + j * c.ld;
      const auto each = [&](const auto& value) {
        for (int64_t i = 0; i < c.rows; ++i) to[i] = wrapped_sum(value(i), co(i, j));
      };
      // With beta 0 the old C is not read, so it may hold anything. The negation for alpha -1 runs
      // unsigned, so that -2147483648 wraps to itself instead of overflowing.
      if (beta != 0) each([=](int64_t i) { return rounded(to[i] * beta + from[i] * alpha); });
      else if (alpha == -1) each([=](int64_t i) { return int32_t(0 - uint32_t(from[i])); });
      else each([=](int64_t i) { return rounded(from[i] * alpha); });
    }
  }
};

// Null unless both operands have their place.
const void* memory_of(const igemm_buffers& panels) { return panels.a.data && panels.b.data ? panels.raw : nullptr; }

bool only_scales_c(const igemm_call* call, int64_t k, const igemm_matrix* c, const igemm_kernel_info* info) {
  // True means that C is finished and the caller has to return. The operands are not read in that
  // case.
  if (k != 0 && call->alpha != 0) return false;
  info->scale_c(c, &call->beta, call->offsetc_code);
  return true;
}

}  // namespace

template<class Kind>
int32_t driver(const igemm_call* call, igemm_matrix* a, igemm_matrix* b, igemm_matrix* c, igemm_buffers* given,
    const igemm_kernel_info* info) {
  const igemm_matrix *left = a, *right = b;
  // For these operations a non-zero a_kind makes b the left factor. Otherwise A is transposed by
  // its view alone: flags and address routine change in the caller's record, and no element moves.
  if (call->operation == 1 || call->operation == 2) {
    if (call->a_kind != 0) std::swap(left, right);
    else a->flags |= igemm_transposed, a->address_of = blas_igemm_address_rowmajor;
  }
  const int64_t m = c->rows, n = c->cols, k = left->cols;
  if (m <= 0 || n <= 0 || only_scales_c(call, k, c, info)) return 0;

  igemm_buffers panels;
  if (given) panels = *given;
  else {
    igemm_kernel_params params = info->params;
    params.buffer_scheme = 0;  // a placed one has no room for both operands
    initialize_buffers<Kind>(*left, *right, params, panels);
  }
  const bool releases = !given || takes_own_memory(panels);  // what a caller's `allocate` gives stays the caller's
  // `allocate` leaves raw untouched for a kind it doesn't know, and release below must not free an
  // address copied from the caller's record.
  if (releases) panels.raw = nullptr;
  panels.allocate(&panels);
  const bool in_place = is_made_in_place(*call);
  // A wide C comes in strips, or its products would take as much memory as C.
  const int64_t strip = in_place ? n : std::min<int64_t>(n, 2048);
  waiting_products waiting;
  const auto has = [](const void* memory) { return !qor_serv_check_ptr_and_warn(memory, Kind::name); };
  // The gathering block is asked for only once the panels are there. If it fails, the panels are
  // still released at the end.
  const bool has_memory =
      has(memory_of(panels)) && (in_place || has((waiting = waiting_products::of<Kind>(panels.mb, strip)).block.data));
  if (!has_memory) info->reference(call, a, b, c);
  else if (const int32_t order = info->params.loop_order; order == 4 || order == 32 || order == 128)  // equal integers
    for_each_block(0, n, strip, [&](block all_columns) {
      for_each_block(0, m, panels.mb, [&](block rows) {
        for_each_block(0, k, panels.kb, [&](block steps) {
          const float scale[2] = {call->alpha, 0};
          // The offset of C may join only once, so it waits for the last piece of the depth. With
          // k = 600 and kb = 256 the pieces are 256, 256 and 88, and the third brings it.
          const bool last = steps.first + steps.size == k;
          const int32_t offset_code = in_place && last ? call->offsetc_code : int32_t(no_offset);
          // The first piece applies beta, or clears the gathering block; later pieces must add to
          // what the earlier ones left.
          const float beta = steps.first > 0 ? one : in_place ? call->beta : zero;
          const igemm_matrix a_block = sub(*left, rows, steps);
          igemm_matrix a_panels = sub(panels.a, {0, steps.size}, {0, rows.size});
          const int64_t a_position = steps.first - rows.first;
          // Each operand is packed with the other's offset: in (a + ao)(b + bo) the sums over A
          // are multiplied by bo and those over B by ao.
          info->pack_a(&a_block, &a_panels, scale, &a_position, call->bo);
          // The packed A serves all column blocks of the strip, while B is packed again for each
          // block of rows.
          for_each_block(all_columns.first, all_columns.first + all_columns.size, panels.nb, [&](block columns) {
            const igemm_matrix b_block = sub(*right, steps, columns);
            igemm_matrix b_panels = sub(panels.b, {0, steps.size}, {0, columns.size});
            const int64_t b_position = steps.first - columns.first;
            info->pack_b(&b_block, &b_panels, &one, &b_position, call->ao);
            // The gathering block counts columns from the start of its strip: column 2304 of C in
            // the strip from 2048 lies at 256.
            const igemm_matrix to =
                in_place ? sub(*c, rows, columns)
                         : sub(waiting.block, {0, rows.size}, {columns.first - all_columns.first, columns.size});
            info->kernel(&one, &a_panels, &b_panels, &beta, &to, call->co, &offset_code);
          });
        });
        // Has to come after the last piece of the depth and before the next rows, which reuse the
        // gathering block.
        if (!in_place) waiting.join(*call, sub(*c, rows, all_columns));
      });
    });
  qor_serv_deallocate(waiting.block.data);
  if (releases) panels.release(&panels);
  return 0;
}

// The caller's record holds all of op(A) as pack_a lays it out, for any number of products.
template<class Kind>
int32_t driver_prepacked_a(const igemm_call* call, igemm_matrix* a, igemm_matrix* b, igemm_matrix* c,
    igemm_buffers* panels, const igemm_kernel_info* info) {
  const int64_t m = c->rows, n = c->cols, k = a->cols;
  if (m <= 0 || n <= 0 || only_scales_c(call, k, c, info)) return 0;
  const bool in_place = is_made_in_place(*call);
  waiting_products waiting;
  // B comes in the whole depth of A, but the record has place for kb steps of it only.
  igemm_buffers longer = *panels;
  // A null raw must not lead to an allocation here, as the record then has no packed A either.
  const bool is_longer = panels->raw && k > panels->kb;
  if (is_longer) allocate_for_b(longer, k);
  const auto has = [](const void* memory) { return !qor_serv_check_ptr_and_warn(memory, Kind::name); };
  const bool has_memory =
      has(memory_of(longer)) && (in_place || has((waiting = waiting_products::of<Kind>(m, panels->nb)).block.data));
  // The fallback reads the unpacked arrays of both operands, so `a` has to describe A itself and
  // not its packed form.
  if (!has_memory) info->reference(call, a, b, c);
  else {
    const block rows{0, m}, steps{0, k};
    // The depth is not cut, so beta and the offset code can go to the kernel unchanged.
    const igemm_matrix a_panels = sub(panels->a, steps, rows);
    for_each_block(0, n, panels->nb, [&](block columns) {
      panels->b.rows = k, panels->b.cols = columns.size;
      const igemm_matrix b_block = sub(*b, steps, columns), to = sub(*c, rows, columns);
      igemm_matrix b_panels = sub(longer.b, steps, {0, columns.size});
      const int64_t position = -columns.first;
      info->pack_b(&b_block, &b_panels, &one, &position, call->ao);
      if (in_place) info->kernel(&one, &a_panels, &b_panels, &call->beta, &to, call->co, &call->offsetc_code);
      else {
        const igemm_matrix products = sub(waiting.block, rows, {0, columns.size});
        const int32_t none = no_offset;
        info->kernel(&one, &a_panels, &b_panels, &zero, &products, call->co, &none);
        waiting.join(*call, to);
      }
    });
  }
  qor_serv_deallocate(waiting.block.data);
  // Frees only the longer B made here; the record's own memory stays with the caller.
  if (is_longer) qor_serv_deallocate(longer.raw);
  return 0;
}

// C := beta C + offset, in single precision: beyond 2^24 low bits are lost.
void scale_c(const igemm_matrix* c, const float* beta, int32_t offset_code) {
  const offsets_of_c co(c->offset, offset_code);
  for (int64_t j = 0; j < c->cols; ++j) {
    int32_t* const to = static_cast<int32_t*>(c->data) + j * c->ld;
    // Beta 1 passes by the float step, so that large values such as 16777217 stay exact when only
    // an offset is added.
    for (int64_t i = 0; i < c->rows; ++i)
      to[i] = wrapped_sum(*beta == 1 ? to[i] : rounded(float(to[i]) * *beta), co(i, j));
  }
}

// The whole product from the caller's arrays, which needs no memory: exact, and rounded once.
template<class Kind>
void reference(const igemm_call* call, const igemm_matrix* a, const igemm_matrix* b, const igemm_matrix* c) {
  // Gives a reader for element (i, j) of op(X) with its offset added; transposing just swaps the
  // two strides.
  const auto value = [](const auto* from, const igemm_matrix* x, const char* letter) {
    const bool plain = !letter || same_letter(*letter, 'N');
    return [from, down = plain ? 1 : x->ld, across = plain ? x->ld : 1,
               offset = *static_cast<const typename Kind::offset*>(x->offset)](
               int64_t i, int64_t j) { return int64_t(from[i * down + j * across]) + offset; };
  };
  const auto left = value(static_cast<const typename Kind::a*>(a->data), a, call->transa);
  const auto right = value(static_cast<const typename Kind::b*>(b->data), b, call->transb);
  const offsets_of_c co(c->offset, offset_code(call->offsetc));
  for (int64_t j = 0; j < c->cols; ++j)
    for (int64_t i = 0; i < c->rows; ++i) {
      int32_t& to = static_cast<int32_t*>(c->data)[i + j * c->ld];
      int64_t sum = 0;
      for (int64_t l = 0; l < a->cols; ++l) sum += left(i, l) * right(l, j);
      // Alpha, beta and the offset come together before rounding: a sum of 7 with alpha 0.5, beta
      // 1, C = 10 and offset 3 hands 16.5 to `rounded`. C is read only if beta is not 0.
      double result = double(sum) * double(call->alpha);
      if (call->beta != 0) result += double(to) * double(call->beta);
      to = rounded(result + co(i, j));
    }
}

#define INSTANTIATE(Kind)                                                                                        \
  template int32_t driver<Kind>(                                                                                 \
      const igemm_call*, igemm_matrix*, igemm_matrix*, igemm_matrix*, igemm_buffers*, const igemm_kernel_info*); \
  template int32_t driver_prepacked_a<Kind>(                                                                     \
      const igemm_call*, igemm_matrix*, igemm_matrix*, igemm_matrix*, igemm_buffers*, const igemm_kernel_info*); \
  template void reference<Kind>(const igemm_call*, const igemm_matrix*, const igemm_matrix*, const igemm_matrix*);
INSTANTIATE(s16s16)
INSTANTIATE(s8u8)

}  // namespace qor::blas::igemm
