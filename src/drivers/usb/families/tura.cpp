#include "drivers/usb/families/tura.h"

#include "drivers/common/calibration.h"
#include "qxadc/device_type.h"

namespace qelora::drivers::usb {
namespace {

constexpr Profile kTura{
    .type = qxadc::kTypePavla,
    .adc = {0x100000, {1, 1, 64}, {160, 2, 252}},
    .dac = {0x100000, {40, 1, 128}, {250, 2, 256}},
    .dac_buffer_words = Size{40'000, 128, 0x200000},
    .operations = kCalibration | kRecord | kService | kRawExchange,
    .checks_masks = false,
};

}  // namespace

Tura::Tura(std::shared_ptr<Device> device, const platform::Clock& clock) : Driver(kTura, std::move(device), clock) {}

void Tura::SetStartValues(const ParameterBlock& reply, Info& block, Traits&) {
  ResetChannels(block);
  block.adc_bits = 32;
  block.adc_sample_words = 2;
  block.adc_mode = 1;
  block.adc_rate_code = block.dac_rate_code = 1;
  block.adc_rate_hz = 500;
  block.adc_highest_rate_hz = 8'000;
  block.adc_clock_hz = block.adc_external_clock_hz = 14.88e6;
  block.dac_rate_hz = block.dac_usual_rate_hz = block.dac_clock_hz = block.dac_external_clock_hz = 200'000;
  TakeResolutions(reply, kUsualAdcResolutionV, kUsualDacResolutionV, block);
  TakeName(reply, "Pavla", block);
}

}  // namespace qelora::drivers::usb
