// Sums of the vectors that threads have filled, a cache line of y at once: each vector is read once, y too.
#include "exports.h"
#include "numeric/caches.h"
#include "numeric/neighbours.h"
#include "qor_sparse_vector.h"

namespace qor {
namespace sparse {

// body(i, load, store) for whole cache lines, then for single elements.
template<class T, class Body> inline void each_line(int64_t start, int64_t end, const Body& body) {
  constexpr int width = per_cache_line<T>;
  using line = neighbours<T, width>;
  int64_t i = start;
  for (; i + width <= end; i += width)
    body(i, [](const T* from) { return line::load_from(from); }, [](T* to, const line& v) { v.store_to(to); });
  for (; i < end; ++i) body(i, [](const T* from) { return *from; }, [](T* to, const T& v) { *to = v; });
}

template<class T>
void merge_scaled(
    int64_t start, int64_t end, int64_t ld, int64_t count, const T& alpha, const T& beta, const T* partials, T* y) {
  const factor<T> by_alpha(alpha), by_beta(beta);
  each_line<T>(start, end, [&](int64_t i, auto load, auto store) {
    const auto times = [](const T& s, const factor<T>& f, const auto& v) {
      if constexpr (std::is_same_v<std::decay_t<decltype(v)>, T>) return s * v;
      else return f * v;
    };
    auto sum = times(alpha, by_alpha, load(partials + i));
    if (!is_zero(beta)) sum = times(beta, by_beta, load(y + i)) + sum;
    for (int64_t k = 1; k < count; ++k) sum = sum + times(alpha, by_alpha, load(partials + k * ld + i));
    store(y + i, sum);
  });
}

// Up to 7 vectors and 9 are added before they join y, others one after the other.
template<class T> void merge_sums(int64_t start, int64_t end, int64_t ld, int64_t count, const T* partials, T* y) {
  if (count < 1) return;
  const bool apart = count <= 7 || count == 9;
  each_line<T>(start, end, [&](int64_t i, auto load, auto store) {
    auto sum = load(apart ? partials + i : y + i);
    for (int64_t k = apart; k < count; ++k) sum = sum + load(partials + k * ld + i);
    store(y + i, apart ? load(y + i) + sum : sum);
  });
}

}  // namespace sparse

#define CALL_csr_mv_merge merge_scaled(start, end, ld, count, value_of<T>(alpha), value_of<T>(beta), partials, y)
#define CALL_csr_mv_merge1 merge_sums(start, end, ld, count, partials, y)
QOR_FOR_SPARSE_LIST(QOR_SPARSE_MERGES, DEFINE)

}  // namespace qor
