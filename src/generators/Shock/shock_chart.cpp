#include "generators/Shock/shock_chart.h"

namespace qelora::shock {

shaker::TimeView RequiredShock::View(double margin) const {
  const double half_ms = 500 * profile.WindowSeconds();
  const bool rises = profile.seismic || profile.direction == Direction::kUp;
  const bool falls = profile.seismic || profile.direction == Direction::kDown;
  return {.x_format = "Время %.2f мс",
          .points = pulse.size(),
          .first_ms = -half_ms,
          .end_ms = half_ms,
          .lowest = -(margin + falls) * profile.amplitude,
          .highest = (margin + rises) * profile.amplitude};
}

std::vector<SensorCurve> SensorCurves(std::span<const shaker::CHANNELINFO> rows, const shaker::SeriesResults& results,
                                      bool averaged) {
  std::vector<SensorCurve> curves;
  for (std::size_t index = 0; index < rows.size(); ++index) {
    const shaker::CHANNELINFO& row = rows[index];
    if (row.IsUsed()) curves.push_back({row.name, row.unit, row.color, results.Sensor(index).Choose(averaged)});
  }
  return curves;
}

void SetUpShockChart(glchart::CGlchartCtrl& chart, const RequiredShock& required, std::size_t sensors,
                     const QString& unit) {
  required.View(0.3).ApplyTo(chart, static_cast<int>(sensors) + 3, unit);
}

void DrawShockCurves(glchart::CGlchartCtrl& chart, const RequiredShock& required,
                     const std::vector<SensorCurve>& sensors, std::span<const float> shock, const QString& unit) {
  int index = 0;
  const auto draw = [&](const SensorCurve& curve, int width) {
    shaker::DrawCurve(chart, index++, {shaker::ReadOutFormat(curve.name, "%.1f", curve.unit), curve.color, width},
                      curve.values);
  };
  draw({"Допуск(+)", unit, kToleranceColor, required.band.upper}, 1);
  draw({"Допуск(-)", unit, kToleranceColor, required.band.lower}, 1);
  for (const SensorCurve& sensor : sensors) draw(sensor, 2);
  draw({"Удар", unit, kShockColor, shock}, 2);
}

}  // namespace qelora::shock
