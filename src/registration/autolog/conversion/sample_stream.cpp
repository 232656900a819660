#include "registration/autolog/conversion/sample_stream.h"

#include <algorithm>
#include <bit>

namespace qelora::autolog {
namespace {

constexpr std::int64_t kChunkFrames = 1 << 14;
/// The rest of a word carries time codes.
constexpr std::int32_t kMeasurementMask = ~0xFF;

/// Hands `take` the samples from `first` to `end` in chunks of whole frames, each with its place, while it returns
/// true.
template <typename Sample, typename Take>
bool ForEachChunk(SampleSource<Sample>& source, int channels, std::int64_t first, std::int64_t end, Take take) {
  while (first < end) {
    const std::span<const Sample> chunk = source.Read(first, std::min(kChunkFrames * channels, end - first));
    if (chunk.empty() || !take(chunk, first)) return false;
    first += chunk.size();
  }
  return true;
}

/// The lowest bit of each frame of a chunk. A mark holds for its whole length before the next one has a say. Those
/// that are over are taken off the list.
void PaintMarks(std::vector<TimeCodeMark>& marks, std::int64_t first_frame, std::span<std::uint32_t> bits) {
  std::ranges::fill(bits, 0);
  const std::int64_t end = first_frame + bits.size();
  std::int64_t frame = first_frame;
  auto mark = marks.begin();
  for (; mark != marks.end(); ++mark) {
    const std::int64_t string_end = std::min<std::int64_t>(mark->frame + std::bit_width(mark->bits), end);
    for (frame = std::max(frame, mark->frame); frame < string_end; ++frame) {
      bits[frame - first_frame] = mark->bits >> (frame - mark->frame) & 1;
    }
    frame = mark->frame + kMarkFrames;
    if (frame > end) break;
  }
  marks.erase(marks.begin(), mark);
}

}  // namespace

bool ConvertNarrowSamples(SampleSource<std::int16_t> source, std::span<const ChannelScale> scales,
                          const SampleSink& sink) {
  const int channels = scales.size();
  std::vector<float> values(kChunkFrames);
  return ForEachChunk(source, channels, 0, source.Count(),
                      [&](std::span<const std::int16_t> chunk, std::int64_t first) {
                        for (int channel = 0; channel < channels; ++channel) {
                          const double factor = scales[channel].Factor();
                          const double shift = scales[channel].shift;
                          std::size_t count = 0;
                          for (std::size_t at = channel; at < chunk.size(); at += channels)
                            values[count++] = factor * chunk[at] + shift;
                          if (!sink(channel, first / channels, std::span(values).first(count))) return false;
                        }
                        return true;
                      });
}

bool ConvertWideSamples(SampleSource<std::int32_t> source, std::span<const ChannelScale> scales, int rate_hz,
                        std::int64_t first_frame, const SampleSink& sink) {
  const int channels = scales.size();
  MarkFinder finder(source, channels, rate_hz);
  std::vector<TimeCodeMark> marks;
  std::vector<std::uint32_t> bits(kChunkFrames);
  std::vector<float> values(kChunkFrames);
  const auto convert = [&](std::span<const std::int32_t> chunk, std::int64_t first) {
    const std::size_t frames = chunk.size() / channels;
    finder.ExtractTimeCodes(chunk, first, marks);
    PaintMarks(marks, first / channels, std::span(bits).first(frames));
    for (int channel = 0; channel < channels; ++channel) {
      const double factor = scales[channel].Factor();
      const double shift = scales[channel].shift;
      for (std::size_t frame = 0; frame < frames; ++frame) {
        const float value = factor * (chunk[frame * channels + channel] & kMeasurementMask) + shift;
        values[frame] = std::bit_cast<float>((std::bit_cast<std::uint32_t>(value) & ~1u) | bits[frame]);
      }
      if (!sink(channel, first / channels, std::span(values).first(frames))) return false;
    }
    return true;
  };
  return ForEachChunk(source, channels, first_frame * channels, source.Count() / channels * channels, convert);
}

std::optional<std::int64_t> FindSecondMark(SampleSource<std::int32_t> source, int channels, int rate_hz,
                                           const std::stop_token& stop) {
  MarkFinder finder(source, channels, rate_hz);
  std::vector<TimeCodeMark> marks;
  ForEachChunk(source, channels, 0, source.Count() / channels * channels,
               [&](std::span<const std::int32_t> chunk, std::int64_t first) {
                 finder.ExtractTimeCodes(chunk, first, marks);
                 return marks.size() < 2 && !stop.stop_requested();
               });
  return marks.size() >= 2 ? std::optional(marks[1].frame) : std::nullopt;
}

}  // namespace qelora::autolog
