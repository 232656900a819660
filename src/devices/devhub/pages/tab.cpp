#include "devices/devhub/pages/tab.h"

#include <QLineEdit>
#include <cmath>

#include "frame/controls.h"

namespace qelora::devhub {

std::optional<CTab::Objection> CTab::Check() const {
  for (QLineEdit* box : findChildren<QLineEdit*>()) {
    if (box->isModified() && !box->hasAcceptableInput()) {
      return Objection{box, box->text().isEmpty() ? "Введите значение." : "Недопустимое значение: " + box->text()};
    }
  }
  return std::nullopt;
}

std::optional<CTab::Objection> CTab::CheckNumber(QLineEdit* box, int most) {
  const double number = frame::TypedNumber(*box).value_or(-1);
  if (number >= 0 && number <= most && number == std::trunc(number)) return std::nullopt;
  return Objection{box, QString("Введите целое число от 0 до %1.").arg(most)};
}

}  // namespace qelora::devhub
