#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>

#include "qxadc/card_command.h"
#include "qxadc/device_info.h"
#include "qxadc/network_settings.h"
#include "qxadc/shared_memory.h"
#include "qxadc/status.h"

namespace qelora::qxadc {

enum class Side : std::int32_t { kAdc, kDac };

inline constexpr std::size_t kRingBytes = kRingWords * sizeof(std::int16_t);

struct UartConfig {
  std::int32_t baud = 9600;
  std::int32_t stop_bits = 1;
  std::int32_t parity = 0;  ///< 0 none, 1 odd, 2 even.
};

/// A converter module, however it is reached. Every call of the library is made of these operations.
///
/// The host calls one operation at a time, but for `GetData`, `Link` and `ReadUart`: those it calls every few
/// milliseconds from other threads, and they must not wait for the device.
class Module {
 public:
  virtual ~Module() = default;

  /// The block as it is now. All that its positions say is in the rings, or has been taken from them.
  virtual DeviceInfoBlock GetData() = 0;
  /// Takes what may change under a running stream: the attenuators, the PWM state and the start time.
  virtual Status PutData(const DeviceInfoBlock& block) = 0;
  /// Asks the device for its state, for the next `GetData`.
  virtual Status GetInfo() = 0;
  /// Takes the settings, already checked (see `WithSettings`), and moves the change counter.
  virtual Status PutInfo(const DeviceInfoBlock& block) = 0;

  /// The ring, as long as the block says and the same for the module's whole life.
  virtual const SharedMemory& Buffer(Side side) = 0;
  virtual Status Start(Side side) = 0;
  /// A DAC that is stopped leaves its outputs at 0 V.
  virtual Status Stop(Side side) = 0;

  virtual Status Send(const CardCommand& command) = 0;
  /// Waits only a moment, and then returns `kStillDue` for as long as the reply may come: others get their turns
  /// before the host asks again.
  virtual Status Receive(CardCommand& reply) = 0;

  /// Reads the digital port, for the next `GetData`.
  virtual Status ReadDigitalPort() = 0;
  virtual Status WriteDigitalPort(std::uint32_t output, std::uint32_t output_enable) = 0;
  /// Switches these lines off with the next command that tells the device of its port, as a stop does.
  virtual void ClearLinesWithNextCommand(std::uint32_t /*lines*/) {}

  /// Whether the device may differ from the block, as one of its answers has not come. Does not wait for the device.
  virtual bool IsInDoubt() { return false; }
  /// Gives the device the block's settings and digital outputs.
  virtual Status EndDoubt() { return kOk; }

  /// The sensor at an input, which only a simulated module knows.
  virtual std::optional<SensorChannel> DescribeSensor(int /*input*/) { return std::nullopt; }

  /// The serial port, which a module need not have. None of these moves the change counter.
  virtual Status ConfigureUart(const UartConfig& /*config*/) { return kNotSupported; }
  /// Begins to keep the received bytes, in an empty buffer, or ends that.
  virtual Status BufferUart(bool /*on*/) { return kNotSupported; }
  /// Takes the oldest bytes, as many as there are or fit. `kNotReady` unless the module is buffering.
  virtual Status ReadUart(std::span<std::uint8_t> /*bytes*/, int& /*count*/) { return kNotSupported; }

  /// No wire protocol has commands for these, so only a simulated module has them.
  virtual Status ReadEthernet(EthernetSettings& /*settings*/) { return kNotSupported; }
  virtual Status SaveEthernet(const EthernetSettings& /*settings*/) { return kNotSupported; }
  virtual Status ReadPtp(PtpSettings& /*settings*/) { return kNotSupported; }
  virtual Status SavePtp(const PtpSettings& /*settings*/) { return kNotSupported; }

  /// Ends the wait for an answer that a sound device would have given by now, as if its time had run out. Any thread
  /// may call.
  virtual void GiveUpAnswer() {}

  /// Tells that a process has taken exclusive access, or that none has it any more.
  virtual void SetExclusive(bool /*on*/) {}

  /// How many blocks of samples have not reached the ring since the ADC's last start. Does not wait for the device.
  virtual std::uint64_t LostBlocks() { return 0; }

  /// When the command went out with which the ADC last began. A start may do much else before that. A module that needs
  /// no command leaves it at the clock's epoch.
  virtual std::chrono::steady_clock::time_point AdcToldAt() { return {}; }

  /// Anything but `kLinkReady` makes every call on the module fail.
  virtual LinkState Link() = 0;
};

}  // namespace qelora::qxadc
