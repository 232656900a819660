#pragma once

#include <QTimer>
#include <QWidget>

#include "activex/common/ole_color.h"
#include "activex/common/repaint.h"

namespace qelora::activex {

/// Says that work of unknown length is going on: a block runs along a bar across the middle of the widget. It costs
/// nothing while it is hidden.
class CDQxProgress : public QWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{744115BC-EE05-4751-8188-A987E94DDC35}")
  Q_PROPERTY(quint32 BarColor READ BarColor WRITE SetBarColor)
  Q_PROPERTY(int StepMs READ StepMs WRITE SetStepMs)

 public:
  explicit CDQxProgress(QWidget* parent = nullptr);

  /// The colour of the block.
  OleColor BarColor() const { return bar_color_; }
  void SetBarColor(OleColor color) { SetAndRepaint(*this, bar_color_, color); }

  /// The time from one position of the block to the next; at least 1.
  int StepMs() const { return timer_.interval(); }
  void SetStepMs(int milliseconds);

  bool IsMoving() const { return timer_.isActive(); }

  QSize sizeHint() const override { return {240, 24}; }

 protected:
  void paintEvent(QPaintEvent* event) override;
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  QRect Track() const;

  OleColor bar_color_ = 0xD2D2D2;
  QTimer timer_;
  int step_ = 0;
};

}  // namespace qelora::activex
