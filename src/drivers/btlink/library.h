#pragma once

#include <array>
#include <memory>
#include <mutex>

#include "drivers/btlink/bluetooth_slot.h"
#include "qxadc/link_table.h"

namespace qelora::drivers::btlink {

inline constexpr StatusWord kNoRadio = 2;
inline constexpr StatusWord kNoDevice = 4;
inline constexpr StatusWord kNoModule = 5;
inline constexpr StatusWord kNotEnabled = 257;

/// The modules of one family that a search has found, and the slots that they are given. Any thread may call.
class Library {
 public:
  Library(int type, Radio& radio, const platform::Clock& clock, link::StopKeeper* stop_keeper = nullptr)
      : type_(type), radio_(radio), clock_(clock), stop_keeper_(stop_keeper) {}

  /// Any mode of `QxbthOpen` but the open itself. `number` is the caller's.
  StatusWord SetMode(int number, int mode, const std::stop_token& stop);
  /// The default number, from a selection until the slots are filled or emptied otherwise.
  std::optional<int> SelectedNumber() const;
  /// Where the last search has put a module; empty when it has not found it.
  std::optional<int> EntryOf(DeviceAddress device) const;
  /// -1 for a slot that holds a module, else 0.
  int Tag(int slot) const;

  /// Why the slot cannot be opened; 0 when it can.
  StatusWord Check(int slot) const;
  /// A slot that is yet to be opened. The time-outs become the family's.
  std::shared_ptr<BluetoothSlot> MakeSlot(int slot, Timeout open_timeout, Timeout command_timeout,
                                          std::function<void()> on_state_change);

 private:
  static constexpr int kEntries = qxadc::kLastBluetoothSlot;
  /// By slot; the last stays empty.
  using Table = std::array<DeviceAddress, kEntries + 1>;

  StatusWord Search(int number, const std::stop_token& stop);

  const int type_;
  Radio& radio_;
  const platform::Clock& clock_;
  link::StopKeeper* const stop_keeper_;
  link::Timeouts timeouts_;

  mutable std::mutex mutex_;
  bool is_enabled_ = false;
  int default_number_ = 0;
  bool has_selection_ = false;
  Table found_{};
  Table slots_{};
};

}  // namespace qelora::drivers::btlink
