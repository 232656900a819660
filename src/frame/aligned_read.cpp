#include "frame/aligned_read.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <vector>

#include "dsp/statistics.h"
#include "server/dataport/source_decade.h"

namespace qelora::frame {
namespace {

float DecadeRate(float rate_hz, int decade) {
  return static_cast<float>(double{rate_hz} / server::kDecadeFactors[decade]);
}

/// A decade holds little above a third of its rate, so that these many samples on each side tell what lies between two.
constexpr int kReach = 12;

/// When a channel's signal was sampled, as one of its decades holds it. Places count that decade's samples.
class DecadeGrid {
 public:
  DecadeGrid(const dataport::CDataportCtrl& port, int channel, float full_rate_hz, int decade)
      : full_rate_hz_(full_rate_hz),
        factor_(server::kDecadeFactors[decade]),
        lag_(decade > 0 ? server::kDecadeLagSamples : 0),
        origin_(dataport::SampleAtTime(port.OriginTime(channel), full_rate_hz)),
        first_(static_cast<double>(origin_ + lag_ * factor_) - dataport::DecadeDelay(decade)) {}

  double rate_hz() const { return double{full_rate_hz_} / static_cast<double>(factor_); }
  /// Whether a channel of the same rate has its samples at the same moments. A pause of the modules can end that.
  bool IsInStepWith(const DecadeGrid& other) const { return (origin_ - other.origin_) % factor_ == 0; }
  double TimeOf(std::int64_t place) const { return (first_ + static_cast<double>(place * factor_)) / full_rate_hz_; }
  double PlaceAt(double time_s) const { return (time_s * full_rate_hz_ - first_) / static_cast<double>(factor_); }

  /// The place after the block that `GetData` calls by this time.
  std::int64_t EndOfBlock(double end_s) const {
    return (dataport::SampleAtTime(end_s, full_rate_hz_) - origin_) / factor_ - lag_;
  }
  /// What `GetSamples` calls the block before this place.
  std::int64_t BlockEnd(std::int64_t place) const { return origin_ + (place + lag_) * factor_; }

