#include "frame/aligned_read.h"

#include <algorithm>
#include <limits>

namespace qelora::frame {

std::int64_t WholeSamples(double samples) {
  constexpr double kMost = 1e15;
  return samples >= 1 ? static_cast<std::int64_t>(std::min(samples * (1 + 1e-7), kMost)) : 1;
}

double ReadAheadTime(float rate_hz, float lead_rate_hz) {
  return rate_hz != lead_rate_hz && rate_hz > 0 ? 1.0 / rate_hz : 0;
}

int ReadAligned(dataport::CDataportCtrl& port, int channel, float lead_rate_hz, int decade, double end_s,
                std::span<float> samples) {
  const float rate_hz = port.Frequency(channel);
  if (rate_hz == lead_rate_hz) return port.GetData(channel, decade, end_s, samples);
  const auto wanted_hz = static_cast<float>(double{lead_rate_hz} / server::kDecadeFactors[decade]);
  const int result = port.GetDatawFreq(channel, wanted_hz, end_s + ReadAheadTime(rate_hz, lead_rate_hz), samples);
  // The interpolation leaves the previous block in place of one with a NaN.
  if (result == dataport::ReadCode::kHasNan) std::ranges::fill(samples, std::numeric_limits<float>::quiet_NaN());
  return result;
}

}  // namespace qelora::frame
