#include "devices/devhub/vinto/device_vintoau.h"

namespace qelora::devhub::vinto {
namespace {

using card::FatResult;

constexpr char kRecorderFile[] = "config.ini";
constexpr int kRecorderDrive = 0;
constexpr char kCardIsFull[] = "на карте нет места";

QString CardFailureText(FatResult result) {
  switch (result) {
    case FatResult::kDiskError:
      return "ошибка обмена с картой";
    case FatResult::kNotReady:
      return "карта не готова";
    case FatResult::kNoFile:
      return kCardIsFull;
    case FatResult::kDenied:
      return "файл защищён от записи или на карте нет места";
    case FatResult::kNoFileSystem:
      return "на карте нет файловой системы FAT";
    default:
      return QString("ошибка файловой системы (код %1)").arg(static_cast<int>(result));
  }
}

}  // namespace

void device_vintoAU::WriteRecorderSettings(const RecorderSettings& settings) {
  settings_ = settings;
  const QByteArray text = QString::asprintf("[rec_param]\ncycle_rec=%d\nfile_size=%d\n[auto_start]\nall=%d\n",
                                            settings.cyclic, settings.file_size_mb, settings.auto_start)
                              .toLatin1();
  jobs_.Add([this, text] {
    const QString reason = WriteCardFile(kRecorderFile, text);
    emit Written(reason.isEmpty() ? reason : QString("Не удалось записать %1: %2").arg(kRecorderFile, reason));
  });
}

QString device_vintoAU::WriteCardFile(const QString& name, const QByteArray& text) {
  // Anew each time: the card may be another by now, or hold new recordings.
  drives_.MountVolume(&volume_, kRecorderDrive);
  card::FatFile file;
  qsizetype written = 0;
  FatResult result = drives_.FatCreateFile(file, name);
  if (result == FatResult::kOk) result = file.FatWrite(text, written);
  if (result == FatResult::kOk) result = file.FatSync();
  if (result != FatResult::kOk) return CardFailureText(result);
  return written < text.size() ? kCardIsFull : "";
}

}  // namespace qelora::devhub::vinto
