#include "analysis/modalscope/worker.h"

#include <utility>

#include "dsp/crossings.h"
#include "dsp/statistics.h"

namespace qelora::modalscope {

Detection PlanDetection(const Settings& settings, const frame::ChannelList& channels) {
  Detection detection{.sizes = ConfigureBlock(settings, channels),
                      .rule = {.noise_factor = settings.noise_factor, .positive_only = settings.positive_only != 0},
                      .normalise = settings.normalise != 0};
  if (settings.absolute_threshold) detection.rule.levels = settings.levels;
  for (const Side side : kSides) {
    const frame::ChannelInfo& channel = channels[settings.channels[side]];
    if (channel.rate_hz > 0) detection.full_rates_hz[side] = channel.rate_hz;
    detection.channels[side] = channel.Signal();
    if (dsp::TellsStep(channel.max_level, channel.min_level)) detection.rule.min_levels[side] = channel.min_level;
    detection.invert[side] = settings.invert[side];
  }
  return detection;
}

std::vector<float> Signals::Shown(Side side) const {
  std::vector<float> shown = samples[side];
  if (side == kMeasured && shown_scale != 1) {
    for (float& sample : shown) sample *= shown_scale;
  }
  return shown;
}

Worker::Worker(const Detection& detection)
    : detection_(detection), detector_(detection.rule, detection.sizes.capture) {}

std::optional<Snapshot> Worker::Process(const std::vector<std::vector<float>>& samples, std::int64_t end) {
  const int length = wanted_capture_ ? detection_.sizes.capture : detection_.sizes.block;
  const auto is_sound = [&](Side side) { return std::ssize(samples[side]) == length && dsp::AllFinite(samples[side]); };
  if (!is_sound(kReference) || !is_sound(kMeasured) || wanted_capture_.value_or(end) != end) {
    Restart();
    return std::nullopt;
  }
  if (std::exchange(wanted_capture_, std::nullopt)) {
    detector_.TakeCapture({samples[kReference], samples[kMeasured]}, end);
    return Measure(samples);
  }

  wanted_capture_ = detector_.Process({samples[kReference], samples[kMeasured]}, end);
  return Snapshot{wanted_capture_ ? DetectState::kTriggered : detector_.state(), SignalsOf(samples)};
}

void Worker::Restart() {
  wanted_capture_.reset();
  detector_.Restart();
}

Signals Worker::SignalsOf(const std::vector<std::vector<float>>& samples) const {
  Signals both{.rate_hz = detection_.sizes.rate_hz};
  for (const Side side : kSides) {
    both.samples[side].assign(samples[side].end() - detection_.sizes.capture, samples[side].end());
    both.means[side] = detector_.noise()[side].mean;
    if (!detection_.invert[side]) continue;
    for (float& sample : both.samples[side]) sample = -sample;
    both.means[side] = -both.means[side];
  }
  return both;
}

Snapshot Worker::Measure(const std::vector<std::vector<float>>& capture) const {
  const double rate_hz = detection_.sizes.rate_hz;
  Shock shock{.noise = detector_.noise(), .has_absolute_threshold = detection_.rule.levels.has_value()};
  for (const Side side : kSides) {
    shock.pulses[side] =
        ComputePulseParameters(capture[side], shock.noise[side].mean,
                               {rate_hz, detection_.full_rates_hz[side], detection_.rule.min_levels[side]});
    shock.trigger_s[side] = detector_.Trigger(side) / rate_hz;
  }

  Snapshot snapshot{DetectState::kCaptured, SignalsOf(capture)};
  const double reference = shock.pulses[kReference].amplitude;
  if (detection_.normalise && reference > 0) snapshot.curves.shown_scale = static_cast<float>(1 / reference);
  if (reference > 0 || shock.pulses[kMeasured].amplitude > 0) snapshot.shock = shock;
  return snapshot;
}

}  // namespace qelora::modalscope
