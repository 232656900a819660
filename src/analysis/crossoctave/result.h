#pragma once

#include <optional>
#include <vector>

#include "analysis/bands/band_bank.h"
#include "analysis/common/cross_spectrum.h"
#include "analysis/common/options.h"
#include "analysis/windows/spectrum_info.h"

namespace qelora::crossoctave {

/// The curves of a result, in the order in which a unit host gets them.
inline constexpr analysis::Quantity kQuantities[] = {analysis::Quantity::kLevel, analysis::Quantity::kReal,
                                                     analysis::Quantity::kImaginary, analysis::Quantity::kPhase,
                                                     analysis::Quantity::kCoherence};

/// How the averages become the levels that are shown.
struct Presentation {
  analysis::YScale y_scale = analysis::YScale::kDecibel;
  float reference = 0;
  /// Lower levels of the main curve are raised to this one.
  std::optional<float> floor = {};
};

/// A completed average, and the curves that are drawn of it.
class Result {
 public:
  /// Silence.
  explicit Result(std::size_t bands = 0) : magnitude_(bands), spectrum_(bands) {}
  explicit Result(const analysis::CrossBands& average);

  const analysis::CrossSpectrum& spectrum() const { return spectrum_; }

  /// The main curve is the level of the mean magnitude. The real and imaginary parts are levels too, with the sign of
  /// the part; in decibels they are 0 below the reference.
  std::vector<float> Curve(analysis::Quantity quantity, const Presentation& presentation) const;

 private:
  std::vector<float> magnitude_;
  analysis::CrossSpectrum spectrum_;
};

}  // namespace qelora::crossoctave
