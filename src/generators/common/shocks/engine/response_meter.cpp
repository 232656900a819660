#include "generators/common/shocks/engine/response_meter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "generators/common/control/drive_signals.h"
#include "generators/common/control/motion.h"

namespace qelora::shaker {
namespace {

constexpr double kEstimatePeriodS = 1;
/// For the test before this one to die away.
constexpr double kRingDownS = 0.2;

/// Much less would be lost between the steps of an output.
constexpr float kWeakestNoiseMv = 0.1f;
constexpr double kNoiseBlockS = 0.2;
constexpr double kNoiseLeadS = 2;

/// One period, which lasts as long as a record: so that has no leakage.
std::vector<float> FlatNoise(const ResponsePlan& plan, double rate_hz) {
  const auto ratio = static_cast<std::size_t>(std::llround(rate_hz / plan.estimate.rate_hz));
  dsp::RealFft fft(ratio * plan.estimate.record_length);
  std::vector<float> amplitudes(fft.Length() / 2);
  for (std::size_t bin = 0; bin < amplitudes.size(); ++bin) {
    const double hz = static_cast<double>(bin) * rate_hz / static_cast<double>(fft.Length());
    amplitudes[bin] = hz > plan.low_hz && hz < plan.high_hz ? 1 : 0;
  }
  dsp::RandomIntegers random;
  const std::span<const float> noise = RandomPhaseNoise(fft, amplitudes, 1, plan.rms_mv, random);
  return {noise.begin(), noise.end()};
}

/// Of the quarters of a record: a knock is not in all of them.
float QuietestRms(std::span<const float> record) {
  const std::size_t quarter = record.size() / 4;
  double quietest = dsp::StandardDeviation(record.first(quarter));
  for (int index = 1; index < 4; ++index) {
    quietest = std::min(quietest, dsp::StandardDeviation(record.subspan(index * quarter, quarter)));
  }
  return static_cast<float>(quietest);
}

}  // namespace

std::size_t ControlRow(std::span<const CHANNELINFO> rows) {
  return std::ranges::find(rows, Role::kControl, &CHANNELINFO::role) - rows.begin();
}

ResponseMeter::ResponseMeter(Port& port, Output& output, const ResponsePlan& plan, ChannelId control, float most_mv,
                             const std::optional<HeardNoise>& before)
    : port_(port),
      output_(output),
      plan_(plan),
      control_(control),
      block_(plan.estimate.record_length / plan.estimate.decimation),
      heard_(before.value_or(HeardNoise())),
      is_level_right_(!before),
      noise_(FlatNoise(plan, output.Rate())),
      estimator_(plan.estimate) {
  ClipTo(noise_, most_mv);
  if (before) {
    const auto weakest = static_cast<float>(kWeakestNoiseMv / plan.rms_mv);
    gain_ = std::min(std::max(Approach::kFirstShare * before->gain, weakest), 1.0f);
  }
}

ResponseMeter::Outcome ResponseMeter::Measure(double now_s) {
  if (!due_s_) due_s_ = now_s + kRingDownS + static_cast<double>(block_) / plan_.estimate.rate_hz;
  if (now_s < *due_s_) return Outcome::kNothing;
  due_s_ = now_s + kEstimatePeriodS;
  if (noise_floor_) return Estimate(now_s);
  return MeasureRest(now_s) ? Outcome::kNothing : Outcome::kRefused;
}

int ResponseMeter::QueueNoise() {
  const std::optional<double> played_s = output_.Time();
  if (!noise_floor_ || !played_s) return Output::kHeld;
  const auto block = static_cast<std::size_t>(kNoiseBlockS * output_.Rate());
  while (is_adjusted_ || output_.DriveEnd() < *played_s + kNoiseLeadS) {
    const auto next = std::span(noise_).subspan(noise_position_, std::min(block, noise_.size() - noise_position_));
    std::vector<float> piece(next.begin(), next.end());
    dsp::Scale(piece, gain_);
    const double soonest_s = *played_s + 2 * Output::kLeastLeadS;
    const double end_s = output_.DriveEnd().value_or(soonest_s);
    const double start_s = is_adjusted_ ? std::min(end_s, soonest_s) : end_s;
    if (const int code = output_.Continue(start_s, piece); code != 0) return code;
    if (std::exchange(is_adjusted_, false)) due_s_ = start_s + RecordSeconds() + kRingDownS;
    noise_position_ = (noise_position_ + piece.size()) % noise_.size();
  }
  return 0;
}

HeardNoise ResponseMeter::Heard() const {
  if (heard_.rms > 0 || estimates_ == 0) return heard_;
  return {heard_.gain, Coefficient() * gain_ * static_cast<float>(plan_.rms_mv) / 1000};
}

bool ResponseMeter::IsDone() const {
  return (estimates_ - 1) * kEstimatePeriodS >= plan_.duration_s;
}

bool ResponseMeter::MeasureRest(double now_s) {
  std::vector<float> samples(block_);
  const ReadResult read = port_.Read(control_, now_s, samples);
  if (read == ReadResult::kRefused) return false;
  if (!IsUnbroken(read) || HasCutPeaks(read)) return true;  // It is heard once more.
  SubtractOffset(samples, dsp::Mean(samples));
  noise_floor_ = {dsp::StandardDeviation(samples), PeakMagnitude(samples)};
  return true;
}

ResponseMeter::Outcome ResponseMeter::Estimate(double now_s) {
  const std::size_t length = plan_.estimate.record_length;
  if (output_.IsDisturbed(now_s - RecordSeconds(), now_s)) return Outcome::kNothing;
  std::vector<float> drive(length);
  std::vector<float> heard(length);
  const ReadResult answer = port_.Read(control_, now_s, heard);
  const ReadResult worst = std::min(answer, port_.Read(port_.Echo(), now_s, drive));
  if (worst == ReadResult::kRefused) return Outcome::kRefused;
  if (!IsUnbroken(worst) || answer == ReadResult::kClipped) return Outcome::kNothing;
  drive_peak_mv_ = PeakMagnitude(std::span(drive).last(block_));
  const double drive_mv = dsp::StandardDeviation(std::span(drive).last(block_));
  const double level = dsp::StandardDeviation(std::span(heard).last(block_));
  // A sensor that comes off meanwhile may pick up more noise than it gave at rest.
  if (!estimator_.HasAnswer(drive, heard)) return Outcome::kNothing;
  if (!is_level_right_ && !CorrectLevel(drive_mv, heard)) return Outcome::kHeard;
  if (!(level > 2 * noise_floor_->deviation && drive_mv > 0)) return Outcome::kNothing;

  response_ = estimator_.EstimateInverseResponse(drive, heard);
  coefficient_sum_ += 1000 * level / drive_mv;
  ++estimates_;
  return Outcome::kEstimated;
}

bool ResponseMeter::CorrectLevel(double drive_mv, std::span<const float> heard) {
  constexpr float kLargestError = 0.1f;
  const float due = heard_.rms > 0 ? heard_.rms : plan_.most_rms;
  // What the sensor gives at rest is in its record, too, and can only make the noise weaker.
  const double due_mv = drive_mv * due / QuietestRms(heard);
  const auto gain = static_cast<float>(std::min(due_mv / dsp::StandardDeviation(noise_), 1.0));
  is_level_right_ = std::abs(gain / gain_ - 1) < kLargestError;
  is_adjusted_ = !is_level_right_;
  if (is_adjusted_) gain_ = gain;
  heard_.gain = gain_;
  return is_level_right_;
}

}  // namespace qelora::shaker
