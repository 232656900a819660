#include <algorithm>

#include "formats/one_line.h"
#include "platform/text.h"
#include "server/dataport/parts.h"
#include "server/dataport/published_records.h"
#include "server/dataport/pulse_table.h"

namespace qelora::dataport {
namespace {

/// Runs `change` on the record of one of the connection's channels, after the tests that all such methods make.
template <typename Change>
int ChangeRecord(const Connection& connection, int virtual_channel, bool is_value_valid, Change change) {
  if (const int code = connection.CheckChannel(virtual_channel); code != Code::kOk) return code;
  if (!is_value_valid) return VirtualCode::kValueNegative;
  const RingAccess rings = connection.Rings();
  if (!rings) return VirtualCode::kNoRings;
  PublishedRecords records(connection);
  if (!records) return Code::kNoServer;
  server::VirtChanS* record = records.Find(virtual_channel);
  if (!record) return VirtualCode::kNoSuchChannel;
  change(records, *record, rings);
  return Code::kOk;
}

/// Runs `use`, which returns a code, on the table of a pulse channel of the list.
template <typename Use>
int UsePulseTable(const Connection& connection, const RingAccess& rings, int channel, Use use) {
  if (!connection.IsListed(channel) || connection.info().ChanEntry[channel].Kind != ChannelKind::kPulse) {
    return VirtualCode::kNotPulseChannel;
  }
  std::optional<PulseTable> table = PulseTable::Of(rings, connection.info().PhysChan[channel]);
  return table ? use(*table) : VirtualCode::kNoRings;
}

/// Runs `read` on pulse `index`, or on the last one.
template <typename Read>
int ReadPulse(const Connection& connection, int channel, std::optional<int> index, Read read) {
  if (const int code = connection.Check(); code != Code::kOk) return code;
  return UsePulseTable(connection, connection.Rings(), channel, [&](const PulseTable& table) {
    const int pulse = index.value_or(table.LastIndex());
    if (const int code = table.CheckIndex(pulse); code != Code::kOk) return code;
    read(table, pulse);
    return table.CheckIndex(pulse);  // It may have been written over meanwhile.
  });
}

void StoreTimeAndSize(const PulseTable::Record& record, double* time_s, int* size) {
  if (time_s) *time_s = record.time_s;
  if (size) *size = record.count;
}

}  // namespace

int CDataportCtrl::VrtChnInfo(int virtual_channel, const QString& name, const QString& unit, float rate_hz,
                              float max_level, float min_level, float reference) {
  bool changed = false;
  const int code = ChangeRecord(parts_->connection, virtual_channel, true, [&](auto& records, auto& record, auto&) {
    changed = records.Describe(record, name, {unit, rate_hz, max_level, min_level, reference});
  });
  if (changed) TalkAbout(static_cast<int>(server::Notice::kModify), ModifyReason::kChannelDescribed);
  return code;
}

int CDataportCtrl::SetGroupName(int virtual_channel, const QString& name) {
  return ChangeRecord(parts_->connection, virtual_channel, true, [&](auto&, auto& record, auto&) {
    platform::WriteField(record.group_name, formats::OneLine(name));
  });
}

int CDataportCtrl::SetSource(int virtual_channel, std::int32_t number) {
  return ChangeRecord(parts_->connection, virtual_channel, true, [&](auto& records, auto& record, auto&) {
    if (records.IsListed(record)) parts_->connection.state().ledger().source_numbers[record.list_index] = number;
  });
}

int CDataportCtrl::SetStatus(int virtual_channel, ChannelKind kind) {
  const auto set_kind = [&](PublishedRecords& records, server::VirtChanS& record, const RingAccess& rings) {
    records.SetKind(record, kind);
    if (kind != ChannelKind::kPulse || !records.IsListed(record)) return;
    if (auto table = PulseTable::Of(rings, PointAllInfo().PhysChan[record.list_index])) table->Clear();
  };
  return ChangeRecord(parts_->connection, virtual_channel, kind >= ChannelKind::kAdc, set_kind);
}

int CDataportCtrl::SetID(int virtual_channel, int id) {
  bool changed = false;
  const int code = ChangeRecord(parts_->connection, virtual_channel, id >= 0, [&](auto& records, auto& record, auto&) {
    changed = record.id != id;
    records.SetId(record, id);
  });
  // Whoever waits for a channel of that identity may have looked just before.
  if (changed) TalkAbout(static_cast<int>(server::Notice::kModify), ModifyReason::kChannelDescribed);
  return code;
}

bool CDataportCtrl::IsOwn(int channel) const {
  int virtual_channel = 0;
  int own = 0;
  do own = IdChanVirt(virtual_channel++);
  while (own >= 0 && own != channel);
  return own >= 0;
}

int CDataportCtrl::IdChanVirt(int virtual_channel, int* id) const {
  const Connection& connection = parts_->connection;
  if (const int code = connection.CheckChannel(virtual_channel); code != Code::kOk) return code;
  return connection.state().ReadSettled([&]() -> int {
    const server::VirtChanS* record = FindPublished(connection, virtual_channel);
    if (id) *id = record ? record->id : 0;
    const int index = record ? record->list_index : -1;
    if (index == -1) return VirtualCode::kNotListed;
    if (!connection.IsListed(index)) return index < 0 ? VirtualCode::kBadListIndex : VirtualCode::kBeyondList;
    connection.NoteActivity();
    return index;
  });
}

int CDataportCtrl::AddVirtualChannel(int index, int quantity) {
  const Connection& connection = parts_->connection;
  if (const int code = connection.Check(); code != Code::kOk) return code;
  if (index < 0) return AddChannelCode::kIndexNegative;
  if (quantity < 0) return AddChannelCode::kQuantityNegative;
  if (!connection.Rings()) return VirtualCode::kNoRings;
  {
    const auto tables = connection.state().AwaitTables();
    if (!tables) return Code::kNoServer;
    PublishedRecords records(connection, parts_->keeps_identities);
    if (!records) return Code::kNoServer;
    if (records.Count() < index) return AddChannelCode::kIndexTooLarge;
    records.Insert(index, quantity, DescriptionOfChannel(*this, 0));
  }
  AwaitListing(connection);
  return Code::kOk;
}

int CDataportCtrl::DeleteVirtualChannel(int index, int quantity) {
  const Connection& connection = parts_->connection;
  if (const int code = connection.Check(); code != Code::kOk) return code;
  if (index < 0) return DeleteChannelCode::kIndexNegative;
  if (quantity < 0) return DeleteChannelCode::kQuantityNegative;
  if (!connection.Rings()) return VirtualCode::kNoRings;
  {
    const auto tables = connection.state().AwaitTables();
    if (!tables) return Code::kNoServer;
    PublishedRecords records(connection, parts_->keeps_identities);
    if (!records) return Code::kNoServer;
    const int count = records.Count();
    if (index >= count) return DeleteChannelCode::kIndexTooLarge;
    if (quantity > count) return DeleteChannelCode::kQuantityTooLarge;
    if (index + quantity > count) return DeleteChannelCode::kRangeTooLong;
    records.Remove(index, quantity);
  }
  AwaitListing(connection);
  return Code::kOk;
}

int CDataportCtrl::ReorderVirtualChannels(std::span<const int> order) {
  const Connection& connection = parts_->connection;
  if (const int code = connection.Check(); code != Code::kOk) return code;
  {
    PublishedRecords records(connection, parts_->keeps_identities);
    if (!records) return Code::kNoServer;
    if (!records.Reorder(order)) return VirtualCode::kNoSuchChannel;
  }
  AwaitListing(connection);
  return Code::kOk;
}

int CDataportCtrl::PutPulse(int virtual_channel, double time_s, std::span<const float> data) {
  const Connection& connection = parts_->connection;
  if (const int code = connection.Check(); code != Code::kOk) return code;
  const RingAccess rings = connection.Rings();
  const PublishedRecords records(connection);
  if (!records) return Code::kNoServer;
  const server::VirtChanS* record = records.Find(virtual_channel);
  if (!record) return VirtualCode::kNoSuchChannel;
  return UsePulseTable(connection, rings, record->list_index, [&](PulseTable& table) -> int {
    if (!table.Append(time_s, data)) return VirtualCode::kBadPulseSize;
    connection.NoteActivity();
    return Code::kOk;
  });
}

int CDataportCtrl::GetInfLast(int channel, double* time_s, int* size, int* index) const {
  return ReadPulse(parts_->connection, channel, std::nullopt, [&](const PulseTable& table, int pulse) {
    StoreTimeAndSize(table.At(pulse), time_s, size);
    if (index) *index = pulse;
  });
}

int CDataportCtrl::GetInfIndex(int channel, double* time_s, int* size, int index) const {
  return ReadPulse(parts_->connection, channel, index,
                   [&](const PulseTable& table, int pulse) { StoreTimeAndSize(table.At(pulse), time_s, size); });
}

int CDataportCtrl::GetPulse(int channel, int index, std::span<float> data) const {
  return ReadPulse(parts_->connection, channel, index, [&](const PulseTable& table, int pulse) {
    const std::span<const float> samples = table.Samples(table.At(pulse));
    std::copy_n(samples.begin(), std::min(samples.size(), data.size()), data.begin());
  });
}

}  // namespace qelora::dataport
