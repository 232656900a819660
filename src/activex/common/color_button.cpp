#include "activex/common/color_button.h"

#include <QColorDialog>
#include <QPainter>

#include "activex/common/look.h"

namespace qelora::activex {

QColorDialog* OpenColorDialog(QWidget& owner, OleColor color, std::function<void(OleColor)> chosen) {
  auto* dialog = new QColorDialog(FromOleColor(color), &owner);
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  QObject::connect(dialog, &QColorDialog::colorSelected, &owner,
                   [chosen = std::move(chosen)](const QColor& selected) { chosen(ToOleColor(selected)); });
  dialog->open();
  return dialog;
}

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
  OpenColorDialog(*this, color_, [this](OleColor chosen) {
    SetColor(chosen);
    emit ColorChosen(chosen);
  });
}

}  // namespace qelora::activex
