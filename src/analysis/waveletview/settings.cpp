#include "analysis/waveletview/settings.h"

#include <algorithm>
#include <cmath>

#include "dsp/wavelet/waveletview.h"

namespace qelora::waveletview {

int Settings::Rows(double rate_hz) const {
  constexpr double kMostRows = 1000;
  return static_cast<int>(std::clamp(std::round(rate_hz * span_s / Bands()), 1.0, kMostRows));
}

void Validate(Settings& settings) {
  constexpr int kHaar = 0;
  if (settings.wavelet < 0 || settings.wavelet >= dsp::kWaveletCount) settings.wavelet = kHaar;
  frame::Limit(settings.levels, 1, dsp::CCustomWaveletview::kMostLevels);
  const Settings defaults;
  if (!std::isnormal(settings.colour_span) || settings.colour_span < 0) settings.colour_span = defaults.colour_span;
  if (!std::isfinite(settings.span_s) || settings.span_s < 0) settings.span_s = defaults.span_s;
}

frame::ReadPlan PlanFor(const Settings& settings, double rate_hz) {
  constexpr double kBlockSeconds = 0.125;
  constexpr double kLongestBlock = 100'000;
  const int rows = static_cast<int>(std::min(kBlockSeconds * rate_hz, kLongestBlock) / settings.Bands());
  return {
      .channels = {settings.channel}, .step = std::max(rows, 1) * settings.Bands(), .start = frame::StartRule::kSecond};
}

QString WaveletText(int wavelet) {
  const std::string_view name = dsp::WaveletName(wavelet);
  return QString::fromUtf8(name.data(), std::ssize(name));
}

}  // namespace qelora::waveletview
