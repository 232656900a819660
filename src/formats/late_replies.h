#pragma once

#include <functional>
#include <map>
#include <optional>

#include "formats/modbus.h"
#include "platform/clock.h"

namespace qelora::formats {

/// Keeps the late replies of an RTU line from passing for others. A reply does not say which registers it is about, but
/// slaves answer in order. So a slave that has left a request unanswered is first sent a check, a read of a length that
/// nobody else asks for: once that is answered, nothing older can come.
class LateReplies {
 public:
  explicit LateReplies(const platform::Clock& clock) : clock_(clock) {}

  /// `exchange` sends a request and gives it its status. While the check is not answered, the transfer is not sent and
  /// has no reply. Checks read `check.register_count` registers and up to 14 more, or 112 more bits.
  void Exchange(ModbusTransfer& transfer, ModbusTransfer check, const std::function<void(ModbusTransfer&)>& exchange);

 private:
  struct Slave {
    /// Empty once it has answered.
    std::optional<platform::Clock::SteadyTime> asked_in_vain;
    /// Since its last certain answer.
    int checks = 0;
    bool answers_checks = false;
  };

  const platform::Clock& clock_;
  std::map<int, Slave> slaves_;
};

}  // namespace qelora::formats
