#include "analysis/crossoctave/result.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "analysis/common/level_scale.h"
#include "dsp/arithmetic.h"

namespace qelora::crossoctave {
namespace {

using analysis::CrossPoint;
using analysis::Quantity;

std::vector<float> Levels(std::vector<float> powers, const Presentation& presentation) {
  // A silent band has a level too.
  const analysis::LevelScale scale{presentation.y_scale, presentation.reference, std::numeric_limits<float>::min()};
  scale.ToLevels(powers, powers);
  return powers;
}

std::vector<float> SignedLevel(const std::vector<float>& parts, const Presentation& presentation) {
  std::vector<float> sizes(parts.size());
  std::ranges::transform(parts, sizes.begin(), [](float part) { return std::abs(part); });
  std::vector<float> levels = Levels(std::move(sizes), presentation);
  std::ranges::transform(levels, parts, levels.begin(),
                         [](float level, float part) { return level <= 0 ? 0 : std::copysign(level, part); });
  return levels;
}

}  // namespace

Result::Result(const analysis::CrossBands& average) : magnitude_(average.magnitude), spectrum_(magnitude_.size()) {
  spectrum_.s11 = average.first;
  spectrum_.s22 = average.second;
  for (std::size_t band = 0; band < magnitude_.size(); ++band) {
    spectrum_.s12[band] = {average.real[band], average.imaginary[band]};
  }
}

std::vector<float> Result::Curve(Quantity quantity, const Presentation& presentation) const {
  if (quantity == Quantity::kReal) return SignedLevel(spectrum_.Curve(&CrossPoint::Real), presentation);
  if (quantity == Quantity::kImaginary) return SignedLevel(spectrum_.Curve(&CrossPoint::Imaginary), presentation);
  if (quantity == Quantity::kPhase) return spectrum_.Curve(&CrossPoint::PhaseDegrees);
  if (quantity == Quantity::kCoherence) return spectrum_.Curve(&CrossPoint::Coherence);

  std::vector<float> levels = Levels(magnitude_, presentation);
  if (presentation.floor) dsp::ClampBelow(levels, *presentation.floor);
  return levels;
}

}  // namespace qelora::crossoctave
