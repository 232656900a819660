#pragma once

#include <span>

#include "dsp/iir/butterworth.h"

namespace qelora::dsp {

/// A band-pass (a Butterworth high-pass, then a low-pass) or a Butterworth band-stop, through which
/// nothing comes at the geometric mean of its edges. It is used as filter.h describes.
template <typename Sample>
class BasicBandFilter {
 public:
  bool SetSampleFreq(const Sample* rate_hz);

  /// `type` is kBandPass or kBandStop. An edge that is not above zero switches its section off;
  /// the others are clamped.
  bool SetBand(Sample low_hz, Sample high_hz, FilterType type = FilterType::kBandPass);

  /// The closer the edges, the less do two sections narrow the band, and the more they lower its centre. When `joined`,
  /// later band-passes that would lose over 1 % there are a single Butterworth design of at least the fourth order.
  void set_joins_narrow_pass(bool joined) { joins_narrow_pass_ = joined; }

  /// The nearest edge that the present rate allows.
  Sample ClampFrequency(Sample edge_hz) const { return high_pass_.ClampFrequency(edge_hz); }

  bool ReCreate();
  void Clear() { ready_ = false; }

  bool Filter(std::span<const Sample> in, std::span<Sample> out);
  bool FilterInPlace(std::span<Sample> samples) { return Filter(samples, samples); }

  /// See `Cascade::BeginAt`.
  double BeginAt(double level);

  bool ready() const { return ready_; }
  FilterType type() const { return type_; }

  /// The sections tell the edges in use. One that is switched off is not ready. Where a single design takes the place
  /// of both, as in a band-stop, both edges have slopes of `joint_order`, which is 0 elsewhere.
  const BasicButterworthFilter<Sample>& high_pass() const { return high_pass_; }
  const BasicButterworthFilter<Sample>& low_pass() const { return low_pass_; }
  int joint_order() const { return static_cast<int>(joint_.size()); }

 private:
  void DesignJoint();

  const Sample* rate_hz_ = nullptr;
  BasicButterworthFilter<Sample> high_pass_;
  BasicButterworthFilter<Sample> low_pass_;
  Cascade joint_;  ///< Takes the place of both sections.
  bool joins_narrow_pass_ = false;
  FilterType type_ = FilterType::kBandPass;
  bool ready_ = false;
};

extern template class BasicBandFilter<double>;
extern template class BasicBandFilter<float>;

using CIirFiltrBandDouble = BasicBandFilter<double>;
using CIirFiltrBand = BasicBandFilter<float>;

}  // namespace qelora::dsp
