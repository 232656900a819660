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
  /// Sends a request and gives it its status.
  using Send = std::function<void(ModbusTransfer&)>;

  /// Checks read `check.register_count` registers and up to 15 more. Their lengths are so many registers apart.
  LateReplies(const platform::Clock& clock, int length_step) : clock_(clock), length_step_(length_step) {}

  /// While the check is not answered, the transfer is not sent and has no reply. A check that reads all that the
  /// transfer asks for spares it.
  void Exchange(ModbusTransfer& transfer, ModbusTransfer check, const Send& send);

 private:
  struct Slave {
    /// Until then it is sent checks though it has never answered one. Empty once it has answered.
    std::optional<platform::Clock::SteadyTime> trial_end;
    int checks = 0;  ///< Since its last certain answer.
    bool answers_checks = false;
  };

  const platform::Clock& clock_;
  const int length_step_;
  std::map<int, Slave> slaves_;
};

}  // namespace qelora::formats
