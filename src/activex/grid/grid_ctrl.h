#pragma once

#include <QTimer>
#include <QVariantMap>
#include <span>

#include "activex/chart/chart_widget.h"
#include "activex/chart/cursor_chase.h"
#include "activex/chart/sticky_control.h"
#include "activex/common/wheel.h"
#include "activex/grid/model.h"
#include "activex/grid/renderer.h"

namespace qelora::grid {

/// An oscilloscope screen: up to 20 curves over one uniform X axis, with afterglow, a cursor, zooming and exports.
///
///   grid->SetSize(samples.size());
///   grid->SetXend(duration_s);
///   grid->SetMathdx(duration_s);
///   grid->FormatX("Время %7.3f с");
///   grid->Paint(samples);
///
/// Setters clamp instead of failing, and act even when the value is unchanged. Changes are merged into one repaint,
/// and a hidden grid behaves as a shown one. Like any widget it is used from the GUI thread only.
class CGridCtrl : public chart::ChartWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{735C6A09-9364-496D-A87D-DC7050684531}")
  Q_CLASSINFO("ProgID", "GRID.GridCtrl.1")
  Q_PROPERTY(uint ClrFon READ ClrFon WRITE SetClrFon)
  Q_PROPERTY(uint ClrGrf READ ClrGrf WRITE SetClrGrf)
  Q_PROPERTY(uint ClrGrd READ ClrGrd WRITE SetClrGrd)
  Q_PROPERTY(uint ClrCrs READ ClrCrs WRITE SetClrCrs)
  Q_PROPERTY(uint ClrDig READ ClrDig WRITE SetClrDig)
  Q_PROPERTY(uint ClrLeg READ ClrLeg WRITE SetClrLeg)
  Q_PROPERTY(int Size READ Size WRITE SetSize)
  Q_PROPERTY(int Number READ Number WRITE SetNumber)
  Q_PROPERTY(int Ind READ Ind WRITE SetInd)
  Q_PROPERTY(int Valid READ Valid WRITE SetValid)
  Q_PROPERTY(int TypeLine READ TypeLine WRITE SetTypeLine)
  Q_PROPERTY(int TypeGrf READ TypeGrf WRITE SetTypeGrf)
  Q_PROPERTY(int TypeAbs READ TypeAbs WRITE SetTypeAbs)
  Q_PROPERTY(int Px READ Px WRITE SetPx)
  Q_PROPERTY(int NumVisiblePoints READ NumVisiblePoints WRITE SetNumVisiblePoints)
  Q_PROPERTY(int MakeUpor READ MakeUpor WRITE SetMakeUpor)
  Q_PROPERTY(int log READ log WRITE SetLog)
  Q_PROPERTY(int luminescence READ luminescence WRITE SetLuminescence)
  Q_PROPERTY(bool markPlainData READ markPlainData WRITE SetMarkPlainData)
  Q_PROPERTY(double Xfirst READ Xfirst WRITE SetXfirst)
  Q_PROPERTY(double Xend READ Xend WRITE SetXend)
  Q_PROPERTY(double Mathlx READ Mathlx WRITE SetMathlx)
  Q_PROPERTY(double Mathdx READ Mathdx WRITE SetMathdx)
  Q_PROPERTY(double Mathly READ Mathly WRITE SetMathly)
  Q_PROPERTY(double Mathdy READ Mathdy WRITE SetMathdy)
  Q_PROPERTY(double UporVerh READ UporVerh WRITE SetUporVerh)
  Q_PROPERTY(double UporNis READ UporNis WRITE SetUporNis)
  Q_PROPERTY(double UporDelta READ UporDelta WRITE SetUporDelta)

 public:
  using OleColor = activex::OleColor;

  explicit CGridCtrl(QWidget* parent = nullptr);

  // Data.

