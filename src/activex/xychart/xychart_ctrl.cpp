#include "activex/xychart/xychart_ctrl.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QPainter>

#include "activex/chart/picture.h"
#include "activex/chart/property_exchange.h"
#include "activex/xychart/data_file.h"
#include "activex/xychart/renderer.h"
#include "activex/xychart/settings_sheet.h"
#include "platform/numbers.h"

namespace qelora::xychart {
namespace {

constexpr int kLongestFormat = 99;
constexpr int kFrameRatePeriodMs = 5000;

int ResultCode(bool succeeded) {
  return succeeded ? 0 : -1;
}

}  // namespace

CXychartCtrl::CXychartCtrl(QWidget* parent) : ChartWidget(parent) {
  // Derived from the dialog's face, the colours stand out on a light theme and on a dark one.
  const OleColor face = activex::PlainColor(activex::kButtonFace);
  model_.colors = {.background = face,
                   .grid = face ^ 0xFF80FF,
                   .legend = face ^ 0x20FF20,
                   .digits = face ^ 0xFF4040,
                   .curve_begin = face ^ 0xFFFF40,
                   .curve_end = face ^ 0xE0E0E0,
                   .cursor = face ^ 0xFF4040};
  frame_clock_.start();
}

void CXychartCtrl::SetLeftRight(bool positive) {
  Edit().left_right = positive;
  model_.SetTimeLimits(NumPoints());
}

int CXychartCtrl::PutNewPoint(float x, float y) {
  Edit().Stream(std::array{x, y});
  return 0;
}

int CXychartCtrl::PutNewPointXYZ(float x, float y, float z) {
  Edit().Stream(std::array{x, y, z});
  return 0;
}

int CXychartCtrl::PutXYZPoints(Values x, Values y, Values z) {
  Points& points = Edit().points;
  points.Load(kX, x, !LeftRight());
  points.Load(kY, y, !LeftRight());
  points.Load(kZ, z, !LeftRight());
  return 0;
}

int CXychartCtrl::ResetPlotter() {
  SetNumPoints(NumPoints());
  return 0;
}

void CXychartCtrl::SetSquareScale(int square) {
  model_.square_scale = square;
  AutoScale();
}

int CXychartCtrl::AutoScale() {
  if (testAttribute(Qt::WA_Resized)) model_.LayOut(size());  // Before that the size is only a placeholder.
  return ResultCode(Edit().AutoScale());
}

void CXychartCtrl::ChangeProperties() {
  auto* sheet = new CPropSheet(SheetValues(model_), this);
  sheet->setAttribute(Qt::WA_DeleteOnClose);
  connect(sheet, &CPropSheet::Applied, this, [this](const SheetValues& values) { values.ApplyTo(Edit()); });
  sheet->exec();
}

void CXychartCtrl::SetCommentSTR(const QString& text) {
  last_comment_ = text;
  if (comment_index_ >= 0 && comment_index_ < std::ssize(model_.comments)) model_.comments[comment_index_] = text;
}

int CXychartCtrl::SaveDateToFile(const QString& path) const {
  return ResultCode(SaveFile(model_, path));
}

int CXychartCtrl::LoadComments(const QString& path) {
  return ResultCode(LoadFileComments(model_, path));
}

int CXychartCtrl::LoadDataFromFile(const QString& path) {
  return ResultCode(LoadFile(Edit(), path));
}

int CXychartCtrl::LoadDataFromFileNet(const QString& path) {
  LoadDataFromFile(path);
  return 0;
}

void CXychartCtrl::PrintScreen() {
  Render();
  QGuiApplication::clipboard()->setImage(picture_.copy());
}

void CXychartCtrl::PutDataToClipboard() const {
  QGuiApplication::clipboard()->setText(ClipboardText(model_));
}

void CXychartCtrl::ExchangeMembers(auto& self, auto& exchange) {
  auto& model = self.model_;
  exchange("TypeCoord", model.plane_code);
  exchange("TypeLine", model.grid_flags);
  exchange("FontSize", model.font_pixels);
  exchange("CommentIND", self.comment_index_);
  exchange("MathDX", model.axes[kX].span);
  exchange("MathLX", model.axes[kX].lower);
  exchange("MathDY", model.axes[kY].span);
  exchange("MathLY", model.axes[kY].lower);
  exchange("MathDZ", model.axes[kTime].span);
  exchange("MathLZ", model.axes[kTime].lower);
  exchange("UporXVerh", model.axes[kX].upper_limit);
  exchange("UporYVerh", model.axes[kY].upper_limit);
  exchange("UporZVerh", model.axes[kTime].upper_limit);
  exchange("UporXNis", model.axes[kX].lower_limit);
  exchange("UporYNis", model.axes[kY].lower_limit);
  exchange("UporZNis", model.axes[kTime].lower_limit);
  exchange("UporDelta", model.min_span);
  exchange("DeltaT", model.time_step);
  exchange("FixedTime", model.fixed_time);
  exchange("LeftRight", model.left_right);
  exchange("AutoMX", model.time_follows);
  exchange("ShowFPS", self.shows_frame_rate_);
  exchange("ClrFon", model.colors.background);
  exchange("ClrCur", model.colors.cursor);
  exchange("ClrGrfBeg", model.colors.curve_begin);
  exchange("ClrGrfEng", model.colors.curve_end);  // Stored under this spelling.
  exchange("ClrGrd", model.colors.grid);
  exchange("ClrLeg", model.colors.legend);
  exchange("ClrNum", model.colors.digits);
  exchange("FontName", model.font_name);
  exchange("CommentSTR", self.last_comment_);
  exchange("SquareScale", model.square_scale);
}

QVariantMap CXychartCtrl::SaveProperties() const {
  chart::PropertySaver save;
  save("NumPoints", NumPoints());
  ExchangeMembers(*this, save);
  return save.stored;
}

void CXychartCtrl::LoadProperties(const QVariantMap& stored) {
  const chart::PropertyLoader load{stored};
  int places = NumPoints();
  load("NumPoints", places);
  SetNumPoints(places);
  ExchangeMembers(*this, load);
}

void CXychartCtrl::paintEvent(QPaintEvent*) {
  Render();
  QPainter(this).drawImage(0, 0, picture_);
}

Model& CXychartCtrl::Edit() {
  update();
  return model_;
}

void CXychartCtrl::Render() {
  if (size().isEmpty()) return;
  model_.LayOut(size());
  chart::FitPicture(picture_, size(), devicePixelRatioF());
  picture_.fill(activex::FromOleColor(ClrFon()));
  model_.plane().Is3D() ? DrawSpaceView(model_, picture_) : DrawFlatView(model_, picture_);

  ++frames_;
  if (frame_clock_.hasExpired(kFrameRatePeriodMs)) {
    frames_per_second_ = std::exchange(frames_, 0) * 1000.0 / frame_clock_.restart();
  }
  if (shows_frame_rate_) DrawFrameRate();
}

void CXychartCtrl::DrawFrameRate() {
  QPainter painter(&picture_);
  painter.setFont(model_.Font());
  painter.setPen(Qt::white);
  painter.drawText(10, 10, platform::FormatNumber(u"FPS=%7.2f", frames_per_second_));
}

int CXychartCtrl::SetFormat(AxisId axis, const QString& format) {
  Edit().axes[axis].format = format.left(kLongestFormat);
  return 0;
}

CXychartCtrl::Values CXychartCtrl::At(const float* values) const {
  return {values, values ? static_cast<std::size_t>(NumPoints()) : 0};
}

}  // namespace qelora::xychart
