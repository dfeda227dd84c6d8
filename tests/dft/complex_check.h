// A complex transform of any rank and layout through the core's interface, both ways, against direct sums.
#pragma once
#include "transform_case.h"

namespace qor::test {

// Random elements go only to the places of the input layout, with NaN left around them, and their
// direct sums become the wanted results. After the call each element is compared and then set back
// to NaN, so anything else found at the end was written outside the layout. In place, the output
// layout of the case plays no part.
template<class T> void check(const transform_case& c, const std::string& name) {
  using R = real_of<T>;
  const bool split = c.complex_storage == dft_split;
  const layout in = filled(c.in, c.lengths), out = c.in_place ? in : filled(c.out, c.lengths);
  descriptor d;
  ASSERT_EQ(make<T>(d, c, dft_complex, in, out), 0) << name;
  const int64_t n = product(c.lengths);

  for (const int sign : {-1, 1}) {
    // NaN between the elements shows what is read there, and must still stand there afterwards.
    std::vector<T> from(extent(in, c.lengths, c.howmany), not_a_number<T>()),
        to(extent(out, c.lengths, c.howmany), not_a_number<T>());
    inputs random;
    std::vector<std::vector<value>> want(c.howmany, std::vector<value>(n));
    for (int64_t t = 0; t < c.howmany; ++t) {
      for (int64_t i = 0; i < n; ++i) {
        const T x = random.next<T>();
        from[in.offset + t * in.distance + place(in, c.lengths, i)] = x;
        want[t][i] = {x.re, x.im};
      }
      want[t] = direct_transform(want[t], c.lengths, sign);
    }
    std::vector<R> parts[4];
    if (split) {
      for (const T x : from) parts[0].push_back(x.re), parts[1].push_back(x.im);
      parts[2].resize(to.size()), parts[3].resize(to.size());
    }
    // Split data passes real and imaginary parts as arrays 0 and 1 for the input, 2 and 3 for the
    // output; in place the results come back in 0 and 1.
    void* arrays[4] = {split ? static_cast<void*>(parts[0].data()) : from.data(),
        split ? static_cast<void*>(parts[1].data()) : to.data(), parts[2].data(), parts[3].data()};
    const int32_t status = (sign < 0 ? qor_dft_dfticomputeforward : qor_dft_dfticomputebackward)(
        d.handle, arrays[0], arrays[1], arrays[2], arrays[3]);
    ASSERT_EQ(status, 0) << name;
    std::vector<T>& got = c.in_place ? from : to;
    if (split)
      for (std::size_t i = 0; i < got.size(); ++i)
        got[i] = {parts[c.in_place ? 0 : 2][i], parts[c.in_place ? 1 : 3][i]};

    const long double scale = sign < 0 ? c.forward_scale : c.backward_scale;
    // The bound grows with the length and the scale: for n = 12 and scale 1 it is about 4 * 3.46 *
    // 3.81 = 53 epsilon.
    const double bound = 4 * epsilon<T> * std::sqrt(double(n)) * std::log2(double(n) + 2) * double(std::abs(scale));
    for (int64_t t = 0; t < c.howmany; ++t)
      for (int64_t i = 0; i < n; ++i) {
        T& x = got[out.offset + t * out.distance + place(out, c.lengths, i)];
        const value w = want[t][i] * scale;
        ASSERT_TRUE(near(x, {wider<R>(w.real()), wider<R>(w.imag())}, bound))
            << name << ", sign " << sign << ", transform " << t << ", element " << i;
        x = not_a_number<T>();
      }
    // Split results are left out: parts 2 and 3 begin as zeros, so their gaps hold no NaN.
    for (const T& x : split ? std::vector<T>{} : got)
      ASSERT_TRUE(x.re != x.re && x.im != x.im) << name << ": wrote between the elements";
  }
}

}  // namespace qor::test
