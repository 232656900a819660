#pragma once

#include "activex/gauge/gauge.h"

namespace qelora::activex {

/// A coloured bar with a triangular pointer.
class Slider : public InputGauge {
  Q_OBJECT
  Q_PROPERTY(int ForeColor READ ForeColor WRITE SetForeColor)
  Q_PROPERTY(quint32 ScaleColor READ ScaleColor WRITE SetScaleColor)
  Q_PROPERTY(quint32 NeedleColor READ NeedleColor WRITE SetNeedleColor)

 public:
  /// 0 paints bar and pointer in a rainbow, anything else in `ScaleColor` and `NeedleColor`.
  int ForeColor() const { return fore_color_; }
  void SetForeColor(int plain) { SetAndRepaint(*this, fore_color_, plain); }

  OleColor ScaleColor() const { return bar_color_; }
  void SetScaleColor(OleColor color) { SetAndRepaint(*this, bar_color_, color); }

  OleColor NeedleColor() const { return pointer_color_; }
  void SetNeedleColor(OleColor color) { SetAndRepaint(*this, pointer_color_, color); }

 protected:
  /// A pointer this close to an end, as a share of the range, is at it.
  static constexpr double kAtEnd = 1e-9;

  using InputGauge::InputGauge;

  /// Its scale runs upwards or to the right.
  void DrawBar(QPainter& painter, const QRectF& bar, Qt::Orientation orientation) const;
  void DrawPointer(QPainter& painter, const QPolygonF& triangle) const;

  /// Moves the pointer to `fraction`; beyond one end, to the other end.
  void MoveWrapping(double fraction, int direction);

 private:
  int fore_color_ = 0;
  OleColor bar_color_ = 0xE1FFFF;
  OleColor pointer_color_ = 0xFF0000;
};

}  // namespace qelora::activex
