#include "recording/reader/levels.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "dsp/statistics.h"

namespace qelora::reader {
namespace {

constexpr std::size_t kPieceSamples = 65'536;

void Include(std::span<const float> samples, float& maximum, float& minimum) {
  if (std::ranges::all_of(samples, [](float sample) { return std::isnan(sample); })) return;
  const dsp::Extremes extremes = dsp::MinMax(samples);
  maximum = std::max(maximum, extremes.max);
  minimum = std::min(minimum, extremes.min);
}

}  // namespace

std::optional<Levels> MeasureLevels(const RecordedChannel& channel, const std::stop_token& stop) {
  const auto seconds = static_cast<int>(channel.duration_s);
  auto file = formats::SampleFile::Open(channel.samples_path, channel.coding);
  if (seconds < 1 || channel.rate_hz < 1 || !file) return std::nullopt;

  const int seconds_per_point = (seconds - 1) / Levels::kMostPoints + 1;
  const int points = seconds / seconds_per_point;
  Levels levels{seconds_per_point, std::vector(points, std::numeric_limits<float>::lowest()),
                std::vector(points, std::numeric_limits<float>::max())};

  std::vector<float> buffer(kPieceSamples);
  std::span<const float> unused;
  std::int64_t next = 0;
  for (int point = 0; point < points; ++point) {
    const auto end = static_cast<std::int64_t>((point + 1.0) * seconds_per_point * channel.rate_hz);
    while (next < end) {
      if (unused.empty()) unused = file->Read(next, buffer);
      if (unused.empty() || stop.stop_requested()) return std::nullopt;
      const auto count = std::min<std::size_t>(unused.size(), end - next);
      Include(unused.first(count), levels.maxima[point], levels.minima[point]);
      unused = unused.subspan(count);
      next += static_cast<std::int64_t>(count);
    }
  }
  return levels;
}

}  // namespace qelora::reader
