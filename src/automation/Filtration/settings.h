#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "automation/Filtration/stages.h"
#include "frame/awaited_channel.h"
#include "frame/program_info.h"

namespace qelora::filtration {

inline constexpr int kMostFilters = 100;
inline constexpr int kColumns = 4;

/// Filter number i reads one channel and publishes virtual channel i.
struct FilterRecord {
  QString Name() const;

  char16_t name[260] = u"Фильтр";
  std::int32_t channel = 0;
  std::int32_t channel_id = frame::kUnknownChannelId;
  Stages stages;
};
static_assert(sizeof(FilterRecord) == 600);
static_assert(offsetof(FilterRecord, channel) == 520 && offsetof(FilterRecord, stages) == 528);

struct Settings {
  frame::Utf16Header header;
  std::int32_t filter_count = 1;
  /// Those beyond the count are kept, but do not run.
  FilterRecord filters[kMostFilters];
  std::array<std::int32_t, kColumns> column_widths = {30, 150, 70, 200};
};
static_assert(sizeof(Settings) == 60'624);
static_assert(offsetof(Settings, filters) == 608 && offsetof(Settings, column_widths) == 60'608);

inline constexpr frame::ProgramInfo kProgram{
    .name = "Filtration",
    .title = "Фильтрация сигналов",
    .identity = "chainflow",
    .settings = {.file_pattern = "chainflow%02d.cfg", .copy_data_code = 0},
    .server = {.virtual_channels = 1},
    .sizing = frame::Sizing::kOwn,
};

/// Sources are found, and cut-offs fitted to their rates, only once the list holds the channels of exactly so many
/// filters. A filter that would read its own output, also through others, keeps the source that it has `in_use`.
/// `sources` are the channels of those.
void Validate(Settings& settings, const Settings& in_use, const frame::ChannelList& channels,
              std::span<const frame::AwaitedChannel, kMostFilters> sources);

/// Whether the chosen source has left the list. Whatever stands in its place is not filtered under its name, except a
/// record's channel.
bool IsSourceAway(const FilterRecord& record, const frame::ChannelList& channels);
/// The filter whose output this one reads, if it reads one.
std::optional<int> Upstream(const Settings& settings, int filter, const frame::ChannelList& channels);
/// The channel from outside the program that the filter's signal comes from; empty while that gives no signal, or a
/// source on the way is away, and when the filters form a loop.
std::optional<int> RootChannel(const Settings& settings, int filter, const frame::ChannelList& channels);

// Filters that read another's output go on reading it in its new place.

/// The readers of its output get its source instead. The only filter stays.
void DeleteFilter(Settings& settings, int filter, const frame::ChannelList& channels);
/// Filter `order[i]` goes to place i.
void Rearrange(Settings& settings, std::span<const int> order, const frame::ChannelList& channels);
std::vector<int> OrderByName(const Settings& settings, bool descending);
/// The last of `count` filters is the deleted one.
std::vector<int> OrderWithLast(int filter, int count);

}  // namespace qelora::filtration
