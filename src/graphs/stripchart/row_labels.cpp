#include "graphs/stripchart/row_labels.h"

#include <cmath>

#include "frame/value_format.h"
#include "platform/format_literal.h"

namespace qelora::stripchart {

RowLabel BuildCurveLabel(const Settings& settings, int row, const frame::ChannelList& channels) {
  const frame::ChannelInfo& channel = channels[settings.rows.channels[row]];
  const Kind kind = settings.rows.kinds[row];
  const QString parameter = channel.name + '(' + ShortLabel(kind, settings.reference_hz) + ')';
  const QString unit = ShownUnit(kind, channel.unit);
  const QString number = frame::DigitsFor(channel.max_level, channel.min_level, frame::kChartDigits).Conversion();
  return {parameter, unit, platform::AsLiteral(parameter) + ' ' + number + ' ' + platform::AsLiteral(unit)};
}

QString AxisUnit(const Settings& settings, const frame::ChannelList& channels) {
  const QString& first_unit = channels[settings.rows.channels[0]].unit;
  for (int row = 1; row < settings.rows.count; ++row) {
    if (channels[settings.rows.channels[row]].unit != first_unit) return {};
  }
  return ShownUnit(settings.rows.kinds[0], first_unit);
}

QString FormatValue(float value) {
  if (!std::isfinite(value)) return "No Data";
  return frame::FormatByMagnitude(value, {.top = 1000, .fewest = 1, .most = 5, .by_magnitude = true});
}

}  // namespace qelora::stripchart
