#include <QApplication>
#include <QClipboard>
#include <QMouseEvent>

#include "activex/chart/keys.h"
#include "activex/glchart/glchart_ctrl.h"
#include "activex/glchart/interaction.h"
#include "activex/glchart/model/data_export.h"
#include "activex/glchart/model/tool_tips.h"

namespace qelora::glchart {
namespace {

/// Whether the focus is where a typed digit would go into an entry: such a place claims its keys from shortcuts.
bool IsEntryInFocus() {
  QWidget* owner = QApplication::focusWidget();
  if (!owner) return false;
  QKeyEvent digit(QEvent::ShortcutOverride, Qt::Key_0, Qt::NoModifier, "0");
  digit.ignore();
  QApplication::sendEvent(owner, &digit);
  return digit.isAccepted();
}

}  // namespace

bool CGlchartCtrl::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::FocusIn || event->type() == QEvent::MouseButtonPress) {
    entry_has_ended_ = false;
  } else if (event->type() == QEvent::KeyPress && watched == QApplication::focusWidget()) {
    const int key = static_cast<QKeyEvent*>(event)->key();
    const bool is_long_text = watched->inherits("QPlainTextEdit");
    entry_has_ended_ = (key == Qt::Key_Return || key == Qt::Key_Enter) && !is_long_text;
  }
  return ChartWidget::eventFilter(watched, event);
}

void CGlchartCtrl::mousePressEvent(QMouseEvent* event) {
  Settled();
  if (event->button() == Qt::LeftButton) interaction_->Press(event->pos());
  if (event->button() == Qt::RightButton) ShowPropSheet();
  ChartWidget::mousePressEvent(event);
}

void CGlchartCtrl::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) interaction_->Release(event->pos());
  ChartWidget::mouseReleaseEvent(event);
}

void CGlchartCtrl::mouseDoubleClickEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) interaction_->ToggleToolTip(event->pos());
  ChartWidget::mouseDoubleClickEvent(event);
}

void CGlchartCtrl::mouseMoveEvent(QMouseEvent* event) {
  // The keys work on the chart under the pointer. An entry ends only when the user means to end it.
  const bool is_typing = !entry_has_ended_ && IsEntryInFocus();
  if (isActiveWindow() && !hasFocus() && !is_typing) setFocus(Qt::MouseFocusReason);
  if (ToolTipAt(*model_, event->pos())) {
    ShowPointer(Qt::PointingHandCursor);
  } else {
    ShowZone(interaction_->ZoneAt(event->pos()));
  }
  if (event->buttons() & Qt::LeftButton) interaction_->Drag(event->pos());
}

void CGlchartCtrl::wheelEvent(QWheelEvent* event) {
  const int notches = wheel_.Take(*event);
  const bool animated = event->modifiers() == Qt::ControlModifier;
  Settled();
  for (int i = 0; i < std::abs(notches); ++i) {
    if (animated) {
      interaction_->StartZoomAnimation(notches > 0);
    } else {
      interaction_->TurnWheel(event->position().toPoint(), notches > 0);
    }
  }
  if (notches == 0 || animated) return;
  Settled();
  emit MouseWheel();
}

void CGlchartCtrl::keyPressEvent(QKeyEvent* event) {
  const ChartModel& model = Settled();
  switch (const Qt::Key key = chart::LayoutIndependentKey(*event)) {
    case Qt::Key_A:
    case Qt::Key_D:
      interaction_->MoveCursor(key == Qt::Key_D ? 1 : -1);
      emit MouseWheel();
      break;
    case Qt::Key_C:
      PushToClipBoard();
      break;
    case Qt::Key_N:
      QApplication::clipboard()->setText(CursorHeader(model) + BuildDataTable(model));
      break;
    case Qt::Key_T:
      QApplication::clipboard()->setText(CursorHeader(model));
      break;
    default:
      break;
  }
  ChartWidget::keyPressEvent(event);
}

}  // namespace qelora::glchart
