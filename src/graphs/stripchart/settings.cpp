#include "graphs/stripchart/settings.h"

#include <cmath>
#include <numeric>

#include "platform/files.h"
#include "platform/text.h"

namespace qelora::stripchart {
namespace {

/// 0x00BBGGRR.
constexpr std::uint32_t kPalette[] = {
    0x0000FF, 0x00FF00, 0xFF0000, 0x00FFFF, 0xFFFF00, 0xFF00FF, 0x000080, 0x008000, 0x800000, 0x008080,
    0x808000, 0x800080, 0x0000C0, 0x00C000, 0xC00000, 0x00C0C0, 0xC0C000, 0xC000C0, 0x000040, 0x004000,
    0x400000, 0x004040, 0x404000, 0x400040, 0x4040FF, 0x40FF40, 0xFF4040, 0x404040, 0x40FFFF, 0xFFFF40,
    0xFF40FF, 0x8080FF, 0x80FF80, 0xFF8080, 0x80FFFF, 0xFFFF80, 0xFF80FF, 0x2020C0, 0x20C020, 0xC02020,
    0x20C0C0, 0xC0C020, 0xC020C0, 0x2020FF, 0x20FF20, 0xFF2020, 0x20FFFF, 0xFFFF20, 0xFF20FF, 0x0080FF,
    0x8000FF, 0x00FF80, 0xFF0080, 0xFF8000, 0x80FF00, 0x40C0FF, 0xC040FF, 0x40FFC0, 0xFF40C0, 0xFFC040,
    0xC0FF40, 0xC0DEFF, 0xDEC0FF, 0xC0FFDE, 0xFFC0DE, 0xFFC0C0, 0xC0FFC0};

constexpr float kFarthestPosition = 1e9f;
constexpr double kHighestReferenceHz = 1e9;

void MakeBare(char16_t (&name)[kNameField]) {
  platform::WriteField(name, platform::BareName(platform::ReadField(name)));
}

}  // namespace

Rows::Rows() {
  std::iota(channels.begin(), channels.end(), 0);
  channel_ids.fill(frame::kUnknownChannelId);
  for (int row = 0; row < kMostRows; ++row) colours[row] = kPalette[row % std::size(kPalette)];
  kinds.fill(Kind::kRms);
}

double Settings::IntervalSeconds() const {
  return interval * (time_unit == TimeUnit::kHours ? 3600 : time_unit == TimeUnit::kMinutes ? 60 : 1);
}

int Settings::Points() const {
  return static_cast<int>(std::lround(window / interval));
}

QString TimeUnitText(TimeUnit unit) {
  return unit == TimeUnit::kHours ? "час" : unit == TimeUnit::kMinutes ? "мин" : "с";
}

double LimitedInterval(double interval, TimeUnit unit) {
  frame::Limit(interval, unit == TimeUnit::kSeconds ? 0.1 : 0.01, 10'000);
  return interval;
}

void Validate(Settings& settings, const frame::ChannelList& channels, std::span<const frame::AwaitedChannel> measured) {
  Rows& rows = settings.rows;
  frame::Limit(rows.count, 1, kMostRows);
  for (int row = 0; row < rows.count; ++row) {
    const frame::AwaitedChannel channel = row < std::ssize(measured) ? measured[row] : frame::AwaitedChannel();
    channel.Find(rows.channels[row], rows.channel_ids[row], channels);
  }
  for (Kind& kind : rows.kinds) frame::Limit(kind, Kind::kRms, Kind::kPhase);

  frame::Limit(settings.time_unit, TimeUnit::kSeconds, TimeUnit::kHours);
  settings.interval = LimitedInterval(settings.interval, settings.time_unit);
  if (!(settings.window >= settings.interval / 2)) settings.window = settings.interval;
  if (settings.window / settings.interval >= kMostPoints + 0.5) settings.window = settings.interval * kMostPoints;
  if (!(std::abs(settings.axis_position) <= kFarthestPosition)) settings.axis_position = 0;
  frame::Limit(settings.reference_hz, 0, kHighestReferenceHz);
  frame::Limit(settings.unit_points, 0, kMostPoints);

  frame::Limit(settings.file_mode, FileMode::kOneFile, FileMode::kWeekly);
  MakeBare(settings.file_base);
  MakeBare(settings.date_suffix);
  for (std::int32_t* is_on :
       {&settings.axis_shift, &settings.table_shown, &settings.write_file, &settings.relative_time}) {
    *is_on = *is_on != 0;
  }
}

}  // namespace qelora::stripchart
