#include "devices/common/wizard_dialog.h"

#include <QCloseEvent>
#include <QPushButton>

#include "frame/controls.h"
#include "server/logviewctl/logviewctl.h"
#include "server/pathctl/suite_files.h"

namespace qelora::devices {

WizardDialog::WizardDialog(const QString& title) {
  setWindowTitle(title);
  setWindowFlags(Qt::Window | Qt::WindowMinimizeButtonHint | Qt::WindowCloseButtonHint);
  connect(&unit_, &unit::CDUnit::CommandWaiting, this, &WizardDialog::ServeHost);
  connect(&unit_, &unit::CDUnit::CloseRequested, this, &QDialog::accept);
  connect(&unit_, &unit::CDUnit::ShowRequested, this, [this](bool shown) {
    shown_by_host_ = shown;
    setVisible(shown);
  });
}

void WizardDialog::setVisible(bool visible) {
  QDialog::setVisible(visible && (!is_hosted_ || shown_by_host_));
}

void WizardDialog::closeEvent(QCloseEvent* event) {
  event->ignore();
  reject();
}

QPushButton* WizardDialog::NewButton(const QString& text, const QString& name, const std::function<void()>& action) {
  auto* button = frame::Named(new QPushButton(text), name);
  button->setAutoDefault(false);
  connect(button, &QPushButton::clicked, this, action);
  return button;
}

QString WizardDialog::FailedSave(const QString& file_name) const {
  const QString text = "Не удалось сохранить файл " + pathctl::ConfigPath(file_name);
  logviewctl::CLogviewctlCtrl::AddMessage(logviewctl::EventType::kError, logviewctl::kErrorEventId, text);
  return is_hosted_ ? QString() : text;
}

}  // namespace qelora::devices
