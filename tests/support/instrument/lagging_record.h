#pragma once

#include <QTemporaryDir>

#include "server/dataport/dataport.h"

namespace qelora::test {

/// A record for the server to play: "Tone1" and "Tone2", 1000 Hz of peak 1 at 25 kHz. The second lags by 30° for two
/// seconds, and by 90° for two more.
class LaggingRecord {
 public:
  /// Asks the server to enter playback; wait for the channels. The first one's header begins with its name.
  explicit LaggingRecord(dataport::CDataportCtrl& port, const QString& first_header = "Tone1");

  /// As fast as the clients read. False when it never ends.
  [[nodiscard]] bool PlayToEnd(double start_s = 0);
  void Seek(double position_s);

 private:
  QTemporaryDir folder_;
  dataport::CDataportCtrl& port_;
};

}  // namespace qelora::test
