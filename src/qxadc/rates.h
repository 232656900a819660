#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "qxadc/device_info.h"

/// How the rate codes of a block give its sampling rates.
namespace qelora::qxadc {

/// The clock that the DAC rate code of a simulated module divides.
inline constexpr double kDacClockHz = 12e6;

/// The ADC clock of a simulated module.
double AdcClockHz(int type);

struct AdcRateCodes {
  std::uint8_t mode = 0;
  std::uint32_t divider = 1;
};

/// What a module's ADC rate depends on besides its codes and channels.
struct RateLaw {
  /// That of a simulated module: a type stands for it.
  RateLaw(int module_type) : type(module_type), clock_hz(AdcClockHz(module_type)) {}
  RateLaw(int module_type, const DeviceInfoBlock& block)
      : type(module_type), clock_hz(block.adc_clock_hz), rule(block.abilities.rate_rule), mode(block.adc_mode) {}

  int type;
  double clock_hz;
  RateRule rule = RateRule::kOfType;
  std::uint8_t mode = 0;  ///< Kept where it has no say in the rate.
};

/// Empty when the codes mean nothing for the module. Some types share their converter among the `channels` enabled.
std::optional<double> AdcRateHz(const RateLaw& law, AdcRateCodes codes, int channels);
std::optional<double> DacRateHz(std::uint32_t divider, double clock_hz = kDacClockHz);

/// The codes of the rate nearest to a positive `wanted_hz`.
AdcRateCodes NearestAdcCodes(const RateLaw& law, double wanted_hz, int channels);
std::uint32_t NearestDacDivider(double wanted_hz, double clock_hz = kDacClockHz);
/// Gives the block the nearest rate's codes. Several may give one rate: those in force then stay.
void SetNearestAdcCodes(int type, double wanted_hz, DeviceInfoBlock& block);

/// The rates to offer a user, the highest first.
std::vector<double> AdcRateList(const RateLaw& law, int channels);
std::vector<double> DacRateList(const DeviceInfoBlock& block);

}  // namespace qelora::qxadc
