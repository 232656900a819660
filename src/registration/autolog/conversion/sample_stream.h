#pragma once

#include <functional>
#include <stop_token>

#include "registration/autolog/conversion/channel_header.h"
#include "registration/autolog/conversion/time_marks.h"

namespace qelora::autolog {

/// Takes a run of one channel's values, which begins at `frame` of the data file. False ends the conversion.
using SampleSink = std::function<bool(int channel, std::int64_t frame, std::span<const float> values)>;

/// Converts 16-bit samples, also those of an incomplete last frame. False when the file or the sink failed.
bool ConvertNarrowSamples(SampleSource<std::int16_t> source, std::span<const ChannelScale> scales,
                          const SampleSink& sink);

/// Converts the whole frames of 32-bit words from `first_frame` on, and moves their time codes into the lowest bit of
/// the values. False when the file or the sink failed.
bool ConvertWideSamples(SampleSource<std::int32_t> source, std::span<const ChannelScale> scales, int rate_hz,
                        std::int64_t first_frame, const SampleSink& sink);

/// The frame of the file's second time code, if it has one.
std::optional<std::int64_t> FindSecondMark(SampleSource<std::int32_t> source, int channels, int rate_hz,
                                           const std::stop_token& stop);

}  // namespace qelora::autolog
