#pragma once

#include <QObject>
#include <QTime>

namespace qelora::sigsweep {

/// What the threads of the server and of the scan tell the window.
class ServerEvents : public QObject {
  Q_OBJECT

 public:
  /// Stamps the text with the local time. It may come from a client, so it is cut to one short line.
  void LogLine(const QString& text) {
    constexpr int kLongestLine = 500;
    emit Logged(QTime::currentTime().toString("HH:mm:ss") + " - " + text.left(kLongestLine).replace('\n', ' '));
  }

 signals:
  void Logged(const QString& line);
  void ReceiveFailed(int error);

  /// The reply of another scanner is coming in.
  void DownloadStarted();
  void DownloadProgressed(int percent);
  void DownloadEnded();
};

}  // namespace qelora::sigsweep
