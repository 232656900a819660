#include "analysis/tfspectrum/settings.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/text.h"

namespace qelora::tfspectrum {
namespace {

double RateHzOf(const frame::ChannelInfo& channel) {
  constexpr double kWithoutChannelHz = 25'000;
  return channel.rate_hz > 0 && std::isfinite(channel.rate_hz) ? channel.rate_hz : kWithoutChannelHz;
}

void FitBand(Settings& settings, double rate_hz) {
  // The demodulator's window for this share of the rate is the longest that the server delivers.
  constexpr double kNarrowestShare = 1.0 / 150'000;
  const auto positive_or_one = [](double hz) { return hz > 0 ? hz : 1; };
  settings.centre_hz = std::min(positive_or_one(settings.centre_hz), rate_hz / 2.5);
  settings.band_hz = std::min(positive_or_one(settings.band_hz), settings.centre_hz / 20);
  settings.band_hz = std::max(settings.band_hz, kNarrowestShare * rate_hz);
}

}  // namespace

Transform Settings::ChosenTransform() const {
  const QString code = platform::ReadField(transform_code);
  for (int index = 0; index < std::ssize(kTransformNames); ++index) {
    if (code == QStringView(kTransformNames[index].code)) return Transform{index};
  }
  return Transform::kWignerVille;
}

void Settings::Choose(Transform transform) {
  platform::WriteField(transform_code, kTransformNames[static_cast<int>(transform)].code);
}

Geometry Settings::GeometryIn(const frame::ChannelList& channels) const {
  return {RateHzOf(channels[channel]), centre_hz, band_hz, kResolutions[resolution].nominal_hz};
}

void Validate(Settings& settings, const frame::ChannelList& channels) {
  constexpr double kMostRows = 32'768;
  constexpr double kLongestSeconds = std::numeric_limits<std::int32_t>::max();
  settings.Choose(settings.ChosenTransform());
  settings.heterodyne_window = settings.heterodyne_window == 1;
  frame::Limit(settings.resolution, 0, kResolutions.size() - 1);
  FitBand(settings, RateHzOf(channels[settings.channel]));

  const Geometry geometry = settings.GeometryIn(channels);
  frame::Limit(settings.history_s, 1,
               static_cast<int>(std::min(kMostRows * geometry.RowStepSeconds(), kLongestSeconds)));
  frame::Limit(settings.trace_interval_s, 2 / geometry.BasebandRateHz(), kLongestSeconds);
}

}  // namespace qelora::tfspectrum
