#include "generators/sweepshake/correction.h"

#include <algorithm>
#include <cmath>

namespace qelora::sweepshake {
namespace {

constexpr double kGlideFromShare = 0.6;
/// Below it the drive is too weak for its measured amplitude to be trusted.
constexpr double kGlideFromAttenuation = 0.001;
constexpr double kGlideAim = 1.05;
constexpr double kGlideCycles = 39;
constexpr double kMostTrackingFactor = 1.11;

double CycleWeight(double cycle_s) {
  constexpr struct {
    double longer_than_s;
    double weight;
  } kWeights[] = {{0.16, 0.8}, {0.08, 1}, {0.04, 1.4}, {0.02, 2}, {0.01, 2.8}};
  for (const auto& [longer_than_s, weight] : kWeights) {
    if (cycle_s > longer_than_s) return weight;
  }
  return 3.6;
}

}  // namespace

double ApproachFactor(const LoopState& state, double ramp_up) {
  const double share = state.measured_g / state.required_g;
  if (share <= kGlideFromShare || state.attenuation <= kGlideFromAttenuation) {
    // Noise above the level must not make the rise any faster.
    return std::pow(ramp_up, state.cycle_s * std::min(std::abs(1.5 - share), 1.5));
  }
  const double aim = state.drive_share * kGlideAim / share;
  return (aim / state.attenuation - 1) / (kGlideCycles / ramp_up) + 1;
}

double TrackingFactor(const LoopState& state, double control) {
  const double error = state.required_g / state.measured_g - 1;
  return std::min(error / (control * CycleWeight(state.cycle_s)) + 1, kMostTrackingFactor);
}

}  // namespace qelora::sweepshake
