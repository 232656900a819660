#include "recording/sigsweep/settings.h"

#include <QDir>

#include "platform/bytes.h"
#include "platform/files.h"
#include "platform/text.h"
#include "server/pathctl/pathctl.h"

namespace qelora::sigsweep {

ScanSettings LoadScanSettings(const QString& path) {
  ScanSettings settings;
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(path, sizeof settings);
  if (bytes && bytes->size() == sizeof settings) settings = platform::FromBytes<ScanSettings>(*bytes);
  platform::TerminateField(settings.folder);
  return settings;
}

bool SaveScanSettings(const QString& path, const ScanSettings& settings) {
  return platform::ReplaceFile(path, platform::BytesOf(settings));
}

QString ChosenFolder(const ScanSettings& settings) {
  const QString folder = platform::ReadField(settings.folder);
  return folder.isEmpty() ? QDir::cleanPath(pathctl::CPathctlCtrl::PathctlW(pathctl::kDirSignal) + "..") + '/' : folder;
}

}  // namespace qelora::sigsweep
