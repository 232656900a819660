#pragma once

#include <QWidget>

#include "activex/common/ole_color.h"
#include "activex/common/repaint.h"

namespace qelora::activex {

/// A column that shows one level on the scale of the chart beside it. The scale is labelled when there is room.
class CLn : public QWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{2BA18B6B-1948-4A3D-8BA1-E9268EF96273}")
  Q_PROPERTY(double Value READ Value WRITE SetValue)
  Q_PROPERTY(double ScaleLow READ ScaleLow WRITE SetScaleLow)
  Q_PROPERTY(double ScaleSpan READ ScaleSpan WRITE SetScaleSpan)
  Q_PROPERTY(quint32 BackColor READ BackColor WRITE SetBackColor)

 public:
  explicit CLn(QWidget* parent = nullptr);

  /// A value above the scale fills the column and turns it red.
  double Value() const { return value_; }
  void SetValue(double value) { SetAndRepaint(*this, value_, value); }

  double ScaleLow() const { return scale_low_; }
  void SetScaleLow(double low) { SetAndRepaint(*this, scale_low_, low); }

  /// A span that is not positive gives an empty scale.
  double ScaleSpan() const { return scale_span_; }
  void SetScaleSpan(double span) { SetAndRepaint(*this, scale_span_, span); }

  OleColor BackColor() const { return back_color_; }
  void SetBackColor(OleColor color) { SetAndRepaint(*this, back_color_, color); }

  QSize sizeHint() const override { return {44, 200}; }
  QSize minimumSizeHint() const override { return {14, 40}; }

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  double value_ = 0;
  double scale_low_ = 0;
  double scale_span_ = 100;
  OleColor back_color_ = kButtonFace;
};

}  // namespace qelora::activex
