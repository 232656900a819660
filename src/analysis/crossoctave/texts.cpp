#include "analysis/crossoctave/texts.h"

#include "analysis/common/units.h"
#include "platform/numbers.h"

namespace qelora::crossoctave {
namespace {

QString ReferenceText(const frame::ChannelInfo& channel) {
  constexpr int kFewestDecimals = 3;
  const int decimals = analysis::ReferenceDecimals(channel.reference, kFewestDecimals);
  return platform::FormatNumber(QString("%.%1f").arg(decimals), channel.reference) + channel.unit;
}

}  // namespace

QString ResultTitle(analysis::BandFraction fraction) {
  if (fraction == analysis::BandFraction::kOctave) return "Долеоктавный взаимный - октавный спектр";
  return QString("Долеоктавный взаимный - 1/%1 - октавный спектр").arg(BandsPerOctave(fraction));
}

QString LevelUnit(const Settings& settings, const frame::ChannelInfo& first, const frame::ChannelInfo& second) {
  if (settings.y_scale == analysis::YScale::kLinear) {
    return "(" + analysis::CrossUnit(first.unit, second.unit, settings.integration) + ")^0.5";
  }
  return "дБ(" + ReferenceText(first) + "," + ReferenceText(second) + analysis::CrossUnitSuffix(settings.integration) +
         ")";
}

}  // namespace qelora::crossoctave