  /// Points per curve, 1 to 500000. Setting it clears all curves.
  int Size() const { return model_.curves.size(); }
  void SetSize(int points);
  /// How many curves there are, 1 to 20. Setting it clears all curves. Only curve 0 is shown until `Valid` is set.
  int Number() const { return model_.curves.count(); }
  void SetNumber(int curves);
  /// The current curve: the one that `Paint`, `FormatY` and the per-curve properties act on.
  int Ind() const { return written_.index; }
  void SetInd(int curve);
  /// How many points of each curve are drawn; -1 for all.
  int NumVisiblePoints() const { return model_.visible_points; }
  void SetNumVisiblePoints(int points);
  /// The point that the cursor is on.
  int Px() const { return model_.cursor; }
  void SetPx(int point);

  /// Loads the current curve. NaN and the infinities are gaps: they are neither drawn nor fitted to, and read as "NaN".
  /// The last of too few values fills the rest.
  /// Returns 0, or -2 when there are no values.
  int Paint(std::span<const float> values);
  /// Loads the points' own X coordinates (see `TypeAbs`), in the same way.
  void AltC(std::span<const float> coordinates);
  /// The same for the address of `Size` values.
  int PaintNet(const float* values) { return Paint(PointsAt(values)); }
  void AltCNet(const float* coordinates) { AltC(PointsAt(coordinates)); }

  // The current curve. These read back what was written last, whatever `Ind` has become since.

  OleColor ClrGrf() const { return written_.color; }
  void SetClrGrf(OleColor color);
  /// Non-zero shows the curve.
  int Valid() const { return written_.shown; }
  void SetValid(int shown);
  /// 0 and 1 steps, 2 and 3 straight lines, 4 a spline, 5 the band-limited signal, 6 and 7 nothing; plus 8 thicker.
  int TypeLine() const { return model_.last_line_type; }
  void SetTypeLine(int type);
  /// 0 positive, 1 of alternating sign. Kept for the host; both are drawn alike.
  int TypeGrf() const { return written_.curve_type; }
  void SetTypeGrf(int type);

  // The window. Each setter limits its value by those set before: set Xfirst, Xend, Mathlx, Mathdx in this order.

  /// X of point 0.
  double Xfirst() const { return model_.window.x_first; }
  void SetXfirst(double x) { Edit().window.SetXFirst(x); }
  /// X one step past the last point.
  double Xend() const { return model_.window.x_end; }
  void SetXend(double x) { Edit().window.SetXEnd(x); }
  /// Start and span of the visible X.
  double Mathlx() const { return model_.window.left; }
  void SetMathlx(double x);
  double Mathdx() const { return model_.window.width; }
  void SetMathdx(double span);
  /// Shows X between these ends, as far as the data go, whatever has been set before. An end that is not above the
  /// other changes nothing.
  void ShowX(double from, double to);
  chart::Interval ShownX() const { return {Mathlx(), Mathlx() + Mathdx()}; }
  /// Start and span of the visible Y.
  double Mathly() const { return model_.window.bottom; }
  void SetMathly(double y) { Edit().window.SetBottom(y); }
  double Mathdy() const { return model_.window.height; }
  void SetMathdy(double span) { Edit().window.SetHeight(span); }
  /// The same for Y, as far as the limits go.
  void ShowY(double from, double to) { Edit().window.ShowY({from, to}); }
  chart::Interval ShownY() const { return {Mathly(), Mathly() + Mathdy()}; }
  /// Non-zero keeps the visible Y between `UporNis` and `UporVerh`.
  int MakeUpor() const { return model_.window.limit_y; }
  void SetMakeUpor(int on) { model_.window.limit_y = on; }
  double UporVerh() const { return model_.window.upper_limit; }
  void SetUporVerh(double y) { Edit().window.SetUpperLimit(y); }
  double UporNis() const { return model_.window.lower_limit; }
  void SetUporNis(double y) { Edit().window.SetLowerLimit(y); }
  /// The smallest span of either axis.
  double UporDelta() const { return model_.window.min_span; }
  void SetUporDelta(double span) { model_.window.min_span = span; }
  /// Non-zero says that the curves hold decibels, of which `AutoScaleY` shows the top 100.
  int log() const { return written_.logarithmic; }
  void SetLog(int on);

