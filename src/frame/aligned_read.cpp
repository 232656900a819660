#include "frame/aligned_read.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "dsp/resample.h"
#include "server/dataport/source_decade.h"

namespace qelora::frame {
namespace {

float DecadeRate(float rate_hz, int decade) {
  return static_cast<float>(double{rate_hz} / server::kDecadeFactors[decade]);
}

/// When a channel's signal was sampled, as one of its decades holds it. Places count that decade's samples.
class DecadeGrid {
 public:
  DecadeGrid(const SampleTimes& times, int decade)
      : full_rate_hz_(times.rate_hz),
        factor_(server::kDecadeFactors[decade]),
        lag_(decade > 0 ? server::kDecadeLagSamples : 0),
        origin_(times.origin),
        first_(static_cast<double>(origin_ + lag_ * factor_) - dataport::DecadeDelay(decade)) {}

  double rate_hz() const { return double{full_rate_hz_} / static_cast<double>(factor_); }
  /// Whether a channel of the same rate has its samples at the same moments. An output's echo may begin anywhere.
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

/// Whether both channels have the decade's samples at the same moments.
bool IsInStep(const SampleTimes& channel, const SampleTimes& lead, int decade) {
  return channel.rate_hz == lead.rate_hz && DecadeGrid(channel, decade).IsInStepWith(DecadeGrid(lead, decade));
}

/// A pause, which is longer, begins so much later at most than the told drift has it, as that goes by steps of 20 ms.
constexpr double kPauseMarginS = 0.05;

/// How many samples of its decade a channel must have on each side of a moment. A slow channel carries readings and no
/// signal, and seconds would pass until it had as many as a filter needs.
int ReachOf(float rate_hz, double step) {
  constexpr float kSlowestSignalHz = 100;
  return rate_hz >= kSlowestSignalHz ? dsp::ResampleReach(step) : 1;
}

/// From where `ReadAligned` takes a channel, and how.
struct Source {
  Source(float rate_hz, float lead_rate_hz, int decade)
      : decade(dataport::SourceDecade(rate_hz / DecadeRate(lead_rate_hz, decade))),
        step(double{rate_hz} / lead_rate_hz * server::kDecadeFactors[decade] / server::kDecadeFactors[this->decade]),
        reach(ReachOf(rate_hz, step)) {}

