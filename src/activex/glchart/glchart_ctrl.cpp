#include "activex/glchart/glchart_ctrl.h"

#include <QApplication>
#include <QClipboard>
#include <QGuiApplication>
#include <QMessageBox>
#include <QPainter>

#include "activex/glchart/interaction.h"
#include "activex/glchart/model/axes.h"
#include "activex/glchart/model/data_export.h"
#include "activex/glchart/model/tool_tips.h"
#include "activex/glchart/model/y_window.h"
#include "activex/glchart/render/renderer.h"
#include "activex/glchart/repaint_gate.h"
#include "activex/glchart/sheet/settings_sheet.h"
#include "platform/processor_load.h"
#include "platform/text.h"

namespace qelora::glchart {

CGlchartCtrl::CGlchartCtrl(QWidget* parent)
    : ChartWidget(parent),
      model_(std::make_unique<ChartModel>()),
      renderer_(std::make_unique<Renderer>()),
      interaction_(std::make_unique<Interaction>(*model_, [this] { Redraw(); })),
      gate_(std::make_unique<RepaintGate>([load = platform::ProcessorLoad()]() mutable { return load.Percent(); },
                                          [this] { Redraw(); })) {
  qApp->installEventFilter(this);
  const QVariantMap colors = DefaultColors();
  for (auto color = colors.begin(); color != colors.end(); ++color) setProperty(qPrintable(color.key()), *color);
}

CGlchartCtrl::~CGlchartCtrl() {
  delete sheet_;
}

int CGlchartCtrl::Paint(std::span<const float> values) {
  constexpr int kNoValues = -2;
  if (values.empty()) return kNoValues;
  model_->LoadCurve(values);
  gate_->Request();
  return 0;
}

int CGlchartCtrl::PaintNet(std::span<const float> values) {
  Paint(values);
  return 0;
}

void CGlchartCtrl::AltC(std::span<const float> coordinates) {
  if (!coordinates.empty()) Edit().store.LoadCoordinates(coordinates);
}

void CGlchartCtrl::AltDate(std::span<const double> dates) {
  if (!dates.empty()) Edit().store.LoadDates(dates);
}

int CGlchartCtrl::FormatX(const QString& format) {
  platform::WriteField(Edit().block.FormatX, format);
  return 0;
}

int CGlchartCtrl::FormatY(const QString& format) {
  platform::WriteField(Edit().block.FormatY[Ind()], format);
  return 0;
}

void CGlchartCtrl::Formatxy(const QString& caption) {
  platform::WriteField(model_->block.Formatxy, caption);
}

int CGlchartCtrl::PutChnText(const QString& text, int index) {
  if (index >= 0 && index < kMaxCurves) model_->curve_names[index] = text;
  return 0;
}

bool CGlchartCtrl::AddToolTip(const QString& text, int pos) {
  return PinToolTip(Edit(), text, pos);
}

bool CGlchartCtrl::RemooveAllToolTips() {
  Edit().tool_tips.clear();
  return true;
}

int CGlchartCtrl::Display() {
  Redraw();
  return 0;
}

void CGlchartCtrl::AutoScaleY() {
  FitY(Edit(), HiddenFirstCurve::kCountsAsZero);
}

int CGlchartCtrl::getStartPoint() const {
  return Truncate(Axes(*model_).StartIndex());
}

int CGlchartCtrl::getEndPoint() const {
  return Truncate(Axes(*model_).EndIndex());
}

int CGlchartCtrl::ShowPropSheet() {
  if (!IsShowPropSheet()) return 0;
  delete sheet_;
  sheet_has_scale_page_ |= Settled().block.ShowScalePropPage != 0;
  sheet_ = new SettingsSheet(ReadSheetValues(*model_), sheet_has_scale_page_, sheet_page_, this);
  connect(sheet_, &SettingsSheet::PageChosen, this, [this](int page) { sheet_page_ = page; });
  connect(sheet_, &SettingsSheet::accepted, this, [this] {
    ApplySheetValues(sheet_->Values(), Edit());
    Settled();
    emit Modify();
  });
  sheet_->ShowAt(QCursor::pos());
  return 0;
}

void CGlchartCtrl::AboutBox() {
  QMessageBox::about(this, "About Glchart Control", "Glchart Control, Version 4.2");
}

int CGlchartCtrl::InWindPtr(GraphBlock& block) {
  block = Settled().block;
  return 1;
}

int CGlchartCtrl::OutWindPtr(const GraphBlock& block) {
  if (block.BlockSize == kGraphBlockSize) Edit().incoming = block;
  return 1;
}

formats::DtuGraphHeader CGlchartCtrl::DtuHeader() {
  return MakeDtuHeader(Settled());
}

int CGlchartCtrl::SaveGLDataToFile(const QString& path) {
  return SaveDtu(Settled(), path) ? 0 : -1;
}

void CGlchartCtrl::PushToClipBoard() {
  QGuiApplication::clipboard()->setImage(Picture());
}

void CGlchartCtrl::PushDataToClipBoard() {
  QGuiApplication::clipboard()->setText(BuildDataTable(Settled()));
}

void CGlchartCtrl::DrawPicture(QPainter& painter, int x, int y, int width, int height) {
  painter.save();
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.drawImage(QRect(x, y, width, height), Picture());
  painter.restore();
}

QSize CGlchartCtrl::sizeHint() const {
  return {600, 340};
}

QSize CGlchartCtrl::minimumSizeHint() const {
  return {130, 115};
}

void CGlchartCtrl::paintEvent(QPaintEvent*) {
  const QImage& picture = Picture();
  QPainter painter(this);
  if (model_->suspended) painter.fillRect(rect(), activex::FromOleColor(ClrFon()));
  painter.drawImage(0, 0, picture);
}

int CGlchartCtrl::OwnLeftMargin() {
  return Settled().own_left_margin;
}

void CGlchartCtrl::SetLeastLeftMargin(int pixels) {
  if (model_->least_left_margin != pixels) Edit().least_left_margin = pixels;
}

void AlignPlots(std::span<CGlchartCtrl* const> charts) {
  int widest = 0;
  for (CGlchartCtrl* chart : charts) widest = std::max(widest, chart->OwnLeftMargin());
  for (CGlchartCtrl* chart : charts) chart->SetLeastLeftMargin(widest);
}

ChartModel& CGlchartCtrl::Edit() {
  Redraw();
  return *model_;
}

void CGlchartCtrl::Redraw() {
  if (isVisible()) return update();
  // Nothing paints a hidden widget, yet its host must see the same window and cursor as if it were shown.
  if (std::exchange(settle_queued_, true)) return;
  QTimer::singleShot(0, this, [this] {
    settle_queued_ = false;
    if (!model_->suspended) Settled();
  });
}

ChartModel& CGlchartCtrl::Settled() {
  model_->Settle(size());
  return *model_;
}

const QImage& CGlchartCtrl::Picture() {
  if (!model_->suspended || renderer_->Picture().isNull()) renderer_->Render(Settled(), devicePixelRatioF());
  return renderer_->Picture();
}

}  // namespace qelora::glchart
