#pragma once

#include <QPushButton>
#include <functional>

#include "activex/common/ole_color.h"

class QColorDialog;

namespace qelora::activex {

/// Opens the colour dialog on `color` and returns at once. `chosen` is called only when the user confirms.
QColorDialog* OpenColorDialog(QWidget& owner, OleColor color, std::function<void(OleColor)> chosen);

/// A button that shows a colour and lets the user choose another in the colour dialog.
class ColorButton : public QPushButton {
  Q_OBJECT

 public:
  explicit ColorButton(QWidget* parent = nullptr);

  OleColor Color() const { return color_; }
  void SetColor(OleColor color);

 signals:
  /// The user has chosen `color`; `SetColor` does not emit it.
  void ColorChosen(qelora::activex::OleColor color);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  void OpenDialog();

  OleColor color_ = 0;
};

}  // namespace qelora::activex
