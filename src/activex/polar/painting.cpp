#include "activex/polar/painting.h"

#include <QtMath>
#include <algorithm>
#include <cmath>

#include "activex/chart/label.h"
#include "activex/chart/ticks.h"

namespace qelora::polar {
namespace {

constexpr int kRayStepDegrees = 30;
constexpr int kLabelGap = 3;

struct Place {
  double degrees;
  double radius;
};

/// A line along which angle and radius change evenly: part of a circle where the radii are equal.
void DrawArc(chart::ScaledCanvas& canvas, const Disc& disc, Place from, Place to, QRgb colour) {
  // Such a chord stays within half a pixel of a circle with a radius of 3000.
  constexpr double kChordDegrees = 2;
  const double sweep = std::min(std::abs(to.degrees - from.degrees), kTurnDegrees);
  const int chords = std::max(qCeil(sweep / kChordDegrees), 1);
  QPointF start = disc.At(from.degrees, from.radius);
  for (int chord = 1; chord <= chords; ++chord) {
    const double share = 1.0 * chord / chords;
    const QPointF end = disc.At(std::lerp(from.degrees, to.degrees, share), std::lerp(from.radius, to.radius, share));
    canvas.Line(std::exchange(start, end), end, colour);
  }
}

std::vector<double> CircleValues(const Disc& disc) {
  // Half a step more, so that rounding cannot lose the rim.
  return chart::Ticks(disc.centre_value(), disc.rim_value() - disc.centre_value() + disc.step() / 2, disc.step());
}

/// Joins each point to the next.
void DrawSparseCurve(chart::ScaledCanvas& canvas, const Disc& disc, const Curve& curve) {
  const auto place = [&](std::size_t i) { return Place{curve.DegreesOf(i), disc.RadiusOf(curve.values[i])}; };
  for (std::size_t i = 0; i < curve.values.size(); ++i) {
    if (std::isnan(curve.values[i])) continue;
    const bool joined = i + 1 < curve.values.size() && !std::isnan(curve.values[i + 1]);
    DrawArc(canvas, disc, place(i), place(joined ? i + 1 : i), kCurveColour);
  }
}

/// Gives each of so many narrow sectors one stroke, from its lowest to its highest value.
void DrawDenseCurve(chart::ScaledCanvas& canvas, const Disc& disc, const Curve& curve, std::size_t sectors) {
  const std::span values(curve.values);
  for (std::size_t sector = 0; sector < sectors; ++sector) {
    // A sector ends with the first point of the next, so that their strokes meet.
    const std::size_t first = sector * (values.size() - 1) / sectors;
    const std::size_t last = (sector + 1) * (values.size() - 1) / sectors;
    const chart::ValueRange range = chart::MinMax(values.subspan(first, last - first + 1));
    if (range.IsEmpty()) continue;
    const QPointF outwards =
        Disc::Outwards(std::lerp(curve.first_degrees, curve.last_degrees, (sector + 0.5) / sectors));
    canvas.Line(disc.centre() + disc.RadiusOf(range.min) * outwards,
                disc.centre() + disc.RadiusOf(range.max) * outwards, kCurveColour);
  }
}

}  // namespace

void DrawScale(chart::ScaledCanvas& canvas, const Disc& disc) {
  for (const double value : CircleValues(disc)) {
    DrawArc(canvas, disc, {0, disc.RadiusOf(value)}, {kTurnDegrees, disc.RadiusOf(value)}, kScaleColour);
  }
  for (int degrees = 0; degrees < kTurnDegrees; degrees += kRayStepDegrees) {
    canvas.Line(disc.centre(), disc.At(degrees, disc.radius()), kScaleColour);
  }
}

void DrawWheel(chart::ScaledCanvas& canvas, const Disc& disc, int teeth) {
  const double tip = 0.96 * disc.radius();
  const double root = 0.86 * disc.radius();
  // More teeth than this are one solid ring on any screen.
  constexpr int kMostTeeth = 10'000;
  teeth = std::min(teeth, kMostTeeth);
  for (int tooth = 0; tooth < teeth; ++tooth) {
    const auto at = [&](double pitches, double radius) {
      return Place{(tooth + pitches) * kTurnDegrees / teeth, radius};
    };
    const Place corners[] = {at(-0.15, tip), at(0.15, tip), at(0.3, root), at(0.7, root), at(0.85, tip)};
    for (std::size_t i = 1; i < std::size(corners); ++i)
      DrawArc(canvas, disc, corners[i - 1], corners[i], kWheelColour);
  }
}

void DrawCurve(chart::ScaledCanvas& canvas, const Disc& disc, const Curve& curve, double ratio) {
  if (curve.values.empty()) return;
  // Strokes that are a whole pixel apart at the rim would leave holes where they run aslant.
  constexpr double kSectorsPerPixel = 1.5;
  const double rim_pixels =
      qDegreesToRadians(std::abs(curve.last_degrees - curve.first_degrees)) * disc.radius() * ratio;
  const double sectors = std::max(std::ceil(kSectorsPerPixel * rim_pixels), 1.0);
  const std::size_t last = curve.values.size() - 1;
  if (last > sectors) {
    DrawDenseCurve(canvas, disc, curve, static_cast<std::size_t>(sectors));
  } else {
    DrawSparseCurve(canvas, disc, curve);
  }
  if (std::isnan(curve.values.back()) || std::isnan(curve.values.front())) return;
  DrawArc(canvas, disc, {curve.DegreesOf(last), disc.RadiusOf(curve.values.back())},
          {curve.ClosingDegrees(), disc.RadiusOf(curve.values.front())}, kCurveColour);
}

void DrawCursor(chart::ScaledCanvas& canvas, const Disc& disc, const Curve& curve, std::size_t point) {
  if (point >= curve.values.size()) return;
  constexpr int kMarkSize = 5;
  const double degrees = curve.DegreesOf(point);
  canvas.Line(disc.centre(), disc.At(degrees, disc.radius()), kCursorColour);
  if (std::isnan(curve.values[point])) return;
  canvas.Point(disc.At(degrees, disc.RadiusOf(curve.values[point])), kCursorColour, kMarkSize);
}

void DrawLabels(QPainter& painter, const Disc& disc) {
  const QFontMetrics metrics = painter.fontMetrics();
  const auto size_of = [&](const QString& text) { return QSize(metrics.horizontalAdvance(text), metrics.height()); };
  painter.setPen(kLabelColour);
  for (int degrees = 0; degrees < kTurnDegrees; degrees += kRayStepDegrees) {
    const QString text = QString::number(degrees) + "°";
    const QPointF outwards = Disc::Outwards(degrees);
    QRect box({}, size_of(text));
    const QPointF clearance(outwards.x() * box.width() / 2, outwards.y() * box.height() / 2);
    box.moveCenter((disc.At(degrees, disc.radius() + kLabelGap) + clearance).toPoint());
    chart::DrawLabel(painter, box, Qt::AlignLeft, text);
  }
  for (const double value : CircleValues(disc)) {
    const QString text = chart::TickLabel(value, disc.step());
    const QPoint corner = disc.At(90, disc.RadiusOf(value)).toPoint() + QPoint(kLabelGap, 1);
    chart::DrawLabel(painter, {corner, size_of(text)}, Qt::AlignLeft, text);
  }
}

QSize LabelMargin(const QFontMetrics& metrics) {
  return QSize(metrics.horizontalAdvance("180°"), metrics.height()) + 2 * QSize(kLabelGap, kLabelGap);
}

}  // namespace qelora::polar
