#include "measurements/psucontrol/worker.h"

namespace qelora::psucontrol {
namespace {

constexpr std::chrono::milliseconds kPollPause{50};
constexpr std::chrono::seconds kClosingTime{3};
constexpr int kMostSwitchOffs = 3;
/// Longer than the rest of an answer that the end has cut short, which must not acknowledge the next command.
constexpr std::chrono::milliseconds kLineRest{200};

/// False for a supply that cannot tell its status and for which nothing is stored.
bool SetUp(PsuDevice& device) {
  if (const std::optional<PsuState> stored = LoadStateFile()) {
    device.ApplyState(*stored);
    return true;
  }
  if (!device.RefreshStatus()) return false;
  device.LoadDefaults();
  return true;
}

}  // namespace

Worker::Worker(Handlers handlers, std::chrono::milliseconds patience)
    : handlers_(std::move(handlers)), patience_(patience), thread_(std::bind_front(&Worker::Run, this)) {}

void Worker::Submit(Command command) {
  const std::lock_guard lock(mutex_);
  waiting_.push_back({std::move(command), Clock::now()});
  changed_.notify_all();
}

Snapshot Worker::Finish() {
  std::optional<Snapshot> before;
  Submit([&before](PsuDevice& device) {
    before = device.Known();
    return !device.MayBeOn() || device.SetOutputs(false);
  });
  {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, kClosingTime, [this] { return gave_up_ || (waiting_.empty() && !in_command_); });
  }
  thread_ = {};
  return before.value_or(known_);
}

void Worker::Run(const std::stop_token& stop) {
  std::optional<QString> model;
  const auto probe = [&](platform::SerialLine& line) { return (model = PsuLink(line).CheckModel()).has_value(); };
  const auto line = platform::FindSerialLine(kBaud, probe, stop);
  if (!line) return GiveUp();

  PsuDevice device(*line);
  if (!SetUp(device)) return GiveUp();
  Report(device, true);
  handlers_.on_found(model);
  Serve(device, stop);

  // A silent supply has kept the command to switch off waiting, or has not acknowledged it.
  if (!device.MayBeOn()) return;
  line->OutliveStop();
  std::this_thread::sleep_for(kLineRest);
  for (int tries = 0; device.MayBeOn() && tries < kMostSwitchOffs; ++tries) device.SetOutputs(false);
  may_be_on_ = device.MayBeOn();
}

void Worker::GiveUp() {
  handlers_.on_found(std::nullopt);
  const std::lock_guard lock(mutex_);
  gave_up_ = true;
  changed_.notify_all();
}

void Worker::Serve(PsuDevice& device, const std::stop_token& stop) {
  while (!stop.stop_requested()) {
    RunWaitingCommands(device);
    Report(device, device.PollReadings());
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, stop, kPollPause, [this] { return !waiting_.empty(); });
  }
}

void Worker::RunWaitingCommands(PsuDevice& device) {
  // Later ones wait for the next poll, so that a busy host does not stop the readings.
  const Clock::time_point start = Clock::now();
  while (const Command command = TakeCommand(start)) Report(device, command(device));
}

Command Worker::TakeCommand(Clock::time_point given_by) {
  const std::lock_guard lock(mutex_);
  in_command_ = !waiting_.empty() && waiting_.front().since <= given_by;
  changed_.notify_all();
  if (!in_command_) return {};
  Command command = std::move(waiting_.front().command);
  waiting_.pop_front();
  return command;
}

void Worker::Report(const PsuDevice& device, bool answered) {
  known_ = device.Known();
  handlers_.on_update(known_);
  const std::lock_guard lock(mutex_);
  if (!answered) std::erase_if(waiting_, [this](const Waiting& w) { return Clock::now() - w.since > patience_; });
  changed_.notify_all();
}

}  // namespace qelora::psucontrol
