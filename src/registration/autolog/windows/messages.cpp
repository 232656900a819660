#include "registration/autolog/windows/messages.h"

#include <QAbstractButton>

namespace qelora::autolog {

void OpenOnce(QDialog& dialog) {
  QObject::connect(&dialog, &QDialog::finished, &dialog, &QObject::deleteLater);
  dialog.open();
}

QMessageBox* Tell(QWidget& parent, QMessageBox::Icon icon, const QString& text) {
  auto* box = new QMessageBox(icon, kProgramTitle, text, QMessageBox::Ok, &parent);
  box->setObjectName("message");
  OpenOnce(*box);
  return box;
}

QMessageBox* Confirm(QWidget& parent, const QString& question, QMessageBox::StandardButton consent,
                     std::function<void()> act, QMessageBox::Icon icon) {
  const auto refusal = consent == QMessageBox::Ok ? QMessageBox::Cancel : QMessageBox::No;
  auto* box = new QMessageBox(icon, "Внимание", question, consent | refusal, &parent);
  box->setObjectName("question");
  box->button(consent)->setObjectName("consent");
  box->button(refusal)->setObjectName("refusal");
  QObject::connect(box, &QDialog::finished, &parent, [box, consent, act = std::move(act)] {
    if (box->clickedButton() == box->button(consent)) act();
  });
  OpenOnce(*box);
  return box;
}

}  // namespace qelora::autolog
