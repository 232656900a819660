#pragma once

#include <QPixmap>
#include <QTimer>
#include <QWidget>

#include "activex/common/about_box.h"

namespace qelora::activex {

/// A tachometer dial numbered 0 to 10. Its needle glides to the value divided by the multiplier. It takes no input.
class CTachoctlCtrl : public QWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{02C4B65B-EFCC-42E9-9A7A-3F15498D1A98}")
  Q_CLASSINFO("ProgID", "TACHOCTL.TachoctlCtrl.1")
  Q_PROPERTY(float CurrValue READ CurrValue WRITE SetCurrValue)
  Q_PROPERTY(int multiplier READ multiplier WRITE SetMultiplier)

 public:
  explicit CTachoctlCtrl(QWidget* parent = nullptr);

  float CurrValue() const { return value_; }
  void SetCurrValue(float value);

  /// 1 to 100000.
  int multiplier() const { return multiplier_; }
  void SetMultiplier(int multiplier);

  /// The least width and the decimals of the value's text, from the next repaint on.
  void Format(int real, int fractional);

  QString ValueText() const;

  /// Where the needle is now, clockwise from the mark 0. It stops at the mark 10, but not at 0.
  double NeedleDegrees() const { return needle_degrees_; }

  void AboutBox() { ShowAboutBox(*this, "tachoctl"); }

  QSize sizeHint() const override;

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  void Aim();
  void MoveNeedle();

  float value_ = 0;
  int multiplier_ = 1;
  int text_width_ = 0;
  int text_decimals_ = 0;
  double needle_degrees_ = 0;
  double target_degrees_ = 0;
  QTimer motion_;
  /// Drawn once for each size: the needle moves over it fifty times a second.
  QPixmap face_;
};

}  // namespace qelora::activex
