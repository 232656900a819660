#include "devices/devhub/wizard.h"

#include <QBoxLayout>
#include <QCommandLinkButton>

#include "devices/devhub/converter/device.h"
#include "devices/devhub/pages/common_tab.h"
#include "devices/devhub/views/pictures.h"
#include "frame/controls.h"

namespace qelora::devhub {

CStartPage::CStartPage(const object& node) {
  setTitle(QString("Как использовать %1?").arg(node.name));
  auto* configure = new QCommandLinkButton("Настроить устройство",
                                           "Задать частоту дискретизации АЦП и ЦАП, настроить цифровой порт, "
                                           "установить IP-адрес и параметры синхронизации.");
  auto* reuse =
      new QCommandLinkButton("Использовать устройство взамен старого", "Применить настройки другого устройства.");
  configure->setDefault(true);
  auto* layout = new QVBoxLayout(this);
  layout->addLayout(DeviceCard(node));
  layout->addWidget(frame::Named(configure, "configure"));
  layout->addWidget(frame::Named(reuse, "reuse"));
}

CWizardSheet::CWizardSheet(const object& node, QWidget* parent) : QWizard(parent) {
  constexpr QSize kFirstSize(560, 380);
  setWindowTitle("Мастер настройки оборудования");
  setWindowIcon(Picture("wizard"));
  setWizardStyle(ModernStyle);
  resize(kFirstSize);
  if (!node.module || node.module->connection_kind() == converter::kNoSerialConnection) return;
  addPage(new CStartPage(node));
  addPage(new CReusePage);
  setButtonText(CancelButton, "Отмена");
  connect(this, &QWizard::currentIdChanged, this, [this](int id) {
    setButtonLayout(id == startId() ? QList{Stretch, CancelButton} : QList{Stretch, BackButton, CancelButton});
  });
}

}  // namespace qelora::devhub
