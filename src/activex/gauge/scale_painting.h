#pragma once

#include <QPainter>

#include "activex/gauge/scale.h"

/// How all gauges write and draw their scales.
namespace qelora::activex {

/// The length of a full tick; the bar begins where the ticks end.
inline constexpr double kTickLength = 8;

/// The width that layouts reckon for one character of a label.
int CharacterWidth(const QFont& font);

/// A label's text. A number that rounds to zero has no sign.
QString LabelText(double number, int decimals);

/// Draws `text` with the painter's font and pen, its digits centred on `centre`.
void DrawLabel(QPainter& painter, const QPointF& centre, const QString& text);

/// Draws the ticks of a scale that runs from `axis.p1()` to `axis.p2()`, each reaching from there along the unit vector
/// `outwards`.
void DrawTicks(QPainter& painter, const std::vector<ScaleTick>& ticks, const QLineF& axis, const QPointF& outwards);

/// What the labels are counted in: "x10" with a raised exponent where there is one, then the unit.
class UnitRow {
 public:
  UnitRow(int exponent, const QString& unit, const QFont& label_font);

  bool IsEmpty() const { return pieces_.empty(); }
  double Width() const;
  /// Draws it `squeeze` times as wide as it would be.
  void Draw(QPainter& painter, const QPointF& centre, double squeeze = 1) const;

 private:
  struct Piece {
    QString text;
    QFont font;
    double rise_px = 0;

    double Width() const { return QFontMetricsF(font).horizontalAdvance(text); }
  };

  std::vector<Piece> pieces_;
};

/// A scale down the side of a gauge: a column of labels, then the ticks. The rest of the width is left to a bar.
class VerticalScale {
 public:
  VerticalScale(double min, double max, const QString& unit, const QFont& font, const QSize& size);

  const Scale& GetScale() const { return scale_; }

  /// Where the bar stands when the labels are on the left. Its bottom and top are the ends of the scale.
  const QRectF& Bar() const { return bar_; }
  double YOf(double fraction) const { return bar_.bottom() - fraction * bar_.height(); }

  void Draw(QPainter& painter, bool with_tenths, bool on_the_right = false) const;

 private:
  Scale scale_;
  UnitRow unit_row_;
  double unit_width_;  ///< As drawn: a long unit is narrowed, so that a bar remains.
  QFont font_;
  int width_;
  QRectF bar_;
};

}  // namespace qelora::activex
