#include "registration/autolog/conversion/sample_stream.h"

#include <algorithm>
#include <bit>

namespace qelora::autolog {
namespace {

constexpr std::int64_t kChunkFrames = 1 << 14;
constexpr std::int64_t kPacketWords = formats::kTimeCodePacketWords;
/// The rest of a word carries time codes.
constexpr std::int32_t kMeasurementMask = ~0xFF;

/// Hands `take` the first `count` samples in chunks of whole frames, each with its place, while it returns true. So
/// many samples of the next chunk as a code may reach into come with each.
template <typename Sample, typename Take>
bool ForEachChunk(SampleSource<Sample>& source, int channels, std::int64_t count, std::int64_t ahead, Take take) {
  for (std::int64_t first = 0; first < count;) {
    const std::int64_t size = std::min(kChunkFrames * channels, count - first);
    const std::span<const Sample> chunk = source.Read(first, size + ahead);
    if (chunk.empty() || !take(chunk.first(size), chunk, first)) return false;
    first += size;
  }
  return true;
}

}  // namespace

bool ConvertNarrowSamples(SampleSource<std::int16_t> source, std::span<const ChannelScale> scales,
                          const SampleSink& sink) {
  const int channels = scales.size();
  std::vector<float> values(kChunkFrames);
  const auto convert = [&](std::span<const std::int16_t> chunk, auto, std::int64_t first) {
    for (int channel = 0; channel < channels; ++channel) {
      const double factor = scales[channel].UnitsPerCount();
      const double shift = scales[channel].shift;
      std::size_t count = 0;
      for (std::size_t at = channel; at < chunk.size(); at += channels) values[count++] = factor * chunk[at] - shift;
      if (!sink(channel, first / channels, std::span(values).first(count))) return false;
    }
    return true;
  };
  return ForEachChunk(source, channels, source.Count(), 0, convert);
}

bool ConvertWideSamples(SampleSource<std::int32_t> source, std::span<const ChannelScale> scales,
                        std::vector<TimeCode>& codes, TimeCodeStrings& strings, const SampleSink& sink) {
  const int channels = scales.size();
  std::vector<std::uint32_t> bits(kChunkFrames);
  std::vector<float> values(kChunkFrames);
  const auto convert = [&](std::span<const std::int32_t> chunk, std::span<const std::int32_t> with_next,
                           std::int64_t first) {
    for (std::int64_t at = 0; at < std::min(std::ssize(chunk), std::ssize(with_next) - kPacketWords + 1); ++at) {
      if (!formats::HasTimeCodeHead(chunk[at])) continue;
      // A damaged code must not take the time of the next one, so only this place is tried.
      const auto code = formats::DecodeTimeCodePacket(with_next.subspan(at, kPacketWords));
      if (!code) continue;
      const std::int64_t frame = (first + at) / channels;
      codes.push_back({frame, code->packet.time_s});
      strings.Add(frame, code->packet);
    }
    const std::size_t frames = chunk.size() / channels;
    strings.Paint(first / channels, std::span(bits).first(frames));
    for (int channel = 0; channel < channels; ++channel) {
      const double factor = scales[channel].UnitsPerCount();
      const double shift = scales[channel].shift;
      for (std::size_t frame = 0; frame < frames; ++frame) {
        const float value = factor * (chunk[frame * channels + channel] & kMeasurementMask) - shift;
        values[frame] = std::bit_cast<float>((std::bit_cast<std::uint32_t>(value) & ~1u) | bits[frame]);
      }
      if (!sink(channel, first / channels, std::span(values).first(frames))) return false;
    }
    return true;
  };
  return ForEachChunk(source, channels, source.Count() / channels * channels, kPacketWords - 1, convert);
}

}  // namespace qelora::autolog
