#pragma once

#include <QCursor>
#include <QPoint>
#include <QRect>
#include <array>

namespace qelora::chart {

/// The parts of a chart that the mouse tells apart: the plot, the four quarters of the strip left of it (top first),
/// the four quarters of the strip below it (left first), and the corner under the Y scale.
enum class Zone {
  kNone = -1,
  kPlot = 0,
  kScrollUp = 1,
  kZoomInY = 2,
  kZoomOutY = 3,
  kScrollDown = 4,
  kScrollLeft = 5,
  kZoomOutX = 6,
  kZoomInX = 7,
  kScrollRight = 8,
  kAutoScale = 9,
};

/// Those of a vertical scale from its top, the corner under it last.
inline constexpr std::array kVerticalZones{Zone::kScrollUp, Zone::kZoomInY, Zone::kZoomOutY, Zone::kScrollDown,
                                           Zone::kAutoScale};

/// What a click acts on. One that was pressed in the plot moves the cursor there, wherever it is let go.
constexpr Zone ClickedZone(Zone pressed, Zone released) {
  return pressed == Zone::kPlot ? pressed : released;
}

/// The zone under `point` for a chart whose plot area is `plot`. All that lies right of the left strip, between the
/// plot's top and bottom, is `kPlot`; all above the plot is `kNone`.
Zone ZoneAt(const QRect& plot, QPoint point);

/// The pointer shape that tells what a click in `zone` does; the ordinary arrow for `kNone`.
QCursor ZoneCursor(Zone zone);

}  // namespace qelora::chart
