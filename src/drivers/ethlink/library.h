#pragma once

#include <memory>

#include "drivers/ethlink/ethernet_slot.h"

namespace qelora::drivers::ethlink {

/// What the slots of the two Ethernet families have in common. Any thread may call.
class Library {
 public:
  explicit Library(const platform::Clock& clock, link::StopKeeper* stop_keeper = nullptr)
      : clock_(clock), stop_keeper_(stop_keeper) {}

  /// Why a module of this type cannot be there; 0 when it can.
  static StatusWord Check(int type, const Endpoint& endpoint);

  /// A slot that is yet to be opened, at an endpoint that has been checked. The time-outs become its family's.
  std::shared_ptr<EthernetSlot> MakeSlot(int type, Endpoint endpoint, Timeout open_timeout, Timeout command_timeout,
                                         std::function<void()> on_state_change);

 private:
  const platform::Clock& clock_;
  link::StopKeeper* const stop_keeper_;
  link::Timeouts tika_timeouts_;
  link::Timeouts tezo_timeouts_;
};

}  // namespace qelora::drivers::ethlink
