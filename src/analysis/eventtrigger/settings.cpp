#include "analysis/eventtrigger/settings.h"

#include <algorithm>
#include <cmath>

namespace qelora::eventtrigger {
namespace {

void ValidateSignal(Settings& settings, const frame::ChannelList& channels) {
  const auto channel = [&](int component) { return channels[settings.channels[component]]; };
  settings.components = settings.IsVector() ? kVectorComponents : 1;
  if (channel(0).own) return;  // It stands for the chosen one, which is waited for.

  const bool is_one_rate =
      IsUsable(channel(0)) && channel(1).rate_hz == channel(0).rate_hz && channel(2).rate_hz == channel(0).rate_hz;
  if (!is_one_rate) settings.components = 1;
  for (int c = 1; c < kVectorComponents && !IsUsable(channel(0)); ++c) {
    if (!IsUsable(channel(c))) continue;
    settings.channels[0] = settings.channels[c];
    settings.channel_ids[0] = settings.channel_ids[c];
  }
}

void TakeRate(Settings& settings, float rate_hz) {
  constexpr int kLongestBlock = 10'000;
  constexpr int kLongestPollMs = 20;
  constexpr float kShortSamples = 40;
  if (rate_hz != settings.rate_hz) {
    settings.rate_hz = rate_hz;
    settings.band = {static_cast<float>(0.01 * rate_hz), static_cast<float>(0.4 * rate_hz)};
    settings.windows = {kShortSamples / rate_hz, kLeastWindowRatio * kShortSamples / rate_hz};
  }
  settings.block = std::min(static_cast<int>(rate_hz / 2), kLongestBlock);
  settings.history = kLongestHistory / settings.block * settings.block;
  // Twice in a block.
  settings.poll_ms = std::min(static_cast<int>(settings.block * 500 / rate_hz), kLongestPollMs);
}

void ValidateViews(Settings& settings) {
  const Settings defaults;
  for (int chart = 0; chart < kCharts; ++chart) {
    if (settings.view_spans[chart] > 0 && std::isfinite(settings.view_bottoms[chart] + settings.view_spans[chart])) {
      continue;
    }
    settings.view_bottoms[chart] = defaults.view_bottoms[chart];
    settings.view_spans[chart] = defaults.view_spans[chart];
  }
}

}  // namespace

void Validate(Settings& settings, const frame::ChannelList& channels) {
  ValidateSignal(settings, channels);
  const frame::ChannelInfo& signal = channels[settings.channels[0]];
  float rate_hz = IsUsable(signal) ? signal.rate_hz : settings.rate_hz;
  frame::Limit(rate_hz, kLowestRateHz, kHighestRateHz);
  TakeRate(settings, rate_hz);

  const CConfineParamEventtrigger limits(rate_hz);
  settings.band = limits.ClampBand(settings.band);
  const Windows windows = limits.ClampWindows(settings.windows);
  settings.short_samples = limits.SamplesIn(windows.short_s);
  settings.long_samples = limits.SamplesIn(windows.long_s);
  settings.windows = {settings.short_samples / rate_hz, settings.long_samples / rate_hz};
  settings.compression = limits.ClampCompression(settings.compression);
  frame::Limit(settings.threshold, kLowestThreshold, kHighestThreshold);
  for (std::uint8_t* is_on :
       {&settings.keeps_log, &settings.publishes, &settings.saves_events, &settings.auto_scale, &settings.monitoring}) {
    *is_on = *is_on != 0;
  }
  ValidateViews(settings);
}

}  // namespace qelora::eventtrigger
