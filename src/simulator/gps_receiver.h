#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "qxadc/module.h"
#include "simulator/time_keys.h"

namespace qelora::simulator {

/// A GPS receiver with the UART of the module that it is wired to. It has no thread: its owner calls `Advance` before
/// each operation.
class GpsReceiver {
 public:
  explicit GpsReceiver(GpsSpec spec) : spec_(std::move(spec)) {}

  /// Sends what is due up to that time of the computer, since 1970.
  void Advance(std::chrono::nanoseconds computer_time);
  void Change(const GpsSpec& spec);

  /// The receiver's own time, since 1970.
  std::chrono::nanoseconds Time() const;
  /// Writes the status word, the number of satellites and whether the clock is synchronised.
  void Describe(qxadc::DeviceInfoBlock& block) const;

  void ConfigureUart(const qxadc::UartConfig& config) { uart_ = config; }
  void StartBuffering();
  void StopBuffering() { buffering_ = false; }
  /// Takes the oldest bytes and returns their number. Empty unless it is buffering.
  std::optional<int> Read(std::span<std::uint8_t> bytes);

 private:
  void Transmit(std::chrono::nanoseconds duration);

  GpsSpec spec_;
  qxadc::UartConfig uart_;
  std::chrono::nanoseconds computer_time_{};
  bool buffering_ = false;
  std::string unsent_;
  double bytes_due_ = 0;  ///< The part of the next byte that is on the wire already.
  std::string received_;
};

}  // namespace qelora::simulator
