#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "analysis/common/options.h"
#include "analysis/syncaverage/period.h"
#include "dsp/crossings.h"

namespace qelora::syncaverage {

/// The output shaft makes `turns` revolutions in `per` periods of the reference. Products of teeth stay whole numbers
/// here, so the shaft's phase never drifts.
struct GearRatio {
  double turns = 1;
  double per = 1;

  double Value() const { return turns / per; }
  bool operator==(const GearRatio&) const = default;
};

struct AccumulationPlan {
  dsp::Edge edge = dsp::Edge::kRising;
  GearRatio ratio = {};
  double averaging_s = 1;
  analysis::Integration integration = analysis::Integration::kNone;
  int orders = 1;

  bool operator==(const AccumulationPlan&) const = default;
};

/// The result of one averaging interval.
struct Average {
  /// `kPeriodPoints` values. Empty, like `orders`, when no revolution lay whole in a block.
  std::vector<float> period;
  /// RMS values from order 1 on.
  std::vector<float> orders;
  /// Of the output shaft.
  double speed_rpm = 0;
  /// The time of the interval's last trigger, and how long it took.
  double end_s = 0;
  double span_s = 0;
};

/// The latest samples of both channels. Successive blocks overlap. What is missing is NaN.
struct ShaftBlock {
  std::span<const float> signal;
  /// As long as `signal`.
  std::span<const float> reference;
  /// The number of the sample that follows the block. The signal's first one has number 0; any before that are void.
  std::int64_t end = 0;
  double rate_hz = 1;
  /// The time since the block before.
  double step_s = 0.1;
  /// Of the reference's channel. A swing that is only noise by them has no triggers.
  float max_level = 0;
  float min_level = 0;
};

/// Averages a signal over the revolutions of a shaft.
class SyncAccumulator {
 public:
  explicit SyncAccumulator(const AccumulationPlan& plan) : plan_(plan) {}

  /// An interval ends with the first new trigger after its time and a revolution are over. The accumulation begins anew
  /// after a gap, and with a block that does not join the last one.
  std::optional<Average> Process(const ShaftBlock& block);
  /// Drops the interval under way and waits for a trigger, which becomes the shaft's 0°.
  void Restart();

 private:
  struct Interval {
    std::array<double, kPeriodPoints> sum = {};
    /// Those in `sum`, and whether any has ended.
    int revolutions = 0;
    bool has_turned = false;
    std::int64_t reference_periods = 0;
    std::int64_t reference_samples = 0;
    double elapsed_s = 0;
  };

  /// Turns the shaft on by so many reference periods, which end at `trigger`.
  void Advance(const ShaftBlock& block, std::int64_t trigger, int periods);
  void AddRevolution(const ShaftBlock& block, double end);
  Average Finish(double rate_hz);

  const AccumulationPlan plan_;
  std::int64_t last_end_ = 0;
  std::optional<std::int64_t> last_trigger_;
  /// How far the shaft had turned at that trigger, of `ratio.per` for a whole revolution.
  double remainder_ = 0;
  double revolution_start_ = 0;
  Interval interval_;
  std::vector<float> samples_;
  std::array<float, kPeriodPoints> resampled_ = {};
  dsp::RealFft transform_{kPeriodPoints};
};

}  // namespace qelora::syncaverage
