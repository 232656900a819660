#pragma once

#include "drivers/common/parameter_block.h"

/// A module's calibration: float32 values in a memory that may be blank, erased or damaged.
namespace qelora::drivers {

/// The resolutions of the families that give none of their own.
inline constexpr double kUsualAdcResolutionV = 0.00029583740234375;
inline constexpr double kUsualDacResolutionV = 0.000308990478515625;
/// A Mossa's, whichever way it is connected.
inline constexpr double kMossaAdcResolutionV = 5.122274160385132e-10;

/// False for 0 and for what is no number, as an erased word is.
bool IsWritten(float value);
/// The value if it `IsWritten`.
double WrittenOr(float value, double fallback);

/// `value` if it agrees with `expected` in its sign and its three highest exponent bits, else `expected`.
float PlausibleOr(float value, float expected);
double PlausibleOr(double value, double expected);

/// The resolution of each channel that the module has, judged by the common one; the others become 0. Where the reply's
/// common one is not written, that of the block takes its place. A module with `paired` inputs keeps those in the odd
/// entries.
void TakeChannelResolutions(const ParameterBlock& reply, bool paired, qxadc::DeviceInfoBlock& block);

}  // namespace qelora::drivers
