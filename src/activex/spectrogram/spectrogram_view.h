#pragma once

#include <QWidget>
#include <optional>
#include <span>

#include "activex/common/ole_color.h"
#include "activex/common/repaint.h"
#include "activex/common/wheel.h"
#include "activex/spectrogram/cell_axis.h"
#include "activex/spectrogram/cell_ring.h"
#include "activex/spectrogram/level_scale.h"
#include "activex/spectrogram/peak_grid.h"
#include "activex/spectrogram/scale_marks.h"
#include "formats/spectrogram_file.h"

namespace qelora::activex {

/// A history of spectra: all that the flat and the 3-D spectrogram have in common, which is all but the drawing.
///
///   view->SetColumns(bins);
///   view->SetRows(100);
///   view->SetRowStep(0.1);
///   view->SetXFirst(0);
///   view->SetXLast(rate_hz / 2);
///   view->AppendRow(spectrum);
///
/// Rows are in time order: row k lies at k x `RowStep`, and the newest is always row `Rows() - 1`. With a row of NaN a
/// host leaves time out: it is drawn like one that is not yet written. Properties may be set in any order; numbers that
/// are not finite are ignored. Changes are merged into one repaint, and a hidden view behaves as a shown one. Like any
/// widget it is used from the GUI thread only.
///
/// The user sets the cursor with the left button, the arrows, WASD or 2, 4, 6, 8; zooms X with the wheel (time with
/// Shift, levels with Ctrl, or each over its own scale); drags the view with the right button; and sees all again with
/// a double click.
class SpectrogramView : public QWidget {
  Q_OBJECT
  Q_PROPERTY(int Columns READ Columns WRITE SetColumns)
  Q_PROPERTY(int Rows READ Rows WRITE SetRows)
  Q_PROPERTY(double RowStep READ RowStep WRITE SetRowStep)
  Q_PROPERTY(double XFirst READ XFirst WRITE SetXFirst)
  Q_PROPERTY(double XLast READ XLast WRITE SetXLast)
  Q_PROPERTY(double XStart READ XStart WRITE SetXStart)
  Q_PROPERTY(double XSpan READ XSpan WRITE SetXSpan)
  Q_PROPERTY(double TimeStart READ TimeStart WRITE SetTimeStart)
  Q_PROPERTY(double TimeSpan READ TimeSpan WRITE SetTimeSpan)
  Q_PROPERTY(double LevelLow READ LevelLow WRITE SetLevelLow)
  Q_PROPERTY(double LevelSpan READ LevelSpan WRITE SetLevelSpan)
  Q_PROPERTY(bool LimitsOn READ LimitsOn WRITE SetLimitsOn)
  Q_PROPERTY(double LowerLimit READ LowerLimit WRITE SetLowerLimit)
  Q_PROPERTY(double UpperLimit READ UpperLimit WRITE SetUpperLimit)
  Q_PROPERTY(bool Greyscale READ Greyscale WRITE SetGreyscale)
  Q_PROPERTY(quint32 BackColor READ BackColor WRITE SetBackColor)
  Q_PROPERTY(quint32 DigitColor READ DigitColor WRITE SetDigitColor)
  Q_PROPERTY(quint32 LegendColor READ LegendColor WRITE SetLegendColor)
  Q_PROPERTY(quint32 GridColor READ GridColor WRITE SetGridColor)
  Q_PROPERTY(int CursorColumn READ CursorColumn)
  Q_PROPERTY(int CursorRow READ CursorRow)

 public:
  /// Columns times rows never exceed this.
  static constexpr int kCapacity = formats::kMaxSpectrogramCells;

  /// A change of either size allocates the cells and empties them. Read `Rows` back: it is what the capacity allows.
  int Columns() const { return ring_.Columns(); }
  void SetColumns(int columns);
  int Rows() const { return ring_.Rows(); }
  void SetRows(int rows);

  /// Seconds between rows.
  double RowStep() const { return row_step_s_; }
  void SetRowStep(double step_s);

