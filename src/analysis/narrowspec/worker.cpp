#include "analysis/narrowspec/worker.h"

#include <utility>

#include "dsp/median.h"

namespace qelora::narrowspec {
namespace {

/// A tenth of a second, less what rounding may take from a sum of steps.
constexpr double kSnapshotPeriodSeconds = 0.099;
/// Wide enough to remove a tone with its skirts, and leave the noise under it.
constexpr std::size_t kMedianLines = 17;

}  // namespace

Worker::Worker(Measurement measurement, const analysis::HoldPlan& holding)
    : measurement_(std::move(measurement)), spectrum_(measurement_.spectrum) {
  RestartHolding(holding);
}

Results Worker::Process(std::span<const float> block, Wanted wanted) {
  holder_.CountBlock(measurement_.spectrum.step_s);
  since_snapshot_s_ += measurement_.spectrum.step_s;
  if (!spectrum_.Process(block)) return {};
  holder_.AddToAverage(spectrum_.Power());

  Results results;
  if (wanted.rows) results.row = ToLevels(spectrum_.Power());
  if (since_snapshot_s_ >= kSnapshotPeriodSeconds) {
    since_snapshot_s_ = 0;
    results.snapshot = TakeSnapshot(results.row ? *results.row : ToLevels(spectrum_.Power()), wanted.cepstrum);
  }
  return results;
}

bool Worker::Continue(const Worker& earlier) {
  using enum analysis::Averaging;
  SpectrumPlan plan = earlier.measurement_.spectrum;
  plan.averaging_s = measurement_.spectrum.averaging_s;
  const analysis::Averaging earlier_kind = std::exchange(plan.averaging, measurement_.spectrum.averaging);
  if (plan != measurement_.spectrum || earlier.measurement_.signal != measurement_.signal) return false;
  if (earlier_kind == kExponential && plan.averaging == kExponential) spectrum_.ContinueFrom(earlier.spectrum_.Power());
  holder_ = earlier.holder_;
  return true;
}

void Worker::RestartAverage() {
  spectrum_.RestartPeriod();
}

void Worker::RestartHolding(const analysis::HoldPlan& holding) {
  holder_ = analysis::CurveHolder(holding, measurement_.spectrum.Lines());
}

analysis::HeldCurves Worker::HeldCurves() const {
  const auto on = [](const analysis::LevelScale& scale) {
    return [scale](std::span<float> curve) { scale.ToLevels(curve, curve); };
  };
  return holder_.Curves(on(measurement_.SpectrumScale()), on(measurement_.AverageScale()));
}

std::vector<float> Worker::ToLevels(std::span<const float> power) const {
  std::vector<float> levels = Filter(power);
  measurement_.SpectrumScale().ToLevels(levels, levels);
  return levels;
}

std::vector<float> Worker::Filter(std::span<const float> power) const {
  std::vector<float> filtered(power.begin(), power.end());
  if (measurement_.median_filter) dsp::MedianFilter(filtered, kMedianLines);
  return filtered;
}

Snapshot Worker::TakeSnapshot(std::vector<float> levels, bool with_cepstrum) {
  const std::span<const float> power = spectrum_.Power();
  holder_.HoldExtremes(Filter(power));
  Snapshot snapshot{.power = {power.begin(), power.end()}, .levels = std::move(levels), .held = HeldCurves()};
  if (with_cepstrum) {
    if (!cepstrum_) {
      cepstrum_.emplace(measurement_.spectrum.Lines(), measurement_.unit.reference, measurement_.min_level);
    }
    snapshot.cepstrum = cepstrum_->Compute(spectrum_.Power());
  }
  return snapshot;
}

}  // namespace qelora::narrowspec
