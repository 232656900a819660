#pragma once

#include "drivers/common/parameter_block.h"

/// The two translations between a module's information block and the parameter block on the wire.
namespace qelora::drivers {

/// Where the start, clock and master switches travel. This also tells a family's generation.
enum class SwitchForm {
  kFlagsAt184,     ///< With the start time and the module's clock in a `ClockRecord`.
  kFlagsAt176,     ///< With the start time and the module's clock in fields of their own.
  kSeparateWords,  ///< With neither, and with no switches for the DAC.
};

/// Which parts of the parameter block a family uses. The defaults are the fullest form.
struct SettingsLayout {
  int inputs = 16;  ///< The most that a module has: the bits of a mask that are counted.
  int outputs = 2;
  int gain_codes = 16;  ///< How many travel.
  int attenuator_codes = 4;
  int adc_mask_bits = 16;  ///< How many are sent.
  int other_mask_bits = 16;
  /// A module with no more inputs than this sends its masks spread and each of its codes twice.
  int paired_up_to = -1;
  SwitchForm switches = SwitchForm::kFlagsAt184;
  bool sends_counts = true;
  bool sends_transfer_words = false;  ///< In place of the words of a block, which the reply then does not set.
  int least_block_words = 2;          ///< Of the ADC, in a reply.
  bool has_differential_mask = true;
  bool has_digital_commands = true;  ///< Without them the input and the enable word are not sent.
  bool reads_mode = true;
  bool reads_clock_status = true;
};

/// Whether a module of this kind takes the length of its DAC buffer from the settings, where its family does so at all.
constexpr bool IsLateKind(std::uint32_t kind) {
  return kind >= 3;
}

/// The settings command for a block, with no action.
ParameterBlock BlockToSettings(const SettingsLayout& layout, const qxadc::DeviceInfoBlock& block);

/// Takes what a reply says about the settings and the state. A mask that is 0 in the block stays so, and none becomes 0
/// or gets a channel that the module lacks: such a reply is damaged.
void ReplyToBlock(const SettingsLayout& layout, const ParameterBlock& reply, qxadc::DeviceInfoBlock& block);

/// Counts the enabled channels anew.
void CountChannels(const SettingsLayout& layout, qxadc::DeviceInfoBlock& block);
/// Works out the words of a transfer anew.
void CountTransferWords(qxadc::DeviceInfoBlock& block);

/// The reply's count word, or 1 when that is out of range.
std::uint16_t CountWordOf(const ParameterBlock& reply);
/// The name that a module gives itself, or else `usual`. It needs the block's count word.
void TakeName(const ParameterBlock& reply, const char* usual, qxadc::DeviceInfoBlock& block);

}  // namespace qelora::drivers
