#include "registration/autolog/card/download.h"

#include <QDir>
#include <algorithm>
#include <filesystem>

#include "formats/folder_list.h"
#include "platform/files.h"
#include "platform/save_failure.h"
#include "qxadc/device_type.h"
#include "registration/autolog/card/names.h"
#include "registration/autolog/conversion/converter.h"
#include "registration/autolog/journal.h"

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
    if (const QString problem = converter_.EndRecording(); !problem.isEmpty()) {
      events_.report("Не удалось дописать последнюю секунду записи: " + problem);
    }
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
    const Card::Answer answer = card_.OpenCardFile(entry.name);
    if (answer == Card::Answer::kRefused) events_.report(ReceiveFailure(0));
    if (answer != Card::Answer::kDone) return false;

    QString name = entry.name;
    const int part = TakePartNumber(name);
    const QString title = GetDeviceFolderCaption(order_.device_caption) + RecordingStamp(entry.modified);
    const QString last_folder = order_.folder;
    const bool moves = part == 0 || name != recording_;
    if (moves) MoveTo(UnusedFolder(ParentFolder(), title, IsDataFile(name) ? QString() : name));
    recording_ = name;
    const bool goes_on = IsDataFile(name) ? TakeDataFile(index, name, part, title) : TakeFile(entry, name);
    if (moves && QDir().rmdir(order_.folder)) {
      MoveTo(last_folder);
      recording_.clear();
    }
    return goes_on;
  }

  QString ParentFolder() const { return formats::WithSlash(QFileInfo(QDir::cleanPath(order_.folder)).path()); }

  /// The first folder of that title, or of that and a number, that is empty or, for a file with a `name`, without it.
  static QString UnusedFolder(const QString& parent, const QString& title, const QString& name = {}) {
    for (int number = 1;; ++number) {
      const QString folder = parent + title + (number > 1 ? QString("_%1/").arg(number) : "/");
      if (name.isEmpty() ? QDir(folder).isEmpty() : !QFile::exists(folder + name)) return folder;
    }
  }

  void MoveTo(const QString& folder) {
    order_.folder = folder;
    events_.folder_changed(folder);
  }

  bool TakeFile(const CardFileEntry& entry, const QString& name) {
    QFile copy(order_.folder + name);
    if (!Create(copy)) return false;
    Receive(entry, copy);
    return true;
  }

  bool TakeDataFile(std::size_t index, const QString& name, int part, const QString& title) {
    const CardFileEntry& entry = order_.files[index];
    const bool is_last = index + 1 == order_.files.size();
    QString next_name = is_last ? QString() : order_.files[index + 1].name;
    const bool is_continued = TakePartNumber(next_name) == part + 1 && next_name == name;
    const bool is_among_parts = is_continued || (part > 0 && order_.files.size() > 1);
    const QString folder = is_among_parts ? UnusedFolder(order_.folder, title) : order_.folder;
    // The parts of one file share their name, and a later table must not replace an earlier one.
    const QString table = name.left(name.lastIndexOf('.')) + (part > 0 ? QString::asprintf("_%03d.dtn", part) : ".dtn");

    QFile copy(folder + title + ".DAT");
    if (!Create(copy)) return false;
    const bool goes_on = !Receive(entry, copy) || Convert({.path = copy.fileName(),
                                                           .recording = name,
                                                           .part = part,
                                                           .is_continued = is_continued,
                                                           .modified = entry.modified,
                                                           .signal_folder = folder,
                                                           .table_path = order_.folder + table},
                                                          entry.name);
    if (is_among_parts) QDir().rmdir(folder);
    return goes_on;
  }

  bool Create(QFile& copy) const {
    const QString folder = QFileInfo(copy).path();
    std::error_code problem;
    const auto create = [&] {
      std::filesystem::create_directories(QFile(folder).filesystemFileName(), problem);
      return !problem && copy.open(QIODevice::WriteOnly | QIODevice::NewOnly | QIODevice::Unbuffered);
    };
    if (create()) return true;
    if (QDir(folder).exists()) {
      events_.report("Не удалось создать файл " + copy.fileName() + ": " + copy.errorString());
      return false;
    }
    if (!events_.ask("Не существует директория в ПК. Создать?")) return false;
    if (create()) return true;
    events_.report("Не удалось создать папку\n" + folder + ": " + QString::fromStdString(problem.message()));
    return false;
  }

  /// Whether the copy is whole. Otherwise nothing of it stays.
  bool Receive(const CardFileEntry& entry, QFile& copy) {
    meter_.StartFile(entry.name, entry.Kilobytes() * 1024);
    const auto count = [this](int bytes) {
      meter_.Add(bytes);
      return !stop_.stop_requested();
    };
    if (!card_.ReceiveCardFile(entry, copy, count)) {
      copy.remove();
      return false;
    }
    copy.setFileTime(entry.modified, QFile::FileModificationTime);
    copy.close();
    return true;
  }

  bool Convert(DataFile file, const QString& card_name) {
    const Card::SmallFile calibration = card_.DownloadCardFile(kCalibrationName);
    if (calibration.is_failed) return true;
    file.calibration = calibration.bytes;
    if (file.calibration && order_.recorder.type == qxadc::kTypeNerva &&
        !platform::ReplaceFile(file.signal_folder + kCalibrationName, *file.calibration)) {
      events_.report(platform::SaveFailure(file.signal_folder + kCalibrationName));
    }

    const auto [outcome, problem, undescribed_channels] = converter_.ConvertDataFile(file, stop_);
    if (undescribed_channels > 0) {
      JournalWarning(
          card_name +
          QString(": последних каналов, не описанных в calibr.cfg: %1. Они записаны в мВ").arg(undescribed_channels));
    }
    switch (outcome) {
      case Conversion::kSignals:
        if (!formats::AppendToFolderList(order_.scanner_list_path, file.signal_folder)) {
          JournalWarning(platform::SaveFailure(order_.scanner_list_path));
        }
        return true;
      case Conversion::kTable:
        QFile::remove(file.path);
        return true;
      case Conversion::kTableWithoutRows:
        return true;
      case Conversion::kNoTableFolder:
        events_.report("Не существует директория в ПК.");
        return false;
      case Conversion::kFailed:
        events_.report("Файл " + card_name + " не преобразован: " + problem);
        return true;
      case Conversion::kStopped:
        return false;
    }
    return true;
  }

  Card& card_;
  DownloadOrder order_;
  const DownloadEvents& events_;
  const std::stop_token stop_;
  ProgressMeter meter_;
  Converter converter_;
  QString recording_;  ///< The one that the present folder is for.
};

}  // namespace

void ConvertCardRecordings(Card& card, DownloadOrder order, const DownloadEvents& events, const std::stop_token& stop) {
  std::ranges::stable_sort(order.files, CardFileNameLess, &CardFileEntry::name);
  Batch(card, std::move(order), events, stop).Run();
}

}  // namespace qelora::autolog
