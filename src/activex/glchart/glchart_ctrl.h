#pragma once

#include <QPointer>
#include <QVariantMap>
#include <memory>
#include <span>

#include "activex/chart/chart_widget.h"
#include "activex/chart/interval.h"
#include "activex/common/ole_color.h"
#include "activex/common/wheel.h"
#include "activex/glchart/graph_block.h"
#include "formats/dtu_writer.h"

namespace qelora::glchart {

struct ChartModel;
class Interaction;
class Renderer;
class RepaintGate;
class SettingsSheet;

/// A chart of up to 240 curves over one X axis, with a cursor, zooming, a settings sheet and exports.
///
///   chart->SetSize(bins);
///   chart->SetXfirst(0);
///   chart->SetXend(rate_hz / 2);
///   chart->SetMathlx(0);
///   chart->SetMathdx(rate_hz / 2);
///   chart->FormatX("Частота %7.2f Гц");
///   chart->Paint(spectrum);
///
/// Setters clamp instead of failing, and act even when the value is unchanged. Changes are merged into one repaint,
/// and a hidden chart behaves as a shown one. Like any widget it is used from the GUI thread only.
class CGlchartCtrl : public chart::ChartWidget {
  Q_OBJECT
  Q_CLASSINFO("CLSID", "{2C9986C7-18D6-4474-BD2D-DE6CA0362B99}")
  Q_CLASSINFO("ProgID", "GLCHART.GlchartCtrl.1")
  Q_PROPERTY(int Size READ Size WRITE SetSize)
  Q_PROPERTY(int Number READ Number WRITE SetNumber)
  Q_PROPERTY(int Ind READ Ind WRITE SetInd)
  Q_PROPERTY(int NumVisiblePoints READ NumVisiblePoints WRITE SetNumVisiblePoints)
  Q_PROPERTY(int Px READ Px WRITE SetPx)
  Q_PROPERTY(uint ClrGrf READ ClrGrf WRITE SetClrGrf)
  Q_PROPERTY(int Valid READ Valid WRITE SetValid)
  Q_PROPERTY(int TypeFill READ TypeFill WRITE SetTypeFill)
  Q_PROPERTY(int TypeGrf READ TypeGrf WRITE SetTypeGrf)
  Q_PROPERTY(int LineWidth READ LineWidth WRITE SetLineWidth)
  Q_PROPERTY(double Xfirst READ Xfirst WRITE SetXfirst)
  Q_PROPERTY(double Xend READ Xend WRITE SetXend)
  Q_PROPERTY(double Mathlx READ Mathlx WRITE SetMathlx)
  Q_PROPERTY(double Mathdx READ Mathdx WRITE SetMathdx)
  Q_PROPERTY(int TypeXAxis READ TypeXAxis WRITE SetTypeXAxis)
  Q_PROPERTY(int AltCoords READ AltCoords WRITE SetAltCoords)
  Q_PROPERTY(QString TextXAxis READ TextXAxis WRITE SetTextXAxis)
  Q_PROPERTY(double Mathly READ Mathly WRITE SetMathly)
  Q_PROPERTY(double Mathdy READ Mathdy WRITE SetMathdy)
  Q_PROPERTY(int TypeYAxis READ TypeYAxis WRITE SetTypeYAxis)
  Q_PROPERTY(int TypeYData READ TypeYData WRITE SetTypeYData)
  Q_PROPERTY(double Reference READ Reference WRITE SetReference)
  Q_PROPERTY(int MakeUpor READ MakeUpor WRITE SetMakeUpor)
  Q_PROPERTY(double UporVerh READ UporVerh WRITE SetUporVerh)
  Q_PROPERTY(double UporNis READ UporNis WRITE SetUporNis)
  Q_PROPERTY(double UporDelta READ UporDelta WRITE SetUporDelta)
  Q_PROPERTY(QString TextYAxis READ TextYAxis WRITE SetTextYAxis)
  Q_PROPERTY(int log READ log WRITE SetLog)
  Q_PROPERTY(int TypeLine READ TypeLine WRITE SetTypeLine)
  Q_PROPERTY(int TypeAbs READ TypeAbs WRITE SetTypeAbs)
  Q_PROPERTY(uint ClrFon READ ClrFon WRITE SetClrFon)
  Q_PROPERTY(uint ClrGrd READ ClrGrd WRITE SetClrGrd)
  Q_PROPERTY(uint ClrCrs READ ClrCrs WRITE SetClrCrs)
  Q_PROPERTY(uint ClrDig READ ClrDig WRITE SetClrDig)
  Q_PROPERTY(uint ClrLeg READ ClrLeg WRITE SetClrLeg)
  Q_PROPERTY(QString FontName READ FontName WRITE SetFontName)
  Q_PROPERTY(int FontSize READ FontSize WRITE SetFontSize)
  Q_PROPERTY(bool IsShowPropSheet READ IsShowPropSheet WRITE SetIsShowPropSheet)
  Q_PROPERTY(int ShowScalePropPage READ ShowScalePropPage WRITE SetShowScalePropPage)
  Q_PROPERTY(int Narrowspec READ Narrowspec WRITE SetNarrowspec)
  Q_PROPERTY(int Osc READ Osc WRITE SetOsc)
  Q_PROPERTY(int CommentInd READ CommentInd WRITE SetCommentInd)
  Q_PROPERTY(QString CommentSTR READ CommentSTR WRITE SetCommentSTR)

