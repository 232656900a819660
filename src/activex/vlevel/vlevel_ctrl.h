#pragma once

#include <limits>

#include "activex/common/about_box.h"
#include "activex/gauge/gauge.h"
#include "activex/gauge/scale_painting.h"

namespace qelora::activex {

/// A glass tube whose column rises to the value, also past the ends of its scale. It takes no input.
class CvlevelCtrl : public Gauge {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{691B8368-09A7-4BB5-AB6E-5DC3907C109E}")
  Q_CLASSINFO("ProgID", "VLEVEL.vlevelCtrl.1")
  Q_PROPERTY(quint32 ScaleColor READ ScaleColor WRITE SetScaleColor)
  Q_PROPERTY(quint32 ColumnColor READ ColumnColor WRITE SetColumnColor)
  Q_PROPERTY(bool Track READ Track WRITE SetTrack)

 public:
  explicit CvlevelCtrl(QWidget* parent = nullptr);

  void SetValue(double value) override;

  /// The empty part of the tube.
  OleColor ScaleColor() const { return tube_color_; }
  void SetScaleColor(OleColor color) { SetAndRepaint(*this, tube_color_, color); }

  OleColor ColumnColor() const { return column_color_; }
  void SetColumnColor(OleColor color) { SetAndRepaint(*this, column_color_, color); }

  /// Whether the column leaves a trace up to the highest value it ever had.
  bool Track() const { return track_; }
  void SetTrack(bool track) { SetAndRepaint(*this, track_, track); }

  VerticalScale Layout() const { return {MinValue(), MaxValue(), Unit(), LabelFont(), size()}; }

  void AboutBox() { ShowAboutBox(*this, "vlevel"); }

  QSize sizeHint() const override { return {64, 300}; }

 protected:
  void Draw(QPainter& painter) override;

 private:
  OleColor tube_color_ = 0xFFFFFF;
  OleColor column_color_ = 0xFF0000;
  bool track_ = true;
  double peak_ = -std::numeric_limits<double>::infinity();
};

}  // namespace qelora::activex
