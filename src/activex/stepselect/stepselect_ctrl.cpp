#include "activex/stepselect/stepselect_ctrl.h"

#include <QRadialGradient>
#include <QtMath>
#include <cmath>

#include "activex/gauge/scale_painting.h"

namespace qelora::activex {
namespace {

/// Distances from the centre, in radii of the knob.
constexpr double kLinesStart = 1.03;
constexpr double kTenthReach = 1.1;
constexpr double kMinorReach = 1.15;
constexpr double kMarkReach = 1.2;

/// A ball around the origin, lit from the top left, with its dimple towards `direction`.
void DrawKnob(QPainter& painter, double radius, const QColor& color, const QPointF& direction) {
  const QPointF shadow_centre(0.02 * radius, 0.06 * radius);
  QRadialGradient shadow(shadow_centre, 1.08 * radius);
  shadow.setStops({{0.84, QColor(0, 0, 0, 90)}, {1, QColor(0, 0, 0, 0)}});
  painter.setPen(Qt::NoPen);
  painter.setBrush(shadow);
  painter.drawEllipse(shadow_centre, 1.08 * radius, 1.08 * radius);

  QRadialGradient ball(QPointF(-0.08, -0.1) * radius, 1.14 * radius, QPointF(-0.3, -0.38) * radius);
  ball.setStops({{0, color.lighter(124)}, {0.6, color}, {0.88, color.darker(128)}, {1, color.darker(175)}});
  painter.setPen(QPen(color.darker(200), 0.8));
  painter.setBrush(ball);
  painter.drawEllipse(QPointF(), radius, radius);

  const QPointF dimple = direction * 0.66 * radius;
  const double dimple_radius = 0.19 * radius;
  const QPointF diagonal = QPointF(0.6, 0.8) * dimple_radius;
  QLinearGradient hollow(dimple - diagonal, dimple + diagonal);
  hollow.setStops({{0, color.darker(185)}, {1, color.lighter(120)}});
  painter.setPen(QPen(color.darker(150), 0.7));
  painter.setBrush(hollow);
  painter.drawEllipse(dimple, dimple_radius, dimple_radius);
}

}  // namespace

CstepselectCtrl::CstepselectCtrl(QWidget* parent)
    : InputGauge({.value = 0, .min = 0, .max = 100, .unit = "A", .point = 0}, parent) {}

void CstepselectCtrl::SetNumbers(int numbers) {
  const auto kind = std::clamp(static_cast<DialNumbers>(numbers), DialNumbers::kNone, DialNumbers::kMarksAndHalves);
  SetAndRepaint(*this, dial_.numbers, kind);
  SetMark(Mark());
}

void CstepselectCtrl::SetMark(int marks) {
  SetAndRepaint(*this, dial_.marks, dial_.IsNumbered() ? std::clamp(marks, 2, 20) : Dial::kUnnumberedMarks);
}

void CstepselectCtrl::DragTo(const QPointF& point) {
  const QLineF pull(QPoint(width() / 2, height() / 2), point);
  if (!pull.isNull()) MoveTo(dial_.PositionToward(pull.angle()) / dial_.LastMark());
}

void CstepselectCtrl::Turn(int direction) {
  MoveTo(dial_.Turned(Position(), direction) / dial_.LastMark());
}

double CstepselectCtrl::KnobRadius() const {
  constexpr double kShareOfRoom = 0.56;
  const double room = std::min(width(), height()) / 2.0;
  const double numbers_width = dial_.IsNumbered() ? 2.1 * FontSize() : 0;
  return std::max(1.0, std::min(kShareOfRoom * room, (room - numbers_width) / kMarkReach));
}

QPointF CstepselectCtrl::Direction(double position) const {
  return QLineF::fromPolar(1, dial_.AngleOf(position)).p2();
}

void CstepselectCtrl::Draw(QPainter& painter) {
  painter.translate(width() / 2, height() / 2);
  DrawKnob(painter, KnobRadius(), ColorFor(*this, FromOleColor(knob_color_)), Direction(active_ ? Position() : 0));
  DrawMarks(painter);
  if (dial_.IsNumbered() && MinValue() != MaxValue()) DrawNumbers(painter);
}

void CstepselectCtrl::DrawLines(QPainter& painter, int per_mark, double reach, const QPen& pen) const {
  painter.setPen(pen);
  for (int line = 0; line <= per_mark * dial_.LastMark(); ++line) {
    const QPointF radius = Direction(static_cast<double>(line) / per_mark) * KnobRadius();
    painter.drawLine(radius * kLinesStart, radius * reach);
  }
}

void CstepselectCtrl::DrawMarks(QPainter& painter) const {
  if (!dial_.IsNumbered()) return DrawLines(painter, 1, kMarkReach, QPen(kInk, 2));
  if (Point() != 0) DrawLines(painter, Point() + 1, kTenthReach, QPen(kMutedInk, 0.5));
  DrawLines(painter, minor_lines_ + 1, kMinorReach, QPen(kInk, 0.7));
  DrawLines(painter, 1, kMarkReach, QPen(kInk, 1));
}

void CstepselectCtrl::DrawNumbers(QPainter& painter) const {
  constexpr double kSameNumber = 0.01;
  constexpr double kGap = 3;
  // A small range is numbered in tens rather than in ones, which keeps the numbers between the marks whole.
  const int plain_exponent = DecimalExponent(MinValue(), MaxValue());
  const int exponent = plain_exponent < 0 ? plain_exponent - 1 : plain_exponent;
  const double factor = std::pow(10, exponent);
  const int stride = dial_.numbers == DialNumbers::kMarksAndHalves ? 1 : 2;
  for (int halves = 0; halves <= 2 * dial_.LastMark(); halves += stride) {
    const double position = halves / 2.0;
    const double number = std::lerp(MinValue(), MaxValue(), position / dial_.LastMark()) / factor;
    const bool chosen = std::abs(number - Value() / factor) < kSameNumber;
    const bool between_marks = halves % 2 != 0;
    QFont font = LabelFont();
    font.setBold(chosen);
    font.setPixelSize(between_marks ? qCeil(0.8 * FontSize()) : FontSize() + (chosen ? 2 : 0));
    const QString text = LabelText(number, LabelDecimals(number));
    const QFontMetricsF metrics(font);
    const QPointF direction = Direction(position);
    const QPointF clear_of_mark(direction.x() * metrics.horizontalAdvance(text), direction.y() * metrics.capHeight());
    painter.setFont(font);
    painter.setPen(chosen ? kAccent : between_marks ? kMutedInk : kInk);
    DrawLabel(painter, direction * (kMarkReach * KnobRadius() + kGap) + clear_of_mark * 0.55, text);
  }
  painter.setPen(kInk);
  UnitRow(exponent, Unit(), LabelFont()).Draw(painter, {0, kMarkReach * KnobRadius() + 1.2 * FontSize()});
}

}  // namespace qelora::activex
