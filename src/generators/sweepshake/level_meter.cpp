#include "generators/sweepshake/level_meter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/statistics.h"
#include "generators/sweepshake/references.h"

namespace qelora::sweepshake {
namespace {

using shaker::Method;
using shaker::ReadResult;
using shaker::Role;

constexpr std::size_t kFilterTaps = 256;
/// Room for the filter to start up in.
constexpr double kSpareSamples = 512;
constexpr int kFewestPeriods = 2;
/// Beside the whole periods, as they end with the last crossing in the block.
constexpr double kSparePeriods = 0.5;
constexpr double kLongestPeriodSamples = 25'000;
constexpr double kLongestBlock = (kFewestPeriods + kSparePeriods) * kLongestPeriodSamples + kSpareSamples;
constexpr double kShortestPeriodsS = 0.02;
/// Of a sine.
constexpr double kPeakPerRms = 1.414;
/// In the sensor's unit. It keeps the loop from dividing by 0.
constexpr double kLeastLevel = 0.001;

std::vector<float> LevelFilter(double highest_hz, double rate_hz) {
  const double cutoff_hz = std::min(1.2 * highest_hz + 2 * rate_hz / kFilterTaps, rate_hz / 2 - 1);
  return dsp::FirLowPass(cutoff_hz / rate_hz, kFilterTaps, dsp::WindowKind::kBlackmanStandard);
}

template <typename Value>
double AmplitudeByRms(std::span<const Value> periods) {
  return dsp::StandardDeviation(periods) * kPeakPerRms;
}

}  // namespace

bool IsMeasurable(double frequency_hz, double rate_hz) {
  return frequency_hz >= rate_hz / kLongestPeriodSamples && frequency_hz <= SwingMeter::kHighestShare * rate_hz;
}

int PeriodsPerBlock(double frequency_hz) {
  const int periods =
      std::max(kFewestPeriods, static_cast<int>(std::pow(std::max(std::log(frequency_hz) - 0.1, 0.0), 2)));
  return periods / frequency_hz < kShortestPeriodsS ? 1 + static_cast<int>(kShortestPeriodsS * frequency_hz) : periods;
}

LevelMeter::LevelMeter(shaker::Port& port, double highest_hz, double reference_mv)
    : port_(port),
      rate_hz_(port.Rate(port.Echo())),
      reference_mv_(reference_mv),
      filter_(LevelFilter(highest_hz, rate_hz_)) {}

double LevelMeter::BlockSeconds(double frequency_hz) const {
  return static_cast<double>(BlockLength(frequency_hz)) / rate_hz_;
}

std::optional<double> LevelMeter::MeasureDrive(double frequency_hz, double end_s) {
  end_s_ = end_s;
  frequency_hz_ = frequency_hz;
  is_filtered_ = true;
  block_.resize(BlockLength(frequency_hz));
  if (!Read(port_.Echo(), block_) || !ReadReferences()) return std::nullopt;
  filter_.Filter(block_, block_);
  if (!FindPeriods(PeriodsPerBlock(frequency_hz))) return std::nullopt;
  const double amplitude_mv = AmplitudeByRms(Periods(block_));
  return amplitude_mv > 0 ? std::optional(amplitude_mv) : std::nullopt;
}

void LevelMeter::TakeLastSecond(double frequency_hz, double end_s) {
  end_s_ = end_s;
  frequency_hz_ = frequency_hz;
  is_filtered_ = false;
  block_.resize(static_cast<std::size_t>(rate_hz_));
  const double share = frequency_hz >= 1 ? std::floor(frequency_hz) / frequency_hz : 1;
  first_ = 0;
  count_ = static_cast<std::size_t>(share * static_cast<double>(block_.size()));
  // The reference channels are still silent, and would find no noise at all.
  sine_.resize(count_);
  cosine_.resize(count_);
  for (std::size_t i = 0; i < count_; ++i) {
    const double phase = 2 * std::numbers::pi * frequency_hz * static_cast<double>(i) / rate_hz_;
    sine_[i] = static_cast<float>(reference_mv_ * std::sin(phase));
    cosine_[i] = static_cast<float>(reference_mv_ * std::cos(phase));
  }
}

std::optional<Reading> LevelMeter::Measure(const shaker::CHANNELINFO& sensor) {
  if (!Read(sensor.id, block_)) return std::nullopt;
  shaker::SubtractOffset(block_, dsp::Mean(block_));
  if (is_filtered_) filter_.Filter(block_, block_);
  const std::span<const float> periods = Periods(block_);
  const double gravities = shaker::GravitiesPerUnit(sensor.unit);
  const auto in_g = [&](double level) { return std::max(level, kLeastLevel) * gravities; };

  Reading reading{.is_overloaded = last_read_ == ReadResult::kClipped};
  if (sensor.role == Role::kControl || sensor.method == Method::kSelective) {
    const double selective = SelectiveAmplitude(periods);
    reading.level_g = reading.selective_g = in_g(selective);
    reading.is_answer = selective > std::max(kLeastLevel, AmplitudeByRms(periods) / 2);
  }
  if (sensor.method == Method::kRms) reading.level_g = in_g(AmplitudeByRms(periods));
  if (sensor.method == Method::kPeak) reading.level_g = in_g(swing_.HalfSwing(periods, frequency_hz_ / rate_hz_));
  if (sensor.GuardsShaker()) {
    // The block ends within a period, so its mean is not the sensor's offset; that of the whole periods is.
    integrator_.Integrate(periods, dsp::Mean(periods), gravities, rate_hz_);
    reading.velocity_mm_s = AmplitudeByRms(integrator_.VelocityMmS());
    reading.displacement_mm = AmplitudeByRms(integrator_.DisplacementMm());
  }
  return std::isfinite(reading.level_g) ? std::optional(reading) : std::nullopt;
}

std::size_t LevelMeter::BlockLength(double frequency_hz) const {
  const double periods = PeriodsPerBlock(frequency_hz) + std::max(std::log(frequency_hz), kSparePeriods);
  return static_cast<std::size_t>(std::min(periods * rate_hz_ / frequency_hz + kSpareSamples, kLongestBlock));
}

bool LevelMeter::Read(shaker::ChannelId channel, std::span<float> samples) {
  last_read_ = port_.Read(channel, end_s_, samples);
  return IsUnbroken(last_read_);
}

bool LevelMeter::ReadReferences() {
  sine_.resize(block_.size());
  cosine_.resize(block_.size());
  return Read(port_.Published(kSineReference), sine_) && Read(port_.Published(kCosineReference), cosine_);
}

/// The last whole periods, at most so many; false when there is none.
bool LevelMeter::FindPeriods(int most) {
  const auto is_crossing = [&](std::size_t i) { return (block_[i] < 0) != (block_[i - 1] < 0); };
  // Before it the filter is still starting up.
  constexpr std::size_t kEarliest = kFilterTaps;
  std::size_t last = block_.size() - 1;
  while (last > kEarliest && !is_crossing(last)) --last;
  first_ = last;
  for (std::size_t i = last - 1; i >= kEarliest && most > 0; --i) {
    if (!is_crossing(i) || (block_[i] < 0) != (block_[last] < 0)) continue;
    first_ = i;
    --most;
  }
  count_ = last - first_ + 1;
  return first_ < last;
}

std::span<const float> LevelMeter::Periods(const std::vector<float>& block) const {
  return std::span(block).subspan(first_, count_);
}

double LevelMeter::SelectiveAmplitude(std::span<const float> periods) const {
  const double in_phase = dsp::DotProduct(periods, Periods(sine_)) / reference_mv_;
  const double quadrature = dsp::DotProduct(periods, Periods(cosine_)) / reference_mv_;
  return std::sqrt(2 * (in_phase * in_phase + quadrature * quadrature)) / static_cast<double>(count_) * kPeakPerRms;
}

}  // namespace qelora::sweepshake
