#include "graphs/stripchart/row_meter.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dsp/crossings.h"
#include "dsp/statistics.h"
#include "server/shared/same_level.h"

namespace qelora::stripchart {

bool RowPlan::operator==(const RowPlan& other) const {
  using server::IsSameLevel;
  return kind == other.kind && (channel == other.channel || channel.id == other.channel.id) &&
         rate_hz == other.rate_hz && IsSameLevel(max_level, other.max_level) &&
         IsSameLevel(min_level, other.min_level) && reference == other.reference && shift == other.shift;
}

double PhaseReference::LagOf(std::span<const float> block, std::int64_t first) {
  if (block.size() != tuned_length_) {
    tuned_length_ = block.size();
    detector_.Tune(cycles_per_sample_, tuned_length_, dsp::WindowKind::kHamming);
  }
  const double cycles_before = std::fmod(cycles_per_sample_ * static_cast<double>(first), 1);
  return detector_.Detect(block).Phase(dsp::PhaseConvention::kLagOfCosine) + 2 * std::numbers::pi * cycles_before;
}

bool RowMeter::Add(std::span<const float> block, std::int64_t first) {
  using enum Kind;
  switch (plan_.kind) {
    case kRms:
    case kRmsDb:
    case kAmplitudeDb:
      AddMean(block);
      AddVariance(block);
      break;
    case kPeak:
    case kPeakDb:
      AddMean(block);
      AddExtremes(block);
      break;
    case kAmplitude:
    case kPeakToPeak:
    case kPeakToPeakDb:
      AddExtremes(block);
      break;
    case kDc:
    case kDcDb:
      AddMean(block);
      break;
    case kFrequency:
    case kRpm:
      if (!AddFrequency(block)) return false;
      break;
    case kPhase:
      sums_.direction += std::polar(1.0, phase_->LagOf(block, first));
      break;
  }
  ++sums_.blocks;
  return true;
}

bool RowMeter::AddLonger(std::span<const float> block, int factor) {
  const bool has_period = AddFrequency(block, factor, true);
  sums_.blocks += has_period;
  return has_period;
}

void RowMeter::AddStandstill() {
  ++sums_.blocks;
  pulse_swing_ = 0;
}

float RowMeter::TakePoint() {
  double value = sums_.blocks > 0 ? Value() : kGap;
  if (IsInDecibels(plan_.kind) && value != 0) value = 20 * std::log10(std::abs(value) / plan_.reference);
  Clear();
  return static_cast<float>(value);
}

void RowMeter::AddMean(std::span<const float> block) {
  const double mean = dsp::Mean(block);
  if (sums_.blocks == 0) sums_.first_mean = mean;
  const double drift = mean - sums_.first_mean;
  sums_.drift += drift;
  sums_.squared_drift += drift * drift;
}

void RowMeter::AddVariance(std::span<const float> block) {
  const double deviation = dsp::StandardDeviation(block);
  const auto count = static_cast<double>(block.size());
  sums_.variance += deviation * deviation * (count - 1) / count;
}

void RowMeter::AddExtremes(std::span<const float> block) {
  const auto [min, max] = dsp::MinMax(block);
  sums_.min = std::min(sums_.min, min);
  sums_.max = std::max(sums_.max, max);
}

bool RowMeter::AddFrequency(std::span<const float> block, int factor, bool must_go_on) {
  constexpr float kLargestRipple = 0.02f;  // Of the pulses.
  const dsp::Extremes<float> extremes = dsp::MinMax(block);
  const float swing = extremes.max - extremes.min;
  if (!dsp::PassesNoiseGate(extremes, plan_.max_level, plan_.min_level)) return false;
  if (swing < kLargestRipple * pulse_swing_) return false;
  if (plan_.kind == Kind::kRpm && (dsp::MayBeHum(extremes, plan_.max_level) ||
                                   dsp::IsStandstill(block, extremes, plan_.max_level, plan_.min_level))) {
    return false;
  }
  const std::optional<dsp::Cycles> cycles = dsp::CountCycles(block, dsp::Thresholds::ForSwing(extremes));
  if (!cycles) return false;
  const std::size_t quiet = block.size() - cycles->last;
  if (must_go_on && quiet * cycles->count > 2 * cycles->Length()) return false;
  // No block lies between the pulses of a fast signal. What is far weaker after them is another one, though no shaft.
  const bool is_slow = must_go_on || cycles->count < 2;
  pulse_swing_ = is_slow || plan_.kind == Kind::kRpm ? swing : 0;
  sums_.frequency_hz += cycles->PerSample() * plan_.rate_hz / factor;
  ++sums_.blocks_with_frequency;
  return true;
}

double RowMeter::Mean() const {
  return sums_.first_mean + sums_.drift / sums_.blocks;
}

double RowMeter::Rms() const {
  const double mean_drift = sums_.drift / sums_.blocks;
  return std::sqrt(std::max((sums_.variance + sums_.squared_drift) / sums_.blocks - mean_drift * mean_drift, 0.0));
}

double RowMeter::Frequency() const {
  return sums_.blocks_with_frequency > 0 ? sums_.frequency_hz / sums_.blocks_with_frequency : 0;
}

double RowMeter::Value() const {
  using enum Kind;
  const double span = double{sums_.max} - sums_.min;
  switch (plan_.kind) {
    case kRms:
    case kRmsDb:
      return Rms();
    case kAmplitude:
      return span / 2;
    case kAmplitudeDb:
      return std::numbers::sqrt2 * Rms();
    case kPeak:
    case kPeakDb:
      return std::max(sums_.max - Mean(), Mean() - sums_.min);
    case kPeakToPeak:
    case kPeakToPeakDb:
      return span;
    case kDc:
    case kDcDb:
      return Mean();
    case kFrequency:
      return Frequency();
    case kRpm:
      return 60 * Frequency();
    case kPhase:
      break;
  }
  return std::arg(sums_.direction) * 180 / std::numbers::pi;
}

}  // namespace qelora::stripchart
