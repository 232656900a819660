#pragma once

#include <cstdint>
#include <span>

#include "server/dataport/channel_cursor.h"
#include "server/dataport/dataport.h"

/// Reading channels of any rate on the time base of a leading one.
namespace qelora::frame {

/// At least one. A product that misses a whole number only by rounding, such as 0.1f × 25000, counts as that number.
std::int64_t WholeSamples(double samples);

/// When a channel is sampled.
struct SampleTimes {
  float rate_hz = 0;
  std::int64_t origin = 0;  ///< `OriginTime` in samples.
  int clock = 0;            ///< The index of the channel by whose clock this goes.

  static SampleTimes Of(const dataport::CDataportCtrl& port, int channel);
  /// Keeps to the first of these channels. When that has left the list, its samples go on by the next one's clock.
  void Follow(const dataport::CDataportCtrl& port, std::span<const dataport::ChannelCursor> channels);
  /// Whether the list has left the clock where it was when these channels were followed.
  bool IsInPlace(std::span<const dataport::ChannelCursor> channels) const;
};

/// How far beyond a block's end a channel must have got by the clock of `lead`, or may be short of it when negative, so
/// that `ReadAligned` delivers that block. The rings that the two channels come from may have different delays.
double ReadAheadTime(const dataport::CDataportCtrl& port, int channel, const SampleTimes& lead, int decade);
inline double ReadAheadTime(const dataport::CDataportCtrl& port, int channel, int lead, int decade) {
  return ReadAheadTime(port, channel, SampleTimes::Of(port, lead), decade);
}
/// The same for two channels that began at one moment.
double ReadAheadTime(float rate_hz, float lead_rate_hz, int decade);

/// Fills `samples` with the signal of the very moments at which `lead` was sampled in its block that ends at `end_s`. A
/// channel of another rate is limited to the band that both can hold; one of less than 100 Hz, which carries readings,
/// is joined by straight lines. A faster one comes from the decade that is closest in rate. Returns a `ReadCode`; a
/// refused block reads as zeros.
int ReadAligned(dataport::CDataportCtrl& port, int channel, const SampleTimes& lead, int decade, double end_s,
                std::span<float> samples);
inline int ReadAligned(dataport::CDataportCtrl& port, int channel, int lead, int decade, double end_s,
                       std::span<float> samples) {
  return ReadAligned(port, channel, SampleTimes::Of(port, lead), decade, end_s, samples);
}

/// The most samples that `ReadAligned` delivers of a channel of `rate_hz`.
double LongestAligned(float rate_hz, float lead_rate_hz, int decade);

/// The time that the ring spans from which `ReadAligned` takes a channel of `rate_hz`. That of a faster channel may
/// be shorter than the lead's own, and a block that does not fit into it is refused.
double AlignedRingSeconds(float rate_hz, float lead_rate_hz, int decade);

}  // namespace qelora::frame
