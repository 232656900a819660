#include "devices/devhub/views/pictures.h"

#include <QHash>

#include "devices/devhub/converter/channel.h"
#include "devices/devhub/vinto/device.h"
#include "qxadc/device_type.h"

namespace qelora::devhub {
namespace {

QString ModulePicture(int connection_kind) {
  switch (connection_kind) {
    case 0:
      return {};
    case static_cast<int>(qxadc::ConnectionKind::kUsb):
      return "usb";
    case static_cast<int>(qxadc::ConnectionKind::kNetwork):
      return "network";
    case converter::kNoSerialConnection:
      return "no_serial";
    default:
      return "module";
  }
}

QString ModulePortrait(int type) {
  static const QHash<int, QString> portraits{{qxadc::kTypeOltra, "oltra"}, {qxadc::kTypeNerva, "nerva"},
                                             {qxadc::kTypeKalda, "kalda"}, {qxadc::kTypeLirra, "lirra"},
                                             {qxadc::kTypePavla, "pavla"}, {qxadc::kTypeQuenta, "quenta"},
                                             {qxadc::kTypeMossa, "mossa"}};
  return portraits.value(type, "unknown");
}

}  // namespace

QIcon Picture(const QString& name) {
  // Copies of an icon share what it has drawn.
  static QHash<QString, QIcon> loaded;
  if (!name.isEmpty() && !loaded.contains(name)) loaded.insert(name, QIcon(":/icons/" + name + ".svg"));
  return loaded.value(name);
}

QString NodePicture(const object& node) {
  switch (node.kind) {
    case Kind::kModule:
      return ModulePicture(node.module->connection_kind());
    case Kind::kInput:
      return !node.channel->enabled() ? "lamp_off" : node.channel->icp() != 0 ? "lamp_supplied" : "lamp_on";
    case Kind::kSensor:
      return node.sensor->is_gateway() ? "network" : "usb";
    case Kind::kSensorChannel:
      return "sensor";
    case Kind::kRecorder:
      return "usb";
    default:
      return {};
  }
}

QString PortraitOf(const object& node) {
  if (node.module) return ModulePortrait(node.module->type());
  if (node.interface || (node.sensor && node.sensor->is_board())) return "board";
  return node.sensor && node.sensor->is_channel() ? "sensor" : "unknown";
}

bool IsSwitchedOff(const object& node) {
  if (node.kind == Kind::kInput) return !node.channel->enabled();
  const auto& governing = node.parent && node.parent->sensor ? node.parent->sensor : node.sensor;
  return governing && !governing->active();
}

}  // namespace qelora::devhub
