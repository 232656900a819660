#include "automation/Filtration/settings.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <vector>

#include "automation/Filtration/rate_limits.h"
#include "platform/text.h"

namespace qelora::filtration {
namespace {

using frame::ChannelList;
using frame::Limit;
using Sources = std::span<const frame::AwaitedChannel, kMostFilters>;

void LimitStages(Stages& stages) {
  constexpr double kLargest = 1e12;
  Limit(stages.mode, Mode::kDoubleDifferentiation, Mode::kDoubleIntegration);
  Limit(stages.weighting_kind, dsp::WeightingKind::kWb, dsp::WeightingKind::kD);
  Limit(stages.octave_fraction, dsp::OctaveFraction::kOctave, dsp::OctaveFraction::kThirdOctave);
  for (std::uint8_t* on :
       {&stages.low_pass_on, &stages.high_pass_on, &stages.envelope_on, &stages.weighting_on, &stages.octave_on}) {
    *on = *on != 0;
  }
  for (double* value : {&stages.low_pass_hz, &stages.high_pass_hz, &stages.envelope_time_s, &stages.octave_centre_hz}) {
    Limit(*value, 0, kLargest);
  }
}

void TakeSource(FilterRecord& record, const FilterRecord& from) {
  record.channel = from.channel;
  record.channel_id = from.channel_id;
}

void FindSources(Settings& settings, const Settings& in_use, const ChannelList& channels, Sources sources) {
  const auto find = [&](int filter) {
    FilterRecord& record = settings.filters[filter];
    sources[filter].Find(record.channel, record.channel_id, channels);
  };
  for (int filter = 0; filter < kMostFilters; ++filter) find(filter);
  const auto is_in_loop = [&](int filter) {
    std::optional<int> upstream = Upstream(settings, filter, channels);
    for (int hops = 0; upstream && upstream != filter && hops < kMostFilters; ++hops) {
      upstream = Upstream(settings, *upstream, channels);
    }
    return upstream == filter;
  };
  // First the choices that closed a loop are taken back. What is left came whole, from a file or the panel.
  for (int filter = 0; filter < settings.filter_count; ++filter) {
    if (!is_in_loop(filter)) continue;
    TakeSource(settings.filters[filter], in_use.filters[filter]);
    find(filter);
  }
  for (int filter = 0; filter < settings.filter_count; ++filter) {
    if (!is_in_loop(filter)) continue;
    FilterRecord& record = settings.filters[filter];
    channels.Resolve(record.channel);
    if (channels.Find(record.channel_id)) record.channel_id = channels[record.channel].id;
  }
}

std::vector<int> FirstPlaces(int count) {
  std::vector<int> places(count);
  std::iota(places.begin(), places.end(), 0);
  return places;
}

}  // namespace

QString FilterRecord::Name() const {
  return platform::ReadField(name);
}

void Validate(Settings& settings, const Settings& in_use, const ChannelList& channels, Sources sources) {
  constexpr int kNarrowestColumn = 10, kWidestColumn = 0x7FFF;
  Limit(settings.filter_count, 1, kMostFilters);
  for (std::int32_t& width : settings.column_widths) Limit(width, kNarrowestColumn, kWidestColumn);
  for (FilterRecord& record : settings.filters) {
    platform::TerminateField(record.name);
    LimitStages(record.stages);
  }
  if (channels.CountOwn() != settings.filter_count || !channels.HasForeign()) return;

  FindSources(settings, in_use, channels, sources);
  for (int filter = 0; filter < settings.filter_count; ++filter) {
    const frame::ChannelInfo& root = channels[RootChannel(settings, filter, channels).value_or(-1)];
    // A record passes, and its rate with it.
    if (!root.from_record) FitToRate(settings.filters[filter].stages, root.rate_hz);
  }
}

bool IsSourceAway(const FilterRecord& record, const ChannelList& channels) {
  const frame::ChannelInfo& listed = channels[record.channel];
  return listed.id != record.channel_id && !listed.from_record;
}

std::optional<int> Upstream(const Settings& settings, int filter, const ChannelList& channels) {
  const FilterRecord& record = settings.filters[filter];
  const frame::ChannelInfo& source = channels[record.channel];
  if (IsSourceAway(record, channels) || !source.own || source.virtual_channel >= kMostFilters) return std::nullopt;
  return source.virtual_channel;
}

std::optional<int> RootChannel(const Settings& settings, int filter, const ChannelList& channels) {
  for (int hops = 0; hops < kMostFilters; ++hops) {
    if (IsSourceAway(settings.filters[filter], channels)) return std::nullopt;
    const std::optional<int> upstream = Upstream(settings, filter, channels);
    const int source = settings.filters[filter].channel;
    if (!upstream) return channels[source].is_away ? std::nullopt : std::optional(source);
    filter = *upstream;
  }
  return std::nullopt;
}

void DeleteFilter(Settings& settings, int filter, const ChannelList& channels) {
  if (settings.filter_count < 2) return;
  for (int reader = 0; reader < kMostFilters; ++reader) {
    if (Upstream(settings, reader, channels) == filter) TakeSource(settings.filters[reader], settings.filters[filter]);
  }
  Rearrange(settings, OrderWithLast(filter, kMostFilters), channels);
  settings.filters[kMostFilters - 1] = {};
  --settings.filter_count;
}

void Rearrange(Settings& settings, std::span<const int> order, const ChannelList& channels) {
  const Settings before = settings;
  for (int place = 0; place < std::ssize(order); ++place) {
    FilterRecord& record = settings.filters[place] = before.filters[order[place]];
    const std::optional<int> upstream = Upstream(before, order[place], channels);
    if (!upstream) continue;
    const auto new_place = std::ranges::find(order, *upstream) - order.begin();
    if (const std::optional<int> output = channels.FindOwn(static_cast<int>(new_place))) {
      record.channel = *output;
      record.channel_id = channels[*output].id;
    }
  }
}

std::vector<int> OrderByName(const Settings& settings, bool descending) {
  std::vector<int> order = FirstPlaces(settings.filter_count);
  std::ranges::stable_sort(order, [&](int a, int b) {
    const int comparison = settings.filters[a].Name().compare(settings.filters[b].Name(), Qt::CaseInsensitive);
    return descending ? comparison > 0 : comparison < 0;
  });
  return order;
}

std::vector<int> OrderWithLast(int filter, int count) {
  std::vector<int> order = FirstPlaces(count);
  std::erase(order, filter);
  order.push_back(filter);
  return order;
}

}  // namespace qelora::filtration
