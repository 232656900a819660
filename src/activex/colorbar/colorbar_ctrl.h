#pragma once

#include <QVariantMap>

#include "activex/chart/chart_widget.h"
#include "activex/colorbar/scale.h"
#include "activex/common/repaint.h"
#include "activex/common/wheel.h"

namespace qelora::colorbar {

/// The legend of a colour map: a vertical scale in the colours of `chart::RampColor`, whose range the user shifts and
/// zooms by clicks and the wheel.
///
/// The host follows `MouseUp` and `MouseWheel`: it reads the range back, or fits it to its data when `AutoColor` is 1.
class CColorbarCtrl : public chart::ChartWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{EA643268-8282-422A-B35D-9BA30547E983}")
  Q_CLASSINFO("ProgID", "COLORBAR.ColorbarCtrl.1")
  Q_PROPERTY(double Mathly READ Mathly WRITE SetMathly)
  Q_PROPERTY(double Mathdy READ Mathdy WRITE SetMathdy)
  Q_PROPERTY(int Black READ Black WRITE SetBlack)
  Q_PROPERTY(uint ClrGrd READ ClrGrd WRITE SetClrGrd)
  Q_PROPERTY(uint ClrDig READ ClrDig WRITE SetClrDig)
  Q_PROPERTY(uint ClrFon READ ClrFon WRITE SetClrFon)
  Q_PROPERTY(int AutoColor READ AutoColor WRITE SetAutoColor)

 public:
  using OleColor = activex::OleColor;

  explicit CColorbarCtrl(QWidget* parent = nullptr);

  /// The value at the bottom of the scale, and how much higher the one at its top is.
  double Mathly() const { return scale_.bottom; }
  void SetMathly(double value) { activex::SetAndRepaint(*this, scale_.bottom, value); }
  double Mathdy() const { return scale_.span; }
  void SetMathdy(double span) { activex::SetAndRepaint(*this, scale_.span, span); }

  /// 1 shows white to black in place of the colours.
  int Black() const { return scale_.grey; }
  void SetBlack(int grey) { activex::SetAndRepaint(*this, scale_.grey, grey); }

  /// The colours of the ticks, the labels and the background.
  OleColor ClrGrd() const { return scale_.ticks; }
  void SetClrGrd(OleColor color) { activex::SetAndRepaint(*this, scale_.ticks, color); }
  OleColor ClrDig() const { return scale_.digits; }
  void SetClrDig(OleColor color) { activex::SetAndRepaint(*this, scale_.digits, color); }
  OleColor ClrFon() const { return scale_.background; }
  void SetClrFon(OleColor color) { activex::SetAndRepaint(*this, scale_.background, color); }

  /// 1 after a click on the lowest fifth, which asks the host for an automatic range; 0 after any other click.
  int AutoColor() const { return auto_color_; }
  void SetAutoColor(int asked) { auto_color_ = asked; }

  /// Asks for a repaint. Returns 0.
  int Redraw();

  /// The persistent properties by their keys: all but `AutoColor`.
  QVariantMap SaveProperties() const;
  void LoadProperties(const QVariantMap& stored);

  QSize sizeHint() const override { return {80, 280}; }
  QSize minimumSizeHint() const override { return {56, 80}; }

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;

 private:
  chart::Zone TrackZone(const QSinglePointEvent& event);

  Scale scale_;
  int auto_color_ = 0;
  activex::WheelNotches wheel_;
};

}  // namespace qelora::colorbar
