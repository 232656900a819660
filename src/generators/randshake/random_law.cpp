#include "generators/randshake/random_law.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

#include "dsp/arithmetic.h"

namespace qelora::randshake {
namespace {

using namespace std::chrono_literals;

/// From the end of a measured second to the start of the second that answers it.
constexpr double kLeadS = 0.7;
/// So much of the drive, when it is heard after an interruption, says that the link is sound.
constexpr double kHeardS = 0.1;
/// What an earlier test has left in motion is no noise.
constexpr auto kRingDownTime = 500ms;
/// Analysers that were started just now need a while for their first spectrum.
constexpr auto kAnalyserPatience = 15s;
/// Of the test's time, after the level is reached and after each resume.
constexpr double kSettlingS = 4;

constexpr double kApproachInertia = 10;
/// The first corrections are quicker: together they are a mean.
constexpr int kLevelInertia = 5;
constexpr double kLargestGainStep = 1.2;
constexpr double kReachedShare = 0.8;
constexpr double kPowerCheckShare = 0.25;
/// By how much a signal must exceed the noise to be taken for one.
constexpr double kAboveNoise = 4;

constexpr double kNotQueued = std::numeric_limits<double>::infinity();
constexpr shaker::Color kApproachColor = 0xE1FFE1;
constexpr shaker::Color kAtLevelColor = 0xB4FFB4;

double GainStep(double shortfall, double inertia) {
  return std::min((shortfall - 1) / inertia + 1, kLargestGainStep);
}

}  // namespace

RandomLaw::RandomLaw(const shaker::LawContext& context, const RandomSetup& setup, SpectrumSource& spectra,
                     std::function<void(RandomProgress)> report)
    : ControlLaw(context, 1s),
      setup_(setup),
      target_(setup.profile, port().Rate(port().Echo())),
      report_(std::move(report)),
      silent_from_(clock().Now()),
      meter_(port(), clock(), spectra, target_, setup_.rows, setup.strategy),
      level_(setup.live.manual_level.value_or(ScheduledLevel())),
      is_manual_(setup.live.manual_level),
      drive_(target_, setup.profile.tones, output().Rate(), setup.shaker.VoltageMv(), level_),
      peaks_left_(setup.allowed_peaks),
      averaged_(setup.rows.size()) {
  output().SetAttenuation(1);
}

void RandomLaw::Cycle() {
  if (is_refused_) WriteSecond();
  if (!IsRunning()) return;
  const std::optional<double> now_s = meter_.DataTime();
  if (!now_s || *now_s < due_s_ || !IsReadyToDrive(*now_s)) return;
  const double end_s = due_s_.value_or(*now_s);
  const auto is_enough = [&](bool has_spectra) { return has_spectra || (rest_ && meter_.AwaitsSpectra(end_s)); };
  if (rest_ && output().IsDisturbed(end_s - 1, end_s)) {  // The drive has yet to be heard.
    const shaker::ProbedSensors probed = meter_.Probe(end_s);
    if (!IsUnbroken(probed.read) || !is_enough(meter_.HasSpectra())) return output().Interrupt();
    is_watched_ = false;
    std::ignore = output().CompleteCycle(end_s - kHeardS, end_s);
    if (probed.overload) return Alarm(*probed.overload);
  } else if (const Measurement* measured = meter_.Measure(end_s)) {
    if (!is_enough(measured->has_spectra)) return output().Interrupt();
    const bool is_undisturbed = output().CompleteCycle(measured->from_s, end_s);
    if (const auto overload = FindOverload(setup_.rows, measured->rows)) return Alarm(*overload);
    is_watched_ = rest_ && is_undisturbed && measured->has_spectra;
    if (!rest_) LearnRest(*measured);
    if (is_watched_) {
      output().NoteMeasurement();
      Control(*measured, end_s);
    }
  } else if (!meter_.HasMetGap()) {
    return output().Interrupt();
  } else if (!PassOverGap(*now_s)) {
    return;
  }
  due_s_ = end_s + 1;
  if (IsRunning()) QueueSecond(end_s + kLeadS);
}

void RandomLaw::OnInterruption() {
  due_s_.reset();
  is_refused_ = false;
  resume_mark_s_ = elapsed_s_;
}

/// After the pause button the queued second plays out.
void RandomLaw::OnPause(bool by_alarm) {
  is_refused_ = false;
  if (!by_alarm) return;
  output().Silence();
  peaks_left_ = setup_.allowed_peaks;
}

void RandomLaw::OnResume() {
  due_s_.reset();
  // Who goes on may have turned the amplifier or moved a sensor, and what has come up in the pause is no answer.
  const double queue_end_s = second_start_s_ + 1;
  const double queued_s = std::clamp(queue_end_s - output().Time().value_or(queue_end_s), 0.0, 1 + kLeadS);
  silent_from_ = clock().Now() + std::chrono::round<platform::Clock::Duration>(std::chrono::duration<double>(queued_s));
  rest_.reset();
  line_gains_.clear();
  drive_.BeginAnew(level_);
  NoteJump();
}

bool RandomLaw::IsReadyToDrive(double now_s) {
  const platform::Clock::Duration waited = clock().Now() - silent_from_;
  if (rest_ || waited > kAnalyserPatience || meter_.HasSpectra(silent_from_ + kRingDownTime)) return true;
  std::ignore = output().CompleteCycle(now_s, now_s);
  return false;
}

bool RandomLaw::PassOverGap(double now_s) {
  if (!rest_) return false;  // Nothing plays yet, and the next second is soon whole.
  const shaker::ProbedSensors probed = meter_.Probe(now_s);
  // No limit is checked until the next measurement, so there must have been one just before.
  if (!is_watched_ || probed.read == shaker::ReadResult::kRefused) {
    output().InterruptForGaps();
    return false;
  }
  if (!IsUnbroken(probed.read)) return false;  // The queue lasts for a moment more.
  is_watched_ = false;
  std::ignore = output().CompleteCycle(now_s - kHeardS, now_s);
  if (probed.overload) Alarm(*probed.overload);
  return IsRunning();
}

void RandomLaw::LearnRest(const Measurement& measured) {
  rest_ = {std::max(kAboveNoise * measured.drive_rms_mv, target_.preview.rms_g / 1000), measured.rows};
  drive_.SetRest(measured.control.density);
  BeginApproach();
}

void RandomLaw::QueueSecond(double start_s) {
  FollowLevel();
  if (jump_s_ == kNotQueued) jump_s_ = start_s;
  second_ = drive_.MakeSecond(start_s, level_);
  second_start_s_ = start_s;
  WriteSecond();
}

void RandomLaw::WriteSecond() {
  const int code = output().Continue(second_start_s_, second_);
  NoteWriteResult(code);
  is_refused_ = code != 0 && code != shaker::Output::kHeld;
  if (code == 0) WatchVoltage();
}

void RandomLaw::Control(const Measurement& measured, double end_s) {
  Average(measured);
  const RandomDrive::Heard heard = drive_.HeardBetween(measured.spectrum_from_s, measured.spectrum_to_s);
  // At a level of 0 nothing is expected of the sensors.
  const double last_level = std::min(drive_.LevelAt(end_s - 1), drive_.LevelAt(end_s - 0.1));
  const bool is_driven = heard.level > 0 && last_level > 0;
  if (is_at_level_ && is_driven && !knows_drive_) BeginApproach();
  std::optional<shaker::JournalEntry> violation = CountOverload(measured);
  // A sensor that has come off may give as much noise as a low level, which then passes for reached.
  const bool is_unproven = !is_at_level_ || !KnowsAnswers();
  if (!violation && is_driven && is_unproven) violation = CheckSensorsInApproach(measured);
  if (!violation && is_unproven && MayCorrectBy(measured, heard)) violation = CheckRise(measured, heard);
  std::optional<shaker::JournalEntry> suspicion;  // For the first seconds at level it only holds the drive.
  if (is_at_level_ && is_driven) suspicion = CheckSensorsAtLevel(measured, last_level);
  if (!suspicion && MayCorrectBy(measured, heard)) suspicion = CheckAnswers(measured, heard.level);
  if (!violation && (!is_at_level_ || HasSettled())) violation = suspicion;
  if (!violation && is_driven && HasSettled() && IsAfterJump(measured)) violation = CheckTransfer(measured);
  if (violation) {
    Report(measured, false);
    return Alarm(*violation);
  }
  is_at_level_ ? HoldLevel(measured, heard, end_s, suspicion.has_value()) : Approach(measured, heard);
}

void RandomLaw::BeginApproach() {
  is_at_level_ = false;
  corrections_ = 0;
  first_answer_.reset();
  may_jump_ = !setup_.profile.stages[std::max<std::size_t>(stage_, 1) - 1].is_smooth;
  first_drive_ = clock().Now();
  resume_mark_s_ = elapsed_s_;
  Note({"Выход на начальный режим виброиспытаний", kApproachColor});
}

void RandomLaw::Approach(const Measurement& measured, const RandomDrive::Heard& heard) {
  const std::span<const float> control = measured.control.density;
  bool is_reached = level_ == 0 && !is_manual_;
  if (MayCorrectBy(measured, heard)) {
    const double shortfall = drive_.Shortfall(control, heard);
    // Only the first spectrum is of a steady drive, so only it allows a jump.
    if (std::exchange(may_jump_, false) && HaveAllAnswered(measured)) {
      if (!knows_drive_) drive_.EqualiseAtOnce(control, heard);
      double factor = drive_.Shortfall(drive_.AsDrivenNow(control, heard), heard);
      // After a pause a sensor may have come off, and give more noise than it did.
      if (usual_mv_ > 0) factor = std::min(factor, std::max(usual_mv_ / heard.NoiseMv(), 1.0));
      drive_.ScaleNoise(factor);
      NoteJump();
    } else {
      is_reached = shortfall * kReachedShare < 1;
      if (is_reached) {
        CorrectLevel(measured, heard);
      } else {
        drive_.ScaleNoise(GainStep(shortfall, kApproachInertia));
        drive_.Equalise(control, heard);
      }
      if (shortfall * kPowerCheckShare < 1) WarnOfPower(measured);
    }
  }
  Report(measured, false);
  if (!is_reached) return;
  is_at_level_ = true;
  knows_drive_ = level_ > 0;
  if (knows_drive_) {
    std::ignore = CheckAnswers(measured, heard.level);
    if (KnowsAnswers()) drive_.TrustShape();
    drive_.BeginTones();
  }
  Note({"Режим установлен. Виброиспытания начинаются", kAtLevelColor});
}

void RandomLaw::HoldLevel(const Measurement& measured, const RandomDrive::Heard& heard, double end_s, bool is_suspect) {
  if (elapsed_s_ > TotalTime(setup_.profile.stages)) return Stop();
  if (HasSettled() && elapsed_s_ >= stage_end_s_) {
    if (!BeginNextStage()) return Stop();
    // The second until an abrupt stage is heard is not a part of it.
    if (!is_manual_ && !setup_.profile.stages[stage_ - 1].is_smooth) return;
  }
  if (HasSettled() && end_s - 1 >= jump_s_) {
    drive_.FollowTones(std::bind_front(&Meter::ToneSquare, &meter_), end_s);
  }
  if (!is_suspect && MayCorrectBy(measured, heard)) {
    CorrectLevel(measured, heard);
    if (KnowsAnswers()) {
      usual_mv_ = heard.NoiseMv();
      drive_.TrustShape();
    }
  }
  ++elapsed_s_;
  Report(measured, true);
}

void RandomLaw::CorrectLevel(const Measurement& measured, const RandomDrive::Heard& heard) {
  const std::vector<float> control = drive_.AsDrivenNow(measured.control.density, heard);
  corrections_ = std::min(corrections_ + 1, kLevelInertia);
  drive_.ScaleNoise(GainStep(drive_.Shortfall(control, heard), corrections_));
  drive_.Equalise(control, heard);
}

bool RandomLaw::MayCorrectBy(const Measurement& measured, const RandomDrive::Heard& heard) const {
  return heard.level > 0 && IsAfterJump(measured);
}

bool RandomLaw::HasSettled() const {
  return elapsed_s_ - resume_mark_s_ > kSettlingS;
}

bool RandomLaw::HaveAllAnswered(const Measurement& measured) const {
  for (std::size_t row = 0; row < setup_.rows.size(); ++row) {
    if (setup_.rows[row].role != shaker::Role::kControl) continue;
    if (measured.rows[row].band_rms <= kAboveNoise * rest_->rows[row].band_rms) return false;
  }
  return measured.control.band_rms > rest_->noise_reference;
}

bool RandomLaw::BeginNextStage() {
  if (stage_ == setup_.profile.stages.size()) return false;
  const STAGEINFO& stage = setup_.profile.stages[stage_++];
  stage_end_s_ += stage.duration_s;
  if (is_manual_) return true;
  const double level = stage.level_percent / 100;
  Note({QString::asprintf("Начинается %d-й этап. Интегральный уровень %.3f (%.1f%% %.1fдБ)", static_cast<int>(stage_),
                          std::sqrt(level) * target_.preview.rms_g, stage.level_percent, LevelDecibels(level))});
  if (!stage.is_smooth && level != level_) NoteJump();
  return true;
}

double RandomLaw::ScheduledLevel() const {
  const std::vector<STAGEINFO>& stages = setup_.profile.stages;
  if (stage_ <= 1) return stages.front().level_percent / 100;
  const STAGEINFO& stage = stages[stage_ - 1];
  const double share_left = stage.is_smooth ? std::clamp((stage_end_s_ - elapsed_s_) / stage.duration_s, 0.0, 1.0) : 0;
  return std::lerp(stage.level_percent, stages[stage_ - 2].level_percent, share_left) / 100;
}

void RandomLaw::FollowLevel() {
  const std::optional<double> manual = setup_.live.manual_level;
  const double level = manual.value_or(ScheduledLevel());
  if (level != level_ && (manual || is_manual_ || level_ == 0)) NoteJump();
  is_manual_ = manual.has_value();
  level_ = level;
}

void RandomLaw::NoteJump() {
  jump_s_ = kNotQueued;
}

void RandomLaw::Average(const Measurement& measured) {
  if (!IsAfterJump(measured)) {  // The next average begins anew.
    averaged_count_ = 1;
    return;
  }
  const float share = 1.0f / static_cast<float>(averaged_count_);
  for (std::size_t row = 0; row < averaged_.size(); ++row) {
    const std::vector<float>& density = measured.rows[row].density;
    averaged_[row].resize(density.size());
    dsp::Accumulate(averaged_[row], 1 - share, density, share);
  }
  if (is_at_level_) averaged_count_ = std::clamp(setup_.live.averages, 1, averaged_count_ + 1);
}

void RandomLaw::Report(const Measurement& measured, bool is_test_time) {
  RandomProgress progress{.status = {.level = level_,
                                     .required_g = std::sqrt(level_) * target_.preview.rms_g,
                                     .control_g = measured.control.band_rms,
                                     .peak_g = measured.peak_g,
                                     .drive_peak_mv = measured.drive_peak_mv,
                                     .transfer_g_v = measured.transfer_g_v,
                                     .peaks_left = peaks_left_,
                                     .elapsed_s = elapsed_s_},
                          .averaged = averaged_};
  if (is_test_time) {
    progress.second = {.time_s = static_cast<float>(elapsed_s_ - 1),
                       .date = QDateTime::fromSecsSinceEpoch(std::chrono::system_clock::to_time_t(clock().WallNow()))};
    for (const Reading& reading : measured.rows) progress.second->levels_g.push_back(static_cast<float>(reading.rms));
  }
  report_(std::move(progress));
}

}  // namespace qelora::randshake
