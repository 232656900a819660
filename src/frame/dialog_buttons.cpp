#include "frame/dialog_buttons.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QPushButton>

namespace qelora::frame {

QWidget* NewDialogButtons(QDialog& dialog, const QString& apply, const QString& cancel) {
  auto* buttons = new QDialogButtonBox;
  buttons->addButton(apply, QDialogButtonBox::AcceptRole)->setObjectName("apply");
  buttons->addButton(cancel, QDialogButtonBox::RejectRole)->setObjectName("cancel");
  QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
  QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
  return buttons;
}

}  // namespace qelora::frame
