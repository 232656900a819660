#include "devices/devhub/pages/common_tab.h"

#include <QBoxLayout>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>

#include "devices/devhub/converter/device.h"
#include "devices/devhub/dialog_parts.h"
#include "devices/devhub/model/names.h"
#include "devices/devhub/views/pictures.h"
#include "devices/devhub/vinto/device.h"
#include "devices/devhub/vinto/device_vintoau.h"

namespace qelora::devhub {
namespace {

constexpr int kPortraitSide = 64;
constexpr int kCardSpacing = 18;

QString KindText(const object& node) {
  if (node.module) return kind_name(node.module->type());
  if (node.interface) return "Преобразователь USB - CAN";
  if (node.sensor->is_board()) return "Контроллер";
  return node.sensor->is_channel() ? "Интеллектуальный датчик" : kUndefinedKind;
}

/// Empty for a smart sensor, which tells its own on its pages.
QString SerialText(const object& node) {
  if (node.module) return QString::number(node.module->serial());
  return node.interface ? node.interface->serial : node.sensor->board_serial();
}

}  // namespace

QLayout* DeviceCard(const object& node) {
  auto* portrait = new QLabel;
  portrait->setPixmap(Picture(PortraitOf(node)).pixmap(kPortraitSide));
  auto* name = ReadOnlyBox("name", node.name);
  name->setMinimumHeight(kPortraitSide);
  auto* facts = new QFormLayout;
  facts->setVerticalSpacing(kCardSpacing / 2);
  facts->addRow(name);
  facts->addRow("Тип устройства:", ReadOnlyBox("kind", KindText(node)));
  if (const QString serial = SerialText(node); !serial.isEmpty()) {
    facts->addRow("Серийный номер:", ReadOnlyBox("serial", serial));
  }
  auto* card = new QHBoxLayout;
  card->setSpacing(kCardSpacing);
  card->addWidget(portrait, 0, Qt::AlignTop);
  card->addLayout(facts);
  return card;
}

}  // namespace qelora::devhub
