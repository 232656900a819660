#include "analysis/syncaverage/accumulator.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "analysis/syncaverage/triggers.h"
#include "dsp/statistics.h"

namespace qelora::syncaverage {
namespace {

constexpr int kFewestSamples = 2;

std::int64_t FirstSample(const ShaftBlock& block) {
  return block.end - std::ssize(block.signal);
}

ShaftBlock Since(std::int64_t begin, ShaftBlock block) {
  const auto length = static_cast<std::size_t>(std::clamp<std::int64_t>(block.end - begin, 0, block.signal.size()));
  block.signal = block.signal.last(length);
  block.reference = block.reference.last(length);
  return block;
}

/// The number of the first sample from which on neither channel has a gap.
std::int64_t EndOfGap(const ShaftBlock& block) {
  return block.end -
         std::min(std::ssize(dsp::AfterLastGap(block.signal)), std::ssize(dsp::AfterLastGap(block.reference)));
}

/// The swing of a reference in all that a block holds of it, also before a gap: the first second of a slow shaft may
/// hold nothing but noise. Empty while there is too little.
std::optional<dsp::Extremes<float>> SwingOf(std::span<const float> reference, bool has_gap, std::size_t block_length) {
  constexpr int kLeastShare = 10;
  std::vector<float> present;
  if (has_gap) {
    std::ranges::copy_if(reference, std::back_inserter(present), [](float sample) { return std::isfinite(sample); });
    reference = present;
  }
  if (reference.size() <= block_length / kLeastShare) return std::nullopt;
  return dsp::MinMax(reference);
}

}  // namespace

std::optional<Average> SyncAccumulator::Process(const ShaftBlock& read) {
  const ShaftBlock present = Since(0, read);
  const std::int64_t first = EndOfGap(present);
  const bool has_gap = first > FirstSample(present);
  const std::optional<dsp::Extremes<float>> swing = SwingOf(present.reference, has_gap, read.reference.size());
  if (!swing) return std::nullopt;
  const std::int64_t last_end = std::exchange(last_end_, read.end);
  const bool joins = read.end >= last_end && FirstSample(read) <= last_end;
  if (!joins || (has_gap && last_trigger_.value_or(first) < first)) Restart();
  const ShaftBlock block = Since(first, present);
  const Triggers triggers(block.reference, dsp::Thresholds::ForSwing(*swing), plan_.edge);
  const bool stands = dsp::IsStandstill(block.reference, *swing, block.max_level, block.min_level);
  std::optional<Average> average;
  if (const std::optional<std::size_t> newest = stands ? std::nullopt : triggers.Newest()) {
    const std::int64_t trigger = first + static_cast<std::int64_t>(*newest);
    if (!last_trigger_) {
      last_trigger_ = trigger;
      revolution_start_ = static_cast<double>(trigger);
    } else if (trigger > *last_trigger_) {
      std::optional<std::size_t> from;
      if (*last_trigger_ >= first) from = *last_trigger_ - first;
      // None, when the same edge has moved with the block's thresholds.
      if (const int periods = triggers.CountPeriods(from, *newest); periods > 0) {
        Advance(block, trigger, periods);
        const bool is_over = interval_.elapsed_s + block.step_s / 2 >= plan_.averaging_s;
        if (is_over && interval_.has_turned) average = Finish(block.rate_hz);
      }
    }
  }
  if (last_trigger_) interval_.elapsed_s += block.step_s;
  return average;
}

void SyncAccumulator::Restart() {
  last_trigger_.reset();
  remainder_ = 0;
  interval_ = {};
}

void SyncAccumulator::Advance(const ShaftBlock& block, std::int64_t trigger, int periods) {
  const std::int64_t from = *std::exchange(last_trigger_, trigger);
  interval_.reference_periods += periods;
  interval_.reference_samples += trigger - from;

  const double per = plan_.ratio.per;
  const double turned = periods * plan_.ratio.turns;
  const double samples_per_unit = static_cast<double>(trigger - from) / turned;
  const double revolutions = std::floor((remainder_ + turned) / per);
  const auto end_of = [&](double revolution) {
    return static_cast<double>(from) + (revolution * per - remainder_) * samples_per_unit;
  };
  if (per * samples_per_unit >= kFewestSamples) {
    for (double revolution = 1; revolution <= revolutions; ++revolution) AddRevolution(block, end_of(revolution));
  } else if (revolutions > 0) {
    revolution_start_ = end_of(revolutions);
  }
  remainder_ += turned - revolutions * per;
  interval_.has_turned |= revolutions > 0;
}

void SyncAccumulator::AddRevolution(const ShaftBlock& block, double end) {
  const std::int64_t offset = std::llround(std::exchange(revolution_start_, end)) - FirstSample(block);
  const std::int64_t length = std::llround(end) - FirstSample(block) - offset;
  // Each derivative takes one sample more. The edge that follows a trigger has them.
  const int derivatives = std::max(analysis::Derivatives(plan_.integration), 0);
  if (offset < 0 || length < kFewestSamples || offset + length + derivatives > std::ssize(block.signal)) return;
  const std::span<const float> source = block.signal.subspan(offset, length + derivatives);
  samples_.assign(source.begin(), source.end());
  for (int pass = 0; pass < derivatives; ++pass) Differentiate(samples_, block.rate_hz);
  ResampleBlock(samples_, resampled_);
  for (int i = 0; i < kPeriodPoints; ++i) interval_.sum[i] += resampled_[i];
  ++interval_.revolutions;
}

Average SyncAccumulator::Finish(double rate_hz) {
  constexpr double kSecondsPerMinute = 60;
  const double span_s = static_cast<double>(interval_.reference_samples) / rate_hz;
  const double shaft_hz = static_cast<double>(interval_.reference_periods) / span_s * plan_.ratio.Value();
  std::vector<float> period, orders;
  if (interval_.revolutions > 0) {
    for (const double sum : interval_.sum) period.push_back(static_cast<float>(sum / interval_.revolutions));
    const int integrals = -analysis::Derivatives(plan_.integration);
    for (int pass = 0; pass < integrals; ++pass) Integrate(period, 1 / (shaft_hz * kPeriodPoints));
    orders = HarmonicLevels(period, plan_.orders, transform_);
  }
  interval_ = {};
  return {.period = std::move(period),
          .orders = std::move(orders),
          .speed_rpm = shaft_hz * kSecondsPerMinute,
          .end_s = static_cast<double>(*last_trigger_) / rate_hz,
          .span_s = span_s};
}

}  // namespace qelora::syncaverage
