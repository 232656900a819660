// The engine's part that takes the streams of GPS receivers: a module's, a serial port's or a played record's.

#include <utility>

#include "sync/Synchronization/engine.h"

namespace qelora::synchronization {
namespace {

/// Two seconds, in which a module's status word must have changed.
constexpr int kReadsPerSyncFlag = 40;
/// Between two corrections of the computer's clock: ten seconds of a module, or so many arrivals at a serial port.
constexpr int kModuleReadsPerCorrection = 200;
constexpr int kPortReadsPerCorrection = 10;

/// The server's ring holds 400 characters, and the recorder empties it every 30 ms. What has piled up here is
/// spread over several polls, lest it overwrite itself there.
constexpr qsizetype kMostFedPerPoll = 300;
constexpr qsizetype kMostUnfed = 8192;
constexpr int kMostPlayedPerPoll = 4096;

/// What has waited for so long is too old to set a clock by.
constexpr std::chrono::seconds kStaleAge{2};

}  // namespace

void Engine::TakePortBytes(int row, const QByteArray& bytes) {
  ++sources_[row].read_count;
  TakeBytes(row, bytes);
}

void Engine::ReadReceiver(int row) {
  using Reading = ModuleLink::Reading;
  Source& source = sources_[row];
  const auto [outcome, bytes] = source.link->ReadReceiver();
  if (outcome == Reading::kSettling) return;
  ++source.read_count;
  if (outcome == Reading::kDone) {
    NoteAnswer(source);
  } else {
    source.failed = true;
    source.log->NoteBreak();
    if (outcome != Reading::kFailed) source.state.answered = outcome == Reading::kReopened;
  }
  if (!bytes.isEmpty()) {
    source.log->Append(bytes);
    TakeBytes(row, bytes);
  }
  PollSyncFlag(row);
}

void Engine::PollSyncFlag(int row) {
  Source& source = sources_[row];
  if (source.read_count % kReadsPerSyncFlag != kReadsPerSyncFlag - 1) return;
  if (rows_[row].has_ptp && rows_[row].on_network) return;
  const std::optional<qxadc::DeviceInfoBlock> block = source.link->ReadStatus();
  source.state.answered = false;
  if (!block) return;
  const std::uint16_t word = block->clock_status;
  source.state.answered = std::exchange(source.last_status_word, word) != word;
  source.synchronised = (word & qxadc::kClockStatusLocked) != 0;
  if (IsRecorded(row)) ArmIfReady(Await::kRecordedSource);
}

void Engine::ForgetLostFix(int row) {
  const Source& source = sources_[row];
  SourceState& state = sources_[row].state;
  const bool tells_time = clock_.Now() - source.heard_at < kOldestReference;
  const bool has_fix = tells_time && state.navigation.quality != 0;
  if (rows_[row].is_serial_port) state.answered = has_fix && serial_ports_.IsReceiving(row);
  if (!tells_time) state.texts.status.clear();
  if (!tells_time && !rows_[row].ReadsModuleClock()) state.texts.time.clear();
  if (!has_fix) state.texts.position.clear();
}

void Engine::TakeBytes(int row, const QByteArray& bytes) {
  DistrustLateBytes();
  serial_ports_.Forward(row, bytes);
  // In playback the server's text is the record's.
  if (IsRecorded(row) && !port_.IsFileGPS()) unfed_ = unfed_.append(bytes).right(kMostUnfed);
  for (const char byte : bytes) {
    if (const std::optional<std::string> sentence = sources_[row].framer.Take(byte)) TakeSentence(row, *sentence);
  }
}

void Engine::TakeSentence(int row, std::string_view sentence) {
  Source& source = sources_[row];
  SourceState& state = source.state;
  const SentenceKind kind = MergeSentence(sentence, state.navigation);
  const std::int64_t time_s = state.navigation.Time();
  ++state.sentences;
  if (kind == kGga || kind == kRmc) {
    source.receive_time = clock_.WallNow();
    source.heard_at = clock_.Now();
    source.shift_is_spent = false;
    TakePosition(row, kind);
    if (!rows_[row].ReadsModuleClock()) {
      source.reference = {time_s, clock_.Now()};
      if (time_s > 0) state.texts.time = LocalTimeText(time_s);
    }
  }

  const float shift_s = ShiftOf(source.receive_time, time_s);
  state.texts.status = ReceiverStatusText(state.navigation, shift_s);
  if (IsRecorded(row)) ShareReceiverTime(row, time_s, shift_s);
}

void Engine::TakePosition(int row, SentenceKind kind) {
  SourceState& state = sources_[row].state;
  Position position = state.navigation.position;
  if (!rows_[row].is_serial_port) {
    position = FromWgs84(position, settings_.coord_system);
    position.height_m = state.navigation.position.height_m;
    if (kind == kGga && state.navigation.quality != 0) state.wander.Add(position, settings_.coord_system);
  }
  state.texts.position = PositionText(position);
}

void Engine::ShareReceiverTime(int row, std::int64_t time_s, float shift_s) {
  Source& source = sources_[row];
  // Without a fix it may count from midnight since it was switched on, and the satellites are still those of before.
  const int satellites = source.state.navigation.quality == 0 ? 0 : source.state.navigation.sat_in_use;
  port_.SetShiftGPS(shift_s);
  port_.satGPS(satellites);
  if (rows_[row].ReadsModuleClock() || time_s == 0 || satellites == 0) return;
  if (source.read_count < (rows_[row].is_serial_port ? kPortReadsPerCorrection : kModuleReadsPerCorrection)) return;
  // The time of a receiver that has just been away, or has fallen silent, is not the present one.
  if (clock_.Now() - source.reference.taken >= kStaleAge) return;
  // A port's bytes come in many arrivals a second: a second correction by the same time would set the clock back.
  if (std::exchange(source.shift_is_spent, true)) return;
  source.read_count = 0;
  CorrectComputerClock(time_s, shift_s);
}

void Engine::FeedServer() {
  if (unfed_.isEmpty()) return;
  port_.PutDataGPS(QString::fromLatin1(unfed_.left(kMostFedPerPoll)));
  unfed_.remove(0, kMostFedPerPoll);
}

void Engine::ReadPlayedText() {
  for (const char byte : port_.GetDataGPS(kMostPlayedPerPoll).toLatin1()) {
    const std::optional<std::string> sentence = played_.framer.Take(byte);
    if (!sentence) continue;
    MergeSentence(*sentence, played_.navigation);
    played_.texts = PlayedTexts(played_.navigation);
  }
}

void Engine::DistrustLateBytes() {
  // After playback, or a stall of this process, old sentences wait in the buffers: they must set no clock.
  if (clock_.Now() - last_live_poll_ < kStaleAge) return;
  for (Source& source : sources_) source.read_count = 0;
}

}  // namespace qelora::synchronization
