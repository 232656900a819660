#include "activex/lampctl/lampctl_ctrl.h"

#include <QScreen>
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "activex/lampctl/digout.h"
#include "platform/numbers.h"

namespace qelora::activex {
namespace {

constexpr QColor kSwitchedOffText(0xB4, 0xB4, 0xB4);
constexpr QColor kSwitchedOffBack(0xDC, 0xDC, 0xDC);

/// Makes the digit under edit look like a lit drum.
void DrawHighlight(QPainter& painter, const QRectF& cell, const QColor& back, int height) {
  constexpr int kSteps[] = {0, 1, 2, 3, 3, 2, 1, 0};
  constexpr int kBands = std::size(kSteps);
  const int step = (255 - back.red()) / 5;
  for (int band = 0; band < kBands; ++band) {
    const auto lit = [&](int part) { return std::min(part + kSteps[band] * step, 255); };
    const int top = band * height / kBands;
    painter.fillRect(QRectF(cell.left(), top, cell.width(), (band + 1) * height / kBands - top),
                     QColor(lit(back.red()), lit(back.green()), lit(back.blue())));
  }
}

bool IsDigit(const QKeyEvent& event) {
  return event.key() >= Qt::Key_0 && event.key() <= Qt::Key_9;
}

}  // namespace

CLampctlCtrl::CLampctlCtrl(QWidget* parent) : LitDisplay(parent) {
  constexpr std::chrono::milliseconds kTypingRest{1500};
  setFocusPolicy(Qt::StrongFocus);
  setMouseTracking(true);
  typing_rest_.setSingleShot(true);
  typing_rest_.setInterval(kTypingRest);
  typing_rest_.callOnTimeout(this, &CLampctlCtrl::EndTyping);
}

void CLampctlCtrl::SetValue(float value) {
  const float before = Value();
  row_.SetValue(value);
  if (Value() != before) update();
}

void CLampctlCtrl::SetLimits(float min, float max) {
  row_.SetLimits(min, max);
  update();
}

void CLampctlCtrl::SetFormat(int positions, int decimals) {
  typing_.reset();
  row_.SetFormat(positions, decimals);
  if (selected_ >= NumCnt()) selected_.reset();
  update();
}

bool CLampctlCtrl::event(QEvent* event) {
  // Says, as an edit box does, that what is typed goes in here.
  if (event->type() == QEvent::ShortcutOverride && IsDigitSelected() && IsDigit(*static_cast<QKeyEvent*>(event))) {
    event->accept();
    return true;
  }
  return LitDisplay::event(event);
}

void CLampctlCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const DigitLayout layout = Layout();
  DrawGlass(painter, IsSwitchedOn() ? FromOleColor(ClrBgr()) : kSwitchedOffBack);
  if (IsSwitchedOn() && selected_) {
    constexpr int kBevelWidth = 2;
    painter.setClipRect(rect().adjusted(0, BevelUp() ? kBevelWidth : 0, 0, BevelDown() ? -kBevelWidth : 0));
    DrawHighlight(painter, layout.Cell(*selected_), FromOleColor(ClrBgr()), height());
    painter.setClipping(false);
  }
  painter.setPen(IsSwitchedOn() ? FromOleColor(ClrText()) : kSwitchedOffText);
  const DigitRow& shown = typing_ ? typing_->digits : row_;
  if (typing_ ? typing_->is_negative : row_.IsNegative()) DrawFittedText(painter, layout.Sign(), "-", layout.Font());
  if (NumDivCnt() > 0) DrawFittedText(painter, layout.Point(), ".", layout.Font());
  for (int position = 0; position < NumCnt(); ++position) {
    DrawFittedText(painter, layout.Cell(position), QString::number(shown.Digit(position)), layout.Font());
  }
}

void CLampctlCtrl::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) SelectAt(event->position());
}

void CLampctlCtrl::mouseMoveEvent(QMouseEvent* event) {
  if (hasFocus() && !typing_) SelectAt(event->position());
}

void CLampctlCtrl::mouseDoubleClickEvent(QMouseEvent* event) {
  if (!IsSwitchedOn() || event->button() != Qt::LeftButton) return;
  EndTyping();
  auto* box = new digout(QString("%1").arg(Value(), NumCnt(), 'f', NumDivCnt()), this);
  connect(box, &QDialog::accepted, this, [this, box] { TakeEntry(box->Text()); });
  box->show();  // Only then it has its size.
  const QRect room = screen()->availableGeometry();
  const QPoint last = room.bottomRight() - box->rect().bottomRight();
  const QPoint clicked = event->globalPosition().toPoint();
  box->move(std::min(clicked.x(), last.x()), std::min(clicked.y(), last.y()));
}

void CLampctlCtrl::wheelEvent(QWheelEvent* event) {
  EndTyping();
  SelectAt(event->position());
  if (!selected_) return event->ignore();
  const int notches = wheel_.Take(*event);
  if (notches == 0) return;
  for (int notch = 0; notch < std::abs(notches); ++notch) row_.Step(*selected_, notches > 0 ? 1 : -1, step_);
  update();
  emit Modify(Value());
}

void CLampctlCtrl::keyPressEvent(QKeyEvent* event) {
  // Such an Enter must not press the window's default button too.
  const bool ends_typing = typing_ && (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter);
  ends_typing ? EndTyping() : LitDisplay::keyPressEvent(event);
}

void CLampctlCtrl::keyReleaseEvent(QKeyEvent* event) {
  if (!IsDigitSelected() || event->isAutoRepeat()) return event->ignore();
  if (IsDigit(*event)) {
    TypeDigit(event->key() - Qt::Key_0, 1);
  } else if (event->key() == Qt::Key_Backspace) {
    TypeDigit(0, -1);
  } else if (!typing_) {
    emit Modify(Value());
  }
}

void CLampctlCtrl::focusOutEvent(QFocusEvent*) {
  EndTyping();
  Select(std::nullopt);
}

void CLampctlCtrl::SelectAt(const QPointF& point) {
  Select(IsSwitchedOn() ? Layout().PositionAt(point) : std::nullopt);
}

void CLampctlCtrl::TypeDigit(int digit, int advance) {
  if (!typing_) {
    typing_ = {row_, row_.IsNegative() || Max() <= 0};
    typing_->digits.SetLimits(0, std::numeric_limits<float>::max());
    typing_->digits.SetValue(std::abs(Value()));
  }
  typing_->digits.SetDigit(*selected_, digit);
  selected_ = std::clamp(*selected_ + advance, 0, NumCnt() - 1);
  typing_rest_.start();
  update();
}

void CLampctlCtrl::EndTyping() {
  typing_rest_.stop();
  const std::optional<Typing> typed = std::exchange(typing_, std::nullopt);
  if (!typed) return;
  update();
  if (!IsSwitchedOn() || !isEnabled()) return;  // The host locked the field meanwhile.
  SetValue(typed->is_negative ? -typed->digits.Value() : typed->digits.Value());
  emit Modify(Value());
}

void CLampctlCtrl::TakeEntry(const QString& text) {
  if (!IsSwitchedOn() || !isEnabled()) return;  // The host locked the field while the box was open.
  if (const auto number = platform::ParseNumber(text)) {
    // As with single digits: of a field that holds no positive number, only the magnitude is typed.
    SetValue(static_cast<float>(Max() <= 0 ? -std::abs(*number) : *number));
  }
  emit Modify(Value());
}

}  // namespace qelora::activex
