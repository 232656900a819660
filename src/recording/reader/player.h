#pragma once

#include <QObject>
#include <QTimer>

#include "server/dataport/dataport.h"

namespace qelora::reader {

/// Steers the server's playback through the words of its block. A folder is written before the mode and a position
/// before its command, since the server looks at them without a lock.
class Player : public QObject {
  Q_OBJECT

 public:
  enum class State { kStopped, kPlaying, kPaused };

  explicit Player(dataport::CDataportCtrl& port);

  State state() const { return state_; }
  /// Whole seconds: where playback stands, or where it will start.
  int PositionS() const { return position_s_; }

  /// Names the folder for the next `Open` or start. False, and nothing changes, for too long a path.
  [[nodiscard]] bool SetFolder(const QString& folder);
  /// Puts the server into file mode on that folder, stopped at 0.
  void Open();
  /// Gives the live channels back.
  void Close();

  /// Starts at `PositionS`, pauses or continues.
  void PlayOrPause();
  void Stop();
  void SetRealTime(bool on);

  /// Moves the position of a stopped player. When the moves have ceased, the server loads what comes before it.
  void Seek(int position_s);
  /// Tells the server the position without a command.
  void StorePosition();

 signals:
  void StateChanged();
  /// Ten times a second while playing or paused.
  void Advanced(double position_s);
  /// The server has come to the end of the record; the player has stopped.
  void Ended();
  void ServerLost();

 private:
  bool ServerIsIdle() const;
  void Start();
  void Rewind();
  void SetState(State state);
  void FollowPlayback();
  void SendSeek();
  void WatchServer();

  dataport::CDataportCtrl& port_;
  server::ServerInfoS& server_;
  State state_ = State::kStopped;
  int position_s_ = 0;
  bool must_enter_again_ = false;

  QTimer progress_;
  QTimer seek_;
  QTimer watch_;
};

}  // namespace qelora::reader
