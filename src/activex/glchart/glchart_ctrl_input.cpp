#include <QApplication>
#include <QClipboard>
#include <QLineEdit>
#include <QMouseEvent>
#include <algorithm>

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

/// Whether no letter belongs into the entry: only those for numbers check what is typed.
bool IsNumberEntry(const QWidget& entry) {
  const auto* line = qobject_cast<const QLineEdit*>(&entry);
  if (!line) line = entry.findChild<QLineEdit*>();
  return line && line->validator();
}

bool IsChartKey(const QKeyEvent& event) {
  constexpr Qt::Key kKeys[] = {Qt::Key_A, Qt::Key_C, Qt::Key_D, Qt::Key_N, Qt::Key_T};
  return event.modifiers() == Qt::NoModifier && std::ranges::count(kKeys, chart::LayoutIndependentKey(event));
}

}  // namespace

bool CGlchartCtrl::eventFilter(QObject* watched, QEvent* event) {
  auto* const widget = qobject_cast<QWidget*>(watched);
  if (!widget) return false;
  if (event->type() == QEvent::KeyPress) {
    return widget == QApplication::focusWidget() && TakeKeyFrom(*widget, *static_cast<QKeyEvent*>(event));
  }
  // A return from another window does not begin the entry anew.
  const bool is_entered =
      event->type() == QEvent::MouseButtonPress ||
      (event->type() == QEvent::FocusIn && static_cast<QFocusEvent*>(event)->reason() != Qt::ActiveWindowFocusReason);
  if (is_entered && ended_entry_ && (widget == ended_entry_ || ended_entry_->isAncestorOf(widget))) {
    ended_entry_ = nullptr;
  }
  return false;
}

bool CGlchartCtrl::TakeKeyFrom(QWidget& owner, QKeyEvent& event) {
  const int key = event.key();
  if (key == Qt::Key_Return || key == Qt::Key_Enter) {
    ended_entry_ = owner.inherits("QPlainTextEdit") ? nullptr : &owner;
  } else if (ended_entry_ == &owner && underMouse() && IsChartKey(event) && IsNumberEntry(owner)) {
    setFocus(Qt::MouseFocusReason);
    QApplication::sendEvent(this, &event);
    return true;
  } else if (key < Qt::Key_Shift) {  // Which no key follows that edits.
    ended_entry_ = nullptr;
  }
  return false;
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
  const bool is_typing = QApplication::focusWidget() != ended_entry_ && IsEntryInFocus();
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
