#pragma once

#include <chrono>
#include <cstdint>
#include <span>

#include "qxadc/module.h"

namespace qelora::drivers {

/// After this a silent device's answer may be given up.
inline constexpr std::chrono::milliseconds kUsualAnswerTime{100};

/// The outcome of a driver's operation: 0, or a code of its bus.
using StatusWord = std::uint32_t;

enum class Attenuator {
  kNone,
  kFactor,  ///< Its code is the factor in `kAttenuatorSteps`.
  kRanges,  ///< Its code selects one of `kAttenuatorRanges`.
};
inline constexpr double kAttenuatorRanges[] = {1, 0.1, 0.01};

/// What a driver has learnt about its module beyond the information block.
struct Traits {
  int type = 0;
  int serial = 0;
  qxadc::RateRule rate_rule = qxadc::RateRule::kOfType;
  double adc_clock_hz = 0;  ///< What the rate codes divide, whatever the block says.
  double dac_clock_hz = 0;
  Attenuator attenuator = Attenuator::kNone;
  int coded_inputs = qxadc::kMaxAdcChannels;  ///< The gain codes of the others do not reach the module.
  std::uint16_t highest_gain_code = 0xFFFF;
  bool has_preamplifiers = true;
  bool calibrates_gains = false;
  bool has_digital_commands = true;  ///< Without them the port's state travels with the settings.
  bool has_serial_port = false;
};

/// How settings are put.
enum class Put {
  kAsChange,  ///< They are sent, and the change counter moves.
  kQuietly,   ///< They are sent.
  kLocally,   ///< They wait in the driver's block for the next settings command.
};

/// The driver of one module that has started up, as `DriverModule` needs it. Any thread may call.
class Driver {
 public:
  virtual ~Driver() = default;

  /// These never wait for the device. The block's `flag` counts the ADC's blocks since its start, lost ones too.
  virtual Traits GetTraits() const = 0;
  virtual qxadc::DeviceInfoBlock GetData() const = 0;
  virtual qxadc::LinkState Link() const = 0;
  virtual const qxadc::SharedMemory& Buffer(qxadc::Side side) const = 0;
  /// See `qxadc::Module::LostBlocks`.
  virtual std::uint64_t LostBlocks() const { return 0; }
  /// See `qxadc::Module::AdcToldAt`.
  virtual std::chrono::steady_clock::time_point AdcToldAt() const { return {}; }

  /// Asks the device for its state, and gives the block.
  virtual StatusWord GetInfo(qxadc::DeviceInfoBlock& caller) = 0;
  /// Takes the caller's settings. Sizes out of range are corrected in the caller's block too.
  virtual StatusWord PutInfo(qxadc::DeviceInfoBlock& caller, Put put) = 0;
  /// False while `PutInfo` would keep the settings to itself.
  virtual bool SendsSettings() const { return true; }

  /// See `qxadc::Module::GiveUpAnswer`.
  virtual void GiveUpAnswer() {}
  /// See `qxadc::Module::SetExclusive`.
  virtual void SetExclusive(bool /*on*/) {}

  virtual StatusWord Start(qxadc::Side side) = 0;
  virtual StatusWord Stop(qxadc::Side side) = 0;

  virtual StatusWord SendCommand(const qxadc::CardCommand& command) = 0;
  /// Waits for `patience` at most; 0 means `ReplyTime`.
  virtual StatusWord ReceiveCommand(qxadc::CardCommand& reply, std::chrono::milliseconds patience = {}) = 0;
  /// How long the module may take to reply to a caller.
  virtual std::chrono::milliseconds ReplyTime() const = 0;

  /// Each of these also leaves the module's answer in the block.
  virtual StatusWord GetDigInput(std::uint32_t& word) = 0;
  virtual StatusWord SetDigOutput(std::uint32_t word) = 0;
  virtual StatusWord SetDigOutEnable(std::uint32_t word) = 0;

  /// The serial port. The arguments of `Setup` are the caller's `sync_words`: 1, the stop bits and the halves of the
  /// baud rate. `ReadBytes` fills the start of `bytes` and cuts that to what came.
  virtual StatusWord Setup(const qxadc::DeviceInfoBlock& caller) = 0;
  virtual StatusWord ReadBytes(std::span<std::uint8_t>& bytes) = 0;
};

}  // namespace qelora::drivers
