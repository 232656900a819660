#include "simulator/sensors/card_image.h"

#include <QFile>

namespace qelora::simulator {

bool AnswerFromCardImage(const QString& path, formats::BoardFrame& frame) {
  constexpr qint64 kSectorBytes = 512;
  const qint64 offset = frame.parameters[0] * kSectorBytes;
  QFile image(path);
  if (path.isEmpty() || !frame.HasValidLength() || !image.open(QIODevice::ReadWrite | QIODevice::ExistingOnly) ||
      offset + frame.length > image.size() || !image.seek(offset)) {
    return false;
  }
  if (frame.command == formats::BoardCommand::kReadSectors) {
    return image.read(frame.data.data(), frame.length) == frame.length;
  }
  return frame.command == formats::BoardCommand::kWriteSectors &&
         image.write(frame.data.data(), frame.length) == frame.length && image.flush();
}

}  // namespace qelora::simulator
