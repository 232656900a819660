#include "analysis/syncaverage/accumulator.h"

#include <algorithm>
#include <cmath>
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

/// The first sample that may count for the reference's swing; empty while there are too few. Before a channel began it
/// reads as zeros, which do no harm to a signal that comes back to zero.
std::optional<std::int64_t> FindBegin(const ShaftBlock& block) {
  constexpr int kLeastShare = 10;  // Less than this part of a block may hold nothing but noise.
  const auto onset = std::ranges::find_if(block.reference, [](float sample) { return sample != 0; });
  const std::int64_t silence = onset - block.reference.begin();
  const std::int64_t begin = std::max<std::int64_t>(FirstSample(block) + silence, 0);
  if (block.end - begin <= std::ssize(block.reference) / kLeastShare) return std::nullopt;
  const auto [min, max] = dsp::MinMax(Since(begin, block).reference);
  return min > 0 || max < 0 ? begin : std::max<std::int64_t>(FirstSample(block), 0);
}

}  // namespace

std::optional<Average> SyncAccumulator::Process(const ShaftBlock& read) {
  if (!begin_) begin_ = FindBegin(read);
  if (!begin_) return std::nullopt;
  const ShaftBlock block = Since(*begin_, read);
  const Triggers triggers(block.reference, plan_.edge);
  const std::int64_t first = FirstSample(block);
  std::optional<Average> average;
  if (const std::optional<std::size_t> newest = triggers.Newest()) {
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
        if (interval_.elapsed_s + block.step_s / 2 >= plan_.averaging_s) average = Finish(block.rate_hz);
      }
    }
  }
  if (last_trigger_) interval_.elapsed_s += block.step_s;
  return average;
}

void SyncAccumulator::Restart() {
  begin_.reset();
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
}

void SyncAccumulator::AddRevolution(const ShaftBlock& block, double end) {
  const double start = std::exchange(revolution_start_, end);
  const std::int64_t offset = std::llround(start) - FirstSample(block);
  const std::int64_t length = std::llround(end - start);
  if (offset < 0 || length < kFewestSamples || offset + length > std::ssize(block.signal)) return;
  ResampleBlock(block.signal.subspan(offset, length), resampled_);
  for (int i = 0; i < kPeriodPoints; ++i) interval_.sum[i] += resampled_[i];
  ++interval_.revolutions;
}

Average SyncAccumulator::Finish(double rate_hz) {
  constexpr double kSecondsPerMinute = 60;
  std::vector<float> period(kPeriodPoints, 1);
  if (interval_.revolutions > 0) {
    std::ranges::transform(interval_.sum, period.begin(), [this](double sum) { return sum / interval_.revolutions; });
  }
  IntegrateDifferentiate(plan_.integration, period);
  std::vector<float> orders = HarmonicLevels(period, plan_.orders, transform_);
  const double reference_hz =
      rate_hz * static_cast<double>(interval_.reference_periods) / static_cast<double>(interval_.reference_samples);
  interval_ = {};
  return {std::move(period), std::move(orders), reference_hz * kSecondsPerMinute * plan_.ratio.Value()};
}

}  // namespace qelora::syncaverage