 public:
  explicit CGlchartCtrl(QWidget* parent = nullptr);
  ~CGlchartCtrl() override;

  // Data.

  /// 1 to 500000. A curve holds `Size` + 1 points, of which the first `Size` are shown. Setting it clears all curves.
  int Size() const;
  void SetSize(int value);
  /// How many curves there are, 1 to 240. Setting it clears all curves. Only curve 0 is shown until `Valid` is set.
  int Number() const;
  void SetNumber(int value);
  /// The current curve: the one that `Paint`, `FormatY` and the per-curve properties act on. Setting it reloads
  /// `ClrGrf` and no other property. Below -1 it freezes the picture instead, and -1 thaws it.
  int Ind() const;
  void SetInd(int value);
  /// -1 shows all points and 0 no curve; n ends steps, fills, read-outs and the Y fit at point n.
  int NumVisiblePoints() const;
  void SetNumVisiblePoints(int value);
  /// The point that the cursor is on. The chart keeps it inside the visible window.
  int Px() const;
  void SetPx(int value);

  // The current curve.

  activex::OleColor ClrGrf() const;
  void SetClrGrf(activex::OleColor color);
  /// 1 shown, 0 hidden.
  int Valid() const;
  void SetValid(int value);
  /// 1 filled (bars when `TypeLine` is 0), 0 a line.
  int TypeFill() const;
  void SetTypeFill(int value);
  /// Where the fill starts, a `FillBase`: 0 the bottom, 1 zero, 2 the previous curve.
  int TypeGrf() const;
  void SetTypeGrf(int value);
  /// 1 to 10 pixels.
  int LineWidth() const;
  void SetLineWidth(int value);

  // X axis. Each setter limits its value by those set before: set `Size`, `Xfirst`, `Xend`, `Mathlx`, `Mathdx` in
  // order.

  /// X of point 0.
  double Xfirst() const;
  void SetXfirst(double value);
  /// X of point `Size`.
  double Xend() const;
  void SetXend(double value);
  /// Start of the visible window, in X units on every scale.
  double Mathlx() const;
  void SetMathlx(double value);
  /// Span of the visible window; on a logarithmic or octave scale the ratio of its ends.
  double Mathdx() const;
  void SetMathdx(double value);
  /// Shows X between these ends, as far as the data go. Unlike with the two setters, neither the order nor the scale
  /// matters. An end that is not above the other changes nothing.
  void ShowX(double from, double to);
  /// What is visible, in X units on every scale.
  chart::Interval ShownX();
  /// An `XScale`: 0 linear, 1 logarithmic, 2 fractional-octave. While `AltCoords` is 1 it chooses the
  /// `ExplicitLayout` instead: 0 points at their coordinates, 1 decade labels, 2 labelled points (the initial one).
  int TypeXAxis() const;
  void SetTypeXAxis(int value);
  /// An `XMode`: 0 uniform, 1 from `AltC`, 2 uniform with the dates of `AltDate`, 3 from `AltC` point by point.
  int AltCoords() const;
  void SetAltCoords(int value);
  /// The unit beside the X scale.
  QString TextXAxis() const;
  void SetTextXAxis(const QString& text);

