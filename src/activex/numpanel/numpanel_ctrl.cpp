#include "activex/numpanel/numpanel_ctrl.h"

#include <QMouseEvent>

namespace qelora::activex {

void CNumpanelCtrl::mousePressEvent(QMouseEvent* event) {
  event->setAccepted(event->button() == Qt::LeftButton);
}

void CNumpanelCtrl::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton && rect().contains(event->position().toPoint())) emit Click();
}

}  // namespace qelora::activex
