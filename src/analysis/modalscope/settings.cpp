#include "analysis/modalscope/settings.h"

#include <algorithm>
#include <limits>

#include "frame/aligned_read.h"
#include "platform/text.h"
#include "server/shared/ring_layout.h"

namespace qelora::modalscope {
namespace {

constexpr int kFewestSamples = 10;

/// Never zero, so that sizes exist also while the channel does not.
float FullRate(const Settings& settings, Side side, const frame::ChannelList& channels) {
  const float rate_hz = channels[settings.channels[side]].rate_hz;
  return rate_hz > 0 ? rate_hz : 1000;
}

/// Half of the ring at the full rate or, if that is less, of the one from which a faster measured channel is read.
double LongestSeconds(const Settings& settings, const frame::ChannelList& channels) {
  const float reference_hz = FullRate(settings, kReference, channels);
  const float measured_hz = FullRate(settings, kMeasured, channels);
  const double measured_ring_s = frame::AlignedRingSeconds(measured_hz, reference_hz, settings.decade);
  // The lower the reference's decade, the later it comes, and the measured channel is read as far back.
  const double late_s = std::max(-frame::ReadAheadTime(measured_hz, reference_hz, settings.decade), 0.0);
  return std::min({server::kRingSizes[0] / double{reference_hz} / 2, measured_ring_s / 2,
                   server::kReadableRingShare * (measured_ring_s - late_s)});
}

double ShortestSeconds(const Settings& settings, const frame::ChannelList& channels) {
  const double step_s = server::kDecadeFactors[settings.decade] / double{FullRate(settings, kReference, channels)};
  return kFewestSamples * step_s;
}

}  // namespace

void Validate(Settings& settings, const frame::ChannelList& channels) {
  using frame::Limit;
  constexpr double kLargest = std::numeric_limits<float>::max();
  for (const Side side : kSides) {
    Limit(settings.levels[side], 0, kLargest);
    Limit(settings.invert[side], 0, 1);
  }
  Limit(settings.y_unit_mode, 0, 4);
  Limit(settings.decade, 0, server::kDecades - 1);
  const double shortest_s = ShortestSeconds(settings, channels);
  Limit(settings.interval_s, shortest_s, std::max(LongestSeconds(settings, channels), shortest_s));

  Limit(settings.noise_factor, 0, kLargest);
  Limit(settings.detect_mode, 0, 2);
  Limit(settings.q_window_percent, 0.1, 100);
  Limit(settings.auto_delay_s, 0.1f, 1000);
  for (std::int32_t* is_on :
       {&settings.absolute_threshold, &settings.normalise, &settings.auto_start, &settings.positive_only}) {
    Limit(*is_on, 0, 1);
  }
  for (std::int32_t& flag : settings.journal_flags) flag = flag != 0;
  platform::TerminateField(settings.comment);
  platform::TerminateField(settings.result_prefix);
}

Sizes ConfigureBlock(const Settings& settings, const frame::ChannelList& channels) {
  constexpr double kShortestBlockSeconds = 0.2;
  const double rate_hz = double{FullRate(settings, kReference, channels)} / server::kDecadeFactors[settings.decade];
  const auto samples_in = [&](double seconds) {
    // A product that misses a whole number only by rounding counts as that number.
    const double samples = std::min(seconds, LongestSeconds(settings, channels)) * rate_hz * (1 + 1e-9);
    return std::max(static_cast<int>(samples), kFewestSamples);
  };
  return {.rate_hz = rate_hz,
          .block = samples_in(std::max(settings.interval_s, kShortestBlockSeconds)),
          .capture = samples_in(settings.interval_s),
          .is_in_reach = ShortestSeconds(settings, channels) <= LongestSeconds(settings, channels)};
}

}  // namespace qelora::modalscope