  // Y axis.

  /// Start of the visible window in the scale's units: decimal exponents when it is logarithmic.
  double Mathly() const;
  void SetMathly(double value);
  /// Span of the visible window, in the same units.
  double Mathdy() const;
  void SetMathdy(double value);
  /// Shows the values between these, in the units of the data on every scale. A ratio scale has no place for zero, and
  /// is then fitted to the curves.
  void ShowY(double from, double to);
  /// What is visible, in the units of the data on every scale.
  chart::Interval ShownY();
  /// A `YScale`: 0 linear, 1 logarithmic, 2 decibel.
  int TypeYAxis() const;
  void SetTypeYAxis(int value);
  /// 0 the curves hold linear values, 1 decibels. Setting it also selects the scale of the same kind.
  int TypeYData() const;
  void SetTypeYData(int value);
  /// The value of 0 dB.
  double Reference() const;
  void SetReference(double value);
  /// 1 keeps the user's zooming and scrolling between `UporNis` and `UporVerh`.
  int MakeUpor() const;
  void SetMakeUpor(int value);
  /// The upper limit, in the data's units.
  double UporVerh() const;
  void SetUporVerh(double value);
  /// The lower limit.
  double UporNis() const;
  void SetUporNis(double value);
  /// The smallest span of either window.
  double UporDelta() const;
  void SetUporDelta(double value);
  /// The unit above the Y scale; a decibel scale shows "дБ" instead.
  QString TextYAxis() const;
  void SetTextYAxis(const QString& text);
  /// Kept for the host; the chart does not act on it.
  int log() const;
  void SetLog(int value);

  // Look.

  /// 0 steps, 1 a polyline. (Points are chosen on the settings sheet.)
  int TypeLine() const;
  void SetTypeLine(int value);
  /// The left margin that the Y labels need, and one that it shall at least have. Charts that stand one below another
  /// have their plots in line when all get the widest; see `AlignPlots`.
  int OwnLeftMargin();
  void SetLeastLeftMargin(int pixels);
  /// What is left out: a sum of `kNoVerticalGrid`, `kNoHorizontalGrid`, `kNoYLabels` and `kNoXLabels`.
  int TypeAbs() const;
  void SetTypeAbs(int value);
  /// Background. Any colour but the dialog's own also gives the chart a sunken border.
  activex::OleColor ClrFon() const;
  void SetClrFon(activex::OleColor color);
  /// Grid and frame.
  activex::OleColor ClrGrd() const;
  void SetClrGrd(activex::OleColor color);
  /// Cursor and X read-out.
  activex::OleColor ClrCrs() const;
  void SetClrCrs(activex::OleColor color);
  /// Scale labels.
  activex::OleColor ClrDig() const;
  void SetClrDig(activex::OleColor color);
  /// Legend.
  activex::OleColor ClrLeg() const;
  void SetClrLeg(activex::OleColor color);
  QString FontName() const;
  void SetFontName(const QString& text);
  /// 6 to 26 pixels.
  int FontSize() const;
  void SetFontSize(int value);

  // Settings sheet.

  /// Whether a right click or `ShowPropSheet` opens the sheet.
  bool IsShowPropSheet() const;
  void SetIsShowPropSheet(bool value);
  /// 1 gives the sheet its page of scale types.
  int ShowScalePropPage() const;
  void SetShowScalePropPage(int value);
  /// 1 the curves are spectra: X of 0 and below is not shown, and the sheet offers logarithmic and decibel Y scales.
  int Narrowspec() const;
  void SetNarrowspec(int value);
  /// 1 the curves are oscillograms: the sheet offers only the linear X scale.
  int Osc() const;
  void SetOsc(int value);

  // Comments of the result file.

  /// 0 to 8: the comment that `CommentSTR` stands for, and the last one that `SaveGLDataToFile` writes.
  int CommentInd() const;
  void SetCommentInd(int value);
  QString CommentSTR() const;
  void SetCommentSTR(const QString& text);

  // Loading. Each takes up to `Size` + 1 values and repeats the last one given into the remainder.

