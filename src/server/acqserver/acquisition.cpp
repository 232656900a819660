#include "server/acqserver/acquisition.h"

#include <thread>

#include "server/acqserver/rings/list_lock.h"

namespace qelora::acqserver {

Acquisition::Acquisition(const SharedState& state, const platform::NamedMapping& rings, DeviceWatcher& watcher)
    : state_(state), table_(state, rings), live_(state, table_, watcher), upkeep_(state) {}

void Acquisition::Cycle() {
  state_.info().ServerAlive = ServerState::kRunning;
  std::this_thread::sleep_for(playback_ ? Playback::kCyclePeriod : live_.CyclePeriod());
  FollowReaderMode();
  if (playback_) {
    playback_->Serve();
  } else {
    live_.Serve();
  }
  upkeep_.Run();
}

void Acquisition::FollowReaderMode() {
  ServerInfoS& info = state_.info();
  const PlaybackMode mode = info.ReaderMode;
  const bool wants_files = mode == PlaybackMode::kEnter || mode == PlaybackMode::kPlayback;
  if (wants_files && !playback_) {
    live_.Suspend();
    playback_.emplace(state_, table_);
  }
  if (wants_files) return;
  if (!playback_) {
    info.ReaderMode.Change(mode, PlaybackMode::kLive);
    return;
  }

  const auto lock = ListLock::Await(state_);
  playback_.reset();
  info.ReaderCommand = PlaybackCommand::kIdle;
  // This start serves the outputs that were taken or given back during the record, too: they need no second one.
  info.dac_requests_changed.Change(ChangeFlag::kRequested, ChangeFlag::kRebuilding);
  live_.Resume();
  info.dac_requests_changed.Change(ChangeFlag::kRebuilding, ChangeFlag::kDone);
  info.ReaderMode.Change(mode, PlaybackMode::kLive);
  NotifyClients(state_, Notice::kFileMode, 0);
  NotifyClients(state_, Notice::kModify, kListRebuilt);
}

}  // namespace qelora::acqserver
