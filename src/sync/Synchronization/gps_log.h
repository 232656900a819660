#pragma once

#include <QByteArrayView>
#include <QFile>

namespace qelora::synchronization {

/// A receiver's stream, appended to a file as UTF-8 with its own line ends.
class GpsLog {
 public:
  explicit GpsLog(const QString& path) : file_(path) {}

  /// The first bytes create the file. While that fails, each call tries again.
  void Append(QByteArrayView bytes);

 private:
  QFile file_;
};

}  // namespace qelora::synchronization
