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
/// A specimen that rings slowly answers the next burst so much before the delay of its response has passed.
constexpr float kEarlyAnswerMs = 20;
/// The transfer coefficient is not judged by the first bursts of a run.
constexpr int kSettlingBursts = 2;

shaker::SeriesPlan PlanOf(const BURSTPROFILE& profile, double rate_hz) {
  const std::size_t record_length = shaker::FftSizeFor(rate_hz);
  const float scale = std::sqrt(4 / static_cast<float>(record_length));
  return {.response = {.low_hz = kNoiseLowHz,
                       .high_hz = kNoiseHighHz,
                       .rms_mv = profile.noise_mv,
                       .duration_s = profile.noise_duration_s,
                       .estimate = {rate_hz, record_length, 1, 0, kNoiseHighHz, scale}},
          .count = profile.count,
          .period = static_cast<std::int64_t>(SamplesIn(profile.period_ms, shaker::kShockRateRatio * rate_hz)),
          .lead_s = kBurstLeadS,
          .record_s = profile.PeriodSeconds() + 1 / rate_hz,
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
    : SeriesLaw(context, setup, PlanOf(profile, context.port.Rate(context.port.Echo()))), profile_(profile) {}

void BurstLaw::OnResponseKnown(const shaker::InverseResponse& response) {
  synthesiser_.emplace(profile_, Rate(), response.magnitude);
  gain_ = 1;
  BeginPreliminaryStage();
}

void BurstLaw::BeginPreliminaryStage() {
  preliminary_left_ = static_cast<int>(kPreliminaryS / profile_.PeriodSeconds() + 0.5);
  bursts_in_run_ = 0;
  SetGain();
  gain_ = std::min(gain_, 1.0f);  // At the noise's voltage, but after a pause no stronger than the test's own.
  BeginStage(Stage::kPreliminary);
}

void BurstLaw::SetGain() {
  if (!preliminary_peaks_.empty()) gain_ *= static_cast<float>(profile_.amplitude / dsp::Mean(preliminary_peaks_));
  preliminary_peaks_.clear();
  bursts_.clear();
}

std::vector<float> BurstLaw::NextPulse(int due) {
  if (bursts_.empty()) {
    bursts_ = synthesiser_->NextBlock(due, gain_);
    NoteDrivePeak(*std::ranges::max_element(bursts_, {}, shaker::PeakMagnitude));
  }
  std::vector<float> burst = std::move(bursts_.back());
  bursts_.pop_back();
  ClipBurst(burst, setup().shaker.VoltageMv(), meter().response().magnitude, Rate());
  return burst;
}

bool BurstLaw::Judge(double start_s, Stage kind) {
  shaker::HeardShock burst{.record = std::vector<float>(SamplesIn(profile_.period_ms, Rate()))};
  std::vector<float> echo(SamplesIn(profile_.duration_ms, Rate()));
  const auto end_of = [&](const std::vector<float>& samples) {
    return (std::round(start_s * Rate()) + static_cast<double>(samples.size())) / Rate();
  };
  const ReadResult read = port().Read(control().id, end_of(burst.record), burst.record);
  if (read == ReadResult::kRefused ||
      port().Read(port().Echo(), end_of(echo) - AnswerDelay(), echo) == ReadResult::kRefused) {
    return false;
  }
  const bool is_overloaded = CheckOverload(read);
  shaker::SubtractOffset(burst.record, dsp::Mean(burst.record));
  const float peak = shaker::PeakMagnitude(burst.record);
  const float rest_peak =
      std::max(meter().noise_floor().peak, LastingPeak(std::span(burst.record).subspan(echo.size()), Rate()));
  burst.row = {peak, shaker::ComputeVelocityDisplacement(burst.record, Rate(), control().unit),
               MeasurePulseDuration(burst.record, Rate(), meter().noise_floor().deviation)};
  const double level = dsp::StandardDeviation(std::span(burst.record).first(echo.size()));
  const double drive_mv = dsp::StandardDeviation(echo);
  status().drive_peak_mv = shaker::PeakMagnitude(echo);
  status().coefficient = drive_mv > 0 ? static_cast<float>(1000 * level / drive_mv) : 0;

  burst.is_counted = kind == Stage::kMain && peak > std::max(profile_.amplitude / 2, kLeastAboveRest * rest_peak);
  burst.is_analysed = burst.is_counted || status().shocks_done > 0;
  CheckShakerLimits(burst.row);
  if (kind == Stage::kMain && ++bursts_in_run_ > kSettlingBursts && !is_overloaded) CheckCoefficient();
  Publish(std::move(burst));
  if (kind == Stage::kPreliminary && !is_overloaded) Calibrate(peak, rest_peak);
  return true;
}

void BurstLaw::Calibrate(float peak, float rest_peak) {
  if (peak > kLeastAboveRest * rest_peak) preliminary_peaks_.push_back(peak);
  if (--preliminary_left_ > 0) return;
  if (preliminary_peaks_.size() < kLeastPreliminaryBursts) {
    Note({"Высокий уровень шумов. Проверьте крепление контрольного датчика", shaker::kWarningColor, 28});
    return Stop();
  }
  SetGain();
  BeginStage(Stage::kMain);
}

}  // namespace qelora::shockburst
