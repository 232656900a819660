#include "registration/autolog/card/listing.h"

#include <algorithm>

#include "platform/bytes.h"
#include "platform/text.h"
#include "qxadc/device_type.h"
#include "recording/common/local_time.h"
#include "registration/autolog/card/names.h"

namespace qelora::autolog {
namespace {

std::int64_t UsedKilobytes(const CardListing& listing) {
  std::int64_t used_kb = 0;
  for (const CardFileEntry& file : listing.files) used_kb += file.bytes / 1024;
  return used_kb;
}

std::int64_t UsedMegabytes(const CardListing& listing) {
  return UsedKilobytes(listing) / 1024 + 1;
}

}  // namespace

QString CardFileEntry::ListLine() const {
  return modified.toString("dd.MM.yyyy HH:mm:ss   ") + name + QString("   (%1кБ)").arg(Kilobytes());
}

QStringList CardListing::Names() const {
  QStringList names;
  for (const CardFileEntry& file : files) names << file.name;
  return names;
}

std::int64_t CardListing::FreeKilobytes() const {
  return std::max<std::int64_t>(capacity_kb - UsedKilobytes(*this) - 1, 0);
}

int CardListing::UsedPercent() const {
  return std::min<std::int64_t>(UsedMegabytes(*this) * 100 / std::max<std::int64_t>(capacity_kb / 1024, 1), 100);
}

QString CardListing::Summary() const {
  if (capacity_kb == 0) return status == qxadc::CardStatus::kAbsent ? "Диск пуст" : "";
  const std::int64_t total_mb = capacity_kb / 1024;
  const std::int64_t used_mb = UsedMegabytes(*this);
  return QString("Разм. %1, Исп. %2, Своб. %3 (МБ)")
      .arg(total_mb)
      .arg(used_mb)
      .arg(std::max<std::int64_t>(total_mb - used_mb, 0));
}

bool CardListing::IsConfigured() const {
  return std::ranges::count_if(files, IsConfigurationFile, &CardFileEntry::name) >= 3;
}

bool KeepsLocalTime(int type) {
  return type == qxadc::kTypeOltra || type == qxadc::kTypeNerva;
}

QDateTime FromRecorderTime(int type, const std::tm& time) {
  const QDate date(time.tm_year + 1900, time.tm_mon + 1, time.tm_mday);
  const QTime of_day(time.tm_hour, time.tm_min, time.tm_sec);
  if (!date.isValid() || !of_day.isValid()) return {};
  if (!KeepsLocalTime(type)) return QDateTime(date, of_day, Qt::UTC).toLocalTime();
  return QDateTime::fromSecsSinceEpoch(recording::MomentOfLocalTime(date, of_day, QDateTime::currentDateTime()));
}

std::vector<CardFileEntry> ParseDirectory(int type, const QByteArray& directory) {
  std::vector<CardFileEntry> files;
  for (const auto& entry : platform::VectorFromBytes<qxadc::CardDirectoryEntry>(directory)) {
    const QDateTime modified = FromRecorderTime(type, qxadc::FromFatTime(entry.modified));
    files.push_back({platform::ReadField(entry.name), entry.size,
                     modified.isValid() ? modified : QDateTime::currentDateTime(), !modified.isValid()});
  }
  return files;
}

}  // namespace qelora::autolog
