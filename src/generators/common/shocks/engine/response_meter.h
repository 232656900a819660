#pragma once

#include <optional>
#include <vector>

#include "generators/common/control/channel_setup.h"
#include "generators/common/control/output.h"
#include "generators/common/shocks/engine/approach.h"
#include "generators/common/shocks/engine/inverse_response.h"

namespace qelora::shaker {

/// The RMS value of a noise whose peaks reach half the amplitude.
inline constexpr float kNoiseShare = 1.0f / 8;

struct ResponsePlan {
  /// The noise is flat between these.
  double low_hz;
  double high_hz;
  double rms_mv;
  /// When it begins anew, and it is not known what its answer was, that rises no further.
  float most_rms;

  double duration_s;
  ResponseEstimator::Parameters estimate;
};

/// What the control sensor reads while the shaker stands still.
struct NoiseFloor {
  double deviation = 0;
  float peak = 0;  ///< About the offset.
};

/// The first stage of a shock test: it listens to the control sensor at rest, then plays noise and estimates the
/// inverse response once a second.
class ResponseMeter {
 public:
  enum class Outcome { kNothing, kRefused, kEstimated };

  /// The port and the output outlive the meter. When the response is measured anew, `usual_rms` is the answer to the
  /// noise before that, or 0: the noise then begins weak, and becomes no stronger.
  ResponseMeter(Port& port, Output& output, const ResponsePlan& plan, ChannelId control, float most_mv,
                std::optional<float> usual_rms = {});

  /// Does what is due when the data have come so far.
  Outcome Measure(double now_s);
  /// Keeps the noise queued. Returns the result of the last write.
  int QueueNoise();

  /// False as long as its converter cuts what the sensor gives at rest, such as that of one that has just been powered.
  bool HasHeardRest() const { return noise_floor_.has_value(); }
  int Estimates() const { return estimates_; }
  bool IsDone() const;
  const InverseResponse& response() const { return response_; }
  /// The mean so far, in the sensor's unit per volt.
  float Coefficient() const { return static_cast<float>(coefficient_sum_ / std::max(estimates_, 1)); }
  float DrivePeakMv() const { return drive_peak_mv_; }
  /// What the sensor gives under the noise; 0 while nothing is known of that.
  float AnswerRms() const;

  const NoiseFloor& noise_floor() const { return *noise_floor_; }

 private:
  double RecordSeconds() const { return static_cast<double>(plan_.estimate.record_length) / plan_.estimate.rate_hz; }
  bool MeasureRest(double now_s);
  Outcome Estimate(double now_s);
  /// True when it is as strong as it should be. Else it plays with another gain from now on.
  bool HearWeakNoise(std::span<const float> heard);

  Port& port_;
  Output& output_;
  const ResponsePlan plan_;
  const ChannelId control_;
  /// The samples by which a level is judged.
  const std::size_t block_;

  const float usual_rms_;
  Approach approach_;
  /// The noise that is queued has another gain.
  bool is_adjusted_ = false;

  std::vector<float> noise_;
  std::size_t noise_position_ = 0;
  std::optional<double> due_s_;
  std::optional<NoiseFloor> noise_floor_;
  float rest_without_hum_ = 0;

  ResponseEstimator estimator_;
  InverseResponse response_;
  int estimates_ = 0;
  double coefficient_sum_ = 0;
  float drive_peak_mv_ = 0;
};

/// The place of the control row, which must be there.
std::size_t ControlRow(std::span<const CHANNELINFO> rows);

}  // namespace qelora::shaker
