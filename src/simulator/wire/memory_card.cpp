#include "simulator/wire/memory_card.h"

#include <QDateTime>
#include <algorithm>

#include "platform/bytes.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/text.h"
#include "qxadc/device_type.h"
#include "qxadc/host_journal.h"

namespace qelora::simulator {
namespace {

using qxadc::CardDirectoryEntry;
using qxadc::CardStatus;

bool FitsDirectory(const QString& name) {
  return name.size() <= qsizetype{sizeof(CardDirectoryEntry::name)};
}

}  // namespace

MemoryCard::MemoryCard(const Hardware& hardware)
    : hardware_(hardware), status_(static_cast<CardStatus>(hardware.card->status)), folder_(hardware.card->folder) {
  // Without its copy the card must not fall back on any other folder.
  if (hardware.card->is_copy && status_ != CardStatus::kAbsent && !FillCopy()) {
    status_ = CardStatus::kAbsent;
    return;
  }
  folder_.mkpath(folder_.path());
  if (Find(kCardInfoName).isEmpty()) RenewInfo();
}

MemoryCard::~MemoryCard() {
  if (hardware_.card->is_copy && status_ != CardStatus::kAbsent) folder_.removeRecursively();
}

/// Moves the card to a folder that lasts as long as the program, in place of what a killed one has left there.
bool MemoryCard::FillCopy() {
  const QString place = platform::RuntimePath(QString("card-%1-%2").arg(hardware_.type).arg(hardware_.serial));
  if (place.isEmpty()) return false;
  const QFileInfoList files = Files();
  folder_.setPath(place);
  if (!folder_.removeRecursively() || !folder_.mkpath(place)) return false;
  for (const QFileInfo& file : files) {
    QFile copy(folder_.filePath(file.fileName()));
    if (QFile::copy(file.filePath(), copy.fileName()) && copy.setPermissions(QFile::ReadOwner | QFile::WriteOwner) &&
        copy.open(QIODevice::ReadOnly)) {
      copy.setFileTime(file.lastModified(), QFile::FileModificationTime);
    }
  }
  return true;
}

std::uint32_t MemoryCard::Sectors() const {
  constexpr std::uint32_t kSectorsInMegabyte = 2048;
  return status_ == CardStatus::kOk ? hardware_.card->megabytes * kSectorsInMegabyte : 0;
}

QByteArray MemoryCard::Directory() const {
  if (status_ != CardStatus::kOk) return {};
  const bool keeps_local_time = hardware_.type == qxadc::kTypeOltra || hardware_.type == qxadc::kTypeNerva;
  QByteArray directory;
  for (const QFileInfo& file : Files()) {
    const std::time_t modified_s = file.lastModified().toSecsSinceEpoch();
    std::tm modified{};
    (keeps_local_time ? ::localtime_r : ::gmtime_r)(&modified_s, &modified);
    CardDirectoryEntry entry{{}, static_cast<std::uint32_t>(file.size()), qxadc::ToFatTime(modified)};
    std::ranges::copy(platform::ToAnsi(file.fileName().toUpper()).left(sizeof entry.name), entry.name);
    directory.append(platform::BytesOf(entry));
  }
  return directory.left(qxadc::kMostDirectoryBytes);
}

QString MemoryCard::Find(const QString& name) const {
  if (status_ != CardStatus::kOk) return {};
  for (const QFileInfo& file : Files()) {
    if (file.fileName().compare(name, Qt::CaseInsensitive) == 0) return file.filePath();
  }
  return {};
}

QString MemoryCard::PlaceFor(const QString& name) const {
  if (status_ != CardStatus::kOk || name.isEmpty() || name.contains('/') || !FitsDirectory(name)) return {};
  const QString present = Find(name);
  return present.isEmpty() ? folder_.filePath(name) : present;
}

void MemoryCard::RenewInfo() const {
  const QString path = PlaceFor(kCardInfoName);
  const QString text = QString("Type %1\nSerial %2\n").arg(hardware_.type).arg(hardware_.serial);
  if (!path.isEmpty() && !platform::WriteTextFile(path, text, platform::TextEncoding::kAnsi)) {
    qxadc::ReportError(path + ": не удаётся записать файл карты");
  }
}

void MemoryCard::Format() {
  if (status_ == CardStatus::kAbsent) return;
  for (const QFileInfo& file : Files()) QFile::remove(file.filePath());
  status_ = CardStatus::kOk;
  RenewInfo();
}

QFileInfoList MemoryCard::Files() const {
  QFileInfoList files = QDir(folder_.path()).entryInfoList(QDir::Files | QDir::Hidden, QDir::Name | QDir::IgnoreCase);
  files.removeIf([](const QFileInfo& file) { return !FitsDirectory(file.fileName()); });
  return files;
}

}  // namespace qelora::simulator
