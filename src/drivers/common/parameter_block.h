#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "qxadc/card_command.h"
#include "qxadc/device_info.h"

/// The bytes that a module and its driver exchange, whatever the bus; docs/formats/usb-protocol.md tells their meaning.
namespace qelora::drivers {

/// The commands that drivers compose. Those of QxADC's callers are in `qxadc::CommandCode`.
enum class Command : std::uint16_t {
  kQueryState = 0,
  kGetDigInput = 1,
  kSetDigOutput = 2,
  kSetDigOutEnable = 3,
  kExchangeWords = 4,
  kSendBytes = 5,
  kSettings = 18,
  kReadCalibration = 19,
  kWriteCalibration = 20,
  kReadRecord = 21,
  kWriteRecord = 22,
  kSetAutologMode = 520,
  kResetRecorder = 664,
  kReadUserTable = 768,
  kPing = 769,
  kControlValue = 770,
  kControlPulse = 771,
  kWriteBytes = 772,
  kReadBytes = 773,
  kSetup = 774,
  kWriteWords = 775,
  kReadPayload = 776,
  kWriteOtherWords = 777,
  kNoReply = 0xFFFF,  ///< Left in the place of a reply that did not come.
};

/// What a settings command does to a converter.
enum class Action : std::uint16_t {
  kNone = 0,
  kStart = 1,   ///< Or keep running.
  kUpdate = 2,  ///< Take the settings under a running stream.
  kStop = 0xFFFF,
};

/// Bits of the flag word.
enum Flag : std::uint16_t {
  kAdcExternalStart = 1 << 0,
  kDacExternalStart = 1 << 1,
  kAdcExternalClock = 1 << 2,
  kDacExternalClock = 1 << 3,
  kNotMaster = 1 << 4,
  kHasStartTime = 1 << 5,
};

/// The kind of the fast modules, in the families that have a slow one too.
inline constexpr std::uint32_t kKindLirra = 2;
/// An Oltra that can record on its own, though its `device_code` does not say so.
inline constexpr std::uint32_t kKindOltraRecorder = 6;
/// The bit of the device code that tells of an attenuator, in the families that have the choice.
inline constexpr std::uint16_t kHasAttenuator = 1 << 2;
/// An attenuator's code is its factor in these steps.
inline constexpr double kAttenuatorSteps = 0x10000;
inline constexpr std::uint16_t kOpenAttenuator = 0xFFFF;

/// A settings command, and the reply to it and to a state query. The families use different parts of it.
struct ParameterBlock {
  Command code;
  std::uint16_t status;
  Action adc_action;
  Action dac_action;
  std::uint16_t adc_present;
  std::uint16_t dac_present;
  std::uint16_t device_code;
  std::uint16_t adc_channels;
  std::uint16_t dac_outputs;
  std::uint8_t reserved_18[2];
  std::uint32_t adc_channel_mask;
  std::uint32_t dac_channel_mask;
  std::uint32_t icp_mask;
  std::uint32_t icp_second_mode_mask;
  std::uint16_t adc_channel_count;
  std::uint16_t dac_channel_count;
  std::uint16_t gain_code[qxadc::kMaxAdcChannels];  ///< Families with 16 codes have a `ClockRecord` behind them.
  std::uint16_t preamplifier_code[qxadc::kMaxAdcChannels];
  std::uint16_t attenuator_code[qxadc::kMaxDacOutputs];
  std::uint16_t switches[5];  ///< Five separate words, or the flag word in the first or the last.
  std::uint8_t adc_mode;
  std::uint8_t adc_mode_high;
  std::uint16_t adc_rate_code;
  std::uint16_t dac_rate_code;
  std::uint16_t adc_words;  ///< Of a block or of a transfer, as the family has it.
  std::uint16_t dac_words;
  std::uint32_t dac_buffer_words;
  std::uint32_t status_words[2];
  std::uint32_t first_device_word;  ///< The module's own, as is the second.
  std::uint8_t reserved_212[2];
  std::uint8_t clock_flags;  ///< This and the other clock fields: only where the gain codes leave no room for them.
  std::uint8_t clock_synchronised;
  std::uint32_t digital_input;
  std::uint32_t digital_output;
  std::uint16_t sync_words[3];
  std::uint8_t reserved_230[4];
  std::uint16_t clock_status;
  char device_text[32];
  char name[16];
  std::uint32_t clock_time;  ///< In a command the low half of the start time; in a reply seconds since 1970.
  std::uint32_t clock_value[2];
  std::int32_t clock_offset_100ns;
  std::uint32_t serial;
  std::uint32_t kind;
  std::uint32_t second_device_word;
  std::uint32_t differential_mask;
  std::uint32_t digital_output_enable;
  float adc_resolution_v;
  std::uint8_t reserved_324[4];
  float dac_resolution_v;
  std::uint8_t reserved_332[4];
  float adc_channel_resolution_v[qxadc::kMaxAdcChannels];
  float dac_output_resolution_v[qxadc::kMaxDacOutputs];
  std::uint32_t time_stamp[2];
  std::uint16_t exchanged_words[8];
  std::uint16_t count_word;
  std::uint8_t satellites;
  std::uint8_t ptp_role;
  std::uint8_t reserved_508[4];
};
static_assert(sizeof(ParameterBlock) == sizeof(qxadc::CardCommand));
static_assert(offsetof(ParameterBlock, adc_channel_mask) == 20);
static_assert(offsetof(ParameterBlock, gain_code) == 40);
static_assert(offsetof(ParameterBlock, switches) == 176);
static_assert(offsetof(ParameterBlock, dac_buffer_words) == 196);
static_assert(offsetof(ParameterBlock, digital_input) == 216);
static_assert(offsetof(ParameterBlock, clock_status) == 234);
static_assert(offsetof(ParameterBlock, serial) == 300);
static_assert(offsetof(ParameterBlock, adc_channel_resolution_v) == 336);
static_assert(offsetof(ParameterBlock, count_word) == 504);

#pragma pack(push, 4)
/// Lies over the gain codes from `kClockRecordEntry` on.
struct ClockRecord {
  std::uint64_t time;  ///< In a command the start time; in a reply seconds since 1970.
  std::int64_t offset_ns;
  std::uint64_t value;
  std::uint8_t flags;
  std::uint8_t synchronised;
  std::uint8_t satellites;
  std::uint8_t ptp_role;
};
#pragma pack(pop)
static_assert(sizeof(ClockRecord) == 28);
inline constexpr int kClockRecordEntry = 16;

ClockRecord ReadClockRecord(const ParameterBlock& block);
void WriteClockRecord(const ClockRecord& record, ParameterBlock& block);

/// The payload of `Command::kSetup`, which sets a module's serial port.
struct SetupPayload {
  std::uint16_t stop_bits;
  std::uint16_t baud_low;
  std::uint16_t baud_high;
  std::uint16_t switches[3];
};
static_assert(sizeof(SetupPayload) == 12);

/// Some modules are the odd inputs of a larger board: input i is bit 2i + 1 of their masks.
std::uint32_t SpreadMask(std::uint32_t mask);
std::uint32_t CompactMask(std::uint32_t mask);

inline qxadc::CardCommand AsCommand(const ParameterBlock& block) {
  return std::bit_cast<qxadc::CardCommand>(block);
}

inline ParameterBlock AsParameters(const qxadc::CardCommand& command) {
  return std::bit_cast<ParameterBlock>(command);
}

/// A command with this count and no payload yet.
inline qxadc::CardCommand MakeCommand(Command code, std::uint32_t count = 0) {
  return {.code = static_cast<qxadc::CommandCode>(code), .length = static_cast<std::int32_t>(count)};
}

inline Command CodeOf(const qxadc::CardCommand& command) {
  return static_cast<Command>(command.code);
}

inline bool StartsAdc(const qxadc::CardCommand& command) {
  return CodeOf(command) == Command::kSettings && AsParameters(command).adc_action == Action::kStart;
}

}  // namespace qelora::drivers
