#include "analysis/crosslag/settings.h"

#include <bit>

#include "analysis/common/validation.h"
#include "platform/text.h"

namespace qelora::crosslag {

void Validate(Settings& s) {
  using frame::Limit;
  constexpr float kHighestEdgeHz = 1e9f;

  analysis::LimitSwitches({&s.correlogram, &s.correlogram_3d, &s.maximum, &s.mean, &s.envelope, &s.band_filter,
                           &s.distance, &s.inversion, &s.windows_show_envelope, &s.compensation, &s.line_filter});
  Limit(s.decade, 0, server::kDecades - 1);
  Limit(s.averaging_s, kShortestAveragingSeconds, kLongestAveragingSeconds);
  Limit(s.interval_s, kShortestIntervalSeconds, kLongestIntervalSeconds);
  Limit(s.length, kShortestBlock, kLongestBlock);
  s.length = static_cast<int>(std::bit_floor(static_cast<unsigned>(s.length)));
  Limit(s.lower_edge_hz, 0, kHighestEdgeHz);
  Limit(s.upper_edge_hz, 0, kHighestEdgeHz);
  Limit(s.sound_speed, kSlowestSound, kFastestSound);
  Limit(s.zero_offset_m, 0, kLargestOffset);
  platform::TerminateField(s.comment);
}

}  // namespace qelora::crosslag
