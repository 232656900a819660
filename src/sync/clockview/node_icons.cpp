#include "sync/clockview/node_icons.h"

#include <QDir>

#include "platform/files.h"
#include "platform/folders.h"
#include "qxadc/device_type.h"
#include "server/dataport/codes.h"

namespace qelora::clockview {
namespace {

constexpr char kPlainDeviceIcon[] = ":/icons/device.svg";
/// `TypeAdc` of an output is the module's type plus this.
constexpr int kFirstDacType = 100;
constexpr int kAnalyserType = 9;

/// The server knows programs by their names in lower case; a name filter takes any case.
QString ProgramIconPath(const QString& program) {
  const QDir icons(platform::InstallFolder() + "../share/icons/hicolor/scalable/apps");
  const QStringList found = icons.entryList({"qelora-" + platform::BareName(program) + ".svg"}, QDir::Files);
  return found.isEmpty() ? kPlainDeviceIcon : icons.filePath(found.first());
}

}  // namespace

QString IconPath(const Node& node) {
  if (node.level == Level::kServer) return ":/icons/server.svg";
  if (node.level == Level::kComputer) return ":/icons/computer.svg";
  const int type = node.type;
  // Such a device is called "Программа freqgauge".
  if (type == dataport::InfoCode::kNotModuleChannel) return ProgramIconPath(node.name.mid(node.name.indexOf(' ') + 1));
  if (type >= kFirstDacType && type <= kFirstDacType + qxadc::kTypeMossa) return ProgramIconPath("outgen");
  if (type == kAnalyserType || type == qxadc::kTypeLirra) return ":/icons/analyser.svg";
  if (type == qxadc::kTypeOltra || (type >= qxadc::kTypePavla && type <= qxadc::kTypeMossa)) {
    return ":/icons/converter.svg";
  }
  if (type == qxadc::kTypeNerva) return ":/icons/sensor.svg";
  return type == qxadc::kTypeKalda ? ":/icons/station.svg" : kPlainDeviceIcon;
}

}  // namespace qelora::clockview