  int decade;
  double step;  ///< From one moment of the lead to the next, in samples of the decade.
  int reach;
};

double AheadTime(float rate_hz, float lead_rate_hz, int decade) {
  if (!(rate_hz > 0) || !(lead_rate_hz > 0)) return 0;
  const Source source(rate_hz, lead_rate_hz, decade);
  // The last of the samples after the block may have waited for the rest of its decade's step.
  const double reach = (source.reach + 1.0) * server::kDecadeFactors[source.decade] - 1;
  return (reach + dataport::DecadeDelay(source.decade)) / rate_hz -
         (server::kDecadeFactors[decade] + dataport::DecadeDelay(decade)) / lead_rate_hz;
}

/// `ReadAligned` where all of the block has one lag.
int ReadWithLag(dataport::CDataportCtrl& port, int channel, const SampleTimes& lead, int decade, double end_s,
                double lag_s, std::span<float> samples) {
  const SampleTimes times = SampleTimes::Of(port, channel);
  const float rate_hz = times.rate_hz;
  if (!(rate_hz > 0) || IsInStep(times, lead, decade)) {
    return port.GetSamples(channel, decade, dataport::SampleAtTime(end_s - lag_s, rate_hz), samples);
  }
  if (!(lead.rate_hz > 0)) return dataport::ReadCode::kBadRate;

  const Source source(rate_hz, lead.rate_hz, decade);
  const DecadeGrid wanted(lead, decade);
  const DecadeGrid grid(times, source.decade);
  const double first = grid.PlaceAt(wanted.TimeOf(wanted.EndOfBlock(end_s) - std::ssize(samples)) - lag_s);

  // A place that misses a sample only by rounding needs no neighbour.
  constexpr double kSlack = 1e-3;
  const double begin = std::floor(first + (source.reach == 1 ? kSlack : 0)) - (source.reach - 1);
  const double offset = std::max(first - begin, 0.0);
  const double length = std::ceil(offset + (std::ssize(samples) - 1.0) * source.step - kSlack) + source.reach;
  if (samples.empty() || !(length <= server::kRingSizes[source.decade])) return dataport::ReadCode::kBadSize;
  thread_local std::vector<float> neighbours;  // Kept, since a reader comes back with every block.
  neighbours.resize(static_cast<std::size_t>(length));
  const std::int64_t end = grid.BlockEnd(static_cast<std::int64_t>(begin) + std::ssize(neighbours));
  const int result = port.GetSamples(channel, source.decade, std::max<std::int64_t>(end, 0), neighbours);
  if (result < 0) {
    std::ranges::fill(samples, 0.0f);
  } else if (source.reach == 1) {
    dataport::Interpolate(neighbours, offset, source.step, samples);
  } else {
    dsp::Resample(neighbours, offset, source.step, samples);
  }
  return result;
}

/// `ReadAligned` with the lag that the channel had at a moment just before the block's end.
int ReadWithLagAt(dataport::CDataportCtrl& port, int channel, const SampleTimes& lead, int decade, double end_s,
                  double at_s, std::span<float> samples) {
  const double lag_s = port.ClockLag(channel, lead.clock, at_s, decade);
  const int result = ReadWithLag(port, channel, lead, decade, end_s, lag_s, samples);
  if (result != dataport::ReadCode::kHasNan || !(lead.rate_hz > 0)) return result;

  // All clocks begin together after a pause, so what the block holds from before it has another lag. Where they have
  // merely drifted on, nobody should see that as a leap.
  const DecadeGrid grid(lead, decade);
  const double end = static_cast<double>(grid.EndOfBlock(end_s));
  for (double changed_s = port.ClockLagSince(channel, lead.clock, at_s); end - grid.PlaceAt(changed_s) < samples.size();
       changed_s = port.ClockLagSince(channel, lead.clock, changed_s)) {
    const std::span<float> after = samples.last(std::max<std::int64_t>(std::llround(end - grid.PlaceAt(changed_s)), 0));
    // A faster clock has samples up to the pause that belong to earlier moments.
    const double surplus_s = std::max(lag_s - port.ClockLag(channel, lead.clock, changed_s, decade), 0.0);
    const auto most = static_cast<std::size_t>(WholeSamples((surplus_s + kPauseMarginS) * grid.rate_hz()));
    const auto near = after.first(std::min(after.size(), most));
    const auto pause = std::ranges::find_if(near, [](float x) { return std::isnan(x); });
    if (pause == near.end()) continue;
    std::fill(near.begin(), pause, std::numeric_limits<float>::quiet_NaN());
    const std::span<float> before = samples.first(samples.size() - after.size());
    if (before.empty()) return result;
    const double before_end_s = end_s - static_cast<double>(after.size()) / grid.rate_hz();
    const int earlier = ReadWithLagAt(port, channel, lead, decade, before_end_s, changed_s, before);
    return earlier < 0 ? earlier : result;
  }
  return result;
}

/// The index of the first one that is listed.
int ClockOf(std::span<const dataport::ChannelCursor> channels) {
  const auto listed = std::ranges::find_if(channels, &dataport::ChannelCursor::IsInPlace);
  return listed != channels.end() ? listed->index() : -1;
}

}  // namespace

std::int64_t WholeSamples(double samples) {
  constexpr double kMost = 1e15;
  return samples >= 1 ? static_cast<std::int64_t>(std::min(samples * (1 + 1e-7), kMost)) : 1;
}

SampleTimes SampleTimes::Of(const dataport::CDataportCtrl& port, int channel) {
  const float rate_hz = port.Frequency(channel);
  return {rate_hz, dataport::SampleAtTime(port.OriginTime(channel), rate_hz), channel};
}

void SampleTimes::Follow(const dataport::CDataportCtrl& port, std::span<const dataport::ChannelCursor> channels) {
  // The list may shift under these questions, so whose answer that was is judged afterwards.
  const SampleTimes first = Of(port, channels.front().index());
  if (channels.front().IsInPlace()) *this = first;
  clock = ClockOf(channels);
}

bool SampleTimes::IsInPlace(std::span<const dataport::ChannelCursor> channels) const {
  return clock == ClockOf(channels);
}

double ReadAheadTime(float rate_hz, float lead_rate_hz, int decade) {
  return rate_hz == lead_rate_hz ? 0 : AheadTime(rate_hz, lead_rate_hz, decade);
}

double ReadAheadTime(const dataport::CDataportCtrl& port, int channel, const SampleTimes& lead, int decade) {
  const SampleTimes times = SampleTimes::Of(port, channel);
  return IsInStep(times, lead, decade) ? 0 : AheadTime(times.rate_hz, lead.rate_hz, decade);
}

int ReadAligned(dataport::CDataportCtrl& port, int channel, const SampleTimes& lead, int decade, double end_s,
                std::span<float> samples) {
  return ReadWithLagAt(port, channel, lead, decade, end_s, end_s, samples);
}

double LongestAligned(float rate_hz, float lead_rate_hz, int decade) {
  if (rate_hz == lead_rate_hz || !(rate_hz > 0) || !(lead_rate_hz > 0)) {
    return server::kReadableRingShare * server::kRingSizes[decade];
  }
  const Source source(rate_hz, lead_rate_hz, decade);
  const double readable = server::kReadableRingShare * server::kRingSizes[source.decade];
  // Beside what lies between the first and the last place.
  const double neighbours = 2 * source.reach + 1;
  return (readable - neighbours) / source.step + 1;
}

double AlignedRingSeconds(float rate_hz, float lead_rate_hz, int decade) {
  if (!(rate_hz > 0) || !(lead_rate_hz > 0)) return 0;
  const int source = dataport::SourceDecade(rate_hz / DecadeRate(lead_rate_hz, decade));
  return server::kRingSizes[source] / double{DecadeRate(rate_hz, source)};
}

}  // namespace qelora::frame
