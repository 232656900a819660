#include "activex/tachoctl/dial_face.h"

#include <QLinearGradient>
#include <QRadialGradient>

#include "activex/common/fitted_text.h"
#include "activex/common/look.h"

namespace qelora::activex {
namespace {

constexpr double kRimRadius = kDialSize / 2 - 1;
constexpr double kFaceRadius = 101;
constexpr double kTicksRadius = 96;
constexpr double kNumbersRadius = 71;
constexpr double kHubRadius = 9;
constexpr QColor kText(255, 255, 255, 200);

/// The unit vector `degrees` clockwise from the mark 0.
QPointF Direction(double degrees) {
  return QLineF::fromPolar(1, 90 + kDialSweepDegrees / 2 - degrees).p2();
}

void FillDisc(QPainter& painter, double radius, const QBrush& brush) {
  painter.setPen(Qt::NoPen);
  painter.setBrush(brush);
  painter.drawEllipse(QPointF(), radius, radius);
}

QLinearGradient Downwards(double radius, const QColor& top, const QColor& bottom) {
  QLinearGradient gradient(-radius / 3, -radius, radius / 3, radius);
  gradient.setStops({{0, top}, {1, bottom}});
  return gradient;
}

void DrawCase(QPainter& painter) {
  FillDisc(painter, kRimRadius, kMutedInk);
  FillDisc(painter, kRimRadius - 0.7, Downwards(kRimRadius, Qt::white, QColor(0x98, 0xA2, 0xAB)));
  FillDisc(painter, kFaceRadius + 2.5, Downwards(kRimRadius, QColor(0x7C, 0x86, 0x90), QColor(0xF0, 0xF3, 0xF5)));
  QRadialGradient face(QPointF(), kFaceRadius, QPointF(0, -40));
  face.setStops({{0, kDarkGlass.lighter(165)}, {0.8, kDarkGlass}, {1, kDarkGlass.darker(190)}});
  FillDisc(painter, kFaceRadius, face);
}

void DrawScale(QPainter& painter) {
  constexpr int kTicksPerNumber = 10;
  constexpr int kTicks = kDialTopNumber * kTicksPerNumber;
  const QRectF number_box(-12, -8.5, 24, 17);
  for (int tick = 0; tick <= kTicks; ++tick) {
    const QPointF direction = Direction(kDialSweepDegrees * tick / kTicks);
    const bool numbered = tick % kTicksPerNumber == 0;
    const bool half = tick % (kTicksPerNumber / 2) == 0;
    painter.setPen(QPen(half ? kSafe : kSafe.darker(135),
                        numbered ? 2.4
                        : half   ? 1.3
                                 : 0.8,
                        Qt::SolidLine, Qt::FlatCap));
    painter.drawLine(direction * kTicksRadius, direction * (kTicksRadius - (numbered ? 13 : half ? 9 : 5)));
    if (!numbered) continue;
    painter.setPen(kGlass);
    DrawFittedText(painter, number_box.translated(direction * kNumbersRadius), QString::number(tick / kTicksPerNumber),
                   ReadoutFont());
  }
}

}  // namespace

void DrawDialFace(QPainter& painter) {
  DrawCase(painter);
  DrawScale(painter);
}

void DrawDialTexts(QPainter& painter, const QString& multiplier, const QString& value) {
  painter.setPen(kText);
  DrawFittedText(painter, QRectF(-40, -36, 80, 15), multiplier, ScaleFont());
  const QRectF window(-42, 58, 84, 24);
  painter.setPen(QPen(kDarkGlass.lighter(190), 0.8));
  painter.setBrush(kDarkGlass.darker(210));
  painter.drawRoundedRect(window, 4, 4);
  painter.setPen(kGlass);
  DrawFittedText(painter, window.adjusted(4, 1, -4, -1), value, ReadoutFont());
}

void DrawDialNeedle(QPainter& painter, double degrees) {
  const QPointF along = Direction(degrees);
  const QPointF across = Direction(degrees + 90);
  const QPointF tip = along * (kTicksRadius - 4);
  const QPointF tail = along * -18;
  // Half transparent where it passes over the texts, solid where it is read.
  QColor translucent = kDanger;
  translucent.setAlphaF(0.5);
  QLinearGradient color(QPointF(), tip);
  color.setStops({{0, kDanger}, {0.3, translucent}, {0.75, kDanger}});
  painter.setPen(Qt::NoPen);
  painter.setBrush(color);
  painter.drawPolygon(QPolygonF({tail - across * 3.2, tip - across * 0.7, tip + across * 0.7, tail + across * 3.2}));
  FillDisc(painter, kHubRadius + 1.5, kDarkGlass.darker(200));
  FillDisc(painter, kHubRadius, Downwards(kHubRadius, kSafe.lighter(125), kSafe.darker(200)));
}

}  // namespace qelora::activex
