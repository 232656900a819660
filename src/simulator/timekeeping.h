#pragma once

#include <chrono>
#include <optional>

#include "qxadc/module.h"
#include "simulator/gps_receiver.h"
#include "simulator/ptp_clock.h"
#include "simulator/rig.h"

namespace qelora::simulator {

/// The GPS receiver and the PTP clock that a module may have, as its operations need them. The owner calls `Advance`
/// before each of the others.
class Timekeeping {
 public:
  explicit Timekeeping(const Surroundings& surroundings);

  /// Takes the computer's time, since 1970.
  void Advance(std::chrono::nanoseconds computer_time);
  /// Takes new values for the parts that it has.
  void Change(const Surroundings& surroundings);

  /// The time by which the module starts: the PTP clock's, else the receiver's, else the computer's.
  std::chrono::nanoseconds ModuleTime() const;
  /// Writes the capability bits and the state of both parts.
  void Describe(qxadc::DeviceInfoBlock& block) const;
  /// Empty for a command that is not about them.
  std::optional<qxadc::CardCommand> Answer(const qxadc::CardCommand& command);

  // As in `qxadc::Module`.
  qxadc::Status ConfigureUart(const qxadc::UartConfig& config);
  qxadc::Status BufferUart(bool on);
  qxadc::Status ReadUart(std::span<std::uint8_t> bytes, int& count);

 private:
  std::chrono::nanoseconds computer_time_{};
  std::optional<GpsReceiver> gps_;
  std::optional<PtpClock> ptp_;
};

}  // namespace qelora::simulator
