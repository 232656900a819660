#pragma once

#include <QByteArray>
#include <QString>

#include "support/home.h"

namespace qelora::test {

/// While it lives, the default sound device of this process and of those it starts is a pair of files of raw 16-bit
/// samples. The device has no clock: it takes and gives samples at once.
class FileSound {
 public:
  /// The microphone hears `heard` first.
  explicit FileSound(const QByteArray& heard = QByteArray(2, 0)) {
    const QString config = R"(pcm.!default { type asym
        playback.pcm { type file slave.pcm { type null } format raw file "%1" }
        capture.pcm { type file slave.pcm { type null } format raw file "/dev/null" infile "%2" } })";
    const QString microphone = WriteFile(ScratchPath("sound/heard.raw"), heard);
    qputenv(kVariable, WriteFile(ScratchPath("sound/alsa.conf"), config.arg(played_, microphone).toUtf8()).toUtf8());
  }
  ~FileSound() { qunsetenv(kVariable); }

  /// The file of what has been played since the output was last opened.
  const QString& PlayedPath() const { return played_; }

 private:
  static constexpr char kVariable[] = "ALSA_CONFIG_PATH";

  QString played_ = ScratchPath("sound/played.raw");
};

}  // namespace qelora::test
