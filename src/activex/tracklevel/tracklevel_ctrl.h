#pragma once

#include <QWidget>

#include "activex/common/repaint.h"
#include "activex/common/wheel.h"

namespace qelora::activex {

/// A horizontal slider over real numbers. A positive range of three decades or more, such as that of a filter's
/// cut-off, is laid out logarithmically so that its low end can be reached as well as its high end.
class CTracklevelCtrl : public QWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{4106A107-CBAA-42E6-9AD7-FAC7582D94D5}")
  Q_PROPERTY(double Minimum READ Minimum WRITE SetMinimum)
  Q_PROPERTY(double Maximum READ Maximum WRITE SetMaximum)
  Q_PROPERTY(double Value READ Value WRITE SetValue)
  Q_PROPERTY(double Step READ Step WRITE SetStep)
  Q_PROPERTY(int TickCount READ TickCount WRITE SetTickCount)

 public:
  explicit CTracklevelCtrl(QWidget* parent = nullptr);

  /// Limits and value may be set in any order; none of the setters fires `ValueChanged`.
  double Minimum() const { return minimum_; }
  void SetMinimum(double minimum) { SetAndRepaint(*this, minimum_, minimum); }

  double Maximum() const { return maximum_; }
  void SetMaximum(double maximum) { SetAndRepaint(*this, maximum_, maximum); }

  /// Reads as lying within the limits.
  double Value() const;
  void SetValue(double value) { SetAndRepaint(*this, value_, value); }

  /// What the user chooses is a multiple of this, or a limit. 0 allows any value.
  double Step() const { return step_; }
  void SetStep(double step) { step_ = step; }

  /// Marks under the track, both ends included; 0 for none.
  int TickCount() const { return tick_count_; }
  void SetTickCount(int count) { SetAndRepaint(*this, tick_count_, count); }

  QSize sizeHint() const override { return {160, 24}; }
  QSize minimumSizeHint() const override { return {48, 20}; }

 signals:
  /// The user moved the slider.
  void ValueChanged(double value);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  bool IsLogarithmic() const;
  /// Where the thumb stands, 0 to 1 along its travel, and the reverse.
  double Position() const;
  double ValueAt(double position) const;
  double XOf(double position) const;
  void Nudge(int hundredths);
  void TakeUserValue(double value);

  double minimum_ = 0;
  double maximum_ = 100;
  double value_ = 0;
  double step_ = 0;
  int tick_count_ = 11;
  double grip_offset_ = 0;
  WheelNotches wheel_;
};

}  // namespace qelora::activex
