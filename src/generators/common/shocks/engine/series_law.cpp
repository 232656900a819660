#include "generators/common/shocks/engine/series_law.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace qelora::shaker {
namespace {

constexpr Color kStageColor = 0xB4FFB4;

constexpr double kReportPeriodS = 0.2;
/// Data that are older say nothing of the drive as it is now.
constexpr double kOldestDataS = 1;
/// For so long a pulse's judgement waits for the sensors of other modules.
constexpr double kLongestSensorLagS = 0.1;
constexpr double kLongestUnansweredNoiseS = 20;
/// Between the end of the noise and the first pulse.
constexpr double kRestAfterNoiseS = 3;
/// A train that was broken begins so far ahead: by then the attenuator is open again.
constexpr double kRestartLeadS = 1;
/// A long pulse is written in pieces, each of which ends within the output's reach.
constexpr double kLongestPieceS = 1.25;

}  // namespace

SeriesLaw::SeriesLaw(const LawContext& context, const SeriesSetup& setup, const SeriesPlan& plan)
    : ControlLaw(context, kLawStep),
      setup_(setup),
      plan_(plan),
      output_rate_hz_(output().Rate()),
      meter_(std::in_place, port(), output(), plan.response, control().id, setup.shaker.VoltageMv()) {
  output().SetAttenuation(1);
}

void SeriesLaw::MeasureResponseAnew(float share) {
  status_.stage = Stage::kResponse;
  HeardNoise heard = meter_->Heard();
  heard.gain *= std::min(share, 1.0f);
  meter_.emplace(port(), output(), plan_.response, control().id, setup_.shaker.VoltageMv(), heard);
}

void SeriesLaw::BeginStage(Stage stage, double delay_s) {
  status_.stage = stage;
  next_start_ = std::max(next_start_, Samples(now_s_ + kRestartLeadS)) + Samples(delay_s);
  Report({});
  Note({stage == Stage::kMain ? plan_.wording.main_begins : plan_.wording.preliminary_begins, kStageColor});
}

void SeriesLaw::Publish(HeardShock shock) {
  shock.row.time_s = std::chrono::system_clock::to_time_t(clock().WallNow());
  status_.last_shock = shock.row;
  if (shock.is_counted) {
    ++status_.shocks_done;
    if (heard_s_) heard_s_ = now_s_;
  }
  Report({.shock = std::move(shock)});
}

void SeriesLaw::Cycle() {
  if (RaiseAlarms()) return;  // Of a pulse that was judged in a pause.
  const double cycle_s = TakeNewData();
  if (cycle_s == 0) return;
  const ReadResult newest = port().Probe(control().id, now_s_);
  if (newest == ReadResult::kRefused) return output().Interrupt();
  if (!IsUnbroken(newest)) return;
  // Each record is asked for itself whether it is disturbed.
  std::ignore = output().CompleteCycle(now_s_ - cycle_s, now_s_);
  stage() == Stage::kResponse ? MeasureResponse(cycle_s) : RunSeries();
  if (IsRunning() && now_s_ - reported_s_ >= kReportPeriodS) Report({});
}

void SeriesLaw::OnInterruption() {
  const auto is_due = [&](const Pulse& pulse) { return Seconds(pulse.start) < output().Time().value_or(now_s_); };
  const bool is_unheard = !pulses_.empty() && !pulses_.front().is_lost && is_due(pulses_.front());
  if (is_unheard && std::exchange(had_gap_, true)) output().InterruptForGaps();
  // Once more, for what the cycle may have written since the trouble was noticed.
  SilenceAndDropPulses();
  // A restart of the modules leaves no whole record of a pulse that is due but not yet judged.
  for (Pulse& pulse : pulses_) pulse.is_lost = true;
}

void SeriesLaw::OnPause(bool /*by_alarm*/) {
  SilenceAndDropPulses();
  heard_s_.reset();
  Report({});
}

void SeriesLaw::WhilePaused() {
  const double passed_s = TakeNewData();
  next_start_ += Samples(passed_s);
  if (passed_s > 0) JudgeDuePulses();
}

void SeriesLaw::OnResume() {
  unanswered_s_ = 0;
  is_level_old_ = stage() != Stage::kResponse;
  if (!is_level_old_) MeasureResponseAnew();
}

