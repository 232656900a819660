#pragma once

#include "generators/Shock/pulse.h"
#include "generators/common/shocks/series_window.h"

/// A shock in its tolerance band, as the main window and the report draw it.
namespace qelora::shock {

inline constexpr shaker::Color kToleranceColor = 0x404040;
inline constexpr shaker::Color kShockColor = 0x2020C0;

/// A profile with its curves.
struct RequiredShock {
  RequiredShock(const SHOCKPROFILE& tested, double rate_hz)
      : profile(tested), pulse(BuildShockPulse(tested, rate_hz)), band(BuildToleranceBand(pulse, tested.amplitude)) {}

  /// The whole window, with this share of the amplitude above and below the pulse.
  shaker::TimeView View(double margin) const;

  SHOCKPROFILE profile;
  std::vector<float> pulse;
  ToleranceBand band;
};

/// A sensor's curve.
struct SensorCurve {
  QString name;
  QString unit;
  shaker::Color color;
  std::span<const float> values;
};

/// One for each row that is in use.
std::vector<SensorCurve> SensorCurves(std::span<const shaker::CHANNELINFO> rows, const shaker::SeriesResults& results,
                                      bool averaged);

void SetUpShockChart(glchart::CGlchartCtrl& chart, const RequiredShock& required, std::size_t sensors,
                     const QString& unit);
void DrawShockCurves(glchart::CGlchartCtrl& chart, const RequiredShock& required,
                     const std::vector<SensorCurve>& sensors, std::span<const float> shock, const QString& unit);

}  // namespace qelora::shock
