#pragma once

#include <QImage>

#include "activex/spectrogram/spectrogram_view.h"

namespace qelora::activex {

/// The flat spectrogram: levels as colours, X across and time upwards, so that new rows enter at the top.
class CHeatplotCtrl : public SpectrogramView {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{2511D7FA-C6BF-4AA8-B5E3-5C7881D86892}")
  Q_PROPERTY(bool TimeAcross READ TimeAcross WRITE SetTimeAcross)

 public:
  explicit CHeatplotCtrl(QWidget* parent = nullptr);

  /// Swaps the axes: time runs to the right and X upwards, as in a scalogram.
  bool TimeAcross() const { return time_across_; }
  void SetTimeAcross(bool on) { SetAndRepaint(*this, time_across_, on); }

  /// Shows a .gru or .grn file, and from then on gives its sizes, cells, axes and comments. False for a file that is
  /// missing, foreign or damaged; nothing has changed then.
  [[nodiscard]] bool Load(const QString& path);

  /// Where the cells are drawn, inside the scales.
  QRect PictureRect() const;

 protected:
  void paintEvent(QPaintEvent* event) override;
  std::optional<QPoint> CellAt(QPointF position) override;
  Dimension DimensionAt(QPointF position) const override;
  QPointF FractionsAt(QPointF position) const override;

 private:
  ScaleMarks UprightMarks(int length_px) const;
  /// The picture in device pixels, along X by along time.
  QSize GridSize() const;
  void DrawCells(QPainter& painter, const QRect& picture);
  void DrawCursor(QPainter& painter, const QRect& picture) const;

  /// What the colours of the picture's lines depend on, besides their rows.
  struct Colouring {
    LevelScale scale;
    QRgb unwritten;
    int columns_laid;
    bool time_across;
    bool operator==(const Colouring&) const = default;
  };

  bool time_across_ = false;
  QImage image_;
  std::optional<Colouring> colouring_;
  std::vector<PeakGrid::Range> drawn_;  ///< The rows of each line in `image_`.
};

}  // namespace qelora::activex