void SeriesLaw::OnEnd() {
  SilenceAndDropPulses();
  const int given = given_ + static_cast<int>(std::ranges::count(pulses_, Stage::kMain, &Pulse::kind));
  if (given > status_.shocks_done) {
    // A sensor that has come off and an amplifier that is off look the same.
    Note({QString("Подано ударов: %1, из них не измерено: %2 (при выключенном усилителе их не было)")
              .arg(given)
              .arg(given - status_.shocks_done)});
  }
  Report({});
}

double SeriesLaw::TakeNewData() {
  const std::optional<double> echo_s = port().Time(port().Echo());
  const std::optional<double> time_s = std::min(echo_s, port().Time(control().id));
  if (!time_s || *time_s <= now_s_ || *time_s < *echo_s - kOldestDataS) return 0;
  return std::min(*time_s - std::exchange(now_s_, *time_s), kOldestDataS);
}

void SeriesLaw::MeasureResponse(double cycle_s) {
  WatchNoise();
  if (RaiseAlarms()) return;
  const ResponseMeter::Outcome outcome = meter_->Measure(now_s_);
  if (outcome == ResponseMeter::Outcome::kRefused) return output().Interrupt();
  status_.drive_peak_mv = meter_->DrivePeakMv();
  unanswered_s_ += cycle_s;
  if (outcome != ResponseMeter::Outcome::kNothing) unanswered_s_ = 0;
  if (outcome == ResponseMeter::Outcome::kEstimated) {
    if (meter_->Estimates() == 1) Note({plan_.wording.response_begins, kStageColor});
    status_.coefficient = meter_->Coefficient();
    Report({.response = meter_->response()});
  }
  if (unanswered_s_ > kLongestUnansweredNoiseS) {
    return Alarm(meter_->HasHeardRest() ? LostLink() : OverloadOf(control()));
  }
  if (!meter_->IsDone()) return NoteWriteResult(meter_->QueueNoise());

  next_start_ = Samples(output().DriveEnd().value_or(now_s_) + kRestAfterNoiseS);
  output().Rest();
  answer_delay_s_ = meter_->response().delay_s;
  OnResponseKnown(meter_->response());
}

void SeriesLaw::RunSeries() {
  JudgeDuePulses();
  if (RaiseAlarms() || HasEnded()) return;
  if (stage() == Stage::kMain) WatchMainStage();
  if (!IsRunning()) return;
  if (!is_level_old_) return WritePulses();
  // Pulses from before the pause are judged by what was known then. After the last one the test needs no level.
  if (!pulses_.empty() || given_ >= plan_.count) return;
  is_level_old_ = false;
  FindLevelAnew();
}

void SeriesLaw::JudgeDuePulses() {
  while (!pulses_.empty() && alarms_.empty() && !HasEnded()) {
    const Pulse pulse = pulses_.front();
    const double start_s = Seconds(pulse.start) + answer_delay_s_;
    if (!pulse.is_lost && !HaveDataCome(start_s + plan_.record_s)) return;
    pulses_.pop_front();
    if (pulse.is_lost) {
      CountGiven(pulse);
      continue;
    }
    if (IsTouched(pulse)) continue;
    const ReadResult read = Judge({start_s, pulse.kind, pulse.gain});
    CountGiven(pulse);  // Whatever was lost of its answer.
    // The answers are what guards the shaker, so no two pulses in a row go unmeasured.
    const bool has_gap = !IsUnbroken(read);
    if (std::exchange(had_gap_, has_gap) && has_gap) return output().InterruptForGaps();
    if (read == ReadResult::kRefused) return output().Interrupt();
    if (!has_gap) output().NoteMeasurement();
  }
}

void SeriesLaw::CountGiven(const Pulse& pulse) {
  if (pulse.kind != Stage::kMain) return;
  ++given_;
  given_s_ = now_s_;
}

bool SeriesLaw::HaveDataCome(double end_s) const {
  const auto has_come = [&](const CHANNELINFO& row) { return !row.IsSensor() || port().Time(row.id) >= end_s; };
  return now_s_ >= end_s && (now_s_ >= end_s + kLongestSensorLagS || std::ranges::all_of(setup_.rows, has_come));
}

