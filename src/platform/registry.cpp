#include "platform/registry.h"

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QJsonDocument>
#include <QJsonObject>
#include <functional>

#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/folders.h"

namespace qelora::platform {
namespace {

/// A hive is a JSON file: an object for each key, a text for each value. Empty when it is there but unreadable, so that
/// a slip made while editing it by hand does not cost its values.
std::optional<QJsonObject> LoadHive(const QString& file) {
  if (!QFile::exists(file)) return QJsonObject();
  const QJsonDocument document = QJsonDocument::fromJson(ReadWholeFile(file).value_or(QByteArray()));
  if (!document.isObject()) return std::nullopt;
  return document.object();
}

/// The name as the object spells it, or as given when the object has no such member.
QString Spelling(const QJsonObject& object, const QString& name) {
  for (const QString& member : object.keys()) {
    if (member.compare(name, Qt::CaseInsensitive) == 0) return member;
  }
  return name;
}

QJsonValue Member(const QJsonObject& object, const QString& name) {
  return object[Spelling(object, name)];
}

/// Waits its turn for as long as other writers get on, but not for one that is stopped.
FileDescriptor LockHive(const QString& file) {
  constexpr std::chrono::seconds kWriterPatience{4};
  for (;;) {
    const QDateTime written = QFileInfo(file).lastModified();
    FileDescriptor lock = OpenLocked(file + ".lock", kWriterPatience);
    if (lock || QFileInfo(file).lastModified() == written) return lock;
  }
}

bool ChangeKey(const QString& file, const QString& path, const std::function<void(QJsonObject&)>& change) {
  const FileDescriptor lock = LockHive(file);
  std::optional<QJsonObject> hive = LoadHive(file);
  if (!lock || !hive) return false;
  const QJsonValue before = Member(*hive, path);
  QJsonObject key = before.toObject();
  change(key);
  if (before == key) return true;
  hive->insert(Spelling(*hive, path), key);
  return ReplaceFile(file, QJsonDocument(*hive).toJson());
}

}  // namespace

RegistryKey::RegistryKey(Hive hive, const QString& path)
    : file_(ConfigFolder() + (hive == Hive::kCurrentUser ? "registry-user.json" : "registry-machine.json")),
      path_(path),
      always_exists_(hive == Hive::kLocalMachine && path.compare(kSuiteKey, Qt::CaseInsensitive) == 0) {}

bool RegistryKey::Exists() const {
  return always_exists_ || Member(LoadHive(file_).value_or(QJsonObject()), path_).isObject();
}

QStringList RegistryKey::Names() const {
  return Member(LoadHive(file_).value_or(QJsonObject()), path_).toObject().keys();
}

std::optional<QString> RegistryKey::Read(const QString& name) const {
  const QJsonValue value = Member(Member(LoadHive(file_).value_or(QJsonObject()), path_).toObject(), name);
  if (value.isUndefined()) return std::nullopt;
  return value.toString();
}

bool RegistryKey::Write(const QString& name, const QString& value) const {
  return ChangeKey(file_, path_, [&](QJsonObject& key) { key.insert(Spelling(key, name), value); });
}

QString RegistryKey::ReadOrStore(const QString& name, const QString& value) const {
  if (const std::optional<QString> stored = Read(name)) return *stored;  // Without waiting for a writer.
  QString result = value;
  ChangeKey(file_, path_, [&](QJsonObject& key) {
    result = Member(key, name).toString(value);
    key.insert(Spelling(key, name), result);
  });
  return result;
}

}  // namespace qelora::platform