  /// Fits the visible Y to the shown curves inside the visible X, with margins of 10 %.
  void AutoScaleY();

  // Look.

  /// A sum of `AxisFlag`s.
  int TypeAbs() const { return written_.axis_flags; }
  void SetTypeAbs(int flags);
  OleColor ClrFon() const { return model_.colors.background; }
  void SetClrFon(OleColor color) { Edit().colors.background = color; }
  OleColor ClrGrd() const { return model_.colors.grid; }
  void SetClrGrd(OleColor color) { Edit().colors.grid = color; }
  OleColor ClrCrs() const { return model_.colors.cursor; }
  void SetClrCrs(OleColor color) { Edit().colors.cursor = color; }
  /// Labels and the X read-out.
  OleColor ClrDig() const { return model_.colors.digits; }
  void SetClrDig(OleColor color) { Edit().colors.digits = color; }
  /// Kept for the host; nothing is painted in it.
  OleColor ClrLeg() const { return model_.colors.legend; }
  void SetClrLeg(OleColor color) { model_.colors.legend = color; }
  /// How much of the frame before each frame wipes away: 255 all of it, 0 nothing.
  int luminescence() const { return model_.wash_alpha; }
  void SetLuminescence(int alpha);
  /// Whether points that stand apart get a small ring.
  bool markPlainData() const { return model_.markers; }
  void SetMarkPlainData(bool on) { Edit().markers = on; }

  // Texts of up to 199 characters. A format holds one printf conversion of a number, and is safe with any text.

  /// The format of the X read-out. Returns 0.
  int FormatX(const QString& format);
  /// The format of the current curve's read-out. Returns 0.
  int FormatY(const QString& format);
  /// The first line of the texts that the keys T and N copy; it is not drawn.
  void Formatxy(const QString& caption);

  // Showing, exporting and storing.

  /// Asks for a repaint. Returns 0.
  int Display();
  /// Puts the picture on the clipboard.
  void PushToClipBoard();
  /// Writes the picture as a PNG file. False when that failed.
  bool savePng(const QString& path);
  void AboutBox();

  /// The persistent properties by their keys. Loading restores the window, the shape and the colours but for `ClrFon`;
  /// the properties of the current curve, `Ind`, `log` and `TypeAbs` only read back as stored.
  QVariantMap SaveProperties() const;
  void LoadProperties(const QVariantMap& stored);

  QSize sizeHint() const override { return {480, 280}; }
  QSize minimumSizeHint() const override { return {130, 90}; }

 protected:
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  /// The properties that read back as they were written, rather than as they are in effect.
  struct Written {
    OleColor color = 0;
    int shown = 1;
    int curve_type = 0;
    int index = 0;
    int logarithmic = 0;
    int axis_flags = 0;
  };

  /// Runs `exchange` over the stored properties that are plain members of `self`.
  static void ExchangeMembers(auto& self, auto& exchange);

  /// The model, for a change that is to be shown.
  Model& Edit();
  /// The model, repaired and laid out for the present size.
  Model& Settled();
  /// The latest frame, or a new one when something has changed since.
  const QImage& Picture();
  std::span<const float> PointsAt(const float* values) const;
  chart::Zone TrackZone(QPoint position);
  void StepCursor(int points);

  Model model_;
  Renderer renderer_;
  Written written_;
  int current_curve_ = 0;
  bool picture_is_stale_ = true;
  QSize pictured_size_;
  QTimer afterglow_timer_;

  chart::CursorChase chase_{[this](int column) { Edit().ApproachCursor(column); }};
  bool takes_wheel_ = false;
  chart::Zone pressed_zone_ = chart::Zone::kNone;
  activex::WheelNotches wheel_;
  chart::StickyControl control_key_;
};

}  // namespace qelora::grid
