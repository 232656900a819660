#include "automation/Regulator/worker.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/clock.h"

namespace qelora::regulator {

using automation::Reading;
using platform::ClockThroughSleep;
using Seconds = std::chrono::duration<double>;

/// After a longer time without a measurement or the output only the user switches on again.
constexpr Seconds kLongestBreak{5};

Worker::Worker(dataport::CDataportCtrl& port, Handlers handlers)
    : CCustomThreadDataport(port), handlers_(std::move(handlers)) {}

bool Worker::Configure(const Settings& settings, const dataport::ChannelRef& input,
                       const frame::ChannelList& channels) {
  const Hold hold(*this);
  const automation::Source before = input_;
  const bool wants_same_output = output_ && settings.output_kind() == settings_.output_kind() &&
                                 settings.output_channel == settings_.output_channel;
  settings_ = settings;
  const frame::ChannelInfo& channel = channels[settings.input_channel];
  const bool is_listed = channel.id == settings.input_channel_id;
  input_ = {settings.input_channel, input, channel.rate_hz};
  shown_unit_ = is_listed ? std::optional(channel.unit) : std::nullopt;
  // One that was away has another number since.
  const bool is_new = is_listed ? channels.Locate(before.ref) != settings.input_channel : input.id != before.ref.id;
  if (is_new) HoldScale();
  const bool keeps_output = output_ && output_->Adopt(settings);
  if (!keeps_output) {
    output_.reset();
    output_ = Output::Open(host_calls_, port(), settings);
    // It is another module's now, and what hangs on that is not what the user has switched on.
    if (is_on_ && output_ && wants_same_output) CutOff(Cutoff::kNewModule);
  }
  if (!keeps_output || is_new) Restart();
  if (const double now_s = port().CurrentTime(input_.channel); clock_.IsFarAheadOf(now_s, input_.rate_hz)) {
    SetTime(now_s);
  }
  Resume();
  return output_ != nullptr;
}

void Worker::SetProfile(Profile profile) {
  const Hold hold(*this);
  loop_.SetProfile(std::move(profile));
}

void Worker::SwitchRegulation(bool is_on) {
  const Hold hold(*this);
  if (std::exchange(is_on_, is_on) == is_on) return;
  loop_.Restart();
  measured_at_ = ClockThroughSleep().Now();
  played_at_.reset();
  is_for_record_ = port().IsFileGPS() != 0;
  HoldScale();
  if (!is_on && output_) output_->Rest(std::nullopt);
}

void Worker::Restart() {
  const Hold hold(*this);
  loop_.Restart();
  // Steps that are on time go on, so that a DAC output has no gap.
  const double now_s = port().CurrentTime(input_.channel);
  if (std::abs(now_s - clock_.StartTime()) > 2 * kStepS) SetTime(now_s);
  if (!IsRunning()) last_step_ = Clock::now();
}

void Worker::SetTime(double time_s) {
  const Hold hold(*this);
  clock_ = automation::BlockClock(automation::Step::kFifth, time_s);
}

void Worker::ReleaseOutput() {
  const Hold hold(*this);
  output_.reset();
  host_calls_.Finish();
}

Worker::Next Worker::RunPass() {
  const bool is_listed = FindInput();
  if (!MarkInUse(input_.channel)) {
    output_.reset();
    return Next::kEnd;
  }
  // First of all, as the program or the whole computer may have slept.
  const Seconds period(input_.rate_hz > 0 ? 1 / input_.rate_hz : 0);
  const Clock::time_point now = ClockThroughSleep().Now();
  if (is_on_ && now - measured_at_ > kLongestBreak + period) CutOff(Cutoff::kNoMeasurement);
  if (output_ && output_->HasPlayedOn()) played_at_ = now;
  if (is_on_ && now - played_at_.value_or(now) > kLongestBreak) CutOff(Cutoff::kNoOutput);
  if (is_on_ && is_listed && HasNewSignals()) CutOff(Cutoff::kNewSignals);
  if (const double now_s = port().CurrentTime(input_.channel); is_listed && clock_.NoteSetBack(now_s, input_.rate_hz)) {
    SetTime(now_s);
  }
  if (is_listed && input_.HasReached(port(), clock_.EndTime()) && RunStep(now)) return Next::kAtOnce;
  if (output_) output_->KeepOff();
  WatchInput(is_listed);
  return Next::kAfterPollInterval;
}

bool Worker::FindInput() {
  return input_.Follow(port()) && !port().IsAway(input_.channel);
}

bool Worker::RunStep(Clock::time_point now) {
  constexpr double kMostSamples = 20'000;
  // Steps of long ago would only drive the output by what is past.
  if (const double now_s = port().CurrentTime(input_.channel); clock_.IsFarBehind(now_s - 1 / input_.rate_hz)) {
    const double missed_s = clock_.EndTime();
    SetTime(now_s - 2 * kStepS);
    loop_.Skip(std::llround((clock_.EndTime() - missed_s) * kStepsPerSecond));
  }
  const double time_s = clock_.EndTime();
  const auto count = static_cast<int>(std::clamp(std::min(time_s, 1.0) * input_.rate_hz, 1.0, kMostSamples));
  const Reading reading = input_.Read(port(), time_s, count, block_);
  if (reading == Reading::kNotYet) return false;
  clock_.Advance();
  last_step_ = Clock::now();

  if (is_on_ && HasNewScale()) CutOff(Cutoff::kNewScale);
  if (is_on_ && loop_.HasProfileEnded(settings_)) CutOff(Cutoff::kProfileEnded);
  const double measured = reading == Reading::kRead ? MeanAfterGap(block_, input_.rate_hz) : NAN;
  if (std::isfinite(measured)) measured_at_ = now;
  const StepResult result = loop_.Step(settings_, is_on_, measured);
  if (output_) result.drive ? output_->Write(*result.drive, time_s) : output_->Rest(time_s);
  handlers_.take_result(result);
  return true;
}

void Worker::HoldScale() {
  unit_ = shown_unit_;
  conversion_.reset();
}

bool Worker::HasNewScale() {
  const QString unit = port().Conversion(input_.channel);
  const std::array conversion{port().Sense(input_.channel), port().GetAmplify(input_.channel),
                              port().ShifLevel(input_.channel)};
  if (port().Ref(input_.channel) != input_.ref) return false;  // The list has just shifted.
  if (!unit_) unit_ = unit;
  if (!conversion_) conversion_ = conversion;
  return unit != unit_ || conversion != conversion_;
}

bool Worker::HasNewSignals() const {
  const bool is_result = port().Kind(input_.channel) == dataport::ChannelKind::kVirtual;
  if (port().Ref(input_.channel) != input_.ref) return false;  // The list has just shifted.
  return is_result && (port().IsFileGPS() != 0) != is_for_record_;
}

void Worker::CutOff(Cutoff reason) {
  is_on_ = false;
  loop_.Restart();
  if (output_) output_->Rest(std::nullopt);
  handlers_.on_cutoff(reason);
}

void Worker::WatchInput(bool is_listed) {
  const Clock::time_point now = Clock::now();
  const bool has_stopped =
      !is_listed || now - last_step_ > Seconds(ControlLoop::kMostMisses * kStepS + 1 / input_.rate_hz);
  if (!has_stopped || now - last_complaint_ < Seconds(kStepS)) return;
  last_complaint_ = now;
  if (output_) output_->Rest(std::nullopt);
  handlers_.take_result(loop_.LoseInput(settings_));
}

}  // namespace qelora::regulator
