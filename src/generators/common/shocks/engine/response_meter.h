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

/// What a measurement leaves for the next one.
struct HeardNoise {
  float gain = 1;  ///< By which the noise was right when the sensor last heard it.
  float rms = 0;   ///< What the sensor gave under the first noise; 0 while that is not known.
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
  enum class Outcome {
    kNothing,
    kRefused,
    kHeard,  ///< Its level has yet to be right.
    kEstimated,
  };

  /// The port and the output outlive the meter. When the response is measured anew, the noise begins weak, rises only
  /// as the sensor hears it, and becomes no stronger than the first one.
  ResponseMeter(Port& port, Output& output, const ResponsePlan& plan, ChannelId control, float most_mv,
                const std::optional<HeardNoise>& before = {});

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
  HeardNoise Heard() const;

  const NoiseFloor& noise_floor() const { return *noise_floor_; }

 private:
  double RecordSeconds() const { return static_cast<double>(plan_.estimate.record_length) / plan_.estimate.rate_hz; }
  bool MeasureRest(double now_s);
  Outcome Estimate(double now_s);
  /// By a record of the noise, which is played with another gain from now on unless this returns true.
  bool CorrectLevel(double drive_mv, std::span<const float> heard);

  Port& port_;
  Output& output_;
  const ResponsePlan plan_;
  const ChannelId control_;
  /// The samples by which a level is judged.
  const std::size_t block_;

  HeardNoise heard_;
  float gain_ = 1;
  bool is_level_right_;
  /// The noise that is queued has another gain.
  bool is_adjusted_ = false;

  std::vector<float> noise_;
  std::size_t noise_position_ = 0;
  std::optional<double> due_s_;
  std::optional<NoiseFloor> noise_floor_;

  ResponseEstimator estimator_;
  InverseResponse response_;
  int estimates_ = 0;
  double coefficient_sum_ = 0;
  float drive_peak_mv_ = 0;
};

/// The place of the control row, which must be there.
std::size_t ControlRow(std::span<const CHANNELINFO> rows);

}  // namespace qelora::shaker
