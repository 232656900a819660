#include "generators/common/shocks/engine/response_meter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "generators/common/control/drive_signals.h"
#include "generators/common/control/motion.h"
#include "generators/common/shocks/engine/signals.h"

namespace qelora::shaker {
namespace {

constexpr double kEstimatePeriodS = 1;
/// For the test before this one to die away.
constexpr double kRingDownS = 0.2;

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

/// Of what is no hum, which is the same `kHumS` later, while noise is another one.
float RmsWithoutHum(std::span<const float> samples, double rate_hz) {
  const auto later = static_cast<std::size_t>(std::lround(kHumS * rate_hz));
  double squares = 0;
  for (std::size_t i = later; i < samples.size(); ++i) squares += std::pow(samples[i] - samples[i - later], 2);
  return static_cast<float>(std::sqrt(squares / (2 * static_cast<double>(samples.size() - later))));
}

/// Of the quarters of a record: a knock is not in all of them.
float QuietestRms(std::span<const float> record, double rate_hz) {
  const std::size_t quarter = record.size() / 4;
  float quietest = RmsWithoutHum(record.first(quarter), rate_hz);
  for (int index = 1; index < 4; ++index) {
    quietest = std::min(quietest, RmsWithoutHum(record.subspan(index * quarter, quarter), rate_hz));
  }
  return quietest;
}

}  // namespace

std::size_t ControlRow(std::span<const CHANNELINFO> rows) {
  return std::ranges::find(rows, Role::kControl, &CHANNELINFO::role) - rows.begin();
}

ResponseMeter::ResponseMeter(Port& port, Output& output, const ResponsePlan& plan, ChannelId control, float most_mv,
                             std::optional<float> usual_rms)
    : port_(port),
      output_(output),
      plan_(plan),
      control_(control),
      block_(plan.estimate.record_length / plan.estimate.decimation),
      usual_rms_(usual_rms.value_or(0)),
      noise_(FlatNoise(plan, output.Rate())),
      estimator_(plan.estimate) {
  ClipTo(noise_, most_mv);
  approach_.Begin(usual_rms ? Approach::kFirstShare : 1, 1);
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
    dsp::Scale(piece, approach_.Gain());
    const double soonest_s = *played_s + 2 * Output::kLeastLeadS;
    const double end_s = output_.DriveEnd().value_or(soonest_s);
    const double start_s = is_adjusted_ ? std::min(end_s, soonest_s) : end_s;
    if (const int code = output_.Continue(start_s, piece); code != 0) return code;
    if (std::exchange(is_adjusted_, false)) due_s_ = start_s + RecordSeconds() + kRingDownS;
    noise_position_ = (noise_position_ + piece.size()) % noise_.size();
  }
  return 0;
}

float ResponseMeter::AnswerRms() const {
  return estimates_ > 0 ? Coefficient() * approach_.Gain() * static_cast<float>(plan_.rms_mv) / 1000 : usual_rms_;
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
  rest_without_hum_ = RmsWithoutHum(samples, plan_.estimate.rate_hz);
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
  if (drive_mv > 0 && !approach_.HasArrived() && !HearWeakNoise(heard)) return Outcome::kNothing;
  if (!(level > 2 * noise_floor_->deviation && drive_mv > 0)) return Outcome::kNothing;

  response_ = estimator_.EstimateInverseResponse(drive, heard);
  coefficient_sum_ += 1000 * level / drive_mv;
  ++estimates_;
  return Outcome::kEstimated;
}

bool ResponseMeter::HearWeakNoise(std::span<const float> heard) {
  constexpr float kRestError = 0.3f;   // What the sensor gives at rest is taken off but for so much.
  constexpr float kLeastShare = 0.9f;  // Unlike a pulse, noise tells its level exactly.
  const float rest = rest_without_hum_;
  const float heard_rms = QuietestRms(heard, plan_.estimate.rate_hz);
  const float answer = std::sqrt(std::max(heard_rms * heard_rms - rest * rest, 0.0f));
  const float due = usual_rms_ > 0 ? usual_rms_ : plan_.most_rms;
  const float gain = approach_.Gain();
  const Approach::Verdict verdict = approach_.Hear({gain, answer, kRestError * rest, due, gain * usual_rms_});
  const bool is_low = verdict == Approach::Verdict::kTells && gain < 1 && answer < kLeastShare * due;
  if (is_low) approach_.Begin(gain * due / answer, 1);
  is_adjusted_ = is_low || verdict == Approach::Verdict::kDoesNot;
  return verdict == Approach::Verdict::kTells && !is_low;
}

}  // namespace qelora::shaker
