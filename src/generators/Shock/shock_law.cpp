#include "generators/Shock/shock_law.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "generators/Shock/drive.h"
#include "generators/Shock/pulse.h"
#include "generators/common/control/motion.h"

namespace qelora::shock {
namespace {

using shaker::ReadResult;
using shaker::Stage;

constexpr int kPreliminaryShocks = 5;
/// A peak above these shares of the amplitude is a shock.
constexpr float kLeastPreliminaryShare = 0.3f;
constexpr float kLeastMainShare = 0.5f;
/// It must also exceed what the sensor gave before the pulse.
constexpr float kLeastAboveRest = 1.5f;
constexpr float kLargestCorrection = 0.05f;
constexpr double kRestBeforeMainS = 4;

/// Short, so that a correction acts on the next pulse but one, but longer than a delay that is no interruption.
constexpr double kPulseLeadS = 1.25;
/// In pulse lengths, without and with the pulses before and after. The shock comes into its band without slower
/// motions, which would take most of the stroke.
constexpr std::size_t kLongestCycle[] = {5, 8};
/// How far from its due place a pulse may lie. Where the sensor's module has another clock, its samples leap by 20 ms
/// now and then.
constexpr double kSearchS = 0.03;
/// In blocks of a spectrum. A record of the response stays well within the server's ring.
constexpr std::size_t kBlocksInRecord = 2;

/// Pulses that go unheard for so long raise an alarm.
double LongestSilence(const SHOCKPROFILE& profile) {
  return std::max(8 * profile.PeriodSeconds(), 10.0);
}

/// What is read beyond either end of the window.
std::ptrdiff_t MarginOf(const SHOCKPROFILE& profile, double rate_hz) {
  return std::lround(kSearchS * rate_hz) + 2 * PulseLength(profile, rate_hz) + 1;
}

shaker::SeriesPlan PlanOf(const SHOCKPROFILE& profile, double rate_hz) {
  const std::size_t block = shaker::FftSizeFor(rate_hz);
  const double window_s = profile.WindowSeconds() + static_cast<double>(MarginOf(profile, rate_hz) + 1) / rate_hz;
  return {.response = {.low_hz = kLowestHz,
                       .high_hz = profile.HighestHz(),
                       .rms_mv = profile.noise_mv,
                       .most_rms = profile.amplitude * shaker::kNoiseShare,
                       .duration_s = profile.noise_duration_s,
                       .estimate = {rate_hz, kBlocksInRecord * block, kBlocksInRecord, kLowestHz, profile.HighestHz()}},
          .count = profile.shock_count,
          .period = std::llround(profile.PeriodSeconds() * rate_hz * shaker::kShockRateRatio),
          .lead_s = kPulseLeadS,
          .record_s = std::max(window_s, SpanOfMotion(profile).after_s + 1 / rate_hz),
          // The main pulse is in the middle. What follows only brings the table back.
          .strike_share = 0.5 + profile.duration_ms / 2000 / profile.WindowSeconds(),
          .longest_silence_s = LongestSilence(profile),
          .wording = {.response_begins = "Начинается измерение АФЧХ",
                      .preliminary_begins = "Начинаются предварительные удары",
                      .main_begins = "Начинается воспроизведение ударов",
                      .drive_limit = 26,
                      .low_coefficient = 30,
                      .high_coefficient = 29,
                      .acceleration = 31,
                      .velocity = 32,
                      .displacement = 33}};
}

}  // namespace

bool IsComplete(const SHOCKPROFILE& profile) {
  return profile.amplitude > 0 && profile.shocks_per_minute > 0 && profile.noise_mv > 0;
}

bool CanRun(const SHOCKPROFILE& profile, double rate_hz) {
  const bool fits_transform = rate_hz * profile.WindowSeconds() <= static_cast<double>(shaker::FftSizeFor(rate_hz));
  return IsComplete(profile) && PulseLength(profile, rate_hz) >= (profile.seismic ? 4 : 2) && fits_transform;
}

ShockLaw::ShockLaw(const shaker::LawContext& context, const shaker::SeriesSetup& setup, const SHOCKPROFILE& profile)
    : SeriesLaw(context, setup, PlanOf(profile, context.port.Rate(context.port.Echo()))),
      profile_(profile),
      required_(BuildShockPulse(profile, Rate())) {}

void ShockLaw::OnResponseKnown(const shaker::InverseResponse& response) {
  const std::size_t longest_cycle = kLongestCycle[profile_.compensation] * PulseLength(profile_, Rate());
  drive_ = SynthesiseDrive(required_, response, longest_cycle);
  // The band that was measured takes height from a short pulse, and lets one with steps overshoot.
  const std::size_t bins = response.magnitude.size();
  shaker::InverseResponse band{std::vector<float>(bins), std::vector<float>(bins)};
  const double measured_share = std::min(2 * profile_.HighestHz() / Rate(), 1.0);
  std::fill_n(band.magnitude.begin(), std::lround(measured_share * static_cast<double>(bins)), 1.0f);
  gain_ = most_gain_ = profile_.amplitude / shaker::PeakMagnitude(SynthesiseDrive(required_, band, longest_cycle));
  profile_.preliminary ? BeginPreliminaryStage(gain_) : BeginMainStage();
}

void ShockLaw::FindLevelAnew() {
  SetGain();  // A pulse that exceeded a limit would do so again.
  if (!profile_.preliminary || approach_.IsLost() || unheard_ > 0) return MeasureResponseAnew(gain_ / most_gain_);
  BeginPreliminaryStage(gain_ *
                        std::min(shaker::Approach::kFirstShare, profile_.preliminary_amplitude / profile_.amplitude));
}

int ShockLaw::PreliminaryPulsesLeft() const {
  return approach_.HasArrived() ? kPreliminaryShocks - static_cast<int>(answers_.size()) : 1;
}

float ShockLaw::PulseGain() const {
  return stage() == Stage::kMain ? gain_ : approach_.Gain();
}

std::vector<float> ShockLaw::NextPulse(int /*due*/) {
  std::vector<float> drive = drive_;
  dsp::Scale(drive, gain_);
  NoteDrivePeak(drive);  // The user is warned of the main pulses while the preliminary ones play.
  dsp::Scale(drive, PulseGain() / gain_);
  return drive;
}

ReadResult ShockLaw::Judge(const PlayedPulse& pulse) {
  const std::ptrdiff_t window = std::ssize(required_);
  const std::ptrdiff_t margin = MarginOf(profile_, Rate());
  const auto [read, record, motion] = ReadSensor(control().id, pulse);
  std::vector<float> echo(window);
  const double echo_end_s = pulse.answer_s + static_cast<double>(window) / Rate() - AnswerDelay();
  const ReadResult worst = std::min(read, port().Read(port().Echo(), echo_end_s, echo));
  if (!IsUnbroken(worst)) return worst;
  if (pulse.kind == Stage::kPreliminary && !rest_stroke_mm_) rest_stroke_mm_ = StrokeBefore(pulse);
  const bool is_overloaded = CheckOverload(read);
  std::vector<float> upward = record;
  dsp::Scale(upward, profile_.Sign());

  const std::ptrdiff_t reach = margin - PulseLength(profile_, Rate()) - 1;
  const std::ptrdiff_t search_from = margin + window / 2 - reach;
  const std::span searched = std::span(upward).subspan(search_from, 2 * reach);
  const auto [first_peak, peak_place] = dsp::Maximum(searched);
  const float peak = profile_.seismic ? shaker::PeakMagnitude(searched) : first_peak;
  status().drive_peak_mv = shaker::PeakMagnitude(echo);
  status().coefficient = status().drive_peak_mv > 0 ? 1000 * peak / status().drive_peak_mv : 0;
  const bool is_main = pulse.kind == Stage::kMain;
  const float least_peak =
      is_main ? kLeastMainShare * profile_.amplitude : kLeastPreliminaryShare * profile_.preliminary_amplitude;
  const float rest_peak = shaker::PeakMagnitude(std::span(record).first(margin));
  const bool tells_level = is_main || TellsLevel(pulse.gain, peak, rest_peak);
  if (peak <= std::max(least_peak, kLeastAboveRest * rest_peak)) {
    // The main stage is watched by its own clock. An approach that still rises has yet to be heard.
    if (!is_main && tells_level && ++unheard_ * profile_.PeriodSeconds() > LongestSilence(profile_)) ReportSilence();
    return worst;
  }
  unheard_ = 0;

  const std::ptrdiff_t centre = LocatePulse(search_from + peak_place, upward, required_, profile_, Rate());
  const std::ptrdiff_t from = centre - window / 2;
  if (tells_level) NoteLateness(static_cast<double>(from - margin) / Rate());
  const auto shock_in = [&](const std::vector<float>& samples) {
    return samples.empty() ? samples : std::vector(samples.begin() + from, samples.begin() + from + window);
  };
  shaker::HeardShock shock{.record = shock_in(record), .is_counted = is_main, .is_analysed = is_main};
  for (const shaker::CHANNELINFO& row : setup().rows) {
    const bool is_other = row.IsSensor() && row.id != control().id;
    shock.sensors.push_back(is_other ? shock_in(ReadSensor(row.id, pulse).window) : std::vector<float>());
  }
  shock.sensors[shaker::ControlRow(setup().rows)] = shock.record;
  shock.row = {peak, MeasureMotion(motion, profile_, Rate(), control().unit),
               MeasurePulseDuration(centre, upward, profile_, Rate())};
  CheckShakerLimits(shock.row);
  const shaker::ShockRow row = shock.row;
  Publish(std::move(shock));
  if (is_overloaded || !tells_level) return worst;
  is_main ? Correct(peak) : Calibrate(row, pulse.gain);
  return worst;
}

void ShockLaw::BeginPreliminaryStage(float gain) {
  unheard_ = 0;
  rest_stroke_mm_.reset();
  approach_.Begin(gain, most_gain_ * profile_.preliminary_amplitude / profile_.amplitude);
  BeginStage(Stage::kPreliminary);
}

void ShockLaw::BeginMainStage() {
  SetGain();
  most_gain_ = std::max(most_gain_, gain_);
  const double period_s = profile_.PeriodSeconds();
  BeginStage(Stage::kMain, period_s * std::max(1.0, std::floor(kRestBeforeMainS / period_s)));
}

void ShockLaw::SetGain() {
  if (!answers_.empty()) gain_ = profile_.amplitude / shaker::MeanWithoutKnocks(answers_);
  answers_.clear();
  strokes_.clear();
}

ShockLaw::SensorRecord ShockLaw::ReadSensor(shaker::ChannelId sensor, const PlayedPulse& pulse) const {
  const std::ptrdiff_t margin = MarginOf(profile_, Rate());
  const auto [before_s, after_s] = SpanOfMotion(profile_);
  const std::ptrdiff_t before = std::lround(before_s * Rate());
  const std::ptrdiff_t after = std::lround(after_s * Rate());
  const std::ptrdiff_t hum = std::lround(shaker::kHumS * Rate());
  const std::ptrdiff_t start = std::max(before, hum + margin);
  const std::ptrdiff_t rest = std::max(after, std::ssize(required_) + margin);
  std::vector<float> samples(start + rest);
  const double end_s = (std::round(pulse.answer_s * Rate()) + static_cast<double>(rest)) / Rate();
  SensorRecord record{port().Read(sensor, end_s, samples)};
  if (!IsUnbroken(record.read)) return record;
  // The mean of the motion is the sensor's offset, which may drift in a long test.
  const std::span motion = std::span(samples).subspan(start - before, before + after);
  shaker::SubtractOffset(samples, dsp::Mean(motion));
  record.motion.assign(motion.begin(), motion.end());
  record.window.assign(samples.begin() + start - margin, samples.begin() + start + std::ssize(required_) + margin);
  if (pulse.kind == Stage::kPreliminary) {
    shaker::SubtractHum(record.window, std::span(samples).subspan(start - margin - hum, hum),
                        std::span(record.window).first(margin));
  }
  return record;
}

float ShockLaw::StrokeBefore(const PlayedPulse& pulse) const {
  const double start_s = pulse.answer_s - SpanOfMotion(profile_).after_s - kSearchS;
  const std::vector<float> rest = ReadSensor(control().id, {start_s, pulse.kind, pulse.gain}).motion;
  return rest.empty() ? 0 : MeasureMotion(rest, profile_, Rate(), control().unit).displacement_mm;
}

bool ShockLaw::TellsLevel(float gain, float peak, float rest_peak) {
  const shaker::Approach::Verdict verdict =
      approach_.Hear({gain, peak, rest_peak, profile_.preliminary_amplitude, profile_.amplitude * gain / gain_});
  if (verdict == shaker::Approach::Verdict::kIsMissing) ReportSilence();
  return verdict == shaker::Approach::Verdict::kTells;
}

void ShockLaw::Calibrate(const shaker::ShockRow& shock, float gain) {
  answers_.push_back(shock.acceleration / gain);
  strokes_.push_back(shock.motion.displacement_mm / shock.acceleration);
  if (answers_.size() < kPreliminaryShocks) return;
  // Whoever goes on after that alarm is not asked again.
  if (!std::exchange(is_stroke_checked_, true)) CheckExpectedStroke();
  BeginMainStage();
}

void ShockLaw::CheckExpectedStroke() {
  const auto [velocity_mm_s, free_mm] = RequiredMotion(profile_, control().unit);
  float stroke_mm = shaker::MeanWithoutKnocks(strokes_) * profile_.amplitude;
  if (profile_.compensation && stroke_mm > free_mm) {
    // A suspension may lengthen the stroke. Some of that may be noise, though, whose square adds to the stroke's.
    // Beyond twice the free one it is hardly the suspension, but a sensor that wanders.
    constexpr float kMostLengthened = 2;
    const float noise_mm = *rest_stroke_mm_ * profile_.amplitude / profile_.preliminary_amplitude;
    stroke_mm = std::sqrt(std::max(free_mm * free_mm, stroke_mm * stroke_mm - noise_mm * noise_mm));
    stroke_mm = std::min(stroke_mm, kMostLengthened * free_mm);
  }
  CheckShakerLimits({profile_.amplitude, {velocity_mm_s, stroke_mm}});
}

void ShockLaw::Correct(float peak) {
  // Clipping holds the peak down, but the pulses before and after it, and with them the stroke, would grow for ever.
  const bool is_clipped = gain_ * shaker::PeakMagnitude(drive_) >= setup().shaker.VoltageMv();
  const float largest_step = is_clipped ? 1 : 1 + kLargestCorrection;
  gain_ *= std::clamp(std::pow(profile_.amplitude / peak, 0.25f), 1 - kLargestCorrection, largest_step);
  CheckCoefficient();
}

}  // namespace qelora::shock
