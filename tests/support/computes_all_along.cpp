// A library whose static objects transform on threads while it is being loaded, and again when the program ends.
#include <cstdlib>

#include "core/test_control.h"
#include "qor_dfti.h"

namespace {

constexpr int64_t lengths[] = {64, 512, 16};            // threads ask for memory

class transform {
public:
  explicit transform(int32_t rank) {
    qor::core::qor_test_set_threads(8);
    if (qor::qor_dft_dfticreatedescriptor_d_md(&descriptor_, qor::dft_complex, rank, lengths) ||
        qor::qor_dft_dfticommitdescriptor(descriptor_))
      std::abort();
    run();
  }
  ~transform() {
    run();
    qor::qor_dft_dftifreedescriptor(&descriptor_);
  }
  void run() {
    if (qor::qor_dft_dfticomputeforward(descriptor_, data_)) std::abort();
  }

private:
  qor::dft_descriptor* descriptor_;
  qor::cdouble data_[lengths[0] * lengths[1] * lengths[2]] = {};
} plane(2), box(3);

}  // namespace

QOR_EXPORT void transform_for_ever() {
  transform& another = *new transform(3);              // never destroyed
  for (;;) another.run();
}
