#include "activex/polar/polar_ctrl.h"

#include <QMouseEvent>
#include <algorithm>
#include <cmath>

#include "activex/chart/keys.h"
#include "activex/chart/label.h"
#include "activex/chart/load_values.h"
#include "activex/common/repaint.h"
#include "activex/polar/painting.h"
#include "platform/numbers.h"

namespace qelora::polar {
namespace {

constexpr int kTextInset = 4;

}  // namespace

CPolarCtrl::CPolarCtrl(QWidget* parent) : ChartWidget(parent) {}

void CPolarCtrl::SetAngleFirst(double degrees) {
  if (std::isfinite(degrees)) activex::SetAndRepaint(*this, curve_.first_degrees, degrees);
}

void CPolarCtrl::SetAngleLast(double degrees) {
  if (std::isfinite(degrees)) activex::SetAndRepaint(*this, curve_.last_degrees, degrees);
}

void CPolarCtrl::SetSize(int points) {
  curve_.values.assign(std::clamp(points, 0, kMostPoints), 0);
  range_ = {};
  if (cursor_ >= curve_.values.size()) cursor_ = 0;
  update();
}

void CPolarCtrl::Paint(std::span<const float> values) {
  chart::LoadSamples(values, curve_.values);
  range_ = chart::MinMax(curve_.values);
  update();
}

void CPolarCtrl::FormatValue(const QString& format) {
  activex::SetAndRepaint(*this, value_format_, format);
}

void CPolarCtrl::FormatAngle(const QString& format) {
  activex::SetAndRepaint(*this, angle_format_, format);
}

void CPolarCtrl::Caption(const QString& text) {
  activex::SetAndRepaint(*this, caption_, text);
}

void CPolarCtrl::SetTeeth(int teeth, bool shown) {
  activex::SetAndRepaint(*this, teeth_, shown ? teeth : 0);
}

QString CPolarCtrl::AngleText() const {
  return curve_.values.empty() ? QString() : platform::FormatNumber(angle_format_, curve_.DegreesOf(cursor_));
}

QString CPolarCtrl::ValueText() const {
  if (curve_.values.empty() || std::isnan(curve_.values[cursor_])) return {};
  return platform::FormatNumber(value_format_, curve_.values[cursor_]);
}

Disc CPolarCtrl::CurrentDisc() const {
  const QSize margin = LabelMargin(fontMetrics());
  const int above_and_below = margin.height() + fontMetrics().height();
  return Disc(rect().adjusted(margin.width(), above_and_below, -margin.width(), -above_and_below), range_);
}

void CPolarCtrl::paintEvent(QPaintEvent* /*event*/) {
  chart::FitPicture(picture_, size(), devicePixelRatioF());
  picture_.fill(Qt::white);
  const Disc disc = CurrentDisc();
  chart::ScaledCanvas canvas(picture_);
  DrawScale(canvas, disc);
  DrawWheel(canvas, disc, teeth_);
  DrawCursor(canvas, disc, curve_, cursor_);
  DrawCurve(canvas, disc, curve_, devicePixelRatioF());

  QPainter painter(this);
  painter.drawImage(0, 0, picture_);
  DrawLabels(painter, disc);
  DrawTexts(painter);
}

void CPolarCtrl::DrawTexts(QPainter& painter) const {
  QRect line(kTextInset, 1, width() - 2 * kTextInset, fontMetrics().height());
  const QString angle = AngleText();
  const int angle_width = std::min(fontMetrics().horizontalAdvance(angle), line.width() / 2);
  painter.setPen(kCursorColour);
  chart::DrawLabel(painter, {line.topLeft(), QSize(angle_width, line.height())}, Qt::AlignLeft, angle);
  painter.setPen(kCurveColour);
  chart::DrawLabel(painter, line.adjusted(angle_width + kTextInset, 0, 0, 0), Qt::AlignRight, ValueText());
  line.moveBottom(height() - 2);
  chart::DrawLabel(painter, line, Qt::AlignLeft, caption_);
}

void CPolarCtrl::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) MoveCursorTo(event->position());
  ChartWidget::mousePressEvent(event);
}

void CPolarCtrl::mouseMoveEvent(QMouseEvent* event) {
  if (event->buttons() & Qt::LeftButton) MoveCursorTo(event->position());
}

void CPolarCtrl::keyPressEvent(QKeyEvent* event) {
  const QPoint direction = chart::CursorDirection(*event);
  if (direction.isNull() || curve_.values.empty()) return ChartWidget::keyPressEvent(event);
  // Right and up lead to the next point, and the first one follows the last.
  activex::SetAndRepaint(*this, cursor_, (cursor_ + Size() + direction.x() - direction.y()) % Size());
  emit MouseWheel();
}

void CPolarCtrl::MoveCursorTo(QPointF position) {
  activex::SetAndRepaint(*this, cursor_, curve_.PointAt(CurrentDisc().DegreesAt(position)));
}

}  // namespace qelora::polar
