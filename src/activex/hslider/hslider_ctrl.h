#pragma once

#include "activex/common/about_box.h"
#include "activex/gauge/slider.h"

namespace qelora::activex {

/// A horizontal slider. The host may set a value beyond the limits; the pointer then leaves the scale.
class ChsliderCtrl : public Slider {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{B86B502C-DF7A-4A5D-88C7-A749B80E6C6B}")
  Q_CLASSINFO("ProgID", "HSLIDER.hsliderCtrl.1")
  Q_PROPERTY(bool Status READ Status WRITE SetStatus)

 public:
  explicit ChsliderCtrl(QWidget* parent = nullptr);

  /// False locks it against the user.
  bool Status() const { return active_; }
  void SetStatus(bool active) { active_ = active; }

  void SetFontSize(int size) override { Slider::SetFontSize(std::clamp(size, 8, 48)); }

  void AboutBox() { ShowAboutBox(*this, "hslider"); }

  QSize sizeHint() const override { return {300, 6 * FontSize()}; }

 protected:
  void Draw(QPainter& painter) override;
  bool TakesInput() const override { return active_; }
  void DragTo(const QPointF& point) override;
  void Turn(int direction) override;

 private:
  /// Its left and right edges are the ends of the scale.
  QRectF Bar() const;
  Scale CurrentScale() const;
  void DrawScale(QPainter& painter, const QLineF& axis) const;

  bool active_ = true;
};

}  // namespace qelora::activex
