#include "activex/grid/grid_ctrl.h"

#include <QBuffer>
#include <QClipboard>
#include <QGuiApplication>
#include <QMessageBox>
#include <QPainter>
#include <algorithm>

#include "activex/chart/property_exchange.h"
#include "platform/files.h"

namespace qelora::grid {
namespace {

using namespace std::chrono_literals;

constexpr auto kAfterglowPeriod = 200ms;
constexpr int kLongestText = 199;
constexpr int kLastLineType = 15;
constexpr int kNoValues = -2;

}  // namespace

CGridCtrl::CGridCtrl(QWidget* parent) : ChartWidget(parent) {
  // Derived from the dialog's face, the colours stand out on a light theme and on a dark one.
  const OleColor face = activex::PlainColor(activex::kButtonFace);
  model_.colors = {.background = face,
                   .grid = face ^ 0x00C0C0,
                   .cursor = face ^ 0xC02020,
                   .digits = face ^ 0xFF80FF,
                   .legend = face ^ 0x80FFFF};
  written_.color = face ^ 0x2020C0;

  afterglow_timer_.callOnTimeout(this, qOverload<>(&QWidget::update));
  afterglow_timer_.start(kAfterglowPeriod);
}

void CGridCtrl::SetSize(int points) {
  Edit().curves.Reshape(points, Number());
}

void CGridCtrl::SetNumber(int curves) {
  Edit().curves.Reshape(Size(), curves);
  current_curve_ = std::min(current_curve_, Number() - 1);
  written_.index = std::clamp(written_.index, 0, Number() - 1);
}

void CGridCtrl::SetInd(int curve) {
  current_curve_ = written_.index = std::clamp(curve, 0, Number() - 1);
}

void CGridCtrl::SetNumVisiblePoints(int points) {
  Edit().visible_points = std::clamp(points, -1, Size() - 1);
}

void CGridCtrl::SetPx(int point) {
  Edit().cursor = std::clamp(point, 0, Size() - 1);
}

int CGridCtrl::Paint(std::span<const float> values) {
  if (values.empty()) return kNoValues;
  Edit().curves.Load(current_curve_, values);
  return 0;
}

void CGridCtrl::AltC(std::span<const float> coordinates) {
  Edit().curves.LoadCoordinates(coordinates);
}

void CGridCtrl::SetClrGrf(OleColor color) {
  Edit().curves.Style(current_curve_).color = written_.color = color;
}

void CGridCtrl::SetValid(int shown) {
  Edit().curves.Style(current_curve_).shown = shown != 0;
  written_.shown = shown;
}

void CGridCtrl::SetTypeLine(int type) {
  Edit().curves.Style(current_curve_).line_type = model_.last_line_type = std::clamp(type, 0, kLastLineType);
}

void CGridCtrl::SetTypeGrf(int type) {
  written_.curve_type = std::clamp(type, 0, 1);
}

void CGridCtrl::SetMathlx(double x) {
  Edit().window.SetLeft(x);
  model_.KeepCursorInView();
}

void CGridCtrl::SetMathdx(double span) {
  Edit().window.SetWidth(span);
  model_.KeepCursorInView();
}

void CGridCtrl::ShowX(double from, double to) {
  Edit().window.ShowX({from, to});
  model_.KeepCursorInView();
}

void CGridCtrl::SetLog(int on) {
  model_.logarithmic = on != 0;
  written_.logarithmic = on;
}

void CGridCtrl::AutoScaleY() {
  Edit().AutoScaleY();
}

void CGridCtrl::SetTypeAbs(int flags) {
  Edit().axis_flags = written_.axis_flags = flags;
}

void CGridCtrl::SetLuminescence(int alpha) {
  model_.wash_alpha = std::clamp(alpha, 0, 255);
}

int CGridCtrl::FormatX(const QString& format) {
  Edit().x_format = format.left(kLongestText);
  return 0;
}

int CGridCtrl::FormatY(const QString& format) {
  Edit().curves.Style(current_curve_).format = format.left(kLongestText);
  return 0;
}

void CGridCtrl::Formatxy(const QString& caption) {
  model_.caption = caption.left(kLongestText);
}

int CGridCtrl::Display() {
  Edit();
  return 0;
}

void CGridCtrl::PushToClipBoard() {
  QGuiApplication::clipboard()->setImage(Picture().copy());
}

bool CGridCtrl::savePng(const QString& path) {
  QBuffer png;
  return Picture().save(&png, "PNG") && platform::ReplaceFile(path, png.data());
}

void CGridCtrl::AboutBox() {
  QMessageBox::about(this, "About Grid Control", "Grid Control, Version 4.2");
}

void CGridCtrl::ExchangeMembers(auto& self, auto& exchange) {
  auto& model = self.model_;
  exchange("ClrGrf", self.written_.color);
  exchange("ClrGrd", model.colors.grid);
  exchange("ClrCrs", model.colors.cursor);
  exchange("ClrDig", model.colors.digits);
  exchange("ClrLeg", model.colors.legend);
  exchange("Valid", self.written_.shown);
  exchange("TypeLine", model.last_line_type);
  exchange("TypeGrf", self.written_.curve_type);
  exchange("TypeAbs", self.written_.axis_flags);
  exchange("MakeUpor", model.window.limit_y);
  exchange("Xfirst", model.window.x_first);
  exchange("Xend", model.window.x_end);
  exchange("Mathly", model.window.bottom);
  exchange("Mathdy", model.window.height);
  exchange("Mathlx", model.window.left);
  exchange("Mathdx", model.window.width);
  exchange("UporVerh", model.window.upper_limit);
  exchange("UporNis", model.window.lower_limit);
  exchange("Px", model.cursor);
  exchange("Ind", self.written_.index);
  exchange("Log", self.written_.logarithmic);
}

QVariantMap CGridCtrl::SaveProperties() const {
  chart::PropertySaver save;
  save("ClrFon", ClrFon());
  save("Size", Size());
  save("Number", Number());
  ExchangeMembers(*this, save);
  return save.stored;
}

void CGridCtrl::LoadProperties(const QVariantMap& stored) {
  const chart::PropertyLoader load{stored};
  int points = Size();
  int curves = Number();
  load("Size", points);
  load("Number", curves);
  ExchangeMembers(*this, load);

  if (points != Size() || curves != Number()) {
    SetSize(points);
    SetNumber(curves);
    Edit().curves.ResetCoordinates();
  }
  written_.index = std::clamp(written_.index, 0, Number() - 1);
  model_.last_line_type = std::clamp(TypeLine(), 0, kLastLineType);
  SetTypeGrf(TypeGrf());
  Edit().Settle();
  SetXend(Xend());
  SetMathdx(Mathdx());
  SetMathlx(Mathlx());
  SetMathly(Mathly());
  SetMathdy(Mathdy());
}

void CGridCtrl::paintEvent(QPaintEvent*) {
  picture_is_stale_ = true;  // Every repaint is a new frame, so that the afterglow fades.
  const QImage& picture = Picture();
  QPainter(this).drawImage(0, 0, picture);
}

Model& CGridCtrl::Edit() {
  picture_is_stale_ = true;
  update();
  return model_;
}

Model& CGridCtrl::Settled() {
  model_.Settle();
  model_.plot = renderer_.LayOut(model_, size());
  return model_;
}

const QImage& CGridCtrl::Picture() {
  const bool resized = std::exchange(pictured_size_, size()) != size();
  if (std::exchange(picture_is_stale_, false) || resized) renderer_.Render(Settled(), size(), devicePixelRatioF());
  return renderer_.picture();
}

std::span<const float> CGridCtrl::PointsAt(const float* values) const {
  return {values, values ? static_cast<std::size_t>(Size()) : 0};
}

}  // namespace qelora::grid
