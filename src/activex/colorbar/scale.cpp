#include "activex/colorbar/scale.h"

#include <algorithm>

#include "activex/chart/color_ramp.h"
#include "activex/chart/label.h"
#include "activex/chart/ticks.h"
#include "activex/chart/truncate.h"
#include "activex/common/bevel.h"

namespace qelora::colorbar {
namespace {

using chart::Zone;

constexpr int kFontPixels = 12;

/// The area inside the border: the colours fill its left half and the labels its right half.
QRect Face(QSize size) {
  return {activex::kBevelWidth, activex::kBevelWidth, size.width() - 5, std::max(size.height() - 5, 1)};
}

int Middle(const QRect& face) {
  return (face.right() + 1) / 2;
}

int RowOf(double value, const Scale& scale, const QRect& face) {
  return face.bottom() - chart::Truncate((value - scale.bottom) / scale.span * (face.height() - 1) + 0.5);
}

void DrawColors(QPainter& painter, const Scale& scale, const QRect& face) {
  const chart::Ramp ramp = scale.grey == 1 ? chart::Ramp::kGrey : chart::Ramp::kColor;
  for (int row = 0; row < face.height(); ++row) {
    const double level = static_cast<double>(face.height() - row) / face.height();
    painter.fillRect(face.left() + 2, face.top() + row, Middle(face) - 10, 1, QColor(chart::RampColor(level, ramp)));
  }
}

void DrawTicks(QPainter& painter, const Scale& scale, const QRect& face) {
  constexpr int kTickLength = 10;
  for (const auto [value, thickness] : chart::RuledTicks(scale.bottom, scale.span, face.height())) {
    painter.fillRect(Middle(face) - 8, RowOf(value, scale, face) - thickness / 2, kTickLength, thickness,
                     activex::FromOleColor(scale.ticks));
  }
}

void DrawLabels(QPainter& painter, const Scale& scale, const QRect& face) {
  QFont font("Arial");
  font.setPixelSize(kFontPixels);
  painter.setFont(font);
  painter.setPen(activex::FromOleColor(scale.digits));
  const int height = painter.fontMetrics().height();
  const int left = Middle(face) + 3;  // Clear of the ticks.
  const double step = chart::NiceStep(scale.span, chart::Divisions(face.height(), 5), 5);
  int free_above = face.bottom() + 1;
  for (const double value : chart::Ticks(scale.bottom, scale.span, step)) {
    // A label stands on its tick, or hangs from it where there is no room above.
    const int row = RowOf(value, scale, face);
    const int top = row - height >= face.top() ? row - height : row + height / 8;
    if (top + height > free_above) continue;
    free_above = top;
    const QRect box(left, top, face.right() + 1 - left, height);
    chart::DrawLabel(painter, box, Qt::AlignLeft, chart::TickLabel(value, step));
  }
}

}  // namespace

void Scale::Apply(chart::ScaleStep step) {
  if (step.IsZoom()) {
    bottom += span * (1 - step.Factor()) / 2;
    span *= step.Factor();
  } else {
    bottom += step.Share() * span;
  }
}

Zone ZoneAt(QSize size, int y) {
  const QRect face = Face(size);
  const auto fifth = (y - face.top()) * std::ssize(chart::kVerticalZones) / face.height();
  return fifth >= 0 && fifth < std::ssize(chart::kVerticalZones) ? chart::kVerticalZones[fifth] : Zone::kNone;
}

void DrawScale(QPainter& painter, const Scale& scale, QSize size) {
  const QRect bounds(QPoint(), size);
  const QRect face = Face(size);
  painter.fillRect(bounds, activex::FromOleColor(scale.background));
  painter.save();
  painter.setClipRect(face);
  DrawColors(painter, scale, face);
  DrawTicks(painter, scale, face);
  DrawLabels(painter, scale, face);
  painter.restore();
  activex::DrawBevel(painter, bounds, activex::Relief::kSunken);
}

}  // namespace qelora::colorbar
