#include "frame/aligned_read.h"

#include <algorithm>
#include <limits>

#include "server/dataport/source_decade.h"

namespace qelora::frame {
namespace {

float DecadeRate(float rate_hz, int decade) {
  return static_cast<float>(double{rate_hz} / server::kDecadeFactors[decade]);
}

}  // namespace

std::int64_t WholeSamples(double samples) {
  constexpr double kMost = 1e15;
  return samples >= 1 ? static_cast<std::int64_t>(std::min(samples * (1 + 1e-7), kMost)) : 1;
}

double ReadAheadTime(float rate_hz, float lead_rate_hz, int decade) {
  if (rate_hz == lead_rate_hz || !(rate_hz > 0) || !(lead_rate_hz > 0)) return 0;
  const float ratio = rate_hz / DecadeRate(lead_rate_hz, decade);
  const int source = dataport::SourceDecade(ratio);
  const int following_sample = ratio == server::kDecadeFactors[source] ? 0 : server::kDecadeFactors[source];
  return (following_sample + dataport::DecadeDelay(source)) / rate_hz - dataport::DecadeDelay(decade) / lead_rate_hz;
}

int ReadAligned(dataport::CDataportCtrl& port, int channel, float lead_rate_hz, int decade, double end_s,
                std::span<float> samples) {
  const float rate_hz = port.Frequency(channel);
  if (rate_hz == lead_rate_hz) return port.GetData(channel, decade, end_s, samples);
  const double read_end_s = std::max(end_s + ReadAheadTime(rate_hz, lead_rate_hz, decade), 0.0);
  const int result = port.GetDatawFreq(channel, DecadeRate(lead_rate_hz, decade), read_end_s, samples);
  // The interpolation leaves the previous block in place of one with a NaN.
  if (result == dataport::ReadCode::kHasNan) std::ranges::fill(samples, std::numeric_limits<float>::quiet_NaN());
  return result;
}

double LongestAligned(float rate_hz, float lead_rate_hz, int decade) {
  if (rate_hz == lead_rate_hz || !(rate_hz > 0) || !(lead_rate_hz > 0)) {
    return server::kReadableRingShare * server::kRingSizes[decade];
  }
  // Interpolation takes the sample that follows the block, and rounds the block itself up.
  constexpr double kSpare = 1.5;
  const float ratio = rate_hz / DecadeRate(lead_rate_hz, decade);
  const int source = dataport::SourceDecade(ratio);
  const double source_samples = server::kReadableRingShare * server::kRingSizes[source] - kSpare;
  return source_samples / (double{ratio} / server::kDecadeFactors[source]);
}

double AlignedRingSeconds(float rate_hz, float lead_rate_hz, int decade) {
  if (!(rate_hz > 0) || !(lead_rate_hz > 0)) return 0;
  const int source = dataport::SourceDecade(rate_hz / DecadeRate(lead_rate_hz, decade));
  return server::kRingSizes[source] / double{DecadeRate(rate_hz, source)};
}

}  // namespace qelora::frame
