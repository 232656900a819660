#include "registration/autolog/card/download.h"

#include <QDir>
#include <algorithm>

#include "formats/folder_list.h"
#include "platform/files.h"
#include "qxadc/device_type.h"
#include "registration/autolog/card/names.h"
#include "registration/autolog/conversion/converter.h"

namespace qelora::autolog {
namespace {

/// The steps return false when the batch cannot go on.
class Batch {
 public:
  Batch(Card& card, DownloadOrder order, const DownloadEvents& events, const std::stop_token& stop)
      : card_(card),
        order_(std::move(order)),
        events_(events),
        stop_(stop),
        meter_(TotalBytes(), events.progress),
        converter_(order_.recorder) {}

  void Run() {
    for (std::size_t index = 0; index < order_.files.size() && !stop_.stop_requested(); ++index) {
      if (!Take(index)) break;
    }
    if (!converter_.EndRecording()) events_.report("Не удалось дописать последнюю секунду записи");
  }

 private:
  std::int64_t TotalBytes() const {
    std::int64_t bytes = 0;
    for (const CardFileEntry& entry : order_.files) bytes += entry.Kilobytes() * 1024;
    return bytes;
  }

  bool Take(std::size_t index) {
    const CardFileEntry& entry = order_.files[index];
    if (!IsHarmlessName(entry.name)) {
      events_.report("Файл " + entry.name + " не скопирован: недопустимое имя");
      return true;
    }
    const Card::Opening opening = card_.OpenCardFile(entry.name);
    if (opening == Card::Opening::kRefused) events_.report(ReceiveFailure(0));
    if (opening != Card::Opening::kOpen) return false;

    QString name = entry.name;
    const int part = TakePartNumber(name);
    const QString title = GetDeviceFolderCaption(order_.device_caption) + RecordingStamp(entry.modified);
    if (part == 0 || !has_own_folder_) MoveToFolder(title);
    QFile copy(order_.folder + name);
    if (!Create(copy)) return false;
    if (!Receive(entry, copy)) {
      // Its own `remove` gives up when the last bytes cannot be written.
      copy.close();
      QFile::remove(copy.fileName());
      return true;
    }
    if (!IsDataFile(name)) return true;

    const bool is_last = index + 1 == order_.files.size();
    QString next_name = is_last ? QString() : order_.files[index + 1].name;
    const bool is_continued = TakePartNumber(next_name) == part + 1 && next_name == name;
    const bool is_among_parts = is_continued || (part > 0 && order_.files.size() > 1);
    return Convert({.path = copy.fileName(),
                    .part = part,
                    .is_continued = is_continued,
                    .modified = entry.modified,
                    .signal_folder = is_among_parts ? order_.folder + title + '/' : order_.folder},
                   entry.name, title);
  }

  void MoveToFolder(const QString& title) {
    const QString parent = QFileInfo(QDir::cleanPath(order_.folder)).path();
    order_.folder = formats::WithSlash(parent) + title + '/';
    has_own_folder_ = true;
    QDir().mkpath(order_.folder);
    events_.folder_changed(order_.folder);
  }

  bool CreateFolderPath(const QString& folder) const {
    const bool is_made = QDir().mkpath(folder);
    if (!is_made) ReportFolder(folder);
    return is_made;
  }

  void ReportFolder(const QString& folder) const { events_.report("Не удалось создать папку\n" + folder); }

  bool Create(QFile& copy) const {
    if (copy.open(QIODevice::WriteOnly)) return true;
    if (!events_.ask("Не существует директория в ПК. Создать?")) return false;
    if (QDir().mkpath(order_.folder) && copy.open(QIODevice::WriteOnly)) return true;
    ReportFolder(order_.folder);
    return false;
  }

  /// Whether the copy is whole.
  bool Receive(const CardFileEntry& entry, QFile& copy) {
    meter_.StartFile(entry.name, entry.Kilobytes() * 1024);
    const auto count = [this](int bytes) {
      meter_.Add(bytes);
      return !stop_.stop_requested();
    };
    if (!card_.ReceiveCardFile(entry, copy, count)) return false;
    if (!copy.flush()) {
      events_.report("Файл " + entry.name + " не скопирован: " + copy.errorString());
      return false;
    }
    copy.setFileTime(entry.modified, QFile::FileModificationTime);
    copy.close();
    return true;
  }

  bool Convert(DataFile file, const QString& card_name, const QString& title) {
    const Card::SmallFile calibration = card_.DownloadCardFile(kCalibrationName);
    if (calibration.is_failed || !CreateFolderPath(file.signal_folder)) return true;
    file.calibration = calibration.bytes;
    if (file.calibration && order_.recorder.type == qxadc::kTypeNerva &&
        !platform::ReplaceFile(file.signal_folder + kCalibrationName, *file.calibration)) {
      events_.report(kNoSignalFolder);
    }

    const Conversion outcome = converter_.ConvertDataFile(file, stop_);
    switch (outcome) {
      case Conversion::kTable:
        QFile::remove(file.path);
        return true;
      case Conversion::kNoTableFolder:
        events_.report("Не существует директория в ПК.");
        return false;
      case Conversion::kStopped:
        return false;
      case Conversion::kNoRate:
        events_.report("Файл " + card_name + " не преобразован: неизвестна частота дискретизации");
        break;
      case Conversion::kNoSignalFolder:
        events_.report(kNoSignalFolder);
        break;
      case Conversion::kFailed:
        events_.report("Файл " + card_name + " не преобразован: ошибка чтения или записи");
        break;
      case Conversion::kSignals:
      case Conversion::kNotARecording:
        if (!formats::AppendToFolderList(order_.scanner_list_path, file.signal_folder)) {
          qWarning("The scanner's list of folders could not be written");
        }
        break;
      case Conversion::kTableWithoutRows:
        break;
    }
    // This replaces no file: the copy then keeps the card's name.
    QFile::rename(file.path, file.signal_folder + title + ".DAT");
    return true;
  }

  static constexpr char kNoSignalFolder[] = "Не найдена директория в ПК";

  Card& card_;
  DownloadOrder order_;
  const DownloadEvents& events_;
  const std::stop_token stop_;
  ProgressMeter meter_;
  Converter converter_;
  bool has_own_folder_ = false;
};

}  // namespace

void ConvertCardRecordings(Card& card, DownloadOrder order, const DownloadEvents& events, const std::stop_token& stop) {
  std::ranges::stable_sort(order.files, CardFileNameLess, &CardFileEntry::name);
  Batch(card, std::move(order), events, stop).Run();
}

}  // namespace qelora::autolog