  /// Adds the newest row and drops the oldest. A short row is filled up with its last value.
  void AppendRow(std::span<const float> row);
  /// The same, for a host that has many rows a second and calls `update` itself.
  void AppendRowUnseen(std::span<const float> row) { ring_.Append(row); }
  void Clear();

  /// NaN for a cell that is not yet written or does not exist.
  float Cell(int column, int row) const;
  /// Empty for such a row. Valid until the rows change.
  std::span<const float> Row(int row) const { return ring_.Row(row); }

  /// X of the first and of the last column.
  double XFirst() const { return x_.first; }
  void SetXFirst(double x) { SetFinite(x_.first, x); }
  double XLast() const { return x_.last; }
  void SetXLast(double x) { SetFinite(x_.last, x); }

  /// The columns' own X values, such as band centres, for labels, read-out and file; in force while there is one for
  /// every column. Columns stay equally wide, and the view is still a share of `XFirst` to `XLast`.
  void SetXTable(std::span<const float> values);
  double XOfColumn(int column) const;

  /// The X and the seconds in view. They read as fitted to the data; a span of 0 shows everything. The time window
  /// opens fully when `Rows` or `RowStep` changes.
  double XStart() const { return x_.ViewStart(); }
  void SetXStart(double x) { SetFinite(x_.wanted_start, x); }
  double XSpan() const { return x_.ViewSpan(); }
  void SetXSpan(double span) { SetFinite(x_.wanted_span, span); }
  double TimeStart() const { return time_.ViewStart(); }
  void SetTimeStart(double start_s) { SetFinite(time_.wanted_start, start_s); }
  double TimeSpan() const { return time_.ViewSpan(); }
  void SetTimeSpan(double span_s) { SetFinite(time_.wanted_span, span_s); }

  /// The levels that the colours (and in 3-D the height) run through: what the colour bar beside the view shows.
  double LevelLow() const { return level_low_; }
  void SetLevelLow(double level) { SetFinite(level_low_, level); }
  double LevelSpan() const { return level_span_; }
  void SetLevelSpan(double span);
  /// Sets the level range to the smallest and the largest finite cell held; without any it stays.
  void FitLevelRange();

  /// While the limits are on, levels beyond them are drawn and fitted as if they lay on them.
  bool LimitsOn() const { return limits_on_; }
  void SetLimitsOn(bool on) { SetAndRepaint(*this, limits_on_, on); }
  double LowerLimit() const { return lower_limit_; }
  void SetLowerLimit(double level) { SetFinite(lower_limit_, level); }
  double UpperLimit() const { return upper_limit_; }
  void SetUpperLimit(double level) { SetFinite(upper_limit_, level); }

  bool Greyscale() const { return greyscale_; }
  void SetGreyscale(bool on) { SetAndRepaint(*this, greyscale_, on); }
  OleColor BackColor() const { return back_color_; }
  void SetBackColor(OleColor color) { SetAndRepaint(*this, back_color_, color); }
  OleColor DigitColor() const { return digit_color_; }
  void SetDigitColor(OleColor color) { SetAndRepaint(*this, digit_color_, color); }
  OleColor LegendColor() const { return legend_color_; }
  void SetLegendColor(OleColor color) { SetAndRepaint(*this, legend_color_, color); }
  /// The cursor's cross in the flat view, the walls' grid in the 3-D one.
  OleColor GridColor() const { return grid_color_; }
  void SetGridColor(OleColor color) { SetAndRepaint(*this, grid_color_, color); }

  /// The line above the picture: a text with three numbers, which are X, time and level at the cursor. It also gives
  /// the axes their captions and units.
  void SetReadoutFormat(const QString& format);
  QString ReadoutText() const;
  /// Units for the scales in place of those of the read-out format.
  void SetXUnit(const QString& unit) { SetAndRepaint(*this, x_unit_, unit); }
  void SetTimeUnit(const QString& unit) { SetAndRepaint(*this, time_unit_, unit); }
  formats::SpectrogramAxes Axes() const;

