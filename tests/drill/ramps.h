#pragma once

#include <QStringList>
#include <cstdint>

namespace qelora::drill {

/// What the recorded ramps show. Gaps are counted in every ramp that has them.
struct RampFindings {
  int records = 0;
  std::int64_t samples = 0;
  std::int64_t tone_samples = 0;
  int pauses = 0;     ///< The modules started anew, as the server has journalled.
  int zero_runs = 0;  ///< `writer` came too late, as it has journalled.
  QStringList faults;
};

/// Checks every sample of the even inputs in all records of the current home against the journal, and the first
/// input for breaks that a ramp cannot show.
RampFindings JudgeRamps();

}  // namespace qelora::drill
