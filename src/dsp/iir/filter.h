#pragma once

#include <span>
#include <vector>

#include "dsp/iir/cascade.h"

// What all recursive filters share. Each is used in the same order:
//
//   CIirFiltrInternalDouble low_pass;
//   low_pass.SetSampleFreq(&rate_hz);
//   low_pass.Create(FilterType::kLowPass, 1000);  // the design call of its class
//   low_pass.FilterInPlace(block);                // for each block; memory carries over
//   low_pass.ReCreate();                          // after a gap, or when rate_hz has changed
//
// Every design starts from rest. A failure is reported as false, and a filter whose design failed
// is not ready and leaves samples alone. Filtering allocates nothing. There are no locks.

namespace qelora::dsp {

enum class FilterType {
  kPassThrough = 0,
  kDcRemoval = 1,
  kFirstDerivative = 2,
  kSecondDerivative = 3,
  kIntegral = 4,
  kIntegralOfG = 5,       ///< Times 9807: from g to mm/s.
  kIntegralOfMetres = 6,  ///< Times 1000: from m/s^2 to mm/s.
  kSingleChain = 7,       ///< The chains are the three integrals with DC removal.
  kSingleChainOfG = 8,
  kSingleChainOfMetres = 9,
  kDoubleChain = 10,
  kDoubleChainOfG = 11,
  kDoubleChainOfMetres = 12,
  kLowPass = 13,
  kHighPass = 14,
  kBandPass = 15,
  kBandStop = 16,
  kEnvelope = 17,
  kWeighting = 18,
  kFractionalOctave = 19,
  kNoDesign = 20,
};

/// The base of the filters that are one series of sections. `Sample` is float or double.
template <typename Sample>
class BasicIirFilter {
 public:
  virtual ~BasicIirFilter() = default;

  /// Every design reads the rate anew through this pointer, which must stay valid. True when the
  /// rate is above zero; the pointer is kept either way.
  bool SetSampleFreq(const Sample* rate_hz) {
    rate_hz_ = rate_hz;
    return rate() > 0;
  }

  /// Designs the filter, in the classes that are described by a type and a frequency. The base
  /// accepts only kNoDesign, which it records.
  virtual bool Create(FilterType type, Sample /*frequency_hz*/) {
    if (type != FilterType::kNoDesign) return false;
    type_ = type;
    return true;
  }

  /// Repeats the last design at the present rate, from rest. False when the filter is not ready.
  bool ReCreate() { return ready_ && type_ != FilterType::kNoDesign && Design(); }

  /// Drops the design: the filter is not ready until the next one.
  void Clear() { ready_ = false; }

  /// `out` is at least as long as `in`.
  bool Filter(std::span<const Sample> in, std::span<Sample> out) {
    if (ready_) cascade_.Process(in, out);
    return ready_;
  }
  bool FilterInPlace(std::span<Sample> samples) { return Filter(samples, samples); }

  /// See `Cascade::BeginAt`.
  double BeginAt(double level) { return ready_ ? cascade_.BeginAt(level) : level; }

  bool ready() const { return ready_; }
  FilterType type() const { return type_; }
  /// A copy of the sections and their memory; none unless the filter is ready.
  Cascade cascade() const { return ready_ ? cascade_ : Cascade(); }

 protected:
  BasicIirFilter() = default;
  BasicIirFilter(const BasicIirFilter&) = default;
  BasicIirFilter& operator=(const BasicIirFilter&) = default;

  Sample rate() const { return rate_hz_ ? *rate_hz_ : 0; }

  /// Records `type` and designs the filter; returns whether it is ready.
  bool DesignAs(FilterType type) {
    type_ = type;
    return Design();
  }

  /// Ends a design call that was given a type of another class.
  bool Refuse() {
    Clear();
    return false;
  }

 private:
  /// The sections for the recorded parameters at the present rate, which is above zero; none when
  /// there is no such filter. It may adjust the parameters to the rate.
  virtual std::vector<Biquad> DesignSections() = 0;

  bool Design() {
    const std::vector<Biquad> sections = rate() > 0 ? DesignSections() : std::vector<Biquad>{};
    cascade_ = Cascade(sections);
    ready_ = !sections.empty();
    return ready_;
  }

  Cascade cascade_;
  bool ready_ = false;
  FilterType type_ = FilterType::kPassThrough;
  const Sample* rate_hz_ = nullptr;
};

using CCustomIirFiltrDouble = BasicIirFilter<double>;
using CCustomIirFiltr = BasicIirFilter<float>;

}  // namespace qelora::dsp
