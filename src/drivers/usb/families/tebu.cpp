#include "drivers/usb/families/tebu.h"

#include "qxadc/device_type.h"

namespace qelora::drivers::usb {
namespace {

constexpr Profile kTebu{
    .type = qxadc::kTypeQuenta,
    .layout = {.inputs = 4, .outputs = 4},
    .adc = {0x300000, {32, 1, 128}, {240, 2, 252}},
    .dac = {0x300000, {32, 1, 128}, {240, 2, 256}},
    .dac_buffer_words = Size{30'720, 128, 0x100000},
    .gaps = {.most_old_blocks = 128},
    .operations = kCalibration | kRecord | kService | kRawExchange,
};

/// Bits of the mode.
constexpr std::uint8_t kConverterReset = 1 << 0;
constexpr std::uint8_t kSecondQuartz = 1 << 1;

/// These two dividers need another setting of the converter than all others.
bool IsDoubleSpeed(std::uint32_t divider) {
  return divider == 1 || divider == 10;
}

}  // namespace

Tebu::Tebu(std::shared_ptr<Device> device, const platform::Clock& clock) : Driver(kTebu, std::move(device), clock) {}

void Tebu::SetStartValues(const ParameterBlock& reply, Info& block, Traits&) {
  ResetChannels(block);
  block.adc_bits = block.dac_bits = 32;
  block.adc_sample_words = block.dac_sample_words = 2;
  block.adc_mode = 1;
  block.adc_rate_code = block.dac_rate_code = 2;
  block.adc_rate_hz = block.dac_rate_hz = 50'000;
  block.adc_highest_rate_hz = block.dac_external_clock_hz = 100'000;
  block.adc_clock_hz = block.adc_external_clock_hz = block.dac_clock_hz = 12.8e6;
  if (block.count_word >= 2) block.dac_buffer_words_most = 4'000'000;
  TakeResolutions(reply, 4.610046744346619e-9, 1.1801719665527344e-6, block);
  TakeName(reply, "Quenta", block);
}

void Tebu::AdjustSettings(const Info& before, Info&, Info& block) {
  block.differential_mask = before.differential_mask;
  const bool changes_quartz = ((block.adc_mode ^ before.adc_mode) & kSecondQuartz) != 0;
  if (changes_quartz || IsDoubleSpeed(block.adc_rate_code) != IsDoubleSpeed(before.adc_rate_code)) {
    block.adc_mode |= kConverterReset;
  }
}

}  // namespace qelora::drivers::usb
