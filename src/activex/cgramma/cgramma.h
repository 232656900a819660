#pragma once

#include <QImage>

#include "activex/cgramma/surface.h"
#include "activex/spectrogram/spectrogram_view.h"

namespace qelora::activex {

/// The 3-D spectrogram: levels as height and colour, with new rows entering at the front.
class CGramma : public SpectrogramView {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{B9AAE9F4-60B0-47D0-BC69-D31673894334}")
  Q_PROPERTY(quint32 CursorColor READ CursorColor WRITE SetCursorColor)
  Q_PROPERTY(quint32 MarkerColor READ MarkerColor WRITE SetMarkerColor)

 public:
  explicit CGramma(QWidget* parent = nullptr);

  /// The crest of the cursor's row.
  OleColor CursorColor() const { return cursor_color_; }
  void SetCursorColor(OleColor color) { SetAndRepaint(*this, cursor_color_, color); }

  /// The pin on the cursor's cell.
  OleColor MarkerColor() const { return marker_color_; }
  void SetMarkerColor(OleColor color) { SetAndRepaint(*this, marker_color_, color); }

  /// Where a point of the box is drawn. Each argument runs from 0 to 1 through the X, time or level range in view.
  QPointF Project(double x, double time, double level) const { return Layout().At(x, time, level); }

 protected:
  void paintEvent(QPaintEvent* event) override;
  std::optional<QPoint> CellAt(QPointF position) override;
  Dimension DimensionAt(QPointF position) const override;
  QPointF FractionsAt(QPointF position) const override;

 private:
  /// The box in which the surface stands, and the marks along its edges.
  struct Box {
    QRect bounds;
    Surface surface;  ///< In the widget's own pixels.
    ScaleMarks x_marks;
    ScaleMarks time_marks;
    ScaleMarks level_marks;

    QPointF At(double x, double time, double level) const;
  };

  Box Layout() const;
  Surface DeviceSurface(const Box& box) const;
  void DrawWalls(QPainter& painter, const Box& box) const;
  void DrawScales(QPainter& painter, const Box& box) const;
  void DrawMarker(QPainter& painter, const Box& box, const LevelScale& scale) const;

  OleColor cursor_color_;
  OleColor marker_color_;
  QImage image_;
};

}  // namespace qelora::activex
