#include "activex/common/color_button.h"

#include <QColorDialog>
#include <QPainter>

#include "activex/common/look.h"

namespace qelora::activex {

ColorButton::ColorButton(QWidget* parent) : QPushButton(parent) {
  setAutoDefault(false);
  setMinimumWidth(2 * sizeHint().height());
  connect(this, &QPushButton::clicked, this, &ColorButton::OpenDialog);
}

void ColorButton::SetColor(OleColor color) {
  color_ = color;
  update();
}

void ColorButton::paintEvent(QPaintEvent* event) {
  constexpr QMargins kRim(5, 5, 5, 5);
  QPushButton::paintEvent(event);
  QPainter painter(this);
  painter.fillRect(rect() - kRim, ColorFor(*this, FromOleColor(color_)));
  DrawBevel(painter, rect() - kRim, Relief::kSunken);
}

void ColorButton::OpenDialog() {
  auto* dialog = new QColorDialog(FromOleColor(color_), this);
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  connect(dialog, &QColorDialog::colorSelected, this, [this](const QColor& chosen) {
    SetColor(ToOleColor(chosen));
    emit ColorChosen(color_);
  });
  dialog->open();
}

}  // namespace qelora::activex
