#include "graphs/multiscope/sweep_plan.h"

#include <algorithm>
#include <cmath>

#include "frame/aligned_read.h"

namespace qelora::multiscope {
namespace {

constexpr int kFewestSamples = 10;
constexpr double kSweepRingShare = 0.5;

TriggerPlan PlanTrigger(const Settings& settings, const SweepPlan& plan, std::span<const float> rates_hz) {
  const int length = plan.base.length;
  // The sweep of the earliest crossing begins up to its own length before the search does.
  const int room = graphs::SamplesInRings(rates_hz, plan.sources.decade, server::kReadableRingShare) - length;
  const std::int64_t wanted = frame::WholeSamples(plan.base.rate_hz * plan.sources.period_s) + length;
  return {.window = settings.trigger_window,
          .slope = settings.slope,
          .after = static_cast<int>(std::lround((100 - settings.offset_percent) * (length / 100.0))),
          .searched = static_cast<int>(std::min<std::int64_t>(wanted, room))};
}

}  // namespace

SweepPlan PlanSweeps(const Settings& settings, const dataport::CDataportCtrl& port) {
  const auto is_pulse = [&](int channel) { return port.Kind(channel) == dataport::ChannelKind::kPulse; };
  SweepPlan plan;
  Sources& sources = plan.sources;
  sources.pulses = is_pulse(settings.channels[0]);
  sources.full_rate_hz = port.Frequency(settings.channels[0]);
  // A pulse channel has no decades.
  sources.decade = sources.pulses ? 0 : settings.decade;
  sources.period_s = graphs::UpdatePeriod(settings.update_index);
  std::vector<float> rates_hz{sources.full_rate_hz};
  for (int window = 0; window < settings.window_count; ++window) {
    const int channel = settings.channels[window];
    plan.channels.push_back(channel);
    sources.ids.push_back(settings.channel_ids[window]);
    if (!sources.pulses && !is_pulse(channel)) rates_hz.push_back(port.Frequency(channel));
  }
  plan.base = graphs::FitTimeBase(sources.full_rate_hz, sources.decade, settings.interval_s, kFewestSamples,
                                  graphs::SamplesInRings(rates_hz, sources.decade, kSweepRingShare));
  if (settings.trigger_on) plan.trigger = PlanTrigger(settings, plan, rates_hz);
  return plan;
}

}  // namespace qelora::multiscope
