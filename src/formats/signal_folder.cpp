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

SignalPair NextFreeSignalPair(const QString& folder, int last_number) {
  const auto files = SignalFiles(folder);
  int number = last_number + 1;
  while (files.contains(FileName(number, "ana"))) ++number;
  const QDir directory(folder);
  return {number, directory.filePath(FileName(number, "anp")), directory.filePath(FileName(number, "ana"))};
}

}  // namespace qelora::formats
