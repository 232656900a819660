#include "devices/common/status_cell.h"

#include <QBoxLayout>
#include <QLineEdit>
#include <QPainter>

#include "frame/controls.h"

namespace qelora::devices {
namespace {

constexpr int kLampColumn = 24;
constexpr double kLampRadius = 7;
constexpr int kTextCharacters = 40;
/// In the order of `Lamp`.
constexpr QColor kLampColors[] = {{0xB4, 0xB8, 0xBE}, {0xFF, 0xC8, 0x2E}, {0x2E, 0xB8, 0x4B}};

}  // namespace

StatusCell::StatusCell(int row) : text_(frame::Named(new QLineEdit, QString("status%1").arg(row))) {
  text_->setReadOnly(true);
  text_->setFocusPolicy(Qt::ClickFocus);
  text_->setMinimumWidth(kTextCharacters * fontMetrics().horizontalAdvance('0'));
  auto* layout = new QHBoxLayout(this);
  layout->setContentsMargins(kLampColumn, 0, 0, 0);
  layout->addWidget(text_);
}

void StatusCell::Show(const RowStatus& status) {
  if (text_->text() != status.text) text_->setText(status.text);
  if (std::exchange(lamp_, status.lamp) != status.lamp) update();
}

void StatusCell::paintEvent(QPaintEvent*) {
  if (!isEnabled()) return;
  const QColor color = kLampColors[static_cast<int>(lamp_)];
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(color.darker());
  painter.setBrush(color);
  painter.drawEllipse(QPointF(kLampRadius + 3, height() / 2.0), kLampRadius, kLampRadius);
}

}  // namespace qelora::devices
