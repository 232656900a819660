#pragma once

#include <QHash>
#include <QString>
#include <QStringList>
#include <optional>

namespace qelora::platform {

/// A text whose lines are a key, blanks and a value. Keys are compared without regard to case; of equal keys the first
/// counts.
class KeyValueFile {
 public:
  /// Empty when the file cannot be read.
  static std::optional<KeyValueFile> Open(const QString& path);

  explicit KeyValueFile(const QStringList& lines);

  /// The rest of the key's line, without the blanks around it.
  std::optional<QString> Value(const QString& key) const;

 private:
  QHash<QString, QString> values_;
};

}  // namespace qelora::platform
