#pragma once

#include <optional>
#include <span>
#include <vector>

#include "analysis/common/curve_holder.h"
#include "analysis/narrowspec/cepstrum.h"
#include "analysis/narrowspec/measurement.h"

namespace qelora::narrowspec {

/// What the main window shows, saves and hands to a unit host.
struct Snapshot {
  /// What the levels were made of; empty before the first average.
  std::vector<float> power = {};
  std::vector<float> levels = {};
  analysis::HeldCurves held = {};
  /// Empty unless it was wanted.
  std::vector<float> cepstrum = {};
};

/// What the child windows need at present.
struct Wanted {
  bool rows = false;
  bool cepstrum = false;
};

/// What one block yields; for most blocks, nothing.
struct Results {
  /// The levels of every completed average, for the histories.
  std::optional<std::vector<float>> row;
  /// Of a completed average too, but at most ten in a second of signal.
  std::optional<Snapshot> snapshot;
};

/// Takes one measurement from blocks to results. `Process` runs on the reader's thread; the window calls the rest while
/// the reader stands still.
class Worker {
 public:
  Worker(Measurement measurement, const analysis::HoldPlan& holding);

  /// Says when the next block ends that has no gap; see `Averager::MoveTo`.
  void MoveTo(double end_s) { spectrum_.MoveTo(end_s); }
  /// A block without a finite power is passed over.
  Results Process(std::span<const float> block, Wanted wanted = {});

  /// Takes over the collected curves and an exponential average of the same powers: their scale, filter and averaging
  /// may have changed. False when the powers are others.
  bool Continue(const Worker& earlier);
  /// Drops a linear average that is under way. An exponential one goes on: begun anew, it would dip.
  void RestartAverage();
  /// Drops the maximum and the average curve and collects them anew.
  void RestartHolding(const analysis::HoldPlan& holding);
  /// See `CurveHolder::Replan`.
  void ReplanHolding(const analysis::HoldPlan& holding) { holder_.Replan(holding); }
  analysis::HeldCurves HeldCurves() const;

  // These never change, so the window may ask at any time.
  const Measurement& measurement() const { return measurement_; }
  std::vector<float> ToLevels(std::span<const float> power) const;
  double NoiseBandwidthHz() const { return spectrum_.NoiseBandwidthHz(); }
  double RowStepSeconds() const { return spectrum_.PeriodSeconds(); }

 private:
  std::vector<float> Filter(std::span<const float> power) const;
  Snapshot TakeSnapshot(std::vector<float> levels, bool with_cepstrum);

  const Measurement measurement_;
  Spectrum spectrum_;
  std::optional<Cepstrum> cepstrum_;  ///< Made when it is first wanted.
  analysis::CurveHolder holder_;
  double since_snapshot_s_ = 0;
};

}  // namespace qelora::narrowspec
