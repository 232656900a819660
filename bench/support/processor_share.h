#pragma once

#include "support/client/client.h"
#include "support/process.h"

namespace qelora::bench {

inline constexpr double kMeasuredSeconds = 5;

/// What a process takes of a core over `kMeasuredSeconds` of signal, after two for it to settle. The benchmark's
/// target says `LINK test_client`.
inline double PercentOfACore(qint64 process, test::Client& client) {
  const double from_s = client.WaitSeconds(0, 2);
  const double used_before_s = test::CpuSeconds(process);
  const double to_s = client.WaitSeconds(0, kMeasuredSeconds);
  return 100 * (test::CpuSeconds(process) - used_before_s) / (to_s - from_s);
}

}  // namespace qelora::bench
