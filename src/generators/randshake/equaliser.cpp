#include "generators/randshake/equaliser.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"

namespace qelora::randshake {
namespace {

constexpr double kLineInertia = 6;
constexpr double kLeastLineStep = 0.9;
constexpr double kLargestLineStep = 1.2;
/// A line that a foreign signal has pushed down must be able to come back.
constexpr float kLeastShape = 1e-5f;
constexpr int kNeighbourLines = 8;
/// mV²/Hz; it keeps the ratio finite in silence.
constexpr double kDriveFloor = 0.001;

/// The geometric mean of the steps on both sides of the window. A step of 0 marks a line without one.
float StepAround(const LineRange& window, std::span<const float> steps) {
  const LineRange around{std::max(window.first - kNeighbourLines, 0),
                         std::min(window.end + kNeighbourLines, static_cast<int>(steps.size()))};
  double product = 1;
  int count = 0;
  for (const float step : around.Of(steps)) {
    if (step == 0) continue;
    product *= step;
    ++count;
  }
  return count == 0 ? 1 : static_cast<float>(std::pow(product, 1.0 / count));
}

}  // namespace

void EqualiseDriveShape(std::span<const float> measured, std::span<const float> target, double level,
                        std::span<const LineRange> under_tones, std::span<float> shape) {
  std::vector<float> measured_steps(shape.size());
  for (std::size_t line = 0; line < shape.size(); ++line) {
    if (shape[line] == 0 || !(measured[line] > 0)) continue;
    const double step = (level * target[line] / measured[line] - 1) / kLineInertia + 1;
    measured_steps[line] = static_cast<float>(std::clamp(step, kLeastLineStep, kLargestLineStep));
  }
  for (const LineRange& window : under_tones) std::ranges::fill(window.Of(std::span(measured_steps)), 0);

  // The steps do not average 1, so lines that merely stood still would fade away beside the others.
  std::vector<float> steps = measured_steps;
  for (const LineRange& window : under_tones) {
    std::ranges::fill(window.Of(std::span(steps)), StepAround(window, measured_steps));
  }
  for (std::size_t line = 0; line < shape.size(); ++line) {
    if (shape[line] > 0 && steps[line] > 0) shape[line] = std::max(shape[line] * steps[line], kLeastShape);
  }
  NormaliseDriveShape(shape);
}

void NormaliseDriveShape(std::span<float> shape) {
  if (const double spread = dsp::StandardDeviation(shape); spread > 0)
    dsp::Scale(shape, static_cast<float>(1 / spread));
}

double TransferRatio(std::span<const float> response, std::span<const float> drive, std::span<const float> target) {
  std::size_t line = std::ranges::find_if(target, [](float density) { return density > 0; }) - target.begin();
  double sum = 0;
  int count = 0;
  for (; line < target.size() && target[line] > 0; ++line, ++count) {
    sum += std::sqrt(response[line] / (drive[line] + kDriveFloor));
  }
  return count == 0 ? 0 : 1000 * sum / count;
}

}  // namespace qelora::randshake
