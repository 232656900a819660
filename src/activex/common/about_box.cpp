#include "activex/common/about_box.h"

#include <QMessageBox>

namespace qelora::activex {

void ShowAboutBox(QWidget& control, const QString& name) {
  QMessageBox::information(control.window(), "О программе", QString("Элемент управления %1, версия 1.0").arg(name));
}

}  // namespace qelora::activex
