#include "drivers/common/calibration.h"

#include <cmath>

namespace qelora::drivers {
namespace {

template <typename Bits, typename Value>
Value SameClassOr(Value value, Value expected) {
  constexpr int kShift = 8 * sizeof(Bits) - 4;
  return std::bit_cast<Bits>(value) >> kShift == std::bit_cast<Bits>(expected) >> kShift ? value : expected;
}

}  // namespace

bool IsWritten(float value) {
  return std::isfinite(value) && value != 0;
}

double WrittenOr(float value, double fallback) {
  return IsWritten(value) ? value : fallback;
}

float PlausibleOr(float value, float expected) {
  return SameClassOr<std::uint32_t>(value, expected);
}

double PlausibleOr(double value, double expected) {
  return SameClassOr<std::uint64_t>(value, expected);
}

void TakeChannelResolutions(const ParameterBlock& reply, bool paired, qxadc::DeviceInfoBlock& block) {
  const auto adc_v = static_cast<float>(WrittenOr(reply.adc_resolution_v, block.adc_resolution_v));
  const auto dac_v = static_cast<float>(WrittenOr(reply.dac_resolution_v, block.dac_resolution_v));
  for (int input = 0; input < qxadc::kMaxAdcChannels; ++input) {
    const float own = reply.adc_channel_resolution_v[(paired ? 2 * input + 1 : input) % qxadc::kMaxAdcChannels];
    block.adc_channel_resolution_v[input] = input < block.adc_channels ? PlausibleOr(own, adc_v) : 0;
  }
  for (int output = 0; output < qxadc::kMaxDacOutputs; ++output) {
    const float own = reply.dac_output_resolution_v[output];
    block.dac_output_resolution_v[output] = output < block.dac_outputs ? PlausibleOr(own, dac_v) : 0;
  }
}

}  // namespace qelora::drivers
