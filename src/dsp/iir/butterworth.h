#pragma once

#include <vector>

#include "dsp/iir/filter.h"

namespace qelora::dsp {

/// A Butterworth low-pass or high-pass. Its order, 2 to 12 (to 10 in single precision), is the
/// lower the nearer the cut-off is to 0 Hz or to the Nyquist frequency.
template <typename Sample>
class BasicButterworthFilter final : public BasicIirFilter<Sample> {
 public:
  /// `type` is kLowPass or kHighPass. The cut-off must be above zero, and is clamped.
  bool Create(FilterType type, Sample cutoff_hz) override;

  /// The nearest cut-off that the present rate allows. In single precision, zero for a cut-off
  /// that is not above zero.
  Sample ClampFrequency(Sample cutoff_hz) const;

  /// The cut-off in Hz and the order of the last design.
  Sample frequency() const { return frequency_; }
  int order() const { return order_; }

  /// The order for corners that lie so far from each other and from both ends of the range, as a share of the rate.
  static int AutomaticOrder(Sample distance);

  /// Without automatic order, later designs are of second order.
  void set_auto_order(bool automatic) { auto_order_ = automatic; }

 private:
  std::vector<Biquad> DesignSections() override;

  Sample frequency_ = 0;
  int order_ = 2;
  bool auto_order_ = true;
};

extern template class BasicButterworthFilter<double>;
extern template class BasicButterworthFilter<float>;

using CIirFiltrInternalDouble = BasicButterworthFilter<double>;
using CIirFiltrInternal = BasicButterworthFilter<float>;

}  // namespace qelora::dsp
