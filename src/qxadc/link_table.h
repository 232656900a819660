#pragma once

#include <atomic>
#include <optional>

#include "qxadc/device_type.h"
#include "qxadc/published.h"
#include "qxadc/status.h"

/// The slots through which modules on the network and on Bluetooth are reached.
namespace qelora::qxadc {

inline constexpr int kLastEthernetSlot = 130;
/// This one passes for a slot, but never holds a module.
inline constexpr int kLastBluetoothSlot = 10;

constexpr bool HasEthernetSlots(int type) {
  return type == kTypeKalda || type == kTypeRinna || type == kTypeMossa;
}

constexpr bool HasBluetoothSlots(int type) {
  return type == kTypeOltra || type == kTypeSorva;
}

/// The slot that a caller's number means, if any. `selected` is the default number, once a module has been selected.
constexpr std::optional<int> BluetoothSlotOf(int number, std::optional<int> selected) {
  if (number == selected) return 0;
  return number >= 0 && number <= kLastBluetoothSlot ? std::optional(number) : std::nullopt;
}

struct LinkRecord {
  LinkState state = kLinkNotOpen;
  std::int32_t port = 0;  ///< With the address: only of an Ethernet slot.
  char address[16]{};
};

/// The part of the `ModuleTable` that tells of the slots. All that it is given must be valid addresses and types.
class LinkTable {
 public:
  LinkRecord Read(Address slot) const {
    const Published<LinkRecord>& record = records_[slot.type][slot.dsp];
    return record.WasWritten() ? record.Read() : LinkRecord();
  }
  void Publish(Address slot, const LinkRecord& record) { records_[slot.type][slot.dsp].Write(record); }

  std::optional<int> SelectedNumber(int type) const {
    const int number = selected_plus_one_[type] - 1;
    return number >= 0 ? std::optional(number) : std::nullopt;
  }
  void SetSelectedNumber(int type, std::optional<int> number) { selected_plus_one_[type] = number.value_or(-1) + 1; }

 private:
  Published<LinkRecord> records_[kTypeCount][kDspCount];
  std::atomic<std::int32_t> selected_plus_one_[kTypeCount];
};

}  // namespace qelora::qxadc
