#include "measurements/vibgauge/vibration.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "dsp/statistics.h"

namespace qelora::vibgauge {
namespace {

using dsp::FilterType;

constexpr double kUnknown = std::numeric_limits<double>::infinity();
/// The result of a read that delivered something that is no number.
constexpr int kNotNumbers = 1;

}  // namespace

Band Band::LimitedTo(double rate_hz) const {
  dsp::CIirFiltrBandDouble filter;
  if (!filter.SetSampleFreq(&rate_hz)) return *this;
  return {filter.ClampFrequency(low_hz), filter.ClampFrequency(high_hz)};
}

VibrationChain::VibrationChain(double rate_hz, AccelerationUnit unit, const Band& band, int blocks_per_reading)
    : rate_hz_(rate_hz), blocks_per_reading_(blocks_per_reading) {
  for (dsp::CIirFiltrBandDouble& filter : bands_) {
    filter.SetSampleFreq(&rate_hz_);
    filter.SetBand(band.low_hz, band.high_hz);
  }
  to_velocity_.SetSampleFreq(&rate_hz_);
  to_velocity_.SetMode(unit == AccelerationUnit::kG ? FilterType::kSingleChainOfG : FilterType::kSingleChainOfMetres);
  to_displacement_.SetSampleFreq(&rate_hz_);
  to_displacement_.SetMode(FilterType::kSingleChain);
}

std::optional<VibrationChain::Reading> VibrationChain::Take(std::span<double> block, int read_result, const Tap& tap) {
  // One infinite sample, such as another meter publishes for a lost block, would stay in the filters for ever.
  if (read_result == 0 && !std::isfinite(dsp::SumOfSquares(block))) read_result = kNotNumbers;
  if (read_result == 0) {
    interval_.samples += block.size();
  } else {
    std::ranges::fill(block, kUnknown);
  }
  for (const Quantity quantity : {kAcceleration, kVelocity, kDisplacement}) {
    if (read_result == 0) Accumulate(quantity, block);
    if (tap) tap(quantity, block);
  }
  interval_.read_result |= read_result;
  if (++interval_.blocks < blocks_per_reading_) return std::nullopt;
  Reading reading = interval_.Finish();
  reading.age_s = samples_before_interval_ / rate_hz_;
  samples_before_interval_ += std::exchange(interval_, {}).samples;
  return reading;
}

/// `block` holds the quantity before this one, and then this one.
void VibrationChain::Accumulate(Quantity quantity, std::span<double> block) {
  if (quantity == kVelocity) to_velocity_.FilterInPlace(block);
  if (quantity == kDisplacement) to_displacement_.FilterInPlace(block);
  bands_[quantity].FilterInPlace(block);
  interval_.peak[quantity] = std::max(interval_.peak[quantity], dsp::MinMax(block).Peak());
  interval_.squares[quantity] += dsp::SumOfSquares(block);
}

VibrationChain::Reading VibrationChain::Interval::Finish() const {
  Reading reading{.peak = peak, .read_result = read_result};
  if (samples == 0) {
    reading.peak.fill(kUnknown);
    reading.rms.fill(kUnknown);
  } else {
    std::ranges::transform(squares, reading.rms.begin(), [this](double sum) { return std::sqrt(sum / samples); });
  }
  return reading;
}

}  // namespace qelora::vibgauge
