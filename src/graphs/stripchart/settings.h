#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "activex/glchart/graph_block.h"
#include "frame/awaited_channel.h"
#include "frame/program_info.h"
#include "graphs/stripchart/quantity.h"

namespace qelora::stripchart {

inline constexpr int kMostRows = 240;
/// The most that a remote command, or arranging by channels, gives.
inline constexpr int kMostAutomaticRows = kMostRows - 1;
inline constexpr int kMostPoints = 100'000;
inline constexpr int kNameField = 200;

enum class TimeUnit : std::int32_t { kSeconds, kMinutes, kHours };
enum class FileMode : std::int32_t { kOneFile, kDaily, kWeekly };

template <typename T>
using PerRow = std::array<T, kMostRows>;

/// The rows' tables are as they are at a first start.
struct Rows {
  Rows();

  std::int32_t count = 1;
  PerRow<std::int32_t> channels;
  PerRow<std::int32_t> channel_ids;
  PerRow<std::uint32_t> colours;
  PerRow<Kind> kinds;
};

struct Settings {
  frame::AnsiHeader header;
  Rows rows;
  TimeUnit time_unit = TimeUnit::kSeconds;
  std::int32_t axis_shift = 0;
  float axis_position = 0;
  std::int32_t table_shown = 0;
  FileMode file_mode = FileMode::kOneFile;
  std::int32_t unit_points = 100;
  std::int32_t reserved = 0;
  double interval = 5;     ///< Between two points, in the time unit.
  double window = 10'000;  ///< The chart's length, in the time unit.
  double reference_hz = 50;
  std::int32_t write_file = 0;
  std::int32_t relative_time = 0;
  char16_t file_base[kNameField] = u"plot";
  char16_t date_suffix[kNameField] = {};
  char reserved_text[400] = {};
  glchart::GraphBlock graph = {};

  double IntervalSeconds() const;
  /// How many points a curve has.
  int Points() const;
  /// Whether the time axis moves on with every point.
  bool Scrolls() const { return relative_time && !axis_shift; }
};
static_assert(sizeof(Settings) == 59440);
static_assert(offsetof(Settings, rows) == 304 && offsetof(Settings, rows.kinds) == 3188);
static_assert(offsetof(Settings, time_unit) == 4148 && offsetof(Settings, interval) == 4176);
static_assert(offsetof(Settings, file_base) == 4208 && offsetof(Settings, graph) == 5408);

inline constexpr frame::ProgramInfo kProgram{
    .name = "stripchart",
    .title = "Многоканальный самописец",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "strip%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .file_check = frame::IdentityCheck::kIgnoreCase,
                 .panel_check = frame::IdentityCheck::kExact},
    .escape = frame::Escape::kOpensParameters,
    .sizing = frame::Sizing::kOwn,
};

/// "с", "мин" or "час".
QString TimeUnitText(TimeUnit unit);

double LimitedInterval(double interval, TimeUnit unit);

/// `measured` are the first rows' channels.
void Validate(Settings& settings, const frame::ChannelList& channels,
              std::span<const frame::AwaitedChannel> measured = {});

}  // namespace qelora::stripchart
