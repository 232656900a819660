#pragma once

#include <vector>

#include "dsp/iir/filter.h"

// DC removal, differentiation and integration.

namespace qelora::dsp {

/// A fourth-order high-pass at 1/30 Hz, or at a 100,000th of the rate when that is higher, but never above 0.25 Hz.
class CIirFiltrNoDCDouble final : public CCustomIirFiltrDouble {
 public:
  /// `type` must be kDcRemoval; the frequency is not used.
  bool Create(FilterType type, double frequency_hz = 0) override;

 private:
  std::vector<Biquad> DesignSections() override;
};

/// One fixed section: pass-through, a central or second difference, or a trapezoid integral.
class CIirFiltrSimpleDouble final : public CCustomIirFiltrDouble {
 public:
  /// `type` is kPassThrough, a derivative or an integral; the frequency is not used.
  bool Create(FilterType type, double frequency_hz = 0) override;

 private:
  std::vector<Biquad> DesignSections() override;
};

/// Single or double integration that does not drift: DC is removed before and after each integral.
/// The unit's gain is applied once.
class CIirFiltrSmartIntDouble final : public CCustomIirFiltrDouble {
 public:
  /// Builds the chain; `type` is one of kSingleChain to kDoubleChainOfMetres.
  bool SetMode(FilterType type);

 private:
  std::vector<Biquad> DesignSections() override;
};

}  // namespace qelora::dsp
