#pragma once

#include "activex/common/about_box.h"
#include "activex/gauge/scale_painting.h"
#include "activex/gauge/slider.h"

namespace qelora::activex {

/// A vertical slider. Its value stays within the limits, and the limits stay apart and in order.
class CvsliderCtrl : public Slider {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{395FB1C7-05ED-4AF8-A2FD-44524E3288BB}")
  Q_CLASSINFO("ProgID", "VSLIDER.vsliderCtrl.1")
  Q_PROPERTY(bool LeftRight READ LeftRight WRITE SetLeftRight)

 public:
  explicit CvsliderCtrl(QWidget* parent = nullptr);

  void SetValue(double value) override { Slider::SetValue(WithinLimits(value)); }
  /// A limit beyond the other changes places with it; one equal to it keeps a distance of 1.
  void SetMinValue(double min) override { SetLimits(min == MaxValue() ? min - 1 : min, MaxValue()); }
  void SetMaxValue(double max) override { SetLimits(MinValue(), max == MinValue() ? max + 1 : max); }

  /// True puts the scale on the right.
  bool LeftRight() const { return mirrored_; }
  void SetLeftRight(bool mirrored) { SetAndRepaint(*this, mirrored_, mirrored); }

  VerticalScale Layout() const { return {MinValue(), MaxValue(), Unit(), LabelFont(), size()}; }

  void AboutBox() { ShowAboutBox(*this, "vslider"); }

  QSize sizeHint() const override { return {68, 300}; }

 protected:
  void Draw(QPainter& painter) override;
  void DragTo(const QPointF& point) override;
  void Turn(int direction) override;

 private:
  void SetLimits(double one, double other);

  bool mirrored_ = false;
};

}  // namespace qelora::activex