/// The test's time runs from its first shock, by a period for each pulse.
void SeriesLaw::WatchMainStage() {
  const double period_s = Seconds(plan_.period);
  const double since_given_s = now_s_ - given_s_;
  const bool has_begun = status_.shocks_done > 0;
  if (has_begun) status_.elapsed_s = (given_ - 1) * period_s + std::min(since_given_s, period_s);
  if (status_.shocks_done >= plan_.count) return Stop();

  if (given_ >= plan_.count) {
    if (since_given_s <= period_s) return;
    Note(LostLink());
    return Stop();
  }
  const std::optional<double>& longest_s = plan_.longest_silence_s;
  if (longest_s && heard_s_ && now_s_ - *heard_s_ > *longest_s) Alarm(LostLink());
}

void SeriesLaw::WritePulses() {
  const std::optional<double> played_s = output().Time();
  if (!played_s) return;
  while (!unwritten_.empty() || BeginPulse(Samples(*played_s))) {
    if (Seconds(unwritten_start_) > *played_s + plan_.lead_s) return;
    const std::int64_t length = std::min(std::ssize(unwritten_), Samples(kLongestPieceS));
    const int code = output().Emit(Seconds(unwritten_start_), std::span(unwritten_).first(length));
    NoteWriteResult(code);
    if (code != 0) return;
    unwritten_.erase(unwritten_.begin(), unwritten_.begin() + length);
    unwritten_start_ += length;
  }
}

bool SeriesLaw::BeginPulse(std::int64_t played) {
  const int left = stage() == Stage::kMain ? plan_.count - given_ : PreliminaryPulsesLeft();
  const int due = left - static_cast<int>(pulses_.size());
  if (due <= 0) return false;
  if (next_start_ < played + Samples(Output::kLeastLeadS)) next_start_ = played + Samples(kRestartLeadS);
  if (next_start_ > played + Samples(plan_.lead_s)) {
    if (pulses_.empty()) output().NoteBreak();
    return false;
  }

  unwritten_ = NextPulse(due);
  ClipTo(unwritten_, setup_.shaker.VoltageMv());
  unwritten_start_ = std::exchange(next_start_, next_start_ + plan_.period);
  pulses_.push_back({unwritten_start_, std::ssize(unwritten_), stage(), PulseGain()});
  if (stage() == Stage::kMain && !heard_s_) heard_s_ = Seconds(unwritten_start_);
  return true;
}

/// A pulse that the specimen has had stays in the list.
void SeriesLaw::SilenceAndDropPulses() {
  output().Silence();
  const double heard_until_s = output().HeardUntil(control().id);
  const double written_until_s = unwritten_.empty() ? heard_until_s : Seconds(unwritten_start_);
  unwritten_.clear();
  const auto has_struck = [&](const Pulse& pulse) {
    return Seconds(pulse.start) + plan_.strike_share * Seconds(pulse.length) <=
           std::min(heard_until_s, written_until_s);
  };
  for (; !pulses_.empty() && !has_struck(pulses_.back()); pulses_.pop_back()) next_start_ = pulses_.back().start;
  for (Pulse& pulse : pulses_) pulse.is_lost = pulse.is_lost || IsTouched(pulse);
  next_start_ = std::max(next_start_, Samples(output().Time().value_or(now_s_) + kRestartLeadS));
  if (status_.shocks_done == 0) heard_s_.reset();
}

bool SeriesLaw::IsTouched(const Pulse& pulse) {
  return output().IsDisturbed(Seconds(pulse.start), Seconds(pulse.start + pulse.length));
}

bool SeriesLaw::RaiseAlarms() {
  if (alarms_.empty()) return false;
  const std::vector<JournalEntry> alarms = std::exchange(alarms_, {});
  for (const JournalEntry& entry : std::span(alarms).subspan(1)) Note(entry);
  Alarm(alarms.front());
  return true;
}

void SeriesLaw::Report(SeriesProgress progress) {
  reported_s_ = now_s_;
  progress.status = status_;
  setup_.report(std::move(progress));
}

std::int64_t SeriesLaw::Samples(double seconds) const {
  return std::llround(seconds * output_rate_hz_);
}

}  // namespace qelora::shaker
