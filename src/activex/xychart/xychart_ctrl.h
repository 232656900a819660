#pragma once

#include <QElapsedTimer>
#include <QImage>
#include <QVariantMap>
#include <span>

#include "activex/chart/chart_widget.h"
#include "activex/chart/sticky_control.h"
#include "activex/common/repaint.h"
#include "activex/common/wheel.h"
#include "activex/xychart/model.h"

namespace qelora::xychart {

/// A plotter of one curve of X, Y and Z: each against time, one against another, or in a 3-D box that the user turns.
///
///   chart->SetTypeCoord(4);  // XY
///   chart->SetNumPoints(1000);
///   chart->FormatX("X = %7.2f мВ");
///   chart->PutNewPoint(x, y);
///
/// Changes are merged into one repaint, and a hidden chart behaves as a shown one. Like any widget it is used from the
/// GUI thread only.
class CXychartCtrl : public chart::ChartWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{558AB7D7-D1D6-401C-B737-6DD9AE03F45E}")
  Q_CLASSINFO("ProgID", "XYCHART.XychartCtrl.1")
  Q_PROPERTY(int NumPoints READ NumPoints WRITE SetNumPoints)
  Q_PROPERTY(int CurNumPoints READ CurNumPoints WRITE SetCurNumPoints)
  Q_PROPERTY(int TypeCoord READ TypeCoord WRITE SetTypeCoord)
  Q_PROPERTY(int TypeLine READ TypeLine WRITE SetTypeLine)
  Q_PROPERTY(int SquareScale READ SquareScale WRITE SetSquareScale)
  Q_PROPERTY(int FontSize READ FontSize WRITE SetFontSize)
  Q_PROPERTY(int CommentIND READ CommentIND WRITE SetCommentIND)
  Q_PROPERTY(bool FixedTime READ FixedTime WRITE SetFixedTime)
  Q_PROPERTY(bool LeftRight READ LeftRight WRITE SetLeftRight)
  Q_PROPERTY(bool AutoMX READ AutoMX WRITE SetAutoMX)
  Q_PROPERTY(bool ShowFPS READ ShowFPS WRITE SetShowFPS)
  Q_PROPERTY(float MathLX READ MathLX WRITE SetMathLX)
  Q_PROPERTY(float MathDX READ MathDX WRITE SetMathDX)
  Q_PROPERTY(float UporXNis READ UporXNis WRITE SetUporXNis)
  Q_PROPERTY(float UporXVerh READ UporXVerh WRITE SetUporXVerh)
  Q_PROPERTY(float MathLY READ MathLY WRITE SetMathLY)
  Q_PROPERTY(float MathDY READ MathDY WRITE SetMathDY)
  Q_PROPERTY(float UporYNis READ UporYNis WRITE SetUporYNis)
  Q_PROPERTY(float UporYVerh READ UporYVerh WRITE SetUporYVerh)
  Q_PROPERTY(float MathLZSignal READ MathLZSignal WRITE SetMathLZSignal)
  Q_PROPERTY(float MathDZSignal READ MathDZSignal WRITE SetMathDZSignal)
  Q_PROPERTY(float UporZSignalNis READ UporZSignalNis WRITE SetUporZSignalNis)
  Q_PROPERTY(float UporZSignalVerh READ UporZSignalVerh WRITE SetUporZSignalVerh)
  Q_PROPERTY(float MathLZ READ MathLZ WRITE SetMathLZ)
  Q_PROPERTY(float MathDZ READ MathDZ WRITE SetMathDZ)
  Q_PROPERTY(float UporZNis READ UporZNis WRITE SetUporZNis)
  Q_PROPERTY(float UporZVerh READ UporZVerh WRITE SetUporZVerh)
  Q_PROPERTY(float DeltaT READ DeltaT WRITE SetDeltaT)
  Q_PROPERTY(float UporDelta READ UporDelta WRITE SetUporDelta)
  Q_PROPERTY(uint ClrFon READ ClrFon WRITE SetClrFon)
  Q_PROPERTY(uint ClrGrfBeg READ ClrGrfBeg WRITE SetClrGrfBeg)
  Q_PROPERTY(uint ClrGrfEnd READ ClrGrfEnd WRITE SetClrGrfEnd)
  Q_PROPERTY(uint ClrGrd READ ClrGrd WRITE SetClrGrd)
  Q_PROPERTY(uint ClrLeg READ ClrLeg WRITE SetClrLeg)
  Q_PROPERTY(uint ClrNum READ ClrNum WRITE SetClrNum)
  Q_PROPERTY(uint ClrCur READ ClrCur WRITE SetClrCur)
  Q_PROPERTY(QString FontName READ FontName WRITE SetFontName)
  Q_PROPERTY(QString CommentSTR READ CommentSTR WRITE SetCommentSTR)

 public:
  using OleColor = activex::OleColor;
  using Values = std::span<const float>;

  explicit CXychartCtrl(QWidget* parent = nullptr);

  // Data. The methods return 0.

