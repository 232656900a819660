#include "server/qxhost/bus_follower.h"

#include <QStringList>

#include "qxadc/usb_ids.h"
#include "server/qxhost/reports.h"

namespace qelora::qxhost {
namespace {

namespace usb = drivers::usb;

QString AdviceOnProduct(std::uint16_t product_id) {
  QStringList names;
  for (const usb::Family& family : usb::Families()) names << family.name;
  return QString("Укажите его семейство (%1) в значении \"%2\" раздела реестра %3")
      .arg(names.join(", "), usb::ProductIdText(product_id), usb::kProductsKey);
}

QString AdviceOn(usb::Port::Refusal refusal, std::uint16_t product_id) {
  switch (refusal) {
    case usb::Port::Refusal::kNoAccess:
      return "нет прав доступа. Скопируйте 70-qelora.rules в /etc/udev/rules.d и подключите модуль заново";
    case usb::Port::Refusal::kBusy:
      return "он занят другой программой. Закройте её и подключите модуль заново";
    case usb::Port::Refusal::kWrongPipes:
      return "его каналы USB не те, что у этого семейства. " + AdviceOnProduct(product_id);
    case usb::Port::Refusal::kOther:
      break;
  }
  return "ошибка USB. Проверьте кабель и подключите модуль заново";
}

}  // namespace

BusFollower::BusFollower(UsbModules& modules, StopProcess& stop_process)
    : modules_(modules),
      stop_process_(stop_process),
      bus_([this](const usb::Port& port) { Attach(port); },
           [this](const usb::Port& port) { modules_.Detach(port.Identity()); }) {}

void BusFollower::Attach(const usb::Port& port) {
  const std::uint16_t product_id = port.ProductId();
  const QString place = "USB " + port.Place();
  const usb::Family* const family = usb::FamilyOfProduct(product_id);
  if (!family && product_id == qxadc::kBoardProduct) return;
  if (!family) {
    ReportError(QString("модуль с кодом продукта %1 (%2) неизвестен. %3")
                    .arg(usb::ProductIdText(product_id), place, AdviceOnProduct(product_id)));
    return;
  }
  auto opened = port.Open(family->endpoints);
  if (const auto* const refusal = std::get_if<usb::Port::Refusal>(&opened)) {
    ReportError(
        QString("не удаётся открыть модуль %1 (%2): %3").arg(family->name, place, AdviceOn(*refusal, product_id)));
    return;
  }
  stop_process_.KeepHost();
  modules_.Attach(port.Identity(), {*family, std::get<std::shared_ptr<usb::Device>>(std::move(opened)), place});
}

}  // namespace qelora::qxhost
