#include "server/dataport/published_records.h"

#include <algorithm>
#include <cstring>

#include "formats/crc16.h"
#include "formats/one_line.h"
#include "platform/machine.h"
#include "platform/program.h"
#include "platform/text.h"
#include "server/dataport/channel_view.h"
#include "server/dataport/dataport.h"

namespace qelora::dataport {

using server::VirtChanS;

namespace {

constexpr std::chrono::seconds kListingTimeout{5};

/// Computed without a sign, so that identities wrap negative.
std::int32_t Shifted(std::uint32_t value, int shift) {
  return static_cast<std::int32_t>(value + static_cast<std::uint32_t>(shift));
}

/// The identity of channel 0 of this instance of this program on this computer.
std::uint32_t IdentityBase(int instance) {
  const QByteArray text = platform::ToAnsi(QString(platform::ComputerName() + platform::ProgramPath()).toLower());
  return (std::uint32_t{formats::Crc16Modbus(text)} * 256 + instance) * 256;
}

}  // namespace

Description DescriptionOfChannel(const CDataportCtrl& control, int channel) {
  return {control.Conversion(channel), control.Frequency(channel), control.MaxLevel(channel), control.MinLevel(channel),
          control.Reference(channel)};
}

bool AwaitListing(const Connection& connection) {
  return connection.AwaitServer(connection.info().virtual_channels_changed, kListingTimeout);
}

VirtChanS* FindPublished(const Connection& connection, int number) {
  for (VirtChanS& record : connection.info().VirtChan) {
    if (record.owner == connection.window() && record.number == number) return &record;
  }
  return nullptr;
}

PublishedRecords::PublishedRecords(const Connection& connection, bool keeps_identities)
    : keeps_identities_(keeps_identities),
      connection_(connection),
      info_(connection.info()),
      lock_(connection.LockSlot()) {}

int PublishedRecords::CountOwnedBy(platform::WindowId owner) const {
  return static_cast<int>(std::ranges::count(info_.VirtChan, owner, &VirtChanS::owner));
}

int PublishedRecords::Count() const {
  return CountOwnedBy(connection_.window());
}

int PublishedRecords::CountFree() const {
  return CountOwnedBy(platform::kNoWindow);
}

VirtChanS* PublishedRecords::Find(int number) const {
  return FindPublished(connection_, number);
}

void PublishedRecords::Insert(int first, int quantity, const Description& description) {
  const server::ClientSlotS* slot = connection_.Slot();
  if (!slot || quantity == 0) return;
  info_.virtual_channels_changed = server::ChangeFlag::kRequested;
  Renumber(first, quantity);
  const std::uint32_t identity_base = IdentityBase(slot->instance);
  const int end = first + std::min(quantity, CountFree());
  for (int number = first; number < end; ++number) {
    const auto record = std::ranges::find(info_.VirtChan, platform::kNoWindow, &VirtChanS::owner);
    record->number = number;
    record->list_index = -1;
    record->id = Shifted(identity_base, number);
    record->instance = slot->instance;
    Describe(*record, QString("%1 %2").arg(kVirtualChannelText).arg(record - info_.VirtChan.begin() + 1), description);
    record->owner = connection_.window();
  }
}

void PublishedRecords::Remove(int first, int quantity) {
  if (quantity == 0) return;
  info_.virtual_channels_changed = server::ChangeFlag::kRequested;
  for (int number = first; number < first + quantity; ++number) {
    if (VirtChanS* record = Find(number)) record->Free();
  }
  Renumber(first + quantity, -quantity);
}

bool PublishedRecords::Reorder(std::span<const int> order) {
  std::vector<std::int32_t> identities;
  std::vector<VirtChanS*> moved;
  for (int number = 0; number < std::ssize(order); ++number) {
    VirtChanS* const record = Find(number);
    if (!record || std::ranges::count(order, number) != 1) return false;
    identities.push_back(record->id);
    moved.push_back(Find(order[number]));
  }
  info_.virtual_channels_changed = server::ChangeFlag::kRequested;
  for (std::size_t number = 0; number < moved.size(); ++number) {
    moved[number]->number = static_cast<std::int32_t>(number);
    if (!keeps_identities_) SetId(*moved[number], identities[number]);
  }
  return true;
}

void PublishedRecords::Renumber(int first, int shift) {
  for (VirtChanS& record : info_.VirtChan) {
    if (record.owner != connection_.window() || record.number < first) continue;
    record.number = Shifted(record.number, shift);
    if (!keeps_identities_) SetId(record, Shifted(record.id, shift));
  }
}

bool PublishedRecords::Describe(VirtChanS& record, const QString& name, const Description& description) {
  record.group_name[0] = 0;
  SetKind(record, ChannelKind::kVirtual);
  const VirtChanS before = record;
  platform::WriteField(record.name, formats::OneLine(name));
  platform::WriteField(record.unit, formats::OneLine(description.unit));
  record.rate_hz = description.rate_hz;
  record.max_level = description.max_level;
  record.min_level = description.min_level;
  record.reference = description.reference;
  if (IsListed(record)) {
    CopyToList(record);
    if (record.rate_hz != before.rate_hz) {
      // Counts made at the old rate would name wrong times at the new one.
      server::PhysChanS& descriptor = info_.PhysChan[record.list_index];
      descriptor.StartCount = 0;
      descriptor.WrittenCount = 0;
      descriptor.VirtWriteEnd = 0;
    }
  }
  return std::memcmp(&before, &record, sizeof record) != 0;
}

void PublishedRecords::CopyToList(const VirtChanS& record) {
  const ChannelView view(info_, record.list_index);
  view.entry().MaxLevel = record.max_level;
  view.entry().Gain = record.min_level;
  view.entry().Freq = record.rate_hz;
  view.file().rate_hz = record.rate_hz;
  std::ranges::copy(record.unit, view.parameters().Unit);
  std::ranges::copy(record.name, view.parameters().Commentary);
  view.parameters().Reference = record.reference;
}

void PublishedRecords::SetKind(VirtChanS& record, ChannelKind kind) {
  record.kind = kind;
  if (IsListed(record)) info_.ChanEntry[record.list_index].Kind = kind;
}

void PublishedRecords::SetId(VirtChanS& record, std::int32_t id) {
  record.id = id;
  if (IsListed(record)) info_.ChanEntry[record.list_index].ChanId = id;
}

}  // namespace qelora::dataport
