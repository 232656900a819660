#include "server/acqserver/playback.h"

#include <algorithm>
#include <thread>
#include <vector>

#include "platform/text.h"
#include "server/acqserver/rings/list_lock.h"

namespace qelora::acqserver {
namespace {

using namespace std::chrono_literals;

constexpr double kBlockS = 0.1;
constexpr auto kBlockPause = 4ms;
constexpr auto kPacingPause = 70ms;
/// A client that publishes may also have stopped reading. So it gets only this long, once, and not for every block.
constexpr auto kPublisherPatience = 2s;
/// Clients get this long to drop the live time before they hear of file mode.
constexpr auto kEnteringPause = 1s;
/// And this long to begin anew before the first block: a program that is late misses the start of the record.
constexpr auto kStartingPause = 200ms;

/// A seek loads this much of what comes before its target, as far as a ring holds it.
constexpr double kPreloadS = 10;
constexpr double kMostPreloadSamples = kRingSizes[0] - 1000;
constexpr double kSeekMarginS = 0.001;
constexpr double kSeekToStartS = 1;
constexpr int kMillisecondsPerSecond = 1000;
constexpr int kLatestNotifiedS = INT32_MAX / kMillisecondsPerSecond;

bool IsConnected(const ClientSlotS& slot) {
  return slot.state == SlotState::kConnected;
}

}  // namespace

void Playback::Serve() {
  ServerInfoS& info = state_.info();
  if (info.ReaderMode == PlaybackMode::kEnter || channels_.empty()) Enter();

  const PlaybackCommand command = info.ReaderCommand;
  if (command == PlaybackCommand::kStart) Start();
  if (command == PlaybackCommand::kStop) Stop();
  if (command == PlaybackCommand::kSeek) Seek();
  if (command == PlaybackCommand::kPlaying && info.reader_paused == 0) {
    const bool is_due = AllReadersAreReady();
    std::this_thread::sleep_for(is_due && info.reader_paced != 0 ? kBlockPause + kPacingPause : kBlockPause);
    if (is_due) PlayBlock(kBlockS);
  }
  table_.Commit();

  if (info.virtual_channels_changed != ChangeFlag::kRequested) return;
  if (const auto lock = ListLock::Try(state_)) {
    info.virtual_channels_changed = ChangeFlag::kRebuilding;
    table_.Build(channels_);
    NotifyClients(state_, Notice::kModify, kListRebuilt);
    info.virtual_channels_changed.Change(ChangeFlag::kRebuilding, ChangeFlag::kDone);
  }
}

void Playback::Enter() {
  ServerInfoS& info = state_.info();
  // A start that the player gave together with the mode is kept.
  if (const PlaybackCommand command = info.ReaderCommand; command != PlaybackCommand::kStart) {
    info.ReaderCommand.Change(command, PlaybackCommand::kIdle);
  }
  info.device_fill_level = 0;
  table_.Clear();
  ReadPlaybackHeaders();
  NotifyClients(state_, Notice::kSetTime, 0);
  std::this_thread::sleep_for(kEnteringPause);
  NotifyClients(state_, Notice::kFileMode, 1);
  // The player may have asked for another folder during the pause.
  if (platform::ReadPathField(info.ReaderFolder) != folder_) return;
  info.ReaderMode.Change(PlaybackMode::kEnter, PlaybackMode::kPlayback);
}

void Playback::ReadPlaybackHeaders() {
  const QString folder = platform::ReadPathField(state_.info().ReaderFolder);
  if (std::exchange(folder_, folder) != folder) table_.Clear();
  record_.reset();
  channels_ = record_.emplace(folder, state_.info()).Channels();
  table_.Build(channels_);
}

void Playback::Start() {
  ServerInfoS& info = state_.info();
  ReadPlaybackHeaders();
  position_s_ = RequestedPositionS();
  {
    const auto lock = ListLock::Await(state_);  // Keeps publishers out of their rings.
    table_.Commit();
    for (ChannelRings* rings : table_.Listed()) rings->MoveTo(rings->SampleAt(position_s_));
  }
  for (SharedWord<std::int32_t>& positioned : info.positioned) positioned = 0;
  info.ReaderCommand.Change(PlaybackCommand::kStart,
                            record_->HasHeaders() ? PlaybackCommand::kPlaying : PlaybackCommand::kIdle);
  NotifyClients(state_, Notice::kStartFile, 0);
  std::this_thread::sleep_for(kStartingPause);
}

void Playback::Stop() {
  record_.reset();
  state_.info().ReaderCommand.Change(PlaybackCommand::kStop, PlaybackCommand::kIdle);
}

void Playback::Seek() {
  ServerInfoS& info = state_.info();
  const double requested_s = RequestedPositionS();
  info.ReaderCommand.Change(PlaybackCommand::kSeek, PlaybackCommand::kIdle);
  if (!record_ || info.FileChan[0].Valid == 0) {
    ReadPlaybackHeaders();
    NotifyClients(state_, Notice::kModify, kRebuiltBySeek);
  }
  const double target_s = requested_s > 0 ? requested_s + kSeekMarginS : kSeekToStartS;
  const double window_s = std::min({kPreloadS, kMostPreloadSamples / ChannelRateHz(info, 0), target_s});
  position_s_ = target_s - window_s;
  PlayBlock(window_s);
  // Only now: a client told of a jump back before the channels' time has moved would read on to the old position.
  const auto whole_s = static_cast<int>(std::min<double>(target_s, kLatestNotifiedS));
  NotifyClients(state_, Notice::kSetTime, whole_s * kMillisecondsPerSecond);
}

bool Playback::AllReadersAreReady() const {
  const ServerInfoS& info = state_.info();
  const bool waits_for_publishers = info.reader_paced == 0 && Clock::now() - played_at_ < kPublisherPatience;
  for (int index = 0; index < kClientSlots; ++index) {
    const ClientSlotS& slot = info.ClientSlot[index];
    if (!IsConnected(slot) || slot.reading != 0) continue;
    if (slot.kind == ConnectKind::kReader) return false;
    if (slot.kind == ConnectKind::kPublisher && waits_for_publishers && was_reading_[index]) return false;
  }
  return true;
}

void Playback::PlayBlock(double length_s) {
  ServerInfoS& info = state_.info();
  info.playback_busy = 1;
  for (int index = 0; index < kClientSlots; ++index) {
    ClientSlotS& slot = info.ClientSlot[index];
    was_reading_[index] = slot.reading != 0;
    if (IsConnected(slot) && slot.kind != ConnectKind::kDac) slot.reading = 0;
  }

  const double end_s = position_s_ + length_s;
  bool ended = !record_ || !record_->HasHeaders() || position_s_ >= record_->DurationS();
  std::vector<int> played;
  if (!ended) {
    for (int channel = 0; channel < table_.OwnCount(); ++channel) {
      if (info.use_marks[channel] <= 0) {
        info.positioned[channel] = 0;
        continue;
      }
      info.use_marks[channel].Add(-1);
      ended |= !record_->Play(channel, position_s_, end_s, *table_.Listed()[channel]);
      played.push_back(channel);
    }
    record_->PlayGpsText(position_s_, end_s);
  }
  table_.Commit();
  for (const int channel : played) info.positioned[channel] = 1;

  position_s_ = end_s;
  // Neither word may wipe out a command, or its position, that the player gave during the block.
  if (const PlaybackCommand command = info.ReaderCommand;
      command == PlaybackCommand::kPlaying || command == PlaybackCommand::kIdle) {
    info.ReaderPosition = static_cast<float>(position_s_);
    if (ended) info.ReaderCommand.Change(command, PlaybackCommand::kStop);
  }
  info.playback_busy = 0;
  played_at_ = Clock::now();
}

double Playback::RequestedPositionS() const {
  const float position_s = state_.info().ReaderPosition;
  return position_s > 0 ? std::min<double>(position_s, INT32_MAX) : 0;
}

}  // namespace qelora::acqserver
