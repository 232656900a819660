#pragma once

#include <QObject>
#include <QString>
#include <thread>

namespace qelora::recording {

/// Records the microphone into a voice note, on a thread of its own. The file can be played at every moment.
class VoiceRecorder : public QObject {
  Q_OBJECT

 public:
  using QObject::QObject;

  /// Ends the note before it. False when there is no microphone or the file cannot be created.
  [[nodiscard]] bool Start(const QString& path);
  void Stop();

 signals:
  /// The microphone or the disk gave out, and the note ends there. Comes from the recorder's thread.
  void Failed();

 private:
  std::jthread thread_;
};

/// Plays a voice note, on a thread of its own.
class VoicePlayer : public QObject {
  Q_OBJECT

 public:
  using QObject::QObject;

  /// Stops the note before it. False, and no `Finished`, when the file or the sound output cannot be opened.
  [[nodiscard]] bool Play(const QString& path);
  void Stop();

 signals:
  /// The note has ended or was stopped. Comes from the player's thread.
  void Finished();

 private:
  std::jthread thread_;
};

}  // namespace qelora::recording