  /// The places of the curve. Setting it clears the curve.
  int NumPoints() const { return model_.points.length(); }
  void SetNumPoints(int places) { Edit().points.Reset(places); }
  /// How many of the places hold points.
  int CurNumPoints() const { return model_.points.claimed_count(); }
  void SetCurNumPoints(int points) { Edit().points.ClaimCount(points); }
  /// True drops the oldest point for a streamed one. False lets the curve and the time limits grow instead.
  bool FixedTime() const { return model_.fixed_time; }
  void SetFixedTime(bool fixed) { Edit().fixed_time = fixed; }
  /// Whether the visible time follows a growing curve.
  bool AutoMX() const { return model_.time_follows; }
  void SetAutoMX(bool follows) { Edit().time_follows = follows; }
  /// The time between two points of a growing or a loaded curve.
  float DeltaT() const { return model_.time_step; }
  void SetDeltaT(float step) { Edit().time_step = step; }
  /// True puts the curve at positive times, false at negative ones. Setting it sets the time limits to one unit a
  /// place.
  bool LeftRight() const { return model_.left_right; }
  void SetLeftRight(bool positive);

  /// Adds the newest point, next to time 0; the others slide away from there.
  int PutNewPoint(float x, float y);
  int PutNewPointXYZ(float x, float y, float z);

  /// These fill all places, with the first value at the earliest time. The last of too few values fills the rest.
  int PutXPoints(Values x) { return PutXYZPoints(x, {}, {}); }
  int PutYPoints(Values y) { return PutXYZPoints({}, y, {}); }
  int PutZPoints(Values z) { return PutXYZPoints({}, {}, z); }
  int PutXYPoints(Values x, Values y) { return PutXYZPoints(x, y, {}); }
  int PutXYZPoints(Values x, Values y, Values z);

  /// The same for the addresses of `NumPoints` values.
  int PutXPointsNet(const float* x) { return PutXPoints(At(x)); }
  int PutYPointsNet(const float* y) { return PutYPoints(At(y)); }
  int PutZPointsNet(const float* z) { return PutZPoints(At(z)); }
  int PutXYPointsNet(const float* x, const float* y) { return PutXYPoints(At(x), At(y)); }
  int PutXYZPointsNet(const float* x, const float* y, const float* z) { return PutXYZPoints(At(x), At(y), At(z)); }

  /// Clears the curve and keeps its places.
  int ResetPlotter();

  // The axes. MathL is the lowest visible value and MathD the visible span; the user zooms and scrolls between the Nis
  // (lower) and Verh (upper) limits. "ZSignal" is the Z coordinate, and plain "Z" is the time.

  float MathLX() const { return model_.axes[kX].lower; }
  void SetMathLX(float value) { Edit().axes[kX].lower = value; }
  float MathDX() const { return model_.axes[kX].span; }
  void SetMathDX(float value) { Edit().axes[kX].span = value; }
  float UporXNis() const { return model_.axes[kX].lower_limit; }
  void SetUporXNis(float value) { Edit().axes[kX].lower_limit = value; }
  float UporXVerh() const { return model_.axes[kX].upper_limit; }
  void SetUporXVerh(float value) { Edit().axes[kX].upper_limit = value; }

  float MathLY() const { return model_.axes[kY].lower; }
  void SetMathLY(float value) { Edit().axes[kY].lower = value; }
  float MathDY() const { return model_.axes[kY].span; }
  void SetMathDY(float value) { Edit().axes[kY].span = value; }
  float UporYNis() const { return model_.axes[kY].lower_limit; }
  void SetUporYNis(float value) { Edit().axes[kY].lower_limit = value; }
  float UporYVerh() const { return model_.axes[kY].upper_limit; }
  void SetUporYVerh(float value) { Edit().axes[kY].upper_limit = value; }

  float MathLZSignal() const { return model_.axes[kZ].lower; }
  void SetMathLZSignal(float value) { Edit().axes[kZ].lower = value; }
  float MathDZSignal() const { return model_.axes[kZ].span; }
  void SetMathDZSignal(float value) { Edit().axes[kZ].span = value; }
  float UporZSignalNis() const { return model_.axes[kZ].lower_limit; }
  void SetUporZSignalNis(float value) { Edit().axes[kZ].lower_limit = value; }
  float UporZSignalVerh() const { return model_.axes[kZ].upper_limit; }
  void SetUporZSignalVerh(float value) { Edit().axes[kZ].upper_limit = value; }

  float MathLZ() const { return model_.axes[kTime].lower; }
  void SetMathLZ(float value) { Edit().axes[kTime].lower = value; }
  float MathDZ() const { return model_.axes[kTime].span; }
  void SetMathDZ(float value) { Edit().axes[kTime].span = value; }
  float UporZNis() const { return model_.axes[kTime].lower_limit; }
  void SetUporZNis(float value) { Edit().axes[kTime].lower_limit = value; }
  float UporZVerh() const { return model_.axes[kTime].upper_limit; }
  void SetUporZVerh(float value) { Edit().axes[kTime].upper_limit = value; }

