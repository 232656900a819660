#include "recording/reader/player.h"

#include "platform/text.h"
#include "server/shared/server_info.h"

namespace qelora::reader {
namespace {

using namespace std::chrono_literals;
using server::PlaybackCommand;
using server::PlaybackMode;

constexpr auto kProgressPeriod = 100ms;
constexpr auto kSeekDelay = 50ms;
/// The server plays one block for each look, so this is also the pace of fast playback.
constexpr auto kWatchPeriod = 10ms;

}  // namespace

Player::Player(dataport::CDataportCtrl& port) : port_(port), server_(port.PointAllInfo()) {
  seek_.setSingleShot(true);
  connect(&progress_, &QTimer::timeout, this, &Player::FollowPlayback);
  connect(&seek_, &QTimer::timeout, this, &Player::SendSeek);
  connect(&watch_, &QTimer::timeout, this, &Player::WatchServer);
}

bool Player::ServerIsIdle() const {
  return server_.ReaderCommand == PlaybackCommand::kIdle;
}

void Player::Open() {
  server_.reader_paused = 0;
  server_.ReaderCommand = PlaybackCommand::kIdle;
  // A server that is still entering the folder before this one would take the request for that one's.
  must_enter_again_ = server_.ReaderMode == PlaybackMode::kEnter;
  if (!must_enter_again_) server_.ReaderMode = PlaybackMode::kEnter;
  Rewind();
  StorePosition();
  watch_.start(kWatchPeriod);
}

bool Player::SetFolder(const QString& folder) {
  return platform::WritePathField(server_.ReaderFolder, folder);
}

void Player::Close() {
  for (QTimer* timer : {&progress_, &seek_, &watch_}) timer->stop();
  server_.ReaderMode = PlaybackMode::kLeave;
}

void Player::PlayOrPause() {
  if (state_ == State::kStopped) return Start();
  const bool pauses = state_ == State::kPlaying;
  server_.reader_paused = pauses;
  SetState(pauses ? State::kPaused : State::kPlaying);
}

void Player::Stop() {
  server_.ReaderCommand = PlaybackCommand::kStop;
  Rewind();
}

void Player::SetRealTime(bool on) {
  server_.reader_paced = on;
}

void Player::Seek(int position_s) {
  position_s_ = position_s;
  seek_.start(kSeekDelay);
}

void Player::StorePosition() {
  server_.ReaderPosition = static_cast<float>(position_s_);
}

void Player::Start() {
  seek_.stop();
  must_enter_again_ = false;  // A start reads the headers too, and entering would end it.
  server_.reader_paused = 0;
  StorePosition();
  server_.ReaderCommand = PlaybackCommand::kStart;
  progress_.start(kProgressPeriod);
  SetState(State::kPlaying);
}

void Player::Rewind() {
  progress_.stop();
  seek_.stop();
  position_s_ = 0;
  SetState(State::kStopped);
}

void Player::SetState(State state) {
  state_ = state;
  emit StateChanged();
}

void Player::FollowPlayback() {
  if (ServerIsIdle()) {
    Stop();
    emit Ended();
    return;
  }
  const float reported_s = server_.ReaderPosition;
  const double position_s = reported_s > 0 ? std::min<double>(reported_s, INT32_MAX) : 0;
  position_s_ = static_cast<int>(position_s);
  emit Advanced(position_s);
}

void Player::SendSeek() {
  if (!ServerIsIdle() || server_.playback_busy != 0) return seek_.start();
  StorePosition();
  server_.ReaderCommand = PlaybackCommand::kSeek;
}

void Player::WatchServer() {
  if (must_enter_again_ && server_.ReaderMode.Change(PlaybackMode::kPlayback, PlaybackMode::kEnter)) {
    must_enter_again_ = false;
  }
  if (port_.NumFileUsed(0) != dataport::UseCode::kServerLost) return;
  watch_.stop();
  emit ServerLost();
}

}  // namespace qelora::reader
