#include "generators/shockburst/burst_law.h"

#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"
#include "generators/common/control/motion.h"

namespace qelora::shockburst {
namespace {

using shaker::ReadResult;
using shaker::Stage;

constexpr double kBurstLeadS = 2.5;
constexpr double kPreliminaryS = 10;
constexpr std::size_t kLeastPreliminaryBursts = 2;
/// By so many times a burst must stand out of what the sensor gives at rest.
constexpr float kLeastAboveRest = 2;
/// What falls by less over half of the time between two bursts is no ringing of the specimen.
constexpr double kLastingShare = 0.9;
/// A shorter time between them does not tell.
constexpr float kLeastPauseMs = 120;
/// In a longer one the mains' frequency would drift too far for their hum to be taken off.
constexpr float kLongestPauseMs = 1000;
/// A specimen that rings slowly answers the next burst so much before the delay of its response has passed.
constexpr float kEarlyAnswerMs = 20;
/// The transfer coefficient is not judged by the first bursts of a run.
constexpr int kSettlingBursts = 2;
/// So many times its RMS value is the usual peak of a long burst.
constexpr float kCrest = 4;

shaker::SeriesPlan PlanOf(const BURSTPROFILE& profile, double rate_hz) {
  const std::size_t record_length = shaker::FftSizeFor(rate_hz);
  return {.response = {.low_hz = kNoiseLowHz,
                       .high_hz = kNoiseHighHz,
                       .rms_mv = profile.noise_mv,
                       .most_rms = profile.amplitude * shaker::kNoiseShare,
                       .duration_s = profile.noise_duration_s,
                       .estimate = {rate_hz, record_length, 1, 0, kNoiseHighHz, ResponseScale(rate_hz)}},
          .count = profile.count,
          .period = static_cast<std::int64_t>(SamplesIn(profile.period_ms, shaker::kShockRateRatio * rate_hz)),
          .lead_s = kBurstLeadS,
          .record_s = profile.PeriodSeconds() + 1 / rate_hz,
          .strike_share = 0.5,
          .wording = {.response_begins = "Проводится измерение АФЧХ",
                      .preliminary_begins = "Проводятся предварительные удары",
                      .main_begins = "Проводятся виброиспытания",
                      .drive_limit = 27,
                      .low_coefficient = 30,
                      .high_coefficient = 31,
                      .acceleration = 32,
                      .velocity = 33,
                      .displacement = 34}};
}

/// Of what the sensor gives between two bursts, such as hum once it has come off; 0 when that dies away.
float LastingPeak(std::span<const float> pause, double rate_hz) {
  if (pause.size() < SamplesIn(kLeastPauseMs, rate_hz)) return 0;
  pause = pause.first(pause.size() - SamplesIn(kEarlyAnswerMs, rate_hz));
  const std::span<const float> earlier = pause.first(pause.size() / 2);
  const std::span<const float> later = pause.last(pause.size() / 2);
  const bool lasts = dsp::StandardDeviation(later) > kLastingShare * dsp::StandardDeviation(earlier);
  return lasts ? shaker::PeakMagnitude(later) : 0;
}

}  // namespace

bool CanRun(const BURSTPROFILE& profile, double rate_hz) {
  return profile.amplitude > 0 && profile.noise_mv > 0 && SamplesIn(profile.duration_ms, rate_hz) >= 2 &&
         shaker::PeakMagnitude(LineWeights(profile, rate_hz)) > 0;
}

BurstLaw::BurstLaw(const shaker::LawContext& context, const shaker::SeriesSetup& setup, const BURSTPROFILE& profile)
    : SeriesLaw(context, setup, PlanOf(profile, context.port.Rate(context.port.Echo()))),
      profile_(FitToShaker(profile, setup.shaker)) {}

void BurstLaw::OnResponseKnown(const shaker::InverseResponse& response) {
  synthesiser_.emplace(profile_, Rate(), response.magnitude);
  // Preliminary bursts have the noise's voltage, but are no stronger than those of the test.
  gain_ = most_gain_ = std::min(profile_.amplitude / (kCrest * synthesiser_->AnswerRms()), 1.0f);
  BeginPreliminaryStage(gain_);
}

void BurstLaw::FindLevelAnew() {
  SetGain();
  if (approach_.IsLost()) return MeasureResponseAnew(gain_ / most_gain_);
  BeginPreliminaryStage(shaker::Approach::kFirstShare * gain_);
}

void BurstLaw::BeginPreliminaryStage(float gain) {
  preliminary_left_ = static_cast<int>(kPreliminaryS / profile_.PeriodSeconds() + 0.5);
  bursts_in_run_ = 0;
  bursts_.clear();
  approach_.Begin(gain, std::min(most_gain_, 1.0f));
  BeginStage(Stage::kPreliminary);
}

void BurstLaw::SetGain() {
  if (!answers_.empty()) gain_ = profile_.amplitude / shaker::MeanWithoutKnocks(answers_);
  answers_.clear();
}

std::vector<float> BurstLaw::NextPulse(int due) {
  if (bursts_.empty()) {
    bursts_ = synthesiser_->NextBlock(due, PulseGain());
    NoteDrivePeak(*std::ranges::max_element(bursts_, {}, shaker::PeakMagnitude));
  }
  std::vector<float> burst = std::move(bursts_.back());
  bursts_.pop_back();
  ClipBurst(burst, setup().shaker.VoltageMv(), meter().response().magnitude, Rate());
  return burst;
}

ReadResult BurstLaw::Judge(const PlayedPulse& pulse) {
  shaker::HeardShock burst{.record = std::vector<float>(SamplesIn(profile_.period_ms, Rate()))};
  std::vector<float> echo(SamplesIn(profile_.duration_ms, Rate()));
  const auto end_of = [&](const std::vector<float>& samples) {
    return (std::round(pulse.answer_s * Rate()) + static_cast<double>(samples.size())) / Rate();
  };
  const ReadResult read = port().Read(control().id, end_of(burst.record), burst.record);
  std::vector<float> before(pulse.kind == Stage::kPreliminary ? std::lround(shaker::kHumS * Rate()) : 0);
  const ReadResult worst = std::min({read, port().Read(port().Echo(), end_of(echo) - AnswerDelay(), echo),
                                     before.empty() ? read : port().Read(control().id, end_of({}), before)});
  if (!IsUnbroken(worst)) return worst;
  const bool is_overloaded = CheckOverload(read);
  shaker::SubtractOffset(burst.record, dsp::Mean(burst.record));
  const std::size_t pause = std::min(burst.record.size() - echo.size(), SamplesIn(kLongestPauseMs, Rate()));
  const std::span rest = std::span(burst.record).subspan(echo.size(), pause);
  if (!before.empty()) shaker::SubtractHum(burst.record, before, rest);
  const float peak = shaker::PeakMagnitude(burst.record);
  const float rest_peak = std::max(meter().noise_floor().peak, LastingPeak(rest, Rate()));
  burst.row = {peak, shaker::ComputeVelocityDisplacement(burst.record, Rate(), control().unit),
               MeasurePulseDuration(burst.record, Rate(), meter().noise_floor().deviation)};
  const double level = dsp::StandardDeviation(std::span(burst.record).first(echo.size()));
  const double drive_mv = dsp::StandardDeviation(echo);
  status().drive_peak_mv = shaker::PeakMagnitude(echo);
  status().coefficient = drive_mv > 0 ? static_cast<float>(1000 * level / drive_mv) : 0;

  burst.is_counted = pulse.kind == Stage::kMain && peak > std::max(profile_.amplitude / 2, kLeastAboveRest * rest_peak);
  burst.is_analysed = pulse.kind == Stage::kMain && (burst.is_counted || status().shocks_done > 0);
  CheckShakerLimits(burst.row);
  if (pulse.kind == Stage::kMain && ++bursts_in_run_ > kSettlingBursts && !is_overloaded) CheckCoefficient();
  Publish(std::move(burst));
  if (pulse.kind == Stage::kPreliminary && !is_overloaded) Calibrate(pulse.gain, peak, rest_peak);
  return worst;
}

void BurstLaw::Calibrate(float gain, float peak, float rest_peak) {
  // Peaks are random, so they are meant to reach half the level, or what the noise takes.
  const float due_peak = std::clamp(2 * kLeastAboveRest * rest_peak, profile_.amplitude / 2, profile_.amplitude);
  using Verdict = shaker::Approach::Verdict;
  const Verdict verdict = approach_.Hear({gain, peak, rest_peak, due_peak, profile_.amplitude * gain / gain_});
  if (verdict == Verdict::kIsMissing) return ReportSilence();
  if (verdict == Verdict::kDoesNot) return bursts_.clear();
  if (peak > kLeastAboveRest * rest_peak) answers_.push_back(peak / gain);
  if (--preliminary_left_ > 0) return;
  if (answers_.size() < kLeastPreliminaryBursts) {
    Note({"Высокий уровень шумов. Проверьте крепление контрольного датчика", shaker::kWarningColor, 28});
    return Stop();
  }
  SetGain();
  most_gain_ = std::max(most_gain_, gain_);
  bursts_.clear();
  BeginStage(Stage::kMain);
}

}  // namespace qelora::shockburst