 private:
  float full_rate_hz_;
  std::int64_t factor_;
  std::int64_t lag_;
  std::int64_t origin_;
  double first_;  ///< The moment of place 0, in full-rate samples.
};

/// Whether the decade must be read between its samples although both channels have one rate.
bool IsOutOfStep(const dataport::CDataportCtrl& port, int channel, int lead, int decade) {
  const float rate_hz = port.Frequency(channel);
  return rate_hz > 0 && rate_hz == port.Frequency(lead) &&
         !DecadeGrid(port, channel, rate_hz, decade).IsInStepWith(DecadeGrid(port, lead, rate_hz, decade));
}

/// The signal `offset` of a sample after each of its own, from the one that has `kReach` - 1 others before it.
void Shift(std::span<const float> signal, double offset, std::span<float> samples) {
  std::array<float, 2 * kReach> taps;
  for (int n = 0; n < std::ssize(taps); ++n) {
    const double angle = std::numbers::pi * (n - (kReach - 1) - offset);
    taps[n] = static_cast<float>(std::sin(angle) / angle * std::pow(std::cos(angle / (2 * kReach)), 2));
  }
  for (std::size_t i = 0; i < samples.size(); ++i) {
    samples[i] = static_cast<float>(dsp::DotProduct(signal.subspan(i, taps.size()), taps));
  }
}

}  // namespace

std::int64_t WholeSamples(double samples) {
  constexpr double kMost = 1e15;
  return samples >= 1 ? static_cast<std::int64_t>(std::min(samples * (1 + 1e-7), kMost)) : 1;
}

double ReadAheadTime(float rate_hz, float lead_rate_hz, int decade) {
  if (rate_hz == lead_rate_hz || !(rate_hz > 0) || !(lead_rate_hz > 0)) return 0;
  const int source = dataport::SourceDecade(rate_hz / DecadeRate(lead_rate_hz, decade));
  // A sample at or after the block's last one must be there. It may have waited for the rest of its decade's step.
  const auto source_step = static_cast<double>(2 * server::kDecadeFactors[source] - 1);
  return (source_step + dataport::DecadeDelay(source)) / rate_hz -
         (server::kDecadeFactors[decade] + dataport::DecadeDelay(decade)) / lead_rate_hz;
}

double ReadAheadTime(const dataport::CDataportCtrl& port, int channel, int lead, int decade) {
  const float rate_hz = port.Frequency(channel);
  if (IsOutOfStep(port, channel, lead, decade))
    return dataport::TimeOfSample(kReach * server::kDecadeFactors[decade], rate_hz);
  return ReadAheadTime(rate_hz, port.Frequency(lead), decade);
}

int ReadAligned(dataport::CDataportCtrl& port, int channel, int lead, int decade, double end_s,
                std::span<float> samples) {
  const float rate_hz = port.Frequency(channel);
  const float lead_rate_hz = port.Frequency(lead);
  const bool is_out_of_step = IsOutOfStep(port, channel, lead, decade);
  if ((rate_hz == lead_rate_hz && !is_out_of_step) || !(rate_hz > 0)) {
    return port.GetData(channel, decade, end_s, samples);
  }
  if (!(lead_rate_hz > 0)) return dataport::ReadCode::kBadRate;

  const DecadeGrid wanted(port, lead, lead_rate_hz, decade);
  const int source_decade = dataport::SourceDecade(rate_hz / DecadeRate(lead_rate_hz, decade));
  const DecadeGrid source(port, channel, rate_hz, source_decade);
  const double first = source.PlaceAt(wanted.TimeOf(wanted.EndOfBlock(end_s) - std::ssize(samples)));
  const double step = source.rate_hz() / wanted.rate_hz();

  // A place that misses a sample only by rounding needs no neighbour.
  const double slack = is_out_of_step ? 0 : 1e-3;
  const int reach = is_out_of_step ? kReach : 1;
  const double begin = std::floor(first + slack) - (reach - 1);
  const double offset = std::max(first - begin, 0.0);
  const double length = std::ceil(offset + (std::ssize(samples) - 1.0) * step - slack) + reach;
  if (samples.empty() || !(length <= server::kRingSizes[source_decade])) return dataport::ReadCode::kBadSize;
  thread_local std::vector<float> neighbours;  // Kept, since a reader comes back with every block.
  neighbours.resize(static_cast<std::size_t>(length));
  const std::int64_t end = source.BlockEnd(static_cast<std::int64_t>(begin) + std::ssize(neighbours));
  const int result = port.GetSamples(channel, source_decade, std::max<std::int64_t>(end, 0), neighbours);
  if (result < 0) {
    std::ranges::fill(samples, 0.0f);
  } else if (is_out_of_step) {
    Shift(neighbours, offset - (kReach - 1), samples);
  } else {
    dataport::Interpolate(neighbours, offset, step, samples);
  }
  return result;
}

double LongestAligned(float rate_hz, float lead_rate_hz, int decade) {
  if (rate_hz == lead_rate_hz || !(rate_hz > 0) || !(lead_rate_hz > 0)) {
    return server::kReadableRingShare * server::kRingSizes[decade];
  }
  // Between the first and the last place, and the neighbours of both.
  constexpr double kNeighbours = 3;
  const float ratio = rate_hz / DecadeRate(lead_rate_hz, decade);
  const int source = dataport::SourceDecade(ratio);
  const double source_samples = server::kReadableRingShare * server::kRingSizes[source] - kNeighbours;
  return source_samples / (double{ratio} / server::kDecadeFactors[source]) + 1;
}

double AlignedRingSeconds(float rate_hz, float lead_rate_hz, int decade) {
  if (!(rate_hz > 0) || !(lead_rate_hz > 0)) return 0;
  const int source = dataport::SourceDecade(rate_hz / DecadeRate(lead_rate_hz, decade));
  return server::kRingSizes[source] / double{DecadeRate(rate_hz, source)};
}

}  // namespace qelora::frame
