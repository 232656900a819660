#include "server/acqserver/rings/common_time.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "server/shared/sample_time.h"

namespace qelora::acqserver {

double CommonSampleTime(double time_s, const std::set<float>& rates_hz) {
  constexpr double kCloseEnough = 0.01;
  if (rates_hz.size() < 2) return time_s;
  const float fastest_hz = *rates_hz.rbegin();
  double best_s = time_s;
  double least_error = 1;
  const std::int64_t last = SampleAtTime(time_s + kLongestAlignment.count(), fastest_hz);
  for (std::int64_t n = SampleAtTime(time_s, fastest_hz); n <= last && least_error > kCloseEnough; ++n) {
    const double candidate_s = TimeOfSample(n, fastest_hz);
    double error = 0;
    for (const float rate_hz : rates_hz) error = std::max(error, std::abs(std::remainder(candidate_s * rate_hz, 1)));
    if (error < std::exchange(least_error, std::min(least_error, error))) best_s = candidate_s;
  }
  return best_s;
}

}  // namespace qelora::acqserver
