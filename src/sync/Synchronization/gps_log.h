#pragma once

#include <QByteArrayView>
#include <QFile>

namespace qelora::synchronization {

/// A receiver's stream, appended to a file as UTF-8 with its own line ends. What follows a break in the stream, or the
/// program's start, begins a line.
class GpsLog {
 public:
  explicit GpsLog(const QString& path) : file_(path) {}

  /// The first bytes create the file. While that fails, each call tries again. The journal tells of the first loss.
  void Append(QByteArrayView bytes);
  /// The stream was interrupted, perhaps in the middle of a sentence.
  void NoteBreak() { after_break_ = true; }

 private:
  bool EndsWithinLine();
  void WarnOnce();

  QFile file_;
  bool after_break_ = true;
  bool has_warned_ = false;
};

}  // namespace qelora::synchronization
