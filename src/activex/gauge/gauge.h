#pragma once

#include <QWidget>
#include <algorithm>

#include "activex/common/look.h"
#include "activex/common/repaint.h"
#include "activex/common/wheel.h"
#include "activex/gauge/scale.h"

namespace qelora::activex {

/// A value shown against a numbered scale.
class Gauge : public QWidget {
  Q_OBJECT
  Q_PROPERTY(double Value READ Value WRITE SetValue)
  Q_PROPERTY(double MinValue READ MinValue WRITE SetMinValue)
  Q_PROPERTY(double MaxValue READ MaxValue WRITE SetMaxValue)
  Q_PROPERTY(quint32 FonColor READ FonColor WRITE SetFonColor)
  Q_PROPERTY(QString FontName READ FontName WRITE SetFontName)
  Q_PROPERTY(int FontSize READ FontSize WRITE SetFontSize)
  Q_PROPERTY(QString Unit READ Unit WRITE SetUnit)
  Q_PROPERTY(int Point READ Point WRITE SetPoint)

 public:
  double Value() const { return value_; }
  virtual void SetValue(double value) { SetAndRepaint(*this, value_, value); }

  double MinValue() const { return min_; }
  virtual void SetMinValue(double min) { SetAndRepaint(*this, min_, min); }

  double MaxValue() const { return max_; }
  virtual void SetMaxValue(double max) { SetAndRepaint(*this, max_, max); }

  /// The background.
  OleColor FonColor() const { return back_color_; }
  void SetFonColor(OleColor color) { SetAndRepaint(*this, back_color_, color); }

  QString FontName() const { return font_name_; }
  void SetFontName(const QString& name) { SetAndRepaint(*this, font_name_, name); }

  /// In pixels.
  int FontSize() const { return font_size_; }
  virtual void SetFontSize(int size) { SetAndRepaint(*this, font_size_, std::max(size, 1)); }

  QString Unit() const { return unit_; }
  void SetUnit(const QString& unit) { SetAndRepaint(*this, unit_, unit); }

  /// Anything but 0 shows the tenths of each step.
  int Point() const { return point_; }
  virtual void SetPoint(int point) { SetAndRepaint(*this, point_, point); }

 protected:
  struct Defaults {
    double value;
    double min;
    double max;
    QString unit;
    int point = 1;
  };

  Gauge(const Defaults& defaults, QWidget* parent);

  QFont LabelFont() const;

  /// Where a value is drawn: 0 at `MinValue`, 1 at `MaxValue`, and beyond them for a value beyond them.
  double FractionOf(double value) const;

  /// Draws over the background, with antialiasing on.
  virtual void Draw(QPainter& painter) = 0;

  void paintEvent(QPaintEvent* event) override;

 private:
  double value_;
  double min_;
  double max_;
  OleColor back_color_ = kButtonFace;
  QString font_name_ = "Times New Roman";
  int font_size_ = 12;
  QString unit_;
  int point_;
};

/// A gauge whose value the user drags, or steps with the wheel. A limit that passes the value pushes it along.
class InputGauge : public Gauge {
  Q_OBJECT

 public:
  void SetValue(double value) override;
  void SetMinValue(double min) override;
  void SetMaxValue(double max) override;

 signals:
  /// The user or the host set the value, or a limit pushed it.
  void ModifyValue(double value);

 protected:
  using Gauge::Gauge;

  bool IsDragging() const { return dragging_; }
  double WithinLimits(double value) const { return value > MaxValue() ? MaxValue() : std::max(value, MinValue()); }
  /// The user moved the pointer to this share of the range.
  void MoveTo(double fraction);

  virtual bool TakesInput() const { return true; }
  virtual void DragTo(const QPointF& point) = 0;
  /// One notch of the wheel: 1 away from the user, -1 towards.
  virtual void Turn(int direction) = 0;

  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;

 private:
  bool dragging_ = false;
  WheelNotches wheel_;
};

}  // namespace qelora::activex