  /// The smallest span that the user can zoom in to.
  float UporDelta() const { return model_.min_span; }
  void SetUporDelta(float span) { Edit().min_span = span; }

  /// 1 makes `AutoScale` give both axes of the plane the same units per pixel, which zooming and resizing then keep.
  /// Setting it runs `AutoScale`.
  int SquareScale() const { return model_.square_scale; }
  void SetSquareScale(int square);
  /// Fits the coordinates' axes to the curve. Returns 0, or -1 for a square scale in a time plot.
  int AutoScale();

  // Look.

  /// The code of one of `kPlanes`. The user can change it on the settings sheet.
  int TypeCoord() const { return model_.plane_code; }
  void SetTypeCoord(int code) { Edit().plane_code = code; }
  /// A sum of `GridFlag`s.
  int TypeLine() const { return model_.grid_flags; }
  void SetTypeLine(int flags) { Edit().grid_flags = flags; }

  /// Background, the two ends of the curve's gradient, grid, read-out, labels and cursor.
  OleColor ClrFon() const { return model_.colors.background; }
  void SetClrFon(OleColor color) { Edit().colors.background = color; }
  OleColor ClrGrfBeg() const { return model_.colors.curve_begin; }
  void SetClrGrfBeg(OleColor color) { Edit().colors.curve_begin = color; }
  OleColor ClrGrfEnd() const { return model_.colors.curve_end; }
  void SetClrGrfEnd(OleColor color) { Edit().colors.curve_end = color; }
  OleColor ClrGrd() const { return model_.colors.grid; }
  void SetClrGrd(OleColor color) { Edit().colors.grid = color; }
  OleColor ClrLeg() const { return model_.colors.legend; }
  void SetClrLeg(OleColor color) { Edit().colors.legend = color; }
  OleColor ClrNum() const { return model_.colors.digits; }
  void SetClrNum(OleColor color) { Edit().colors.digits = color; }
  OleColor ClrCur() const { return model_.colors.cursor; }
  void SetClrCur(OleColor color) { Edit().colors.cursor = color; }

  QString FontName() const { return model_.font_name; }
  void SetFontName(const QString& name) { Edit().font_name = name; }
  /// In pixels.
  int FontSize() const { return model_.font_pixels; }
  void SetFontSize(int pixels) { Edit().font_pixels = pixels; }
  /// Shows the frames per second, averaged over five seconds.
  bool ShowFPS() const { return shows_frame_rate_; }
  void SetShowFPS(bool shown) { activex::SetAndRepaint(*this, shows_frame_rate_, shown); }

  /// The read-out formats: up to 99 characters with one printf conversion of a number, safe with any text. Return 0.
  int FormatX(const QString& format) { return SetFormat(kX, format); }
  int FormatY(const QString& format) { return SetFormat(kY, format); }
  int FormatZ(const QString& format) { return SetFormat(kZ, format); }
  int FormatT(const QString& format) { return SetFormat(kTime, format); }

  /// Runs the settings sheet, as a right click does.
  void ChangeProperties();

  // Files and the clipboard. The methods with a path return 0, or -1 when the file cannot be written or read.

  /// 0 to 8: the comment line that setting `CommentSTR` replaces. Files hold the first eight.
  int CommentIND() const { return comment_index_; }
  void SetCommentIND(int line) { comment_index_ = line; }
  /// Reads back what was written last.
  QString CommentSTR() const { return last_comment_; }
  void SetCommentSTR(const QString& text);

  int SaveDateToFile(const QString& path) const;
  int LoadComments(const QString& path);
  int LoadDataFromFile(const QString& path);
  /// As `LoadDataFromFile`, but always returns 0.
  int LoadDataFromFileNet(const QString& path);

  /// Put the picture, or the points as text, on the clipboard.
  void PrintScreen();
  void PutDataToClipboard() const;

  /// The persistent properties by their keys: all but those of the Z coordinate and `CurNumPoints`.
  QVariantMap SaveProperties() const;
  void LoadProperties(const QVariantMap& stored);

  /// What the chart shows, with what the user has done to it.
  const Model& model() const { return model_; }

  QSize sizeHint() const override { return {480, 400}; }
  QSize minimumSizeHint() const override { return {140, 120}; }

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  /// Runs `exchange` over the stored properties that are plain members of `self`.
  static void ExchangeMembers(auto& self, auto& exchange);

  /// The model, for a change that is to be shown.
  Model& Edit();
  /// Draws a frame into `picture_`.
  void Render();
  void DrawFrameRate();
  int SetFormat(AxisId axis, const QString& format);
  Values At(const float* values) const;
  chart::Zone TrackZone(QPoint position);

  Model model_;
  QImage picture_;
  int comment_index_ = 0;
  QString last_comment_ = "Test";

  bool shows_frame_rate_ = false;
  QElapsedTimer frame_clock_;
  int frames_ = 0;
  double frames_per_second_ = 0;

  QPoint drag_position_;
  chart::Zone pressed_zone_ = chart::Zone::kNone;
  activex::WheelNotches wheel_;
  chart::StickyControl control_key_;
};

}  // namespace qelora::xychart
