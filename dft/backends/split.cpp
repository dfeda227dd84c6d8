// Real and imaginary parts in arrays of their own: one pass for each axis over all its vectors, whatever other axes and
// batches there are. The first pass goes from input to output and scales, the others stay there.
#include <utility>

#include "dft/dim_list.h"
#include "dft/lines.h"
#include "dft/pum.h"
#include "lists.h"
#include "numeric/axes.h"
#include "threads.h"

namespace qor::dft {

// Transforms complex data whose real and imaginary parts lie apart. build sets up one pass for
// each axis, with the places of its vectors and a plan. run_as does the passes in order and cuts
// the vectors of each into blocks for the threads; run_pass finds the places of such vectors, and
// run_vector transforms and scales a contiguous one. A pass must finish before the next begins,
// since the next axis reads across its results. The structs derived from this one differ only in
// what they accept.
struct split_storage {
  struct pass {
    axis along;
    axes others;  // where the vectors begin; the first one holds neighbours
    int64_t vectors;
    double scale[2] = {1, 1};  // by direction: what the specification doesn't do
    owned_spec plan;
  };
  int32_t rank = 0;
  pass passes[most_axes];

  static constexpr bool stays = true;
  static constexpr int32_t most_sets = most_axes + 2;  // axes and rows of transforms

  static bool accepts(const dft_descriptor* desc) {
    const dft_dim_list& dims = desc->internal_dims;
    return holds_complex(desc, dft_split) && is_free(desc) && dims.count + desc->internal_batch.count <= most_sets &&
           std::all_of(dims.items, dims.items + dims.count,
               [](const dft_dim& d) { return d.length > 0 && d.length <= INT32_MAX; });
  }

  int32_t build(dft_descriptor* desc) {
    const dft_dim_list &dims = desc->internal_dims, &batch = desc->internal_batch;
    rank = dims.count;
    for (int32_t k = 0; k < rank; ++k) {
      pass& p = passes[k];
      dft_dim items[most_sets];
      dft_dim_list others{rank + batch.count, items};
      std::copy_n(batch.items, batch.count, std::copy_n(dims.items, rank, items));
      const bool apart = k == 0 && !in_place(desc);
      // Later passes, and all passes in place, read and write the same arrays, so both sides get
      // one set of strides: those of the input for a single axis, otherwise those of the output.
      for (int32_t i = 0; i < others.count && !apart; ++i) {
        dft_dim& d = items[i];
        if (rank == 1) d.output_stride = d.input_stride;
        else d.input_stride = d.output_stride;
      }
      p.along = {items[k].length, items[k].input_stride, items[k].output_stride};
      // Length 1 takes the transformed axis out of the others, so along has to be filled before.
      // With axes of 8 and 4 and a batch of 10, pass 0 has 4 * 10 = 40 vectors and pass 1 has 8 *
      // 10 = 80.
      items[k].length = 1;
      dft_dim_list_drop_unit(&others), dft_dim_list_sort_by_stride(&others), dft_dim_list_merge(&others);
      p.others.rank = others.count, p.vectors = 1;
      for (int32_t i = 0; i < others.count; ++i) {
        p.others.at[i] = {items[i].length, items[i].input_stride, items[i].output_stride};
        p.vectors *= items[i].length;
      }
      if (const int32_t status = desc->precision == dft_double ? make_plan<double>(desc, k) : make_plan<float>(desc, k))
        return status;
    }
    return dft_ok;
  }

  template<direction Way> int32_t run(dft_descriptor* desc, void* a0, void* a1, void* a2, void* a3, void*) const {
    return desc->precision == dft_double ? run_as<double>(desc, Way, a0, a1, a2, a3)
                                         : run_as<float>(desc, Way, a0, a1, a2, a3);
  }

private:
  // A plan that is there already serves again if nothing about it has changed.
  template<class R> int32_t make_plan(const dft_descriptor* desc, int32_t k) {
    pass& p = passes[k];
    // Only the first pass scales, or the factors would be applied once for each axis.
    const double fwd = k ? 1 : desc->user_forward_scale, bwd = k ? 1 : desc->user_backward_scale;
    // Zero from scaling_for means that no plan covers this pair of factors. The plan is then
    // unscaled and run_vector multiplies by p.scale afterwards; otherwise p.scale is 1 and that
    // step falls away.
    const int32_t known = scaling_for(p.along.length, fwd, bwd), scaling = known ? known : int32_t(pum_unscaled);
    p.scale[int(forward)] = known ? 1 : fwd, p.scale[int(backward)] = known ? 1 : bwd;
    if (p.plan.serves(pum<R>::split, p.along.length, scaling)) return dft_ok;
    return p.plan.make(pum<R>::split, p.along.length, scaling);
  }

