#pragma once

#include <cstdint>
#include <optional>
#include <vector>

/// How the rate codes of a block give its sampling rates.
namespace qelora::qxadc {

/// The clock that the DAC rate code divides.
inline constexpr double kDacClockHz = 12e6;

/// The clock of a type's ADC.
double AdcClockHz(int type);

struct AdcRateCodes {
  std::uint8_t mode = 0;
  std::uint32_t divider = 1;
};

/// Empty when the codes mean nothing for the type. Some types share their converter among the `channels` enabled.
std::optional<double> AdcRateHz(int type, AdcRateCodes codes, int channels);
std::optional<double> DacRateHz(std::uint32_t divider);

/// The codes of the rate nearest to a positive `wanted_hz`.
AdcRateCodes NearestAdcCodes(int type, double wanted_hz, int channels);
std::uint32_t NearestDacDivider(double wanted_hz);

/// The rates to offer a user, the highest first.
std::vector<double> AdcRateList(int type, int channels);
std::vector<double> DacRateList();

}  // namespace qelora::qxadc
