// Walks over boxes of elements that lie in two arrays, each with strides of its own.
#pragma once
#include <algorithm>
#include <cstdint>

namespace qor {

struct axis {
  int64_t length, in, out;  // strides of the two arrays; the same array in place
};

inline constexpr int most_axes = 7;
struct axes {
  int rank;
  axis at[most_axes + 1];  // room for a batch beside them
};
// Both arrays with the strides of one.
inline axes on_one_array(axes a, int64_t axis::* strides) {
  for (axis& each : a.at) each.in = each.out = each.*strides;
  return a;
}

// at(offset in the input, offset in the output) for every index of the axes first .. last-1 but `skip`, the lowest
// axis fastest. The first status that is not 0 ends the walk.
template<class At>
int32_t for_each_index(const axes& a, int first, int last, int skip, const At& at, int64_t in = 0, int64_t out = 0) {
  while (last > first && last - 1 == skip) --last;
  if (last <= first) return at(in, out);
  const axis& slowest = a.at[last - 1];
  for (int64_t i = 0; i < slowest.length; ++i)
    if (const int32_t status = for_each_index(a, first, last - 1, skip, at, in + i * slowest.in, out + i * slowest.out))
      return status;
  return 0;
}

// Where index `i` of the axes first .. rank-1 but `skip` lies on both sides, the lowest axis fastest.
struct place_of {
  int64_t in = 0, out = 0;
  place_of(const axes& a, int first, int64_t i, int skip = -1) {
    for (int k = first; k < a.rank; ++k) {
      if (k == skip) continue;
      in += i % a.at[k].length * a.at[k].in, out += i % a.at[k].length * a.at[k].out;
      i /= a.at[k].length;
    }
  }
};

// Items first .. end-1 of many sets of `each`: at(set, first item, count). The first status that is not 0 ends the
// walk.
template<class At> int32_t for_each_set(int64_t first, int64_t end, int64_t each, const At& at) {
  for (int64_t now; first < end; first += now) {
    now = std::min(each - first % each, end - first);
    if (const int32_t status = at(first / each, first % each, now)) return status;
  }
  return 0;
}

}  // namespace qor
