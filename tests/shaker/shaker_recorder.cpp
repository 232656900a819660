#include "shaker_recorder.h"

#include <stdexcept>

#include "platform/folders.h"
#include "server/shared/channel_kind.h"
#include "support/home.h"
#include "support/wire.h"

namespace qelora::test {

RigModule ShakerRecorder(bool is_on_ethernet) {
  RigModule shaker = StandardShaker();
  shaker.type = kRecorderType;
  shaker.serial = kRecorderSerial;
  shaker.bits = 16;
  shaker.inputs << Dc(0);
  shaker.channels.clear();
  WriteFile(ScratchPath("card/info.adc"), "");
  for (int file = 1; file < 200; ++file) WriteFile(ScratchPath(QString("card/%1.DAT").arg(file)), "");
  // One channel at 25 kHz.
  QByteArray recording(1 << 20, 0);
  recording[0] = 0x55;
  recording[36] = 1;
  recording[186] = 2;
  WriteFile(ScratchPath("card/0.DAT"), recording);
  shaker.more_keys = QString(R"("card": {"folder": "%1"})").arg(ScratchPath("card"));
  return is_on_ethernet ? OnEthernet(shaker, OwnAddress()) : OnUsb(shaker);
}

QString ExampleForRecorder(const QString& name, const QByteArray& text, const QByteArray& replacement) {
  QByteArray profile = ReadFile(platform::InstallFolder() + "template/" + name);
  if (!profile.contains(text)) throw std::runtime_error("no such text in the example");
  if (!text.isEmpty()) profile.replace(text, replacement);
  constexpr int kExampleType = 15;
  for (int input = 0; input < 3; ++input) {
    profile.replace(QByteArray::number(server::AdcChannelId(kExampleType, kRecorderSerial, input)),
                    QByteArray::number(server::AdcChannelId(kRecorderType, kRecorderSerial, input)));
  }
  return WriteFile(ScratchPath("new_" + name), profile);
}

}  // namespace qelora::test
