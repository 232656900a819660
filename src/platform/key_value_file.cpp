#include "platform/key_value_file.h"

#include <algorithm>

#include "platform/files.h"

namespace qelora::platform {

std::optional<KeyValueFile> KeyValueFile::Open(const QString& path) {
  const std::optional<QStringList> lines = ReadTextLines(path);
  if (!lines) return std::nullopt;
  return KeyValueFile(*lines);
}

KeyValueFile::KeyValueFile(const QStringList& lines) {
  for (const QString& line : lines) {
    const QStringView text = QStringView(line).trimmed();
    const auto blank = std::find_if(text.begin(), text.end(), [](QChar character) { return character.isSpace(); });
    const QString key = QStringView(text.begin(), blank).toString().toCaseFolded();
    if (key.isEmpty() || values_.contains(key)) continue;
    values_.insert(key, QStringView(blank, text.end()).trimmed().toString());
  }
}

std::optional<QString> KeyValueFile::Value(const QString& key) const {
  const auto found = values_.constFind(key.toCaseFolded());
  if (found == values_.constEnd()) return std::nullopt;
  return *found;
}

}  // namespace qelora::platform
