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

SweepPlan PlanSweeps(const Settings& settings, const frame::ChannelList& channels) {
  SweepPlan plan;
  Sources& sources = plan.sources;
  sources.pulses = channels[settings.channels[0]].is_pulse;
  sources.full_rate_hz = channels[settings.channels[0]].rate_hz;
  // A pulse channel has no decades.
  sources.decade = sources.pulses ? 0 : settings.decade;
  sources.period_s = graphs::UpdatePeriod(settings.update_index);
  std::vector<float> rates_hz{sources.full_rate_hz};
  for (int window = 0; window < settings.window_count; ++window) {
    const frame::ChannelInfo& channel = channels[settings.channels[window]];
    plan.indexes.push_back(settings.channels[window]);
    sources.channels.push_back(channel.Ref());
    if (!sources.pulses && !channel.is_pulse) rates_hz.push_back(channel.rate_hz);
  }
  plan.base = graphs::FitTimeBase(sources.full_rate_hz, sources.decade, settings.interval_s, kFewestSamples,
                                  graphs::SamplesInRings(rates_hz, sources.decade, kSweepRingShare));
  if (settings.trigger_on) plan.trigger = PlanTrigger(settings, plan, rates_hz);
  return plan;
}

}  // namespace qelora::multiscope
