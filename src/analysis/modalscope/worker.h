#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "analysis/modalscope/pulse.h"
#include "analysis/modalscope/settings.h"
#include "analysis/modalscope/shock_detector.h"

namespace qelora::modalscope {

/// All of the settings and the channels that detection depends on.
struct Detection {
  Pair<frame::SignalRef> channels = {};
  Pair<double> full_rates_hz = {1, 1};
  Sizes sizes = {};
  TriggerRule rule = {};
  Pair<bool> invert = {};
  bool normalise = false;

  /// Whether detection under `earlier` serves this one too. Saving a sensitivity may change the last digit of what a
  /// channel can resolve.
  bool Continues(Detection earlier) const {
    earlier.rule.min_levels = rule.min_levels;
    return earlier == *this;
  }
  bool operator==(const Detection&) const = default;
};

Detection PlanDetection(const Settings& settings, const frame::ChannelList& channels);

/// Both signals over the length of a capture, inverted where that is asked for.
struct Signals {
  double rate_hz = 1;
  Pair<std::vector<float>> samples = {};
  /// Of the noise, inverted likewise.
  Pair<double> means = {};
  /// By which the measured signal is multiplied for showing.
  float shown_scale = 1;

  std::vector<float> Shown(Side side) const;
};

/// The figures of a captured shock. They are those of the signals as they came, not inverted.
struct Shock {
  Pair<PulseParameters> pulses = {};
  Pair<Noise> noise = {};
  /// In the server's time.
  Pair<double> trigger_s = {};
  bool has_absolute_threshold = false;
};

struct Snapshot {
  DetectState state = DetectState::kLearning;
  Signals curves = {};
  /// Only with a capture in which a channel rises above its mean.
  std::optional<Shock> shock = {};
};

/// Runs the detector on the running blocks, and then measures the capture that it asks for.
class Worker {
 public:
  explicit Worker(const Detection& detection);

  const Detection& detection() const { return detection_; }

  /// Takes the block that ends before sample `end` of the decade: a running one or, while `WantedCapture` says so,
  /// the capture. Anything else, and whatever is not finite, is passed over, and detection begins anew.
  std::optional<Snapshot> Process(const std::vector<std::vector<float>>& samples, std::int64_t end);
  /// The end of the capture that is to be read next.
  std::optional<std::int64_t> WantedCapture() const { return wanted_capture_; }
  /// Drops the shock that it is following, and uses nothing from before.
  void Restart();

 private:
  Signals SignalsOf(const std::vector<std::vector<float>>& samples) const;
  Snapshot Measure(const std::vector<std::vector<float>>& capture) const;

  Detection detection_;
  ShockDetector detector_;
  std::optional<std::int64_t> wanted_capture_;
};

}  // namespace qelora::modalscope
