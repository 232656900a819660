#include "journal/faultbook/controls.h"

#include "frame/controls.h"
#include "journal/faultbook/icons.h"

namespace qelora::faultbook {

QPushButton* NewButton(const char* name, const QString& text, const QIcon& icon) {
  auto* button = frame::Named(new QPushButton(icon, text), name);
  button->setAutoDefault(false);
  button->setIconSize({32, 32});
  return button;
}

QPushButton* NewSendButton() {
  return NewButton("send", "Отправить сообщение в QELORA", MailIcon());
}

QMessageBox* OpenMessageBox(QWidget* parent, QMessageBox::Icon icon, const QString& text,
                            QMessageBox::StandardButtons buttons) {
  auto* box = new QMessageBox(icon, "Внимание!", text, buttons, parent);
  box->setAttribute(Qt::WA_DeleteOnClose);
  box->open();
  return box;
}

}  // namespace qelora::faultbook