  /// Loads the current curve; NaN and infinities are gaps. Returns 0, or -2 for an empty span.
  int Paint(std::span<const float> values);
  /// Loads the X coordinates of `AltCoords` 1 and 3. Load them again after changing `Size`.
  void AltC(std::span<const float> coordinates);
  /// Loads the OLE dates of `AltCoords` 2.
  void AltDate(std::span<const double> dates);
  /// As `Paint`, but always returns 0.
  int PaintNet(std::span<const float> values);
  void AltCNet(std::span<const float> coordinates) { AltC(coordinates); }
  void AltDateNet(std::span<const double> dates) { AltDate(dates); }

  // Texts. A format holds at most one printf conversion of a number, and is safe with any text around it.

  /// The format of the X read-out. Returns 0.
  int FormatX(const QString& format);
  /// The format of the current curve's read-out. Returns 0.
  int FormatY(const QString& format);
  /// The first line of the read-outs on the clipboard; it is not drawn.
  void Formatxy(const QString& caption);
  /// The name of curve `index` on the settings sheet. Returns 0.
  int PutChnText(const QString& text, int index);
  /// Pins a text to the X value `pos`, as a marker that opens on a click. False for a negative `pos`.
  bool AddToolTip(const QString& text, int pos);
  /// Returns true.
  bool RemooveAllToolTips();

  // The view.

  /// Asks for a repaint. Returns 0.
  int Display();
  /// Fits the Y window to the shown curves inside the X window, with margins of 10 %.
  void AutoScaleY();
  /// The first and the last point of the visible window.
  int getStartPoint() const;
  int getEndPoint() const;
  /// Opens the settings sheet. Returns 0.
  int ShowPropSheet();
  void AboutBox();

  // Saving and exporting.

  /// Copies the display state out, for the host's settings. Returns 1.
  int InWindPtr(GraphBlock& block);
  /// Hands a saved state back: window, scales, colours, curve styles and cursor, not the data range or the texts. It
  /// takes effect once control returns to the event loop, and so holds over what the host sets up until then. A block
  /// whose `BlockSize` is wrong is ignored. Returns 1.
  int OutWindPtr(const GraphBlock& block);
  /// The properties by name, those of the current curve among them. Loading gives those that the map lacks their
  /// defaults.
  QVariantMap SaveProperties() const;
  void LoadProperties(const QVariantMap& stored);
  /// The scales, window and shown curves, for a host that writes a result file of its own.
  formats::DtuGraphHeader DtuHeader();
  /// Writes the visible points as a .dtu file. Returns 0, or -1 when it could not be written.
  int SaveGLDataToFile(const QString& path);
  /// Puts the picture on the clipboard.
  void PushToClipBoard();
  /// Puts the visible points on the clipboard as text.
  void PushDataToClipBoard();
  /// Draws the chart, at the control's own size, stretched into the rectangle.
  void DrawPicture(QPainter& painter, int x, int y, int width, int height);

  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 signals:
  /// The settings sheet has applied new values.
  void Modify();

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  /// Follows the application's keys.
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  /// Follows a key of the widget in focus. Returns whether it is the chart's.
  bool TakeKeyFrom(QWidget& owner, QKeyEvent& event);
  QVariantMap DefaultColors() const;
  /// The model, for a change that is to be shown.
  ChartModel& Edit();
  void Redraw();
  /// The model, with all pending changes taken in and laid out for the present size.
  ChartModel& Settled();
  const QImage& Picture();

  std::unique_ptr<ChartModel> model_;
  std::unique_ptr<Renderer> renderer_;
  std::unique_ptr<Interaction> interaction_;
  QPointer<QWidget> ended_entry_;  ///< The entry that Enter has ended, which leaves the focus in it.
  std::unique_ptr<RepaintGate> gate_;
  QPointer<SettingsSheet> sheet_;
  activex::WheelNotches wheel_;
  int sheet_page_ = 0;
  bool sheet_has_scale_page_ = false;
  bool settle_queued_ = false;
};

/// Gives charts that stand one below another the same left margin. For after each change of their levels.
void AlignPlots(std::span<CGlchartCtrl* const> charts);

}  // namespace qelora::glchart
