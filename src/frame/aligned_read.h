#pragma once

#include <cstdint>
#include <span>

#include "server/dataport/dataport.h"

/// Reading channels of any rate on the time base of a leading one.
namespace qelora::frame {

/// At least one. A product that misses a whole number only by rounding, such as 0.1f × 25000, counts as that number.
std::int64_t WholeSamples(double samples);

/// How far beyond a block's end a channel is read, or before it when negative, so that its signal is simultaneous with
/// that of the leading channel in this decade. Interpolation needs the sample that follows the block, and the rings
/// that the two come from may have different delays; either would be a phase error.
double ReadAheadTime(float rate_hz, float lead_rate_hz, int decade);

/// Fills `samples` with the block that ends at `end_s`, at the rate that the leading channel has in this decade.
/// The channel must have reached `end_s` plus its `ReadAheadTime`. Returns a `ReadCode`.
int ReadAligned(dataport::CDataportCtrl& port, int channel, float lead_rate_hz, int decade, double end_s,
                std::span<float> samples);

/// The most samples that `ReadAligned` delivers of a channel of `rate_hz`.
double LongestAligned(float rate_hz, float lead_rate_hz, int decade);

/// The time that the ring spans from which `ReadAligned` takes a channel of `rate_hz`. That of a faster channel may
/// be shorter than the lead's own, and a block that does not fit into it is refused.
double AlignedRingSeconds(float rate_hz, float lead_rate_hz, int decade);

}  // namespace qelora::frame
