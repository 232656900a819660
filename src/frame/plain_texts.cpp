#include "frame/plain_texts.h"

#include <QEvent>
#include <QLabel>

namespace qelora::frame {

bool PlainTexts::eventFilter(QObject* watched, QEvent* event) {
  // It comes before a label is measured for the first time. Tool tips and message boxes are labels, too.
  if (event->type() == QEvent::Polish) {
    if (auto* label = qobject_cast<QLabel*>(watched)) label->setTextFormat(Qt::PlainText);
  }
  return false;
}

}  // namespace qelora::frame
