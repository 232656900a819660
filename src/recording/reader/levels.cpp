#include "recording/reader/levels.h"

#include <algorithm>
#include <cmath>

#include "activex/chart/columns.h"

namespace qelora::reader {
namespace {

constexpr std::size_t kPieceSamples = 65'536;

}  // namespace

std::optional<Levels> MeasureLevels(const RecordedChannel& channel, const std::stop_token& stop) {
  const auto seconds = static_cast<int>(channel.duration_s);
  auto file = formats::SampleFile::Open(channel.samples_path, channel.coding);
  if (seconds < 1 || channel.rate_hz < 1 || !file) return std::nullopt;

  const int seconds_per_point = (seconds - 1) / Levels::kMostPoints + 1;
  const int points = seconds / seconds_per_point;
  Levels levels{seconds_per_point, std::vector<float>(points, NAN), std::vector<float>(points, NAN)};

  std::vector<float> buffer(kPieceSamples);
  std::span<const float> unused;
  std::int64_t next = 0;
  for (int point = 0; point < points; ++point) {
    const auto end = static_cast<std::int64_t>((point + 1.0) * seconds_per_point * channel.rate_hz);
    chart::ValueRange range;
    while (next < end) {
      if (unused.empty()) unused = file->Read(next, buffer);
      if (unused.empty() || stop.stop_requested()) return std::nullopt;
      const auto count = std::min<std::size_t>(unused.size(), end - next);
      range = chart::MinMax(unused.first(count), range);
      unused = unused.subspan(count);
      next += static_cast<std::int64_t>(count);
    }
    if (range.IsEmpty()) continue;
    levels.maxima[point] = range.max;
    levels.minima[point] = range.min;
  }
  return levels;
}

}  // namespace qelora::reader
