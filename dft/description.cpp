// The line that describes a descriptor, and the version.
#include <algorithm>
#include <string_view>

#include "fft/packed_spectrum.h"
#include "qor_dft.h"

namespace qor::dft {
namespace {

// A line of at most 511 characters; what doesn't fit is cut.
class line {
public:
  // Appends at end and moves on by what was written, so successive calls build one line. Once room
  // is 0, further calls leave the text as it is.
  void add(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int64_t count = qor_serv_vsnprintf_s(end, room + 1, room, format, arguments);
    va_end(arguments);
    // A negative count or one above room is taken to mean that the piece was cut and filled the
    // buffer. With 11 characters left, a piece of 20 uses up all 11 and room becomes 0.
    const int64_t written = count < 0 || count > room ? room : count;
    end += written, room -= written;
  }
  const char* text() const { return characters; }

private:
  char characters[512] = "";
  // Points into this very object, so a copy of a line would go on writing into the original's
  // characters.
  char* end = characters;
  int64_t room = 511;
};

constexpr int32_t most_axes = 64;   // of a descriptor that can be described

struct layout {
  int64_t lengths[most_axes], input[most_axes + 1], output[most_axes + 1], transforms, input_distance, output_distance;
};

// Strides of a side whose first axis takes `row` elements, and the distance from one transform to the next.
struct natural_side {
  int64_t strides[most_axes], distance;
  // With row 5 and lengths 8, 5, 3 the strides are 1, 5, 25 and the distance is 75. The first
  // length itself is not used, because row stands in for it.
  natural_side(const layout& l, int64_t rank, int64_t row) {
    strides[0] = 1;
    for (int64_t k = 1; k < rank; ++k) strides[k] = k == 1 ? row : strides[k - 1] * l.lengths[k - 1];
    distance = rank == 1 ? row : strides[rank - 1] * l.lengths[rank - 1];
  }
  // The first given value is the offset, so the comparison starts behind it.
  bool fits(const int64_t* given, int64_t rank) const { return std::equal(strides, strides + rank, given + 1); }
};

enum class form { brief, brief_with_distances, interleaved, full };

// Picks the shortest notation that still tells the layout. Four transforms of length 16 read 16*4
// when they follow each other closely, 16*4:20:20 when they lie 20 apart, and 16v4 when their
// elements alternate.
form form_of(const layout& l, int64_t rank, const dft_descriptor* desc) {
  const bool in_place = desc->placement == dft_in_place, many = l.transforms > 1;
  const auto brief = [&](const natural_side& in, const natural_side& out) {
    // Distances count only with several transforms. A complex transform in place has its output
    // where its input was, so its output distance is not compared.
    const bool far = l.input_distance != in.distance ||
                     (l.output_distance != out.distance && !(in_place && desc->forward_domain == dft_complex));
    return many && far ? form::brief_with_distances : form::brief;
  };
  if (desc->forward_domain == dft_complex) {
    const natural_side side(l, rank, l.lengths[0]);
    if (side.fits(l.input, rank) && (in_place || side.fits(l.output, rank))) return brief(side, side);
    const bool interleaved = l.input[1] == l.transforms && l.input_distance == 1 &&
                             (in_place || (l.output[1] == l.transforms && l.output_distance == 1));
    // A first stride of 1 is no interleaving, so a single transform with unusual outer strides is
    // written in full.
    return interleaved && (l.input[1] != 1 || (!in_place && l.output[1] != 1)) ? form::interleaved : form::full;
  }
  const int64_t half = fft::bins_of(l.lengths[0]);
  // In place, a row of reals is padded to the room of its half complex ones: 2 * half reals.
  const natural_side reals(l, rank, in_place ? 2 * half : l.lengths[0]), complexes(l, rank, half);
  // The strides don't say which side holds the reals, so both assignments are tried.
  if (reals.fits(l.input, rank) && complexes.fits(l.output, rank)) return brief(reals, complexes);
  if (complexes.fits(l.input, rank) && reals.fits(l.output, rank)) return brief(complexes, reals);
  return form::full;
}

}  // namespace

}  // namespace qor::dft

namespace qor {
using namespace dft;

void qor_dft_ry4_dfti_verbose(dft_descriptor* desc) {
  if (!*qor_serv_verbose_mode()) return;
  const dft_param_ops& get = *desc->param_ops;
  int64_t rank, thread_limit;
  get.get_dimension(desc, &rank);
  // The arrays of layout live on the stack and are filled by rank, so this test has to come before
  // the getters that write them.
  if (rank < 1 || rank > most_axes) return;
  layout l;
  get.get_lengths(desc, l.lengths);
  get.get_input_strides(desc, l.input), get.get_output_strides(desc, l.output);
  get.get_number_of_transforms(desc, &l.transforms);
  get.get_input_distance(desc, &l.input_distance), get.get_output_distance(desc, &l.output_distance);
  get.get_thread_limit(desc, &thread_limit);
  const bool real = desc->forward_domain != dft_complex;
  const form shown = form_of(l, rank, desc);

  line out;
  out.add("FFT(%s%s%s%s", desc->precision == dft_single ? "s" : "d", real ? "r" : "c",
      desc->placement == dft_in_place ? "i" : "o", !real && desc->complex_storage == dft_split ? "/" : "");
  // Axis 0 varies fastest and is written last: lengths 8 and 5 give 5x8.
  for (int64_t k = rank - 1; k >= 0; --k) {
    if (k < rank - 1) out.add("x");
    if (shown == form::full) out.add("%Ii:%Ii:%Ii", l.lengths[k], l.input[k + 1], l.output[k + 1]);
    else out.add("%Ii", l.lengths[k]);
  }
  if (l.transforms > 1) {
    out.add(shown == form::interleaved ? "v%Ii" : "*%Ii", l.transforms);
    if (shown == form::full || shown == form::brief_with_distances)
      out.add(":%Ii:%Ii", l.input_distance, l.output_distance);
  }
  out.add(",");
  // Written as a negated equality so that a NaN is shown too.
  if (!(desc->user_forward_scale == 1)) out.add("fScale=%lg,", desc->user_forward_scale);
  if (!(desc->user_backward_scale == 1)) out.add("bScale=%lg,", desc->user_backward_scale);
  if (real && desc->conjugate_even_storage == dft_as_reals)
    out.add("pack=%s,", desc->packed_format == dft_ccs ? "ccs" : desc->packed_format == dft_pack ? "pack" : "perm");
  if (desc->workspace != dft_allow) out.add("wSpace=%s,", desc->workspace == dft_avoid ? "avoid" : "none");
  if (desc->option_flags & 16) out.add("destruct=allow,");
  out.add("tLim=%Ii,desc:%p)", thread_limit, static_cast<void*>(desc));
  qor_serv_print_verbose_info(0, out.text(), 0.0);
}

// Copies at most length characters and writes no terminator; what lies behind them in text stays
// as it was. A negative length copies nothing.
int32_t qor_dft_ry4_dfti_get_version_string(char* text, int32_t length) {
  char version[200] = "";
  qor_serv_get_version_string_c(version, 198);
  // If no terminator is found, the view ends after 198 characters.
  const std::string_view known(version, std::find(version, version + 198, '\0') - version);
  std::copy_n(known.data(), std::clamp<int64_t>(length, 0, int64_t(known.size())), text);
  return 0;
}

}  // namespace qor
