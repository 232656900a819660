#include "formats/signal_folder.h"

#include <QDir>
#include <QHash>

namespace qelora::formats {
namespace {

constexpr int kLastListedNumber = 1000;

QString FileName(int number, const char* extension) {
  return QString::asprintf("sig%04d.%s", number, extension);
}

/// The paths of a folder's signal files by their names in lower case.
QHash<QString, QString> SignalFiles(const QString& folder) {
  QHash<QString, QString> paths;
  if (folder.isEmpty()) return paths;  // QDir would take it for the working folder.
  const QDir directory(folder);
  for (const QString& name : directory.entryList({"sig*"}, QDir::Files)) {
    paths.insert(name.toLower(), directory.filePath(name));
  }
  return paths;
}

}  // namespace

std::vector<SignalPair> ListSignalPairs(const QString& folder) {
  const auto files = SignalFiles(folder);
  std::vector<SignalPair> pairs;
  for (int number = 1; number <= kLastListedNumber; ++number) {
    const QString header = files.value(FileName(number, "anp"));
    if (header.isEmpty()) continue;
    pairs.push_back({number, header, files.value(FileName(number, "ana"), files.value(FileName(number, "wav")))});
  }
  return pairs;
}

std::vector<SignalPair> FreeSignalPairs(const QString& folder, std::size_t count, int last_number) {
  const auto files = SignalFiles(folder);
  const QDir directory(folder);
  std::vector<SignalPair> pairs;
  for (int number = last_number + 1; pairs.size() < count; ++number) {
    if (files.contains(FileName(number, "ana"))) continue;
    pairs.push_back({number, directory.filePath(FileName(number, "anp")), directory.filePath(FileName(number, "ana"))});
  }
  return pairs;
}

}  // namespace qelora::formats
