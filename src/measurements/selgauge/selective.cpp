#include "measurements/selgauge/selective.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

#include "dsp/statistics.h"

namespace qelora::selgauge {
namespace {

/// How far before sample `edge`, in samples, the signal left the band. The two samples are joined by the sine about its
/// centre that has the signal's frequency: with few samples in a period a straight line would miss by a fifth.
double LeadOfCrossing(std::span<const float> block, std::size_t edge, const dsp::Thresholds& band, double radians) {
  const double mean = band.Centre();
  const double direction = block[edge] > mean ? 1 : -1;  // A fall is the rise of the mirrored signal.
  const double before = direction * (block[edge - 1] - mean);
  const double quadrature = (direction * (block[edge] - mean) - before * std::cos(radians)) / std::sin(radians);
  const double at_level = std::asin(std::clamp((band.upper - mean) / std::hypot(before, quadrature), -1.0, 1.0));
  const double lead = 1 - (at_level - std::atan2(before, quadrature)) / radians;
  return std::isfinite(lead) ? std::clamp(lead, 0.0, 1.0) : 0;
}

/// The RMS value of the sine that gives this component. Whole samples seldom make whole periods, and the sine's mirror
/// image at the negative frequency then adds up to a sample's share to it.
double RmsWithoutImage(const dsp::Component& component, double radians, std::size_t length) {
  const std::complex<double> found(component.cosine, -component.sine);
  const std::complex<double> leak =
      std::polar(1.0, -radians * (length - 1)) * std::sin(radians * length) / (length * std::sin(radians));
  if (!(std::abs(leak) < 0.5)) return component.Rms();  // At half the rate the two are one.
  return std::numbers::sqrt2 * std::abs(found - leak * std::conj(found)) / (1 - std::norm(leak));
}

}  // namespace

Reading SelectiveVoltmeter::MeasureFundamental(std::span<const float> block, double rate_hz, Reading previous) {
  const dsp::Extremes<float> extremes = dsp::MinMax(block);
  const auto thresholds = dsp::Thresholds::ForSwing(extremes, dsp::Mean(block));
  const auto cycles = dsp::CountFewCycles(block, thresholds);
  if (!cycles) {
    previous.peak = extremes.Peak();
    const bool stands = dsp::MayGoOn(block, thresholds, ++previous.repeats, previous.tuning.centre_hz / rate_hz);
    return stands ? previous : Reading{.peak = previous.peak};
  }
  const auto lead = [&](std::size_t edge) {
    return LeadOfCrossing(block, edge, thresholds, 2 * std::numbers::pi * cycles->PerSample());
  };
  const std::span<const float> window = cycles->Of(block);
  const auto read_over = [&](double span) -> Reading {
    const double per_sample = cycles->count / span;
    return {.rms = RmsWithoutImage(Detect(window, per_sample), 2 * std::numbers::pi * per_sample, window.size()),
            .peak = extremes.Peak(),
            .tuning = {.centre_hz = rate_hz * per_sample, .band_hz = rate_hz / span}};
  };
  const Reading reading = read_over(window.size() + (lead(cycles->first) - lead(cycles->last)));
  // Short pulses are no sine, and the height of one says nothing of when it rose.
  const bool is_sine_like = std::numbers::sqrt2 * reading.rms > (extremes.max - extremes.min) / 4;
  return is_sine_like ? reading : read_over(window.size());
}

Reading SelectiveVoltmeter::MeasureAt(const Tuning& tuning, std::span<const float> block, double rate_hz) {
  Reading reading{.peak = dsp::MinMax(block).Peak(), .tuning = tuning};
  if (tuning.centre_hz <= 0) return reading;
  // A band is kept as a float. Its rounding must not cost a sample: 0.1f lies a little above a tenth.
  const double length = tuning.band_hz > 0 ? static_cast<float>(rate_hz / tuning.band_hz) : block.size();
  const auto window = block.first(static_cast<std::size_t>(std::min<double>(length, block.size())));
  reading.rms = Detect(window, tuning.centre_hz / rate_hz).Rms();
  return reading;
}

dsp::Component SelectiveVoltmeter::Detect(std::span<const float> window, double cycles_per_sample) {
  if (window.empty()) return {};
  // Unless the window holds whole periods, a constant leaks into the component.
  const auto mean = static_cast<float>(dsp::Mean(window));
  centred_.resize(window.size());
  std::ranges::transform(window, centred_.begin(), [mean](float sample) { return sample - mean; });
  detector_.Tune(cycles_per_sample, centred_.size());
  return detector_.Detect(centred_);
}

}  // namespace qelora::selgauge