  template<class R> int32_t run_as(dft_descriptor* desc, direction way, void* a0, void* a1, void* a2, void* a3) const {
    const bool here = in_place(desc);
    // Real parts go from a0 to a2 and imaginary parts from a1 to a3, so each pair is checked by
    // itself.
    if (!a1 || !has_place(desc, way, a0, a2) || !has_place(desc, way, a1, a3)) return dft_invalid;
    const auto begin = [](void* array, int64_t offset) { return static_cast<R*>(array) + offset; };
    R* const in[2] = {begin(a0, desc->input_offset), begin(a1, desc->input_offset)};
    R* const out[2] = {here ? in[0] : begin(a2, desc->output_offset), here ? in[1] : begin(a3, desc->output_offset)};
    // To find its place among others takes longer than to transform a short vector.
    if (const pass& p = passes[0]; rank == 1 && p.vectors == 1 && p.along.in == 1 && p.along.out == 1) {
      const work_area area(p.plan.work_bytes);
      return area.missing ? int32_t(dft_no_memory) : run_vector(p, way, in, out, area.get());
    }
    for (int32_t k = 0; k < rank; ++k) {
      const pass& p = passes[k];
      // Threads get whole blocks, so that vectors transformed together stay together. 10 vectors
      // with 4 together make 13 / 4 = 3 blocks, and the min below cuts the last one to vectors 8
      // and 9.
      const int64_t together = split_together<R>(p.along.length, p.vectors),
                    blocks = (p.vectors + together - 1) / std::max<int64_t>(together, 1);
      const int32_t status = in_shares(desc, threads_worth(desc, 2 * p.vectors * p.along.length * int64_t(sizeof(R))),
          blocks, [&](int64_t first, int64_t last) {
            return run_pass<R>(p, way, k ? out : in, out, first * together, std::min(last * together, p.vectors));
          });
      // The next pass would otherwise work on unfinished data.
      if (status) return status;
    }
    return dft_ok;
  }

  // One contiguous vector.
  template<class R> static int32_t run_vector(const pass& p, direction way, R* const* from, R* const* to, void* work) {
    const int32_t status =
        (way == forward ? pum<R>::split_fwd : pum<R>::split_inv)(from[0], from[1], to[0], to[1], p.plan.spec, work);
    if (const R scale = R(p.scale[int(way)]); status == pum_ok && scale != 1)
      for (int part = 0; part < 2; ++part) dft_scale(p.along.length, scale, to[part], 1);
    return dft_status_from_pum(status);
  }

  // Vectors begin .. end-1 of a pass.
  template<class R>
  int32_t run_pass(const pass& p, direction way, R* const* in, R* const* out, int64_t begin, int64_t end) const {
    // Vectors that are contiguous on both sides need no rows to be gathered in.
    const int64_t n = p.along.length,
                  rows_bytes = p.along.in == 1 && p.along.out == 1 ? 0 : split_rows_bytes<R>(n, end - begin);
    const work_area area(rows_bytes + p.plan.work_bytes);
    if (area.missing) return dft_no_memory;
    const auto kernel = [&](R* const* from, R* const* to) {
      // One area serves both needs: the rows stand first and the work space of the plan begins
      // rows_bytes behind them.
      return run_vector(p, way, from, to, p.plan.work_bytes ? area.get<char>() + rows_bytes : nullptr);
    };
    const axis& neighbours = p.others.at[0];
    // Numbers run through the neighbours first, and the further axes place each set. With 8
    // neighbours, vectors 6 to 19 are the last 2 of set 0, the 8 of set 1 and the first 4 of set
    // 2.
    return for_each_set(begin, end, neighbours.length, [&](int64_t set, int64_t first, int64_t count) {
      const place_of start(p.others, 1, set);
      const int64_t from = start.in + first * neighbours.in, to = start.out + first * neighbours.out;
      return run_split_lines<R>({{in[0] + from, in[1] + from}, n, p.along.in, neighbours.in},
          {{out[0] + to, out[1] + to}, n, p.along.out, neighbours.out}, count, area.get(), kernel);
    });
  }
};

// The tests of the three structs exclude one another, so their order in a list doesn't decide
// which one takes a descriptor.
struct split_batches : split_storage {
  static bool accepts(const dft_descriptor* desc) {
    return split_storage::accepts(desc) && desc->internal_dims.count == 1 && desc->internal_batch.count > 1;
  }
};
struct split_axes : split_storage {
  static bool accepts(const dft_descriptor* desc) {
    return split_storage::accepts(desc) && desc->internal_dims.count > 1;
  }
};
// It has a record for each precision, so the precision is part of its test.
template<class R> struct split_vectors : split_storage {
  static bool accepts(const dft_descriptor* desc) {
    return split_storage::accepts(desc) && desc->internal_dims.count == 1 && desc->internal_batch.count == 1 &&
           desc->precision == (std::is_same_v<R, double> ? dft_double : dft_single);
  }
};

template struct backend<split_batches>;
template struct backend<split_axes>;
template struct backend<split_vectors<double>>;
template struct backend<split_vectors<float>>;

}  // namespace qor::dft
