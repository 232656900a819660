#include "devices/devhub/pages/ip_address_tab.h"

#include <QBoxLayout>
#include <QFormLayout>
#include <QGroupBox>
#include <QRadioButton>

#include "activex/common/address_box.h"
#include "devices/devhub/dialog_parts.h"
#include "devices/devhub/model/names.h"
#include "frame/controls.h"
#include "platform/bytes.h"

namespace qelora::devhub {
namespace {

using qxadc::EthernetSettings;

constexpr int kSecondsInMinute = 60;
constexpr int kLongestTimeoutMinutes = UINT16_MAX / kSecondsInMinute;

constexpr struct {
  const char* name;
  const char* caption;
  std::uint32_t EthernetSettings::*member;
} kAddressFields[] = {{"address", "IP-адрес:", &EthernetSettings::address},
                      {"mask", "Маска подсети:", &EthernetSettings::mask},
                      {"gateway", "Основной шлюз:", &EthernetSettings::gateway}};

QGroupBox* EitherGroup(const QString& title, QRadioButton* first, QRadioButton* second, bool is_first) {
  auto* group = new QGroupBox(title);
  auto* layout = new QVBoxLayout(group);
  layout->addWidget(first);
  layout->addWidget(second);
  (is_first ? first : second)->setChecked(true);
  return group;
}

}  // namespace

CIpAddressTab::CIpAddressTab(converter::device& module, const EthernetSettings& settings)
    : CTab("Ethernet"),
      module_(module),
      read_(settings),
      timeout_(CountBox("timeout", settings.timeout_s / kSecondsInMinute)),
      full_duplex_(new QRadioButton("Дуплекс")),
      fast_(new QRadioButton("100 Мбит/с")) {
  auto* form = new QFormLayout;
  for (auto box = addresses_.begin(); const auto& field : kAddressFields) {
    *box = frame::Named(new activex::AddressBox, field.name);
    (*box)->SetAddress(settings.*field.member);
    form->addRow(field.caption, *box++);
  }
  form->addRow("Порт:", ReadOnlyBox("port", QString::number(settings.port)));
  form->addRow("MAC-адрес:", ReadOnlyBox("mac", MacText(platform::BytesOf(settings.mac))));
  form->addRow("Таймаут, мин:", timeout_);

  auto* grid = new QGridLayout(this);
  grid->addLayout(form, 0, 0, 1, 2);
  grid->addWidget(EitherGroup("Режим передачи", full_duplex_,
                              frame::Named(new QRadioButton("Полудуплекс"), "half duplex"), settings.full_duplex),
                  1, 0);
  grid->addWidget(
      EitherGroup("Скорость передачи", fast_, frame::Named(new QRadioButton("10 Мбит/с"), "slow"), settings.fast), 1,
      1);
  grid->setRowStretch(2, 1);
}

std::optional<CTab::Objection> CIpAddressTab::Check() const {
  for (activex::AddressBox* box : addresses_) {
    if (!box->Address()) return Objection{box, "Введите все четыре числа адреса."};
  }
  return CheckNumber(timeout_, kLongestTimeoutMinutes);
}

QString CIpAddressTab::Apply() {
  EthernetSettings settings = read_;
  for (auto box = addresses_.begin(); const auto& field : kAddressFields)
    settings.*field.member = (*box++)->AddressOrZeros();
  // The module counts seconds, which the box does not show.
  if (const int minutes = static_cast<int>(*frame::TypedNumber(*timeout_));
      minutes != read_.timeout_s / kSecondsInMinute) {
    settings.timeout_s = static_cast<std::uint16_t>(minutes * kSecondsInMinute);
  }
  settings.full_duplex = full_duplex_->isChecked();
  settings.fast = fast_->isChecked();
  return module_.save_network(settings) ? "" : "Не удалось записать в устройство параметры Ethernet.";
}

}  // namespace qelora::devhub