  /// The cursor starts on the newest row, and keeps its place in the picture while the rows move under it.
  int CursorColumn() const { return cursor_.x(); }
  int CursorRow() const { return cursor_.y(); }
  /// For after the X view was set: a cursor outside it goes to the nearest column inside.
  void BringCursorIntoView();

  /// The eight lines that describe a saved file. Other indexes are ignored.
  QString Comment(int line) const;
  void SetComment(int line, const QString& text);

  /// Writes the rows that are written, as .gru or .grn. False when that failed.
  [[nodiscard]] bool Save(const QString& path) const;

  QSize sizeHint() const override { return {480, 320}; }
  QSize minimumSizeHint() const override { return {160, 120}; }

 signals:
  /// A mouse button was released on the view.
  void MouseUp();
  /// The user moved the cursor, by mouse or key.
  void CursorMoved();
  /// The user changed the X, the time or the level range.
  void ViewChanged();

 protected:
  enum class Dimension { kX, kTime, kLevel };

  /// The height of the read-out line.
  static constexpr int kLegendHeight = 22;

  explicit SpectrogramView(QWidget* parent);

  /// Column and row of the cell that is drawn at a point.
  virtual std::optional<QPoint> CellAt(QPointF position) = 0;
  /// The scale that a point is on or nearest to; X over the picture itself.
  virtual Dimension DimensionAt(QPointF position) const = 0;
  /// How far along the X view and the time view a point lies, 0 to 1 inside them.
  virtual QPointF FractionsAt(QPointF position) const = 0;

  /// Replaces all that a file holds, and shows the whole of it.
  void Adopt(formats::Spectrogram spectrogram);

  /// The cells in view at `size`: pixels along X by lines along time.
  PeakGrid& PeaksAt(QSize size);
  LevelScale Levels() const;
  ScaleMarks XMarks(int length_px) const { return AxisMarks(x_, length_px, XTable()); }
  ScaleMarks TimeMarks(int length_px) const { return AxisMarks(time_, length_px); }
  /// The cursor's place in the terms of `FractionsAt`.
  QPointF CursorFractions() const;

  /// Fills the background and writes the read-out, with `corner_unit` (that of the scale below it) at its left.
  void DrawLegend(QPainter& painter, const QString& corner_unit, int left_margin) const;
  /// Puts `cells` on the screen pixel for pixel. Stretched to a logical rectangle, it would lose a column or a row at
  /// a scale such as 1.5, and a narrow tone with it.
  void DrawUnscaled(QPainter& painter, QPoint top_left, QImage& cells) const;
  /// Draws a scale under `line`, and `unit` in the lower right corner.
  void DrawBottomScale(QPainter& painter, const QLineF& line, const ScaleMarks& marks, const QString& unit) const;

  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void SetFinite(double& property, double value);
  void Reallocate(int columns);
  void FitAxesToRing();
  void FitTimeAxis();
  std::span<const float> XTable() const;
  std::pair<double, double> Limits() const;
  void MoveCursor(QPoint cell);
  void AnnounceView();

  CellRing ring_{1, 100};
  PeakGrid peaks_{ring_};
  int wanted_rows_ = ring_.Rows();
  CellAxis x_;
  CellAxis time_;
  std::vector<float> x_table_;
  double row_step_s_ = 1;
  double level_low_ = 0;
  double level_span_ = 100;
  bool limits_on_ = false;
  double lower_limit_ = 0;
  double upper_limit_ = 100;
  bool greyscale_ = false;
  OleColor back_color_ = kButtonFace;
  OleColor digit_color_;
  OleColor legend_color_;
  OleColor grid_color_;
  QString readout_format_;
  formats::SpectrogramAxes axes_;
  QString x_unit_;
  QString time_unit_;
  std::array<QString, formats::kSpectrogramCommentLines> comments_;
  QPoint cursor_;
  QPointF drag_position_;
  WheelNotches wheel_;
};

}  // namespace qelora::activex
