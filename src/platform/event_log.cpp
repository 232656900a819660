#include "platform/event_log.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QFile>
#include <QJsonDocument>
#include <QJsonObject>
#include <QtDebug>
#include <cstdio>

#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/program.h"
#include "platform/report_aloud.h"

// The log is two files of JSON lines, the current one and the one before it. A record is appended by a single write,
// and nobody, writer or reader, ever waits for another. The current file's lock only keeps it from being retired twice.

namespace qelora::platform {
namespace {

constexpr qint64 kRetireAtBytes = 4 << 20;
constexpr qsizetype kLongestText = 32000;

QString CurrentFile() {
  return DataFolder() + "events.log";
}

QString RetiredFile() {
  return DataFolder() + "events.old.log";
}

bool IsFull(const FileDescriptor& file) {
  return ::lseek(file.Get(), 0, SEEK_END) >= kRetireAtBytes;
}

void RetireCurrentFile() {
  const FileDescriptor file = OpenLocked(CurrentFile(), LockWait::kTry);
  if (file && IsFull(file)) std::rename(QFile::encodeName(CurrentFile()), QFile::encodeName(RetiredFile()));
}

/// The line end comes first, which parts the record from one that a full disk cut short.
QByteArray ToLine(const EventRecord& record) {
  const QJsonObject object{{"time", record.time.toMSecsSinceEpoch()},
                           {"source", record.source},
                           {"type", static_cast<int>(record.type)},
                           {"category", record.category},
                           {"id", qint64{record.id}},
                           {"text", record.text.left(kLongestText)}};
  return '\n' + QJsonDocument(object).toJson(QJsonDocument::Compact);
}

EventRecord FromObject(const QJsonObject& object) {
  return {.type = static_cast<EventType>(object["type"].toInt()),
          .id = static_cast<std::uint32_t>(object["id"].toInteger()),
          .text = object["text"].toString(),
          .source = object["source"].toString(),
          .category = static_cast<std::uint16_t>(object["category"].toInt()),
          .time = QDateTime::fromMSecsSinceEpoch(object["time"].toInteger())};
}

}  // namespace

bool ReportEvent(const EventRecord& record) {
  const FileDescriptor file(
      ::open(QFile::encodeName(CurrentFile()), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, S_IRUSR | S_IWUSR));
  const QByteArray line = ToLine(record);
  if (!file || ::write(file.Get(), line.constData(), line.size()) != line.size()) {
    std::fprintf(stderr, "%s\n", qPrintable(record.text));
    return false;
  }
  if (IsFull(file)) RetireCurrentFile();
  return true;
}

void ReportAloud(const QString& text) {
  const QString line = ProgramName() + ": " + text;
  if (ReportEvent({.type = EventType::kError, .text = line})) qCritical().noquote() << line;
}

std::vector<EventRecord> ReadEvents(std::size_t most, const QString& source) {
  std::vector<EventRecord> records;
  const auto take_newest = [&](const QByteArray& file) {
    const QByteArrayList lines = file.split('\n');
    for (auto line = lines.rbegin(); line != lines.rend(); ++line) {
      if (records.size() == most) return;
      const QJsonObject object = QJsonDocument::fromJson(*line).object();
      if (object["source"] == source) records.push_back(FromObject(object));
    }
  };
  const QByteArray current = ReadWholeFile(CurrentFile()).value_or(QByteArray());
  take_newest(current);
  if (records.size() == most) return records;

  const QByteArray retired = ReadWholeFile(RetiredFile()).value_or(QByteArray());
  if (retired.startsWith(current)) records.clear();  // What was read has been retired meanwhile.
  take_newest(retired);
  return records;
}

}  // namespace qelora::platform
