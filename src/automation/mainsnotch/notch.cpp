#include "automation/mainsnotch/notch.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "dsp/statistics.h"

namespace qelora::mainsnotch {

Notch::Notch(double rate_hz, std::size_t block_length, std::size_t step)
    : rate_hz_(rate_hz), step_(step), tracker_(rate_hz, block_length, static_cast<double>(step) / rate_hz) {}

std::optional<Mains> Notch::Clean(std::span<float> block, const Lengths& lengths) {
  constexpr double kShortestAveragingS = 0.5;
  const double wanted = std::max(lengths.averaging_s, kShortestAveragingS) * rate_hz_;
  const std::span<const float> averaged = block.last(static_cast<std::size_t>(std::min<double>(wanted, block.size())));
  // The frequency is known sooner after a gap than the shape.
  if (!dsp::AllFinite(block.last(std::max(tracker_.SamplesUsed(), NewPart(block).size())))) {
    Reset();
    return std::nullopt;
  }
  const std::optional<Mains> mains = tracker_.Track(block, lengths.frequency_steps);
  if (!mains || !dsp::AllFinite(averaged)) return std::nullopt;
  const double period = rate_hz_ / mains->frequency_hz;
  AverageShape(averaged, period);
  SubtractShape(NewPart(block), period);
  return mains;
}

void Notch::AverageShape(std::span<const float> signal, double period) {
  const int newest = static_cast<int>(signal.size()) - 1;
  const int periods = std::max(static_cast<int>(static_cast<double>(signal.size()) / period), 1);
  const double spacing = period / kShapePoints;
  shape_.fill(0);
  for (int cycle = 0; cycle < periods; ++cycle) {
    for (int point = 0; point < kShapePoints; ++point) {
      const double age = cycle * period + point * spacing;
      const int whole = static_cast<int>(age);
      const double later = signal[std::max(newest - whole, 0)], earlier = signal[std::max(newest - whole - 1, 0)];
      shape_[point] += later + (earlier - later) * (age - whole);
    }
  }
  const double mean = std::reduce(shape_.begin(), shape_.end()) / kShapePoints;
  for (double& value : shape_) value = (value - mean) / periods;
  shape_.back() = shape_.front();
}

void Notch::SubtractShape(std::span<float> signal, double period) const {
  for (std::size_t age = 0; age < signal.size(); ++age) {
    const double cycles = static_cast<double>(age) / period;
    const double position = (cycles - std::floor(cycles)) * kShapePoints;
    const int point = std::min(static_cast<int>(position), kShapePoints - 1);
    signal[signal.size() - 1 - age] -=
        static_cast<float>(std::lerp(shape_[point], shape_[point + 1], position - point));
  }
}

}  // namespace qelora::mainsnotch
