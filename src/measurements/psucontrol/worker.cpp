#include "measurements/psucontrol/worker.h"

#include <algorithm>
#include <utility>

#include "measurements/psucontrol/guardian.h"
#include "platform/waiting.h"

namespace qelora::psucontrol {
namespace {

constexpr std::chrono::milliseconds kPollPause{50};
/// For what is still wanted at the end.
constexpr std::chrono::seconds kClosingTime{3};
/// So long a supply is asked again that answers, but not as it should.
constexpr std::chrono::seconds kInsistence{1};

constexpr Values kDefaultLimits{10, -10, 1, 1};

}  // namespace

Worker::Worker(Handlers handlers) : handlers_(std::move(handlers)), thread_(std::bind_front(&Worker::Run, this)) {}

void Worker::Want(Wish wish) {
  const std::lock_guard lock(mutex_);
  if (wishes_.Add(wish)) has_new_switch_ = true;
}

bool Worker::IsSwitchingOn() {
  const std::lock_guard lock(mutex_);
  return wishes_.IsSwitchingOn();
}

Values Worker::Limits() {
  const std::lock_guard lock(mutex_);
  return wishes_.Limits();
}

std::optional<PsuState> Worker::Finish() {
  std::unique_lock lock(mutex_);
  const bool was_restored = known_.has_status;
  const bool were_on = wishes_.OwedNextTime(Setting::kOutputs).value_or(static_cast<float>(known_.state.outputs)) != 0;
  wishes_.Add({Setting::kOutputs, 0});
  has_new_switch_ = true;
  is_last_round_ = true;
  ended_.wait_for(lock, kClosingTime, [this] { return has_ended_; });
  lock.unlock();
  thread_ = {};
  saving_.WaitUntilDone();

  if (!was_restored) return std::nullopt;
  PsuState last = StateToRestore();
  last.outputs = were_on && !may_be_on_;  // One that no longer answers may have been switched off itself.
  return last;
}

void Worker::Run(const std::stop_token& stop) {
  Drive(stop);
  const std::lock_guard lock(mutex_);
  has_ended_ = true;
  ended_.notify_all();
}

void Worker::Drive(const std::stop_token& stop) {
  std::optional<QString> model;
  const auto probe = [&](platform::SerialLine& line) {
    platform::PollUntil([&] { return (model = PsuLink(line).CheckModel()).has_value(); }, kInsistence);
    return model.has_value();
  };
  const auto line = platform::FindSerialLine(kBaud, probe, stop);
  if (!line) return handlers_.on_found(std::nullopt);

  PsuDevice device(*line, [this] {
    const std::lock_guard lock(mutex_);
    if (wishes_.NoteSignOfLife()) has_new_switch_ = true;
  });
  const std::optional<PsuState> stored = LoadStateFile();
  if (!platform::PollUntil([&] { return device.RefreshStatus(); }, kInsistence) && !stored) {
    return handlers_.on_found(std::nullopt);
  }
  Restore(stored);
  Report(device);
  Save();
  handlers_.on_found(model);

  // What ends the thread without a word ends the process, and then it is the guardian's turn.
  Guardian guardian(line->Device());
  const bool is_off = Serve(device, *line, guardian, stop) || SwitchOff(device, *line);
  if (is_off) guardian.Dismiss();
  may_be_on_ = !is_off && device.MayBeOn();
}

void Worker::Restore(const std::optional<PsuState>& stored) {
  const std::lock_guard lock(mutex_);
  // What came during the search is newer.
  const auto want = [&](Setting setting, auto value) { wishes_.Restore({setting, static_cast<float>(value)}); };
  if (stored) {
    want(Setting::kTracking, stored->tracking);
    want(Setting::kDigitalSupply, stored->digital_supply);
  }
  want(Setting::kOutputs, stored && stored->outputs);
  want(Setting::kBeep, !stored || stored->beep);
  const Values& limits = stored ? stored->limits : kDefaultLimits;
  for (const Quantity quantity : kQuantities) want(Setting{quantity}, WithinRange(quantity, limits[quantity]));
}

bool Worker::Serve(PsuDevice& device, const platform::SerialLine& line, Guardian& guardian,
                   const std::stop_token& stop) {
  while (!stop.stop_requested()) {
    guardian.StandBy(line.Device());
    if (SendWishes(device)) return true;
    const bool good = device.Poll([this] { return has_new_switch_.load(); });
    if (has_new_switch_) continue;
    {
      const std::lock_guard lock(mutex_);
      const PsuState& state = device.Known().state;
      wishes_.NotePoll(good, state.outputs != 0);
      // With tracking one output's limits may hold for both.
      if (good && state.outputs != 0 && state.tracking == 0) wishes_.NoteReadings(device.Known().readings);
    }
    Report(device);
    platform::SleepUnlessStopped(kPollPause, stop);
  }
  return false;
}

bool Worker::SendWishes(PsuDevice& device) {
  std::unique_lock lock(mutex_);
  has_new_switch_ = false;
  while (const std::optional<Wish> wish = wishes_.Next()) {
    lock.unlock();
    // All but "off" waits until the supply answers. The wish may lapse in that time, in which even the computer may
    // sleep.
    const bool is_off = wish->setting == Setting::kOutputs && wish->value == 0;
    const bool had_to_wait = !is_off && !device.IsInStep();
    const bool acknowledged = had_to_wait ? device.GetInStep() : device.Send(*wish);
    lock.lock();
    if (had_to_wait && acknowledged) continue;
    wishes_.NoteAnswer(*wish, acknowledged);
    lock.unlock();
    Report(device);
    lock.lock();
  }
  const bool is_over = is_last_round_ && !wishes_.OwedOutputs();
  lock.unlock();
  Save();
  return is_over;
}

bool Worker::SwitchOff(PsuDevice& device, platform::SerialLine& line) {
  line.OutliveStop();
  return platform::PollUntil([&] { return device.Send({Setting::kOutputs, 0}); }, kInsistence);
}

void Worker::Report(const PsuDevice& device) {
  std::unique_lock lock(mutex_);
  known_ = device.Known();
  known_.state.outputs = device.MayBeOn();
  known_.state.limits = wishes_.Limits();
  const Snapshot known = known_;
  lock.unlock();
  handlers_.on_update(known);
}

PsuState Worker::StateToRestore() const {
  PsuState state = known_.state;
  // A slow supply may not have come to these yet.
  const auto keep_owed = [this]<typename Field>(Setting setting, Field& field) {
    if (const std::optional<float> owed = wishes_.OwedNextTime(setting))
      field = Field{static_cast<std::int32_t>(*owed)};
  };
  keep_owed(Setting::kTracking, state.tracking);
  keep_owed(Setting::kDigitalSupply, state.digital_supply);
  keep_owed(Setting::kBeep, state.beep);
  return state;
}

void Worker::Save() {
  saving_.Add([this] {
    std::unique_lock lock(mutex_);
    PsuState state = StateToRestore();
    lock.unlock();
    state.outputs = 0;
    // It may change with each poll, and says nothing of outputs that are off.
    std::ranges::fill(state.limits_current, 0);
    if (std::exchange(saved_, state) != state && !SaveStateFile(state)) handlers_.on_save_failed();
  });
}

}  // namespace qelora::psucontrol
