#include "generators/sweepshake/sweep_law.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dsp/arithmetic.h"
#include "generators/sweepshake/correction.h"

namespace qelora::sweepshake {
namespace {

using namespace std::chrono_literals;
using shaker::Role;

constexpr double kLeastAttenuation = 0.00001;
constexpr double kInterruptionDrop = 0.01;
constexpr double kReachedShare = 0.99;

/// In a pause the attenuator falls by this factor in each period, down to its floor.
constexpr double kPauseFade = 0.9;
constexpr auto kPauseFadePeriod = 50ms;
constexpr double kPauseFloor = 0.0001;

/// What an earlier test has left in motion is no noise.
constexpr double kRingDownS = 0.5;
constexpr double kShortestCycleS = 0.001;
/// Data that are older say nothing of the drive as it is now.
constexpr double kMostDataLagS = 1;
/// Before the transfer coefficient is held to its bounds.
constexpr double kSettlingS = 2;
/// From 4 Hz on, no level is measured over more.
constexpr double kLongestQuickPeriodsS = 0.5;
/// The coefficient of control from which on no level swings, for each second that a measurement looks back.
constexpr double kLeastControl = 5;
/// By this share of the frequency the queue may sweep on unmeasured: over it a resonance of Q 10 rises by a third.
constexpr double kLongestBlindSweep = 0.03;
/// How long the queue may play on after the end.
constexpr double kLongestPlayOutS = 1.9;

constexpr char kFullDrive[] = "Достигнуто максимальное напряжение генератора";

}  // namespace

SweepLaw::SweepLaw(const shaker::LawContext& context, const SweepSetup& setup,
                   std::function<void(SweepProgress)> report)
    : ControlLaw(context, shaker::kLawStep),
      setup_(setup),
      schedule_(setup.profile),
      report_(std::move(report)),
      meter_(port(), FrequencyRange(setup.profile.bands).highest_hz, setup.shaker.VoltageMv()),
      drive_(port(), output(), setup.shaker.VoltageMv()),
      attenuation_(kLeastAttenuation),
      target_(schedule_.At(0)),
      readings_(setup.rows.size()),
      usual_shares_(setup.rows.size()) {
  ScaleDrive(1);
  progress_.status = {.total_s = schedule_.TotalDuration(), .passes_left = schedule_.Passes()};
  second_ = {.time_s = 1, .levels_g = std::vector<float>(setup.rows.size())};
}

void SweepLaw::Cycle() {
  if (clock().Now() - last_report_ >= 1s) Report();
  drive_.references().KeepAhead(port());
  const std::optional<double> now_s = DataTime();
  if (!now_s) return;
  const double cycle_s = *now_s - previous_s_;
  if (cycle_s >= 0 && cycle_s < kShortestCycleS) return;
  previous_s_ = *now_s;
  if (cycle_s < 0) return;

  if (knows_noise_) {
    MeasureAndControl(*now_s, cycle_s);
  } else {
    MeasureNoise(*now_s);
  }
  if (!IsRunning() || !knows_noise_) return;
  if (!is_sweeping_) queued_s_ = progress_.status.elapsed_s;
  NoteWriteResult(drive_.Queue(schedule_.At(queued_s_).frequency_hz, queued_s_));
}

void SweepLaw::OnInterruption() {
  is_sweeping_ = false;
  first_answer_.reset();
  drive_.references().Forget();
  if (std::exchange(has_measured_, false)) ScaleDrive(kInterruptionDrop);
}

/// The queue plays out with its fade, while `WhilePaused` closes the attenuator.
void SweepLaw::OnPause(bool by_alarm) {
  is_sweeping_ = false;
  if (by_alarm) last_notice_ = Notice::kNone;
  last_fade_ = clock().Now();
  Report();
}

void SweepLaw::WhilePaused() {
  // In one order, since the attenuator's module may take longer than a period to answer.
  double factor = 1;
  for (const auto now = clock().Now(); now >= last_fade_; last_fade_ += kPauseFadePeriod) {
    if (attenuation_ * factor > kPauseFloor) factor *= kPauseFade;
  }
  if (factor < 1) ScaleDrive(factor);
  drive_.references().KeepAhead(port());
  previous_s_ = DataTime().value_or(previous_s_);
}

void SweepLaw::OnResume() {
  since_resume_s_ = 0;
  first_answer_.reset();
  // Who goes on may have moved a sensor.
  std::ranges::fill(usual_shares_, 0);
}

/// The queue plays out with its fade, unless late blocks have made it too long.
void SweepLaw::OnEnd() {
  if (drive_.QueuedSeconds() > kLongestPlayOutS) output().Silence();
  Report();
}

/// Up to which all channels of the test have come.
std::optional<double> SweepLaw::DataTime() const {
  const std::optional<double> echo_s = port().Time(port().Echo());
  // An empty time is less than any other.
  std::optional<double> time_s = echo_s;
  for (int index = 0; index < kReferenceCount; ++index) time_s = std::min(time_s, port().Time(port().Published(index)));
  for (const shaker::CHANNELINFO& row : setup_.rows) {
    if (row.IsSensor()) time_s = std::min(time_s, port().Time(row.id));
  }
  return time_s && *time_s > *echo_s - kMostDataLagS ? time_s : std::nullopt;
}

void SweepLaw::MeasureNoise(double now_s) {
  if (!noise_due_s_) noise_due_s_ = now_s + kRingDownS + 1;
  if (now_s < noise_due_s_) {
    std::ignore = output().CompleteCycle(now_s, now_s);
    return;
  }
  meter_.TakeLastSecond(target_.frequency_hz, now_s);
  if (!ReadSensors(true)) return GiveUpCycle();
  std::ignore = output().CompleteCycle(now_s, now_s);
  if (const auto overload = FindOverload(setup_.rows, readings_)) return Alarm(*overload);
  knows_noise_ = true;
  NoteNoise(Combined(&Reading::level_g));
}

void SweepLaw::MeasureAndControl(double now_s, double cycle_s) {
  const double heard_hz = drive_.FrequencyAt(now_s);
  const double from_s = now_s - meter_.BlockSeconds(heard_hz);
  if (output().IsDisturbed(from_s, now_s)) {  // The drive has yet to be heard.
    const shaker::ProbedSensors probed = ProbeSensors(port(), setup_.rows, now_s);
    if (probed.read == shaker::ReadResult::kRefused) return output().Interrupt();
    if (IsUnbroken(probed.read)) std::ignore = output().CompleteCycle(from_s, now_s);
    if (probed.overload) Alarm(*probed.overload);
    return;
  }
  const std::optional<double> drive_mv = meter_.MeasureDrive(heard_hz, now_s);
  if (!drive_mv || !ReadSensors(false)) {
    const bool has_swept_on = is_sweeping_ && std::abs(heard_hz / measured_hz_ - 1) > kLongestBlindSweep;
    return has_swept_on ? output().Interrupt() : GiveUpCycle();
  }
  if (!output().CompleteCycle(from_s, now_s)) return;

  has_measured_ = true;
  measured_hz_ = heard_hz;
  since_resume_s_ += cycle_s;
  SweepStatus& status = progress_.status;
  status.drive_mv = *drive_mv;
  // The low level of the way back may lie below the noise.
  status.control_g = Combined(schedule_.IsWayBack(status.elapsed_s) ? &Reading::selective_g : &Reading::level_g);
  status.transfer_g_v = 1000 * Combined(&Reading::selective_g) / *drive_mv;
  if (const std::optional<shaker::JournalEntry> excess = CheckShakerLimits()) return Alarm(*excess);
  if (const auto overload = FindOverload(setup_.rows, readings_)) return Alarm(*overload);
  // In every cycle, since the drive would rise all through any time of grace. A weak drive raises no false alarm: no
  // level is read as less than the meter's floor.
  if (const std::optional<shaker::JournalEntry> loose = CheckSensors(cycle_s)) return Alarm(*loose);
  const double reached_s = std::min(drive_.TestTimeAt(now_s), status.total_s);
  target_ = schedule_.At(reached_s);
  if (is_sweeping_) status.elapsed_s = reached_s;
  is_sweeping_ ? Track(cycle_s) : Approach(cycle_s);
}

bool SweepLaw::ReadSensors(bool control_only) {
  for (std::size_t index = 0; index < setup_.rows.size(); ++index) {
    const shaker::CHANNELINFO& row = setup_.rows[index];
    if (control_only ? row.role != Role::kControl : !row.IsSensor()) continue;
    const std::optional<Reading> reading = meter_.Measure(row);
    if (!reading) return false;
    readings_[index] = *reading;
  }
  return true;
}

void SweepLaw::GiveUpCycle() {
  if (!meter_.HasMetGap()) output().Interrupt();
}

double SweepLaw::Combined(double Reading::*level) const {
  double sum = 0;
  double largest = 0;
  int count = 0;
  for (std::size_t index = 0; index < setup_.rows.size(); ++index) {
    if (setup_.rows[index].role != Role::kControl) continue;
    sum += readings_[index].*level;
    largest = std::max(largest, readings_[index].*level);
    ++count;
  }
  return setup_.strategy == shaker::Strategy::kMean ? sum / count : largest;
}

void SweepLaw::Approach(double cycle_s) {
  const SweepStatus& status = progress_.status;
  const LoopState state{status.control_g, target_.level_g, cycle_s, attenuation_,
                        status.drive_mv / setup_.shaker.VoltageMv()};
  if (!ScaleDrive(ApproachFactor(state, setup_.ramp_up))) {
    Note({kFullDrive});
    return Alarm(
        {"Необходимо увеличить максимальное напряжение или увеличить коэффициент усиления", shaker::kRefusalColor, 27});
  }
  if (status.control_g <= kReachedShare * target_.level_g) return;
  is_sweeping_ = true;
  is_in_normal_corridor_ = false;
}

void SweepLaw::Track(double cycle_s) {
  SweepStatus& status = progress_.status;
  queued_s_ += cycle_s;
  Record();
  if (status.elapsed_s == status.total_s) return Stop();
  const int pass = schedule_.PassAt(status.elapsed_s);
  if (std::exchange(status.passes_left, schedule_.Passes() - pass) != schedule_.Passes() - pass) {
    Report();
    Note({QString::asprintf("Выполняется %d-й проход по диапазону", pass + 1)});
  }

  const bool has_settled = std::min(status.elapsed_s, since_resume_s_) > kSettlingS;
  std::optional<shaker::JournalEntry> violation;
  if (!schedule_.IsWayBack(status.elapsed_s)) violation = CheckCorridor();
  if (!violation && has_settled) violation = CheckTransfer();
  if (violation) return Alarm(*violation);

  const LoopState state{status.control_g, target_.level_g, cycle_s, attenuation_, 0};
  // The measurement's delay grows with its periods, and a loop as quick as ever would swing.
  const double periods_s = PeriodsPerBlock(target_.frequency_hz) / target_.frequency_hz;
  const double control = std::max(setup_.control * std::max(1.0, periods_s / kLongestQuickPeriodsS),
                                  kLeastControl * (periods_s + 1 / target_.frequency_hz));
  double factor = TrackingFactor(state, control);
  // The others are not driven harder for a sensor that fell silent.
  if (deaf_s_ > 0) factor = std::min(factor, heard_attenuation_ / attenuation_);
  if (!ScaleDrive(factor)) Notify(Notice::kFullDrive, {kFullDrive});
}

void SweepLaw::Record() {
  const SweepStatus& status = progress_.status;
  CurvePoint point{target_.frequency_hz, static_cast<float>(1000 * status.control_g / status.drive_mv)};
  for (std::size_t index = 0; index < setup_.rows.size(); ++index) {
    const bool is_common = setup_.rows[index].role == Role::kCommonControl;
    point.levels_g.push_back(static_cast<float>(is_common ? status.control_g : readings_[index].level_g));
  }
  second_.frequency_hz += static_cast<float>(point.frequency_hz);
  dsp::Add(second_.levels_g, point.levels_g);
  ++cycles_in_second_;
  if (schedule_.IsWayBack(status.elapsed_s)) point.levels_g.clear();
  progress_.points.push_back(std::move(point));
  if (status.elapsed_s < second_.time_s) return;

  const float share = 1.0f / static_cast<float>(std::exchange(cycles_in_second_, 0));
  second_.frequency_hz *= share;
  dsp::Scale(second_.levels_g, share);
  second_.date = QDateTime::fromSecsSinceEpoch(std::chrono::system_clock::to_time_t(clock().WallNow()));
  progress_.seconds.push_back(
      std::exchange(second_, {.time_s = second_.time_s + 1, .levels_g = std::vector<float>(setup_.rows.size())}));
}

bool SweepLaw::ScaleDrive(double factor) {
  const double wanted = attenuation_ * factor;
  attenuation_ = wanted > kLeastAttenuation ? std::min(wanted, 1.0) : kLeastAttenuation;
  output().SetAttenuation(static_cast<float>(attenuation_));
  return !(wanted > 1);
}

void SweepLaw::Notify(Notice notice, const shaker::JournalEntry& entry) {
  if (std::exchange(last_notice_, notice) != notice) Note(entry);
}

void SweepLaw::Report() {
  last_report_ = clock().Now();
  progress_.status.frequency_hz = target_.frequency_hz;
  progress_.status.required_g = target_.level_g;
  report_(std::exchange(progress_, {.status = progress_.status}));
}

}  // namespace qelora::sweepshake
