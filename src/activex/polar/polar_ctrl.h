#pragma once

#include <QImage>
#include <span>

#include "activex/chart/chart_widget.h"
#include "activex/polar/curve.h"
#include "activex/polar/disc.h"

namespace qelora::polar {

/// One closed curve in polar coordinates, with 0° at the right and angles running counter-clockwise. The scale
/// follows the values by itself. The left button and the arrow keys move a cursor.
///
///   plot->SetSize(period.size());
///   plot->SetAngleLast(360 - 360.0 / period.size());
///   plot->FormatAngle("Фаза = %3.1f град");
///   plot->Paint(period);
class CPolarCtrl : public chart::ChartWidget {
  Q_OBJECT
  Q_PROPERTY(double AngleFirst READ AngleFirst WRITE SetAngleFirst)
  Q_PROPERTY(double AngleLast READ AngleLast WRITE SetAngleLast)
  Q_PROPERTY(int Size READ Size WRITE SetSize)

 public:
  static constexpr int kMostPoints = 500'000;

  explicit CPolarCtrl(QWidget* parent = nullptr);

  /// The angles of the first and of the last point in degrees, at first 0 and 360. What is not finite is ignored.
  double AngleFirst() const { return curve_.first_degrees; }
  void SetAngleFirst(double degrees);
  double AngleLast() const { return curve_.last_degrees; }
  void SetAngleLast(double degrees);

  /// Points of the curve, 0 to kMostPoints. Setting it clears the curve to zeros.
  int Size() const { return static_cast<int>(curve_.values.size()); }
  void SetSize(int points);

  /// Loads the curve. What is not finite leaves a gap, and the last of too few values fills the rest.
  void Paint(std::span<const float> values);

  /// The formats of the cursor's read-outs. Each holds one printf conversion of a number, and is safe with any text.
  void FormatValue(const QString& format);
  void FormatAngle(const QString& format);
  /// The curve's name, which stands under the plot.
  void Caption(const QString& text);

  /// Draws a wheel with so many teeth behind the curve; none for 0.
  void SetTeeth(int teeth, bool shown = true);

  /// The read-outs as they are shown. Both are empty without points, and the value also in a gap.
  QString AngleText() const;
  QString ValueText() const;
  /// Where the plot lies at the present size, and its scale.
  Disc CurrentDisc() const;

  QSize sizeHint() const override { return {420, 420}; }
  QSize minimumSizeHint() const override { return {180, 180}; }

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void MoveCursorTo(QPointF position);
  void DrawTexts(QPainter& painter) const;

  Curve curve_;
  chart::ValueRange range_;
  std::size_t cursor_ = 0;
  int teeth_ = 0;
  QString value_format_ = "%g";
  QString angle_format_ = "%g°";
  QString caption_;
  QImage picture_;
};

}  // namespace qelora::polar
