#include "devices/devhub/pages/tab.h"

#include <QLineEdit>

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
  bool is_number = false;
  const int number = box->text().toInt(&is_number);
  if (is_number && number >= 0 && number <= most) return std::nullopt;
  return Objection{box, QString("Введите целое число от 0 до %1.").arg(most)};
}

}  // namespace qelora::devhub
