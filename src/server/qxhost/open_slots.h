#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "drivers/link/slot.h"
#include "server/qxhost/rack.h"

namespace qelora::qxhost {

/// The part of an operation that may take long. It runs once, on any thread.
using Completion = std::function<drivers::StatusWord()>;
Completion Done(drivers::StatusWord result);

using ModuleMaker = std::function<std::shared_ptr<qxadc::Module>(std::shared_ptr<drivers::Driver>)>;

/// The Ethernet and Bluetooth slots that are open: who holds each, its record in the table and its module in the rack.
/// Any thread may call.
class OpenSlots {
 public:
  struct Opening {
    std::function<std::shared_ptr<drivers::link::Slot>(std::function<void()> on_state_change)> make_slot;
    std::optional<qxadc::Address> in_rack;  ///< Empty for a module that is only looked at.
    drivers::StatusWord refusal = 0;        ///< For a first open; a later one does not care.
    std::string address = {};
    int port = 0;
    ModuleMaker make_module = {};  ///< By default a plain `DriverModule`.
  };

  explicit OpenSlots(Rack& rack) : rack_(rack) {}

  /// The first to open a slot owns it: that user's last close ends it for all.
  Completion Open(qxadc::Address name, UserId user, Opening opening);
  Completion Close(qxadc::Address name, UserId user, drivers::link::Timeout t);
  /// Ends at once what a user owns, and gives up its other opens.
  void Forget(UserId user);
  /// Stops all modules before the computer sleeps, and lets them be used again.
  void FollowSleep(bool falls_asleep);

  /// Null unless the user has it open.
  std::shared_ptr<drivers::link::Slot> Find(qxadc::Address name, UserId user) const;
  /// Whether the user's end ends the link to that module of the rack.
  bool Owns(qxadc::Address in_rack, UserId user) const;
  /// Whether another user has exclusive access to the slot's module.
  bool Excludes(qxadc::Address name, UserId user) const;

 private:
  struct Entry {
    qxadc::Address name;
    Opening opening;
    UserId owner;  ///< Nobody once it is ending.
    std::map<UserId, int> opens{};
    std::shared_ptr<drivers::link::Slot> slot{};
    bool is_open = false;
    bool is_in_rack = false;
    bool is_announced = false;  ///< The last notice told of its coming.
  };

  drivers::StatusWord FinishOpen(const std::shared_ptr<Entry>& entry);
  void End(const std::shared_ptr<Entry>& entry);
  /// These have the mutex held.
  bool IsCurrent(const std::shared_ptr<Entry>& entry) const;
  std::uint32_t HeldLines(const Entry& entry) const;
  void Publish(Entry& entry);

  Rack& rack_;
  mutable std::mutex mutex_;
  std::map<qxadc::Address, std::shared_ptr<Entry>> entries_;
};

}  // namespace qelora::qxhost
