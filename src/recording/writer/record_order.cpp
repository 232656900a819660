#include "recording/writer/record_order.h"

#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QHash>
#include <QRegularExpression>
#include <algorithm>
#include <limits>
#include <utility>
#include <vector>

#include "platform/files.h"
#include "recording/common/local_time.h"

namespace qelora::writer {
namespace {

/// Older ones are judged by their names again, so that a series of years does not fill the memory.
constexpr qsizetype kMostNoted = 100'000;

bool IsRecordName(const QString& name) {
  static const QRegularExpression kPattern(QRegularExpression::anchoredPattern("s[0-9]{6}_[0-9]{6}"));
  return kPattern.match(name).hasMatch();
}

/// When a record was begun, in seconds since 1970.
qint64 MomentOf(const QFileInfo& folder) {
  const QString name = folder.fileName();
  const QDate date = QDate::fromString("20" + name.mid(1, 6), "yyyyMMdd");
  const QTime time = QTime::fromString(name.mid(8), "HHmmss");
  QDateTime made = folder.exists() ? folder.lastModified() : QDateTime::currentDateTime();
  if (folder.birthTime().isValid()) made = std::min(made, folder.birthTime());
  return date.isValid() && time.isValid() ? recording::MomentOfLocalTime(date, time, made) : made.toSecsSinceEpoch();
}

void Store(const QString& path, const QString& folder) {
  QFile file(path);
  // Without the line the record is judged by its name, which nearly always gives the same order.
  if (file.open(QIODevice::Append | QIODevice::Unbuffered)) file.write((folder + '\n').toUtf8());
}

}  // namespace

RecordOrder::RecordOrder(const QString& path) : path_(path) {
  if (path_.isEmpty()) return;
  noted_ = platform::ReadTextLines(path_, platform::TextEncoding::kUtf8).value_or(QStringList());
  if (noted_.size() <= kMostNoted) return;
  noted_ = noted_.last(kMostNoted / 2);
  // A file that cannot be replaced stays whole, only longer.
  std::ignore = platform::ReplaceFile(path_, (noted_.join('\n') + '\n').toUtf8());
}

void RecordOrder::Note(const QString& folder) {
  const QString path = QDir::cleanPath(folder);
  const std::lock_guard lock(mutex_);
  noted_.removeOne(path);
  noted_ << path;
  if (noted_.size() > kMostNoted) noted_.removeFirst();
  if (!path_.isEmpty()) storing_.Add([=, order = path_] { Store(order, path); });
}

bool RecordOrder::HasName(const QString& name) const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(noted_, [&](const QString& path) { return path.endsWith('/' + name); });
}

QStringList RecordOrder::OlderThan(const QString& running_folder) const {
  const QFileInfo running(QDir::cleanPath(running_folder));
  if (!IsRecordName(running.fileName())) return {};
  const QFileInfoList entries = running.dir().entryInfoList(QDir::Dirs | QDir::NoSymLinks, QDir::Name);
  // Taken after the folders, so that a record which begins meanwhile is not mistaken for somebody else's.
  std::unique_lock lock(mutex_);
  const QStringList noted = noted_;
  lock.unlock();
  QHash<QString, qsizetype> turns;
  for (qsizetype turn = 0; turn < noted.size(); ++turn) turns.insert(noted[turn], turn);
  const qsizetype running_turn = turns.value(running.filePath(), noted.size());
  const qint64 running_s = MomentOf(running);

  struct Place {
    qsizetype turn;  ///< -1 for one that was not noted.
    qint64 moment_s;
    QString path;
  };
  std::vector<Place> older;
  for (const QFileInfo& entry : entries) {
    const QString path = entry.filePath();
    if (!IsRecordName(entry.fileName()) || path == running.filePath()) continue;
    const Place place{turns.value(path, -1), MomentOf(entry), path};
    if (place.turn < 0 ? place.moment_s < running_s : place.turn < running_turn) older.push_back(place);
  }
  // Among the noted ones time never steps back, whatever the clock did.
  std::ranges::sort(older, {}, &Place::turn);
  qint64 latest_s = std::numeric_limits<qint64>::min();
  for (Place& place : older) {
    if (place.turn >= 0) place.moment_s = latest_s = std::max(latest_s, place.moment_s);
  }
  std::ranges::stable_sort(older, {}, &Place::moment_s);

  QStringList paths;
  for (const Place& place : older) paths << place.path;
  return paths;
}

}  // namespace qelora::writer
