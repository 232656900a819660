#include "platform/files.h"

#include <unistd.h>

#include <QFile>
#include <QFileInfo>
#include <QSaveFile>
#include <QStringDecoder>
#include <mutex>

#include "platform/save_failure.h"
#include "platform/text.h"

namespace qelora::platform {
namespace {

struct FailedSave {
  QString path;
  QString problem;
};

std::mutex last_failure_mutex;
FailedSave last_failure;

bool Fail(const QString& path, const QString& problem) {
  const std::lock_guard lock(last_failure_mutex);
  last_failure = {path, problem};
  return false;
}

}  // namespace

QString BareName(const QString& path) {
  const QString name = path.mid(std::max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  return name == "." || name == ".." ? QString() : name;
}

std::optional<QByteArray> ReadWholeFile(const QString& path, qint64 most_bytes) {
  QFile file(path);
  if (!QFileInfo(path).isFile() || !file.open(QIODevice::ReadOnly) || file.size() > most_bytes) return std::nullopt;
  QByteArray bytes = file.readAll();
  if (file.error() != QFileDevice::NoError) return std::nullopt;
  return bytes;
}

bool WriteAll(QIODevice& file, QByteArrayView bytes) {
  while (!bytes.isEmpty()) {
    const qint64 count = file.write(bytes.data(), bytes.size());
    if (count <= 0) return false;
    bytes = bytes.sliced(count);
  }
  return true;
}

bool ReplaceFile(const QString& path, QByteArrayView bytes) {
  // Renaming over a device or a pipe would destroy it.
  if (const QFileInfo target(path); target.exists() && !target.isFile()) return Fail(path, {});
  QSaveFile file(path);
  if (file.open(QIODevice::WriteOnly | QIODevice::Unbuffered) && WriteAll(file, bytes) && file.commit()) return true;
  return Fail(path, file.errorString());
}

QString SaveFailure(const QString& path) {
  const QString text = "Не удалось записать файл " + path;
  const std::lock_guard lock(last_failure_mutex);
  const bool has_reason = path == last_failure.path && !last_failure.problem.isEmpty();
  return has_reason ? text + ": " + last_failure.problem : text;
}

bool KeepBackup(const QString& path) {
  const QString backup = path + ".bak";
  if (const auto bytes = ReadWholeFile(path)) return ReplaceFile(backup, *bytes);
  // What may not be read can still get a second name.
  QFile::remove(backup);
  return ::link(QFile::encodeName(path).constData(), QFile::encodeName(backup).constData()) == 0;
}

QByteArray EncodeTextFile(const QString& text, TextEncoding encoding) {
  const QByteArray bytes = encoding == TextEncoding::kAnsi ? ToAnsi(text) : "\xEF\xBB\xBF" + text.toUtf8();
  QByteArray file(bytes.size() + bytes.count('\n'), Qt::Uninitialized);
  char* end = file.data();
  for (char before = 0; const char byte : bytes) {
    if (byte == '\n' && before != '\r') *end++ = '\r';
    *end++ = before = byte;
  }
  file.truncate(end - file.data());
  return file;
}

QString DecodeTextFile(QByteArrayView bytes, TextEncoding unmarked) {
  const std::optional<QStringConverter::Encoding> marked = QStringConverter::encodingForData(bytes);
  QString text = marked || unmarked == TextEncoding::kUtf8
                     ? QString(QStringDecoder(marked.value_or(QStringConverter::Utf8)).decode(bytes))
                     : FromAnsi(bytes);
  return text.replace("\r\n", "\n");
}

bool WriteTextFile(const QString& path, const QString& text, TextEncoding encoding) {
  return ReplaceFile(path, EncodeTextFile(text, encoding));
}

std::optional<QStringList> ReadTextLines(const QString& path, TextEncoding unmarked) {
  const std::optional<QByteArray> bytes = ReadWholeFile(path);
  if (!bytes) return std::nullopt;
  QStringList lines = DecodeTextFile(*bytes, unmarked).split('\n');
  if (lines.back().isEmpty()) lines.removeLast();
  return lines;
}

}  // namespace qelora::platform
