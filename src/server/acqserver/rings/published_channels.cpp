#include "server/acqserver/rings/published_channels.h"

#include <algorithm>
#include <tuple>

#include "platform/text.h"

namespace qelora::acqserver {
namespace {

enum class Group { kModbus, kPrograms, kNetwork };

struct Ranked {
  std::tuple<Group, QString, int, int> rank;
  VirtChanS record;
};

Ranked Rank(const SharedState& state, const VirtChanS& record) {
  Group group = Group::kPrograms;
  QString path;
  if (const auto index = SlotOfOwner(state, record.owner)) {
    const ClientSlotS& slot = state.info().ClientSlot[*index];
    if (RunsProgram(slot, kModbusMaster)) group = Group::kModbus;
    if (RunsProgram(slot, u"netfetch.exe")) group = Group::kNetwork;
    if (group == Group::kPrograms) path = platform::ReadField(slot.program_path);
  }
  return {{group, path, group == Group::kPrograms ? record.instance : 0, record.number}, record};
}

}  // namespace

std::span<VirtChanS> OrderVirtualChannels(const SharedState& state) {
  auto& records = state.info().VirtChan;
  std::vector<Ranked> used;
  for (const VirtChanS& record : records) {
    if (record.owner != 0) used.push_back(Rank(state, record));
  }
  std::ranges::stable_sort(used, {}, &Ranked::rank);
  const auto unused = std::ranges::transform(used, records.begin(), &Ranked::record).out;
  std::fill(unused, records.end(), VirtChanS{});
  return {records.begin(), unused};
}

Channel PublishedChannel(const VirtChanS& record, int position) {
  Channel channel{Source::kPublisher};
  channel.parameters = DefaultParameters(platform::ReadField(record.name), platform::ReadField(record.unit));
  channel.parameters.Sense = 0;
  channel.parameters.Reference = record.reference;
  ChanEntryS& entry = channel.entry;
  entry.ParamIndex = kFirstVirtualParam + position;
  entry.ModuleIndex = -1;
  entry.Kind = record.kind;
  entry.Freq = record.rate_hz;
  entry.MaxLevel = record.max_level;
  entry.Gain = record.min_level;
  entry.ChanId = record.id;
  return channel;
}

}  // namespace qelora::acqserver
