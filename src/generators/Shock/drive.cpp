#include "generators/Shock/drive.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/arithmetic.h"
#include "generators/common/shocks/engine/series_law.h"

namespace qelora::shock {
namespace {

/// The rising side, as the cube of a sine.
std::vector<float> BuildTaper(std::size_t length) {
  std::vector<float> taper(length);
  for (std::size_t i = 0; i < length; ++i) {
    taper[i] = static_cast<float>(std::pow(std::sin(std::numbers::pi / 2 * double(i) / double(length)), 3));
  }
  return taper;
}

}  // namespace

std::vector<float> SynthesiseDrive(std::span<const float> pulse, const shaker::InverseResponse& inverse,
                                   std::size_t longest_cycle) {
  const std::size_t bins = inverse.magnitude.size();
  dsp::RealFft reference(2 * bins);
  std::ranges::copy(pulse, reference.Samples().begin());
  const std::span<const std::complex<float>> required = reference.Forward();

  // Both transforms have their bins at the same frequencies.
  dsp::RealFft output(shaker::kShockRateRatio * reference.Length());
  const std::size_t slowest = std::min(reference.Length() / longest_cycle, bins - 1);
  for (std::size_t bin = 0; bin < bins; ++bin) {
    const float most = bin < slowest ? inverse.magnitude[slowest] : inverse.magnitude[bin];
    output.Bins()[bin] = required[bin] * std::polar(std::min(inverse.magnitude[bin], most), inverse.phase[bin]);
  }
  std::vector<float> taper = BuildTaper(shaker::kShockRateRatio * pulse.size() / 8);
  const std::span<float> drive = output.Inverse().first(8 * taper.size());
  dsp::Scale(drive, shaker::kShockRateRatio);  // The longer inverse transform has divided by that too much.
  dsp::Multiply(drive.first(taper.size()), taper);
  std::ranges::reverse(taper);
  dsp::Multiply(drive.last(taper.size()), taper);
  return {drive.begin(), drive.end()};
}

}  // namespace qelora::shock
