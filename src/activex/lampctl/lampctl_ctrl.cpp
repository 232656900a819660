#include "activex/lampctl/lampctl_ctrl.h"

#include <algorithm>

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

}  // namespace

CLampctlCtrl::CLampctlCtrl(QWidget* parent) : LitDisplay(parent) {
  setFocusPolicy(Qt::StrongFocus);
  setMouseTracking(true);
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
  row_.SetFormat(positions, decimals);
  if (selected_ >= NumCnt()) selected_.reset();
  update();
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
  if (row_.IsNegative()) DrawFittedText(painter, layout.Sign(), "-", layout.Font());
  if (NumDivCnt() > 0) DrawFittedText(painter, layout.Point(), ".", layout.Font());
  for (int position = 0; position < NumCnt(); ++position) {
    DrawFittedText(painter, layout.Cell(position), QString::number(row_.Digit(position)), layout.Font());
  }
}

void CLampctlCtrl::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) SelectAt(event->position());
}

void CLampctlCtrl::mouseMoveEvent(QMouseEvent* event) {
  if (hasFocus()) SelectAt(event->position());
}

void CLampctlCtrl::mouseDoubleClickEvent(QMouseEvent* event) {
  if (!IsSwitchedOn() || event->button() != Qt::LeftButton) return;
  auto* box = new digout(QString("%1").arg(Value(), NumCnt(), 'f', NumDivCnt()), this);
  connect(box, &QDialog::accepted, this, [this, box] { TakeEntry(box->Text()); });
  box->move(event->globalPosition().toPoint());
  box->show();
}

void CLampctlCtrl::wheelEvent(QWheelEvent* event) {
  SelectAt(event->position());
  if (!selected_) return event->ignore();
  const int notches = wheel_.Take(*event);
  if (notches == 0) return;
  for (int notch = 0; notch < std::abs(notches); ++notch) row_.Step(*selected_, notches > 0 ? 1 : -1, step_);
  update();
  emit Modify(Value());
}

void CLampctlCtrl::keyReleaseEvent(QKeyEvent* event) {
  if (!IsSwitchedOn() || !selected_ || event->isAutoRepeat()) return event->ignore();
  const int key = event->key();
  if (key >= Qt::Key_0 && key <= Qt::Key_9) TypeDigit(key - Qt::Key_0, 1);
  if (key == Qt::Key_Backspace) TypeDigit(0, -1);
  emit Modify(Value());
}

void CLampctlCtrl::focusOutEvent(QFocusEvent*) {
  Select(std::nullopt);
}

void CLampctlCtrl::SelectAt(const QPointF& point) {
  Select(IsSwitchedOn() ? Layout().PositionAt(point) : std::nullopt);
}

void CLampctlCtrl::TypeDigit(int digit, int advance) {
  row_.SetDigit(*selected_, digit);
  selected_ = std::clamp(*selected_ + advance, 0, NumCnt() - 1);
  update();
}

void CLampctlCtrl::TakeEntry(const QString& text) {
  if (!IsSwitchedOn() || !isEnabled()) return;  // The host locked the field while the box was open.
  if (const auto number = platform::ParseNumber(text)) SetValue(static_cast<float>(*number));
  emit Modify(Value());
}

}  // namespace qelora::activex
