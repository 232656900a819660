#pragma once

#include <chrono>
#include <set>

namespace qelora::acqserver {

/// For so long a start waits until a sample of each channel is due.
inline constexpr std::chrono::duration<double> kLongestAlignment{0.02};

/// A slower channel has no sample in that time.
inline constexpr double kSlowestAlignedHz = 100;

/// The next moment at which a sample of each of these rates begins, as nearly as they allow: rounded apart, channels of
/// two modules would stay a fraction of a sample out of line until the next start.
double CommonSampleTime(double time_s, const std::set<float>& rates_hz);

}  // namespace qelora::acqserver
